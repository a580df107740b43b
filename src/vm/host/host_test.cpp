/*
 * Checks the host side against libvirt's test driver, against real files made through
 * `TestMachine`, and against the qemu tools where they are installed. No test builds on another;
 * those that need root or a qemu program skip themselves. The disk tests change links, names or
 * owners between two calls, so the order of their steps is what they check. The `Host` tests
 * initialise a binding, connect it, and then query, create, reconfigure or destroy machines
 * through it. A machine's description travels in pieces in `extraConfig`, made by `packed` and put
 * together again by `unpacked`.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "platform/processes/each_program.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disk_rights.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/machines/change_steps.h"
#include "vm/host/machines/machine_text.h"
#include "vm/host/machines/moment.h"
#include "vm/model/codes.h"
#include "vm/model/host_notes.h"

namespace zar {
namespace {

TEST(Datastores, takePathsApartAndKeepFilesInside) {
    // Without a connection the folder's path itself serves as the datastore's name. Its closing
    // bracket becomes %5D, so that it can't be taken for the end of the name.
    const Datastores none;
    EXPECT_EQ(none.pathOf("/srv/a]b/web.qcow2").text(), "[/srv/a%5Db] web.qcow2");
    const DatastorePath path = DatastorePath::parse("[ssd] web/vda.qcow2");
    EXPECT_EQ(path.datastore, "ssd");
    EXPECT_EQ(path.path, "web/vda.qcow2");
    EXPECT_EQ(none.fileOf({"/tmp", "web"}), "/tmp/web");
    // Joined to /tmp this would come out at /etc, and an absolute path would replace /tmp
    // altogether. Both are refused outright, not cut down to something inside the folder.
    EXPECT_EQ(none.fileOf({"/tmp", "a/../../etc"}), std::nullopt);
    EXPECT_EQ(none.fileOf({"/tmp", "/etc"}), std::nullopt);
}

TEST(MachineDisk, keepsItsNumber) {
    struct {
        const char* target;
        // The letters count in base 26 with a as 1, so "vdaa" is 1 * 26 + 1 = 27. The prefix adds
        // 0 for vd, 100 for sd, 200 for hd and 300 for xvd, so "xvdc" is 300 + 3.
        int number;
    } const cases[] = {{"vda", 1}, {"vdb", 2}, {"vdaa", 27}, {"sda", 101}, {"hda", 201}, {"xvdc", 303}};
    for (const auto& c : cases) {
        MachineDisk disk;
        disk.target = c.target;
        EXPECT_EQ(disk.number(), c.number) << c.target;
        // The name is rebuilt from the key alone, so the key has to hold the prefix as well as the
        // letters.
        EXPECT_EQ(MachineDisk::targetOf(disk.key()), c.target);
    }
}

TEST(MachineText, comesBackWholeOrNotAtAll) {
    host::ObjectStore store;
    for (const std::size_t size : {1u, 2u, 3u, 5999u, 6000u, 40000u}) {
        std::string text(size, 'x');
        // This byte begins a two-byte UTF-8 character, but an x or nothing follows it. The text is
        // therefore no valid UTF-8 and must still come back byte for byte.
        text.front() = '\xC3';
        std::vector<host::OptionValue*> pieces = packed(text, store);
        EXPECT_EQ(unpacked(pieces), text) << size;
        // This drops just a pointer, since the pieces belong to the store. With one missing the
        // answer is empty, not the beginning of the text, so a loss can't pass for a shorter text.
        pieces.pop_back();
        EXPECT_EQ(unpacked(pieces), "") << size;
    }
}

// A backup that is killed in time has never read what it shows.
TEST(ShownDisk, endsWhenItIsShownAnew) {
    if (std::system("qemu-nbd --version >/dev/null 2>&1") != 0) GTEST_SKIP() << "needs qemu-nbd";
    const TestMachine machine;
    machine.write("disk", std::string(4096, 'x'));
    // A file that is missing or holds no number gives 0, which the check on `first` below catches.
    const auto processIn = [&](const char* file) {
        pid_t process = 0;
        std::ifstream(machine.linuxPath(file)) >> process;
        return process;
    };
    ShownDisk disk{machine.linuxPath("disk"), "raw", "vda", machine.linuxPath("socket"),
                   machine.linuxPath("first")};
    ASSERT_TRUE(showDisk(disk).ok());
    const pid_t first = processIn("first");
    ASSERT_GT(first, 0);
    // Disk, target and socket stay the same. With a second process file, the number of the first
    // process can't be overwritten by the next call.
    disk.processFile = machine.linuxPath("second");
    // Showing the disk again on the same socket has to end the process that had it before. The
    // wait below goes on until that process is gone.
    ASSERT_TRUE(showDisk(disk).ok());
    while (isStillRunning(first, {})) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // It gets the socket and the target but no process number, so it must find the process by
    // these two.
    endLeftDisk(disk.socket, disk.target);
    for (const pid_t second = processIn("second"); isStillRunning(second, {});)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

// Root's machines may have their disks in a folder of somebody else, who puts links there.
TEST(NewDisk, isNeverWhereSomebodysLinkLeads) {
    if (geteuid() != 0 || std::system("qemu-img --version >/dev/null 2>&1") != 0)
        GTEST_SKIP() << "needs root, and qemu-img";
    // No account with this number is needed, as root can give files to any number.
    constexpr uid_t anna = 12345;
    Connection host;
    ASSERT_TRUE(host.open("test:///default").ok());
    const TestMachine machine;
    // `folder` will belong to the other user, while `other` holds the file of root that has to
    // stay as it is.
    const std::string folder = machine.linuxPath("disks"), other = machine.linuxPath("other");
    machine.write("other/web-vda.qcow2", "root's");
    std::filesystem::create_directory(folder);
    // Both links lead to a file that doesn't exist. `lchown` changes the owner of the link itself;
    // `chown` would follow it and fail on the missing file.
    for (const char* const name : {"/web-vda.qcow2", "/web-vdb.qcow2"}) {
        std::filesystem::create_symlink(other + "/new", folder + name);
        ASSERT_EQ(lchown((folder + name).c_str(), anna, anna), 0);
    }
    ASSERT_EQ(chown(folder.c_str(), anna, anna), 0);

    // A check that follows links would find nothing behind web-vda.qcow2 and call the name free.
    // The link itself has to count as taken, so the next name is tried, with -2.
    const std::string file = freeName(folder, "web-vda", ".qcow2");
    EXPECT_EQ(file, folder + "/web-vda-2.qcow2");
    constexpr std::uint64_t size = 1 << 20;
    ASSERT_TRUE(makeDisk(host.get(), {"", folder, "", true}, file, "qcow2", size).ok());
    // Nobody but the owner may read or write the new disk, although the folder belongs to somebody
    // else.
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    // Here the name of a link is handed over directly, without `freeName`. Making the disk has to
    // fail, and other/new must not come into being through the link.
    EXPECT_TRUE(
        makeDisk(host.get(), {"", folder, "", true}, folder + "/web-vdb.qcow2", "qcow2", size).failed());
    EXPECT_FALSE(machine.exists("other/new"));

    // Now the folder is the link, so the path of the disk leads to root's own file. Looking at the
    // last part of the path alone would not show that.
    std::filesystem::rename(folder, folder + "-before");
    std::filesystem::create_directory_symlink(other, folder);
    ASSERT_EQ(lchown(folder.c_str(), anna, anna), 0);
    NewDisk disk;
    EXPECT_TRUE(disk.open(folder + "/web-vda.qcow2", "raw").failed());
    // Its result isn't looked at; what counts is that the file behind the link still has its
    // content.
    removeDisk(host.get(), folder + "/web-vda.qcow2");
    EXPECT_EQ(machine.read("other/web-vda.qcow2"), "root's");
}

// Also not somebody's file that gets its name: neither is that written to, nor deleted with the machine.
TEST(NewDisk, isTheFileThatWasMade) {
    if (std::system("qemu-img --version >/dev/null 2>&1") != 0) GTEST_SKIP() << "needs qemu-img";
    Connection host;
    ASSERT_TRUE(host.open("test:///default").ok());
    const TestMachine machine;
    machine.write("disks/other.raw", std::string(1 << 20, 'o'));
    const std::string folder = machine.linuxPath("disks"), other = folder + "/other.raw";
    // The two names change places in one step, so neither is ever missing. A second call puts them
    // back, and the four calls in each turn leave other.raw in its place for the next format.
    const auto exchange = [&](const std::string& file) {
        return renameat2(AT_FDCWD, file.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
    };
    for (const std::string format : {"raw", "qcow2"}) {
        const std::string file = folder + "/web-vda." + format;
        // As raw, the new disk is exactly as large as other.raw, so the size can't tell the two
        // apart once they have changed places.
        ASSERT_TRUE(makeDisk(host.get(), {"", folder, "", true}, file, format, 1 << 20).ok());
        NewDisk disk, written;
        ASSERT_EQ(exchange(file), 0);
        // The path now leads to the other file, so opening must fail and deleting must leave it
        // alone. The disk that was made has to survive too, as it is opened again below.
        EXPECT_TRUE(disk.open(file, format).failed());
        removeDisk(host.get(), file);
        ASSERT_EQ(exchange(file), 0);
        EXPECT_EQ(machine.read("disks/other.raw"), std::string(1 << 20, 'o'));

        // This time the right file is opened and the names change while it is open. `close` has to
        // notice that the path leads elsewhere, since the machine would start with the wrong file.
        ASSERT_TRUE(written.open(file, format).ok());
        ASSERT_EQ(exchange(file), 0);
        EXPECT_EQ(written.close(), rc::writeFailed);
        ASSERT_EQ(exchange(file), 0);
        // With the made file back under its name, the same call that refused before has to delete
        // it.
        removeDisk(host.get(), file);
        EXPECT_FALSE(std::filesystem::exists(file));
    }
}

// Else one machine's backup would hold the other one's disks.
TEST(Moment, hasNoNameOfAnother) {
    constexpr int each = 2000;
    std::array<std::vector<ChangeId>, 4> taken;
    {
        // The threads join at the end of this block, before the names are read. Each fills a
        // vector of its own, so the only thing they share is what `newMomentId` uses.
        std::vector<std::jthread> machines;
        for (std::vector<ChangeId>& ids : taken)
            machines.emplace_back([&ids] { std::generate_n(std::back_inserter(ids), each, newMomentId); });
    }
    std::set<ChangeId> all;
    for (const std::vector<ChangeId>& ids : taken) all.insert(ids.begin(), ids.end());
    // A name given twice, within one thread or across two, would leave fewer than 4 * 2000 = 8000
    // in the set.
    EXPECT_EQ(all.size(), taken.size() * each);
}

// Its machine would come back without it.
TEST(NewDisk, failsWhenSomebodyHasDeletedIt) {
    const TestMachine machine;
    machine.write("web-vda.raw", "before");
    NewDisk disk;
    ASSERT_TRUE(disk.open(machine.linuxPath("web-vda.raw"), "raw").ok());
    // On Linux an open file lives on without its name, so writing to it would still succeed. Only
    // a look at the path when closing shows that nothing is left there.
    std::filesystem::remove(machine.linuxPath("web-vda.raw"));
    EXPECT_EQ(disk.close(), rc::writeFailed);
}

// A qcow2 file's head, as far as it tells what is below.
std::string imageUpon(const std::string& name) {
    // The length is given because the text has zero bytes in it, at the first of which it would
    // otherwise end.
    std::string head("QFI\xFB\0\0\0\3", 8);
    // qcow2 stores its numbers with the highest byte first: 128 in four bytes is 0, 0, 0, 128.
    const auto number = [&](std::size_t value, int bytes) {
        while (bytes-- > 0) head += static_cast<char>(value >> (8 * bytes));
    };
    // The 24 bytes after the header hold one extension: 8 bytes for its kind and length, 5 for
    // "qcow2" and 3 to fill up to a multiple of 8. The 8 zero bytes left over end the list of
    // extensions.
    constexpr std::size_t header = 104, size = header + 24;
    number(name.empty() ? 0 : size, 8);
    number(name.size(), 4);
    head.resize(header - 4);
    number(header, 4);
    number(0xe2792aca, 4);  // what it lies upon has this format
    number(5, 4);
    head += "qcow2";
    head.resize(size);
    return head + name;
}

// libvirt would open them with root's rights, and give them to the machine.
TEST(DiskRights, areThoseOfWhoeverOwnsTheImage) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    constexpr uid_t anna = 12345;
    Connection host;
    ASSERT_TRUE(host.open("test:///default").ok());
    const TestMachine machine;
    // `TestMachine` puts what `write` gets below this folder, so "root/secret" is found at `top` +
    // "/root/secret".
    const std::string top = machine.folder() + "/C";
    // Others have to get through both folders. Else even the images of the other user would be out
    // of reach with that user's rights, and the cases that should fit would fail.
    for (const std::string& folder : {machine.folder(), top})
        std::filesystem::permissions(folder, std::filesystem::perms(0755));
    machine.write("root/secret", "root's");
    machine.write("root/disk", imageUpon(top + "/root/secret"));
    machine.write("anna/base", imageUpon(""));
    // This name is relative and counts from the folder of the image, so it means anna/base.
    machine.write("anna/own", imageUpon("base"));
    machine.write("anna/secret", imageUpon(top + "/root/secret"));
    // This one names anna/secret, which in turn lies upon root's file. Looking one step down would
    // find nothing amiss, so the whole chain has to be followed.
    machine.write("anna/above", imageUpon("secret"));
    machine.write("anna/hidden", imageUpon("json:{\"file\\u006eame\":\"" + top + "/root/secret\"}"));
    std::filesystem::permissions(top + "/root/secret", std::filesystem::perms(0600));
    std::filesystem::create_symlink(top + "/root/secret", top + "/anna/link");
    std::filesystem::create_symlink("own", top + "/anna/own-link");
    // The links are given away too, not what they lead to; root's secret keeps its owner. The
    // folder itself follows below, as the loop goes through its entries only.
    for (const auto& file : std::filesystem::directory_iterator(top + "/anna"))
        ASSERT_EQ(lchown(file.path().c_str(), anna, anna), 0);
    ASSERT_EQ(chown((top + "/anna").c_str(), anna, anna), 0);
    struct {
        const char* file;
        bool fits;
    } const cases[] = {{"root/disk", true},    {"anna/own", true},    {"anna/own-link", true},
                       {"anna/secret", false}, {"anna/above", false}, {"anna/hidden", false},
                       {"anna/link", false}};
    for (const auto& c : cases) {
        MachineDisk disk;
        disk.target = "vda";
        disk.format = "qcow2";
        disk.file = top + '/' + c.file;
        // Each case has its own object, because it remembers what it has checked and would
        // otherwise let one case profit from another.
        DiskRights rights(host.get());
        // A list that is there but empty claims that nothing lies below. The refused images show
        // that this claim isn't enough and that their heads are read as well.
        disk.below.emplace();  // so said its description, and libvirt finds it by its name
        EXPECT_EQ(rights.check(disk).ok(), c.fits) << c.file << ": " << lastFailure();
        disk.below = {top + "/root/secret"};  // she has changed it since
        // It counts for images that passed. The check of root/disk has already gone down to
        // root/secret, so that file is known there. The checks of anna/own and its link came to
        // anna/base instead, so the secret is new and must be refused.
        EXPECT_TRUE(!c.fits || rights.hasOnlyChecked({disk}) == (c.file[0] == 'r')) << c.file;
    }
    MachineDisk own;
    own.target = "vda";
    own.format = "qcow2";
    own.file = top + "/anna/own";
    MachineDisk told = own;
    for (const std::string name : {"anna/base", "root/secret"}) {
        // The image itself lies upon anna/base. A description that names another file below is
        // held to the same rights: her own base passes and root's secret doesn't.
        told.below = {top + '/' + name};
        EXPECT_EQ(DiskRights(host.get()).check(told).ok(), name == "anna/base") << name;
    }
    // A raw disk has nothing below it, and the empty list says the same. After the check the same
    // disk passes `hasOnlyChecked`, until another path stands in it.
    MachineDisk plain = own;
    plain.format = "raw";
    plain.below.emplace();
    DiskRights ofPlain(host.get());
    ASSERT_TRUE(ofPlain.check(plain).ok());
    EXPECT_TRUE(ofPlain.hasOnlyChecked({plain}));
    plain.file = top + "/anna/link";  // has taken its place
    EXPECT_FALSE(ofPlain.hasOnlyChecked({plain}));
    DiskRights rights(host.get());
    // This check takes in anna/own and the base it lies upon, which is why a process may have
    // anna/base open below.
    ASSERT_TRUE(rights.check(own).ok());
    for (const std::string name : {"anna/base", "root/secret"}) {
        const std::string process = machine.linuxPath("process");
        // It has the file from its first moment on, and opens no other: a program would open its libraries.
        const std::string start = "exec 3>&- 4>&- 5>&- 6>&- 7>&- 8>&- 9>&-; rm -f " + process + "*; mkfifo " +
                                  process + ".end; exec 3<" + top + '/' + name + " 4<>" + process +
                                  ".end; { read line <&4; } >/dev/null 2>&1 & printf $! >" + process;
        ASSERT_EQ(std::system(start.c_str()), 0);
        // The process also has the pipe and /dev/null open, and with anna/base it still passes.
        // Those two must not count as disks.
        EXPECT_EQ(rights.hasOpenOnlyChecked(process), name == "anna/base") << name;
        // No line ever comes through the pipe, so the shell would outlive the test if it weren't
        // ended here.
        ASSERT_EQ(std::system(("kill $(cat " + process + ')').c_str()), 0);
    }
    // The folder of root/disk belongs to root and is taken as it is. That of anna/own doesn't, so
    // the answer is the one above it.
    EXPECT_EQ(ownFolderNear(top + "/root/disk"), top + "/root");
    EXPECT_EQ(ownFolderNear(top + "/anna/own"), top) << "there she can put links";
}

// Gives the blocks of the model that aren't zero: {0, 7, 7, 0} adds blocks 1 and 2, one at a time,
// and `joined` unites them.
Areas notEmpty(const std::vector<int>& disk) {
    Areas areas;
    for (std::size_t at = 0; at < disk.size(); ++at)
        if (disk[at] != 0) areas = joined(areas, {{at, 1}});
    return areas;
}

// Against a plain model: what differs between two moments is in the answer.
TEST(ChangeSteps, answerForEveryOlderMoment) {
    TestMachine machine;
    const std::string file = machine.folder() + "/changes";
    // The seed is fixed and the numbers are used without a distribution, so each run makes the
    // same writes and a failure can be repeated.
    std::mt19937 random(7);
    // `moments[i]` is the whole disk as it was at moment i, one number for each block. A block
    // holds the step that wrote it last, so a block that was missed is seen by its older number.
    std::vector<std::vector<int>> moments{std::vector<int>(200)};
    ChangeSteps steps;
    // Without a list of changes this is a beginning: there is nothing known before it, and an
    // empty name for the older moment gets no answer.
    steps.add("0", {{"vda", "1", 200, {}, std::nullopt}});
    EXPECT_EQ(steps.since("", "vda"), std::nullopt);
    for (int i = 1; i < 40; ++i) {
        std::vector<int> now = moments.back();
        // This happens at 10, 20 and 30, so 200 blocks become 350. The new blocks aren't put into
        // `changed`; at moment 10, blocks 200 to 249 must be in the answer all the same.
        if (i % 10 == 0) now.resize(now.size() + 50, -i);             // the disk grows
        // From block 100 on all is zero again, and `changed` says nothing of it. The size is the
        // same too, so only the filled areas of the two moments can show it.
        if (i % 10 == 5) std::fill(now.begin() + 100, now.end(), 0);  // shortened and grown again, unsaid
        Areas changed;
        for (int write = 0; write < 3; ++write) {
            // With 200 blocks a write starts at 194 at the latest and has at most 5 blocks, so it
            // ends inside the disk.
            const std::size_t at = random() % (now.size() - 5), count = 1 + random() % 5;
            std::fill_n(now.begin() + static_cast<std::ptrdiff_t>(at), count, i);
            changed = joined(changed, {{at, count}});
        }
        steps.add(std::to_string(i), {{"vda", "1", now.size(), notEmpty(now), changed}});
        moments.push_back(now);
        // The steps go through the file in each turn, so the answers below and the next step rest
        // on what the file holds, not on what was in memory.
        ASSERT_TRUE(steps.write(file).ok());
        steps = ChangeSteps::read(file);
        for (int older = 0; older <= i; ++older) {
            const std::optional<Areas> areas = steps.since(std::to_string(older), "vda");
            ASSERT_TRUE(areas) << older << " at " << i;
            // The older disk gets the new size, with zeros at its end, and then the blocks from
            // the answer. It equals the present disk only if no difference was left out; blocks
            // named without need do no harm here.
            std::vector<int> restored = moments[static_cast<std::size_t>(older)];
            restored.resize(now.size());
            for (const vmExtent& area : *areas)
                for (std::uint64_t at = area.start; at < area.end(); ++at) restored[at] = now[at];
            ASSERT_EQ(restored, now) << older << " at " << i;
        }
    }

    // The second text of an entry tells which file the disk is in. Once the move is told, the
    // steps before it still count, so moment 39 gets an answer although the file is another one.
    steps.hasMoved("vda", "1", "2");
    steps.add("moved", {{"vda", "2", 350, {}, Areas()}});
    EXPECT_TRUE(steps.since("39", "vda"));
    // QEMU has lost its notes; a new disk
    steps.add("40", {{"vda", "2", 350, {}, std::nullopt}, {"vdb", "3", 10, {}, Areas()}});
    // No list of changes at 40 cuts `vda` off from all that was before, and `vdb` wasn't there at
    // 39. From 40 itself the answer is there but empty: nothing has changed, which is not the same
    // as not knowing.
    EXPECT_EQ(steps.since("39", "vda"), std::nullopt);
    EXPECT_EQ(steps.since("39", "vdb"), std::nullopt);
    EXPECT_EQ(steps.since("40", "vda"), Areas());
    // They change places: what their files have noted is about other disks.
    steps.add("41", {{"vda", "3", 350, {}, Areas()}, {"vdb", "2", 10, {}, Areas()}});
    // At 40 `vda` was in file "2" and now it is in "3". The empty lists of changes must not be
    // taken to mean that the disks are as they were.
    EXPECT_EQ(steps.since("40", "vda"), std::nullopt);
    EXPECT_EQ(steps.since("40", "vdb"), std::nullopt);

    // One byte too many spoils the whole file: reading it gives steps without a last moment, not
    // the part before the addition.
    std::ofstream(file, std::ios::app) << "x";
    EXPECT_EQ(ChangeSteps::read(file).last(), "");
}

// libvirt's own made-up host needs no daemon.
TEST(Host, listsAndDescribesMachines) {
    VimBinding* binding = nullptr;
    ASSERT_TRUE(visdkInitInstance(&binding).ok());
    // A failed connection leaves a message and a binding that can still be used, as the next call
    // shows.
    EXPECT_TRUE(visdkGetServiceContent(binding, u"test:///nowhere").failed());
    EXPECT_NE(visdkGetLastSOAPError(), "");
    ASSERT_TRUE(visdkGetServiceContent(binding, u"test:///default").ok()) << visdkGetLastSOAPError();
    EXPECT_TRUE(visdkGetServiceContent(binding, u"test:///nowhere").failed()) << "it is another one";
    ASSERT_TRUE(visdkGetServiceContent(binding, u"test:///default").ok()) << visdkGetLastSOAPError();
    std::vector<viEntry> machines;
    ASSERT_TRUE(visdkAllVmProperties(binding, machines, 0).ok()) << visdkGetLastSOAPError();
    ASSERT_EQ(machines.size(), 1u);
    EXPECT_EQ(toUtf8(machines[0].vmName.view()), "test");
    EXPECT_EQ(machines[0].vmPowerState, host::powerState::on);

    Reference found = nullptr;
    ASSERT_TRUE(visdkFindVmByUuid(binding, std::u16string(machines[0].uuid.view()), found, true).ok());
    // Comparing pointers is enough, because the inventory keeps one object for each UUID and gives
    // it out again at the next search.
    EXPECT_EQ(found, machines[0].vmMoRefP);
    host::Answer<host::ObjectContents> contents;
    ASSERT_TRUE(visdkGetObjectProperties(binding, found, 0, {"parent", "config", "nothing"}, contents).ok());
    // "nothing" is no property of a machine; it is left out without failing the call. The others
    // come in the order asked for, so `config` is the second.
    ASSERT_EQ(contents->front()->propSet.size(), 2u);
    const auto* const config = host::as<host::VirtualMachineConfigInfo>(contents->front()->propSet[1]->val);
    ASSERT_NE(config, nullptr);
    EXPECT_EQ(config->name, "test");
    EXPECT_NE(unpacked(config->extraConfig).find("<name>test</name>"), std::string::npos);

    Reference datacenter = nullptr;
    ASSERT_TRUE(visdkFindByInventoryPath(binding, "ha-datacenter", datacenter).ok());
    // A path that leads nowhere also gives success, with a null reference, so the result above
    // doesn't prove that something was found.
    ASSERT_NE(datacenter, nullptr);
    EXPECT_EQ(datacenter->type, "Datacenter");
}

TEST(Host, makesAMachineFromADescription) {
    if (std::system("qemu-img --version >/dev/null 2>&1") != 0) GTEST_SKIP() << "qemu-img is missing";
    VimBinding* binding = nullptr;
    ASSERT_TRUE(visdkInitInstance(&binding).ok());
    ASSERT_TRUE(visdkGetServiceContent(binding, u"test:///default").ok()) << visdkGetLastSOAPError();
    // Besides what has to come back, such as the memory, the UUID and the serial of the first
    // disk, this names files, sockets, devices and networks of the computer it comes from. The
    // checks below tell which of them are replaced and which are left out.
    const std::string original =
        R"(<domain type='test'><name>web</name><uuid>11111111-2222-3333-4444-555555555555</uuid>
<memory unit='KiB'>1048576</memory><vcpu>2</vcpu><os><type>hvm</type></os>
<sysinfo type='fwcfg'><entry name='opt/a/b' file='secret'/></sysinfo><devices><emulator>/bin/true</emulator>
<filesystem type='mount'><source dir='/'/><target dir='host'/></filesystem>
<serial type='file'><source path='/etc/taken'/></serial>
<serial type='file'><source path='etc/taken' append='on'/><log file='/etc/taken.log'/></serial>
<serial type='unix'><source mode='bind' path='dev/null'/></serial>
<serial type='tcp'><source mode='connect' host='localhost' service='6379'/><protocol type='raw'/></serial>
<disk type='file' device='disk'><driver name='qemu' type='qcow2'/><source file='/gone/a'/><target dev='vda'/><serial>s1</serial></disk>
<disk type='file' device='disk'><source file='/gone/b'/><target dev='vdb'/></disk>
<disk type='nvme' device='cdrom'><source type='pci' managed='yes' namespace='1'><address domain='0' bus='1' slot='0' function='0'/></source><target dev='sdc' bus='sata'/></disk>
<interface type='network'><mac address='52:54:00:00:00:01'/><source network='gone'/><model type='virtio'/></interface>
<interface type='direct'><mac address='52:54:00:00:00:02'/><source dev='lo' mode='bridge'/></interface>
<interface type='direct'><mac address='52:54:00:00:00:03'/><source dev='lo' mode='passthrough'/></interface>
<interface type='direct' trustGuestRxFilters='yes'><mac address='52:54:00:00:00:04'/><source dev='lo' mode='vepa'/></interface>
</devices></domain>)";
    host::ObjectStore store;
    host::VirtualMachineConfigSpec wanted;
    // Gives back the device in its own type, so that it can be filled after it has been put into
    // the list. The store owns it, and the list holds a pointer.
    const auto add = [&]<class Device>(Device* device) {
        auto* const change = store.make<host::VirtualDeviceConfigSpec>();
        change->device = device;
        wanted.deviceChange.push_back(change);
        return device;
    };
    // The ampersand is allowed in file names but has to be escaped in XML, so both spellings
    // appear below.
    wanted.name = store.keep(std::string("web & more"));
    wanted.memoryMB = store.keep(std::int64_t{1024});
    wanted.extraConfig = packed(original, store);
    auto* const disk = add(store.make<host::VirtualDisk>());
    // This is the key of `vda`, whose serial has to come back. The description's `vdb` has no
    // device here and must be gone.
    disk->key = 2001;
    disk->capacityInKB = 1024;
    auto* const place = store.make<host::VirtualDiskFlatVer2BackingInfo>();
    const TestMachine folder;
    // It names a datastore without a file, so the name is left to `visdkCreateVM`, which makes it
    // from the machine and the target: "web & more-vda.qcow2".
    place->fileName = '[' + folder.folder() + ']';
    disk->backing = place;
    auto* const files = store.make<host::VirtualMachineFileInfo>();
    files->vmPathName = place->fileName;
    wanted.files = files;
    // It has the name that the first port would get. The port has to move on to -1-2.port and
    // leave this file alone.
    std::ofstream(folder.folder() + "/web & more-1.port") << "somebody's";
    std::int32_t key = 4000;
    // The cards stand for the four interfaces of the description in turn. "default" replaces the
    // network "gone", while the MAC address of that interface stays.
    for (const char* const name : {"default", "lo", "lo", "lo"}) {
        auto* const card = add(store.make<host::VirtualVmxnet3>());
        card->key = key++;
        auto* const network = store.make<host::VirtualEthernetCardNetworkBackingInfo>();
        network->deviceName = name;
        card->backing = network;
    }

    Reference vm = nullptr, again = nullptr;
    ASSERT_TRUE(visdkCreateVM(binding, nullptr, wanted, nullptr, nullptr, vm).ok())
        << visdkGetLastSOAPError();
    host::Answer<host::HostObject> config;
    ASSERT_TRUE(visdkGetAnyTypeMoRefProp(binding, vm, "config", config).ok());
    const std::string text = unpacked(host::as<host::VirtualMachineConfigInfo>(config.get())->extraConfig);
    // The closing quote in some parts makes sure that the name ends there. The second port keeps
    // its `append`, the one that led to a TCP service becomes a null port, and the drive `sdc`
    // stays without the device that was in it.
    for (const char* const part :
         {"<name>web &amp; more</name>", "11111111-2222-3333-4444-555555555555",
          "<memory unit='KiB'>1048576</memory>", ">2</vcpu>", "<serial>s1</serial>",
          "web &amp; more-vda.qcow2", "52:54:00:00:00:01", "network='default'", "52:54:00:00:00:02",
          "mode='bridge'", "dev='sdc'", "/web &amp; more-1-2.port'", "/web &amp; more-2.port' append",
          "/web &amp; more-3.port'", "<serial type='null'"})
        EXPECT_NE(text.find(part), text.npos) << part << " in " << text;
    for (const char* const part : {"vdb", "/bin/true", "filesystem", "etc/taken", "6379", "secret", "nvme",
                                   "dev/null", "web &amp; more-1.port", "passthrough", "trustGuestRxFilters"})
        EXPECT_EQ(text.find(part), text.npos) << part << " in " << text;
    std::vector<std::string> leftOut;
    EXPECT_TRUE(visdkGetLeftOut(binding, leftOut).ok());
    EXPECT_EQ(leftOut, (std::vector<std::string>{"sysinfo secret", "emulator /bin/true", "filesystem /",
                                                 "serial", "source", "interface", "interface"}));

    // Beside the first one it has a UUID and an address of its own, and for its port no file of somebody's.
    wanted.name = store.keep(std::string("other"));
    // The description of the machine just made is used again, so its UUID, MAC address and port
    // files are all taken.
    wanted.extraConfig = packed(text, store);
    std::ofstream(folder.folder() + "/web & more-2.port-other") << "somebody's";
    ASSERT_TRUE(visdkCreateVM(binding, nullptr, wanted, nullptr, nullptr, again).ok())
        << visdkGetLastSOAPError();
    // Machines are kept in the inventory by their UUID, so two with the same one would be the same
    // object.
    EXPECT_NE(vm, again);
    ASSERT_TRUE(visdkGetAnyTypeMoRefProp(binding, again, "config", config).ok());
    const std::string beside = unpacked(host::as<host::VirtualMachineConfigInfo>(config.get())->extraConfig);
    EXPECT_EQ(beside.find("52:54:00:00:00:01"), beside.npos);
    EXPECT_NE(beside.find("/web &amp; more-2.port-other-2'"), beside.npos) << beside;
    EXPECT_TRUE(visdkDestroy(binding, again).ok()) << visdkGetLastSOAPError();
    EXPECT_TRUE(visdkDestroy(binding, vm).ok());

    // The disk still points to `place`, so changing the name here is enough to send it to a
    // datastore that doesn't exist. That has an error code of its own.
    place->fileName = "[nowhere]";
    EXPECT_EQ(visdkCreateVM(binding, nullptr, wanted, nullptr, nullptr, vm), rc::datastoreUnusable);
}

TEST(Host, plugsCardsIntoGroupsOfPortsAndStartsMachinesAsBefore) {
    VimBinding* binding = nullptr;
    ASSERT_TRUE(visdkInitInstance(&binding).ok());
    ASSERT_TRUE(visdkGetServiceContent(binding, u"test:///default").ok()) << visdkGetLastSOAPError();
    // Defining it is enough, as its groups of ports are listed without the network being started.
    // `lan` is only a handle; the network itself is removed by `virNetworkUndefine` at the end.
    const Network lan(virNetworkDefineXML(
        Host::of(binding).connection.get(),
        "<network><name>lan</name><bridge name='lan0'/><portgroup name='sales'/></network>"));
    ASSERT_TRUE(lan) << virGetLastErrorMessage();
    host::Answer<host::ConfigTarget> target;
    ASSERT_TRUE(visdkQueryConfigTarget(binding, nullptr, nullptr, target).ok());
    ASSERT_EQ(target->distributedVirtualPortgroup.size(), 1u);
    const std::string key = target->distributedVirtualPortgroup[0]->portgroupKey;

    host::ObjectStore store;
    host::VirtualMachineConfigSpec wanted;
    wanted.name = store.keep(std::string("grouped"));
    wanted.extraConfig = packed(
        "<domain type='test'><name>grouped</name><memory>1024</memory><os><type>hvm"
        "</type></os><devices/></domain>",
        store);
    auto* const card = store.make<host::VirtualVmxnet3>();
    card->key = 4000;
    auto* const backing = store.make<host::VirtualEthernetCardDistributedVirtualPortBackingInfo>();
    backing->port = store.make<host::DistributedVirtualSwitchPortConnection>();
    // A pointer is stored, not the text, so `key` has to live until the machine has been made.
    backing->port->portgroupKey = &key;
    card->backing = backing;
    wanted.deviceChange.emplace_back(store.make<host::VirtualDeviceConfigSpec>())->device = card;
    Reference vm = nullptr;
    ASSERT_TRUE(visdkCreateVM(binding, nullptr, wanted, nullptr, nullptr, vm).ok())
        << visdkGetLastSOAPError();
    host::Answer<host::HostObject> config;
    // The reference leads into `config`, which the next call fills anew, so a result must be used
    // before `settings` is called again.
    const auto settings = [&]() -> const std::vector<host::OptionValue*>& {
        EXPECT_TRUE(visdkGetAnyTypeMoRefProp(binding, vm, "config", config).ok());
        return host::as<host::VirtualMachineConfigInfo>(config.get())->extraConfig;
    };
    const std::string text = unpacked(settings());
    EXPECT_NE(text.find("network='lan' portgroup='sales'"), text.npos) << text;

    EXPECT_FALSE(host::isNoted(settings(), host::startsWithComputer));
    // It holds nothing but the note; what isn't set, such as the name, is no part of the change.
    host::VirtualMachineConfigSpec last;
    auto* const note = last.extraConfig.emplace_back(store.make<host::OptionValue>());
    note->key = host::startsWithComputer;
    note->value = store.text("yes");
    EXPECT_TRUE(visdkReconfigVM(binding, vm, last).ok()) << visdkGetLastSOAPError();
    EXPECT_TRUE(host::isNoted(settings(), host::startsWithComputer));
    EXPECT_TRUE(visdkDestroy(binding, vm).ok()) << visdkGetLastSOAPError();
    virNetworkUndefine(lan.get());
}

}  // namespace
}  // namespace zar
