#include "reduction/dedup/dedup.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "base/codes.h"
#include "platform/test_machine.h"
#include "reduction/dedup/chunking.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

using Bytes = std::vector<std::uint8_t>;

// The generator is seeded with a fixed number, so a failure can be repeated with the same bytes.
Bytes randomBytes(std::size_t size, unsigned seed = 1) {
    std::mt19937 random(seed);
    Bytes bytes(size);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
}

std::vector<Bytes> chunksOf(const Bytes& data, const ChunkSizes& sizes) {
    std::vector<Bytes> chunks;
    ByteView rest(data);
    while (!rest.empty()) {
        std::size_t size = RabinLocateFP(rest, sizes);
        // 0 means that no cut was found: the rest is the last chunk. Without this line the loop
        // would not end.
        if (size == 0) size = rest.size();
        chunks.emplace_back(rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(size));
        rest = rest.subspan(size);
    }
    return chunks;
}

TEST(Chunking, cutsWhereAPlainReadingOfTheRuleCuts) {
    // Mask, minimum and maximum. With mask 0 each fingerprint fits, so a chunk ends at the first
    // place where a cut is allowed, after 65 bytes. The mask with all 32 bits set hardly ever
    // fits, so there the maximum cuts.
    const ChunkSizes cases[] = {{0xFF, 500, 2000}, {0xFFF, 0, 9000}, {0, 10, 300}, {0xFFFFFFFF, 100, 1000}};
    const Bytes data = randomBytes(60'000);
    for (const ChunkSizes& sizes : cases) {
        std::vector<std::size_t> expected, found;
        for (std::size_t begin = 0, at = 0; at < data.size(); ++at) {
            const std::size_t before = at - begin;
            // The 64 bytes of the window have to lie within the chunk, and the byte at hand
            // belongs to it. A minimum of 500 therefore allows a first cut at before = 501, which
            // makes 502 bytes.
            const bool hash = before >= 64 && before > sizes.minimum &&
                              (RabinFingerprint(ByteView(data).subspan(at - 63, 64)) & sizes.mask) == 0;
            // The maximum counts the byte at hand too: before = 1999 gives a chunk of 2000. The
            // last byte of the data ends a chunk in any case.
            if (!hash && before != sizes.maximum - 1 && at + 1 != data.size()) continue;
            expected.push_back(before + 1);
            begin = at + 1;
        }
        for (const Bytes& chunk : chunksOf(data, sizes)) found.push_back(chunk.size());
        EXPECT_EQ(found, expected) << sizes.mask;
    }
}

TEST(Chunking, anInsertionChangesOnlyTheChunksBesideIt) {
    const ChunkSizes sizes{0x3FFF, 8192, 65536};
    Bytes data = randomBytes(4'000'000);
    std::vector<Bytes> before = chunksOf(data, sizes);
    // It moves all that follows by one byte. Cuts that depend on content move along, while cuts at
    // fixed distances would change every later chunk.
    data.insert(data.begin() + 10, 'x');
    // For the binary search below; the order of the chunks doesn't matter there.
    std::ranges::sort(before);
    const std::vector<Bytes> after = chunksOf(data, sizes);
    // Chunks of 65536 bytes would make just 62 of this data, so more than 100 shows that the
    // content did cut.
    EXPECT_GT(after.size(), 100u);
    EXPECT_LE(std::ranges::count_if(
                  after, [&](const Bytes& chunk) { return !std::ranges::binary_search(before, chunk); }),
              5);
}

TEST(Chunking, findsWhatStayedInASmallFile) {
    // The minimum exceeds the 60,000 bytes of the file, which would stay whole with these sizes.
    // So of() has to choose smaller ones for it.
    constexpr ChunkSizes sizes{0x1FFFF, 65536, 1 << 20};
    const ChunkTiers tiers{sizes, sizes, sizes};
    Bytes data = randomBytes(60'000);
    const std::vector<Bytes> before = chunksOf(data, tiers.of(data.size()));
    data.insert(data.begin() + 10, 'x');
    const std::vector<Bytes> after = chunksOf(data, tiers.of(data.size()));
    EXPECT_GT(before.size(), 3u);
    EXPECT_EQ(before.back(), after.back());
    EXPECT_EQ(chunksOf(randomBytes(8000), tiers.of(8000)).size(), 1u);  // not worth it
}

TEST(Chunking, refusesSizesThatNeverCut) {
    EXPECT_TRUE((ChunkSizes{0xFFF, 100, 10'000}.sound()));
    // The first two have a maximum that is not above the minimum, the third a mask without its
    // lowest bit, the fourth the highest maximum that 32 bits can hold.
    for (const ChunkSizes& sizes : {ChunkSizes{0xFFF, 100, 64}, ChunkSizes{0xFFF, 100, 100},
                                    ChunkSizes{0xFFE, 100, 10'000}, ChunkSizes{0xFFF, 0, ~0u}})
        EXPECT_FALSE(sizes.sound()) << sizes.maximum;
}

class DedupTest : public ::testing::Test {
protected:
    // The name becomes the first byte of the digest. The size is above the 16,384 bytes from which
    // Dedup uses its local database.
    ChunkId chunk(std::uint8_t name) { return {{name}, 100'000}; }
    std::vector<Dedup::Found> search(Dedup& dedup, const std::vector<ChunkId>& chunks) {
        std::vector<Dedup::Found> found;
        EXPECT_EQ(dedup.SearchFor(u"DISK", chunks, found), Rc());
        return found;
    }
    std::shared_ptr<DedupDB> open(std::uint64_t maxSize = 0) {
        std::shared_ptr<DedupDB> database;
        EXPECT_EQ(DedupDB::open(u"C:\\cache", u"SRV1", u"NODEA", maxSize, database), Rc());
        return database;
    }

    TestMachine machine;
    ChunksUnderWay shared;
    std::vector<ChunkId> asked;
    std::set<ChunkId> stored;
    // Names from 100 on are at the server from the start, others once a test puts them into
    // `stored`.
    Dedup::AskServer server = [this](std::u16string_view, std::span<const ChunkId> chunks,
                                     std::vector<bool>& found) {
        for (std::size_t i = 0; i < chunks.size(); ++i)
            found[i] = chunks[i].digest[0] >= 100 || stored.contains(chunks[i]);
        asked.insert(asked.end(), chunks.begin(), chunks.end());
        return Rc();
    };
};

TEST_F(DedupTest, asksTheServerOnceForEachChunk) {
    using enum Dedup::Found;
    const std::vector<ChunkId> chunks = {chunk(1), chunk(100), chunk(1)};
    {
        Dedup dedup(shared, open(), server);
        // The third is the first one again: its data goes ahead in the same transaction, so a
        // reference will do.
        EXPECT_EQ(search(dedup, chunks), (std::vector{no, atServer, inTransaction}));
        dedup.clearTxnChunkList();  // the server has nothing of it
        EXPECT_EQ(search(dedup, chunks), (std::vector{no, atServer, inTransaction}));
        for (const ChunkId& one : chunks) dedup.sent(u"DISK", one);
        EXPECT_EQ(search(dedup, {chunk(2)}), std::vector{no});  // and then it was not sent
        dedup.committed();
        EXPECT_EQ(search(dedup, chunks), (std::vector{inCache, inCache, inCache}));
        EXPECT_EQ(search(dedup, {chunk(2)}), std::vector{no});
        // Two in the first search, two more after the rollback, then chunk 2 before the commit and
        // again after it. The repeated chunk and those in the database cost no question.
        EXPECT_EQ(asked.size(), 6u);
    }
    // The block has closed the database, so these answers come from the file.
    Dedup later(shared, open(), server);
    EXPECT_EQ(search(later, chunks), (std::vector{inCache, inCache, inCache}));
    Dedup alone(shared, nullptr, server);
    EXPECT_EQ(search(alone, chunks), (std::vector{no, atServer, inTransaction}));
}

TEST_F(DedupTest, aChunkOfTwoConsumersTravelsOnceAndNobodyRefersToWhatMayFail) {
    using enum Dedup::Found;
    for (const bool commits : {true, false}) {
        Dedup one(shared, nullptr, server), other(shared, nullptr, server);
        const std::vector<ChunkId> chunks = {chunk(1), chunk(2)};
        EXPECT_EQ(search(one, {chunk(1)}), std::vector{no});
        std::vector<Dedup::Found> found = search(other, chunks);
        EXPECT_EQ(found, (std::vector{underWay, no}));
        // The time runs out here, yet the answer is true: it means that looking again makes sense,
        // not that the chunk has arrived. The next search finds it under way still.
        EXPECT_TRUE(other.waitFor(u"DISK", chunk(1), 1ms));
        EXPECT_EQ(other.SearchFor(u"DISK", chunks, found), Rc());
        EXPECT_EQ(found, (std::vector{underWay, no}));
        // The server has to know the chunk before the other consumer asks again.
        if (commits) stored.insert(chunk(1));
        commits ? one.committed() : one.clearTxnChunkList();
        EXPECT_TRUE(other.waitFor(u"DISK", chunk(1), 1h));
        EXPECT_EQ(other.SearchFor(u"DISK", chunks, found), Rc());
        // After a commit the other refers to the chunk; after a failure it has to send the data
        // itself.
        EXPECT_EQ(found, (std::vector{commits ? atServer : no, no}));
        stored.clear();
    }
}

TEST_F(DedupTest, whatIsOnlyPlannedGoesToWhoSendsItFirst) {
    using enum Dedup::Found;
    Dedup one(shared, nullptr, server), other(shared, nullptr, server);
    const std::vector<ChunkId> chunks = {chunk(1), chunk(2), chunk(1), chunk(100)};
    std::vector<Dedup::Found> found;
    EXPECT_EQ(one.SearchFor(u"DISK", chunks, found, true), Rc());
    // The repeated chunk is planned as well, since nothing is promised for the first one yet.
    EXPECT_EQ(found, (std::vector{planned, planned, planned, atServer}));
    EXPECT_EQ(search(other, {chunk(1)}), std::vector{no});
    EXPECT_EQ(one.SearchFor(u"DISK", chunks, found), Rc());
    // Chunk 1 was lost to the other consumer in the meantime, at both its places, while chunk 2
    // now belongs to this one firmly.
    EXPECT_EQ(found, (std::vector{underWay, no, underWay, atServer}));
    EXPECT_EQ(search(other, {chunk(2), chunk(100)}), (std::vector{underWay, atServer}));
}

TEST_F(DedupTest, nobodyWaitsInVain) {
    Dedup one(shared, nullptr, server), other(shared, nullptr, server), witness(shared, nullptr, server);
    search(one, {chunk(1)});
    search(other, {chunk(2)});
    // The loop below polls until this thread really waits: from then on the witness gets false for
    // chunk 1, because its sender is waiting itself.
    std::thread waits([&] { EXPECT_TRUE(one.waitFor(u"DISK", chunk(2), 1h)); });
    while (witness.waitFor(u"DISK", chunk(1), 1ms)) std::this_thread::yield();
    // Both would wait for each other, so the second is turned away at once in spite of its hour.
    // Its commit then releases the first.
    EXPECT_FALSE(other.waitFor(u"DISK", chunk(1), 1h));
    other.committed();
    waits.join();

    // With a negative patience a sender counts as silent right after its search.
    ChunksUnderWay impatient(-1ms);
    Dedup silent(impatient, nullptr, server), third(impatient, nullptr, server);
    search(silent, {chunk(1)});
    EXPECT_FALSE(third.waitFor(u"DISK", chunk(1), 1h));
}

TEST_F(DedupTest, itsDatabaseBeginsAnewWhenItIsFullAndLeadsNowhereElse) {
    // One byte is less than the file takes, but an entry goes in all the same: the limit counts
    // when CheckDbSize() is called.
    const auto database = open(1);
    EXPECT_EQ(database->SetEntry(u"DISK", chunk(1)), Rc());
    EXPECT_TRUE(database->QueryEntry(u"DISK", chunk(1)));
    EXPECT_FALSE(database->QueryEntry(u"TAPE", chunk(1)));
    // This opening asks for no limit, but the 1 of the first stays in force, as the next check
    // shows.
    EXPECT_TRUE(open()->QueryEntry(u"DISK", chunk(1)));  // another run of this process, at the same time
    EXPECT_EQ(database->CheckDbSize(), Rc());
    EXPECT_FALSE(database->QueryEntry(u"DISK", chunk(1)));
    // The name is refused before a file is opened.
    EXPECT_EQ(DedupDB().Initialize(u"C:\\cache", u"..\\etc", u"A", 0), rc::invalidParameter);
}

TEST_F(DedupTest, itsDatabaseTellsAndForgetsSingleEntries) {
    const auto database = open();
    ASSERT_EQ(database->SetEntry(u"DISK", chunk(1)), Rc());
    ASSERT_EQ(database->SetEntry(u"TAPE", chunk(2)), Rc());
    std::map<std::u16string, std::u16string> pools;
    const auto note = [&](std::u16string_view key, const DedupDB::Record& record) {
        pools[std::u16string(key)] = record.storagePool.text;
        return Rc();
    };
    EXPECT_EQ(database->Iterate(note), Rc());
    const std::u16string first = DedupDB::keyOf(u"DISK", chunk(1)),
                         second = DedupDB::keyOf(u"TAPE", chunk(2));
    EXPECT_EQ(pools, (std::map<std::u16string, std::u16string>{{first, u"DISK"}, {second, u"TAPE"}}));

    DedupDB::Record record;
    EXPECT_EQ(database->GetEntry(second, record), Rc());
    EXPECT_EQ(record.digest, chunk(2).digest);
    EXPECT_EQ(record.chunkSize, chunk(2).size);
    EXPECT_EQ(database->DeleteEntry(second), Rc());
    EXPECT_EQ(database->GetEntry(second, record), rc::notFound);
    // The other entry has to survive the deletion.
    EXPECT_TRUE(database->QueryEntry(u"DISK", chunk(1)));
}

}  // namespace
}  // namespace zar
