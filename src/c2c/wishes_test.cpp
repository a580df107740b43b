/*
 * Sends requests through the writer and the reader of verbs and checks what comes out at the other
 * end. The first test goes the whole way from typed words to fields, over the wire and back to
 * words; the last does the same for the statistics of a run. Between them the matching of
 * shortened words is checked without a request.
 */
#include "c2c/wishes.h"

#include <gtest/gtest.h>

#include "c2c/run_statistics.h"
#include "wire/verb_reader.h"
#include "wire/verb_writer.h"

namespace zar {
namespace {

// As the other end reads it.
template <class Verb>
Verb arrived(const Verb& sent) {
    // Static, so that the bytes outlive the call. There is one buffer for each type of verb, and
    // the next call with that type overwrites it.
    static std::vector<std::uint8_t> room(1 << 16);
    EXPECT_EQ(writeVerb(sent, room), Rc());
    Verb read;
    EXPECT_EQ(readVerb(*VerbView::of(room), read), Rc());
    return read;
}

TEST(Wishes, haveFieldsForThoseWhoReadNothingElse) {
    const std::vector<std::string> typed = {"-archmc=YEAR", "-deletefiles", "-compression=no", "-absolute"};
    verb::DiBackup request;
    putWishes(typed, request);
    request = arrived(request);
    EXPECT_EQ(request.krvMC.text({}), u"YEAR");
    EXPECT_EQ(request.deleteAfterArchive, 1);
    EXPECT_EQ(request.compression, 0);
    std::vector<std::string> taken = {"-archmc=MONTH"};  // as typed it counts
    takeWishes(request, taken);
    // "-compression" is missing here because "no" left its field at 0, and "-absolute" because no
    // row has it.
    EXPECT_EQ(taken, (std::vector<std::string>{"-archmc=MONTH", "-deletefiles=yes"}));

    verb::DiRestore restore;
    const std::vector<std::string> ofMachine = {"-vmname=web 2", "-vmdiskprovision=thin"};
    putWishes(ofMachine, restore);
    taken.clear();
    takeWishes(arrived(restore), taken);
    // The words come back in the order of the table, so `ofMachine` has to keep that order too.
    EXPECT_EQ(taken, ofMachine);
}

TEST(Wishes, areFoundHoweverTheyAreTyped) {
    for (const char* const word : {"-deletefiles", "-del", "--DELETE=yes", "-deletefiles=1"})
        EXPECT_TRUE(isWished({"-absolute", word}, "-deletefiles")) << word;
    for (const char* const word : {"-deletefiles=no", "-description=a", "-de"})
        EXPECT_FALSE(isWished({word}, "-deletefiles")) << word;
}

TEST(RunStatistics, arriveAsTheyWereCounted) {
    AgentProgress progress{"half"};
    progress.total.objectsSent = 3;
    // Too large for 32 bits, so a counter cut short on the way would show.
    progress.total.bytesTransferred = 1ULL << 40;
    progress.total.lanFree = {1, 2, 3, 4};
    progress.elapsedTime = 90061e6;
    progress.compressionPercent = 40;
    progress.hasEnded = true;
    QzcMiniStat& worker = progress.workers.emplace_back();
    worker.names = {u"fs", u"\\d", u"\\f"};
    worker.percentage = 50;
    verb::DiStatsNew news;
    fillStatistics(progress, news);
    const AgentProgress read = readStatistics(arrived(news));
    EXPECT_EQ(read.line, "half");
    EXPECT_EQ(read.total.objectsSent, 3u);
    EXPECT_EQ(read.total.bytesTransferred, 1ULL << 40);
    EXPECT_EQ(read.total.lanFree, progress.total.lanFree);
    EXPECT_EQ(read.elapsedTime, progress.elapsedTime);
    EXPECT_EQ(read.compressionPercent, 40u);
    EXPECT_TRUE(read.hasEnded);
    ASSERT_EQ(read.workers.size(), 1u);
    EXPECT_EQ(read.workers[0].names.ll, u"\\f");
    EXPECT_EQ(read.workers[0].percentage, 50);
}

}  // namespace
}  // namespace zar
