// Compressed object data: an LZW stream of codes of 9 to 12 bits.
//
// Both objects work on spans that move: a call takes bytes from the front of the input and
// puts bytes at the front of the output. They go on wherever the last call stopped, with
// areas of any size:
//
//     ByteView input;                                 // nothing read yet
//     std::span<std::uint8_t> room = area;
//     for (;;) {
//         const CmStatus status = compressor.process(input, room);
//         if (status == CmStatus::needInput) {
//             input = readMore();                     // empty at the end of the data
//         } else {
//             send(area.first(area.size() - room.size()));
//             if (status == CmStatus::finished) break;
//             room = area;
//         }
//     }
//
// Stream: F1 D9, a byte with the largest code width in bits 0-4 and bits 6 and 7 set, codes.
// Codes 0-255 are bytes, 256 clears the table, 257 upward are strings in the order in which
// they were first met. Codes are packed from the least significant bit, in groups of eight;
// a group is filled up where the width changes, and cut to its used bytes at the end.
// Without bit 6 a group is not always filled up behind a clear code (an older packing, which
// is only read).
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/text/bytes.h"
#include "reduction/codes.h"

namespace zar {

inline constexpr unsigned smallestCodeWidth = 9, largestCodeWidth = 12;

enum class CmStatus : std::uint32_t {
    needInput = 2,   // the input is used up; an empty one now ends the data
    outputFull = 3,  // the output is used up
    finished = 4,    // all bytes are out, the last ones in this call
};

class cmCompressObj {
public:
    // Widths are taken as 9 to 12.
    explicit cmCompressObj(unsigned maxBits = largestCodeWidth);
    ~cmCompressObj();

    // Begins another stream.
    void init(unsigned maxBits = largestCodeWidth);

    // No data gives no stream: not a byte comes out.
    CmStatus process(ByteView& input, std::span<std::uint8_t>& output);

private:
    struct State;
    std::unique_ptr<State> state_;
};

class cmExpandObj {
public:
    explicit cmExpandObj(unsigned maxBits = largestCodeWidth);
    ~cmExpandObj();

    void init(unsigned maxBits = largestCodeWidth);

    // rc::notCompressed for a stream that does not begin as one, rc::compressedTooWide for
    // codes wider than this object takes, rc::compressedDamaged for codes that cannot be: what
    // came out before is then of no use. After a failure only init leads on. A stream that
    // lost its end looks like a shorter one.
    Rc process(ByteView& input, std::span<std::uint8_t>& output, CmStatus& status);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zar
