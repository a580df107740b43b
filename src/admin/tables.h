// A table of a command's answer: columns where they fit, a list of names and values where they
// don't, or rows for programs, with commas or tabs.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "admin/answer_stream.h"
#include "admin/cells.h"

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

}  // namespace zar
