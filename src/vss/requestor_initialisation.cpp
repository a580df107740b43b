#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "system/codes.h"
#include "system/paths/file_removal.h"
#include "vss/codes.h"
#include "vss/requestor.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::pair<VssBackupType, VSS_BACKUP_TYPE> backupTypes[] = {
    {VssBackupType::full, VSS_BT_FULL},
    {VssBackupType::incremental, VSS_BT_INCREMENTAL},
    {VssBackupType::differential, VSS_BT_DIFFERENTIAL},
    {VssBackupType::log, VSS_BT_LOG},
    {VssBackupType::copy, VSS_BT_COPY},
};

}  // namespace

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

}  // namespace zar
