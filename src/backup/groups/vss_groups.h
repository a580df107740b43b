// What backups of shadow copies need of groups and snapshots beside the groups themselves.
#pragma once

#include <array>
#include <cstdint>

#include "base/rc.h"
#include "object/attributes.h"

namespace zar {

// The first byte says that a leader's attributes are these, and not those of a file.
using VssGroupInfo = std::array<std::uint8_t, 32>;
Rc vssGroupInitializeAttribs(attrib_t& leader, const VssGroupInfo* info);

// Snapshots of such a provider stay on the machine, as backups.
bool snapIsPersistentProviderType(std::uint32_t type);

}  // namespace zar
