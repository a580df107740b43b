// Who sees each verb of a session before it is served, and may see to it that it is not.
#pragma once

#include <cstdint>
#include <functional>

#include "session/conversation/verb_party.h"

namespace zar {

enum class Intervention {
    none,
    dropLine,    // the connection ends, and the verb is not served
    loseAnswer,  // the transaction is committed, and the connection ends instead of an answer
    fail,        // the transaction fails with `reason`, as if the server had found a fault
};
using VerbWatch = std::function<Intervention(const ReceivedVerb& verb, std::uint16_t& reason)>;

}  // namespace zar
