/*
 * Checks the list parsers through the public functions, mostly with tables whose rows hold a list,
 * the expected return code and the expected switches. The switches belong to the process, so each
 * row starts by clearing them and the fixture clears them again after each test.
 */
#include "base/trace/trace_flags.h"

#include <gtest/gtest.h>

#include <vector>

namespace zar {
namespace {

class TraceFlags : public testing::Test {
protected:
    void TearDown() override {
        // This leaves ERROR as it is, hence the separate call that switches it off.
        clearTraceClasses();
        setTraceClass(TR_ERROR, false);
        clearTestFlags();
    }
};

// Covers lower case, aggregates, negation, order and unknown names. In the SERVICE row TIMESTAMP
// stays off although the aggregate contains ALL, because ALL passes over it.
TEST_F(TraceFlags, listsSwitchClasses) {
    struct {
        const char* list;
        int rc;
        // Samples of classes to look at after parsing, not the full set a list switches.
        std::vector<TraceClass> on, off;
    } const cases[] = {
        {"session txn", 0, {TR_SESSION, TR_TXN}, {TR_API}},
        {"SERVICE", 0, {TR_SESSION, TR_ENTER}, {TR_NLS, TR_MEMORY, TR_TIMESTAMP}},
        {"ALL -ALL_API", 0, {TR_SESSION}, {TR_API, TR_API_DETAIL, TR_PREFIX}},
        {"ALL_FMDB", 0, {TR_FMDBNPDB, TR_FMDBFSDB, TR_FMDBOBJDB, TR_FMDB}, {TR_BACACHE}},
        {"VM -TID", 0, {TR_VMBACK, TR_PID}, {TR_TID}},
        {"MOBILE", 0, {TR_DELTA, TR_ENCRYPT}, {TR_TIMESTAMP}},
        {"COMM -COMM", 0, {}, {TR_COMM}},
        {"API nonsense SESSION", -1, {TR_API}, {TR_SESSION}},  // up to the unknown name
        {"", 0, {}, {TR_SESSION}},
    };
    for (const auto& c : cases) {
        clearTraceClasses();
        // Parsed silently, so the row with the unknown name prints nothing.
        EXPECT_EQ(trParseFlags(c.list, true), Rc(c.rc)) << c.list;
        for (const TraceClass on : c.on) EXPECT_TRUE(traceOn(on)) << c.list << ": " << traceClassName(on);
        for (const TraceClass off : c.off)
            EXPECT_FALSE(traceOn(off)) << c.list << ": " << traceClassName(off);
    }
}

// A refused value must leave the flag off with number 0 and no text, since parsing fails before
// anything is stored. Flags standing behind the one looked at show that parsing goes on after a
// value.
TEST_F(TraceFlags, testFlagsTakeNumbersAndTexts) {
    struct {
        const char* list;
        int rc;
        // The flag to look at, which need not be the only one in the list; for NOSUCHFLAG it is
        // just one that must stay off.
        TestFlag flag;
        bool on;
        // For INSTRUMENT this is the mask: detail is 1 and DBOPS is 4, hence 5.
        int number;
        const char* text;
    } const cases[] = {
        {"snapdiffbatchsize:12", 0, TEST_SNAPDIFFBATCHSIZE, true, 12, ""},
        {"SNAPDIFFBATCHSIZE:-12 TIMEOUT:", 0, TEST_SNAPDIFFBATCHSIZE, true, -12, ""},
        {"SNAPDIFFBATCHSIZE:12x", -1, TEST_SNAPDIFFBATCHSIZE, false, 0, ""},
        {"SNAPDIFFBATCHSIZE:99999999999", -1, TEST_SNAPDIFFBATCHSIZE, false, 0, ""},
        {"INSTRUMENT:detail/DBOPS", 0, TEST_INSTRUMENT, true, 5, ""},
        {"INSTRUMENT:DETAIL/NOISE", -1, TEST_INSTRUMENT, false, 0, ""},
        {R"(FAILEDFILE:"a ""b"".txt" TIMEOUT)", 0, TEST_FAILEDFILE, true, 0, R"(a "b".txt)"},
        {"FAILEDFILE:\"open", -1, TEST_FAILEDFILE, false, 0, ""},
        {"OEMDISPLAY ANSINLSREPOS:1252 TIMEOUT:7", 0, TEST_TIMEOUT, true, 7, ""},
        {"NOSUCHFLAG", -1, TEST_TIMEOUT, false, 0, ""},
        {"DISABLECONSISTENTRC SHOWALLCONSISTENTRC", 0, TEST_SHOWALLCONSISTENTRC, false, 0, ""},
        {"DISABLECONSISTENTRC", 0, TEST_IGNOREPRESCHEDULECMD, true, 0, ""},
    };
    for (const auto& c : cases) {
        // Also drops stored values, so a number from the previous row cannot satisfy this one.
        clearTestFlags();
        EXPECT_EQ(trSetTestFlags(c.list), Rc(c.rc)) << c.list;
        EXPECT_EQ(testFlag(c.flag), c.on) << c.list;
        EXPECT_EQ(testFlagNumber(c.flag), c.number) << c.list;
        EXPECT_EQ(testFlagText(c.flag), c.text) << c.list;
    }
}

// CASESENSITIVE is the one test flag that is on by default; its opposite clears it, and clearing
// the flags brings it back.
TEST_F(TraceFlags, caseCountsFromTheStartUnlessSwitchedOff) {
    EXPECT_TRUE(testFlag(TEST_CASESENSITIVE));
    ASSERT_TRUE(trSetTestFlags("CASEINSENSITIVE").ok());
    EXPECT_FALSE(testFlag(TEST_CASESENSITIVE));
    clearTestFlags();
    EXPECT_TRUE(testFlag(TEST_CASESENSITIVE));
}

// The password is masked in the listing but can be read through testFlagSecret. The login, also a
// quoted text, is listed openly, so the mask depends on the flag and not on the quotes.
TEST_F(TraceFlags, passwordsAreNotListed) {
    ASSERT_TRUE(trSetTestFlags(R"(ADLDAPPASSWORD:"hush" ADLDAPLOGIN:"me" TIMEOUT:5)").ok());
    EXPECT_EQ(testFlagListing(TEST_ADLDAPPASSWORD), "ADLDAPPASSWORD:****");
    EXPECT_EQ(testFlagListing(TEST_ADLDAPLOGIN), "ADLDAPLOGIN:me");
    EXPECT_EQ(testFlagListing(TEST_TIMEOUT), "TIMEOUT:5");
    EXPECT_EQ(testFlagSecret(TEST_ADLDAPPASSWORD).reveal(), "hush");
}

}  // namespace
}  // namespace zar
