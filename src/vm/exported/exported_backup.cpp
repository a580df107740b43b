/*
 * Backs up one Hyper-V machine to the server through files: its description, its configuration
 * files and its disks, bound together in one group. ExportedBackup::run() checks the machine on
 * the host, meets the server, takes a FolderSnapshot of the disk files and opens, numbers and
 * describes the disks. attempt() then sends everything and commits or takes back the group; it can
 * run more than once over the same open disks, so it resets what it counts. After a good backup a
 * note with its time and files is written, and the next run compares the machine with it to decide
 * whether an incremental backup is possible. vmHypervBackupVM() runs one such backup, and
 * ExportedBackups puts itself in the table for the full and the incremental request.
 */
#include "vm/exported/exported_backup.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <set>

#include "backup/codes.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/trace/event_log.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "vm/backup/backup_chain.h"
#include "vm/backup/codes.h"
#include "vm/backup/disk_sending.h"
#include "vm/backup/side_objects.h"
#include "vm/described/backup_note.h"
#include "vm/described/codes.h"
#include "vm/exported/chain_reader.h"
#include "vm/exported/codes.h"
#include "vm/exported/description.h"
#include "vm/machine/codes.h"
#include "vm/machine/work_folders.h"
#include "vm/model/machine_folder.h"
#include "vm/mover/job_services.h"
#include "vm/mover/run_summary.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

// The files of a machine's disks as they were at one moment, where the file system keeps snapshots. Elsewhere
// they are read as they are, and hasChanged() tells whether somebody wrote to one meanwhile.
class FolderSnapshot {
public:
    // Of the folders of these files. That there can be none is no failure.
    Rc take(const std::vector<std::u16string>& files);

    // The same file in the snapshot.
    std::u16string ConvertPathToSnapshot(const std::u16string& path) const;
    // Compares size and time of last writing with those noted at the end of take(), so it means
    // nothing before that call.
    bool hasChanged() const;
    std::int64_t time() const { return time_; }  // seconds since 1970

private:
    // What is compared to find a change: the defaulted operator takes in path, size and time
    // together.
    struct Seen {
        std::u16string path;
        std::uint64_t size = 0, time = 0;
        friend bool operator==(const Seen&, const Seen&) = default;
    };
    static Seen look(const std::u16string& path);

    std::unique_ptr<SnapshotSet> set_;
    std::vector<Seen> seen_;
    std::int64_t time_ = 0;
};

FolderSnapshot::Seen FolderSnapshot::look(const std::u16string& path) {
    WIN32_FILE_ATTRIBUTE_DATA data;
    // A file that can't be looked at gets size and time 0. One that vanishes after take()
    // therefore differs from what was noted and counts as changed.
    if (!GetFileAttributesExW(path.c_str(), GetFileExInfoStandard, &data)) return {path};
    return {path, std::uint64_t{data.nFileSizeHigh} << 32 | data.nFileSizeLow,
            std::uint64_t{data.ftLastWriteTime.dwHighDateTime} << 32 | data.ftLastWriteTime.dwLowDateTime};
}

// For administrators who follow a machine's snapshots in the event log.
template <class... Inserts>
void noteStep(MessageNumber step, const Inserts&... inserts) {
    psReportEventText(nlMsgTextW(step, inserts...), EventSeverity::information, EventSource::vssPlugin);
}

Rc FolderSnapshot::take(const std::vector<std::u16string>& files) {
    noteStep(16353);
    // Folders are gathered in sets, so ten disks in one folder ask for it once. A path that
    // belongs to no known volume is left out here, and its file is read in place.
    std::map<std::u16string, std::set<std::string>> folders;  // by drive
    for (const std::u16string& file : files) {
        const std::u16string folder = file.substr(0, file.rfind(u'\\'));
        const LinuxPath path(folder);
        if (!path.error() && path.volume()) folders[path.volume()->name].insert(std::string(path.view()));
    }
    auto set = std::make_unique<SnapshotSet>();
    DWORD error = 0;
    // After the first error no further drive is added and the snapshot isn't taken; the error is
    // judged below.
    for (const auto& [drive, below] : folders)
        if (!error) error = set->add(drive, {below.begin(), below.end()});
    // The time is noted before the snapshot is taken, so it is never later than the state that is
    // backed up. beginGroup() makes the backup's time from it.
    time_ = std::time(nullptr);
    noteStep(16352, VhdxGuid::make().bracedText());
    noteStep(16354);
    noteStep(16355);
    if (!error) error = set->take();
    if (!error) noteStep(16356);
    // A file system without snapshots is an ordinary case and isn't logged. Denied access is
    // logged, yet the backup goes on with the live files; other errors are logged and end it.
    if (error && error != ERROR_NOT_SUPPORTED)
        (void)errorLogWrite(
            nlMsgText(5250, "FolderSnapshot", psGetErrorText(error), error, __FILE__, __LINE__));
    ZAR_TRACE(TR_VMBACK, "a snapshot of %u disk files: error %u\n", files.size(), error);
    if (!error)
        set_ = std::move(set);
    else if (error != ERROR_NOT_SUPPORTED && error != ERROR_ACCESS_DENIED)
        return TransWin32RC(error, u"FolderSnapshot::take()", SnapshotErrors::yes);
    // Looks at the paths that will really be read: those in the snapshot if there is one,
    // otherwise the live ones.
    for (const std::u16string& file : files) seen_.push_back(look(ConvertPathToSnapshot(file)));
    return {};
}

std::u16string FolderSnapshot::ConvertPathToSnapshot(const std::u16string& path) const {
    // The volume at the front of the path is exchanged for the snapshot's device and the rest is
    // kept. If the volume is D: then D:\VMs\a.vhdx becomes the device followed by \VMs\a.vhdx.
    // Without a set, or on a volume outside it, the path comes back unchanged.
    if (set_)
        for (const Snapshot& snapshot : set_->snapshots())
            if (path.starts_with(snapshot.volume))
                return snapshot.device + path.substr(snapshot.volume.size());
    return path;
}

bool FolderSnapshot::hasChanged() const {
    return std::ranges::any_of(seen_, [](const Seen& file) { return look(file.path) != file; });
}

// One disk of the machine, open for the whole run. The file is the live path, for messages and
// notes, while the reader was opened on the path in the snapshot. Others hold pointers to these
// objects, so they are kept by unique_ptr and don't move when the list grows.
struct DiskOnItsWay {
    std::uint32_t number = 0;
    std::u16string file;  // in the folder
    ChainReader reader;
};

class ExportedBackup final : VmBackupHost {
public:
    // Keeps a reference to the request, which has to outlive this object. The folder is built from
    // the options, so options_ must stay declared before folder_.
    explicit ExportedBackup(const MachineToSave& request)
        : request_(request),
          options_(request.session->options()),
          backup_(request.session, *this),
          folder_(vmWorkingFolder(*options_), request.machine.vmName.view(), request.machine.uuid.view()) {
        backup_.isHyperV = true;
        // Everything but hyperVIfFull starts as incremental; meetServer() and decideWhetherFull()
        // can still make it full.
        backup_.operation =
            request.operation == VmOperation::hyperVIfFull ? VmOperation::ifFull : VmOperation::ifIncr;
        backup_.takesOverName = request.takesOverName;
        backup_.vmName = request.machine.vmName.view();
        backup_.fsName = vmFileSpaceOf(backup_.vmName);
    }
    ~ExportedBackup() override {
        // The folder is named after the machine, so another run for the same machine would use the
        // same one. It is removed only if this run had its turn.
        if (backup_.turn.isTaken()) static_cast<void>(folder_.remove());
        static_cast<void>(backup_.api.endSession());
    }

    Rc run() {
        const BackupSummary summary(backup_);
        Rc rc = ValidateVMForBackup();
        if (rc.ok()) rc = meetServer();
        // A preview ends here, before a beginning is told, a snapshot taken or anything sent. It
        // also leaves the caller's stats untouched.
        if (rc.ok() && vmIsPreview(*options_)) return vmOnlyLook(backup_);
        if (rc.ok()) rc = summary.tellBegin(u"Hyper-V");
        if (rc.ok()) rc = backUp();
        // The stats are handed over and the end is told after a failure too, even when the machine
        // wasn't found.
        if (request_.stats) *request_.stats = backup_.stats;
        summary.tellEnd(rc);
        return rc;
    }

private:
    Rc backUp() {
        (void)backup_.api.updateFilespace(backup_.fsName, {.backupStart = true});
        // The order is needed: numbers go by the identities read from the open disks, and
        // describe() puts these numbers into the description that attempt() sends. Only the
        // attempt is repeated when chunks are lost, so the repetition reads the same snapshot.
        Rc rc = openDisks();
        if (rc.ok()) rc = numberDisks();
        if (rc.ok()) rc = describe();
        if (rc.ok()) rc = VmDespiteLostChunks(backup_, [this] { return attempt(); });
        if (rc.ok()) rc = noteCompletion();
        return rc;
    }

    // --- VmBackupHost ---

    Rc vmBackupPostMessage(VmMessageKind kind, const std::u16string& text) override {
        return request_.news.text(kind, text);
    }
    // That a disk begins is told with what is to be sent of it.
    Rc objectBegins(const fileSpec_t& object, std::uint64_t size) override {
        ZAR_TRACE(TR_VMBACK, "%s of %s begins: %llu bytes\n", object.ll.str(), backup_.vmName, size);
        // Kept for objectIsDone(), which isn't given the size. One value is enough as long as one
        // object is under way at a time.
        bytesOfDisk_ = size;
        return {};
    }
    Rc objectIsDone(const fileSpec_t& object) override {
        return tell(VmMessageKind::information, 26556, backup_.vmName, object.ll.str(),
                    utFormatByteCount(bytesOfDisk_));
    }
    Rc objectGoesOn(std::uint64_t bytes, double seconds) override {
        return request_.news.progress(bytes, seconds);
    }
    Rc ovfPutConfiguration(std::vector<std::uint8_t>& document) override {
        // Made from description_ at the moment of the call, so describe() must have run before the
        // description is sent.
        const std::string text = descriptionText(description_);
        document.assign(text.begin(), text.end());
        return {};
    }

    // --- The steps ---

    // The machine as it is now, which may be another one than when the list was made.
    Rc ValidateVMForBackup() {
        MachineRecords found;
        if (const Rc rc = psCreateHyperVWMIObject(host_); rc.failed()) return rc;
        if (const Rc rc = host_->QueryVirtualMachines(request_.machine.uuid.view(),
                                                      {.byId = true, .disks = true}, found);
            rc.failed())
            return rc;
        // The host is asked by identifier, and the name is compared here. A machine that was
        // renamed since the list was made is thus not found, rather than backed up under its old
        // name.
        std::erase_if(found, [&](const auto& each) { return each->vssCaption != backup_.vmName; });
        if (found.size() != 1) return found.empty() ? rc::machineNotListed : rc::nameTwice;
        machine_ = std::move(*found.front());
        // A replica is backed up with a warning. Other results, success among them, are passed on
        // as they are.
        if (machine_.FatalErrors != rc::isReplica) return machine_.FatalErrors;
        return tell(VmMessageKind::warning, 2338, machine_.vssCaption, machine_.guidName);
    }

    Rc meetServer() {
        VmFsInfo& info = backup_.machine;
        info.uuid = machine_.guidName;
        info.proxyNodeName = request_.session->attr.names.authorizingNode();
        info.host = request_.machine.hostSystem.view();
        info.hypervisorType = 1;
        backup_.displayName = machine_.vssCaption;
        backup_.machineSize = request_.machine.totalDiskSize;
        VmFilespaceNews news;
        const Rc rc = vmMeetServer(backup_, u"KRVVM", news);
        // A new file space holds no earlier backup on which an incremental one could build.
        if (news.isNew) vmBecomeFull(backup_);
        return rc;
    }

    Rc openDisks() {
        // The files of all disks are collected first, so that one snapshot covers them and the
        // disks agree with each other in time.
        std::vector<std::u16string> files;
        for (const HyperVDiskBase& disk : machine_.VirtualDisks)
            for (const HyperVDiskChain& file : disk.subDisks) files.push_back(file.path);
        const bool isFull = backup_.operation == VmOperation::ifFull;
        noteStep(16358, backup_.vmName, isFull ? "IFFull" : "IFIncremental");
        if (const Rc rc = snapshot_.take(files); rc.failed()) return rc;
        std::map<std::u16string, const DiskOnItsWay*> identities;
        for (const HyperVDiskBase& disk : machine_.VirtualDisks) {
            auto opened = std::make_unique<DiskOnItsWay>();
            // subDisks has the file the machine writes to at its end, whereas the opened chain has
            // it at the front.
            opened->file = disk.subDisks.back().path;
            if (const Rc rc = opened->reader.open(snapshot_.ConvertPathToSnapshot(opened->file));
                rc.failed()) {
                (void)errorLogWrite(nlMsgText(24756, typedPathOf(opened->file), rc));
                // The exact reason is only in the error log; the caller gets the general failure.
                return rc::vmBackupFailed;
            }
            // emplace() doesn't replace an entry, so for a second disk of the same identity
            // `first` still leads to the disk that had it before.
            const auto [first, isNew] = identities.emplace(opened->reader.identity().ToText(), opened.get());
            if (!isNew) return refuseTwins(*first->second, *opened);
            disks_.push_back(std::move(opened));
        }
        return {};
    }

    // Two checkpoints on one disk: nothing in the folder tells to which of them the machine writes.
    Rc refuseTwins(const DiskOnItsWay& one, const DiskOnItsWay& other) {
        // Twins on different base files are copies of one disk with its identity, and get
        // rc::sameIdentity. On the same base file they are branches of one disk: the user is told
        // both names, and a failure to tell takes precedence over rc::checkpointUnknown.
        const std::u16string &base = one.reader.chain().files().back()->path(),
                             &otherBase = other.reader.chain().files().back()->path();
        if (base != otherBase) return rc::sameIdentity;
        const Rc rc =
            tell(VmMessageKind::error, 26553, backup_.vmName, typedPathOf(one.file), typedPathOf(other.file));
        return rc.failed() ? rc : rc::checkpointUnknown;
    }

    // A disk keeps its number as long as it is the same; a new one's is above all that the server knows.
    Rc numberDisks() {
        std::vector<vmQueryEntry> last;
        std::map<std::u16string, std::uint32_t> known;
        // Numbers begin at 1. If the server's next number is 3 and it knows disks 1 and 4, `next`
        // goes from 3 to 5: a new disk becomes number 5, and 6 is kept for the following one.
        std::uint32_t next = std::max<std::uint32_t>(backup_.nextHardDisk, 1);
        const Rc rc = VmVddkGetLastDiskObjInfo(backup_.api, backup_.fsName, backup_.vmName, last);
        // rc::notUsable isn't taken as a failure; the disks found, if there are any, are still
        // gone through.
        if (rc.failed() && rc != rc::notUsable) return rc;
        for (const vmQueryEntry& entry : last) {
            VmDiskInfo info;
            if (vmGetObjInfoDisk(entry.objInfo, info).failed()) continue;
            const std::uint32_t number = VmGetDiskNumber(info.label).value_or(0);
            known[info.uuid] = number;
            next = std::max(next, number + 1);
        }
        for (const auto& disk : disks_) {
            const auto found = known.find(disk->reader.identity().ToText());
            disk->number = found == known.end() ? next++ : found->second;
        }
        backup_.machine.nextHardDisk = backup_.nextHardDisk = static_cast<std::uint16_t>(next);
        return {};
    }

    Rc describe() {
        if (const Rc rc = hypervGetOvfInfo(*host_, machine_, description_); rc.failed()) return rc;
        // The host was asked again just now, so a disk may have been added or removed since
        // openDisks(). Numbers are handed over by position, so a different count ends the backup
        // before any is given.
        if (description_.disks.size() != disks_.size()) return rc::snapshotLater;
        for (std::size_t i = 0; i < disks_.size(); ++i) description_.disks[i].number = disks_[i]->number;
        return {};
    }

    Rc attempt() {
        Rc rc = beginGroup();
        if (rc.ok()) rc = tell(VmMessageKind::information, 12101, backup_.vmName);
        if (rc.ok()) rc = VmSendOVF(backup_);
        if (rc.ok()) rc = SendConfig();
        if (rc.ok()) rc = sendDisks();
        // Asked after the last byte is read and before the commit, so that disks read while
        // somebody wrote to them never become a finished backup.
        if (rc.ok() && snapshot_.hasChanged()) {
            rc = tell(VmMessageKind::information, 27720, backup_.vmName);
            if (rc.ok()) rc = rc::snapshotLater;
        }
        if (rc.ok()) rc = VmCommitBackup(backup_, info_);
        // Whatever step failed, the group is taken back. If that fails too it is only traced, and
        // the caller gets the first reason.
        if (rc.failed() && VmRollbackBackup(backup_).failed())
            ZAR_TRACE(TR_VMBACK, "the backup of %s can't be taken back\n", backup_.vmName);
        return rc;
    }

    Rc beginGroup() {
        backup_.snapshot.time = VmFormatTimeStamp(snapshot_.time());
        VmObjInfo last;
        std::uint16_t sinceFull = 0;
        // Has to come before decideWhetherFull(), which looks at backup_.previous to see whether
        // there is a full backup at all.
        if (const Rc rc = VmGetPreviousBackupInfo(backup_, last, sinceFull); rc.failed()) return rc;
        if (!backup_.previous.objInfo.empty()) backup_.mblkNameLength = last.mblkNameLength;
        if (const Rc rc = decideWhetherFull(); rc.failed()) return rc;
        if (const Rc rc = vmCheckLastBackup(backup_); rc.failed()) return rc;
        if (const Rc rc = VmRebindBackups(backup_); rc.failed()) return rc;
        info_ = {};
        std::uint64_t capacity = 0;
        for (const auto& disk : disks_) capacity += disk->reader.size();
        // The sum of the disks' sizes in KiB, whatever amount is really sent: two disks of 5 GiB
        // give 10737418240 bytes, written as 10485760.
        info_.size = formatText(u"%llu", capacity / 1024);
        info_.backupsSinceFull = sinceFull;
        return VmCreateGroup(backup_, info_);
    }

    Rc decideWhetherFull() {
        // Once changed to full the operation stays so, and a repeated attempt returns here without
        // telling the reason again.
        if (backup_.operation == VmOperation::ifFull) return {};
        const bool isFirst = backup_.previous.full == 0;
        // An incremental backup needs the host and the server to name the same last backup. The
        // test for zero is there because two unknown times would be equal as well.
        const bool isOurs =
            machine_.LastBackupTime == backup_.machine.lastBackup && !machine_.LastBackupTime.isZero();
        const bool isOnTop = machine_.BacktoFullRC.ok();
        if (!isFirst && isOurs && isOnTop) return {};
        backup_.operation = VmOperation::ifFull;
        if (isFirst) return {};
        // A first backup is made full without a word. Otherwise the user hears why: the last
        // backup wasn't the one the server knows, the machine was taken back to an older state, or
        // its disks no longer continue from the last backup.
        if (!isOurs) return tell(VmMessageKind::information, 2336, backup_.vmName);
        return machine_.BacktoFullRC == rc::takenBack && !lastFilesAreThere()
                   ? tell(VmMessageKind::information, 2339)
                   : tell(VmMessageKind::information, 2870, backup_.vmName);
    }

    // Then nobody went back to an older state: they were written to by themselves.
    bool lastFilesAreThere() const {
        // Only files marked as last are looked for, and each may be in the chain of any disk. If
        // a_1.avhdx was noted and the chain is now a.vhdx, a_1.avhdx, a_2.avhdx, it is there; with
        // a.vhdx, a_3.avhdx it isn't. Without a readable note the answer is false.
        const std::optional<BackupNote> note = readBackupNote(machine_.guidName, machine_.vssCaption);
        const auto isThere = [&](const NotedFile& file) {
            return !file.isLast ||
                   std::ranges::any_of(machine_.VirtualDisks, [&](const HyperVDiskBase& disk) {
                       return std::ranges::find(disk.subDisks, file.path, &HyperVDiskChain::path) !=
                              disk.subDisks.end();
                   });
        };
        return note && std::ranges::all_of(note->files, isThere);
    }

    // Byte for byte, so that the machine's own host takes it back.
    Rc SendConfig() {
        for (const std::u16string& path : {machine_.configFilePath, machine_.ConfigVMRSFilePath}) {
            if (path.empty()) continue;
            // A configuration file that has gone means the machine is changing under the backup.
            // The .vmrs file may be absent, and is then passed over.
            if (!psFileExists(path)) {
                if (path == machine_.configFilePath) return rc::snapshotLater;  // it was there just now
                continue;
            }
            // The name keeps its leading backslash and loses its folder. readConfigurationFiles()
            // compares with just this form when it looks for the file among the group's members.
            const VmObjectName name{backup_.fsName, backup_.snapshot.hl(), path.substr(path.rfind(u'\\'))};
            std::uint64_t length = 0;
            // An empty file would be stored without complaint and be of no use for a restore, so
            // it ends the backup.
            if (psFileGetFileSize(path, length).ok() && length == 0) {
                (void)tell(VmMessageKind::error, 24781, backup_.vmName, name.ll.substr(1));
                return rc::vmBackupFailed;
            }
            const VmObjectName group{backup_.fsName, backup_.snapshot.hl(), u'\\' + backup_.vmName};
            std::uint64_t size = 0;
            if (const Rc rc = VmSendViaFileAndUpdateFinalStats(backup_,
                                                               {.name = name,
                                                                .mgmtClass = backup_.ctlMgmtClass,
                                                                .localPath = path,
                                                                .group = &group,
                                                                .groupLeader = backup_.backupLeader()},
                                                               size);
                rc.failed())
                return rc;
        }
        return {};
    }

    Rc sendDisks() {
        // Begins anew with each attempt, or disks sent before a lost chunk would be counted twice.
        sent_ = {};
        for (const auto& disk : disks_) {
            // The location is the live path, though the bytes are read from wherever the reader
            // was opened.
            const DiskToSend wanted{.number = disk->number,
                                    .uuid = disk->reader.identity().ToText(),
                                    .changeId = toUtf16(disk->reader.changeId()),
                                    .location = disk->file,
                                    .reader = &disk->reader};
            if (const Rc rc = VmSendDisk(backup_, wanted, folder_.below(u"CDF_Local"), sent_); rc.failed())
                return rc;
        }
        // Puts the totals into info_, which attempt() gives to the commit next, so it has to
        // follow the last disk.
        noteSent(sent_, backup_.operation, info_);
        return {};
    }

    // The backup is good: what fails now is a warning.
    Rc noteCompletion() {
        BackupNote note{dateGetCurrentUtc(), {}};
        for (const auto& disk : disks_)
            for (const auto& file : disk->reader.chain().files())
                note.files.push_back(
                    {file == disk->reader.chain().files().front() ? disk->file : file->path(),
                     file->facts().data, file == disk->reader.chain().files().front()});
        FirstFailure failure;
        failure.note(writeBackupNote(machine_.guidName, machine_.vssCaption, note));
        // The server learns the time only if the note with the same time was written. Otherwise
        // the two differ at the next run, and decideWhetherFull() makes that one full.
        if (failure.result().ok()) backup_.machine.lastBackup = note.time;
        // Done even if the note couldn't be written; FirstFailure holds on to the earlier reason
        // for the trace.
        failure.note(vmNoteCompletion(backup_, {}, sent_.onDisk));
        if (failure.result().failed()) {
            ZAR_TRACE(TR_VMBACK, "the backup of %s can't be noted, rc = %d\n", backup_.vmName,
                      failure.result());
            static_cast<void>(tell(VmMessageKind::warning, 24471, backup_.vmName));
        }
        noteStep(16357);
        return tellSent(backup_, sent_);
    }

    template <class... Inserts>
    Rc tell(VmMessageKind kind, MessageNumber number, const Inserts&... inserts) {
        return vmPostStatusMessage(backup_, kind, number, inserts...);
    }

    // The order of these members is the order in which they are built. backup_ gets a reference to
    // this object as its host while the members below it don't exist yet.
    const MachineToSave& request_;
    const Options options_;
    vmBackupData_t backup_;
    const MachineFolder folder_;  // for the tables of its disks on their way
    std::unique_ptr<HyperVApi> host_;
    WMIVM machine_;
    FolderSnapshot snapshot_;
    std::vector<std::unique_ptr<DiskOnItsWay>> disks_;
    MachineDescription description_;
    VmObjInfo info_;
    SentDisks sent_;
    std::uint64_t bytesOfDisk_ = 0;  // that is on its way
};

}  // namespace

Rc vmHypervBackupVM(const MachineToSave& request) {
    // The object lives only for this statement, so its session is ended and its folder cleared
    // away before the result is traced.
    const Rc rc = ExportedBackup(request).run();
    ZAR_TRACE(TR_VMBACK, "vmHypervBackupVM(): %s ended, rc = %d\n", request.machine.vmName.view(), rc);
    return rc;
}

// One object serves both requests, and the table keeps a plain pointer to it, so it has to live as
// long as the table is used. Nothing is added for restores.
void ExportedBackups::join(BackupKinds& backups, RestoreKinds&) {
    for (const RequestType type : {RequestType::hyperVFull, RequestType::hyperVIncremental})
        backups.kinds[type] = this;
}

}  // namespace zar
