/*
 * Runs writers made from small texts against real shell commands, forked programs and files, and
 * checks what they list, copy, keep still and refuse. Typically a test lays out files in a
 * TestMachine, builds the text around their paths, asks components() and hands what it finds to
 * copy(), check(), hold() or stop(). Where owners matter, children that have taken other user
 * numbers stand for other people; that needs root, so those tests skip without it. These children
 * carry the test's own process number in their name, so that `runs` matches them alone. Owners,
 * modes and programs have to be in place before components() is called.
 */
#include "platform/snapshots/text_writer.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <stop_token>
#include <thread>

#include "platform/test_machine.h"

namespace zar {
namespace {

// Bare numbers are enough: setresuid() and chown() ask for no account behind them.
constexpr uid_t anna = 12345, bob = 12346;

// Somebody else's program, which works in a folder.
class ProgramOf {
public:
    // Returns only after the child has reported, so a test may ask for components at once and
    // finds the program with its final user, folder and name. A `group` of 0 stands for the user's
    // own number.
    ProgramOf(uid_t user, const std::string& name, const std::string& folder, gid_t group = 0) {
        if (group == 0) group = user;
        int ready[2];
        if (pipe(ready) != 0) return;
        process_ = fork();
        if (process_ == 0) {
            // The order counts. The group changes first, because without root's rights it could
            // not be changed any more. The folder is entered as the user, so it must be open to
            // them. Changing the user makes a process undumpable, which gives its entries in /proc
            // to root; the last call undoes that, so that its user can read the link `cwd`. The
            // kernel keeps 15 bytes of a name: "zar" and a number of seven digits take 10.
            const bool isTheirs = setresgid(group, group, group) == 0 && setresuid(user, user, user) == 0 &&
                                  chdir(folder.c_str()) == 0 && prctl(PR_SET_NAME, name.c_str()) == 0 &&
                                  prctl(PR_SET_DUMPABLE, 1) == 0;
            // After its answer the child sleeps until the destructor kills it. _exit() keeps it
            // from running the test program's own exit handlers.
            if (write(ready[1], isTheirs ? "y" : "n", 1) == 1) pause();
            _exit(0);
        }
        char is = 0;
        EXPECT_EQ(read(ready[0], &is, 1), 1);
        EXPECT_EQ(is, 'y');
        close(ready[0]);
        close(ready[1]);
    }
    ~ProgramOf() {
        kill(process_, SIGKILL);
        // Reaps the child, since a zombie would stay listed in /proc under the same name.
        waitpid(process_, nullptr, 0);
    }
    pid_t id() const { return process_; }

private:
    pid_t process_ = -1;
};

// Without a zero byte each line is a value; with one, only zero bytes end values. In the third
// case "/a\ncomponent b" is therefore one value with a line break in it, and all of component a is
// dropped, not just that value: only c is left. In the fifth, words before the first component and
// a last value without its zero byte are ignored.
TEST(TextWriter, takesValuesFromListsAndNothingElse) {
    // Built by count, because a "\0" in a literal would end the string there.
    const std::string zero(1, 0);
    struct {
        std::string printed;
        std::vector<std::string> names;
        std::string files;
    } const cases[] = {
        {"component a\nfiles /a\ncomponent b\n", {"a", "b"}, "/a"},
        {"component a" + zero + "files /a b" + zero, {"a"}, "/a b"},
        {"component a" + zero + "files /a\ncomponent b" + zero + "component c" + zero, {"c"}, ""},
        {"component a" + zero + "caption x\ny" + zero, {}, ""},
        {"files /a" + zero + "component a" + zero + "unfinished", {"a"}, ""},
        {"", {}, ""},
    };
    for (const auto& c : cases) {
        const std::vector<TextPart> parts = readList(c.printed, "component");
        std::vector<std::string> names;
        for (const TextPart& part : parts) names.emplace_back(part.get("component"));
        EXPECT_EQ(names, c.names) << c.printed;
        // Only the first part's files are compared; front() of an empty list would be undefined.
        EXPECT_EQ(parts.empty() ? "" : parts.front().get("files"), c.files) << c.printed;
    }
}

TEST(TextWriter, runsNoCommandThatAListNames) {
    const TestMachine box;
    box.write("stock", "text");
    std::filesystem::create_directory(box.linuxPath("to"));
    const std::string touch = "touch '" + box.linuxPath("touched") + "'";
    // The doubled backslashes reach printf as \n, so the list prints six lines: a component, its
    // files, three commands and one word more. Only the `copy` after the list belongs to the text
    // itself, and it is the one that runs.
    TextWriter writer("writer Shop\nlist printf 'component stock\\nfiles " + box.linuxPath("stock") +
                      "\\ncopy " + touch + "\\ncheck " + touch + "\\nstop " + touch +
                      "\\nld_preload /x.so\\n'\n" + "copy cp \"$FILES\" \"$TO\"\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    std::vector<Copied> copies;
    const auto soon = std::chrono::steady_clock::now() + std::chrono::minutes(10);
    // The text has a single file, so "$TO" is to/0 and cp fills it.
    EXPECT_EQ(writer.copy(found[0], box.linuxPath("to"), soon, copies), 0u);
    EXPECT_EQ(box.read("to/0"), "text");
    // The text itself has neither `check` nor `stop`. Both calls then succeed without running
    // anything, although the list named commands for them.
    EXPECT_EQ(writer.check(found[0], found[0].files), 0u);
    EXPECT_EQ(writer.stop(found[0]), 0u);
    EXPECT_FALSE(std::filesystem::exists(box.linuxPath("touched")));
    // The text does not mention this variable, so the word is not even kept, let alone handed to a
    // command.
    EXPECT_TRUE(found[0].text.get("ld_preload").empty());
}

TEST(TextWriter, waitsNoLongerForFilesThatOnlySeemLarge) {
    const TestMachine box;
    box.write("stock", "text");
    std::filesystem::create_directory(box.linuxPath("to"));
    // Leaves a hole: the file claims 2^40 bytes but occupies no more than its four bytes of text
    // need. Time measured by the length would outlast the sleep of 600 seconds, and the copy would
    // not time out.
    std::filesystem::resize_file(box.linuxPath("stock"), std::uintmax_t{1} << 40);
    TextWriter writer("writer Shop\ncomponent stock\nfiles " + box.linuxPath("stock") + "\ncopy sleep 600\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    std::vector<Copied> copies;
    // The deadline has already come, so what time the command gets is what copy() grants by
    // itself.
    EXPECT_EQ(writer.copy(found[0], box.linuxPath("to"), std::chrono::steady_clock::now(), copies),
              ERROR_SEM_TIMEOUT);
}

// The counterpart of the test before: the size of the old file says nothing about how long a new
// dump takes. With a deadline of now and a file of 0 bytes, a command of two seconds must still be
// allowed to finish.
TEST(TextWriter, waitsForADumpWhoseFileIsEmpty) {
    const TestMachine box;
    box.write("all.sql", "");
    std::filesystem::create_directory(box.linuxPath("to"));
    TextWriter writer("writer Shop\ncomponent all\nfiles " + box.linuxPath("all.sql") +
                      "\ncopy sleep 2; echo dump >\"$TO\"\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    std::vector<Copied> copies;
    EXPECT_EQ(writer.copy(found[0], box.linuxPath("to"), std::chrono::steady_clock::now(), copies), 0u);
    EXPECT_EQ(box.read("to/0"), "dump\n");
}

TEST(TextWriter, endsADumpThatNobodyWaitsForAnyMore) {
    const TestMachine box;
    box.write("all.sql", "");
    std::filesystem::create_directory(box.linuxPath("to"));
    const std::string said = box.linuxPath("said");
    // Opening a FIFO blocks until the other end is opened too, so the dump and its observer wait
    // for each other without any sleeping.
    ASSERT_EQ(mkfifo(said.c_str(), 0600), 0);
    // Descriptor 3 is inherited by `sleep`. The pipe therefore stays open while either the shell
    // or its child lives, and killing the shell alone would not end it.
    TextWriter writer("writer Shop\ncomponent all\nfiles " + box.linuxPath("all.sql") + "\ncopy exec 3>'" +
                      said + "'; echo begun >&3; sleep 600; echo dump >\"$TO\"\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    const auto dump = [&](const std::stop_token& stop) {
        std::vector<Copied> copies;
        return writer.copy(found[0], box.linuxPath("to"), std::chrono::steady_clock::now(), copies, stop);
    };
    // Of a pipe the end comes when all have ended that the dump consists of.
    const auto whileItRuns = [&](const auto& act) {
        std::ifstream pipe(said);
        std::string line;
        std::getline(pipe, line);
        EXPECT_EQ(line, "begun");
        act();
        // Returns only when no writer is left, which here means that the whole dump is gone.
        EXPECT_FALSE(std::getline(pipe, line));
    };

    std::stop_source stop;
    {
        // dump() blocks this thread, so the stop has to come from another. The end of the block
        // joins it, and so the first dump is over before the second one opens the same FIFO.
        const std::jthread stops([&] { whileItRuns([&] { stop.request_stop(); }); });
        EXPECT_EQ(dump(stop.get_token()), ERROR_OPERATION_ABORTED);
    }
    // Here the backup itself is a process that dies by SIGKILL and can't clean up. Its dump has to
    // end nevertheless.
    const pid_t backup = fork();
    if (backup == 0) _exit(dump({}) == 0 ? 0 : 1);
    whileItRuns([&] { kill(backup, SIGKILL); });
    waitpid(backup, nullptr, 0);
}

TEST(TextWriter, asksOwnersOfProgramsWithTheirRightsAboutTheirFiles) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid());
    for (const std::string at : {"hers", "tables", "his"})
        std::filesystem::create_directory(box.linuxPath(at));
    std::filesystem::create_symlink(box.linuxPath("tables"), box.linuxPath("his/link"));
    for (const std::string at : {"hers", "tables"})
        ASSERT_EQ(chown(box.linuxPath(at).c_str(), anna, anna), 0);
    // Others need to pass through each folder above to reach theirs. The walk stops at /tmp, whose
    // mode is not the test's to change.
    for (std::filesystem::path up = box.linuxPath("hers"); up != "/tmp" && up != "/"; up = up.parent_path())
        ASSERT_EQ(chmod(up.c_str(), 0755), 0);
    ASSERT_EQ(chown(box.linuxPath("his").c_str(), bob, bob), 0);
    // Name and folder are the same; only the user differs. Whatever is listed for one and not for
    // the other depends on the owner alone.
    const ProgramOf hers(anna, name, box.linuxPath("hers")), roots(0, name, box.linuxPath("hers"));

    // Lines that start with a space continue the `list` above them. She names bob's folder
    // directly, by way of "hers/.." and through a link in it that leads to her own tables, and
    // twice adds "as root".
    TextWriter writer(
        "writer Shop\nruns " + name + "\nas its owner\nlist for process in $PROCESSES; do\n" +
        " printf 'component %s\\0files %s\\0' \"$(id -u)\" \"$(readlink /proc/$process/cwd)\"\n" +
        " printf 'files %s\\0' " + box.linuxPath("tables") + ' ' + box.linuxPath("his") + ' ' +
        box.linuxPath("his/link") + ' ' + box.linuxPath("hers/../his") + "\n" +
        " printf 'without %s\\0as root\\0' " + box.linuxPath("hers/pid") + ' ' + box.linuxPath("his/letter") +
        "\n done\n" + "hold id -u; cat\nstop id -u >" + box.linuxPath("tables/by") + "\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u) << "root's own program can't be hers";
    EXPECT_EQ(found[0].path + '/' + found[0].name, std::to_string(anna) + box.linuxPath("hers"))
        << "as its own, whatever she says";
    // The link is left out although its target is hers, because the link itself lies in bob's
    // folder.
    EXPECT_EQ(found[0].files, (std::vector<std::string>{box.linuxPath("hers"), box.linuxPath("tables")}));
    EXPECT_EQ(found[0].text.all("without"), std::vector<std::string>{box.linuxPath("hers/pid")});
    const auto soon = std::chrono::steady_clock::now() + std::chrono::minutes(10);
    // The command says its line, here a user number, and then `cat` waits for input. The hold is
    // dropped at once, which lets it go again.
    EXPECT_NE(writer.hold(found[0], soon), nullptr);
    EXPECT_EQ(writer.stop(found[0]), 0u);
    // The number in the file is hers: the listed "as root" has changed nothing about who runs
    // `stop`.
    EXPECT_EQ(box.read("tables/by"), std::to_string(anna) + "\n");
}

TEST(TextWriter, hearsThatNothingIsKeptStillAnyMore) {
    const TestMachine box;
    const std::string end = box.linuxPath("end");
    ASSERT_EQ(mkfifo(end.c_str(), 0600), 0);
    box.write("ledger", "1");
    // This command reads the FIFO and not its input, so it can end while the hold still exists.
    TextWriter writer("writer Shop\ncomponent ledger\nfiles " + box.linuxPath("ledger") +
                      "\nhold echo still; cat " + end + "\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    const auto held = writer.hold(found[0], std::chrono::steady_clock::now() + std::chrono::minutes(10));
    ASSERT_NE(held, nullptr);
    EXPECT_TRUE(held->isStill());
    // The temporary stream closes at the end of the statement; `cat` then sees the end, and the
    // command exits. isStill() has to notice that by itself, which may take a moment, hence the
    // loop.
    std::ofstream(end) << "enough";
    while (held->isStill()) std::this_thread::yield();
}

// Where its log is a link, a snapshot of its folder can't start.
TEST(TextWriter, copiesAClusterWhoseLogLiesElsewhere) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid()), data = box.linuxPath("data");
    box.write("data/PG_VERSION", "15\n");
    std::filesystem::create_directory(data + "/pg_tblspc");
    // The target does not exist. That the log is a link is enough for the answer.
    std::filesystem::create_directory_symlink(box.linuxPath("log"), data + "/pg_wal");
    for (std::filesystem::path up = data; up != "/tmp" && up != "/"; up = up.parent_path())
        ASSERT_EQ(chmod(up.c_str(), 0755), 0);
    ASSERT_EQ(chown(data.c_str(), anna, anna), 0);
    const ProgramOf program(anna, name, data);
    // Written after the fork, because PostgreSQL's lock file starts with the server's process
    // number, followed by its data folder.
    box.write("data/postmaster.pid", std::to_string(program.id()) + "\n" + data + "\n1\n5432\n/tmp\n");
    const std::vector<std::string> texts = textsOf("writer");
    const auto ours = std::ranges::find_if(
        texts, [](const std::string& one) { return one.starts_with("writer    PostgreSQL\n"); });
    ASSERT_NE(ours, texts.end());
    constexpr std::string_view programs = "postgres postmaster";
    std::string text = *ours;
    // Uses the text that is really installed, with the test's program in place of the server's
    // names, so that a PostgreSQL on this machine is not found. If those names change in the text,
    // find() fails and replace() throws.
    TextWriter writer(text.replace(text.find(programs), programs.size(), name) + "within 600\n");
    // The first round sees the link and then puts a real folder in its place for the second. The
    // same writer must answer differently, so components() may not remember its last answer.
    for (const bool isElsewhere : {true, false}) {
        const std::vector<Component> found = writer.components({});
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(found[0].files, std::vector<std::string>{data});
        EXPECT_EQ(found[0].momentIsEnough, !isElsewhere);
        std::filesystem::remove(data + "/pg_wal");
        std::filesystem::create_directory(data + "/pg_wal");
    }
}

// The first person's programs answer once the second one was asked.
TEST(TextWriter, hasTimeForEachPersonWhateverGroupsTheyUse) {
    const passwd* const account = getpwnam("games");
    // Taken before the next lookup, since getpwnam() may reuse the memory of its result. 0 means
    // that there is no such account, and the test skips.
    const uid_t second = account ? account->pw_uid : 0;
    const passwd* const other = getpwnam("daemon");
    if (geteuid() != 0 || second == 0 || !other || other->pw_uid >= second)
        GTEST_SKIP() << "needs root and the accounts 'daemon' and 'games'";
    const uid_t first = other->pw_uid;
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid());
    std::filesystem::create_directory(box.linuxPath("his"));
    for (std::filesystem::path up = box.linuxPath("his"); up != "/tmp" && up != "/"; up = up.parent_path())
        ASSERT_EQ(chmod(up.c_str(), 0755), 0);
    ASSERT_EQ(chown(box.linuxPath("his").c_str(), second, second), 0);
    std::vector<std::unique_ptr<ProgramOf>> programs;
    // Twelve programs of one user in groups 200000 to 200011. If each group were asked separately,
    // they could occupy the writer while the second user, on whom they all wait, is not asked yet.
    for (gid_t group = 200000; group < 200012; ++group)
        programs.push_back(std::make_unique<ProgramOf>(first, name, "/", group));
    programs.push_back(std::make_unique<ProgramOf>(second, name, box.linuxPath("his")));
    const std::string his = box.linuxPath("his");
    // The first user's list waits for a file that only the second one's list creates. Asked
    // strictly one after the other, the first would use up its time.
    TextWriter writer("writer Shop\nruns " + name + "\nas its owner\nwithin 600\nlist if [ $(id -u) = " +
                      std::to_string(first) + " ]; then\n  until [ -e " + his +
                      "/asked ]; do sleep 0.05; done\n" + " else\n  touch " + his +
                      "/asked; printf 'component c\\0files %s\\0' " + his + "\n fi\n");
    // The first user's list prints nothing, so the one component is the second's.
    EXPECT_EQ(writer.components({}).size(), 1u);
}

// What her program copies is hers. Bob's files lie in a folder of hers.
TEST(TextWriter, copiesOfOwnersStandForNothingOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid()), hers = box.linuxPath("hers");
    for (const std::string file :
         {"table", "letters/one", "both/his", "both/table", "hidden/deep/his", "own/x"})
        box.write("hers/" + file, file);
    // Bob owns a whole folder, a file beside one of hers, and a file two levels down in folders of
    // hers.
    for (const std::string file : {"letters", "letters/one", "both/his", "hidden/deep/his"})
        ASSERT_EQ(chown((hers + '/' + file).c_str(), bob, bob), 0);
    for (const std::string file :
         {"", "/table", "/both", "/both/table", "/hidden", "/hidden/deep", "/own", "/own/x"})
        ASSERT_EQ(chown((hers + file).c_str(), anna, anna), 0);
    for (std::filesystem::path up = hers; up != "/tmp" && up != "/"; up = up.parent_path())
        ASSERT_EQ(chmod(up.c_str(), 0755), 0);
    const ProgramOf program(anna, name, hers);
    TextWriter writer(
        "writer Shop\nruns " + name + "\nas its owner\nlist printf 'component c\\0files %s\\0' " + hers +
        "; printf 'without %s\\0' " + hers + "/table " + hers + "/letters " + hers + "/own " + hers +
        "/both/his\ncopy mkdir -p \"$TO/both\" && touch \"$TO/both/his\" \"$TO/table\"\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    // Of four paths one is left: letters and both/his are bob's, and own is hers but a folder.
    EXPECT_EQ(found[0].text.all("without"), std::vector<std::string>{hers + "/table"}) << "a file of hers";
    std::filesystem::create_directory(box.linuxPath("to"));
    std::vector<Copied> copies;
    const auto soon = std::chrono::steady_clock::now() + std::chrono::minutes(10);
    ASSERT_EQ(writer.copy(found[0], box.linuxPath("to"), soon, copies), 0u);
    std::vector<std::string> live;
    // Equal paths mean that the backup reads the place itself and not her copy.
    for (const Copied& one : copies)
        if (one.at == one.copy) live.push_back(one.at.substr(hers.size()));
    // Her command made a both/his too, but bob's real one counts. Her copy has no "hidden", so
    // that folder is named whole for the file deep in it. "/own" is missing from the copy as well,
    // yet it holds nothing of others and is not added.
    EXPECT_EQ(live, (std::vector<std::string>{"/both/his", "/hidden", "/letters"}));
}

// Where she may exchange names, the command that copies can give hers to bob's folder.
TEST(TextWriter, copiesOfOwnersStandForTheirFolderAlone) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid()), team = box.linuxPath("team"),
                      hers = team + "/hers";
    box.write("team/hers/table", "hers");
    box.write("team/his/letter", "his");
    ASSERT_EQ(chown(hers.c_str(), anna, anna), 0);
    ASSERT_EQ(chown((team + "/his").c_str(), bob, bob), 0);
    for (std::filesystem::path up = hers; up != "/tmp" && up != "/"; up = up.parent_path())
        ASSERT_EQ(chmod(up.c_str(), 0755), 0);
    // Has to follow the loop, which sets this folder to 0755. Write permission without the sticky
    // bit lets her rename bob's folder as well.
    ASSERT_EQ(chmod(team.c_str(), 0777), 0);
    const ProgramOf program(anna, name, hers);
    // The command succeeds and even makes "$TO", but on the way puts bob's folder where hers was.
    TextWriter writer(
        "writer Shop\nruns " + name + "\nas its owner\nlist printf 'component c\\0files %s\\0' " + hers +
        "\ncopy mkdir \"$TO\" && mv " + hers + ' ' + team + "/was && mv " + team + "/his " + hers + "\n");
    const std::vector<Component> found = writer.components({});
    ASSERT_EQ(found.size(), 1u);
    std::filesystem::create_directory(box.linuxPath("to"));
    std::vector<Copied> copies;
    const auto soon = std::chrono::steady_clock::now() + std::chrono::minutes(10);
    // A status of 0 from the command is not enough: the folder at that path is no longer the one
    // that was listed, so nothing is reported as copied.
    EXPECT_EQ(writer.copy(found[0], box.linuxPath("to"), soon, copies), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(box.read("team/hers/letter"), "his") << "she has exchanged them";
    EXPECT_TRUE(copies.empty());
}

// It may lie in a closed one.
TEST(TextWriter, worksInAFolderOfAnOwnerWithoutAWayUp) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string hers = box.linuxPath("closed/look/hers");
    box.write("closed/look/secret", "");
    std::filesystem::create_directory(hers);
    ASSERT_EQ(chown(hers.c_str(), anna, anna), 0);
    // Root alone may pass through here, so she can't reach her folder by its path; the command
    // must be started in it.
    std::filesystem::permissions(box.linuxPath("closed"), std::filesystem::perms::owner_all);
    TextWriter writer("writer Shop\nas its owner\nmoved ls -a .. >found; ls -a /proc/$$/cwd/.. >>found\n");
    EXPECT_EQ(writer.moved({"/from"}, {hers}), 0u);
    const std::string found = box.read("closed/look/hers/found");
    // The shell creates "found" before `ls` runs. It can show up in a listing of ".." only if that
    // leads back to her own folder, also by way of /proc.
    EXPECT_NE(found.find("found"), found.npos);
    EXPECT_EQ(found.find("secret"), found.npos);
}

TEST(TextWriter, hearsNoMoreThanCanBeTrue) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid()), hers = box.linuxPath("hers");
    std::filesystem::create_directory(hers);
    ASSERT_EQ(chown(hers.c_str(), anna, anna), 0);
    const ProgramOf program(anna, name, "/");
    for (const auto& [bytes, isHeard] : {std::pair{10'000, true}, {1'000'000, false}}) {
        // `head` cuts an endless list to the given size, and `tr` turns both separators into zero
        // bytes. The size alone decides: 10,000 bytes are taken, while 1,000,000 give no component
        // and an error.
        TextWriter writer("writer Shop\nruns " + name + "\nas its owner\nlist yes 'component c|files " +
                          hers + "' | head -c " + std::to_string(bytes) + " | tr '|\\n' '\\0\\0'\n");
        EXPECT_EQ(!writer.components({}).empty(), isHeard) << bytes;
        EXPECT_EQ(writer.error() == 0, isHeard) << bytes;
    }
}

TEST(TextWriter, isNotHeldUpByAPersonWithManyUsers) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string name = "zar" + std::to_string(getpid());
    std::vector<std::unique_ptr<ProgramOf>> programs;
    // Forty users, each with a list that sleeps for 600 seconds.
    for (uid_t user = 200000; user < 200040; ++user)
        programs.push_back(std::make_unique<ProgramOf>(user, name, "/"));
    std::filesystem::create_directory(box.linuxPath("asked"));
    // Opened for writing, since each user leaves a file here that is named by their number.
    for (std::filesystem::path up = box.linuxPath("asked"); up != "/tmp" && up != "/"; up = up.parent_path())
        ASSERT_EQ(chmod(up.c_str(), 0777), 0);
    // The redirection creates the file before the sleep, so the folder shows who was asked, even
    // if they never answered.
    TextWriter writer("writer Shop\nruns " + name + "\nas its owner\nwithin 1\nlist >" +
                      box.linuxPath("asked") + "/$(id -u); sleep 600\n");
    EXPECT_TRUE(writer.components({}).empty());
    EXPECT_FALSE(std::filesystem::exists(box.linuxPath("asked/200039"))) << "people come first";
    const std::filesystem::directory_iterator asked(box.linuxPath("asked")), end;
    // Time runs out for all of them together: fewer than half are asked, and the highest number is
    // not among them.
    EXPECT_LT(std::distance(asked, end), 20);
}

}  // namespace
}  // namespace zar
