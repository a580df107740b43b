/*
 * Shows a machine's backup as mounted volumes, over iSCSI targets, and takes them down again.
 * connect describes the targets and has the host attach them, mount has it mount their volumes,
 * and startCleanup goes the other way: share, volumes, targets, list entry. The host does the
 * work, on this computer or another, and the order of steps, the messages and the list of mounts
 * are kept here. What a run knows is in dataSet_, which is saved before each step that changes
 * something, so that a broken run can still be cleaned up. A failure while mounting goes through
 * orNothing, which undoes what was done.
 */
#include "vm/mount/file_level_restore.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/files/lock_file.h"
#include "base/files/log_file.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "c2c/agent_sign_on.h"
#include "options/node_name.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/step_news.h"
#include "vm/machine/lookups.h"
#include "vm/mount/codes.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

// VMFLR_TEST_WAIT gives time to look, or to end it; VMFLR_INJECT_ERR_ON_STEP shows what a failure leaves.
Rc testStep(std::int32_t step) {
    // Steps below 100 are taken when this computer mounts, those from 101 on when another does.
    // The codes are ones that the tables below can tell: step 2 answers 6802, which
    // connectFailures turns into message 3105 with object and reason.
    constexpr std::pair<std::int32_t, Rc> codes[] = {{1, Rc(6541)},  {2, Rc(6802)},   {3, Rc(6811)},
                                                     {4, Rc(6812)},  {101, Rc(6813)}, {102, Rc(6827)},
                                                     {103, Rc(6826)}};
    // The wait comes at each step that is reached, whether or not an error is asked for. A
    // negative number counts as 0.
    if (testFlag(TEST_VMFLR_TEST_WAIT))
        if (const Rc rc =
                psThreadDelay(std::chrono::seconds(std::max(testFlagNumber(TEST_VMFLR_TEST_WAIT), 0)));
            rc.failed())
            return rc;
    for (const auto& [number, code] : codes)
        if (testFlag(TEST_VMFLR_INJECT_ERR_ON_STEP) && number == step &&
            testFlagNumber(TEST_VMFLR_INJECT_ERR_ON_STEP) == step)
            return code;
    return {};
}

// What a failed step is told by: the object that it was about, and the reason.
enum class Told : std::uint8_t { nothing, reason, object, both };

}  // namespace

// A row of the tables that tellFailedStep searches. It stands outside the unnamed namespace
// because the header declares zar::StepFailure; inside, it would be a different type.
struct StepFailure {
    std::int32_t code;  // `other`: all that have no row
    MessageNumber message;
    Told inserts;
};

namespace {

// A row with it matches whatever code comes, and the first match counts, so it has to be the last
// of its table. A table without it says nothing about codes that it doesn't list.
constexpr std::int32_t other = 0;

// clang-format off
constexpr StepFailure initiatorFailures[] = {
    {6800, 3103, Told::reason}, {other, 3100, Told::reason},
};
constexpr StepFailure partnersInitiatorFailures[] = {
    {6563, 3151, Told::nothing}, {6564, 3152, Told::nothing}, {other, 3100, Told::reason},
};
constexpr StepFailure connectFailures[] = {
    {6523, 3177, Told::nothing}, {6800, 3103, Told::reason}, {6801, 3104, Told::object},
    {6802, 3105, Told::both}, {6803, 3106, Told::reason}, {6822, 3134, Told::reason}, {6842, 3181, Told::nothing},
    {other, 3122, Told::reason},
};
constexpr StepFailure partnersConnectFailures[] = {{other, 3140, Told::both}};
// Without a row for `other`: a code that is not here gets just the closing message 3101 from
// orNothing.
constexpr StepFailure mountFailures[] = {
    {452, 3116, Told::both}, {6812, 3117, Told::both}, {6825, 3142, Told::reason}, {6833, 3173, Told::nothing},
};
constexpr StepFailure partnersMountFailures[] = {{6833, 3173, Told::nothing}, {other, 3141, Told::both}};
// Also without `other`. share doesn't pass through orNothing, so a code that is not here reaches
// the caller by the return value alone.
constexpr StepFailure shareFailures[] = {
    {6809, 3158, Told::reason}, {6837, 3176, Told::object}, {6839, 3179, Told::object},
};
constexpr StepFailure unmountFailures[] = {{6825, 3142, Told::reason}, {other, 3139, Told::reason}};
constexpr StepFailure disconnectFailures[] = {
    {6800, 3103, Told::reason}, {6820, 3132, Told::reason}, {6821, 3133, Told::both}, {6822, 3134, Told::reason},
    {6823, 3135, Told::both}, {other, 3122, Told::reason},
};
// clang-format on

// "disk1p2, /home in the machine"
std::string inWords(const vmFileLevelRestoreVolumeData& volume) {
    const std::string& place = volume.OriginalMountPoint;
    // A place of one character is taken for a drive letter, so "C" becomes "C: in the machine";
    // "/" has one character too and is therefore excepted. Where the place is unknown, the label
    // in quotes stands for it, and without a label the file system's type.
    const std::string was = place.size() == 1 && place != "/" ? place + ": in the machine"
                            : !place.empty()                  ? place + " in the machine"
                            : volume.VolumeLabel.empty()      ? volume.FileSystemType
                                                              : '"' + volume.VolumeLabel + '"';
    return volume.DeviceName + ", " + was;
}

}  // namespace

std::string targetNameOf(std::u16string_view machineName, const dsDate& when, std::uint32_t id) {
    constexpr std::size_t longest = 64;
    // The cut to 64 characters is for the machine's part alone, and comes after the conversion.
    // Date and id are added whole, so two long names that are cut to the same text still differ by
    // their id.
    const std::string machine = visdkMakeIscsiName(toUtf8(machineName)).substr(0, longest);
    return formatNarrow("%s-%s-%u", machine, dateToWString(when), id);
}

// Two dates go in: TimeStamp is the moment of this call, SnapShot that of the backup, which target
// names and messages use later. MountID is not set here.
vmFileLevelRestoreDataSet describeBackup(const BackupContents& backup) {
    vmFileLevelRestoreDataSet dataSet;
    dataSet.BackupID = backup.leader;
    dataSet.VMName = toUtf8(backup.vmName);
    dataSet.TimeStamp = recorded(dateGetCurrent());
    dataSet.SnapShot = recorded(backup.date);
    return dataSet;
}

// Progress is for people who wait, so silent runs drop it. tellFailure in contrast keeps its
// message in either case, on the screen or in the error log.
template <class... Args>
void vmFileLevelRestore::tell(MessageNumber message, const Args&... inserts) const {
    if (steps_ == Steps::told) tellStep(message, inserts...);
}

template <class... Args>
void vmFileLevelRestore::tellFailure(MessageNumber message, const Args&... inserts) const {
    if (steps_ == Steps::told)
        nlPrintf(message, inserts...);
    else
        (void)errorLogWrite(nlMsgTextW(message, inserts...));
}

// What a program says in its own words is not told here.
void vmFileLevelRestore::tellFailedStep(std::span<const StepFailure> step, Rc rc) const {
    // These get no message of their own step. After a failed mount orNothing still adds 3101 for
    // the latter two, but not for an abort by the user.
    if (rc == rc::abortedByUser || rc == rc::alreadyExists || isCommFailure(rc)) return;
    if (rc == rc::targetFailed && isHere()) {  // the log has it
        if (steps_ == Steps::told) nlOutputMsg(Severity::E, toUtf16(host_->GetErrorInfo()));
        return;
    }
    // The first fitting row decides. In connectFailures 6801 finds message 3104 with the object,
    // while a code without a row, say 7000, runs on to `other` and gives 3122 with the reason. In
    // mountFailures 7000 finds nothing and the function returns.
    const auto row = std::ranges::find_if(
        step, [&](const StepFailure& one) { return one.code == other || one.code == rc.number(); });
    if (row == step.end()) return;
    const std::string &object = host_->GetErrorObject(), &reason = host_->GetErrorInfo();
    if (row->inserts == Told::both)
        tellFailure(row->message, object, reason);
    else if (row->inserts == Told::nothing)
        tellFailure(row->message);
    else
        tellFailure(row->message, row->inserts == Told::object ? object : reason);
}

// Replaces dataSet_ as a whole, so parameter_ must be set before, and whatever else the caller
// notes in dataSet_ must come after.
void vmFileLevelRestore::describe(const BackupContents& backup) {
    dataSet_ = describeBackup(backup);
    dataSet_.MountTag = parameter_.m_strMountTag;
    dataSet_.OSType = parameter_.isOfWindows ? 2 : 1;
    dataSet_.DataCenterNodeName = toUtf8(optGetCurrentOptions()->asNodeName);
}

Rc vmFileLevelRestore::startFileLevelRestore(const BackupContents& backup,
                                             vmFileLevelRestoreParameter parameter) {
    parameter_ = std::move(parameter);
    ZAR_TRACE(TR_VMRESTFILE,
              "%s: Parameter currently set in vmFileLevelRestoreParameter class\n"
              "\nvmFileLevelRestoreParameter:\n"
              "  m_bExportFs (1=bTrue)   : %d\n"
              "  m_strExportParameter    : %s\n"
              "  m_strMountPoint         : %s\n"
              "  m_strMountTag           : %s\n\n",
              __func__, parameter_.m_bExportFs ? 1 : 0, parameter_.m_strExportParameter,
              parameter_.m_strMountPoint, parameter_.m_strMountTag);
    // One at a time: whoever wants the same folder finds it in use then.
    psLockFile turn;
    // The object lives until the function returns, so the folder's check, connecting, mounting and
    // a cleanup by orNothing all fall into one turn. A failure here or in the check returns
    // directly, as nothing has been listed or connected yet.
    if (const Rc rc = turn.lockToChange(mountListPath("Exposing")); rc.failed()) return rc;
    // Has to come after the lock: checked earlier, the folder could be taken by another mount
    // before this one's turn.
    if (const Rc rc = host_->checkFolder(parameter_.m_strMountPoint); rc.failed()) return rc;
    tell(26006);
    describe(backup);
    dataSet_.MountPoint = parameter_.m_strMountPoint;
    dataSet_.iSCSIserverAddress = toUtf8(optGetCurrentOptions()->vmIscsiServerAddress);
    const Rc rc = connect(backup);
    return orNothing(rc.ok() ? mount() : rc);
}

// The folder is not known yet; MountPoint stays unset until mountAllDisks. Who asked for the mount
// is noted after describe, which would wipe it, and before connect, which saves it to the list.
Rc vmFileLevelRestore::connectTargets(const BackupContents& backup, vmFileLevelRestoreParameter parameter) {
    parameter_ = std::move(parameter);
    describe(backup);
    dataSet_.MountInitiatingHost = parameter_.asksForIt;
    dataSet_.AskersMountID = parameter_.askersMountID;
    return orNothing(connect(backup));
}

// Goes on with the dataSet_ and parameter_ that connectTargets left in the same object. The folder
// is saved before anything is mounted in it. If saving or mounting fails, orNothing takes away the
// connected targets too.
Rc vmFileLevelRestore::mountAllDisks(const std::string& folder, const std::string& reader) {
    parameter_.m_strExportParameter = reader;
    dataSet_.MountPoint = folder;
    const Rc rc = save();
    return orNothing(rc.ok() ? mount() : rc);
}

// Nobody else learns which file it is that can't be read.
Rc vmFileLevelRestore::save() {
    vmFileLevelRestoreLocalData list;
    const Rc rc = list.SaveData(dataSet_);
    if (rc.failed()) tellFailure(3123, typedPathOf(list.path()));
    return rc;
}

// The list has it before it is there: what breaks off can be ended.
Rc vmFileLevelRestore::createiSCSITargets(const BackupContents& backup) {
    // One for each of the five low bits of a disk's status, in the order of the bits.
    constexpr MessageNumber reasons[] = {26036, 26037, 26038, 26039, 26040};
    std::vector<std::string> labels;
    for (const DiskRestoreData& disk : backup.disks) {
        const std::uint8_t status = disk.diskObjInfo.status;
        const std::string label = toUtf8(diskName(disk.diskNumber));
        if (status == 0 && disk.diskObjId != 0) {
            labels.push_back(label);
            continue;
        }
        // Status 0 gets here just when the disk has no object, hence 26055. Otherwise the highest
        // of the five bits wins, as later ones overwrite: status 5 has bits 0 and 2 and gives
        // 26038. A status with none of the five, such as 32, keeps 26041.
        MessageNumber why = status == 0 ? MessageNumber(26055) : MessageNumber(26041);
        for (int bit = 0; bit < 5; ++bit)
            if (status & 1 << bit) why = reasons[bit];
        tellFailure(3108, label, nlMsgText(why));
    }
    // Unusable disks are told and left out, and the rest is still mounted; it fails if none
    // remains. A backup that lists no disks at all passes, and gets one target for everything
    // below.
    if (labels.empty() && !backup.disks.empty()) {
        tellFailure(2737);
        return rc::noVolumes;
    }
    if (const Rc rc = save(); rc.failed()) return rc;
    // The name carries MountID, so the entry is saved before it is built.
    const std::string target =
        targetNameOf(toUtf16(dataSet_.VMName), dateOf(dataSet_.SnapShot), dataSet_.MountID);
    // One empty label stands for a single target with all disks. A host that wants single disks
    // gets a target for each usable label instead, with the label in front of the common name, as
    // in "disk1-web-20261224183000-7".
    if (!host_->wantsSingleDisks() || labels.empty()) labels.assign(1, {});  // all of them
    dataSet_.Disks.clear();
    for (const std::string& label : labels) {
        vmFileLevelRestoreDiskData& disk = dataSet_.Disks.emplace_back(
            describeTarget(label.empty() ? target : visdkMakeIscsiName(label) + '-' + target,
                           parameter_.m_strISCSIInitiatorName));
        disk.label = label;
        tell(2437, dataSet_.VMName, disk.ShortName);
    }
    // Saved a second time, now with the targets and before connect has any of them attached: a
    // cleanup that starts from the list needs their names.
    return save();
}

Rc vmFileLevelRestore::connect(const BackupContents& backup) {
    std::string state;
    if (const Rc rc = host_->CheckISCSIServiceStatus(state); rc.failed()) return rc;
    tell(isHere() ? MessageNumber(26007) : MessageNumber(26008));
    // Needed before createiSCSITargets, which describes each target together with this name.
    if (const Rc rc = host_->GetiSCSIInitiatorName(parameter_.m_strISCSIInitiatorName); rc.failed()) {
        tellFailedStep(isHere() ? std::span<const StepFailure>(initiatorFailures) : partnersInitiatorFailures,
                       rc);
        return rc;
    }
    tell(isHere() ? MessageNumber(26000) : MessageNumber(26009), parameter_.m_strISCSIInitiatorName);
    // An empty host name means this computer, here as in isHere.
    dataSet_.HostName = dataSet_.MountDatamoverHost = host_->hostName();
    if (const Rc rc = createiSCSITargets(backup); rc.failed()) return rc;
    if (isHere())
        tell(26001);
    else
        tell(26028, dataSet_.HostName);
    // The two test steps stand on either side of the connecting: the first fails with nothing
    // attached, the second with all of it attached, which orNothing then has to take away.
    Rc rc = testStep(isHere() ? 1 : 101);
    if (rc.ok()) rc = host_->ConnectiSCSITargets(dataSet_, parameter_);
    if (rc.ok()) rc = testStep(isHere() ? 2 : 102);
    if (rc.failed())
        tellFailedStep(isHere() ? std::span<const StepFailure>(connectFailures) : partnersConnectFailures,
                       rc);
    // Before the check of rc, because another computer may have connected some targets and failed
    // with others, and each has its own status.
    tellTargets();
    if (rc.failed()) return rc;
    if (const Rc waited = isHere() ? WaitSomeTime(26004) : Rc(); waited.failed()) return waited;
    if (isHere()) tell(26002);
    host_->MakeDiskOnline(dataSet_, parameter_);
    return {};
}

// A test flag has it wait for disks, and not for the news of them.
Rc vmFileLevelRestore::WaitSomeTime(MessageNumber message) const {
    // Without the flag there is no wait at all, here and in unmount.
    if (!testFlag(TEST_VMRESTORE_ASYNC_EVENT_DISABLE)) return {};
    constexpr int usual = 30;
    // The second flag can lengthen the wait but not shorten it: 90 gives 90 seconds, 10 still
    // gives 30.
    const int seconds = testFlag(TEST_VMFLR_WAIT) ? std::max(testFlagNumber(TEST_VMFLR_WAIT), usual) : usual;
    tell(message, seconds);
    return psThreadDelay(std::chrono::seconds(seconds));
}

// Another computer says of each what became of it.
void vmFileLevelRestore::tellTargets() const {
    if (isHere()) return;
    for (const vmFileLevelRestoreDiskData& disk : dataSet_.Disks) {
        ZAR_TRACE(TR_VMRESTFILE, "%s: Target: %s, Status: %s \n", __func__, disk.ShortName,
                  disk.connectionStatus);
        // A target that was connected already counts as progress, not as a failure. One with an
        // empty status is passed over.
        if (disk.connectionStatus == targetStatus::connected)
            tell(26029, disk.ShortName);
        else if (disk.connectionStatus == targetStatus::connectedAlready)
            tell(3148, disk.ShortName);
        else if (!disk.connectionStatus.empty())
            tellFailure(3140, disk.ShortName, disk.errorText);
    }
    for (const vmFileLevelRestoreBlockDevice& device : parameter_.m_vecBlockDevices)
        tell(26027, device.name, device.type);
}

// Volumes are told and the list is saved after a failure too, since some of them may be mounted by
// then. The test step comes after the mounting, so that an injected error leaves mounts to clean
// up.
Rc vmFileLevelRestore::mount() {
    tell(isHere() ? MessageNumber(26005) : MessageNumber(26030));
    Rc rc = host_->MountAllDisks(dataSet_, parameter_);
    if (rc.ok()) rc = testStep(isHere() ? 4 : 103);
    if (rc.failed())
        tellFailedStep(isHere() ? std::span<const StepFailure>(mountFailures) : partnersMountFailures, rc);
    if (rc.ok() && isHere()) PrintWindowsMounts();
    tellVolumes();
    const Rc saved = save();  // a folder that was refused is no more in it
    // The mount's own failure goes before one of saving; a mount that worked but couldn't be saved
    // counts as failed, and orNothing undoes it.
    return rc.failed() ? rc : saved;
}

void vmFileLevelRestore::tellVolumes() const {
    // tellWarning doesn't look at steps_, so silent runs have to leave here.
    if (steps_ == Steps::silent) return;
    for (const vmFileLevelRestoreVolumeData& volume : dataSet_.Volumes) {
        const std::string &status = volume.VolumeMountStatus, &kind = volume.FileSystemType;
        if (status == volumeStatus::mounted) {
            // On this computer PrintWindowsMounts has listed the mounted volumes already. Those
            // that failed are told in both cases, and skipped ones in neither.
            if (!isHere())
                tell(26025, withoutControls(inWords(volume)), kind, withoutControls(volume.MountDir));
        } else if (status != volumeStatus::skipped) {
            tellWarning(nlMsgTextW(3150, withoutControls(volume.DeviceName), kind,
                                   withoutControls(volume.mountErrorText)));
        }
    }
}

// Comes after each successful mount on this computer, whatever system the machine had. The date
// shown is the backup's, not that of the mount.
void vmFileLevelRestore::PrintWindowsMounts() const {
    const DateTexts when = dateToStrings(dateOf(dataSet_.SnapShot));
    tell(26010);
    tell(26011, dataSet_.VMName);
    tell(26012, when.date, when.time);
    for (const vmFileLevelRestoreVolumeData& volume : dataSet_.Volumes)
        if (volume.VolumeMountStatus == volumeStatus::mounted)
            tell(26013, withoutControls(inWords(volume)), withoutControls(volume.MountDir));
}

Rc vmFileLevelRestore::orNothing(Rc rc) {
    if (rc.ok()) return rc;
    // Copied before the cleanup, which uses the same host and sets errorText_ itself. The caller
    // gets the text and code of the first failure, not those of the cleanup.
    const std::string why = host_->GetErrorInfo();
    // The cleanup is no step that people asked for, so its progress stays untold; what fails in it
    // goes to the error log through tellFailure.
    const Steps steps = std::exchange(steps_, Steps::silent);
    if (dataSet_.MountID) (void)startCleanup(dataSet_, {parameter_.settings});  // else the list still has it
    steps_ = steps;
    errorText_ = why;
    if (rc != rc::abortedByUser) tellFailure(3101, dataSet_.VMName, rc);
    return rc;
}

Rc vmFileLevelRestore::share(const std::string& account) {
    parameter_.m_strExportParameter = account;
    if (isHere()) tell(26042);
    // A failure leaves the volumes mounted: nothing is undone, and sharing can be tried again.
    const Rc rc = host_->CreateShares(dataSet_, parameter_);
    if (rc.failed()) {
        tellFailedStep(shareFailures, rc);
        return rc;
    }
    // The path under which others open it: host "PC1" and ExportDir "web" give \\PC1\web.
    // ExportDir is read after CreateShares has had the data set.
    const std::string host = isHere() ? toUtf8(optComputerName()) : dataSet_.HostName,
                      place = "\\\\" + host + '\\' + dataSet_.ExportDir;
    if (isHere()) {
        tell(26045);
        tell(26046, dataSet_.ExportDir);
        tell(26047, account);
        tell(26048, place);
    } else {
        tell(26049);
        tell(26050, account);
        tell(26051, place);
    }
    return rc;
}

Rc vmFileLevelRestore::startCleanup(const vmFileLevelRestoreDataSet& dataSet, CleanupOf what) {
    // A working copy, in which the host notes what becomes of each volume and target. The data set
    // may come from the list and a run long ago, so nothing here relies on dataSet_.
    ended_ = dataSet;
    parameter_.settings = std::move(what.settings);
    if (what.isOld)
        tell(26026, ended_.VMName, ended_.MountID);
    else
        tell(26024);
    if (!ended_.ExportDir.empty()) tell(26043);
    // A share that can't be taken back leads to an empty folder then.
    if (const Rc kept = host_->RemoveShares(ended_); kept.failed()) {
        nlPrintf(3159, ended_.ExportDir);
        // Not a reason to stop: the code is kept for tellEnd, and the volumes are unmounted all
        // the same.
        ended_.exportRC = static_cast<std::uint32_t>(kept.number());
    }
    Rc rc = unmount();
    errorText_ = rc.ok() ? "" : host_->GetErrorInfo();
    // No answer from the other side leaves open what has happened there. The entry therefore stays
    // in the list, so that the cleanup can be repeated, and the caller gets a code of its own.
    if (rc == rc::serverSilent) {
        tellFailure(3182, agentPatience().count());
        return rc::partnerSilent;
    }
    // The entry goes last, and just after volumes and targets are gone; any failure before keeps
    // it for another try. Without a MountID there is no entry.
    if (rc.ok() && ended_.MountID) {
        rc = vmFileLevelRestoreLocalData().RemoveDataSetByMountID(ended_.MountID);
        if (rc.failed()) tellFailure(3123, typedPathOf(vmFileLevelRestoreLocalData().path()));
    }
    tellEnd(rc, what.isOld);
    return rc;
}

Rc vmFileLevelRestore::unmount() {
    tell(isHere() ? MessageNumber(26003) : MessageNumber(26031));
    // While a volume can't be unmounted its target must stay connected, or whoever uses a file
    // would lose the disk under it. So a failure ends it here, before the disconnecting.
    if (const Rc rc = host_->UnmountDisks(ended_); rc.failed()) {
        tellUnmounted();
        tellFailedStep(unmountFailures, rc);
        return rc;
    }
    if (const Rc rc = isHere() ? WaitSomeTime(26054) : Rc(); rc.failed()) return rc;
    if (isHere()) tell(26023);
    for (const vmFileLevelRestoreDiskData& disk : ended_.Disks) tell(2438, ended_.VMName, disk.ShortName);
    const Rc rc = host_->DisconnectiSCSITargets(ended_, parameter_);
    // Comes after the disconnecting, whether that worked or not, so that the targets' states are
    // told with those of the volumes.
    tellUnmounted();
    if (rc.failed()) tellFailedStep(disconnectFailures, rc);
    return rc;
}

// Another computer says of each volume and target what became of it.
void vmFileLevelRestore::tellUnmounted() const {
    if (isHere()) return;
    for (const vmFileLevelRestoreVolumeData& volume : ended_.Volumes) {
        if (volume.VolumeMountStatus == volumeStatus::unmounted)
            tell(26032, withoutControls(volume.MountDir), volume.FileSystemType);
        else if (volume.VolumeMountStatus == volumeStatus::inUse)
            tellFailure(3178, withoutControls(volume.MountDir), volume.FileSystemType,
                        withoutControls(volume.mountErrorText));
    }
    for (const vmFileLevelRestoreDiskData& disk : ended_.Disks) {
        const std::string& status = disk.connectionStatus;
        // A skipped target counts as gone. Volumes and targets in a state that isn't named here
        // are passed over.
        if (status == targetStatus::disconnected || status == targetStatus::skipped)
            tell(26034, disk.ShortName);
        else if (status == targetStatus::notDeleted)
            tellFailure(3147, disk.ShortName);
        else if (status == targetStatus::inUse)
            tellFailure(3149, disk.ShortName, withoutControls(disk.errorText));
    }
}

// The first fitting case is the one that is told. Volumes still mounted elsewhere have a message
// that names the other computer and its log, so they come before the general failure. A share that
// stayed is told here for another computer alone, since startCleanup has told it already, and it
// takes the place of the message of success.
void vmFileLevelRestore::tellEnd(Rc rc, bool isOld) const {
    constexpr std::uint32_t refused = 6709;
    if (rc == rc::someStillMounted) {
        tellFailure(3153, ended_.MountID, ended_.VMName, ended_.RemoteErrorLog, ended_.HostName);
    } else if (rc.failed()) {
        if (!isCommFailure(rc)) tellFailure(3130, ended_.VMName, rc);
    } else if (!isHere() && ended_.exportRC != 0) {
        tellFailure(ended_.exportRC == refused ? MessageNumber(3161) : MessageNumber(3171));
    } else if (isOld) {
        const DateTexts when = dateToStrings(dateOf(ended_.SnapShot));
        tell(3162, ended_.VMName, ended_.MountID, when.date, when.time);
    } else {
        tell(3129, ended_.VMName);
    }
}

MachineStatistics::MachineStatistics(std::shared_ptr<SessionObject> session, bool areShown)
    : status_(std::move(session), RunKind::restore) {
    status_.ccSetStatusOutput(nullptr, {.console = areShown});
}

// Adds to what is there, so each machine can report for itself: one that failed comes as 1
// processed, 0 succeeded, 1 failed.
void MachineStatistics::AddRestoreStatistics(std::uint32_t processed, std::uint32_t succeeded,
                                             std::uint32_t failed, std::uint64_t bytes) {
    TaskletCounters counters;
    counters.objectsInspected = processed;
    counters.objectsSent = succeeded;
    counters.objectsFailed = failed;
    counters.bytesTransferred = bytes;
    status_.ccAddStats(counters);
}

Rc vmVddkFileLevelRestoreVM(SessionObject* session, std::u16string_view machine, const MachineEvents& events,
                            const std::function<Rc()>& work) {
    std::u16string node, dataMover;
    const auto tell = [&](MessageNumber event, std::uint8_t to) {
        // Held while the names are read and the event is sent, and released when the lambda
        // returns, so the session is not locked while work() runs.
        std::optional<SessionLock> lock;
        if (session) {
            lock.emplace(*session);
            node = session->attr.names.node();
            dataMover = session->attr.names.authorizingNode();
        }
        (void)cuLogEvent(to, session, event, machine, node, dataMover, u"VMware");
    };
    tell(events.begins, eventTo::server);
    const Rc rc = work();
    // There may be no statistics in this place; then nothing is counted.
    if (MachineStatistics* const statistics = current<MachineStatistics>())
        statistics->AddRestoreStatistics(1, rc.ok(), rc.failed());
    // An additional event: the one for the failure follows it.
    if (rc == rc::agentMissing || rc == rc::shellMissing) tell(14450, eventTo::server | eventTo::machineLog);
    if (rc.failed())
        tell(events.fails, eventTo::server | eventTo::machineLog);
    else
        tell(events.ends, eventTo::server);
    return rc;
}

}  // namespace zar
