#include "snapshot/filer_differences.h"

#include "backup/object_news.h"
#include "backup/staging.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "disks/nas_volumes.h"
#include "filespace/attribute_updates.h"
#include "filespace/client_corr_table.h"
#include "filespace/codes.h"
#include "filespace/server_corr_table.h"
#include "filespace/snapshot_log.h"
#include "object/file_names.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "snapshot/codes.h"
#include "snapshot/folder_changes.h"
#include "snapshot/snapshot_control.h"
#include "system/codes.h"

namespace zar {
namespace {

using Action = QzcPISnapshot::Action;
using NewBase = WantedSnapshots::NewBase;

std::u16string textOf(const char16_t* text) {
    return text ? text : u"";
}
const char16_t* orNull(const std::u16string& text) {
    return text.empty() ? nullptr : text.c_str();
}

class FilerBackup {
public:
    FilerBackup(baProducerCtx& ctx, baSpec& spec)
        : ctx_(ctx),
          spec_(spec),
          own_(spec.extras.get<SnapshotRequest>()),
          wish_(spec.extras.get<WantedSnapshots>()),
          changes_(spec.extras.get<DifferenceRequest>().folder) {}

    Rc run();

private:
    Rc askFiler();
    Rc connect(const SnapControl& record);
    Rc checkVersion();
    Rc findShare(const SnapControl& record);
    Rc openLog();
    Action choose();
    Rc act(SnapControl& record, Action action);
    Rc noteBase();

    void baPrintFilerInfo() const;
    void tellComparison(const dsDate& began) const;

    void tell(std::u16string_view text) const { (void)tellText(*ctx_.tasklet, text, &spec_.fileSpec); }
    std::u16string version() const {
        return formatText(u"%u.%u.%u", filer_.versionMajor, filer_.versionMinor, filer_.versionMicro);
    }

    baProducerCtx& ctx_;
    baSpec& spec_;
    SnapshotRequest& own_;
    const WantedSnapshots& wish_;
    const std::shared_ptr<FolderChanges> changes_;

    ClientCorrEntryPtr entry_;
    ServerCorrEntryPtr atServer_;
    BaseSnapshot base_;  // the last backup's, then this one's
    std::u16string volume_, logDirectory_;
    FilerConnectResponse filer_ = {};
    std::u16string address_;
    std::uint32_t protocol_ = 0;  // 1: it has Unicode names
    Rc log_;                      // what became of the last backup's
    bool needsFull_ = false;
    std::uint32_t warning_ = 0;  // a message with version and filer, for server and log
};

Rc FilerBackup::connect(const SnapControl& record) {
    FilerLogin login;
    const std::u16string& name = entry_->remoteServer;
    if (const Rc rc = BaGetFilerUidPwd(name, spec_, login); rc.failed()) return rc;
    SnapDiffSession& facts = spec_.fileSpec.space.edit().snapDiff;
    facts.filerName = name;
    facts.filerUser = login.userId;
    facts.svmName = login.svmName;
    facts.svmFilerName = login.svmFilerName;
    FilerConnectRequest request = {};
    request.filerName = name.c_str();
    request.userName = login.userId.c_str();
    request.password = login.password.c_str();
    request.svmName = orNull(login.svmName);
    request.svmFilerName = orNull(login.svmFilerName);
    request.connection = wish_.enciphered;
    const Rc rc = own_.run->manager.snapshotAction(record.snapHandle, Action::connect, &request, &filer_);
    if (rc == rc::filerTooOld) {
        tell(nlMsgTextW(1769, name, version()));
        own_.noDifferences(u"SnapDiff_Ontap_Version_Not_Supported");
    }
    address_ = textOf(filer_.address);
    return rc.ok() ? checkVersion() : rc;
}

Rc FilerBackup::checkVersion() {
    if (filer_.versionMajor < 7 || (filer_.versionMajor == 7 && filer_.versionMinor < 3)) {
        tell(nlMsgTextW(2840, filer_.versionMajor, filer_.versionMinor, filer_.versionMicro,
                        entry_->remoteServer));
        own_.noDifferences(u"SnapDiff_Not_Supported_For_Filer_Version");
        return rc::refused;
    }
    FsInfoFlags& flags = base_.flags;
    protocol_ = testFlag(TEST_SNAPDIFFDOWNLEVEL) ? 0 : filer_.fileAccessProtocol;
    if (protocol_ == 1) flags.filerDownLevel = false;
    if ((flags.unicodeSnapDiff && protocol_ == 0) || flags.filerDownLevel) {
        flags.unicodeSnapDiff = flags.fullIncrementalNeeded = false;
        flags.filerDownLevel = true;
        warning_ = 14972;
    }
    return {};
}

// The filer alone knows which volume is behind a share that does not tell.
Rc FilerBackup::findShare(const SnapControl& record) {
    constexpr std::uint32_t share = 27;
    const bool isHidden = entry_->info.fsTypeCode == share && entry_->nasValue != 0;
    if (!isHidden && spec_.fileSpec.space->snapDiff.svmName.empty()) return {};
    QzcPISnapshot& manager = own_.run->manager;
    std::string name = toUtf8(entry_->exportedPath);
    char found[filerVolumeSize] = {};
    const Rc asked = manager.snapshotAction(record.snapHandle, Action::findShareVolume, name.data(), found);
    volume_ = toUtf16(std::string_view(found, strnlen(found, sizeof found)));
    if (asked.failed() || scIsNasQtree(false, volume_, u" ") != FilerVolume::whole) {
        tell(nlMsgTextW(2836));
        own_.noDifferences(u"SnapDiff_Not_Supported_For_Qtrees");
        return rc::notUsable;
    }
    name = toUtf8(volume_);
    const Rc rc = manager.snapshotAction(record.snapHandle, Action::setShareVolume, name.data(), nullptr);
    if (rc == rc::filerVolumeNotSet) tell(nlMsgTextW(1794, spec_.fileSpec.space->serverName));
    return rc == rc::filerVolumeNotSet ? Rc() : rc;
}

Rc FilerBackup::openLog() {
    const std::u16string path = u"KrvSnapDiff\\.KrvSnapdiffChangeLogs\\" + entry_->remoteServer;
    if (const Rc rc = baGetStagingDirectory(path, StagingOf::all, CleanUp::no, logDirectory_); rc.failed())
        return rc::changeLogUnusable;
    const Rc rc = log_ = SnapdiffCheckDB(volume_, logDirectory_);
    // What the last backup had to leave out stands in the log.
    needsFull_ = rc.failed() || toUtf8(base_.name) != changes_->base().snapshot;
    return rc.ok() || SnapdiffMapResetRc(rc) == rc::snapLogReset ? Rc() : rc::changeLogUnusable;
}

Action FilerBackup::choose() {
    FsInfoFlags& flags = base_.flags;
    const bool isNewlyUnicode = !flags.unicodeSnapDiff && protocol_ == 1;
    const bool isFirst = base_.name.empty() || needsFull_;
    if (isNewlyUnicode) {
        flags.unicodeSnapDiff = true;
        flags.filerDownLevel = false;
        flags.fullIncrementalNeeded = !isFirst && wish_.createNewBase != NewBase::yes;
    }
    if (isFirst) return Action::createBase;
    if (wish_.createNewBase == NewBase::yes) return Action::newBase;
    if (!flags.fullIncrementalNeeded) return Action::difference;
    if (wish_.createNewBase == NewBase::migrate) {
        flags.fullIncrementalNeeded = false;
        return Action::newBase;
    }
    warning_ = wish_.createNewBase == NewBase::ignore ? 14090 : 14089;
    return Action::difference;
}

Rc FilerBackup::act(SnapControl& record, Action action) {
    const std::string named = testFlagText(TEST_SNAPDIFFGENFILELIST);
    const std::u16string fileList = named.empty() ? u"snapdiff.filelist" : toUtf16(named);
    SnapDiffRequest request = {};
    request.filerHandle = filer_.filerHandle;
    request.mountPoint = record.volume.sourceName.c_str();
    request.volume = volume_.c_str();
    request.baseSnapshot = orNull(base_.name);
    request.baseSnapCreateTime = base_.timeStamp;
    request.baseCreatedByClient = base_.flags.ownBaseSnapshot;
    request.useExistingBase = wish_.useExistingBase;
    if (wish_.useExistingBase) request.existingBaseName = orNull(wish_.baseSnapshotName);
    request.createDiffSnapshot = !wish_.useLatest;
    if (wish_.useLatest) request.diffSnapshotName = orNull(wish_.diffSnapshotName);
    request.dbPath = logDirectory_.c_str();
    request.keepDbOpen = 1;
    request.driveLetter = spec_.fileSpec.driveLetter;
    request.dontUseDb = testFlag(TEST_SNAPDIFFDONTUSEDB);
    request.filterAsciiNames = protocol_ != 1;
    request.fileAccessProtocol = protocol_;
    request.genFileList = testFlag(TEST_SNAPDIFFGENFILELIST);
    if (request.genFileList) request.fileListName = fileList.c_str();

    SnapDiffResponse answer = {};
    const Rc rc = own_.run->manager.snapshotAction(record.snapHandle, action, &request, &answer);
    std::unique_ptr<SnapdiffDB> log(static_cast<SnapdiffDB*>(answer.changeList));
    if (rc.failed()) return rc;
    record.virtualVolumeName = textOf(answer.snapshotName);
    if (record.virtualVolumeName.empty()) return rc::refused;
    if (answer.usingOlderSnapAsBase)
        (void)errorLogWrite(nlMsgTextW(2808, base_.name, volume_, record.virtualVolumeName));

    const bool isFull = action != Action::difference || answer.olderSnapNotFound;
    SnapDiffSession& facts = spec_.fileSpec.space.edit().snapDiff;
    facts.volumeName = volume_;
    facts.baseRun = answer.snapshotType == 0 || isFull;
    facts.newSnapMade = !facts.baseRun && !wish_.useLatest;
    facts.newSnapName = record.virtualVolumeName;
    facts.newSnapTime = answer.snapshotTime;
    facts.baseSnapName = facts.baseRun ? facts.newSnapName : base_.name;
    facts.baseSnapTime = facts.baseRun ? facts.newSnapTime : base_.timeStamp;
    if (facts.newSnapMade || (facts.baseRun && !wish_.useExistingBase)) base_.flags.ownBaseSnapshot = true;
    base_.name = facts.newSnapName;
    base_.timeStamp = facts.newSnapTime;

    if (isFull) log.reset();
    if (isFull && snapdiffResetDB(logDirectory_, volume_).failed()) return rc::changeLogUnusable;
    changes_->takeLog(logDirectory_, volume_, std::move(log));
    return {};
}

Rc FilerBackup::askFiler() {
    QzcPISnapshot& manager = own_.run->manager;
    const pkMutexGuard held(manager.lock());
    if (const Rc rc = manager.initializeSnapshotSet(nullptr); rc.failed()) return rc;
    const SnapControlPtr record = manager.find(own_.volumes.front().fileSpaceName);
    if (!record) return rc::invalidParameter;
    if (const Rc rc = connect(*record); rc.failed()) return rc;

    // What was stopped for the snapshot is started again, whether there is one or not.
    std::int32_t answered = 0;
    if (const Rc before = manager.preStartSnapshot(answered); before.failed()) return before;
    Rc rc = findShare(*record);
    if (rc.ok()) rc = openLog();
    if (rc.ok()) rc = act(*record, choose());
    const Rc after = manager.postStartSnapshot(answered);
    if (after == rc::commandAfterFailed) tell(nlMsgTextW(2861));  // the snapshot is there all the same
    return rc.failed() || after == rc::commandAfterFailed ? rc : after;
}

void FilerBackup::baPrintFilerInfo() const {
    const SnapDiffSession& facts = spec_.fileSpec.space->snapDiff;
    const std::u16string_view by = wish_.enciphered ? u"HTTPS" : u"HTTP";
    if (facts.svmName.empty())
        return tell(nlMsgTextW(2848, filer_.isVirtual ? u"vFiler" : u"Filer", facts.filerName, version(),
                               address_, by));
    std::u16string machine = facts.svmName;
    StrUpr(machine);
    tell(nlMsgTextW(2875, machine, facts.svmFilerName, version(), address_, volume_,
                    filer_.hasInfiniteVolume ? u"Infinite" : u"Flex", by));
}

// What was compared, or why that had to begin anew; which volume it is about, what became of the snapshot
// that the next backup is compared with, and how long the filer took.
void FilerBackup::tellComparison(const dsDate& began) const {
    const bool isNewBase = spec_.fileSpec.space->snapDiff.baseRun;
    if (!isNewBase)
        tell(nlMsgTextW(2328));
    else if (log_ == rc::snapLogCorrupt)
        tell(nlMsgTextW(2326));
    else if (log_ == rc::snapLogDownlevel)
        tell(nlMsgTextW(2329));
    baPrintFilerInfo();
    tell(nlMsgTextW(2843, volume_));
    tell(isNewBase ? nlMsgTextW(2844) : nlMsgTextW(2845));
    tell(nlMsgTextW(2846, dateToString(began)));
    if (!isNewBase) tell(nlMsgTextW(2847, dateToString(dateGetCurrent())));
}

// From now on the server knows this snapshot as the base of the next backup.
Rc FilerBackup::noteBase() {
    const auto lock = ctx_.list.tlLockSessionTimed();
    SessionObject& session = *ctx_.session;
    if (warning_) {
        const MessageNumber message = MessageNumber::computed(warning_);
        (void)cuLogEvent(eventTo::server, &session, message, version(), entry_->remoteServer);
        (void)errorLogWrite(nlMsgTextW(message, version(), entry_->remoteServer));
    }
    FsInfoRecord record;
    const Rc rc = fsSetFSInfo(record, fsDriveNumber(entry_->info.driveLetter),
                              static_cast<std::uint8_t>(entry_->info.fsTypeCode),
                              static_cast<std::uint8_t>(session.options()->appType), base_);
    if (rc.failed()) return rc;
    FileSpaceRecord now;
    if (const Rc found = fsQueryByName(session, atServer_->fsName, now); found.failed()) return found;
    fsReplaceRecord(now.fsInfo, record);
    return cuFSUpdEnhanced(session, {.fsID = atServer_->fsID,
                                     .actions = fsUpdate::info,
                                     .unicode = atServer_->isUnicode(),
                                     .fsInfo = now.fsInfo});
}

Rc FilerBackup::run() {
    if (own_.snapDiffNotPossible) return own_.whyNoDifferences;
    if (!own_.run || own_.volumes.empty() || !changes_) return rc::refused;
    entry_ = spec_.fileSpec.space->corrEntry;
    atServer_ = spec_.srvCorrTable ? spec_.srvCorrTable->ctFindCorrItem(spec_.fileSpec.fsID) : nullptr;
    if (!entry_ || !atServer_) return rc::invalidParameter;
    base_ = psGetBaseSnapShotInfo(atServer_->localInfo).value_or(BaseSnapshot());
    volume_ = entry_->remoteVolume;
    const dsDate began = dateGetCurrent();
    const Rc rc = askFiler();
    if (rc.failed()) return rc;
    tellComparison(began);
    return noteBase();
}

}  // namespace

std::u16string_view reasonOf(Rc refusal) {
    return refusal == rc::filerIsVirtual          ? u"SnapDiff_vFiler_Not_Supported"
           : refusal == rc::filerUnknown          ? u"Snap_Invalid_Svm"
           : refusal == rc::filerInterfaceMissing ? u"SnapDiff_Api_NotAvailable"
           : refusal == rc::notOnFiler            ? u"SnapDiff_Not_Netapp_Fs"
                                                  : u"SnapDiff_Operation_Failed";
}

Rc baPerformSnapdiff(baProducerCtx& ctx, baSpec& spec) {
    const Rc rc = FilerBackup(ctx, spec).run();
    if (rc.ok()) return rc;
    const std::u16string name = fmGetRealFsName(spec.fileSpec).str();
    const SnapDiffSession& facts = spec.fileSpec.space->snapDiff;
    const std::uint32_t message = rc == rc::commandBeforeFailed     ? 2860
                                  : rc == rc::filerNameUnsendable   ? 1790
                                  : rc == rc::filerIsVirtual        ? 1784
                                  : rc == rc::filerInterfaceMissing ? 2041
                                  : rc == rc::notOnFiler            ? 1685
                                                                    : 2832;
    (void)tellText(*ctx.tasklet,
                   rc == rc::changeLogUnusable ? nlMsgTextW(2325, facts.filerName, name)
                   : rc == rc::filerUnknown && !facts.svmName.empty()
                       ? nlMsgTextW(2790, facts.svmName, facts.svmFilerName)
                       : nlMsgTextW(MessageNumber::computed(message), name),
                   &spec.fileSpec);
    SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    own.noDifferences(reasonOf(rc));
    ctx.tasklet->noteSnapDiffError(own.snapdiffFailReason);
    ZAR_TRACE(TR_SNAPSHOT, "baPerformSnapdiff(): '%s': %s, rc = %d\n", name, own.snapdiffFailReason, rc);
    ctx.list.tlSetFuncSpecRC(rc);  // nobody notes that it was backed up
    return rc;
}

}  // namespace zar
