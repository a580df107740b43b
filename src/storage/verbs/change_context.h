// What every change at the server knows: who makes it, and why it may be refused.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "storage/object_store.h"
#include "storage/settings/storage_settings.h"
#include "vserver/server_sign_on.h"
#include "wire/codes.h"

namespace zar {

namespace abortReason {
// For a failure of the server itself; 0 for none.
std::uint16_t of(Rc rc);
// The same where somebody names what need not be there.
inline std::uint16_t ofSearch(Rc rc) {
    return rc == rc::notFound ? noMatch : of(rc);
}
}  // namespace abortReason

// Who changes something, and by which rules.
struct ChangeContext {
    ObjectStore& store;
    const StorageSettings& settings;
    const ServerSession& session;
    const std::int64_t& node;   // whose objects change; the session may change it
    const std::int64_t& agent;  // whose password the session knows
    OpenSessions::Place* place = nullptr;
};

}  // namespace zar
