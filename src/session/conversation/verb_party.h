// Speaking in verbs, for both ends of a connection. A client's session, a
// server's session and the bare connection are VerbParties; what is written
// against this header works with all of them, and with a test's own.
//
//     verb::BackDel del;
//     del.hl = hl;
//     if (Rc rc = send(session, del, Unicode::yes); rc.failed()) return rc;
//
//     Received<verb::EndTxn> end;
//     if (Rc rc = receive(session, end); rc.failed()) return rc;
//     if (end->vote == Vote::abort) ...
//
//     ReceivedVerb verb;  // one of several
//     if (Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
//     if (verb.is<verb::EndTxn>()) ...
//
// Sent verbs may wait on this side until somebody flushes or receives.
#pragma once

#include <cstdint>

#include "session/codes.h"
#include "session/conversation/buffer_lease.h"
#include "wire/names.h"
#include "wire/verb_writer.h"

namespace zar {

class VerbParty {
public:
    // A buffer to build a verb in; empty when the connection has ended.
    virtual BufferLease getBuffer() = 0;
    // Sends the verb at the buffer's start; its header says how long it is.
    virtual Rc sendVerb(BufferLease verb) = 0;
    virtual Rc flushVerbs() = 0;
    virtual Rc receiveVerb(ReceivedVerb& verb) = 0;
    // How names travel here. Senders choose Unicode for each file space.
    virtual TextRules textRules() const = 0;
    // Ends the conversation: both ends no longer agree on where they are.
    virtual void breakOff() = 0;

protected:
    ~VerbParty() = default;
};

// rc::nameTooLong and rc::invalidParameter when a text of the verb cannot travel, rc::commEnded without a
// buffer; nothing was sent then.
Rc send(VerbParty& party, const auto& verb, Unicode unicode = Unicode::no) {
    BufferLease buffer = party.getBuffer();
    if (!buffer) return rc::commEnded;
    if (Rc rc = writeVerb(verb, buffer.room(), party.textRules().with(unicode)); rc.failed()) return rc;
    return party.sendVerb(std::move(buffer));
}

// The one verb that may come now, with the buffer that its texts lie in.
template <class Verb>
class Received {
public:
    const Verb& operator*() const { return fields_; }
    const Verb* operator->() const { return &fields_; }

private:
    template <class V>
    friend Rc receive(VerbParty& party, Received<V>& verb);

    ReceivedVerb verb_;
    Verb fields_;
};

// Writes the line about a verb that does not belong here, and breaks off. Answers rc::outOfSequence.
Rc refuseVerb(VerbParty& party, const ReceivedVerb& verb, std::uint32_t wanted);

// Any other verb, or a damaged one, gives rc::outOfSequence and ends the conversation.
template <class Verb>
Rc receive(VerbParty& party, Received<Verb>& verb) {
    verb.fields_ = Verb();  // its texts lay in the old buffer
    if (Rc rc = party.receiveVerb(verb.verb_); rc.failed()) return rc;
    if (verb.verb_.read(verb.fields_).failed()) return refuseVerb(party, verb.verb_, Verb::code);
    return {};
}

// A question and its answer.
template <class Question, class Answer>
Rc ask(VerbParty& party, const Question& question, Received<Answer>& answer) {
    if (Rc rc = send(party, question); rc.failed()) return rc;
    return receive(party, answer);
}

}  // namespace zar
