#include "session/sign_on/authentication.h"

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "platform/table.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "session/codes.h"
#include "session/conversation/server_questions.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/key_agreement.h"
#include "session/sign_on/password_utilities.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/users.h"
#include "wire/authentication_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {
namespace {

enum class Authentication : std::uint8_t { none = 0, encrypted = 1, simple = 2 };

// Node and user id prove themselves each.
bool hasTwoParts(SessionObject& session) {
    const std::uint8_t type = session.attr.sessionType;
    return (type == sessionType::general || type == sessionType::scheduled) &&
           sessTestFuncMap(session, ServerFunction::version3_5);
}

Rc encipher(SessionObject& session, const Secret& clear, std::vector<std::uint8_t>& out) {
    const auto& routine = session.routines.encipherWithPassword;
    return routine ? routine(session, KeyType::authentication, clear.revealBytes(), out)
                   : rc::authenticationFailure;
}

void takeSessionKey(SessionAttributes& attr, const AuthClient& exchange) {
    attr.sessionKey = exchange.sessionKey();
    attr.sessionKeyEstablished = true;
    attr.authenticationState = 1;
}

void forgetSessionKey(SessionAttributes& attr) {
    attr.sessionKey.clear();
    attr.sessionKeyEstablished = false;
}

Rc notAuthenticated(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    ZAR_TRACE(TR_SESSION, "Validation tokens don't match, terminating session.\n");
    attr.authenticationState = 0;
    if (!attr.temporaryPassword) return rc::authenticationFailure;
    attr.password.clear();
    attr.temporaryPassword = false;
    return rc::noPassword;
}

Rc Authenticate(SessionObject& session) {
    AuthClient exchange;
    if (Rc rc = exchange.begin(session.attr.cipherType); rc.failed()) return rc;
    std::vector<std::uint8_t> message;
    if (Rc rc = encipher(session, exchange.opening(), message); rc.failed()) return rc;
    verb::SignOnAuth auth;
    auth.authMsg = message;
    Received<verb::SignOnAuth> second;
    if (Rc rc = ask(session, auth, second); rc.failed()) return rc;
    message = exchange.answer(second->authMsg);
    if (message.empty()) return notAuthenticated(session);
    auth.authMsg = message;
    if (Rc rc = send(session, auth); rc.failed()) return rc;
    if (!exchange.serverIsKnown()) {
        ReceivedVerb verdict;  // the server has judged our proof, too, and waits until somebody takes that
        (void)session.receiveVerb(verdict);
        return notAuthenticated(session);
    }
    takeSessionKey(session.attr, exchange);
    return {};
}

// The answer to the first message; an agent inside the process may ask for the client's options before.
Rc getSignOnAuthEx(SessionObject& session, ReceivedVerb& verb, verb::SignOnAuthEx& answer) {
    if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
    if (verb.is<verb::GetClientInfo>()) {
        if (Rc rc = cuProcessGetClientInfo(session); rc.failed()) return rc;
        if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
    }
    return verb.read(answer).ok() ? rc::success : refuseVerb(session, verb, verb::SignOnAuthEx::code);
}

Rc AuthenticateEx(SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    const bool asUser = !attr.userId.empty();
    const bool asNode = !asUser || attr.userId == attr.names.node();
    AuthClient exchange;
    if (Rc rc = exchange.begin(attr.cipherType); rc.failed()) return rc;
    std::vector<std::uint8_t> node, user;
    if (asNode)
        if (Rc rc = encipher(session, exchange.opening(), node); rc.failed()) return rc;
    if (asUser)
        if (Rc rc = encipher(session, exchange.opening(), user); rc.failed()) return rc;
    verb::SignOnAuthEx auth;
    auth.authMsgNode = node;
    auth.authMsgUserid = user;
    if (Rc rc = send(session, auth); rc.failed()) return rc;

    ReceivedVerb verb;
    verb::SignOnAuthEx second;
    if (Rc rc = getSignOnAuthEx(session, verb, second); rc.failed()) return rc;
    if (asNode) node = exchange.answer(second.authMsgNode);
    if (asUser) user = exchange.answer(second.authMsgUserid);
    verb.clear();
    auth.authMsgNode = node;
    auth.authMsgUserid = user;
    if (Rc rc = send(session, auth); rc.failed()) return rc;
    if (!exchange.serverIsKnown()) {
        const Rc rc = notAuthenticated(session);
        session.attr.password.clear();
        return rc;
    }
    takeSessionKey(session.attr, exchange);
    return {};
}

Secret paddedVerifier(const Secret& password, std::uint8_t charSet) {
    std::string padded;
    padded.reserve(64);  // so that no copy is left behind
    padded.append(passwordForServer(password, charSet, true).reveal()).resize(64);
    Secret verifier(padded);
    wipe(padded.data(), padded.size());
    return verifier;
}

// Sends the password itself: for connections that nobody can read.
Rc AuthenticateSimple(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const bool isAdmin = session.options()->appType == ProgramType::admin;
    const bool asNode = !isAdmin && (attr.userId.empty() || attr.userId == attr.names.node());
    const bool asUser = isAdmin || !attr.userId.empty();
    forgetSessionKey(attr);
    if (session.routines.password)
        if (Rc rc = session.routines.password(session); rc.failed()) return rc;
    const Secret verifier = paddedVerifier(attr.password, attr.serverCharSet);
    verb::SignOnSimpleAuth auth;
    if (asNode) auth.authMsgNode = verifier;
    if (asUser) auth.authMsgUserid = verifier;
    return send(session, auth);
}

// --- The verdict ---

Rc nodeResult(std::uint8_t code) {
    constexpr std::pair<std::uint8_t, Rc> codes[] = {
        {authVerdict::accepted, rc::success},
        {authVerdict::passwordExpired, rc::passwordExpired},
        {authVerdict::expiredWithWarning, rc::passwordExpired},
        {authVerdict::locked, rc::userIdFailure},
        {authVerdict::lockedByDirectory, rc::nodeLockedByDirectory},
        {authVerdict::expiresSoon, rc::passwordExpires},
    };
    return valueIn(codes, code, rc::authenticationFailure);
}

Rc userIdResult(std::uint8_t code) {
    constexpr std::pair<std::uint8_t, Rc> codes[] = {
        {authVerdict::locked, rc::userIdLocked},
        {authVerdict::lockedByDirectory, rc::userIdLockedByDirectory},
        {24, 74},
        {25, 75},
    };
    return valueIn(codes, code, nodeResult(code));
}

// Every failure but the server's own verdict is one: nothing else may pass for "signed on".
Rc getAuthResultEx(SessionObject& session) {
    Received<verb::AuthResultEx> received;
    if (Rc rc = receive(session, received); rc.failed()) return rc;
    const verb::AuthResultEx& result = *received;
    SessionAttributes& attr = session.attr;
    if (result.resultCodeNode == authVerdict::expiresSoon) attr.nodeExpiryDays = result.daysTilExpNode;
    if (result.resultCodeUserid == authVerdict::expiresSoon) attr.userIdExpiryDays = result.daysTilExpUserid;
    attr.expiryWarning = result.resultCodeNode == authVerdict::expiredWithWarning ||
                         result.resultCodeUserid == authVerdict::expiredWithWarning;
    const Rc rc =
        combineVerdicts(attr, {nodeResult(result.resultCodeNode), userIdResult(result.resultCodeUserid),
                               result.lastAccessNode, result.lastAccessUserid});
    if (rc.ok() || rc == rc::passwordExpires) keepSaltedKey(session, result.remoteClientSessKey.secret());
    return rc;
}

Rc getAuthResult(SessionObject& session) {
    Received<verb::AuthResult> received;
    if (Rc rc = receive(session, received); rc.failed()) return rc;
    SessionAttributes& attr = session.attr;
    const Rc rc = authResult(received->resultCode);
    if (rc.failed()) {
        attr.authenticationState = attr.authentication = 0;
        return rc;
    }
    attr.authentication = attr.userIdKind;
    attr.lastAccess = received->lastAccess;
    keepSaltedKey(session, ticketOf(session));
    return {};
}

bool needsTls(SessionObject& session, bool simple) {
    const CommMethod method = session.attr.commMethod;
    const bool throughAgent = session.attr.mode == SessionMode::lanFree;
    const bool onNetwork = method == CommMethod::tcpip || method == CommMethod::v6Tcpip || throughAgent;
    if (!onNetwork || isPrivate(session)) return false;
    const SslRequired required = session.options()->sslRequired;
    return simple ? required != SslRequired::no
                  : required == SslRequired::yes || required == SslRequired::serverOnly;
}

Rc prove(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    const bool twoParts = hasTwoParts(session);
    const bool byPing = !attr.schedulerPing.empty();
    if (needsTls(session, false)) {
        ZAR_TRACE(TR_SESSION, "SSL is required but not used!\n");
        return rc::tlsRequired;
    }
    if (Rc rc = checkDemand(session); rc.failed()) return rc;
    switch (static_cast<Authentication>(attr.authenticationRequired)) {
        case Authentication::none:
            ZAR_TRACE(TR_VERBINFO, "Authentication = OFF (None)\n");
            if (byPing) {
                nlPrintf(2223, session.connection().partnerAddress());
                return rc::callerUnproven;
            }
            if (attr.signOnWithUserId) attr.authentication = attr.userIdKind;
            forgetSessionKey(attr);
            attr.authenticationWasOff = true;
            (void)pswdFStorePassword(session);
            return twoParts ? getAuthResultEx(session) : getAuthResult(session);

        case Authentication::encrypted: {
            ZAR_TRACE(TR_VERBINFO, "Authentication = ON (Encrypted)\n");
            forgetSessionKey(attr);
            const Rc rc = twoParts ? AuthenticateEx(session) : Authenticate(session);
            attr.authenticationWasOff = false;
            if (rc.failed()) return rc;
            break;
        }
        case Authentication::simple: {
            ZAR_TRACE(TR_VERBINFO, "Simple authentication\n");
            if (byPing) {
                nlPrintf(8011, session.connection().partnerAddress());
                return rc::callerWantsPassword;
            }
            if (needsTls(session, true)) {
                ZAR_TRACE(TR_SESSION, "SSL is required but no used!\n");
                return rc::tlsRequired;
            }
            if (Rc rc = AuthenticateSimple(session); rc.failed()) return rc;
            const Rc rc = getAuthResultEx(session);
            if (rc.ok() || rc == rc::passwordExpires) (void)pswdFStorePassword(session);
            return rc;
        }
        default:
            (void)errorLogWrite(
                formatNarrow("Invalid authentication method encountered: %d\n", attr.authenticationRequired));
            return rc::outOfSequence;
    }
    const Rc rc = twoParts ? getAuthResultEx(session) : getAuthResult(session);
    if (rc.ok() || rc == rc::passwordExpires) (void)pswdFStorePassword(session);
    return rc;
}

}  // namespace

// Only an agent can tell how it goes on from there; a server's word proves nothing.
bool isPrivate(const SessionObject& session) {
    return session.attr.mode == SessionMode::lanFree ? !session.attr.serverSslInfo.empty()
                                                     : session.connection().isPrivate();
}

Rc scAuthenticateTheSession(SessionObject& session) {
    if (session.attr.sessionType == sessionType::openRegistration) return {};
    const Rc rc = prove(session);
    if (rc.ok() || rc == rc::passwordExpires) return rc;
    ZAR_TRACE(TR_SESSION, "Error %d from signon authentication.\n", rc);
    (void)session.close();
    return rc;
}

Rc authResult(std::uint8_t code) {
    constexpr std::pair<std::uint8_t, Rc> codes[] = {
        {1, rc::success},
        {3, rc::passwordExpired},
        {4, rc::userIdFailure},
    };
    return valueIn(codes, code, rc::authenticationFailure);
}

Rc scPswdEncrypt(SessionObject& session, KeyType type, ByteView clear,
                 std::vector<std::uint8_t>& enciphered) {
    if (session.routines.password)
        if (Rc rc = session.routines.password(session); rc.failed()) return rc;
    SessionAttributes& attr = session.attr;
    const bool salted = usesSaltedKey(session) && type == KeyType::authentication;
    if (Rc rc = checkKeys(session, salted); rc.failed()) return rc;
    if (salted) {
        Secret key, out;
        Rc rc = saltedKeyOf(session, key);
        if (rc.ok()) rc = sessionCipher(CipherMode::encrypt, attr.cipherType, key, clear, out);
        enciphered.assign(out.revealBytes().begin(), out.revealBytes().end());
        return rc;
    }
    std::string text;
    if (type == KeyType::platform) text = platformText;
    if (type == KeyType::owner) {
        std::u16string owner = attr.names.owner();
        if (session.options()->appType != ProgramType::api) {
            if (Rc rc = psGetOwnerEx(owner); rc.failed()) return rc;
        } else if (owner.empty()) {
            owner = u"root";
        }
        text = toUtf8(owner);
    }
    std::vector<std::uint8_t> converted(text.begin(), text.end());
    cvtAsciiToEbcdic(attr.serverCharSet, converted);
    return scPswdCipher(attr.cipherType, attr.password, attr.serverCharSet, type,
                        type == KeyType::authentication ? clear : ByteView(converted), enciphered);
}

Rc scPswdDecrypt(SessionObject& session, ByteView enciphered, Secret& clear) {
    if (session.routines.password)
        if (Rc rc = session.routines.password(session); rc.failed()) return rc;
    const SessionAttributes& attr = session.attr;
    return scPswdDecipher(attr.cipherType, attr.password, attr.serverCharSet, KeyType::authentication,
                          enciphered, clear);
}

// --- Fields for the other end only ---

Rc sessEncryptField(SessionObject& session, ByteView clear, Secret& field) {
    const SessionAttributes& attr = session.attr;
    if (attr.sessionKeyEstablished)
        return sessionCipher(CipherMode::encrypt, attr.cipherType, attr.sessionKey, clear, field);
    if (!session.connection().isPrivate() && session.options()->sslRequired != SslRequired::no)
        return rc::tlsRequired;
    field = Secret(clear);
    return {};
}

Rc sessDecryptField(const SessionObject& session, ByteView field, Secret& clear) {
    const SessionAttributes& attr = session.attr;
    if (attr.sessionKeyEstablished)
        return sessionCipher(CipherMode::decrypt, attr.cipherType, attr.sessionKey, field, clear);
    clear = Secret(field);
    return {};
}

// --- Changing the password ---

Rc cuSendVerUpdVerb(SessionObject& session, ByteView oldVerifier, ByteView newVerifier) {
    verb::VerUpd update;
    update.oldVerifier = oldVerifier;
    update.newVerifier = newVerifier;
    return sendInTransaction(session, update);
}

Rc cuUpdatePassword(SessionObject& session, const Secret& newPassword, OldPassword old) {
    const SessionAttributes& attr = session.attr;
    const auto isValid = [](const Secret& password) { return !password.empty() && password.size() <= 64; };
    if (!isValid(newPassword) || (old == OldPassword::sent && !isValid(attr.password))) return rc::unexpected;
    if (usesOwnKeys(session)) {  // the sign-on has proven the old one
        Secret record, field;
        if (Rc rc = ownKeyRecord(session, newPassword, record); rc.failed()) return rc;
        if (Rc rc = sessEncryptField(session, record.revealBytes(), field); rc.failed()) return rc;
        return cuSendVerUpdVerb(session, {}, field.revealBytes());
    }
    if (!attr.sessionKeyEstablished)
        if (Rc rc = mayLearnPassword(session); rc.failed()) return rc;
    const bool complex = sessTestFuncMap(session, ServerFunction::version6_3_3);
    const auto verifier = [&](const Secret& password, Secret& field) {
        const Secret text = passwordForServer(password, attr.serverCharSet, complex);
        return sessEncryptField(session, text.revealBytes(), field);
    };
    Secret oldVerifier, newVerifier;
    if (old == OldPassword::sent)
        if (Rc rc = verifier(attr.password, oldVerifier); rc.failed()) return rc;
    if (Rc rc = verifier(newPassword, newVerifier); rc.failed()) return rc;
    return cuSendVerUpdVerb(session, oldVerifier.revealBytes(), newVerifier.revealBytes());
}

Rc cuOpenReg(SessionObject& session, const Secret& password, std::u16string_view contact) {
    if (needsTls(session, false)) return rc::tlsRequired;
    if (password.empty() || password.size() > 64 || contact.size() > 255) return rc::unexpected;
    Secret verifier;
    if (usesOwnKeys(session)) {
        if (Rc rc = ownKeyRecord(session, password, verifier); rc.failed()) return rc;
    } else {
        if (Rc rc = mayLearnPassword(session); rc.failed()) return rc;
        std::string text(password.reveal());
        if (!sessTestFuncMap(session, ServerFunction::version6_3_3)) StrUprAscii(text);
        verifier = Secret(text);
        wipe(text.data(), text.size());
    }
    verb::OpenReg registration;
    registration.verifier.setWire(verifier.revealBytes());
    registration.contact = contact;
    return sendInTransaction(session, registration);
}

Rc scSignOnAsAdmin(SessionObject& session, std::u16string_view name, const Secret& password) {
    const std::u16string upper = upperNode(name);
    Secret token;
    if (!password.empty()) {
        const Secret text = passwordForServer(password, session.attr.serverCharSet, true);
        if (Rc rc = sessEncryptField(session, text.revealBytes(), token); rc.failed()) return rc;
    }
    verb::SignOnAsAdmin signOn;
    signOn.adminName = upper;
    signOn.adminToken = token;
    Received<verb::SignOnAsAdminResp> answer;
    if (Rc rc = ask(session, signOn, answer); rc.failed()) return rc;
    session.attr.adminAuthority = answer->authority;
    session.attr.authenticationRequired = answer->authentication;
    return answer->resultCode == 0 ? rc::success : Rc(answer->resultCode + 50);
}

}  // namespace zar
