// What must never happen to stored objects: kills, full disks, damage, hostile clients.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <thread>

#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/errors.h"
#include "session/test_server.h"
#include "storage/catalogue/catalogue.h"
#include "storage/containers/store_repair.h"
#include "storage/containers/strange_parts.h"
#include "storage/test_client.h"
#include "storage/test_server.h"
#include "storage/test_store.h"
#include "storage/verbs/pending_changes.h"
#include "wire/test_verbs.h"

namespace {

// The test thread sets it while threads of the server call fallocate, hence atomic. It is true
// except in the test of files without holes, which turns it off for as long as its server lives.
std::atomic<bool> filesHaveHoles{true};

}  // namespace

// In place of the C library's: exFAT and others answer so.
extern "C" int fallocate(int file, int mode, off_t offset, off_t length) {
    // Goes straight to the kernel, since a call by name would come back to this very function.
    // syscall sets errno and answers -1 on failure, as callers of the library's function expect.
    if (filesHaveHoles) return static_cast<int>(syscall(SYS_fallocate, file, mode, offset, length));
    // Refuses whatever the mode is, so plain allocation fails here just as the punching of holes
    // does.
    errno = EOPNOTSUPP;
    return -1;
}

namespace zar {
namespace {

// The number stands in the text, so no two objects are alike, and the length varies with it: 101 %
// 7 is 3, which adds 9,000 times 'k', while a multiple of 7 gets the short text alone.
std::string contentOf(int number) {
    return "content of object " + std::to_string(number) +
           std::string(static_cast<std::size_t>(number % 7) * 3000, 'k');
}

// One that the server packs, and some in several blocks.
std::string packedContentOf(int number) {
    // Number 82 becomes 11 zero bytes, its text with 15,000 times 'k' (82 % 7 is 5) and 400,000
    // times 'p', as 82 is a multiple of 41. Number 83 has no 'p' at all. Writer and reader both
    // call this, so a change here needs no other.
    return std::string(11, '\0') + contentOf(number) + std::string(number % 41 == 0 ? 400'000 : 0, 'p');
}

// --- Kills ---

// Runs in a process of its own until it is killed: stores transactions of three
// objects from two clients, and notes each one that was answered with a commit.
void storeUntilKilled(const std::string& folder, const std::string& journal) {
    Machine machine(folder + "/machine");
    Present<Machine> machinePresent(machine);
    thrdMgr threads;
    Present<thrdMgr> threadsPresent(threads);
    InProcessListeners listeners;
    Present<InProcessListeners> listenersPresent(listeners);
    StorageServer server(TestStorageServer::directory);
    // Each step that can fail has an exit code of its own. The parent prints the raw wait status,
    // in which code 5 shows as 5 * 256 = 1280.
    if (server.listenInProcess().failed()) _exit(2);
    // Both threads write through this one descriptor, and later runs go on with the same journal:
    // O_APPEND puts each line at the end in either case. Nothing is synced, since what write has
    // taken outlives a killed process.
    const int notes = open(journal.c_str(), O_WRONLY | O_APPEND | O_CREAT, 0600);
    // Each client takes every other group of three numbers. With next at 0 the first stores 0 to
    // 2, 6 to 8 and so on, the second 3 to 5, 9 to 11, so they never store the same name in one
    // run.
    const auto work = [&](int first) {
        StorageTestClient client;
        CommInfo info;
        info.method = CommMethod::tsMem;
        if (client.open(info).failed()) _exit(3);
        const std::uint32_t fs = client.fileSpace(u"fs");
        for (int number = first;; number += 6) {
            if (client.begin().failed()) _exit(4);
            for (int i = 0; i < 3; ++i)
                if (client.insert(fs, u"\\", formatText(u"%08d", number + i), packedContentOf(number + i))
                        .failed())
                    _exit(5);
            // The commit is answered before its number is noted. A kill between the two leaves a
            // transaction that is stored but not in the journal, which the test allows for; the
            // other way round the journal would promise what was never committed.
            if (client.end() != 0) _exit(6);
            const std::string line = std::to_string(number) + "\n";
            if (write(notes, line.data(), line.size()) != static_cast<ssize_t>(line.size())) _exit(7);
        }
    };
    // Goes on behind the highest number noted, rounded up to a multiple of 6 so that the two
    // clients keep their places. If 15 was the last, next is 21 and then 26 / 6 * 6 = 24. Without
    // a journal it is 0. Numbers committed but not noted may come again, with the same content.
    std::ifstream before(journal);
    int next = 0;
    for (int number; before >> number;) next = std::max(next, number + 6);
    next = (next + 5) / 6 * 6;
    // Never joined, because work has no way out of its loop but _exit or the kill.
    std::thread second(work, next + 3);
    work(next);
}

// With WNOHANG waitid succeeds and leaves si_pid at 0 while the child runs. WNOWAIT leaves a child
// that has ended to be collected, for the waitpid after the kill still needs its status.
bool lives(pid_t process) {
    siginfo_t end = {};
    return waitid(P_PID, static_cast<id_t>(process), &end, WEXITED | WNOHANG | WNOWAIT) == 0 &&
           end.si_pid == 0;
}

// Stores in a child process, kills it at changing moments, and opens the same store again after
// each kill. At the end the journal of the child is held against what the store gives back: what
// was answered must be there, and nothing may be there in part.
TEST(StorageSafety, whatWasCommittedSurvivesAKillAndNothingElse) {
    const char* const wanted = std::getenv("ZAR_KILLS");
    const int kills = wanted ? std::atoi(wanted) : 12;
    TestProcess process;
    const std::string journal = process.machine.folder() + "/journal";
    auto server = std::make_unique<TestStorageServer>();
    {
        StorageTestClient client;
        ASSERT_EQ(client.open(server->commInfo()), Rc());
        ASSERT_NE(client.addFileSpace(u"fs"), 0u);
    }
    // Counts finished lines, one for each answered transaction. A journal that does not exist yet
    // counts as 0, since the stream then ends at once.
    const auto answers = [&] {
        std::ifstream notes(journal);
        return std::count(std::istreambuf_iterator<char>(notes), {}, '\n');
    };
    // A fixed seed repeats the waiting times from run to run, though not where exactly a kill
    // lands.
    std::mt19937 random(1);
    for (int kill = 0; kill < kills; ++kill) {
        // The child serves the same store, so the server of this process goes first. The new one
        // after the kill has to open what the kill left behind.
        server.reset();
        const pid_t child = fork();
        if (child == 0) {
            // Set behind the fork, so that only the child has it. There it tells the disabled test
            // which folder to use.
            setenv("ZAR_KILL_FOLDER", process.machine.folder().c_str(), 1);
            // Starts this test program afresh rather than going on in the forked copy, which would
            // have the memory and locks of the parent but none of its other threads.
            execl("/proc/self/exe", "storage_test", "--gtest_also_run_disabled_tests",
                  "--gtest_filter=StorageSafety.DISABLED_storeUntilKilled", "--gtest_brief=1", nullptr);
            _exit(1);
        }
        // Each fourth is killed as it starts, the others after some answers and within the next.
        const auto wanted = answers() + (kill % 4 == 0 ? 0 : 2 + static_cast<int>(random() % 20));
        while (answers() < wanted && lives(child)) std::this_thread::yield();
        // Up to 20 ms more, so that kills are spread over the steps of a transaction instead of
        // falling just behind an answer.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
        ::kill(child, SIGKILL);
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        // A child that gave up with one of its exit codes must not pass for a killed one, or the
        // test would go on without having tested a kill.
        ASSERT_TRUE(WIFSIGNALED(status)) << "the storing process ended by itself: " << status;
        server = std::make_unique<TestStorageServer>();
    }

    StorageTestClient client;
    ASSERT_EQ(client.open(server->commInfo()), Rc());
    // The names are numbers of eight digits, so their order is that of the numbers. The binary
    // search in numbers below depends on the list coming back in that order.
    const std::vector<FoundObject> found = client.find(client.fileSpace(u"fs"), u"\\", u"*");
    std::vector<std::uint64_t> ids;
    std::vector<int> numbers;
    for (const FoundObject& object : found) {
        ids.push_back(object.id);
        numbers.push_back(std::stoi(toUtf8(object.ll)));
    }
    // Asks in portions, and compares each before the next is fetched, which also limits what is
    // held in memory. 9,000 ids go as 0 to 3999, 4000 to 7999 and 8000 to 8999.
    for (std::size_t at = 0; at < ids.size(); at += 4000) {
        const std::size_t end = std::min(ids.size(), at + 4000);
        const std::vector<std::string> contents = client.retrieve(
            {ids.begin() + static_cast<std::ptrdiff_t>(at), ids.begin() + static_cast<std::ptrdiff_t>(end)});
        ASSERT_EQ(contents.size(), end - at);
        for (std::size_t i = at; i < end; ++i)
            ASSERT_EQ(contents[i - at], packedContentOf(numbers[i])) << numbers[i];
    }
    // Whole transactions only, and each that was answered.
    int answered = 0;
    std::ifstream notes(journal);
    for (int number; notes >> number; ++answered)
        for (int i = 0; i < 3; ++i)
            ASSERT_TRUE(std::ranges::binary_search(numbers, number + i)) << number + i;
    // Guards against a run in which the child hardly stored anything and the checks above had
    // nothing to look at.
    EXPECT_GT(answered, kills);
    EXPECT_EQ(numbers.size() % 3, 0u);
    // Each kill can cut off one transaction of each of the two clients between commit and note.
    // With 100 answered and 12 kills there may be 3 * (100 + 24) = 372 objects at most.
    EXPECT_LE(numbers.size(), static_cast<std::size_t>(3 * (answered + 2 * kills)));
}

// The body of the child process, started by the test above with its filter. It is disabled because
// it ends only by a kill or an error; without the folder in the environment it does nothing.
TEST(StorageSafety, DISABLED_storeUntilKilled) {
    if (const char* const folder = std::getenv("ZAR_KILL_FOLDER"))
        storeUntilKilled(folder, std::string(folder) + "/journal");
}

// --- Damage ---

TEST_F(ServedStore, zerosInThePlaceOfASmallObjectAreDamage) {
    ASSERT_EQ(client.store(fs, u"\\", u"f", "few"), 0);
    // Takes the first entry of the folder, which is the right one as long as the store has a
    // single container.
    const auto container =
        std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))->path();
    const auto size = std::filesystem::file_size(container);
    // Cutting the file to nothing and stretching it again gives the old length filled with zeros.
    // The size still agrees with the catalogue, so only the content can give the damage away.
    std::filesystem::resize_file(container, 0);
    std::filesystem::resize_file(container, size);
    StoreCheck check;
    // Damage that is found is no failure of the check itself: it answers success and counts in
    // damages.
    EXPECT_EQ(server.server().check(check), Rc());
    EXPECT_EQ(check.damages, 1u);
}

TEST_F(ServedStore, aDamagedObjectIsNamedAndTheOthersComeBack) {
    ASSERT_EQ(client.begin(), Rc());
    for (int i = 0; i < 20; ++i)
        ASSERT_EQ(client.insert(fs, u"\\dir\\", formatText(u"%02d", i),
                                std::string(5000, static_cast<char>('a' + i))),
                  Rc());
    ASSERT_EQ(client.end(), 0);
    std::vector<DamagedObject> damaged;
    // Empties the list before each run, so it holds the damage of that run alone. All 20 versions
    // must be counted even when one is damaged, as the check may not stop at the first.
    const auto check = [&](bool quick = false) {
        damaged.clear();
        StoreCheck check;
        check.quick = quick;
        check.damaged = [&](const DamagedObject& object) { damaged.push_back(object); };
        EXPECT_EQ(server.server().check(check), Rc());
        EXPECT_EQ(check.versions, 20u);
        EXPECT_EQ(check.damages, damaged.size());
    };
    check();
    EXPECT_TRUE(damaged.empty());

    const auto container =
        std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))->path();
    std::vector<std::uint64_t> ids;
    for (const FoundObject& object : client.find(fs, u"*", u"*")) ids.push_back(object.id);

    // Each byte of the header that the data has, and one behind it.
    std::fstream file(container, std::ios::in | std::ios::out | std::ios::binary);
    const std::string whole(std::istreambuf_iterator<char>(file), {});
    // Object 07 is filled with 'a' + 7, that is 'h', so its data can be found by content. Twelve
    // bytes before it the header begins: places 0 to 11 lie in the header, and place 2000 is byte
    // 1988 of the data.
    const auto seventh = static_cast<std::streamoff>(whole.find(std::string(5000, 'h'))) - 12;
    for (const int place : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 2000}) {
        SCOPED_TRACE(place);
        file.seekg(seventh + place);
        const char sound = static_cast<char>(file.get());
        // A file stream needs a seek between reading and writing, and the read has moved on by one
        // byte anyway. Flipping the lowest bit always gives another value, and the flush brings it
        // to the file, where the server can see it.
        file.seekp(seventh + place);
        file.put(static_cast<char>(sound ^ 1)).flush();

        check();
        ASSERT_EQ(damaged.size(), 1u);
        EXPECT_EQ(damaged[0].name, u"\\dir\\07");
        EXPECT_EQ(damaged[0].fileSpace, u"fs");
        EXPECT_EQ(damaged[0].node, u"TESTNODE");
        // All are asked for in one restore, so the damaged one sits in the middle: the seven
        // before it and the twelve behind it still have to arrive whole, each with an end of its
        // own.
        const std::vector<std::string> contents = client.retrieve(ids);
        ASSERT_EQ(contents.size(), 20u);
        for (std::size_t i = 0; i < contents.size(); ++i) {
            EXPECT_EQ(client.ends[i], i == 7 ? 236 : 0);
            if (i != 7) {
                EXPECT_EQ(contents[i], std::string(5000, static_cast<char>('a' + i)));
            }
        }
        EXPECT_EQ(client.otherVerbs, 0);
        // Puts the sound byte back, so that each round has exactly one damaged byte and the check
        // after the loop finds none.
        file.seekp(seventh + place);
        file.put(sound).flush();
    }
    check();
    EXPECT_TRUE(damaged.empty());
    // With the container gone even the quick check names all 20 objects. The restore then reports
    // each object by itself, while the reason for the whole stays 0.
    std::filesystem::rename(container, container.string() + ".away");
    check(true);
    EXPECT_EQ(damaged.size(), 20u);
    client.retrieve(ids);
    EXPECT_EQ(client.ends, std::vector<int>(20, 236));
    EXPECT_EQ(client.reason, 0);
}

TEST(StorageSafety, aDamagedCatalogueIsReportedAndLeftAlone) {
    TestProcess process;
    {
        TestStorageServer server;
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        ASSERT_EQ(client.store(client.addFileSpace(u"fs"), u"\\", u"f", "data"), 0);
    }
    // Read after the server in the block above is gone, so it is the file as a closed server
    // leaves it.
    const std::string catalogue = "storage/catalogue.db", whole = process.machine.read(catalogue);
    ASSERT_GT(whole.size(), 4096u);
    // An empty file, one of nothing but 'x', and the real one with its first byte replaced. Each
    // must be refused and left byte for byte as it was, since a fresh catalogue in its place would
    // give up all that is stored.
    for (const std::string& content : {std::string(), std::string(4096, 'x'), "x" + whole.substr(1)}) {
        process.machine.write(catalogue, content);
        StorageServer server(TestStorageServer::directory);
        EXPECT_EQ(server.open(), rc::dbCorrupt) << content.size();
        EXPECT_EQ(process.machine.read(catalogue), content);
    }
    std::filesystem::remove(process.machine.linuxPath(catalogue));
    // A catalogue that is gone while the containers are still there counts as damage too, and not
    // as a new store.
    EXPECT_EQ(StorageServer(TestStorageServer::directory).open(), rc::dbCorrupt);
}

// Any byte: what comes is what was stored, or an error.
TEST(StorageSafety, aChangedByteOfTheCatalogueNeverChangesAnAnswer) {
    TestProcess process;
    {
        TestStorageServer server;
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        const std::uint32_t fs = client.addFileSpace(u"fs");
        ASSERT_EQ(client.begin(), Rc());
        for (int i = 0; i < 300; ++i)
            ASSERT_EQ(client.insert(fs, u"\\", formatText(u"%03d", i), contentOf(i)), Rc());
        ASSERT_EQ(client.end(), 0);
    }
    const std::string whole = process.machine.read("storage/catalogue.db");
    std::mt19937 random(1);
    int refused = 0;
    for (int round = 0; round < 100; ++round) {
        const std::size_t place = random() % whole.size();
        SCOPED_TRACE(place);
        std::string changed = whole;
        // Flips one bit: % binds tighter than <<, so the shift is by 0 to 7. Each round starts
        // from the whole file again, so changes never add up.
        changed[place] = static_cast<char>(changed[place] ^ (1 << random() % 8));
        process.machine.write("storage/catalogue.db", changed);
        StorageServer server(TestStorageServer::directory);
        StorageTestClient client;
        CommInfo info;
        info.method = CommMethod::tsMem;
        // The damage may show when the server opens, when the client signs on, in the query or in
        // the restore. Each of these counts as refused; a round that gets past them must have
        // given the right answers.
        if (server.listenInProcess().failed() || client.open(info).failed()) {
            ++refused;
            continue;
        }
        // File space 1 is the one that was added first. The names have three digits, so the list
        // comes in the order of i, and contents[i] can be held against contentOf(i).
        const std::vector<FoundObject> found = client.find(1, u"\\", u"*");
        if (client.reason != 0) {
            ++refused;
            continue;
        }
        ASSERT_EQ(found.size(), 300u);
        std::vector<std::uint64_t> ids;
        for (const FoundObject& object : found) ids.push_back(object.id);
        const std::vector<std::string> contents = client.retrieve(ids);
        // Goes by what has arrived, as a restore that ended early may have brought less. The
        // reason is looked at only afterwards, so that even data in front of an error is compared.
        for (std::size_t i = 0; i < contents.size(); ++i)
            ASSERT_EQ(contents[i], contentOf(static_cast<int>(i)));
        if (client.reason != 0) ++refused;
    }
    EXPECT_GT(refused, 20);  // the others hit pages that nobody read
}

// Also in what it keeps free, which the next backup fills.
TEST(StorageSafety, aCheckNamesEachDamagedPageThatABackupWouldMeet) {
    TestProcess process;
    {
        TestStorageServer server;
        SqlDatabase sql;
        ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        // Makes free pages: a blob of 20,000 bytes takes about ten pages of 2,048, and dropping
        // the table leaves them in the file unused. Without them each page would be one in use.
        ASSERT_EQ(sql.execute("CREATE TABLE full(bytes); INSERT INTO full VALUES(zeroblob(20000)); "
                              "DROP TABLE full"),
                  Rc());
    }
    constexpr std::size_t page = 2048;
    const std::string whole = process.machine.read("storage/catalogue.db");
    int sound = 0;
    // Changes one byte in the middle of each page in turn. Place 5120 is in the third page, and
    // the trace says 5120 / 2048 + 1 = 3, since pages are counted from 1.
    for (std::size_t place = page / 2; place < whole.size(); place += page) {
        SCOPED_TRACE(place / page + 1);
        std::string changed = whole;
        changed[place] = static_cast<char>(changed[place] ^ 4);
        process.machine.write("storage/catalogue.db", changed);
        StoreCheck check;
        // A check that fails has named the damage, and the round is done. If it passes, the
        // changed byte must be harmless, and the rest of the round proves it with a backup and a
        // repair.
        if (StorageServer(TestStorageServer::directory).check(check).failed()) continue;
        ++sound;
        {
            TestStorageServer server;
            StorageTestClient client;
            ASSERT_EQ(client.open(server.commInfo()), Rc());
            const std::uint32_t fs = client.addFileSpace(u"fs");
            ASSERT_EQ(client.begin(), Rc());
            for (int i = 0; i < 100; ++i)
                ASSERT_EQ(client.insert(fs, u"\\", formatText(u"%03d", i), contentOf(i)), Rc());
            EXPECT_EQ(client.end(), 0);
        }
        StoreRepair repair;
        EXPECT_EQ(StorageServer(TestStorageServer::directory).repair(repair), Rc());
        // The next round writes back the catalogue from before this backup, which knows nothing of
        // these containers, so they have to go with it.
        std::filesystem::remove_all(process.machine.linuxPath("storage/data"));
    }
    EXPECT_GT(sound, 0);  // what is free holds nothing that anybody needs
}

TEST(StorageSafety, onlyTheOwnerReadsWhatIsStored) {
    TestProcess process;
    using std::filesystem::perms;
    const auto rights = [&](std::string_view name) {
        return std::filesystem::status(process.machine.linuxPath(name)).permissions();
    };
    // This folder exists before the server comes, with the ordinary rights of a new folder. What
    // the server makes inside must be closed to others all the same.
    std::filesystem::create_directory(process.machine.linuxPath("shared"));
    ASSERT_EQ(StorageServer(u"C:\\own").open(), Rc());
    ASSERT_EQ(StorageServer(u"C:\\shared").open(), Rc());
    EXPECT_EQ(rights("own"), perms::owner_all);
    EXPECT_EQ(rights("shared/data"), perms::owner_all);
    constexpr perms ownerOnly = perms::owner_read | perms::owner_write;
    EXPECT_EQ(rights("shared/catalogue.db"), ownerOnly);
    ObjectStore store(u"C:\\shared", 1 << 20);
    StoreRepair repair;
    EXPECT_EQ(repairStore(store, repair), Rc());
    EXPECT_EQ(rights("shared/catalogue.copy"), ownerOnly);
    EXPECT_EQ(rights("shared/turns"), ownerOnly) << "who may read it can lock it";
    // Opens both files to others again. Opening the store has to close turns, and the next copy of
    // the catalogue has to close catalogue.copy, so existing files are put right and not just new
    // ones.
    for (const char* const file : {"shared/catalogue.copy", "shared/turns"})  // of earlier versions
        std::filesystem::permissions(process.machine.linuxPath(file), perms::others_read,
                                     std::filesystem::perm_options::add);
    ASSERT_EQ(store.open(), Rc());
    EXPECT_EQ(rights("shared/turns"), ownerOnly);
    EXPECT_EQ(copyCatalogue(store), Rc());
    EXPECT_EQ(rights("shared/catalogue.copy"), ownerOnly);
}

// Else a new key would take the place of the one that opens them.
TEST(StorageSafety, aFolderThatCannotBeListedIsNotEmpty) {
    TestProcess process;
    const ObjectStore store(u"C:\\missing", 1 << 20);
    // The answer must come from the failed listing and not from what an earlier call left as the
    // last error. Else ERROR_SUCCESS would make a folder that is not there look like an empty one.
    for (const DWORD before : {ERROR_SUCCESS, ERROR_ALREADY_EXISTS}) {  // of another call
        SetLastError(before);
        std::vector<ContainerOnDisk> all;
        EXPECT_EQ(store.containers.list(all), rc::notFound);
    }
}

// --- A disk that was in a stranger's hands ---

TEST(StorageSafety, aStoreWithALinkOrAPipeIsRefused) {
    TestProcess process;
    ASSERT_EQ(StorageServer(u"C:\\own").open(), Rc());
    process.machine.write("victim", "mine");
    const std::string victim = process.machine.linuxPath("victim"), own = process.machine.linuxPath("own/");
    // Some of these exist after the first open and others do not. What exists is moved away for
    // the round and put back afterwards, so each name is tried both as a link and as a pipe.
    for (const char* const part :
         {"reserve", "machines", "server.opt", "key", "catalogue.db-wal", "data/00000001", "data", "sets"}) {
        SCOPED_TRACE(part);
        const std::string place = own + part, away = own + "away";
        const bool isThere = std::filesystem::exists(place);
        if (isThere) std::filesystem::rename(place, away);
        for (const bool isLink : {true, false}) {
            if (isLink)
                std::filesystem::create_symlink(victim, place);
            else
                ASSERT_EQ(mkfifo(place.c_str(), 0600), 0);
            // The text has to name the part, and opening has to fail. A server that opened the
            // pipe for reading would wait there for a writer, and the test would hang.
            EXPECT_NE(strangePartText(u"C:\\own").find(part), std::string::npos);
            EXPECT_EQ(StorageServer(u"C:\\own").open(), rc::accessDenied);
            std::filesystem::remove(place);
        }
        if (isThere) std::filesystem::rename(away, place);
    }
    // Whatever a server wrote through one of the links would have ended up in this file.
    EXPECT_EQ(process.machine.read("victim"), "mine");
    // People link the folder itself, and have other things beside the backups.
    std::filesystem::create_directory_symlink(own, process.machine.linuxPath("link"));
    std::filesystem::create_symlink("nowhere", own + "photos");
    // Begins like "key" but is another name, so parts have to be compared by their whole names.
    std::filesystem::create_symlink("nowhere", own + "keynotes");
    EXPECT_EQ(StorageServer(u"C:\\link").open(), Rc());
}

// He would read what comes to it, whatever rights the file has.
TEST(StorageSafety, nothingIsAddedToAFileThatSomebodyElseHolds) {
    TestProcess process;
    const std::string top = process.machine.linuxPath("storage/"), hers = process.machine.linuxPath("hers");
    std::vector<std::uint64_t> ids;
    // Each call starts a new server, stores one more object and reads back all so far. So it shows
    // both where new data goes and that the older containers can still be read.
    const auto store = [&] {
        TestStorageServer server;
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        const std::uint32_t fs = ids.empty() ? client.addFileSpace(u"fs") : client.fileSpace(u"fs");
        const int number = static_cast<int>(ids.size());
        ASSERT_EQ(client.store(fs, u"\\", formatText(u"%d", number), contentOf(number)), 0);
        ids.push_back(client.find(fs, u"\\", formatText(u"%d", number)).front().id);
        for (int i = 0; i <= number; ++i)
            EXPECT_EQ(client.retrieve({ids[static_cast<std::size_t>(i)]}),
                      std::vector<std::string>{contentOf(i)});
    };
    const auto contentOfAll = [&] {
        std::map<std::string, std::string> all;
        for (const auto& entry : std::filesystem::directory_iterator(top + "data"))
            all[entry.path().filename()] =
                process.machine.read("storage/data/" + entry.path().filename().string());
        return all;
    };
    // Who has copied a store by links goes on with it.
    store();
    // A second name for the same file, with the owner's rights unchanged. That alone is no reason
    // to leave the container, so the next object still goes into it and the count stays at 1.
    std::filesystem::create_hard_link(top + "data/00000001", hers);
    store();
    const auto first = contentOfAll();
    EXPECT_EQ(first.size(), 1u);
    // Rights belong to the file and not to the name, so this opens the container itself. The next
    // object must then start a second container and leave the first as it is.
    ASSERT_EQ(chmod(hers.c_str(), 0644), 0);
    store();
    const auto second = contentOfAll();
    EXPECT_EQ(second.size(), 2u);
    EXPECT_EQ(second.at("00000001"), first.at("00000001"));
    std::filesystem::remove(hers);

    for (const std::string part : {"key", "catalogue.db"}) {
        std::filesystem::create_hard_link(top + part, hers);
        EXPECT_EQ(heldPartText(TestStorageServer::directory), "");
        // Neither sign is enough by itself. A second name with the old rights is not reported, and
        // after the removal below the text is empty again, though nothing here has set the rights
        // back.
        ASSERT_EQ(chmod(hers.c_str(), 0640), 0);
        EXPECT_NE(heldPartText(TestStorageServer::directory).find(part + " is open to others"),
                  std::string::npos);
        std::filesystem::remove(hers);
        EXPECT_EQ(heldPartText(TestStorageServer::directory), "");
    }
    // Only root may give files away, so for other users the test ends here.
    if (geteuid() != 0) return;
    // Now both containers belong to another user. The next object has to go into a third, while
    // the first two stay readable and unchanged.
    for (const auto& [name, content] : second)
        ASSERT_EQ(chown((top + "data/" + name).c_str(), 1234, 1234), 0);
    store();
    const auto third = contentOfAll();
    EXPECT_EQ(third.size(), 3u);
    for (const auto& [name, content] : second) EXPECT_EQ(third.at(name), content) << name;
    ASSERT_EQ(chown((top + "key").c_str(), 1234, 1234), 0);
    EXPECT_NE(heldPartText(TestStorageServer::directory).find("key belongs to user 1234"), std::string::npos);
}

TEST(StorageSafety, aContainerIsNoLargerThanItsFile) {
    TestProcess process;
    const std::string content(100'000, 'c');
    // Opens the store anew for each object, so the second call works with the size that the
    // catalogue names and not with one remembered from before.
    const auto store = [&](std::u16string_view name) {
        TestStorageServer server;
        StorageTestClient client;
        EXPECT_EQ(client.open(server.commInfo()), Rc());
        const std::uint32_t fs = name == u"first" ? client.addFileSpace(u"fs") : 1;
        EXPECT_EQ(client.store(fs, u"\\", name, content), 0);
        EXPECT_EQ(server.server().reclaim(), Rc());
        for (const FoundObject& object : client.find(fs, u"\\", u"*"))
            EXPECT_EQ(client.retrieve({object.id}), std::vector<std::string>{content});
    };
    store(u"first");
    {
        SqlDatabase sql;
        ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        // The largest value of a signed 64-bit number. A server that appended at this place, or
        // added to it, would fail or make a huge file; it has to go by the real end of the file.
        ASSERT_EQ(sql.execute("UPDATE containers SET size = 9223372036854775807"), Rc());
    }
    store(u"second");
    for (const auto& container :
         std::filesystem::directory_iterator(process.machine.linuxPath("storage/data")))
        EXPECT_LT(container.file_size(), 1u << 20);
}

// --- A full disk ---

// The server's folder is a disk of its own. To be declared before the server, for it goes after it.
// Whoever looks at all disks at that moment has it open.
class SmallDisk {
public:
    // Mounts only if the folder could be newly made, so an existing one is never covered. Without
    // the right to mount isThere_ is false, and the tests skip themselves.
    SmallDisk(const TestProcess& process, const char* size)
        : folder(process.machine.linuxPath("storage")),
          isThere_(std::filesystem::create_directory(folder) &&
                   mount("tmpfs", folder.c_str(), "tmpfs", 0, size) == 0) {}
    ~SmallDisk() {
        if (isThere_) {
            // MNT_DETACH takes the folder away at once even if something in it is still open; a
            // plain unmount would be refused as busy.
            EXPECT_EQ(umount2(folder.c_str(), MNT_DETACH), 0);
        }
    }
    SmallDisk(const SmallDisk&) = delete;
    SmallDisk& operator=(const SmallDisk&) = delete;

    bool isThere() const { return isThere_; }

    const std::string folder;

private:
    // Its initializer uses folder, which therefore has to stay declared before it.
    const bool isThere_;
};

TEST(StorageSafety, aFullDiskAbortsTheTransactionAndNothingElse) {
    TestProcess process;
    const SmallDisk disk(process, "size=6m");
    if (!disk.isThere()) GTEST_SKIP() << "no right to mount";
    TestStorageServer server;
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    const std::uint32_t fs = client.addFileSpace(u"fs");
    ASSERT_EQ(client.store(fs, u"\\", u"f", "first"), 0);

    // The same transaction also replaces "f", so the test can tell whether that sound part is
    // undone together with the one that did not fit.
    ASSERT_EQ(client.begin(), Rc());
    ASSERT_EQ(client.insert(fs, u"\\", u"f", "second"), Rc());
    ASSERT_EQ(client.insert(fs, u"\\", u"big", ""), Rc());
    // 9,000,000 bytes for a disk of 6,291,456. Each send succeeds all the same, for data is not
    // answered one by one; the refusal shows with the confirm and again at the end.
    for (int i = 0; i < 10; ++i) ASSERT_EQ(client.data(std::string(900'000, 'b')), Rc());
    Received<verb::ConfirmResp> confirm;
    ASSERT_EQ(ask(client.line, verb::Confirm(), confirm), Rc());
    EXPECT_EQ(confirm->resp, ConfirmAnswer::no);
    EXPECT_EQ(client.end(), 11);

    std::vector<FoundObject> found = client.find(fs, u"*", u"*");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(client.retrieve({found[0].id}), std::vector<std::string>{"first"});
    EXPECT_EQ(client.store(fs, u"\\", u"f", "third"), 0);  // there is room again

    // The catalogue's turn: nothing but names, until they no longer fit.
    int reason = 0;
    // Objects without data need room in the catalogue alone. The limit of 100 rounds lets the test
    // end should the disk never fill, and the reason is then 0 and fails the check below.
    for (int i = 0; reason == 0 && i < 100; ++i) {
        ASSERT_EQ(client.begin(), Rc());
        for (int j = 0; j < 1000; ++j)
            ASSERT_EQ(client.insert(fs, u"\\many\\", formatText(u"%d-%d", i, j), ""), Rc());
        reason = client.end();
    }
    EXPECT_EQ(reason, 11);
    found = client.find(fs, u"\\", u"f");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(client.retrieve({found[0].id}), std::vector<std::string>{"third"});
    // Each transaction has 1,000 names, so any other remainder would mean that one of them was
    // stored in part.
    EXPECT_EQ(client.find(fs, u"\\many\\", u"*").size() % 1000, 0u);
}

// Backups run side by side: what fits is not to fail because something larger was tried meanwhile.
TEST(StorageSafety, theLargestTransactionGivesWayOnAFullDisk) {
    TestProcess process;
    const SmallDisk disk(process, "size=8m");
    if (!disk.isThere()) GTEST_SKIP() << "no right to mount";
    TestStorageServer server;
    StorageTestClient large, small;
    ASSERT_EQ(large.open(server.commInfo()), Rc());
    ASSERT_EQ(small.open(server.commInfo()), Rc());
    const std::uint32_t fs = large.addFileSpace(u"fs");
    const std::string megabyte(1'000'000, 'm');
    ASSERT_EQ(large.begin(), Rc());
    ASSERT_EQ(large.insert(fs, u"\\", u"large", ""), Rc());
    // Large takes 5,000,000 bytes and small wants 4,000,000, more together than the 8,388,608 of
    // the disk, while small alone fits. So small can end well only if large gives its room back.
    for (int i = 0; i < 5; ++i) ASSERT_EQ(large.data(megabyte), Rc());
    Received<verb::ConfirmResp> allIsWritten;
    // The answer comes after the data before it has been dealt with. So large holds its room
    // before small begins.
    ASSERT_EQ(ask(large.line, verb::Confirm(), allIsWritten), Rc());

    std::atomic<bool> ended{false};
    std::thread beside([&] {
        EXPECT_EQ(small.begin(), Rc());
        EXPECT_EQ(small.insert(fs, u"\\", u"small", ""), Rc());
        for (int i = 0; i < 4; ++i) EXPECT_EQ(small.data(megabyte), Rc());
        EXPECT_EQ(small.end(), 0);
        ended = true;
    });
    while (!ended && std::filesystem::space(disk.folder).available > 200'000) std::this_thread::yield();
    // By now small has either filled the disk or ended. The send itself goes through either way;
    // that large has been given up shows in the answer to the confirm.
    EXPECT_EQ(large.data(megabyte), Rc());
    Received<verb::ConfirmResp> oneMore;
    ASSERT_EQ(ask(large.line, verb::Confirm(), oneMore), Rc());
    EXPECT_EQ(oneMore->resp, ConfirmAnswer::no);
    beside.join();
    EXPECT_EQ(large.end(), 11);
    EXPECT_EQ(small.find(fs, u"\\", u"*").size(), 1u);
}

TEST(StorageSafety, oneOfTwoThatAreAlikeFitsOnAFullDisk) {
    TestProcess process;
    const SmallDisk disk(process, "size=9m");
    if (!disk.isThere()) GTEST_SKIP() << "no right to mount";
    TestStorageServer server;
    StorageTestClient clients[2];
    const std::string megabyte(1'000'000, 'm');
    for (StorageTestClient& client : clients) {
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        const std::uint32_t fs = client.addFileSpace(formatText(u"fs%d", &client - clients));
        ASSERT_EQ(client.begin(), Rc());
        ASSERT_EQ(client.insert(fs, u"\\", u"f", ""), Rc());
        // Both together hold 8,000,000 of 9,437,184 bytes, and each wants one more million. Both
        // cannot get it, but one can as soon as the other gives way.
        for (int i = 0; i < 4; ++i) ASSERT_EQ(client.data(megabyte), Rc());
        Received<verb::ConfirmResp> allIsWritten;
        ASSERT_EQ(ask(client.line, verb::Confirm(), allIsWritten), Rc());
    }
    int reasons[2] = {};
    const auto finish = [&](int which) {
        EXPECT_EQ(clients[which].data(megabyte), Rc());
        reasons[which] = clients[which].end();
    };
    std::thread beside(finish, 1);
    finish(0);
    beside.join();
    // Which of the two wins depends on the threads, so only the pair is checked: one ends with 0
    // and the other with 11.
    EXPECT_EQ(std::min(reasons[0], reasons[1]), 0);
    EXPECT_EQ(std::max(reasons[0], reasons[1]), 11);
}

// Compaction would need room first.
TEST(StorageSafety, aFullDiskGetsTheRoomOfRemovedVersionsBack) {
    TestProcess process;
    const SmallDisk disk(process, "size=20m");
    if (!disk.isThere()) GTEST_SKIP() << "no right to mount";
    TestStorageServer server;
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    const std::uint32_t fs = client.addFileSpace(u"fs");
    const std::string megabyte(900'000, 'm');
    for (int i = 0; i < 15; ++i) ASSERT_EQ(client.store(fs, u"\\", formatText(u"%02d", i), megabyte), 0);
    const std::vector<FoundObject> found = client.find(fs, u"\\", u"*");
    verb::ObjectDel del;
    // Deletes the even ones, 8 of 15, which is 7,200,000 bytes. The odd ones lie between them and
    // must come through the clean-up unharmed.
    for (std::size_t i = 0; i < found.size(); i += 2) {
        del.versId = found[i].id;
        ASSERT_EQ(client.change(del), 0);
    }
    {
        std::ofstream filler(disk.folder + "/filler");
        // Writes blocks of 4,096 bytes, each flushed, until one no longer fits. The file stays
        // there, so the room that is used later can come only from the store.
        while (filler << std::string(4096, 'f') << std::flush) {
        }
    }
    // Deleting alone does not bring the room back, so this must still fail; it shows that the
    // clean-up below is what makes the difference.
    EXPECT_EQ(client.store(fs, u"\\", u"more", megabyte), 11);
    EXPECT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    // Five times 900,000 bytes are 4,500,000, well within what the deleted ones held.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(client.store(fs, u"\\", formatText(u"new %d", i), megabyte), 0);
    for (std::size_t i = 1; i < found.size(); i += 2)
        EXPECT_EQ(client.retrieve({found[i].id}), std::vector<std::string>{megabyte});
}

// The reserve is small where the catalogue is: it must do for what people delete to get room.
TEST(StorageSafety, aFolderCanBeDeletedWhereOthersHaveTakenTheLastByte) {
    TestProcess process;
    const SmallDisk disk(process, "size=20m");
    if (!disk.isThere()) GTEST_SKIP() << "no right to mount";
    TestStorageServer server;
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    const std::uint32_t fs = client.addFileSpace(u"fs");
    for (int folder = 0; folder < 20; ++folder) {
        ASSERT_EQ(client.begin(), Rc());
        for (int i = 0; i < 200; ++i)
            ASSERT_EQ(client.insert(fs, formatText(u"\\%d\\", folder), formatText(u"a file %d", i), "x"),
                      Rc());
        ASSERT_EQ(client.end(), 0);
    }
    {
        std::ofstream filler(disk.folder + "/filler");
        while (filler << std::string(4096, 'f') << std::flush) {
        }
    }
    // Two folders, one after the other, so that the first deletion may not use up what the second
    // one needs.
    for (const char16_t* const folder : {u"\\3\\", u"\\11\\"}) {
        const std::vector<FoundObject> found = client.find(fs, folder, u"*");
        ASSERT_EQ(found.size(), 200u);
        ASSERT_EQ(client.begin(), Rc());
        verb::ObjectDel del;
        for (const FoundObject& object : found) {
            del.versId = object.id;
            // The deletions go out without waiting for answers, all 200 in one transaction;
            // whether they worked shows at its end.
            ASSERT_EQ(send(client.line, del), Rc());
        }
        EXPECT_EQ(client.end(), 0);
        EXPECT_TRUE(client.find(fs, folder, u"*").empty());
    }
}

// What counts has to move first: into the room that clients have left, or that of the catalogue's copy.
TEST(StorageSafety, aDiskFullOfBackupsGetsRoomBackWhereFilesHaveNoHoles) {
    for (const bool othersTakeTheRest : {false, true}) {
        SCOPED_TRACE(othersTakeTheRest);
        TestProcess process;
        const SmallDisk disk(process, "size=60m");
        if (!disk.isThere()) GTEST_SKIP() << "no right to mount";
        // Set behind the skip above, so that a skipped test does not leave it off for others, and
        // before the server starts, so that it finds no holes from its first call on.
        filesHaveHoles = false;
        {
            TestStorageServer server;
            StorageTestClient client;
            ASSERT_EQ(client.open(server.commInfo()), Rc());
            const std::uint32_t fs = client.addFileSpace(u"fs");
            // Room that the server may take back when others leave it none: its copy of the
            // catalogue, here 2,000,000 bytes. It is made before the disk is filled, so that its
            // room is taken already.
            if (othersTakeTheRest)
                std::ofstream(disk.folder + "/catalogue.copy") << std::string(2'000'000, 'c');
            const std::string some(500'000, 'm');
            int reason = 0;
            for (int i = 0; reason == 0; ++i) reason = client.store(fs, u"\\", formatText(u"%03d", i), some);
            EXPECT_EQ(reason, 11);

            const std::vector<FoundObject> found = client.find(fs, u"\\", u"*");
            std::vector<std::uint64_t> kept;
            verb::ObjectDel del;
            ASSERT_EQ(client.begin(), Rc());
            for (const FoundObject& object : found) {
                del.versId = object.id;
                // Keeps one in ten: 005, 015, 025 and so on. No more than 125 objects of 500,000
                // bytes fit on the disk, so about 6,000,000 bytes stay, and 45,000,000 free ones
                // can be reached only if nearly all the rest is given back.
                if (object.ll.ends_with(u'5'))
                    kept.push_back(object.id);
                else
                    ASSERT_EQ(send(client.line, del), Rc());
            }
            ASSERT_EQ(client.end(), 0);
            std::ofstream filler(disk.folder + "/filler");
            // In the first case the condition is false at once and the filler stays empty, so the
            // room left by the clients remains free to move things into.
            while (othersTakeTheRest && filler << std::string(4096, 'f') << std::flush) {
            }
            EXPECT_EQ(server.server().reclaim(), Rc());
            EXPECT_GT(std::filesystem::space(disk.folder).available, 45'000'000u);
            EXPECT_EQ(client.retrieve(kept), std::vector<std::string>(kept.size(), some));
        }
        // Put back only after the block above has ended the server.
        filesHaveHoles = true;
    }
}

// One damaged object stays; all others move, and their room comes back.
TEST_F(ServedStore, damageDoesNotStopTheCleanUp) {
    ASSERT_EQ(client.begin(), Rc());
    for (int i = 0; i < 200; ++i)
        ASSERT_EQ(client.insert(fs, u"\\", formatText(u"%03d", i), contentOf(i) + std::string(9000, 'c')),
                  Rc());
    ASSERT_EQ(client.end(), 0);
    const auto container =
        std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))->path();
    {
        std::fstream file(container, std::ios::in | std::ios::out | std::ios::binary);
        const std::string whole(std::istreambuf_iterator<char>(file), {});
        // Object 101 is an odd one, so it outlives the deletions below, and its first byte becomes
        // an 'X'. The clean-up then meets one object it cannot move among 99 sound ones.
        file.seekp(static_cast<std::streamoff>(whole.find(contentOf(101))));
        file.put('X');
    }
    const std::vector<FoundObject> found = client.find(fs, u"\\", u"*");
    verb::ObjectDel del;
    for (std::size_t i = 0; i < found.size(); i += 2) {
        del.versId = found[i].id;
        ASSERT_EQ(client.change(del), 0);
    }
    EXPECT_EQ(server.server().reclaim(), Rc());
    struct stat facts = {};
    ASSERT_EQ(stat(container.c_str(), &facts), 0);
    // Counts blocks that are really on the disk. The length of the file would not do, since a file
    // with holes keeps its length after its room has been given back.
    EXPECT_LT(facts.st_blocks * 512, 200'000);
    int damaged = 0;
    for (std::size_t i = 1; i < found.size(); i += 2) {
        client.retrieve({found[i].id});
        damaged += client.ends.at(0) != 0;
    }
    // Exactly the object that was changed. More would mean that the clean-up had spoilt others,
    // and none that it had covered the damage up.
    EXPECT_EQ(damaged, 1);
}

// A clean-up begins while somebody stores more in the same container.
TEST_F(ServedStore, theCleanUpLeavesAloneWhatComesMeanwhile) {
    ASSERT_EQ(client.store(fs, u"\\", u"deleted", contentOf(1)), 0);
    const auto container =
        std::filesystem::directory_iterator(process.machine.linuxPath("storage/data"))->path();
    // The length with the first object alone. What is stored next in this container lies behind
    // this place.
    const auto known = static_cast<std::int64_t>(std::filesystem::file_size(container));
    const std::uint64_t deleted = client.find(fs, u"\\", u"*").at(0).id;
    for (const int number : {2, 3}) ASSERT_EQ(client.store(fs, u"\\", u"new", contentOf(number)), 0);
    verb::ObjectDel del;
    del.versId = deleted;
    ASSERT_EQ(client.change(del), 0);
    const auto all = [&] {
        std::ifstream file(container, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const std::string before = all();
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    // Sets the catalogue back to the size before the last two came, as a clean-up sees it that
    // looked before they were written.
    ASSERT_EQ(sql.run("UPDATE containers SET size = ?", known), Rc());
    EXPECT_EQ(server.server().reclaim(), Rc());
    const std::string after = all();
    // Shows that the clean-up did change the front of the file; otherwise the comparison of the
    // rest would prove nothing.
    EXPECT_NE(after, before);
    EXPECT_EQ(after.substr(static_cast<std::size_t>(known)), before.substr(static_cast<std::size_t>(known)));
}

// Neither a lock file nor a log can be made there; the log of a killed writer counts all the same.
TEST(StorageSafety, aStoreIsReadWhereNothingCanBeWritten) {
    namespace files = std::filesystem;
    TestProcess process;
    const std::string disk = process.machine.linuxPath("disk"), store = disk + "/storage";
    files::create_directory(disk);
    if (mount("tmpfs", disk.c_str(), "tmpfs", 0, "size=20m") != 0) GTEST_SKIP() << "no right to mount";
    TestStorageServer living;
    {
        StorageTestClient client;
        ASSERT_EQ(client.open(living.commInfo()), Rc());
        const std::uint32_t fs = client.addFileSpace(u"fs");
        for (int i = 0; i < 20; ++i)
            ASSERT_EQ(client.store(fs, u"\\", formatText(u"%02d", i), contentOf(i)), 0);
        // Copied while the server is running, so the newest changes are still in the log and not
        // in the database file, just as after a kill.
        files::copy(process.machine.linuxPath("storage"), store, files::copy_options::recursive);
        files::remove(store + "/catalogue.db-shm");
        // Without a log in the copy the test would pass without reading one.
        ASSERT_TRUE(files::exists(store + "/catalogue.db-wal"));
    }
    // Size and time of each file and folder, so that whatever the reading server creates, changes
    // or removes shows as a difference.
    const auto state = [&] {
        std::map<std::string, std::pair<std::uintmax_t, files::file_time_type>> all;
        for (const auto& entry : files::recursive_directory_iterator(store))
            all[entry.path()] = {entry.is_directory() ? 0 : entry.file_size(), entry.last_write_time()};
        all.erase(store + "/catalogue.db-shm");  // of the try to share it
        return all;
    };
    // Full comes first, because the filler can be written only while the disk still takes writes;
    // the second round then makes the same disk read-only.
    for (const bool full : {true, false}) {
        SCOPED_TRACE(full ? "full" : "read-only");
        if (full) {
            std::ofstream filler(disk + "/filler");
            while (filler << std::string(4096, 'f') << std::flush) {
            }
        } else {
            ASSERT_EQ(mount(nullptr, disk.c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
        }
        const auto before = state();
        StorageServer server(u"C:\\disk\\storage");
        // The first server is still running in this process, so this one needs a name of its own
        // for clients to reach it.
        ASSERT_EQ(server.listenInProcess(u"disk"), Rc());
        CommInfo info = living.commInfo();
        info.listenerName = u"disk";
        StorageTestClient client, other;
        ASSERT_EQ(client.open(info), Rc());
        ASSERT_EQ(other.open(info), Rc());
        const std::uint32_t fs = client.fileSpace(u"fs");
        std::vector<std::uint64_t> ids;
        for (const FoundObject& object : other.find(fs, u"\\", u"*")) ids.push_back(object.id);
        const std::vector<std::string> contents = client.retrieve(ids);
        ASSERT_EQ(contents.size(), 20u);
        for (int i = 0; i < 20; ++i) EXPECT_EQ(contents[static_cast<std::size_t>(i)], contentOf(i));
        // Compared before the store below, so it covers opening, listing and reading. The store
        // then has to be refused with a reason that tells the two cases apart.
        EXPECT_EQ(state(), before);
        EXPECT_EQ(client.store(fs, u"\\", u"more", "data"), full ? 11 : 24);
    }
    EXPECT_EQ(umount2(disk.c_str(), MNT_DETACH), 0);
}

// --- Hostile clients ---

TEST_F(ServedStore, aStreamedRestoreEndsWhenTheCatalogueFailsOnTheWay) {
    ASSERT_EQ(client.store(fs, u"\\", u"a", "content"), 0);
    {
        ObjectCatalogue catalogue;
        ASSERT_EQ(catalogue.open(std::u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
        // Takes the view from under the running server by a second connection, so the restore
        // fails inside the server after the request has been accepted.
        ASSERT_EQ(catalogue.sql().run("DROP VIEW objects"), Rc());
    }
    verb::NoQueryRestoreEnh request;
    request.fsID = fs;
    request.objType = ObjType::file;
    request.owner.setWire(anyName);
    request.qualifier.hl.setWire(anyName);
    request.qualifier.ll.setWire(anyName);
    ASSERT_EQ(send(client.line, request), Rc());
    ASSERT_EQ(client.line.flushVerbs(), Rc());
    verb::EndNoQueryRestore end;
    // Passes over whatever else comes until a verb can be read as the end. If the server broke the
    // connection instead, the receive would fail and end the test rather than loop.
    for (ReceivedVerb verb; verb.read(end).failed();) ASSERT_EQ(client.line.receiveVerb(verb), Rc());
    EXPECT_EQ(end.abortReasonCode, abortReason::system);
}

TEST_F(ServedStore, groupsOfGroupsGoWithTheirLeader) {
    ASSERT_EQ(client.begin(), Rc());
    for (int i = 0; i < 2000; ++i) ASSERT_EQ(client.insert(fs, u"\\", formatText(u"%05d", i), ""), Rc());
    ASSERT_EQ(client.end(), 0);
    const std::vector<FoundObject> objects = client.find(fs, u"\\", u"*");

    // Each leads the one behind it.
    verb::GroupHandler group;
    group.groupType = groupType::peer;
    group.action = GroupAction::assignTo;
    ASSERT_EQ(client.begin(), Rc());
    // Makes a chain: object 0 leads 1, 1 leads 2, up to 1,999. Deleting the first has to follow
    // members of members through all 1,999 steps, and the test finds nothing left.
    for (std::size_t i = 1; i < objects.size(); ++i) {
        const std::vector<std::uint64_t> next = {objects[i].id};
        group.leaderId = objects[i - 1].id;
        group.objList = next;
        ASSERT_EQ(send(client.line, group), Rc());
    }
    ASSERT_EQ(client.end(), 0);
    verb::ObjectDel remove;
    remove.versId = objects[0].id;
    EXPECT_EQ(client.change(remove), 0);
    EXPECT_TRUE(client.find(fs, u"\\", u"*").empty());
}

TEST(StorageSafety, aClientThatSendsNonsenseEndsItsOwnSessionOnly) {
    TestProcess process;
    TestStorageServer server;
    StorageTestClient witness;
    // Is signed on the whole time, so it shows both that its session survives and that its object
    // is unchanged.
    ASSERT_EQ(witness.open(server.commInfo()), Rc());
    const std::uint32_t fs = witness.addFileSpace(u"fs");
    ASSERT_EQ(witness.store(fs, u"\\", u"f", "data"), 0);
    const auto bystander = server.server().registerNode(u"OTHER", Secret("x"));
    ASSERT_EQ(bystander, Rc());

    // As another node, so that what happens to be sound may do what it says.
    std::unique_ptr<StorageTestClient> client;
    RandomVerb random(7);
    int sessions = 0, sent = 0;
    for (int round = 0; round < 120; ++round) {
        verb::All::forEach([&]<class Verb>() {
            // Takes about one in four kinds of verb per round, so the order differs each time. The
            // sign-off is left out, as it would end sessions in the proper way.
            if (Verb::code == verb::SignOff::code || random.below(4) != 0) return;
            if (!client) {
                client = std::make_unique<StorageTestClient>();
                ASSERT_EQ(client->open(server.commInfo(), {u"OTHER", "x"}), Rc());
                ++sessions;
                sent = 0;
                // Three of four sessions begin a transaction, so verbs arrive both inside and
                // outside of one.
                if (random.below(4) != 0) (void)client->begin();
            }
            BufferLease buffer = client->line.getBuffer();
            if (!buffer || writeVerb(random.make<Verb>(), buffer.room()).failed()) return client.reset();
            // Up to three bytes among the first 60 behind the header get random values. The header
            // stays as it is, so the verb still arrives with its right code and length, and the
            // nonsense reaches the code that reads its fields.
            const std::size_t size = VerbView::of(buffer.room())->size(), header = verbHeaderSize(Verb::code);
            for (std::uint32_t changes = random.below(4); changes > 0 && size > header; --changes)
                buffer.room()[header + random.below(static_cast<std::uint32_t>(
                                           std::min<std::size_t>(size - header, 60)))] =
                    static_cast<std::uint8_t>(random.below(256));
            // Answers wait unread: a few more, and both ends would wait for each other.
            if (client->line.sendVerb(std::move(buffer)).failed() || ++sent == 6) client.reset();
        });
    }
    // A session ends after six verbs or a failed send, so many of them show that new ones could
    // still be opened after the nonsense.
    EXPECT_GT(sessions, 50);
    // Ends the last of these sessions before the witness looks, so none of them is still open
    // then.
    client.reset();
    const std::vector<FoundObject> found = witness.find(fs, u"*", u"*");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(witness.retrieve({found[0].id}), std::vector<std::string>{"data"});
}

}  // namespace
}  // namespace zar
