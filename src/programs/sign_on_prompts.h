// What people are asked, and hear, when a session begins.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "programs/console.h"
#include "session/prompts.h"

namespace zar {

// The server that a session speaks with: after a fail-over another one than the options name.
struct ServerPlace {
    std::string host, way;  // "backup.example.org", "port 1500"
};
ServerPlace placeOfServer(const SessionObject& session);

class SignOnPrompts : public SessionPrompts {
public:
    explicit SignOnPrompts(Console& console) : console_(console) {}

    Rc askPassword(SessionObject& session, const SignOnName& who, Secret& password) override;
    Rc askNewPassword(SessionObject& session, PasswordChange& change) override;
    Rc askRegistration(SessionObject& session, Registration& registration) override;
    Rc allowOlderServer(SessionObject& session) override;
    Rc askEncryptionKey(SessionObject& session, bool isFirst, Secret& key) override;
    Rc meetServer(const ServerMeeting& meeting) override;
    void notice(SessionObject& session, SessionNotice notice) override;
    void signedOn(SessionObject& session, const SignedOnNotice& notice) override;
    void information(SessionObject& session, const SessionInformation& known) override;
    Rc actsFor(SessionObject& session, std::u16string_view node, Rc result) override;
    void passwordExpires(SessionObject& session, std::optional<std::uint16_t> days) override;

    // Whoever only looks for backups that there must be registers nobody.
    enum class Registers : std::uint8_t { never, whenConfirmed, always };
    Registers registers = Registers::whenConfirmed;
    // Somebody named another machine: when the server does not know this one, that one is meant.
    std::atomic<bool> mayBeOther = false;
    std::atomic<bool> isUnknown = false;  // so it was

private:
    bool takesOption(Secret& password);
    void forgetTyped();
    Rc nobodyAnswers(std::string_view why);
    // 0 only when people say yes. `otherwise` is what else they can do when nobody is there.
    Rc confirm(const std::string& what, std::string_view question, std::string_view otherwise);

    Console& console_;
    std::atomic<bool> optionTaken_ = false;
    std::mutex typedMutex_;  // guards the next two
    // By node: all sessions of a command ask, and people answer once.
    std::map<std::u16string, Secret> typed_;
    std::u16string olderServer_;  // that may learn the password
};

}  // namespace zar
