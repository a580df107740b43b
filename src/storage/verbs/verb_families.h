// The verbs that this server serves. Each family has its tables in the file that answers it:
// one of verbs that are answered at once, one of changes, which are kept until their
// transaction ends and carried out then.
//
//     constexpr ChangeRow changes[] = {
//         {verb::BackIns::code, Data::follows, changeBy<insert>},
//         {verb::BackDel::code, Data::none, changeBy<expire>},
//     };
//     const VerbFamily backupVerbs{.changes = changes};
//
// A new family also gets its line in verb_families.cpp.
#pragma once

#include <cstdint>
#include <span>

#include "base/rc.h"
#include "session/conversation/buffer_lease.h"
#include "wire/verb_reader.h"

namespace zar {

class ChangeRun;
class ClientSession;

enum class When : std::uint8_t {
    always,
    inTransaction,
    registering,    // also while a new node has no name yet, in a transaction
    administering,  // by who has signed on as an administrator, and can do nothing else
};

struct AnswerRow {
    std::uint32_t code;
    When when;
    // A failure ends the conversation.
    Rc (*handler)(ClientSession& session, const ReceivedVerb& verb);
};

struct Change {
    bool (*isSound)(const VerbView& verb);  // whether each of its fields lies inside it
    // 0, or the reason why the transaction can't be committed.
    std::uint16_t (*carryOut)(ChangeRun& run, const VerbView& verb);
};

enum class Data : std::uint8_t { none, follows, goes };  // of the object, with the verb

struct ChangeRow {
    std::uint32_t code;
    Data data;
    Change change;
    When when = When::inTransaction;
};

struct VerbFamily {
    std::span<const AnswerRow> answers{};
    std::span<const ChangeRow> changes{};
};

// A change by a function that takes the verb as it was read:
//     std::uint16_t expire(ChangeRun& run, const verb::BackDel& verb);
template <class Verb>
Verb verbOf(std::uint16_t (*)(ChangeRun&, const Verb&));
template <auto apply>
inline constexpr Change changeBy = {
    [](const VerbView& view) { return readVerb<decltype(verbOf(apply))>(view).has_value(); },
    [](ChangeRun& run, const VerbView& view) {
        decltype(verbOf(apply)) verb;
        (void)readVerb(view, verb);  // it was found sound when it came
        return apply(run, verb);
    },
};

// The same for an answer:
//     Rc archives(ClientSession& session, const verb::ArchQry& question);
template <class Verb>
Verb verbOf(Rc (*)(ClientSession&, const Verb&));
template <auto answer>
constexpr AnswerRow answerBy(When when) {
    using Verb = decltype(verbOf(answer));
    return {Verb::code, when, [](ClientSession& session, const ReceivedVerb& received) {
                Verb verb;
                const Rc rc = received.read(verb);
                return rc.ok() ? answer(session, verb) : rc;
            }};
}
// One of the two, or neither for a verb that this server does not serve.
struct ServedVerb {
    const AnswerRow* answer = nullptr;
    const ChangeRow* change = nullptr;
};
ServedVerb findServedVerb(std::uint32_t code);

}  // namespace zar
