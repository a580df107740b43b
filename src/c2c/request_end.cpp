#include "c2c/request_end.h"

#include "base/codes.h"

namespace zar {

Rc endRequest(CommObject& line, Rc result, int exitStatus) {
    verb::DiEndTxn end;
    end.vote = result.ok() ? Vote::commit : Vote::abort;
    end.reason = static_cast<std::uint16_t>(result.number());
    end.errorCode = static_cast<std::uint32_t>(exitStatus);
    if (const Rc rc = send(line, end); rc.failed()) return rc;
    return line.flushVerbs();
}

Rc resultOf(const verb::DiEndTxn& end) {
    const Rc reason(static_cast<std::int16_t>(end.reason));
    return reason.ok() && end.vote == Vote::abort ? rc::abortedByUser : reason;
}

}  // namespace zar
