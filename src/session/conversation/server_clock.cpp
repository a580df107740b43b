#include "session/conversation/server_clock.h"

#include "base/text/dates.h"
#include "session/conversation/server_questions.h"

namespace zar {

ServerClock::ServerClock(VerbParty& server) {
    using Quarters = std::chrono::duration<std::int64_t, std::ratio<900>>;
    ServerTime time;
    // Taken before the question: however long the answer is on its way, no date becomes later here than
    // it is, and whoever asks what has happened since misses nothing.
    const std::int64_t asked = dateToTime(dateGetCurrent());
    if (cuGetServerTime(server, time).failed()) return;
    difference_ = std::chrono::seconds(dateToTime(time.local) - asked);
    // Time zones lie quarters of an hour apart. What is less is a clock that is wrong, or the way
    // of the answer, and would make the same date look different each time.
    ahead_ = std::chrono::round<Quarters>(difference_);
}

dsDate ServerClock::moved(const dsDate& date, std::chrono::seconds by) {
    const bool isMoment = !date.isZero() && date != neverDate;
    return isMoment && by.count() != 0 ? dateFromTime(dateToTime(date) + by.count()) : date;
}

}  // namespace zar
