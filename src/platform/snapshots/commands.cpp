#include "platform/snapshots/commands.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/processes/process.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr int endedForTime = 124, killedForTime = 137;  // what `timeout` answers

// Writers are asked side by side.
bool isSelf(const std::string& name) {
    passwd user, *found = nullptr;
    char room[4096];
    return getpwnam_r(name.c_str(), &user, room, sizeof room, &found) == 0 && found &&
           user.pw_uid == geteuid();
}

}  // namespace

std::vector<std::u16string> argumentsOf(const TextCommand& command) {
    std::vector<std::u16string> arguments;
    const auto add = [&](const std::string& one) { arguments.push_back(toUtf16(one)); };
    // The shell goes to the directory, for it may be one that the other user can't reach by its path.
    if (!command.directory.empty()) {
        for (const char* const word : {"env", "-C"}) add(word);
        add(command.directory);
    }
    if (!command.user.empty() && !isSelf(command.user)) {
        for (const char* const word : {"runuser", "-u"}) add(word);
        add(command.user);
        add("--");
    }
    if (command.longest.count() > 0) {
        for (const char* const word : {"timeout", "-k", "1"}) add(word);
        add(std::to_string(command.longest.count()));
    }
    add("env");
    // A cron job has a shorter one, which lacks the programs for disks.
    const char* const path = std::getenv("PATH");
    add("PATH=" + std::string(path ? path : "/usr/bin:/bin") + ":/usr/sbin:/sbin");
    if (const Machine* const machine = current<Machine>()) add("MACHINE=" + machine->directory());
    for (const NamedText& one : command.variables) add(one.word + "=" + one.value);
    for (const char* const word : {"sh", "-c"}) add(word);
    add(std::string(command.line));
    return arguments;
}

DWORD runCommand(const TextCommand& command, std::string& output, const std::stop_token& stop) {
    const Program program{.arguments = argumentsOf(command), .input = "", .output = Program::Output::capture};
    const std::optional<ProgramResult> result = zar::run(program, stop);
    if (!result) return GetLastError();
    output = result->output;
    if (result->status == 0) return 0;
    const bool late = result->status == endedForTime || result->status == killedForTime;
    return command.longest.count() > 0 && late ? ERROR_SEM_TIMEOUT : ERROR_GEN_FAILURE;
}

}  // namespace zar
