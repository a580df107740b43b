#include "vss/requestor.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "system/codes.h"
#include "system/paths/file_removal.h"
#include "system/paths/unc_names.h"
#include "vss/codes.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto longestAnswer = 100s;  // of all writers together; each has its own limit below it
constexpr std::size_t mostRequests = 256;

constexpr std::pair<VssBackupType, VSS_BACKUP_TYPE> backupTypes[] = {
    {VssBackupType::full, VSS_BT_FULL},
    {VssBackupType::incremental, VSS_BT_INCREMENTAL},
    {VssBackupType::differential, VSS_BT_DIFFERENTIAL},
    {VssBackupType::log, VSS_BT_LOG},
    {VssBackupType::copy, VSS_BT_COPY},
};

// Whether one of the providers can take a snapshot of the volume.
Rc askProviders(IVssBackupComponents& components, const std::vector<VSS_PROVIDER_PROP>& providers,
                std::u16string_view volume, std::string_view own) {
    LocalName local;
    if (const Rc rc = psGetNonUncName(volume, local); rc.failed())
        return vssFailed(own, formatText(u"psGetNonUncName returned '%d' for volume '%s'", rc, volume),
                         rc::writersFailed);
    const std::u16string path = local.path + (local.path.ends_with(u'\\') ? u"" : u"\\");
    const bool systemOnly = optGetCurrentOptions()->vssUseSystemProvider;
    for (const VSS_PROVIDER_PROP& provider : providers) {
        if (systemOnly && provider.providerId != systemProvider) continue;
        bool supported = false;
        const HRESULT hr = components.IsVolumeSupported(provider.providerId, path, supported);
        if (hr != S_OK && hr != S_FALSE && hr != VSS_E_PROVIDER_NOT_REGISTERED) {
            if (VssRequestor::isOfCluster(path)) return hr;
            return vssFailed(
                own, formatText(u"IsVolumeSupported() returned '%s' for volume '%s'", vssHrName(hr), path),
                rc::writersFailed);
        }
        if (supported) return {};
    }
    return rc::vssNotSupported;
}

}  // namespace

VssRequestor::VssRequestor() : longestWait_(longestAnswer) {}

VssRequestor::~VssRequestor() {
    if (!ownRoot_.empty()) static_cast<void>(psFileRemoveDirEx(ownRoot_));
}

Rc VssRequestor::addRequest(VssRequest request, std::uint32_t& handle) {
    if (requests_.size() == mostRequests)
        return vssFailed("VssRequestor::addRequest", u"Invalid parameter passed.", rc::invalidParameter);
    requests_.push_back(std::make_unique<VssRequest>(std::move(request)));
    ++requestsNotTaken_;
    handle = static_cast<std::uint32_t>(requests_.size() - 1);
    return {};
}

VssRequest* VssRequestor::findRequest(std::uint32_t handle) {
    return handle < requests_.size() ? requests_[handle].get() : nullptr;
}

Rc VssRequestor::getRequest(std::uint32_t handle, VssRequest*& request, bool& last) {
    request = findRequest(handle);
    if (!request)
        return vssFailed("VssRequestor::getRequest", formatText(u"Invalid request handle '%d'", handle),
                         rc::invalidParameter);
    if (requestsNotTaken_ > 0) --requestsNotTaken_;
    last = requestsNotTaken_ == 0;
    return {};
}

Rc VssRequestor::QueryStatus(const VssAsyncPtr& async, std::string_view caller) {
    const auto failed = [&](const char16_t* text, const std::u16string& why) {
        return vssFailed("VssRequestor::QueryStatus", formatText(text, caller, why), rc::refused);
    };
    const auto longest =
        std::min<std::int64_t>(longestWait_.count(), std::numeric_limits<std::int32_t>::max());
    if (const HRESULT hr = async->Wait(static_cast<DWORD>(longest)); hr != S_OK)
        return failed(u"%s: %s", vssHrName(hr));
    HRESULT status = S_OK;
    const HRESULT hr = async->QueryStatus(status);
    if (hr != S_OK || status < 0) return failed(u"%s: %s", vssHrName(hr != S_OK ? hr : status));
    if (status != VSS_S_ASYNC_PENDING) return {};
    static_cast<void>(async->Cancel());
    return failed(u"%s: %s", vssHrName(VSS_E_WRITERERROR_TIMEOUT));
}

// --- Making it ready ---

Rc VssRequestor::create(std::string_view operation) {
    const HRESULT hr = createVssBackupComponents(backupComponents_);
    if (hr >= 0) return {};
    return vssFailed(operation, formatText(u"CreateVssBackupComponents() returned %s", vssHrName(hr)),
                     rc::vssRefuses);
}

Rc VssRequestor::createForBackup(std::string_view operation) {
    if (const Rc rc = create(operation); rc.failed()) return rc;
    const HRESULT hr = backupComponents_->InitializeForBackup();
    if (hr >= 0) return {};
    return vssFailed(operation, formatText(u"InitializeForBackup() returned %s", vssHrName(hr)),
                     rc::vssRefuses);
}

void VssRequestor::setNames(std::u16string_view node, std::u16string_view server) {
    krvNode_ = vssPathElement(node);
    krvServer_ = vssPathElement(server);
    stagingDir_.clear();
}

// Backups are known by the second in which they began: where one has it, the next waits for another.
Rc VssRequestor::makeStagingDir() {
    for (;;) {
        if (!isImport_) backupTime_ = dateGetCurrent();
        const std::u16string directory = datedStagingDir();
        if (directory.empty()) return rc::noStagingDirectory;
        bool isTaken = false;
        if (const Rc rc = psCreatePrivateDir(directory, &isTaken); rc.failed())
            return vssFailed("VssRequestor::initializeForBackup",
                             formatText(u"fioMkDirPath() failed for path '%s'", directory), rc);
        if (isImport_ || !isTaken) return {};
        if (const Rc rc = psThreadDelay(20ms); rc.failed()) return rc;
    }
}

Rc VssRequestor::initializeForBackup(const VssBackupSetUp& setUp) {
    constexpr std::string_view own = "VssRequestor::initializeForBackup";
    backupDest_ = setUp.backupDest;
    if (state_ == RequestorState::backup) return {};
    if (setUp.krvNode.empty() || setUp.krvServer.empty())
        return vssFailed(own, u"Invalid parameter passed.", rc::invalidParameter);
    remoteRequest_ = setUp.remoteRequest;
    const bool imports = !setUp.importDocPath.empty();
    if (imports) {
        if (const Rc rc = SetStagingDirImport(setUp.importDocPath); rc.failed())
            return vssFailed(
                own,
                formatText(u"Error setting import staging dri from backup path '%s'", setUp.importDocPath),
                rc);
        isImport_ = true;
    } else {
        if (!setUp.altStagingLocation.empty()) stagingRoot_ = setUp.altStagingLocation;
        setNames(setUp.krvNode, setUp.krvServer);
    }
    if (const Rc rc = makeStagingDir(); rc.failed()) return rc;
    if (const Rc rc = create(own); rc.failed()) return rc;
    std::u16string document;
    if (imports && LoadXmlDocument(setUp.importDocPath, document).failed())
        return vssFailed(own, formatText(u"LoadXmlDocument() from file '%s' failed", setUp.importDocPath),
                         rc::invalidParameter);
    if (const HRESULT hr = backupComponents_->InitializeForBackup(imports ? &document : nullptr); hr < 0)
        return vssFailed(own,
                         imports ? formatText(u"InitializeForBackup() using backup document '%s' returned %s",
                                              setUp.importDocPath, vssHrName(hr))
                                 : formatText(u"InitializeForBackup() returned %s", vssHrName(hr)),
                         rc::vssRefuses);
    const auto type =
        std::ranges::find(backupTypes, setUp.backupType, &std::pair<VssBackupType, VSS_BACKUP_TYPE>::first);
    if (type == std::end(backupTypes))
        return vssFailed(
            own, formatText(u"Invalid backup type '%d'", static_cast<std::uint32_t>(setUp.backupType)),
            rc::invalidParameter);
    backupType_ = setUp.backupType;
    if (const HRESULT hr = backupComponents_->SetBackupState(true, true, type->second, false); hr != S_OK)
        return vssFailed(own, formatText(u"SetBackupState() returned %s", vssHrName(hr)), rc::vssRefuses);

    const bool kept = isLocal(backupDest_) || testFlag(TEST_VSSPERSISTENT) ||
                      (setUp.remoteRequest && setUp.fileSystemWriterRequest);
    snapshotContext_ =
        kept ? snapshotContext_ | VSS_CTX_APP_ROLLBACK : snapshotContext_ & ~VSS_CTX_APP_ROLLBACK;
    state_ = RequestorState::backup;
    return {};
}

Rc VssRequestor::setContextAfterInitForBackup(Volumes volumes, bool useSystemProvider) {
    if (volumes == Volumes::mixed) return rc::mixedVolumes;
    if (!backupComponents_) return rc::invalidParameter;
    if ((remoteRequest_ || volumes == Volumes::transportable) && !useSystemProvider)
        snapshotContext_ |= VSS_VOLSNAP_ATTR_TRANSPORTABLE;
    const HRESULT hr = backupComponents_->SetContext(snapshotContext_);
    if (hr == S_OK) return {};
    return vssFailed("VssRequestor::setContextAfterInitForBackup",
                     formatText(u"SetBackupContext() to '%d' returned %s", snapshotContext_, vssHrName(hr)),
                     rc::vssRefuses);
}

Rc VssRequestor::initializeForQuery() {
    constexpr std::string_view own = "VssRequestor::initializeForQuery";
    if (state_ == RequestorState::query) return {};
    if (const Rc rc = createForBackup(own); rc.failed()) return rc;
    if (const HRESULT hr = backupComponents_->SetContext(VSS_CTX_ALL); hr != S_OK)
        return vssFailed(own,
                         formatText(u"SetBackupContext() to '%d' returned %s", VSS_CTX_ALL, vssHrName(hr)),
                         rc::vssRefuses);
    state_ = RequestorState::query;
    return {};
}

// Makes it ready by the document of an earlier backup.
Rc VssRequestor::readDocument(std::u16string_view path, std::u16string& document,
                              std::string_view operation) {
    if (const Rc rc = create(operation); rc.failed()) return rc;
    if (const Rc rc = LoadXmlDocument(path, document); rc.failed())
        return vssFailed(operation, formatText(u"LoadXmlDocument() from file '%s' returned %d", path, rc),
                         rc::vssRefuses);
    const HRESULT hr = backupComponents_->InitializeForRestore(document);
    if (hr >= 0) return {};
    return vssFailed(operation,
                     formatText(u"InitializeForRestore() from file '%s' returned %s", path, vssHrName(hr)),
                     hr == VSS_E_INVALID_XML_DOCUMENT ? rc::writerDocumentMissing : rc::vssRefuses);
}

bool VssRequestor::rebuildsMachine() const {
    return testFlag(TEST_RESTOREMACHINEASR) && (asrRestore_ || testFlag(TEST_WINPE));
}

Rc VssRequestor::initializeForRestore(std::u16string_view date, Writers writers) {
    constexpr std::string_view own = "VssRequestor::initializeForRestore";
    if (state_ == RequestorState::restore) {
        const dsDate before = backupTime_;
        if (const Rc rc = SetTimestampFromString(date); rc.failed()) return rc;
        if (before.isZero() || before == backupTime_) return {};
        backupTime_ = before;
        (void)errorLogWrite(nlMsgTextW(5270, dateToWString(before), date));
        return rc::writersFailed;
    }
    if (rebuildsMachine())
        backupDocPath_ = date;
    else if (const Rc rc = SetTimestampFromString(date); rc.failed())
        return rc;
    if (writers == Writers::areNotThere) {
        state_ = RequestorState::restore;
        return {};
    }
    std::u16string document;
    if (const Rc rc = readDocument(getBackupDocPath(), document, own); rc.failed()) return rc;
    if (writers == Writers::takePart)
        if (const Rc rc = pendingRenames_.save(); rc.failed()) return rc;
    state_ = RequestorState::restore;
    return {};
}

Rc VssRequestor::InitializeVss(VssRequestType type, VssQueryUsage usage) {
    using enum VssRequestType;
    constexpr std::string_view own = "VssRequestor::InitializeVss";
    if (type == restoreOfComponents || type == flatFileRestore) return {};
    if (optGetCurrentOptions()->asrMode) return {};
    const std::u16string directory = getSystemStateDir();
    if (type == restoreFromDocument) {
        std::u16string document;
        return readDocument(directory + u"\\KRV_Backup.xml", document, own);
    }
    if (type == backup && usage == VssQueryUsage::bootableState) {
        static_cast<void>(psFileRemoveDirEx(directory));
        Rc made = psFileCreateDir(directory.substr(0, directory.rfind(u'\\')));
        if (made.ok()) made = psCreatePrivateDir(directory);
        if (made.failed())
            return vssFailed(own, formatText(u"fioMkDirPath() failed for path '%s'", directory), made);
    }
    if (const Rc rc = createForBackup(own); rc.failed()) return rc;
    if (const HRESULT hr = backupComponents_->SetBackupState(true, true, VSS_BT_FULL, false); hr != S_OK)
        return vssFailed(own, formatText(u"SetBackupState() returned %s", vssHrName(hr)), rc::vssRefuses);
    state_ = RequestorState::backup;
    return {};
}

Rc VssRequestor::psPrepareForAsrRestore(std::u16string_view backup, std::u16string_view volumeMap) {
    asrRestore_ = true;
    SetQuickFormatValue(true);
    static_cast<void>(LoadVolumeMapping(volumeMap, asrVolumeList_));
    if (const Rc rc = initializeForRestore(backup); rc.failed()) return rc;
    VssAsyncPtr async;
    const bool ready =
        backupComponents_->PreRestore(async) == S_OK && QueryStatus(async, "psPrepareForAsrRestore").ok();
    return ready ? rc::success : rc::writersNotPrepared;
}

Rc VssRequestor::initializeForImport(std::u16string_view docPath) {
    if (state_ == RequestorState::restore) return {};
    std::u16string document;
    if (const Rc rc = readDocument(docPath, document, "VssRequestor::initializeForImport"); rc.failed())
        return rc;
    state_ = RequestorState::restore;
    return {};
}

// --- Volumes and snapshots ---

bool VssRequestor::isOfCluster(std::u16string_view volume) {
    return volume.find(u"ClusterStorage") != npos || volume.find(u"clusterstorage") != npos;
}

Rc VssRequestor::isVolumeSupported(std::u16string_view volume) {
    std::vector<VSS_PROVIDER_PROP> providers;
    if (!backupComponents_) return rc::invalidParameter;
    if (const Rc rc = vssQueryProviders(providers); rc.failed()) return rc;
    return askProviders(*backupComponents_, providers, volume, "isVolumeSupported");
}

Rc VssRequestor::isVolumeTransportable(std::u16string_view volume) {
    if (volume.empty())
        return vssFailed("isVolumeTransportable", u"Invalid parameter passed.", rc::invalidParameter);
    if (volume.find(u"\\\\?\\GLOBALROOT") != npos) return rc::vssNotSupported;
    std::vector<VSS_PROVIDER_PROP> providers;
    if (const Rc rc = vssQueryProviders(providers, true); rc.failed()) return rc;
    std::shared_ptr<IVssBackupComponents> components;
    if (createVssBackupComponents(components) < 0 || components->InitializeForBackup() < 0)
        return rc::vssRefuses;
    return askProviders(*components, providers, volume, "isVolumeTransportable");
}

Rc VssRequestor::maskSnapshot(std::u16string_view snapshotSetId) {
    constexpr std::string_view own = "VssRequestor::maskSnapshot";
    constexpr std::uint32_t maskDisks = 0x801;
    GUID id;
    if (!backupComponents_) return rc::invalidParameter;
    if (const Rc rc = writerTextToGuid(snapshotSetId, id); rc.failed()) return rc;
    VssAsyncPtr async;
    if (const HRESULT hr = backupComponents_->BreakSnapshotSetEx(id, maskDisks, async); hr < 0)
        return vssFailed(own, formatText(u"BreakSnapshotSetEx() returned %s", vssHrName(hr)),
                         rc::snapshotNotMoved);
    HRESULT status = S_OK;
    if (async->Wait(static_cast<DWORD>(longestWait_.count())) != S_OK || async->QueryStatus(status) != S_OK)
        return rc::snapshotNotMoved;
    // A set that is no longer there is out of sight, too.
    if (status == VSS_S_ASYNC_FINISHED || status == VSS_E_OBJECT_NOT_FOUND) return {};
    return vssFailed(own, formatText(u"QueryStatus() returned %s", vssHrName(status)), rc::snapshotNotMoved);
}

Rc VssRequestor::importSnapshot() {
    constexpr std::string_view own = "VssRequestor::importSnapshot";
    if (!backupComponents_) return rc::invalidParameter;
    VssAsyncPtr async;
    if (const HRESULT hr = backupComponents_->ImportSnapshots(async); hr < 0)
        return vssFailed(own, formatText(u"ImportSnapshots() returned %s", vssHrName(hr)),
                         rc::snapshotNotMoved);
    HRESULT status = S_OK;
    if (async->Wait(static_cast<DWORD>(longestWait_.count())) != S_OK || async->QueryStatus(status) != S_OK)
        return rc::snapshotNotImported;
    if (status == VSS_S_ASYNC_FINISHED) return {};
    if (status == VSS_E_NO_SNAPSHOTS_IMPORTED) return rc::snapshotNotImported;
    return vssFailed(own,
                     formatText(u"QueryStatus() returned error 0x%08x %s", static_cast<std::uint32_t>(status),
                                vssHrName(status)),
                     rc::snapshotNotImported);
}

Rc VssRequestor::querySnapshotProps(std::u16string_view snapshotId, VSS_SNAPSHOT_PROP& properties,
                                    bool quiet) {
    GUID id;
    if (!backupComponents_ || writerTextToGuid(snapshotId, id).failed())
        return vssFailed("VssRequestor::querySnapshotProps", u"Invalid parameter passed",
                         rc::invalidParameter);
    const HRESULT hr = backupComponents_->GetSnapshotProperties(id, properties);
    if (hr >= 0) return {};
    if (quiet) return rc::snapshotUnknown;
    return vssFailed("VssRequestor::querySnapshotProps",
                     formatText(u"GetSnapshotProperties() returned %s", vssHrName(hr)), rc::snapshotUnknown);
}

Rc VssRequestor::deleteSnapshot(std::u16string_view id, Snapshots which, std::uint32_t& deleted,
                                std::u16string& stays) {
    constexpr std::string_view own = "VssRequestor::deleteSnapshot";
    deleted = 0;
    GUID wanted;
    if (!backupComponents_ || writerTextToGuid(id, wanted).failed())
        return vssFailed(own, u"Invalid parameter passed.", rc::invalidParameter);
    std::vector<VSS_SNAPSHOT_PROP> all;
    (void)backupComponents_->QuerySnapshots(all);
    const auto idOf =
        which == Snapshots::wholeSet ? &VSS_SNAPSHOT_PROP::snapshotSetId : &VSS_SNAPSHOT_PROP::snapshotId;
    const auto found = std::ranges::find(all, wanted, idOf);
    HRESULT hr = VSS_E_OBJECT_NOT_FOUND;
    if (found != all.end()) {
        // The service removes whole sets: a snapshot of another volume must not go along with this one.
        const bool isAlone =
            which == Snapshots::wholeSet ||
            std::ranges::count(all, found->snapshotSetId, &VSS_SNAPSHOT_PROP::snapshotSetId) == 1;
        hr =
            isAlone ? backupComponents_->DeleteSnapshots(found->snapshotSetId, deleted) : VSS_E_NOT_SUPPORTED;
    }
    if (hr == S_OK) return {};
    stays = writerGuidToText(found == all.end() ? wanted : found->snapshotId);
    return vssFailed(own,
                     formatText(u"VSS[DeleteSnapshots] for request '%s' returned '%s'", id, vssHrName(hr)),
                     rc::systemError);
}

}  // namespace zar
