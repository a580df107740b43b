#include "platform/snapshots/commands.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <thread>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/snapshots/owner.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr int endedForTime = 124, killedForTime = 137;  // what `timeout` answers
// `timeout` waits for what it has killed, and that may wait for a file system that never answers.
constexpr std::chrono::seconds timeToBeKilled(3);
constexpr std::chrono::minutes longestWait(11);  // those of writers are ended after ten
constexpr std::chrono::milliseconds betweenLooks(10);

using Words = std::vector<std::string>;

// Whom a command runs as, when that is not who runs this process.
class OtherUser {
public:
    explicit OtherUser(const std::string& text) {
        if (text.empty()) return;
        owner_ = Owner::fromText(text);
        // Writers are asked side by side.
        passwd room, *found = nullptr;
        char texts[4096];
        const int error = owner_ ? getpwuid_r(owner_->user, &room, texts, sizeof texts, &found)
                                 : getpwnam_r(text.c_str(), &room, texts, sizeof texts, &found);
        if (error || !found) {
            user_ = owner_ ? std::to_string(owner_->user) : text;
            group_ = owner_ ? std::to_string(owner_->group) : text;
        } else {
            user_ = std::to_string(found->pw_uid);
            group_ = std::to_string(owner_ ? owner_->group : found->pw_gid);
            facts_ = {std::string("HOME=") + found->pw_dir, std::string("SHELL=") + found->pw_shell,
                      std::string("USER=") + found->pw_name, std::string("LOGNAME=") + found->pw_name};
        }
    }
    bool isOther() const { return !user_.empty() && user_ != std::to_string(geteuid()); }

    // What is there may have been made to harm: it gets no rights but those, and nothing of ours. `nsenter`
    // is root still when it sees those files: a message in any other language would load libraries of theirs.
    Words beginningIn(const std::string& container) const {
        return {"env",
                "LC_ALL=C",
                "setpriv",
                "--no-new-privs",
                "nsenter",
                "--mount=" + container + "/ns/mnt",
                "--pid=" + container + "/ns/pid",
                "--ipc=" + container + "/ns/ipc",
                "--uts=" + container + "/ns/uts",
                "--net=" + container + "/ns/net",
                "--setgid=" + group_,
                "--setuid=" + user_,
                "env",
                "-i"};
    }

    Words beginning() const {
        Words words = {"setpriv",
                       "--reuid=" + user_,
                       "--regid=" + group_,
                       "--inh-caps=-all",
                       facts_.empty() ? "--clear-groups" : "--init-groups",
                       "env"};
        words.insert(words.end(), facts_.begin(), facts_.end());
        return words;
    }

private:
    std::optional<Owner> owner_;
    std::string user_, group_;
    Words facts_;
};

}  // namespace

Program programOf(const TextCommand& command) {
    const OtherUser user(command.user);
    Words words;
    const auto add = [&](const Words& more) { words.insert(words.end(), more.begin(), more.end()); };
    // Our own directory is not for everybody, and theirs may be one that they can't reach by its path.
    const bool isHere = command.container.empty();
    if (!command.directory.empty() || user.isOther())
        add({"env", "-C", command.directory.empty() || command.hasOpenDirectory ? "/" : command.directory});
    // Users can stop what is theirs, but not who measures the time.
    if (command.longest.count() > 0) add({"timeout", "-k", "1", std::to_string(command.longest.count())});
    // What a command has started, and leaves behind, has no part in the lock.
    // Who holds it stays until the command has ended, or "timeout" would take that for ended, too.
    if (!command.lock.empty()) {
        // Others who could open it might lock it, too.
        static_cast<void>(Descriptor(::open(command.lock.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600)));
        add({"env", "--ignore-signal=TERM", "flock", "--close", command.lock, "env",
             "--default-signal=TERM"});
    }
    if (command.hasOpenDirectory) add({"sh", "-c", "exec 9<\"$0\" && exec \"$@\"", command.directory});
    add(!isHere ? user.beginningIn(command.container) : user.isOther() ? user.beginning() : Words{"env"});
    // A cron job has a shorter one, which lacks the programs for disks.
    const char* const path = isHere ? std::getenv("PATH") : "/usr/local/bin:/usr/bin:/bin:/usr/local/sbin";
    add({"PATH=" + std::string(path ? path : "/usr/bin:/bin") + ":/usr/sbin:/sbin"});
    if (const Machine* const machine = current<Machine>(); machine && isHere)
        add({"MACHINE=" + machine->directory()});
    for (const NamedText& one : command.variables) add({one.word + "=" + one.value});
    add({"sh", "-c", std::string(command.line)});
    std::vector<std::u16string> arguments;
    for (const std::string& word : words) arguments.push_back(toUtf16(word));
    return {
        .arguments = std::move(arguments),
        .isOthers = user.isOther(),
        .endsWithUs = command.endsWithUs,
        .most = command.most,
        .longest = command.longest.count() > 0 ? command.longest + timeToBeKilled : std::chrono::seconds()};
}

void noticeOnce(const std::string& text) {
    if (Machine* const machine = current<Machine>()) machine->noticeOnce(toUtf16(text));
}

std::string pathForPrograms(const Descriptor& opened) {
    return "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(opened.number());
}

bool waitForCommand(const std::string& lock) {
    const auto until = std::chrono::steady_clock::now() + longestWait;
    const Descriptor opened(::open(lock.c_str(), O_RDONLY | O_CLOEXEC));
    while (opened.open() && flock(opened.number(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        if (std::chrono::steady_clock::now() >= until) return false;
        std::this_thread::sleep_for(betweenLooks);
    }
    return true;
}

DWORD runCommand(const TextCommand& command, std::string& output, const std::stop_token& stop) {
    Program program = programOf(command);
    program.input = "";
    program.output = command.isList ? Program::Output::separate : Program::Output::capture;
    const std::optional<ProgramResult> result = zar::run(program, stop);
    if (!result) return GetLastError();
    output = result->output;
    if (result->status == 0) return 0;
    output += result->errors;
    const bool late = result->status == endedForTime || result->status == killedForTime;
    return command.longest.count() > 0 && late ? ERROR_SEM_TIMEOUT : ERROR_GEN_FAILURE;
}

}  // namespace zar
