/*
 * Tests tracing from the ZAR_TRACE macro down to the bytes in the files, on a TestMachine that
 * holds the C: drive. A typical test opens a trace with chosen classes, writes, closes it and
 * reads the file back. Returns are taken out before texts are compared, except where a wrapping
 * trace is checked at exact offsets. Tests with the fixture have a current Trace from the start;
 * the ones without it cover lines that find no trace, or one that is just going away.
 */
#include "base/trace/trace.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <map>
#include <regex>
#include <set>
#include <thread>
#include <vector>

#include "base/current.h"
#include "base/messages/print.h"
#include "base/trace/trace_diagnostics.h"
#include "base/trace/trace_output.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

class TraceTest : public testing::Test {
protected:
    // Without the prefixes, so that lines can be compared.
    void open(const char* name, const char* flags) {
        // The prefixes go off only after the flags are set, because the first list of flags
        // switches them on. A failed ASSERT_TRUE leaves this helper alone, and the test that
        // called it runs on.
        ASSERT_TRUE(traceSetFlags(flags).ok());
        ASSERT_TRUE(traceOpen(name, false).ok());
        setTraceClass(TR_PREFIX, false);
        setTraceClass(TR_TIMESTAMP, false);
    }
    static std::string withoutReturns(std::string text) {
        std::erase(text, '\r');
        return text;
    }

    // The order matters: present_ refers to trace_, and members are destroyed in reverse, so the
    // machine outlives the trace that writes to it.
    TestMachine machine_;
    Trace trace_{ProgramType::backup, [] { return TraceThread{u"worker", 7}; }};
    Present<Trace> present_{trace_};
};

TEST_F(TraceTest, lineCarriesThePrefixesThatAreOn) {
    ASSERT_TRUE(traceSetFlags("SESSION PID TID CLIENTTYPE").ok());
    ASSERT_TRUE(traceOpen("C:\\t.trc", false).ok());
    std::thread([] { ZAR_TRACE(TR_SESSION, "rc = %d", 7); }).join();
    traceClose();
    const std::string text = withoutReturns(machine_.read("t.trc"));
    // The name and number come from the fixture's TraceThread. The message is passed without a
    // line end, yet the pattern wants one: the trace adds it.
    EXPECT_TRUE(std::regex_search(
        text, std::regex(R"(\n +worker thread +7=+>\n\S+ \S+\.\d{3} \[\d{6,}\] \[\d+\] \[ctCLBackup  \]: )"
                         R"(base/trace/trace_test\.cpp *\( *\d+\): rc = 7\n)")))
        << text;
}

TEST_F(TraceTest, switchedOffCallEvaluatesNothing) {
    int evaluated = 0;
    // The increment shows whether the arguments are evaluated. The macro has to test the class
    // first; a plain function call would leave 1 here.
    ZAR_TRACE(TR_SESSION, "%d", ++evaluated);
    EXPECT_EQ(evaluated, 0);
}

TEST_F(TraceTest, keepsErrnoAndShowsScopes) {
    open("C:\\t.trc", "ENTER EXIT");
    Rc rc;
    errno = 33;
    {
        const TraceScope scope("work", &rc);
        // The scope holds a pointer to rc, so its last line shows the value at the time of
        // leaving, 104, not the one it started with.
        rc = 104;
    }
    EXPECT_EQ(errno, 33);
    traceClose();
    EXPECT_TRUE(
        withoutReturns(machine_.read("t.trc")).ends_with("ENTER =====> work\nEXIT  <===== work, rc = 104\n"));
}

TEST_F(TraceTest, firstListStartsWithPrefixAndTimestamp) {
    ASSERT_TRUE(traceSetFlags("ALL -TIMESTAMP").ok());
    EXPECT_TRUE(traceOn(TR_PREFIX));
    EXPECT_FALSE(traceOn(TR_TIMESTAMP));
    // Closing switches the classes off even though no trace was opened.
    traceClose();
    EXPECT_FALSE(traceOn(TR_PREFIX));
}

TEST_F(TraceTest, consoleGetsTheTextAlone) {
    std::string shown;
    int last = -1;
    trSetOutputCallback([&](TraceConsole what, std::string_view text) {
        last = static_cast<int>(what);
        shown += text;
        ZAR_TRACE(TR_SESSION, "from inside");  // dropped, or this would never end
        return true;
    });
    ASSERT_TRUE(traceSetFlags("SESSION").ok());
    testing::internal::CaptureStdout();
    // The lower case gets through, although TraceOutput::open compares with CONSOLE exactly: the
    // name is folded on the way there.
    ASSERT_TRUE(traceOpen("console", false).ok());
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Tracing to stderr\n");
    traceWrite("hello\n");
    psFputs("said\n", stdout);  // what people see stands between the lines
    EXPECT_EQ(shown, "hello\nsaid\n");
    traceClose();
    // 2 is TraceConsole::stop, which close sends after the last text.
    EXPECT_EQ(last, 2);
}

TEST_F(TraceTest, listingsHideSecretsAndNameTheClasses) {
    open("C:\\t.trc", "SESSION TXN");
    ASSERT_TRUE(trSetTestFlags(R"(ADLDAPPASSWORD:"hush")").ok());
    trPrintEnabledClasses();
    trPrintEnabledTestFlags();
    const std::string status = trStatus(TraceStatus::all);
    traceClose();
    const std::string text = withoutReturns(machine_.read("t.trc"));
    EXPECT_NE(text.find("SESSION, TXN\n\nTracing is active to file '" + machine_.linuxPath("t.trc") + "'"),
              text.npos)
        << text;
    EXPECT_NE(text.find("ADLDAPPASSWORD:****"), text.npos);
    // The search covers the whole file, so the value may not appear in the listing or anywhere
    // else in the trace.
    EXPECT_EQ(text.find("hush"), text.npos);
    EXPECT_NE(status.find("  SESSION                ON "), status.npos) << status;
}

TEST_F(TraceTest, dumpsMemoryInLines) {
    open("C:\\t.trc", "SESSION");
    std::vector<std::uint8_t> bytes(20, 'A');
    trDumpMemory(bytes, 16);
    traceClose();
    const std::string text = withoutReturns(machine_.read("t.trc"));
    EXPECT_NE(text.find("41 41 41 41     AAAAAAAAAAAAAAAA\n"), text.npos) << text;
    // The second line has 4 of 16 bytes. The 12 missing ones leave three columns each, so that the
    // characters stand below those of the full line.
    EXPECT_NE(text.find("41 41 41 41 " + std::string(12 * 3 + 4, ' ') + "AAAA\n\n"), text.npos) << text;
}

TEST(TraceSizes, divideTheTraceIntoSegments) {
    struct {
        unsigned maximum, segment, count, last;
    } const cases[] = {
        {2500, 0, 3, 500}, {2000, 0, 2, 1000}, {10, 4, 3, 2}, {10, 20, 1, 10}, {1000, 0, 0, 0}};
    for (const auto& c : cases) {
        TraceSizes sizes;
        // With a segment size set first, the count is unbounded until setMaximum works it out
        // again. In the case {10, 20} the segment shrinks to 10, which leaves one file.
        if (c.segment != 0) sizes.setSegment(c.segment);
        sizes.setMaximum(c.maximum);
        EXPECT_EQ(sizes.segmentCount, c.count) << c.maximum;
        EXPECT_EQ(sizes.lastSegment, c.last) << c.maximum;
    }
    TraceSizes endless;
    endless.setSegment(5);
    EXPECT_EQ(endless.segmentCount, TraceSizes::unbounded);
}

// The lines of a wrapped trace in the order of time; the oldest one is cut.
std::vector<std::string> linesInOrder(const std::string& file) {
    const std::string mark = "\r\nEND OF DATA";
    const std::size_t end = file.find(mark);
    EXPECT_EQ(file.find(mark, end + 1), file.npos) << "two marks";
    // Behind the mark and its blank line stands the oldest text, whose first line is partly
    // overwritten and is skipped. The newest text lies between the header line and the mark, so it
    // is put second.
    const std::size_t older = file.find('\n', file.find("\r\n\r\n", end) + 4);
    std::string text = file.substr(older + 1) + file.substr(file.find('\n') + 1, end - file.find('\n') - 1);
    std::vector<std::string> lines;
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);)
        if (line.starts_with("line ")) lines.push_back(line);
    return lines;
}

TEST_F(TraceTest, eightThreadsTearNothingInAWrappingTrace) {
    // 48000 lines of about 42 bytes make some 2 MB, so a trace of 1 MB has to wrap.
    constexpr int threads = 8, lines = 6000;
    trSetMaxSize(1);
    open("C:\\wrap.trc", "SESSION");
    std::vector<std::thread> workers;
    for (int t = 0; t < threads; ++t)
        workers.emplace_back([t] {
            for (int i = 0; i < lines; ++i)
                ZAR_TRACE(TR_SESSION, "line %d %d %s end", t, i,
                          std::string(static_cast<std::size_t>(i % 50), 'x'));
        });
    for (std::thread& worker : workers) worker.join();

    const std::string open = machine_.read("wrap.trc");
    EXPECT_LE(open.size(), std::size_t{1} << 20);
    EXPECT_GT(open.size(), (std::size_t{1} << 20) - 200);
    ASSERT_TRUE(open.starts_with("KRV Trace   "));
    // The 12 bytes of the start text are followed by 12 columns with the offset at which the mark
    // stands. The file is read while the trace is still open, so both must be right after each
    // write.
    const std::size_t next = std::stoul(open.substr(12, 12));
    EXPECT_EQ(open.substr(next, 17), "\r\nEND OF DATA\r\n\r\n");

    std::map<int, int> last;
    const std::regex whole(R"(line (\d) (\d+) x* end\r)");
    for (const std::string& line : linesInOrder(open)) {
        std::smatch match;
        ASSERT_TRUE(std::regex_match(line, match, whole)) << line;
        const int t = std::stoi(match[1]), i = std::stoi(match[2]);
        // The first line left of a thread may have any number, as older ones are overwritten. From
        // there on a gap or a repeated number means a lost or torn line.
        if (last.contains(t)) {
            EXPECT_EQ(i, last[t] + 1) << line;
        }
        last[t] = i;
    }
    // One thread is enough: the others may have finished so early that their last lines were
    // overwritten.
    EXPECT_TRUE(std::ranges::any_of(last, [](const auto& each) { return each.second == lines - 1; }));

    traceClose();
    EXPECT_EQ(machine_.read("wrap.trc").substr(next, 24), "\r\nEND OF DATA - close\r\n\r");
    // The next run goes on behind it.
    trSetMaxSize(1);
    // Needs this->, because the local string open hides the method.
    this->open("C:\\wrap.trc", "SESSION");
    ZAR_TRACE(TR_SESSION, "line of the next run");
    const std::string again = machine_.read("wrap.trc");
    EXPECT_NE(again.find("- close\r\n\r\nBEGINNING NEW TRACE\r\n\r\nline of the next run"), again.npos);
}

TEST_F(TraceTest, segmentsFollowEachOther) {
    trSetMaxSize(3);
    trSetSegSize(2);
    open("C:\\seg.trc", "SESSION");
    const std::string filler(10000, 'f');
    // The segments hold 2 and 1 MB, and 330 lines of about 10 KB make 3.3 MB. So the trace fills
    // both and comes back to the first, which then names segment 2 as the one before it.
    for (int i = 0; i < 330; ++i) ZAR_TRACE(TR_SESSION, "%d %s", i, filler);
    traceClose();
    const std::string first = machine_.read("seg.trc.1"), second = machine_.read("seg.trc.2");
    EXPECT_LE(first.size(), std::size_t{2} << 20);
    EXPECT_LE(second.size(), std::size_t{1} << 20);
    EXPECT_TRUE(second.ends_with("\r\nContinued at beginning of segment 1\r\n\r\n"));
    EXPECT_NE(first.find("Continued from end of segment 2"), first.npos);
    EXPECT_FALSE(machine_.exists("seg.trc"));
}

TEST_F(TraceTest, fullDiskEndsTheTraceWithOneNotice) {
    open("C:\\t.trc", "SESSION");
    // By default this signal ends the process when a write passes the limit. Ignored, it lets the
    // write fail with an error that the trace can handle.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit tight{4096, before.rlim_max};
    testing::internal::CaptureStdout();
    setrlimit(RLIMIT_FSIZE, &tight);
    for (int i = 0; i < 100; ++i) ZAR_TRACE(TR_SESSION, "%s", std::string(500, 'x'));
    // The limit holds for the whole process, so it is lifted before anything else writes a file.
    setrlimit(RLIMIT_FSIZE, &before);
    // Only some of the 100 lines fit into 4096 bytes. One notice for all the rest shows that the
    // first failure switches tracing off.
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Unable to write to trace file " + machine_.linuxPath("t.trc") + ". Tracing disabled.\n");
    EXPECT_FALSE(trIsActive());
}

TEST(TraceWithoutAnEngine, saysNothing) {
    // With the class on, the macro gets past its first test and has to cope with there being no
    // trace. Classes outlive the test, so it is switched off again at the end.
    setTraceClass(TR_SESSION);
    ZAR_TRACE(TR_SESSION, "nobody listens");
    traceWrite("x");
    EXPECT_FALSE(trIsActive());
    setTraceClass(TR_SESSION, false);
}

TEST(TraceTeardown, lateLinesFindNoTrace) {
    TestMachine machine;
    std::atomic<bool> stop = false;
    // This thread writes without a pause while 200 traces are made and destroyed, so its lines
    // fall into each stage of a trace's life. None of the traces is closed by hand; their
    // destructors have to do it.
    std::thread late([&] {
        while (!stop) traceLine("late");
    });
    for (int i = 0; i < 200; ++i) {
        Trace trace(ProgramType::backup);
        const Present<Trace> present(trace);
        static_cast<void>(traceSetFlags("SESSION"));
        EXPECT_TRUE(traceOpen("C:\\t.trc", false).ok());
    }
    stop = true;
    late.join();
}

}  // namespace
}  // namespace zar
