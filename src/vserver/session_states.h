// One end of a connection that knows how far its conversation has come. What is called out of turn never
// reaches the connection: it is reported once, and from then on everything answers rc::outOfSequence until
// the session begins anew.
//
//                  sessInit            sessOpen, or sessSetOpened and a sign-on
//     sUninit  ------------->  sInit  ------------------------------>  sOpened, sSignedOn
//              <-------------         <------------------------------
//                  sessTerm                       sessClose
//
// A session belongs to one thread; only sessAbort may come from any other.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/rc.h"
#include "session/session.h"  // SessState
#include "session/transport/comm_object.h"

namespace zar {

class QzfcSession : public VerbParty {
public:
    // The connection must outlive the session.
    explicit QzfcSession(CommObject& line) : line_(line) {}
    QzfcSession(const QzfcSession&) = delete;
    QzfcSession& operator=(const QzfcSession&) = delete;

    Rc sessInit();
    Rc sessTerm();
    Rc sessOpen(const CommInfo& info);
    // For a connection that the other end has opened.
    void sessSetOpened() { state_ = SessState::sOpened; }
    Rc sessClose();
    // Ends what the session waits for. It still has to be closed.
    Rc sessAbort();

    // Once the connection has failed these answer -1 at once, until the next sessOpen.
    // A verb that makes no sense ends the conversation.
    Rc sendVerb(BufferLease verb) override;
    Rc receiveVerb(ReceivedVerb& verb) override;
    Rc flushVerbs() override;
    BufferLease getBuffer() override { return line_.getBuffer(); }
    TextRules textRules() const override { return line_.textRules(); }
    void breakOff() override { (void)sessAbort(); }

    SessState state() const { return state_; }
    bool sessIsSignedOn() const { return state_ == SessState::sSignedOn; }
    bool broken() const { return broken_; }
    CommObject& line() { return line_; }

protected:
    ~QzfcSession() = default;

private:
    enum class Operation : std::uint8_t;

    Rc enter(Operation operation, SessState& next);
    void moveTo(Operation operation, SessState next);
    Rc transfer(Operation operation, const char* what, auto&& work);
    Rc note(Rc rc);

    CommObject& line_;
    std::atomic<SessState> state_{SessState::sUninit};
    std::atomic<bool> broken_{false};
};

}  // namespace zar
