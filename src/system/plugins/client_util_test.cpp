/*
 * Calls the table of services as a plug-in would and checks what comes back. The fixture adds a
 * sample library to a plug-in table; this runs query, which keeps the services pointer from its
 * question in a global, and the tests call through that pointer. They cover texts of both widths
 * and memory, the trace and test flags that plug-ins read as plain bytes, and mutexes, commands,
 * messages and plug-in objects.
 */
#include "system/plugins/client_util.h"

#include <gtest/gtest.h>

#include <cstring>

#include "base/messages/test_messages.h"
#include "base/threads/mutex.h"
#include "base/trace/trace.h"
#include "platform/test_machine.h"
#include "system/plugins/plugin_description.h"
#include "system/plugins/plugins.h"

namespace zar {
namespace {

// What a plug-in gets and calls.
SharedUtil* services = nullptr;
// The answer is zeroed first, so what is not set here reads as 0 or null. The services come as
// const, while the tests call through a plain pointer, hence the cast.
void query(const PiQueryAppIn* in, PiQueryAppOut* out) {
    services = const_cast<SharedUtil*>(static_cast<const SharedUtil*>(in->services));
    std::memset(static_cast<void*>(out), 0, sizeof *out);
    out->type = static_cast<std::uint8_t>(PluginType::vCloud);
}

// The members are built in this order before the constructor's body runs, so the table is already
// the present one when the library is added.
class Services : public testing::Test {
protected:
    Services() {
        const LibraryFunction functions[] = {exported("piQueryApp", query)};
        const LibraryInPlace library(u"piSample.dll", functions);
        EXPECT_TRUE(table_.add(u"piSample.dll"));
        // Query has run only after add. The global keeps its value between tests, so reading it
        // sooner would give null or the pointer of an earlier test.
        util_ = services;
    }

    TestMachine machine_;
    TestMessages messages_;
    PluginTable table_;
    Present<PluginTable> present_{table_};
    SharedUtil* util_ = nullptr;
};

TEST_F(Services, workWithTextsOfBothWidths) {
    SharedUtil& util = *util_;
    char narrow[40];
    char16_t wide[40];
    EXPECT_STREQ(util.StrCpy(narrow, "ab"), "ab");
    // The expected text is in two pieces because a hexadecimal escape takes every hexadecimal
    // digit that follows: in one piece, the b would be read as part of the number.
    EXPECT_STREQ(util.StrCpy(narrow, u"\u00e4b"),
                 "\xc3\xa4"
                 "b");
    EXPECT_EQ(util.StrCpy(wide, "ab"), std::u16string_view(u"ab"));
    EXPECT_EQ(util.StrCpy(wide, u"a"), std::u16string_view(u"a"));
    EXPECT_EQ(util.StrCat(wide, "b"), std::u16string_view(u"ab"));
    EXPECT_EQ(util.StrCat(wide, u"c"), std::u16string_view(u"abc"));
    EXPECT_STREQ(util.StrCat(util.StrCat(util.StrCpy(narrow, "a"), "b"), u"c"), "abc");
    // The filling with x shows which bytes StrnCpy writes: three of abcdef with no zero after
    // them, so the fourth stays x, but all four for the shorter ab, the rest being zeros.
    std::memset(narrow, 'x', sizeof narrow);
    util.StrnCpy(narrow, "abcdef", 3);
    EXPECT_EQ(std::string_view(narrow, 4), "abcx");
    util.StrnCpy(narrow, u"ab", 4);
    EXPECT_EQ(std::string_view(narrow, 4), std::string_view("ab\0\0", 4));
    util.StrnCpy(wide, "ab", 3);
    util.StrnCpy(wide, u"abc", 3);
    EXPECT_EQ(std::u16string_view(wide, 3), u"abc");

    const char* const text = "a/b/c";
    const char16_t* const path = u"a/b/c";
    EXPECT_EQ(util.StrChr(text, '/'), text + 1);
    EXPECT_EQ(util.StrrChr(text, '/'), text + 3);
    EXPECT_EQ(util.StrChr(path, u'x'), nullptr);
    EXPECT_EQ(util.StrrChr(path, u'/'), path + 3);
    EXPECT_EQ(util.StrStr(text, "b/"), text + 2);
    EXPECT_EQ(util.StrStr(path, u"b/"), path + 2);
    EXPECT_EQ(util.StrCmp("a", "b"), -1);
    // Joined with |, the results give 0 only if each of them is 0.
    EXPECT_EQ(util.StrCmp("a", u"a") | util.StrCmp(u"a", "a") | util.StrCmp(u"a", u"a"), 0);
    EXPECT_EQ(util.StriCmp("a", "A") | util.StriCmp("a", u"A") | util.StriCmp(u"a", "A"), 0);
    EXPECT_NE(util.StriCmp(u"a", u"b"), 0);
    EXPECT_EQ(util.StrnCmp("ab", "ac", 1) | util.StrnCmp(u"ab", "ac", 1) | util.StrnCmp(u"ab", u"ac", 1), 0);
    EXPECT_EQ(util.StrLen("\xc3\xa4"), 1u);
    EXPECT_EQ(util.StrByteLen("\xc3\xa4"), 2u);
    EXPECT_EQ(util.StrLen(u"ab") + util.StrByteLen(u"ab"), 6u);
    EXPECT_STREQ(util.StrnUpr(util.StrCpy(narrow, "abcde"), 3), "ABCde");
    EXPECT_STREQ(util.StrLwr(util.StrUpr(narrow)), "abcde");
    EXPECT_EQ(util.StrUpr(util.StrCpy(wide, u"ab")), std::u16string_view(u"AB"));
    EXPECT_EQ(util.StrnUpr(util.StrLwr(wide), 1), std::u16string_view(u"Ab"));

    const char* end = nullptr;
    const char16_t* wideEnd = nullptr;
    EXPECT_EQ(util.StrToL("-12x", &end, 10), -12);
    EXPECT_STREQ(end, "x");
    EXPECT_EQ(util.StrToUL(u"ffz", &wideEnd, 16), 255u);
    EXPECT_EQ(*wideEnd, u'z');
    EXPECT_EQ(util.StrToL(u"1", nullptr, 10) + static_cast<int>(util.StrToUL("1", nullptr, 10)), 2);
    EXPECT_EQ(util.StrToI64("-5000000000", nullptr, 10), util.StrToI64(u"-5000000000", nullptr, 10));
    EXPECT_EQ(util.StrToUI64("5000000000", nullptr, 10), util.StrToUI64(u"5000000000", nullptr, 10));
    EXPECT_EQ(util.StrToD("1.5", nullptr) + util.StrToD(u"1.5", nullptr), 3);
    // Separators at the start or two in a row give no empty pieces. A null text goes on where the
    // last call stopped, so these three lines depend on their order.
    EXPECT_STREQ(util.StrTok(util.StrCpy(narrow, ",a,,b"), ","), "a");
    EXPECT_STREQ(util.StrTok(static_cast<char*>(nullptr), ","), "b");
    EXPECT_EQ(util.StrTok(static_cast<char*>(nullptr), ","), nullptr);
    EXPECT_EQ(util.StrTok(util.StrCpy(wide, u"a b"), u" "), std::u16string_view(u"a"));

    void* const copies[] = {util.StrDup(u"ab"),
                            util.StrDup(SharedUtil::WideResult(), "ab"),
                            util.StrDup(SharedUtil::NarrowResult(), u"ab"),
                            util.StrDup(SharedUtil::NarrowResult(), "ab"),
                            util.dsMalloc(3),
                            nullptr};
    // Six bytes are two wide characters and their zero, the three bytes below the same in narrow
    // ones. The null at the end of the list has dsFree called with null too.
    EXPECT_EQ(std::memcmp(copies[0], copies[1], 6), 0);
    EXPECT_EQ(std::memcmp(copies[2], copies[3], 3), 0);
    for (void* const copy : copies) util.dsFree(copy);
    auto* const zeros = static_cast<char*>(util.dsCalloc(2, 2));
    EXPECT_EQ(std::string_view(zeros, 4), std::string(4, '\0'));
    util.dsFree(zeros);
}

TEST_F(Services, tellWhatTheEngineIsSetTo) {
    Trace trace(ProgramType::backup);
    const Present<Trace> present(trace);
    clearTestFlags();
    ASSERT_EQ(traceOpen("C:\\trace.txt"), Rc());
    ASSERT_EQ(traceSetFlags("SNAPSHOT", true), Rc());
    setTestFlag(TEST_LVSATEST1, true, 77);
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(util_);
    // The flags are set by now, yet this byte is still 0: plug-ins see a copy that initFlags
    // makes, so it has to be called after the setting.
    EXPECT_EQ(bytes[8 + 14], 0);
    EXPECT_EQ(util_->initFlags(), 0u);
    for (std::size_t i = 0; i < 50; ++i) EXPECT_EQ(bytes[8 + i], i == 14) << i;
    std::uint32_t value = 0;
    // The byte at 58 + 26 = 84 says that the test flag is on. Its value lies in the four bytes
    // from 85, a place not aligned for them, hence memcpy.
    std::memcpy(&value, bytes + 58 + 2 * 13 + 1, sizeof value);
    EXPECT_EQ(bytes[58 + 2 * 13], 1);
    EXPECT_EQ(value, 77u);

    util_->tracePrintf("file.c", 7, "%s %d %lld %5.1f %G %c%%", "text", -1, 5000000000LL, 1.5, 2.5, 'x');
    util_->tracePrintfW("file.c", 8, u"%s %u", u"wide", 5u);
    clearTestFlags();
    traceClose();
    const std::string written = machine_.read("trace.txt");
    EXPECT_NE(written.find("file.c(7): text -1 5000000000   1.5 2.5 x%"), std::string::npos) << written;
    EXPECT_NE(written.find("file.c(8): wide 5"), std::string::npos) << written;
}

TEST_F(Services, reachTheSystem) {
    pkMutex* mutex = nullptr;
    EXPECT_EQ(util_->psMutexInit(&mutex, 0), 0);
    EXPECT_EQ(util_->psMutexLock(mutex) | util_->psMutexUnlock(mutex) | util_->psMutexDestroy(mutex), 0);
    EXPECT_EQ(util_->psCmdExecute("exit 3", 1), 3);
    testing::internal::CaptureStderr();
    util_->printErrorAt("a", 7, "x");
    util_->printErrorAt("a", 8, u"y");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "a:7: x\na:8: y\n");
    char text[2000];
    const std::int32_t length = util_->nlMsgTextLog(text, 9858, 7, 1, 3, 7, 1, 4);
    EXPECT_EQ(static_cast<std::size_t>(length), std::string_view(text).size());
    EXPECT_NE(std::string_view(text).find("7.1.3; 7.1.4"), std::string_view::npos) << text;
    // Preset to 5, so that a call that leaves rc alone can be told from one that sets it to 0.
    std::int32_t rc = 5;
    EXPECT_EQ(util_->newPluginObject(13, &rc), nullptr);
    EXPECT_EQ(rc, 5);
    // The sample is the only library in the table, and it answers to 15.
    PiObj* const object = util_->newPluginObject(15, &rc);
    EXPECT_TRUE(object);
    EXPECT_EQ(rc, 0);
    util_->delete_PiObj(object);
    EXPECT_EQ(util_->piIsPluginAvailable(15), 1u);
    EXPECT_EQ(util_->piIsPluginAvailable(13), 0u);
    EXPECT_EQ(util_->pnew_HdwObject(&rc, 0), nullptr);
    EXPECT_EQ(rc, 4004);
    rc = 5;
    EXPECT_EQ(util_->newSnapshotPluginObject(&rc, 3), nullptr);
    EXPECT_EQ(rc, 5);  // there is no snapshot plug-in at all
}

}  // namespace
}  // namespace zar
