// The answers to a query: verbs until the server ends the transaction.
//
//     if (Rc rc = cuPSQry(session, node); rc.failed()) return rc;
//     AnswerLoop answers(session);
//     verb::PSQryResp response;
//     Rc rc;
//     while ((rc = answers.next(response)).ok()) use(response);
//     return rc == rc::finished ? rc::success : rc;
//
// Whoever stops before the end leaves nothing behind: the rest is read away, and
// the next query gets answers of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "base/codes.h"
#include "session/conversation/transaction.h"
#include "session/conversation/verb_party.h"

namespace zar {

// What the client says when the server asks in between whether to go on.
struct ConfirmPolicy {
    ConfirmAnswer answer = ConfirmAnswer::yes;
    bool numbered = false;  // by ConfirmRespNum: queries of backup sets
    // Answers the server's other questions; false for a verb that is none. A failure ends the
    // conversation, for the server would wait.
    std::function<bool(const ReceivedVerb& verb, Rc& result)> otherQuestions = {};
};

class AnswerLoop {
public:
    explicit AnswerLoop(VerbParty& party, ConfirmPolicy confirm = {})
        : party_(party), confirm_(std::move(confirm)) {}
    ~AnswerLoop();
    AnswerLoop(const AnswerLoop&) = delete;
    AnswerLoop& operator=(const AnswerLoop&) = delete;

    // The next answer; it stays readable until the call after it. rc::finished at the
    // end, the server's reason when it aborted: abortReason::noMatch when there is nothing.
    Rc next();
    const ReceivedVerb& verb() const { return verb_; }
    // The only kind of answer that there can be. rc::outOfSequence for another, which ends the conversation.
    template <class Verb>
    Rc next(Verb& answer) {
        if (Rc rc = next(); rc.failed()) return rc;
        return verb_.read(answer).ok() ? rc::success : refuse(Verb::code);
    }
    // The answer at hand is none that belongs here. Answers rc::outOfSequence.
    Rc refuse(std::uint32_t wanted);

    bool ended() const { return ended_; }
    TextRules textRules() const { return party_.textRules(); }
    // A question was answered with something else than yes.
    bool confirmRefused() const { return confirmRefused_; }

private:
    Rc finish(Rc rc);
    Rc confirm();

    VerbParty& party_;
    const ConfirmPolicy confirm_;
    ReceivedVerb verb_;
    bool ended_ = false;
    bool confirmRefused_ = false;
};

// Reads the rest of a transaction away, saying no to every question.
Rc cuSkipToEndTxn(VerbParty& party);

// Ends a restore that the server is sending: refuses what it offers and reads on
// until it has stopped. `reason` stands in the trace.
Rc cuFlushServer(SessionObject& session, std::string_view reason);

}  // namespace zar
