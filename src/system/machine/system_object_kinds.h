// System objects by their kind (systemObject): the code under which the server keeps
// them, how people call them, and the order in which they are processed.
#pragma once

#include <cstdint>
#include <string>

namespace zar {

// "System Object" for an unknown kind.
std::u16string clmGetSysObjName(std::uint32_t kind);

// 13 for an unknown kind; 0 for the code of no system object.
std::uint8_t clmSysObjTypeToCode(std::uint32_t kind);
std::uint32_t clmSysObjCodeToType(std::uint8_t code);

// Takes the next kind out of a set of them; 0 when there is none left.
std::uint32_t clmNextSysObjType(std::uint32_t& kinds);

}  // namespace zar
