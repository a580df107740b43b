// The ids by which providers of snapshots, writers and what they keep are known.
#pragma once

#include <string>
#include <string_view>

#include "platform/guid.h"

namespace zar {

// What has a name has an id: the same one each time.
GUID idOf(std::string_view kind, std::string_view name);

// This machine itself.
inline constexpr GUID systemProvider{
    0xb5946137, 0x7b9f, 0x4925, {0xaf, 0x80, 0x51, 0xab, 0xd6, 0x0b, 0x20, 0xd5}};
// Of who has made a snapshot: SnapshotSet's Snapshot::provider.
GUID providerIdOf(std::string_view maker);

}  // namespace zar
