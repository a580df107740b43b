// Programs and files inside a running machine, by way of its agent, which may do everything there. What is
// done for somebody is the matter of guest_login.h.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/host/libvirt/libvirt.h"

namespace zar {

class GuestAgent {
public:
    using Words = std::vector<std::string>;
    struct Ended {
        std::int32_t exitCode = 0;
        std::string output;
    };

    explicit GuestAgent(Domain domain) : domain_(std::move(domain)) {}

    bool isWindows();

    Rc start(const Words& words, std::string_view input, std::int64_t& process);
    // rc::guestProcessRuns, or rc::guestProcessMissing for an unknown one. It tells of an end once.
    Rc ended(std::int64_t process, Ended& ended);
    // rc::timedOut after so long: the program is ended then.
    Rc wait(std::int64_t process, Ended& ended, std::chrono::seconds limit);
    Rc run(const Words& words, std::string_view input, Ended& ended,
           std::chrono::seconds limit = std::chrono::seconds(60));
    // In a Linux machine, as root: a script of ours with names as its arguments.
    Rc script(const char* text, Words arguments, std::string_view input, Ended& ended,
              std::chrono::seconds limit = std::chrono::seconds(60));

    Rc write(const std::string& guestFile, const std::string& localFile);
    Rc read(const std::string& guestFile, const std::string& localFile);

private:
    Rc ask(const std::string& command, std::string& answer);
    Rc open(const std::string& file, const char* mode, std::int64_t& handle);

    const Domain domain_;
    std::optional<bool> isWindows_;
};

// "a 'b c' \"d\"": words as people write them, which no shell sees.
GuestAgent::Words splitParameters(std::string_view text);

}  // namespace zar
