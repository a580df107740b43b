// The repository's databases: what they keep of objects, and what they say when the process, or a
// part of a file, is gone.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "base/codes.h"
#include "base/ebcdic.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "session/test_server.h"
#include "vserver/answers.h"
#include "vserver/repository/commands.h"
#include "vserver/repository/context.h"
#include "vserver/repository/policy_enforcer.h"

namespace zar {
namespace {

constexpr std::u16string_view fs = u"\\\\pc\\c$";

// Each test starts with one context and one file space in the databases of the node NODE, so that
// file space has the number 1 and the first object inserted gets the id 1; many expected values
// rest on this. process_ is declared before context_, so it is built first and outlives the
// context.
class RepositoryDatabases : public testing::Test {
protected:
    RepositoryDatabases() { begin(); }

    // Also serves to open everything anew in the middle of a test. The reset() comes first because
    // a plain assignment would build the new context while the old one still exists. The file
    // space is usually there already by then, and add() still has to succeed.
    void begin() {
        context_.reset();
        context_ = std::make_unique<vsLqContext>(u"C:\\repository");
        with([](vsLqContext::Node& node) {
            std::uint32_t fsid = 0;
            return node.fileSpaces.add(fs, {}, fsid);
        });
    }
    // The work has to end in success. A test that expects a failure checks it inside and returns
    // success, or calls withNode() itself.
    void with(const std::function<Rc(vsLqContext::Node&)>& work) {
        EXPECT_EQ(context_->withNode(u"NODE", work), Rc());
    }

    static LqObjectName named(std::u16string_view ll) {
        return {std::u16string(fs), u"\\docs\\", std::u16string(ll)};
    }
    // Gives back the id of the new version. A member names the id of its leader as group; leads
    // makes the version a leader, which it can be while being a member too.
    std::uint64_t insert(std::u16string_view ll, std::uint64_t group = 0, bool leads = false,
                         std::u16string_view mgmtClass = u"STANDARD") {
        LqObject object;
        object.domain.text = object.copyGroup.text = u"STANDARD";
        object.mgmtClass.text = mgmtClass;
        object.groupId = group;
        object.leads = leads;
        std::uint64_t id = 0;
        with([&](vsLqContext::Node& node) { return node.objects.insert(named(ll), object, id); });
        return id;
    }
    // Ids of all versions of an object, oldest first; the active one is negative.
    std::vector<std::int64_t> versions(std::u16string_view ll) {
        std::vector<LqVersion> found;
        with([&](vsLqContext::Node& node) { return node.objects.versionsOf(named(ll), found); });
        std::vector<std::int64_t> ids;
        for (const LqVersion& version : found) {
            const auto id = static_cast<std::int64_t>(version.object.id);
            ids.push_back(version.object.state == ObjState::active ? -id : id);
        }
        return ids;
    }
    std::uint16_t say(std::string_view command, std::u16string* answer = nullptr) {
        return ProcessAdminCommand(*context_, Secret(command), [&](std::u16string_view text) {
            // Text is appended, so a caller that uses the same string twice has to clear it in
            // between.
            if (answer) *answer += text;
        });
    }

    TestProcess process_;
    std::unique_ptr<vsLqContext> context_;
};

using Ids = std::vector<std::int64_t>;

}  // namespace

// Follows the versions through insert, remove, rename and expire. The steps build on each other,
// and the ids show where each version went.
TEST_F(RepositoryDatabases, oneVersionIsActiveWhateverHappens) {
    for (int i = 0; i < 3; ++i) insert(u"a");
    EXPECT_EQ(versions(u"a"), (Ids{1, 2, -3}));
    // With the active version 3 gone, the newest one left, 2, becomes active again.
    with([](vsLqContext::Node& node) { return node.objects.remove(3); });
    EXPECT_EQ(versions(u"a"), (Ids{1, -2}));
    insert(u"b");
    // Renaming an object to its own name must neither fail nor lose versions. The second rename
    // then moves 1 and 2 over to b, whose own version is 4, as the removed 3 isn't given out
    // again. Version 2 stays active and 4 no longer is, although 4 is the newer one.
    with([](vsLqContext::Node& node) { return node.objects.rename(named(u"a"), named(u"a")); });
    with([](vsLqContext::Node& node) { return node.objects.rename(named(u"a"), named(u"b")); });
    EXPECT_EQ(versions(u"a"), Ids());
    EXPECT_EQ(versions(u"b"), (Ids{1, -2, 4}));
    // Afterwards no version is active, but the three are still there.
    with([](vsLqContext::Node& node) { return node.objects.expire(named(u"b"), ObjType::wildcard, u""); });
    EXPECT_EQ(versions(u"b"), (Ids{1, 2, 4}));
    with([](vsLqContext::Node& node) {
        EXPECT_EQ(node.objects.expire(named(u"none"), ObjType::wildcard, u""), rc::notFound);
        EXPECT_EQ(node.objects.rename(named(u"none"), named(u"b")), rc::notFound);
        EXPECT_EQ(node.objects.rename(named(u"b"), named(std::u16string(258, u'x'))), rc::nameTooLong);
        return rc::success;
    });
}

TEST_F(RepositoryDatabases, findsNamesOfAnyKind) {
    // Listed in ascending order of their characters, because the names found are sorted before
    // they are compared. Among them are an empty name, one with the separator of the keys, and one
    // that is an asterisk.
    const std::vector<std::u16string> names = {u"",     u"$x",      u"(1).txt", u"*",
                                               u"a::b", u"my file", u"my.txt",  u"\u00E4"};
    for (const std::u16string& name : names) insert(name);
    // The character 0x18 stands for any run of characters, also an empty one, and 0x19 for exactly
    // one. An asterisk stands for itself. Upper and lower case differ, and a name without a
    // pattern has to match as a whole: a doesn't find a::b.
    const struct {
        std::u16string hl, ll;
        std::vector<std::u16string> found;
    } cases[] = {{u"\x18", u"\x18", names},
                 {u"\\docs\\", u"\x18", names},
                 {u"\\docs\\", u"my\x18", {u"my file", u"my.txt"}},
                 {u"\\docs\\", u"*", {u"*"}},
                 {u"\\docs\\\x18", u"\x19", {u"*", u"\u00E4"}},
                 {u"\\Docs\\", u"\x18", {}},
                 {u"\\docs\\", u"a", {}}};
    for (const auto& c : cases) {
        lqDbObjQueryCriteria criteria;
        criteria.fs = fs;
        criteria.hl = c.hl;
        criteria.ll = c.ll;
        std::vector<std::u16string> found;
        with([&](vsLqContext::Node& node) {
            std::u16string goOn;
            std::vector<LqVersion> versions;
            EXPECT_EQ(node.objects.query(criteria, goOn, versions), rc::finished);
            for (const LqVersion& version : versions) found.push_back(version.name.ll);
            return rc::success;
        });
        std::ranges::sort(found);
        EXPECT_EQ(found, c.found) << testing::PrintToString(c.ll);
    }
}

// The ids are leader 1, other 2, member 3 and alone 4. Version 2 belongs to the group of 1 and
// leads 3, so whatever is done to the leader has to pass through two levels.
TEST_F(RepositoryDatabases, aGroupGoesWithItsLeader) {
    const std::uint64_t leader = insert(u"leader", 0, true);
    const std::uint64_t other = insert(u"other", leader, true);
    insert(u"member", other);
    insert(u"alone");
    // Two that lead each other.
    with([&](vsLqContext::Node& node) { return node.objects.assignToGroup(other, leader); });
    // Following the groups must come to an end although the two leaders form a ring, and it must
    // reach version 3, which belongs to the leader only by way of the other one.
    with([&](vsLqContext::Node& node) {
        return node.objects.rebind(named(u"leader"), ObjType::wildcard, u"", u"GOLD");
    });
    with([&](vsLqContext::Node& node) {
        LqVersion member;
        EXPECT_EQ(node.objects.find(3, member), Rc());
        EXPECT_EQ(member.object.mgmtClass.text, u"GOLD");
        return node.objects.remove(leader);
    });
    for (const char16_t* const gone : {u"leader", u"other", u"member"}) EXPECT_EQ(versions(gone), Ids());
    EXPECT_EQ(versions(u"alone"), Ids{-4});
}

TEST_F(RepositoryDatabases, tellsOfTheTypeOfGroupThatIsAskedFor) {
    lqDbObjQueryCriteria criteria;
    criteria.fs = fs;
    criteria.group = insert(u"leader", 0, true);
    insert(u"member", criteria.group);
    insert(u"alone");
    // A query by group tells of the members and not of the leader, hence 1. The member was
    // inserted without a type of group, which counts as peer: it is found under peer and under any
    // type, but not under delta.
    const std::map<std::uint8_t, std::size_t> members = {
        {groupType::peer, 1}, {groupType::delta, 0}, {lqDbObjQueryCriteria::anyGroupType, 1}};
    for (const auto& [type, found] : members) {
        criteria.groupType = type;
        with([&](vsLqContext::Node& node) {
            std::u16string goOn;
            std::vector<LqVersion> versions;
            EXPECT_EQ(node.objects.query(criteria, goOn, versions), rc::finished);
            EXPECT_EQ(versions.size(), found) << int{type};
            return Rc();
        });
    }
}

TEST_F(RepositoryDatabases, aFileSpaceKeepsItsObjectsUnderAnotherName) {
    for (int i = 0; i < 600; ++i) insert(u"many");
    insert(u"one");
    const std::u16string now = u"\\\\pc\\d$";
    with([&](vsLqContext::Node& node) {
        std::uint32_t fsid = 0;
        EXPECT_EQ(node.fileSpaces.add(u"other", {}, fsid), Rc());
        // A name that is taken is refused, and the file space must then still be free to take
        // another one.
        EXPECT_EQ(node.objects.renameFileSpace(std::u16string(fs), u"other"), rc::alreadyExists);
        EXPECT_EQ(node.objects.renameFileSpace(std::u16string(fs), now), Rc());
        return Rc();
    });
    // Not by begin(), which would add a file space under the old name again.
    context_ = std::make_unique<vsLqContext>(u"C:\\repository");
    EXPECT_EQ(versions(u"many"), Ids());
    with([&](vsLqContext::Node& node) {
        std::u16string name;
        std::vector<LqVersion> found;
        LqVersion one;
        // The number 1 stays with the file space and now leads to the new name.
        EXPECT_EQ(node.fileSpaces.nameOf(1, name), Rc());
        EXPECT_EQ(name, now);
        EXPECT_EQ(node.objects.versionsOf({now, u"\\docs\\", u"many"}, found), Rc());
        EXPECT_EQ(found.size(), 600u);
        // The 600 versions before took the ids 1 to 600. Finding and removing by id must work
        // under the new name too.
        EXPECT_EQ(node.objects.find(601, one), Rc());
        EXPECT_EQ(one.name.fs, now);
        return node.objects.remove(601);
    });
}

TEST_F(RepositoryDatabases, anEmptyPolicySetTakesNoBackupsAway) {
    // One new set sorts before STANDARD and the other one behind it, so neither the first nor the
    // last place by name may make an empty set the one that counts.
    ASSERT_EQ(say("*JQT* define policyset standard new"), 0);
    ASSERT_EQ(say("*JQT* define policyset standard zzz"), 0);
    vsLqContext::Policy policy;
    ASSERT_EQ(context_->policy(policy), Rc());
    EXPECT_EQ(defaultClassOf(*policy, u"STANDARD"), u"STANDARD");
    // The command says nothing about the default, so the class has to stay the default of its set.
    ASSERT_EQ(say("*JQT* update mgmtclass standard standard standard"), 0);
    PolicySet set;
    EXPECT_EQ(
        context_->withPolicy([&](lqDbNodeProxyDatabase& its) { return its.policySetOf(u"STANDARD", set); }),
        Rc());
    EXPECT_EQ(set.name, u"STANDARD");
    EXPECT_EQ(set.defaultClassName, u"STANDARD") << "no command could give it another one";
}

TEST_F(RepositoryDatabases, aMacroIsKeptOrUndoneAsAWhole) {
    // The round that is rolled back comes first. Its domain must be gone, which the delete shows
    // with 4, and the next round can define the same name again. After a commit the delete finds
    // the domain and gives 0.
    for (const bool keeps : {false, true}) {
        context_->beginPolicyChanges();
        EXPECT_EQ(say("*JQT* define domain new"), 0);
        EXPECT_EQ(say(keeps ? "*JQT* commit" : "*JQT* rollback"), 0);
        EXPECT_EQ(say("*JQT* delete domain new"), keeps ? 0 : 4);
    }
}

// A member of a group goes with the group; what is bound anew takes its older versions along.
TEST_F(RepositoryDatabases, keepsAsManyVersionsAsTheCopyGroupSays) {
    ASSERT_EQ(say("*JQT* define mgmtclass standard standard gold"), 0);
    // The last vere is the one that holds: four versions of gold are left at the end, and the two
    // values before it don't make the command fail.
    ASSERT_EQ(say("*JQT* define copygroup standard standard gold standard vere=0 vere=abc vere=4"), 0);
    // What clients don't hear of takes nothing away: a set without a default class, first by its name.
    ASSERT_EQ(say("*JQT* define policyset standard another"), 0);
    // If this set were used, one version of gold would remain instead of four.
    ASSERT_EQ(say("*JQT* define copygroup standard another gold standard vere=1"), 0);
    std::set<std::uint64_t> stored;
    const std::uint64_t leader = insert(u"leader", 0, true);
    // This version belongs to a group, so it neither counts against the limit nor is removed.
    insert(u"standard", leader);
    // The oldest version of gold is bound to STANDARD. It isn't among the stored ids, but it is
    // thinned with the others, by the class of the newest version.
    insert(u"gold");
    with([](vsLqContext::Node& node) { return node.objects.expire(named(u"gold"), ObjType::wildcard, u""); });
    for (int i = 0; i < 5; ++i) {
        stored.insert(insert(u"standard"));
        stored.insert(insert(u"gold", 0, false, u"GOLD"));
        stored.insert(insert(u"unknown", 0, false, u"SILVER"));
    }
    vsLqContext::Policy policy;
    ASSERT_EQ(context_->policy(policy), Rc());
    with([&](vsLqContext::Node& node) {
        // The set holds five ids for each object. The first one of standard already removes three
        // versions, and when their ids come up later they are not found and passed over.
        return QzcPolicyEnforcer(node.objects, *policy).EnforcePolicy(stored);
    });
    // The two newest by the rule of the STANDARD group, and the member of the group. Of the six
    // versions of gold four remain, and SILVER has no copy group, so nothing is removed there.
    EXPECT_EQ(versions(u"standard").size(), 3u);
    EXPECT_EQ(versions(u"gold").size(), 4u);
    EXPECT_EQ(versions(u"unknown").size(), 5u);
}

// In several verbs, and each class in one of them.
TEST_F(RepositoryDatabases, tellsOfManyClassesWithLongNames) {
    std::vector<std::u16string> names = {u"STANDARD"};
    PolicySet set;
    ASSERT_EQ(context_->withPolicy([&](lqDbNodeProxyDatabase& policy) -> Rc {
        PolicyValues values;
        values.description.text = std::u16string(200, u'\u0416');
        // Starting at 100 gives each name three digits and so the same length of 27 + 3 = 30
        // characters. The 400 classes with their long descriptions are too much for a single verb.
        for (int i = 100; i < 500; ++i) {
            names.push_back(std::u16string(27, u'\u0416') + toUtf16(std::to_string(i)));
            const PolicyNames mgmtClass{u"STANDARD", u"STANDARD", names.back(), {}};
            const Rc rc = policy.definePolicy(LqEntry::mgmtClass, mgmtClass, values,
                                              lqDbNodeProxyDatabase::Define::newOne);
            if (rc.failed()) return rc;
        }
        return policy.policySetOf(u"STANDARD", set);
    }),
              Rc());
    // The names must come back unchanged although they hold letters outside ASCII and the reader
    // is set up with CS_ASCII.
    PolicySetReader reader(CS_ASCII);
    int verbs = 0;
    ASSERT_EQ(sendItems(psqWritePolicyData(set),
                        [&](ByteView piece) {
                            ++verbs;
                            return reader.add(piece);
                        }),
              Rc());
    EXPECT_GT(verbs, 1);
    PolicySetPtr received;
    ASSERT_EQ(reader.finish(received), Rc());
    std::vector<std::u16string> found;
    for (const MgmtClass& mgmtClass : received->classes) found.push_back(mgmtClass.name);
    // Both lists are sorted because the order of the classes isn't part of what is promised. A
    // class that was lost, cut or sent twice would still show.
    std::ranges::sort(found);
    std::ranges::sort(names);
    EXPECT_EQ(found, names);
}

// Goes through worse and worse damage: files that were never closed in order, a spoiled file with
// a good copy, one without a copy, and at last a file and its copy both spoiled. Each stage starts
// from what the one before has left.
TEST_F(RepositoryDatabases, outlivesItsProcessAndDamage) {
    insert(u"a");
    // As after a kill: nobody closes anything.
    context_->sessionBegins();
    const std::u16string path = u"C:\\repository\\.KrvLqDatabases\\KrvLq__NODE_0000.ObjectsDB.KrvLqDb",
                         fileSpaces = u"C:\\repository\\.KrvLqDatabases\\KrvLq__NODE.FilespacesDB.KrvLqDb";
    with([](vsLqContext::Node& node) {
        lqDbRecordHeader ofNothing;
        // Length 0 at position 9, which is just the end of the key. Opening the database again
        // must cope with such an entry.
        ofNothing.places = {0, 9};  // a name without a letter
        EXPECT_EQ(node.objects.dbPut(u"::OBJID::", ofNothing), Rc());
        (void)node.objects.dbClose();
        return node.fileSpaces.dbClose();
    });
    begin();
    // The id 1 isn't given out again, so the counter has survived as well as the object.
    EXPECT_EQ(insert(u"a"), 2u);
    EXPECT_EQ(versions(u"a"), (Ids{1, -2}));

    begin();  // closed in order, which makes a copy
    context_.reset();
    const auto spoil = [](const std::u16string& which) {
        // Opened for reading and writing, which leaves the old content in place; opened for
        // writing alone, the file would be emptied. The first 8192 bytes stay as they are, so the
        // control record still looks right and the damage shows only in what lies behind it.
        std::fstream file(LinuxPath(which).c_str(), std::ios::in | std::ios::out | std::ios::binary);
        constexpr int behindControlRecord = 8192;
        file.seekp(behindControlRecord);
        file << std::string(100000, 'x');
    };
    spoil(path);
    context_ = std::make_unique<vsLqContext>(u"C:\\repository");
    const auto read = [](vsLqContext::Node& node) {
        std::vector<LqVersion> found;
        return node.objects.versionsOf(named(u"a"), found);
    };
    (void)context_->withNode(u"NODE", read);  // finds the damage
    // The result of the read before is ignored, as it may fail on the damage. From then on the
    // versions must be there again, taken from the copy.
    EXPECT_EQ(versions(u"a"), (Ids{1, -2}));
    context_.reset();
    // The file spaces are known again from their objects.
    std::remove(LinuxPath(fileSpaces + u".SaveDb").c_str());
    spoil(fileSpaces);
    context_ = std::make_unique<vsLqContext>(u"C:\\repository");
    (void)context_->withNode(u"NODE", read);
    // The file space has its old number again, not just its name. The objects refer to it by this
    // number.
    with([](vsLqContext::Node& node) {
        std::u16string name;
        EXPECT_EQ(node.fileSpaces.nameOf(1, name), Rc());
        EXPECT_EQ(name, fs);
        return rc::success;
    });
    EXPECT_EQ(versions(u"a"), (Ids{1, -2}));

    // Without a copy there is nothing to bring the objects back from. The database starts empty,
    // and the damaged file is kept under another name.
    context_.reset();
    std::remove(LinuxPath(path + u".SaveDb").c_str());
    spoil(path);
    context_ = std::make_unique<vsLqContext>(u"C:\\repository");
    (void)context_->withNode(u"NODE", read);
    EXPECT_EQ(versions(u"a"), Ids());
    EXPECT_TRUE(std::ifstream(LinuxPath(path + u".CorruptDb").c_str()).good());

    // A copy with damage of its own serves once.
    EXPECT_NE(insert(u"a"), 0u);
    context_.reset();
    ASSERT_TRUE(std::ifstream(LinuxPath(path + u".SaveDb").c_str()).good());
    spoil(path);
    spoil(path + u".SaveDb");
    // This cuts the file off within its control record, unlike spoil(), which leaves that record
    // whole.
    std::filesystem::resize_file(LinuxPath(fileSpaces).c_str(), 10);
    // What these rounds give back doesn't matter. After two of them the databases have to be
    // usable again, so that begin() can add its file space and an insert succeeds.
    for (int commands = 0; commands < 2; ++commands) {
        context_ = std::make_unique<vsLqContext>(u"C:\\repository");
        (void)context_->withNode(u"NODE", read);
    }
    begin();
    EXPECT_NE(insert(u"b"), 0u);
    EXPECT_EQ(versions(u"b").size(), 1u);
}

TEST_F(RepositoryDatabases, aTransactionThatFailsChangesNothing) {
    insert(u"a");
    std::uint64_t id = 0;
    EXPECT_EQ(context_->withNode(u"NODE",
                                 [&](vsLqContext::Node& node) {
                                     // The steps before the last one succeed, in two databases: a
                                     // new file space, two new versions and a removal. Then the
                                     // missing id 99 makes the work fail, and change() has to undo
                                     // them all.
                                     return node.change([&]() -> Rc {
                                         std::uint32_t fsid = 0;
                                         EXPECT_EQ(node.fileSpaces.add(u"D:", {}, fsid), Rc());
                                         EXPECT_EQ(node.objects.insert(named(u"a"), {}, id), Rc());
                                         EXPECT_EQ(node.objects.insert(named(u"b"), {}, id), Rc());
                                         EXPECT_EQ(node.objects.remove(1), Rc());
                                         return node.objects.remove(99);
                                     });
                                 }),
              rc::notFound);
    // Version 1 is back and active, although it was replaced by a newer one and then removed
    // within the transaction.
    EXPECT_EQ(versions(u"a"), Ids{-1});
    EXPECT_EQ(versions(u"b"), Ids());
    with([](vsLqContext::Node& node) {
        std::vector<LqFileSpace> all;
        EXPECT_EQ(node.fileSpaces.list(all), Rc());
        EXPECT_EQ(all.size(), 1u);
        return rc::success;
    });
    // The counter was set back too: id 2 had gone to a version that was undone and is given out
    // once more.
    EXPECT_EQ(insert(u"a"), 2u);
}

TEST_F(RepositoryDatabases, tellsWhatWasActiveThen) {
    const auto day = [](int number) { return dsDate(2026, 1, number, 12, 0, 0); };
    for (int i = 0; i < 3; ++i) insert(u"a");
    with([&](vsLqContext::Node& node) {
        int number = 0;
        // The versions are visited from the oldest to the newest. Version 1 is given day 1 to day
        // 2, version 2 day 2 to day 3, and version 3 starts on day 3 without an end.
        return node.objects.update(named(u"a"), ObjType::wildcard, u"", [&](LqObject& object) {
            object.inserted = day(++number);
            object.expired = object.state == ObjState::active ? dsDate() : day(number + 1);
        });
    });
    // Version 3 ends now, by the clock of the machine, so the moment of day(9) finds it only if
    // the test runs later than that day.
    with([](vsLqContext::Node& node) { return node.objects.expire(named(u"a"), ObjType::wildcard, u""); });
    // A version counts from its insertion on and no longer at its expiry: at day(2) version 1 has
    // just ended, and 2 is found. Before the first insertion and after the last expiry there is
    // none.
    const struct {
        dsDate moment;
        std::uint64_t id;  // 0: none
    } cases[] = {{dsDate(2025, 12, 31, 0, 0, 0), 0},
                 {day(1), 1},
                 {day(2), 2},
                 {day(9), 3},
                 {dsDate(2099, 1, 1, 0, 0, 0), 0}};
    for (const auto& c : cases) {
        lqDbObjQueryCriteria criteria;
        criteria.fs = fs;
        // Together with a moment this asks for what was active then. By now none of the three
        // versions is active.
        criteria.state = ObjState::active;
        criteria.moment = c.moment;
        std::vector<LqVersion> found;
        with([&](vsLqContext::Node& node) {
            std::u16string goOn;
            EXPECT_EQ(node.objects.query(criteria, goOn, found), rc::finished);
            return rc::success;
        });
        EXPECT_EQ(found.empty() ? 0 : found[0].object.id, c.id);
        EXPECT_LE(found.size(), 1u);
    }
}

TEST_F(RepositoryDatabases, takesCommands) {
    // The commands run in this order and rely on each other: a domain can be deleted once and is
    // then missing. Names are the same in upper and lower case, as the second define shows with
    // 10. Deleting STANDARD is refused with the same 4 that a missing domain gives.
    const struct {
        const char* text;
        std::uint16_t result;
    } cases[] = {{"help", 2},
                 {"*jqt*", 2},
                 {"*JQT* de domain x", 2},
                 {"*JQT* roll", 0},
                 {"*JQT* reclaim", 2},
                 {"*JQT* query domain", 4},
                 {"*JQT* define domain mine", 0},
                 {"*JQT* define domain MINE", 10},
                 {"*JQT* update domain other", 11},
                 {"*JQT* define domain a=b", 3},
                 {"*JQT* define domain a b=c", 3},
                 {"*JQT* define policyset mine", 3},
                 {"*JQT* define mgmtclass mine mine default", 3},
                 {"*JQT* delete domain standard", 4},
                 {"*JQT* delete domain mine", 0},
                 {"*JQT* delete domain mine", 4},
                 {"*JQT* register node ..\\x", 0},
                 {"*JQT* register node one", 0},
                 {"*JQT* register node two", 0},
                 {"*JQT* remove node one", 0},
                 {"*JQT* remove node one", 4},
                 {"*JQT* show version one", 0},
                 {"*JQT* dump ../../x", 3},
                 {"*JQT* dump", 0},
                 {"*JQT* reclaimspace", 0}};
    for (const auto& c : cases) EXPECT_EQ(say(c.text), c.result) << c.text;
    std::u16string answer;
    EXPECT_EQ(say("*JQT* query copygroup standard", &answer), 0);
    EXPECT_NE(answer.find(u"STANDARD:STANDARD:STANDARD:STANDARD::VERE=2,VERD=1,RETE=30,RETO=60\n"),
              answer.npos);
    answer.clear();
    EXPECT_EQ(say("*JQT* query proxy", &answer), 0);
    // Of the three nodes registered, one was removed, and its rules went with it. The two that are
    // left may act for each other, which makes one rule in each direction.
    EXPECT_EQ(std::ranges::count(answer, u'\n'), 7) << "two rules";
}

TEST_F(RepositoryDatabases, dumpsWhatItHolds) {
    // Puts an entry for a node into the policy database, so that the dump has one to print too.
    EXPECT_EQ(say("*JQT* register node node"), 0);
    insert(u"a", 0, false, u"GOLD");
    EXPECT_EQ(say("*JQT* dump all.txt"), 0);
    std::ifstream file(LinuxPath(context_->root() + u"\\all.txt").c_str());
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    // The parts come from all three kinds of databases. The first object has the id 1, printed in
    // halves as 0.1, and lies in file space 1. GOLD was never defined as a class, but the object
    // keeps the name that it was given.
    for (const char* part :
         {"   reclaim interval  = 7 day(s)\n", "   mc name      = GOLD\n", "(versions=1, active objid=0.1, ",
          "   Expire Date  = (not set)\n", "verDataExists=2, verDataDeleted=1, ", "   last MC number = 1\n",
          "(objid=0.1, fsid=1, ", "obj state    = 0x01 (Active)\n"})
        EXPECT_NE(text.find(part), text.npos) << part << text;
}

}  // namespace zar
