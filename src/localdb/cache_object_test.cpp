/*
 * Exercises cacheObject through its public operations on a disk of the test's own, whose files and
 * capacity a test can look at and change. Database is disk and database in one; its helpers fill
 * it with numbered keys, count the entries and read a record as its first byte. The tests cover
 * limits and results, renaming, the owner's data, reclaiming space, locks and reading from several
 * threads. The last test needs no database: it checks the bytes that a record's fields() leads to.
 */
#include "localdb/cache_object.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/codes.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "localdb/test_disk.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::uint16_t dataSize = 16;
constexpr std::uint16_t keySize = 20;
const std::u16string name = u"C:\\cache\\db";

Bytes recordOf(std::uint8_t value) {
    return Bytes(dataSize, value);
}

// The disk is the first base, so it is constructed before the cacheObject that gets a reference to
// it, and destroyed after it.
struct Database : UnsafeDisk, cacheObject {
    explicit Database(std::uint8_t id = dbid::inventoryCache) : cacheObject(dataSize, keySize, id, *this) {}

    // The first byte of a record, or the failure as a negative number.
    int at(std::u16string_view key) {
        Bytes record(dataSize);
        const Rc rc = dbQueryEntry(key, record);
        // A record's byte is 0 to 255, so a negative number can't be mistaken for one. A key that
        // is not there gives -104.
        return rc.ok() ? record[0] : -rc.number();
    }
    void fill(unsigned entries) {
        // A failed ASSERT_TRUE leaves this function, not the test that called it. The record's
        // bytes are the number modulo 256: key00300 would hold 44.
        for (unsigned i = 0; i < entries; ++i)
            ASSERT_TRUE(dbUpdEntry(formatText(u"key%05u", i), recordOf(static_cast<std::uint8_t>(i))).ok());
    }
    unsigned count() {
        unsigned entries = 0;
        EXPECT_TRUE(dbQuery([&](std::u16string_view, ByteView) {
                        ++entries;
                        return Rc{};
                    }).ok());
        return entries;
    }
};

TEST(CacheObject, answersAndLimitsOfItsOperations) {
    Database db;
    EXPECT_EQ(db.dbUpdEntry(u"a", recordOf(1)), rc::dbUnusable);
    ASSERT_TRUE(db.dbOpen(name).ok());
    EXPECT_TRUE(db.dbOpen(name, {.createNew = true}).ok());  // is open: nothing happens

    const std::u16string longest(keySize - 1, u'x'), tooLong(keySize, u'x');
    EXPECT_TRUE(db.dbUpdEntry(longest, recordOf(1)).ok());
    EXPECT_EQ(db.dbUpdEntry(tooLong, recordOf(1)), rc::nameTooLong);
    // Storing refuses a key of 20 characters by name, while a query just doesn't find it. Deletion
    // accepts that length too and refuses from 21 on.
    EXPECT_EQ(db.at(tooLong), -104);
    EXPECT_TRUE(db.dbDelEntry(tooLong).ok());
    EXPECT_EQ(db.dbDelEntry(tooLong + u'x'), rc::nameTooLong);
    EXPECT_EQ(db.dbUpdEntry(u"", recordOf(1)), rc::invalidParameter);
    EXPECT_EQ(db.dbUpdEntry(u"short", Bytes(3)), rc::invalidParameter);
    EXPECT_EQ(db.dbEntryExists(longest), rc::alreadyExists);
    EXPECT_EQ(db.dbEntryExists(u"none"), rc::notFound);
    EXPECT_TRUE(db.dbDelEntry(u"none").ok());

    // A walk ends at 121 without, at anything else with an error.
    db.fill(3);
    for (const Rc stop : {rc::finished, rc::abortedByUser})
        EXPECT_EQ(db.dbQuery([&](std::u16string_view, ByteView) { return stop; }),
                  stop == rc::finished ? Rc{} : stop);

    ASSERT_TRUE(db.dbClose().ok());
    ASSERT_TRUE(db.dbOpenReadOnly(name).ok());
    EXPECT_EQ(db.at(longest), 1);
    // Opened for reading, the database answers queries but refuses changes, even the deletion of a
    // key that exists.
    EXPECT_EQ(db.dbUpdEntry(u"a", recordOf(1)), rc::dbUnusable);
    EXPECT_EQ(db.dbDelEntry(longest), rc::dbUnusable);
    EXPECT_TRUE(db.dbClose().ok());
}

TEST(CacheObject, renamesARecord) {
    // Cases start from a = 1 and b = 2, and -104 stands for no record. Renaming a to b without
    // replace leaves b at 2 and still removes a, so the record 1 is gone afterwards.
    struct {
        const char16_t *from, *to;
        bool replace;
        Rc rc;
        int a, b, c;  // what the keys hold afterwards
    } const cases[] = {
        {u"a", u"a", true, {}, 1, 2, -104},  // nothing is done
        {u"a", u"c", false, {}, -104, 2, 1},          {u"a", u"b", true, {}, -104, 1, -104},
        {u"a", u"b", false, {}, -104, 2, -104},  // the one that stands there stays
        {u"c", u"b", true, rc::notFound, 1, 2, -104},
    };
    for (const auto& c : cases) {
        Database db;
        ASSERT_TRUE(db.dbOpen(name).ok() && db.dbUpdEntry(u"a", recordOf(1)).ok() &&
                    db.dbUpdEntry(u"b", recordOf(2)).ok());
        EXPECT_EQ(db.dbRenEntry(c.from, c.to, c.replace), c.rc);
        EXPECT_EQ(db.at(u"a"), c.a);
        EXPECT_EQ(db.at(u"b"), c.b);
        EXPECT_EQ(db.at(u"c"), c.c);
    }
}

TEST(CacheObject, keepsItsOwnersData) {
    Database db(dbid::snapshotLog);
    cacheObject::ControlRecord record;
    EXPECT_EQ(cacheObject::dbReadCtrlRec(name, record, db), rc::notFound);
    ASSERT_TRUE(db.dbOpen(name).ok());
    EXPECT_EQ(cacheObject::dbReadCtrlRec(name, record, db), rc::dbBadMagic);  // nothing was stored

    ASSERT_TRUE(db.dbSetUserCtrlData(Bytes(100, 7)).ok());
    ASSERT_TRUE(cacheObject::dbReadCtrlRec(name, record, db).ok());
    EXPECT_EQ(record.dbid, dbid::snapshotLog);
    // The database is still open at this point, and the state in the file says so. Bytes behind
    // the 100 stored ones read as zero.
    EXPECT_EQ(record.state, DbState::opened);
    EXPECT_EQ(record.userData[99], 7);
    EXPECT_EQ(record.userData[100], 0);

    db.fill(50);
    ASSERT_TRUE(db.dbRestart(false).ok());
    EXPECT_EQ(db.count(), 0u);
    EXPECT_EQ(db.dbGetUserCtrlData(), record.userData);
    ASSERT_TRUE(db.dbClose().ok());
    ASSERT_TRUE(cacheObject::dbReadCtrlRec(name, record, db).ok());
    EXPECT_EQ(record.state, DbState::closed);
    const Bytes& file = db.files[name]->bytes;
    // Pins the place in the file: the first user byte, 7, stands at offset 42, and the six bytes
    // before it are not the user's.
    EXPECT_EQ(Bytes(file.begin() + 36, file.begin() + 43), (Bytes{34, 0, 0xEF, 0xCD, 1, 0, 7}));
}

TEST(CacheObject, reclaimsSpaceOrLeavesEverythingAsItWas) {
    for (const std::uint8_t id : {dbid::inventoryCache, dbid::objects}) {
        Database db(id);
        ASSERT_TRUE(db.dbOpen(name).ok() && db.dbSetUserCtrlData(Bytes(10, 9)).ok());
        db.fill(3000);
        ASSERT_TRUE(db.dbClose().ok() && db.dbOpen(name).ok());
        for (unsigned i = 0; i < 2900; ++i) ASSERT_TRUE(db.dbDelEntry(formatText(u"key%05u", i)).ok());
        ASSERT_TRUE(db.dbClose().ok() && db.dbOpen(name).ok());
        const std::uint64_t before = db.dbGetSize();

        // Leaves 6000 bytes beside the old file, too few for the copy. The 100 entries and the
        // single file afterwards show that the old content is still in use and that no part of the
        // copy remains.
        db.capacity = before + 6000;
        EXPECT_EQ(db.dbReclaimSpace(), rc::diskFull);
        EXPECT_EQ(db.count(), 100u);
        EXPECT_EQ(db.files.size(), 1u);

        db.capacity = ~std::uint64_t{0};
        ASSERT_TRUE(db.dbReclaimSpace(true, u"D:\\save").ok());
        // 100 of 3000 records are left, so a quarter of the old size leaves ample room for the
        // nodes' own overhead.
        EXPECT_LT(db.dbGetSize(), before / 4);
        EXPECT_EQ(db.count(), 100u);
        EXPECT_EQ(db.dbGetUserCtrlData()[9], 9);
        ASSERT_TRUE(db.dbClose().ok());

        // Works on the same disk as db. The two files counted below are the database and this
        // saved copy, so no working file stayed behind.
        cacheObject copy(dataSize, keySize, id, db);
        ASSERT_TRUE(copy.dbOpen(u"D:\\save\\db.reclaim.copy").ok());
        EXPECT_EQ(copy.dbEntryExists(u"key02999"), rc::alreadyExists);
        EXPECT_EQ(db.files.size(), 2u);
    }
}

TEST(CacheObject, onlyOneHolderHasTheLock) {
    Database first;
    // Both objects must share one disk to meet at the same lock, so second borrows the one inside
    // first. Declared later, it is destroyed while that disk still exists.
    cacheObject second(dataSize, keySize, dbid::inventoryCache, first);
    const DbOpenMode locked{.lock = true, .lockRetries = 3, .lockRetryDelay = std::chrono::milliseconds(1)};
    ASSERT_TRUE(first.dbOpen(name, locked).ok());
    EXPECT_EQ(second.dbOpen(name, locked), rc::dbLocked);
    ASSERT_TRUE(first.dbClose().ok());
    EXPECT_TRUE(second.dbOpen(name, locked).ok());
    EXPECT_TRUE(second.dbClose().ok());

    // A repository needs no lock file for that.
    cacheObject one(dataSize, keySize, dbid::nodeProxy, first),
        other(dataSize, keySize, dbid::nodeProxy, first);
    ASSERT_TRUE(one.dbOpen(u"repository").ok());
    EXPECT_EQ(other.dbOpen(u"repository"), rc::dbLocked);
    // Asking for a new database doesn't get round the holder: the refusal is the same as for a
    // plain opening.
    EXPECT_EQ(other.dbOpen(u"repository", {.createNew = true}), rc::dbLocked);
    EXPECT_TRUE(one.dbUpdEntry(u"a", recordOf(1)).ok() && one.dbClose().ok());
    EXPECT_TRUE(other.dbOpen(u"repository").ok());
    EXPECT_EQ(other.dbEntryExists(u"a"), rc::alreadyExists);
}

TEST(CacheObject, everyThreadGetsItsOwnRecord) {
    Database db;
    ASSERT_TRUE(db.dbOpen(name).ok());
    // 200 entries keep the key's number within the single byte that at() returns, so the two can
    // be compared directly.
    db.fill(200);
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (unsigned t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            for (unsigned i = 0; i < 2000; ++i) {
                // 31 and 200 have no common factor, so each thread meets all 200 keys ten times,
                // in an order shifted by t: thread 1 begins with 17, 48, 79.
                const unsigned key = (i * 31 + t * 17) % 200;
                if (db.at(formatText(u"key%05u", key)) != static_cast<int>(key)) ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

enum class Action : std::uint32_t { create = 0, remove = 2 };
struct Sample {
    Action action = Action::create;
    std::array<std::uint8_t, 3> bytes{};
    NarrowText<6> narrow;
    WideText<3> wide;
    std::uint64_t number = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field(action, bytes, Gap<1>{}, narrow, wide, number);
    }
};

TEST(Record, writesAndReadsByOneDescription) {
    const Sample sample{Action::remove, {1, 2, 3}, {"abcde"}, {u"xy"}, 0x0102};
    // The fields take 4 + 3 + 1 + 6 + 6 + 8 = 28 bytes. Starting from 0xFF shows that writing also
    // zeroes the gap and the two bytes behind the last field.
    Bytes bytes(30, 0xFF);
    ASSERT_TRUE(writeRecord(sample, bytes));
    EXPECT_EQ(bytes, (Bytes{2, 0,   0, 0, 1, 2, 3, 0, 'a', 'b', 'c', 'd', 'e', 0, 'x',
                            0, 'y', 0, 0, 0, 2, 1, 0, 0,   0,   0,   0,   0,   0, 0}));
    Sample read;
    ASSERT_TRUE(readRecord(bytes, read));
    EXPECT_TRUE(read.action == sample.action && read.bytes == sample.bytes && read.narrow == sample.narrow &&
                read.wide == sample.wide && read.number == sample.number);
    EXPECT_FALSE(readRecord(ByteView(bytes).first(27), read));
    // Six characters leave no room for the zero that ends the text in its six bytes; five is the
    // most that can be written.
    read.narrow.text = "abcdef";
    EXPECT_FALSE(writeRecord(read, bytes));  // never cut
}

}  // namespace
}  // namespace zar
