/*
 * Tests how a run counts, asks, aborts and reports, and how a status block computes its figures.
 * Calls go in through tasklets as workers make them, and the results are read back through
 * readStatistics(), the Output below or a block used directly. Runs made with Drain::byWorkers
 * handle their messages inside the reporting call, so those tests need no second thread; the runs
 * with the default drain have ccMsgLoop() working beside other threads.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <thread>
#include <vector>

#include "base/answer.h"
#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "platform/test_machine.h"
#include "status/return_code_messages.h"
#include "status/statistics_lines.h"
#include "status/status_report.h"
#include "status/task_status.h"

namespace zar {
namespace {

class Status : public testing::Test {
protected:
    TestMachine machine_;
    TestMessages messages_;
    fileSpec_t file_ = fmNewFileSpec(u"\\\\pc\\c$", u"\\data", u"\\f");

    // The event points to file_ and does not copy it, so a test can change the names there, and
    // the event must not outlive the fixture.
    BackupEvent about(std::uint64_t size, Rc result = {}) {
        BackupEvent event;
        event.spec = &file_;
        event.size = size;
        event.action = AddCode::backupFile;
        event.objectType = 0x249;
        event.result = result;
        return event;
    }
};

// Counts what it is shown and answers questions as it is told.
struct Output : QzcStatusOutput {
    Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
        ++shown[message.msgID];
        if (message.wantsAnswer) message.answer = answer;
        // Comes back for each message, question or not, so setting result to rc::abortedByUser
        // makes the next message shown abort the run.
        return result;
    }
    std::map<TaskletMsgId, int> shown;
    Rc answer = rc::success, result = rc::success;
};

// Codes may share a message, as 4402 and 4403 do. The code is streamed so that a failing row can
// be told from the others.
TEST_F(Status, everyReturnCodeHasItsMessage) {
    struct {
        int code;
        unsigned message;
    } const cases[] = {
        {0, 302},   {-1, 5283}, {-452, 1475},  {-450, 1473},  {2022, 228},   {2027, 233},
        {64, 1365}, {65, 1364}, {4402, 24409}, {4403, 24409}, {7144, 14442}, {140, 11574},
    };
    for (const auto& c : cases) EXPECT_EQ(QzcRCMap::ccMap(c.code).number(), c.message) << c.code;
}

// Four workers with 1000 objects of 10 bytes make 4000 objects and 40000 bytes. A count lost or
// taken twice between the threads would show in these totals.
TEST_F(Status, aRunAddsUpWhatItsWorkersReport) {
    QzcTaskStatus run(nullptr, RunKind::incremental);
    constexpr int workers = 4, objects = 1000;
    std::atomic<bool> finished{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < workers; ++i)
        threads.emplace_back([&] {
            const auto tasklet = run.ccAddTasklet(nullptr);
            for (int n = 0; n < objects; ++n) {
                EXPECT_EQ(tasklet->ccBackStatusCallbackRoutine(BackupNews::inspected, about(10)),
                          rc::success);
                EXPECT_EQ(tasklet->ccBackStatusCallbackRoutine(BackupNews::committed, about(10)),
                          rc::success);
                EXPECT_EQ(tasklet->ccMsgTimer({.bytes = 10, .microseconds = 1}), rc::success);
            }
            // The tasklet is gone before the figures are read, so its counts have to survive in
            // the run.
            run.ccDeleteTasklet(tasklet);
        });
    std::thread end([&] {
        for (std::thread& thread : threads) thread.join();
        // Set before wakeUp(): the loop that wakes then finds the run finished, where the other
        // order could let it sleep once more, for up to a second.
        finished = true;
        run.wakeUp();
    });
    EXPECT_NE(run.ccMsgLoop(finished, true), rc::abortedByUser);
    end.join();
    run.readStatistics([](const QzcStatusBlock& block) {
        EXPECT_EQ(block.total.objectsInspected, 4000u);
        EXPECT_EQ(block.total.objectsSent, 4000u);
        EXPECT_EQ(block.total.bytesInspected, 40000u);
        EXPECT_EQ(block.total.bytesTransferred, 40000u);
    });
}

TEST_F(Status, whatIsCommittedCountsOnceWithTheBytesThatWeSent) {
    struct {
        AddCode action;
        std::uint32_t TaskletCounters::*counter;
        bool hasBytes;
    } const cases[] = {
        {AddCode::backupDirectory, &TaskletCounters::objectsSent, true},
        {AddCode::virtualMachine, &TaskletCounters::objectsSent, true},
        {AddCode::nas, &TaskletCounters::objectsSent, false},  // the file server has sent them
        {AddCode::expire, &TaskletCounters::objectsExpired, false},
        {AddCode::rebind, &TaskletCounters::objectsRebound, false},
        {AddCode::archiveFileAndDelete, &TaskletCounters::objectsDeleted, false},
    };
    // A fresh run for each row keeps the expected counter at exactly 1. Each event carries 7 bytes
    // before compression, and hasBytes says whether they may enter the total.
    for (const auto& c : cases) {
        QzcTaskStatus run(nullptr, RunKind::incremental, {}, QzcTaskStatus::Drain::byWorkers);
        BackupEvent event = about(1);
        event.action = c.action;
        event.bytesPreCompress = 7;
        // The run keeps the tasklet in its list after this temporary pointer is gone, so
        // readStatistics() still collects its counts.
        EXPECT_EQ(run.ccAddTasklet(nullptr)->ccBackStatusCallbackRoutine(BackupNews::committed, event), Rc());
        run.readStatistics([&](const QzcStatusBlock& block) {
            EXPECT_EQ(block.total.*c.counter, 1u) << static_cast<int>(c.action);
            EXPECT_EQ(block.total.bytesPreCompress, c.hasBytes ? 7u : 0u) << static_cast<int>(c.action);
        });
    }
}

TEST_F(Status, aQuestionWaitsForItsAnswerAndAnAbortReachesEveryWorker) {
    Output output;
    output.answer = answer::yesToAll;
    QzcTaskStatus run(nullptr, RunKind::restore, {}, QzcTaskStatus::Drain::byWorkers);
    run.ccSetStatusOutput(&output, {.console = false});
    const auto tasklet = run.ccAddTasklet(nullptr);
    restNotifyInfo info;
    EXPECT_EQ(tasklet->ccRestStatusCallbackRoutine(RestoreNews::fileExists, info, 108), answer::yesToAll);
    // A file that is to be skipped gives skipThis although the output is set to answer yesToAll.
    // It is shown all the same, hence the count of 2.
    info.promptKind = PromptKind::skip;
    EXPECT_EQ(tasklet->ccRestStatusCallbackRoutine(RestoreNews::fileExists, info, 144), answer::skipThis);
    EXPECT_EQ(output.shown[TaskletMsgId::fileExists], 2);

    output.answer = answer::noMoreKeys;  // no key, and don't ask again
    EXPECT_EQ(tasklet->ccRestStatusCallbackRoutine(RestoreNews::keyWanted, info), answer::skipped);
    // Answered from memory: the run has turned noMoreKeys into skipped and noted it, so the output
    // sees one question and not two.
    EXPECT_EQ(tasklet->ccRestStatusCallbackRoutine(RestoreNews::keyWanted, info), answer::skipped);
    EXPECT_EQ(output.shown[TaskletMsgId::restoreKeyWanted], 1);

    // The first call meets the abort at the output; the second, on a tasklet added afterwards,
    // shows that it holds for the whole run.
    output.result = rc::abortedByUser;
    EXPECT_EQ(tasklet->ccBackStatusCallbackRoutine(BackupNews::started, about(1)), rc::abortedByUser);
    EXPECT_EQ(run.ccAddTasklet(nullptr)->ccMsgTimer({}), rc::abortedByUser);
}

TEST_F(Status, aFailureCountsOnceAndStandsEscapedInTheReport) {
    file_.ll = u"\\<script>";
    QzcTaskStatus run(nullptr, RunKind::incremental, {}, QzcTaskStatus::Drain::byWorkers);
    const auto tasklet = run.ccAddTasklet(nullptr);
    std::atomic<std::uint32_t> ofRequest{0};
    BackupEvent event = about(1, rc::accessDenied);
    event.requestFailures = &ofRequest;
    EXPECT_EQ(tasklet->ccBackStatusCallbackRoutine(BackupNews::failed, event), rc::success);
    EXPECT_EQ(tasklet->ccBackStatusCallbackRoutine(BackupNews::failed, about(1, 702)),
              rc::success);  // told elsewhere
    EXPECT_EQ(ofRequest, 1u);
    run.readStatistics([](const QzcStatusBlock& block) {
        EXPECT_EQ(block.total.objectsFailed, 1u);
        ASSERT_EQ(block.failures.size(), 1u);
        const std::string page = statusReport(block);
        // The file name holds a tag, which the page must carry as text and not as markup.
        EXPECT_NE(page.find("&lt;script&gt;"), page.npos);
        EXPECT_EQ(page.find("<script>"), page.npos);
    });
}

TEST_F(Status, aRunGoesOnWithTheFiguresOfAnother) {
    QzcStatusBlock first(RunKind::vmBackup, u""), next(RunKind::vmBackup, u"");
    first.total.objectsSent = 3;
    first.elapsedTime = 90e6;
    first.ccAddFailure(rc::accessDenied, 14005, {u"\\\\anna\\c$", u"\\d", u"\\f"});
    StatisticsSummary summary;
    first.ccGetSummary(summary);
    next.ccSetSummary(summary);
    next.ccComputeStats();
    EXPECT_EQ(next.total.objectsSent, 3u);
    // 90 seconds in microseconds. Only a lower bound is asked for, which leaves room for time that
    // the second block adds itself.
    EXPECT_GE(next.elapsedTime, 90e6);
    EXPECT_EQ(next.failures.size(), first.failures.size());
}

TEST_F(Status, whoeverHasALoopOfHisOwnHoldsTheOtherOff) {
    Output output;
    QzcTaskStatus run(nullptr, RunKind::restore);
    run.ccSetStatusOutput(&output, {.console = false, .outputMode = 2});
    // Taken before the other thread starts, so that its ccMsgLoop() has to stop at the lock in
    // HandleMessages() until ccUnlockMsgs().
    run.ccLockAndHandleMsgs();
    std::atomic<bool> finished{false};
    std::atomic<bool> ended{false};
    // finished stays false throughout; the loop ends because wait is false, which allows it one
    // pass.
    std::thread loop([&] {
        (void)run.ccMsgLoop(finished, false);
        ended = true;
    });
    // This thread holds the lock already and takes it again inside, so the lock has to be
    // recursive.
    run.ccSetOutputFlagAndHandleMsgs();
    run.ccSetOutputOption(7);
    EXPECT_FALSE(ended) << "it shows nothing meanwhile";
    run.ccUnlockMsgs();
    loop.join();
    EXPECT_EQ(run.ccGetOutputMode(), 2u);
    EXPECT_EQ(output.outputFlag, 1u);
    EXPECT_EQ(output.outputOption, 7u);
    EXPECT_TRUE(output.complete);
}

TEST_F(Status, theKindOfRunDecidesTheLines) {
    // Tells whether the lines for a kind of run include a message. The checks below show that
    // dedup takes 14965 away from an incremental run.
    const auto has = [](RunKind kind, std::uint32_t message, bool dedup = false) {
        QzcStatusBlock block(kind, u"");
        for (const StatisticsLine& line : statisticsLines(block, dedup, false))
            if (line.message.number() == message) return true;
        return false;
    };
    EXPECT_TRUE(has(RunKind::incremental, 14952));
    EXPECT_TRUE(has(RunKind::incremental, 14965));
    EXPECT_FALSE(has(RunKind::incremental, 14965, true));
    EXPECT_TRUE(has(RunKind::restore, 14955));
    EXPECT_FALSE(has(RunKind::restore, 14976));
}

TEST(StatusBlock, reductionsFollowFromTheCounters) {
    QzcStatusBlock block(RunKind::incremental, u"");
    // Nothing has been inspected yet, so the reduction must come out as 0 and not divide by zero.
    block.ccComputeStats();
    EXPECT_EQ(block.totalReduction, 0u);
    block.total.bytesInspected = 100;
    block.ccComputeStats();
    // 100 bytes inspected with all other counters at 0 is a full reduction, counted in hundredths
    // of a percent.
    EXPECT_EQ(block.totalReduction, 10000u);
    block.total.bytesPreCompress = 100;
    block.total.bytesPostCompress = 40;
    block.ccComputeStats();
    // All 100 inspected bytes now stand before compression, so this figure falls to 0. The 40
    // bytes left of 100 show up in compressionPercent instead, as 60.
    EXPECT_EQ(block.totalReduction, 0u);
    EXPECT_EQ(block.compressionPercent, 60);
}

}  // namespace
}  // namespace zar
