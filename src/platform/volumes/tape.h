// Tapes: blocks of any length up to the drive's largest one, and marks between them. A read brings one
// block. A file can stand in for a tape in a drive (/dev/nst0), with each block between two copies of its
// length (4 bytes, the lowest first), a byte 0 behind an odd one, and a length of 0 for a mark.
#pragma once

#include "platform/files/descriptor.h"

inline constexpr DWORD ERROR_END_OF_MEDIA = 1100;
inline constexpr DWORD ERROR_FILEMARK_DETECTED = 1101;
inline constexpr DWORD ERROR_MEDIA_CHANGED = 1110;
inline constexpr DWORD ERROR_BUS_RESET = 1111;
inline constexpr DWORD ERROR_NO_MEDIA_IN_DRIVE = 1112;

namespace zar {

class Tape {
public:
    static constexpr DWORD largestBlock = 1 << 20;

    // False with the last error set, for what holds no tape, too.
    bool open(const char16_t* name);
    // The same: ERROR_FILEMARK_DETECTED at a mark, ERROR_NO_DATA behind the last one and ERROR_MORE_DATA for
    // a block longer than the room.
    bool read(std::span<BYTE> room, DWORD& count);
    bool rewind();

private:
    bool openDrive();
    bool readFromDrive(std::span<BYTE> room, DWORD& count);
    bool readLength(std::uint64_t at, std::uint32_t& length) const;

    Descriptor file_;
    bool isDrive_ = false, wasMark_ = false;
    std::uint64_t at_ = 0;  // in a file
};

}  // namespace zar
