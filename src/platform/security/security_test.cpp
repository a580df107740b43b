#include "platform/security/security.h"

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "platform/files/directory_reader.h"
#include "platform/files/open_file.h"
#include "platform/security/access_list.h"
#include "platform/security/account_names.h"
#include "platform/security/changed_security.h"
#include "platform/security/posix_dacl.h"
#include "platform/security/security_text.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr DWORD withoutSacl = 7;

std::vector<BYTE> securityAt(const std::u16string& name, DWORD parts = withoutSacl) {
    DWORD needed = 0;
    EXPECT_FALSE(GetFileSecurityW(name.c_str(), parts, {}, &needed));
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    std::vector<BYTE> descriptor(needed);
    EXPECT_TRUE(GetFileSecurityW(name.c_str(), parts, descriptor, &needed));
    EXPECT_TRUE(IsValidSecurityDescriptor(descriptor));
    EXPECT_EQ(GetSecurityDescriptorLength(descriptor), descriptor.size());
    return descriptor;
}

PosixFacts factsAt(const TestMachine& box, const char* name) {
    struct stat facts = {};
    EXPECT_EQ(lstat(box.linuxPath(name).c_str(), &facts), 0);
    return {facts.st_uid, facts.st_gid, facts.st_mode};
}

PosixAcl aclAt(const TestMachine& box, const char* name, AclUse use) {
    PosixAcl acl;
    const std::string path = box.linuxPath(name);
    EXPECT_EQ(readAcl(ObjectRef(path.c_str()), use, acl), 0);
    return acl;
}

bool hasAttributes(const TestMachine& box, const char* name) {
    return llistxattr(box.linuxPath(name).c_str(), nullptr, 0) > 0;
}

// S-1-5-21-...: an account of some Windows machine.
const Sid foreigner(5, {21, 1, 2, 3, 1001}), groupOfForeigner(5, {21, 1, 2, 3, 513});

std::vector<BYTE> fromWindows(std::vector<AccessEntry> list, const Sid& owner = foreigner) {
    const std::vector<BYTE> dacl = makeAccessList(list);
    return makeSecurityDescriptor({owner, groupOfForeigner, dacl, {}, SE_DACL_PROTECTED});
}

TEST(Security, carriesOwnerModeAndListsExactly) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    using E = PosixAclEntry;
    const PosixAcl list = {{E::owner, 6, 0},       {E::user, 7, 0}, {E::user, 4, 1234}, {E::group, 5, 0},
                           {E::namedGroup, 0, 77}, {E::mask, 5, 0}, {E::other, 1, 0}};
    struct {
        const char* what;
        mode_t mode;
        bool directory;
        PosixAcl access, inherited;
    } const cases[] = {
        {"plain", 0644, false, {}, {}},        {"nothing allowed", 0000, false, {}, {}},
        {"set-id bits", 06751, false, {}, {}}, {"sticky directory", 01777, true, {}, {}},
        {"list", 0651, false, list, {}},       {"list handed down", 02755, true, {}, list},
        {"both", 03651, true, list, list},
    };
    for (const auto& row : cases) {
        TestMachine box;
        for (const char* name : {"old", "before", "new"}) {
            if (row.directory) {
                ASSERT_EQ(mkdir(box.linuxPath(name).c_str(), 0700), 0);
            } else {
                box.write(name, "");
            }
        }
        const std::string path = box.linuxPath("old");
        ASSERT_EQ(chown(path.c_str(), 1234, 4321), 0);
        const Descriptor opened(::open(path.c_str(), O_PATH | O_CLOEXEC));
        ASSERT_EQ(writeAcl(ObjectRef(opened.number(), true), AclUse::access, row.access), 0);
        ASSERT_EQ(writeAcl(ObjectRef(opened.number(), true), AclUse::inherited, row.inherited), 0);
        ASSERT_EQ(chmod(path.c_str(), row.mode), 0);

        const std::vector<BYTE> descriptor = securityAt(u"C:\\old");
        for (const char16_t* name : {u"C:\\before", u"C:\\new"})  // the second goes the short way
            ASSERT_TRUE(SetFileSecurityW(name, withoutSacl, descriptor)) << row.what << GetLastError();
        EXPECT_EQ(factsAt(box, "new"), factsAt(box, "old")) << row.what;
        EXPECT_EQ(aclAt(box, "new", AclUse::access), aclAt(box, "old", AclUse::access)) << row.what;
        EXPECT_EQ(aclAt(box, "new", AclUse::inherited), aclAt(box, "old", AclUse::inherited)) << row.what;
        EXPECT_EQ(securityAt(u"C:\\new"), descriptor) << row.what;
        EXPECT_EQ(getxattr(box.linuxPath("new").c_str(), "user.zar.security", nullptr, 0), -1) << row.what;

        DirectoryEntry entry;
        ASSERT_EQ(readEntry(u"C:\\old", entry), 0u);
        EXPECT_EQ(entry.plain, row.access.empty() && row.inherited.empty()) << row.what;
        EXPECT_EQ(securityOf(entry.posix) == descriptor, entry.plain) << row.what;
    }
}

TEST(Security, aChangeOfOwnerLeavesCapabilities) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    TestMachine box;
    box.write("program", "");
    const std::string path = box.linuxPath("program");
    const unsigned char raw[20] = {1, 0, 0, 2, 0, 0x20};  // revision 2, permitted: raw sockets
    ASSERT_EQ(setxattr(path.c_str(), "security.capability", raw, sizeof raw, 0), 0);
    const auto descriptor = makeSecurityDescriptor({sidOfUser(1234), {}, {}, {}, 0});
    ASSERT_TRUE(SetFileSecurityW(u"C:\\program", OWNER_SECURITY_INFORMATION, descriptor));
    EXPECT_EQ(factsAt(box, "program").owner, 1234u);
    EXPECT_EQ(getxattr(path.c_str(), "security.capability", nullptr, 0), 20);
}

TEST(Security, partsComeAndGoOneByOne) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    TestMachine box;
    box.write("old", "");
    box.write("new", "");
    ASSERT_EQ(chown(box.linuxPath("old").c_str(), 11, 22), 0);
    ASSERT_EQ(chmod(box.linuxPath("old").c_str(), 0604), 0);
    for (const DWORD part : {OWNER_SECURITY_INFORMATION, GROUP_SECURITY_INFORMATION,
                             DACL_SECURITY_INFORMATION, SACL_SECURITY_INFORMATION}) {
        const std::vector<BYTE> descriptor = securityAt(u"C:\\old", part);
        Sid owner;
        ASSERT_TRUE(GetSecurityDescriptorOwner(descriptor, &owner));
        EXPECT_EQ(owner.valid(), part == OWNER_SECURITY_INFORMATION);
        ASSERT_TRUE(SetFileSecurityW(u"C:\\new", part, descriptor)) << part;
    }
    EXPECT_EQ(factsAt(box, "new"), factsAt(box, "old"));
    EXPECT_EQ(securityAt(u"C:\\new"), securityAt(u"C:\\old"));
    EXPECT_FALSE(hasAttributes(box, "new"));
}

TEST(Security, keepsWhatWindowsSaidWhileNobodyChangesIt) {
    TestMachine box;
    box.write("f", "x");
    const std::vector<BYTE> plain = securityAt(u"C:\\f");
    const std::vector<BYTE> given = fromWindows({{AccessEntry::allow, 0, 0x1F01FF, foreigner, {}},
                                                 {AccessEntry::allow, 0, 0x1200A9, Sid(5, {32, 545}), {}}});
    ASSERT_TRUE(SetFileSecurityW(u"C:\\f", withoutSacl, given));
    const PosixFacts facts = factsAt(box, "f");
    const std::vector<BYTE> kept = withOtherSids(given, [&](const Sid& sid) {  // whose it is here
        return sid == foreigner          ? sidOfUser(facts.owner)
               : sid == groupOfForeigner ? sidOfGroup(facts.group)
                                         : sid;
    });
    EXPECT_EQ(securityAt(u"C:\\f"), kept);
    EXPECT_EQ(securityAt(u"C:\\f", 15), kept);
    EXPECT_EQ(facts.mode & 07777, 0644u);  // documents do not become programs
    ASSERT_EQ(chmod(box.linuxPath("f").c_str(), 0600), 0);
    EXPECT_NE(securityAt(u"C:\\f"), kept);
    ASSERT_TRUE(SetFileSecurityW(u"C:\\f", withoutSacl, plain));
    EXPECT_EQ(securityAt(u"C:\\f"), plain);
    EXPECT_FALSE(hasAttributes(box, "f"));
}

// As whoever may write to the file stores it.
std::vector<BYTE> recordOf(const PosixFacts& facts, std::vector<BYTE> claim) {
    std::uint64_t noLists = 0xCBF29CE484222325;
    for (int list = 0; list < 2; ++list) noLists *= 0x100000001B3;
    std::vector<BYTE> record;
    const auto append = [&](std::uint64_t value, int size) {
        for (int i = 0; i < size; ++i) record.push_back(static_cast<BYTE>(value >> 8 * i));
    };
    append(facts.owner, 4);
    append(facts.group, 4);
    append(facts.mode & 07777, 4);
    append(noLists, 8);
    record.insert(record.end(), claim.begin(), claim.end());
    return record;
}

TEST(Security, aStoredDescriptorIsNoProof) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    const std::vector<BYTE> ofRoot = securityOf({0, 0, S_IFREG | 04755});
    SecurityBytes list;
    BOOL present = FALSE;
    ASSERT_TRUE(GetSecurityDescriptorDacl(ofRoot, &present, &list));
    const auto claim = [&](const Sid& owner, const Sid& group) {
        return makeSecurityDescriptor({owner, group, list, {}, 0});
    };
    const struct {
        const char* what;
        mode_t mode;
        std::vector<BYTE> claimed;
        bool isUnknown;
    } cases[] = {
        {"root", 0755, ofRoot, false},
        {"an administrator", 04755, claim(administrators(), sidOfGroup(1234)), false},
        {"nobody here", 04755, claim(foreigner, sidOfGroup(1234)), true},
        {"nobody", 04755, claim({}, {}), true},
        {"who never has a file", 04755, claim(sidOfUser(0xFFFFFFFF), sidOfGroup(1234)), true},
    };
    for (const auto& row : cases) {
        TestMachine box;
        box.write("hers", "");
        const std::string path = box.linuxPath("hers");
        ASSERT_EQ(chown(path.c_str(), 1234, 1234), 0);
        ASSERT_EQ(chmod(path.c_str(), row.mode), 0);
        const PosixFacts facts = factsAt(box, "hers");
        const std::vector<BYTE> record = recordOf(facts, row.claimed);
        ASSERT_EQ(setxattr(path.c_str(), "user.zar.security", record.data(), record.size(), 0), 0);
        EXPECT_EQ(securityAt(u"C:\\hers"), securityOf(facts)) << row.what;

        // Backups may hold what earlier versions have believed.
        if (!row.isUnknown) continue;
        box.write("back", "");
        ASSERT_TRUE(SetFileSecurityW(u"C:\\back", withoutSacl, row.claimed)) << row.what;
        EXPECT_EQ(factsAt(box, "back").mode & 07777, 0755u) << row.what;
    }
}

// A file would belong to root as soon as root has restored it.
TEST(Security, aFileWithAnUnknownOwnerStaysWhoseItIs) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    const std::vector<AccessEntry> entries = {{AccessEntry::allow, 0, 0x1F01FF, foreigner, {}},
                                              {AccessEntry::allow, 0, 0x1200A9, everyone(), {}}};
    const std::vector<BYTE> list = makeAccessList(entries);
    const struct {
        const char* what;
        Sid owner, group;
    } cases[] = {
        {"of Windows", foreigner, groupOfForeigner},
        {"the same twice", foreigner, foreigner},
        {"no owner", {}, sidOfGroup(1234)},
        {"no group", sidOfUser(1234), {}},
        {"neither", {}, {}},
    };
    for (const auto& row : cases)
        for (const mode_t mode : {0644u, 0755u, 0700u}) {
            TestMachine box;
            box.write("hers", "");
            box.write("back", "");
            const std::string path = box.linuxPath("hers");
            ASSERT_EQ(chown(path.c_str(), 1234, 1234), 0);
            ASSERT_EQ(chmod(path.c_str(), mode), 0);
            const PosixFacts facts = factsAt(box, "hers");
            const std::vector<BYTE> record =
                recordOf(facts, makeSecurityDescriptor({row.owner, row.group, list, {}, 0}));
            ASSERT_EQ(setxattr(path.c_str(), "user.zar.security", record.data(), record.size(), 0), 0);
            ASSERT_TRUE(SetFileSecurityW(u"C:\\back", withoutSacl, securityAt(u"C:\\hers")));
            const PosixFacts back = factsAt(box, "back");
            EXPECT_EQ(back.owner, 1234u) << row.what << ' ' << std::oct << mode;
            EXPECT_EQ(back.group, 1234u) << row.what << ' ' << std::oct << mode;
        }
}

TEST(Security, aWindowsListOpensNothingThatItCloses) {
    const Sid me = sidOfUser(geteuid());
    struct {
        const char* what;
        std::vector<AccessEntry> list;
        std::uint32_t file, directory;
    } const cases[] = {
        {"nobody", {}, 0000, 0000},
        {"everyone may read", {{0, 0, 0x1200A9, everyone(), {}}}, 0444, 0555},
        {"everyone may do all", {{0, 0, GENERIC_ALL, everyone(), {}}}, 0666, 0777},
        {"only the owner", {{0, 0, 0x1F01FF, me, {}}}, 0600, 0700},
        {"denied before allowed", {{1, 0, 2, everyone(), {}}, {0, 0, 0x1F01FF, everyone(), {}}}, 0444, 0555},
        {"only for what comes later",
         {{0, AccessEntry::forChildrenOnly, 0x1F01FF, everyone(), {}}},
         0000,
         0000},
    };
    for (const auto& row : cases) {
        TestMachine box;
        box.write("f", "");
        box.write("d/f", "");
        const std::vector<BYTE> given = fromWindows(row.list);
        ASSERT_TRUE(SetFileSecurityW(u"C:\\f", DACL_SECURITY_INFORMATION, given)) << row.what;
        ASSERT_TRUE(SetFileSecurityW(u"C:\\d", DACL_SECURITY_INFORMATION, given)) << row.what;
        EXPECT_EQ(factsAt(box, "f").mode & 07777, row.file) << row.what;
        EXPECT_EQ(factsAt(box, "d").mode & 07777, row.directory) << row.what;
        chmod(box.linuxPath("d").c_str(), 0700);  // or nobody but root could remove it
    }
}

TEST(Security, aNewDirectoryIsNeverOpenerThanItsDescriptor) {
    TestMachine box;
    const std::vector<BYTE> given = fromWindows({{0, 0, 0x1F01FF, administrators(), {}}}, administrators());
    const SECURITY_ATTRIBUTES security{given, FALSE};
    const bool made = CreateDirectoryW(u"C:\\secure", &security);
    if (geteuid() == 0) {
        ASSERT_TRUE(made) << GetLastError();
        EXPECT_EQ(factsAt(box, "secure").mode & 0777, 0700u);
    } else {
        EXPECT_FALSE(made);
        EXPECT_FALSE(box.exists("secure"));
    }
}

TEST(Security, grantsOneAccountAccessAndTakesItBack) {
    if (geteuid() != 0) GTEST_SKIP() << "needs a second account";
    TestMachine box;
    box.write("f", "");
    ASSERT_EQ(chmod(box.linuxPath("f").c_str(), 0640), 0);
    const std::vector<BYTE> before = securityAt(u"C:\\f", DACL_SECURITY_INFORMATION);
    EXPLICIT_ACCESS_W access;
    BuildExplicitAccessWithNameW(&access, u"nobody", 0xFFFF, SET_ACCESS, 0);
    ASSERT_TRUE(access.sid.valid());
    std::vector<BYTE> list;
    ASSERT_EQ(SetEntriesInAclW({&access, 1}, {}, &list), ERROR_SUCCESS);
    ASSERT_TRUE(
        SetFileSecurityW(u"C:\\f", DACL_SECURITY_INFORMATION, makeSecurityDescriptor({{}, {}, list, {}, 0})));
    EXPECT_EQ(aclAt(box, "f", AclUse::access).size(), 5u);
    ASSERT_TRUE(SetFileSecurityW(u"C:\\f", DACL_SECURITY_INFORMATION, before));
    EXPECT_EQ(securityAt(u"C:\\f", DACL_SECURITY_INFORMATION), before);
    EXPECT_FALSE(hasAttributes(box, "f"));

    BuildExplicitAccessWithNameW(&access, u"nobody-of-that-name", 1, SET_ACCESS, 0);
    EXPECT_EQ(SetEntriesInAclW({&access, 1}, {}, &list), ERROR_NONE_MAPPED);
}

TEST(Security, aUserWithoutPrivilegesCannotGiveFilesAway) {
    if (geteuid() != 0) GTEST_SKIP() << "needs a second account";
    TestMachine box;
    chmod(box.folder().c_str(), 0755);
    chmod(box.linuxPath("").c_str(), 0777);
    const int error = asNobody([] {
        if (!writePath(u"C:\\mine", "x")) return 1;
        const auto descriptor = makeSecurityDescriptor({sidOfUser(0), {}, {}, {}, 0});
        return SetFileSecurityW(u"C:\\mine", OWNER_SECURITY_INFORMATION, descriptor) ? 0
               : GetLastError() == ERROR_PRIVILEGE_NOT_HELD                          ? 2
                                                                                     : 3;
    });
    EXPECT_EQ(error, 2);
}

TEST(Security, accountsAreFoundByTheirNames) {
    if (geteuid() != 0) GTEST_SKIP() << "others keep their number, and give nothing away";
    const auto daemon = userNamed("daemon"), games = userNamed("games");
    const auto group = groupNamed("daemon");
    if (!daemon || !games || !group) GTEST_SKIP() << "needs accounts that most systems have";
    const auto with = [](std::vector<BYTE> descriptor, const std::vector<BYTE>& names) {
        descriptor.insert(descriptor.end(), names.begin(), names.end());
        return descriptor;
    };
    // Another computer: the same names with other numbers.
    const auto fromThere = [&](std::vector<BYTE> descriptor, std::string_view owner,
                               std::uint32_t user = 4711) {
        std::vector<BYTE> names = {'N', 'A', 'M', 'E'};
        const auto add = [&](BYTE kind, std::uint32_t number, std::string_view name) {
            names.push_back(kind);
            for (int shift = 0; shift < 32; shift += 8) names.push_back(static_cast<BYTE>(number >> shift));
            names.push_back(static_cast<BYTE>(name.size()));
            names.insert(names.end(), name.begin(), name.end());
        };
        add(1, user, owner);
        add(2, 4711, "daemon");
        return with(std::move(descriptor), names);
    };
    const std::vector<BYTE> there = securityOf({4711, 4711, S_IFREG | 04640});
    const auto elsewhere = [](const std::vector<BYTE>& bytes) {
        return withAccountsHere(bytes, People(), false);
    };
    AccountsHere here = elsewhere(fromThere(there, "games"));
    EXPECT_EQ(here.descriptor, securityOf({*games, *group, S_IFREG | 04640}));
    EXPECT_TRUE(here.told.empty());
    here = elsewhere(fromThere(there, "who-has-no-account"));
    EXPECT_EQ(here.descriptor, securityOf({0, *group, S_IFREG | 0640}));
    ASSERT_EQ(here.told.size(), 1u);
    EXPECT_EQ(here.told[0], std::pair(AccountsHere::Why::isRootsNow, std::string("who-has-no-account")));
    here = elsewhere(fromThere(there, "root"));  // by a file that its owner has written
    EXPECT_EQ(here.descriptor, securityOf({0, *group, S_IFREG | 0640}));
    EXPECT_TRUE(here.isMissing);
    // Where it comes from the number stays.
    here = withAccountsHere(fromThere(there, "who-has-no-account"), People(), true);
    EXPECT_EQ(here.descriptor, securityOf({4711, *group, S_IFREG | 04640}));
    // But it is somebody else's by now.
    here = withAccountsHere(fromThere(securityOf({*daemon, 4711, S_IFREG | 0600}), "who-has-left", *daemon),
                            People(), true);
    EXPECT_EQ(here.descriptor, securityOf({0, *group, S_IFREG | 0600}));

    // Here all stays as it is, with names and without.
    const std::vector<BYTE> own = securityOf({*daemon, *group, S_IFREG | 0640});
    const std::vector<BYTE> names = namesOfAccounts(own, {}, 0);
    EXPECT_FALSE(names.empty());
    EXPECT_TRUE(namesOfAccounts(securityOf({0, 0, S_IFREG | 0640}), {}, 0).empty());
    EXPECT_EQ(elsewhere(with(own, names)).descriptor, own);
    // As far as it can be read.
    for (std::size_t size = 0; size < names.size(); ++size)
        EXPECT_EQ(
            withAccountsHere(with(own, {names.begin(), names.begin() + static_cast<std::ptrdiff_t>(size)}),
                             People(), true)
                .descriptor,
            own);
}

TEST(Security, numbersMeanThePeopleOfTheirTree) {
    if (geteuid() != 0) GTEST_SKIP() << "only root's folders tell whose they are";
    TestMachine box;
    const std::string accounts = "root:x:0:0::/:/bin/sh\nguest:x:23451:1::/:/bin/sh\n";
    for (const char* name : {"ct/etc/passwd", "open/etc/passwd", "led/passwd", "service/etc/passwd"})
        box.write(name, accounts);
    box.write("mail/etc/passwd", "guest:x:23451:1::/:/bin/sh\n");
    for (const char* name : {"ct/home/guest/f", "open/home/f", "led/home/f", "web/home/f", "own/f",
                             "service/data/f", "mail/data/f"})
        box.write(name, "");
    ASSERT_EQ(chmod(box.linuxPath("open").c_str(), 0777), 0);
    ASSERT_EQ(chown(box.linuxPath("service/etc").c_str(), 23451, 1), 0);
    ASSERT_EQ(symlink("passwd", box.linuxPath("led/etc").c_str()), 0);
    const OtherPeople web(box.linuxPath("web"), People("computer 7\nuser 23451 of the web\n"));
    const struct {
        const char16_t* folder;
        const char* name;
        std::size_t below;
        std::uint32_t computer;
    } cases[] = {
        {u"C:\\ct\\home\\guest\\", "guest", 2, People().computer()},
        {u"C:\\open\\home\\", "", 0, People().computer()},  // anybody could have put them there
        {u"C:\\led\\home\\", "", 0, People().computer()},
        {u"C:\\service\\data\\", "", 0, People().computer()},  // its account could have
        {u"C:\\mail\\data\\", "", 0, People().computer()},     // of whom it knows
        {u"C:\\web\\home\\", "of the web", 1, 7},
        {u"C:\\own\\", "", 0, People().computer()},
    };
    for (const auto& row : cases) {
        const PeopleThere there = peopleOf(row.folder);
        EXPECT_EQ(there.people.nameOf(AccountKind::user, 23451), row.name) << toUtf8(row.folder);
        EXPECT_EQ(there.below, row.below) << toUtf8(row.folder);
        EXPECT_EQ(there.computer, row.computer) << toUtf8(row.folder);
    }
    const People known(People("computer 7\nuser 23451 of the web\ngroup 5 staff\n").text());
    EXPECT_EQ(known.numberOf(AccountKind::group, "staff"), 5u);
    EXPECT_EQ(known.computer(), 7u);
}

TEST(Security, aFolderGivesWhatBothGive) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    using E = PosixAclEntry;
    const PosixAcl hers = {
        {E::owner, 7, 0}, {E::user, 7, 1234}, {E::group, 5, 0}, {E::mask, 7, 0}, {E::other, 5, 0}};
    const struct {
        const char* what;
        std::uint32_t group, mode;
        PosixAcl access;
        std::uint32_t thenGroup, thenMode, isMode;
    } cases[] = {
        {"as before", 1, 0755, {}, 1, 0755, 0755},          {"open since", 1, 0755, {}, 1, 0700, 0700},
        {"closed since", 1, 0700, {}, 1, 0755, 0700},       {"each in its way", 1, 0770, {}, 1, 0705, 0700},
        {"another group", 1, 0775, {}, 2, 0771, 0711},      {"shared since", 1, 0777, {}, 1, 01777, 01777},
        {"somebody's since", 1, 0775, hers, 1, 0750, 0750},
    };
    for (const auto& row : cases) {
        TestMachine box;
        const std::string path = box.linuxPath("d");
        ASSERT_EQ(mkdir(path.c_str(), 0700), 0);
        ASSERT_EQ(chown(path.c_str(), 1000, row.group), 0);
        ASSERT_EQ(chmod(path.c_str(), row.mode), 0);
        const Descriptor opened(::open(path.c_str(), O_PATH | O_CLOEXEC));
        ASSERT_TRUE(row.access.empty() ||
                    writeAcl(ObjectRef(opened.number(), true), AclUse::access, row.access) == 0);
        const HANDLE folder = CreateFileW(u"C:\\d", READ_CONTROL | WRITE_DAC | WRITE_OWNER, FILE_SHARE_READ,
                                          nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr);
        const std::vector<BYTE> both =
            withRightsOfBoth(folder, securityOf({2000, row.thenGroup, S_IFDIR | row.thenMode}));
        EXPECT_TRUE(SetKernelObjectSecurity(folder, withoutSacl, both)) << row.what;
        CloseHandle(folder);
        EXPECT_EQ(factsAt(box, "d"), (PosixFacts{1000, row.group, S_IFDIR | row.isMode})) << row.what;
        for (const PosixAclEntry& entry : aclAt(box, "d", AclUse::access))
            EXPECT_TRUE(entry.kind != E::user || entry.allowed == 0) << row.what;
    }
}

// Its owner has closed it since others could write there.
TEST(Security, aFolderIsUnfinishedOnlyWhenARestoreSaysSo) {
    if (geteuid() != 0) GTEST_SKIP() << "others can write as root does";
    TestMachine box;
    const std::string folder = box.linuxPath("d");
    ASSERT_EQ(mkdir(folder.c_str(), 0700), 0);
    ASSERT_EQ(setxattr(folder.c_str(), "user.zar.unfinished", "", 0, 0), 0);
    EXPECT_FALSE(isUnfinished(u"C:\\d", u"C:\\d"));
    const Handle opened = openPath(u"C:\\d", GENERIC_READ, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS);
    markUnfinished(openFile(opened)->object(), u"C:\\d");
    EXPECT_TRUE(isUnfinished(u"C:\\d", u"C:\\d\\"));
    EXPECT_FALSE(isUnfinished(u"C:\\d", u"C:\\e"));  // as which somebody has moved it
    markFinished(opened);
    EXPECT_FALSE(isUnfinished(u"C:\\d", u"C:\\d"));
}

TEST(Security, listsAreShownAsWindowsWritesThem) {
    constexpr BYTE allowObject = 5;
    const std::vector<BYTE> changeOfPassword = {
        1,    0,    0,    0,    0x7D, 0xDC, 0xC2, 0xCC, 0xAD, 0xA6, 0x7A, 0x4A,
        0x88, 0x46, 0xC0, 0x4E, 0x3C, 0xC5, 0x35, 0x01,  // its GUID
        1,    1,    0,    0,    0,    0,    0,    5,    10,   0,    0,    0};
    const std::vector<BYTE> descriptor =
        fromWindows({{AccessEntry::allow, 0x13, 0xF01FF, administrators(), {}},
                     {AccessEntry::deny, 0, 0x10000000, everyone(), {}},
                     {AccessEntry::allow, 0, 0x1F01FF, foreigner, {}},
                     {allowObject, 0, 0x100, {}, changeOfPassword}});
    EXPECT_EQ(accessListText(descriptor),
              "D:P(A;OICIID;CCDCLCSWRPWPDTLOCRSDRCWDWO;;;BA)(D;;GA;;;WD)(A;;0x001f01ff;;;S-1-5-21-1-2-3-1001)"
              "(OA;;CR;ccc2dc7d-a6ad-4a7a-8846-c04e3cc53501;;PS)");
    EXPECT_EQ(accessListText({}), "?");
}

TEST(Security, damagedDescriptorsAreRefused) {
    TestMachine box;
    box.write("f", "");
    const std::vector<BYTE> good = fromWindows(
        {{AccessEntry::allow, 0, 0x1F01FF, foreigner, {}}, {AccessEntry::deny, 3, 0x1200A9, everyone(), {}}});
    for (std::size_t size = 0; size < good.size(); ++size)
        EXPECT_FALSE(IsValidSecurityDescriptor(SecurityBytes(good).first(size))) << size;
    std::uint32_t random = 1;
    for (int round = 0; round < 20000; ++round) {
        std::vector<BYTE> bad = good;
        for (int changes = 0; changes < 2; ++changes) {
            random = random * 1664525 + 1013904223;
            bad[random / 7 % bad.size()] = static_cast<BYTE>(random >> 24);
        }
        Sid sid;
        BOOL present = FALSE;
        SecurityBytes list;
        GetSecurityDescriptorOwner(bad, &sid);
        if (GetSecurityDescriptorDacl(bad, &present, &list) && !list.empty()) readAccessList(list);
    }
    const std::vector<BYTE> half(good.begin(), good.end() - 5);
    EXPECT_FALSE(SetFileSecurityW(u"C:\\f", withoutSacl, half));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_SECURITY_DESCR);
}

}  // namespace
}  // namespace zar
