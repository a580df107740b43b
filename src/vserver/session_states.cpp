#include "vserver/session_states.h"

#include <utility>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "session/codes.h"

namespace zar {
namespace {

constexpr const char* stateNames[] = {"sUninit", "sInit", "sOpened", "sSignedOn", "sTRANSERR"};

const char* nameOf(SessState state) {
    return stateNames[static_cast<std::size_t>(state)];
}

// The state that an operation leads to, by the one that it is called in.
struct OperationRow {
    const char* name;
    SessState next[5];
};
constexpr SessState never = sTRANSERR;

// clang-format off
constexpr OperationRow operations[] = {
    //               sUninit  sInit    sOpened    sSignedOn  sTRANSERR
    {"sessInit",    {sInit,   never,   never,     never,     sInit}},
    {"sessTerm",    {sUninit, sUninit, never,     never,     never}},
    {"sessOpen",    {never,   sOpened, never,     never,     never}},
    {"sessClose",   {sUninit, sInit,   sInit,     sInit,     never}},
    {"sessSend",    {never,   sInit,   sOpened,   sSignedOn, never}},
    {"sessGetData", {never,   sInit,   sOpened,   sSignedOn, never}},
    {"sessFlush",   {never,   sInit,   sOpened,   sSignedOn, never}},
    {"sessAbort",   {sUninit, sInit,   sOpened,   sSignedOn, never}},
};
// clang-format on

}  // namespace

// In the order of the rows.
enum class QzfcSession::Operation : std::uint8_t { init, term, open, close, send, receive, flush, abort };

Rc QzfcSession::enter(Operation operation, SessState& next) {
    const OperationRow& row = operations[static_cast<std::size_t>(operation)];
    const SessState state = state_;
    next = row.next[static_cast<std::size_t>(state)];
    if (next != sTRANSERR) return {};
    if (state != sTRANSERR) {
        (void)errorLogWrite(
            formatNarrow("%s: Session state transition error, sessState: %s.\n", row.name, nameOf(state)));
        (void)errorLogWrite(formatNarrow("%s(%p): Transitioning: %s state ===> %s state.\n", row.name, this,
                                         nameOf(state), nameOf(sTRANSERR)));
        state_ = sTRANSERR;
    }
    return rc::outOfSequence;
}

void QzfcSession::moveTo(Operation operation, SessState next) {
    const SessState before = state_.exchange(next);
    ZAR_TRACE(TR_SESSION, "%s(%p): Transitioning: %s state ===> %s state.\n",
              operations[static_cast<std::size_t>(operation)].name, this, nameOf(before), nameOf(next));
}

Rc QzfcSession::note(Rc rc) {
    if (rc.number() <= rc::connectionClosed.number()) broken_ = true;
    return rc;
}

Rc QzfcSession::sessInit() {
    SessState next;
    if (const Rc rc = enter(Operation::init, next); rc.failed()) return rc;
    moveTo(Operation::init, next);
    return {};
}

Rc QzfcSession::sessTerm() {
    SessState next;
    if (const Rc rc = enter(Operation::term, next); rc.failed()) return rc;
    moveTo(Operation::term, next);
    return {};
}

Rc QzfcSession::sessOpen(const CommInfo& info) {
    SessState next;
    if (const Rc rc = enter(Operation::open, next); rc.failed()) return rc;
    broken_ = false;
    if (const Rc rc = line_.open(info); rc.failed()) {
        ZAR_TRACE(TR_SESSION, "Error %d opening session\n", rc);
        broken_ = true;
        return rc;
    }
    moveTo(Operation::open, next);
    moveTo(Operation::open, sSignedOn);
    return {};
}

Rc QzfcSession::sessClose() {
    SessState next;
    if (const Rc rc = enter(Operation::close, next); rc.failed()) return rc;
    Rc rc;
    if (const SessState state = state_; state == sOpened || state == sSignedOn) {
        if (!broken_) (void)flushVerbs();
        rc = note(line_.close());
        if (rc.failed()) (void)errorLogWrite(formatNarrow("Error %d closing session\n", rc));
    }
    moveTo(Operation::close, next);
    return rc;
}

Rc QzfcSession::sessAbort() {
    SessState next;
    if (const Rc rc = enter(Operation::abort, next); rc.failed()) return rc;
    broken_ = true;
    line_.abort();
    return {};
}

Rc QzfcSession::transfer(Operation operation, const char* what, auto&& work) {
    if (broken_) return rc::refused;
    SessState next;
    if (const Rc rc = enter(operation, next); rc.failed()) return rc;
    const Rc rc = note(work());
    if (rc.failed()) ZAR_TRACE(TR_SESSION, "Error %d %s\n", rc, what);
    return rc;
}

Rc QzfcSession::sendVerb(BufferLease verb) {
    return transfer(Operation::send, "sending request", [&] { return line_.sendVerb(std::move(verb)); });
}

Rc QzfcSession::receiveVerb(ReceivedVerb& verb) {
    const Rc rc = transfer(Operation::receive, "receiving request", [&] { return line_.receiveVerb(verb); });
    if (rc == rc::outOfSequence) (void)sessAbort();
    return rc;
}

Rc QzfcSession::flushVerbs() {
    return transfer(Operation::flush, "flushing response", [&] { return line_.flushVerbs(); });
}

}  // namespace zar
