// Logins of Linux machines.
#include "base/codes.h"
#include "vm/host/guest/guest_login.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto toCopy = 1h;  // a large file, from one place in the guest to another

class LinuxLogin final : public GuestLogin {
public:
    LinuxLogin(GuestAgent& agent, std::string user) : GuestLogin(agent, std::move(user)) {}

    Rc check(const Secret& password) override;
    GuestAgent::Words command(const std::string& folder, const GuestAgent::Words& words) const override;
    Rc end(std::int64_t process, const std::string& name) override;
    Rc put(const std::string& localFile, const std::string& guestFile) override;
    Rc get(const std::string& guestFile, const std::string& localFile) override;
    Rc list(const std::string& folder, std::vector<File>& files) override;
    Rc variable(const std::string& name, std::string& value) override;
};

Rc LinuxLogin::check(const Secret& password) {
    constexpr int nobodyChecks = 127;
    std::string input(password.reveal());
    input += '\0';
    GuestAgent::Ended ended;
    const Rc rc = agent_.script(
        "for p in /sbin /usr/sbin; do [ ! -x $p/unix_chkpwd ] || exec $p/unix_chkpwd \"$1\" nonull; done; "
        "exit 127",
        {user_}, input, ended);
    wipe(input.data(), input.size());
    if (rc.failed()) return rc;
    if (ended.exitCode == 0) return {};
    return failure(rc::guestLoginRefused, ended.exitCode == nobodyChecks
                                              ? "the guest has no unix_chkpwd, which checks passwords"
                                              : "the guest refuses the login of " + user_);
}

GuestAgent::Words LinuxLogin::command(const std::string& folder, const GuestAgent::Words& words) const {
    GuestAgent::Words all{"su",
                          "-s",
                          "/bin/sh",
                          "-c",
                          "cd -- \"$0\" && exec \"$@\"",
                          "--",
                          user_,
                          folder.empty() ? "/" : folder};
    all.insert(all.end(), words.begin(), words.end());
    return all;
}

// The agent writes and reads a file of its own; the user's is opened with the user's rights.
Rc LinuxLogin::put(const std::string& localFile, const std::string& guestFile) {
    GuestAgent::Ended ended;
    if (const Rc rc = agent_.script("umask 077; mktemp /tmp/.zar.XXXXXX", {}, {}, ended); rc.failed())
        return rc;
    const std::string between = ended.output.substr(0, ended.output.find('\n'));
    if (ended.exitCode != 0 || between.empty()) return rc::writeFailed;
    const Rc sent = agent_.write(between, localFile);
    constexpr int notWhole = 3;
    const Rc rc = agent_.script(
        "su -s /bin/sh -c ': >\"$0\" || exit 1; cat >\"$0\" || { rm -f \"$0\"; exit 3; }' -- \"$1\" \"$2\" "
        "<\"$3\"; "
        "s=$?; rm -f \"$3\"; exit $s",
        {user_, sent.ok() ? guestFile : "/dev/null", between}, {}, ended, toCopy);
    if (sent.failed()) return sent;
    if (rc.failed() || ended.exitCode == 0) return rc;
    return ended.exitCode == notWhole ? rc::diskFull : rc::accessDenied;
}

Rc LinuxLogin::get(const std::string& guestFile, const std::string& localFile) {
    GuestAgent::Ended ended;
    const Rc rc = agent_.script(
        "umask 077; t=$(mktemp /tmp/.zar.XXXXXX) && su -s /bin/sh -c 'cat <\"$0\"' -- \"$1\" \"$2\" >$t && "
        "echo $t || "
        "{ rm -f $t; exit 1; }",
        {user_, guestFile}, {}, ended, toCopy);
    if (rc.failed()) return rc;
    if (ended.exitCode != 0) return rc::notFound;
    const std::string between = ended.output.substr(0, ended.output.find('\n'));
    const Rc read = agent_.read(between, localFile);
    (void)agent_.script("rm -f \"$1\"", {between}, {}, ended);
    return read;
}

Rc LinuxLogin::end(std::int64_t process, const std::string& name) {
    GuestAgent::Ended ended;
    const Rc rc = name.empty() ? run({"kill", std::to_string(process)}, ended)
                               : run({"pkill", "-x", "--", name}, ended);
    return rc.ok() && ended.exitCode != 0 ? rc::guestProcessMissing : rc;
}

Rc LinuxLogin::list(const std::string& folder, std::vector<File>& files) {
    constexpr int missing = 4, refused = 5;
    GuestAgent::Ended ended;
    const Rc rc = run(
        {"/bin/sh", "-c",
         "[ -d \"$1\" ] || exit 4; cd -- \"$1\" && [ -r . ] || exit 5; for f in * .[!.]* ..?*; do "
         "if [ -L \"$f\" ]; then t=symlink; elif [ -d \"$f\" ]; then t=directory; elif [ -e \"$f\" ]; then "
         "t=file; "
         "else continue; fi; printf '%s/%s\\0' $t \"$f\"; done",
         "sh", folder},
        ended);
    if (rc.failed()) return rc;
    if (ended.exitCode == missing) return rc::notFound;
    if (ended.exitCode != 0) return ended.exitCode == refused ? rc::accessDenied : rc::readFailed;
    for (std::size_t at = 0, end; (end = ended.output.find('\0', at)) != std::string::npos; at = end + 1) {
        const std::size_t slash = ended.output.find('/', at);
        files.push_back(
            {ended.output.substr(slash + 1, end - slash - 1), ended.output.substr(at, slash - at)});
    }
    return {};
}

Rc LinuxLogin::variable(const std::string& name, std::string& value) {
    GuestAgent::Ended ended;
    if (const Rc rc = run({"/bin/sh", "-c", "printf %s \"${" + name + "?}\""}, ended); rc.failed()) return rc;
    if (ended.exitCode != 0) return rc::notFound;
    value = std::move(ended.output);
    return {};
}

}  // namespace

std::unique_ptr<GuestLogin> loginInLinux(GuestAgent& agent, std::string user) {
    return std::make_unique<LinuxLogin>(agent, std::move(user));
}

std::unique_ptr<GuestLogin> GuestLogin::in(GuestAgent& agent, std::string user) {
    return agent.isWindows() ? loginInWindows(agent, std::move(user)) : loginInLinux(agent, std::move(user));
}

}  // namespace zar
