/*
 * Turns trouble with an object's place into a question to the user, and the answer into an Rc and
 * a setting for the next attempt. An answer for one object stands in restoreObj::replaceAnswer;
 * one for all goes to the shared replaceMode or to flags in notifyInfo. openModeFor then makes an
 * open mode of replaceAnswer, so a retry after a denied access opens with more force than a plain
 * replace.
 */
#include "restore/object_questions.h"

#include "base/codes.h"
#include "base/text/dates.h"
#include "filedata/attributes/attribute_reading.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "restore/codes.h"

namespace zar {
namespace {

// 0 for no date.
std::uint64_t fileTimeOf(const dsDate& date) {
    // File times count units of 100 nanoseconds from 1601, so the seconds are shifted before they
    // are multiplied: one second into 1970 gives (1 + 11644473600) * 10000000 =
    // 116444736010000000.
    constexpr std::int64_t from1601To1970 = 11'644'473'600, unitsInSecond = 10'000'000;
    return date.isZero() ? 0
                         : static_cast<std::uint64_t>((dateToTime(date) + from1601To1970) * unitsInSecond);
}

}  // namespace

// New is a path that doesn't exist, or a folder whose listing ends without an error before its
// first entry. Other errors count as not new.
bool rcPlaceIsNew(const restListEntry& entry) {
    DirectoryReader reader;
    DirectoryEntry first;
    const DWORD error = reader.open(fmGetPathName(getDestFileSpec(entry)));
    return error == ERROR_PATH_NOT_FOUND || (!error && !reader.next(first) && !reader.error());
}

// Success means to go ahead: there was nothing to ask, or the user agreed to replace. A place
// whose attributes can't be read raises no question.
Rc rcPromptFileExists(restoreObj& restObj, const restListEntry& entry) {
    if (restObj.replaceAnswer != ReplaceAnswer::ask || entry.isDirectory()) return {};
    attrib_t local;
    if (fioGetAttrib(getDestFileSpec(entry), local).failed()) return {};

    QzcRestoreGlobalData& forAll = *restObj.shared.globalData;
    restNotifyInfo& info = restObj.notifyInfo;
    const bool never = forAll.replaceMode == Replace::no;
    info.promptKind = never ? PromptKind::skip : PromptKind::ask;
    attrib_t stored = entry.attrib;
    if (stored.dep.ftLastWriteTime == 0) stored.dep.ftLastWriteTime = fileTimeOf(entry.insDate);  // an image
    info.attrib = &local;
    info.serverAttrib = &stored;
    const Rc answer =
        restObj.notify(RestoreNews::fileExists, never ? restoreAnswer::skip : rc::alreadyExists);
    // notifyInfo outlives this call, but local and stored don't: the pointers to them must be gone
    // before the first return below.
    info.promptKind = PromptKind::ask;
    info.attrib = &entry.attrib;
    info.serverAttrib = nullptr;

    if (answer == rc::abortedByUser) return answer;
    if (answer == restoreAnswer::noToAll) forAll.replaceMode = Replace::no;
    if (answer == restoreAnswer::yesToAll) forAll.replaceMode = Replace::yes;
    // noToAll ends here as well: the mode it has set is for later objects, and this one is
    // skipped. An unexpected answer skips too, so nothing is replaced without a yes.
    if (answer != restoreAnswer::replace && answer != restoreAnswer::yesToAll) return restoreAnswer::skip;
    restObj.replaceAnswer = ReplaceAnswer::replace;
    return {};
}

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
    // Besides retry, these are the only answers that go back as they are; others leave out just
    // this object.
    const bool ends = answer == rc::abortedByUser || answer == rc::diskFull || answer == rc::quotaExceeded;
    return ends || answer == restoreAnswer::retry ? answer : restoreAnswer::skipped;
}

Rc rcAskAboutPlace(restoreObj& restObj, Rc why, bool& decided) {
    constexpr Rc busyTooLong{120};
    const bool inUse = why == rc::accessDenied || why == rc::fileInUse || why == busyTooLong;
    const bool noRoom = why == rc::diskFull || why == rc::quotaExceeded || why == rc::fileTooLarge;
    if (!inUse && !noRoom) return why;
    const Rc answer = inUse ? rcHandleFileInUse(restObj) : rcHandleWriteError(restObj, why);
    // False only for a retry; an answer that ends the restore is a decision too. For a failure of
    // another kind, returned above, the caller's value stays untouched.
    decided = answer != restoreAnswer::retry;
    return answer;
}

Rc rpTellFailed(restoreObj& restObj, const restListEntry& entry, Rc why, std::uint64_t bytes) {
    constexpr Rc dataUnavailable = 14, nullSymlink = 180;
    rpSetEntryNotifyInfo(restObj, entry);
    const RestoreNews news = why == dataUnavailable ? RestoreNews::dataUnavailable
                             : why == nullSymlink   ? RestoreNews::nullSymlink
                                                    : RestoreNews::failed;
    return restObj.report(news, why, bytes);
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
