// How a request between clients ends: with the agent's vote, a reason, and an exit status such as
// programs have; the agent may add a sentence for people.
#pragma once

#include <string_view>

#include "base/codes.h"
#include "base/rc.h"
#include "session/transport/comm_object.h"
#include "wire/client_contact_verbs.h"

namespace zar {

inline Rc endRequest(CommObject& line, Rc result, int exitStatus = 0, std::string_view errorMsg = {}) {
    verb::DiEndTxn end;
    end.vote = result.ok() ? Vote::commit : Vote::abort;
    end.reason = static_cast<std::uint16_t>(result.number());
    end.errorCode = static_cast<std::uint32_t>(exitStatus);
    end.errorMsg = errorMsg;
    if (const Rc rc = send(line, end); rc.failed()) return rc;
    return line.flushVerbs();
}

// An abort is a failure, also one that tells no reason.
inline Rc resultOf(const verb::DiEndTxn& end) {
    const Rc reason(static_cast<std::int16_t>(end.reason));
    return reason.ok() && end.vote == Vote::abort ? rc::abortedByUser : reason;
}

}  // namespace zar
