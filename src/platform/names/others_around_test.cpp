/*
 * Tests who counts as able to exchange things in a folder, by its owners and modes and by the
 * members of its group. The first test sets up two nested folders as root, changes them case by
 * case and checks both othersAround and whether LinuxPath then goes through a link in the inner
 * one. The second takes a group with a member from this computer's own files and asks
 * othersMayWrite with made-up facts.
 */
#include "platform/names/others_around.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include "platform/files/folder.h"
#include "platform/names/path_map.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

// Needs no account: chown takes a bare number.
constexpr uid_t anna = 1234;

TEST(OthersAround, areWhoMayExchangeAFolderOrWhatIsAboveIt) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string outer = box.linuxPath("outer"), inner = outer + "/inner";
    std::filesystem::create_directories(inner);
    // The temporary descriptor stays open until othersAround has returned, as it lives to the end
    // of the full expression.
    const auto around = [](const std::string& folder) {
        return othersAround(Descriptor(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)).number());
    };
    // The walk goes up to the root, so a stranger above the box would make mayExchange true in
    // every case.
    if (around(box.folder()).mayExchange()) GTEST_SKIP() << "in a folder of somebody's";
    struct {
        const char* what;
        uid_t outerOwner;
        mode_t outerMode;
        uid_t innerOwner;
        mode_t innerMode;
        bool mayExchange, leads;
    } const cases[] = {
        {"root's", 0, 0755, 0, 0755, false, true},
        {"hers", 0, 0755, anna, 0755, true, false},
        {"root's in hers", anna, 0755, 0, 0755, true, false},
        {"root's in one like /tmp", 0, 01777, 0, 0755, false, true},
        {"one like /tmp", 0, 0755, 0, 01777, true, false},  // links are moved to it
    };
    ASSERT_EQ(symlink("/etc", (inner + "/link").c_str()), 0);
    for (const auto& c : cases) {
        ASSERT_EQ(chown(outer.c_str(), c.outerOwner, 0), 0);
        // By chmod and not when the folder is made, so the umask takes nothing from the mode.
        ASSERT_EQ(chmod(outer.c_str(), c.outerMode), 0);
        ASSERT_EQ(chown(inner.c_str(), c.innerOwner, 0), 0);
        ASSERT_EQ(chmod(inner.c_str(), c.innerMode), 0);
        EXPECT_EQ(around(inner).mayExchange(), c.mayExchange) << c.what;
        // link/hosts leads to /etc/hosts. The link may be followed just where nobody else could
        // have put it there.
        EXPECT_EQ(LinuxPath(inner + "/link/hosts", Folder::Links::trusted).error() == 0, c.leads) << c.what;
    }
}

// A group may have anybody's number: its members count.
TEST(OthersAround, areTheMembersOfAGroup) {
    std::ifstream groups("/etc/group"), users("/etc/passwd");
    std::map<std::string, uid_t> known;
    for (std::string line; std::getline(users, line);) {
        std::istringstream fields(line);
        std::string name, word, number;
        std::getline(std::getline(std::getline(fields, name, ':'), word, ':'), number, ':');
        known[name] = static_cast<uid_t>(std::stoul(number));
    }
    for (std::string line; std::getline(groups, line);) {
        std::istringstream fields(line);
        std::string name, word, number, member;
        std::getline(std::getline(std::getline(fields, name, ':'), word, ':'), number, ':');
        std::getline(fields, member, ',');
        const auto user = known.find(member);
        // It takes a member with a known number who is a stranger: neither root nor the test's own
        // user. Group 0 is out because othersMayWrite doesn't count its right to write.
        if (user == known.end() || user->second == 0 || user->second == geteuid() || number == "0") continue;
        struct stat facts {};
        facts.st_mode = S_IFDIR | 0775;
        // The owner gets the group's number, which without members would pass for a group of his
        // own. So the answer hangs on the member.
        facts.st_uid = facts.st_gid = static_cast<gid_t>(std::stoul(number));
        if (facts.st_uid == user->second) continue;
        // With -1 no access list is found, and 0775 gives others no right to write: the group
        // alone decides.
        EXPECT_TRUE(othersMayWrite(-1, facts)) << line;
        return;
    }
    GTEST_SKIP() << "no group here has a member";
}

}  // namespace
}  // namespace zar
