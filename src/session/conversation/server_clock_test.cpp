#include "session/conversation/server_clock.h"

#include <gtest/gtest.h>

#include "base/text/dates.h"
#include "session/session_check.h"
#include "session/test_peer.h"

namespace zar {
namespace {

std::int64_t now() {
    return dateToTime(dateGetCurrent());
}

TEST(ServerClock, turnsDatesOfOtherTimeZonesIntoOurs) {
    constexpr dsDate evening{2026, 12, 24, 20, 0, 5}, later{2026, 12, 25, 1, 30, 5};
    constexpr std::int64_t zones = 5 * 3600 + 1800;
    struct {
        std::int64_t ahead;
        dsDate ours, theirs;
    } const cases[] = {{0, evening, evening},       {-100, later, later},  // a clock that is slow
                       {zones + 3, evening, later}, {-zones - 3, later, evening},
                       {zones, dsDate(), dsDate()}, {zones, neverDate, neverDate}};
    TestProcess process;
    TestPeer peer;
    std::int64_t ahead = 0, answered = 0;
    peer.on<verb::TimeQry>([&](TestPeer::Client& client, const ReceivedVerb&) {
        verb::TimeQryResp answer;
        answered = now();
        answer.serverDate = dateFromTime(answered + ahead);
        return send(client.connection, answer);
    });
    const std::shared_ptr<SessionObject> session = peer.session();
    ASSERT_EQ(checkSession(*session), Rc());
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ahead);
        ahead = c.ahead;
        const std::int64_t asked = now();
        const ServerClock clock(*session);
        EXPECT_EQ(clock.toTheirs(c.ours), c.theirs);
        EXPECT_EQ(clock.toOurs(c.theirs), c.ours);
        // Never later than it was, and earlier only by the time that the question took.
        const std::int64_t early = dateToTime(later) - ahead - dateToTime(clock.toOurClock(later));
        EXPECT_GE(early, 0);
        EXPECT_LE(early, answered - asked);
    }
}

}  // namespace
}  // namespace zar
