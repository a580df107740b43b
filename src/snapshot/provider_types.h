// Who has made a snapshot, as local versions remember it and plug-ins know it.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

// The ids that the makers' providers are registered by.
inline constexpr std::u16string_view okvProviderId = u"{b4f217ac-9841-8940-b72e-6e6d3eea7d76}";
inline constexpr std::u16string_view zylProviderId = u"{1a8c3406-6a5d-4d82-b8ad-6810c96f69f5}";

namespace snapshotBy {
inline constexpr std::uint8_t unknown = 0;
inline constexpr std::uint8_t machine = 3;                                 // by its own means
inline constexpr std::uint8_t virtualizer = 7, diskSystem = 10, zyl = 12;  // storage systems
inline constexpr std::uint8_t filerDisks = 8, filer = 11;
}  // namespace snapshotBy

// The type of the provider with an id, "{...}", that has taken a volume. Those that we don't know may stand
// in "vssprovider.txt" in the root of the system's drive, as lines like "10={...}".
std::uint8_t vssGetSnapProviderType(std::u16string_view volume, std::u16string_view providerId);

}  // namespace zar
