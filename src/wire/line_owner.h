// How two clients that speak with each other over a line of their own show who they are, at the server that
// both use: one tells it that the line is its node's, the other asks whose it is. To the server these are two
// more kinds of ProxyNodeQry, with the line's mark in place of a node's name. An older one knows nobody of
// that name.
#pragma once

#include <cstdint>

namespace zar::lineOwner {

inline constexpr std::uint8_t isMine = 101, isWhose = 102;

}  // namespace zar::lineOwner
