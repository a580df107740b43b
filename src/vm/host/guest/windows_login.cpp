// Logins of Windows machines. A program of ours checks the password there; the rest does the agent by itself.
#include <chrono>
#include <random>
#include <thread>

#include "base/codes.h"
#include "base/text/format.h"
#include "platform/text/text.h"
#include "system/machine/installation.h"
#include "vm/host/guest/guest_login.h"
#include "vm/host/services.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

class WindowsLogin final : public GuestLogin {
public:
    WindowsLogin(GuestAgent& agent, std::string user) : GuestLogin(agent, std::move(user)) {}

    Rc check(const Secret& password) override;
    GuestAgent::Words command(const std::string& folder, const GuestAgent::Words& words) const override;
    Rc end(std::int64_t process, const std::string& name) override;
    Rc put(const std::string& localFile, const std::string& guestFile) override {
        return agent_.write(guestFile, localFile);
    }
    Rc get(const std::string& guestFile, const std::string& localFile) override {
        return agent_.read(guestFile, localFile);
    }
    Rc list(const std::string& folder, std::vector<File>& files) override;
    Rc variable(const std::string& name, std::string& value) override;
};

// Only administrators can write to the folder of Windows: in another one somebody could put a library beside
// the program, which then runs with all rights.
Rc WindowsLogin::check(const Secret& password) {
    constexpr int isWrong = 1, isOther = 3;
    std::string folder, programs64;
    if (Rc rc = variable("SystemRoot", folder); rc.failed()) return rc;
    if (Rc rc = variable("ProgramW6432", programs64); rc.failed()) return rc;
    const std::u16string program =
        psGetGuestProgramDir() + (programs64.empty() ? u"vmscan" : u"vmkrvvss") + u"\\GuestLogin.exe";
    std::random_device random;
    const std::string there = folder + formatNarrow("\\zar-%08x%08x.exe", random(), random());
    Rc rc = agent_.write(there, linuxPath(program));
    if (rc == rc::notFound) return rc::guestProgramsMissing;

    std::string input(password.reveal());
    input += '\0';
    GuestAgent::Ended ended, removed;
    if (rc.ok()) rc = agent_.run({there, user_}, input, ended);
    wipe(input.data(), input.size());
    // Windows may keep a program for a moment after its end.
    const GuestAgent::Words removal{"cmd.exe", "/c", "del",   "/f",  "/q",   there,
                                    "&",       "if", "exist", there, "exit", "1"};
    for (int tries = 50; tries > 0; --tries) {
        const bool isAsked = agent_.run(removal, {}, removed).ok();
        if (!isAsked || removed.exitCode == 0) break;
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    if (rc.failed() || ended.exitCode == 0) return rc;
    return failure(rc::guestLoginRefused,
                   ended.exitCode == isWrong   ? "the guest refuses the login of " + user_
                   : ended.exitCode == isOther ? user_ + " is no administrator of the guest"
                                               : "the guest can't check the login of " + user_);
}

GuestAgent::Words WindowsLogin::command(const std::string& folder, const GuestAgent::Words& words) const {
    if (folder.empty()) return words;
    GuestAgent::Words all{"cmd.exe", "/c", "cd", "/d", folder, "&&"};
    all.insert(all.end(), words.begin(), words.end());
    return all;
}

Rc WindowsLogin::end(std::int64_t process, const std::string& name) {
    GuestAgent::Ended ended;
    const Rc rc = run(
        {"taskkill.exe", "/F", name.empty() ? "/PID" : "/IM", name.empty() ? std::to_string(process) : name},
        ended);
    return rc.ok() && ended.exitCode != 0 ? rc::guestProcessMissing : rc;
}

// The shell tells folders and files apart by what it is asked for.
Rc WindowsLogin::list(const std::string& folder, std::vector<File>& files) {
    if (folder.find_first_of("\"%&|<>^") != folder.npos) return rc::invalidParameter;
    GuestAgent::Ended ended;
    Rc rc = run({"cmd.exe", "/c", "if", "not", "exist", folder + "\\.", "exit", "4"}, ended);
    if (rc.ok() && ended.exitCode != 0) return rc::notFound;
    for (const auto& [type, kind] : {std::pair("directory", "/ad"), std::pair("file", "/a-d")}) {
        if (rc.ok()) rc = run({"cmd.exe", "/u", "/c", "dir", "/b", kind, folder}, ended);
        if (rc.failed()) return rc;
        std::u16string names;  // as 16-bit units, for no code page has all of them
        for (std::size_t i = 0; i + 1 < ended.output.size(); i += 2)
            names += static_cast<char16_t>(static_cast<unsigned char>(ended.output[i]) |
                                           static_cast<unsigned char>(ended.output[i + 1]) << 8);
        for (std::size_t at = 0, end; ended.exitCode == 0 && (end = names.find(u"\r\n", at)) != names.npos;
             at = end + 2)
            files.push_back({toUtf8(names.substr(at, end - at)), type});
    }
    return {};
}

Rc WindowsLogin::variable(const std::string& name, std::string& value) {
    // Everybody can write to that of the agent.
    const std::string asked = '%' + (name == "TEMP" ? "SystemRoot" : name) + '%';
    GuestAgent::Ended ended;
    const Rc rc = run({"cmd.exe", "/c", "echo", asked}, ended);
    if (rc.ok() && ended.exitCode != 0) return rc::readFailed;
    value = ended.output.substr(0, ended.output.find_first_of("\r\n"));
    if (value == asked) value.clear();  // there is none
    return rc;
}

}  // namespace

std::unique_ptr<GuestLogin> loginInWindows(GuestAgent& agent, std::string user) {
    return std::make_unique<WindowsLogin>(agent, std::move(user));
}

}  // namespace zar
