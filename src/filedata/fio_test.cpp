/*
 * Sends files and trees through their backup streams and compares what a restore makes of them
 * with the source. The tests make their objects with shell commands and extended attributes, take
 * the stream with fioRead, hand it to fioWrite under another name, and look at the result after
 * fioClose, because the object has its name and attributes only then. Several of them vary the
 * size of the pieces or change the object between two reads. RichFile supplies one file together
 * with the specification and attributes that it is opened with. A test flag outlives the call that
 * sets it, so a test that sets one takes it back.
 */
#include "filedata/fio.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <functional>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "filedata/test_objects.h"
#include "filedata/test_trees.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

using Fio = StreamTest;

// A POSIX access list as the kernel keeps it: user 1000 may write, group 2000 read.
constexpr std::string_view accessList(
    "\2\0\0\0"
    "\1\0\6\0\xff\xff\xff\xff"
    "\2\0\6\0\xe8\3\0\0"
    "\4\0\4\0\xff\xff\xff\xff"
    "\x8\0\4\0\xd0\7\0\0"
    "\x10\0\6\0\xff\xff\xff\xff"
    "\x20\0\0\0\xff\xff\xff\xff",
    52);

TEST_F(Fio, bringsBackAllThatATreeHolds) {
    // The names hold what a path translation may trip over: a backslash, a colon, a blank at the
    // end, a byte that is not UTF-8. One link leads nowhere and one to its own directory, so a
    // walk that followed links would not end. The chown stands before the chmod because a change
    // of owner clears the setuid bit of an executable file.
    run(R"sh(mkdir -p 'src/sub dir/deep' src/empty && cd src &&
        printf content > plain && : > nothing && head -c 3000000 /dev/urandom > large &&
        printf x > 'odd \ : * name. ' && printf y > "$(printf 'not\377utf8')" && printf z > 'ünïcode €' &&
        printf '#!/bin/sh\n' > script && chown 1234:5678 script && chmod 4751 script &&
        printf secret > closed && chmod 000 closed &&
        ln -s plain relative && ln -s /etc/passwd absolute && ln -s 'nowhere/at all' dangling && ln -s . loop &&
        truncate -s 5M hole && printf middle | dd of=hole bs=1 seek=2000000 conv=notrunc status=none &&
        chmod 1777 empty)sh");
    attribute("src/plain", "user.comment", "some comment");
    attribute("src/plain", "user.empty", "");
    attribute("src/plain", "user.c\u00f6lon:x/y", std::string(3000, 'v'));
    attribute("src/sub dir", "user.one", "1");
    attribute("src/closed", "system.posix_acl_access", accessList);
    attribute("src/empty", "system.posix_acl_default", accessList);
    // The times come after the files, since making a file in a directory changes the time of that
    // directory. With -h the link itself gets the date; without it touch would follow the link and
    // overwrite the one that plain has just got.
    run("touch -d '1999-12-31 23:59:59.1234567' src/plain 'src/sub dir/deep' &&"
        "touch -h -d '2001-02-03 04:05:06' src/relative");

    // Each pass restores into a directory of its own, dst1048576 and dst0, with its own
    // RestoreRun, so the second can't profit from what the first has left.
    for (const std::size_t piece : {1 << 20, 0}) {
        const std::string target = "dst" + std::to_string(piece);
        RestoreRun restore(name(target));
        copyTree(linux("src"), linux(target), restore, piece, 4096);
        EXPECT_EQ(describeTree(linux("src")), describeTree(linux(target)));
        struct stat hole;
        ASSERT_EQ(stat(linux(target + "/hole").c_str(), &hole), 0);
        // st_blocks counts units of 512 bytes: fewer than 64 means less than 32 KiB on the disk
        // for a file of 5 MiB. A restore that wrote the zeros out would have the same content and
        // fail here.
        EXPECT_LT(hole.st_blocks, 64);
    }
}

TEST_F(Fio, leavesNothingOfACopyThatIsEnded) {
    machine_.write("file", std::string(100000, 'x'));
    machine_.write("copy/old", "old");
    RestoreRun restore(name("copy"));
    const attrib_t attrib = attribOf(name("file"));
    // The first news of copied bytes is answered with a failure, which has to end the copy and
    // come back as its result.
    const auto stop = [](std::uint64_t) { return rc::abortedByUser; };
    // One name is free and the other is taken: the first must stay free, and the second must keep
    // its old file.
    for (const char* target : {"copy/new", "copy/old"})
        EXPECT_EQ(copyObject(specOf(name("file")), attrib, name(target), restore, stop), rc::abortedByUser);
    EXPECT_EQ(machine_.read("copy/old"), "old");
    // A single entry is left, the old file: neither the new name nor a temporary file of the ended
    // copies remains.
    EXPECT_EQ(std::distance(fs::directory_iterator(linux("copy")), {}), 1);
}

TEST_F(Fio, copiesDataThroughItsStreamWhenToldTo) {
    constexpr std::uint64_t piece = 1 << 16;
    const std::string content(1 << 20, 'x');
    machine_.write("file", content);
    RestoreRun restore(name("copy"));
    for (const bool told : {false, true}) {
        setTestFlag(TEST_ORIGFASTRESTORE, told);
        std::uint64_t largest = 0;
        // Only the largest amount told at once is kept, because that is what separates the two
        // ways of copying.
        const auto hear = [&](std::uint64_t bytes) {
            largest = std::max(largest, bytes);
            return rc::success;
        };
        const std::string target = told ? "copy/through" : "copy/at once";
        EXPECT_EQ(copyObject(specOf(name("file")), attribOf(name("file")), name(target), restore, hear),
                  Rc());
        EXPECT_EQ(machine_.read(target), content);
        // Through the stream the file of 1 MiB is announced in amounts of at most 64 KiB; a copy
        // by the kernel must announce more than that at least once. So the comparison has to come
        // out as the flag was set.
        EXPECT_EQ(largest <= piece, told) << largest;
    }
    setTestFlag(TEST_ORIGFASTRESTORE, false);
}

// A file with a block of every kind that a Linux file can have.
class RichFile : public Fio {
protected:
    // Also called by hand, by a test that spoils the file again and again and needs a fresh one
    // each time.
    void SetUp() override {
        machine_.write("rich", std::string(100000, 'a') + std::string(200000, '\0') + std::string(5000, 'b'));
        // The 200000 zeros in the middle lie between 100000 and 5000 bytes of data, 305000 in all;
        // fallocate frees the whole blocks among them, so the file has a real hole. The second
        // name makes it a hard link.
        run("fallocate --dig-holes rich && ln rich other && touch -d '2020-02-20 20:20:20' rich");
        attribute("rich", "user.one", "1");
        attribute("rich", "user.two", std::string(2000, '2'));
        attribute("rich", "system.posix_acl_access", accessList);
        spec_ = specOf(name("rich"));
        spec_.extras.edit().hardLinkNames = {name("rich"), u"\\other"};
        // Read when the file is finished, since fioChangedWhileRead measures against these
        // attributes.
        attrib_ = attribOf(name("rich"));
    }

    fileSpec_t spec_;
    attrib_t attrib_;
};

TEST_F(RichFile, givesOneStreamWhateverTheBuffers) {
    const Stream whole = streamOf(spec_, attrib_);
    Stream parts;
    // 9 is the smallest room that fioRead fills. The odd small sizes let the end of the room fall
    // at many different places within the headers, the large one takes big pieces at once.
    for (const std::size_t piece : {9, 10, 11, 17, 4096, 1 << 20}) {
        EXPECT_EQ(streamOf(spec_, attrib_, piece), whole) << piece;

        // With the parts apart there are 10 bytes more, at the same place for every buffer.
        fioHandlePtr file;
        sendMarkerState marker;
        marker.markerProtocol = true;
        Stream apart;
        ASSERT_EQ(fioOpen(spec_, &attrib_, OpenMode::read, file), rc::success);
        ASSERT_EQ(readStream(*file, apart, piece, &marker), rc::success);
        EXPECT_EQ(apart.size(), whole.size() + 10) << piece;
        EXPECT_TRUE(marker.bHasMetadata && marker.bHasData && marker.metadataMarker && marker.dataMarker);
        // The first size sets the measure, and the later ones must give the same bytes, so the
        // place where the parts divide can't depend on the room.
        if (parts.empty()) parts = apart;
        EXPECT_EQ(apart, parts) << piece;
    }
    const std::string before = describeObject(linux("rich"));
    // Unlike the reading side, fioWrite takes pieces of any size, down to single bytes, and must
    // put headers together that arrive torn apart.
    for (const std::size_t piece : {std::size_t{1}, std::size_t{7}, whole.size()})
        for (const Stream& stream : {whole, parts}) {
            ASSERT_EQ(writeStream(name("back"), attrib_, stream, piece), rc::success) << piece;
            // The source has two names, so the copy gets a second one as well before the two are
            // compared. Both go afterwards, and the next round restores to a free name.
            run("ln back second");
            EXPECT_EQ(describeObject(linux("back")), before) << piece;
            run("rm back second");
        }
}

TEST_F(RichFile, tellsTheSenderWhereTheDataBegins) {
    fioHandlePtr in, out;
    sendMarkerState marker;
    // With dataHeaderApart the header of the data comes in marker.dataHeader and not among the
    // bytes in the room, so the loop has to write it by itself.
    marker.markerProtocol = marker.dataHeaderApart = true;
    ASSERT_EQ(fioOpen(spec_, &attrib_, OpenMode::read, in), rc::success);
    ASSERT_EQ(fioOpen(specOf(name("back")), &attrib_, OpenMode::write, out), rc::success);
    std::vector<std::uint8_t> room(5000);
    std::size_t count = 0;
    int parts = 0;
    Rc rc;
    while ((rc = fioRead(*in, room, count, &marker)).ok()) {
        // Taking the flag back lets the next read set it anew; otherwise one part would be counted
        // with each piece. The counter also proves the order: metadata is part 0, data part 1, and
        // each begins once.
        if (std::exchange(marker.metadataMarker, false)) {
            EXPECT_EQ(parts++, 0);
            EXPECT_EQ(marker.part, sendMarkerState::Part::metadata);
        }
        if (std::exchange(marker.dataMarker, false)) {
            EXPECT_EQ(parts++, 1);
            EXPECT_EQ(marker.part, sendMarkerState::Part::data);
            // The restore begins the part anew; a data header stands in front of it.
            ASSERT_EQ(fioOpen(specOf(name("back")), &attrib_, OpenMode::write, out), rc::success);
            const std::uint8_t header[] = {0x80, 5, 0, 0, 44, 0, 0, 0, 0, 0, 1};
            ASSERT_EQ(fioWrite(*out, header), rc::success);
            // The header must reach the restore ahead of the bytes in the room, which the write
            // below the markers sends for both parts.
            ASSERT_EQ(fioWrite(*out, marker.dataHeader), rc::success);
        }
        ASSERT_EQ(fioWrite(*out, std::span(room).first(count)), rc::success);
    }
    EXPECT_EQ(rc, rc::finished);
    EXPECT_EQ(parts, 2);
    ASSERT_EQ(fioClose(out), rc::success);
    run("ln back second");
    EXPECT_EQ(describeObject(linux("back")), describeObject(linux("rich")));
}

// As parts without bytes, which the sender may write as it likes.
TEST_F(Fio, tellsTheSenderOfLargeHoles) {
    run("printf begin >holes && truncate -s 30M holes && printf middle >>holes && truncate -s 60M holes");
    const attrib_t attrib = attribOf(name("holes"));
    fioHandlePtr in, out;
    ASSERT_EQ(fioOpen(specOf(name("holes")), &attrib, OpenMode::read, in), rc::success);
    ASSERT_EQ(fioOpen(specOf(name("back")), &attrib, OpenMode::write, out), rc::success);
    sendMarkerState marker;
    marker.markerProtocol = marker.dataHeaderApart = true;
    std::vector<std::uint8_t> room(1 << 20);
    std::size_t count = 0, bytes = 0;
    int holes = 0;
    Rc rc;
    while ((rc = fioRead(*in, room, count, &marker)).ok()) {
        bytes += count;
        // Here a marker comes with each stretch of data and each hole. The open handle is opened
        // again every time, so that the restore expects a data header next.
        if (std::exchange(marker.dataMarker, false)) {
            ASSERT_EQ(fioOpen(specOf(name("back")), &attrib, OpenMode::write, out), rc::success);
            ASSERT_EQ(fioWrite(*out, marker.dataHeader), rc::success);
            if (count == 0) {
                ++holes;
                // A hole is a part without bytes in the room. The last eight bytes of its header
                // tell its length, and the restore gets that many zeros in place of what was not
                // sent.
                const std::vector<std::uint8_t> zeros(ByteReader(ByteView(marker.dataHeader).last(8)).u64());
                ASSERT_EQ(fioWrite(*out, zeros), rc::success);
            }
        }
        ASSERT_EQ(fioWrite(*out, std::span(room).first(count)), rc::success);
    }
    EXPECT_EQ(rc, rc::finished);
    EXPECT_EQ(holes, 2);
    // The file has 60 MiB. Each gap of almost 30 MiB holds seven whole units of 4 MiB, so two
    // holes of 28 MiB drop out and about 4 MiB are left to send.
    EXPECT_LT(bytes, std::size_t{10} << 20);
    ASSERT_EQ(fioClose(out), rc::success);
    EXPECT_EQ(describeObject(linux("back")), describeObject(linux("holes")));

    // The read handle is still open at the end of its stream. Bytes behind the old end leave what
    // was read as it was; the write at 20 MiB falls into the first hole, which was part of it.
    run("printf more >>holes");
    EXPECT_TRUE(fioOnlyGrew(*in));
    run("printf other | dd of=holes bs=1M seek=20 conv=notrunc status=none");
    EXPECT_FALSE(fioOnlyGrew(*in));
}

TEST_F(RichFile, beginsAgainAfterRewind) {
    const Stream whole = streamOf(spec_, attrib_);
    fioHandlePtr file;
    ASSERT_EQ(fioOpen(spec_, &attrib_, OpenMode::read, file), rc::success);
    std::vector<std::uint8_t> room(70000);
    std::size_t count = 0;
    // 70000 bytes end amid the stream of a file of 305000, so the rewind has to drop a block that
    // is half sent.
    ASSERT_EQ(fioRead(*file, room, count), rc::success);
    ASSERT_EQ(fioRewind(*file), rc::success);
    Stream again;
    EXPECT_EQ(readStream(*file, again), rc::success);
    EXPECT_EQ(again, whole);
}

TEST_F(RichFile, readsWhatStandsInForItsDataUntilItIsClosed) {
    machine_.write("delta", "only what changed");
    ObjectExtras& extras = spec_.extras.edit();
    extras.dataSourceFile = name("delta");
    // The length of "only what changed", the content that is sent in place of the file's own.
    extras.dataSourceSize = 17;
    extras.dataSourceInUse = true;
    fioHandlePtr file;
    ASSERT_EQ(fioOpen(spec_, &attrib_, OpenMode::read, file), rc::success);
    Stream first, second;
    EXPECT_EQ(readStream(*file, first), rc::success);
    // The stream was read to its end, but the substitute must still be there for a second pass;
    // only closing the handle removes it.
    ASSERT_EQ(fioRewind(*file), rc::success);
    EXPECT_EQ(readStream(*file, second), rc::success);
    EXPECT_NE(std::string(second.begin(), second.end()).find("only what changed"), std::string::npos);
    EXPECT_EQ(first, second);
    ASSERT_EQ(fioClose(file), rc::success);
    EXPECT_FALSE(machine_.exists("delta"));
}

TEST_F(RichFile, staysRestorableWhenItChangesWhileItIsRead) {
    const std::size_t namedStreams = streamOf(spec_, attrib_).size() - 2050;  // their block has just begun
    const auto shorten = [&] { attribute("rich", "user.two", "2"); };
    const auto take = [&] { EXPECT_EQ(removexattr(linux("rich").c_str(), "user.two"), 0); };
    struct {
        const char* what;
        std::size_t readBefore;
        std::function<void()> change;
        ssize_t second;  // size of the attribute "two" afterwards
    } const cases[] = {
        {"shorter before the first byte", 0, [&] { fs::resize_file(linux("rich"), 1000); }, 2000},
        {"shorter in the middle", 120000, [&] { fs::resize_file(linux("rich"), 150000); }, 2000},
        {"empty", 120000, [&] { fs::resize_file(linux("rich"), 0); }, 2000},
        {"longer", 120000, [&] { fs::resize_file(linux("rich"), 1000000); }, 2000},
        {"a named stream shorter, before they are listed", 120000, shorten, 1},
        {"a named stream shorter, afterwards", namedStreams, shorten, 2000},
        {"a named stream gone", namedStreams, take, 2000},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        // The row before has changed the file and restored a copy, so the names go and SetUp makes
        // everything again, with new attributes.
        run("rm -f rich other back");
        SetUp();
        fioHandlePtr file;
        ASSERT_EQ(fioOpen(spec_, &attrib_, OpenMode::read, file), rc::success);
        // The first bytes are read straight into the stream and readStream adds the rest after the
        // change. With 0 nothing has been read when the file shrinks.
        Stream stream(row.readBefore);
        std::size_t count = 0;
        ASSERT_EQ(fioRead(*file, stream, count), rc::success);
        EXPECT_FALSE(fioChangedWhileRead(*file));
        row.change();
        ASSERT_EQ(readStream(*file, stream), rc::success);
        EXPECT_TRUE(fioChangedWhileRead(*file));
        EXPECT_EQ(writeStream(name("back"), attrib_, stream), rc::success);
        // The size stays 305000 as the attributes say, whether the file was cut to 1000 bytes or
        // grew to 1000000.
        EXPECT_EQ(fs::file_size(linux("back")), attrib_.fileSize);
        // Without a buffer getxattr tells only the size. It is 1 when the value shrank before the
        // streams were listed; once the block is announced with 2000 bytes, it keeps them even if
        // the attribute is gone.
        EXPECT_EQ(getxattr(linux("back").c_str(), "user.two", nullptr, 0), row.second);
    }
}

TEST_F(RichFile, travelsInTheFormsOfOldBackups) {
    const std::string before = describeObject(linux("rich"));
    {
        // The subsystem is present only within these braces, so the second form below is made
        // without it.
        FileSubsystem subsystem;
        subsystem.ntBackupFormat = true;
        const Present<FileSubsystem> present(subsystem);
        attrib_t attrib = attrib_;
        attrib.dep.bNTBackupFormat = 1;
        const Stream stream = streamOf(specOf(name("rich")), attrib);
        // The second byte of the stream is the type of its first block, which shows that the old
        // form was really used.
        EXPECT_EQ(stream[1], static_cast<std::uint8_t>(BlockType::backupRead));
        EXPECT_EQ(streamOf(specOf(name("rich")), attrib, 9), stream);
        ASSERT_EQ(writeStream(name("back"), attrib, stream, 1000), rc::success);
        run("ln back second");
        EXPECT_EQ(describeObject(linux("back")), before);
        run("rm back second");
    }
    setTestFlag(TEST_LEGACYNTSECURITY);
    const Stream stream = streamOf(spec_, attrib_);
    // The flag is needed only to make the stream. It is cleared before the restore, which must
    // know the old form by the block itself.
    clearTestFlags();
    EXPECT_EQ(stream[1], static_cast<std::uint8_t>(BlockType::security));
    ASSERT_EQ(writeStream(name("back"), attrib_, stream), rc::success);
    run("ln back second");
    EXPECT_EQ(describeObject(linux("back")), before);
}

}  // namespace
}  // namespace zar
