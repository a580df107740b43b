// What the compressor makes of zeros, only smaller, and without a look at them: once its table is full, it
// stays, and each code stands for 4 KB.
#pragma once

#include <cstdint>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

// The stream (lzw.h) of some bytes and so many zeros behind them.
std::vector<std::uint8_t> packZeros(ByteView inFront, std::uint64_t zeros);

}  // namespace zar
