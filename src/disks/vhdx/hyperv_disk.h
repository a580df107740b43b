// One file with a virtual disk, made, opened and written through the system's interface for them.
//
//     HyperVDisk disk;
//     disk.SetVhdDiskPath(path);
//     if (Rc rc = disk.CreateHypervVhd(path, size, 0, 512, 4096, DiskFileKind::vhdx, DiskStyle::dynamic); ...
//     disk.CloseDiskHandle();
//     if (Rc rc = disk.OpenHypervVhd(path, disk.m_vhdDiskHandle); ...
//     if (Rc rc = disk.AttachHypervVhd(disk.m_vhdDiskHandle, false); ...
//     if (Rc rc = disk.WriteHypervVhd(disk.m_vhdDiskHandle, sector, bytes); ...
//     return disk.DetachHypervVhd(disk.m_vhdDiskHandle);
//
// -1 where the interface is missing, and where it refuses; rc::writeFailed for a write that did not take all.
// Used by one thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "disks/vhdx/virtual_disk_api.h"

namespace zar {

inline constexpr std::uint64_t smallestHypervDisk = 3 << 20;

enum class DiskStyle : std::uint32_t { fixed = 0, dynamic = 1 };

class HyperVDisk {
public:
    HyperVDisk() = default;
    ~HyperVDisk() { CloseDiskHandle(); }
    HyperVDisk(const HyperVDisk&) = delete;
    HyperVDisk& operator=(const HyperVDisk&) = delete;

    std::uint64_t m_virtualSize = 0, m_physicalSize = 0;  // bytes, by GetHypervVhdInfo
    std::uint32_t m_blockSize = 0, m_sectorSize = 0;
    HANDLE m_vhdDiskHandle = INVALID_HANDLE_VALUE;
    std::u16string m_vhdPath;
    std::u16string m_diskInstanceId;  // in the machine that it is for
    std::u16string m_page83Data;      // that a new disk gets; empty: one of its own

    // Sizes that no such file can have become what is usual; the disk stays open. Only VHDX files can be
    // made on this machine.
    Rc CreateHypervVhd(std::u16string_view path, std::uint64_t size, std::uint32_t blockSize,
                       std::uint32_t logicalSectorSize, std::uint32_t physicalSectorSize, DiskFileKind kind,
                       DiskStyle style);
    static Rc DeleteHypervVhd(std::u16string_view path);
    Rc OpenHypervVhd(std::u16string_view path, HANDLE& disk);
    Rc GetHypervVhdInfo(HANDLE disk);
    Rc AttachHypervVhd(HANDLE disk, bool readOnly);
    Rc DetachHypervVhd(HANDLE& disk);  // closes it, too, also after a failure
    void CloseDiskHandle();

    // Sectors have 512 bytes here.
    Rc WriteHypervVhd(HANDLE disk, std::uint64_t firstSector, std::span<const std::uint8_t> bytes);
    static Rc ReadHypervVhd(HANDLE disk, std::vector<std::uint8_t>& start);  // the first 256 kB

    void SetVhdDiskPath(std::u16string_view path) { m_vhdPath = path; }
    const std::u16string& GetHyperVDiskpath() const { return m_vhdPath; }
    Rc GetPhysicalPath(HANDLE disk, std::u16string& path);

    Rc SetVirtualDiskMetadata(std::string_view guid, std::span<const std::uint8_t> data);  // "{...}"
    Rc SetVirtualDiskParent(std::u16string_view path);
    Rc GetVirtualDiskParent(DiskParent& parent);
};

}  // namespace zar
