// The information record that the server keeps for a file space and returns with it:
// 304 bytes that say which client made it and which snapshot was the base of the last
// snapshot-difference backup.
//
//      0  marker: the letter D seven times      12  12 zeros
//      7  drive letter                          24  version of the part below: 2
//      8  version: 4, or 3 without that part    25  name of the snapshot, 263 bytes, ends in a zero
//      9  operating system: 22                 288  its time, 64 bits, little-endian
//     10  file-system type                     296  flags, 32 bits, big-endian
//     11  client type                          300  4 zeros
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"

namespace zar {

struct FsInfoFlags {
    bool filerDownLevel = false;
    bool fullIncrementalNeeded = false;
    bool unicodeSnapDiff = false;
    bool ownBaseSnapshot = false;  // made by this client

    friend bool operator==(const FsInfoFlags&, const FsInfoFlags&) = default;
};
std::uint32_t psPackFsInfoFlags(const FsInfoFlags& flags);
FsInfoFlags psUnpackFsInfoFlags(std::uint32_t bits);

struct BaseSnapshot {
    std::u16string name;
    std::uint64_t timeStamp = 0;
    FsInfoFlags flags;
};

inline constexpr std::size_t fsInfoSize = 304;
using FsInfoRecord = std::array<std::uint8_t, fsInfoSize>;

// Client type 4 has no snapshot part. rc::nameTooLong for a snapshot name over 262 bytes.
Rc fsSetFSInfo(FsInfoRecord& record, std::uint8_t driveLetter, std::uint8_t fsType, std::uint8_t clientType,
               const BaseSnapshot& snapshot = {});

// In the place of the one that the server has: what lies behind it, as a sealed note does, stays.
void fsReplaceRecord(std::vector<std::uint8_t>& info, const FsInfoRecord& record);

// A record as it came back.
struct fsInfo_t {
    std::array<std::uint8_t, 7> lastIncremental{};
    std::uint8_t lastFSLetter = 0;
    std::uint8_t version = 0;
    std::uint8_t osType = 0;
    std::uint8_t fsType = 0;
    std::uint8_t cliType = 0;
    std::uint8_t snapshotVersion = 0;  // 0: no snapshot part
    BaseSnapshot snapshot;
};
// Takes whatever the server sent; what is missing reads as zero.
fsInfo_t fsGetFSInfo(std::span<const std::uint8_t> received);

// Nothing for a record that keeps no snapshot.
std::optional<BaseSnapshot> psGetBaseSnapShotInfo(const fsInfo_t& info);
Rc psSetBaseSnapshotInfo(fsInfo_t& info, const BaseSnapshot& snapshot);

void psTraceFsInfo(const fsInfo_t& info);

}  // namespace zar
