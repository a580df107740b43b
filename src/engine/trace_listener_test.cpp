#include "engine/trace_listener.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "engine/test_engine.h"
#include "engine/trace_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

const auto self = static_cast<std::uint32_t>(getpid());

// The listener takes its time to make its pipe. After a machine stood still for seconds both sides have
// given each other up.
TraceReply ask(TraceRequest request, const std::vector<std::string>& items) {
    TraceReply reply;
    Rc rc;
    const bool wasOpen = trIsOpen();
    while ((rc = askForTrace(self, request, items, reply)) == rc::notFound || rc == rc::timedOut) {
        std::this_thread::sleep_for(5ms);
        // What was heard, and only not answered in time, is not to be done twice.
        if (rc == rc::timedOut && request == TraceRequest::enable && !wasOpen) ask(TraceRequest::disable, {});
    }
    EXPECT_EQ(rc, Rc());
    return reply;
}

TEST(TraceListener, switchesTheTraceOfARunningEngine) {
    TestEngine engine("ZARTRACELISTEN YES\n");
    EXPECT_NE(ask(TraceRequest::query, {"BASIC"}).text.find("Disabled"), std::string::npos);
    const std::string file = "TRACEFILE=C:\\home\\asked.txt";
    EXPECT_EQ(ask(TraceRequest::enable, {file, "TRACEFLAGS=SESSION,TXN"}).level, TraceLevel::success);
    ZAR_TRACE(TR_SESSION, "a step of the run\n");
    EXPECT_NE(engine.machine().read("home/asked.txt").find("a step of the run"), std::string::npos);
    EXPECT_NE(ask(TraceRequest::query, {"ON"}).text.find("  TXN\n"), std::string::npos);
    EXPECT_EQ(ask(TraceRequest::enable, {file, "TRACEFLAGS=POLICY"}).level, TraceLevel::warning);
    EXPECT_TRUE(traceOn(TR_POLICY));
    EXPECT_EQ(ask(TraceRequest::disable, {}).level, TraceLevel::success);
    EXPECT_FALSE(trIsOpen());
    EXPECT_FALSE(traceOn(TR_SESSION));
}

TEST(TraceListener, refusesWhatItShouldNotDo) {
    TestEngine engine("ZARTRACELISTEN YES\n");
    engine.machine().write("home/precious", "content");
    std::filesystem::create_symlink(engine.machine().linuxPath("home/precious"),
                                    engine.machine().linuxPath("home/link"));
    for (const std::vector<std::string>& items : std::vector<std::vector<std::string>>{
             {},
             {"TRACESEGSIZE=1001"},
             {"TRACEMAX=4294967296"},
             {"TRACEMAX=1x"},
             {"PASSWORD=x"},
             {"TRACEFILE"},
             {"TRACEFILE=C:\\home\\link"},
             {"TRACEFILE=C:\\home\\link", "TRACEMAX=1"},
         }) {
        const TraceReply reply = ask(TraceRequest::enable, items);
        EXPECT_EQ(reply.level, TraceLevel::error) << (items.empty() ? "" : items.back());
        EXPECT_FALSE(reply.text.empty());
        EXPECT_FALSE(trIsOpen());
    }
    EXPECT_EQ(engine.machine().read("home/precious"), "content");
    EXPECT_EQ(ask(TraceRequest::query, {"NONSENSE"}).level, TraceLevel::error);
}

// Whatever somebody sends, the next one is served, and the engine ends.
TEST(TraceListener, outlivesNonsense) {
    TestEngine engine("ZARTRACELISTEN YES\n");
    (void)ask(TraceRequest::query, {});
    const std::vector<std::uint8_t> verbs[] = {
        {0},
        std::vector<std::uint8_t>(12, 0xFF),
        {0, 12, 8, 0xA5, 0, 6, 4, 0, 0xFF, 0xFF, 0xFF, 0xFF},                     // longer than any verb
        {0, 12, 8, 0xA5, 0, 6, 4, 0, 0, 0, 0, 11},                                // shorter than its header
        {0, 12, 8, 0xA5, 0, 6, 0, 0, 0, 0, 0, 18, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF},  // a field outside
    };
    for (const std::vector<std::uint8_t>& bytes : verbs) {
        PipeTransport pipe;
        ASSERT_EQ(pipe.open(tracePipeName(TracePipe::in, self)), Rc());
        (void)pipe.write(bytes);  // who stood still for seconds has been given up
        (void)pipe.close();
        EXPECT_NE(ask(TraceRequest::query, {"ON"}).text, "");
    }
    PipeTransport silent;
    ASSERT_EQ(silent.open(tracePipeName(TracePipe::in, self)), Rc());
    EXPECT_NE(ask(TraceRequest::query, {"ON"}).text, "");  // it waits no longer than he may be silent
    PipeTransport again;
    ASSERT_EQ(again.open(tracePipeName(TracePipe::in, self)), Rc());
    engine.stop();
}

// The engine's end would take the process with it if the listener went on.
TEST(TraceListener, endsWithTheEngine) {
    const auto stop = [](TestEngine& engine, const char* name) {
        const auto begin = std::chrono::steady_clock::now();
        engine.stop();
        const auto time = std::chrono::steady_clock::now() - begin;
        RecordProperty(name,
                       std::to_string(std::chrono::duration_cast<std::chrono::microseconds>(time).count()));
    };
    TestEngine engine("ZARTRACELISTEN YES\n");
    (void)ask(TraceRequest::query, {});
    stop(engine, "whileItWaitsMicroseconds");

    ASSERT_TRUE(engine.start().ok());
    (void)ask(TraceRequest::query, {});
    PipeTransport commands, answers;
    std::vector<std::uint8_t> begun(20'000);
    do {  // until it has not given up who stood still for seconds
        ASSERT_EQ(answers.create(tracePipeName(TracePipe::out, self)), Rc());
        ASSERT_EQ(commands.open(tracePipeName(TracePipe::in, self)), Rc());
        (void)sendTraceVerb(commands, verb::ClientTraceSignOn());
        (void)sendTraceVerb(commands, verb::ClientTraceQueryCmd());
    } while (answers.accept(20s).failed() || answers.peek(begun, 20s).failed());
    // It writes, and nobody will read.
    stop(engine, "whileItWritesMicroseconds");
}

TEST(TraceListener, isThereOnlyWhenWanted) {
    TestEngine engine;
    TraceReply reply;
    EXPECT_EQ(askForTrace(self, TraceRequest::query, {}, reply), rc::notFound);
}

}  // namespace
}  // namespace zar
