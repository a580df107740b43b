// Patterns of queries, against names as they are stored: the bytes that the wire
// brought. 0x18 stands for any number of characters, delimiters included, and
// 0x19 for one; everything else is a letter.
#pragma once

#include <vector>

#include "base/text/bytes.h"

namespace zar {

class NamePattern {
public:
    explicit NamePattern(ByteView pattern);

    // Without wildcards a name is the pattern, byte for byte, or it is another one.
    bool isExact() const { return exact_; }
    // What every match begins with; of an exact pattern all of it.
    ByteView prefix() const { return {bytes_.data(), prefix_}; }
    bool matchesAll() const { return !exact_ && text_ == 1 && prefix_ == 0 && bytes_[0] == anyNumber; }

    // Takes time in proportion to both lengths at worst.
    bool matches(ByteView name) const;

    static constexpr std::uint8_t anyNumber = 0x18, anyOne = 0x19;

private:
    std::vector<std::uint8_t> bytes_;
    std::size_t text_;  // length without the Unicode marker
    std::size_t prefix_;
    bool exact_;
};

}  // namespace zar
