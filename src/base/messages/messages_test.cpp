#include "base/messages/messages.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/languages.h"
#include "base/messages/message_file.h"
#include "base/messages/test_messages.h"
#include "base/secret.h"
#include "base/trace/event_log.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

class MessagesTest : public testing::Test {
protected:
    MessagesTest() { EXPECT_TRUE(utOpenLog(logs_.error, u"C:\\error.log", {}).ok()); }

    TestMachine machine_;
    TestMessages messages_;
    Logs logs_;
    Present<Logs> logsPresent_{logs_};
};

TEST_F(MessagesTest, issuingRaisesTheReturnCodeAndLogsBySeverity) {
    struct {
        MessageNumber message;
        int rc;
        bool logged;
    } const cases[] = {
        {1030, 12, true},   // E
        {1051, 8, true},    // W
        {1413, 4, true},    // W, but a mild one
        {1502, 0, false},   // I
        {5245, 4, true},    // W, but nothing is missing
        {11143, 0, false},  // a plain text
    };
    for (const auto& c : cases) {
        messages_.rc().clearAllRC();
        const std::size_t before = machine_.read("error.log").size();
        nlPrintf(c.message);
        EXPECT_EQ(messages_.rc().get(), c.rc) << c.message.number();
        EXPECT_EQ(machine_.read("error.log").size() > before, c.logged) << c.message.number();
        EXPECT_TRUE(messages_.shows(nlMsgText(c.message)));
    }
}

TEST_F(MessagesTest, returnCodeOnlyRises) {
    GlobalRC& rc = messages_.rc();
    EXPECT_TRUE(rc.set(1469));
    EXPECT_EQ(rc.get(), 4);
    EXPECT_TRUE(rc.set(9999));
    EXPECT_FALSE(rc.set(1051));
    rc.clearRC();
    EXPECT_EQ(rc.get(), 0);
    EXPECT_EQ(rc.getMacroMax(), 12);
    rc.clearMacroRC();
    EXPECT_EQ(rc.getMax(), 12);
    rc.clearAllRC();
    EXPECT_FALSE(rc.set(MessageNumber::computed(65000)));  // no such message
    EXPECT_EQ(rc.getMax(), 0);

    setTestFlag(TEST_AUDITLOGRC, true, 4);
    EXPECT_TRUE(rc.set(2046));
    EXPECT_EQ(rc.get(), 4);
    clearTestFlags();
}

TEST_F(MessagesTest, longInsertsAppearWhole) {
    const std::u16string name(6000, u'n');
    nlPrintf(5250, name, name, 5, name, 7);
    const std::string log = machine_.read("error.log");
    EXPECT_GT(log.size(), 18000U);
    EXPECT_TRUE(log.ends_with(", line 7)\n"));
    EXPECT_TRUE(messages_.shows(std::string(6000, 'n') + ": " + std::string(6000, 'n')));
}

TEST_F(MessagesTest, silentModeLogsWithoutShowing) {
    RepositorySettings settings;
    settings.silent = true;
    ASSERT_TRUE(nlOpenRepository(settings).ok());
    nlPrintf(1030);
    EXPECT_EQ(messages_.shown(), "");
    EXPECT_EQ(messages_.rc().get(), 12);
    EXPECT_NE(machine_.read("error.log").find("KMQ1030E"), std::string::npos);
}

TEST_F(MessagesTest, missingMessageIsReportedAndDoesNothing) {
    EXPECT_EQ(nlMsgText(MessageNumber::computed(65000)), "");
    EXPECT_TRUE(messages_.shows("KMQ0106E Message index not found for message 65000."));
    EXPECT_EQ(messages_.rc().get(), 0);
}

TEST_F(MessagesTest, missingLanguageFallsBackToEnglish) {
    RepositoryReport report;
    RepositorySettings settings;
    settings.name = u"qvexyz.txt";
    EXPECT_TRUE(nlInit(settings, &report).ok());
    EXPECT_TRUE(messages_.shows("KMQ0102W Unable to open the message repository qvexyz.txt."));
    EXPECT_EQ(report.name, u"en_US");
    EXPECT_EQ(nlMsgText(11143), "END OF DATA");
    nlTerm();
    EXPECT_EQ(nlMsgText(11143), "");
}

TEST(Repository, missingEnglishIsAnError) {
    TestMachine machine;
    nlsObj messages;
    const Present<nlsObj> present(messages);
    RepositorySettings settings;
    settings.directory = u"C:\\nowhere";
    testing::internal::CaptureStdout();
    EXPECT_EQ(nlOpenRepository(settings), rc::repositoryMissing);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("KMQ0101E"), std::string::npos);
    machine.write("qveenu.txt", std::string(200, 'x'));
    settings.directory = u"C:";
    testing::internal::CaptureStdout();
    EXPECT_EQ(nlOpenRepository(settings), rc::repositoryInvalid);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("KMQ0113E"), std::string::npos);
}

TEST_F(MessagesTest, packsInsertsBeforeTheText) {
    MessageEvent event;
    event.flags = MessageEvent::pack | MessageEvent::log;
    std::uint8_t room[400];
    // "Command '%s' ended with %d; the snapshot is not taken."
    const std::size_t size = nlLogPrintf(event, room, 5252, u"run", 70000);
    EXPECT_EQ(event.insertCount, 2);
    EXPECT_EQ(event.severityClass, 4);
    const std::uint8_t expected[] = {0, 7, 0, 5, 'r', 'u', 'n', 0, 8, 0, 3, 0, 1, 0x11, 0x70, 'K', 'M', 'Q'};
    EXPECT_EQ(std::vector(room, room + sizeof expected), std::vector(expected, expected + sizeof expected));
    EXPECT_EQ(size, 15U + event.textLength);
    EXPECT_NE(machine_.read("error.log").find("ended with 70000"), std::string::npos);

    messages_.rc().clearAllRC();
    EXPECT_EQ(nlLogPrintf(event, std::span(room).first(size - 1), 5252, u"run", 70000), 0U);
    EXPECT_EQ(messages_.rc().get(), 0);
}

TEST_F(MessagesTest, secretsNeverShow) {
    EXPECT_NE(nlMsgText(1035, Secret("hush")).find("'****'"), std::string::npos);
}

TEST_F(MessagesTest, diagnosticsGoToTheErrorLog) {
    traceErrorMsg(TR_SESSION, "no buffer for %d bytes", 12);
    EXPECT_NE(machine_.read("error.log").find("KMQ9999E no buffer for 12 bytes\n"), std::string::npos);
    setTestFlag(TEST_DISABLEDIAGLOGMSGS);
    traceErrorMsg(TR_SESSION, "quiet");
    clearTestFlags();
    EXPECT_EQ(machine_.read("error.log").find("quiet"), std::string::npos);
    EXPECT_TRUE(trMsgPrintfIf(TR_SESSION, 20142, 5).ok());  // which is for the trace alone
    EXPECT_EQ(machine_.read("error.log").find("return code 5"), std::string::npos);
}

TEST_F(MessagesTest, threadsShareTheCache) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([] {
            constexpr MessageNumber numbers[] = {1030, 1051, 1502,     11143, 11144, 1398,
                                                 1005, 1006, 1007 - 1, 1028,  1025,  1026};
            for (int i = 0; i < 3000; ++i) EXPECT_FALSE(nlMsgTextW(numbers[i % 12], 1, 2, 3).empty());
        });
    for (std::thread& thread : threads) thread.join();
}

TEST_F(MessagesTest, installedLanguagesComeFromTheRegistry) {
    HKEY key;
    DWORD error = 0;
    ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE,
                                u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\BackupClient\\Languages", key, error));
    const std::pair<const WCHAR*, std::u16string> values[] = {
        {u"a", u"1031"}, {u"b", u"1033"}, {u"c", u"0"}, {u"d", u"x"}};
    for (const auto& [name, text] : values)
        ASSERT_TRUE(
            setRegValue(key, name, text.c_str(), REG_SZ, static_cast<DWORD>(2 * text.size() + 2), error));
    RegCloseKey(key);
    const std::vector<InstalledLanguage> languages = psGetRegistryLanguage();
    ASSERT_EQ(languages.size(), 2U);
    EXPECT_EQ(languages[0].name, u"English");
    EXPECT_EQ(languages[1].code, "deu");
    EXPECT_EQ(psGetRepositoryName(false, u"C:\\nowhere"), u"qveenu.txt");
}

TEST_F(MessagesTest, eventsReachTheSystemsLog) {
    const std::u16string texts[] = {u"a\nb"};
    psReportEvent(texts, EventSeverity::warning, 3, EventSource::vssPlugin);
    std::ifstream log(machine_.folder() + "/machine/events.log");
    std::string record((std::istreambuf_iterator<char>(log)), {});
    EXPECT_NE(record.find("a b"), std::string::npos) << record;
    EXPECT_NE(record.find("KrvVssPlugin"), std::string::npos) << record;
}

}  // namespace
}  // namespace zar
