/*
 * Makes, opens, attaches and writes virtual disks through system functions that call() looks up by
 * name, and turns their Win32 codes into Rc values. CreateHypervVhd() leaves its handle in
 * m_vhdDiskHandle, which the metadata and parent methods use and the destructor closes; the other
 * methods work on the handle that the caller passes. Contents go through plain ReadFile and
 * WriteFile on such a handle.
 */
#include "disks/vhdx/hyperv_disk.h"

#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

// The unit of WriteHypervVhd(), whatever logical sectors the disk itself has.
constexpr std::uint32_t sectorSize = 512;

// A function that the system lacks gives ERROR_PROC_NOT_FOUND, so callers handle it like any other
// failure. The function's type has to be named in the call, as it can't be deduced from the
// arguments.
template <class Function, class... Arguments>
DWORD call(const char* name, Arguments&&... arguments) {
    auto* const function =
        getFileSubsystemInfoHandle().libraries.function<Function>(SystemLibrary::virtualDisks, name);
    const DWORD code = function ? function(std::forward<Arguments>(arguments)...) : ERROR_PROC_NOT_FOUND;
    if (code) ZAR_TRACE(TR_HYPERV_GEN, "%s failed, win error = %u\n", name, code);
    return code;
}

// The Win32 code is lost here; only the trace from call() keeps it.
Rc refusedUnless(DWORD code) {
    return code == 0 ? rc::success : rc::refused;
}

// Zero passes as well, which lets a block size of 0 through as the request for the usual one.
bool isPowerOfTwo(std::uint32_t value) {
    return (value & (value - 1)) == 0;
}

}  // namespace

// Unsuitable block and sector sizes are replaced for VHD and VHDX, but an unsuitable disk size is
// refused, since changing it would give the caller another disk than the one asked for.
Rc HyperVDisk::CreateHypervVhd(std::u16string_view path, std::uint64_t size, std::uint32_t blockSize,
                               std::uint32_t logicalSectorSize, std::uint32_t physicalSectorSize,
                               DiskFileKind kind, DiskStyle style) {
    constexpr std::uint64_t largestVhd = std::uint64_t{2} << 40;
    constexpr std::uint32_t megabyte = 1 << 20;
    const auto isSector = [](std::uint32_t value) { return value == 512 || value == 4096; };
    switch (kind) {
        case DiskFileKind::iso:
            break;
        case DiskFileKind::vhd:
            // The caller's sector sizes are ignored for this kind, so the size check below counts
            // in 512 bytes.
            logicalSectorSize = physicalSectorSize = sectorSize;
            if (size > largestVhd) return rc::invalidParameter;
            if (blockSize != megabyte / 2 && blockSize != 2 * megabyte) blockSize = 0;
            break;
        case DiskFileKind::vhdx:
            if (!isSector(logicalSectorSize)) logicalSectorSize = 512;
            if (!isSector(physicalSectorSize)) physicalSectorSize = 4096;
            // Blocks must be whole megabytes, at most 256, and a power of two. 32 MB stays; 3 MB
            // fails the last test and 512 kB the first, and both become 0.
            if (blockSize % megabyte || blockSize > 256 * megabyte || !isPowerOfTwo(blockSize)) blockSize = 0;
            break;
        default:
            return rc::invalidParameter;
    }
    // An ISO keeps the caller's sector size, which may be 0, so that is tested before the
    // division. A size of 3 MB + 512 passes with sectors of 512 bytes and is refused with 4096.
    if (size < smallestHypervDisk || logicalSectorSize == 0 || size % logicalSectorSize)
        return rc::invalidParameter;
    VhdxGuid identity;
    // An empty text leaves the identity at its default; a text that can't be parsed is refused
    // before any file is made.
    if (!m_page83Data.empty() && !identity.Parse(m_page83Data)) return rc::invalidParameter;
    const NewDisk disk{identity, size, blockSize, logicalSectorSize, physicalSectorSize};
    // An ISO is allocated in full whatever the style says.
    const DWORD flags = kind == DiskFileKind::iso || style == DiskStyle::fixed ? createFullAllocation : 0;
    const DWORD code = call<CreateVirtualDisk>("CreateVirtualDisk", StorageType{kind, diskVendor},
                                               std::u16string(path).c_str(), flags, disk, m_vhdDiskHandle);
    ZAR_TRACE(TR_HYPERV_GEN, "virtual disk %s of %llu bytes, blocks of %u, sectors of %u: win error = %u\n",
              path, size, blockSize, logicalSectorSize, code);
    return refusedUnless(code);
}

Rc HyperVDisk::DeleteHypervVhd(std::u16string_view path) {
    return DeleteFileW(std::u16string(path).c_str()) ? rc::success : rc::refused;
}

Rc HyperVDisk::OpenHypervVhd(std::u16string_view path, HANDLE& disk) {
    // Set first, so that after a failure the caller holds a value that closing recognises. The old
    // value is overwritten, so a handle still open in it has to be closed before.
    disk = INVALID_HANDLE_VALUE;
    return refusedUnless(
        call<OpenVirtualDisk>("OpenVirtualDisk", StorageType(), std::u16string(path).c_str(), disk));
}

Rc HyperVDisk::GetHypervVhdInfo(HANDLE disk) {
    DiskSizes sizes;
    const DWORD code = call<GetVirtualDiskInformation>("GetVirtualDiskInformation", disk, &sizes, nullptr);
    // Leaves the members as they were, so after a failure they may still describe an earlier disk.
    if (code) return rc::refused;
    m_virtualSize = sizes.virtualSize;
    m_physicalSize = sizes.physicalSize;
    m_blockSize = sizes.blockSize;
    m_sectorSize = sizes.sectorSize;
    return {};
}

Rc HyperVDisk::AttachHypervVhd(HANDLE disk, bool readOnly) {
    return refusedUnless(call<AttachVirtualDisk>("AttachVirtualDisk", disk,
                                                 attachNoLocalHost | (readOnly ? attachReadOnly : 0)));
}

Rc HyperVDisk::DetachHypervVhd(HANDLE& disk) {
    FirstFailure failure;
    failure.note(refusedUnless(call<DetachVirtualDisk>("DetachVirtualDisk", disk)));
    // The caller's handle is reset before closing, even when detaching has failed, so a later
    // CloseDiskHandle() or the destructor can't close it a second time.
    const HANDLE closing = std::exchange(disk, INVALID_HANDLE_VALUE);
    if (closing != INVALID_HANDLE_VALUE && !CloseHandle(closing)) failure.note(rc::refused);
    return failure.result();
}

// Can be called repeatedly: after the first time the member is invalid and nothing happens.
void HyperVDisk::CloseDiskHandle() {
    const HANDLE closing = std::exchange(m_vhdDiskHandle, INVALID_HANDLE_VALUE);
    if (closing != INVALID_HANDLE_VALUE) CloseHandle(closing);
}

Rc HyperVDisk::WriteHypervVhd(HANDLE disk, std::uint64_t firstSector, std::span<const std::uint8_t> bytes) {
    const std::uint64_t at = firstSector * sectorSize;
    // The byte offset goes in as its lower and upper 32 bits: sector 8388608 lies at 4 GB, which
    // gives 0 and 1.
    OVERLAPPED place{static_cast<DWORD>(at), static_cast<DWORD>(at >> 32)};
    DWORD done = 0;
    if (!WriteFile(disk, bytes.data(), static_cast<DWORD>(bytes.size()), &done, &place))
        return TransWin32RC(GetLastError(), u"HyperVDisk::WriteHypervVhd() WriteFile");
    // WriteFile can succeed with fewer bytes than asked, so the count decides.
    return done == bytes.size() ? rc::success : rc::writeFailed;
}

Rc HyperVDisk::ReadHypervVhd(HANDLE disk, std::vector<std::uint8_t>& start) {
    start.resize(0x40000);
    OVERLAPPED place;
    DWORD done = 0;
    const bool good = ReadFile(disk, start.data(), static_cast<DWORD>(start.size()), &done, &place);
    // A short read is no error; the vector shrinks to what has arrived, and callers must look at
    // its size.
    start.resize(done);
    return good ? Rc() : TransWin32RC(GetLastError(), u"HyperVDisk::ReadHypervVhd() ReadFile");
}

Rc HyperVDisk::GetPhysicalPath(HANDLE disk, std::u16string& path) {
    path.assign(512, u'\0');
    const DWORD code = call<GetVirtualDiskPhysicalPath>("GetVirtualDiskPhysicalPath", disk, std::span(path));
    // The buffer is cut at the first null, or emptied after a failure.
    path.resize(code ? 0 : path.find(u'\0'));
    return code ? TransWin32RC(code, u"HyperVDisk::GetPhysicalPath()") : rc::success;
}

// Needs the handle that CreateHypervVhd() leaves, or one opened into m_vhdDiskHandle. From here on
// failures of the system carry their translated Win32 code instead of rc::refused.
Rc HyperVDisk::SetVirtualDiskMetadata(std::string_view guid, std::span<const std::uint8_t> data) {
    VhdxGuid item;
    if (m_vhdDiskHandle == INVALID_HANDLE_VALUE || !item.Parse(guid)) return rc::invalidParameter;
    // Inside the class the plain name means this method, so the function type needs its namespace.
    const DWORD code =
        call<zar::SetVirtualDiskMetadata>("SetVirtualDiskMetadata", m_vhdDiskHandle, item, data);
    return code ? TransWin32RC(code, u"HyperVDisk::SetVirtualDiskMetadata()") : rc::success;
}

Rc HyperVDisk::SetVirtualDiskParent(std::u16string_view path) {
    if (m_vhdDiskHandle == INVALID_HANDLE_VALUE || path.empty()) return rc::invalidParameter;
    const DWORD code = call<SetVirtualDiskInformation>("SetVirtualDiskInformation", m_vhdDiskHandle,
                                                       std::u16string(path).c_str());
    return code ? TransWin32RC(code, u"HyperVDisk::SetVirtualDiskParent()") : rc::success;
}

Rc HyperVDisk::GetVirtualDiskParent(DiskParent& parent) {
    if (m_vhdDiskHandle == INVALID_HANDLE_VALUE) return rc::invalidParameter;
    // The same system function as in GetHypervVhdInfo(), but with the sizes left null and the
    // parent asked for.
    const DWORD code =
        call<GetVirtualDiskInformation>("GetVirtualDiskInformation", m_vhdDiskHandle, nullptr, &parent);
    return code ? TransWin32RC(code, u"HyperVDisk::GetVirtualDiskParent()") : rc::success;
}

}  // namespace zar
