// The dates that a server keeps are those of its own clock, which may stand in another time zone.
#pragma once

#include <chrono>

#include "base/text/ds_date.h"
#include "session/conversation/verb_party.h"

namespace zar {

class ServerClock {
public:
    // Asks. A server that doesn't tell is taken to be in our time zone.
    explicit ServerClock(VerbParty& server);

    dsDate toOurs(const dsDate& theirs) const { return moved(theirs, -ahead_); }
    // As the two clocks go, right or wrong: for comparing with what happened here.
    dsDate toOurClock(const dsDate& theirs) const { return moved(theirs, -difference_); }
    dsDate toTheirClock(const dsDate& ours) const { return moved(ours, difference_); }
    dsDate toTheirs(const dsDate& ours) const { return moved(ours, ahead_); }

private:
    static dsDate moved(const dsDate& date, std::chrono::seconds by);

    std::chrono::seconds difference_{0}, ahead_{0};
};

}  // namespace zar
