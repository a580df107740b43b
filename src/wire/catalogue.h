// The names of all verbs of the protocol, also of those that this engine never
// speaks: a trace names what it sees.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

// "Unknown" for a code that no verb has.
std::string_view trVerbName(std::uint32_t code);

}  // namespace zar
