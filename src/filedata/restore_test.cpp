// What a restore does with streams and names that come from outside.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <thread>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace_flags.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/blocks/hard_links.h"
#include "filedata/codes.h"
#include "filedata/fio.h"
#include "filedata/object_access.h"
#include "filedata/test_objects.h"
#include "filedata/test_trees.h"
#include "platform/files/restore_notes.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/security/changed_security.h"
#include "platform/test_files.h"

namespace zar {
namespace {

// Puts a stream together by hand.
class Bytes {
public:
    // Numbers are big-endian unless the other order is asked for. The order belongs to one object:
    // a block with a little-endian body still gets a big-endian header when it is added to a
    // stream in the default order.
    explicit Bytes(ByteOrder order = ByteOrder::big) : order_(order) {}
    template <class Number>
    Bytes& add(Number value) {
        // The byte for place i is shifted down: 0x0102 as u16 gives 01 02 in big order, with
        // shifts of 8 and 0, and 02 01 in little order.
        for (std::size_t i = 0; i < sizeof value; ++i)
            all.push_back(static_cast<std::uint8_t>(
                value >> 8 * (order_ == ByteOrder::little ? i : sizeof value - 1 - i)));
        return *this;
    }
    Bytes& u8(std::uint8_t value) { return add(value); }
    Bytes& u16(std::uint16_t value) { return add(value); }
    Bytes& u32(std::uint32_t value) { return add(value); }
    Bytes& u64(std::uint64_t value) { return add(value); }
    Bytes& text(std::string_view text) {
        all.insert(all.end(), text.begin(), text.end());
        return *this;
    }
    // UTF-16 units have their low byte first whatever the order of the numbers is: "a" gives 61 00
    // in a big-endian stream as well.
    Bytes& wide(std::u16string_view text) {
        for (const char16_t unit : text)
            u8(static_cast<std::uint8_t>(unit)).u8(static_cast<std::uint8_t>(unit >> 8));
        return *this;
    }
    // The header is one byte for the type and eight for the length of the body, which does not
    // count the header. Tests that need a wrong length or a short body write these nine bytes by
    // hand.
    Bytes& block(BlockType type, const Bytes& block) {
        u8(static_cast<std::uint8_t>(type)).u64(block.all.size());
        all.insert(all.end(), block.all.begin(), block.all.end());
        return *this;
    }

    Stream all;

private:
    ByteOrder order_;
};

class Restore : public StreamTest {
protected:
    // `piece` is the number of bytes that are handed over at a time. The default lets small
    // streams come whole; with 1 each header and each number is torn apart, so the reader has to
    // keep its state between two writes.
    Rc write(std::string_view file, const Bytes& stream, const attrib_t& attrib = {},
             std::size_t piece = 1 << 20) {
        return writeStream(name(file), attrib, stream.all, piece);
    }
    // An attribute that is there but empty gives "", and one that is missing gives "none", so the
    // tests can tell them apart. More than 5000 bytes count as "none" too, as getxattr fails then.
    std::string stream(std::string_view file, const char* attribute) const {
        char value[5000];
        const ssize_t size = getxattr(linux(file).c_str(), attribute, value, sizeof value);
        return size < 0 ? "none" : std::string(value, static_cast<std::size_t>(size));
    }
};

// Version 1 has four bytes for a block's length where the later ones have eight. From version 2 on
// the data comes in two blocks, which must be joined: "con" and "tent" give "content". The same
// file is written again for each version, so each has to replace what the one before left.
TEST_F(Restore, readsStreamsOfAllVersions) {
    Bytes first;
    first.u8(1).u8(2).u32(7).text("content");  // short block headers
    ASSERT_EQ(write("one", first, {}, 1), rc::success);
    EXPECT_EQ(machine_.read("one"), "content");
    for (std::uint8_t version = 2; version <= 5; ++version) {
        Bytes stream;
        stream.u8(version)
            .block(BlockType::fileData, Bytes().text("con"))
            .block(BlockType::fileData, Bytes().text("tent"));
        ASSERT_EQ(write("other", stream, {}, 1), rc::success) << int{version};
        EXPECT_EQ(machine_.read("other"), "content");
    }
}

TEST_F(Restore, readsMetadataOfOldProducers) {
    attrib_t attrib;
    attrib.flags = attribFlag::sparseRanges;
    attrib.dep.dwFileAttributes = FILE_ATTRIBUTE_SPARSE_FILE;
    // The blocks differ in byte order: `ranges` and `narrow` are little-endian and begin with a
    // u16 of 1, `streams` is big-endian and begins with a single byte 2. The reader must choose by
    // that beginning.
    Bytes ranges(ByteOrder::little), streams, narrow(ByteOrder::little);
    // Two ranges, each with offset and length: 64 KiB from 0 and 4 KiB from 1 MiB. They match the
    // places that `data` fills below; all else in its 2 MiB is zero.
    ranges.u16(1).u32(2).u64(0).u64(65536).u64(1 << 20).u64(4096);
    streams.u8(2).u32(2);
    // A name's length counts bytes without the terminator: 2 for "a" and 4 for "bb" in UTF-16. The
    // content follows the terminator directly.
    streams.u32(0x56238949).u32(2).u64(3).wide(u"a").u16(0).text("one");
    streams.u32(0x56238949).u32(4).u64(0).wide(u"bb").u16(0);
    narrow.u16(1).u32(3);
    narrow.u32(0x56238949).u32(5).u64(3).text("first").u8(0).text("one");
    narrow.u32(0x56238949).u32(6).u64(0).text("second").u8(0);
    // The first zero ends the name, and the second is the content, one byte long. Taking both for
    // the terminator would lose it.
    narrow.u32(0x56238949).u32(4).u64(1).text("last").u8(0).u8(0);
    std::string data(2 << 20, '\0');
    data.replace(0, 65536, 65536, 'a').replace(1 << 20, 4096, 4096, 'b');
    Bytes stream;
    stream.u8(5).block(BlockType::sparseRanges, ranges).block(BlockType::fileData, Bytes().text(data));
    stream.block(BlockType::namedStreams, streams).block(BlockType::namedStreams, narrow);
    for (const std::size_t piece : {1, 5, 1 << 20}) {
        ASSERT_EQ(write("file", stream, attrib, piece), rc::success) << piece;
        EXPECT_EQ(machine_.read("file"), data);
        struct stat facts;
        ASSERT_EQ(stat(linux("file").c_str(), &facts), 0);
        // The ranges hold 65536 + 4096 = 69632 bytes, and the limit leaves some room for the file
        // system's blocks. A file without holes would need 2097152.
        EXPECT_LE(facts.st_blocks * 512, 80000);
        EXPECT_EQ(this->stream("file", "user.a"), "one");
        EXPECT_EQ(this->stream("file", "user.bb"), "");
        EXPECT_EQ(this->stream("file", "user.first"), "one");
        EXPECT_EQ(this->stream("file", "user.second"), "");
        EXPECT_EQ(this->stream("file", "user.last"), std::string(1, '\0'));
    }
}

TEST_F(Restore, findsTheLengthOfLargeNamedStreams) {
    // `large` has 1 in its upper half and 5 in its lower one; `exchanged` has them the other way
    // round. Read as it stands, `exchanged` is about 21 GB and does not fit into a block with room
    // for about 4 GB.
    constexpr std::uint64_t large = (std::uint64_t{1} << 32) + 5, exchanged = (std::uint64_t{5} << 32) + 1;
    struct {
        const char* what;
        std::uint64_t announced, room;
        std::int32_t rc;
    } const cases[] = {
        {"as it is", large, large, 165},  // the stream below ends too early
        {"halves exchanged", exchanged, large, 165},
        {"neither fits", large, 1000, 197},
    };
    // The result tells which length was taken: 165 means that one was accepted and the data then
    // ended, 197 that none was. So 165 in the second row proves that the halves were put right. In
    // the third, neither 4294967301 nor its exchanged form fits into 1000 bytes.
    for (const auto& row : cases) {
        Bytes header(ByteOrder::little), stream;
        header.u16(1).u32(1).u32(0x56238949).u32(2).u64(row.announced).wide(u"s").u16(0).text("0123456789");
        // Written by hand, since block() would announce just what is there. The 10 bytes of
        // content are subtracted, so that exactly `room` bytes are left for the stream behind its
        // header.
        stream.u8(5).u8(32).u64(row.room + header.all.size() - 10);
        stream.all.insert(stream.all.end(), header.all.begin(), header.all.end());
        EXPECT_EQ(write("file", stream), row.rc) << row.what;
        EXPECT_FALSE(machine_.exists("file")) << row.what;
    }
}

TEST_F(Restore, refusesWhatIsNoStream) {
    const auto block = [](BlockType type, const Bytes& bytes) { return Bytes().u8(5).block(type, bytes); };
    // One named stream without content, whose header is right: what gets refused is the name
    // alone.
    const auto named = [&](std::u16string_view name) {
        Bytes streams(ByteOrder::little);
        streams.u16(1)
            .u32(1)
            .u32(0x56238949)
            .u32(static_cast<std::uint32_t>(2 * name.size()))
            .u64(0)
            .wide(name)
            .u16(0);
        return block(BlockType::namedStreams, streams);
    };
    // Several lengths are the largest that their type can hold, so a check that adds to them first
    // would wrap round and let them pass. "Half a header" has four of eight bytes of length, and
    // "half a block" brings 7 bytes where 8 are announced.
    struct {
        const char* what;
        Bytes stream;
        std::int32_t rc;
    } const cases[] = {
        {"main header 0", Bytes().u8(0), 150},
        {"main header 6", Bytes().u8(6), 150},
        {"unknown block", Bytes().u8(5).u8(77).u64(1), 150},
        {"bytes behind the end", Bytes().u8(5).u8(0).u64(0).u8(1), 131},
        {"half a header", Bytes().u8(5).u8(2).u32(0), 165},
        {"half a block", Bytes().u8(5).u8(2).u64(8).text("content"), 165},
        {"encrypted data", Bytes().u8(5).u8(36).u64(1), 204},
        {"a huge descriptor", Bytes().u8(5).u8(41).u64(UINT64_MAX), 122},
        {"a bad descriptor", block(BlockType::securityDescriptor, Bytes().text("no descriptor at all")), 122},
        {"old descriptors beyond the block", block(BlockType::security, Bytes().u64(UINT64_MAX).u64(0)), 122},
        {"more ranges than bytes", block(BlockType::sparseRanges, Bytes().u8(3).u32(UINT32_MAX)), 122},
        {"reparse data beyond the block", block(BlockType::reparseData, Bytes().u8(3).u16(9).u8(0)), 122},
        {"a block of links with another size", block(BlockType::hardLinks, Bytes().u8(3).u32(40).u32(0)), -1},
        {"a link's name beyond the block", block(BlockType::hardLinks, Bytes().u8(3).u32(9).u32(4000)), 122},
        {"named streams of version 4", block(BlockType::namedStreams, Bytes().u8(4).u32(1)), 122},
        {"a stream's name that is a path", named(u"..\\x"), 288},
        {"a stream without name", named(u""), 197},
        {"a Macintosh stream without its header", block(BlockType::afpResource, Bytes().u8(0)), 122},
        {"... and with too large a one", block(BlockType::afpInfo, Bytes().u8(255)), 122},
    };
    // One set of attributes serves all rows, so it announces both ranges and a reparse point.
    attrib_t attrib;
    attrib.flags = attribFlag::sparseRanges;
    attrib.dep.dwFileAttributes = FILE_ATTRIBUTE_REPARSE_POINT;
    attrib.dep.ftLastWriteTime = 126000000000000000;
    for (const auto& row : cases)
        for (const std::size_t piece : {1, 1000}) {
            // The result must not depend on where the stream is cut: a length that comes byte by
            // byte is refused with the same number as one that comes whole.
            EXPECT_EQ(write("file", row.stream, attrib, piece), row.rc) << row.what;
            // A torn file never looks as if it were the one that was backed up.
            WIN32_FILE_ATTRIBUTE_DATA facts;
            if (GetFileAttributesExW(name("file").c_str(), GetFileExInfoStandard, &facts)) {
                EXPECT_NE(steps(facts.ftLastWriteTime), attrib.dep.ftLastWriteTime) << row.what;
            }
            // What a row may have left must not be there for the next one. It is no error if
            // nothing is.
            fs::remove(linux("file"));
        }
}

TEST_F(Restore, writesWhatMacintoshClientsKept) {
    Bytes resource(ByteOrder::little), stream;
    // The first number is the size of the whole header: 14 bytes of numbers, 24 for the twelve
    // characters of the name and 2 for its terminator make 40, the same as 16 + 2 * 12. The 5 is
    // the length of "icons", which follows.
    resource.u16(16 + 2 * 12).u16(1).u32(0x03171962).u32(5).u16(2).wide(u"AFP_Resource").u16(0).text("icons");
    stream.u8(5).block(BlockType::afpResource, resource).block(BlockType::fileData, Bytes().text("text"));
    for (const std::size_t piece : {1, 1000}) {
        ASSERT_EQ(write("file", stream, {}, piece), rc::success);
        EXPECT_EQ(machine_.read("file"), "text");
        const Handle kept = openPath(name("file") + u":AFP_Resource", GENERIC_READ, OPEN_EXISTING);
        // Ten zeros leave a terminator behind the five bytes that are read, which EXPECT_STREQ
        // needs.
        char content[10] = {};
        DWORD count = 0;
        EXPECT_TRUE(ReadFile(kept, content, sizeof content, &count, nullptr));
        EXPECT_STREQ(content, "icons");
    }
}

TEST_F(Restore, writesNowhereElse) {
    // Two links lead out of the destination, one in the place of a folder and one in the place of
    // a file. They are treated differently: the first must not be followed, the second is
    // replaced.
    run("mkdir -p inside outside && ln -s ../outside inside/away && ln -s /tmp out && ln -s ../outside/file "
        "inside/file");
    RestoreRun below(name("inside"));
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("content"));
    // Names that would change their meaning as a path, with dots, a doubled backslash or a stream,
    // give 109. Well-formed ones that lie elsewhere or go through the link give 286. \insid is
    // merely the beginning of the destination's name, and a missing folder on the way is made.
    struct {
        const char16_t* hl;
        const char16_t* ll;
        std::int32_t rc;
    } const cases[] = {
        {u"\\inside", u"\\..\\outside\\x", 109},
        {u"\\inside\\..\\outside", u"\\x", 109},
        {u"\\inside\\away", u"\\x", 286},
        {u"\\outside", u"\\x", 286},
        {u"\\inside", u"\\x:stream", 109},
        {u"\\inside\\.", u"\\x", 109},
        {u"\\inside\\", u"\\x", 109},
        {u"\\insid", u"\\x", 286},
        {u"\\inside\\new\\deep", u"\\x", 0},
        {u"\\inside", u"\\file", 0},  // the link gives way
    };
    for (const auto& row : cases) {
        fioHandlePtr file;
        // Each step runs if the one before succeeded, so the first error is what gets compared,
        // whichever step finds it.
        Rc rc = fioOpen(fmNewFileSpec(u"C:", row.hl, row.ll), nullptr, OpenMode::write, file, &below);
        if (rc.ok()) rc = fioWrite(*file, content.all);
        if (file && rc.ok()) rc = fioClose(file);
        EXPECT_EQ(rc, row.rc) << toUtf8(row.hl) << toUtf8(row.ll);
    }
    EXPECT_TRUE(fs::is_empty(linux("outside")));
    EXPECT_EQ(machine_.read("inside/new/deep/x"), "content");
    EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(linux("inside/file"))));

    // Without a destination a link may lead to another place on the drive, not off it.
    ASSERT_EQ(writeStream(name("inside/away") + u"\\y", {}, content.all), rc::success);
    EXPECT_EQ(writeStream(name("out") + u"\\y", {}, content.all), rc::directoryExpected);

    // A directory that this restore looked at becomes a link meanwhile.
    machine_.write("target/link", "");
    run("rm target/link && ln -s ../outside target/link && mkdir inside/later");
    const attrib_t link = attribOf(name("target/link"));
    const Stream linkStream = streamOf(name("target/link"));
    // The restore must have been in inside/later before the link takes its place: this is about
    // what it still remembers of the folder. The link then comes from the backup itself, through
    // the same RestoreRun.
    ASSERT_EQ(writeStream(name("inside/later/x"), {}, content.all, 100, &below), rc::success);
    run("rm -r inside/later");
    ASSERT_EQ(writeStream(name("inside/later"), link, linkStream, 100, &below), rc::success);
    EXPECT_EQ(writeStream(name("inside") + u"\\later\\x", {}, content.all, 100, &below),
              rc::directoryExpected);
}

// Whoever owns a folder may put a link in its place at any moment, also when the restore has just been there.
TEST_F(Restore, goesNowhereByLinksOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can write for others";
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("content"));
    run("mkdir outside place && chown 1234 place && mkdir place/h && chown 1234 place/h");
    RestoreRun below(name("place")), everywhere;
    // Both kinds of restore have to hold this, with a destination and without one. The loop's last
    // command puts place/h back for the second round.
    for (RestoreRun* const restore : {&below, &everywhere}) {
        ASSERT_EQ(writeStream(name("place/h/x"), {}, content.all, 100, restore), rc::success);
        run("mv place/h place/moved && ln -s ../outside place/h && chown -h 1234 place/h");
        // The folder is still open from the first file, so y follows it to place/moved and does
        // not go through the link. The rm below would find no y there otherwise.
        EXPECT_EQ(writeStream(name("place") + u"\\h\\y", {}, content.all, 100, restore), rc::success);
        run("rm place/moved/y");  // the others go with the first
        // Without its open handle the folder has to be looked up by name again, and now the link
        // of 1234 is met. It is refused for a file and also for a new folder below it.
        restore->folders.forget(name("place") + u"\\h");
        EXPECT_EQ(writeStream(name("place") + u"\\h\\y", {}, content.all, 100, restore),
                  rc::directoryExpected);
        EXPECT_EQ(writeStream(name("place") + u"\\h\\new\\y", {}, content.all, 100, restore),
                  rc::directoryExpected);
        EXPECT_TRUE(fs::is_empty(linux("outside")));
        run("touch outside/x");  // archived, and to be deleted
        // Deleting goes the same way as writing: outside/x must not be reached through place/h.
        EXPECT_EQ(fioDelete(fmNewFileSpec(u"C:", u"\\place\\h", u"\\x")), rc::directoryExpected);
        run("rm outside/x");
        run("rm place/h && mv place/moved place/h && rm place/h/x");
    }

    // The same link is followed while `asked` exists, which shows that the refusals above came
    // from the link's owner and not from where it leads.
    run("rmdir place/h && ln -s ../outside place/h && chown -h 1234 place/h");
    const OthersLinksLead asked;
    EXPECT_EQ(writeStream(name("place") + u"\\h\\y", {}, content.all), rc::success);
    EXPECT_EQ(machine_.read("outside/y"), "content");
}

// So may he put another folder there, to read what comes into it or to get what it has.
TEST_F(Restore, knowsTheFoldersThatItHasMade) {
    if (geteuid() != 0) GTEST_SKIP() << "gives folders away";
    // An entry for a folder with nothing but its descriptor, in which owner and group are the same
    // number.
    const auto folderOf = [](std::uint32_t owner, std::uint32_t mode) {
        Bytes descriptor, stream;
        for (const BYTE byte : securityOf({owner, owner, S_IFDIR | mode})) descriptor.u8(byte);
        return stream.u8(5).block(BlockType::securityDescriptor, descriptor).all;
    };
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("content"));
    constexpr std::uint32_t her = 1234, his = 1235;
    attrib_t folder;
    folder.type = objectType::directory;
    // At level 0 the owner from a backup may be doubted, as doubtsTheOwnersOfOldBackups shows.
    // This level keeps that out of the test.
    folder.mod = levelOfInodes;
    RestoreRun restore({}, name(""));
    const std::u16string hers = name("hers"), own = name("his");
    ASSERT_EQ(writeStream(hers, folder, folderOf(her, 0700), 100, &restore), rc::success);
    ASSERT_EQ(writeStream(hers + u"\\a", {}, content.all, 100, &restore), rc::success);
    // Another folder of 1235 now has the name. As long as the first one is open, files would go on
    // into that; after forget() the name is looked up and the exchange is noticed.
    run("mv hers moved && mkdir hers && chown 1235 hers");
    restore.folders.forget(hers);  // it had other folders to open
    EXPECT_EQ(writeStream(hers + u"\\b", {}, content.all, 100, &restore), rc::folderExchanged);
    EXPECT_TRUE(fs::is_empty(linux("hers")));
    // A refused entry counts for all below it. c is made by hand afterwards and must still get
    // nothing, though it is an ordinary folder by then.
    EXPECT_EQ(writeStream(hers + u"\\c", folder, folderOf(her, 0755), 100, &restore), rc::folderExchanged);
    run("mkdir hers/c && chown 1235 hers/c");
    EXPECT_EQ(writeStream(hers + u"\\c\\x", {}, content.all, 100, &restore), rc::folderExchanged);
    // Owner and rights are again what the restore had given hers, and files may go in once more.
    // The refusal of b was no final one.
    run("chown 1234:1234 hers && chmod 700 hers");  // she has made it anew
    EXPECT_EQ(writeStream(hers + u"\\b", {}, content.all, 100, &restore), rc::success);

    // He has made hers before the restore came, and could not enter it in the backup.
    const std::u16string waits = name("waits");
    run("mkdir waits given && chown 1235:1235 waits given");
    // The test folder is writable for root alone here, so nobody else can have put `given` there.
    // After this entry `given` is 1234's, and a folder of 1235 inside it is refused.
    EXPECT_EQ(writeStream(name("given"), folder, folderOf(her, 0700), 100, &restore), rc::success)
        << "only root can have given it to him";
    run("mkdir given/private && chown 1235:1235 given/private");
    EXPECT_EQ(writeStream(name("given/private"), folder, folderOf(her, 0700), 100, &restore),
              rc::folderExchanged);
    // The same folder is accepted when it lies directly in the destination that was named.
    RestoreRun into(name("given"));
    EXPECT_EQ(writeStream(name("given/private"), folder, folderOf(her, 0700), 100, &into), rc::success)
        << "root has named a folder of his";
    // With 1777 anybody may make folders here, so an owner of 1235 on `waits` no longer means that
    // root wanted it.
    run("chmod 1777 .");
    EXPECT_EQ(writeStream(waits, folder, folderOf(her, 0700), 100, &restore), rc::folderExchanged);
    EXPECT_EQ(writeStream(waits + u"\\a", {}, content.all, 100, &restore), rc::folderExchanged);
    EXPECT_TRUE(fs::is_empty(linux("waits")));
    EXPECT_EQ(writeStream(waits, folder, folderOf(her, 0755), 100, &restore), rc::folderExchanged)
        << "what was refused stays out";
    // A new run has no memory of the refusal. With 0755 everybody could read the folder in the
    // backup too, so its former owner learns nothing new, and it passes.
    RestoreRun next({}, name(""));
    EXPECT_EQ(writeStream(waits, folder, folderOf(her, 0755), 100, &next), rc::success);
    run("chmod 755 .");

    // Her folder is another one when the entry of what lies in it comes, and when its files do.
    run("mkdir -p up/in others/in && chown 1234 up up/in && chown 1235 others others/in");
    RestoreRun named({}, name("up/in"));
    // Makes the restore look at the folders before they are exchanged. Without it there would be
    // no earlier state to compare with.
    ASSERT_TRUE(named.folders.mayWrite(name("up/in")));
    run("mv up away && mv others up");
    named.folders.forget(name("up"));
    EXPECT_EQ(writeStream(name("up/in"), folder, folderOf(her, 0755), 100, &named), rc::folderExchanged);
    EXPECT_EQ(writeStream(name("up/in/a"), {}, content.all, 100, &named), rc::folderExchanged);
    EXPECT_TRUE(fs::is_empty(linux("up/in")));

    fioHandlePtr file;
    // The folder is exchanged between opening and writing. `moved` is the one that 1234 got in the
    // beginning, and it now has the name `his`. The descriptor must go to the folder that was
    // opened, so the one under the name keeps 1234 and 0700.
    ASSERT_EQ(fioOpen(specOf(own), &folder, OpenMode::writeForced, file, &restore), rc::success);
    run("rmdir his && mv moved his");
    ASSERT_EQ(fioWrite(*file, folderOf(his, 0755)), rc::success);
    EXPECT_EQ(fioClose(file), rc::success);
    struct stat facts;
    ASSERT_EQ(stat(linux("his").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_uid, her);
    EXPECT_EQ(facts.st_mode & 0777, 0700u);
}

// All that wait for their own entries are root's and closed: none gets what is meant for another one.
TEST_F(Restore, givesAFolderThatWaitsForItsEntryToNobodyElse) {
    if (geteuid() != 0) GTEST_SKIP() << "gives folders away";
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("his secret"));
    Bytes descriptor, stream;
    for (const BYTE byte : securityOf({1234, 1234, S_IFDIR | 0700})) descriptor.u8(byte);
    const std::vector<std::uint8_t> hers = stream.u8(5).block(BlockType::securityDescriptor, descriptor).all;
    attrib_t folder;
    folder.type = objectType::directory;
    folder.mod = levelOfInodes;
    RestoreRun restore({}, name(""));
    // Neither folder has an entry yet, so both are made on the way to the files and look the same
    // from outside: root's and closed. Owner and mode cannot tell them apart.
    for (const char16_t* const file : {u"hers\\x", u"his\\y"})
        ASSERT_EQ(writeStream(name("") + file, {}, content.all, 100, &restore), rc::success);
    run("mv hers away && mv his hers");
    // The name is right, but the folder was made for `his`. Giving it to 1234 would hand her the
    // file of the other one.
    EXPECT_EQ(writeStream(name("hers"), folder, hers, 100, &restore), rc::folderExchanged);
    run("mv hers new");
    // Nor does a name help that the restore has not seen before: the folder is still one that
    // waits for another entry, and it stays root's.
    EXPECT_EQ(writeStream(name("new"), folder, hers, 100, &restore), rc::folderExchanged);
    struct stat facts;
    ASSERT_EQ(stat(linux("new").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_uid, 0u);
}

TEST_F(Restore, asksBeforeItReplaces) {
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("new"));
    const auto restore = [&](OpenMode mode) {
        return writeStream(name("file"), {}, content.all, 100, nullptr, mode);
    };
    // writeNew takes a free name and refuses one in use. The other modes may replace, but a
    // read-only file just with writeForced; after a refusal the old content must still be there.
    ASSERT_EQ(restore(OpenMode::writeNew), rc::success);
    EXPECT_EQ(restore(OpenMode::writeNew), rc::alreadyExists);

    machine_.write("file", "old");
    ASSERT_TRUE(SetFileAttributesW(name("file").c_str(), FILE_ATTRIBUTE_READONLY));
    EXPECT_EQ(restore(OpenMode::write), rc::accessDenied);
    EXPECT_EQ(machine_.read("file"), "old");
    EXPECT_EQ(restore(OpenMode::writeForced), rc::success);
    EXPECT_EQ(machine_.read("file"), "new");

    {
        machine_.write("file", "old");
        ASSERT_TRUE(SetFileAttributesW(name("file").c_str(), FILE_ATTRIBUTE_READONLY));
        // The handle shares reading alone, so the file can't be replaced. The read-only attribute
        // must be there afterwards even though a forced write was tried.
        const Handle user = openPath(name("file"), GENERIC_READ, OPEN_EXISTING, 0, FILE_SHARE_READ);
        EXPECT_EQ(restore(OpenMode::writeForced), rc::fileInUse);
        EXPECT_EQ(GetFileAttributesW(name("file").c_str()), FILE_ATTRIBUTE_READONLY);
    }
    // Shares nothing, so reading fails too. The two modes for reading tell it with different
    // codes.
    const Handle user = openPath(name("file"), GENERIC_READ, OPEN_EXISTING, 0, 0);
    const attrib_t attrib;
    fioHandlePtr file;
    EXPECT_EQ(fioOpen(specOf(name("file")), &attrib, OpenMode::read, file), rc::fileInUse);
    EXPECT_EQ(fioOpen(specOf(name("file")), &attrib, OpenMode::readStatic, file), rc::fileChanging);

    run("mkdir directory");
    attrib_t directory;
    // The kind of object must match what stands there: no file in the place of a folder, no folder
    // in that of a file. A folder takes no file data either.
    directory.type = objectType::directory;
    EXPECT_EQ(writeStream(name("directory"), {}, content.all), rc::folderInTheWay);
    EXPECT_EQ(writeStream(name("file"), directory, {}), rc::directoryExpected);
    EXPECT_EQ(writeStream(name("directory"), directory, content.all), rc::invalidParameter);
}

TEST_F(Restore, leavesTheOldFileUntilTheNewOneIsWhole) {
    machine_.write("place/file", "old");
    fs::permissions(linux("place/file"), fs::perms(0600));
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("new"));
    const ByteView stream(content.all);
    const std::u16string path = name("place/file");
    const attrib_t attrib;
    // The torn stream comes first, one byte short, while "old" is still there to be lost. The
    // whole one then shows that the same way does replace it.
    for (const bool whole : {false, true}) {
        fioHandlePtr file;
        ASSERT_EQ(fioOpen(specOf(path), &attrib, OpenMode::write, file), rc::success);
        ASSERT_EQ(fioWrite(*file, whole ? stream : stream.first(stream.size() - 1)), rc::success);
        EXPECT_EQ(machine_.read("place/file"), "old");
        // Set to the opposite of what is expected, so the test fails if fioClose does not write
        // it.
        bool stands = !whole;
        EXPECT_EQ(fioClose(file, &stands), whole ? rc::success : rc::writeFailed);
        EXPECT_EQ(stands, whole);
        EXPECT_EQ(machine_.read("place/file"), whole ? "new" : "old");
        // Whatever was written beside the file before it was whole must be gone in both cases: one
        // name is left.
        EXPECT_EQ(std::distance(fs::directory_iterator(linux("place")), {}), 1);
    }
    // The backup says nothing about who may read it.
    EXPECT_EQ(fs::status(linux("place/file")).permissions(), fs::perms(0600));
}

TEST_F(Restore, letsAUserReplaceHisOwnReadOnlyFiles) {
    // The user needs a way to the test folder, hence the rights on the one above. 65534 owns both
    // `mine` and the file in it.
    run("chmod 755 .. && mkdir mine && printf old > mine/file && chmod 444 mine/file && chown -R 65534:65534 "
        "mine");
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("new"));
    const auto restore = [&](OpenMode mode) {
        return writeStream(name("mine/file"), {}, content.all, 100, nullptr, mode).number();
    };
    // The file's own mode does not stop a forced write: on Linux it is the right to write into the
    // folder that lets a name be replaced. Plain writing respects the read-only mode all the same.
    EXPECT_EQ(asNobody([&] { return restore(OpenMode::write); }), 106);
    EXPECT_EQ(asNobody([&] { return restore(OpenMode::writeForced); }), 0);
    EXPECT_EQ(machine_.read("mine/file"), "new");
}

TEST_F(Restore, makesObjectsWithoutAnyStream) {
    machine_.write("source", "");
    // `directory` is a copy of the file's attributes, so just its type and its attribute bits are
    // set apart. The date is an old one, which a new object would not get by itself.
    attrib_t file = attribOf(name("source")), directory = file;
    file.dep.ftLastWriteTime = directory.dep.ftLastWriteTime = 126000000000000000;
    directory.type = objectType::directory;
    directory.dep.dwFileAttributes = FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_HIDDEN;
    ASSERT_EQ(writeStream(name("a") + u"\\b\\file", file, {}), rc::success);
    ASSERT_EQ(writeStream(name("a") + u"\\c\\directory", directory, {}), rc::success);
    EXPECT_EQ(attribOf(name("a/b/file")).dep.ftLastWriteTime, file.dep.ftLastWriteTime);
    // Nothing was said about its protection: it has that of any new file.
    EXPECT_EQ(fs::status(linux("a/b/file")).permissions(), fs::status(linux("source")).permissions());
    EXPECT_EQ(attribOf(name("a/c/directory")).dep.ftLastWriteTime, file.dep.ftLastWriteTime);
    EXPECT_EQ(attribOf(name("a/c/directory")).dep.dwFileAttributes, directory.dep.dwFileAttributes);

    // What the directory got meanwhile stays.
    ASSERT_EQ(setxattr(linux("a/c/directory").c_str(), "user.later", "x", 1, 0), 0);
    ASSERT_EQ(writeStream(name("a") + u"\\c\\directory", directory, {}), rc::success);
    EXPECT_EQ(getxattr(linux("a/c/directory").c_str(), "user.later", nullptr, 0), 1);
}

TEST_F(Restore, keepsWhatWasWrittenIntoAHole) {
    attrib_t attrib;
    attrib.flags = attribFlag::sparseRanges;
    // The block of ranges says that the file has no data at all, yet "late" stands at 200000. Data
    // that comes must win over the ranges. With 24 bytes in front of it, it lies in the third
    // piece of 70000.
    std::string data(300000, '\0');
    data.replace(200000, 4, "late");
    Bytes stream;
    stream.u8(5)
        .block(BlockType::sparseRanges, Bytes().u8(3).u32(0))
        .block(BlockType::fileData, Bytes().text(data));
    ASSERT_EQ(write("file", stream, attrib, 70000), rc::success);
    EXPECT_EQ(machine_.read("file"), data);
}

TEST_F(Restore, keepsHolesOfFewKilobytes) {
    constexpr int parts = 2000;
    {
        std::ofstream out(linux("sparse"), std::ios::binary);
        // Each 8 KiB begin with 4 KiB of data, and a hole follows. The single byte at the very end
        // gives the file its full length of 2000 * 8192.
        for (int i = 0; i < parts; ++i) out.seekp(i * 8192) << std::string(4096, 'x');
        out.seekp(parts * 8192 - 1) << 'e';
    }
    const attrib_t attrib = attribOf(name("sparse"));
    // 10007 is no multiple of 4096, so pieces end in the middle of data and of holes. Holes must
    // be found across these borders.
    ASSERT_EQ(writeStream(name("back"), attrib, streamOf(name("sparse")), 10007), rc::success);
    EXPECT_EQ(machine_.read("back"), machine_.read("sparse"));
    struct stat before, after;
    ASSERT_TRUE(stat(linux("sparse").c_str(), &before) == 0 && stat(linux("back").c_str(), &after) == 0);
    // Filled holes would take about twice the blocks; 5 per cent is left for differences in how
    // the file system lays them out.
    EXPECT_LE(after.st_blocks, before.st_blocks * 1.05);
}

TEST_F(Restore, tellsWhenTheDiskIsFull) {
    run("mkdir disk");
    attrib_t attrib;
    attrib.fileSize = 20 << 20;
    attrib.dep.ftLastWriteTime = 126000000000000000;
    Bytes small, large;
    small.u8(5).block(BlockType::fileData, Bytes().text(std::string(3 << 20, 'x')));
    // Announces 20 MiB and brings one byte. If the space were noticed only while writing, this
    // would end as a torn stream and not as a full disk.
    large.u8(5).u8(2).u64(attrib.fileSize).text("x");
    const int result = withMount(
        "tmpfs", linux("disk"),
        [&] {
            if (mount("none", linux("disk").c_str(), "tmpfs", MS_REMOUNT, "size=2m") != 0) return cannotMount;
            const Rc before = write("disk/large", large, attrib);  // told before the data comes
            attrib.fileSize = 3 << 20;
            // These 3 MiB really come, and the disk holds 2. The check afterwards wants the folder
            // empty, so what was written before the error has to be removed.
            const Rc during = write("disk/small", small, attrib);
            const bool nothingLeft = fs::is_empty(linux("disk"));
            return before == rc::diskFull && during == rc::diskFull && nothingLeft ? 0 : 1;
        },
        0, "none");
    if (result == cannotMount) GTEST_SKIP() << "no right to mount";
    EXPECT_EQ(result, 0);
}

TEST_F(Restore, missesTheDataOfAFile) {
    attrib_t attrib;
    attrib.fileSize = 5;
    // The stream is well-formed but has no data block, while the attributes speak of 5 bytes. That
    // must not pass as an empty file. A service's block may stand for the data, and a migrated
    // file needs none.
    EXPECT_EQ(write("file", Bytes().u8(5), attrib), rc::writeFailed);
    for (const BlockType ofService : {BlockType::directoryService, BlockType::certificateService})
        EXPECT_EQ(write("database", Bytes().u8(5).block(ofService, Bytes().text("known")), attrib),
                  rc::success);
    attrib.flags = attribFlag::migrated;  // its data is elsewhere
    EXPECT_EQ(write("file", Bytes().u8(5), attrib), rc::success);
}

TEST_F(Restore, givesAProgramItsCapabilitiesBack) {
    machine_.write("program", "data");
    const std::string program = linux("program");
    // The owner is changed before the capabilities are set, as Linux drops them from a file whose
    // owner changes. The restore has to keep to the same order, or the descriptions below would
    // differ.
    if (std::system(("chown 1234 " + program + " && setcap cap_net_raw+ep " + program).c_str()) != 0)
        GTEST_SKIP() << "no way to give capabilities";
    const auto before = describeObject(linux("program"));
    const attrib_t attrib = attribOf(name("program"));
    const Stream stream = streamOf(name("program"));
    ASSERT_EQ(writeStream(name("back"), attrib, stream, 7), rc::success);
    EXPECT_EQ(describeObject(linux("back")), before);

    // Who may not give it any, nor the file away, gets the file without them.
    run("chmod 755 .. && mkdir mine && chown 65534:65534 mine");
    // The error is told, and yet the file is there with its data: the missing right costs the
    // capabilities, not the content.
    EXPECT_TRUE(
        asNobody([&] { return writeStream(name("mine/back"), attrib, stream, 7) == rc::privilegeNotHeld; }));
    EXPECT_EQ(machine_.read("mine/back"), "data");
}

// Whose a file was, earlier versions took from what its writer had said.
TEST_F(Restore, doubtsTheOwnersOfOldBackups) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    const Descriptor top(::open(linux("").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // The expected values hold if nobody but root owns what lies above the test folder. Somebody
    // else there would make the rows for `roots` doubtful as well.
    if (!othersAround(top.number()).owners.empty()) GTEST_SKIP() << "in a folder of somebody's";
    constexpr std::uint32_t her = 1234, his = 1235;
    // The first numbers are what the backup says, the last two what must come out. At level 0, in
    // a folder that others can write to or that lies in one of theirs, the set-id bits go: 04755
    // becomes 0755. An owner other than the folder's becomes root. In `roots`, or with
    // levelOfInodes, all stays.
    const struct {
        const char* folder;
        std::uint8_t level;
        std::uint32_t owner, mode, isOwner, isMode;
    } cases[] = {
        {"hers", 0, 0, 04755, 0, 0755},      // what made her root
        {"hers", 0, her, 04755, her, 0755},  // or others her
        {"hers", 0, his, 02640, 0, 0640},    // is it his?
        {"hers", 0, her, 0640, her, 0640},    {"hers", levelOfInodes, his, 04755, his, 04755},
        {"hers/roots", 0, 0, 04755, 0, 0755}, {"common", 0, 0, 04755, 0, 0755},
        {"roots", 0, 0, 04755, 0, 04755},     {"roots", 0, his, 02755, his, 02755},
        {"groups", 0, 0, 04755, 0, 0755},
    };
    run("mkdir -p hers/roots roots common groups && chown 1234 hers && chmod 1777 common && "
        "chgrp 1234 groups && chmod 775 groups");
    attrib_t attrib;
    const auto streamWith = [&](const PosixFacts& facts) {
        Bytes descriptor, stream;
        for (const BYTE byte : securityOf(facts)) descriptor.u8(byte);
        return stream.u8(5).block(BlockType::securityDescriptor, descriptor);
    };
    const auto expect = [&](const std::string& file, std::uint32_t owner, std::uint32_t mode) {
        struct stat facts;
        ASSERT_EQ(stat(linux(file).c_str(), &facts), 0) << file;
        EXPECT_EQ(facts.st_uid, owner) << file;
        EXPECT_EQ(facts.st_mode & 07777, mode) << file;
    };
    int number = 0;
    for (const auto& row : cases) {
        // Each row gets a name of its own, so none replaces a file whose owner an earlier row has
        // set.
        const std::string file = std::string(row.folder) + "/" + std::to_string(number++);
        attrib.mod = row.level;
        Bytes stream = streamWith({row.owner, row.owner, S_IFREG | row.mode});
        ASSERT_EQ(write(file, stream.block(BlockType::fileData, Bytes().text("x")), attrib), rc::success);
        expect(file, row.isOwner, row.isMode);
    }

    // Her folder is gone, and she has said that it was root's, too.
    RestoreRun restore;
    attrib.mod = 0;
    attrib.type = objectType::directory;
    const Bytes folder = streamWith({0, 0, S_IFDIR | 0755});
    // The same run must bring both objects. On disk `home` is root's and closed to others'
    // writing, which by itself would clear the program; what takes its set-id bit is that the run
    // remembers where this owner came from.
    ASSERT_EQ(writeStream(name("home"), attrib, folder.all, 100, &restore), rc::success);
    attrib.type = objectType::file;
    const Bytes program = streamWith({0, 0, S_IFREG | 04755});
    ASSERT_EQ(writeStream(name("home/program"), attrib, program.all, 100, &restore), rc::success);
    expect("home/program", 0, 0755);
}

// --- What other systems hang on objects ---

TEST_F(Restore, keepsDataWhateverHangsOnTheFile) {
    // Builds reparse data as Windows lays it out: tag, length, a reserved number, then offset and
    // length of the target and of an empty printed name. The length counts those 8 bytes and the
    // target: 8 + 4 = 12 for "id".
    const auto point = [](std::uint32_t tag, std::u16string_view target) {
        const auto length = static_cast<std::uint16_t>(2 * target.size());
        Bytes data(ByteOrder::little);
        data.u32(tag).u16(static_cast<std::uint16_t>(8 + length)).u16(0);
        data.u16(0).u16(length).u16(length).u16(0).wide(target);
        Bytes block(ByteOrder::little);
        block.u16(1).u16(static_cast<std::uint16_t>(data.all.size()));
        block.all.insert(block.all.end(), data.all.begin(), data.all.end());
        return block;
    };
    struct {
        const char* what;
        std::uint32_t tag;
        std::u16string_view target;
        const char* data;
        std::int32_t rc;
        const char* expected;
    } const cases[] = {
        {"a file of a cloud", 0x9000001A, u"id", "content", 0, "content"},
        {"one copy for equal files", 0x80000007, u"id", "content", 0, "content"},
        {"nothing but a stub", 0x9000001A, u"id", "", 165, nullptr},
        {"a junction", 0xA0000003, u"\\??\\C:\\plain", "", 0, "-> plain"},
        {"a volume's folder", 0xA0000003, u"\\??\\Volume{12}\\", "content", 0, "content"},
    };
    for (const auto& row : cases) {
        attrib_t attrib;
        attrib.type = objectType::file;
        // The length of "content". The row without data therefore lacks 7 bytes and leaves no
        // file, unlike the junction, which is a link and needs none.
        attrib.fileSize = 7;
        attrib.dep.dwFileAttributes = FILE_ATTRIBUTE_REPARSE_POINT;
        Bytes stream;
        stream.u8(5).block(BlockType::reparseData, point(row.tag, row.target));
        if (*row.data) stream.block(BlockType::fileData, Bytes().text(row.data));
        run("rm -f file; echo plain > plain");
        EXPECT_EQ(write("file", stream, attrib), row.rc) << row.what;
        if (!row.expected)
            EXPECT_FALSE(machine_.exists("file")) << row.what;
        else if (std::string_view(row.expected).starts_with("->"))
            EXPECT_EQ(fs::read_symlink(linux("file")), linux("plain")) << row.what;
        else
            EXPECT_EQ(machine_.read("file"), row.expected) << row.what;
    }
}

// Who may exchange names in the folder would get them for a file of his: a program's rights are among them.
TEST_F(Restore, givesStreamsToTheFileThatItHasMade) {
    run("mkdir dst && printf data > src");
    const std::string large(1000, 'b');
    attribute("src", "user.a", "first");
    attribute("src", "user.b", large);
    const attrib_t attrib = attribOf(name("src"));
    const Stream stream = streamOf(specOf(name("src")), attrib);
    // Two numbers of 4 bytes, one of 8, two bytes for the name "b" and two for its terminator make
    // 20. The stream is cut exactly in front of this header, when user.a has been handed over and
    // nothing of user.b.
    constexpr std::size_t header = 20;  // of the second one, with its name
    const std::size_t beforeSecond = stream.size() - large.size() - header;
    fioHandlePtr file;
    ASSERT_EQ(fioOpen(specOf(name("dst/f")), &attrib, OpenMode::write, file), rc::success);
    ASSERT_EQ(fioWrite(*file, ByteView(stream).first(beforeSecond)), rc::success);
    // Moves any hidden file in dst aside and puts another under its name. If there is none, the
    // pattern stays as it is, -e fails and nothing happens. Attributes set by name would from now
    // on go to the wrong file.
    run("cd dst; for f in .[a-z]*; do [ ! -e $f ] || { mv $f was; printf mine > $f; }; done");
    ASSERT_EQ(fioWrite(*file, ByteView(stream).subspan(beforeSecond)), rc::success);
    ASSERT_EQ(fioClose(file), rc::success);
    EXPECT_EQ(machine_.read("dst/f"), "data");
    EXPECT_EQ(this->stream("dst/f", "user.a"), "first");
    EXPECT_EQ(this->stream("dst/f", "user.b"), large);
}

// --- Hard links ---

TEST_F(Restore, makesTheNamesOfAFileWhoseDataCameUnderOne) {
    run("mkdir -p src/sub && printf one > src/a");
    fileSpec_t spec = specOf(name("src/a"));
    // Without the drive: in the list just the file's own name has one.
    const std::u16string folder = name("src").substr(2);
    spec.extras.edit().hardLinkNames = {name("src/a"), folder + u"\\b", folder + u"\\sub\\c",
                                        folder + u"\\mine", u"\\outside"};
    attrib_t attrib = attribOf(name("src/a"));
    attrib.dep.hardLinksHash = 5;
    run("mkdir dst && printf mine > dst/mine");
    TestMessages messages;
    {
        // The names are made when this scope ends, in the destructor. Until then dst/b must be
        // missing.
        RestoreRun restore(name("dst"));
        ASSERT_EQ(writeStream(name("dst/a"), attrib, streamOf(spec, attrib), 100, &restore), rc::success);
        EXPECT_FALSE(machine_.exists("dst/b"));  // its own data may still come
    }
    // dst/a, dst/b and dst/sub/c. dst/mine was there before and keeps its content, and \outside
    // has no place below the destination.
    EXPECT_EQ(fs::hard_link_count(linux("dst/a")), 3u);
    EXPECT_EQ(machine_.read("dst/b") + machine_.read("dst/sub/c"), "oneone");
    EXPECT_EQ(machine_.read("dst/mine"), "mine");
    EXPECT_TRUE(messages.shows(linux("dst/mine").string() + "' is another name")) << messages.shown();
}

// Whoever writes a backup chooses the other names of a file, and can know size, date and owner of root's.
TEST_F(Restore, goesOnWithNamesOfItsOwnFilesAlone) {
    // `root` has the size and date of src/a, so by these alone it could pass for the same file.
    // The contents differ to show which one is read.
    run("mkdir src dst && printf one > src/a && printf two > root && touch -r src/a root");
    const auto goOn = [&](const char* file, const char* other, const std::u16string& destination) {
        fileSpec_t spec = specOf(name("src/a"));
        spec.extras.edit().hardLinkNames = {name(file), name(other).substr(2)};
        attrib_t attrib = attribOf(name("src/a"));
        attrib.dep.hardLinksHash = 5;  // as older backups have it
        RestoreRun restore(destination);
        // Each call is a run of its own, and the notes under the same "1" are all that one learns
        // of another. Hence dst/b may join dst/a, which an earlier call wrote, while nothing
        // vouches for `root`.
        restore.notes = std::make_shared<RestoreNotes>("1");
        restore.goOn();
        EXPECT_EQ(writeStream(name(file), attrib, streamOf(spec, attrib), 100, &restore), rc::success);
    };
    for (const std::u16string& destination : {name("dst"), std::u16string()}) {
        goOn("dst/a", "root", destination);
        EXPECT_EQ(machine_.read("dst/a"), "one") << toUtf8(destination);
        EXPECT_EQ(fs::hard_link_count(linux("root")), 1u);
    }
    goOn("dst/b", "dst/a", name("dst"));
    EXPECT_EQ(fs::hard_link_count(linux("dst/a")), 2u) << "the run before has written it";
}

TEST_F(Restore, leavesTheOtherNamesOfAReplacedFileAlone) {
    // Both names are one file. Writing into it would change `snapshot` as well, so the new content
    // needs a new file that takes over the name.
    run("printf old > file && ln file snapshot");
    const Bytes content = Bytes().u8(5).block(BlockType::fileData, Bytes().text("new"));
    ASSERT_EQ(write("file", content), rc::success);
    EXPECT_EQ(machine_.read("file"), "new");
    EXPECT_EQ(machine_.read("snapshot"), "old");
}

TEST_F(Restore, joinsTheNamesOfAFileAgain) {
    run("mkdir -p src/sub && cd src && printf one > a && ln a b && ln a sub/c && printf two > d && ln d "
        "sub/d");
    {
        RestoreRun restore(name("dst"));
        copyTree(linux("src"), linux("dst"), restore);
        EXPECT_EQ(describeTree(linux("src")), describeTree(linux("dst")));
    }
    // Back into its place, where one name is left and another one became a file of its own.
    const auto before = describeTree(linux("src"));
    // b now stands as a file of its own and has to give way to the link. e is a second name of
    // `elsewhere`, which is not in the backup: it must survive the first copy, and its file must
    // not be written to.
    run("mv src kept && mkdir src && printf x > src/b && printf kept > elsewhere && ln elsewhere src/e");
    RestoreRun restore;
    copyTree(linux("kept"), linux("src"), restore);
    run("rm src/e");
    // The same run brings everything once more. All names are noted by now, and the tree has to
    // come out the same.
    copyTree(linux("kept"), linux("src"), restore);
    EXPECT_EQ(describeTree(linux("src")), before);
    EXPECT_EQ(machine_.read("elsewhere"), "kept");
}

TEST_F(Restore, joinsThemFromSeveralThreadsToo) {
    constexpr int names = 40;
    run("mkdir src && printf one > src/0");
    std::vector<std::u16string> all{name("src/0")};
    for (int i = 1; i < names; ++i) {
        fs::create_hard_link(linux("src/0"), linux("src/" + std::to_string(i)));
        all.push_back(name("src/" + std::to_string(i)).substr(2));
    }
    attrib_t attrib = attribOf(all[0]);
    attrib.dep.hardLinksHash = names;  // as older backups have it
    RestoreRun restore(name("dst"));
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            // Each thread takes every fourth name: 0, 4, 8 and so on, then 1, 5, 9. Neighbouring
            // names thus arrive at about the same time, and any of the 40 may be the first.
            for (int i = t; i < names; i += 4) {
                fileSpec_t spec = specOf(name("src/" + std::to_string(i)));
                std::vector<std::u16string> own = all;
                // The first place holds the file's own name with its drive. \src\0 loses its entry
                // there and is added again at the end, so that each list has all 40 names.
                own[0] = name("src/" + std::to_string(i));
                own.push_back(u"\\src\\0");
                spec.extras.edit().hardLinkNames = own;
                const Stream stream = streamOf(spec, attrib);
                EXPECT_EQ(writeStream(name("dst/" + std::to_string(i)), attrib, stream, 100, &restore),
                          rc::success);
            }
        });
    for (std::thread& thread : threads) thread.join();
    // A single file with all 40 names. Had two threads each written a first one, the links would
    // be divided between them.
    EXPECT_EQ(fs::hard_link_count(linux("dst/7")), static_cast<unsigned>(names));
}

TEST_F(Restore, leavesOtherFilesAloneThatHaveALinkedName) {
    run("mkdir src && printf one > src/a && ln src/a src/b && mkdir dst && printf mine > dst/b");
    fileSpec_t spec = specOf(name("src/a"));
    spec.extras.edit().hardLinkNames = {name("src/a"), u"\\src\\b"};
    const attrib_t attrib = attribOf(name("src/a"));
    const Stream stream = streamOf(spec, attrib);
    RestoreRun restore;
    // The other name, \src\b, exists both beside the source and as dst/b, and this run has written
    // neither. A name in the list is no reason to link to what stands there.
    ASSERT_EQ(writeStream(name("dst/a"), attrib, stream, 100, &restore), rc::success);
    EXPECT_EQ(machine_.read("dst/b"), "mine");
    EXPECT_EQ(fs::hard_link_count(linux("dst/a")), 1u);
    EXPECT_EQ(fs::hard_link_count(linux("src/b")), 2u);
}

TEST(HardLinks, followTheirFilesChangeOfPath) {
    // What own and new path have in common at the end is cut off, and the rest is exchanged.
    // C:\d\a and C:\restored\d\a share \d\a, so C: becomes C:\restored, and \x\b follows. From
    // C:\d to E:\new, \x\b does not lie in \d and gets no name; \dd\b is no part of \d either. A
    // renamed file shares no end.
    struct {
        const char16_t *own, *now, *other, *expected;
    } const cases[] = {
        {u"C:\\d\\a", u"C:\\d\\a", u"\\x\\b", u"C:\\x\\b"},
        {u"C:\\d\\a", u"E:\\new\\a", u"\\d\\b", u"E:\\new\\b"},
        {u"C:\\d\\a", u"E:\\new\\a", u"\\d\\sub\\b", u"E:\\new\\sub\\b"},
        {u"C:\\d\\a", u"E:\\new\\a", u"\\x\\b", u""},
        {u"C:\\d\\a", u"E:\\new\\a", u"\\dd\\b", u""},
        {u"C:\\d\\a", u"C:\\restored\\d\\a", u"\\x\\b", u"C:\\restored\\x\\b"},
        {u"C:\\d\\a", u"C:\\d\\renamed", u"\\d\\b", u""},
        {u"C:\\d\\a", u"C:\\d\\a", u"..\\b", u""},
    };
    for (const auto& row : cases) {
        const std::u16string others[] = {row.other};
        const auto names = followedNames(row.own, row.now, others);
        // No name at all is compared as an empty string, which the table has for those that can't
        // be followed.
        const std::u16string name = names.empty() ? u"" : names[0];
        EXPECT_EQ(name, row.expected) << toUtf8(row.now) << toUtf8(row.other);
    }
}

}  // namespace
}  // namespace zar
