#include "session/sign_on/password_change.h"

#include <algorithm>
#include <optional>

#include "base/codes.h"
#include "base/current.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "session/conversation/server_events.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/connecting.h"
#include "session/sign_on/key_agreement.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/user_id.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

// A session says who it is in another way while it changes a password.
class KeepIdentity {
public:
    explicit KeepIdentity(SessionAttributes& attr)
        : attr_(attr), type_(attr.sessionType), idType_(attr.idType), node_(attr.names.authorizingNode()) {}
    ~KeepIdentity() { putBack(); }
    KeepIdentity(const KeepIdentity&) = delete;
    KeepIdentity& operator=(const KeepIdentity&) = delete;

    void putBack() {
        attr_.sessionType = type_;
        attr_.idType = idType_;
        if (attr_.names.authorizingNode() != node_) attr_.names.setNode(node_);
    }
    void becomeNode() {
        putBack();
        attr_.sessionType = sessionType::nodeUpdate;
    }
    void becomeAdministrator() {
        attr_.sessionType = sessionType::adminUpdate;
        attr_.idType = idType::administrator;
        attr_.names.setNode(attr_.userId);
    }
    std::uint8_t type() const { return type_; }

private:
    SessionAttributes& attr_;
    const std::uint8_t type_, idType_;
    const std::u16string node_;
};

bool isSignedOn(Rc rc) {
    return rc.ok() || rc == rc::passwordExpires;
}

bool hasUserId(SessionObject& session) {
    return session.attr.signOnWithUserId && sessTestFuncMap(session, ServerFunction::version3_5);
}

bool generates(const SessionObject& session) {
    return session.options()->passwordAccess == PasswordAccess::generate;
}

bool breaksRule(Rc rc) {
    return rc.number() >= 259 && rc.number() <= 262;
}

// The node's new password: first into the store, then to the server, then for good.
// A session that has ended got no answer: nobody knows which one holds, and both stay.
Rc replaceNodePassword(SessionObject& session, const Secret& fresh, OldPassword old) {
    if (!keepsPassword(session)) return cuUpdatePassword(session, fresh, old);
    PasswordFile& store = *current<PasswordFile>();
    const KeyOwner names = storeNames(session);
    if (Rc rc = store.setPending(names.node, names.server, fresh); rc.failed()) return rc;
    const Rc rc = cuUpdatePassword(session, fresh, old);
    if (rc.ok()) return store.promotePending(names.node, names.server);
    if (session.isSignedOn()) (void)store.dropPending(names.node, names.server);
    return rc;
}

// What people learn of a password that was not changed.
void noticeFailure(SessionObject& session, Rc rc) {
    const SessionNotice notice = breaksRule(rc) ? static_cast<SessionNotice>(rc.number())
                                 : rc == rc::passwordAgainstRules || rc == rc::authenticationFailure
                                     ? SessionNotice::passwordRejected
                                     : SessionNotice::failed;
    sessionPrompts().notice(session, notice);
}

// Signs on under the identity at hand and changes that one's password.
Rc signOnAndChange(SessionObject& session, const Secret& fresh) {
    (void)session.close();
    Rc rc = scOpenAndSignOn(session, LockStore::no);
    if (isSignedOn(rc)) rc = cuUpdatePassword(session, fresh);
    if (rc.failed()) (void)session.close();
    return rc;
}

Rc signOnAgain(SessionObject& session) {
    (void)session.close();
    const Rc rc = scOpenAndSignOn(session, LockStore::no);
    if (rc != rc::passwordExpires) return rc;
    if (!generates(session)) (void)PasswordExpiring(session);
    return {};
}

std::optional<std::uint16_t> daysLeft(const SessionAttributes& attr) {
    const std::uint16_t node = attr.nodeExpiryDays, user = attr.userIdExpiryDays;
    switch (attr.authentication) {
        case 1:
            return node;
        case 2:
            return user;
        case 3:
            return node == 0 || user == 0 ? std::max(node, user) : std::min(node, user);
        default:
            return std::nullopt;
    }
}

}  // namespace

// --- Expired ---

Rc PasswordExpired(SessionObject& session) {
    const bool prompts = !generates(session) || session.attr.authenticationState == 3;
    PasswordFileLock lock;
    Rc rc;
    if (prompts)
        rc = PasswordExpiredPrompt(session);
    else if (!session.attr.noPasswordStore)
        rc = lock.lock();
    if (!prompts && rc.ok() && session.routines.expiredPassword)
        rc = session.routines.expiredPassword(session);
    if (rc.ok()) {
        sessionPrompts().notice(session, SessionNotice::passwordChanged);
        const bool isMain = session.attr.start == SessionStart::mainOfServerInitiated &&
                            sessTestFuncMap(session, ServerFunction::version5_5);
        return isMain ? rc::passwordExpired : signOnAgain(session);
    }
    if (!generates(session)) {
        noticeFailure(session, rc);
        if (rc == rc::passwordAgainstRules || breaksRule(rc)) return rc::authenticationFailure;
    }
    return rc;
}

Rc PasswordExpiredGenerate(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    KeepIdentity identity(attr);
    attr.sessionType = sessionType::nodeUpdate;
    const bool staysOpen = session.isSignedOn() && attr.start != SessionStart::byClient &&
                           sessTestFuncMap(session, ServerFunction::version5_5);
    if (!staysOpen) (void)session.close();
    Rc rc = staysOpen ? scAuthenticateTheSession(session) : scOpenAndSignOn(session, LockStore::no);
    Secret fresh;
    if (isSignedOn(rc)) rc = pswdFGenerateFor(session, fresh);
    if (rc.ok()) rc = pswdFGetPassword(session);
    if (rc.ok()) rc = replaceNodePassword(session, fresh, OldPassword::sent);
    if (rc.ok()) {
        attr.password = fresh;
        attr.passwordFromStore = keepsPassword(session);
        return {};
    }
    ZAR_TRACE(TR_SESSION, "PasswordExpiredGenerate(): failed, rc(%d)\n", rc);
    (void)session.close();
    attr.password.clear();
    return rc;
}

Rc PasswordExpiredPrompt(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const bool userIdCase = hasUserId(session);
    if (userIdCase && attr.userId.empty()) attr.userId = session.options()->nodeName;
    PasswordChange change;
    change.who = signOnName(session);
    change.oldPassword = attr.password;
    change.expiryWarning = attr.expiryWarning;
    if (Rc rc = sessionPrompts().askNewPassword(session, change); rc.failed()) return rc;
    attr.password = change.oldPassword;

    KeepIdentity identity(attr);
    const std::uint8_t state = attr.authenticationState;
    if (!userIdCase)
        attr.sessionType =
            identity.type() < sessionType::adminConsole ? sessionType::nodeUpdate : sessionType::adminUpdate;
    else if (state == 2)
        identity.becomeNode();
    else if (state == 3 || state == 4)
        identity.becomeAdministrator();
    else
        return rc::systemError;

    if (Rc rc = signOnAndChange(session, change.newPassword); rc.failed()) return rc;
    if (userIdCase && state == 4) {
        identity.becomeNode();
        const Rc rc = signOnAndChange(session, change.newPassword);
        if (rc.failed() && !sessTestFuncMap(session, ServerFunction::version6_3_3)) return rc;
    }
    attr.password = change.newPassword;
    return {};
}

Rc PasswordExpiring(SessionObject& session) {
    if (!generates(session)) {
        sessionPrompts().passwordExpires(session, daysLeft(session.attr));
        return {};
    }
    Secret fresh;
    if (Rc rc = pswdFGenerateFor(session, fresh); rc.failed()) return rc;
    if (Rc rc = replaceNodePassword(session, fresh, OldPassword::omitted); rc.failed()) {
        ZAR_TRACE(TR_TRUSTED, "PasswordExpiring: Unable to set the node password. rc = %d\n", rc);
        return rc;
    }
    session.attr.password = fresh;
    session.attr.passwordFromStore = keepsPassword(session);
    return {};
}

// --- The node's password after a sign-on with a user id ---

Rc scSetPassword(SessionObject& session) {
    constexpr std::uint8_t userIdOnly = 2, nodeAndUser = 3;
    const SessionAttributes& attr = session.attr;
    if (session.options()->nodeSwitched || attr.authentication != userIdOnly) return {};
    if (!generates(session) && attr.userIdKind != nodeAndUser) return {};

    Rc rc = rc::passwordAgainstRules;
    for (int tries = 0; tries < 3 && rc == rc::passwordAgainstRules; ++tries) {
        Secret fresh = attr.password;
        if (session.options()->nodeName != attr.userId)
            if (Rc generated = pswdFGenerateFor(session, fresh); generated.failed()) return generated;
        rc = replaceNodePassword(session, fresh, OldPassword::omitted);
        if (rc.failed())
            ZAR_TRACE(TR_TRUSTED, "scSetPassword: Unable to set the node password. rc = %d\n", rc);
        if (!generates(session)) rc = {};
        if (rc.ok()) (void)cuLogEvent(eventTo::server, &session, 14083, attr.names.node());
    }
    return rc;
}

// --- Changes that people want ---

Rc changePassword(SessionObject& session, const Secret& oldPassword, const Secret& newPassword) {
    SessionAttributes& attr = session.attr;
    if (oldPassword.size() > longestPassword || newPassword.size() > longestNewPassword) {
        sessionPrompts().notice(session, SessionNotice::passwordRejected);
        return rc::passwordAgainstRules;
    }
    const bool userIdCase = hasUserId(session);
    PasswordChange change;
    change.who = signOnName(session);
    change.oldPassword = oldPassword;
    change.newPassword = newPassword;
    if (Rc rc = sessionPrompts().askMissingPasswords(session, change); rc.failed()) return rc;

    attr.names.proxy = false;
    (void)session.close();
    attr.password = change.oldPassword;
    attr.passwordFromStore = false;
    const std::uint8_t signedOnAs = attr.authentication;
    Rc rc;
    {
        KeepIdentity identity(attr);
        const bool changesUser = userIdCase && (signedOnAs == 2 || signedOnAs == 3);
        bool changesNode = !changesUser || signedOnAs == 3;
        if (session.state() == sUninit) {
            session.routines.password = scPromptPassword;
            fillStartUpFromOptions(session);
            rc = session.init();
        }
        if (changesUser) {
            identity.becomeAdministrator();
            if (rc.ok()) rc = signOnAndChange(session, change.newPassword);
        } else if (!userIdCase && identity.type() >= sessionType::adminConsole) {
            attr.sessionType = sessionType::adminUpdate;
            if (rc.ok()) rc = signOnAndChange(session, change.newPassword);
            changesNode = false;
        }
        if (rc.ok() && changesNode) {
            identity.becomeNode();
            (void)session.close();
            rc = scOpenAndSignOn(session);
            attr.password = change.oldPassword;  // the sign-on may have put it into the store
            if (isSignedOn(rc)) rc = replaceNodePassword(session, change.newPassword, OldPassword::sent);
        }
    }
    const bool authenticationIsOff = attr.authenticationRequired == 0;
    (void)session.close();
    if (rc.failed()) {
        attr.password.clear();
        noticeFailure(session, rc);
        return session.options()->appType == ProgramType::api ? rc::authenticationFailure : rc;
    }
    attr.password = change.newPassword;
    sessionPrompts().notice(session, SessionNotice::passwordChanged);
    if (authenticationIsOff) sessionPrompts().notice(session, SessionNotice::authenticationOff);
    return {};
}

// --- A node that the server does not know yet ---

Rc scRegisterNode(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    Registration registration;
    registration.node = session.options()->nodeName;
    registration.isElsewhere = isElsewhere(session);
    registration.hasKnownIt = hasKnownNode(session);
    if (registration.isElsewhere && !attr.ssl)
        sessionPrompts().notice(session, SessionNotice::passwordReadable);
    // What is stored is another server's.
    if (!attr.passwordFromStore) registration.password = attr.password;
    attr.passwordFromStore = false;
    if (Rc rc = sessionPrompts().askRegistration(session, registration); rc.failed()) {
        (void)session.close();
        (void)session.terminate();
        return rc;
    }
    setNodeNameOption(session, registration.node);
    if (!registration.node.empty()) attr.names.setNode(registration.node);
    attr.password = registration.password;

    Rc rc = scPromptPassword(session);
    if (rc.ok()) {
        KeepIdentity identity(attr);
        attr.sessionType = sessionType::openRegistration;
        (void)session.close();
        rc = scOpenAndSignOn(session);
        if (isSignedOn(rc)) rc = cuOpenReg(session, attr.password, registration.contact);
    }
    (void)session.close();
    // Another program may have registered it meanwhile. Then the sign-on shows whether this password counts.
    const bool isThere = rc == rc::nodeUnknown || rc == Rc(abortReason::duplicateObject);
    if (rc.failed() && !isThere) {
        if (rc != rc::tlsRequired) sessionPrompts().notice(session, SessionNotice::registrationFailed);
        return rc;
    }
    attr.serverAffinityId = 0;
    attr.storePassword = true;
    if (!isThere)
        if (rc = pswdFStorePassword(session); rc.failed()) return rc;
    rc = scOpenAndSignOn(session);
    if (rc == rc::nodeUnknown) sessionPrompts().notice(session, SessionNotice::registrationFailed);
    return rc == rc::passwordExpires ? rc::success : rc;
}

}  // namespace zar
