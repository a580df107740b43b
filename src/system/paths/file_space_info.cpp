/*
 * Builds and reads the fixed record of 304 bytes that is kept with a file space. fsSetFSInfo()
 * writes the fields in order, and fsGetFSInfo() takes them in the same order, so a change to one
 * needs the same change in the other. Two version numbers steer the reading: the record's own says
 * whether a snapshot part is possible, and the part's version says how its flags are stored.
 * Numbers are big-endian except for the time stamp.
 */
#include "system/paths/file_space_info.h"

#include <algorithm>

#include "base/text/bytes.h"
#include "base/text/display_numbers.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::uint8_t markerByte = 'D';
constexpr std::size_t markerSize = 7;
constexpr std::uint8_t programmingInterface = 4;  // client type whose records keep no snapshot
constexpr std::uint8_t versionWithSnapshot = 4;
constexpr std::uint8_t snapshotVersion = 2;
// Room for 262 bytes of UTF-8 and the zero that ends them.
constexpr std::size_t nameField = 263;

// The name must be shorter than its field, which fsSetFSInfo() checks: otherwise the count of
// zeros would wrap around. So at least one zero follows the name.
void writeSnapshot(ByteWriter& writer, const BaseSnapshot& snapshot, const std::string& name) {
    writer.u8(snapshotVersion);
    writer.put({reinterpret_cast<const std::uint8_t*>(name.data()), name.size()});
    writer.zeros(nameField - name.size());
    std::uint8_t stamp[8];
    // The stamp has a byte order of its own, so a second writer lays it out and the bytes are
    // copied: a stamp of 1 puts the 1 into byte 288.
    ByteWriter(stamp, ByteOrder::little).u64(snapshot.timeStamp);
    writer.put(stamp);
    writer.u32(psPackFsInfoFlags(snapshot.flags));
    writer.zeros(4);
}

// The bytes up to the terminator, or all of them when there is none.
std::u16string nameIn(ByteView field) {
    const auto end = std::ranges::find(field, 0);
    return toUtf16(
        {reinterpret_cast<const char*>(field.data()), static_cast<std::size_t>(end - field.begin())});
}

}  // namespace

std::uint32_t psPackFsInfoFlags(const FsInfoFlags& flags) {
    // Each flag has its own bit: unicodeSnapDiff and ownBaseSnapshot together give 4 + 8 = 12.
    return (flags.filerDownLevel ? 1u : 0) | (flags.fullIncrementalNeeded ? 2u : 0) |
           (flags.unicodeSnapDiff ? 4u : 0) | (flags.ownBaseSnapshot ? 8u : 0);
}

FsInfoFlags psUnpackFsInfoFlags(std::uint32_t bits) {
    // The values go to the fields by position, so the order here must stay that of the
    // declarations in FsInfoFlags.
    return {(bits & 1) != 0, (bits & 2) != 0, (bits & 4) != 0, (bits & 8) != 0};
}

Rc fsSetFSInfo(FsInfoRecord& record, std::uint8_t driveLetter, std::uint8_t fsType, std::uint8_t clientType,
               const BaseSnapshot& snapshot) {
    // The limit counts UTF-8 bytes, not characters. A name that is too long is refused before the
    // record is touched.
    const std::string name = toUtf8(snapshot.name);
    if (name.size() >= nameField) return rc::nameTooLong;
    // For client type 4 nothing is written from byte 24 on, so these zeros are what says that
    // there is no snapshot part.
    record.fill(0);
    ByteWriter writer(record);
    for (std::size_t i = 0; i < markerSize; ++i) writer.u8(markerByte);
    writer.u8(driveLetter);
    writer.u8(clientType == programmingInterface ? 3 : versionWithSnapshot);
    writer.u8(22);  // this family of operating systems
    writer.u8(fsType);
    writer.u8(clientType);
    // 7 marker bytes, 5 single fields and these 12 bring the writer to byte 24, where the snapshot
    // part begins.
    writer.zeros(12);
    if (clientType != programmingInterface) writeSnapshot(writer, snapshot, name);
    return {};
}

void fsReplaceRecord(std::vector<std::uint8_t>& info, const FsInfoRecord& record) {
    // Grows the buffer but doesn't shrink it: of 350 bytes the last 46 stay as they were, and 100
    // bytes become 304.
    info.resize(std::max(info.size(), record.size()));
    std::ranges::copy(record, info.begin());
}

fsInfo_t fsGetFSInfo(std::span<const std::uint8_t> received) {
    FsInfoRecord record{};
    // The reader works on a full record of its own, so short input can't run out under it; bytes
    // beyond 304 are left aside.
    std::copy_n(received.begin(), std::min(received.size(), record.size()), record.begin());
    fsInfo_t info;
    ByteReader reader(record);
    std::ranges::copy(reader.take(markerSize), info.lastIncremental.begin());
    info.lastFSLetter = reader.u8();
    info.version = reader.u8();
    info.osType = reader.u8();
    info.fsType = reader.u8();
    info.cliType = reader.u8();
    reader.skip(12);
    info.snapshotVersion = reader.u8();
    info.snapshot.name = nameIn(reader.take(nameField));
    ByteReader time(reader.take(8), ByteOrder::little);
    info.snapshot.timeStamp = time.u64();
    const std::uint32_t flags = reader.u32();
    if (info.snapshotVersion >= snapshotVersion) info.snapshot.flags = psUnpackFsInfoFlags(flags);
    // Version 1 has a single flag in the first of the four bytes. Read big-endian, a 7 there is
    // 0x07000000, and any value but zero in that byte sets filerDownLevel.
    if (info.snapshotVersion == 1) info.snapshot.flags.filerDownLevel = flags >> 24 != 0;
    psTraceFsInfo(info);
    return info;
}

std::optional<BaseSnapshot> psGetBaseSnapShotInfo(const fsInfo_t& info) {
    if (info.version < versionWithSnapshot || info.snapshotVersion == 0) return std::nullopt;
    return info.snapshot;
}

Rc psSetBaseSnapshotInfo(fsInfo_t& info, const BaseSnapshot& snapshot) {
    // A record of an older version has no place for a snapshot: it stays as it is, and that is
    // success.
    if (info.version < versionWithSnapshot) return {};
    // Checked before anything is assigned, so a refused name leaves the old snapshot in place.
    if (toUtf8(snapshot.name).size() >= nameField) return rc::nameTooLong;
    info.snapshotVersion = snapshotVersion;
    info.snapshot = snapshot;
    return {};
}

void psTraceFsInfo(const fsInfo_t& info) {
    // In a record made by fsSetFSInfo() these bytes are seven times the letter D, so the trace
    // shows 68 for each and no date.
    const std::array<std::uint8_t, 7>& last = info.lastIncremental;  // or the mark of the versions
    ZAR_TRACE(TR_FS, "fsInfo: LastIncremental: %02d%02d-%02d-%02d %02d:%02d:%02d, lastFSLetter: %d\n",
              last[0], last[1], last[2], last[3], last[4], last[5], last[6], info.lastFSLetter);
    ZAR_TRACE(TR_FS, "\tversion: %d, osType: %d, fsType: %d, cliType: %d, psFSInfoVersion: %d\n",
              info.version, info.osType, info.fsType, info.cliType, info.snapshotVersion);
    if (const auto snapshot = psGetBaseSnapShotInfo(info))
        ZAR_TRACE(TR_FS, "\tBaseSnapshotName: %s, BaseSnapshotTimeStamp: %s, fsInfoBitMap: %x\n",
                  snapshot->name.empty() ? u"None" : snapshot->name, utFormatUInt64(snapshot->timeStamp),
                  psPackFsInfoFlags(snapshot->flags));
}

}  // namespace zar
