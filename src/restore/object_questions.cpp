#include "restore/object_questions.h"

namespace zar {

Rc rcHandleFileInUse(restoreObj& restObj) {
    const Rc answer = restObj.notify(RestoreNews::accessDenied, rc::accessDenied);
    if (answer == restoreAnswer::yesToAll) restObj.shared.globalData->replaceMode = Replace::all;
    if (answer == restoreAnswer::yesToAll || answer == restoreAnswer::retry) {
        restObj.replaceAnswer = ReplaceAnswer::replaceForced;
        return restoreAnswer::retry;
    }
    if (answer == restoreAnswer::noToAll) {
        restObj.notifyInfo.skipAllApplies = restObj.notifyInfo.allInForce = true;
        return restoreAnswer::skipped;
    }
    return answer == rc::proceed || answer == restoreAnswer::skip ? restoreAnswer::skipped : answer;
}

Rc rcHandleWriteError(restoreObj& restObj, Rc why) {
    const Rc answer = restObj.notify(RestoreNews::diskFull, why);
    const bool ends = answer == rc::abortedByUser || answer == rc::diskFull || answer == rc::quotaExceeded;
    return ends || answer == restoreAnswer::retry ? answer : restoreAnswer::skipped;
}

OpenMode openModeFor(ReplaceAnswer answer) {
    switch (answer) {
        case ReplaceAnswer::replace:
            return OpenMode::write;
        case ReplaceAnswer::replaceForced:
            return OpenMode::writeInUse;
        case ReplaceAnswer::ask:
        case ReplaceAnswer::leave:
            break;
    }
    return OpenMode::writeNew;
}

}  // namespace zar
