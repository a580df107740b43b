/*
 * Answers what another computer asks of the one that mounts backups: connect a backup's disks,
 * mount and unmount its volumes, try a login, copy files into a machine and list a folder there.
 * Within one session connect has to come before mount, and isConnected_ carries that state to
 * mount and to the destructor. The other requests start from the stored list of data sets, so they
 * also reach what earlier sessions mounted. What a visitor may use is decided by his node name,
 * which is compared with the one each data set was mounted for.
 */
#include "programs/agent_mounts.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/win32_rc.h"
#include "c2c/codes.h"
#include "c2c/file_transfer.h"
#include "engine/refreshed_options.h"
#include "options/codes.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "programs/commands/exposed_machines.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "vm/files_back/agent_way.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/remote_mount.h"
#include "vm/files_back/sftp_way.h"
#include "vm/files_back/share_way.h"
#include "vm/files_back/shell_scripts.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

constexpr char mistakeText[] =
    "A line in the options of the computer that does this is wrong. Its zaragent has said which one.";

// The backups are the visitor's, whom the server lets this machine act for.
std::shared_ptr<OptionSet> optionsFor(const std::u16string& node) {
    // The change is made to a copy, so the node name never enters the options that the rest of the
    // process uses.
    auto options = std::make_shared<OptionSet>(*optGetCurrentOptions());
    (void)options->change([&](clientOptions& changed) {
        changed.asNodeName = node;
        return Rc();
    });
    return options;
}

// "web-20261224183000-7" without the number, which is the asking machine's.
std::string_view withoutNumber(std::string_view target) {
    // Cuts at the last dash, so a second call also takes off the date: "web-20261224183000-7",
    // then "web-20261224183000", then "web". A name without a dash stays whole.
    return target.substr(0, target.rfind('-'));
}
std::uint32_t numberOf(const std::string& target) {
    // For "web-20261224183000-7" this is 7. Without a dash rfind gives npos, npos + 1 wraps to 0,
    // and the whole text is tried as a number.
    return leadingNumber<std::uint32_t>(target.substr(target.rfind('-') + 1));
}
// Earlier versions had it in place of the tag.
std::uint32_t numberOf(const vmFileLevelRestoreDataSet& dataSet) {
    return dataSet.AskersMountID ? dataSet.AskersMountID : leadingNumber<std::uint32_t>(dataSet.MountTag);
}

// In the answer's lists this delimits names. They are for people there: this computer has its own list.
std::string forList(std::string name) {
    std::ranges::replace(name, '|', '?');
    return name;
}

std::string belowFolder(const std::string& path, const std::string& folder) {
    // The path must begin with the folder, which is not checked here. "/mnt/a/C" below "/mnt/a"
    // gives "C": six characters and the slash are skipped. The folder itself gives an empty name.
    return path.size() > folder.size() ? path.substr(folder.size() + 1) : "";
}

std::vector<std::u16string> settingsFor(const std::u16string& node) {
    std::vector<std::u16string> settings = settingsForPeople();
    settings.push_back(u"-asnodename=" + node);
    return settings;
}

bool isInUse(const MountedVolume& volume) {
    return volume.status == volumeStatus::inUse;
}

// What has become of each volume, and of the disks.
void tellEnded(const vmFileLevelRestoreDataSet& ended, const std::string& folder, MountAnswer& answer) {
    // The asker sends back the names that mount gave it, so the same replacement of '|' has to be
    // made here before comparing. Only volumes in use are changed, since unmount has already set
    // all the others to unmounted.
    for (const vmFileLevelRestoreVolumeData& volume : ended.Volumes)
        for (MountedVolume& told : answer.volumes)
            if (told.name == forList(belowFolder(volume.MountDir, folder)) &&
                volume.VolumeMountStatus == volumeStatus::inUse) {
                told.status = volumeStatus::inUse;
                told.error = volume.mountErrorText;
            }
    // A target is told as in use only if both hold: a disk is still connected and a volume is
    // still used. A disk left over for another reason does not blame the volumes.
    const bool areShown = std::ranges::any_of(ended.Disks, [](const vmFileLevelRestoreDiskData& disk) {
        return disk.connectionStatus != targetStatus::disconnected;
    });
    for (MountTargetNews& target : answer.targets)
        if (areShown && std::ranges::any_of(answer.volumes, isInUse))
            target = {target.name, targetStatus::inUse, "somebody uses its volumes"};
    answer.exportRC = static_cast<std::uint16_t>(ended.exportRC);
}

// The ways into the machine that the backup is of, and into no other.
Rc connectShell(const FileIntoMachine& request, const vmFileLevelRestoreDataSet& dataSet, GuestShell& shell,
                std::string& said) {
    // The host keys come out of the mounted backup itself, so the machine that answers is measured
    // against what it was when it was backed up.
    const std::vector<std::string> keys = hostKeysIn(dataSet.MountPoint);
    const Rc rc = shell.open(request.vmHost, request.userName, request.password, keys);
    // A login that succeeds is not enough: the machine also has to match the backup. If it does
    // not, the answer is the same as for a host that the shell itself found to be another.
    if (rc.ok() && isMachineOf(shell, dataSet.MountPoint)) return rc;
    if (rc.ok() || shell.isOther()) {
        said = tellOtherMachine(request.vmHost);
        return rc::outsideOfMount;
    }
    said = request.vmHost + " does not let " + request.userName + " in (" + shell.status() + ").";
    return rc;
}
Rc connectDrive(const FileIntoMachine& request, const vmFileLevelRestoreDataSet& dataSet,
                FilesBackRequest& copy, std::unique_ptr<RemoteShare>& share, FilesBackResult& result,
                std::string& said) {
    char drive = 0;
    std::string place;
    if (!splitDrivePath(copy.destination, drive, place)) {
        said = "A place in a Windows machine begins with a drive: " + copy.destination;
        return rc::noDriveShare;
    }
    // The destination loses its drive here, as the share is already that of the drive. The letter
    // is kept in the result, as "C:", for the report.
    copy.destination = place;
    result.drive = {drive, ':'};
    return connectDriveOf(dataSet, request.vmHost, drive, {toUtf16(request.userName), request.password},
                          share, said);
}

}  // namespace

bool isShownFor(const vmFileLevelRestoreDataSet& dataSet, const AgentVisitor& who) {
    // A visitor without a node name sees nothing. Without the first test he would match every data
    // set whose initiating host is empty too.
    return !who.asNode.empty() && dataSet.MountInitiatingHost == toUtf8(who.asNode);
}

AgentMounts::~AgentMounts() {
    // Disks that were connected but never mounted are released when the session ends. mount clears
    // the flag, so mounted volumes outlast the session.
    if (isConnected_) (void)run_.startCleanup(run_.dataSet());
}

void AgentMounts::answer(const MountRequest& request, MountAnswer& answer) {
    switch (request.action) {
        case MountAction::initiatorName:
            answer.rc = run_.host().GetiSCSIInitiatorName(answer.initiatorName);
            break;
        case MountAction::serviceStatus:
            answer.rc = run_.host().CheckISCSIServiceStatus(answer.serviceStatus);
            break;
        case MountAction::connectTargets:
            answer.rc = connect(request, answer);
            break;
        case MountAction::mountDevices:
            answer.rc = mount(request, answer);
            break;
        case MountAction::unmount:
            answer.rc = unmount(request, answer);
            break;
        case MountAction::authenticateUser:
            answer.rc = tryLogin(request, answer);
            break;
        default:
            answer.rc = rc::notOffered;
    }
    // A method that has set its own explanation keeps it. The run's error text only fills the gap.
    if (answer.rc.failed() && answer.error.empty()) answer.error = run_.errorText();
}

// The login is for a machine whose backup this visitor sees, if he sees any.
Rc AgentMounts::tryLogin(const MountRequest& request, MountAnswer& answer) {
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.ReadData(); rc.failed()) return rc;
    std::vector<std::string> keys;
    // Keys of all backups that this visitor sees here are collected, because the request names a
    // host and not a backup.
    for (const vmFileLevelRestoreDataSet& dataSet : list.dataSets())
        if (dataSet.HostName.empty() && isShownFor(dataSet, visitor_))
            std::ranges::move(hostKeysIn(dataSet.MountPoint), std::back_inserter(keys));
    GuestShell shell;
    (void)shell.open(request.vmHost, request.vmUserName, request.vmUserPwd, keys);  // its status tells
    // A refused login is still an answered request: the code is success and the outcome is in
    // authStatus.
    answer.authStatus = shell.status();
    return {};
}

Rc AgentMounts::findBackup(const std::string& target, BackupContents& backup, bool& isWindows) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client_.openSession(session); rc.failed()) return rc;
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    std::vector<vmQueryEntry> machines, backups;
    Rc rc = vmVddkQueryMachines(*api, machines);
    std::optional<dsDate> date;
    for (std::size_t i = 0; i < machines.size() && rc.ok() && !date; ++i) {
        const std::u16string name = vmNameOf(machines[i].hl);
        // The target name is not taken apart to find the machine. Instead a name is built for each
        // machine and cut back to its first part, which the target must begin with. This only
        // saves queries: for "web-20261224183000-7" a machine "we" passes as well, but the full
        // comparison with its backups below then finds nothing.
        const std::string any = targetNameOf(name, {}, 0);
        const std::size_t length = withoutNumber(withoutNumber(any)).size();
        if (name.empty() || target.compare(0, length, any, 0, length) != 0) continue;
        backups.clear();
        rc = vmVddkQueryBackups(*api, {.fs = machines[i].hl, .vmName = name, .objState = 255}, backups);
        // Both names are compared without their last number, since that is the asker's own and is
        // 0 in the name built here. What must agree is machine and date.
        for (const vmQueryEntry& one : backups)
            if (withoutNumber(targetNameOf(name, vmBackupTime(one), 0)) == withoutNumber(target))
                date = vmBackupTime(one);
        if (rc.ok() && date) rc = vmGetRestoreDetails(*api, name, date, backup);
        if (rc.ok() && date) rc = isOfWindows(*api, backup, isWindows);
    }
    // The query session is ended even after a failed query. The earlier error goes first, and an
    // ending that fails counts only if the backup was found.
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc.failed()) return rc;
    return date ? ended : rc::notFound;
}

Rc AgentMounts::connect(const MountRequest& request, MountAnswer& answer) {
    if (visitor_.asNode.empty()) {
        answer.error =
            "The server there does not know which node asks for this. Both computers and the server "
            "need the same version.";
        return rc::accessDenied;
    }
    // One session connects one backup, once. A second call would leave the first backup's disks
    // without anyone to release them.
    if (request.targets.size() != 1 || isConnected_) return rc::invalidParameter;
    const std::string& target = request.targets.front().name;
    // The options are read anew before optionsFor copies them, so the copy has the current state
    // of the file.
    if (const Rc rc = current<RefreshedOptions>()->refresh(); rc.failed()) {
        answer.error = mistakeText;
        return rc;
    }
    // This has to be a named object that lives to the end of the method: both the search on the
    // server and the connecting below run under the visitor's node name.
    const OwnOptions own(optionsFor(visitor_.asNode));
    BackupContents backup;
    bool isWindows = false;
    if (const Rc rc = findBackup(target, backup, isWindows); rc.failed()) {
        answer.error = "The server does not show this backup to that computer: " + target;
        return rc;
    }
    // The number at the end of the target, 7 for "web-20261224183000-7", is stored as
    // askersMountID. unmount and copyIntoMachine later find the data set by it, together with the
    // node name in asksForIt.
    if (const Rc rc = run_.connectTargets(backup, {.m_strMountPoint = {},
                                                   .m_strMountTag = request.exportDir,
                                                   .settings = settingsFor(visitor_.asNode),
                                                   .isOfWindows = isWindows,
                                                   .asksForIt = toUtf8(visitor_.asNode),
                                                   .askersMountID = numberOf(target)});
        rc.failed())
        return rc;
    // Set only once the disks are connected. From here on the destructor would release them if no
    // mount follows.
    isConnected_ = true;
    answer.targets = {{target, targetStatus::connected}};
    for (const vmFileLevelRestoreBlockDevice& device : run_.parameter().m_vecBlockDevices)
        answer.devices.push_back({device.name, device.type});
    return {};
}

Rc AgentMounts::mount(const MountRequest& request, MountAnswer& answer) {
    if (!isConnected_) return rc::invalidParameter;
    std::u16string place;
    // The folder has to be one that was opened on this computer beforehand. A refusal leaves
    // isConnected_ set, so the asker can try again with another folder.
    if (const Rc rc = fileForOthers(request.prefix, openFolders_(), place); rc.failed()) {
        answer.error = "'zaragent open " + request.prefix + "' has to be said there first.";
        return rc;
    }
    const std::string folder = typedPathOf(place);
    // Cleared before mounting, whatever comes of it: the destructor must not release volumes that
    // are meant to stay, and a second mount in this session is refused.
    isConnected_ = false;
    if (const Rc rc = run_.mountAllDisks(folder, request.exportParameter); rc.failed()) return rc;
    answer.prefix = folder;  // as it is called here: its share has its name from that
    // A share that fails does not undo the mount. Its code goes into exportRC, while the method
    // itself still succeeds.
    if (!request.exportParameter.empty()) {
        answer.exportRC = static_cast<std::uint16_t>(run_.share(request.exportParameter).number());
        answer.exportParameter = request.exportParameter;
    }
    constexpr std::size_t longestList = 255;  // that an answer can have
    // Volumes beyond the 255th are mounted like the others but do not appear in the answer.
    for (const vmFileLevelRestoreVolumeData& volume : run_.dataSet().Volumes)
        if (answer.volumes.size() < longestList)
            answer.volumes.push_back(
                {forList(belowFolder(volume.MountDir, folder)), forList(volume.OriginalMountPoint),
                 volume.DeviceName, volume.FileSystemType, volume.VolumeMountStatus, volume.mountErrorText});
    return {};
}

// Also what an earlier session has mounted. What is not there has ended.
Rc AgentMounts::unmount(const MountRequest& request, MountAnswer& answer) {
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.ReadData(); rc.failed()) return rc;
    std::u16string place;
    // The folder may no longer be open by now, and its backup must still be released. The path is
    // then taken as the asker wrote it.
    const std::string folder =
        fileForOthers(request.prefix, openFolders_(), place).ok() ? typedPathOf(place) : request.prefix;
    answer.prefix = request.prefix;
    answer.errorLog = toUtf8(optGetCurrentOptions()->errorLogName);
    answer.volumes = request.volumes;
    // Everything asked for starts out as ended, and only what is found still in use is changed
    // afterwards. A volume that no data set knows thus counts as unmounted.
    for (MountedVolume& volume : answer.volumes) volume.status = volumeStatus::unmounted;
    for (const MountTargetNews& target : request.targets)
        answer.targets.push_back({target.name, targetStatus::disconnected});
    for (const vmFileLevelRestoreDataSet& dataSet : list.dataSets()) {
        // The agent may have ended before one had its folder.
        const bool isOwn = isShownFor(dataSet, visitor_);
        // Asker's number and backup both have to agree. For "web-20261224183000-7" the data set's
        // number must be 7, and its first disk's short name, without its own last number, must end
        // with "web-20261224183000". The test for an empty list has to stay ahead of front().
        const auto isIt = [&](const MountTargetNews& one) {
            return numberOf(one.name) == numberOf(dataSet) && !dataSet.Disks.empty() &&
                   withoutNumber(dataSet.Disks.front().ShortName).ends_with(withoutNumber(one.name));
        };
        if (!dataSet.HostName.empty() ||
            (dataSet.MountPoint != folder && !(dataSet.MountPoint.empty() && isOwn)))
            continue;
        // Reached by another node's data set only when it is mounted in the very folder asked for.
        // That ends the request instead of passing over it, so the asker is not told that the
        // volumes are gone.
        if (!isOwn) return rc::accessDenied;
        if (std::ranges::none_of(request.targets, isIt)) continue;
        const Rc rc = run_.startCleanup(dataSet, {settingsFor(visitor_.asNode)});
        // The answer is filled before the code is looked at, because a failed cleanup is just the
        // case in which volumes remain to be told.
        tellEnded(run_.ended(), folder, answer);
        // The volumes tell it: the other end knows which of them somebody uses.
        const bool isTold =
            std::ranges::any_of(answer.volumes, [](const MountedVolume& one) { return isInUse(one); });
        if (rc.failed() && !(rc == rc::mountedVolumeInUse && isTold)) return rc;
    }
    return {};
}

Rc AgentMounts::copyFrom(const vmFileLevelRestoreDataSet& dataSet, const FileIntoMachine& request,
                         FilesBackResult& result, std::string& said) {
    std::u16string file;
    FilesBackRequest copy;
    copy.destination = request.destFile;
    // Programs of today ask for a neighbour; another number than those known is that of one that replaces.
    copy.there = request.writeMode > static_cast<std::uint16_t>(FilesThere::stay)
                     ? FilesThere::giveWay
                     : static_cast<FilesThere>(request.writeMode);
    if (fileForOthers(request.sourceFile, openFolders_(), file).ok()) copy.source = typedPathOf(file);
    // The slash is part of the comparison: with the mount point "/mnt/a", the file "/mnt/a2/f"
    // would otherwise count as lying inside it.
    if (copy.source != dataSet.MountPoint && !copy.source.starts_with(dataSet.MountPoint + '/')) {
        said = "There is no " + request.sourceFile + " in a folder that is open.";
        return rc::outsideOfMount;
    }
    // Without a destination the files go where they were in the machine, which is worked out from
    // their place in the backup. Only then is the mount point passed on as top.
    if (copy.destination.empty()) {
        if (const Rc rc = placeInMachine(dataSet, copy.source, copy.destination); rc.failed()) return rc;
        copy.top = dataSet.MountPoint;
    }
    if (request.password.empty()) {
        said = "It takes a login with a password.";
        return rc::authenticationFailure;
    }
    // The order of these four matters. They are destroyed from the last to the first, so the way
    // ends before the share, scripts or shell it was made from.
    GuestShell shell;
    ShellScripts scripts(shell);
    std::unique_ptr<RemoteShare> share;
    std::unique_ptr<GuestWay> way;
    const bool isWindows = std::ranges::any_of(dataSet.Volumes, isDrive);
    const Rc connected = isWindows ? connectDrive(request, dataSet, copy, share, result, said)
                                   : connectShell(request, dataSet, shell, said);
    if (connected.failed()) return connected;
    // Windows is reached through its drive share. Elsewhere the scripts are used if they can bring
    // files, except where existing files are to give way: that always goes by SFTP, as does any
    // machine that cannot use the scripts.
    if (isWindows)
        way = std::make_unique<ShareWay>(*share);
    else if (copy.there != FilesThere::giveWay && scripts.canBringFiles())
        way = std::make_unique<AgentWay>(scripts);
    else
        way = std::make_unique<SftpWay>(shell);
    const Rc rc = bringFilesBack(
        *way, copy, [this](const FilesBackResult&) { return isAwaited(); }, result);
    // Only the text is added here; the code goes back unchanged and ends up in the server's
    // summary.
    if (rc == rc::accessDenied) said = request.userName + " may not write there: " + copy.destination;
    return rc;
}

// With the login that the request brings, which the machine checks, and into the machine that the backup is
// of. The server hears of what fails, too.
Rc AgentMounts::copyIntoMachine(const FileIntoMachine& request, std::string& said) {
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.ReadData(); rc.failed()) return rc;
    // The iterator points into list, which therefore has to live as long as seen is used, down to
    // the copying.
    const auto seen = std::ranges::find_if(list.dataSets(), [&](const vmFileLevelRestoreDataSet& one) {
        return one.HostName.empty() && isShownFor(one, visitor_) && numberOf(one) == request.mountID;
    });
    const bool isSeen = seen != list.dataSets().end();
    if (!isSeen) said = "That backup is not seen there any more.";
    // A visitor without a node name is turned away at once, as there is nobody to act for at the
    // server. With a name the method goes on even though the backup is not seen, so that the
    // failure is entered in the summary.
    if (!isSeen && visitor_.asNode.empty()) return rc::mountUnknown;
    if (const Rc rc = current<RefreshedOptions>()->refresh(); rc.failed()) {
        said = mistakeText;
        return rc;
    }
    const OwnOptions own(optionsFor(visitor_.asNode));
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client_.openSession(session); rc.failed()) return rc;
    const std::string machine = isSeen ? seen->VMName : request.vmHost;
    FLRExtendedSummary summary(toUtf16(machine), *session);
    // Start and finish belong together. Between them there is no early return: copyFrom hands its
    // failure back as a code, and the summary is finished with it in either case.
    summary.FLRStartExtendedSummaryTable();
    FilesBackResult result;
    const Rc rc = isSeen ? copyFrom(*seen, request, result, said) : rc::mountUnknown;
    summary.FLRFinishExtendedSummaryTable(result, rc);
    if (rc.failed()) return rc;
    for (const std::string& line : tellFilesBack(result, machine)) said += line + '\n';
    // Files that were left out do not fail the whole copy, but they give a code of their own, and
    // the lines above tell the details.
    return result.isWhole() ? rc::success : rc::someFilesFailed;
}

// By the share that the drive has for administrators: this computer's own login is not shown to a machine
// that a visitor names.
Rc AgentMounts::listMachine(const FolderInMachine& folder, std::vector<FileInMachine>& files) {
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.ReadData(); rc.failed()) return rc;
    std::unique_ptr<RemoteShare> drive;
    // This stays the answer if no data set here is both the visitor's and of a machine with
    // drives.
    Rc rc = rc::noGuestShare;
    for (const vmFileLevelRestoreDataSet& dataSet : list.dataSets()) {
        if (!dataSet.HostName.empty() || !isShownFor(dataSet, visitor_) ||
            std::ranges::none_of(dataSet.Volumes, isDrive))
            continue;
        std::string said;
        rc = connectDriveOf(dataSet, folder.vmHost, folder.drive, folder.login, drive, said);
        // outsideOfMount means that the host is not the machine of this backup, so the next one is
        // tried. Any other result, success or failure, is final.
        if (rc != rc::outsideOfMount) break;
    }
    if (rc.failed()) return rc;
    // Drops the leading separator, as the share wants a path relative to its top: "/Users" becomes
    // "Users". The minimum keeps an empty folder empty, where substr(1) would throw.
    const std::string top = folder.folder.substr(std::min<std::size_t>(1, folder.folder.size()));
    std::vector<RemoteShare::Entry> entries;
    if (const DWORD error = drive->list(top, entries); error != 0) return TransWin32Err(error);
    for (const RemoteShare::Entry& entry : entries) {
        // Made anew for each entry, so a failed look leaves the entry in the list with the initial
        // values and not with those of the file before it.
        RemoteShare::Facts facts;
        (void)drive->look(top.empty() ? entry.name : top + '/' + entry.name, facts);
        files.push_back({entry.name, entry.kind == RemoteShare::Kind::folder, facts.size,
                         dateFromTime(facts.changed), dateFromTime(facts.accessed),
                         dateFromTime(facts.written)});
    }
    return {};
}

}  // namespace zar
