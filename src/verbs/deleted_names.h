// Names that hold "*" or "?" as letters, and were deleted at the server. Typed again, on whatever machine,
// they stay names for a while, and take no neighbours that they would fit as patterns.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

class SessionObject;
struct fileSpec_t;

// What a server remembers of one, which does not tell the name; 0 of names without such letters.
std::int64_t markOfDeleted(std::u16string_view path);
// Not so at a server that can't tell.
bool wasDeletedAsName(SessionObject& session, const fileSpec_t& name, std::u16string_view node);

}  // namespace zar
