// A volume's used blocks as a stream of bytes, and the way back.
//
//      0  "ZARIMAGE"
//      8  version: 1                    4
//     12  0                             4
//     16  length of the volume          8
//     24  records:
//           offset on the volume        8
//           length                      4
//           kind                        4   0 data follow, 1 all zeros, 2 the end
//
// Numbers are little-endian. Records are cut at places that are fixed on the volume, so that
// deduplication finds again what has not changed.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/volumes/disks/raw_volume.h"

namespace zar {

struct VolumeStreamHead {
    char magic[8];
    std::uint32_t version, reserved;
    std::uint64_t volumeSize;
};
struct ImageRecord {
    enum class Kind : std::uint32_t { data = 0, zeros = 1, end = 2 };
    std::uint64_t offset;
    std::uint32_t length;
    Kind kind;
};

class DeviceReader {
public:
    DeviceReader(const RawVolume& volume, std::vector<ByteRange> used);

    void begin();
    // Answers 0 or a Win32 code; no bytes at the end.
    DWORD read(std::span<BYTE> room, std::size_t& count);

    std::uint64_t usedBytes() const { return usedBytes_; }

private:
    DWORD readWindow();
    void add(const ImageRecord& record, std::span<const BYTE> data = {});

    const RawVolume& volume_;
    const std::vector<ByteRange> used_;
    std::uint64_t usedBytes_ = 0;

    std::size_t range_ = 0;
    std::uint64_t at_ = 0;
    bool ended_ = false;
    std::vector<BYTE> window_;
    VolumeStreamHead head_;
    std::vector<ImageRecord> records_;           // of the window
    std::vector<std::span<const BYTE>> pieces_;  // that are to go out
    std::size_t piece_ = 0;
};

class VolumeWriter {
public:
    explicit VolumeWriter(RawVolume& volume) : volume_(volume) {}

    // Answer 0 or a Win32 code; 13 for a damaged stream, ERROR_DISK_FULL for a volume that is too small.
    DWORD begin();
    DWORD write(std::span<const BYTE> bytes);
    DWORD end();

private:
    DWORD take(const ImageRecord& record);

    // A volume has no file system before all is there: its beginning comes last.
    struct Held {
        std::uint64_t offset;
        std::vector<BYTE> bytes;
    };

    RawVolume& volume_;
    std::vector<BYTE> collected_;  // of the record at hand, itself included
    std::size_t wanted_ = 0;
    bool hasHead_ = false, ended_ = false;
    std::uint64_t volumeSize_ = 0;
    std::uint64_t done_ = 0;  // of the volume: a prepared stream could write the same place for ever
    std::vector<Held> beginning_;
};

}  // namespace zar
