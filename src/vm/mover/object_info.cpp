#include "vm/mover/object_info.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "base/codes.h"
#include "base/text/display_names.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::size_t mostRecord = 255;

// A text of a record: where it is told, how long it may be, and whether others need all of it.
struct InfoText {
    std::size_t at;
    const std::u16string& text;
    std::size_t most;
    bool mayBeCut = false;
};

// Whole characters, in at most so many bytes.
std::string_view cutTo(std::string_view text, std::size_t most) {
    if (text.size() <= most) return text;
    while (most > 0 && (text[most] & 0xC0) == 0x80) --most;
    return text.substr(0, most);
}

std::vector<std::uint8_t> withTexts(std::vector<std::uint8_t> fixed, std::initializer_list<InfoText> texts) {
    constexpr std::size_t mostTexts = 6;
    std::array<std::string, mostTexts> narrow;
    std::size_t size = fixed.size(), count = 0;
    for (const InfoText& text : texts) {
        const std::string all = toUtf8(text.text);
        narrow[count] = cutTo(all, text.most);
        size += narrow[count++].size();
    }
    // The longest of those that people only look at gives way first.
    while (size > mostRecord) {
        std::string* longest = nullptr;
        count = 0;
        for (const InfoText& text : texts) {
            std::string& one = narrow[count++];
            if (text.mayBeCut && !one.empty() && (!longest || one.size() > longest->size())) longest = &one;
        }
        if (!longest) break;
        size -= longest->size();
        *longest = cutTo(*longest, longest->size() - 1);
        size += longest->size();
    }
    const std::size_t start = fixed.size();
    count = 0;
    for (const InfoText& text : texts) {
        const std::string& one = narrow[count++];
        ByteWriter place(std::span<std::uint8_t>(fixed).subspan(text.at));
        place.u16(static_cast<std::uint16_t>(fixed.size() - start));
        place.u16(static_cast<std::uint16_t>(one.size()));
        fixed.insert(fixed.end(), one.begin(), one.end());
    }
    fixed[1] = static_cast<std::uint8_t>(fixed.size());
    return fixed;
}

// Reads fields where they stand; what lies outside the record makes it unreadable.
class InfoReader {
public:
    explicit InfoReader(ByteView record) : record_(record) {
        ok_ = record.size() >= 4;
        version = ok_ ? record[0] : std::uint8_t{0};
        const std::size_t texts = ok_ ? ByteReader(record.subspan(2)).u16() : 0;
        ok_ = ok_ && texts <= record.size();
        texts_ = ok_ ? texts : 0;
    }

    template <class Number>
    void operator()(std::size_t at, Number& value) {
        // The fields of a version end where its texts begin.
        if (at + sizeof value > texts_) {
            ok_ = false;
            return;
        }
        ByteReader reader(record_.subspan(at));
        if constexpr (sizeof value == 1)
            value = static_cast<Number>(reader.u8());
        else if constexpr (sizeof value == 2)
            value = reader.u16();
        else if constexpr (sizeof value == 4)
            value = reader.u32();
        else
            value = reader.u64();
    }
    void operator()(std::size_t at, std::u16string& text) {
        std::uint16_t start = 0, length = 0;
        (*this)(at, start);
        (*this)(at + 2, length);
        if (!ok_ || texts_ + start + length > record_.size()) {
            ok_ = ok_ && length == 0;
            return;
        }
        const ByteView bytes = record_.subspan(texts_ + start, length);
        text = toUtf16(std::string(bytes.begin(), bytes.end()));
    }

    std::uint8_t version;
    Rc result() const { return ok_ ? rc::success : rc::attributesUnreadable; }

private:
    const ByteView record_;
    std::size_t texts_ = 0;
    bool ok_;
};

class InfoWriter {
public:
    InfoWriter(std::size_t size, std::uint8_t version) : bytes_(size) {
        bytes_[0] = version;
        (*this)(2, static_cast<std::uint16_t>(size));
    }
    template <class Number>
    void operator()(std::size_t at, Number value) {
        ByteWriter writer(std::span<std::uint8_t>(bytes_).subspan(at));
        if constexpr (sizeof value == 1)
            writer.u8(static_cast<std::uint8_t>(value));
        else if constexpr (sizeof value == 2)
            writer.u16(value);
        else if constexpr (sizeof value == 4)
            writer.u32(value);
        else
            writer.u64(value);
    }
    std::vector<std::uint8_t> take() { return std::move(bytes_); }

private:
    std::vector<std::uint8_t> bytes_;
};

constexpr std::uint16_t toolsBit = 1, poweredBit = 2, snapshotBits = 8 | 16 | 32, sectorBit = 64;

}  // namespace

// --- Machine ---

std::vector<std::uint8_t> vmSetObjInfoVM(const VmObjInfo& info) {
    constexpr std::uint8_t newForm = 255;  // of the protection: it stands further behind
    InfoWriter put(78, VmObjInfo::current);
    put(4, info.major);
    put(5, info.minor);
    put(6, info.dataFormat);
    put(7, info.proxyOsType);
    put(32, info.backupOrigin);
    put(33, info.snapshotOrigin);
    put(34, static_cast<std::uint8_t>(info.backupType));
    put(35, info.backupsSinceFull);
    put(37, info.fragRatio);
    put(38, info.cbtRatio);
    put(39, info.objCount);
    put(43, newForm);
    put(44, static_cast<std::uint8_t>(info.isTemplate));
    put(45, info.totalIncrementalSize);
    put(53, info.domainControllerGuest);
    put(54, info.databaseProtection);
    put(62,
        static_cast<std::uint16_t>((info.toolsRunning ? toolsBit : 0) | (info.poweredOn ? poweredBit : 0) |
                                   (info.snapshotType & snapshotBits) | (info.sectorBackup ? sectorBit : 0)));
    put(64, info.numberOfDisks);
    put(66, info.appProtection);
    put(74, info.mblkNameLength);
    return withTexts(put.take(), {{8, info.displayName, 54, true},
                                  {12, info.ipAddress, 29, true},
                                  {16, info.host, 54, true},
                                  {20, info.size, 19},
                                  {24, info.uuid, 39},
                                  {28, info.timestamp, 14}});
}

Rc vmGetObjInfoVM(ByteView record, VmObjInfo& info, bool assumeIncremental) {
    info = {};
    InfoReader get(record);
    info.version = get.version;
    get(4, info.major);
    get(5, info.minor);
    get(6, info.dataFormat);
    get(7, info.proxyOsType);
    get(8, info.displayName);
    get(12, info.ipAddress);
    get(16, info.host);
    get(20, info.size);
    get(24, info.uuid);
    get(28, info.timestamp);
    if (info.version >= 2) {
        get(32, info.backupOrigin);
        get(33, info.snapshotOrigin);
    }
    std::uint8_t protection = 0;
    if (info.version >= 3) {
        get(34, info.backupType);
        get(35, info.backupsSinceFull);
        get(37, info.fragRatio);
        get(38, info.cbtRatio);
        get(39, info.objCount);
        get(43, protection);
        get(44, info.isTemplate);
        get(45, info.totalIncrementalSize);
    } else if (assumeIncremental) {
        info.backupType = VmInfoBackupType::incr;
    }
    if (info.version == 4) {
        get(53, info.toolsRunning);
        get(54, info.poweredOn);
        get(55, info.domainControllerGuest);
        get(56, info.databaseProtection);
    } else if (info.version >= 5) {
        std::uint16_t state = 0;
        get(53, info.domainControllerGuest);
        get(54, info.databaseProtection);
        get(62, state);
        info.toolsRunning = state & toolsBit;
        info.poweredOn = state & poweredBit;
        info.snapshotType = static_cast<std::uint8_t>(state & snapshotBits);
        info.sectorBackup = state & sectorBit;
    }
    if (info.version >= 6) get(64, info.numberOfDisks);
    info.appProtection = protection;
    if (info.version >= 7) get(66, info.appProtection);
    if (info.version >= 8) get(74, info.mblkNameLength);
    return info.version == 0 ? rc::attributesUnreadable : get.result();
}

// --- Disk ---

std::vector<std::uint8_t> vmSetObjInfoDiskData(VmDiskInfo info) {
    if (info.blockSize == 0) info.blockSize = VmCalcBlockSize();
    if (info.blocksPerMblk == 0) info.blocksPerMblk = VmCalcBlocksPerMBLK(info.capacity, info.blockSize);
    InfoWriter put(53, VmDiskInfo::current);
    put(4, info.capacity);
    put(28, info.sizeOnDisk);
    put(36, info.status);
    put(37, info.incrementalSize);
    put(45, info.blocksPerMblk);
    put(49, info.blockSize);
    // "[datastore] machine/disk", or a path: the disk's own name stays.
    const std::u16string location = utShortenPath(info.location, 79, u']', u'/');
    return withTexts(
        put.take(),
        {{12, info.label, 19}, {20, info.changeId, 79}, {16, info.uuid, 38}, {24, location, 79, true}});
}

Rc vmGetObjInfoDisk(ByteView record, VmDiskInfo& info) {
    info = {};
    InfoReader get(record);
    info.version = get.version;
    info.blocksPerMblk = 8192;
    info.blockSize = 16384;
    get(4, info.capacity);
    get(12, info.label);
    get(16, info.uuid);
    get(20, info.changeId);
    get(24, info.location);
    get(28, info.sizeOnDisk);
    get(36, info.status);
    get(37, info.incrementalSize);
    if (info.version >= 3) get(45, info.blocksPerMblk);
    if (info.version >= 4) get(49, info.blockSize);
    return info.version == 0 ? rc::attributesUnreadable : get.result();
}

// --- File space ---

std::vector<std::uint8_t> vmSetFsInfo(const VmFsInfo& info, bool withChangeVersion) {
    const std::u16string none;
    InfoWriter put(48, VmFsInfo::current);
    put(28, static_cast<std::uint8_t>(info.isTemplate));
    const dsDate::Bytes date = info.lastBackup.bytes();
    for (std::size_t i = 0; i < date.size(); ++i) put(30 + i, date[i]);
    put(37, info.hypervisorType);
    put(38, info.nextHardDisk);
    put(40, info.appProtection);
    return withTexts(put.take(), {{4, info.uuid, 39},
                                  {8, info.datacenter, 59, true},
                                  {12, info.guestFullName, 59, true},
                                  {16, info.proxyNodeName, 63, true},
                                  {20, info.host, 63, true},
                                  {24, withChangeVersion ? info.changeVersion : none, 27}});
}

Rc vmGetFsInfo(ByteView record, VmFsInfo& info) {
    info = {};
    InfoReader get(record);
    info.version = get.version;
    get(4, info.uuid);
    get(8, info.datacenter);
    if (info.version >= 2) get(12, info.guestFullName);
    if (info.version >= 3) {
        get(16, info.proxyNodeName);
        get(20, info.host);
    }
    if (info.version >= 4) {
        get(24, info.changeVersion);
        get(28, info.isTemplate);
    }
    std::uint8_t protection = 0;
    if (info.version == 5 || info.version == 6) get(29, protection);
    info.appProtection = protection;
    if (info.version >= 6) {
        dsDate::Bytes date{};
        for (std::size_t i = 0; i < date.size(); ++i) get(30 + i, date[i]);
        info.lastBackup = dsDate::fromBytes(date);
        get(37, info.hypervisorType);
        get(38, info.nextHardDisk);
    }
    if (info.version >= 7) get(40, info.appProtection);
    return info.version == 0 ? rc::attributesUnreadable : get.result();
}

// --- Blocks ---

std::uint32_t VmCalcBlockSize() {
    constexpr std::uint32_t usual = 16384, kilobyte = 1024;
    constexpr std::int32_t largestPower = 17;
    if (!testFlag(TEST_VMBACKUP_CDF_RECORD_SIZE)) return usual;
    const std::int32_t power = testFlagNumber(TEST_VMBACKUP_CDF_RECORD_SIZE);
    if (power >= 0 && power <= largestPower) return kilobyte << power;
    ZAR_TRACE(
        TR_VMBACK,
        "VmCalcBlockSize(): TEST_VMBACKUP_CDF_RECORD_SIZE arg '%u' is out of range, setting to default\n",
        power);
    return usual;
}

std::uint32_t VmCalcBlocksPerMBLK(std::uint64_t capacity, std::uint32_t blockSize) {
    constexpr std::uint32_t usual = 128 << 20, large = 1 << 30, blocksOfSmaller = 16384;
    constexpr std::uint64_t gigabyte = 1 << 30, usualThreshold = 2048 * gigabyte;
    if (!testFlag(TEST_VMBACKUP_SUPERMBLK)) return std::max(usual / blockSize, 1u);
    const auto asked = static_cast<std::uint32_t>(testFlagNumber(TEST_VMBACKUP_SUPERMBLK));
    const std::uint64_t threshold = asked == 0 ? usualThreshold : asked * gigabyte;
    return capacity >= threshold ? std::max(large / blockSize, 1u) : blocksOfSmaller;
}

}  // namespace zar
