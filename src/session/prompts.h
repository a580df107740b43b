// What sessions ask the people who use them, and what they tell them. A program
// installs its console or its windows (Present<SessionPrompts>). Without it, and for
// every question that it leaves as it is here, nobody can be asked.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "session/sign_on/session_attributes.h"

namespace zar {

class SessionObject;

inline constexpr std::size_t longestPassword = 64;  // bytes

enum class SessionNotice : std::uint16_t {
    registrationImpossible = 1,
    registrationFailed = 2,
    failed = 4,
    passwordChanged = 5,
    authenticationOff = 6,  // at the server: it takes any password
    connecting = 7,
    wrongPassword = 10,
    storedPasswordWrong = 11,
    passwordReadable = 12,  // by others on the way to the server; the next one that is sent
    noPasswordStore = 13,
    passwordRejected = 15,
    lanFreeFailed = 16,
    noPassword = 168,
    // The new password breaks a rule of the server: 259 to 262.
    retriesUsedUp = 446,
};

// Who signs on.
struct SignOnName {
    std::u16string name;
    bool isUserId = false;  // else a node
};

struct PasswordChange {
    SignOnName who;
    Secret oldPassword, newPassword;
    bool expiryWarning = false;
};

struct NodeQuestion {
    std::u16string node;  // what is offered, then what was chosen
    Secret password;      // may be given along with it
    bool passwordIsStored = false;
};

struct UserIdQuestion {
    enum class Form : std::uint8_t { nodeOrUser = 9, nodeOnly = 10, both = 11 };
    Form form = Form::nodeOnly;
    std::u16string node, userId;
    Secret password;
    bool firstTry = true;
    bool passwordIsStored = false;
};

struct Registration {
    std::u16string node;
    Secret password;
    std::u16string contact;    // at most 255 characters
    bool isElsewhere = false;  // the server: then somebody may pose as the one that knows the node
    bool hasKnownIt = false;   // as it has proven before
};

struct SignedOnNotice {
    std::u16string serverName, serverType;
    FourPartVersion serverVersion;
    std::uint8_t compression = 0;
    dsDate serverDate, lastAccess;
    SessionMode mode = SessionMode::direct;
};

// A server whose certificate nobody knows yet.
struct ServerMeeting {
    std::string server;       // "backup.example.org:1500"
    std::string fingerprint;  // of the certificate
    bool hasChanged = false;  // it had another one before: somebody else may answer in its place
};

// All as texts to show.
struct SessionInformation {
    std::u16string serverName, serverType, serverVersion, lastAccess, retentionProtection;
    std::u16string agentName, agentType, agentVersion, agentSsl;
    std::u16string connection, authority, backupDelete, archiveDelete, ssl, deduplication;
    std::u16string authorizingNode, owner, fromNode, queryOwner;
};

class SessionPrompts {
public:
    virtual ~SessionPrompts() = default;

    // Questions answer 0 when the fields are filled, else what the session then ends with.
    virtual Rc askNode(SessionObject&, NodeQuestion&);                   // 0 without a name: none is offered
    virtual Rc askPassword(SessionObject&, const SignOnName&, Secret&);  // rc::authenticationFailure
    virtual Rc askNewPassword(SessionObject&, PasswordChange&);          // rc::passwordExpired
    virtual Rc askMissingPasswords(SessionObject&, PasswordChange&);     // the same, unless both are there
    virtual Rc askRegistration(SessionObject&, Registration&);           // 0, or rc::nodeUnknown elsewhere
    // The server is older, or says so, and would learn the password.
    virtual Rc allowOlderServer(SessionObject&);            // rc::serverUnproven
    virtual Rc askUserId(SessionObject&, UserIdQuestion&);  // 0
    // Of what the session reads; `isFirst` until a wrong one was typed.
    virtual Rc askEncryptionKey(SessionObject&, bool isFirst, Secret&);  // rc::encryptionKeyMissing
    // The session acts for a node now, or could not begin to. A failure ends it.
    virtual Rc actsFor(SessionObject&, std::u16string_view node, Rc result);  // 0

    // 0 to know it from now on. Else rc::keyDatabaseMissing, or rc::certificateRefused for a changed one.
    virtual Rc meetServer(const ServerMeeting&);

    virtual void notice(SessionObject&, SessionNotice) {}
    virtual void signedOn(SessionObject&, const SignedOnNotice&) {}
    virtual void information(SessionObject&, const SessionInformation&) {}
    virtual void passwordExpires(SessionObject&, std::optional<std::uint16_t> /*days*/) {}
};

// Never null: the program's, or one that nobody answers.
SessionPrompts& sessionPrompts();

}  // namespace zar
