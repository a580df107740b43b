#include "session/sign_on/sign_on.h"

#include "base/codes.h"
#include "base/current.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/policy/policy_object.h"
#include "reduction/codes.h"
#include "reduction/key_ring.h"
#include "session/codes.h"
#include "session/conversation/server_questions.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/connecting.h"
#include "session/sign_on/key_agreement.h"
#include "session/sign_on/password_change.h"
#include "session/sign_on/password_file.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/proxy_nodes.h"
#include "session/sign_on/sign_on_exchange.h"
#include "session/sign_on/user_id.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::uint8_t otherUserKind = 2;
constexpr int fewTries = 3, manyTries = 10;

// Programs whose people sit elsewhere, or that have none.
bool registersNobody(ProgramType type) {
    return type == ProgramType::api || type == ProgramType::acceptor || type == ProgramType::webClient ||
           type == ProgramType::javaGui;
}

void forgetOtherUser(SessionAttributes& attr) {
    if (attr.signOnWithUserId && attr.userIdKind == otherUserKind) attr.userId.clear();
}

void forgetStoredPassword(SessionObject& session) {
    if (session.options()->appType != ProgramType::api) return;
    const KeyOwner names = storeNames(session);
    if (PasswordFile* store = current<PasswordFile>()) (void)store->deletePassword(names.node, names.server);
    session.attr.parentAffinityId = 0;
}

// --- The sign-on routine ---

// The name under which passwords are kept stays that of the node's own server.
void choosePrimaryServer(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const Options options = session.options();
    const bool keepsName = sessTestFuncMap(session, ServerFunction::version7_1) && options->failOverMode &&
                           !options->myPrimaryServerName.empty();
    attr.primaryServerName = keepsName ? options->myPrimaryServerName : attr.serverName;
    if (options->myPrimaryServerName.empty())
        (void)session.optionSet->change([&](clientOptions& changed) {
            changed.myPrimaryServerName = attr.serverName;
            return rc::success;
        });
    ZAR_TRACE(TR_SESSION, "Primary Server Name set: %s\n", attr.primaryServerName);
}

// How the server took the user id decides what the next try asks for.
Rc judgeEnhanced(SessionObject& session, Rc enhanced) {
    SessionAttributes& attr = session.attr;
    if (!attr.signOnWithUserId || !sessTestFuncMap(session, ServerFunction::version3_5)) return enhanced;
    if (attr.userIdKind == 3 && (enhanced == rc::nodeUnknown || enhanced == rc::userIdRejected)) {
        attr.userId.clear();
        return {};
    }
    if (enhanced == rc::passwordExpired) attr.authenticationState = 3;
    if (enhanced == rc::nodeUnknown) attr.authenticationState = 5;
    if (enhanced == rc::userIdFailure) attr.authenticationState = 6;
    if (enhanced == rc::userIdRejected) attr.authenticationState = 7;
    return enhanced;
}

bool endsConversation(Rc rc) {
    return isCommFailure(rc) || rc == rc::outOfSequence || rc == rc::noMemory;
}

Rc scSignOnTheSession(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    if (attr.largeVerbs && !sessTestFuncMap(session, ServerFunction::extendedData)) attr.largeVerbs = false;
    recogniseServer(session);
    if (Rc rc = cuSignOn(session); rc.failed()) return rc;
    choosePrimaryServer(session);

    Rc enhanced;
    if (attr.idType == idType::node && sessTestFuncMap(session, ServerFunction::version3)) {
        if (Rc rc = cuSignOnEnhanced(session); rc.failed()) return rc;
        enhanced = judgeEnhanced(session, cuSignOnEResp(session));
        if (endsConversation(enhanced)) return enhanced;
    }
    Rc result = cuSignOnResp(session);
    if (result == rc::passwordExpired) {
        attr.parentAffinityId = 0;
        attr.authenticationState = enhanced == rc::passwordExpired ? 4 : 2;
    }
    if (result.ok()) result = enhanced;
    if (result.ok() && attr.mode == SessionMode::lanFree) return cuProcessGetClientInfo(session);
    return result;
}

// The server would have to call again: such a session stays open for the new password.
bool staysOpen(SessionObject& session, Rc rc) {
    return rc == rc::passwordExpired && session.attr.start != SessionStart::byClient &&
           sessTestFuncMap(session, ServerFunction::version5_5);
}

// --- Opening ---

// One call of OpenSess: what the sign-on answers decides about another try.
class Opening {
public:
    explicit Opening(SessionObject& session) : session_(session), attr_(session.attr) {}

    Rc run() {
        while (true) {
            const Rc rc = scOpenAndSignOn(session_);
            again_ = false;
            const Rc result = judge(rc);
            if (!again_) return result;
            (void)session_.close();
        }
    }

private:
    Rc judge(Rc rc) {
        switch (rc.number()) {
            case rc::authenticationFailure.number():
                return wrongPassword();
            case rc::noPassword.number():
                return nothingStored();
            case rc::passwordExpires.number():
                return retryWrong(PasswordExpiring(session_), manyTries);
            case rc::passwordExpired.number():
                return expired();
            case rc::nodeUnknown.number():
                return attr_.sessionType < sessionType::adminConsole ? unknownNode() : unknownAdministrator();
            case rc::userIdRejected.number():
                if (attr_.signOnWithUserId) attr_.userId.clear();
                return rc;
            case rc::userIdFailure.number():
                return attr_.signOnWithUserId && attr_.authenticationState == 6 ? rc::userIdLocked : rc;
            default:
                return rc;
        }
    }

    bool tryAgain(int most) {
        again_ = ++tries_ < most;
        return again_;
    }
    Rc retryWrong(Rc rc, int most) {
        if (rc == rc::authenticationFailure) (void)tryAgain(most);
        return rc;
    }

    Rc wrongPassword() {
        attr_.password.clear();
        attr_.storePassword = false;
        if (std::exchange(attr_.passwordFromStore, false)) return wrongStoredPassword();
        sessionPrompts().notice(session_, SessionNotice::wrongPassword);
        if (!attr_.noPasswordRetry) (void)tryAgain(fewTries);
        return rc::authenticationFailure;
    }

    // Somebody may have changed it meanwhile, or a change of our own was interrupted.
    Rc wrongStoredPassword() {
        forgetStoredPassword(session_);
        if (!attr_.schedulerPing.empty()) return rc::authenticationFailure;
        const KeyOwner names = storeNames(session_);
        PasswordFile& store = *current<PasswordFile>();
        const bool pending = store.getPending(names.node, names.server, attr_.password).ok();
        (void)session_.close();
        const Rc rc = scOpenAndSignOn(session_);
        if (rc == rc::nodeUnknown) forgetOtherUser(attr_);
        if (rc == rc::authenticationFailure) return askForStored();
        if (rc != rc::passwordExpires && rc.failed()) return rc;
        if (pending) (void)store.promotePending(names.node, names.server);
        return {};
    }

    // What people answer takes its place once the server has accepted it.
    Rc askForStored() {
        attr_.password.clear();
        attr_.passwordFromStore = false;
        attr_.storedPasswordRefused = true;
        sessionPrompts().notice(session_, SessionNotice::storedPasswordWrong);
        if (!attr_.noPasswordRetry) (void)tryAgain(fewTries);
        return rc::authenticationFailure;
    }

    Rc nothingStored() {
        attr_.password.clear();
        forgetStoredPassword(session_);
        if (!current<PasswordFile>() || !tryAgain(fewTries))
            sessionPrompts().notice(session_, SessionNotice::noPassword);
        return rc::noPassword;
    }

    Rc expired() {
        if (session_.options()->appType == ProgramType::odbcDriver) return rc::passwordExpired;
        const bool generates = session_.options()->passwordAccess == PasswordAccess::generate;
        const Rc rc = retryWrong(PasswordExpired(session_), generates ? manyTries : fewTries);
        if (generates && rc == rc::authenticationFailure && !again_)
            sessionPrompts().notice(session_, SessionNotice::retriesUsedUp);
        return rc;
    }

    Rc unknownNode() {
        forgetOtherUser(attr_);
        if (attr_.authenticationState == 5) return rc::signOnCancelled;
        const bool open = attr_.registration == 1;
        if (!open || (registersNobody(session_.options()->appType) && !attr_.interactive))
            return rc::nodeUnknown;
        return scRegisterNode(session_);
    }

    Rc unknownAdministrator() {
        Registration data;
        data.node = session_.options()->nodeName;
        data.password = attr_.password;
        if (sessionPrompts().askRegistration(session_, data).ok()) return rc::nodeUnknown;
        attr_.names.setNode(session_.options()->nodeName);
        (void)tryAgain(fewTries);
        return rc::nodeUnknown;
    }

    SessionObject& session_;
    SessionAttributes& attr_;
    int tries_ = 0;
    bool again_ = false;
};

// Node name and password from options or people, then the method.
Rc prepare(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const Options options = session.options();
    const bool asks = !attr.signOnWithUserId ||
                      (options->appType == ProgramType::backup && !options->nodeName.empty() && !attr.child);
    NodeQuestion question;
    question.node = options->nodeName;
    if (attr.signOnWithUserId && !attr.offeredNode.empty()) question.node = attr.offeredNode;
    question.passwordIsStored = options->passwordAccess == PasswordAccess::generate;
    if (asks) {
        if (Rc rc = sessionPrompts().askNode(session, question); rc.failed()) return rc;
        setNodeNameOption(session, question.node);
        if (!question.password.empty()) attr.password = question.password;
    }
    const bool usesOption =
        attr.sessionType != sessionType::adminGeneral && options->appType != ProgramType::odbcDriver;
    if (usesOption && attr.password.empty() && options->passwordAccess == PasswordAccess::prompt)
        attr.password = options->password;
    fillStartUpFromOptions(session);
    return session.init();
}

void showNotice(SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    if (attr.child || attr.mode == SessionMode::objectSet || attr.noNotice ||
        session.options()->appType == ProgramType::odbcDriver)
        return;
    sessionPrompts().signedOn(session, {attr.serverName, attr.serverType, attr.serverVersion,
                                        attr.compression, attr.serverDate, attr.lastAccess, attr.mode});
}

}  // namespace

Rc OpenSess(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    if (session.state() == sUninit)
        if (Rc rc = prepare(session); rc.failed()) return rc;
    if (session.options()->localBackupset ? attr.mode != SessionMode::objectSet : attr.initialiseOnly)
        return {};
    sessionPrompts().notice(session, SessionNotice::connecting);
    const Rc rc = Opening(session).run();
    if (rc.ok()) {
        showNotice(session);
        return {};
    }
    if (isCommFailure(rc) && attr.mode == SessionMode::lanFree)
        sessionPrompts().notice(session, SessionNotice::lanFreeFailed);
    CloseSess(session);
    return rc;
}

void CloseSess(SessionObject& session) {
    (void)session.close();
}

Rc TerminateSess(SessionObject& session) {
    return session.terminate();
}

Rc scDefaultSignOn(SessionObject& session) {
    const auto broken = [&](Rc rc) {
        ZAR_TRACE(TR_SESSION, "scDefaultSignOn(): Error %d\n", rc);
        if (!staysOpen(session, rc)) session.breakOff();
        return rc;
    };
    SessionAttributes& attr = session.attr;
    if (Rc rc = cuIdentify(session); rc.failed()) return broken(rc);
    if (Rc rc = cuIdentifyResp(session); rc.failed()) return broken(rc);
    if (!attr.schedulerPing.empty())
        if (Rc rc = cuProcessSchedPing(session, attr.schedulerPing); rc.failed()) return rc;
    const bool isAgent = attr.mode != SessionMode::lanFree &&
                         attr.serverFunctions.has(ServerFunction::version4_2) &&
                         !attr.serverFunctions.has(ServerFunction::dbServer) &&
                         session.options()->appType != ProgramType::admin;
    if (isAgent && !testFlag(TEST_ALLOWDIRECTSA)) return rc::agentAnswered;
    if (Rc rc = scPrepareUserId(session); rc.failed()) return rc;
    if (Rc rc = scSignOnTheSession(session); rc.failed()) return broken(rc);
    const Rc authenticated = scAuthenticateTheSession(session);
    if (authenticated.failed() && authenticated != rc::passwordExpires) return authenticated;
    if (Rc rc = scSetPassword(session); rc.failed()) return rc;
    return authenticated;
}

// --- Changes that people want ---

Rc scChangePassword(SessionObject& session, const Secret& oldPassword, const Secret& newPassword) {
    SessionNames& names = session.attr.names;
    const bool wasProxy = names.proxy;
    if (Rc rc = changePassword(session, oldPassword, newPassword); rc.failed()) return rc;
    if (Rc rc = OpenSess(session); rc.failed() || !wasProxy) return rc;
    Rc rc = cuProxyNodeBegin(session, names.asNode());
    if (rc.ok()) rc = cuProxyNodeOpResp(session);
    names.proxy = rc.ok();
    return rc;
}

Rc scSignOnAsUser(SessionObject& session) {
    if (!sessTestFuncMap(session, ServerFunction::version3_5)) return rc::serverTooOld;
    SessionAttributes& attr = session.attr;
    const Options before = session.options();
    const std::u16string userBefore = attr.userId;
    const Secret passwordBefore = attr.password;

    UserIdQuestion question;
    question.form = UserIdQuestion::Form::both;
    if (before->appType == ProgramType::backupGui || attr.interactive) {
        question.node = before->nodeName;
        question.userId = userBefore.empty() ? before->nodeName : userBefore;
    }
    if (Rc rc = sessionPrompts().askUserId(session, question); rc.failed()) return rc;
    if (question.node.empty()) return rc::nodeNameInvalid;

    (void)session.close();
    StrUprAscii(question.node);
    StrUprAscii(question.userId);
    attr.userId = question.userId.empty() ? question.node : question.userId;
    attr.password = question.password;
    attr.passwordFromStore = false;
    const auto setNode = [&](std::u16string_view node, bool switched) {
        (void)session.optionSet->change([&](clientOptions& options) {
            options.nodeName = node;
            options.nodeSwitched = switched;
            return rc::success;
        });
        attr.names.setNode(node);
    };
    setNode(question.node, before->nodeSwitched || question.node != before->nodeName);
    const Rc rc = OpenSess(session);
    if (rc.failed()) {
        attr.userId = userBefore;
        attr.password = passwordBefore;
        setNode(before->nodeName, before->nodeSwitched);
    }
    return rc;
}

void installRoutines(SessionObject& session) {
    const Options options = session.options();
    session.policy = std::make_shared<psqHandle>(session.optionSet);
    const bool generates = options->passwordAccess == PasswordAccess::generate && current<PasswordFile>();
    session.routines.password = generates ? pswdFGetPassword : scPromptPassword;
    session.routines.encipherWithPassword = scPswdEncrypt;
    session.routines.expiredPassword = PasswordExpiredGenerate;
    session.routines.signOn = scDefaultSignOn;
    (void)generateKeyPassword(session);  // asked for again with the server's options
}

}  // namespace zar
