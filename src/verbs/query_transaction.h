// A question that the server answers with any number of verbs. It stands in a transaction,
// which the server ends with the answers: see session/conversation/answer_loop.h.
#pragma once

#include <utility>

#include "session/codes.h"
#include "session/conversation/transaction.h"
#include "session/conversation/verb_party.h"

namespace zar {

// A question that can't travel is found out before anything was sent.
Rc sendQuery(VerbParty& party, const auto& verb, Unicode unicode = Unicode::no) {
    BufferLease buffer = party.getBuffer();
    if (!buffer) return rc::commEnded;
    if (Rc rc = writeVerb(verb, buffer.room(), party.textRules().with(unicode)); rc.failed()) return rc;
    if (Rc rc = cuBeginTxn(party); rc.failed()) return rc;
    return party.sendVerb(std::move(buffer));
}

}  // namespace zar
