// What every change at the server knows: who makes it, and why it may be refused.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "storage/object_store.h"
#include "storage/settings/storage_settings.h"
#include "vserver/server_sign_on.h"

namespace zar {

// Why the server votes abort. Clients decide by it what becomes of each object.
namespace abortReason {
inline constexpr std::uint16_t system = 1, noMatch = 2, byClient = 3, noSuchObject = 4, passwordRefused = 6,
                               tooLarge = 10, noSpace = 11, notServed = 14, fileSpaceExists = 19,
                               duplicateObject = 32, noSuchBase = 44, held = 49, inUse = 50,
                               damagedData = 236, pieceMissing = 254;
// For a failure of the server itself.
std::uint16_t of(Rc rc);
}  // namespace abortReason

// Who changes something, and by which rules.
struct ChangeContext {
    ObjectStore& store;
    const StorageSettings& settings;
    const ServerSession& session;
    const std::int64_t& node;   // whose objects change; the session may change it
    const std::int64_t& agent;  // whose password the session knows
};

}  // namespace zar
