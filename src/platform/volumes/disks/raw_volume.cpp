/*
 * Treats a block device or an image file as one run of bytes: opens or creates it, recognises its
 * file system by signature and works out which ranges are worth reading. Either open() or create()
 * comes first, since the rest works on the descriptor they leave. A created image stays without
 * its final name while it is written; finish() syncs it and gives it that name, and if finish() is
 * never reached the destructor removes what has a temporary name. Whether place_ is set tells a
 * created image from an opened volume.
 */
#include "platform/volumes/disks/raw_volume.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/loop.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <utility>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/files/unfinished_files.h"
#include "platform/guid.h"
#include "platform/machine.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/table.h"
#include "platform/volumes/disks/block_device.h"

namespace zar {
namespace {

struct Signature {
    std::uint64_t at;
    std::string_view bytes;
    const char* fileSystem;
};
// Offsets count from the start of the volume: the ext4 superblock begins at 1024 and has its mark
// 56 bytes in, hence 1080; for btrfs it is 65536 + 64 = 65600. A signature may have at most 8
// bytes, the size of the buffer in fileSystem().
constexpr Signature signatures[] = {
    {1080, "\x53\xEF", "ext4"}, {0, "XFSB", "xfs"}, {65600, "_BHRfS_M", "btrfs"}};

// A member of a pool has one of these somewhere in a ring of 128.
constexpr std::uint64_t zfsRing = 131072, zfsStep = 1024, zfsEnd = 262144;
// The length is given because the literal ends in a zero byte, which a string_view made from the
// pointer alone would drop.
constexpr std::string_view zfsSignature("\x0c\xb1\xba\x00", 4);

// As QEMU locks the disks of machines that run.
bool isLocked(const Descriptor& opened) {
    // Only asks, without taking a lock. Zeroed start and length mean the whole file, and a write
    // lock conflicts with readers' locks too; l_type comes back as F_UNLCK when nothing stands in
    // the way.
    struct flock lock {};
    lock.l_type = F_WRLCK;
    return fcntl(opened.number(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

// Until it is closed, and where the file system knows locks.
bool lockAlone(const Descriptor& opened) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    // Does not wait. Only EAGAIN and EACCES mean that somebody else holds a lock; another error
    // counts as a file system without locks and lets the caller go on.
    return fcntl(opened.number(), F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES);
}

// What the file system calls used when it is mounted unseen. The device stays as it is: one that would
// have to be mended first is refused, for then its maps are not to be trusted.
DWORD usedWhenMounted(int device, const std::string& type, std::vector<ByteRange>& used) {
    std::string loopDevice;
    // Held until the end: the device clears itself on its last close, so it must stay open until
    // the mount uses it. Being declared first, it is also closed after root.
    const Descriptor loop = attachLoop(device, "zar: image", LoopUse::readOnly, loopDevice);
    if (!loop.open()) return ERROR_NOT_SUPPORTED;
    const Descriptor root = openNewMount({.type = type, .source = loopDevice, .isQuiet = true});
    return root.open() ? usedSpace(root.path(), used) : ERROR_NOT_SUPPORTED;
}

}  // namespace

RawVolume::~RawVolume() {
    // Set only between a create() that needed a named temporary file and a successful finish(). A
    // file made with O_TMPFILE has no name and vanishes with its descriptor.
    if (!unfinished_.empty()) unlink(unfinished_.c_str());
}

DWORD RawVolume::open(const std::string& typed, Access access) {
    struct stat facts;
    const LinuxPath place(typed, Folder::Links::trusted);
    const bool changes = access == Access::writeAlone;
    // What somebody's link leads to would be saved as his. Who names an open file holds it already.
    const bool isHeld = changes || !typed.starts_with("/proc/");
    // Reading "/proc/self/fd/7" takes the typed path as it is and follows the link to the open
    // file; all else goes through the checked place and is opened with O_NOFOLLOW.
    if (isHeld && place.error()) return place.error();
    const std::string path = isHeld ? place.c_str() : typed;
    if (stat(path.c_str(), &facts) != 0) return errorFromErrno(errno);
    if (S_ISDIR(facts.st_mode)) return ERROR_DIRECTORY;
    if (!S_ISBLK(facts.st_mode) && !S_ISREG(facts.st_mode)) return ERROR_NOT_SUPPORTED;
    isDevice_ = S_ISBLK(facts.st_mode);
    // On a block device O_EXCL without O_CREAT makes the open fail with EBUSY while the system
    // uses it, for example mounted. For regular files the combination is undefined, so it is left
    // out.
    const int alone = isDevice_ && access != Access::read ? O_EXCL : 0;
    descriptor_ = Descriptor(
        ::open(path.c_str(), (changes ? O_RDWR : O_RDONLY) | (isHeld ? O_NOFOLLOW : 0) | alone | O_CLOEXEC));
    if (!descriptor_.open()) return errorFromErrno(errno);
    // These checks need the open descriptor. A plain read skips them and so works on a disk in
    // use.
    if (access != Access::read && (isLocked(descriptor_) || (!isDevice_ && isAttached())))
        return ERROR_SHARING_VIOLATION;
    if (changes && !isDevice_ && !lockAlone(descriptor_)) return ERROR_SHARING_VIOLATION;
    if (!isDevice_) {
        size_ = static_cast<std::uint64_t>(facts.st_size);
        return 0;
    }
    // File systems write past the device's cache, which may still have what somebody read before.
    if (access == Access::read) posix_fadvise(descriptor_.number(), 0, 0, POSIX_FADV_DONTNEED);
    // Asked of the device, since stat() gives no size for a block device.
    return ioctl(descriptor_.number(), BLKGETSIZE64, &size_) == 0 ? 0 : errorFromErrno(errno);
}

// A file can be in use as a device. That shows only in the list of such devices.
bool RawVolume::isAttached() const {
    struct stat own, other;
    // When the file cannot be identified it counts as attached, so the caller refuses rather than
    // risks it. Below, device and inode are compared, not paths, so another name of the same file
    // is found too.
    if (fstat(descriptor_.number(), &own) != 0) return true;
    std::error_code error;
    for (const std::string& device : namesIn("/sys/block", error)) {
        const std::string file = fileOfLoop("/sys/block/" + device);
        if (stat(file.c_str(), &other) == 0 && other.st_dev == own.st_dev && other.st_ino == own.st_ino)
            return true;
    }
    return false;
}

DWORD RawVolume::create(const std::string& path, std::uint64_t size) {
    place_.emplace(path, Folder::Links::refuse);
    if (place_->error()) return place_->error();
    const std::string folder = place_->sibling("");
    struct stat before {};
    // An existing name decides the way: linkat() in finish() cannot replace a file, rename() can.
    // So the unnamed file is used only where the name is still free, and a temporary name in the
    // same folder otherwise, as rename() does not cross file systems.
    const bool replaces = lstat(place_->c_str(), &before) == 0;
    if (!replaces) descriptor_ = Descriptor(::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (replaces || (!descriptor_.open() && (errno == EOPNOTSUPP || errno == EISDIR))) {  // sticks and shares
        unfinished_ = folder + unfinishedFileName();
        descriptor_ = Descriptor(::open(unfinished_.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600));
    }
    if (!descriptor_.open()) return errorFromErrno(errno);
    size_ = size;
    // Full size from the start, so parts that are never written read as zeros; zero() counts on
    // that.
    return descriptor_.resize(size) ? 0 : GetLastError();
}

bool RawVolume::isFileOfOthers() const {
    struct stat facts {};
    // An fstat() that fails counts as somebody else's file.
    return !isDevice_ && (fstat(descriptor_.number(), &facts) != 0 || facts.st_uid != geteuid());
}

Descriptor RawVolume::reference() const {
    // O_PATH refers to the file without giving the right to read or write its bytes.
    return Descriptor(::open(descriptor_.path().c_str(), O_PATH | O_CLOEXEC));
}

std::string RawVolume::fileSystem() const {
    std::array<char, 8> found;
    const auto isAt = [&](std::uint64_t at, std::string_view bytes) {
        return pread(descriptor_.number(), found.data(), bytes.size(), static_cast<off_t>(at)) ==
                   static_cast<ssize_t>(bytes.size()) &&
               std::equal(bytes.begin(), bytes.end(), found.begin());
    };
    for (const Signature& one : signatures)
        if (isAt(one.at, one.bytes)) return one.fileSystem;
    // Tried last, as it can take 128 reads: (262144 - 131072) / 1024.
    for (std::uint64_t at = zfsRing; at < zfsEnd; at += zfsStep)
        if (isAt(at, zfsSignature)) return "zfs";
    return {};
}

std::string RawVolume::uuid() const {
    constexpr std::pair<std::string_view, off_t> places[] = {
        {"ext4", 1024 + 104}, {"xfs", 32}, {"btrfs", 65536 + 32}};
    // 0 stands for "no known place", which holds for zfs and for an unrecognised file system; both
    // give an empty answer.
    const off_t at = valueIn(places, std::string_view(fileSystem()), 0);
    std::array<std::uint8_t, 16> bytes{};
    constexpr ssize_t all = bytes.size();
    if (at == 0 || pread(descriptor_.number(), bytes.data(), bytes.size(), at) != all) return {};
    return uuidText(bytes.data());
}

bool RawVolume::isPartOfMore() const {
    // The superblock's count of devices; more than one means that this volume alone is not the
    // whole file system.
    constexpr off_t countOfBtrfs = 65536 + 136;
    std::uint64_t count = 0;
    return fileSystem() == "btrfs" &&
           pread(descriptor_.number(), &count, sizeof count, countOfBtrfs) == sizeof count && count > 1;
}

std::vector<std::string> RawVolume::disksTogether() const {
    std::vector<std::string> disks;
    // Needs a volume that has a UUID, as an empty one would equal that of each device without one.
    // The answer includes this volume's own device; devices that cannot be opened are passed over.
    const std::string own = uuid();
    std::error_code error;
    for (const std::string& name : namesIn("/sys/class/block", error)) {
        RawVolume other;
        const std::string device = "/dev/" + name;
        if (other.open(device, Access::read) == 0 && other.uuid() == own) disks.push_back(device);
    }
    std::ranges::sort(disks);
    return disks;
}

std::optional<MountedFileSystem> RawVolume::mount() const {
    struct stat facts;
    if (!isDevice_ || fstat(descriptor_.number(), &facts) != 0) return std::nullopt;
    // st_rdev is the number of the device itself; st_dev would be that of the file system holding
    // its node.
    return mountOfDevice(facts.st_rdev);
}

void RawVolume::usedSpace(std::uint64_t gap, std::vector<ByteRange>& used) const {
    const std::string type = fileSystem();
    const std::optional<MountedFileSystem> live = mount();
    DWORD error = ERROR_NOT_SUPPORTED;
    if (live)
        error = zar::usedSpace(live->directory, used);
    else if (!type.empty() && type != "zfs")
        error = usedWhenMounted(descriptor_.number(), type, used);
    // Without a trustworthy map the whole volume counts as used, which costs time but loses
    // nothing. This also replaces ranges collected before the error.
    if (error) used = {{0, size_}};
    used.push_back({0, 4096});  // a boot loader may lie in front of the file system
    joinRanges(used, gap);
    while (!used.empty() && used.back().start >= size_) used.pop_back();
    // A range that crosses the end is cut: with a size of 10000000, one at 9998336 of 8192 bytes
    // keeps 1664. Looking at the last one is enough because the ranges are in order after
    // joinRanges().
    if (!used.empty()) used.back().length = std::min(used.back().length, size_ - used.back().start);
}

void RawVolume::announce(const ByteRange& range) const {
    // Only a hint to read ahead, so its result is ignored.
    posix_fadvise(descriptor_.number(), static_cast<off_t>(range.start), static_cast<off_t>(range.length),
                  POSIX_FADV_WILLNEED);
}

DWORD RawVolume::read(std::uint64_t at, std::span<BYTE> room) const {
    while (!room.empty()) {
        DWORD count = 0;
        if (!descriptor_.read(room, count, &at)) return GetLastError();
        // The end before room is full is an error, though the bytes read so far are already in it.
        // An empty room gives 0 without reading.
        if (count == 0) return ERROR_HANDLE_EOF;
        at += count;
        room = room.subspan(count);
    }
    return 0;
}

DWORD RawVolume::write(std::uint64_t at, std::span<const BYTE> bytes) const {
    DWORD count = 0;
    return descriptor_.write(bytes, count, &at) ? 0 : GetLastError();
}

DWORD RawVolume::zero(const ByteRange& range) const {
    // So the range must not have been written before: in a created file nothing is put there.
    if (place_) return 0;  // a new file has nothing else
    if (fallocate(descriptor_.number(), FALLOC_FL_ZERO_RANGE | FALLOC_FL_KEEP_SIZE,
                  static_cast<off_t>(range.start), static_cast<off_t>(range.length)) == 0)
        return 0;
    // Where the range cannot be zeroed in one request, zeros are written in pieces: 150000 bytes
    // go as 65536, 65536 and 18928.
    static constexpr std::array<BYTE, 65536> zeros{};
    for (std::uint64_t at = range.start; at < range.end(); at += zeros.size())
        if (const DWORD error =
                write(at, std::span(zeros).first(std::min<std::uint64_t>(zeros.size(), range.end() - at))))
            return error;
    return 0;
}

DWORD RawVolume::sync() const {
    return fsync(descriptor_.number()) == 0 ? 0 : errorFromErrno(errno);
}

DWORD RawVolume::finish() {
    // The bytes reach the disk before the name does, so a crash does not leave a half-written
    // image under the final name.
    if (const DWORD error = sync()) return error;
    if (!place_) return 0;
    if (!unfinished_.empty()) {
        if (rename(unfinished_.c_str(), place_->c_str()) != 0) return errorFromErrno(errno);
        // Otherwise the destructor would try to unlink the old name.
        unfinished_.clear();
        return 0;
    }
    const std::string unnamed = descriptor_.path();
    // AT_SYMLINK_FOLLOW links the open file itself and not the link that leads to it. If the name
    // was taken since create(), this fails with EEXIST and leaves that file alone.
    return linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, place_->c_str(), AT_SYMLINK_FOLLOW) == 0
               ? 0
               : errorFromErrno(errno);
}

Descriptor attachLoop(int file, const std::string& name, LoopUse use, std::string& device) {
    const Descriptor control(::open("/dev/loop-control", O_RDWR | O_CLOEXEC));
    for (int tries = 0; control.open() && tries < 100; ++tries) {
        const int number = ioctl(control.number(), LOOP_CTL_GET_FREE);
        if (number < 0) return {};
        device = "/dev/loop" + std::to_string(number);
        Descriptor loop(::open(device.c_str(), (use == LoopUse::readOnly ? O_RDONLY : O_RDWR) | O_CLOEXEC));
        if (!loop.open()) return {};
        loop_config config = {};
        // The kernel takes its own reference to the file, so the caller may close his.
        config.fd = static_cast<__u32>(file);
        config.info.lo_flags = LO_FLAGS_AUTOCLEAR;
        if (use == LoopUse::readOnly) config.info.lo_flags |= LO_FLAGS_READ_ONLY;
        // One byte less than the field, which was zeroed above, keeps a long name terminated.
        name.copy(reinterpret_cast<char*>(config.info.lo_file_name), LO_NAME_SIZE - 1);
        // The caller has to keep this open until something else uses the device, or
        // LO_FLAGS_AUTOCLEAR detaches the file again.
        if (ioctl(loop.number(), LOOP_CONFIGURE, &config) == 0) return loop;
        if (errno != EBUSY) return {};  // else somebody was faster
    }
    return {};
}

}  // namespace zar
