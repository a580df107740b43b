// System state and system objects have file spaces of their own. These form and know
// their names.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "object/file_spec.h"

namespace zar {

// Kinds of system objects; the numbers are fileSpec_t::objType.
namespace systemObject {
inline constexpr std::uint32_t rsm = 0x80;
inline constexpr std::uint32_t clusterDb = 0x100;
inline constexpr std::uint32_t activeDirectory = 0x200;
inline constexpr std::uint32_t asr = 0x800;
inline constexpr std::uint32_t frs = 0x1000;
inline constexpr std::uint32_t sysvol = 0x2000;
inline constexpr std::uint32_t sysFiles = 0x4000;
inline constexpr std::uint32_t comPlusDb = 0x8000;
inline constexpr std::uint32_t certServerDb = 0x10000;
inline constexpr std::uint32_t registry = 0x20000;
inline constexpr std::uint32_t eventLog = 0x40000;
inline constexpr std::uint32_t wmi = 0x200000;
inline constexpr std::uint32_t group = 0x4000000;  // shadow-copy and group objects
inline constexpr std::uint32_t all = 0x80000000;
}  // namespace systemObject

// "PC1\SystemState\NULL\System State\SystemState"
std::u16string psGetSystemStateFsName();
bool psIsSystemStateFsName(std::u16string_view name);   // of any machine, or of a system object
bool psIsLocalSystemStateFs(std::u16string_view name);  // whatever machine stands in front

// The kind of a path such as "\REGISTRY"; 0 for any other.
std::uint32_t psGetSystemObjectType(std::u16string_view hl);
void psSetSystemObjectLl(fileSpec_t& spec, std::uint32_t kind);

// Makes the record the one that leads the group of a kind's objects. False for a kind
// without a leader.
bool psSetGroupLeader(fileSpec_t& spec, std::uint32_t kind);

}  // namespace zar
