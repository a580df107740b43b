#include "filespace/client_corr_table.h"

#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "disks/nas_volumes.h"
#include "object/file_names.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/paths/path_parsing.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

std::u16string fileSpaceNameOf(const fsStatInfo_t& info) {
    if (!info.valid) return info.isAlias ? nlMsgTextW(11310, info.trueDevice) : nlMsgTextW(11309);
    if (info.isRemovable && info.label.empty()) return nlMsgTextW(11308);
    return info.fsVolumeName;
}

bool isOfKinds(const fsStatInfo_t& info, std::uint16_t kinds) {
    const bool isFixed = !info.isRemote && !info.isRemovable;
    const bool wantsLocal = kinds & fileSpaceKind::local;
    if (psUseClusterNodeName() && psGetClusterDisksOnly())
        return wantsLocal && isFixed && info.isClusterDisk && !info.isDfs;
    if (wantsLocal && isFixed && !(info.isClusterDisk && psGetClusterDisksOnly())) return true;
    if (wantsLocal && info.isMountPoint && info.isRemovable) return true;
    if (kinds & fileSpaceKind::dfs && info.isDfs) return true;
    return !psUseClusterNodeName() && ((kinds & fileSpaceKind::remote && info.isRemote) ||
                                       (kinds & fileSpaceKind::removable && info.isRemovable));
}

}  // namespace

std::u16string ClientCorrEntry::ctGetDriveName() const {
    return info.driveLetter ? std::u16string{info.driveLetter, u':'} : std::u16string();
}

Rc ClientCorrTable::fsFindDrive(std::uint16_t kinds, const std::u16string& server,
                                const std::u16string& node) {
    JournalWatch* const journal = server.empty() ? nullptr : current<JournalWatch>();
    FileSpaceEnum drives(kinds);
    fsStatInfo_t info;
    fileSpec_t spec;
    for (Rc rc; (rc = fsGetNextFileSpace(drives, info, spec)) != rc::finished;) {
        if (rc.failed()) {
            ZAR_TRACE(TR_FS, "fsFindDrive(): '%s' passed over, rc = %d\n", spec.fs, rc);
            continue;
        }
        const ClientCorrEntryPtr entry = ctAddItem(spec, info);
        if (journal && info.valid) entry->journaled = journal->watches(spec, server, node);
    }
    return {};
}

Rc ClientCorrTable::ctFindOrAddItem(fileSpec_t& spec, ClientCorrEntryPtr& entry) {
    const SharedText& fsName = fmGetRealFsName(spec);
    {
        const std::lock_guard lock(mutex_);
        entry = find(fsName);
    }
    if (!entry) {
        fsStatInfo_t info;
        const Rc rc = fsStatFileSpace(spec, info);  // may take long: nobody waits for it
        if (rc.failed() && !info.valid) {
            ZAR_TRACE(TR_FS, "ctFindOrAddItem(): '%s' can't be examined, rc = %d\n", spec.fs, rc);
            return rc::invalidFileSystem;
        }
        entry = ctAddItem(spec, info);
    }
    FileSpaceFacts& space = spec.space.edit();
    space.corrEntry = entry;
    space.bIsFSCaseSensitive = entry->info.isCaseSensitive;
    return {};
}

ClientCorrEntryPtr ClientCorrTable::ctAddItem(fileSpec_t& spec, const fsStatInfo_t& info) {
    const std::lock_guard lock(mutex_);
    const SharedText& fsName = fmGetRealFsName(spec);
    if (ClientCorrEntryPtr known = find(fsName)) return known;
    auto entry = std::make_shared<ClientCorrEntry>();
    entry->fileSpaceName = fileSpaceNameOf(info);
    entry->fsName = fsName.str();
    entry->serverName = spec.space->serverName;
    entry->targetService = spec.space->targetService;
    entry->info = info;
    constexpr std::uint32_t nfs = 2;
    NasVolume filer;
    if (info.isRemote && nsGetNasVolumeInfo(info.fsTypeCode == nfs, entry->fsName, filer).ok()) {
        entry->remoteServer = filer.filer;
        entry->remoteVolume = filer.volume;
        entry->exportedPath = filer.exportedPath;
        entry->mountOptions = filer.mountOptions;
        entry->nasValue = filer.shareError;
    }
    if (info.isRemovable && !info.label.empty())
        for (const ClientCorrEntryPtr& other : entries_)
            if (StriCmp(other->fileSpaceName, entry->fileSpaceName) == 0)
                other->duplicateLabel = entry->duplicateLabel = true;
    entries_.push_back(entry);
    return entry;
}

ClientCorrEntryPtr ClientCorrTable::find(std::u16string_view name) const {
    const auto isNamed = [&](auto nameOf) {
        return std::ranges::find_if(entries_, [&](const ClientCorrEntryPtr& entry) {
            const std::u16string own = nameOf(*entry);
            return entry->info.isCaseSensitive ? own == name : StriCmp(own, name) == 0;
        });
    };
    auto found = isNamed([](const ClientCorrEntry& entry) { return entry.fsName; });
    if (found == entries_.end())
        found = isNamed([](const ClientCorrEntry& entry) {
            return entry.duplicateLabel ? std::u16string() : entry.fileSpaceName;
        });
    if (found == entries_.end())
        found = isNamed([](const ClientCorrEntry& entry) { return entry.ctGetDriveName(); });
    return found == entries_.end() ? nullptr : *found;
}

ClientCorrEntryPtr ClientCorrTable::ctFindItem(std::u16string_view name) const {
    if (name.empty()) return nullptr;
    const std::lock_guard lock(mutex_);
    return find(name);
}

std::vector<ClientCorrEntryPtr> ClientCorrTable::ctGetItems(std::uint16_t kinds) const {
    const std::lock_guard lock(mutex_);
    std::vector<ClientCorrEntryPtr> items;
    std::ranges::copy_if(entries_, std::back_inserter(items),
                         [&](const ClientCorrEntryPtr& entry) { return isOfKinds(entry->info, kinds); });
    return items;
}

std::size_t ClientCorrTable::ctGetCount() const {
    const std::lock_guard lock(mutex_);
    return entries_.size();
}

void ClientCorrTable::ctEmpty() {
    const std::lock_guard lock(mutex_);
    entries_.clear();
}

Rc fsStatFileSpace(fileSpec_t& spec, fsStatInfo_t& info) {
    if (spec.space->origFsName.empty()) return fioStatFS(spec, info);
    constexpr std::uint32_t virtualFsCode = 48, shadowCopyFsCode = 56;
    info = {};
    info.valid = true;
    info.fsVolumeName = spec.space->origFsName;
    info.fsTypeCode = virtualFsCode;
    info.fsType = u"KRVVFS";
    if (spec.systemObject) {
        info.fsType = u"SYSTEM";
    } else {
        const bool ofCluster = spec.driveLetter && psGetClusterNodeOption() == 1;
        info.driveLetter = ofCluster ? spec.driveLetter : u'Z';
        info.isClusterDisk = ofCluster && psIsClusterVolume(fmGetRealVolume(spec));
    }
    if (spec.objType == systemObject::group) {
        info.fsType = u"VSS";
        info.fsTypeCode = shadowCopyFsCode;
    }
    info.isCaseSensitive = !psIsWindowsFsType(info.fsType);
    return {};
}

}  // namespace zar
