// The part of SessionObject that knows which questions are on their way.
#include <algorithm>
#include <utility>

#include "session/conversation/answer_loop.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/transaction_verbs.h"

namespace zar {

void SessionObject::askAhead(const std::function<void()>& questions) {
    if (!isSignedOn() || !takesQuestionsAhead(*this) || begunAhead_ || !ahead_.empty()) return;
    asksAhead_ = true;
    questions();
    asksAhead_ = begunAhead_ = false;
}

// The begin of a transaction waits until it is known whether its question was asked.
Rc SessionObject::findAhead(const VerbView& verb, bool& isOnItsWay) {
    const bool begins = verb.code() == verb::BeginTxn::code;
    if (begins) {
        begunAhead_ = true;
        isOnItsWay = !asksAhead_;
        return {};
    }
    const bool inTransaction = std::exchange(begunAhead_, false);
    const ByteView bytes = verb.bytes();
    if (asksAhead_) {
        ahead_.push_back({inTransaction, {bytes.begin(), bytes.end()}});
        return {};
    }
    std::deque<Question> asked = std::exchange(ahead_, {});
    for (; !asked.empty() && !isOnItsWay; asked.pop_front()) {
        const Question& next = asked.front();
        isOnItsWay = next.inTransaction == inTransaction && std::ranges::equal(next.verb, bytes);
        if (isOnItsWay) continue;
        ReceivedVerb unread;
        if (const Rc rc = next.inTransaction ? cuSkipToEndTxn(*this) : receiveVerb(unread); rc.failed())
            return rc;
    }
    ahead_ = std::move(asked);
    return inTransaction && !isOnItsWay ? cuBeginTxn(*this) : rc::success;
}

}  // namespace zar
