// The commands of texts. They run in the shell and find what they work with in variables, never inside
// the line.
#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/processes/process.h"
#include "platform/snapshots/texts.h"
#include "platform/types.h"

namespace zar {

// A value of a component that stops or starts for a restore: see TextCommand::lock.
inline constexpr std::string_view programLock = "program lock";

struct TextCommand {
    std::string_view line;
    std::vector<NamedText> variables;
    // Who runs it: a name, or an Owner's text, who is told nothing that stands in our environment. Empty: who
    // runs this process.
    std::string user = {};
    std::string directory = {};         // where; a Linux path
    std::chrono::seconds longest = {};  // it is ended then, with all that it started; 0: never
    std::string lock = {};              // a file that is locked until it ends, also without this process
    bool isList = false;                // only its standard output counts, unless it fails
    std::size_t most = 64 << 20;        // bytes that it can print; what follows is lost
    // The directory is its open file number 9, and it works elsewhere.
    bool hasOpenDirectory = false;
    // The folder in /proc of a process whose container it runs in, held open, as programs find it: the number
    // may be another one's by now. With the programs that are there and an open directory; for an Owner's
    // text alone.
    std::string container = {};
    bool endsWithUs = false;  // when this process is killed, it is asked to end with all that it started
};

// Answers 0, ERROR_SEM_TIMEOUT when it took too long, or ERROR_GEN_FAILURE when it failed: what it printed is
// in `output` then. Whoever asks it to stop ends it, with all that it started.
DWORD runCommand(const TextCommand& command, std::string& output, const std::stop_token& stop = {});

// Until it has ended that has this lock, also when who called it was killed. False: it seems to hang.
bool waitForCommand(const std::string& lock);

// Tells people by way of the machine; without one nobody hears it.
void noticeOnce(const std::string& text);

// What this process has open, as programs that it starts find it.
std::string pathForPrograms(const Descriptor& opened);

// The same as a program to start.
Program programOf(const TextCommand& command);

}  // namespace zar
