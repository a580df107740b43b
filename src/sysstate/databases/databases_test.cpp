/*
 * Takes service-owned system objects through backup and restore on a test machine whose services
 * are described by texts or replaced by functions. describe() writes such a text and start() then
 * loads the libraries; a test looks its object up by keyword and drives SystemObjectJob values
 * through the object's steps. Between the two halves, moveToStaging() stands in for the storage:
 * it copies what was taken to C:\back, where the restore job's from points. Steps rely on the
 * files that earlier ones left on the machine, so their order within a test matters.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "base/messages/test_messages.h"
#include "platform/databases/exported_lists.h"
#include "platform/names/path_map.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/current_options.h"
#include "sysstate/databases/database_objects.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

// A machine with services that texts describe; "#" in a text is the folder of its drive C:.
class Databases : public ::testing::Test {
protected:
    // After each replacement the search begins again at the start of the text, so the folder that
    // is put in must not hold a "#" itself, or the loop would not end.
    void describe(const std::string& name, std::string text) {
        for (std::size_t at = 0; (at = text.find('#')) != std::string::npos;)
            text.replace(at, 1, machine.folder() + "/C");
        std::filesystem::create_directories(machine.machine().file("outside"));
        std::ofstream(machine.machine().file("outside/" + name)) << text;
    }
    // Comes after describe() in the tests, and after a library has been put in place. The results
    // of load() are dropped, so a library that does not load shows up in the expectations of the
    // test.
    void start() {
        for (const SystemLibrary library :
             {SystemLibrary::directoryBackup, SystemLibrary::certificates, SystemLibrary::fileReplication,
              SystemLibrary::removableStorage, SystemLibrary::comCatalogue})
            (void)subsystem.libraries.load(library);
    }
    // The pointer leads into the vector, so the caller has to keep the vector for as long as it
    // uses the object. A missing keyword gives nullptr.
    static const SystemObject* find(const std::vector<SystemObject>& objects, std::u16string_view keyword) {
        const auto found = std::ranges::find(objects, keyword, &SystemObject::keyword);
        return found == objects.end() ? nullptr : &*found;
    }
    // Lays what a backup has taken where a restore would.
    void moveToStaging(const std::vector<std::string>& files) {
        // The names are relative to drive C:, so "drafts/letter" lands in C:\back\drafts\letter.
        for (const std::string& file : files) {
            const std::filesystem::path to = machine.linuxPath("back/" + file);
            std::filesystem::create_directories(to.parent_path());
            std::filesystem::copy(machine.linuxPath(file), to, std::filesystem::copy_options::recursive);
        }
    }

    // For files whose copy lies elsewhere: the content comes from alternate, the place from the
    // full name. Without its first two characters "C:\ntds\ntds.dit" becomes
    // "C:\back\ntds\ntds.dit".
    void moveToStaging(const SystemObjectJob& backup) {
        for (const VssFiledesc& file : backup.files) {
            const std::u16string back = u"C:\\back" + file.fullName().substr(2);
            const std::filesystem::path to(LinuxPath(back).view());
            std::filesystem::create_directories(to.parent_path());
            std::filesystem::copy(std::string(LinuxPath(file.alternate).view()), to);
        }
    }

    // The order of these members counts: each Present refers to the object declared just before it
    // and is destroyed ahead of it.
    TestMachine machine;
    TestMessages messages;
    FileSubsystem subsystem;
    Present<FileSubsystem> presentSubsystem{subsystem};
    StateServices services;
    Present<SystemComponents> presentServices{services};
};

// No service is described here, so even with start() done none of the keywords may appear in the
// list.
TEST_F(Databases, areNotOfferedWhereTheirServicesAreMissing) {
    start();
    const std::vector<SystemObject> objects = systemObjects();
    for (const std::u16string_view keyword :
         {u"ACTIVEDIRECTORY", u"CERTSERVERDB", u"SYSVOL", u"FRS", u"RSM", u"COMPLUSDB"})
        EXPECT_FALSE(find(objects, keyword)) << toUtf8(keyword);
}

TEST_F(Databases, areSavedWhileTheyRunAndReturnWhileTheyDoNot) {
    // The file C:\runs is the switch of this service: it runs while the file exists. The log
    // listed first is not the lowest, so the numbers registered at the end can't come from the
    // order of the list.
    describe("ntds", R"(database   directory
token      abc
running    test -e #/runs
file       #/ntds/ntds.dit
log        #/ntds/edb0001A.log
log        #/ntds/edb00017.log
log        #/ntds/edb00020.log
truncate   rm #/ntds/edb*
register   echo "$LOW $HIGH $DATABASE" >#/registered
)");
    machine.write("ntds/ntds.dit", "objects");
    for (const char* log : {"1A", "17", "20"}) machine.write("ntds/edb000" + std::string(log) + ".log", log);
    start();
    const std::vector<SystemObject> objects = systemObjects();
    const SystemObject* const directory = find(objects, u"ACTIVEDIRECTORY");
    ASSERT_TRUE(directory);

    // The refused prepare() gets a job of its own, so that the real backup starts from an
    // untouched one.
    SystemObjectJob stopped(*directory), backup(*directory);
    EXPECT_EQ(directory->prepare(stopped), Rc(4319));
    machine.write("runs", "");
    ASSERT_EQ(directory->prepare(backup), Rc()) << messages.shown();
    ASSERT_EQ(directory->scan(backup), Rc());
    // One database file and three logs.
    ASSERT_EQ(backup.files.size(), 4u);
    EXPECT_EQ(backup.files[0].fullName(), u"C:\\ntds\\ntds.dit");
    EXPECT_EQ(backup.database[0].kind, 'D');
    EXPECT_EQ(backup.database[1].kind, '!');
    EXPECT_EQ(std::string(backup.token.begin(), backup.token.end()), "abc");
    // The copies are taken before cleanUp(), which is expected to make the service drop its logs.
    moveToStaging(backup);
    // With isStored set, cleanUp() has to lead to the truncate command of the description, which
    // removes every edb file; the next check looks for one of them.
    backup.isStored = true;
    EXPECT_EQ(directory->cleanUp(backup), Rc());
    EXPECT_FALSE(machine.exists("ntds/edb00017.log"));

    // A restore starts from a fresh job and knows of the backup just what is handed over here: the
    // token and the list of database files.
    SystemObjectJob restore(*directory);
    restore.token = backup.token;
    restore.database = backup.database;
    restore.from = u"C:\\back";
    restore.before = u"C:\\before";
    // The service still runs, which a restore must refuse. Removing C:\runs stops it, and the same
    // job can then be prepared again.
    EXPECT_EQ(directory->prepareRestore(restore), Rc(4320));
    std::filesystem::remove(machine.linuxPath("runs"));
    machine.write("ntds/ntds.dit", "damaged");
    ASSERT_EQ(directory->prepareRestore(restore), Rc()) << messages.shown();
    ASSERT_EQ(directory->activate(restore), Rc()) << messages.shown() << restore.said;
    EXPECT_EQ(directory->cleanUp(restore), Rc());
    EXPECT_EQ(machine.read("ntds/ntds.dit"), "objects");
    EXPECT_EQ(machine.read("ntds/edb0001A.log"), "1A");
    // The file that was in the way is not lost: it has moved below the folder given as before.
    EXPECT_EQ(machine.read("before/ntds/ntds.dit"), "damaged");
    // The first and the last log, as numbers.
    EXPECT_EQ(machine.read("registered"), "23 32 " + machine.linuxPath("ntds/ntds.dit") + "\n");
}

TEST_F(Databases, ofCertificatesHaveFilesThatAnyoneCanRead) {
    describe("certificates", R"(database   certificates
running    test -e #/runs
file       #/certs/ca.edb
dynamic    #/certs/list
register   echo "$CHECKPOINTS" >#/registered
)");
    machine.write("runs", "");
    machine.write("certs/ca.edb", "keys");
    machine.write("certs/list", "revoked");
    start();
    const std::vector<SystemObject> objects = systemObjects();
    const SystemObject* const authority = find(objects, u"CERTSERVERDB");
    ASSERT_TRUE(authority);
    SystemObjectJob backup(*authority), restore(*authority);
    ASSERT_EQ(authority->prepare(backup), Rc()) << messages.shown();
    // There is no scan() in this test, so prepare() alone must have filled the files of the job.
    moveToStaging(backup);
    // No token goes along, as certificateDatabase has none.
    restore.database = backup.database;
    EXPECT_EQ(authority->cleanUp(backup), Rc());
    // With the whole folder gone, both files can come back from C:\back alone, and their folder
    // has to be made anew.
    std::filesystem::remove_all(machine.linuxPath("certs"));
    std::filesystem::remove(machine.linuxPath("runs"));
    restore.from = u"C:\\back";
    restore.before = u"C:\\before";
    ASSERT_EQ(authority->prepareRestore(restore), Rc());
    ASSERT_EQ(authority->activate(restore), Rc()) << messages.shown() << restore.said;
    EXPECT_EQ(machine.read("certs/ca.edb"), "keys");
    EXPECT_EQ(machine.read("certs/list"), "revoked");
}

TEST_F(Databases, andSharedFoldersComeBackAsTheOthersHaveThem) {
    describe("policies", R"(replicas   policies
folder     #/sysvol
sysvol     yes
back       echo "$HOW" >#/how
)");
    describe("drafts", "replicas   drafts\nfolder     #/drafts\n");
    machine.write("sysvol/policy", "1");
    machine.write("drafts/letter", "Dear");
    start();
    const std::vector<SystemObject> objects = systemObjects();
    const struct {
        std::u16string_view keyword;
        std::string file, content, how;
    } cases[] = {{u"FRS", "drafts/letter", "Dear", ""}, {u"SYSVOL", "sysvol/policy", "1", "from others\n"}};
    // The order of the cases matters: drafts has no back command, so C:\how must not exist yet
    // when FRS is checked. SYSVOL then writes it.
    for (const auto& c : cases) {
        const SystemObject* const object = find(objects, c.keyword);
        ASSERT_TRUE(object);
        SystemObjectJob shown(*object), backup(*object), restore(*object);
        // Without prepare() the scan finds the folder alone. After prepare() there is a second
        // entry, the list of folders that is staged below as velk.sys/<keyword>/folders.
        EXPECT_EQ(object->scan(shown), Rc());  // as a list of what there is
        EXPECT_EQ(shown.files.size(), 1u);
        ASSERT_EQ(object->prepare(backup), Rc());
        ASSERT_EQ(object->scan(backup), Rc());
        ASSERT_EQ(backup.files.size(), 2u);
        // The entry is the folder itself and not the file in it: "drafts/letter" is cut at the
        // slash and gives "C:\drafts".
        EXPECT_EQ(toUtf8(backup.files[0].path), "C:\\" + c.file.substr(0, c.file.find('/')));
        moveToStaging({c.file, "velk.sys/" + toUtf8(c.keyword) + "/folders"});
        EXPECT_EQ(object->cleanUp(backup), Rc());
        // The live file changes after the backup, so the old content can return only if the
        // restore replaces it.
        machine.write(c.file, "lost meanwhile");
        restore.from = u"C:\\back";
        restore.before = u"C:\\before";
        ASSERT_EQ(object->prepareRestore(restore), Rc());
        EXPECT_EQ(object->activate(restore), Rc()) << restore.said;
        EXPECT_EQ(object->cleanUp(restore), Rc());
        EXPECT_EQ(machine.read(c.file), c.content);
        EXPECT_EQ(machine.read("how"), c.how);
    }
}

// Global because the functions below are plain function pointers, and a lambda that captures can't
// become one.
std::u16string registeredIn;

TEST_F(Databases, ofRegisteredProgramsAreOneFile) {
    const std::array functions = {
        exported(
            "RegDBBackup", +[](const WCHAR* file) -> DWORD { return registeredIn = file, 0; }),
        exported(
            "RegDBRestore", +[](const WCHAR* file) -> DWORD { return registeredIn == file ? 0 : 5; })};
    // Must be in place before start(), which loads the library of the COM catalogue.
    const LibraryInPlace library(u"catsrvut.dll", functions);
    start();
    const std::vector<SystemObject> objects = systemObjects();
    const SystemObject* const programs = find(objects, u"COMPLUSDB");
    ASSERT_TRUE(programs);
    SystemObjectJob job(*programs);
    ASSERT_EQ(programs->prepare(job), Rc());
    EXPECT_EQ(registeredIn, u"C:\\velk.sys\\COMPDB\\COMPDBFILE");
    EXPECT_EQ(programs->cleanUp(job), Rc());
    EXPECT_FALSE(machine.exists("velk.sys/COMPDB"));
    job.from = u"C:\\back";
    // RegDBRestore accepts just the path that the backup recorded, which lies below C:\velk.sys,
    // and nothing was laid in C:\back. The step must fail and tell the user.
    EXPECT_EQ(programs->activate(job), Rc(279));
    EXPECT_TRUE(messages.shows("KMQ1183")) << messages.shown();
}

}  // namespace
}  // namespace zar
