/*
 * Finds the program of the mount agent, runs it with its output captured and puts its exit status
 * into words. init has to succeed first, since ExecuteShellCommand starts whatever path it left in
 * shell_. The static helpers need no agent: one picks error lines out of the output, the other
 * looks up the text of a status.
 */
#include "vm/mount/mount_agent.h"

#include <array>
#include <sstream>

#include "base/files/files.h"
#include "base/os_version.h"
#include "base/trace/trace.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "system/machine/commands.h"
#include "system/machine/installation.h"
#include "vm/mount/codes.h"

namespace zar {
namespace {

// The index is the exit status, so the order must stay: AgentStatus::mountedAlready is 5 and finds
// "Volume already mounted".
constexpr std::array<std::string_view, 38> resultTexts = {
    "",
    "Mount Failed",
    "Mount Driver Error",
    "Mount Volume Letter Busy",
    "Mount Wrong Parameters",
    "Volume already mounted",
    "Mount wrong permissions",
    "Mount Network Drive",
    "Mount Locked by Server",
    "Can not change repository",
    "Dismount successful",
    "dismount failed",
    "view successful",
    "view failed",
    "connection failed",
    "connection timed out",
    "Mount Failed to Find Repository",
    "Mount Job Not Found",
    "Mount Job Folder Not Found",
    "Mount wait for next DR",
    "Mount Job not found",
    "Mount Job Folder not found",
    "Wait for Next DR",
    "Can Not Remove Repository",
    "Repository Got Mounts",
    "Remove Success",
    "IRestore Submit Success",
    "IRestore Submit fail",
    "IRestore failed to find repository",
    "IRestore Job Not Found",
    "IRestore Job Folder Not Found",
    "IRestore wait for next DR",
    "IRestore wrong parameters",
    "IRestore wrong permissions",
    "IRestore Network Drive",
    "IRestore Locked by server",
    "IRestore Volume Letter in use",
    "IRestore Already Restored",
};

}  // namespace

// The other one is a program for a single kind of processor.
Rc WardelforVEMounter::init() {
    const auto path = registryText(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\Mendrel", u"InstallPath");
    // A value that is there but empty counts as a missing agent; without a value, the program
    // beside this one is used.
    if (path && (path->empty() || psGetProcessorType() != ProcessorType::amd64)) return rc::agentMissing;
    // The registry's path is joined as it is, so it has to end with a separator of its own.
    shell_ = path ? *path + u"shell\\MendrelShell.exe" : psGetProgramDir() + u"\\zarmount";
    ZAR_TRACE(TR_VMRESTFILE, "%s: mount command is \"%s\"\n", __func__, shell_);
    return psFileExists(shell_) ? rc::success : rc::shellMissing;
}

AgentStatus WardelforVEMounter::ExecuteShellCommand(std::vector<std::u16string> arguments,
                                                    std::string& said) const {
    // The agent's own words come first, what the caller asks for follows them.
    arguments.insert(arguments.begin(), {shell_, u"-c", u"mount"});
    // The line is put together for the trace alone, and its password is cut out before it gets
    // there.
    if (traceOn(TR_VMRESTFILE)) {
        std::string line;
        for (const std::u16string& argument : arguments) line += toUtf8(argument) + ' ';
        ZAR_TRACE(TR_VMRESTFILE, "%s: %s\n", __func__, maskPasswordInCommandLine(std::move(line)));
    }
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result);
    said = std::move(result.output);
    // If the program could not be run, its status says nothing and mountFailed stands in for it.
    // Otherwise the number is taken over even where AgentStatus has no name for it.
    const auto status = rc.ok() ? static_cast<AgentStatus>(result.status) : AgentStatus::mountFailed;
    ZAR_TRACE(TR_VMRESTFILE, "Wardel for VE Mounter: %s, rc = %d\n%s\n", resultText(status), result.status,
              said);
    return status;
}

// In "QJC0123E" the first "E" is at index 7. A line with "W" there may have an "E" further on, but
// then find gives another index and the line is left out. Lines that are kept get a tab in front.
std::string WardelforVEMounter::getQJSmessage(const std::string& said) {
    constexpr std::size_t severity = 7;
    std::istringstream lines(said);
    std::string errors;
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with("QJC") && line.find('E') == severity) errors += '\t' + line + '\n';
    return errors.empty() ? said : errors;
}

std::string_view WardelforVEMounter::resultText(AgentStatus status) {
    // A negative status becomes a huge number here, so it ends in the general text just as 38
    // does.
    const auto number = static_cast<std::size_t>(status);
    return number < resultTexts.size() ? resultTexts[number] : "Internal Error occurred";
}

std::string maskPasswordInCommandLine(std::string line) {
    const std::size_t begin = line.find("pass=");
    if (begin == line.npos) return line;
    const std::size_t blank = line.find(' ', begin);
    // The blank goes as well: "view pass=abc list" becomes "view list". Without a blank everything
    // from "pass=" on is cut.
    return line.erase(begin, blank == line.npos ? line.npos : blank + 1 - begin);
}

}  // namespace zar
