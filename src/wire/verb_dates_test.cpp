/*
 * Checks how dates in verbs are handled. The first test writes random verbs twice, once turning
 * the dates in the finished bytes with turnDates and once in the struct through TurnFields, and
 * wants identical buffers. The second pins a time zone and converts between UTC and local time in
 * both directions.
 */
#include "wire/verb_dates.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text/dates.h"
#include "wire/all_verbs.h"
#include "wire/catalogue.h"
#include "wire/test_verbs.h"
#include "wire/verb_reader.h"

namespace zar {
namespace {

dsDate nextYear(const dsDate& date) {
    return {static_cast<std::uint16_t>(date.year() + 1), date.month, date.day};
}

// What a verb looks like whose dates were turned before it was written.
struct TurnFields {
    template <class... Field>
    void operator()(Field&&... field) {
        (turn(field), ...);
    }
    template <class... Field>
    void later(Field&&...) {}
    void place() {}
    void reserved(std::size_t) {}
    void variableArea(std::size_t) {}
    void dataOffset(const char*, std::size_t) {}
    template <class T>
    void ahead(std::size_t, T&) {}
    void rest(const char*, ByteView&) {}

    template <class T>
    void turn(T&) {}
    // Being no template, this overload wins for a dsDate; names and other fields fall to the empty
    // one above.
    void turn(dsDate& date) { date = nextYear(date); }
};

TEST(VerbDates, areTurnedInEachVerbAndNothingElseIs) {
    verb::All::forEach([]<class Verb> {
        if (Verb::code == verb::TimeQryResp::code) return;  // one of its dates is UTC on purpose
        for (std::uint32_t seed = 0; seed < 30; ++seed) {
            RandomVerb random(seed);
            Verb verb = random.make<Verb>();
            std::vector<std::uint8_t> turned(1 << 16), wanted(1 << 16);
            ASSERT_EQ(writeVerb(verb, turned), Rc());
            // The first buffer must be written before this changes the struct.
            verb.fields(TurnFields());
            ASSERT_EQ(writeVerb(verb, wanted), Rc());
            turnDates(turned, nextYear);
            ASSERT_EQ(turned, wanted) << trVerbName(Verb::code) << " seed " << seed;
        }
    });
}

TEST(VerbDates, followTheRuleOfTheirOwnDay) {
    ASSERT_EQ(setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1), 0);
    tzset();
    // January adds one hour to 23:30 and July two, so both cross midnight; the empty date and
    // neverDate stay unchanged.
    struct {
        dsDate utc, local;
    } const cases[] = {{{2026, 1, 15, 23, 30}, {2026, 1, 16, 0, 30}},
                       {{2026, 7, 15, 23, 30}, {2026, 7, 16, 1, 30}},
                       {dsDate(), dsDate()},
                       {neverDate, neverDate}};
    for (const auto& c : cases) {
        EXPECT_EQ(localFromUtc(c.utc), c.local) << dateToString(c.local);
        EXPECT_EQ(utcFromLocal(c.local), c.utc) << dateToString(c.local);
    }
    // TZ belongs to the whole process, so later tests would see it.
    unsetenv("TZ");
    tzset();
}

}  // namespace
}  // namespace zar
