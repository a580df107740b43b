/*
 * Tests the attribute record, the life of a run's cache file and the migration cache built on it.
 * The record is written to bytes and read back; the file tests look at the directory on the Linux
 * side while forked processes open caches in the same file space. The last test fills one cache
 * step by step, and its queries at the end depend on the entries and marks made before them.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/codes.h"
#include "localdb/codes.h"
#include "localdb/migration_cache.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

std::vector<std::string> filesIn(const std::string& directory) {
    std::vector<std::string> names;
    if (std::filesystem::exists(directory))
        for (const auto& entry : std::filesystem::directory_iterator(directory))
            names.push_back(entry.path().filename());
    return names;
}

TEST(AttribRecord, fillsItsRecordAndComesBack) {
    attrib_t attrib;
    attrib.type = objectType::directory;
    attrib.fileSize = 0x123456789A;
    attrib.flags2 = attribFlag2::clientDedup;
    attrib.attrOnly = true;
    attrib.dep.dwFileAttributes = 17;
    attrib.dep.cAlternateFileName[3] = 'x';
    attrib.dep.parvexReparceCRC = 77;
    // The first pass runs without special data and the second with 200 bytes of it; attrib keeps
    // its other values between them.
    for (const bool special : {false, true}) {
        if (special) attrib.dep.special = std::make_shared<const std::vector<std::uint8_t>>(200, 5);
        // Ten bytes more than a record needs, so that position() shows the exact length and not
        // just the end of the buffer.
        std::array<std::uint8_t, AttribRecord::size + 10> bytes{};
        ByteWriter out(bytes, ByteOrder::little);
        AttribRecord{attrib}.fields(RecordWriter(out));
        EXPECT_EQ(out.position(), AttribRecord::size);
        // The type lies at offset 16, low byte first; this pins the layout, which reading back
        // alone would not.
        EXPECT_EQ(bytes[16] | bytes[17] << 8, objectType::directory);
        AttribRecord read;
        ASSERT_TRUE(readRecord(bytes, read));
        EXPECT_EQ(read.attrib.fileSize, attrib.fileSize);
        EXPECT_TRUE(read.attrib.attrOnly);
        if (special) {
            EXPECT_EQ(*read.attrib.dep.special, *attrib.dep.special);
        } else {
            EXPECT_EQ(read.attrib.dep.cAlternateFileName, attrib.dep.cAlternateFileName);
            EXPECT_EQ(read.attrib.dep.parvexReparceCRC, 77u);
        }
    }
}

TEST(RunCache, livesInAPrivateDirectoryThatGoesWithIt) {
    TestMachine machine;
    const std::string directory = machine.linuxPath("data/.KrvCacheDir");
    // It matches the cache's name pattern and nobody has it open, so beginning has to delete it:
    // one file is left below, the cache's own.
    machine.write("data/.KrvCacheDir/KrvCacheMigr__12345678.krvDB", "of a process that ended");
    {
        baCacheMigr cache(1280);
        ASSERT_TRUE(cache.baCacheMigrInit(u"C:\\data").ok());
        EXPECT_EQ(filesIn(directory).size(), 1u);

        // Another run leaves this one's file alone, and the directory to it.
        const pid_t process = fork();
        // The child must see two files, its own and its parent's, which shows that a file in use
        // is not taken for an abandoned one.
        if (process == 0) {
            bool good = false;
            {
                // The inner block ends the cache before _exit(), which runs no destructors. The
                // parent then finds one file again.
                baCacheMigr other(1280);
                good = other.baCacheMigrInit(u"C:\\data").ok() && filesIn(directory).size() == 2;
            }
            _exit(good ? 0 : 1);
        }
        int status = 1;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
        EXPECT_EQ(filesIn(directory).size(), 1u);
    }
    EXPECT_FALSE(machine.exists("data/.KrvCacheDir"));

    baCacheMigr cache(1280);
    // The location ends in a backslash already, and the directory must appear there and not below
    // the file space.
    ASSERT_TRUE(cache.baCacheMigrInit(u"C:\\data", u"C:\\fast\\disk\\").ok());
    struct stat status {};
    ASSERT_EQ(stat(machine.linuxPath("fast/disk/.KrvCacheDir").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    EXPECT_TRUE(cache.baCacheMigrClose(true).ok());
    EXPECT_FALSE(machine.exists("fast/disk/.KrvCacheDir"));
}

// Six processes open and end 50 caches each in one directory, so one may remove it just as another
// is about to create its file. That exercises the retries in RunCache::begin().
TEST(RunCache, runsThatBeginTogetherDoNotHinderEachOther) {
    TestMachine machine;
    std::vector<pid_t> processes;
    for (int i = 0; i < 6; ++i) {
        const pid_t process = fork();
        if (process == 0) {
            int failures = 0;
            for (int run = 0; run < 50; ++run) {
                baCacheMigr cache(50);
                failures += !cache.baCacheMigrInit(u"C:\\data").ok();
            }
            // The exit status carries the number of failures; 50 at most, so it fits into the
            // eight bits that the parent gets.
            _exit(failures);
        }
        processes.push_back(process);
    }
    for (const pid_t process : processes) {
        int status = 1;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
    }
}

TEST(MigrationCache, givesNamesBackAndMarksWhatWasInspected) {
    TestMachine machine;
    baCacheMigr cache(50);
    ASSERT_TRUE(cache.baCacheMigrInit(u"C:\\data").ok());
    // 5000 units are fine for a name that is stored, but too long for a key, as the last call with
    // it shows.
    const std::u16string longName(5000, u'n');
    std::u16string name;
    ASSERT_TRUE(cache.baCacheRetrieveAddEntry(longName, u"1").ok());
    EXPECT_EQ(cache.baCacheRetrieveQueryEntry(u"2", name), rc::notFound);
    EXPECT_TRUE(cache.baCacheRetrieveQueryEntry(u"1", name).ok());
    EXPECT_EQ(name, longName);
    EXPECT_EQ(cache.baCacheRetrieveAddEntry(u"x", longName), rc::cacheKeyTooLong);

    MigrationEntry entry;
    entry.values = {1, 2, 3, 4};
    ASSERT_TRUE(cache.baCacheMigrAddEntry(u"b's name", entry, u"b").ok());
    // The entry comes back as it was before this call marked it: 0 the first time, 1 the second.
    ASSERT_TRUE(cache.baCacheMigrInspectEntry(u"b", entry).ok());
    EXPECT_EQ(entry.inspected, 0u);
    ASSERT_TRUE(cache.baCacheMigrInspectEntry(u"b", entry).ok());
    EXPECT_EQ(entry.inspected, 1u);
    EXPECT_EQ(entry.values[3], 4u);
    EXPECT_EQ(cache.name(entry), u"b's name");

    // One key, all that are not inspected, all; and what the caller answers comes back.
    struct {
        const char16_t* startKey;
        bool includeInspected;
        Rc process, report, rc;
        unsigned processed;
    } const queries[] = {
        {u"b", true, {}, rc::success, {}, 1},
        {u"", false, {}, rc::success, {}, 1},
        {u"", true, {}, rc::success, {}, 2},
        {u"", true, rc::abortedByUser, rc::success, rc::abortedByUser, 1},
        {u"", true, {}, rc::abortedByUser, rc::abortedByUser, 0},
    };
    // The walk finds two entries, one of them inspected, hence 1 without the inspected and 2 with
    // them. When process aborts, it has been called once; when report aborts, process isn't
    // reached and the count stays 0.
    for (const auto& q : queries) {
        unsigned processed = 0;
        RunCache::Query<MigrationEntry> query;
        query.process = [&](std::u16string_view, const MigrationEntry&) { return ++processed, q.process; };
        query.report = [&](const attrib_t&) { return q.report; };
        query.includeInspected = q.includeInspected;
        query.startKey = q.startKey;
        EXPECT_EQ(cache.baCacheMigrQuery(query), q.rc);
        EXPECT_EQ(processed, q.processed);
    }
}

}  // namespace
}  // namespace zar
