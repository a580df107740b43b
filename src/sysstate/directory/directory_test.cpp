#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <set>
#include <sstream>
#include <thread>
#include <tuple>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "platform/network/sockets.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/processes/sync.h"
#include "platform/system_info.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "restore/restore_object.h"
#include "session/session.h"
#include "sysstate/codes.h"
#include "sysstate/directory/adaptor.h"
#include "sysstate/directory/directory_restore.h"
#include "sysstate/directory/mounted_directory.h"
#include "sysstate/directory/names.h"
#include "sysstate/directory/object_restore.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

TEST(DirectoryNames, areReadWithTheirEscapes) {
    EXPECT_EQ(SplitDN(u"CN=a\\,b,OU=c").first, u"CN=a\\,b");
    EXPECT_EQ(SplitDN(u"CN=a\\,b,OU=c").rest, u"OU=c");
    EXPECT_EQ(SplitDN(u"CN=x").rest, u"");
    EXPECT_EQ(DNSearchArg(u"CN=a(1)*"), "(distinguishedName=CN=a\\281\\29\\2a)");
    EXPECT_EQ(DNSearchArg(u"CN=a\\,b"), "(distinguishedName=CN=a\\5c,b)");
    EXPECT_EQ(GetDisplayName(u"CN=John\\, the elder\\0ADEL:70c44c1e,CN=Deleted Objects,DC=x"),
              u"John, the elder");
    EXPECT_TRUE(isBelowDN(u"CN=x,CN=System,DC=y", u"cn=system,dc=y"));
    EXPECT_FALSE(isBelowDN(u"CN=Systems,DC=y", u"CN=System,DC=y"));
    EXPECT_TRUE(isBeforeDN(u"OU=b,DC=y", u"CN=a,OU=b,DC=y"));
    std::string bytes;
    EXPECT_EQ(StringToGUID(u"{70C44c1e-315d-433a-b352-e8db416333e6}", bytes), Rc());
    EXPECT_EQ(bytes.substr(0, 6), "\x1e\x4c\xc4\x70\x5d\x31");
    for (const char16_t* text :
         {u"", u"70c44c1e-315d-433a-b352-e8db416333e6", u"{70c44c1e-315d-433a-b352-e8db416333e67}",
          u"{70c44c1e+315d-433a-b352-e8db416333e6}"})
        EXPECT_EQ(StringToGUID(text, bytes), rc::directoryNameInvalid) << toUtf8(text);
}

TEST(SavedDirectory, isSearchedAsALivingOne) {
    const TestMachine machine;
    const auto entry = [](std::string dn, std::string_view more) {
        return "dn: " + dn + "\nwhenChanged: 20261223223029.0Z\n" + std::string(more) + "\n";
    };
    machine.write("saved.ldif",
                  entry("DC=x,DC=y", "objectClass: domain\n") +
                      entry("OU=Sales,DC=x,DC=y", "ou: Sales\nname: Sales\n") +
                      entry("CN=Anna,OU=Sales,DC=x,DC=y",
                            "cn: Anna\nname: Anna\nobjectClass: top\nobjectClass: user\nlogonCount: 12\n"
                            "objectGUID:: HkzEcF0xOkOzUujbQWMz5g==\n") +
                      entry("CN=Old (1),CN=Anna,OU=Sales,DC=x,DC=y", "cn: Old (1)\n") +
                      entry("CN=RID,CN=System,DC=x,DC=y", "cn: RID\n"));
    SavedDirectory copy;
    ASSERT_EQ(copy.read(u"C:\\saved.ldif"), Rc());
    const auto find = [&](std::u16string_view search, LdapScope scope = LdapScope::subtree) {
        std::vector<const LdapEntry*> found;
        const Rc rc = copy.EnumerateAD(search, found, scope);
        std::string names = rc == rc::directoryNameInvalid ? "invalid " : "";
        for (const LdapEntry* one : found) names += one->dn.substr(0, one->dn.find(',')) + " ";
        return names;
    };
    const struct {
        const char16_t* search;
        const char* found;
        LdapScope scope = LdapScope::subtree;
    } cases[] = {
        {u"", "DC=x "},
        {u"OU=Sales,DC=x,DC=y", "OU=Sales CN=Anna CN=Old (1) "},
        {u"ou=sales,dc=x,dc=y", "OU=Sales ", LdapScope::object},
        {u"OU=Sales,DC=x,DC=y", "CN=Anna ", LdapScope::children},
        {u"cn=anna", "CN=Anna "},
        {u"cn=old (1)", "CN=Old (1) "},
        {u"cn=o\\6cd (*", "CN=Old (1) "},
        {u"cn=\\*", ""},
        {u"an*a", "CN=Anna "},
        {u"(&(objectClass=user)(!(cn=b*)))", "CN=Anna "},
        {u"(|(cn=old \\281\\29)(logonCount>=9))", "CN=Anna CN=Old (1) "},
        {u"(logonCount<=9)", ""},
        {u"{70c44c1e-315d-433a-b352-e8db416333e6}", "CN=Anna "},
        {u"cn=RID", ""},  // the directory's own
        {u"CN=System,DC=x,DC=y", ""},
        {u"(cn=a", "invalid "},
        {u"(&)", "invalid "},
        {u"(cn:1.2:=4)", "invalid "},
    };
    for (const auto& c : cases) EXPECT_EQ(find(c.search, c.scope), c.found) << toUtf8(c.search);
    machine.write("exported/directory.ldif", machine.read("saved.ldif"));
    std::vector<ADSObject> objects;
    ASSERT_EQ(adEnumerateObjects(u"cn=anna", u"C:\\exported", objects), Rc());
    const auto number = std::ranges::find(objects.at(0).attributes, "objectGUID", &ADSAttribute::name);
    ASSERT_NE(number, objects[0].attributes.end());
    EXPECT_EQ(number->values.at(0), "{70c44c1e-315d-433a-b352-e8db416333e6}");
}

// What the installation would bring, as a script.
void installMountProgram(const TestMachine& machine, const std::string& script) {
    machine.write("installed/ntdsmount.exe", "#!/bin/sh\n" + script + "\n");
    std::filesystem::permissions(machine.linuxPath("installed/ntdsmount.exe"),
                                 std::filesystem::perms::owner_all);
    SetEnvironmentVariableW(u"ZAR_DIR", u"C:\\installed");
}

TEST(MountedDirectory, needsItsProgram) {
    const TestMachine machine;
    EXPECT_EQ(MountedDirectory().mount(u""), rc::invalidParameter);
    installMountProgram(machine, "echo \"$@\" >\"$(dirname \"$0\")/said\"; exit 1");
    MountedDirectory saved;
    EXPECT_EQ(saved.mount(u"C:\\copy of ntds"), Rc(5831));
    const std::string said = machine.read("installed/said");
    EXPECT_TRUE(said.starts_with("-dbpath " + machine.linuxPath("copy of ntds") + " -ldapPort ")) << said;
    std::filesystem::remove(machine.linuxPath("installed/ntdsmount.exe"));
    EXPECT_EQ(MountedDirectory().mount(u"C:\\copy"), Rc(5831));
    SetEnvironmentVariableW(u"ZAR_DIR", nullptr);
}

TEST(MountedDirectory, takesAnotherPortWhenSomebodyWasQuicker) {
    const TestMachine machine;
    installMountProgram(machine, R"(own=$(dirname "$0")
echo "$4" >>"$own/ports"
until [ -e "$own/$4" ]; do sleep 0.01; done
exit 1)");
    const winsock::SOCKET quicker = winsock::socket(winsock::Family::ipv4);
    std::jthread other([&](const std::stop_token& stop) {
        std::set<int> seen;
        while (!stop.stop_requested()) {
            std::istringstream ports(machine.read("installed/ports"));
            for (int port; ports >> port && ports.peek() == '\n';) {
                if (!seen.insert(port).second) continue;
                const auto place = winsock::Address::loopback(winsock::Family::ipv4, std::uint16_t(port));
                if (seen.size() == 1 && winsock::bind(quicker, place) == 0) winsock::listen(quicker, 1);
                machine.write("installed/" + std::to_string(port), "");
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_GE(seen.size(), 2u);
    });
    EXPECT_EQ(MountedDirectory().mount(u"C:\\copy"), Rc(5831));
    other = {};
    winsock::closesocket(quicker);
    SetEnvironmentVariableW(u"ZAR_DIR", nullptr);
}

// A domain controller of its own, in a network of its own: it is reached by a socket in its folder.
class Domain : public ::testing::Test {
protected:
    void SetUp() override {
        const std::string folder = machine.linuxPath("dc"), settings = folder + "/etc/smb.conf";
        const std::optional<ProgramResult> made = run(
            {.arguments = {u"env", u"LC_ALL=C", u"samba-tool", u"domain", u"provision", u"--realm=HOUSE.TEST",
                           u"--domain=HOUSE", u"--server-role=dc", u"--dns-backend=NONE",
                           u"--option=netbios name=DC1", u"--targetdir=" + toUtf16(folder)},
             .output = Program::Output::capture});
        if (!made || made->status != 0) GTEST_SKIP() << "needs root, samba and samba-ad-provision";
        const std::string line =
            "exec setpriv --pdeathsig KILL unshare -n samba -F -M single -s " + settings +
            " '--option=server services=ldap' '--option=dcerpc endpoint servers='" +
            " '--option=pid directory=" + folder + "' </dev/null >" + folder + "/log 2>&1";
        server = start({.arguments = {u"sh", u"-c", toUtf16(line)}});
        std::string socket = folder + "/private/ldap_priv/ldapi";
        for (std::size_t at; (at = socket.find('/')) != socket.npos;) socket.replace(at, 1, "%2F");
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5);
        while (domain.connect(u"ldapi://" + toUtf16(socket)).failed()) {
            if (std::chrono::steady_clock::now() > deadline)
                GTEST_SKIP() << "the domain controller does not start";
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        url = "ldapi://" + socket;
        ASSERT_EQ(client.connect(url), 0);
    }
    void TearDown() override {
        if (!server) return;
        TerminateProcess(server, 0);
        WaitForSingleObject(server, INFINITE);
        CloseHandle(server);
    }

    void add(const std::string& dn, const std::string& objectClass,
             std::vector<LdapAttribute> attributes = {}) {
        attributes.insert(attributes.begin(), {"objectClass", {objectClass}});
        const int result = client.add({dn, attributes});
        ASSERT_EQ(result, 0) << dn << ": " << client.problem(result);
    }
    std::vector<std::string> valuesOf(const std::string& dn, std::string_view attribute) {
        LdapEntry entry;
        if (client.read(dn, entry) != 0) return {"is not there"};
        const LdapAttribute* const found = entry.find(attribute);
        return found ? found->values : std::vector<std::string>();
    }

    TestMachine machine;
    HANDLE server = nullptr;
    std::string url;
    LdapClient client;
    ADAdaptor domain;
};

TEST_F(Domain, bringsBackDeletedObjects) {
    const std::string sales = "OU=Sales,DC=house,DC=test", anna = "CN=Anna\\, the elder (1)*," + sales,
                      sellers = "CN=Sellers,DC=house,DC=test", gone = "CN=Gone,DC=house,DC=test";
    add(sales, "organizationalUnit");
    add(anna, "user", {{"sAMAccountName", {"anna"}}, {"description", {"sells pears"}}});
    add(sellers, "group", {{"sAMAccountName", {"sellers"}}, {"member", {anna}}});
    add(gone, "group", {{"sAMAccountName", {"gone"}}, {"member", {anna}}});
    const std::u16string name = toUtf16(anna), saved = u"C:\\saved.ldif";
    ASSERT_EQ(domain.save(saved), Rc()) << toUtf8(domain.problem());
    SavedDirectory copy;
    ASSERT_EQ(copy.read(saved), Rc());
    ASSERT_TRUE(copy.find(name));
    std::vector<const LdapEntry*> saidToHave;
    EXPECT_EQ(copy.EnumerateAD(toUtf16(sales), saidToHave), Rc());
    EXPECT_EQ(saidToHave.size(), 2u);

    std::vector<ADSObject> live;
    ASSERT_EQ(domain.EnumerateAD(toUtf16(sales), live), Rc());
    ASSERT_EQ(live.size(), 2u);
    const struct {
        std::u16string search;
        LdapScope scope;
        std::vector<std::u16string> found;
    } scopes[] = {{toUtf16(sales), LdapScope::object, {toUtf16(sales)}},
                  {toUtf16(sales), LdapScope::children, {name}},
                  {u"", LdapScope::subtree, {domain.domainDN()}}};
    for (const auto& one : scopes) {
        std::vector<ADSObject> found;
        EXPECT_EQ(domain.EnumerateAD(one.search, found, one.scope), Rc());
        std::vector<std::u16string> names;
        for (const ADSObject& object : found) names.push_back(object.objectName);
        EXPECT_EQ(names, one.found);
    }
    setTestFlag(TEST_ADSEARCHASYNC, true);
    setTestFlag(TEST_ADSEARCHPAGESIZE, true, 1);
    std::vector<ADSObject> oneByOne;
    EXPECT_EQ(domain.EnumerateAD(toUtf16(sales), oneByOne), Rc());
    EXPECT_EQ(oneByOne.size(), 2u);
    clearTestFlags();
    std::vector<ADSAttribute> attributes;
    ASSERT_EQ(domain.GetObjectAttributes(name, attributes), Rc());
    const auto shown = [&](std::string_view attribute) {
        const auto found = std::ranges::find(attributes, attribute, &ADSAttribute::name);
        return found == attributes.end() ? std::string() : found->values.at(0);
    };
    EXPECT_EQ(shown("description"), "sells pears");
    EXPECT_TRUE(shown("objectSid").starts_with("S-1-5-21-")) << shown("objectSid");
    const std::string rights = shown("nTSecurityDescriptor");  // also of single attributes
    EXPECT_TRUE(rights.starts_with("D:AI(") && rights.find("(OA;;") != rights.npos) << rights;
    std::vector<ADSObject> byNumber;
    EXPECT_EQ(domain.EnumerateAD(toUtf16(shown("objectGUID")), byNumber), Rc()) << shown("objectGUID");
    EXPECT_EQ(byNumber.size(), 1u);

    ASSERT_EQ(client.remove(anna), 0);
    ASSERT_EQ(client.remove(sales), 0);
    ASSERT_EQ(client.remove(gone), 0);
    std::vector<ADSObject> deleted;
    ASSERT_EQ(domain.EnumerateDeletedObjects(toUtf16(sales), deleted), Rc()) << toUtf8(domain.problem());
    ASSERT_EQ(deleted.size(), 2u);
    EXPECT_EQ(deleted[1].objectName, name);

    // The unit that held her comes first.
    std::vector<std::u16string> told;
    const ADSObject user = deleted[1];
    ASSERT_EQ(domain.MakeTombstonePath(user.distinguishedName,
                                       [&](std::u16string_view dn) { told.emplace_back(dn); }),
              Rc())
        << toUtf8(domain.problem());
    EXPECT_EQ(told, std::vector{toUtf16(sales)});
    ASSERT_EQ(domain.ReanimateTombstone(user.distinguishedName, user.objectName), Rc())
        << toUtf8(domain.problem());
    EXPECT_EQ(valuesOf(anna, "sAMAccountName"), std::vector<std::string>{"anna"});

    // What the directory had forgotten comes from the copy, but for the group that is no more.
    std::vector<std::u16string> refused;
    const Rc rc = domain.RestoreObject(name, copy, refused);
    EXPECT_TRUE(rc.ok() || rc == rc::attributesMissing) << rc.number() << toUtf8(domain.problem());
    EXPECT_EQ(valuesOf(anna, "description"), std::vector<std::string>{"sells pears"});
    EXPECT_EQ(valuesOf(anna, "memberOf"), std::vector<std::string>{sellers});
    for (const std::u16string& one : refused) std::printf("refused: %s\n", toUtf8(one).c_str());

    // One that has another name and place by now is no second one; its unit keeps the name that it got.
    const std::string people = "CN=Users,DC=house,DC=test", unit = "OU=Shops,DC=house,DC=test";
    const std::vector<std::string> number = valuesOf(anna, "objectGUID");
    ASSERT_EQ(client.rename(anna, "CN=Anne", people), 0);
    ASSERT_EQ(client.rename(sales, "OU=Shops", "DC=house,DC=test"), 0);
    std::u16string now;
    EXPECT_EQ(domain.nameNow(name, copy, now), Rc());
    EXPECT_EQ(toUtf8(now), "CN=Anne," + people);
    const Rc moved = domain.RestoreObject(name, copy, refused);
    EXPECT_TRUE(moved.ok() || moved == rc::attributesMissing) << moved.number() << toUtf8(domain.problem());
    EXPECT_EQ(valuesOf("CN=Anna\\, the elder (1)*," + unit, "objectGUID"), number);
    ASSERT_EQ(client.rename(unit, "OU=Sales", "DC=house,DC=test"), 0);

    // What has got others below it meanwhile stays, and the error log has what the directory said.
    const std::string berta = "CN=Berta," + sales;
    ASSERT_EQ(client.remove(anna), 0);
    ASSERT_EQ(client.remove(sales), 0);
    add(sales, "organizationalUnit");
    add(berta, "user", {{"sAMAccountName", {"berta"}}});
    ADAdaptor again;
    ASSERT_EQ(again.connect(toUtf16(url)), Rc());
    deleted.clear();
    ASSERT_EQ(again.EnumerateDeletedObjects(toUtf16(sales), deleted), Rc());
    EXPECT_EQ(again.ReplaceByTombstone(deleted.front().distinguishedName, toUtf16(sales)),
              rc::directoryNotAllowed);
    EXPECT_EQ(valuesOf(berta, "sAMAccountName"), std::vector<std::string>{"berta"});
    deleted.clear();
    EXPECT_EQ(again.EnumerateDeletedObjects(toUtf16(sales), deleted), Rc());
    EXPECT_EQ(deleted.size(), 2u);

    // Whoever calls the engine names them as requests.
    ASSERT_EQ(client.remove(berta), 0);
    ASSERT_EQ(client.remove(sales), 0);
    setTestFlag(TEST_ADLDAPSERVER, true, 0, url);
    Conversation line;
    restoreObj restObj({std::shared_ptr<SessionObject>(), &line.session()}, RestoreMode::restore,
                       [](auto&&...) { return rc::success; });
    restObj.shared.globalData->replaceMode = Replace::all;
    BackupKinds backups;
    RestoreKinds restores;
    DirectoryRestore kind;
    kind.join(backups, restores);
    line.process.machine.write("exported/" + toUtf8(savedDirectoryName), machine.read("saved.ldif"));
    for (const auto& [func, search, dn] : {std::tuple(RestoreFunc::reanimate, berta, berta),
                                           std::tuple(RestoreFunc::directoryService, sales, anna)}) {
        restoreSpec spec;
        spec.func = func;
        spec.extras.get<DirectoryObjects>() = {toUtf16(search), u"C:\\exported"};
        restoreSpec* const unit[] = {&spec};
        const Rc ended = restores.kinds.at(func)->process(restObj, unit);
        EXPECT_TRUE(ended.ok() || ended == rc::attributesMissing) << ended.number();
        EXPECT_EQ(valuesOf(dn, "sAMAccountName").size(), 1u) << dn;
        EXPECT_NE(valuesOf(dn, "sAMAccountName").front(), "is not there") << dn;
    }
    clearTestFlags();
}

// The program that serves a copy is one that passes on what the controller says.
TEST_F(Domain, isReadFromAMountedCopy) {
    add("OU=Sales,DC=house,DC=test", "organizationalUnit");
    installMountProgram(machine, R"(exec perl -MIO::Socket::INET -MIO::Socket::UNIX -MIO::Select -e '
        my ($socket, $port) = @ARGV;
        my $door = IO::Socket::INET->new(Listen => 5, LocalAddr => "127.0.0.1", LocalPort => $port) or die;
        my (%other, $all);
        $all = IO::Select->new($door, \*STDIN);
        while (my @ready = $all->can_read) {
            for my $one (@ready) {
                exit if $one == \*STDIN;
                if ($one == $door) {
                    my ($in, $out) = (scalar $door->accept, IO::Socket::UNIX->new(Peer => $socket));
                    ($other{$in}, $other{$out}) = ($out, $in);
                    $all->add($in, $out);
                } elsif (sysread $one, my $bytes, 65536) {
                    syswrite $other{$one}, $bytes;
                } else {
                    $all->remove($one, $other{$one});
                    close $_ for $other{$one}, $one;
                }
            }
        }' "$2" "$4")");
    // A backup that has the database itself.
    std::filesystem::create_directories(machine.linuxPath("exported/database/C"));
    std::filesystem::create_symlink(machine.linuxPath("dc/private/ldap_priv/ldapi"),
                                    machine.linuxPath("exported/database/C/ntds.dit"));
    SavedDirectory copy;
    EXPECT_EQ(readExported(u"C:\\exported", copy), Rc());
    EXPECT_TRUE(copy.find(u"OU=Sales,DC=house,DC=test"));
    SetEnvironmentVariableW(u"ZAR_DIR", nullptr);
}

}  // namespace
}  // namespace zar
