/*
 * Gives Linux disks the numbers by which Windows code knows them, and answers questions about
 * disks and volumes from /sys, ioctls, dmsetup and raw sectors. A disk number is resolved by
 * deviceOf, which looks it up in diskNames afresh each time. A volume is found by its path, from
 * the mount to the device, and for its extents locate follows that device down through partitions
 * and mapped devices to pieces of whole disks. Dismounted file systems are kept in a list of the
 * process from dismount until mountAgain. Methods that return a DWORD give 0 or a Windows error.
 */
#include "platform/volumes/disks/disk_table.h"

#include <fcntl.h>
#include <linux/loop.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <map>
#include <mutex>

#include "platform/cluster/described_cluster.h"
#include "platform/current.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/guid.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/remount.h"

namespace zar {
namespace {

constexpr std::uint64_t sector = 512;  // /sys counts in these, whatever the disk has

std::string entryOf(const std::string& device) {
    return "/sys/class/block/" + device;
}
// The first line, without the blanks at its end. A file that cannot be read gives the same as an
// empty one.
std::string line(const std::string& file) {
    std::string text;
    if (readWholeFile(file, text) != 0) return {};
    text.resize(std::min(text.find('\n'), text.size()));
    while (!text.empty() && text.back() == ' ') text.pop_back();
    return text;
}
// A missing file or text without digits gives 0, which presentDisks and sectorSize take for a disk
// that cannot be used.
std::uint64_t number(const std::string& file) {
    return std::strtoull(line(file).c_str(), nullptr, 10);
}

// "sda3" for "8:3", and for a name in /dev that leads to it.
std::string nameOfNumbers(const std::string& numbers) {
    std::error_code error;
    return std::filesystem::read_symlink("/sys/dev/block/" + numbers, error).filename();
}
std::string nameOfDevice(const std::string& path) {
    struct stat facts;
    // stat follows links, so a name in /dev/mapper leads to its device too. A source that is no
    // block device, as that of a network file system, gives an empty name.
    if (stat(path.c_str(), &facts) != 0 || !S_ISBLK(facts.st_mode)) return {};
    return nameOfNumbers(std::to_string(major(facts.st_rdev)) + ":" + std::to_string(minor(facts.st_rdev)));
}

// The device that holds the file system of a path; empty when there is none, or several.
std::string deviceUnder(std::string_view path) {
    const std::vector<MountedFileSystem> mounts = mountsOf(path);
    return mounts.empty() ? std::string() : nameOfDevice(mounts.front().source);
}

bool isPartition(const std::string& device) {
    return access((entryOf(device) + "/partition").c_str(), F_OK) == 0;
}
std::string diskOfPartition(const std::string& device) {
    std::error_code error;
    // The folder of a partition lies in that of its disk: .../block/sda/sda3 gives sda.
    return std::filesystem::canonical(entryOf(device), error).parent_path().filename();
}

// Where a piece of a device lies on disks; false for one that is not simply laid out.
bool locate(const std::string& device, ByteRange piece,
            std::vector<std::pair<std::string, ByteRange>>& places) {
    // Each case goes one step down: a partition adds its start (sector 2048 is byte 1,048,576) and
    // names its disk, a mapped device is followed through its table, and everything else counts as
    // a disk itself. Pieces found are appended to places even if the result ends up false.
    if (isPartition(device)) {
        piece.start += number(entryOf(device) + "/start") * sector;
        places.emplace_back(diskOfPartition(device), piece);
        return true;
    }
    const std::string mapped = line(entryOf(device) + "/dm/name");
    if (mapped.empty()) {
        places.emplace_back(device, piece);
        return true;
    }
    Program program{.arguments = {u"dmsetup", u"table", toUtf16(mapped)}, .output = Program::Output::capture};
    const std::optional<ProgramResult> result = zar::run(program);
    if (!result || result->status != 0) return false;
    const MappedTable table = readMappedTable(result->output);
    bool simple = table.linear;
    std::uint64_t at = 0;
    for (const MappedTable::Line& one : table.lines) {
        // Cuts the piece to this line. A piece from 100 to 300 on two lines of 200 bytes, lying at
        // 1000 and 5000, gives 100 bytes at 1100 and then 100 at 5000.
        const std::uint64_t from = std::max(at, piece.start),
                            to = std::min(at + one.place.length, piece.end());
        // locate stands before the && so that later lines are still followed when an earlier one
        // was not simple.
        if (from < to)
            simple =
                locate(nameOfNumbers(one.device), {one.place.start + from - at, to - from}, places) && simple;
        at += one.place.length;
    }
    return simple;
}

std::vector<std::string> presentDisks() {
    std::vector<std::string> names;
    std::error_code error;
    for (std::string& name : namesIn("/sys/class/block", error)) {
        const bool inMemory = name.starts_with("ram") || name.starts_with("zram");
        const bool madeOfOthers = access((entryOf(name) + "/dm").c_str(), F_OK) == 0;
        // Partitions and mapped devices lie on other devices, so only those below them get
        // numbers. A size of 0 is that of a drive without a medium, say, or of an unused loop
        // device.
        if (!inMemory && !madeOfOthers && !isPartition(name) && number(entryOf(name) + "/size") > 0)
            names.push_back(std::move(name));
    }
    // A folder is listed in no fixed order, and the numbers follow from the order made here.
    std::ranges::sort(names);
    const Volume* const system = pathMap().drive(u'C');
    const std::string device = system ? deviceUnder(system->directory) : std::string();
    std::vector<std::pair<std::string, ByteRange>> places;
    // One byte is enough to find the disk where the file system of C begins. It goes to the front,
    // and so gets number 0 at the first call: sda, sdb, sdc with the system on sdc become sdc,
    // sda, sdb.
    if (!device.empty() && locate(device, {0, 1}, places)) {
        const auto first = std::ranges::find(names, places.front().first);
        if (first != names.end()) std::rotate(names.begin(), first, first + 1);
    }
    return names;
}

// Each disk's name at its number, empty while the disk is away. Numbers are never given twice: between
// two calls another disk may come or go, and a new identity must not be written to the wrong one.
std::vector<std::string> diskNames() {
    static std::mutex guard;
    static std::vector<std::string> known;
    const std::vector<std::string> present = presentDisks();
    const std::lock_guard lock(guard);
    const auto missingIn = [](const std::vector<std::string>& names) {
        return [&names](const std::string& name) { return std::ranges::find(names, name) == names.end(); };
    };
    // New names go to the end, and no name is ever removed. If sda goes and sdc comes, the known
    // sda, sdb become sda, sdb, sdc, and the answer is an empty name, sdb, sdc; sda has number 0
    // again when it returns.
    std::ranges::copy_if(present, std::back_inserter(known), missingIn(known));
    std::vector<std::string> names = known;
    std::ranges::replace_if(names, missingIn(present), std::string());
    return names;
}

DWORD openDisk(std::uint32_t disk, int flags, Descriptor& opened) {
    const std::string device = theDisks().deviceOf(disk);
    if (device.empty()) return ERROR_FILE_NOT_FOUND;
    opened = Descriptor(::open(device.c_str(), flags | O_CLOEXEC));
    return opened.open() ? 0 : errorFromErrno(errno);
}

// Text fields of an inquiry are padded with blanks and have no closing zero; longer text is cut.
// The caller keeps at + size within data.
void fill(InquiryData& data, std::string_view text, std::size_t at, std::size_t size) {
    std::memset(data.data() + at, ' ', size);
    std::memcpy(data.data() + at, text.data(), std::min(text.size(), size));
}

// A file that stands for a disk is the same one under any loop device.
std::string identityOfImage(const std::string& loop) {
    const Descriptor opened(::open(("/dev/" + loop).c_str(), O_RDONLY | O_CLOEXEC));
    loop_info64 facts = {};
    // Also reached for disks that are no loop devices: the ioctl fails on them, and the answer is
    // empty.
    if (!opened.open() || ioctl(opened.number(), LOOP_GET_STATUS64, &facts) != 0) return {};
    return "FILE-" + std::to_string(facts.lo_device) + "-" + std::to_string(facts.lo_inode);
}

// For disks that speak no SCSI: what the kernel knows of them, in its form.
DWORD makeInquiry(const std::string& name, std::optional<BYTE> page, InquiryData& data) {
    const std::string entry = entryOf(name);
    // Three places are tried in turn, since drivers keep the serial number in different ones; the
    // last serves loop devices only.
    std::string serial = line(entry + "/serial");
    if (serial.empty()) serial = line(entry + "/device/serial");
    if (serial.empty()) serial = identityOfImage(name);
    if (!page) {
        // In SCSI's standard answer byte 4 counts the bytes behind it: 91 make 96 in all.
        data[4] = 91;
        fill(data, line(entry + "/device/vendor"), 8, 8);
        fill(data, line(entry + "/device/model"), 16, 16);
        return 0;
    }
    constexpr BYTE serialPage = 0x80;
    if (*page != serialPage || serial.empty()) return ERROR_INVALID_FUNCTION;
    // Four bytes of header come before the serial number, the last of them its length.
    serial.resize(std::min(serial.size(), data.size() - 4));
    data[1] = serialPage;
    data[3] = static_cast<BYTE>(serial.size());
    std::memcpy(data.data() + 4, serial.data(), serial.size());
    return 0;
}

// Where a partition table keeps what identifies its disk.
namespace mbr {
constexpr std::size_t signature = 0x1B8, mark = 0x1FE;
}
namespace gpt {
constexpr std::string_view mark = "EFI PART";
constexpr std::size_t headerSize = 12, checksum = 16, otherHeader = 32, guid = 56;
}  // namespace gpt

// The usual CRC-32, bit by bit from the lowest: the text 123456789 gives 0xCBF43926. GPT headers
// are checked with this one, so the result must not change.
std::uint32_t crc32(std::span<const BYTE> bytes) {
    std::uint32_t sum = ~0u;
    for (const BYTE byte : bytes) {
        sum ^= byte;
        for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    return ~sum;
}

std::string linuxPathOf(std::u16string_view path) {
    const LinuxPath name(path);
    return name.error() ? std::string() : std::string(name.view());
}

}  // namespace

DiskTable& theDisks() {
    static DiskTable own;
    DiskTable* const present = current<DiskTable>();
    return present ? *present : own;
}

MappedTable readMappedTable(std::string_view text) {
    MappedTable table;
    while (!text.empty()) {
        const std::string row(takePart(text, '\n'));
        unsigned long long start = 0, length = 0, at = 0;
        char kind[32] = "", device[32] = "";
        // Such a row is "0 2048 linear 8:3 4096", counted in sectors: 1,048,576 bytes that lie at
        // byte 2,097,152 of device 8:3. The widths of 31 leave room for the closing zero.
        const int found =
            std::sscanf(row.c_str(), "%llu %llu %31s %31s %llu", &start, &length, kind, device, &at);
        if (found < 3) continue;
        // Other kinds, such as striped, have no single place to give; the row is left out and the
        // table marked.
        if (std::strcmp(kind, "linear") != 0 || found < 5) {
            table.linear = false;
            continue;
        }
        table.lines.push_back({device, {at * sector, length * sector}});
    }
    return table;
}

std::string DiskTable::deviceOf(std::uint32_t disk) {
    const std::vector<std::string> names = diskNames();
    // Empty for a number that was never given and for a disk that is away.
    return disk < names.size() && !names[disk].empty() ? "/dev/" + names[disk] : std::string();
}

DWORD DiskTable::sectorSize(std::uint32_t disk, std::uint32_t& bytes) {
    const std::string device = deviceOf(disk);
    if (device.empty()) return ERROR_FILE_NOT_FOUND;
    // Cuts off "/dev/". A 0 must not get through, as layout and setLayout size their buffers with
    // it.
    bytes = static_cast<std::uint32_t>(number(entryOf(device.substr(5)) + "/queue/logical_block_size"));
    return bytes ? 0 : ERROR_NOT_READY;
}

DWORD DiskTable::read(std::uint32_t disk, std::uint64_t at, std::span<BYTE> room) {
    Descriptor opened;
    DWORD count = 0;
    if (const DWORD error = openDisk(disk, O_RDONLY, opened)) return error;
    if (!opened.read(room, count, &at)) return GetLastError();
    // Reading past the end gives fewer bytes and no error of its own, so a part of room would be
    // left without data.
    return count == room.size() ? 0 : ERROR_HANDLE_EOF;
}

DWORD DiskTable::layout(std::uint32_t disk, DiskLayout& layout) {
    layout = {};
    std::uint32_t size = 0;
    if (const DWORD error = sectorSize(disk, size)) return error;
    // The first sector holds the MBR and the second the GPT header, which therefore begins at byte
    // 512 or 4096, as the disk's sectors are.
    std::vector<BYTE> start(std::size_t{size} * 2);
    if (const DWORD error = read(disk, 0, start)) return error;
    // GPT is asked about first, because such a disk normally has a protective MBR with the mark 55
    // AA as well. With neither mark the style stays what DiskLayout begins with.
    if (std::memcmp(start.data() + size, gpt::mark.data(), gpt::mark.size()) == 0) {
        layout.style = PartitionStyle::gpt;
        GUID guid;
        std::memcpy(&guid, start.data() + size + gpt::guid, sizeof guid);
        layout.guid = textOf(guid);
    } else if (start[mbr::mark] == 0x55 && start[mbr::mark + 1] == 0xAA) {
        layout.style = PartitionStyle::mbr;
        std::memcpy(&layout.signature, start.data() + mbr::signature, sizeof layout.signature);
    }
    return 0;
}

DWORD DiskTable::setLayout(std::uint32_t disk, const DiskLayout& layout) {
    std::uint32_t size = 0;
    if (const DWORD error = sectorSize(disk, size)) return error;
    Descriptor opened;
    // With O_SYNC a write returns only once the data has been passed on to the disk.
    if (const DWORD error = openDisk(disk, O_RDWR | O_SYNC, opened)) return error;
    DWORD count = 0;
    // Only the four bytes of the signature are written; the boot code and the partitions around
    // them stay.
    if (layout.style == PartitionStyle::mbr) {
        const std::uint64_t at = mbr::signature;
        std::array<BYTE, 4> bytes{};
        std::memcpy(bytes.data(), &layout.signature, bytes.size());
        return opened.write(bytes, count, &at) ? 0 : GetLastError();
    }
    GUID guid;
    if (layout.style != PartitionStyle::gpt || !readGuid('{' + layout.guid + '}', guid))
        return ERROR_INVALID_PARAMETER;
    // The table has a second header at the end of the disk, which the first one knows.
    std::vector<BYTE> header(size);
    std::uint64_t at = size;
    for (int copy = 0; copy < 2; ++copy) {
        if (!opened.read(header, count, &at) || count != size) return ERROR_READ_FAULT;
        std::uint32_t length = 0;
        std::memcpy(&length, header.data() + gpt::headerSize, sizeof length);
        // The checksum below runs over this length, which comes from the disk: more than a sector
        // would read past the buffer, and 92 bytes is the least that a header has.
        if (std::memcmp(header.data(), gpt::mark.data(), gpt::mark.size()) != 0 || length > size ||
            length < 92)
            return ERROR_DISK_CORRUPT;
        std::memcpy(header.data() + gpt::guid, &guid, sizeof guid);
        // The checksum covers the header with the new GUID in it and its own field at zero, hence
        // this order: GUID, zeros, sum.
        std::memset(header.data() + gpt::checksum, 0, 4);
        const std::uint32_t sum = crc32({header.data(), length});
        std::memcpy(header.data() + gpt::checksum, &sum, sizeof sum);
        if (!opened.write(header, count, &at)) return GetLastError();
        // The first header names the sector of the other: 999,999 with 512 bytes each leads to
        // byte 511,999,488 for the second pass.
        std::memcpy(&at, header.data() + gpt::otherHeader, sizeof at);
        at *= size;
    }
    return 0;
}

DWORD DiskTable::readPartitions(std::uint32_t disk) {
    Descriptor opened;
    if (const DWORD error = openDisk(disk, O_RDONLY, opened)) return error;
    // The kernel answers EBUSY while a partition of the disk is in use, and that is returned as an
    // error.
    if (ioctl(opened.number(), BLKRRPART) == 0 || errno == EINVAL) return 0;  // some disks have none
    return errorFromErrno(errno);
}

DWORD DiskTable::logicalUnit(std::uint32_t disk, std::uint32_t& unit) {
    const std::string device = deviceOf(disk);
    if (device.empty()) return ERROR_FILE_NOT_FOUND;
    std::error_code error;  // "2:0:0:1" of SCSI disks; others are unit 0 of their own
    const std::string address =
        std::filesystem::read_symlink(entryOf(device.substr(5)) + "/device", error).filename();
    unsigned host = 0, channel = 0, target = 0, number = 0;
    // All four numbers must be there: "2:0:0:1" gives 1, while a link to "nvme0" gives 0.
    unit = std::sscanf(address.c_str(), "%u:%u:%u:%u", &host, &channel, &target, &number) == 4 ? number : 0;
    return 0;
}

DWORD DiskTable::inquiry(std::uint32_t disk, std::optional<BYTE> page, InquiryData& data) {
    // Bytes that the answer does not reach stay 0.
    data.fill(0);
    const std::string device = deviceOf(disk);
    if (device.empty()) return ERROR_FILE_NOT_FOUND;
    const std::string name = device.substr(5), entry = entryOf(name) + "/device/";
    char file[16] = "inquiry";
    // The kernel keeps the raw answers of SCSI disks in these files, page 0x80 in vpd_pg80.
    // makeInquiry steps in when the file is missing or empty.
    if (page) std::snprintf(file, sizeof file, "vpd_pg%02x", *page);
    std::string bytes;
    if (readWholeFile(entry + file, bytes) != 0 || bytes.empty()) return makeInquiry(name, page, data);
    std::memcpy(data.data(), bytes.data(), std::min(bytes.size(), data.size()));
    return 0;
}

// A cluster that a text describes keeps nothing on its disks.
DWORD DiskTable::resetSnapshotInfo(std::uint32_t) {
    return describedCluster() ? 0 : ERROR_INVALID_FUNCTION;
}
DWORD DiskTable::clusterInfo(std::uint32_t, DiskClusterInfo& info) {
    info = {};
    return describedCluster() ? 0 : ERROR_INVALID_FUNCTION;
}
DWORD DiskTable::setClusterInfo(std::uint32_t, const DiskClusterInfo&) {
    return describedCluster() ? 0 : ERROR_INVALID_FUNCTION;
}

DWORD DiskTable::volume(std::u16string_view path, VolumeOnDisks& volume) {
    volume = {};
    const std::string directory = linuxPathOf(path);
    const std::string device = deviceUnder(directory);
    if (device.empty()) return ERROR_NOT_SUPPORTED;
    volume.length = number(entryOf(device) + "/size") * sector;
    struct statvfs facts;
    // A failure here does not fail the call: clusterSize keeps the value that it begins with.
    if (statvfs(directory.c_str(), &facts) == 0)
        volume.clusterSize = static_cast<std::uint32_t>(facts.f_frsize);
    std::vector<std::pair<std::string, ByteRange>> places;
    const bool simple = locate(device, {0, volume.length}, places);
    const std::vector<std::string> disks = diskNames();
    // An extent names its disk by the number that deviceOf takes.
    for (const auto& [disk, place] : places)
        volume.extents.push_back(
            {static_cast<std::uint32_t>(std::ranges::find(disks, disk) - disks.begin()), place});
    const bool mapped = access((entryOf(device) + "/dm").c_str(), F_OK) == 0;
    // A partition on disk 0 becomes HarddiskVolume1, a linear mapped device there Volume1, and
    // what is not simply laid out Stripe1; the number is that of the first extent's disk plus one.
    volume.device = (!simple  ? u"Stripe"
                     : mapped ? u"Volume"
                              : u"HarddiskVolume") +
                    toUtf16(std::to_string(volume.extents.empty() ? 0 : volume.extents.front().disk + 1));
    return 0;
}

DWORD DiskTable::readVolume(std::u16string_view path, std::uint64_t at, std::span<BYTE> room) {
    const std::string device = deviceUnder(linuxPathOf(path));
    const Descriptor opened(::open(("/dev/" + device).c_str(), O_RDONLY | O_CLOEXEC));
    DWORD count = 0;
    // The empty name has to be asked about separately, since "/dev/" alone is a folder that opens
    // without an error.
    if (device.empty() || !opened.open()) return device.empty() ? ERROR_NOT_SUPPORTED : errorFromErrno(errno);
    if (!opened.read(room, count, &at)) return GetLastError();
    return count == room.size() ? 0 : ERROR_HANDLE_EOF;
}

DWORD DiskTable::usedSpace(std::u16string_view path, std::vector<ByteRange>& used) {
    // The zar:: is needed: inside the class the bare name finds this method.
    return zar::usedSpace(linuxPathOf(path), used);
}

DWORD DiskTable::filePieces(std::u16string_view path, std::vector<FilePiece>& pieces) {
    return zar::filePieces(linuxPathOf(path), pieces);
}

namespace {

// By the place of each. It is gone from the mount table until it returns.
struct Dismounted {
    // Held for each use of places.
    std::mutex mutex;
    std::map<std::string, UnmountedFileSystem> places;
};
Dismounted& dismounted() {
    // Never freed, so that it is still there while other static objects are torn down at the end.
    static auto* const all = new Dismounted;
    return *all;
}

}  // namespace

DWORD DiskTable::dismount(std::u16string_view path) {
    const std::string directory = linuxPathOf(path);
    const std::vector<MountedFileSystem> mounts = mountsOf(directory);
    if (mounts.empty()) return ERROR_PATH_NOT_FOUND;
    if (mounts.front().directory.empty()) return ERROR_BUSY;
    UnmountedFileSystem gone;
    if (const DWORD error = gone.unmount(mounts.front())) return error;
    const std::lock_guard lock(dismounted().mutex);
    // Entered only once the unmounting has worked. mountAgain looks for the same path text.
    dismounted().places[directory] = std::move(gone);
    return 0;
}

DWORD DiskTable::mountAgain(std::u16string_view path) {
    const std::lock_guard lock(dismounted().mutex);
    // Takes the entry out, so that a second call finds nothing. A path without an entry counts as
    // success.
    const auto gone = dismounted().places.extract(linuxPathOf(path));
    return gone ? gone.mapped().mountAgain() : 0;
}

}  // namespace zar
