/*
 * Tries the return of files and accounts on small trees inside a TestMachine: "back" holds what
 * was restored, the folders beside it are the system of now, and "before" receives what was
 * replaced. The first tests go through FilesBack, the later ones mostly through bringAccountsBack,
 * with whole account files compared as text. Tests that give files away or need folders of root's
 * are skipped for other users.
 */
#include "platform/files/files_back.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/names/fences.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(FilesBack, replaceWhatDiffersAndKeepWhatWas) {
    TestMachine machine;
    // "back/etc/folder" is a file, while "etc/folder" is a directory now: the case in which a
    // whole directory has to make way.
    for (const char* name : {"back/etc/app/conf", "back/etc/app/new", "back/etc/passwd", "back/etc/folder"})
        machine.write(name, "then");
    // The other length matters: files written at nearly the same moment could otherwise pass as
    // equal by size and time.
    for (const char* name : {"etc/app/conf", "etc/app/later", "etc/passwd", "etc/folder/file"})
        machine.write(name, "now, longer");
    // Backups go on where they are, also when the files of an earlier day lack some that tell them.
    machine.write("back/etc/store/catalogue.db", "then");
    for (const char* name : {"etc/store/catalogue.db", "etc/store/key"}) machine.write(name, "now, longer");
    FilesBack back{u"C:\\back", u"C:\\", u"C:\\before", {u"etc\\passwd"}};
    // A folder that stays because of its backups adds a line to `problems` but is no error, so the
    // answer is still 0.
    EXPECT_EQ(back.bring(u"etc"), 0u) << back.problems;
    // "app/conf", "app/new" and "folder". The excepted "passwd" and all of "store" don't count.
    EXPECT_EQ(back.replaced, 3u);
    const struct {
        const char *name, *content;
    } files[] = {{"etc/app/conf", "then"},
                 {"etc/app/new", "then"},
                 {"etc/app/later", "now, longer"},
                 {"etc/passwd", "now, longer"},
                 {"etc/folder", "then"},
                 {"etc/store/catalogue.db", "now, longer"},
                 {"before/etc/app/conf", "now, longer"},
                 {"before/etc/folder/file", "now, longer"}};
    for (const auto& file : files) EXPECT_EQ(machine.read(file.name), file.content) << file.name;
    // Nothing was there before it, so there was nothing to keep.
    EXPECT_FALSE(machine.exists("before/etc/app/new"));

    // Names that Windows paths write in another way.
    machine.write("back/srv/a \"b\"?/file", "then");
    // Names are relative to both roots, so the three units of drive, colon and backslash are cut
    // off.
    EXPECT_EQ(back.bring(windowsPathOf(machine.linuxPath("srv/a \"b\"?")).substr(3)), 0u) << back.problems;
    EXPECT_EQ(machine.read("srv/a \"b\"?/file"), "then");
}

TEST(FilesBack, goNowhereThroughLinksOfOthers) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make links of others";
    TestMachine machine;
    for (const char* name : {"back/srv/shop/file", "secret/file", "srv/other"}) machine.write(name, "then");
    ASSERT_EQ(symlink("../secret", machine.linuxPath("srv/shop").c_str()), 0);
    // The link belongs to an account other than root, which could point it anywhere.
    ASSERT_EQ(lchown(machine.linuxPath("srv/shop").c_str(), 12345, 12345), 0);
    machine.write("secret/file", "now, longer");
    FilesBack back{u"C:\\back", u"C:\\", u"C:\\before"};
    // Here the link is a folder on the way to the file, and the call must refuse to pass it. The
    // restored file stays in "back" for the next call.
    EXPECT_EQ(back.bring(u"srv\\shop\\file"), ERROR_UNTRUSTED_MOUNT_POINT);
    // Now the link itself is in the way of a restored folder. It is kept below "before" and
    // removed, and a real folder takes its place, so "secret/file" stays untouched.
    EXPECT_EQ(back.bring(u"srv"), 0u) << back.problems;
    EXPECT_EQ(machine.read("secret/file"), "now, longer");
    EXPECT_EQ(machine.read("srv/shop/file"), "then");
}

TEST(FilesBack, belongToTheSamePeople) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    TestMachine machine;
    machine.write("back/etc/passwd", "anna:x:1000:1000::/:/bin/sh\nberta:x:1001:1001::/:/bin/sh\n");
    machine.write("back/etc/group", "anna:x:1000:\nberta:x:1001:\n");
    // The two have swapped numbers: anna had 1000 then and has 1001 now. A file that belonged to
    // 1000 must therefore arrive with 1001.
    machine.write("etc/passwd", "berta:x:1000:1000::/:/bin/sh\nanna:x:1001:1001::/:/bin/sh\n");
    machine.write("etc/group", "berta:x:1000:\nanna:x:1001:\n");
    machine.write("back/srv/hers/file", "then");
    for (const char* name : {"back/srv/hers", "back/srv/hers/file"})
        ASSERT_EQ(chown(machine.linuxPath(name).c_str(), 1000, 1000), 0);
    // The second round finds the file gone from "back" but the folder still there with 1000. It
    // must become 1001 again, and the file already in place must not be translated back to 1000.
    for (int times = 0; times < 2; ++times) {
        FilesBack back{u"C:\\back", u"C:\\", u"C:\\before"};
        EXPECT_EQ(back.bring(u"srv"), 0u) << back.problems;
        for (const char* name : {"srv/hers", "srv/hers/file"}) {
            struct stat facts;
            ASSERT_EQ(stat(machine.linuxPath(name).c_str(), &facts), 0) << name;
            EXPECT_EQ(facts.st_uid, 1001u) << name;
            EXPECT_EQ(facts.st_gid, 1001u) << name;
        }
    }
}

TEST(AccountsBack, keepNumbersThatOwnFilesHere) {
    TestMachine machine;
    // The numbers collide on purpose: berta's 1000 of today was anna's then, and shop's 108 of
    // today was old's.
    machine.write("back/etc/passwd",
                  "root:x:0:0::/root:/bin/zsh\n"
                  "anna:x:1000:1000::/home/anna:/bin/zsh\n"
                  "berta:x:1001:1001::/home/berta:/bin/sh\n"
                  "shop:x:107:112::/srv/shop:/bin/false\n"
                  "old:x:108:112::/:/bin/false\n");
    machine.write("back/etc/group",
                  "root:x:0:\nanna:x:1000:\nberta:x:1001:\nsudo:x:27:anna\nshop:x:112:berta\n");
    machine.write("back/etc/shadow",
                  "root:then:1::::::\nanna:secret:1::::::\nberta:secret:1::::::\nshop:*:1::::::\n");
    machine.write("etc/passwd",
                  "root:x:0:0::/root:/bin/bash\n"
                  "berta:x:1000:1000::/home/berta:/bin/bash\n"
                  "shop:x:108:113::/srv/shop:/bin/false\n"
                  "carla:x:1002:1002::/home/carla:/bin/sh\n"
                  "+nis\n");
    machine.write("etc/group", "root:x:0:\nberta:x:1000:\nsudo:x:27:carla\nshop:x:113:\n");
    machine.write("etc/shadow", "root:now:1::::::\nberta:!:1::::::\nshop:*:2::::::\ncarla:!:1::::::\n");
    std::string said;
    ASSERT_EQ(bringAccountsBack(u"C:\\back\\etc", u"C:\\etc", said), 0u);
    // Those who are here keep number and place in the file: berta stays 1000 but gets her shell
    // back. Anna finds 1000 taken and gets 1001; old finds 108 taken and gets 999, with group 113,
    // because shop's group 112 is 113 here. Carla, unknown to the backup, stays, and so does the
    // line "+nis"; newcomers follow at the end.
    EXPECT_EQ(machine.read("etc/passwd"),
              "root:x:0:0::/root:/bin/zsh\n"
              "berta:x:1000:1000::/home/berta:/bin/sh\n"
              "shop:x:108:113::/srv/shop:/bin/false\n"
              "carla:x:1002:1002::/home/carla:/bin/sh\n"
              "+nis\n"
              "anna:x:1001:1001::/home/anna:/bin/zsh\n"
              "old:x:999:113::/:/bin/false\n");
    // Memberships are joined: sudo keeps carla, who came later, and gets anna back; shop gets
    // berta. Anna's own group moves to 1001 along with her.
    EXPECT_EQ(machine.read("etc/group"),
              "root:x:0:\nberta:x:1000:\nsudo:x:27:carla,anna\nshop:x:113:berta\nanna:x:1001:\n");
    // Root and berta have their old passwords again. The line of shop, whose password field is the
    // same in both, stays as it is now, with its 2.
    EXPECT_EQ(
        machine.read("etc/shadow"),
        "root:then:1::::::\nberta:secret:1::::::\nshop:*:2::::::\ncarla:!:1::::::\nanna:secret:1::::::\n");
    EXPECT_NE(said.find("user anna has the number 1001, not 1000 as before"), said.npos) << said;
}

// Whatever of them was lost, or has become everybody's.
TEST(AccountsBack, areWholeOnTheSameSystem) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    // For each file: its text in the backup, its text now, what must come of the two, and the mode
    // and group it must end with. Shop was given a shell, a password and groups since, all of
    // which must go; anna came later and keeps everything, her place in sudo included.
    const struct {
        const char *name, *then, *now, *is;
        unsigned mode;
        gid_t group;
    } files[] = {
        {"passwd", "root:x:0:0::/root:/bin/sh\nshop:x:107:42::/srv:/bin/false\n",
         "root:x:0:0::/root:/bin/sh\nshop:x:107:42::/srv:/bin/sh\nanna:x:1000:1000::/home/anna:/bin/sh\n",
         "root:x:0:0::/root:/bin/sh\nshop:x:107:42::/srv:/bin/false\nanna:x:1000:1000::/home/anna:/bin/sh\n",
         0644, 0},
        {"group", "root:x:0:\nshadow:x:42:\nsudo:x:27:\n",
         "root:x:0:\nshadow:x:42:shop\nsudo:x:27:shop,anna\nanna:x:1000:\n",
         "root:x:0:\nshadow:x:42:\nsudo:x:27:anna\nanna:x:1000:\n", 0644, 0},
        {"shadow", "root:secret:1::::::\nshop:*:1::::::\n",
         "root:other:1::::::\nshop:word:1::::::\nanna:hers:1::::::\n",
         "root:secret:1::::::\nshop:*:1::::::\nanna:hers:1::::::\n", 0640, 42},
    };
    // Nothing is missing in the first round, then each file in turn, then all three at once.
    for (const std::string lost : {"", "passwd", "group", "shadow", "all"}) {
        TestMachine machine;
        for (const auto& file : files) {
            const std::string then = std::string("back/etc/") + file.name,
                              now = std::string("etc/") + file.name;
            machine.write(then, file.then);
            ASSERT_EQ(chown(machine.linuxPath(then).c_str(), 0, file.group), 0);
            ASSERT_EQ(chmod(machine.linuxPath(then).c_str(), file.mode), 0);
            if (lost == file.name || lost == "all") continue;
            machine.write(now, file.now);
            // Everybody may write to the present files, so the right mode has to come from the
            // backup and not from them.
            ASSERT_EQ(chmod(machine.linuxPath(now).c_str(), 0777), 0);
        }
        std::string said;
        ASSERT_EQ(bringAccountsBack(u"C:\\back\\etc", u"C:\\etc", said), 0u) << lost;
        // All numbers are the same in both systems, so there is nobody to name.
        EXPECT_EQ(said, "") << lost;
        for (const auto& file : files) {
            const std::string now = std::string("etc/") + file.name;
            struct stat facts;
            ASSERT_EQ(stat(machine.linuxPath(now).c_str(), &facts), 0) << lost;
            EXPECT_EQ(facts.st_mode & 07777, file.mode) << lost << now;
            EXPECT_EQ(facts.st_gid, file.group) << lost << now;
            const bool isLost = lost == file.name || lost == "all";
            // A lost file returns exactly as the backup has it; one that is there is merged.
            EXPECT_EQ(machine.read(now), isLost ? file.then : file.is) << lost;
        }
    }
}

TEST(AccountsBack, lieWhereNobodyElseCanExchangeThem) {
    if (geteuid() != 0) GTEST_SKIP() << "needs a folder of root's";
    TestMachine machine;
    for (const char* name : {"back/etc/passwd", "back/etc/group", "back/etc/apt/sources"})
        machine.write(name, "root:x:0:0::/root:/bin/sh\n");
    machine.write("etc/apt/sources", "other\n");
    const std::string etc = machine.linuxPath("etc");
    // Asks the disk at each call, as the test opens the folder twice and expects it closed after
    // each return.
    const auto isOpen = [&] {
        return (std::filesystem::status(etc).permissions() & std::filesystem::perms::others_write) !=
               std::filesystem::perms::none;
    };
    std::string said;
    ASSERT_EQ(chmod(etc.c_str(), 0777), 0);
    EXPECT_EQ(bringAccountsBack(u"C:\\back\\etc", u"C:\\etc", said), 0u);
    EXPECT_FALSE(isOpen());
    EXPECT_NE(said.find("open to everybody"), said.npos) << said;
    // Opened again, because the accounts' return has just closed it. This time only "etc\apt"
    // comes back, and "etc" must be closed as a folder above it.
    ASSERT_EQ(chmod(etc.c_str(), 0777), 0);
    FilesBack back{u"C:\\back", u"C:\\", u"C:\\before"};
    EXPECT_EQ(back.bring(u"etc\\apt"), 0u) << back.problems;
    EXPECT_FALSE(isOpen());
}

TEST(AccountsBack, comeWithTheirPasswordsOrNotAtAll) {
    TestMachine machine;
    const std::string now = "root:x:0:0::/root:/bin/sh\n";
    machine.write("back/etc/passwd", now + "anna:x:1000:1000::/home/anna:/bin/sh\n");
    machine.write("etc/passwd", now);
    for (const char* name : {"back/etc/group", "etc/group"}) machine.write(name, "root:x:0:\n");
    // A directory in the file's place makes reading fail for root as well, which taking away
    // permissions would not.
    std::filesystem::create_directory(machine.linuxPath("back/etc/shadow"));  // can't be read
    std::string said;
    EXPECT_NE(bringAccountsBack(u"C:\\back\\etc", u"C:\\etc", said), 0u);
    // Anna must not appear without her password: when one of the files can't be read, the present
    // "passwd" stays as it was.
    EXPECT_EQ(machine.read("etc/passwd"), now);
}

}  // namespace
}  // namespace zar
