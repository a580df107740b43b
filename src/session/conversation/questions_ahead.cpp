// The part of SessionObject that knows which questions are on their way.
#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "session/codes.h"
#include "session/conversation/answer_loop.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/transport/comm_object.h"
#include "wire/transaction_verbs.h"

namespace zar {
namespace {

bool endsTransaction(const VerbView& verb) {
    return verb.is<verb::EndTxn>() || verb.is<verb::EndTxnEnhanced>();
}

// To what the server asks while it answers.
bool isReply(const VerbView& verb) {
    return verb.is<verb::ConfirmResp>() || verb.is<verb::ConfirmRespNum>() ||
           verb.is<verb::MediaMountResp>() || verb.is<verb::EndTxnResp>();
}

}  // namespace

void SessionObject::askAhead(const std::function<void()>& questions) {
    const bool isInOrder = std::ranges::all_of(
        ahead_, [](const Question& asked) { return asked.state == Question::State::waits; });
    if (!isSignedOn() || !takesQuestionsAhead(*this) || asksAhead_ || begunAhead_ || !isInOrder) return;
    asksAhead_ = true;
    questions();
    asksAhead_ = begunAhead_ = false;
}

// The begin of a transaction waits until it is known whether its question was asked.
Rc SessionObject::findAhead(const VerbView& verb, bool& isOnItsWay) {
    using enum Question::State;
    if (isReply(verb)) return {};
    isOnItsWay = verb.is<verb::BeginTxn>();
    if (isOnItsWay) {
        begunAhead_ = true;
        return {};
    }
    const bool inTransaction = std::exchange(begunAhead_, false);
    if (asksAhead_) return addAhead(verb, inTransaction, isOnItsWay);
    const auto found = std::ranges::find_if(ahead_, [&](const Question& asked) {
        return asked.state == waits && asked.isThis(verb, inTransaction);
    });
    for (auto passed = ahead_.begin(); passed != found; ++passed)
        if (passed->state == waits) passed->state = unwanted;
    isOnItsWay = found != ahead_.end();
    if (isOnItsWay) {
        found->state = isAsked;
        return {};
    }
    // A server whose answers nobody takes reads nothing more.
    if (const Rc rc = readUnwanted(); rc.failed()) return rc;
    return inTransaction ? sendBegin() : rc::success;
}

Rc SessionObject::addAhead(const VerbView& verb, bool inTransaction, bool& isOnItsWay) {
    constexpr std::size_t most = 16 << 10;  // all must find room on the way
    std::size_t size = verb.size();
    for (const Question& asked : ahead_) {
        size += asked.verb.size();
        isOnItsWay |= asked.isThis(verb, inTransaction);
    }
    isOnItsWay |= size > most;
    if (isOnItsWay) return {};
    const ByteView bytes = verb.bytes();
    ahead_.push_back({inTransaction, {bytes.begin(), bytes.end()}});
    return inTransaction ? sendBegin() : rc::success;
}

Rc SessionObject::sendBegin() {
    BufferLease begin = connection_.getBuffer();
    if (!begin) return rc::commEnded;
    Rc rc = writeVerb(verb::BeginTxn(), begin.room());
    if (rc.ok()) rc = connection_.sendVerb(std::move(begin));
    return rc.ok() ? rc : fail(rc);
}

// As far as their answers come next.
Rc SessionObject::readUnwanted() {
    std::deque<Question> asked = std::exchange(ahead_, {});
    Rc rc;
    for (; rc.ok() && !asked.empty() && asked.front().state == Question::State::unwanted; asked.pop_front()) {
        ReceivedVerb unread;
        rc = asked.front().inTransaction ? cuSkipToEndTxn(*this) : receiveVerb(unread);
    }
    if (rc.ok()) ahead_ = std::move(asked);
    return rc;
}

void SessionObject::noteAnswer(const VerbView& verb) {
    const Question& asked = ahead_.front();
    if (asked.state == Question::State::isAsked && (!asked.inTransaction || endsTransaction(verb)))
        ahead_.pop_front();
}

}  // namespace zar
