/*
 * Tests the logs on files of a test machine, mostly through utOpenLog and the writer functions.
 * The fixture writes numbered entries and reads them back from oldest to newest, so that a test
 * can ask for a run without gaps: the newest must be there, and a wrapping log may lack entries at
 * the old end only. Forked processes, kills at odd moments and a limit on file size bring about
 * shared writing, crashes and a full disk.
 */
#include "base/files/log_file.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <regex>
#include <sstream>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/test_messages.h"
#include "base/text/dates.h"
#include "base/text/national_formats.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

class LogTest : public testing::Test {
protected:
    void open(std::uint32_t maximumSize, std::uint32_t retentionDays = keepAllDays, bool savePruned = false) {
        LogSettings settings;
        settings.maximumSize = maximumSize;
        settings.retentionDays = retentionDays;
        settings.savePruned = savePruned;
        ASSERT_TRUE(utOpenLog(logs_.error, u"C:\\logs\\e.log", settings).ok()) << messages_.shown();
    }
    std::string file() const { return machine_.read("logs/e.log"); }

    void write(int from, int to) {
        for (int i = from; i < to; ++i) ASSERT_TRUE(errorLogWrite("entry " + std::to_string(i)).ok());
    }

    // The numbers of the entries in the order in which a reader finds them: behind the mark first.
    std::vector<int> entries() const {
        std::string text = file();
        // In a wrapping log the header gives the offset of the end mark. Newer entries stand
        // before the mark and older ones behind it, so the two parts are swapped.
        if (text.starts_with("LOGHEADERREC ")) {
            const std::size_t next = std::stoul(text.substr(13, 12));
            EXPECT_TRUE(text.substr(next).starts_with("END OF DATA\n")) << next << text;
            // Behind the 12 bytes of the mark may come the rest of an overwritten line, which is
            // skipped. If no further line end is found, the last index is taken and the older part
            // is empty.
            const std::size_t older = std::min(text.find('\n', next + 12), text.size() - 1);
            text =
                text.substr(older + 1) + "\n" + text.substr(text.find('\n') + 1, next - text.find('\n') - 1);
        }
        std::vector<int> numbers;
        // The line end is looked at but not consumed, since it also has to begin the next match.
        const std::regex line(R"((?:^|\n)\S+ \S+ entry (\d+)(?=\n))");
        for (std::sregex_iterator i(text.begin(), text.end(), line), end; i != end; ++i)
            numbers.push_back(std::stoi((*i)[1]));
        return numbers;
    }
    static void expectRun(const std::vector<int>& numbers, int last, std::size_t atLeast) {
        // Checked first, because back() needs at least one number.
        ASSERT_GE(numbers.size(), atLeast);
        EXPECT_EQ(numbers.back(), last);
        for (std::size_t i = 1; i < numbers.size(); ++i) ASSERT_EQ(numbers[i], numbers[i - 1] + 1);
    }
    // The text holds date and time, like the start of a log line.
    static std::string dayBefore(std::uint32_t days) {
        dsDate date = dateFromTime(dateToTime(dateGetCurrent()) - std::int64_t{days} * 86400);
        return dateToString(date);
    }

    TestMachine machine_;
    TestMessages messages_;
    Logs logs_;
    // Declared after the logs, so that it is destroyed before them.
    Present<Logs> present_{logs_};
};

TEST_F(LogTest, linesCarryDateAndEnd) {
    open(0);
    EXPECT_TRUE(errorLogWrite("one").ok());
    // This text brings its own line end and must not get a second one.
    EXPECT_TRUE(errorLogWrite(u"two\n").ok());
    EXPECT_TRUE(std::regex_match(file(), std::regex(R"(\S+ \S+ one\n\S+ \S+ two\n)"))) << file();
    nlLogEnable(false);
    EXPECT_TRUE(errorLogWrite("three").ok());
    EXPECT_EQ(file().find("three"), std::string::npos);
}

TEST_F(LogTest, scheduleLogContinuesALine) {
    ASSERT_TRUE(utOpenLog(logs_.schedule, u"C:\\s.log", {}).ok());
    schedLogWrite("a ");
    schedLogWrite(u"b\n");
    schedLogWrite("c\n");
    EXPECT_TRUE(std::regex_match(machine_.read("s.log"), std::regex(R"(\S+ \S+ a b\n\S+ \S+ c\n)")));
}

TEST_F(LogTest, wrapsInsideItsSizeAndChangesItWithoutLoss) {
    open(2000);
    // 500 entries need more than 2000 bytes, so the log has wrapped, and its size stays exactly at
    // the maximum.
    write(0, 500);
    EXPECT_EQ(file().size(), 2000U);
    expectRun(entries(), 499, 40);

    open(4000);  // larger
    write(500, 520);
    // These are the 40 from before and the 20 new ones.
    expectRun(entries(), 519, 60);
    write(520, 900);
    EXPECT_EQ(file().size(), 4000U);

    open(1500);  // smaller: the newest stay
    EXPECT_LE(file().size(), 1500U);
    expectRun(entries(), 899, 30);
    write(900, 1000);
    expectRun(entries(), 999, 30);

    open(0);  // no longer wrapping
    EXPECT_EQ(file().find("LOGHEADERREC"), std::string::npos);
    expectRun(entries(), 999, 30);
    write(1000, 1010);

    open(3000);  // wrapping again: the old lines move to the prune file
    EXPECT_NE(machine_.read("logs/zarerlog.pru").find("entry 1009\n"), std::string::npos);
    // Unlike a change of size, turning a plain log into a wrapping one leaves no old entry in it.
    EXPECT_TRUE(entries().empty());
    write(1010, 1020);
    expectRun(entries(), 1019, 10);
    open(0);
    EXPECT_TRUE(file().starts_with(dayBefore(0).substr(0, 2))) << file();  // no line of the header
}

TEST_F(LogTest, tellsHowFarItIsWithALongLog) {
    const std::string line = dayBefore(0) + " entry\n";
    std::string lines;
    for (int i = 0; i < 60'000; ++i) lines += line;
    machine_.write("logs/e.log", lines);
    open(1000);
    EXPECT_NE(messages_.shown().find("50000 lines processed"), std::string::npos) << messages_.shown();
}

TEST_F(LogTest, prunesWhatIsTooOld) {
    // An undated line shares the fate of the dated one before it; those ahead of the first date go
    // with the first dated line.
    const std::string old = dayBefore(7) + " old\n continued\n",
                      recent = dayBefore(4) + " recent\n undated\n";
    machine_.write("logs/e.log", "undated\n" + old + recent);
    open(0);
    EXPECT_EQ(file(), "undated\n" + old + recent);
    open(0, 6, true);  // a day may end meanwhile
    EXPECT_EQ(file(), recent);
    EXPECT_EQ(machine_.read("logs/zarerlog.pru"), "undated\n" + old);
    open(0, 4);
    EXPECT_EQ(file(), "");

    // Without a date there is nothing to judge by, and the lines stay.
    machine_.write("logs/e.log", "no date\nanywhere\n");
    open(0, 5);
    EXPECT_EQ(file(), "no date\nanywhere\n");
}

TEST_F(LogTest, changedDateFormatPrunesNothingEarly) {
    NationalFormats formats;
    const Present<NationalFormats> present(formats);
    std::string log;
    // Four lines, two days old and each in another date format, are then read under a fifth. None
    // may be taken for older than five days.
    for (const std::uint32_t code : {1U, 2U, 3U, 5U}) {
        nlSetDateFormat(code);
        nlApplyDateFormat();
        log += dayBefore(2) + " in format " + std::to_string(code) + "\n";
    }
    machine_.write("logs/e.log", log);
    nlSetDateFormat(4);
    nlApplyDateFormat();
    open(0, 5);
    EXPECT_EQ(file(), log);
}

TEST_F(LogTest, killedWriterLosesNothing) {
    open(2000);
    write(0, 100);
    // What a process leaves that is killed between its line and the header.
    std::string text = file();
    const std::size_t next = std::stoul(text.substr(13, 12));
    // The new line lies where the mark was and a new mark follows, while the header still gives
    // the old offset. Opening has to find entry 100 there all the same.
    const std::string line = dateToString(dateGetCurrent()) + " entry 100\nEND OF DATA\n";
    text.replace(next, line.size(), line);
    machine_.write("logs/e.log", text);
    open(2000);
    write(101, 103);
    expectRun(entries(), 102, 40);
}

TEST_F(LogTest, killsAtRandomMomentsLoseNothing) {
    for (int round = 0; round < 40; ++round) {
        machine_.write("logs/e.log", "");
        open(3000);
        write(0, 200);
        const pid_t child = fork();
        if (child == 0) {
            // The size alternates between 2000 and 3000, so each opening has to change the log
            // until the kill.
            for (std::uint32_t size = 2000;; size = 5000 - size) {
                LogSettings settings;
                settings.maximumSize = size;
                static_cast<void>(utOpenLog(logs_.error, u"C:\\logs\\e.log", settings));
            }
        }
        // Between 500 and 9499 microseconds, different in each round: round 1 waits 897, round 23
        // waits 631.
        usleep(static_cast<useconds_t>(500 + round * 397 % 9000));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        open(1900);
        expectRun(entries(), 199, 35);
    }
}

TEST_F(LogTest, fullDiskKeepsTheLog) {
    open(0);
    write(0, 300);
    const std::string before = file();
    // Ignored, so that a write beyond the limit fails instead of ending the process.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // The hard limit stays as it is, so that the soft one can be raised again below. The 300
    // entries already take more than 2000 bytes.
    const rlimit tight{2000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &tight);
    EXPECT_EQ(errorLogWrite("no room"), rc::logWriteFailed);
    LogSettings settings;
    settings.maximumSize = 4000;
    // Opening succeeds though there is no room to rebuild: a warning is shown, and the log goes on
    // unwrapped with its old lines.
    const Rc opened = utOpenLog(logs_.error, u"C:\\logs\\e.log", settings);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_TRUE(opened.ok());
    EXPECT_TRUE(messages_.shows("KMQ1521W"));
    EXPECT_EQ(file(), before);
    write(300, 301);
    expectRun(entries(), 300, 301);
}

TEST_F(LogTest, anotherProcessMayPruneMeanwhile) {
    constexpr int rounds = 150, lines = 40;
    for (int round = 0; round < rounds; ++round) {
        machine_.write("logs/e.log", dayBefore(9) + " old\n");
        open(0);
        std::thread writer([&] { write(0, lines); });
        LogSettings settings;
        settings.retentionDays = 5;
        // A second object has its own mutex and handle, as another process would. The writer has
        // to notice when the file is replaced, or its entries would land in the old one.
        logFileObj other;
        EXPECT_TRUE(utOpenLog(other, u"C:\\logs\\e.log", settings).ok());
        writer.join();
        expectRun(entries(), lines - 1, lines);
    }
}

TEST_F(LogTest, severalProcessesWriteOneWrappingLog) {
    constexpr int writers = 4, lines = 100;
    open(20000);
    std::vector<pid_t> children;
    for (int writer = 0; writer < writers; ++writer) {
        children.push_back(fork());
        if (children.back() != 0) continue;
        LogSettings settings;
        settings.maximumSize = 20000;
        logFileObj own;
        bool good = own.open(u"C:\\logs\\e.log", settings).ok();
        // Each writer has its own hundred numbers: writer 2 writes 200 to 299.
        for (int i = 0; i < lines; ++i)
            good =
                own.write("entry " + std::to_string(writer * lines + i), logFileObj::LineEnd::ensure).ok() &&
                good;
        // Ends the child here, without the remaining tests and without destructors of what it
        // copied from the parent.
        _exit(good ? 0 : 1);
    }
    for (const pid_t child : children) {
        int status = 1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    std::vector<int> numbers = entries();
    // Lines of different processes interleave, so they are sorted before all 400 are looked for.
    std::ranges::sort(numbers);
    expectRun(numbers, writers * lines - 1, writers * lines);
}

TEST_F(LogTest, losesItsOlderHalfAtItsLimit) {
    LogSettings settings;
    settings.limit = 4000;
    ASSERT_TRUE(utOpenLog(logs_.error, u"C:\\logs\\e.log", settings).ok());
    for (int i = 0; i < 1000; i += 50) {
        write(i, i + 50);
        // The length is checked before an entry is added, so the file may pass 4000 by one entry.
        EXPECT_LE(file().size(), 4100U);
        expectRun(entries(), i + 49, 50);
    }
}

TEST_F(LogTest, countsLinesThatComeAgain) {
    LogSettings settings;
    settings.countsRepeated = true;
    ASSERT_TRUE(utOpenLog(logs_.error, u"C:\\logs\\e.log", settings).ok());
    for (const char* line : {"a", "b", "b", "c", "b", "c"}) EXPECT_TRUE(errorLogWrite(line).ok());
    EXPECT_TRUE(logs_.error.close().ok());
    const std::string text = std::regex_replace(file(), std::regex(R"((^|\n)\S+ \S+ )"), "$1");
    // At close, b came twice more and gets a count, c came once more and is simply written again,
    // and a has nothing to tell.
    EXPECT_EQ(text, "a\nb\nc\nb (2 times more)\nc\n");
}

TEST_F(LogTest, tellsWhyItCannotOpen) {
    machine_.write("file", "");
    EXPECT_TRUE(utOpenLog(logs_.error, u"C:\\file\\e.log", {}).failed());
    EXPECT_TRUE(
        messages_.shows("KMQ1398E Log file '" + machine_.folder() + "/C/file/e.log' cannot be opened"))
        << messages_.shown();
    EXPECT_TRUE(utOpenLog(logs_.error, u"", {}).failed());
}

TEST_F(LogTest, auditLogInUnicode) {
    LogSettings settings;
    settings.unicode = true;
    ASSERT_TRUE(utOpenLog(logs_.audit, u"C:\\a.log", settings).ok());
    auditLogWrite(u"\u00e4\n");
    const std::string bytes = machine_.read("a.log");
    EXPECT_TRUE(bytes.starts_with("\xFF\xFE"));
    // The letter is E4 00 and the line end 0D 00 0A 00. The length is given because the bytes
    // contain zeros.
    EXPECT_TRUE(bytes.ends_with(std::string("\xE4\0\r\0\n\0", 6)));
}

// U+009B begins a terminal command, and with 2J it would clear the screen. One question mark takes
// its place in all three logs.
TEST_F(LogTest, givesNoOrdersToTerminals) {
    ASSERT_TRUE(utOpenLog(logs_.error, u"C:\\e.log", {}).ok());
    ASSERT_TRUE(utOpenLog(logs_.schedule, u"C:\\s.log", {}).ok());
    ASSERT_TRUE(utOpenLog(logs_.audit, u"C:\\a.log", {}).ok());
    (void)errorLogWrite(u"file \u009B2J\n");
    schedLogWrite(u"file \u009B2J\n");
    auditLogWrite(u"file \u009B2J\n");
    for (const char* const log : {"e.log", "s.log", "a.log"})
        EXPECT_TRUE(machine_.read(log).ends_with("file ?2J\n")) << log;
}

}  // namespace
}  // namespace zar
