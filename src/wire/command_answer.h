// The answer to an administrator's command: a stream of records, cut into the pieces of AdmCmdResp
// verbs at any place. A record begins with a byte that says what it is; numbers are big-endian.
//
//     text, consoleText  u16 length, the text. "~" in it ends a line, "\~" is that character
//     block              10 bytes, u16 length, the text
//     event              51 bytes, then up to 8433 of variable data
//     table              u16 columns, u16 length of the title, the title
//                        each column: u16 width, u8 alignment, u16 length, the heading
//                        each cell, row by row: u8 type, 2 bytes, u8 decimal places, u16 length,
//                        the value; a cell of type endOfTable ends it
//     end                u16 return code, u32 lines that were left out
#pragma once

#include <cstdint>

namespace zar {

enum class AnswerRecord : std::uint8_t {
    text = 1,
    table = 2,
    block = 3,
    consoleText = 4,  // for people alone: it goes to no file
    event = 5,
    end = 255,
};

enum class CellType : std::uint8_t {
    aggregate = 0,  // cells up to one of type endOfAggregate, shown as one
    text = 1,
    unsignedNumber = 2,
    signedNumber = 3,
    decimal = 4,
    date = 10,
    time = 11,
    dateAndTime = 12,
    endOfAggregate = 254,
    endOfTable = 255,
};

enum class CellAlignment : std::uint8_t { left = 1, right = 2, centre = 3 };

// What a command ends with when the administrator is to say yes first.
inline constexpr std::uint16_t confirmationWanted = 1;

}  // namespace zar
