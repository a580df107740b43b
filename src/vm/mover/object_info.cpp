/*
 * Packs what is known of a machine, a disk or a file space into small binary records and reads
 * them back. One field list per kind of record serves both directions: given an InfoWriter it
 * stores the fields, given an InfoReader it fetches them, and the version that either holds
 * decides how far the list goes. Fields whose place or form depends on the version in other ways
 * are handled by the set and get functions. The writer gathers the texts and puts them behind the
 * numbers at the end, when their lengths are settled.
 */
#include "vm/mover/object_info.h"

#include <algorithm>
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

enum class Cut : bool { no, yes };  // where only people look at a text

// Whole characters, in at most so many bytes.
std::string_view cutTo(std::string_view text, std::size_t most) {
    // In UTF-8 a byte of the form 10xxxxxx continues a character, so the cut moves back to where
    // one starts: 61 C3 A9 cut to 2 bytes gives 61 alone, not half of the second character.
    if (text.size() <= most) return text;
    while (most > 0 && (text[most] & 0xC0) == 0x80) --most;
    return text.substr(0, most);
}

// Reads fields where they stand; what lies outside the record makes it unreadable.
class InfoReader {
public:
    explicit InfoReader(ByteView record) : record_(record) {
        // A record too short for its head, or whose texts would begin beyond its end, leaves
        // texts_ at 0, so that the reads that follow fail their bounds check.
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
            // The value keeps what it had. The failure sticks: other numbers may still be read,
            // but result() reports it.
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
    void operator()(std::size_t at, std::u16string& text, std::size_t, Cut = Cut::no) {
        std::uint16_t start = 0, length = 0;
        (*this)(at, start);
        (*this)(at + 2, length);
        if (!ok_ || texts_ + start + length > record_.size()) {
            // An empty text is accepted wherever its start points; one with a length must end
            // within the record.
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

// Of the newest version, and of each text at most so many bytes.
class InfoWriter {
public:
    // The size must reach the end of the last field, because the numbers are written without a
    // check of their own: 78 for a machine, whose last field takes 4 bytes from 74 on. Bytes that
    // no field fills stay 0.
    InfoWriter(std::size_t size, std::uint8_t ofVersion) : version(ofVersion), bytes_(size) {
        (*this)(0, version);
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
    void operator()(std::size_t at, const std::u16string& text, std::size_t most, Cut cut = Cut::no) {
        texts_.push_back({at, std::string(cutTo(toUtf8(text), most)), cut});
    }

    // To be called once, after all fields, as it appends the texts to bytes_.
    std::vector<std::uint8_t> withTexts() {
        std::size_t size = bytes_.size();
        for (const InfoText& text : texts_) size += text.narrow.size();
        // The longest of those that people only look at gives way first.
        const auto lengthToCut = [](const InfoText& text) {
            return text.cut == Cut::yes ? text.narrow.size() : 0;
        };
        // Each round takes at least one byte off, and of equally long texts the first is cut. A
        // machine whose texts are all ASCII and at their limits has 78 + 209 = 287 bytes, so
        // displayName and host shrink in turn from 54 to 38 each, and 255 remain.
        while (size > mostRecord) {
            InfoText& longest = *std::ranges::max_element(texts_, {}, lengthToCut);
            const std::size_t before = lengthToCut(longest);
            // Nothing is left to cut. The limits of the other texts have to keep such a record
            // short enough: for a disk they give 53 + 19 + 79 + 38 = 189 bytes.
            if (before == 0) break;
            longest.narrow = cutTo(longest.narrow, before - 1);
            size -= before - longest.narrow.size();
        }
        // Places are counted from here: the first text has 0, the second the length of the first.
        const std::size_t start = bytes_.size();
        for (const InfoText& text : texts_) {
            (*this)(text.at, static_cast<std::uint16_t>(bytes_.size() - start));
            (*this)(text.at + 2, static_cast<std::uint16_t>(text.narrow.size()));
            bytes_.insert(bytes_.end(), text.narrow.begin(), text.narrow.end());
        }
        bytes_[1] = static_cast<std::uint8_t>(bytes_.size());
        return bytes_;
    }

    const std::uint8_t version;

private:
    struct InfoText {
        std::size_t at;  // where it is told
        std::string narrow;
        Cut cut;
    };
    std::vector<std::uint8_t> bytes_;
    std::vector<InfoText> texts_;
};

// The snapshot bits are the values of snapshotType itself, so they are masked and not shifted:
// tools running, powered on and type 16 give 1 + 2 + 16 = 19.
constexpr std::uint16_t toolsBit = 1, poweredBit = 2, snapshotBits = 8 | 16 | 32, sectorBit = 64;

// What versions have in common. The texts stand in this order.
template <class Field, class Info>
void machineFields(Field& field, Info& info) {
    // These places are fixed by the records that exist, so a new field needs a new version and a
    // larger size in the writer. Places 43 and 62 are not in this list because what stands there
    // depends on the version.
    field(4, info.major);
    field(5, info.minor);
    field(6, info.dataFormat);
    field(7, info.proxyOsType);
    field(8, info.displayName, 54, Cut::yes);
    field(12, info.ipAddress, 29, Cut::yes);
    field(16, info.host, 54, Cut::yes);
    field(20, info.size, 19);
    field(24, info.uuid, 39);
    field(28, info.timestamp, 14);
    if (field.version >= 2) {
        field(32, info.backupOrigin);
        field(33, info.snapshotOrigin);
    }
    if (field.version >= 3) {
        field(34, info.backupType);
        field(35, info.backupsSinceFull);
        field(37, info.fragRatio);
        field(38, info.cbtRatio);
        field(39, info.objCount);
        field(44, info.isTemplate);
        field(45, info.totalIncrementalSize);
    }
    if (field.version >= 5) {
        field(53, info.domainControllerGuest);
        field(54, info.databaseProtection);
    }
    if (field.version >= 6) field(64, info.numberOfDisks);
    if (field.version >= 7) field(66, info.appProtection);
    if (field.version >= 8) field(74, info.mblkNameLength);
}

template <class Field, class Info>
void diskFields(Field& field, Info& info) {
    field(4, info.capacity);
    field(12, info.label, 19);
    // The order of the calls is the order of the texts, so that of changeId stands in front of
    // that of uuid, although its place is told further behind.
    field(20, info.changeId, 79);
    field(16, info.uuid, 38);
    field(24, info.location, 79, Cut::yes);
    field(28, info.sizeOnDisk);
    field(36, info.status);
    field(37, info.incrementalSize);
    if (field.version >= 3) field(45, info.blocksPerMblk);
    if (field.version >= 4) field(49, info.blockSize);
}

template <class Field, class Info>
void fileSpaceFields(Field& field, Info& info) {
    field(4, info.uuid, 39);
    field(8, info.datacenter, 59, Cut::yes);
    if (field.version >= 2) field(12, info.guestFullName, 59, Cut::yes);
    if (field.version >= 3) {
        field(16, info.proxyNodeName, 63, Cut::yes);
        field(20, info.host, 63, Cut::yes);
    }
    if (field.version >= 4) {
        field(24, info.changeVersion, 27);
        field(28, info.isTemplate);
    }
    // Between 28 and 37 stand a protection byte of some versions and the date, which vmSetFsInfo()
    // and vmGetFsInfo() handle themselves.
    if (field.version >= 6) {
        field(37, info.hypervisorType);
        field(38, info.nextHardDisk);
    }
    if (field.version >= 7) field(40, info.appProtection);
}

}  // namespace

// --- Machine ---

std::vector<std::uint8_t> vmSetObjInfoVM(const VmObjInfo& info) {
    constexpr std::uint8_t newForm = 255;  // of the protection: it stands further behind
    InfoWriter put(78, VmObjInfo::current);
    machineFields(put, info);
    put(43, newForm);
    put(62,
        static_cast<std::uint16_t>((info.toolsRunning ? toolsBit : 0) | (info.poweredOn ? poweredBit : 0) |
                                   (info.snapshotType & snapshotBits) | (info.sectorBackup ? sectorBit : 0)));
    return put.withTexts();
}

Rc vmGetObjInfoVM(ByteView record, VmObjInfo& info, bool assumeIncremental) {
    info = {};
    InfoReader get(record);
    info.version = get.version;
    machineFields(get, info);
    std::uint8_t protection = 0;
    // Versions 1 and 2 don't tell the type. It reads as full then, unless the caller asks for
    // incremental.
    if (info.version >= 3)
        get(43, protection);
    else if (assumeIncremental)
        info.backupType = VmInfoBackupType::incr;
    // Below version 7 the protection is the single byte at 43, or 0 where that is lacking too.
    // From 7 on machineFields() has read the wide field, which the 255 at 43 must not replace.
    if (info.version < 7) info.appProtection = protection;
    // Version 4 has a byte each for the two states at 53 and 54, and the next two fields behind
    // them at 55 and 56. From version 5 on those fields stand at 53 and 54, where machineFields()
    // reads them, and the states are bits at 62.
    if (info.version == 4) {
        get(53, info.toolsRunning);
        get(54, info.poweredOn);
        get(55, info.domainControllerGuest);
        get(56, info.databaseProtection);
    } else if (info.version >= 5) {
        std::uint16_t state = 0;
        get(62, state);
        info.toolsRunning = state & toolsBit;
        info.poweredOn = state & poweredBit;
        info.snapshotType = static_cast<std::uint8_t>(state & snapshotBits);
        info.sectorBackup = state & sectorBit;
    }
    // Version 0 also stands for a record too short for its head. One above the current version is
    // read by the fields known here.
    return info.version == 0 ? rc::attributesUnreadable : get.result();
}

// --- Disk ---

std::vector<std::uint8_t> vmSetObjInfoDiskData(VmDiskInfo info) {
    // The block size has to be settled first, because the number of blocks is derived from it:
    // 16384 usually gives 134217728 / 16384 = 8192.
    if (info.blockSize == 0) info.blockSize = VmCalcBlockSize();
    if (info.blocksPerMblk == 0) info.blocksPerMblk = VmCalcBlocksPerMBLK(info.capacity, info.blockSize);
    // "[datastore] machine/disk", or a path: the disk's own name stays.
    info.location = utShortenPath(info.location, 79, u']', u'/');
    InfoWriter put(53, VmDiskInfo::current);
    diskFields(put, info);
    return put.withTexts();
}

Rc vmGetObjInfoDisk(ByteView record, VmDiskInfo& info) {
    info = {};
    InfoReader get(record);
    info.version = get.version;
    // Records below version 3 lack the first of these and those below version 4 the second, so the
    // values set here stay; together they make 128 MB. Later versions overwrite them.
    info.blocksPerMblk = 8192;
    info.blockSize = 16384;
    diskFields(get, info);
    return info.version == 0 ? rc::attributesUnreadable : get.result();
}

// --- File space ---

std::vector<std::uint8_t> vmSetFsInfo(VmFsInfo info, bool withChangeVersion) {
    // It is cleared in this function's own copy, gets written with length 0 and reads back as
    // empty.
    if (!withChangeVersion) info.changeVersion.clear();
    InfoWriter put(48, VmFsInfo::current);
    fileSpaceFields(put, info);
    const dsDate::Bytes date = info.lastBackup.bytes();
    for (std::size_t i = 0; i < date.size(); ++i) put(30 + i, date[i]);
    return put.withTexts();
}

Rc vmGetFsInfo(ByteView record, VmFsInfo& info) {
    info = {};
    InfoReader get(record);
    info.version = get.version;
    fileSpaceFields(get, info);
    std::uint8_t protection = 0;
    // Versions 5 and 6 alone have this byte; those below 5 give 0, and from 7 on the wide field
    // has been read already.
    if (info.version == 5 || info.version == 6) get(29, protection);
    if (info.version < 7) info.appProtection = protection;
    if (info.version >= 6) {
        dsDate::Bytes date{};
        for (std::size_t i = 0; i < date.size(); ++i) get(30 + i, date[i]);
        info.lastBackup = dsDate::fromBytes(date);
    }
    return info.version == 0 ? rc::attributesUnreadable : get.result();
}

// --- Blocks ---

std::uint32_t VmCalcBlockSize() {
    constexpr std::uint32_t usual = 16384, kilobyte = 1024;
    constexpr std::int32_t largestPower = 17;
    if (!testFlag(TEST_VMBACKUP_CDF_RECORD_SIZE)) return usual;
    const std::int32_t power = testFlagNumber(TEST_VMBACKUP_CDF_RECORD_SIZE);
    // Powers from 0 to 17 give 1 KB to 128 MB, and 4 gives the usual 16384. A larger block would
    // exceed the usual 128 MB that VmCalcBlocksPerMBLK() divides by it.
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
    // The block size must not be 0. One that is larger than the 128 MB still gives one block.
    if (!testFlag(TEST_VMBACKUP_SUPERMBLK)) return std::max(usual / blockSize, 1u);
    const auto asked = static_cast<std::uint32_t>(testFlagNumber(TEST_VMBACKUP_SUPERMBLK));
    const std::uint64_t threshold = asked == 0 ? usualThreshold : asked * gigabyte;
    // With the flag's number at 0, a disk of 2 TB or more gets 1 GB, which is 65536 blocks of
    // 16384 bytes. A smaller disk gets 16384 blocks whatever their size.
    return capacity >= threshold ? std::max(large / blockSize, 1u) : blocksOfSmaller;
}

}  // namespace zar
