/*
 * Plays a server's part of a conversation and checks what becomes of it: objects read from
 * queries, attribute blocks turned to bytes and back, and the questions that need several verbs or
 * a tree of directories. A test first queues answers with says(), then sends the query and reads
 * until the result is no longer ok. The fixture holds one well-formed answer, `plain`, which tests
 * change in place and queue again, so a change stays in force for later answers of the same test.
 * `vote` and `reason` decide how the scripted server ends a query.
 */
#include "verbs/backup_answers.h"

#include <gtest/gtest.h>

#include <random>

#include "base/codes.h"
#include "base/text/case_map.h"
#include "filedata/fs_types.h"
#include "options/codes.h"
#include "session/session.h"
#include "verbs/backup_queries.h"
#include "verbs/codes.h"
#include "verbs/high_level_queries.h"
#include "verbs/network_attributes.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

struct Answers : testing::Test, Conversation {
    Answers() {
        attrib_t attrib;
        // Needs more than 32 bits, so a size that loses its upper half on the way shows up in the
        // comparison.
        attrib.fileSize = 0x123456789A;
        attrib.dep.ftLastWriteTime = 77;
        AttribToNet(attrib, block);
        plain.fsID = 7;
        plain.objType = ObjType::file;
        plain.objState = ObjState::active;
        // Names stand here as the server sends them, with the delimiter at the end of the path.
        // The reader moves it: "\home\" and "a.txt" are delivered as "\home" and "\a.txt".
        plain.hl = u"\\home\\";
        plain.ll = u"a.txt";
        plain.mgmtClass = plain.copyGroup = 1;
        plain.versId = 5;
        plain.insDate = dsDate(2020, 3, 2, 4, 5, 6);
        // The answer looks at `block` and has no copy. A test that makes `block` longer must
        // assign it again, since the vector may move its bytes; changing a byte in place needs no
        // new assignment.
        plain.objInfo = block;
    }

    // Everything that a query brings, as "path name" with "|" between; the last result.
    Rc readAll(std::string& names, std::size_t* skipped = nullptr) {
        names.clear();
        EXPECT_EQ(cuBackQryEnh(session(), {.spec = fileSpec_t()}), Rc());
        BackupAnswers answers(session());
        Rc rc;
        // The loop also stops at rc::finished, which does not count as ok, so the caller can tell
        // a regular end from an abort by the result.
        while ((rc = cuGetBackQryResp(answers, object)).ok())
            names += toUtf8(object.hl) + " " + toUtf8(object.ll) + "|";
        // Has to come after the loop, because unreadable objects are counted while the answers are
        // being read.
        if (skipped) *skipped = answers.skipped();
        return rc;
    }

    std::vector<std::uint8_t> block;
    verb::BackQryRespEnhanced3 plain;
    BackupObject object;
};

TEST_F(Answers, bringEachObjectWithItsRecordAndAttributes) {
    verb::BackQryRespEnhanced3 delta = plain;
    delta.objType = ObjType::delta;
    delta.groupType = groupType::delta;
    delta.groupObjId = 9;
    delta.restoreOrder = {1, 2, 3, 4, 5};
    delta.baseRestoreOrder = {6, 7, 8, 9, 10};
    delta.baseObjInfo = block;
    delta.isGroupLeader = 1;
    // The first group's number does not fit into 32 bits; cut short, it would become 1 and the
    // comparison of the groups below would fail.
    const std::vector<GroupMember> groups = {{2, 0x100000001}, {4, 3}};
    delta.groupInfo = groups;
    says(delta);
    ASSERT_EQ(cuBackQryEnh(session(), {.spec = fileSpec_t()}), Rc());
    // The groups are compared further down, so they have to be asked for here.
    BackupAnswers answers(session(), BackupAnswers::Members::yes);
    ASSERT_EQ(cuGetBackQryResp(answers, object), Rc());
    EXPECT_EQ(object.fsID, 7u);
    EXPECT_EQ(object.hl, u"\\home");
    EXPECT_EQ(object.ll, u"\\a.txt");
    EXPECT_EQ(object.attrib.fileSize, 0x123456789Au);
    EXPECT_EQ(object.attrib.dep.ftLastWriteTime, 77u);
    ASSERT_TRUE(object.attrib.mgmtClass);
    EXPECT_EQ(object.attrib.mgmtClass->name, u"DEFAULT");
    EXPECT_EQ(object.record.objId, 5u);
    EXPECT_EQ(object.record.restoreOrder, (RestoreOrder{1, 2, 3, 4, 5}));
    EXPECT_EQ(object.record.baseRestoreOrder, (RestoreOrder{6, 7, 8, 9, 10}));
    ASSERT_TRUE(object.baseAttrib);
    EXPECT_EQ(object.baseAttrib->fileSize, 0x123456789Au);
    EXPECT_TRUE(object.isGroupLeader);
    EXPECT_EQ(object.record.groupMembers, groups);
    EXPECT_EQ(cuGetBackQryResp(answers, object), rc::finished);
    // Asking again after the end gives the same result and does not wait for another answer.
    EXPECT_EQ(cuGetBackQryResp(answers, object), rc::finished);
}

TEST_F(Answers, comeInOlderFormsToo) {
    verb::BackQryResp old;
    old.fsID = 7;
    old.objType = ObjType::directory;
    old.hl = u"\\";
    old.ll = u"home";
    // One 64-bit number in this old form. Its upper half 5 and lower half 6 become the last two of
    // the five parts of a RestoreOrder, and the first three stay 0.
    old.restoreOrder = 0x500000006;
    old.objInfo = block;
    says(old);
    // Has no file space and here no last name either. It follows an answer with fsID 7 into the
    // same `object`, so the 0 expected below also shows that nothing of the previous answer is
    // left.
    verb::BackActiveQryResp active;
    active.hl = u"\\";
    active.objInfo = block;
    says(active);
    ASSERT_EQ(cuBackActiveQry(session(), 7, ObjType::directory), Rc());
    BackupAnswers answers(session());
    ASSERT_EQ(cuGetBackQryResp(answers, object), Rc());
    // A path of nothing but the delimiter becomes empty, as the delimiter has moved to the front
    // of the last name.
    EXPECT_EQ(object.hl, u"");
    EXPECT_EQ(object.ll, u"\\home");
    EXPECT_EQ(object.record.restoreOrder, (RestoreOrder{0, 0, 0, 5, 6}));
    ASSERT_EQ(cuGetBackQryResp(answers, object), Rc());
    EXPECT_EQ(object.ll, u"\\");  // the root
    EXPECT_EQ(object.fsID, 0u);
}

// An object that can't be read must not end the query: it is left out and counted, and the one
// behind it still arrives.
TEST_F(Answers, skipAndCountWhatNobodyCanRead) {
    const std::vector<std::uint8_t> unknown = {3, 0, 22, 0, 0};
    std::vector<std::uint8_t> newer = block;
    // The first byte alone is changed. A block of a newer version is still read, unlike the
    // unknown one above.
    newer[0] = 12;
    // Makes paths on both sides of the limit: path(6000) has 5991 letters and the delimiter, 5992
    // characters in all, and path(6001) has one more. The first is delivered, the second skipped.
    const auto path = [](std::size_t bytes) { return std::u16string(bytes - 1 - 8, u'x') + u"\\"; };
    const std::u16string longest = path(6000), tooLong = path(6001);
    const struct {
        const char* what;
        std::u16string_view hl;
        ByteView objInfo;
        bool delivered;
    } cases[] = {
        {"unknown version", u"\\", unknown, false},
        {"newer version", u"\\", newer, true},
        {"cut short", u"\\", ByteView(block).first(30), false},
        {"empty", u"\\", {}, false},
        {"6000 bytes of path", longest, block, true},
        {"6001 bytes of path", tooLong, block, false},
    };
    for (const auto& c : cases) {
        plain.hl = c.hl;
        plain.ll = u"first";
        plain.objInfo = c.objInfo;
        says(plain);
        // The second answer is sound in each case, so whatever is missing from the names is due to
        // the first.
        plain.hl = u"\\";
        plain.ll = u"second";
        plain.objInfo = block;
        says(plain);
        std::string names;
        std::size_t skipped = 0;
        EXPECT_EQ(readAll(names, &skipped), rc::finished) << c.what;
        EXPECT_EQ(names.find("first") != std::string::npos, c.delivered) << c.what;
        // The blank in front is the separator that readAll() puts after the path, which is empty
        // here.
        EXPECT_TRUE(names.ends_with(" \\second|")) << c.what;
        EXPECT_EQ(skipped, c.delivered ? 0u : 1u) << c.what;
    }
}

// No object is queued, so the result comes from the vote alone: a commit gives rc::finished, and
// an abort hands its reason through, 2 as well as 5.
TEST_F(Answers, endAsTheServerVotes) {
    const struct {
        Vote vote;
        std::uint16_t reason;
        Rc result;
    } cases[] = {{Vote::commit, 0, rc::finished}, {Vote::abort, 2, 2}, {Vote::abort, 5, 5}};
    for (const auto& c : cases) {
        vote = c.vote;
        reason = c.reason;
        std::string names;
        EXPECT_EQ(readAll(names), c.result);
    }
}

TEST_F(Answers, thatNobodyReadDoNotReachTheNextQuery) {
    // One of the 30 is read below. The other 29 have to be gone when `answers` goes out of scope,
    // or the next query would take them for its own.
    for (int i = 0; i < 30; ++i) says(plain);
    {
        ASSERT_EQ(cuBackQryEnh(session(), {.spec = fileSpec_t()}), Rc());
        BackupAnswers answers(session());
        ASSERT_EQ(cuGetBackQryResp(answers, object), Rc());
    }
    plain.ll = u"other";
    says(plain);
    std::string names;
    EXPECT_EQ(readAll(names), rc::finished);
    // Compares the whole text, so a single leftover "a.txt" would be noticed.
    EXPECT_EQ(names, "\\home \\other|");
}

TEST_F(Answers, anotherVerbEndsTheConversation) {
    says(verb::FSQryResp());
    std::string names;
    EXPECT_EQ(readAll(names), rc::outOfSequence);
    // After a verb out of place nobody knows what else is under way, so the session can't be used
    // for another query.
    EXPECT_FALSE(session().isSignedOn());
}

// With this flag the date of each version goes into its name, so that several versions of one file
// don't collide. The extension is repeated behind the date, which keeps the type of the file
// recognisable.
TEST_F(Answers, nameEachVersionWhenAllAreWanted) {
    setTestFlag(TEST_GETALLVERSIONS);
    // Too long to take the date as it is. 488 letters, "..." and the 19 characters of
    // "-SM[20200302040506]" make 510, or 511 with the delimiter in front.
    const std::u16string full(500, u'n');
    const struct {
        std::u16string_view name;
        std::string wanted;
    } cases[] = {
        {u"a.txt", "a.txt-SM[20200302040506].txt"},
        {u"plain", "plain-SM[20200302040506]"},
        {full, std::string(488, 'n') + "...-SM[20200302040506]"},
    };
    for (const auto& c : cases) {
        plain.ll = c.name;
        says(plain);
        std::string names;
        EXPECT_EQ(readAll(names), rc::finished);
        EXPECT_EQ(names, "\\home \\" + c.wanted + "|");
    }
}

TEST_F(Answers, getTheCaseOfTheirNamesBack) {
    setTestFlag(TEST_CASESENSITIVE, false);
    std::u16string hl = u"\\Home", ll = u"\\a.Txt";
    const CaseMap path = UpperCase(hl), name = UpperCase(ll);
    // Behind the attributes come the length of the path's case map in one byte, then that map,
    // then the name's map, which has no length of its own and reaches to the end of the block.
    block.push_back(static_cast<std::uint8_t>(path.size()));
    block.insert(block.end(), path.begin(), path.end());
    block.insert(block.end(), name.begin(), name.end());
    // Needed again because the inserts above may have moved the bytes of `block`.
    plain.objInfo = block;
    plain.hl = u"\\HOME\\";
    plain.ll = u"A.TXT";
    for (const std::uint8_t client : {1, 2}) {  // programs keep their names as they are
        // Changed in place, so `plain.objInfo` sees it. With 1 the names get their case back from
        // the maps; with 2 the maps are ignored and the upper-case names stay.
        block[7] = client;
        says(plain);
        std::string names;
        EXPECT_EQ(readAll(names), rc::finished);
        EXPECT_EQ(names, client == 1 ? "\\Home \\a.Txt|" : "\\HOME \\A.TXT|");
    }
}

// Attributes are bytes from outside.
TEST(NetworkAttributes, anyBlockIsReadOrRefused) {
    std::vector<std::uint8_t> block;
    AttribToNet(attrib_t(), block);
    block.insert(block.end(), {0xFF, 0, 0, 0, 2, 1, 2, 3});
    // A fixed seed gives the same 20000 blocks in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::size_t readable = 0;
    setTestFlag(TEST_CASESENSITIVE, false);
    for (int i = 0; i < 20000; ++i) {
        std::vector<std::uint8_t> damaged = block;
        // The first change may hit the whole block; the other two go to the first 24 bytes, so
        // that the front of the block is damaged far more often than the rest.
        for (int k = 0; k < 3; ++k)
            damaged[random() % (k ? 24 : damaged.size())] = static_cast<std::uint8_t>(random());
        // About one block in four is also cut to a random length, which may be 0.
        damaged.resize(random() % 4 ? damaged.size() : random() % damaged.size());
        attrib_t attrib;
        std::u16string hl = u"\\HOME", ll = u"\\A";
        readable += NetToAttrib(damaged, attrib).ok();
        // Called even when the attributes were refused, since it has to cope with the same damaged
        // bytes by itself.
        CnvtName(damaged, hl, ll);
        // "\HOME" has five characters. A damaged case map may change the case of letters but not
        // the length of the name.
        EXPECT_EQ(hl.size(), 5u);
    }
    // This test has no fixture, so it takes back the flag it has set.
    clearTestFlags();
    // Guards the test itself: if nearly all blocks were refused, the reading behind the first
    // checks would hardly be tried.
    EXPECT_GT(readable, 100u);
}

TEST(NetworkAttributes, comeBackAsTheyWere) {
    attrib_t attrib;
    attrib.type = objectType::directory;
    // The last bit lies above the lower 16, so flags kept in 16 bits would lose it.
    attrib.flags = attribFlag::compressed | attribFlag::encrypted | attribFlag::migrated | 0x10000;
    attrib.encrAlg = EncrAlg::aes256;
    attrib.flags2 = attribFlag2::clientDedup | attribFlag2::realFSInHL;
    attrib.mod = 3;
    attrib.attrOnly = true;
    attrib.dep.hardLinksHash = 0x1122334455667788;
    std::vector<std::uint8_t> block;
    AttribToNet(attrib, block);
    EXPECT_EQ(block.size(), 22u + 169u);
    attrib_t back;
    // Set before reading, to show that NetToAttrib adds the flags of the block to these bits and
    // does not overwrite them.
    back.flags = 0x3;  // the binding stays
    ASSERT_EQ(NetToAttrib(block, back), Rc());
    EXPECT_EQ(back.flags, attrib.flags | 0x3);
    EXPECT_EQ(back.type, attrib.type);
    EXPECT_EQ(back.encrAlg, attrib.encrAlg);
    EXPECT_EQ(back.flags2, attrib.flags2);
    EXPECT_EQ(back.mod, 3);
    EXPECT_TRUE(back.attrOnly);
    EXPECT_EQ(back.dep.hardLinksHash, attrib.dep.hardLinksHash);
}

// --- Questions that are answered by more than one verb ---

struct HighLevel : Answers {
    // Queues one version in January 2020. Whatever else a test has set in `plain`, such as groups
    // or the object type, goes along with it.
    void version(std::uint8_t day, std::uint64_t id, std::u16string_view name = u"a") {
        plain.insDate = dsDate(2020, 1, day);
        plain.versId = id;
        plain.ll = name;
        says(plain);
    }
    fileSpec_t spec = fmNewFileSpec(u"\\\\host\\c$", u"\\home", u"\\a");
    FoundVersion found;
};

TEST_F(HighLevel, theNewestVersionIsNeverLaterThanWasAsked) {
    const auto ask = [&](std::uint8_t lastDay) {
        // Neither the first nor the last answer is the newest, so the right one is found only by
        // comparing dates.
        version(5, 50);
        version(9, 90);
        version(7, 70);
        EXPECT_EQ(hlQryNewestBackup(session(), {.spec = spec, .notAfter = dsDate(2020, 1, lastDay)}, found),
                  Rc());
        return found.record.objId;
    };
    EXPECT_EQ(ask(31), 90u);
    // The limit is inclusive: the version of the 9th still counts when the 9th is asked for.
    EXPECT_EQ(ask(9), 90u);
    EXPECT_EQ(ask(8), 70u);
    // All versions are too new. That is a success with an empty result, unlike the abort below,
    // where the server has no match at all. `found` is reused, so it must also be emptied of the
    // 70 from before.
    EXPECT_EQ(ask(4), 0u);
    EXPECT_FALSE(found.found());

    vote = Vote::abort;
    reason = abortReason::noMatch;
    EXPECT_EQ(hlQryNewestBackup(session(), {.spec = spec}, found), Rc(abortReason::noMatch));
}

TEST_F(HighLevel, groupsAreToldFromEachOther) {
    // The object belongs to groups 10 and 11, while groupObjId below names 10 alone. `ledBy` goes
    // by groupObjId and so refuses 11; `member` goes by this list and accepts it.
    const std::vector<GroupMember> groups = {{2, 10}, {2, 11}};
    const auto ask = [&](GroupCheck::Kind kind, std::uint64_t group) {
        plain.groupInfo = groups;
        plain.groupObjId = 10;
        version(1, 1);
        return hlQryObjList(session(), {.spec = spec}, {kind, group}, found);
    };
    EXPECT_EQ(ask(GroupCheck::Kind::none, 0), Rc());
    EXPECT_EQ(ask(GroupCheck::Kind::ledBy, 10), Rc());
    EXPECT_EQ(ask(GroupCheck::Kind::ledBy, 11), Rc(abortReason::noMatch));
    // Membership has a result code of its own, so a caller that checks for plain success would
    // miss it.
    EXPECT_EQ(ask(GroupCheck::Kind::member, 11), rc::groupMember);
    EXPECT_EQ(ask(GroupCheck::Kind::member, 12), Rc(abortReason::noMatch));
    EXPECT_EQ(got<verb::BackQry>().objState, ObjState::any);

    version(1, 1);
    version(2, 2);
    EXPECT_EQ(hlQryObjectVersion(session(), {.spec = spec}, 11, found), Rc());
    // Both versions belong to group 11; the one of the later day is taken.
    EXPECT_EQ(found.record.objId, 2u);
    version(1, 1);
    EXPECT_EQ(hlQryObjectVersion(session(), {.spec = spec}, 12, found), Rc(abortReason::noMatch));
    session().abort();
    // A broken connection must not look like "no such object", or a caller would go on as if the
    // server had answered.
    EXPECT_TRUE(isCommFailure(hlQryObjectVersion(session(), {.spec = spec}, 11, found)));
}

TEST_F(HighLevel, anObjectOfTheSameKeyIsNotTakenForAnother) {
    ServerObjectTable table;
    const std::uint32_t key = hlServerListKey(u"\\d", u"\\wanted");
    FoundVersion other;
    other.hl = u"\\d";
    other.ll = u"\\other";
    // Stored on purpose under the key of the wanted name. A key alone proves nothing, so the
    // search has to compare the names too, and the table has to keep both entries under one key.
    table.emplace(key, other);
    EXPECT_EQ(hlFindOneGroupObjInServerList(table, u"\\d", u"\\wanted"), nullptr);
    FoundVersion wanted = other;
    wanted.ll = u"\\wanted";
    table.emplace(key, wanted);
    EXPECT_EQ(hlFindOneGroupObjInServerList(table, u"\\d", u"\\wanted")->ll, u"\\wanted");
}

TEST_F(HighLevel, directoriesOfTheServerBecomeATree) {
    DirTree tree{NameOrder(spec)};
    // The star is part of the directory's name here and must reach the server as an ordinary
    // character.
    spec.hl = u"\\home*";
    plain.objType = ObjType::directory;
    plain.hl = u"\\home*\\";
    version(1, 1, u"d");
    EXPECT_EQ(hlQryServerDirs(session(), {.spec = spec}, tree), Rc());
    EXPECT_EQ(count(), 2);  // the directory itself, then everything below
    EXPECT_EQ(got<verb::BackQry>().objType, ObjType::directory);
    const ByteView path = got<verb::BackQry>().hl.wire();
    EXPECT_EQ(std::string(path.begin(), path.end()), "\\home*\\\x18\\");
    ASSERT_NE(tree.dtFindDir(u"\\home*\\d"), nullptr);
    EXPECT_TRUE(tree.dtFindDir(u"\\home*\\d")->attrib());

    // Who may only see his own objects learns the directories from his files.
    session().attr.names.setOwner(u"frida");
    DirTree own{NameOrder(spec)};
    plain.objType = ObjType::file;
    version(1, 1, u"file");
    EXPECT_EQ(hlQryServerDirs(session(), {.spec = fmNewFileSpec(u"", u"", u"")}, own), Rc());
    EXPECT_EQ(got<verb::BackQry>().objType, ObjType::directory) << "the root is asked for by itself";
    EXPECT_EQ(own.dtCountDirs(), 2u);
    // Known only from the path of a file: the directory has its place in the tree, but no answer
    // brought attributes for it.
    EXPECT_EQ(own.dtFindDir(u"\\home*")->attrib(), nullptr);
    vote = Vote::abort;
    reason = abortReason::noMatch;
    EXPECT_EQ(hlQryServerDirs(session(), {.spec = fmNewFileSpec(u"", u"", u"")}, own),
              Rc(abortReason::noMatch));
}

TEST_F(HighLevel, localDirectoriesBecomeATree) {
    // "b" and "B" must stay two directories. "t/a" is a file and "elsewhere" lies outside the
    // scan, so neither may turn up in the tree.
    for (const char* name : {"t/b/deep/x", "t/B/x", "t/a", "elsewhere/x"}) process.machine.write(name, "1");
    FsTypes types;
    const Present<FsTypes> present(types);
    DirTree tree{NameOrder(spec)};
    EXPECT_EQ(hlReadLocalDirs({.scan = {.directory = fmNewFileSpec(u"C:", u"\\t", u"")}}, tree), Rc());
    std::string paths;
    DirTreeWalk walk(tree);
    while (const DirNode* directory = walk.dtGetNextDir()) {
        EXPECT_TRUE(directory->attrib()) << toUtf8(directory->name());
        paths += toUtf8(walk.parentPath()) + toUtf8(directory->name()) + " ";
    }
    // The blank at the start is the root, whose name is empty. A directory comes before those
    // below it.
    EXPECT_EQ(paths, " \\B \\b \\b\\deep ");
}

}  // namespace
}  // namespace zar
