// What sessions ask and tell the people at the console of a command-line program.
#pragma once

#include "session/prompts.h"

namespace zar {

class ConsolePrompts : public SessionPrompts {
public:
    // Whether somebody can be asked: not in batch mode.
    explicit ConsolePrompts(const bool& asks) : asks_(asks) {}

    Rc askNode(SessionObject&, NodeQuestion&) override;  // rc::signOnCancelled without an answer
    Rc askPassword(SessionObject&, const SignOnName&, Secret&) override;  // the option PASSWORD comes first
    Rc askNewPassword(SessionObject&, PasswordChange&) override;
    Rc askMissingPasswords(SessionObject&, PasswordChange&) override;
    Rc askRegistration(SessionObject&, Registration&) override;  // nobody becomes an administrator so
    Rc meetServer(const ServerMeeting&) override;
    void notice(SessionObject&, SessionNotice) override;
    void signedOn(SessionObject&, const SignedOnNotice&) override;
    void passwordExpires(SessionObject&, std::optional<std::uint16_t> days) override;

private:
    bool mayAsk() const;

    const bool& asks_;
    bool optionTaken_ = false;
};

}  // namespace zar
