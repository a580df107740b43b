// What a database does when the process ends, the disk is full, or the file is
// damaged or not a database.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/codes.h"
#include "base/text/format.h"
#include "localdb/btree.h"
#include "localdb/codes.h"
#include "localdb/test_disk.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;
using Reference = std::map<std::u16string, Bytes>;

constexpr std::uint16_t dataSize = 100;
const std::u16string name = u"db";

// Byte 0 holds the high byte and the others the low one: 0x1234 gives 0x12 and then 0x34
// throughout. Values below 65536 thus give different records.
Bytes recordOf(unsigned value) {
    Bytes record(dataSize, static_cast<std::uint8_t>(value));
    record[0] = static_cast<std::uint8_t>(value >> 8);
    return record;
}

Rc read(bTree& tree, Reference& content) {
    content.clear();
    return tree.WalkTree([&](std::u16string_view key, ByteView record) {
        content.emplace(key, Bytes(record.begin(), record.end()));
        return Rc{};
    });
}

// One change of a random script. What was acknowledged goes into "sure"; the
// last one that was not may be there or not.
struct Script {
    // The fixed seed makes the script the same in each run, so that runs differ in where they end
    // and not in what they do.
    std::mt19937 random{3};
    Reference sure;
    std::u16string open;
    Bytes openRecord;  // empty: a deletion

    bool step(bTree& tree) {
        open = formatText(u"key %u", random() % 300);
        // About one step in three is a deletion. With 300 keys in all, later steps often replace
        // or delete what earlier ones stored.
        openRecord = random() % 3 == 0 ? Bytes() : recordOf(random());
        const Rc rc = openRecord.empty() ? tree.Delete(open) : tree.Insert(open, openRecord);
        // Deleting a key that is not there counts as acknowledged. After a real failure, open and
        // openRecord keep the pending change for expect().
        if (rc.failed() && rc != rc::notFound) return false;
        if (openRecord.empty())
            sure.erase(open);
        else
            sure[open] = openRecord;
        open.clear();
        return true;
    }
    // Accepts two contents: the acknowledged one, and the same with the pending change carried out
    // in full. If a deletion of "key 7" was cut off, the key may be there or not, but nothing else
    // may differ. With nothing pending, both are the same.
    void expect(const Reference& found) const {
        Reference other = sure;
        if (!open.empty() && openRecord.empty()) other.erase(open);
        if (!open.empty() && !openRecord.empty()) other[open] = openRecord;
        EXPECT_TRUE(found == sure || found == other);
    }
};

TEST(DatabaseFaults, aRepositoryKeepsWhatItAcknowledgedWheneverTheProcessEnds) {
    // Ends the process after 1, 2, 3 and so on up to 300 changes to the disk, then at 307, 314 and
    // further in steps of 7, until a run gets through the whole script.
    for (long end = 1;; end += end < 300 ? 1 : 7) {
        UnsafeDisk disk;
        disk.changesLeft = end;
        Script script;
        bool ended = false;
        {
            bTree tree(disk, dataSize, Keeping::repository);
            tree.file().nodes().setLimit(60'000);  // for many checkpoints
            for (int round = 0; round < 3 && !ended; ++round) {
                ended = tree.openBtDb(name, false).failed();
                // The owner's area is set before the first step. If any change was acknowledged,
                // this was too, which the check of ownerArea further down relies on.
                if (!ended && round == 0) ended = tree.file().setOwnerArea(0, recordOf(1)).failed();
                for (int i = 0; i < 500 && !ended; ++i) ended = !script.step(tree);
                if (!ended && tree.closeBtDb().failed()) ended = true;
            }
            // A process that ended writes nothing more, so the tree must be dropped here and not
            // closed.
            if (ended) tree.discardBtDb();
        }

        // The next process may end as well, while it brings the file back.
        disk.restart();
        UnsafeDisk second = disk.copy();
        // Allows the second process 1 to 5 changes, so that recovery is itself cut off at
        // different points: end = 7 allows 3.
        second.changesLeft = 1 + end % 5;
        static_cast<void>(bTree(second, dataSize, Keeping::repository).openBtDb(name, false).ok());
        second.restart();
        // Both disks must open now: the one that was interrupted once, and the one whose recovery
        // was interrupted as well.
        for (UnsafeDisk* each : {&disk, &second}) {
            bTree tree(*each, dataSize, Keeping::repository);
            ASSERT_TRUE(tree.openBtDb(name, false).ok()) << end;
            Reference found;
            ASSERT_TRUE(read(tree, found).ok()) << end;
            script.expect(found);
            EXPECT_TRUE(script.sure.empty() || tree.file().ownerArea()[5] == 1) << end;
            ASSERT_TRUE(tree.closeBtDb().ok()) << end;
            // EXPECT failures don't stop the loop. This ends the test at the first bad point
            // instead of repeating the report for those after it.
            ASSERT_FALSE(HasFailure()) << end;
        }
        if (!ended) return;
    }
}

TEST(DatabaseFaults, aCacheIsWholeOrRefusedWheneverTheProcessEnds) {
    for (long end = 1;; end += 3) {
        UnsafeDisk disk;
        disk.changesLeft = end;
        Script script;
        bool ended = false;
        {
            bTree tree(disk, dataSize, Keeping::cache);
            tree.file().nodes().setLimit(30'000);
            ended = tree.openBtDb(name, false).failed();
            for (int i = 0; i < 2000 && !ended; ++i) ended = !script.step(tree);
            if (!ended && tree.closeBtDb().failed()) ended = true;
            if (ended) tree.discardBtDb();
        }
        disk.restart();
        bTree tree(disk, dataSize, Keeping::cache);
        const Rc rc = tree.openBtDb(name, false);
        // A cache may lose everything, but it has to say so: an interrupted one is refused, not
        // opened with part of its content.
        EXPECT_TRUE(rc.ok() || rc == rc::dbNotClosed || rc == rc::dbCorrupt) << end;
        if (rc.ok()) {
            // It ended before the database was open, or after it was closed.
            Reference found;
            ASSERT_TRUE(read(tree, found).ok());
            // Compared with the acknowledged content alone. Unlike a repository, a cache that
            // opens can't have been cut off in the middle of a change.
            EXPECT_EQ(found, script.sure) << end;
        }
        if (!ended) return;
    }
}

TEST(DatabaseFaults, aFullDiskRefusesTheChangeAndKeepsTheRest) {
    for (const Keeping keeping : {Keeping::cache, Keeping::repository}) {
        UnsafeDisk disk;
        // 20,000 records of 100 bytes need more than 2,000,000 bytes, so the disk is sure to fill
        // up before the loop ends.
        disk.capacity = 900'000;
        Script script;
        bTree tree(disk, dataSize, keeping);
        tree.file().nodes().setLimit(100'000);
        ASSERT_TRUE(tree.openBtDb(name, false).ok());
        unsigned i = 0;
        Rc rc;
        for (; i < 20'000 && rc.ok(); ++i) {
            // 7919 and 20,000 have no common factor, so the keys don't repeat within the loop, and
            // they arrive scattered: 00000, 07919, 15838, 03757.
            const std::u16string key = formatText(u"%05u", i * 7919 % 20'000);
            rc = tree.Insert(key, recordOf(i));
            if (rc.ok()) script.sure[key] = recordOf(i);
        }
        EXPECT_EQ(rc, rc::diskFull);
        // i also counts the insertion that was refused, so at least 500 records were stored before
        // it.
        EXPECT_GT(i, 500u);

        Reference found;
        ASSERT_TRUE(read(tree, found).ok());
        EXPECT_EQ(found, script.sure);
        const Rc closed = tree.closeBtDb();
        // A cache must be able to close on a full disk. For a repository the result is left open
        // here; what counts is that the next opening, with more room, finds all that was
        // acknowledged.
        if (keeping == Keeping::cache) {
            EXPECT_TRUE(closed.ok());
        }
        disk.capacity *= 4;
        ASSERT_TRUE(tree.openBtDb(name, false).ok());
        ASSERT_TRUE(read(tree, found).ok());
        EXPECT_EQ(found, script.sure);
        EXPECT_TRUE(tree.closeBtDb().ok());
    }
}

// What a file of older writers lacks: checks. Its damage may go unnoticed, but
// must not lead anywhere.
void removeChecks(Bytes& file) {
    // The checks are the last four bytes of the control record, at 4132 to 4135. Zeros there make
    // ControlRecord::readRest take the file for an unchecked one.
    if (file.size() >= ControlRecord::largest) std::fill_n(file.begin() + ControlRecord::largest - 4, 4, 0);
}

TEST(DatabaseFaults, damagedBytesAreNoticedAndNeverFollowed) {
    for (const unsigned entries : {0u, 7u, 400u, 6000u}) {
        UnsafeDisk whole;
        Reference expected;
        {
            bTree tree(whole, dataSize, Keeping::cache);
            ASSERT_TRUE(tree.openBtDb(name, false).ok());
            for (unsigned i = 0; i < entries; ++i) {
                expected[formatText(u"%05u", i)] = recordOf(i);
                ASSERT_TRUE(tree.Insert(formatText(u"%05u", i), recordOf(i)).ok());
            }
            // Free slots too.
            for (unsigned i = 0; i < entries; i += entries / 50 + 2) {
                // Small trees lose a larger share: of 7 entries the keys 0, 2, 4 and 6 go, of 400
                // every tenth.
                expected.erase(formatText(u"%05u", i));
                ASSERT_TRUE(tree.Delete(formatText(u"%05u", i)).ok());
            }
            ASSERT_TRUE(tree.closeBtDb().ok());
        }
        const std::size_t size = whole.files[name]->bytes.size();
        const unsigned rounds = entries > 1000 ? 150 : 800;
        std::mt19937 random(11);
        std::size_t noticed = 0, harmless = 0;
        for (unsigned i = 0; i < rounds; ++i) {
            // Every byte of the first structures, the list of slots at the end, then
            // anywhere; sometimes the end is missing.
            const std::size_t at = i < 40       ? i
                                   : i < 200    ? 4130 + i - 40
                                   : i % 5 == 0 ? size - 1 - random() % std::min<std::size_t>(size, 500)
                                                : random() % size;
            // The fixed positions reach up to 4289, which can lie behind the end of a small file.
            // The random ones stay within it.
            if (at >= size) continue;
            const unsigned bit = random() % 8;
            // Every tenth round cuts the file off at the chosen byte instead of flipping a bit
            // there.
            const bool cut = i % 10 == 9;
            struct {
                Keeping keeping;
                bool checks;
            } const kinds[] = {{Keeping::cache, true}, {Keeping::repository, true}, {Keeping::cache, false}};
            for (const auto& kind : kinds) {
                UnsafeDisk disk = whole.copy();
                Bytes& bytes = disk.files[name]->bytes;
                if (!kind.checks) removeChecks(bytes);
                if (cut)
                    bytes.resize(at);
                else
                    bytes[at] ^= static_cast<std::uint8_t>(1 << bit);
                bTree tree(disk, dataSize, kind.keeping);
                Rc rc = tree.openBtDb(name, false);
                Reference found;
                // A cache whose version bytes were hit opens well, but as a new database with the
                // old file renamed aside. The last error tells this from a file that was accepted.
                if (rc.ok()) rc = tree.dbGetLastError();
                if (rc.ok()) rc = read(tree, found);
                if (rc.ok() && kind.checks) {
                    // Bytes that mean nothing: a free slot's.
                    EXPECT_EQ(found, expected) << entries << " entries, byte " << at << (cut ? " cut" : "");
                    ++harmless;
                } else {
                    // Files without checks are counted here even when they could be read, since
                    // their content may be wrong without a sign.
                    ++noticed;
                }
                // Goes on working with whatever did open. The results don't matter; the tree must
                // survive the damage without following it. The + 1 keeps the modulo valid for an
                // empty database.
                for (unsigned k = 0; k < 20 && tree.isOpen(); ++k) {
                    static_cast<void>(tree.Delete(formatText(u"%05u", random() % (entries + 1))).ok());
                    static_cast<void>(tree.Insert(formatText(u"%05u", random() % 9999), recordOf(k)).ok());
                }
                // A damaged length or position must not turn into a request for more bytes than
                // the whole file had.
                EXPECT_LE(disk.largestRead, size);
                ASSERT_FALSE(HasFailure());
            }
        }
        EXPECT_GT(noticed, harmless);
    }
}

TEST(DatabaseFaults, anOlderRepositoryIsRefusedOnlyWhenItsOwnWriterLeftItOpen) {
    UnsafeDisk disk;
    Reference found;
    bTree tree(disk, dataSize, Keeping::repository);
    ASSERT_TRUE(tree.openBtDb(name, false).ok() && tree.Insert(u"a", recordOf(1)).ok() &&
                tree.closeBtDb().ok());
    removeChecks(disk.files[name]->bytes);
    // Each round leaves the file open with a change that was acknowledged but never closed. The
    // next opening has to bring it back, although the file has no checks.
    for (const char16_t* key : {u"b", u"c"}) {
        ASSERT_TRUE(tree.openBtDb(name, false).ok());
        ASSERT_TRUE(tree.Insert(key, recordOf(2)).ok());
        tree.discardBtDb();  // as the end of the process would
    }
    ASSERT_TRUE(tree.openBtDb(name, false).ok() && read(tree, found).ok());
    EXPECT_EQ(found.size(), 3u);
    tree.discardBtDb();
    // Without the .redo file nothing can complete what the database file holds. It then looks like
    // one that an older writer left open, and is refused.
    disk.files.erase(name + u".redo");
    EXPECT_EQ(tree.openBtDb(name, false), rc::dbNotClosed);
}

TEST(DatabaseFaults, aForeignFileStaysWhateverItIs) {
    const Bytes foreign(6000, 0x5A);
    Bytes newer(6000);
    newer[0] = 0xCD;
    newer[1] = 0xAB;
    newer[2] = 3;
    for (const Bytes& content : {foreign, newer}) {
        UnsafeDisk disk;
        const auto give = [&] {
            disk.files[name] = std::make_shared<UnsafeDisk::Content>();
            disk.files[name]->bytes = content;
        };
        give();
        bTree repository(disk, dataSize, Keeping::repository);
        EXPECT_EQ(repository.openBtDb(name, false), rc::dbDownlevel);
        EXPECT_EQ(disk.files[name]->bytes, content);

        // The second pass finds db.old taken by the first and has to choose db.old2, so a file
        // that was set aside earlier is not overwritten.
        for (const char16_t* aside : {u"db.old", u"db.old2"}) {
            bTree cache(disk, dataSize, Keeping::cache);
            EXPECT_TRUE(cache.openBtDb(name, false).ok());
            EXPECT_EQ(cache.dbGetLastError(), rc::dbDownlevel);
            EXPECT_EQ(disk.files[aside]->bytes, content);
            EXPECT_TRUE(cache.closeBtDb().ok());
            // Puts the foreign content back in place of the database that the cache began, ready
            // for the next pass.
            give();
        }
    }
    // The right version and size but no database: refused and kept.
    UnsafeDisk disk;
    disk.files[name] = std::make_shared<UnsafeDisk::Content>();
    disk.files[name]->bytes = {0, 0, 2, 3};
    disk.files[name]->bytes.resize(5000);
    disk.files[name]->bytes[34] = dataSize;
    // Even a cache doesn't rename this file aside: the version is one it knows, so the opening
    // itself fails.
    bTree cache(disk, dataSize, Keeping::cache);
    EXPECT_EQ(cache.openBtDb(name, false), rc::dbBadMagic);
}

}  // namespace
}  // namespace zar
