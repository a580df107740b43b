#include "snapshot/local_backup.h"

#include <chrono>
#include <mutex>

#include "backup/groups/vss_groups.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "disks/disk_mapper.h"
#include "disks/volume_map_file.h"
#include "platform/snapshots/snapshot_set.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/paths/directory_listing.h"
#include "system/paths/file_removal.h"
#include "system/paths/operands.h"
#include "system/plugins/plugins.h"
#include "system/volumes/vss_staging.h"

namespace zar {
namespace {

Rc disksOf(std::u16string_view volume, dmDiskList& disks) {
    PsDiskMapper mapper;
    const dmVolConfig* found = nullptr;
    if (const Rc rc = mapper.dmSetEntityName(volume); rc.failed()) return rc;
    if (const Rc rc = mapper.dmGetVolConfig(found); rc.failed()) return rc;
    disks = found->disks;
    return {};
}

// As their provider calls them, for those that nobody else knows.
std::vector<volMapEntry::Luns> lunsOfSet(std::u16string_view id) {
    std::vector<volMapEntry::Luns> luns;
    const std::optional<SetRecord> set = SnapshotSet::find(toUtf8(id));
    if (!set) return luns;
    const SnapshotMakers makers = snapshotMakers();
    for (const SnapshotPiece& piece : set->pieces()) {
        SnapshotMaker* const maker = makerOf(makers, piece);
        const std::string copy = maker ? maker->deviceOf(piece) : std::string();
        if (!copy.empty()) luns.push_back({toUtf16(piece.of), toUtf16(copy)});
    }
    return luns;
}

// Those of versions that are gone.
void removeOldMaps() {
    const std::u16string own = volumeMapFile(u"");
    const std::size_t name = own.rfind(u'\\') + 1;
    std::vector<FoundEntry> files;
    if (psFileEnumEntries(files, own.substr(0, name - 1), own.substr(name) + u'*', Subdirectories::no,
                          EntryKinds::files)
            .failed())
        return;
    bool unread = false;
    for (const FoundEntry& file : files)
        if (!SnapshotSet::find(toUtf8(file.path.substr(own.size())), &unread) && !unread)
            (void)psFileRemove(file.path);
}

// Which disk of a snapshot stands for which of the volume. Without one its files can be copied all the same.
Rc createSnapVolMapToFile(const krvSnapVolumeList_t& volume) {
    dmDiskList source, target;
    volMapEntry entry{volume.sourceName, volume.targetName, {}};
    if (disksOf(volume.sourceName, source).ok() && disksOf(volume.targetName, target).ok()) {
        // Pairs of some of them would bring back half a volume.
        if (source.size() != target.size())
            return failedStep(TR_SNAPSHOT, "GetVolumeMapToFile",
                              formatText(u"Src volume <%s>, # of LUNS <%u>;tgt volume <%s>, # of LUNS <%u>"
                                         u" are different",
                                         volume.sourceName, source.size(), volume.targetName, target.size()),
                              rc::systemError);
        for (std::size_t i = 0; i < source.size(); ++i)
            entry.luns.push_back({source[i].serialNumber, target[i].serialNumber});
    }
    if (entry.luns.empty()) entry.luns = lunsOfSet(volume.snapshotName);
    removeOldMaps();
    WinMDCtlFile file;
    file.map.push_back(std::move(entry));
    return file.ctlWriteConfigToFile(volumeMapFile(volume.snapshotName));
}

// A version is of one folder, or one file; components may have several.
Rc foldersOf(const baSpec& spec, std::vector<fileSpec_t>& folders) {
    if (spec.opType != RequestType::vssGroup) {
        folders = {spec.fileSpec};
        return {};
    }
    for (const snapVolEntry& volume : spec.extras.find<SnapshotRequest>()->volumes)
        for (std::u16string_view rest = volume.auxName; const auto name = StrTok(rest, u"\n");) {
            fileSpec_t& folder = folders.emplace_back();
            if (const Rc rc = parseBackOperand(*name, folder); rc.failed()) return rc;
            const bool isDrive = folder.hl.empty() && folder.ll == u"\\*";
            folder.hl = isDrive ? u"" : (folder.hl == u"\\" ? u"" : folder.hl.str()) + folder.ll.str();
            folder.ll = {};
        }
    return {};
}

}  // namespace

std::u16string volumeMapFile(std::u16string_view snapshotSet) {
    std::u16string path = optGetCurrentOptions()->vssAltStagingDir;
    if (path.empty()) (void)psGetDefaultVssStagingPath(path);
    return path.append(u"\\fssnapshots\\volMap_").append(snapshotSet);
}

std::u16string generateSnapId() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto micros = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
    return formatText(u"KRV%llx%llx", static_cast<std::uint64_t>(micros / 1000000),
                      static_cast<std::uint64_t>(micros % 1000000));
}

Rc CreateSpaceForSnapshot(SessionObject& session, const baSpec& spec) {
    LocalSnapshots* const kept = current<LocalSnapshots>();
    if (!kept) return rc::notUsable;
    const SnapshotRequest& own = *spec.extras.find<SnapshotRequest>();
    std::vector<fileSpec_t> folders;
    Rc rc = foldersOf(spec, folders);
    for (std::size_t i = 0; rc.ok() && i < folders.size(); ++i)
        rc = kept->lpmFindSpace(session, own.destination, folders[i], own.component.get());
    return rc;
}

Rc baCreateLocalBackup(SessionObject& session, const baSpec& spec) {
    const SnapshotRequest& own = *spec.extras.find<SnapshotRequest>();
    if (!isLocal(own.destination) ||
        !isOneOf(spec.opType, RequestType::incremental, RequestType::selective, RequestType::vssGroup))
        return {};
    LocalSnapshots* const kept = current<LocalSnapshots>();
    if (!kept) return rc::notUsable;
    const std::u16string id = generateSnapId();
    SnapVolumeList volumes;
    for (const snapVolEntry& entry : own.volumes) {
        krvSnapVolumeList_t volume;
        volume.sourceName = volume.volumeName = entry.volumeName;
        volume.targetName = entry.snapshotPath;
        volume.snapshotName = keptSetOf(entry);
        volume.snapshotId = id;
        volume.providerType = entry.providerType;
        if (snapIsPersistentProviderType(std::uint32_t{volume.providerType}))
            if (const Rc rc = createSnapVolMapToFile(volume); rc.failed()) return rc;
        volumes.insert(volumes.begin(), std::move(volume));
    }
    std::vector<fileSpec_t> folders;
    Rc rc = foldersOf(spec, folders);
    for (std::size_t i = 0; rc.ok() && i < folders.size(); ++i)
        rc = kept->lpmRegisterBackup(session, folders[i], own.destination, volumes, own.component.get());
    // A backup stays as a whole or not at all.
    if (rc.failed() && !volumes.empty()) (void)kept->lpmBackupRollback(volumes.front().snapshotName);
    if (rc.ok() && own.madeVersionsOf && !volumes.empty()) {
        static std::mutex adding;  // several requests of a run begin at once
        const std::lock_guard lock(adding);
        own.madeVersionsOf->push_back(volumes.front().snapshotName);
    }
    return rc;
}

Rc scVerifySnapshotEnv() {
    const PluginTable* const table = current<PluginTable>();
    if (table && !table->piFindPluginsByType(PluginType::snapshot).empty()) return {};
    return failedStep(TR_SNAPSHOT, "scVerifySnapshotEnv()", u"Snapshot plugin not available.", -1);
}

Rc PrepareForSnapshotQuery(SessionObject& session, bool skipReconcile) {
    if (skipReconcile) return {};
    LocalSnapshots* const kept = current<LocalSnapshots>();
    return kept ? kept->lpmPerformReconcile(session) : rc::notUsable;
}

}  // namespace zar
