#include "vss/storage_restore.h"

#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "disks/disk_mapper.h"
#include "disks/nas_volumes.h"
#include "disks/volume_map_file.h"
#include "platform/names/path_map.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "snapshot/local_backup.h"
#include "snapshot/plugin_records.h"
#include "snapshot/provider_types.h"
#include "snapshot/snapshot_manager.h"
#include "system/codes.h"
#include "system/paths/unc_names.h"
#include "system/plugins/storage_agent.h"
#include "versions/version_files.h"
#include "vss/codes.h"
#include "vss/instant_restore.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// As versions remember who keeps their copies.
enum class StorageKind : std::uint8_t {
    virtualizer = snapshotBy::virtualizer,
    filerDisks = snapshotBy::filerDisks,
    diskSystem = snapshotBy::diskSystem,
    filer = snapshotBy::filer,
    zyl = snapshotBy::zyl,
};

// As machines know it, unless the client's registry key has another name.
std::u16string filerDisksHost() {
    return registryText(HKEY_LOCAL_MACHINE, clientKey, u"FilerDisksHost").value_or(u"filer");
}

bool putLogin(HWSnapProvider_t& connection, std::u16string_view server, std::u16string_view user,
              const Secret& secret) {
    std::u16string password = toUtf16(secret.reveal());
    const bool fits = putText(connection.user, user) && putText(connection.password, password) &&
                      putText(connection.server, server) && putText(connection.serverCopy, server) &&
                      putText(connection.secondCopy, server);
    wipe(password.data(), password.size() * sizeof(char16_t));
    return fits;
}

class StorageRestore final : public StorageRevert {
public:
    StorageRestore(StorageKind kind, const CDataContainer& version)
        : kind_(kind),
          volumes_(version.matchingList),
          folder_(versionFolder(version)),
          server_(kind == StorageKind::filerDisks ? filerDisksHost()
                                                  : version.getProperty(LmProperty::LM_FILER)),
          volumeMap_(volumeMapFile(version.getProperty(LmProperty::LM_SNAPSHOTSET_ID))) {}

    Rc prepare(const std::string& directory) override;
    Rc revert() override;
    bool isShared() const override { return kind_ == StorageKind::filer; }

private:
    std::u16string name() const {
        return std::u16string(kind_ == StorageKind::zyl ? zylProviderName
                              : hasOwnLogin()           ? u"NAS"
                                                        : okvProviderName);
    }
    // Others are reached by way of the storage system's agent.
    bool hasOwnLogin() const { return kind_ == StorageKind::filerDisks || kind_ == StorageKind::filer; }
    bool isOf(const std::string& directory) const;
    Rc checkZylProvider();
    Rc rpLoadInitSnapPlugin();
    Rc SetProviderConnectionInfo(HWSnapProvider_t& connection) const;
    Rc putStoredLogin(HWSnapProvider_t& connection) const;
    Rc rpCheckAddSnapList();
    Rc verify() const;
    Rc revertByPlugin();
    Rc revertNetworkDrive();
    std::vector<LunPair> pairs() const;
    std::u16string joined(std::u16string krvSnapVolumeList_t::*side) const;

    const StorageKind kind_;
    const SnapVolumeList volumes_;  // and their copies
    const std::u16string folder_;   // that the version is of
    const std::u16string server_;
    const std::u16string volumeMap_;
    std::uint32_t level_ = 0;                      // of the maker's provider, see instant_restore.h
    std::unique_ptr<QzcPISnapshot> snapProvider_;  // who does it in its place
    SnapVolumeList snapList_;                      // the disks under the volumes, and those of the copies
};

// Disks of other volumes would change under their file systems.
bool StorageRestore::isOf(const std::string& directory) const {
    LocalName local;
    if (volumes_.size() != 1) return false;
    if (kind_ == StorageKind::filer)
        local.path = folder_;
    else if (psGetNonUncName(volumes_.front().sourceName, local).failed())
        return false;
    if (!local.path.ends_with(u'\\')) local.path += u'\\';
    const LinuxPath path(local.path);
    std::string volume(path.view());
    if (volume.ends_with('/')) volume.pop_back();
    return path.error() == 0 && volume == directory;
}

Rc StorageRestore::prepare(const std::string& directory) {
    if (!isOf(directory)) return rc::providerMissing;
    Rc rc = kind_ == StorageKind::zyl ? checkZylProvider() : rpLoadInitSnapPlugin();
    if (rc.ok()) rc = rpCheckAddSnapList();
    if (rc.ok()) return kind_ == StorageKind::virtualizer ? verify() : Rc();
    ZAR_TRACE(TR_VSS, "the storage system can't bring back %s, rc = %d\n", directory, rc);
    return rc::providerMissing;
}

Rc StorageRestore::checkZylProvider() {
    constexpr std::uint32_t able = 2;
    if (const Rc rc = vssCheckZylVssProvVersion(level_); rc.failed()) return rc;
    if (level_ >= able) return {};
    (void)errorLogWrite(nlMsgTextW(5287));
    return rc::providerMissing;
}

// Only where the maker's provider is not there, or too old.
Rc StorageRestore::rpLoadInitSnapPlugin() {
    const auto unknown = [&] {
        (void)errorLogWrite(nlMsgTextW(5264, name()));
        return rc::providerMissing;
    };
    if (!hasOwnLogin() && vssCheckOKVVssProvVersion(level_).failed()) return unknown();
    if (level_ > 0) return {};
    const PiSnapProviderInfo criteria =
        hasOwnLogin() ? PiSnapProviderInfo{1, 3, 4, 1, 0} : PiSnapProviderInfo{1, 0, 4, 0, 0};
    auto provider = std::make_unique<QzcPISnapshot>();
    std::vector<std::uint16_t> found;
    if (provider->queryForPIType(PluginType::snapshot, &criteria, found).failed() || found.empty())
        return unknown();
    Wiped<HWSnapProvider_t> connection;
    if (const Rc rc = SetProviderConnectionInfo(connection); rc.failed())
        return vssFailed("rpLoadInitSnapPlugin", u"SetProviderConnectionInfo() failed", rc);
    if (provider->setPIType(found.front(), &connection).failed()) {
        (void)errorLogWrite(nlMsgTextW(5263, name(), u"Unable to initialize"));
        return rc::copyProviderFailed;
    }
    snapProvider_ = std::move(provider);
    return {};
}

Rc StorageRestore::SetProviderConnectionInfo(HWSnapProvider_t& connection) const {
    connection.firstWait = 30;
    connection.secondWait = 50;
    if (hasOwnLogin()) return putStoredLogin(connection);
    connection.kind = kind_ == StorageKind::virtualizer ? 3 : 6;
    StorageAgent agent;
    if (const Rc rc = psGetOKVPellucidInfo(agent); rc.failed())
        return vssFailed("SetProviderConnectionInfo", u"psGetOKVPellucidInfo() failed", rc);
    const Options options = optGetCurrentOptions();
    const Secret& secret = options->qcmaPassword.empty() ? agent.cimomSecret : options->qcmaPassword;
    const bool fits = putLogin(connection, agent.cimomHost, agent.cimomUsername, secret) &&
                      putText(connection.port, formatText(u"%d", agent.cimomPort));
    return fits ? Rc() : rc::invalidParameter;
}

Rc StorageRestore::putStoredLogin(HWSnapProvider_t& connection) const {
    constexpr std::string_view own = "SetProviderConnectionInfo";
    connection.kind = kind_ == StorageKind::filerDisks ? 7 : 8;
    if (server_.empty()) return vssFailed(own, u"clientCorrTabP->ctGetRemoteServer() failed", rc::refused);
    StoredLogin login;
    Rc rc = pswdFGetOtherPswd(StoredKind::filer, server_, login);
    if (rc.ok() && (login.userId.empty() || login.password.empty())) rc = rc::noPassword;
    if (rc.failed()) return vssFailed(own, u"pswdFGetOtherPswd() failed", rc);
    return putLogin(connection, server_, login.userId, login.password) ? Rc() : rc::invalidParameter;
}

Rc StorageRestore::rpCheckAddSnapList() {
    constexpr std::string_view own = "rpCheckAddSnapList";
    if (kind_ == StorageKind::filer) {  // it knows its volumes by name
        snapList_ = volumes_;
        return {};
    }
    WinMDCtlFile file;
    if (const Rc rc = file.ctlReadConfigFromFile(volumeMap_); rc.failed())
        return vssFailed(own, formatText(u"ctlReadConfigFromFile() failed, filename='%s'", volumeMap_), rc);
    for (const krvSnapVolumeList_t& volume : volumes_) {
        const volMapEntry* const entry = file.find(volume.sourceName, volume.targetName);
        if (!entry) {
            (void)vssFailed(own,
                            formatText(u"Could not find volume pair src:'%s' tgt:'%s' in the metadata file",
                                       volume.sourceName, volume.targetName),
                            rc::notFound);
            continue;
        }
        for (const volMapEntry::Luns& luns : entry->luns) {
            krvSnapVolumeList_t disk;
            disk.sourceName = luns.source;
            disk.targetName = luns.target;
            const Rc rc = CopySnapList({disk}, snapList_, SnapMerge::merge);
            if (rc.ok()) continue;
            (void)errorLogWrite(nlMsgTextW(5260, volume.sourceName, luns.source, luns.target));
            return rc;
        }
    }
    return snapList_.empty() ? rc::providerMissing : Rc();  // nothing would come back
}

Rc StorageRestore::verify() const {
    if (testFlag(TEST_VSSRESTOREFAILOVER)) {
        (void)errorLogWrite(u"Test flag VSSRESTOREFAILOVER is set. Restore fails over to file-level copy.");
        return rc::providerMissing;
    }
    if (snapProvider_) return {};
    const Rc rc = vssOKVSnapRestore(pairs(), RevertStep::verify);
    constexpr std::uint32_t knowsCascades = 2;
    if (rc.ok() || (rc == rc::copiesInTheWay && level_ >= knowsCascades)) return {};
    if (rc == rc::copyingAlready)
        (void)errorLogWrite(nlMsgTextW(5298, joined(&krvSnapVolumeList_t::targetName),
                                       joined(&krvSnapVolumeList_t::sourceName)));
    else if (rc == rc::volumeGoes)
        (void)errorLogWrite(nlMsgTextW(5263, name(), u"RC=721"));
    else
        return rc::providerMissing;
    return rc;
}

Rc StorageRestore::revert() {
    nlPrintf(5286);  // which may take long
    if (kind_ == StorageKind::filer) return revertNetworkDrive();
    if (snapProvider_) return revertByPlugin();
    if (kind_ == StorageKind::zyl) return vssZYLSnapRestore(pairs());
    const Rc rc = vssOKVSnapRestore(pairs(), RevertStep::revert);
    return rc == rc::copiesInTheWay ? Rc() : rc;  // newer copies have gone with it
}

Rc StorageRestore::revertByPlugin() {
    SnapshotOptions how;
    how.snapshotType = kind_ == StorageKind::filer ? 0x4000 : 0x200;  // back to what the copy holds
    std::uint32_t handle = 0;
    Rc rc;
    std::u16string reason;
    {
        const pkMutexGuard held(snapProvider_->lock());
        for (const krvSnapVolumeList_t& disk : snapList_)
            if (rc.ok()) rc = snapProvider_->initializeSnapshot(disk, how, handle);
        if (rc.ok()) rc = snapProvider_->startSnapshot();
        if (rc.failed()) reason = snapProvider_->getSnapshotErrorInfo(handle).text;
    }
    (void)snapProvider_->shutdownSnapshot(0, false, rc.failed());
    if (rc.ok()) return {};
    (void)errorLogWrite(
        nlMsgTextW(5263, name(), reason.empty() ? formatText(u"startSnapshot() failed, rc=%d", rc) : reason));
    return rc::copyProviderFailed;
}

// Nobody works with it meanwhile. It comes back whatever becomes of the volume.
Rc StorageRestore::revertNetworkDrive() {
    const std::u16string drive = folder_.substr(0, 2);
    NasVolume share;
    (void)nsGetNasVolumeInfo(false, drive, share);
    if (share.filer.empty()) return revertByPlugin();  // mounted by the system
    const std::u16string mountPoint = u"\\\\" + share.filer + u'\\' + share.exportedPath;
    PsDiskMapper mapper;
    if (const Rc rc = mapper.dmRemoteUnmount(drive); rc.failed())
        return vssFailed("UncfgNasVolumesBeforeSnapRestore",
                         formatText(u"dmUnmount() failed for mount point '%s'", mountPoint), rc);
    FirstFailure result;
    result.note(revertByPlugin());
    if (const Rc rc = mapper.dmRemoteMount(mountPoint, drive); rc.failed())
        result.note(vssFailed("CfgNasVolumesAfterSnapRestore", u"dmNasMount() failed", rc));
    return result.result();
}

std::vector<LunPair> StorageRestore::pairs() const {
    std::vector<LunPair> all;
    for (const krvSnapVolumeList_t& disk : snapList_) all.push_back({disk.targetName, disk.sourceName});
    return all;
}

std::u16string StorageRestore::joined(std::u16string krvSnapVolumeList_t::*side) const {
    std::u16string text;
    for (const krvSnapVolumeList_t& disk : snapList_) text += (text.empty() ? u"" : u", ") + disk.*side;
    return text;
}

}  // namespace

std::unique_ptr<StorageRevert> storageRevertOf(const CDataContainer& version) {
    using enum StorageKind;
    for (const StorageKind kind : {virtualizer, filerDisks, diskSystem, filer, zyl})
        if (numberIn(version.getProperty(LmProperty::LM_PROVIDER_TYPE)) == static_cast<std::uint64_t>(kind))
            return std::make_unique<StorageRestore>(kind, version);
    return nullptr;
}

}  // namespace zar
