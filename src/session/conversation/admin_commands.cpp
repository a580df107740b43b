#include "session/conversation/admin_commands.h"

#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/sign_on/authentication.h"
#include "wire/server_verbs.h"

namespace zar {

Rc cuAdmCmd(SessionObject& session, const Secret& command, ImpliedCommit commit, Confirmation confirmation) {
    ZAR_TRACE(TR_VERBINFO, "%s\n%s\n", nlMsgText(20701, command),
              nlMsgText(20702, commit == ImpliedCommit::yes ? "TRUE" : "FALSE",
                        confirmation == Confirmation::requested ? "REQUESTED" : "NONE"));
    const Secret text = passwordForServer(command, session.attr.serverCharSet, true);
    Secret field = text;
    if (session.attr.sessionKeyEstablished)
        if (Rc rc = sessEncryptField(session, text.revealBytes(), field); rc.failed()) return rc;
    verb::AdmCmd verb;
    verb.command = field;
    verb.impliedCommit = commit == ImpliedCommit::yes;
    verb.confirmation = confirmation == Confirmation::requested;
    const Rc rc = send(session, verb);
    if (rc.failed()) ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20705, rc));
    return rc;
}

Rc cuGetAdmCmdResp(SessionObject& session, std::string& piece) {
    piece.clear();
    ReceivedVerb verb;
    if (Rc rc = session.receiveVerb(verb); rc.failed()) {
        ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20707, rc));
        return rc;
    }
    if (!verb.is<verb::AdmCmdResp>()) ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20708, verb.view().code()));
    if (!verb.is<verb::AdmCmdResp>()) return refuseVerb(session, verb, verb::AdmCmdResp::code);
    const ByteView text = verb.view().body();
    piece.assign(reinterpret_cast<const char*>(text.data()), text.size());
    return {};
}

}  // namespace zar
