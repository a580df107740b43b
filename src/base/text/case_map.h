// Servers keep names in upper case. A case map is the small record that goes
// with such a name and gives it its own case back.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

// Bits from the lowest of the first byte on. The first two tell the mode: 0 the
// name was in upper case, 2 it was in lower case, 1 one bit for each letter
// follows, 1 for a lower-case one. A small sigma takes a second bit, 1 for the
// form at the end of a word.
using CaseMap = std::vector<std::uint8_t>;

// Turns the name to upper case; letters that would not come back stay as they are.
CaseMap UpperCase(std::u16string& name);

// Maps before version 8 have no second bit for a sigma.
void utConvertNameCase(std::u16string& name, ByteView map, std::uint32_t mapVersion);

}  // namespace zar
