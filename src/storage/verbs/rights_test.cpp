// What each verb that names an object tells, or changes, for whoever asks: the owner, somebody else, and
// somebody to whom the owner has granted one file.
#include <gtest/gtest.h>

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "storage/catalogue/catalogue.h"
#include "storage/test_store.h"
#include "wire/archive_verbs.h"

namespace zar {
namespace {

// Checks who may see or change stored objects, with real sessions against a test server. The
// fixture stores three files both as backups and as archives, puts the backups into a group and
// grants one file to FRIEND. tells asks a question as the owner, as FRIEND and as STRANGER and
// compares the names that turn up in the answers; changes sends a change as each of them and
// expects it to work for the owner alone. The owner's changes really alter the store, so the order
// of calls within a test matters.
constexpr std::uint8_t description = 4;  // what ArchUpd changes

// The ids in backups and archives are expected in the order of the names in SetUp: index 0 is the
// granted file, the others are private.
class Rights : public ServedStore {
protected:
    // In front of each content stands a header, which parts don't count.
    static std::string contentOf(std::u16string_view name) { return "the header:" + toUtf8(name); }

    // Names, contents and descriptions say whose object it is: granted, or private.
    void SetUp() override {
        ServedStore::SetUp();
        // The name is repeated in content and description, so that told can recognise an object by
        // whichever of them an answer carries.
        for (const std::u16string_view name : {u"granted", u"private", u"private2"}) {
            ASSERT_EQ(client.store(fs, u"\\d\\", name, contentOf(name)), 0);
            backups.push_back(client.find(fs, u"\\d\\", name).at(0).id);
            verb::ArchIns insert;
            insert.fsID = fs;
            insert.objType = ObjType::file;
            insert.hl = std::u16string_view(u"\\d\\");
            insert.ll = name;
            insert.descr = name;
            ASSERT_EQ(client.begin(), Rc());
            ASSERT_EQ(send(client.line, insert, Unicode::yes), Rc());
            ASSERT_EQ(client.data(contentOf(name)), Rc());
            ASSERT_EQ(client.end(), 0);
        }
        ASSERT_EQ(client.begin(), Rc());
        // The ids of the archives are taken from a query. An answer is tried in its newer form
        // first, then in the older one; anything else adds a 0.
        ASSERT_EQ(send(client.line, about<verb::ArchQry>(u"*", u"*"), Unicode::yes), Rc());
        ASSERT_EQ(client.answers([&](const ReceivedVerb& received) {
            verb::ArchQryRespEnhanced2 answer;
            verb::ArchQryResp older;
            archives.push_back(received.read(answer).ok()  ? answer.versId
                               : received.read(older).ok() ? older.versId
                                                           : 0);
        }),
                  0);
        // The leader's name contains neither "granted" nor "private", so told does not count the
        // leader when an answer mentions it.
        ASSERT_EQ(client.store(fs, u"\\", u"leads", "", ObjType::groupLeader), 0);
        leader = client.find(fs, u"\\", u"leads", ObjState::any, ObjType::wildcard).at(0).id;
        verb::GroupHandler group;
        group.action = GroupAction::assignTo;
        group.groupType = groupType::peer;
        group.leaderId = leader;
        // The private files join as well, so a query by group has something to hold back from
        // FRIEND.
        group.objList = backups;
        ASSERT_EQ(client.change(group), 0);

        for (const std::u16string_view node : {u"FRIEND", u"STRANGER"})
            ASSERT_EQ(server.server().registerNode(node, Secret("OtherPassword1")), Rc());
        // A grant names one repository, so backups and archives need one each.
        for (const Repository repository : {Repository::backup, Repository::archive}) {
            verb::AuthDefEnhanced grant;
            grant.repository = repository;
            grant.node = std::u16string_view(u"FRIEND");
            grant.fsId = fs;
            grant.hl = std::u16string_view(u"\\d\\");
            grant.ll = std::u16string_view(u"granted");
            ASSERT_EQ(client.change(grant), 0);
        }
    }

    // The owner signs on with the server's password, the other two with the one they were
    // registered with in SetUp.
    void signOn(StorageTestClient& other, std::u16string_view node) {
        const bool owner = node == TestStorageServer::node;
        ASSERT_EQ(other.open(server.commInfo(),
                             {std::u16string(node), std::string(owner ? server.password : "OtherPassword1")}),
                  Rc());
    }

    // Which of the objects the answers tell of in any way, up to the end of them or of the session.
    template <class Question>
    std::set<std::string> told(std::u16string_view node, Question question) {
        StorageTestClient asking;
        signOn(asking, node);
        // Whoever asks, the question is about the owner's objects, if the verb has a field to say
        // so. The question is a copy, so the caller can use it for the next node.
        if constexpr (requires { question.node; }) question.node = TestStorageServer::node;
        // This verb is sent outside a transaction and its answer ends with EndNoQueryRestore; an
        // EndTxn on the way is answered and the reading goes on. For the other verbs the first
        // EndTxn is the end.
        const bool streams = Question::code == verb::NoQueryRestoreEnh::code;
        if (!streams) {
            EXPECT_EQ(asking.begin(), Rc());
        }
        EXPECT_EQ(send(asking.line, question, Unicode::yes), Rc());
        EXPECT_EQ(asking.line.flushVerbs(), Rc());
        std::string all;
        // Also ends when the session does, as after a refused retrieval. What came before that
        // still counts.
        for (ReceivedVerb verb; asking.line.receiveVerb(verb).ok();) {
            // Without its zero byte, a 16-bit letter such as 00 67 becomes the single byte 67, so
            // one search finds names of both widths.
            for (const std::uint8_t byte : verb.view().bytes())
                if (byte != 0) all += static_cast<char>(byte);  // names have 8 or 16 bits a letter
            if (verb.is<verb::EndNoQueryRestore>() || (!streams && verb.is<verb::EndTxn>())) break;
            if (!verb.is<verb::EndTxn>()) continue;
            EXPECT_EQ(send(asking.line, verb::EndTxnResp()), Rc());
            EXPECT_EQ(asking.line.flushVerbs(), Rc());
        }
        std::set<std::string> found;
        // "private" is found in "private2" as well, so the set tells which kind of object was seen
        // and not how many.
        for (const char* const name : {"granted", "private"})
            if (all.find(name) != all.npos) found.insert(name);
        return found;
    }
    template <class Question>
    void tells(const char* what, const Question& question) {
        using Names = std::set<std::string>;
        // The owner must see both names; otherwise a question that finds nothing at all would pass
        // for STRANGER.
        EXPECT_EQ(told(TestStorageServer::node, question), Names({"granted", "private"})) << what;
        EXPECT_EQ(told(u"FRIEND", question), Names({"granted"})) << what;
        EXPECT_EQ(told(u"STRANGER", question), Names()) << what;
    }

    // The change is refused to both others, and carried out for the owner.
    template <class Change>
    void changes(const char* what, const Change& change) {
        // The others go first. Once the owner's change is carried out, the object may be renamed
        // or gone, and a refusal would no longer show a missing right.
        for (const std::u16string_view node : {u"FRIEND", u"STRANGER"}) {
            StorageTestClient other;
            signOn(other, node);
            EXPECT_NE(other.change(change), 0) << what;
        }
        EXPECT_EQ(client.change(change), 0) << what;
    }

    template <class Verb>
    Verb about(std::u16string_view hl, std::u16string_view ll) const {
        // Fields that a verb lacks are skipped at compile time, so one helper serves queries,
        // changes and deletions alike. An owner, where there is one, is left open to any name.
        Verb verb;
        if constexpr (requires { verb.fsID; }) verb.fsID = fs;
        if constexpr (requires { verb.objState; }) verb.objState = ObjState::any;
        if constexpr (requires { verb.objType; }) verb.objType = ObjType::file;
        if constexpr (requires { verb.owner; }) verb.owner.setWire(anyName);
        if constexpr (requires { verb.hl; }) verb.hl = hl;
        if constexpr (requires { verb.ll; }) verb.ll = ll;
        return verb;
    }

    std::vector<std::uint64_t> backups, archives;
    std::uint64_t leader = 0;
};

TEST_F(Rights, decideWhatAnswersTell) {
    tells("BackQry", about<verb::BackQry>(u"*", u"*"));
    tells("BackQryEnhanced3", about<verb::BackQryEnhanced3>(u"*", u"*"));
    auto members = about<verb::BackQryGroups>(u"*", u"");
    members.grpLeader = leader;
    tells("BackQryGroups", members);
    members.fsID = 0;  // the group says where it lies
    tells("BackQryGroups without a file space", members);
    tells("ArchQry", about<verb::ArchQry>(u"*", u"*"));
    auto descriptions = about<verb::ArchDescQry>(u"", u"");
    descriptions.descr = std::u16string_view(u"*");
    tells("ArchDescQry", descriptions);
    verb::PITReconQry changed;
    changed.fsID = fs;
    changed.objType = ObjType::file;
    changed.action = 2;
    // The range takes in the time at which SetUp stored the files, so the dates leave none of them
    // out.
    changed.fromDate = dsDate(2000, 1, 1);
    changed.toDate = dsDate(2900, 1, 1);
    tells("PITReconQry", changed);
    verb::NoQueryRestoreEnh restore;
    restore.fsID = fs;
    restore.objType = ObjType::file;
    // Owner and both names are left open, so that only the rights narrow down what is restored.
    restore.owner.setWire(anyName);
    restore.qualifier.hl.setWire(anyName);
    restore.qualifier.ll.setWire(anyName);
    tells("NoQueryRestoreEnh", restore);
}

TEST_F(Rights, decideWhatComesByNumber) {
    // Each id is asked for on its own, because a refusal ends the retrieval and would hide what
    // happens to the ids after it.
    for (const auto* ids : {&backups, &archives})
        for (std::size_t i = 0; i < ids->size(); ++i) {
            const bool granted = i == 0;
            const std::vector<std::uint64_t> one = {(*ids)[i]};
            verb::ObjRtrv object;
            object.repository = ids == &backups ? Repository::backup : Repository::archive;
            object.versIdList = one;
            verb::ObjRtrvEnhanced enhanced;
            enhanced.repository = object.repository;
            enhanced.versIdList = one;
            verb::BackQryEnhanced3 query = about<verb::BackQryEnhanced3>(u"", u"");
            // Without a file space or names, the number alone picks the object.
            query.fsID = 0;
            query.versId = one[0];
            // The content holds the object's own name, so a size of 1 means that its data arrived.
            EXPECT_EQ(told(TestStorageServer::node, object).size(), 1u);
            EXPECT_EQ(told(u"FRIEND", object).size(), granted ? 1u : 0u);
            EXPECT_EQ(told(u"FRIEND", enhanced).size(), granted ? 1u : 0u);
            // The number of an archive finds nothing in a query for backups, even if the file is
            // granted.
            EXPECT_EQ(told(u"FRIEND", query).size(), granted && ids == &backups ? 1u : 0u);
            EXPECT_TRUE(told(u"STRANGER", object).empty());
            EXPECT_TRUE(told(u"STRANGER", enhanced).empty());
            EXPECT_TRUE(told(u"STRANGER", query).empty());
            if (ids == &archives) continue;
            // Wider than the longest of the names, "private2" with its 8 bytes, so the part takes
            // in the whole name.
            const std::vector<ObjectPart> all = {{0, 100}};
            verb::ObjectRtrvPartial part;
            part.repository = Repository::backup;
            part.versId = one[0];
            part.parts = all;
            EXPECT_EQ(told(TestStorageServer::node, part).size(), 1u);
            EXPECT_EQ(told(u"FRIEND", part).size(), granted ? 1u : 0u);
            EXPECT_TRUE(told(u"STRANGER", part).empty());
        }
}

// The steps form a chain on the same few objects, each starting from what the owner's last change
// has left behind. Moving or removing one can make a later one fail for the owner.
TEST_F(Rights, areNoneToChangeAnything) {
    changes("BackUpd", [&] {
        auto change = about<verb::BackUpd>(u"\\d\\", u"granted");
        change.actionVector = 1;
        return change;
    }());
    verb::GroupHandler group;
    group.action = GroupAction::remove;
    group.groupType = groupType::peer;
    group.leaderId = leader;
    // The list includes the file granted to FRIEND, whose request must be refused all the same.
    group.objList = backups;
    changes("GroupHandler", group);
    // From here on the backup is called "other", the name that the rebind and the deletion below
    // use.
    auto rename = about<verb::BackRename>(u"\\d\\", u"granted");
    rename.newhl = std::u16string_view(u"\\d\\");
    rename.newll = std::u16string_view(u"other");
    changes("BackRename", rename);
    changes("BackRebind", about<verb::BackRebind>(u"\\d\\", u"other"));
    changes("BackDel", about<verb::BackDel>(u"\\d\\", u"other"));
    // Comes after BackDel and goes by number: the version must still be there for the owner's call
    // to succeed.
    verb::ObjectDel remove;
    remove.versId = backups[0];
    changes("ObjectDel", remove);

    verb::ArchUpd update;
    update.versId = archives[0];
    update.actionVector = description;
    update.descr = std::u16string_view(u"other");
    changes("ArchUpd", update);
    verb::ArchRename archRename;
    archRename.fsID = fs;
    archRename.objType = ObjType::file;
    archRename.versId = archives[0];
    archRename.newhl = std::u16string_view(u"\\d\\");
    archRename.newll = std::u16string_view(u"other");
    changes("ArchRename", archRename);
    verb::ObjectSignal hold;
    const std::vector<std::uint64_t> one = {archives[0]};
    hold.versIdList = one;
    // Held first and released second, so that the archive is no longer held when ArchDel below
    // removes it.
    for (const std::uint8_t signal : {2, 3}) {  // held, and released
        hold.signalType = signal;
        changes("ObjectSignal", hold);
    }
    verb::ArchDel archDel;
    archDel.versId = archives[0];
    changes("ArchDel", archDel);

    // FRIEND tries to pass on a right and STRANGER to obtain one, and both must fail. Then the
    // owner grants STRANGER all backups of the file space, and the changes after this one must
    // still be refused to him.
    verb::AuthDefEnhanced grant;
    grant.repository = Repository::backup;
    grant.node = std::u16string_view(u"STRANGER");
    grant.fsId = fs;
    grant.hl.setWire(anyName);
    grant.ll.setWire(anyName);
    changes("AuthDefEnhanced", grant);
    verb::AuthDel revoke;
    revoke.ruleNum = 1;
    changes("AuthDel", revoke);
    auto update2 = verb::FSUpd();
    update2.fsID = fs;
    changes("FSUpd", update2);
    // Has to stay last, as it removes the file space in which the other steps work.
    verb::FSDel fsDel;
    fsDel.fsID = fs;
    fsDel.repository = Repository::all;
    changes("FSDel", fsDel);
}

// A grant belongs to the node that was registered when it was made, and does not pass to a later
// one of the same name.
TEST_F(Rights, areForWhoHasTheNameNow) {
    verb::AuthDefEnhanced grant;
    grant.repository = Repository::backup;
    grant.node = std::u16string_view(u"NOBODY");
    grant.hl.setWire(anyName);
    grant.ll.setWire(anyName);
    EXPECT_EQ(client.change(grant), 2) << "it would wait for whoever takes the name";

    // The node is removed directly in the server's catalogue file, then registered again with the
    // same name and password. Only its record is new.
    ObjectCatalogue catalogue;
    ASSERT_EQ(catalogue.open(std::u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
    StoredNode node;
    ASSERT_EQ(catalogue.findNode("FRIEND", node), Rc());
    ASSERT_EQ(catalogue.removeNode(node.id), Rc());
    ASSERT_EQ(server.server().registerNode(u"FRIEND", Secret("OtherPassword1")), Rc());
    // The same question shows FRIEND the granted file in the first test, so an empty answer here
    // means that the grant went with the old node.
    EXPECT_TRUE(told(u"FRIEND", about<verb::BackQry>(u"*", u"*")).empty());
}

}  // namespace
}  // namespace zar
