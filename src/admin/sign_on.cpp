#include "admin/sign_on.h"

#include <algorithm>
#include <cstdlib>

#include "admin/output.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "wire/codes.h"

namespace zar {

Rc admSignOn(admState& state) {
    SessionObject& session = *state.session;
    SessionAttributes& attr = session.attr;
    attr.idType = idType::administrator;
    attr.sessionType = state.mode == AdminMode::console ? sessionType::adminConsole
                       : state.mode == AdminMode::mount ? sessionType::adminMount
                                                        : sessionType::adminGeneral;
    attr.noNotice = state.dataOnly || state.consoleIsSilent();
    attr.noPasswordRetry = state.mode == AdminMode::batch;
    attr.matchMethod = 1;
    attr.anyMatchChar = u'*';
    attr.exactMatchChar = u'?';
    state.responsePiece.clear();  // of an answer that nobody reads any more
    state.responseAt = 0;
    state.aliasCheckPending = true;
    const Rc rc = checkSession(session);
    admRcMessage(state, rc);
    ZAR_TRACE(TR_GENERAL, "%s", nlMsgText(18031, rc));
    return rc;
}

void admSignOff(admState& state) {
    CloseSess(*state.session);
    ZAR_TRACE(TR_GENERAL, "%s", nlMsgText(18033));
    (void)TerminateSess(*state.session);
    ZAR_TRACE(TR_GENERAL, "%s", nlMsgText(18034));
}

bool signOnAgain(admState& state) {
    admSignOff(state);
    state.ends = state.ends || state.follows() || state.stopped || admSignOn(state).failed();
    return !state.ends;
}

void raiseRc(admState& state, Rc rc) {
    state.maxRc = std::max(state.maxRc, std::abs(rc.number()));
}

}  // namespace zar
