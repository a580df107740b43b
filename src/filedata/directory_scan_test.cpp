/*
 * Checks the scan on real objects below a test machine's folder, made under their Linux paths and
 * scanned under Windows ones. The helpers named scan run a scan to its end and return the last
 * code with the entries by name, so a finished scan can be told from a broken one. Tests that
 * change the directory between two calls hold the DirScanPtr themselves. Refused access is tried
 * through asNobody, whose result is a number.
 */
#include "filedata/directory_scan.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <map>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/blocks/named_stream_list.h"
#include "filedata/blocks/security_access.h"
#include "filedata/codes.h"
#include "filedata/test_failing_directory.h"
#include "filedata/test_objects.h"
#include "localdb/codes.h"
#include "platform/names/path_map.h"
#include "platform/test_files.h"
#include "system/codes.h"

namespace zar {
namespace {

namespace fs = std::filesystem;
using State = DirEntry::State;

// Splits after the drive: C:\t becomes C: and \t. A path shorter than two characters makes substr
// throw.
fileSpec_t directory(std::u16string_view path) {
    return fmNewFileSpec(path.substr(0, 2), path.substr(2), u"");
}

struct Scanned {
    Rc rc;
    std::map<std::u16string, DirEntry> entries;  // by name, without the delimiter
};
// After the loop the code is rc::finished or a failure, never success.
Scanned scan(const ScanRequest& request) {
    Scanned result;
    DirScanPtr scan;
    DirEntry entry;
    result.rc = fioScanBegin(request, scan);
    // One DirEntry serves for the whole scan and is copied into the map, so a field left over from
    // the previous entry would show in the tests. The check on emplace fails if a name comes
    // twice.
    while (result.rc.ok() && (result.rc = fioScanDirEntry(*scan, entry)).ok())
        EXPECT_TRUE(result.entries.emplace(entry.name.view().substr(1), entry).second);
    return result;
}
Scanned scan(std::u16string_view path) {
    return scan({.directory = directory(path)});
}

class Scan : public testing::Test {
protected:
    fs::path linux(std::string_view name) const { return machine_.linuxPath(name); }

    TestMachine machine_;
    TestMessages messages_;
    FsTypes types_;
    Present<FsTypes> presentTypes_{types_};
};

TEST_F(Scan, listsWhatLinuxShows) {
    // Mostly names that Windows wouldn't take or that are hard to convert: delimiters, wildcards,
    // a dot or blank at the end, a line break, bytes that aren't UTF-8, characters of several
    // bytes and the longest name Linux allows.
    std::vector<std::string> names = {"a",
                                      "A",
                                      "with blank",
                                      "back\\slash",
                                      "colon:stream",
                                      "star*?",
                                      "\xff\xfe",
                                      "dot.",
                                      " ",
                                      "new\nline",
                                      "\xc3\xa4\xe2\x82\xac",
                                      "\xf0\x9f\x8d\x8e",
                                      std::string(255, 'x')};
    std::string deep;
    for (int i = 0; i < 20; ++i) deep += std::string(200, static_cast<char>('a' + i)) + "/";
    // The file at position i gets i bytes, so a has 0 and A has 1, and records that were mixed up
    // would differ in size.
    for (std::size_t i = 0; i < names.size(); ++i) machine_.write("t/" + names[i], std::string(i, 'z'));
    machine_.write("t/sub/f", "1");
    fs::create_symlink("nowhere", linux("t/link"));
    fs::create_directory_symlink("sub", linux("t/linkToSub"));
    // Gives the file a second name, which the check of hardLinksHash below relies on.
    fs::create_hard_link(linux("t/a"), linux("t/alsoA"));
    ASSERT_EQ(mkfifo(linux("t/pipe").c_str(), 0600), 0);
    // The first time is that of access, the second that of writing. The latter has whole steps of
    // 100 ns, so nothing is lost in the conversion.
    const timespec times[] = {{1'000'000'000, 100}, {1'500'000'000, 123'456'700}};
    ASSERT_EQ(utimensat(AT_FDCWD, linux("t/a").c_str(), times, 0), 0);

    const auto [rc, entries] = scan(u"C:\\t");
    EXPECT_EQ(rc, rc::finished);
    std::size_t count = 0;
    // Goes by what Linux lists, so an object that the scan has missed is noticed here; the
    // comparison of counts after the loop finds entries too many.
    for (const auto& object : fs::directory_iterator(linux("t"))) {
        ++count;
        std::u16string name;
        appendWindowsName(name, object.path().filename().string());
        const auto found = entries.find(name);
        ASSERT_NE(found, entries.end()) << object.path();
        const attrib_t& attrib = found->second.attrib;
        struct stat facts;
        // lstat and not stat, so that a link is described itself and not what it leads to.
        ASSERT_EQ(lstat(object.path().c_str(), &facts), 0);
        const bool isDirectory = S_ISDIR(facts.st_mode), isPipe = S_ISFIFO(facts.st_mode);
        EXPECT_EQ(attrib.type, isPipe ? 6 : isDirectory ? 0x24A : 0x249) << object.path();
        // Only regular files have a size in the record. Linux gives a link the length of its
        // target, which must not appear here.
        EXPECT_EQ(attrib.fileSize, S_ISREG(facts.st_mode) ? facts.st_size : 0) << object.path();
        // Seconds times 10,000,000 and nanoseconds divided by 100 both give steps of 100 ns. For
        // a, 1,500,000,000 s and 123,456,700 ns add 15,000,000,000,000,000 and 1,234,567 to the
        // constant.
        EXPECT_EQ(
            attrib.dep.ftLastWriteTime,
            116'444'736'000'000'000u + facts.st_mtim.tv_sec * 10'000'000ull + facts.st_mtim.tv_nsec / 100);
        EXPECT_EQ(attrib.fs, FsCode::ntfs);

        // Reading the object alone tells the same.
        attrib_t alone;
        // The scan takes its records from the listing, while this reads one object by its name;
        // the fields picked out below have to agree.
        const Rc read = fioGetAttrib(fmNewFileSpec(u"C:", u"\\t", u"\\" + name), alone);
        EXPECT_EQ(read, rc::success) << object.path() << read.number();
        const auto dump = [](const attrib_t& each) {
            return std::tuple(each.type, each.fileSize, each.flags, each.dep.dwFileAttributes,
                              each.dep.ftCreationTime, each.dep.DOW_wr_time, each.dep.dwSecDescSize,
                              each.dep.securityCRC, each.dep.hardLinksHash, each.dep.repasrseSDBSize,
                              each.dep.objDrive);
        };
        EXPECT_EQ(dump(alone), dump(attrib)) << object.path();
    }
    EXPECT_EQ(entries.size(), count);
    // Names that differ only in case must keep their own records: a has the time set above, A the
    // time at which it was written.
    EXPECT_NE(entries.at(u"a").attrib.dep.ftLastWriteTime, entries.at(u"A").attrib.dep.ftLastWriteTime);
    // The file a is also called alsoA and so carries the mark of several names; A has a single
    // name and a value of 0.
    EXPECT_NE(entries.at(u"a").attrib.dep.hardLinksHash & markOfNames, 0u);
    EXPECT_EQ(entries.at(u"A").attrib.dep.hardLinksHash, 0u);
    EXPECT_GT(entries.at(u"link").attrib.dep.repasrseSDBSize, 4);
}

TEST_F(Scan, tellsStreamsAndProtection) {
    machine_.write("t/f", "1");
    const std::string file = linux("t/f").string();
    // Linux lets only a privileged process set attributes that begin with trusted., so this test
    // has to run as root.
    for (const char* name : {"user.note", "user.\xc3\xa4:*", "trusted.more"})
        ASSERT_EQ(setxattr(file.c_str(), name, "value", 5, 0), 0) << name;
    const attrib_t plain = scan(u"C:\\t").entries.at(u"f").attrib;
    BackupStreamInfo info;
    ASSERT_EQ(GetBackupStreamInfo(u"C:\\t\\f", false, info), rc::success);
    EXPECT_EQ(plain.dep.numberOfNamedStreams, 3);
    EXPECT_EQ(plain.dep.totalNamedStreamSize, info.namedStreamBytes);

    // Another value of the same length changes neither a size nor the write time.
    attrib_t same = scan(u"C:\\t").entries.at(u"f").attrib;
    // Nothing has changed between the two scans, so a difference here would make a backup send
    // unchanged files again.
    EXPECT_EQ(fioCmpAttribs(plain, same), AttribChange::equal);
    // The values value and other both have five bytes, so the sizes stay the same and the change
    // has to be noticed by something else.
    ASSERT_EQ(setxattr(file.c_str(), "user.note", "other", 5, 0), 0);
    attrib_t other = scan(u"C:\\t").entries.at(u"f").attrib;
    EXPECT_EQ(fioCmpAttribs(plain, other), AttribChange::backup);

    // Needs the setfacl command; the quotes keep the path in one piece for the shell.
    ASSERT_EQ(system(("setfacl -m u:1234:rw '" + file + "'").c_str()), 0);
    const attrib_t guarded = scan(u"C:\\t").entries.at(u"f").attrib;
    SecurityFacts facts;
    ASSERT_EQ(GetFileSecurityInfo(u"C:\\t\\f", facts), rc::success);
    // The scan must give the same checksum as a separate reading of the security data, and another
    // one than before the entry for user 1234 was added.
    EXPECT_EQ(guarded.dep.securityCRC, facts.crc);
    EXPECT_NE(guarded.dep.securityCRC, plain.dep.securityCRC);
}

TEST_F(Scan, takesKindsNamesAndPatterns) {
    // The last name makes sub.txt a directory, which matches *.txt like a file.
    for (const char* name : {"t/a.txt", "t/b.txt", "t/B.TXT", "t/c.doc", "t/sub.txt/x"})
        machine_.write(name, "1");
    using Names = std::vector<std::u16string>;
    // The expected names stand in the order of the map, by character code, so B.TXT comes before
    // a.txt. It is missing for *.txt because case counts here.
    struct {
        const char16_t* pattern;
        EntryKinds kinds;
        Names found;
    } const cases[] = {
        {u"\\*", EntryKinds::files, {u"B.TXT", u"a.txt", u"b.txt", u"c.doc"}},
        {u"\\*.*", EntryKinds::directories, {u"sub.txt"}},
        {u"\\*.txt", EntryKinds::all, {u"a.txt", u"b.txt", u"sub.txt"}},
        {u"\\?.doc", EntryKinds::all, {u"c.doc"}},
        {u"\\b.txt", EntryKinds::all, {u"b.txt"}},
        {u"\\b.txt", EntryKinds::directories, {}},
        {u"\\missing", EntryKinds::all, {}},
    };
    for (const auto& c : cases) {
        fileSpec_t spec = directory(u"C:\\t");
        spec.ll = c.pattern;
        const auto [rc, entries] =
            scan({.directory = spec, .names = ScanRequest::Names::matching, .kinds = c.kinds});
        Names names;
        for (const auto& [name, entry] : entries) names.push_back(name);
        // Holds for the cases without a result too: a name that is missing or of another kind ends
        // the scan normally.
        EXPECT_EQ(rc, rc::finished) << toUtf8(c.pattern);
        EXPECT_EQ(names, c.found) << toUtf8(c.pattern);
    }
}

// What is missing from a scan must be known to be missing.
TEST_F(Scan, neverTakesUnreadableForEmpty) {
    machine_.write("t/closed/f", "1");
    machine_.write("t/named/f", "1");  // its names can be read, its objects can't
    machine_.write("t/file", "1");
    fs::create_directory(linux("t/other"));
    fs::create_directory_symlink("other", linux("t/link"));
    // Without any right not even the names can be read, so the scan fails at its start, unlike
    // that of named.
    ASSERT_EQ(chmod(linux("t/closed").c_str(), 0), 0);
    ASSERT_EQ(chmod(linux("t/named").c_str(), 0744), 0);
    // Lets the other user get as far as the directories under test; otherwise the refusal would
    // come from the folder above them.
    ASSERT_EQ(chmod(machine_.folder().c_str(), 0755), 0);

    EXPECT_EQ(asNobody([] { return scan(u"C:\\t\\closed").rc.number(); }), rc::accessDenied.number());
    EXPECT_EQ(asNobody([] {
                  // The names are there, so the scan finishes, and the entry says itself that it
                  // is unreadable. Its kind is still known.
                  const Scanned names = scan(u"C:\\t\\named");
                  return names.rc == rc::finished && names.entries.at(u"f").state == State::unreadable &&
                         !names.entries.at(u"f").isDirectory();
              }),
              1);
    EXPECT_EQ(asNobody([] {
                  // Starts as true, so the test shows that the call sets it to false when it
                  // fails.
                  bool empty = true;
                  return fioIsDirEmpty(directory(u"C:\\t\\closed"), empty) == rc::accessDenied && !empty;
              }),
              1);

    EXPECT_EQ(scan(u"C:\\t\\file").rc, rc::accessDenied);
    // A link is refused unless the request allows it, as the next line does for the same path.
    EXPECT_EQ(scan(u"C:\\t\\link").rc, rc::accessDenied);
    EXPECT_EQ(scan({.directory = directory(u"C:\\t\\link"), .followLink = true}).rc, rc::finished);
    EXPECT_EQ(scan(u"C:\\t\\gone").rc, rc::pathNotFound);
    EXPECT_EQ(scan(u"C:\\t\\" + std::u16string(7000, u'x')).rc, rc::nameTooLong);
}

TEST_F(Scan, failsWhenTheFileSpaceIsGone) {
    machine_.write("t/sub/f", "1");
    machine_.machine().paths().mapDrive(u'D', linux("t").string());
    // Shows that the drive works before its folder is removed, so the failures below come from the
    // removal.
    EXPECT_EQ(scan(u"D:\\sub").rc, rc::finished);
    fs::remove_all(linux("t"));
    // Both sub and the root of D: are missing now, and the loss of the root decides the code.
    EXPECT_EQ(scan(u"D:\\sub").rc, rc::fileSystemUnusable);
    EXPECT_EQ(scan(u"D:\\").rc, rc::fileSystemUnusable);

    fileSpec_t snapshot = directory(u"D:\\sub");
    snapshot.volAliasInUse = true;
    // The alias alone isn't enough for rc::snapshotGone; its id has to be other than 0 as well.
    snapshot.space.edit().volAliasId = 1;
    EXPECT_EQ(scan({.directory = snapshot}).rc, rc::snapshotGone);
}

TEST_F(Scan, endsWithTheFileSpaceAndSaysSo) {
    FailingDirectory failing(machine_);
    DirScanPtr scan;
    DirEntry entry;
    ASSERT_EQ(fioScanBegin({.directory = directory(u"P:\\")}, scan), rc::success);
    ASSERT_EQ(fioScanDirEntry(*scan, entry), rc::success);
    failing.fail();
    Rc rc;
    // Entries that were read ahead may still come after the failure, so the loop goes on until a
    // code ends it; the bound keeps a scan that doesn't end from hanging the test.
    for (int calls = 0; rc.ok() && calls < 10000; ++calls) rc = fioScanDirEntry(*scan, entry);
    EXPECT_EQ(rc, rc::fileSystemUnusable);
    // The reason for the end must last: a further call may not turn it into rc::finished.
    EXPECT_EQ(fioScanDirEntry(*scan, entry), rc::fileSystemUnusable);
}

TEST_F(Scan, tellsThatTheDirectoryWasRemovedMeanwhile) {
    fs::create_directories(linux("t/removed"));
    DirScanPtr scan;
    DirEntry entry;
    ASSERT_EQ(fioScanBegin({.directory = directory(u"C:\\t\\removed")}, scan), rc::success);
    // Linux removes a directory even while it is open, and only the next reading fails. As C: is
    // still there, the code is rc::pathNotFound and not that of a lost file space.
    fs::remove(linux("t/removed"));
    EXPECT_EQ(fioScanDirEntry(*scan, entry), rc::pathNotFound);
}

TEST_F(Scan, tellsNamesThatAreTooLong) {
    machine_.write("d/" + std::string(248, 'x'), "1");
    machine_.write("d/" + std::string(249, 'x'), "1");
    std::string umlauts;
    // 125 characters of two bytes make 250 bytes, and 250 + 8 = 258 exceeds 256: the limit counts
    // bytes, not characters.
    for (int i = 0; i < 125; ++i) umlauts += "\xc3\xa4";
    machine_.write("d/" + umlauts, "1");
    const Scanned limited = scan({.directory = directory(u"C:\\d"), .limits = {1024, 256}});
    for (const auto& [name, entry] : limited.entries) {
        // The three names have 248, 249 and 125 UTF-16 units, so the size tells which one it is;
        // only the first fits, with 248 + 8 = 256.
        const bool fits = name.size() == 248;
        EXPECT_EQ(entry.state, fits ? State::good : State::nameTooLong) << name.size();
        EXPECT_EQ(entry.attrib.type, fits ? 0x249 : 0x1289);
    }
    EXPECT_EQ(limited.entries.size(), 3u);
    // Without limits the same names are all good, since none exceeds 255 units. The loop keeps the
    // temporary result alive through its member.
    for (const auto& [name, entry] : scan(u"C:\\d").entries) EXPECT_EQ(entry.state, State::good);
}

TEST_F(Scan, leavesOutWhatShadowCopiesCover) {
    struct Covered : ExcludeCache {
        // Is asked with the whole path, drive included, and not with the bare name.
        bool contains(std::u16string_view path) override { return path == u"C:\\d\\a"; }
    } covered;
    // Has to be in place before the scan begins, which is when the scan looks it up.
    const Present<ExcludeCache> present(covered);
    machine_.write("d/a", "1");
    machine_.write("d/b", "1");
    const Scanned found = scan(u"C:\\d");
    // The entry is still delivered and only marked, so the caller decides what to do with it.
    EXPECT_EQ(found.entries.at(u"a").state, State::excluded);
    EXPECT_EQ(found.entries.at(u"b").state, State::good);
}

}  // namespace
}  // namespace zar
