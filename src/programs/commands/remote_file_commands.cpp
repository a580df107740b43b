// Files of another machine: zarc -agent=HOST list, get, put
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "c2c/codes.h"
#include "c2c/file_transfer.h"
#include "c2c/remote_files.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/exposed_machines.h"
#include "programs/commands/remote_commands.h"
#include "programs/console.h"
#include "programs/remote_agent.h"
#include "programs/stored_run.h"
#include "system/codes.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

// Opens the agent for a command with so many operands.
Rc begin(Console& console, const CommandLine& line, std::size_t least, std::size_t most,
         AgentSession& agent) {
    // The count is checked before the connection is opened: 'get' allows one or two operands,
    // 'put' needs two and 'list' one. The callers index the operands on the strength of this
    // check.
    if (line.operands.size() >= least && line.operands.size() <= most) return openAgent(console, line, agent);
    return console.refuse("'zarc help " + std::string(line.command->words) + "' tells what belongs to it.");
}

// Reports a failure against the path `there` and hands the code back unchanged, so callers can
// return it directly. A success prints nothing. The general rc.failed() has to remain last, or it
// would hide the particular messages.
Rc finish(Console& console, const CommandLine& line, const std::string& there, Rc rc) {
    if (rc == rc::accessDenied)
        tellFolderIsClosed(console, line, there);
    else if (isCommFailure(rc))
        console.fail("The connection to " + line.agent + " is lost. No file was changed.");
    else if (rc == rc::notDiskFile)
        console.failMissing(there + " is a folder, a pipe or a device. Only files travel.");
    else if (rc == rc::fileChanging)
        console.fail(there + " has changed while it was read, and nothing was replaced. Try again.");
    else if (rc.failed())
        console.fail(rc, windowsPathOf(there));
    return rc;
}

std::string nameOf(const std::string& path) {
    const bool hasDrive = path.find(":\\") == 1;  // elsewhere "\" is a letter
    // For "C:\data\a.txt" both separators count and "a.txt" remains. For "/srv/a\b" only "/" does,
    // which leaves "a\b". If none is found, npos + 1 wraps to 0 and the whole path is the name.
    return path.substr(path.find_last_of(hasDrive ? "/\\" : "/") + 1);
}

}  // namespace

Rc getFile(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = begin(console, line, 1, 2, agent); rc.failed()) return rc;
    const std::string& from = line.operands[0];
    std::string to = line.operands.size() > 1 ? line.operands[1] : nameOf(from);
    // A typed target that is a folder here gets the file's name: "/tmp" and "/tmp/" both become
    // "/tmp/a.txt".
    if (line.operands.size() > 1 && isFolderHere(to)) to += (to.ends_with('/') ? "" : "/") + nameOf(from);
    const Rc rc = icFileDataGet(agent.line(), from, windowsPathOf(to));
    const bool isHere = rc == rc::notOpened || rc == rc::diskFull;  // who sends needs no room
    return finish(console, line, isHere ? to : from, rc);
}

Rc putFile(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = begin(console, line, 2, 2, agent); rc.failed()) return rc;
    const std::string& from = line.operands[0];
    std::string to = line.operands[1];
    // A slash at the end marks a folder, so the source's name is put behind it.
    if (to.ends_with('/')) to += nameOf(from);
    // When access is denied, `to` is tried once more as a folder. If that fails too, rc keeps the
    // first refusal, and the message names the path as typed.
    Rc rc = icFileDataPut(agent.line(), windowsPathOf(from), to);
    // A folder there may be typed without its slash.
    if (rc == rc::accessDenied &&
        icFileDataPut(agent.line(), windowsPathOf(from), to + '/' + nameOf(from)).ok())
        rc = {};
    if (rc == rc::notOpened) return finish(console, line, from, rc::notFound);
    // A change during reading is blamed on the source, other failures on the target.
    return finish(console, line, rc == rc::fileChanging ? from : to, rc);
}

Rc listFolder(Console& console, const CommandLine& line) {
    AgentSession agent;
    if (const Rc rc = begin(console, line, 1, 1, agent); rc.failed()) return rc;
    const auto show = [&](const RemoteFile& file) {
        // The name is turned into a typed path and cut at its last "/", so entries appear without
        // their folders.
        const std::string path = typedPathOf(u"C:\\" + file.name);  // what it is called there
        console.say(formatNarrow("%14s  %-19s  %s%s", utFormatByteCount(file.size),
                                 dateToString(file.modified), path.substr(path.rfind('/') + 1),
                                 file.folder ? "/" : ""));
    };
    const std::string& folder = line.operands[0];
    std::string machine, below;
    char drive = 0;
    // A folder that doesn't belong to a machine's share is listed by the agent itself and needs no
    // login; the steps below are only for shared ones.
    if (!splitSharedFolder(folder, machine, drive, below))
        return finish(console, line, folder, listRemoteFolder(agent.line(), folder, show));
    StoredLogin login;
    // Without a login nothing is asked of the machine, and the command ends as cancelled.
    if (!loginInMachine(console, machine, login)) return rc::signOnCancelled;
    const Rc rc = listMachineFolder(agent, folder, login, show);
    // Failures of the share, the login and the connection to the machine are explained here, where
    // its name is known; finish handles the others and success.
    if (rc == rc::noGuestShare || rc == rc::outsideOfMount)
        console.fail(line.agent + " shows no backup of a Windows machine at " + machine +
                     " to this computer. 'zarc expose vm' does that.");
    else if (rc == rc::authenticationFailure)
        console.fail(machine + " refuses the login of " + toUtf8(login.userId) + '.');
    else if (rc == rc::guestNotConnected)
        console.fail(machine + " can't be reached. It has to run and to share its drives.");
    else
        return finish(console, line, folder, rc);
    return rc;
}

}  // namespace zar
