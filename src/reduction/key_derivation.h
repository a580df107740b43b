// How a password becomes the key of AES-256.
#pragma once

#include "base/rc.h"
#include "base/text/bytes.h"
#include "reduction/digest.h"

namespace zar {

inline constexpr std::size_t longestDerivedPassword = 64;

// SHA-256 once for each round: first of the password, then of the last digest. -1 for a
// password of more than 64 bytes.
Rc utKeyDerivation(ByteView password, unsigned rounds, std::span<std::uint8_t, 32> key);

}  // namespace zar
