// Files of a machine's backup, back into the machine while it runs.
#include <algorithm>
#include <atomic>
#include <filesystem>
#include <system_error>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/shown_lines.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/console.h"
#include "programs/remote_agent.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/transport/tcp_connect.h"
#include "settings/client_options.h"
#include "vm/files_back/agent_way.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/files_back.h"
#include "vm/files_back/remote_mount.h"
#include "vm/files_back/share_way.h"
#include "vm/guest/guest_credentials.h"
#include "vm/model/codes.h"
#include "vm/mount/mount_list.h"
#include "vm/restore/guest_login.h"

namespace zar {
namespace {

// People may call a machine by its name in the network. That counts for who can sign on there: another one
// could have taken the name.
bool isKnownAs(Client& client, const std::string& machine, const std::string& typed) {
    StoredLogin login;
    // The login is looked up under the machine's own name, not the typed one. Without a stored
    // login the typed name is not accepted.
    if (GetGuestCredentials(toUtf16(machine), login).failed()) return false;
    // Handed to vmAuthenticateVm to try a candidate. It turns down a machine of another name
    // before the password is used.
    const auto tries = [&](const vmEntry& one, const GuestLogin& with) {
        // Whoever has taken the name would hear the password.
        if (StriCmp(one.vi.vmName.view(), toUtf16(machine)) != 0) return rc::machineMissing;
        // The constructor below reports through this whether the sign-on worked.
        Rc rc;
        std::string value;
        WsGuestOperations guest(optCurrentSet(), one.vi.vmName.view(), toUtf8(with.user), with.password, rc);
        // The value of PATH is thrown away: that it can be read shows that the login works inside
        // the guest.
        return rc.ok() ? guest.ReadEnvironmentVariable("PATH", value) : rc;
    };
    GuestFound found;
    const Rc rc =
        vmAuthenticateVm(*client.newSession(), {toUtf16(typed), login.userId, login.password}, tries, found);
    // Both are needed: the sign-on must have worked, and the machine it reached must bear the
    // expected name. Upper and lower case count as equal.
    return rc.ok() && StriCmp(found.vmName, toUtf16(machine)) == 0;
}

// Puts the codes it knows into words and stays silent on others. The callers return the code in
// either case.
void explain(Console& console, Rc rc, const std::string& machine, const std::string& user,
             const FilesBackRequest& request) {
    if (rc == rc::machineMissing)
        console.failMissing("There is no virtual machine '" + machine + "'; 'zarc query vm' lists them.");
    else if (rc == rc::guestLoginRefused)
        console.fail(machine + " refuses the login of " + user + ". Nothing was copied.");
    else if (rc == rc::accessDenied)
        console.fail(user + " may not write there: " + request.destination);
    else if (rc == rc::notFound)
        console.failMissing("There is no " + request.source);
    else if (rc == rc::hostRefused && visdk())
        console.fail("Nothing can be copied into " + machine + ": " + visdk()->visdkGetLastSOAPError());
    else if (rc == rc::writeFailed || rc == rc::diskFull)
        console.fail("Nothing was copied: " + machine + " has no room for it, or refuses what it holds.");
}

// The server hears of it, too.
Rc copy(Console& console, SessionObject& session, const std::string& machine, GuestWay& way,
        const FilesBackRequest& request, FilesBackResult& result) {
    // Atomic because the interrupt sets it while the copy reads it. It is declared before the
    // interrupt guard, which refers to it and so has to be destroyed first.
    std::atomic<bool> stopped = false;
    const StopAtInterrupt interrupt([&] { stopped = true; });
    FLRExtendedSummary summary(toUtf16(machine), session);
    // Opened before the first byte moves and closed after bringFilesBack, whatever came of it, so
    // a failed copy is recorded with its code too.
    summary.FLRStartExtendedSummaryTable();
    const Rc rc = bringFilesBack(
        way, request,
        [&](const FilesBackResult& soFar) {
            // A shift by 20 divides by 1048576: 5242880 bytes are shown as 5 MB.
            console.progress(formatNarrow("%s: %llu of %llu MB copied", machine, soFar.bytes >> 20,
                                          soFar.bytesAhead >> 20));
            // False asks bringFilesBack to stop, so an interrupt takes effect at the next report
            // of progress.
            return !stopped;
        },
        result);
    summary.FLRFinishExtendedSummaryTable(result, rc);
    console.endProgress();
    if (rc.ok())
        for (const std::string& told : tellFilesBack(result, machine)) console.say(told);
    // Not tied to the code: whenever the result isn't whole, the console notes that something was
    // left out.
    if (!result.isWhole()) console.noteLeftOut();
    return rc;
}

Rc copyByAgent(Console& console, SessionObject& session, const std::string& machine, const StoredLogin& login,
               const FilesBackRequest& request) {
    const std::string user = toUtf8(login.userId);
    // Set first by the sign-on of the guest, then by the copy. A failure of either ends up in
    // explain below.
    Rc rc;
    WsGuestOperations guest(optCurrentSet(), toUtf16(machine), user, login.password, rc);
    FilesBackResult result;
    if (rc.ok()) {
        // Built only after the sign-on has worked, since it works through guest.
        AgentWay way(guest);
        rc = copy(console, session, machine, way, request, result);
    }
    if (rc.failed()) explain(console, rc, machine, user, request);
    return rc;
}

// Where it is in the network: by its name, else as its agent says.
std::string addressOfMachine(const std::string& machine) {
    // A name that the network can resolve is taken as it is, which saves opening the host for a
    // list of machines.
    if (!hostAddress(toUtf16(machine), CommMethod::tcpip).empty()) return machine;
    MachineRun run;
    VmList machines;
    // The list is asked for only when the name can't be resolved. The machine's name must match
    // exactly, and an entry without an address is passed over.
    if (run.vmBackupInit(optCurrentSet(), MachineTask::query).ok() &&
        run.vmGetVMList({.text = u"all-vm", .keepsAll = true, .isForBackup = false}, machines).ok())
        for (const auto& one : machines)
            if (one->vi.vmName.view() == toUtf16(machine) && !one->vi.ipAddress.empty())
                return toUtf8(one->vi.ipAddress.view());
    // With no address found the name itself goes back, so the caller has something to try and its
    // connection tells of the failure.
    return machine;
}

// Windows lets its administrators reach each drive over the network.
Rc copyToDrive(Console& console, SessionObject& session, const vmFileLevelRestoreDataSet& dataSet, char drive,
               const StoredLogin& login, const FilesBackRequest& request) {
    const std::string& machine = dataSet.VMName;
    const std::string host = addressOfMachine(machine), user = toUtf8(login.userId);
    // Declared before share and way, hence destroyed after them. Keep this order when adding to
    // the method.
    vmNetworkShareUtils shares(host);
    std::unique_ptr<RemoteShare> share;
    std::string said;
    // A failed connection is told with the text in said and ends here; explain is for failures of
    // the copy itself.
    if (const Rc rc = connectDriveOf(dataSet, host, drive, login, share, said, &shares); rc.failed())
        return console.refuse(rc, said);
    ShareWay way(*share);
    FilesBackResult result;
    // A drive 'C' gives "C:". It is set before the copy, because copy() hands the result on to
    // tellFilesBack.
    result.drive = {drive, ':'};
    const Rc rc = copy(console, session, machine, way, request, result);
    if (rc.failed()) explain(console, rc, machine, user, request);
    return rc;
}

// The computer that shows the backup copies, over the network.
Rc copyElsewhere(Console& console, const std::shared_ptr<SessionObject>& session,
                 const vmFileLevelRestoreDataSet& dataSet, const StoredLogin& login,
                 const FilesBackRequest& request) {
    const std::string host = addressOfMachine(dataSet.VMName), user = toUtf8(login.userId);
    // One volume with a drive letter is enough to take the machine for a Windows one.
    const bool isWindows = std::ranges::any_of(dataSet.Volumes, isDrive);
    if (!isWindows && hasLinuxMountPartner(session->attr.names.authorizingNode())) {
        vmAPISendData::MountProxy partner;
        // Tries the login before the other computer is asked to copy. Only a refused login ends
        // the attempt; after other failures the agent is still asked.
        const Rc rc = vmAuthenticateLinux(host, user, login.password, session, partner);
        if (rc == rc::authenticationFailure)
            return console.refuse(
                rc, host + " does not let " + user + " in, or is not reached by SSH. Nothing was copied.");
    }
    AgentSession agent;
    if (const Rc rc = openAgentOf(console, toUtf16(dataSet.HostName), *session, agent); rc.failed())
        return rc;
    // The copy runs on the other computer, so there is no progress callback to stop it. An
    // interrupt cuts the connection instead.
    const StopAtInterrupt interrupt([&] { agent.line().abort(); });
    std::string said;
    // When top is set, the files go to their old place, and an empty destFile is sent in place of
    // a path. Otherwise the destination goes along as prepare left it.
    const Rc rc = askToCopyIntoMachine(agent.line(),
                                       {.mountID = dataSet.MountID,
                                        .vmHost = host,
                                        .userName = user,
                                        .password = login.password,
                                        .sourceFile = request.source,
                                        .destFile = request.top.empty() ? request.destination : ""},
                                       said);
    while (said.ends_with('\n')) said.pop_back();
    // Counts as done for the caller, which gets an empty code; that files are missing is kept by
    // noteLeftOut.
    if (rc == rc::someFilesFailed) {
        console.say(said);
        console.noteLeftOut();
        return {};
    }
    // A lost connection is told apart from a refusal, because it leaves open how much has arrived.
    // The number of the code is shown only when the agent sent no text.
    if (rc.ok())
        console.say(said);
    else if (isCommFailure(rc))
        console.fail("The connection to " + dataSet.HostName +
                     " is lost, and the copy may be there in part.");
    else
        console.fail(said.empty()
                         ? dataSet.HostName + " could not copy it (" + std::to_string(rc.number()) + ")."
                         : said);
    return rc;
}

// "/mnt/then/srv/*.db": by their names, in all folders below.
Rc listFound(Console& console, std::string root) {
    std::string pattern = "*";
    const std::size_t slash = root.rfind('/');
    if (root.find_first_of("*?", slash) != root.npos) {
        pattern = root.substr(slash + 1);
        root.erase(slash);
    }
    std::atomic<bool> stopped = false;
    const StopAtInterrupt interrupt([&] { stopped = true; });
    bool any = false;
    // Called for each match; its return value lets an interrupt end the scan. Folders are marked
    // with a slash at the end.
    const auto show = [&](const ScannedFile& file) {
        any = true;
        console.row(formatNarrow("%14s  %-19s  %s%s", utFormatByteCount(file.size),
                                 dateToString(dateFromTime(file.changed)), file.path,
                                 file.isFolder ? "/" : ""));
        return !stopped;
    };
    // A folder that can't be read is told by name and noted with accessDenied, so that the listing
    // isn't taken for complete.
    const auto tell = [&](const std::string& folder) {
        console.failMissing(folder + " can't be read: what lies in it is not listed.");
        console.noteTold(rc::accessDenied);
    };
    const Rc rc = scanFiles(root, pattern, show, tell);
    // A root that doesn't exist and a scan without matches get the same message. In the second
    // case the code returned is still a success.
    if (rc == rc::notFound || (rc.ok() && !any))
        console.failMissing("Nothing of this name is in " + root + '.');
    return rc;
}

// A file or folder of a backup, and where it goes.
struct FileOfMachine {
    // Points to the mount that holds the source. restoreIntoMachine sets it to null to mark a file
    // that is to be dropped.
    const vmFileLevelRestoreDataSet* dataSet = nullptr;
    FilesBackRequest request;
    // Stays 0 without a drive letter; restoreIntoMachine chooses between copyToDrive and
    // copyByAgent by it.
    char drive = 0;  // of a Windows machine
};

// Without a destination it is its old place.
Rc prepare(Console& console, const std::string& machine, const std::string& typed,
           const std::string& destination, FileOfMachine& file) {
    FilesBackRequest& request = file.request;
    // Only a mount on this computer can be checked here. For one that is elsewhere the source goes
    // on unchecked.
    if (!isElsewhere(*file.dataSet)) {
        Rc rc = followLinksOfMachine(*file.dataSet, request.source);
        std::error_code unseen;
        // symlink_status looks at the link itself, so a link whose target is gone still counts as
        // present. The error code keeps the call from throwing.
        if (rc.ok() && std::filesystem::symlink_status(request.source, unseen).type() ==
                           std::filesystem::file_type::not_found)
            rc = rc::notFound;
        if (rc.failed()) {
            // Names the path as it was typed, because following the links may have changed
            // request.source.
            explain(console, rc, machine, {}, {.source = typed, .destination = typed});
            return rc;
        }
    }
    const bool isWindows = std::ranges::any_of(file.dataSet->Volumes, isDrive);
    if (!destination.empty()) {
        request.destination = destination;
    } else if (placeInMachine(*file.dataSet, request.source, request.destination).failed()) {
        return console.refuse(rc::outsideOfMount,
                              "Nothing tells where " + machine + " has " + request.source +
                                  ". Say where it is to go: zarc restore vm " + nameForShell(machine) + ' ' +
                                  forShell(typed) + " /srv/look/");
    } else {
        // Set only when the file goes back to its old place; copyElsewhere tells by it that no
        // destination is to be sent.
        request.top = file.dataSet->MountPoint;
    }
    std::string onDrive;
    // Takes the drive letter into file.drive and leaves the rest in onDrive. A path without a
    // drive can't be placed in a Windows machine.
    if (isWindows && !splitDrivePath(request.destination, file.drive, onDrive))
        return console.refuse("A place in a Windows machine begins with a drive: 'C:\\look\\'");
    if (!isWindows && !request.destination.starts_with('/'))
        return console.refuse("A place in " + machine + " begins with a slash: /srv/look/");
    // copyToDrive connects to the drive itself, so its path must not name the letter again. A
    // mount elsewhere keeps the full path, which is sent to the other computer.
    if (isWindows && !isElsewhere(*file.dataSet)) request.destination = onDrive;
    return {};
}

}  // namespace

Rc restoreIntoMachine(Client& client, Console& console, const CommandLine& line) {
    const std::string node = line.options.value(u"NODENAME");
    // A copy, since it may be replaced below by the name that the mount's record has.
    std::string machine = line.operands[0];
    // Has to outlive files, whose entries point to its data sets.
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.ReadData(); rc.failed()) return console.refuse(rc, list.path());
    // With a node the path belongs to another computer and is taken as typed; only without one is
    // it looked up among the mounts here.
    const auto pathOf = [&](const std::string& typed) {
        return node.empty() ? pathInShown(list.dataSets(), typed) : typed;
    };
    std::vector<std::string> names(line.operands.begin() + 1, line.operands.end());
    // "web mail" are machines.
    if (node.empty() && std::ranges::none_of(names, [&](const std::string& name) {
            // A slash, a backslash or a known mount makes a name a path. If no name is one, and
            // also if there are no further names, the whole line is about machines.
            return name.find_first_of("/\\") != name.npos || findMountOf(list.dataSets(), pathOf(name), node);
        })) {
        // Works on a copy of the line. "web mail" becomes the one operand "web,mail", and the rest
        // are cut off before restoreMachine gets it.
        CommandLine machines = line;
        for (const std::string& name : names) machines.operands.front() += ',' + name;
        machines.operands.resize(1);
        return restoreMachine(client, console, machines);
    }
    std::string destination;
    char drive = 0;
    std::string onDrive;
    // The last name is the destination if it begins with a drive or lies in no mount. This needs
    // two names at least: a single one is a file to bring back.
    if (names.size() > 1 && (splitDrivePath(names.back(), drive, onDrive) ||
                             !findMountOf(list.dataSets(), pathOf(names.back()), node))) {
        destination = names.back();
        names.pop_back();
    }
    // Counts the names left after the destination was taken off. Two files with "/srv/look" are
    // refused, with "/srv/look/" they go on. Without a destination each returns to its own place.
    if (names.size() > 1 && !destination.empty() && !destination.ends_with('/') &&
        !destination.ends_with('\\'))
        return console.refuse("Several files go into a folder, whose name ends with a slash: " + destination +
                              '/');
    std::vector<FileOfMachine> files;
    for (const std::string& name : names) {
        FileOfMachine& file = files.emplace_back();
        file.request.source = pathOf(name);
        file.dataSet = findMountOf(list.dataSets(), file.request.source, node);
        // Reads through file.dataSet, so it may be called only after that has been tested for
        // null, as both conditions below do.
        const auto isOfIt = [&] { return file.dataSet->VMName == machine; };
        const auto isMeant = [&] {
            const std::string& its = file.dataSet->VMName;
            // For the first file a name that differs only in case is enough. Otherwise isKnownAs
            // has to sign on, which costs more and so comes last.
            return (files.size() == 1 && StriCmp(toUtf16(its), toUtf16(machine)) == 0) ||
                   isKnownAs(client, its, machine);
        };
        // From here on machine has the name from the mount's record, so further files of the same
        // machine match without another sign-on.
        if (file.dataSet && !isOfIt() && isMeant()) machine = file.dataSet->VMName;
        if (!file.dataSet || !isOfIt())
            return console.refuse(rc::outsideOfMount,
                                  name + " is in no backup of " + machine + " that is seen " +
                                      (node.empty() ? "here" : "on " + node) + ". 'zarc expose vm " +
                                      nameForShell(machine) + " /mnt/then' shows the last one.");
    }
    // In this mode nothing is copied: the first path is listed and the method ends, before any
    // login is asked for.
    if (optGetCurrentOptions()->vmRestoreType == VmRestoreType::mountSearchFile) {
        std::string& root = files.front().request.source;
        if (!isElsewhere(*files.front().dataSet)) {
            (void)followLinksOfMachine(*files.front().dataSet, root);  // the search tells what is missing
            return listFound(console, root);
        }
        return console.refuse("'zarc -agent=" + node + " list " + forShell(root) + "' lists a folder there.");
    }
    FirstFailure failure;
    for (std::size_t i = 0; i < files.size(); ++i) {
        // names and files run side by side: the destination was removed from names before files
        // was filled, and nothing is erased until this loop is over.
        const Rc rc = prepare(console, machine, names[i], destination, files[i]);
        failure.note(rc);
        if (rc == rc::notFound) files[i].dataSet = nullptr;  // the others come back
        // Any failure but notFound ends the command here, before a file has been copied.
        if (rc.failed() && rc != rc::notFound) return rc;
    }
    std::erase_if(files, [](const FileOfMachine& file) { return !file.dataSet; });
    // With no file left, no login is asked for and no session opened.
    if (files.empty()) return failure.result();
    StoredLogin login;
    // Asked once and used for all files, which belong to the same machine.
    if (!loginInMachine(console, machine, login)) return rc::signOnCancelled;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    for (const FileOfMachine& file : files) {
        // Where the mount is comes first, because a file of a Windows machine that is mounted
        // elsewhere has a drive as well.
        const Rc rc =
            isElsewhere(*file.dataSet) ? copyElsewhere(console, session, *file.dataSet, login, file.request)
            : file.drive != 0 ? copyToDrive(console, *session, *file.dataSet, file.drive, login, file.request)
                              : copyByAgent(console, *session, machine, login, file.request);
        failure.note(rc);
        // The same login would be refused for the next file too, and a stop is meant for the whole
        // command. After other failures the remaining files are still tried.
        if (rc == rc::abortedByUser || rc == rc::guestLoginRefused) break;
    }
    // Takes in the files that prepare did not find as well, so the command doesn't pass for a full
    // success when the others were copied.
    return failure.result();
}

}  // namespace zar
