/*
 * Compares what is read ahead with what the packer would send at a file's turn, and checks which
 * files are declined. A collecting DataVerbs records markers, verbs and chunks in their order, so
 * that two runs over one file can be compared as lists. The fixture writes real files and takes
 * their attributes into items at that moment, so a file altered afterwards no longer fits its
 * item. The first test goes through ReadAhead and its crew; the others call ReadyData::of
 * directly.
 */
#include "backup/sending/read_ahead.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "backup/backup_kind.h"
#include "base/codes.h"
#include "filedata/test_trees.h"

namespace zar {
namespace {

// What would be sent: markers and verbs in their order.
class Collected final : public DataVerbs {
public:
    explicit Collected(std::size_t capacity) : DataVerbs(capacity), room_(capacity) {}

    // Gives the part that is still empty. SendVerb sets filled_ back to 0, which frees the whole
    // buffer again.
    Rc getRoom(std::span<std::uint8_t>& room) override {
        room = std::span(room_).subspan(filled_);
        return {};
    }
    Rc SendVerb() override {
        // A flush with nothing filled leaves no entry, else one extra call would make equal
        // streams differ.
        if (filled_ > 0)
            all.emplace_back(room_.begin(), room_.begin() + static_cast<std::ptrdiff_t>(filled_));
        filled_ = 0;
        return {};
    }
    Rc sendMarker(sendMarkerState& marker) override {
        if (marker.metadataMarker) all.push_back({'m'});
        if (marker.dataMarker) all.push_back({'d'});
        // Cleared once recorded, so a marker counts once until it is set again.
        marker.metadataMarker = marker.dataMarker = false;
        return {};
    }
    Rc goOn(std::size_t) override { return {}; }

    // Every other chunk is known.
    Rc findChunks(std::span<const ChunkId> chunks) override {
        known_.clear();
        // The answer hangs on the digest alone, so both runs over a file get the same one: a first
        // byte of 6 means known, 7 means wanted.
        for (const ChunkId& chunk : chunks) known_.push_back(chunk.digest[0] % 2 == 0);
        return {};
    }
    bool wants(std::size_t index) const override { return !known_[index]; }
    Rc sendChunk(std::size_t index, const ChunkId& chunk, bool compressed) override {
        // The byte added at the end tells whether the chunk goes compressed. It is 0 for a chunk
        // that isn't wanted, whatever the caller passes.
        all.emplace_back(chunk.digest.begin(), chunk.digest.end()).push_back(compressed && wants(index));
        return {};
    }
    Rc endChunks(ByteView digest) override {
        all.emplace_back(digest.begin(), digest.end());
        return {};
    }

    std::vector<std::vector<std::uint8_t>> all;

private:
    std::vector<std::uint8_t> room_;
    std::vector<bool> known_;
};

// Half of it is as random as it gets.
std::string someText(std::size_t size, std::size_t seed) {
    // Seeded by the file's index, so a failure comes back with the same content.
    std::mt19937 random(static_cast<unsigned>(seed));
    std::string text(size, 'x');
    for (std::size_t i = 0; i < size / 2; ++i) text[i] = static_cast<char>(random());
    return text;
}

class ReadAheadTest : public StreamTest {
protected:
    ReadAheadTest() { rules_.marker.markerProtocol = true; }

    TxnItem fileItem(const std::string& file, const std::string& content) {
        machine_.write(file, content);
        TxnItem item;
        item.kind = AddCode::backupFile;
        item.fileSpec = specOf(name(file));
        item.attrib = attribOf(name(file));
        return item;
    }

    const Secret key_{"key"};
    const ChunkSizes sizes_{0x1FFF, 4096, 32768};
    const ChunkTiers tiers_{sizes_, sizes_, sizes_};
    // Holds the address of tiers_, which therefore has to be declared before it.
    PackingRules rules_{{}, 32768, false, key_, &tiers_};
    ToolBox tools_;
    thrdMgr manager_;
    const Present<thrdMgr> present_{manager_};
    Crew crew_{u"file reader", 3};
};

TEST_F(ReadAheadTest, givesTheVerbsThatEachFileWouldBeSentIn) {
    std::vector<TxnItem> items;
    for (std::size_t i = 0; i < 300; ++i) {
        // Files 125 and 130 get 6,250,000 and 6,500,000 bytes and are expected to be begun only.
        // Files 5, 55, 105 and so on get 50,000 to 2,550,000; the others stay below 70,000, and
        // file 0 is empty.
        const bool isLarge = i == 125 || i == 130;
        const std::size_t size = isLarge ? i * 50000 : i % 50 == 5 ? i * 10000 : i * i % 70000;
        items.push_back(fileItem("f" + std::to_string(i), someText(size, i)));
        items.back().compress = i % 3 == 0;
        items.back().dedup = i % 5 == 0;
        if (i % 2 == 0) items.back().kind = AddCode::archiveFile;
        if (i % 4 == 0) items.back().encryption = {EncrAlg::aes128, true, {}};
    }
    std::size_t readBefore = 0, begunBefore = 0;
    ReadAhead ahead(crew_, tools_, rules_, *kindOf(RequestType::incremental), nullptr, items);
    // Skips two items after each multiple of 7 (0, 3, 4, 5, 6, 7, 10), since take() must also cope
    // with items whose turn never comes.
    for (std::size_t i = 0; i < items.size(); i += i % 7 == 0 ? 3 : 1) {
        const DataAhead data = ahead.take(items[i]);
        if (!data.ready && !data.begun) continue;
        ++(data.ready ? readBefore : begunBefore);
        Collected before(rules_.verbCapacity), now(rules_.verbCapacity);
        ASSERT_EQ(data.ready ? data.ready->sendBy(before) : data.begun->sendBy(before, items[i]),
                  rc::success);

        PackingTools tools;
        FileSource source;
        ASSERT_EQ(source.open(items[i]), rc::success);
        ByteCounts bytes;
        ASSERT_EQ(StreamPacker(rules_, tools, items[i], source, now, bytes).pack(), rc::success);
        EXPECT_TRUE(before.all == now.all) << i;
        // With chunks the counts may differ: ReadyData wants all of them, Collected refuses some.
        // The condition also guards data.ready, which is null for a begun file, so the large ones
        // need dedup set; 125 and 130 are multiples of 5.
        if (!travelsInChunks(items[i], rules_)) {
            EXPECT_EQ(data.ready->counts().sent, bytes.sent);
        }
    }
    // The loop visits 214 items, two of them large, which leaves 212 that can be ready. The bound
    // allows for a few that the crew declines.
    EXPECT_GT(readBefore, 200U);
    EXPECT_EQ(begunBefore, 2U);
}

TEST_F(ReadAheadTest, leavesWhatChangedToTheConsumer) {
    const TxnItem gone = fileItem("gone", "text"), grown = fileItem("grown", "text"),
                  same = fileItem("same", "text"), turned = fileItem("turned", "text");
    machine_.write("grown", std::string(100000, 'x'));
    // The copy keeps size and date but is another file under the old name, so comparing those two
    // alone would not notice it.
    run("rm gone; cp -p turned other; mv other turned");  // of the same size and date
    PackingTools tools;
    EXPECT_EQ(ReadyData::of(gone, rules_, tools), nullptr);
    EXPECT_EQ(ReadyData::of(grown, rules_, tools), nullptr);
    EXPECT_EQ(ReadyData::of(turned, rules_, tools), nullptr);
    EXPECT_NE(ReadyData::of(same, rules_, tools), nullptr);
}

TEST_F(ReadAheadTest, leavesDatabasesInUseToTheConsumer) {
    // The literal has 15 characters; resize() adds the zero byte that ends the SQLite signature
    // and fills the page.
    std::string page = "SQLite format 3";
    page.resize(4096);
    TxnItem database = fileItem("d", page), journal = fileItem("d-journal", "text"),
            other = fileItem("other", std::string(4096, 'x'));
    run("touch -d '2 hours ago' d d-journal");  // else somebody may have it open again in a moment
    // Taken anew because touch changed the dates; with the old attributes both would count as
    // changed files.
    database.attrib = attribOf(name("d"));
    journal.attrib = attribOf(name("d-journal"));
    PackingTools tools;
    for (const bool used : {false, true}) {
        std::ofstream users[2];
        // Opened for appending but never written to, so the file is in use yet unchanged until the
        // round ends.
        if (used) users[0].open(machine_.linuxPath("d"), std::ios::app);
        if (used) users[1].open(machine_.linuxPath("other"), std::ios::app);
        EXPECT_EQ(ReadyData::of(database, rules_, tools) == nullptr, used);
        // The journal itself is never opened: it has to follow the state of its database. The
        // plain file is read even while in use.
        EXPECT_EQ(ReadyData::of(journal, rules_, tools) == nullptr, used);
        EXPECT_NE(ReadyData::of(other, rules_, tools), nullptr);
    }
}

}  // namespace
}  // namespace zar
