// None takes from others what they need: room for sessions, memory, the catalogue.
#include "storage/open_sessions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>

#include "base/files/files.h"
#include "platform/files/files.h"
#include "platform/processes/threads.h"
#include "platform/test_machine.h"
#include "session/codes.h"
#include "session/transport/transport.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/proxy_rights.h"
#include "storage/catalogue/write_turns.h"
#include "storage/containers/stored_places.h"
#include "storage/object_store.h"
#include "storage/processor_share.h"
#include "storage/test_store.h"

namespace zar {
namespace {

// Checks both ends of admission: a node that has its share is turned away while places are still
// free, and a full server lets a newcomer in only by ending a silent session. The places live in a
// deque because a Place can be neither copied nor moved, and emplace_back there leaves the others
// where they are.
TEST(OpenSessions, leaveRoomForOthers) {
    using Place = OpenSessions::Place;
    // With a silence of zero the test need not wait until a session counts as silent.
    OpenSessions sessions(8, std::chrono::seconds(0));
    CommObject line;
    std::deque<Place> places;
    for (const std::int64_t node : {1, 1, 2, 2, 3, 3})
        EXPECT_TRUE(places.emplace_back(sessions, line, OpenSessions::Guest{node}).isThere());
    // Only six of the eight places are taken, so the refusal comes from the node's share and not
    // from want of room.
    EXPECT_FALSE(Place(sessions, line, {1}).isThere()) << "it has its share";
    // Six and three make nine, one more than there is room for: the last gets its place only when
    // another session ends for it.
    for (const std::int64_t node : {4, 4, 5})
        EXPECT_TRUE(places.emplace_back(sessions, line, OpenSessions::Guest{node}).isThere());

    // Here nobody can have been silent for an hour, so no session may be ended for the fifth node.
    OpenSessions busy(4, std::chrono::hours(1));
    std::deque<Place> talking;
    for (const std::int64_t node : {1, 2, 3, 4})
        EXPECT_TRUE(talking.emplace_back(busy, line, OpenSessions::Guest{node}).isThere());
    EXPECT_FALSE(Place(busy, line, {5}).isThere()) << "nobody is silent";
}

// A claim on a line lasts as long as the Place that made it; nothing else has to withdraw it.
TEST(OpenSessions, tellWhoseLineItIsWhileTheyLast) {
    using Nodes = std::set<std::int64_t>;
    OpenSessions sessions(8);
    CommObject line;
    OpenSessions::Place anna(sessions, line, {1}), berta(sessions, line, {2});
    anna.claimLine("A0");
    berta.claimLine("B0");
    EXPECT_EQ(sessions.ownersOfLine("A0"), Nodes{1});
    EXPECT_EQ(sessions.ownersOfLine("A1"), Nodes());
    {
        // A second node claims the same mark: both are named while carl lives, and the end of the
        // block takes only his claim away.
        OpenSessions::Place carl(sessions, line, {3});
        carl.claimLine("A0");
        EXPECT_EQ(sessions.ownersOfLine("A0"), (Nodes{1, 3}));
    }
    EXPECT_EQ(sessions.ownersOfLine("A0"), Nodes{1});
    // Node 2 is gone from the answer: the node for which a session acts takes the place of its own
    // and is not added to it.
    berta.actFor(3);
    EXPECT_EQ(sessions.ownersOfLine("B0"), Nodes{3});
}

TEST(OpenSessions, countMemoryAndLinesOfANode) {
    OpenSessions sessions(8);
    constexpr auto most = OpenSessions::memoryOfNode;
    // Exactly the share, 268,435,456 bytes, is still granted; one byte more is not. Node 2 has an
    // account of its own, and what node 1 gives back as a negative number it can take again.
    EXPECT_TRUE(sessions.takeMemory(1, most));
    EXPECT_FALSE(sessions.takeMemory(1, 1));
    EXPECT_TRUE(sessions.takeMemory(2, 1));
    EXPECT_TRUE(sessions.takeMemory(1, -most));
    EXPECT_TRUE(sessions.takeMemory(1, 1));
    // The bound ends the loop even if mayLog went on saying yes, and the check behind it would
    // then fail.
    int lines = 0;
    while (sessions.mayLog(1) && lines < 10'000) ++lines;
    EXPECT_LT(lines, 10'000);
    EXPECT_TRUE(sessions.mayLog(2));
}

// A transport without a partner that remembers whether it was aborted. partnerIsGone reports just
// that, so the test below can see through the CommObject which sessions were ended.
class NoLine final : public StreamTransport {
    void abort() override { ended_ = true; }
    Rc close() override { return {}; }
    bool partnerIsGone() const override { return ended_; }
    Rc read(std::span<std::uint8_t>) override { return rc::connectionClosed; }
    Rc write(ByteView) override { return {}; }
    Rc flush() override { return {}; }
    void whenSilent(std::chrono::milliseconds, std::function<bool(const std::stop_token&)>) override {}

    bool ended_ = false;
};

// A right that ends takes its sessions along.
TEST(OpenSessions, endWithWhatTheyStandOn) {
    TestProcess process;
    ObjectStore store(u"C:\\storage", 1 << 20);
    ASSERT_EQ(store.open(), Rc());
    CataloguePool::Lease catalogue;
    ASSERT_EQ(store.catalogues.borrow(catalogue), Rc());
    std::map<std::string, StoredNode> nodes;
    // All keys are set at 7, the same number that the sessions below give as the password they
    // have proven.
    for (const std::string name : {"ANNA", "BOX", "CARL"}) {
        nodes[name].name = name;
        nodes[name].keysSet = 7;
        ASSERT_EQ(catalogue->saveNode(nodes[name]), Rc());
    }
    // The one right there is: BOX may act for ANNA, as the box session does below.
    const std::vector<ProxyRight> lines = {{u"BOX", u"ANNA"}};
    ASSERT_EQ(enactProxies(*catalogue, lines), Rc());

    // The place keeps a reference to the line, so the line is declared first: it is built before
    // the place and destroyed after it.
    struct Session {
        Session(ObjectStore& store, std::int64_t node) : place(store.sessions, line, {node, false, "", 7}) {
            line.adopt(CommMethod::tcpip, std::make_unique<NoLine>());
        }
        bool isOpen() { return !line.partnerIsGone(); }
        CommObject line;
        OpenSessions::Place place;
    };
    Session anna(store, nodes["ANNA"].id), box(store, nodes["BOX"].id), carl(store, nodes["CARL"].id);
    box.place.actFor(nodes["ANNA"].id);
    // Rights and passwords still fit, so nobody ends. Without this check the later calls could end
    // sessions for some other reason unnoticed.
    store.endShutOut();
    EXPECT_TRUE(anna.isOpen() && box.isOpen() && carl.isOpen());

    // The empty list takes the right away. The password of box is still the current one, so it can
    // end only for the node it acts for.
    ASSERT_EQ(enactProxies(*catalogue, {}), Rc());
    store.endShutOut();
    EXPECT_FALSE(box.isOpen()) << "acts for a node without a right";
    // Both nodes get a newer password while their sessions have proven the one of 7. anna learns
    // the 8 before the next check; carl is left with the 7.
    nodes["ANNA"].keysSet = nodes["CARL"].keysSet = 8;
    ASSERT_EQ(catalogue->saveNode(nodes["ANNA"]), Rc());
    ASSERT_EQ(catalogue->saveNode(nodes["CARL"]), Rc());
    anna.place.learn(8);
    store.endShutOut();
    EXPECT_TRUE(anna.isOpen()) << "has set the password itself";
    EXPECT_FALSE(carl.isOpen()) << "knows an older one";
}

// Runs in a thread of its own, since priorities belong to a thread: whatever is left changed, even
// by the trial below, goes away with it.
TEST(ProcessorShare, ofEightThreadsIsAboutThatOfOne) {
    const auto priority = [] { return GetThreadPriority(GetCurrentThread()); };
    std::thread([&] {
        const int usual = priority();
        const bool mayComeBack =
            SetThreadPriority(GetCurrentThread(), usual - 1) && SetThreadPriority(GetCurrentThread(), usual);
        if (!mayComeBack) return;                  // then nothing happens
        // The logarithm of 8 to the base 1.25 is about 9.3, cut to 9 steps. For one thread it is
        // 0, which leads back to the usual priority at the end.
        const int low = std::max(usual - 9, -19);  // the tests may run at a low one already
        shareProcessorWith(8);
        EXPECT_EQ(priority(), low);
        WriteTurns turns;
        turns.lock();
        EXPECT_EQ(priority(), usual) << "others wait for it";
        turns.unlock();
        EXPECT_EQ(priority(), low);
        shareProcessorWith(1);
        EXPECT_EQ(priority(), usual);
    }).join();
}

// Two WriteTurns, each with its own handle to one file, behave like two processes. The third
// handle only looks whether somebody waits.
TEST(WriteTurns, goToOtherProcessesInBetween) {
    TestMachine machine;
    machine.write("file", "");
    FileHandle files[3];
    for (FileHandle& file : files)
        ASSERT_EQ(psFileOpen(file, u"C:\\file", GENERIC_READ | GENERIC_WRITE,
                             FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING),
                  Rc());
    WriteTurns here, there;
    here.shareBy(files[0].get());
    there.shareBy(files[1].get());
    std::string order;
    std::mutex orderMutex;  // the thread sanitizer knows nothing of locked files
    const auto note = [&](const char* who) {
        const std::lock_guard guard(orderMutex);
        order += who;
    };
    here.lock();
    std::thread other([&] {
        const std::lock_guard turn(there);
        note("there ");
    });
    // Until it stands in the door.
    while (LockFile(files[2].get(), 0, 2, 1, 0)) {
        // The probe got the byte, so nobody stands there yet. It has to be given back at once, or
        // it would itself keep the other out. The byte lies at 2 * 2^32, far behind the end of the
        // empty file, where locks are possible too.
        ASSERT_TRUE(UnlockFile(files[2].get(), 0, 2, 1, 0));
        std::this_thread::yield();
    }
    // Asks again right after letting go. The one that waited must still come first, or a busy
    // process could keep the turn to itself.
    here.unlock();
    here.lock();
    note("here");
    here.unlock();
    other.join();
    EXPECT_EQ(order, "there here");
}

// One object with 1500 versions, made through a real client session, and a second connection to
// the same database by which the tests count and change rows directly.
class LongHistories : public ServedStore {
protected:
    static constexpr int versions = 1500;
    void SetUp() override {
        // DEFAULT keeps every version, so that the long history can arise at all; LAST keeps a
        // single one.
        server.server().setSettings(settingsWith(
            process.machine, "CLASS ALL nolimit nolimit nolimit nolimit DEFAULT\nCLASS LAST 1 0 0 0\n"));
        ServedStore::SetUp();
        for (int i = 0; i < versions; ++i) {
            // Transactions of a hundred, fifteen in all. The number of versions has to be a
            // multiple of a hundred, or the last transaction would stay open.
            if (i % 100 == 0) {
                ASSERT_EQ(client.begin(), Rc());
            }
            ASSERT_EQ(client.insert(fs, u"\\", u"a", ""), Rc());
            if (i % 100 == 99) {
                ASSERT_EQ(client.end(), 0);
            }
        }
        ASSERT_EQ(catalogue.open(std::u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
    }
    // Gives -1 when there is no value, which none of the expected counts equals.
    std::int64_t count(const char* question) {
        Rc rc;
        return catalogue.sql().value(rc, question).value_or(-1);
    }
    verb::BackRebind rebind(std::uint32_t mgmtClass) const {
        verb::BackRebind verb;
        verb.fsID = fs;
        verb.objType = ObjType::file;
        verb.hl = std::u16string_view(u"\\");
        verb.ll = std::u16string_view(u"a");
        verb.newMgmtClass = mgmtClass;
        return verb;
    }
    ObjectCatalogue catalogue;
};

// A rebinding moves the newest version at once and the older ones only after a time of waiting.
TEST_F(LongHistories, followTheirNewestVersionToItsClass) {
    // Far more than any client asks for, and refused as a whole.
    ASSERT_EQ(client.begin(), Rc());
    for (int i = 0; i < 100'000; ++i) ASSERT_EQ(send(client.line, rebind(77), Unicode::yes), Rc());
    EXPECT_NE(client.end(), 0);
    EXPECT_EQ(count("SELECT count(*) FROM versions WHERE mgmtClass = 77"), 0);

    ASSERT_EQ(client.begin(), Rc());
    // The classes alternate between 77 and 78; the last verb has i = 7999, which is odd, so 78 is
    // what remains.
    for (int i = 0; i < 8'000; ++i) ASSERT_EQ(send(client.line, rebind(77 + i % 2), Unicode::yes), Rc());
    EXPECT_EQ(client.end(), 0);
    EXPECT_EQ(count("SELECT count(*) FROM versions WHERE mgmtClass = 78"), 1) << "it may be a slip";

    // Moves the due times back by thirty days in place of waiting; then the clean-up takes all
    // 1500 versions along and nothing stays unsettled.
    ASSERT_EQ(catalogue.sql().run("UPDATE unsettled SET due = due - 30 * 86400"), Rc());
    ASSERT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    EXPECT_EQ(count("SELECT count(*) FROM versions WHERE mgmtClass = 78"), versions);
    EXPECT_EQ(count("SELECT count(*) FROM unsettled"), 0);
}

// Others write between them.
TEST_F(LongHistories, areThinnedSomeAtATime) {
    for (int i = 0; i < 2; ++i) EXPECT_EQ(client.store(fs, u"\\", u"b", ""), 0);
    SqlDatabase& sql = catalogue.sql();
    // Forty copies of each ended version, with ids moved by multiples of 100,000 so that they do
    // not meet the old ones. The history of "a" grows to 1 + 1499 * 41 = 61,460 versions, that of
    // "b" to 2 + 40 = 42.
    ASSERT_EQ(
        sql.run("WITH RECURSIVE copies(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM copies WHERE n < 40) "
                "INSERT INTO versions(id, directory, name, type, mgmtClass, copyGroup, inserted, ended, "
                "start, length, crc, flags, owner, info) SELECT id + n * 100000, directory, name, type, "
                "mgmtClass, copyGroup, inserted, ended, 0, 0, 0, 0, owner, info FROM versions, copies "
                "WHERE ended IS NOT NULL"),
        Rc());
    ASSERT_EQ(sql.run("UPDATE versions SET mgmtClass = (SELECT number FROM classes WHERE name = 'LAST')"),
              Rc());
    std::vector<std::vector<std::uint8_t>> names;
    {
        SqlRows rows = sql.query("SELECT DISTINCT wholeName FROM versions ORDER BY 1");
        while (rows.next()) names.push_back(copied(rows.bytes(0)));
    }
    const std::int64_t directory = count("SELECT DISTINCT directory FROM versions");
    const PolicySet policy = server.server().settings().policy;
    ASSERT_EQ(changeObjects(catalogue, policy, nullptr,
                            [&](ObjectChanges& changes) {
                                FirstFailure failure;
                                // Names come in order, "a" first. Its history uses up what one
                                // transaction may remove, so "b" keeps its 42 versions for now and
                                // leavesVersions says that work remains.
                                for (const auto& name : names) failure.note(changes.thin(directory, name));
                                EXPECT_TRUE(changes.leavesVersions());
                                return failure.result();
                            }),
              Rc());
    EXPECT_EQ(count("SELECT count(*) FROM versions"), 1 + 42);
    // The clean-up finishes what was left: one version for each of the two names.
    ASSERT_EQ(server.server().cleanUp(std::chrono::hours(1)), Rc());
    EXPECT_EQ(count("SELECT count(*) FROM versions"), 2);
    EXPECT_EQ(count("SELECT count(*) FROM unsettled"), 0);
}

// What counts is how often objects are named, not how many there are: 3000 mentions of one id
// pass, 300,000 in one transaction are refused.
TEST_F(LongHistories, areNoWayToNameTheSameObjectsForEver) {
    verb::GroupHandler group;
    group.action = GroupAction::assignTo;
    group.groupType = 1;
    const std::vector<std::uint64_t> members(
        3000, static_cast<std::uint64_t>(count("SELECT min(id) FROM versions")));
    group.leaderId = static_cast<std::uint64_t>(count("SELECT max(id) FROM versions"));
    group.objList = members;
    for (const int verbs : {1, 100}) {
        ASSERT_EQ(client.begin(), Rc());
        for (int i = 0; i < verbs; ++i) ASSERT_EQ(send(client.line, group), Rc());
        EXPECT_EQ(client.end() == 0, verbs == 1);
    }
}

}  // namespace
}  // namespace zar
