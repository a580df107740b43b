/*
 * Checks the conversions against known pairs of date and steps, there and back, and that
 * impossible dates are refused. Local time is tested with a fixed zone and a stopped wall clock,
 * so that the result depends neither on the computer nor on the season. The sleep test puts no
 * clock in place and really waits.
 */
#include "platform/time.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

#include <thread>

#include "platform/current.h"
#include "platform/errors.h"

namespace zar {
namespace {

// The zone belongs to the whole process, so the destructor takes TZ away again for the tests that
// follow.
struct Zone {
    explicit Zone(const char* name) {
        setenv("TZ", name, 1);
        tzset();
    }
    ~Zone() {
        unsetenv("TZ");
        tzset();
    }
};

// Only wall() stands still; steady() and sleepUntil() stay those of Clock.
class StoppedClock : public Clock {
public:
    std::uint64_t wall() override { return now; }
    std::uint64_t now = 0;
};

TEST(Times, partsAndStepsBelongTogether) {
    struct {
        SYSTEMTIME parts;
        std::uint64_t steps;
    } const cases[] = {{{1601, 1, 1, 1, 0, 0, 0, 0}, 0},
                       {{1970, 1, 4, 1, 0, 0, 0, 0}, unixEpoch},
                       {{2000, 2, 2, 29, 23, 59, 59, 999}, 125963423999990000},
                       {{2100, 3, 1, 1, 0, 0, 0, 0}, 157520160000000000}};
    for (const auto& c : cases) {
        FILETIME time;
        ASSERT_TRUE(SystemTimeToFileTime(&c.parts, &time)) << c.parts.wYear;
        EXPECT_EQ(steps(time), c.steps) << c.parts.wYear;
        SYSTEMTIME parts;
        ASSERT_TRUE(FileTimeToSystemTime(&time, &parts));
        EXPECT_EQ(parts.wDay, c.parts.wDay);
        EXPECT_EQ(parts.wDayOfWeek, c.parts.wDayOfWeek) << c.parts.wYear;
        EXPECT_EQ(parts.wMilliseconds, c.parts.wMilliseconds);
    }
    // The third number is the weekday. 257 is there because, cut to one byte, it would be 1, a
    // valid month.
    for (const SYSTEMTIME wrong :
         {SYSTEMTIME{2001, 2, 0, 29}, SYSTEMTIME{1900, 2, 0, 29}, SYSTEMTIME{2000, 13, 0, 1},
          SYSTEMTIME{2000, 257, 0, 1}, SYSTEMTIME{2000, 1, 0, 0}, SYSTEMTIME{1600, 1, 0, 1}}) {
        FILETIME time;
        EXPECT_FALSE(SystemTimeToFileTime(&wrong, &time)) << wrong.wYear;
        EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
    }
    EXPECT_EQ(unixSeconds(unixEpoch - 1), -1);
}

TEST(Times, localFileTimesTurnBackUnchangedInSummerAndWinter) {
    const Zone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    StoppedClock clock;
    const Present<Clock> present(clock);
    clock.now = fromUnixSeconds(1'700'000'000);  // November: one hour ahead
    // The first moment lies in July, when this zone is two hours ahead; one hour is expected all
    // the same, since the clock stands in November.
    for (const std::int64_t seconds : {1'690'000'000, 1'700'000'000}) {
        const FILETIME time = fileTime(fromUnixSeconds(seconds));
        FILETIME local;
        FILETIME back;
        ASSERT_TRUE(FileTimeToLocalFileTime(&time, &local));
        EXPECT_EQ(steps(local) - steps(time), 3600 * stepsPerSecond);
        ASSERT_TRUE(LocalFileTimeToFileTime(&local, &back));
        EXPECT_EQ(steps(back), steps(time));
    }
}

TEST(Times, dosTimesCountTwoSeconds) {
    const SYSTEMTIME parts = {2024, 2, 0, 29, 13, 5, 7, 0};
    FILETIME time;
    ASSERT_TRUE(SystemTimeToFileTime(&parts, &time));
    WORD date = 0;
    WORD timeOfDay = 0;
    ASSERT_TRUE(FileTimeToDosDateTime(&time, &date, &timeOfDay));
    FILETIME back;
    ASSERT_TRUE(DosDateTimeToFileTime(date, timeOfDay, &back));
    // Second 7 is stored as 4 pairs, so 8 comes back.
    EXPECT_EQ(steps(back), steps(time) + stepsPerSecond);
    const FILETIME early = {};
    EXPECT_FALSE(FileTimeToDosDateTime(&early, &date, &timeOfDay));
    EXPECT_FALSE(DosDateTimeToFileTime(0, 0, &back));
}

TEST(Times, aSleepEndsWhenAskedTo) {
    std::jthread sleeper([](const std::stop_token& stop) {
        EXPECT_FALSE(theClock().sleepUntil(theClock().steady() + std::chrono::hours(1), stop));
    });
    // The request may come before the sleep begins or during it; the answer must be false in both
    // cases.
    sleeper.request_stop();
    EXPECT_TRUE(theClock().sleepUntil(theClock().steady() + std::chrono::milliseconds(1), {}));
}

}  // namespace
}  // namespace zar
