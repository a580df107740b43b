// Reads the meaningful lines of a text file that people write: options files,
// include-exclude lists, file lists. Narrow text and UTF-16 of both byte orders
// read the same.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

#include "base/codes.h"

namespace zar {

class ConfigFile {
public:
    // rc::notFound and the other results of opening and reading a file; rc::limitReached when it has more
    // bytes than somebody else's may have. Lines may end with zeros: a name can hold all but that.
    enum class Ends : bool { lines, linesOrZeros };
    Rc open(std::u16string_view path, Ends ends = Ends::lines,
            std::uint64_t most = std::numeric_limits<std::uint64_t>::max());
    bool hasZeros() const { return end_ == 0; }
    // Its lines come once more.
    void rewind();

    // The next line that is neither blank nor a comment (first character "*" or "#"),
    // with its leading blanks and without its line end; nothing at the end. It
    // stays good until the next call.
    std::optional<std::u16string_view> nextLine();
    // The next line whatever it holds, without its end.
    std::optional<std::u16string_view> nextLineAsItIs();
    // The number of the line that came last, from 1, skipped lines counted.
    std::uint32_t lineNumber() const { return lineNumber_; }

private:
    bool convertMore();

    char end_ = '\n';
    std::string bytes_;  // not converted yet from this place on
    std::size_t bytesAt_ = 0;
    std::u16string text_;  // some whole lines, not read yet from this place on
    std::size_t position_ = 0;
    std::uint32_t lineNumber_ = 0;
};

}  // namespace zar
