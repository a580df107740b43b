// What there is to know about the file system that holds a file space: whether it can
// be reached, its kind and abilities, sizes, label, and its name on the server.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "system/codes.h"

namespace zar {

struct fsStatInfo_t {
    bool valid = false;  // there, though its sizes may be unreadable (rc::sizesUnreadable)

    std::u16string fsVolumeName;  // the file space's name on the server
    char16_t driveLetter = 0;     // 0 for a mount point
    std::u16string label;
    std::u16string mountPoint;  // in drive form, "C:\mnt\data\"
    char16_t delimiter = u'\\';
    std::uint16_t codePage = 65001;  // UTF-8

    std::uint64_t fsCapacity = 0;   // bytes
    std::uint64_t fsOccupancy = 0;  // bytes in use
    double fsGUICapacity = 0;       // kilobytes
    std::uint32_t blockSize = 0;    // known for raw volumes only
    std::uint32_t fsPercntUsed = 0;

    std::u16string fsType;                     // "NTFS"
    std::uint32_t fsTypeCode = 27;             // as the server stores it
    FsCode fsKind = FsCode::ntfs;              // as the file layer tells them apart
    std::uint32_t fsFlags = 0;                 // FILE_NAMED_STREAMS and the rest, platform/volumes/volumes.h
    std::uint32_t maximumComponentLength = 0;  // characters
    std::uint32_t serialNumber = 0;
    std::u16string trueDevice;  // "C:\" behind a substituted drive

    bool isAlias = false;  // the drive is another name of a device
    bool isRemote = false;
    bool isRemovable = false;
    bool isMountPoint = false;
    bool isDfs = false;
    bool isNtfsLike = false;
    bool isSystemDrive = false;
    bool isClusterDisk = false;
    bool isCaseSensitive = true;
};

// Asks about the file space of the record, whose volume is resolved on the way.
// 0; rc::sizesUnreadable and rc::driveAlias come with a valid answer; rc::invalidFileSystem, rc::systemError
// and rc::fileSystemUnusable for no file system of ours, rc::volumeLocked for one that is locked.
Rc fioStatFS(fileSpec_t& spec, fsStatInfo_t& info);
// Whether a device that is backed up as a whole is the cluster's: whatever is mounted of it.
bool isDeviceOfCluster(const fileSpec_t& spec);

// The file-space name of the volume that holds a path: a label for removable media.
Rc fsGetVolumeLabel(std::u16string_view path, std::u16string& label);

// The device behind "X:", a mount point or "\\?\Volume{...}\". rc::driveAlias for an alias,
// rc::fileSystemUnusable for the storage volume of a mail server.
Rc GetDosDevTrueName(std::u16string_view path, std::u16string& trueName);

// The user's policy hides the drive from programs.
bool psIsDriveHiddenByPolicy(const fsStatInfo_t& info);

// The statistics of a volume without a file system: full, and of type "RAW".
Rc GetLVAttrib(const fileSpec_t& spec, fsStatInfo_t& info);

}  // namespace zar
