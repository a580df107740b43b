// Programs and files inside a running Linux machine, by way of its agent. The agent is root: what is done for
// somebody is done with the rights of their login.
//
//     GuestLogin login{agent, "anna"};
//     rc = login.check(password);
//     rc = login.run({"/bin/ls", "/home"}, {}, ended);
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "vm/host/libvirt.h"

namespace zar {

class GuestAgent {
public:
    using Words = std::vector<std::string>;
    struct Ended {
        std::int32_t exitCode = 0;
        std::string output;
    };

    explicit GuestAgent(Domain domain) : domain_(std::move(domain)) {}

    Rc start(const Words& words, std::string_view input, std::int64_t& process);
    // rc::guestProcessRuns, or rc::guestProcessMissing for an unknown one. It tells of an end once.
    Rc ended(std::int64_t process, Ended& ended);
    // rc::timedOut after so long: the program is ended then.
    Rc wait(std::int64_t process, Ended& ended, std::chrono::seconds limit);
    Rc run(const Words& words, std::string_view input, Ended& ended,
           std::chrono::seconds limit = std::chrono::seconds(60));
    // As root, a script of ours with names as its arguments.
    Rc script(const char* text, Words arguments, std::string_view input, Ended& ended,
              std::chrono::seconds limit = std::chrono::seconds(60));

    Rc write(const std::string& guestFile, const std::string& localFile);
    Rc read(const std::string& guestFile, const std::string& localFile);

private:
    Rc ask(const std::string& command, std::string& answer);
    Rc open(const std::string& file, const char* mode, std::int64_t& handle);

    const Domain domain_;
};

class GuestLogin {
public:
    GuestLogin(GuestAgent& agent, std::string user) : agent_(agent), user_(std::move(user)) {}

    // rc::guestLoginRefused for a wrong one, and where the guest can't check any.
    Rc check(const Secret& password);
    // The words that run a program with this login's rights; with an empty folder in "/".
    GuestAgent::Words asUser(const std::string& folder, const GuestAgent::Words& words) const;

    Rc put(const std::string& localFile, const std::string& guestFile);
    Rc get(const std::string& guestFile, const std::string& localFile);

private:
    GuestAgent& agent_;
    const std::string user_;
};

// "a 'b c' \"d\"": words as people write them, which no shell sees.
GuestAgent::Words splitParameters(std::string_view text);

}  // namespace zar
