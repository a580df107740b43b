// Between two data verbs of a long transaction the server is asked whether all is
// well, so that neither side takes the other for dead. One for each consumer.
#pragma once

#include <chrono>
#include <cstdint>

#include "base/rc.h"

namespace zar {

class SessionObject;

class dsConfirmSettings {
public:
    // Its intervals follow from the server's time-out.
    explicit dsConfirmSettings(SessionObject& session);

    // A server transaction begins.
    void startTransaction();
    // Sends a Confirm when it is time for one.
    Rc confirmWhenDue(SessionObject& session);

    std::uint32_t txnCount() const { return txnCount_; }  // in this transaction

private:
    using Clock = std::chrono::steady_clock;

    std::chrono::seconds interval_{45}, firstInterval_{1};
    Clock::time_point due_;
    bool confirmedOnce_ = false;
    std::uint32_t txnCount_ = 0;
};

}  // namespace zar
