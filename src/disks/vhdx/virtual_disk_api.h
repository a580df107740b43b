// The system's interface for files that hold disks, as "VirtDisk.dll" offers it. This machine's answers for
// VHDX files, for whole disks in the older VHD format, and for ISO images, which it only reads.
//
// The handle of an attached disk is read and written with ReadFile and WriteFile, at any place; a disk that
// only holds what differs has its parents behind it. Every function answers a Win32 code.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "disks/vhdx/vhdx_guid.h"
#include "platform/processes/libraries.h"
#include "platform/types.h"

namespace zar {

// clang-format off
enum class DiskFileKind : DWORD { unknown = 0, iso = 1, vhd = 2, vhdx = 3 };
struct StorageType {
    DiskFileKind kind = DiskFileKind::unknown;
    VhdxGuid vendor;
};
inline constexpr VhdxGuid diskVendor = vhdxGuid("ec984aec-a0f9-47e9-901f-71415a66345b");

inline constexpr DWORD ERROR_VHD_PARENT_VHD_NOT_FOUND = 0xC03A000D;
inline constexpr DWORD ERROR_VHD_PARENT_VHD_ID_MISMATCH = 0xC03A000E;

inline constexpr DWORD createFullAllocation = 1;
inline constexpr DWORD attachReadOnly = 1, attachNoLocalHost = 8;
// clang-format on

struct NewDisk {
    VhdxGuid id;  // zero: a new one
    std::uint64_t size = 0;
    DWORD blockSize = 0, sectorSize = 0, physicalSectorSize = 0;  // 0: what is usual
    const WCHAR* parent = nullptr;                                // it then has the parent's size
};

struct DiskSizes {
    std::uint64_t virtualSize = 0, physicalSize = 0;
    DWORD blockSize = 0, sectorSize = 0;
};

using CreateVirtualDisk = DWORD(const StorageType& type, const WCHAR* path, DWORD flags, const NewDisk& disk,
                                HANDLE& handle);
using OpenVirtualDisk = DWORD(const StorageType& type, const WCHAR* path, HANDLE& handle);
using AttachVirtualDisk = DWORD(HANDLE disk, DWORD flags);
using DetachVirtualDisk = DWORD(HANDLE disk);  // all that was written is on the disk then
using GetVirtualDiskPhysicalPath = DWORD(HANDLE disk, std::span<WCHAR> path);
using SetVirtualDiskMetadata = DWORD(HANDLE disk, const VhdxGuid& item, std::span<const BYTE> data);

struct DiskParent {
    bool resolved = false;  // the first path is where it lies; else all that the disk says of it
    std::vector<std::u16string> paths;
};
using GetVirtualDiskInformation = DWORD(HANDLE disk, DiskSizes* sizes, DiskParent* parent);
using SetVirtualDiskInformation = DWORD(HANDLE disk,
                                        const WCHAR* parent);  // ERROR_VHD_PARENT_VHD_ID_MISMATCH

std::span<const LibraryFunction> virtualDiskLibrary();

// It is there as long as this.
class VirtualDiskLibrary {
    LibraryInPlace library_{u"virtdisk.dll", virtualDiskLibrary()};
};

}  // namespace zar
