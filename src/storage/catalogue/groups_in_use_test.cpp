/*
 * Drives a server through client sessions and reaches into its catalogue by a connection of its
 * own, to show how long a group stays for a reader. The fixture stores peer groups, reads a part
 * of a leader so that the group is in use, and lets ended versions grow old. The tests then try to
 * remove a leader or a member: 50 is the answer while a use lasts, 0 once it has ended. A sign-off
 * takes effect later than it is sent, so some tests repeat the removal until it succeeds.
 */
#include "storage/catalogue/groups_in_use.h"

#include "base/threads/threads.h"
#include "storage/catalogue/sqlite.h"
#include "storage/test_store.h"
#include "wire/group_use.h"

namespace zar {
namespace {

class UsedGroups : public ServedStore {
protected:
    std::uint64_t storeGroup(std::u16string_view member) { return storeGroup(client, fs, member); }
    // Answers with the leader's id. The leader has the same name each time, so storing a second
    // group ends the first one's leader, while the members differ by name and can be counted side
    // by side.
    static std::uint64_t storeGroup(StorageTestClient& client, std::uint32_t fs, std::u16string_view member) {
        verb::GroupHandler group;
        group.groupType = groupType::peer;
        group.action = GroupAction::open;
        EXPECT_EQ(client.begin(), Rc());
        EXPECT_EQ(send(client.line, group), Rc());
        EXPECT_EQ(client.insert(fs, u"\\g\\", member, "content"), Rc());
        group.action = GroupAction::close;
        EXPECT_EQ(send(client.line, group), Rc());
        EXPECT_EQ(client.insert(fs, u"\\", u"leader", "", ObjType::groupLeader), Rc());
        EXPECT_EQ(client.end(), 0);
        return client.leader;
    }
    // Reading is what makes the use; the data that comes back is thrown away. Where a part begins
    // with a reader's number, its length says what to do with that.
    static void use(StorageTestClient& reader, std::uint64_t leader,
                    const std::vector<ObjectPart>& parts = {{0, 512}}) {
        verb::ObjectRtrvPartial question;
        question.repository = Repository::backup;
        question.versId = leader;
        question.parts = parts;
        EXPECT_EQ(reader.begin(), Rc());
        EXPECT_EQ(send(reader.line, question), Rc());
        EXPECT_EQ(reader.answers([](const ReceivedVerb&) {}), 0);
    }
    int remove(std::uint64_t id) {
        verb::ObjectDel gone;
        gone.repository = Repository::backup;
        gone.versId = id;
        return client.change(gone);
    }
    std::size_t members() { return client.find(fs, u"\\g\\", u"*", ObjState::any).size(); }
    // All that has ended did so years ago.
    void letYearsPass() {
        SqlDatabase sql;
        ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
        // One second after the clock's zero: whatever number of days a class keeps ended versions,
        // they have passed. Active ones have NULL here and stay as they are.
        ASSERT_EQ(sql.run("UPDATE versions SET ended = 1 WHERE ended IS NOT NULL"), Rc());
        EXPECT_EQ(server.server().expire(), Rc());
    }
};

TEST_F(UsedGroups, stayUntilTheirReaderHasEnded) {
    const std::uint64_t old = storeGroup(u"1");
    StorageTestClient reader;
    ASSERT_EQ(reader.open(server.commInfo()), Rc());
    use(reader, old);
    const std::uint64_t member = client.find(fs, u"\\g\\", u"1").at(0).id;
    storeGroup(u"2");
    letYearsPass();
    EXPECT_EQ(members(), 2u) << "the rules pass over it";
    EXPECT_EQ(remove(old), 50);
    // What belongs to a group in use is kept like its leader, and so is the file space around it.
    EXPECT_EQ(remove(member), 50);
    verb::FSDel all;
    all.fsID = fs;
    all.repository = Repository::all;
    EXPECT_EQ(client.change(all), 50);

    ASSERT_EQ(send(reader.line, verb::SignOff()), Rc());
    ASSERT_EQ(reader.line.flushVerbs(), Rc());
    while (remove(member) != 0) psThreadYield();  // the server has not heard it yet
    letYearsPass();
    EXPECT_EQ(members(), 1u);
}

TEST_F(UsedGroups, goWhenTheirReaderWasSilentForAnHour) {
    const std::uint64_t group = storeGroup(u"1");
    use(client, group);
    EXPECT_EQ(remove(group), 50);
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    // The use was to last 3600 seconds from the reading: 3601 less puts its end into the past
    // without any waiting.
    ASSERT_EQ(sql.run("UPDATE groupsInUse SET until = until - 3601"), Rc());
    EXPECT_EQ(remove(group), 0);
    EXPECT_EQ(members(), 0u);
}

// Its session never signs off.
TEST_F(UsedGroups, areLetGoForAReaderThatWasKilled) {
    constexpr std::uint64_t number = 0xFEDCBA9876543211;
    const std::uint64_t group = storeGroup(u"1");
    StorageTestClient killed, other;
    ASSERT_EQ(killed.open(server.commInfo()), Rc());
    // The first part is an ordinary reading; the second one gives the use a number by which
    // another session can name it.
    use(killed, group, {{0, 512}, {number, groupUse::reader}});
    EXPECT_EQ(remove(group), 50);
    ASSERT_EQ(other.open(server.commInfo()), Rc());
    use(other, group, {{number, groupUse::letGo}});
    // Its own question made it a reader, too, so it has to sign off before the removal can
    // succeed.
    ASSERT_EQ(send(other.line, verb::SignOff()), Rc());
    ASSERT_EQ(other.line.flushVerbs(), Rc());
    while (remove(group) != 0) psThreadYield();
    EXPECT_EQ(members(), 0u);
}

// The computer that it runs on may be off for weeks.
TEST_F(UsedGroups, stayForAMachineUntilItsOwnerOrAnAdministratorEndsThat) {
    constexpr std::uint64_t number = 0xFEDCBA9876543211;
    // Each call is a session of its own that signs off, so only what is held under the number
    // outlasts it.
    const auto say = [&](std::uint64_t leader, std::uint64_t what) {
        StorageTestClient machine;
        EXPECT_EQ(machine.open(server.commInfo()), Rc());
        use(machine, leader, {{number, what}});
        EXPECT_EQ(send(machine.line, verb::SignOff()), Rc());
        EXPECT_EQ(machine.line.flushVerbs(), Rc());
    };
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    const auto uses = [&] {
        std::vector<GroupUse> all;
        EXPECT_EQ(GroupsInUse::list(sql, secondsNow(), all), Rc());
        // An `until` of 0 marks what is held; uses of sessions have an end and aren't counted.
        return std::ranges::count(all, 0, &GroupUse::until);
    };
    const std::uint64_t first = storeGroup(u"1");
    say(first, groupUse::held);
    const std::uint64_t second = storeGroup(u"2");
    letYearsPass();
    EXPECT_EQ(members(), 2u);
    EXPECT_EQ(remove(first), 50);
    EXPECT_EQ(uses(), 1);
    say(first, groupUse::letGo);
    EXPECT_EQ(uses(), 0);
    while (remove(first) != 0) psThreadYield();  // its last session still signs off

    say(second, groupUse::held);
    EXPECT_EQ(GroupsInUse::letGoAll(sql, fs), Rc());
    EXPECT_EQ(remove(second), 0);
}

// The numbers are made of names that others can guess.
TEST_F(UsedGroups, areNotLetGoByAnotherNode) {
    constexpr std::uint64_t number = 0xFEDCBA9876543211;
    const std::uint64_t group = storeGroup(u"1");
    use(client, group, {{number, groupUse::held}});
    ASSERT_EQ(send(client.line, verb::SignOff()), Rc());
    ASSERT_EQ(client.line.close(), Rc());

    EXPECT_EQ(server.server().registerNode(u"OTHER", Secret("TestPassword2")), Rc());
    StorageTestClient other;
    ASSERT_EQ(other.open(server.commInfo(), {.node = u"OTHER", .password = "TestPassword2"}), Rc());
    // A leader of its own, so that only the number is the same as the first node's.
    const std::uint64_t theirs = storeGroup(other, other.addFileSpace(u"fs"), u"1");
    use(other, theirs, {{number, groupUse::letGo}});
    SqlDatabase sql;
    ASSERT_EQ(sql.open(u"C:\\storage\\catalogue.db"), Rc());
    std::vector<GroupUse> all;
    EXPECT_EQ(GroupsInUse::list(sql, secondsNow(), all), Rc());
    // Still one: the node is part of what a reader is known by, see readerOf.
    EXPECT_EQ(std::ranges::count(all, 0, &GroupUse::until), 1);
}

}  // namespace
}  // namespace zar
