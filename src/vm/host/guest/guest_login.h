// What is done inside a machine for somebody who has a login there.
//
//     const std::unique_ptr<GuestLogin> login = GuestLogin::in(agent, "anna");
//     rc = login->check(password);                    // first
//     rc = agent.run(login->command("/home", {"/bin/ls"}), {}, ended);
//
// In a Linux machine that has the login's rights. In a Windows machine only administrators may do anything:
// its agent can't become somebody else, and what it does has all rights.
#pragma once

#include <memory>

#include "base/secret.h"
#include "vm/host/guest/guest_agent.h"

namespace zar {

class GuestLogin {
public:
    struct File {
        std::string name, type;  // "file", "directory" or "symlink"
    };

    static std::unique_ptr<GuestLogin> in(GuestAgent& agent, std::string user);
    virtual ~GuestLogin() = default;

    // rc::guestLoginRefused for a wrong one, and where the guest can't check any.
    virtual Rc check(const Secret& password) = 0;
    // The words by which the agent runs a program; an empty folder is whichever.
    virtual GuestAgent::Words command(const std::string& folder, const GuestAgent::Words& words) const = 0;
    // By its number, or by its name.
    virtual Rc end(std::int64_t process, const std::string& name) = 0;

    virtual Rc put(const std::string& localFile, const std::string& guestFile) = 0;
    virtual Rc get(const std::string& guestFile, const std::string& localFile) = 0;
    virtual Rc list(const std::string& folder, std::vector<File>& files) = 0;
    virtual Rc variable(const std::string& name, std::string& value) = 0;

protected:
    GuestLogin(GuestAgent& agent, std::string user) : agent_(agent), user_(std::move(user)) {}
    // With the rights of the login.
    Rc run(const GuestAgent::Words& words, GuestAgent::Ended& ended) {
        return agent_.run(command({}, words), {}, ended);
    }

    GuestAgent& agent_;
    const std::string user_;
};

std::unique_ptr<GuestLogin> loginInLinux(GuestAgent& agent, std::string user);
std::unique_ptr<GuestLogin> loginInWindows(GuestAgent& agent, std::string user);

}  // namespace zar
