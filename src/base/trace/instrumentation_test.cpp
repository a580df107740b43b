/*
 * Runs an instrObj on a test machine's disk and checks the report it leaves. Tests call start(),
 * make marks, either through InstrInterval or directly on the object, and then call report(),
 * which destroys the object and reads the file. One test may go round twice, and the file then
 * holds both runs.
 */
#include "base/trace/instrumentation.h"

#include <gtest/gtest.h>

#include <regex>
#include <thread>

#include "base/current.h"
#include "base/messages/test_messages.h"
#include "base/threads/threads.h"
#include "platform/processes/process.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using enum InstrCategory;

// The object and its Present are optional so that a test can end them before the fixture does.
// machine_ is declared first and so outlives them, as the report is written to its disk.
class Instrumentation : public testing::Test {
protected:
    void start(std::uint16_t classes) {
        ASSERT_EQ(object_.emplace().instrInit(u"C:\\log\\zarerror.log", classes, false), Rc());
        present_.emplace(*object_);
        // All three classes are started whatever the mask says, so a test can show that a class
        // outside the mask leaves no row.
        for (const InstrClass each : {instrDetail, instrApi, instrDbOps}) object_->instrStart(each);
    }
    std::string report() {
        // The object is withdrawn before it is destroyed, so that current<instrObj>() does not
        // lead to a dead one. start() must come before the next use of object_.
        present_.reset();
        object_.reset();
        return machine_.read("log/zarinstr.report.p" + std::to_string(GetCurrentProcessId()));
    }
    // What stands in a row behind the name: seconds, average, count.
    static std::vector<double> row(const std::string& report, const std::string& name) {
        std::smatch found;
        const std::regex line("\n" + name + " +([0-9.]+)\t +([0-9.]+)\t +([0-9]+)\n");
        // An empty vector means that there is no such row; callers check the size before they
        // index.
        if (!std::regex_search(report, found, line)) return {};
        return {std::stod(found[1]), std::stod(found[2]), std::stod(found[3])};
    }

    TestMachine machine_;
    TestMessages messages_;
    std::optional<instrObj> object_;
    std::optional<Present<instrObj>> present_;

    Instrumentation() { machine_.write("log/zarerror.log", ""); }
};

TEST_F(Instrumentation, chargesTimeToWhatIsDoneInnermost) {
    start(instrDetail);
    {
        const InstrInterval file(fileIo);
        std::this_thread::sleep_for(20ms);
        {
            const InstrInterval packing(compression);
            std::this_thread::sleep_for(40ms);
        }
        const InstrInterval database(dbQuery);  // its class is not wanted
    }
    std::this_thread::sleep_for(10ms);
    const std::string text = report();
    const auto file = row(text, "File I/O"), packing = row(text, "Compression"), rest = row(text, "Other");
    ASSERT_TRUE(file.size() == 3 && packing.size() == 3 && rest.size() == 3) << text;
    // Sleeps may last longer but not shorter, hence lower bounds alone. The sum below catches
    // double counting: 0.02 + 0.04 + 0.01 is about 0.07, but 0.11 if the inner 40 ms also counted
    // for the file.
    EXPECT_GE(file[0], 0.02);
    EXPECT_GE(packing[0], 0.04);
    EXPECT_GE(rest[0], 0.01);
    EXPECT_EQ(file[2], 1);
    EXPECT_TRUE(row(text, "DB Query").empty());
    std::smatch elapsed;
    ASSERT_TRUE(std::regex_search(text, elapsed, std::regex("Elapsed time = +([0-9.]+) sec")));
    EXPECT_NEAR(std::stod(elapsed[1]), file[0] + packing[0] + rest[0], 0.002);  // as far as it is shown
}

TEST_F(Instrumentation, tellsOfMarksThatDoNotFit) {
    start(instrDetail);
    object_->instrBegin(fileIo);
    object_->instrEnd(compression);
    object_->instrBegin(crc);  // nothing counts any more
    std::string text = report();
    EXPECT_NE(text.find("Completion status: Invalid category end call"), std::string::npos);
    EXPECT_TRUE(row(text, "CRC").empty());

    start(instrDetail);
    // One more than the 49 that may nest. The file still holds the first run's text, so the search
    // is for a status which that run did not write.
    for (int i = 0; i < 50; ++i) object_->instrBegin(fileIo);
    text = report();
    EXPECT_NE(text.find("Completion status: Stack overflow"), std::string::npos);
}

// Threads come and go while others end the measuring.
TEST_F(Instrumentation, mayEndWhileThreadsWork) {
    start(instrDetail | instrDbOps);
    std::atomic<bool> ends{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            while (!ends) {
                const InstrInterval file(fileIo);
                const InstrInterval database(dbQuery);
            }
        });
    std::this_thread::sleep_for(5ms);
    // The threads may be inside a database mark at this moment, and their file marks go on being
    // measured.
    object_->instrStop(instrDbOps);
    object_->instrAddComment("that was it");
    std::this_thread::sleep_for(5ms);
    ends = true;
    // An interval calls instrEnd on the object it began with, so the threads must be gone before
    // report() destroys it.
    for (std::thread& thread : threads) thread.join();
    EXPECT_NE(report().find("that was it"), std::string::npos);
    EXPECT_EQ(instrObj::started, 0);
}

}  // namespace
}  // namespace zar
