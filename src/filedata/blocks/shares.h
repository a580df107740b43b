// How the top of a file space is offered to others in the network. This machine's own shares are values of
// the registry, kept as they are; those of a server are asked from it. Most file spaces are no share.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/network/network.h"

namespace zar {

struct LocalShare {
    std::u16string machine, name;
    std::uint32_t type = 0;  // of the registry's value
    std::vector<std::uint8_t> definition;
};
std::optional<LocalShare> GetFileShareInfo(const fileSpec_t& spec);
// A failure is told in the error log: the files count, not who may see them from afar.
void SetFileShareInfo(const LocalShare& share);

std::optional<Share> NTShareGetDirLevelShareInfo(const fileSpec_t& spec);
// Its texts and its protection, as they stand in its block. Empty when it has no sound protection.
std::vector<std::uint8_t> GetDirLevelShareBuffer(const std::u16string& server, const Share& share);

// What the record of the top of a file space says of all this.
void readShareFacts(const fileSpec_t& spec, depAttrib_t& dep);
inline constexpr std::uint32_t serversShare = 0xFFFFFFFF;  // as the lengths of both names

}  // namespace zar
