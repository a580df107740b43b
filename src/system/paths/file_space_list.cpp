/*
 * Lists the file spaces of this machine one by one: drives, the system state, mounted volumes, DFS
 * names, shares, and connections without a drive letter. FileSpaceEnum::State holds the position
 * in each stage, and fsGetNextFileSpace() moves to the next stage when one answers rc::finished.
 * Drives must come first, since reading them collects the mount points for a later stage.
 * psGetVssEligibleVolumes() runs through such a list, keeps the volumes that shadow copies can
 * cover and offers them to the current check.
 */
#include "system/paths/file_space_list.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "base/current.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/network/network.h"
#include "platform/table.h"
#include "platform/text/letters.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/dfs_names.h"
#include "system/machine/machine_names.h"
#include "system/paths/mount_points.h"
#include "system/paths/path_parsing.h"
#include "system/paths/system_state_names.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr Rc noMore = rc::finished;

// A letter without a drive, or with a type not listed here, gives 0, which matches no mask.
std::uint16_t kindOf(char16_t letter) {
    static constexpr std::pair<UINT, std::uint16_t> kinds[] = {{DRIVE_FIXED, fileSpaceKind::local},
                                                               {DRIVE_RAMDISK, fileSpaceKind::local},
                                                               {DRIVE_REMOTE, fileSpaceKind::remote},
                                                               {DRIVE_REMOVABLE, fileSpaceKind::removable},
                                                               {DRIVE_CDROM, fileSpaceKind::removable}};
    return valueIn(kinds, GetDriveTypeW(std::u16string{letter, u':', u'\\'}.c_str()), 0);
}

// A name that can't be split still gives a spec, only without server and share.
fileSpec_t specOfShare(const std::u16string& name, DfsForm form) {
    fileSpec_t spec = fmNewFileSpec(name, {}, {});
    FileSpaceFacts& space = spec.space.edit();
    space.isUncFs = true;
    space.dfsForm = form;
    if (const auto parts = splitUncName(name)) {
        space.serverName = parts->server;
        fmSetVolume(spec, parts->share);
    }
    return spec;
}

}  // namespace

// Each stage takes its item out of the state before it looks at it. So a call after a failure goes
// on with the next item and doesn't meet the same one again.
struct FileSpaceEnum::State {
    std::uint16_t kinds = 0;
    char16_t letter = u'A';
    bool systemState = true;
    std::vector<VolMountPoint> mounts;
    bool dfsAsked = false;
    std::vector<DfsName> dfs;  // the next one stands last
    std::vector<Share> shares;
    std::vector<Connection> connections;

    Rc nextDrive(fsStatInfo_t& info, fileSpec_t& spec);
    Rc nextMount(fsStatInfo_t& info, fileSpec_t& spec);
    Rc nextDfsName(fsStatInfo_t& info, fileSpec_t& spec);
    Rc nextShare(fsStatInfo_t& info, fileSpec_t& spec);
    Rc nextConnection(fsStatInfo_t& info, fileSpec_t& spec);

    void addMounts(char16_t drive);
};

FileSpaceEnum::FileSpaceEnum(std::uint16_t kinds) : state_(std::make_unique<State>()) {
    // Stored before the early return below, because the drive stage needs the kinds in every case.
    state_->kinds = kinds;
    // Programs on the programming interface take no part in what the network offers.
    if (!(kinds & fileSpaceKind::remote) || optGetCurrentOptions()->appType == ProgramType::api) return;
    // A failure here or in the next query is traced only: the list then has to do without what
    // that query would have brought.
    if (const DWORD error = NetShareEnum({}, state_->shares))
        ZAR_TRACE(TR_FS, "NetShareEnum() failed with rc = %u\n", error);
    if (const DWORD error = NetUseEnum(state_->connections))
        ZAR_TRACE(TR_FS, "NetUseEnum() failed with rc = %u\n", error);
    // The stages pop from the back, which is cheap; reversed, the items still come in the order in
    // which Windows gave them.
    std::ranges::reverse(state_->shares);  // taken from the end
    std::ranges::reverse(state_->connections);
}

// Defined here because unique_ptr can delete a State only where that type is complete.
FileSpaceEnum::~FileSpaceEnum() = default;

void FileSpaceEnum::State::addMounts(char16_t drive) {
    const std::u16string root{drive, u':', u'\\'};
    std::array<WCHAR, 128> volume{};
    if (GetVolumeNameForVolumeMountPointW(root.c_str(), volume.data(), volume.size())) {
        // Adds to what earlier drives have brought; nextMount() takes these after the last letter.
        QueryVolMountPoints(mounts, root, fieldText(volume));
        return;
    }
    const DWORD error = GetLastError();
    // These two errors are passed over without a trace. In either case the drive itself stays in
    // the list and only its mount points are missing.
    if (error != ERROR_PATH_NOT_FOUND && error != ERROR_INVALID_PARAMETER)
        traceErrorMsg(TR_FS,
                      "fsGetNextFileSpace(): GetVolumeNameForVolumeMountPoint for %s: Win32 RC=%u.  Mount "
                      "point is skipped.\n",
                      root, error);
}

Rc FileSpaceEnum::State::nextDrive(fsStatInfo_t& info, fileSpec_t& spec) {
    while (letter <= u'Z') {
        // Moved on at once, so that the next call starts with the following letter, whatever
        // becomes of this one.
        const char16_t drive = letter++;
        if (!(kindOf(drive) & kinds)) continue;
        spec = fmNewFileSpec(std::u16string{drive, u':'}, {}, {});
        const Rc rc = fioStatFS(spec, info);
        // Such a drive is listed all the same, but its mount points are not collected, as this
        // returns before the flags are looked at.
        if (rc == rc::sizesUnreadable) return {};
        if (rc.failed()) continue;
        // Volumes are mounted in folders by way of reparse points, so other file systems needn't
        // be asked.
        if (info.fsFlags & FILE_SUPPORTS_REPARSE_POINTS) addMounts(drive);
        return {};
    }
    return noMore;
}

Rc FileSpaceEnum::State::nextMount(fsStatInfo_t& info, fileSpec_t& spec) {
    if (mounts.empty()) return noMore;
    const std::u16string path = std::exchange(mounts.front().path, {});  // "C:\mnt\data\"
    mounts.erase(mounts.begin());
    const bool ofCluster = !psGetClusterDisksOnly() && psUseClusterNodeName();
    const std::u16string host = ofCluster ? psGetClusterNameLower() : lowerComputerName();
    // "C:\mnt\data\" has 12 characters: the 9 from the third on are "\mnt\data", without the last
    // backslash, and the volume becomes "c$\mnt\data".
    const std::u16string volume =
        std::u16string{CharToLower(path[0]), u'$'}.append(path.substr(2, path.size() - 3));
    spec = specOfShare(u"\\\\" + host + u"\\" + volume, DfsForm::none);
    // specOfShare() has set the share from the split name; this puts the whole path below the
    // server in its place.
    fmSetVolume(spec, volume);
    spec.space.edit().useVolumeName = true;
    const Rc rc = fioStatFS(spec, info);
    // Unlike the other stages, this one hands failures to the caller instead of trying the next
    // item. The mount point is already out of the list, so the caller can go on.
    return rc == rc::sizesUnreadable || rc == rc::invalidFileSystem ? rc::success : rc;
}

Rc FileSpaceEnum::State::nextDfsName(fsStatInfo_t& info, fileSpec_t& spec) {
    // The DFS names are asked for once, when this stage is first reached, and not at all if the
    // caller doesn't want that kind.
    if (!std::exchange(dfsAsked, true)) {
        dfs = QueryMSDfs();
        std::ranges::reverse(dfs);
    }
    while (!dfs.empty()) {
        const DfsName entry = std::move(dfs.back());
        dfs.pop_back();
        const std::u16string name = u"\\\\" + lowerComputerName() + u"\\" + lowered(entry.name);
        if (!psFileExists(name)) continue;
        spec = specOfShare(name, entry.form);
        static_cast<void>(fioStatFS(spec, info));  // the name counts, whatever lies behind it
        // Set after fioStatFS(), which receives the same info; fsStatMatchesMask() goes by this
        // flag.
        info.isDfs = true;
        return {};
    }
    return noMore;
}

Rc FileSpaceEnum::State::nextShare(fsStatInfo_t& info, fileSpec_t& spec) {
    while (!shares.empty()) {
        const Share share = std::move(shares.back());
        shares.pop_back();
        const std::u16string name = u"\\\\" + lowerComputerName() + u"\\" + lowered(share.name);
        // Printers and other shares that aren't disks drop out, and DFS roots are the matter of
        // nextDfsName(). The name is looked up only for what is left.
        if (share.type != STYPE_DISKTREE || share.dfsRoot || !psFileExists(name)) continue;
        spec = specOfShare(name, DfsForm::none);
        // Keeps the local path behind the share with the spec.
        fmSetTargetService(spec, share.path);
        if (fioStatFS(spec, info).ok()) return {};
    }
    return noMore;
}

Rc FileSpaceEnum::State::nextConnection(fsStatInfo_t& info, fileSpec_t& spec) {
    while (!connections.empty()) {
        const Connection connection = std::move(connections.back());
        connections.pop_back();
        const std::u16string name = lowered(connection.remote);
        // A connection with a local name has been met as a drive letter, so taking it here would
        // list it twice.
        if (!connection.local.empty() || !psFileExists(name)) continue;  // letters came with the drives
        spec = specOfShare(name, DfsForm::none);
        const Rc rc = fioStatFS(spec, info);
        if (rc.ok()) return {};
        ZAR_TRACE(TR_FS, "fioStatFS('%s') failed with rc = %d\n", name, rc);
    }
    return noMore;
}

// The stages run in a fixed order, each only when those before it are exhausted. A used-up stage
// answers rc::finished again on later calls, so no stage number is needed. Any other failure goes
// to the caller, who may call again for the next file space.
Rc fsGetNextFileSpace(FileSpaceEnum& list, fsStatInfo_t& info, fileSpec_t& spec) {
    FileSpaceEnum::State& state = *list.state_;
    Rc rc = state.nextDrive(info, spec);
    // The exchange lets the system state through once for each list, whatever kinds were asked
    // for.
    if (rc == noMore && std::exchange(state.systemState, false)) {
        info = {};
        info.valid = true;
        info.fsVolumeName = psGetSystemStateFsName();
        info.fsType = u"VSS";
        spec = fmNewFileSpec(info.fsVolumeName, {}, {});
        return {};
    }
    if (rc == noMore) rc = state.nextMount(info, spec);
    if (rc == noMore && state.kinds & fileSpaceKind::dfs) rc = state.nextDfsName(info, spec);
    if (rc == noMore) rc = state.nextShare(info, spec);
    if (rc == noMore) rc = state.nextConnection(info, spec);
    if (rc.failed()) return rc;

    // A removable drive goes by its letter, as "E:", even if its volume has a name. Others go by
    // the volume name; without one the spec keeps what its stage gave it.
    if (info.isRemovable && !info.isMountPoint)
        spec.fs = std::u16string{info.driveLetter, u':'};
    else if (!info.fsVolumeName.empty())
        spec.fs = info.fsVolumeName;
    fmResolveVolume(spec);
    return {};
}

// Local means neither remote nor removable, so a DFS entry with neither flag matches the local
// kind as well.
bool fsStatMatchesMask(std::uint16_t kinds, const fsStatInfo_t& info) {
    return (kinds & fileSpaceKind::remote && info.isRemote) ||
           (kinds & fileSpaceKind::removable && info.isRemovable) ||
           (kinds & fileSpaceKind::dfs && info.isDfs) ||
           (kinds & fileSpaceKind::local && !info.isRemote && !info.isRemovable);
}

bool psIsVmApiFileSpace(char16_t first, std::u16string_view name) {
    return name == u"API:KRVVM" || first == 0 || first == u'\\';
}

// --- Volumes for shadow copies ---

namespace {

void reportVolume(std::u16string_view name, DWORD error) {
    static_cast<void>(trMsgPrintfIf(TR_VSS, 5250, "psGetVssEligibleVolumes", name,
                                    static_cast<std::int32_t>(error), __FILE__, __LINE__));
}

// The volume behind a file space; nothing for one that no shadow copy could cover.
std::optional<fsVssEligibleVolume> volumeOf(const fsStatInfo_t& info) {
    // Shadow copies need a local, fixed volume; support for reparse points serves as the test of
    // its file system.
    if (info.isRemote || info.isRemovable || !(info.fsFlags & FILE_SUPPORTS_REPARSE_POINTS))
        return std::nullopt;
    fsVssEligibleVolume volume;
    LocalName local;
    if (info.driveLetter)
        volume.name = {info.driveLetter, u':'};
    else if (psGetNonUncName(info.fsVolumeName, local).ok())
        volume.name = std::move(local.path);
    std::array<WCHAR, 129> guid{};
    // The call needs the backslash at the end, but the name that is kept does without it.
    if (!GetVolumeNameForVolumeMountPointW((volume.name + u'\\').c_str(), guid.data(), guid.size())) {
        const DWORD error = GetLastError();
        // These errors drop the volume without a message; others are reported first.
        const bool expected =
            error == ERROR_PATH_NOT_FOUND || error == ERROR_INVALID_PARAMETER || error == ERROR_BAD_NET_NAME;
        if (!expected) reportVolume(volume.name, error);
        return std::nullopt;
    }
    volume.guid = fieldText(guid);
    return volume;
}

}  // namespace

Rc psGetVssEligibleVolumes(std::vector<fsVssEligibleVolume>& volumes) {
    volumes.clear();
    // Without the remote and DFS kinds the network stages have nothing to give, but mounted
    // volumes and the system state still come.
    FileSpaceEnum list(fileSpaceKind::local);
    fsStatInfo_t info;
    fileSpec_t spec;
    // Only rc::finished ends the loop. One file space that fails is reported and passed over, so
    // the remaining ones still get their turn.
    for (Rc rc; (rc = fsGetNextFileSpace(list, info, spec)) != rc::finished;) {
        if (rc.failed()) {
            reportVolume(spec.fs, static_cast<DWORD>(rc.number()));
            continue;
        }
        auto volume = volumeOf(info);
        const auto isListed = [&](const fsVssEligibleVolume& other) { return other.guid == volume->guid; };
        // `volume` is tested first because isListed() dereferences it. A volume with both a letter
        // and a mount folder has one GUID and is listed once, under the letter, since drives come
        // first.
        if (volume && std::ranges::none_of(volumes, isListed)) volumes.push_back(std::move(*volume));
    }
    ShadowCopyCheck* check = current<ShadowCopyCheck>();
    // Without a check in force, or with no volumes, there is nothing to ask and the answer is
    // success.
    const Rc rc = check && !volumes.empty() ? check->setShadowCopyVolume(volumes) : Rc();
    // A refusal empties the list, so a caller never gets volumes along with a failure.
    if (rc.failed()) volumes.clear();
    return rc;
}

}  // namespace zar
