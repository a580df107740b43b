// A table of a command's answer: columns where they fit, a list of names and values where they
// don't, or rows for programs, with commas or tabs.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "admin/answer_stream.h"
#include "wire/command_answer.h"

namespace zar {

class AnswerTable {
public:
    struct Layout {
        std::size_t width = 80;  // of a line
        admState::Display display = admState::Display::byWidth;
        char delimiter = ' ';  // or ',' or a tab: no cell is cut then, and nothing stands above
        bool dataOnly = false;
    };
    // Takes lines, each with its end.
    using Write = std::function<void(const std::string& line)>;

    AnswerTable(AnswerStream& stream, Layout layout, Write write)
        : stream_(stream), layout_(layout), write_(std::move(write)) {}

    // All of it, to the end of the table or of the stream.
    void print();

private:
    struct Column {
        std::size_t width = 0;
        CellAlignment alignment{};
        std::string heading;
    };

    bool readHead();
    void chooseLayout();
    void printHead();
    void printCells(const std::vector<std::string>& cells, bool isHead);
    void printList(const std::vector<std::string>& cells);
    void printDelimited(const std::vector<std::string>& cells);
    void end(std::string& line);

    AnswerStream& stream_;
    const Layout layout_;
    const Write write_;
    std::string title_;
    std::vector<Column> columns_;
    std::size_t gap_ = 0, longestHeading_ = 0;
    bool isList_ = false;
};

// --- The values of its cells, as people read them ---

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
