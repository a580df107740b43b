/*
 * Checks parsing, printing, day arithmetic and zone conversion of dates, then the interval timer
 * and time differences. The Dates fixture fixes the time zone and makes its own NationalFormats
 * current, so a test picks a format through nlSetDateFormat or nlSetTimeFormat, or by writing to
 * formats_, and the parsers and printers follow it. Tests that depend on the present moment put a
 * HandClock in place of the system clock and move it by hand, so no test has to sleep.
 */
#include "base/text/dates.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/current.h"
#include "base/files/file_times.h"
#include "base/text/national_formats.h"
#include "base/threads/timers.h"
#include "platform/time.h"

namespace zar {
namespace {

// A clock that stands still until a test moves it. The wall clock and the steady clock move
// separately, so a test can set one back while the other runs on.
class HandClock : public Clock {
public:
    // The base is 11 January 2016, 11:00 UTC, which is noon in the zone of the Dates fixture and
    // so far from midnight.
    std::uint64_t wall() override { return fromUnixSeconds(1452510000) + wall_; }
    std::chrono::steady_clock::time_point steady() override { return steady_; }

    std::uint64_t wall_ = 0;
    std::chrono::steady_clock::time_point steady_{std::chrono::hours(5)};
};

// Central European time, where noon in winter is 11:00 UTC and in summer 10:00.
class Dates : public testing::Test {
protected:
    // In a TZ rule the sign counts westward, so CET-1 is one hour ahead of UTC. Summer time runs
    // from the last Sunday in March to the last Sunday in October. The zone belongs to the whole
    // process, which is why TearDown sets UTC for the tests that follow.
    void SetUp() override { setZone("CET-1CEST,M3.5.0,M10.5.0/3"); }
    void TearDown() override { setZone("UTC0"); }

    static void setZone(const char* zone) {
        setenv("TZ", zone, 1);
        // The C library takes over a changed TZ here; localtime_r need not look at the variable by
        // itself.
        tzset();
    }

    // Declared before present_, so that it exists when present_ is built from it and is destroyed
    // after it. Each test gets a new fixture, so a format chosen in one does not reach the next.
    NationalFormats formats_;
    Present<NationalFormats> present_{formats_};
};

TEST_F(Dates, parseAndShowInEveryFormat) {
    const char* const texts[] = {"12/31/2015", "12/31/2015", "31-12-2015", "2015-12-31",
                                 "31.12.2015", "2015.12.31", "2015/12/31", "31/12/2015"};
    // The index is the format code. Each text is parsed and printed again under the same code, so
    // reading and writing have to agree.
    for (std::uint32_t code = 0; code < std::size(texts); ++code) {
        nlSetDateFormat(code);
        dsDate date;
        EXPECT_EQ(dateParse(texts[code], date), DateParse::valid) << texts[code];
        EXPECT_EQ(date, dsDate(2015, 12, 31)) << texts[code];
        EXPECT_EQ(dateToStrings(date).date, texts[code]);
    }
    nlSetDateFormat(9);  // unknown: the last one stays
    EXPECT_EQ(formats_.dateSeparator, '/');

    const char* const times[] = {"13:30:05", "13:30:05", "13,30,05", "13.30.05", "01:30:05PM", "PM01:30:05"};
    for (std::uint32_t code = 0; code < std::size(times); ++code) {
        nlSetTimeFormat(code);
        dsDate date;
        EXPECT_EQ(timeParse(times[code], date), DateParse::valid) << times[code];
        // timeParse leaves the date fields alone, so year, month and day are still the zeros of
        // the new dsDate.
        EXPECT_EQ(date, dsDate(0, 0, 0, 13, 30, 5)) << times[code];
        EXPECT_EQ(dateToStrings(date).time, times[code]);
    }
}

TEST_F(Dates, acceptedAndRefusedDates) {
    // Two digits of a year are completed, 99 to 1999 and 05 to 2005, while 1989 in full is
    // refused. Text behind a complete date is ignored, and year-month-day with hyphens is read
    // although the other cases use slashes.
    const struct {
        const char* text;
        dsDate date;  // zero: refused
    } cases[] = {
        {"12/31/99", {1999, 12, 31}},
        {"1/2/05", {2005, 1, 2}},
        {"02/29/2016", {2016, 2, 29}},
        {"12/31/2015 10:00", {2015, 12, 31}},
        {"2026-12-22", {2026, 12, 22}},
        {"12/31/1989", {}},
        {"02/29/2015", {}},
        {"13/01/2015", {}},
        {"12/31", {}},
        {"12.31.2015", {}},
        {"", {}},
        {"+", {}},
        {"+x", {}},
        {"4/31/2015", {}},
        {"1/1/99999999999", {}},
    };
    for (const auto& c : cases) {
        dsDate date;
        EXPECT_EQ(dateParse(c.text, date) == DateParse::valid, !c.date.isZero()) << c.text;
        // For refused texts this also checks that the date was not touched: it has to be zero
        // still.
        EXPECT_EQ(date, c.date) << c.text;
    }
    HandClock clock;  // no midnight comes between
    const Present<Clock> present(clock);
    dsDate week;
    EXPECT_EQ(dateParse("+7", week), DateParse::valid);
    // Both sides read the same standing clock, so the difference is exactly seven days.
    EXPECT_EQ(dateDiffDays(week, dateGetCurrent()), 7);
}

TEST_F(Dates, acceptedAndRefusedTimes) {
    // Minutes and seconds left out count as 0. With code 4 the AM or PM is required and 12 AM is
    // hour 0; code 5 takes the mark in front or behind.
    const struct {
        std::uint32_t code;
        const char* text;
        // Hour 0 is a good result, as in 12:00:00AM, so a refusal needs a value outside the range
        // of hours.
        int hour, minute, second;  // hour -1: refused
    } cases[] = {
        {1, "7", 7, 0, 0},           {1, "7:45", 7, 45, 0},       {1, "7:45:", 7, 45, 0},
        {1, "24:00:00", -1, 0, 0},   {1, "7:45:10", 7, 45, 10},   {1, "7:45:10PM", -1, 0, 0},
        {1, "7:60", -1, 0, 0},       {1, "x", -1, 0, 0},          {4, "12:00:00AM", 0, 0, 0},
        {4, "1:30:00pm", 13, 30, 0}, {4, "13:00:00PM", -1, 0, 0}, {4, "7PM", 19, 0, 0},
        {4, "7:05pm", 19, 5, 0},     {4, "12:00:00PM", 12, 0, 0}, {4, "7:00:00", -1, 0, 0},
        {5, "7:00:00PM", 19, 0, 0},  {5, "AM7", 7, 0, 0},
    };
    for (const auto& c : cases) {
        nlSetTimeFormat(c.code);
        dsDate date;
        EXPECT_EQ(timeParse(c.text, date) == DateParse::valid, c.hour >= 0) << c.text;
        const dsDate expected = c.hour < 0 ? dsDate() : dsDate(0, 0, 0, c.hour, c.minute, c.second);
        EXPECT_EQ(date, expected) << c.text;
    }
    dsDate date;
    // The fault lies in the format and not in the text, so the answer is badFormat and not
    // invalid.
    EXPECT_EQ(timeParseFormat("7", "%I:%M", date), DateParse::badFormat);
}

TEST_F(Dates, days) {
    EXPECT_EQ(dateAddDays({2015, 12, 31, 5}, 1), dsDate(2016, 1, 1, 5));
    EXPECT_EQ(dateAddDays({2016, 2, 28}, 1), dsDate(2016, 2, 29));
    // 2016 has 366 days, so 365 days after its first day is still the same year.
    EXPECT_EQ(dateAddDays({2016, 1, 1}, 365), dsDate(2016, 12, 31));
    EXPECT_EQ(dateAddDays({2016, 1, 1}, 100000), dsDate(2289, 10, 16));
    // This many days is more than eleven million years, far beyond year 9999.
    EXPECT_EQ(dateAddDays({2016, 1, 1}, 0xFFFFFFFF), neverDate);
    EXPECT_EQ(dateAddDays(neverDate, 5), neverDate);
    EXPECT_EQ(dateAddDays({}, 5), dsDate());
    EXPECT_EQ(dateDiffDays({2016, 1, 1}, {2015, 12, 31}), 1);
    // The difference does not go below 0, even when the arguments are in the wrong order.
    EXPECT_EQ(dateDiffDays({2015, 12, 31}, {2016, 1, 1}), 0);
    EXPECT_EQ(dateDiffDays({2289, 10, 16}, {2016, 1, 1}), 100000);
    EXPECT_EQ(dateCompare(neverDate, {9999, 12, 31}), 1);
    EXPECT_EQ(dateCompare({2015, 1, 1, 0, 0, 1}, {2015, 1, 1, 0, 0, 2}), -1);
}

TEST_F(Dates, momentsComeBackInSummerAndWinter) {
    // The two moments are 11:00 and 10:00 UTC, yet both must read as noon. A fixed offset from UTC
    // would fail one of them.
    for (const std::int64_t moment : {1452510000, 1468231200}) {  // 11 January and 11 July 2016
        const dsDate date = dateFromTime(moment);
        EXPECT_EQ(date.hour, 12);
        EXPECT_EQ(dateToTime(date), moment);
        EXPECT_EQ(fileTimeToDate(fileTime(fromUnixSeconds(moment))), date);
        EXPECT_EQ(fileTimeToTime(fileTime(fromUnixSeconds(moment))), moment);
    }
    // File time 0 gives midnight exactly, without the hour that the zone would add, and as a text
    // it is only a hyphen.
    EXPECT_EQ(fileTimeToDate(fileTime(0)), dsDate(1601, 1, 1));
    EXPECT_EQ(fileTimeToString(fileTime(0)), "-");
    EXPECT_EQ(fileTimeToString(fileTime(fromUnixSeconds(1452510000))), "01/11/2016 12:00:00");
    EXPECT_EQ(fileTimeToTime(fileTime(~std::uint64_t{0})), -1);
}

TEST_F(Dates, textsOfUnusualDates) {
    EXPECT_EQ(dateFromWString(u"20150304050607"), dsDate(2015, 3, 4, 5, 6, 7));
    EXPECT_EQ(dateToWString(dsDate(2015, 3, 4, 5, 6, 7)), u"20150304050607");
    EXPECT_EQ(dateToWString(dsDate()), u"00000000000000");
    // Reading stops at the first character that is no digit; the fields behind it stay 0.
    EXPECT_EQ(dateFromWString(u"2015x"), dsDate(2015, 0, 0));
    EXPECT_EQ(dsStrftime("%Y", dateToTm({12000, 1, 1})), "2000");
    EXPECT_EQ(dsStrftime("%I %p", dateToTm({2000, 1, 1, 13})), "01 P.M.");
    EXPECT_EQ(dsStrftime("%I %p", dateToTm({2000, 1, 1, 0})), "12 A.M.");
    formats_.dateFormat = "%m/%d/%y";
    // The eight characters are filled up with blanks to ten, the width of a date with a four-digit
    // year.
    EXPECT_EQ(dateToStrings({2014, 3, 5}).date, "03/05/14  ");
    EXPECT_FALSE(hostDateIsValid({2014, 2, 30, 1, 1, 1}));
    EXPECT_TRUE(hostDateIsValid({2014, 2, 28, 1, 1, 1}));
}

TEST(Timer, popsOnceAnIntervalWhateverTheSystemClockDoes) {
    HandClock clock;
    const Present<Clock> present(clock);
    dsDurationTimer timer(2);
    // wall_ is unsigned and wraps below 0, but the sum in wall() wraps back, so the wall clock
    // reads one hour earlier. The timer must not notice.
    clock.wall_ -= 3600 * stepsPerSecond;
    clock.steady_ += std::chrono::milliseconds(1999);
    EXPECT_FALSE(timer.popped());
    // One millisecond is left, and it still counts as a whole second.
    EXPECT_EQ(timer.remaining(), 1);
    clock.steady_ += std::chrono::milliseconds(1);
    EXPECT_TRUE(timer.popped());
    // The call that answers true also begins the next interval, so the same interval is not
    // reported twice.
    EXPECT_FALSE(timer.popped());
    clock.steady_ += std::chrono::seconds(9);
    EXPECT_EQ(timer.remaining(), 0);
    // Eleven seconds have passed since the timer was made, but elapsed() counts from the last pop.
    EXPECT_EQ(timer.elapsed(), 9);
    timer.stop();
    // Nine seconds are well past the interval of two, so only stop() can be the reason for this
    // answer.
    EXPECT_FALSE(timer.popped());
    EXPECT_FALSE(dsDurationTimer(0).popped());

    int turns = 0;
    // Stands in for sleeping: each wait moves the clock one second, which is what brings the loop
    // to its time limit.
    const auto wait = [&] { clock.steady_ += std::chrono::seconds(1); };
    EXPECT_FALSE(dsRunTimedLoop(
        3, [&] { return ++turns, false; }, wait));
    EXPECT_EQ(turns, 3);
    // turns goes on from 3, so the condition holds on the second turn, before the three seconds
    // are over.
    EXPECT_TRUE(dsRunTimedLoop(
        3, [&] { return ++turns == 5; }, wait));
}

TEST(Timer, differencesOfTimeValues) {
    // One second less 999,800 microseconds leaves 200.
    EXPECT_EQ(dsTimeDiffUs({43201, 100}, {43200, 999900}), 200);
    // The first value is smaller, so it is taken as the next day: one second to midnight and five
    // after it.
    EXPECT_EQ(dsTimeDiffUs({5, 0}, {86399, 0}), 6e6);  // over midnight
    const auto [hours, minutes, seconds] = dsSecondsToHMS(3725.9);
    // 3725.9 seconds are 1 hour, 2 minutes and 5 seconds; the fraction is dropped. Packing them as
    // 10205 checks the three at once.
    EXPECT_EQ(hours * 10000 + minutes * 100 + seconds, 10205u);
}

}  // namespace
}  // namespace zar
