#include "system/volumes/file_systems.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/messages/messages.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/cluster.h"
#include "system/machine/machine_names.h"
#include "system/paths/path_parsing.h"
#include "system/paths/system_state_names.h"
#include "system/paths/unc_names.h"
#include "system/volumes/raw_volumes.h"

namespace zar {
namespace {

std::u16string withBackslash(std::u16string name) {
    if (!name.ends_with(u'\\')) name += u'\\';
    return name;
}

bool isDrive(std::u16string_view name) {
    return (name.size() == 2 || (name.size() == 3 && name[2] == u'\\')) && name[1] == u':';
}

// The root of the volume that holds the record's file space; empty when there is none.
std::u16string rootOf(fileSpec_t& spec, fsStatInfo_t& info) {
    if (spec.volAliasInUse) {
        const ParsedPath parsed = psParseLocalFS(spec.fs);
        if (parsed.record.driveLetter) return {parsed.record.driveLetter, u':', u'\\'};
        return parsed.fs.empty() ? parsed.fs : withBackslash(parsed.fs);
    }
    if (spec.space->useVolumeName) {
        std::u16string root = fmGetRealVolume(spec);
        return info.mountPoint = root.empty() ? root : withBackslash(std::move(root));
    }
    if (spec.fs.empty()) return {};
    if (isDrive(spec.fs)) fmSetDriveLetter(spec, spec.fs.view()[0]);
    if (!spec.driveLetter) {
        fmResolveVolume(spec);
        if (!spec.driveLetter || !spec.space->useDriveLetter) return withBackslash(spec.fs.str());
    }
    return {spec.driveLetter, u':', u'\\'};
}

bool isOnClusterDisk(const fileSpec_t& spec) {
    if (!psIsClusterNodeActive()) return false;
    const bool ofAnotherNode = StriCmp(spec.space->serverName, computerName()) != 0;
    return (spec.driveLetter && ofAnotherNode && psIsClusterDisk(spec.driveLetter)) ||
           psIsClusterVolume(spec.fs);
}

void tellInvalid(const std::string& what, Rc rc, int line) {
    ZAR_TRACE(TR_FS, "fioStatFS(): %s\n", what);
    static_cast<void>(nlMsgTextLog(5250, "fioStatFS", what, rc, __FILE__, line));
}

// What kind of drive holds the root; a failure for one that no file space can lie on.
Rc classify(const fileSpec_t& spec, const std::u16string& root, UINT& type, fsStatInfo_t& info) {
    type = GetDriveTypeW(root.c_str());
    const bool isShadowCopy =
        root.find(u"VolumeShadowCopy") != npos || root.find(u"volumeshadowcopy") != npos;
    if (type == DRIVE_RAMDISK && (spec.objType == systemObject::group || isShadowCopy)) type = DRIVE_FIXED;
    const bool isDevice = StrniCmp(root, u"\\\\?\\GLOBALROOT", 14) == 0;
    const bool isNone = type == DRIVE_UNKNOWN || type == DRIVE_NO_ROOT_DIR;
    const bool mayBeRaw = type == DRIVE_NO_ROOT_DIR && spec.space->useVolumeName;
    if ((isNone && !isDevice && !mayBeRaw) || type > DRIVE_RAMDISK) {
        const Rc rc = type > DRIVE_RAMDISK ? rc::systemError : rc::invalidFileSystem;
        tellInvalid(formatNarrow("Invalid file system '%s' drive type '%d'", root, type), rc, __LINE__);
        return rc;
    }
    info.isRemovable = type == DRIVE_REMOVABLE || type == DRIVE_CDROM;
    info.isRemote = type == DRIVE_REMOTE;
    const char* excluded = nullptr;
    if (info.isRemote && testFlag(TEST_EXCLUDENETWORKFS)) excluded = "Remote";
    if (info.isRemovable && testFlag(TEST_EXCLUDEREMOVABLEFS)) excluded = "Removable";
    if (excluded) traceErrorMsg(TR_FS, "fioStatFS(): %s file system '%s' excluded.\n", excluded, root);
    return excluded || psIsDriveHiddenByPolicy(info) ? rc::fileSystemUnusable : rc::success;
}

struct TypeRow {
    std::u16string_view name;
    FsCode kind;
    std::uint32_t code;
};
constexpr TypeRow typeRows[] = {
    {u"NTFS", FsCode::ntfs, 27},     {u"FAT", FsCode::fat, 20},
    {u"HPFS", FsCode::hpfs, 21},     {u"CDFS", FsCode::cdfs, 5},
    {u"VORREL", FsCode::vorrel, 41}, {u"ReFS", FsCode::refs, 27},
    {u"CSVFS", FsCode::csvfs, 27},   {u"*NT5CSC", FsCode::offlineCache, 27},
};

void setType(fsStatInfo_t& info) {
    const TypeRow* row = std::ranges::find(typeRows, std::u16string_view(info.fsType), &TypeRow::name);
    info.fsKind = row == std::end(typeRows) ? FsCode::unknown : row->kind;
    info.fsTypeCode = row == std::end(typeRows) ? 27 : row->code;
    if (info.fsKind == FsCode::fat && info.maximumComponentLength > 12) {
        info.fsKind = FsCode::fat32;
        info.fsTypeCode = 28;
    }
    if (info.fsKind == FsCode::offlineCache) info.fsType.erase(0, 1);
    info.isNtfsLike = isNtfsLike(info.fsKind);
}

// The name under which the server knows the volume.
Rc nameVolume(const fileSpec_t& spec, std::u16string root, UINT type, fsStatInfo_t& info) {
    const bool hasName = spec.space->isUncFs && optGetCurrentOptions()->asNodeName.empty();
    switch (type) {
        case DRIVE_REMOTE: {
            if (spec.space->isUncFs) {
                info.fsVolumeName = spec.fs.str();
                return {};
            }
            auto remote = universalNameOf(root);
            if (!remote) return rc::fileSystemUnusable;
            info.fsVolumeName = std::move(*remote);
            return {};
        }
        case DRIVE_REMOVABLE:
        case DRIVE_CDROM:
            if (!info.label.empty()) info.fsVolumeName = info.isMountPoint ? spec.fs.str() : info.label;
            return {};
        case DRIVE_RAMDISK:
            info.fsVolumeName = spec.fs.str();
            return {};
        default:
            if (optGetCurrentOptions()->useUncNames && spec.driveLetter) {
                info.fsVolumeName =
                    u"\\\\" + lowerComputerName() + u"\\" + CharToLower(spec.driveLetter) + u"$";
                return {};
            }
            if (hasName) {
                info.fsVolumeName = spec.fs.str();
                return {};
            }
            root.pop_back();
            return psGetUncName(root, info.fsVolumeName);
    }
}

void setSizes(fsStatInfo_t& info, std::uint64_t capacity, std::uint64_t used) {
    info.fsCapacity = capacity;
    info.fsOccupancy = used;
    info.fsPercntUsed = static_cast<std::uint32_t>(dsPercent64(used, capacity));
    info.fsGUICapacity = capacity ? static_cast<double>(capacity) / 1024 + 0.5 : 0.0;
}

// 0 where no single device holds the volume, or nobody may look.
std::uint64_t deviceSize(const fileSpec_t& spec) {
    std::u16string device;
    std::uint64_t length = 0;
    return psGetDevIoDriveString(spec, device).ok() && GetDevIoVolInfo(device, length).ok() ? length : 0;
}

Rc readSizes(const fileSpec_t& spec, const std::u16string& root, fsStatInfo_t& info) {
    ULARGE_INTEGER total, free;
    if (GetDiskFreeSpaceExW(root.c_str(), nullptr, &total, &free)) {
        const bool isLocal = !info.isRemote && !info.isRemovable && !info.isMountPoint;
        // File systems need some of the device for themselves. One may lie on several.
        const std::uint64_t capacity = std::max(total.QuadPart, isLocal ? deviceSize(spec) : 0);
        setSizes(info, capacity, capacity - std::min(free.QuadPart, capacity));
        return {};
    }
    const DWORD error = GetLastError();
    traceErrorMsg(TR_FS, "fioStatFS(): GetDiskFreeSpaceEx: RC=%u File system '%s' not available\n", error,
                  root);
    return error == ERROR_ACCESS_DENIED ? rc::sizesUnreadable : rc::fileSystemUnusable;
}

// A volume that no file system answers for may be a raw one.
Rc examineAsRaw(const fileSpec_t& spec, std::u16string root, fsStatInfo_t& info) {
    if (GetLVAttrib(spec, info).failed()) {
        static_cast<void>(trMsgPrintfIf(TR_FS, 1751, spec.fs));
        return rc::invalidFileSystem;
    }
    if (spec.space->isUncFs && optGetCurrentOptions()->asNodeName.empty()) {
        info.fsVolumeName = spec.fs.str();
        return {};
    }
    root.pop_back();
    return psGetUncName(root, info.fsVolumeName);
}

Rc readVolume(const fileSpec_t& spec, const std::u16string& root, UINT type, fsStatInfo_t& info) {
    std::array<WCHAR, 512> label{};
    std::array<WCHAR, 1024> typeName{};
    // Where a disk of the cluster is mounted in a folder the drive tells of both.
    const std::u16string volume = clusterFolder(root.substr(0, root.size() - 1)) ? root.substr(0, 3) : root;
    if (!GetVolumeInformationW(volume.c_str(), label.data(), label.size(), &info.serialNumber,
                               &info.maximumComponentLength, &info.fsFlags, typeName.data(),
                               typeName.size())) {
        const DWORD error = GetLastError();
        ZAR_TRACE(TR_FS, "fioStatFS(): GetVolumeInformation(%s): RC=%u\n", root, error);
        if (error == ERROR_SHARING_VIOLATION || error == ERROR_LOCK_VIOLATION) return rc::volumeLocked;
        const bool otherNodeHasIt =
            psIsClusterNodeActive() && (error == ERROR_NOT_READY || error == ERROR_BUSY);
        if (!info.isRemote && !info.isRemovable && !otherNodeHasIt) return examineAsRaw(spec, root, info);
        info.valid = error == ERROR_ACCESS_DENIED;
        return info.valid ? rc::sizesUnreadable : rc::fileSystemUnusable;
    }
    info.label = fieldText(label);
    info.fsType = fieldText(typeName);
    setType(info);
    if (const Rc rc = nameVolume(spec, root, type, info); rc.failed()) return rc;
    const Rc rc = readSizes(spec, root, info);
    info.valid = rc.ok() || rc == rc::sizesUnreadable;
    return rc;
}

// Substituted drives and aliases.
Rc readDevice(fsStatInfo_t& info) {
    std::u16string device;
    const Rc rc = GetDosDevTrueName(std::u16string{info.driveLetter, u':'}, device);
    if (rc == rc::systemError || rc == rc::fileSystemUnusable) {
        info.valid = false;
        return rc::fileSystemUnusable;
    }
    info.trueDevice = device.substr(0, 3);
    info.isAlias = rc == rc::driveAlias;
    return rc;
}

char16_t systemDrive() {
    std::array<WCHAR, MAX_PATH> directory{};
    return GetSystemDirectoryW(directory.data(), directory.size()) ? CharToUpper(directory[0]) : u'\0';
}

void traceFacts(const std::u16string& root, const fsStatInfo_t& info, Rc rc) {
    ZAR_TRACE(TR_FILEOPS, "fioStatFS(%s): '%s', %s, valid %d, remote %d, removable %d, cluster %d, rc = %d\n",
              root, info.fsVolumeName, info.fsType, info.valid, info.isRemote, info.isRemovable,
              info.isClusterDisk, rc);
    ZAR_TRACE(TR_GENERAL, "%s: %llu bytes, %llu in use, %u %%\n", root, info.fsCapacity, info.fsOccupancy,
              info.fsPercntUsed);
}

}  // namespace

bool isDeviceOfCluster(const fileSpec_t& spec) {
    if (spec.ll.size() < 2 || !psIsClusterNodeActive()) return false;
    const std::string folder = folderOfDevice(std::string(LinuxPath(fmGetRealFullName(spec)).view()));
    return !folder.empty() && psIsClusterVolume(pathMap().toWindows(folder));
}

Rc fioStatFS(fileSpec_t& spec, fsStatInfo_t& info) {
    info = {};
    info.isCaseSensitive = testFlag(TEST_CASESENSITIVE);
    if (spec.systemObject) {
        info.valid = true;
        info.fsVolumeName = spec.fs.str();
        info.fsType = u"NTFS";
        info.isNtfsLike = true;
        return {};
    }
    const std::u16string root = rootOf(spec, info);
    if (root.empty()) {
        if (spec.volAliasInUse)
            tellInvalid(formatNarrow("Invalid Snapshotroot value, failed to parse '%s'", spec.fs),
                        rc::invalidFileSystem, __LINE__);
        else
            traceErrorMsg(TR_FS, "fioStatFS(): no volume behind '%s'\n", spec.fs);
        return rc::invalidFileSystem;
    }
    info.isMountPoint = spec.space->useVolumeName;
    info.driveLetter = info.isMountPoint ? u'\0' : spec.driveLetter;
    info.isClusterDisk = isOnClusterDisk(spec);

    UINT type = DRIVE_UNKNOWN;
    Rc rc = classify(spec, root, type, info);
    if (rc.ok()) {
        if (info.isClusterDisk) static_cast<void>(psSetUncFileSpaceName(spec));
        rc = readVolume(spec, root, type, info);
        if (rc.ok() && info.driveLetter && info.fsKind != FsCode::raw) rc = readDevice(info);
        info.isSystemDrive = info.driveLetter && info.driveLetter == systemDrive();
    }
    traceFacts(root, info, rc);
    return rc;
}

Rc fsGetVolumeLabel(std::u16string_view path, std::u16string& label) {
    label.clear();
    fileSpec_t spec = fmNewFileSpec(path, {}, {});
    fsStatInfo_t info;
    const Rc rc = fioStatFS(spec, info);
    if (info.valid) label = info.fsVolumeName;
    return rc;
}

Rc GetLVAttrib(const fileSpec_t& spec, fsStatInfo_t& info) {
    std::u16string device;
    std::uint64_t length = 0;
    Rc rc = psGetDevIoDriveString(spec, device);
    if (rc.ok()) rc = GetDevIoVolInfo(device, length);
    if (rc.failed()) return rc;
    const bool isClusterDisk = info.isClusterDisk;
    info = {};
    info.valid = true;
    info.isClusterDisk = isClusterDisk;
    setSizes(info, length, length);
    info.blockSize = 512;
    info.driveLetter = spec.driveLetter;
    info.isMountPoint = spec.space->useVolumeName;
    info.fsType = u"RAW";
    info.fsTypeCode = 47;
    info.fsKind = FsCode::raw;
    ZAR_TRACE(TR_FS, "GetLVAttrib for %s: %llu bytes\n", device, length);
    return {};
}

}  // namespace zar
