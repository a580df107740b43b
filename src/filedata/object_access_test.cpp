#include "filedata/object_access.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace_flags.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/codes.h"
#include "filedata/directory_creation.h"
#include "filedata/object_names.h"
#include "filedata/test_objects.h"
#include "localdb/codes.h"
#include "platform/files/folder.h"
#include "platform/test_files.h"
#include "system/codes.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

class Objects : public testing::Test {
protected:
    fs::path linux(std::string_view name) const { return machine_.linuxPath(name); }
    unsigned modeOf(std::string_view name) const {
        struct stat facts = {};
        EXPECT_EQ(lstat(linux(name).c_str(), &facts), 0) << name;
        return facts.st_mode & 07777;
    }
    void fold(bool on) {
        setTestFlag(TEST_CASESENSITIVE, !on);
        machine_.machine().setCaseSensitive(!on);
    }

    TestMachine machine_;
    TestMessages messages_;
    FsTypes types_;
    Present<FsTypes> presentTypes_{types_};
};

TEST_F(Objects, tellWhatMayBeDoneWithThem) {
    machine_.write("d/f", "text");
    machine_.write("readOnly", "1");
    machine_.write("closed/f", "1");
    fs::create_directory_symlink("d", linux("link"));
    SetFileAttributesW(u"C:\\readOnly", FILE_ATTRIBUTE_READONLY);
    struct {
        const char16_t* name;
        FileAccess access;
        Rc rc;
    } const cases[] = {
        {u"C:\\d\\f", FileAccess::exist, {}},
        {u"C:\\d\\none", FileAccess::exist, rc::notFound},
        {u"C:\\none\\f", FileAccess::read, rc::notFound},
        {u"C:\\d\\f", FileAccess::readWrite, {}},
        {u"C:\\d", FileAccess::write, {}},
        {u"C:\\readOnly", FileAccess::write, rc::accessDenied},
        {u"C:\\readOnly", FileAccess::read, {}},
        {u"C:\\d\\f", FileAccess::isDirectory, rc::notDirectory},
        {u"C:\\link", FileAccess::directoryAccess, {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(fioCheckFileAccess(specOf(c.name), c.access), c.rc) << toUtf8(c.name);
    {
        const Handle busy = openPath(u"C:\\d\\f", GENERIC_READ, OPEN_EXISTING, 0, FILE_SHARE_READ);
        EXPECT_EQ(fioCheckFileAccess(specOf(u"C:\\d\\f"), FileAccess::write), rc::fileInUse);
    }
    EXPECT_EQ(machine_.read("d/f"), "text");

    // Whether it is there can't be known: that is not "no".
    ASSERT_EQ(chmod(linux("closed").c_str(), 0), 0);
    ASSERT_EQ(chmod(machine_.folder().c_str(), 0755), 0);
    EXPECT_EQ(asNobody([] { return fioCheckFileAccess(specOf(u"C:\\closed\\f")).number(); }), 0);
    EXPECT_EQ(
        asNobody([] { return fioCheckFileAccess(specOf(u"C:\\closed\\f"), FileAccess::read).number(); }),
        rc::accessDenied.number());

    EXPECT_EQ(fioDelete(specOf(u"C:\\d")), rc::success);
    EXPECT_EQ(fioDirDelete(specOf(u"C:\\readOnly")), rc::success);
    EXPECT_TRUE(machine_.exists("d") && machine_.exists("readOnly"));
    EXPECT_EQ(fioDelete(specOf(u"C:\\readOnly")), rc::success);
    EXPECT_EQ(fioDelete(specOf(u"C:\\readOnly")), rc::notFound);
    EXPECT_TRUE(fioDirDelete(specOf(u"C:\\d")).failed());
    EXPECT_EQ(fioDelete(specOf(u"C:\\d\\f")), rc::success);
    EXPECT_EQ(fioDirDelete(specOf(u"C:\\d")), rc::success);
    EXPECT_FALSE(machine_.exists("d") || machine_.exists("readOnly"));

    std::u16string volume;
    EXPECT_EQ(getVolumeNameForMountPoint(u"C:\\closed\\f", volume), rc::success);
    EXPECT_EQ(volume, u"C:");
    EXPECT_TRUE(fioGetAttribByName(u"C:\\link"));
    EXPECT_FALSE(fioGetAttribByName(u"C:\\closed"));
    EXPECT_EQ(fioFSChkValid(u"C:\\closed"), rc::success);
    EXPECT_EQ(fioFSChkValid(u"X:\\closed"), rc::invalidFileSystem);
}

TEST_F(Objects, areNamedAsTheyAreSpelled) {
    machine_.write("Dir/makefile", "1");
    machine_.write("Dir/MAKEFILE", "22");
    machine_.write("Dir/Other", "333");
    const auto spelled = [](std::u16string_view name) {
        fileSpec_t spec = specOf(name);
        const Rc path = fioPathCase(spec), own = fioNameCase(spec);
        return path.failed() || own.failed() ? u"-" : fmGetFullName(spec);
    };
    const auto sizeOf = [](std::u16string_view name) {
        attrib_t attrib;
        return fioGetAttrib(specOf(name), attrib).ok() ? attrib.fileSize : 0;
    };
    for (const bool folded : {false, true}) {
        fold(folded);
        EXPECT_EQ(spelled(u"C:\\Dir\\makefile"), u"C:\\Dir\\makefile");
        EXPECT_EQ(spelled(u"C:\\Dir\\MAKEFILE"), u"C:\\Dir\\MAKEFILE");
        EXPECT_EQ(sizeOf(u"C:\\Dir\\makefile"), 1u);
        EXPECT_EQ(sizeOf(u"C:\\Dir\\MAKEFILE"), 2u);
        EXPECT_EQ(spelled(u"C:\\DIR\\OTHER"), folded ? u"C:\\Dir\\Other" : u"-");
        EXPECT_EQ(sizeOf(u"C:\\Dir\\other"), folded ? 3u : 0u);
        EXPECT_EQ(spelled(u"C:\\Dir\\*"), u"C:\\Dir\\*");

        const NameOrder order(specOf(u"C:\\Dir\\x"));
        EXPECT_EQ(order.compare(u"\\a", u"\\A") == 0, folded);
        EXPECT_EQ(order(u"\\B", u"\\a"), !folded);
        EXPECT_TRUE(order(u"\\a", u"\\ab"));
        EXPECT_LT(fioNameCompare(order, u"\\z", std::nullopt), 0);
        EXPECT_GT(fioNameCompare(order, std::nullopt, u"\\a"), 0);
    }
    FileSubsystem subsystem;
    const Present<FileSubsystem> present(subsystem);
    psSetCaseSensitiveAware(true);
    attrib_t attrib;
    EXPECT_EQ(fioGetAttrib(specOf(u"C:\\Dir\\other"), attrib), rc::caseConflict);
    fold(false);
}

TEST_F(Objects, getTheirDirectories) {
    machine_.write("file", "1");
    fs::create_directory(linux("there"));
    fs::create_directory_symlink("there", linux("link"));
    struct {
        std::u16string path;
        Rc rc;
        std::u16string failedAt;
    } const cases[] = {
        {u"\\a\\b\\c", {}, u""},
        {u"\\a\\b\\c", {}, u""},
        {u"\\link\\x", {}, u""},
        {u"", {}, u""},
        {u"\\file", rc::notDirectory, u"C:\\file"},
        {u"\\file\\x", rc::notDirectory, u"C:\\file\\x"},
        {u"\\a\\..\\..\\x", rc::invalidParameter, u"C:\\a\\..\\..\\x"},
        {u"\\a\\.\\x", rc::invalidParameter, u"C:\\a\\.\\x"},
        {u"\\" + std::u16string(256, u'x'), rc::nameTooLong, u"C:\\" + std::u16string(256, u'x')},
        {u"\\" + std::u16string(6000, u'x'), rc::pathTooLong, u"C:\\" + std::u16string(6000, u'x')},
    };
    for (const auto& c : cases) {
        std::u16string failedAt;
        EXPECT_EQ(fioMkDirPath(fmNewFileSpec(u"C:", c.path, u"\\f"), &failedAt), c.rc) << toUtf8(c.path);
        EXPECT_EQ(failedAt, c.failedAt) << toUtf8(c.path);
    }
    EXPECT_TRUE(machine_.exists("a/b/c"));
    EXPECT_TRUE(machine_.exists("there/x"));
    EXPECT_FALSE(machine_.exists("x"));

    std::u16string longest;
    while (longest.size() + 100 < 5900) longest += u"\\" + std::u16string(99, u'd');
    EXPECT_EQ(fioMkDirPath(fmNewFileSpec(u"C:", longest, u"\\f")), rc::success);
    attrib_t attrib;
    EXPECT_EQ(fioGetAttrib(fmNewFileSpec(u"C:", longest, u""), attrib), rc::success);
    EXPECT_EQ(attrib.type, objectType::directory);

    fileSpec_t registry = fmNewFileSpec(u"C:", u"\\state\\registry", u"\\f");
    registry.objType = 0x20000;
    EXPECT_EQ(fioMkDirPath(registry), rc::success);
    EXPECT_EQ(modeOf("state"), 0700u);
    EXPECT_EQ(modeOf("state/registry"), 0700u);

    attrib.type = objectType::directory;
    EXPECT_EQ(fioMakeObjectPath(specOf(u"C:\\new\\own"), attrib), rc::success);
    EXPECT_TRUE(machine_.exists("new/own"));
    EXPECT_EQ(fioMakeDirs(u"C:\\one\\two"), rc::success);
    EXPECT_EQ(fioMakeDirs(u"C:\\one\\two"), rc::success);
    EXPECT_EQ(fioMakeDirectory(u"C:\\one"), rc::alreadyExists);
    ASSERT_EQ(chmod(machine_.folder().c_str(), 0755), 0);
    EXPECT_EQ(asNobody([] { return fioMkDirPath(fmNewFileSpec(u"C:", u"\\mine", u"\\f")).number(); }),
              rc::directoryNotMade.number());
}

TEST_F(Objects, getTheirAttributesBack) {
    machine_.write("d/f", "1");
    const auto attribOfObject = [](std::u16string_view name) {
        attrib_t attrib;
        EXPECT_EQ(fioGetAttrib(specOf(name), attrib), rc::success);
        return attrib;
    };
    attrib_t directory = attribOfObject(u"C:\\d");
    directory.dep.ftCreationTime = 130'000'000'000'000'001;
    directory.dep.ftLastWriteTime = 130'000'000'000'000'003;
    directory.dep.dwFileAttributes |= FILE_ATTRIBUTE_HIDDEN;
    EXPECT_EQ(FIOChgAttrib(specOf(u"C:\\d"), directory), rc::success);
    const attrib_t now = attribOfObject(u"C:\\d");
    EXPECT_EQ(now.dep.ftCreationTime, directory.dep.ftCreationTime);
    EXPECT_EQ(now.dep.ftLastWriteTime, directory.dep.ftLastWriteTime);
    EXPECT_EQ(now.dep.dwFileAttributes, directory.dep.dwFileAttributes);
    EXPECT_EQ(FIOChgAttrib(specOf(u"C:\\none"), directory), rc::notFound);

    const fileSpec_t file = specOf(u"C:\\d\\f");
    attrib_t before = attribOfObject(u"C:\\d\\f");
    before.dep.ftLastAccessTime = 130'000'000'000'000'005;
    EXPECT_TRUE(fioResetBackupDate(file, before));
    EXPECT_EQ(attribOfObject(u"C:\\d\\f").dep.ftLastAccessTime, before.dep.ftLastAccessTime);

    // A read-only file keeps its date, or gets it back and stays read-only.
    EXPECT_EQ(fioSetAttrib(file, FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_ARCHIVE), rc::success);
    before.dep.ftLastAccessTime = 130'000'000'000'000'007;
    EXPECT_FALSE(fioResetBackupDate(file, before));
    setTestFlag(TEST_FORCEDATERESET);
    EXPECT_TRUE(fioResetBackupDate(file, before));
    setTestFlag(TEST_FORCEDATERESET, false);
    attrib_t backedUp = attribOfObject(u"C:\\d\\f");
    EXPECT_EQ(backedUp.dep.ftLastAccessTime, before.dep.ftLastAccessTime);
    EXPECT_TRUE(backedUp.dep.dwFileAttributes & FILE_ATTRIBUTE_READONLY);

    // Somebody hides the file while it is backed up.
    EXPECT_EQ(fioSetAttrib(file, FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_ARCHIVE), rc::success);
    fioResetArchiveAttribute(file, backedUp);
    EXPECT_EQ(attribOfObject(u"C:\\d\\f").dep.dwFileAttributes, FILE_ATTRIBUTE_HIDDEN);
    EXPECT_EQ(fioSetNormalAttrib(file), rc::success);

    std::copy_n("F~1", 3, backedUp.dep.cAlternateFileName.begin());
    EXPECT_FALSE(fioSetFileShortName(file, &backedUp));  // no file system here has them
    EXPECT_EQ(messages_.rc().get(), 0);

    // Somebody puts another folder in its place, to get them.
    DWORD error = 0;
    fileSpec_t held = specOf(u"C:\\d");
    held.folder = Folder::open(u"C:\\d", Folder::Links::refuse, error);
    fs::rename(linux("d"), linux("before"));
    fs::create_directory(linux("d"));
    directory.dep.ftLastWriteTime += 2;
    EXPECT_EQ(fioSetDirAttrib(held, directory), rc::success);
    EXPECT_EQ(attribOfObject(u"C:\\before").dep.ftLastWriteTime, directory.dep.ftLastWriteTime);
    EXPECT_NE(attribOfObject(u"C:\\d").dep.ftLastWriteTime, directory.dep.ftLastWriteTime);
}

TEST_F(Objects, tellOfAMissingVolume) {
    attrib_t attrib;
    machine_.machine().paths().mapDrive(u'D', linux("none").string());
    EXPECT_EQ(fioGetAttrib(fmNewFileSpec(u"D:", u"", u"\\"), attrib), rc::pathNotFound);
    EXPECT_EQ(fioGetAttrib(fmNewFileSpec(u"C:", u"", u"\\"), attrib), rc::success);
    EXPECT_EQ(attrib.type, objectType::directory);
    EXPECT_EQ(fioGetAttrib(specOf(u"C:\\none"), attrib), rc::notFound);
    EXPECT_EQ(attrib.type, objectType::notFound);
}

}  // namespace
}  // namespace zar
