// The values of a table's cells as people read them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "admin/answer_stream.h"
#include "wire/command_answer.h"

namespace zar {

struct CellHeader {
    CellType type{};
    std::uint8_t decimals = 0;
    std::uint16_t length = 0;

    static CellHeader read(AnswerStream& stream);
};

// The text of the value that follows the header, in which "~" still ends lines. A value that its
// type can't have is empty.
std::string admFormatField(AnswerStream& stream, const CellHeader& header);

// A decimal number rounded to so many places, half away from zero, with separators.
std::string admFormatDecimal(std::string_view number, unsigned decimals);

// Filled up with blanks to the width.
std::string admAlignField(std::string_view text, std::size_t width, CellAlignment alignment);

}  // namespace zar
