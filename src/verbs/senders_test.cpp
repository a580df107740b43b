// What the senders of this room put on the wire.
#include <gtest/gtest.h>

#include "base/codes.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "verbs/backup_inserts.h"
#include "verbs/backup_queries.h"
#include "verbs/backup_updates.h"
#include "verbs/file_space_verbs.h"
#include "verbs/restore_queries.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

using enum ServerFunction;

// Each test talks to a test peer through Conversation: serverHas sets what the server can do, got
// reads back a verb that was sent, and count tells how many came since it was last asked, as the
// tests below rely on. Tests change spec freely, since each gets a fixture of its own.
struct Senders : testing::Test, Conversation {
    Senders() {
        spec.fsID = 7;
        spec.extras.edit().encrKeyPassword = Secret("key");
    }

    // The name has a "*" in the middle, so that each sender shows whether it takes it as a plain
    // character or as a pattern.
    fileSpec_t spec = fmNewFileSpec(u"\\\\host\\c$", u"\\home", u"\\a*b");
    const std::vector<std::uint8_t> attributes = {1, 2, 3};
};

TEST_F(Senders, chooseTheFormOfAnInsertByWhatTheServerCanDo) {
    const std::vector<std::uint8_t> token(32, 7), header = {9, 9};
    // The size needs more than 32 bits: cut to them, it would arrive as 2.
    const BackupInsert insert{.spec = spec,
                              .mgmtClass = 1,
                              .copyGroup = 1,
                              .owner = u"frida",
                              .objInfo = attributes,
                              .sizeEstimate = 0x100000002,
                              .recogToken = token,
                              .clientDataHdr = header};
    // What all four forms have in common. The path gains a delimiter at its end, the name loses
    // the one at its start, and the "*" stays, because an insert names one object.
    const auto common = [&](const auto& verb) {
        EXPECT_EQ(wire(verb.hl), "\\home\\");
        EXPECT_EQ(wire(verb.ll), "a*b");
        EXPECT_EQ(wire(verb.owner), "frida");
        EXPECT_EQ(verb.sizeEstimate, 0x100000002u);
        EXPECT_TRUE(std::ranges::equal(verb.objInfo, attributes));
    };
    // From here on the server learns more step by step, and each set of functions has to lead to
    // its own verb. The order of the blocks does not matter, as each sets the whole list anew.
    serverHas({});
    ASSERT_EQ(cuBackIns(session(), insert), Rc());
    common(got<verb::BackIns>());
    EXPECT_EQ(got<verb::BackIns>().fsID, 7u);

    serverHas({version5_2});
    ASSERT_EQ(cuBackIns(session(), insert), Rc());
    common(got<verb::BackInsNorm>());
    EXPECT_EQ(wire(got<verb::BackInsNorm>().fsName), "\\\\host\\c$");

    serverHas({objectGroups});
    ASSERT_EQ(cuBackIns(session(), insert), Rc());
    common(got<verb::BackInsEnhanced>());
    EXPECT_TRUE(std::ranges::equal(got<verb::BackInsEnhanced>().recogToken, token));

    serverHas({objectGroups, version5_2, version5_3});
    ASSERT_EQ(cuBackIns(session(), insert), Rc());
    const auto newest = got<verb::BackInsNormEnhanced>();
    common(newest);
    EXPECT_EQ(newest.version, 3);
    // No node was given in the insert; this one comes from the session, in capitals, while the
    // owner above keeps its small letters.
    EXPECT_EQ(wire(newest.nodeName), "FRIDA");
    EXPECT_EQ(wire(newest.domainName), "STANDARD");
    EXPECT_EQ(wire(newest.copyGroupName), "STANDARD");
    EXPECT_TRUE(std::ranges::equal(newest.clientDataHdr, header));
    EXPECT_EQ(newest.sendClientHdr, 1);
    const std::vector<std::uint8_t> clearKey = {0xA5, 0xA5, 0xA5, 0xA5, 'k', 'e', 'y'};
    // Both checks are needed: an empty field would also differ from the clear form.
    EXPECT_FALSE(newest.clientEncrKey.bytes.empty());
    EXPECT_FALSE(std::ranges::equal(newest.clientEncrKey.bytes, clearKey));  // the session has a key

    // The server can still do all of it, but the flag takes the normalized forms away, so the
    // choice falls back to the enhanced one.
    setTestFlag(TEST_NONORMVERB);
    ASSERT_EQ(cuBackIns(session(), insert), Rc());
    common(got<verb::BackInsEnhanced>());
}

TEST_F(Senders, tellWhenATokenIsToBeIgnored) {
    const std::vector<std::uint8_t> token(32, 7), empty(32);
    // The bypass is expected for a delta that goes out without its token, whether the flag or the
    // token itself is the cause. A file without a token is the usual thing and gets no bypass.
    const struct {
        ByteView token;
        ObjType type;
        bool flag;
        std::size_t sent;
        int bypass;
    } cases[] = {
        {token, ObjType::delta, false, 32, 0}, {token, ObjType::delta, true, 0, 1},
        {empty, ObjType::delta, false, 0, 1},  {empty, ObjType::file, false, 0, 0},
        {{}, ObjType::file, true, 0, 0},
    };
    for (const auto& c : cases) {
        setTestFlag(TEST_BYPASSRECOGTOKEN, c.flag);
        // No serverHas before this: the server of a new fixture already takes the newest form.
        ASSERT_EQ(cuBackIns(session(), {.spec = spec, .objType = c.type, .recogToken = c.token}), Rc());
        EXPECT_EQ(got<verb::BackInsNormEnhanced>().recogToken.size(), c.sent);
        EXPECT_EQ(got<verb::BackInsNormEnhanced>().bypassRecogToken, c.bypass);
    }
}

// A name is sent as it is, or its object fails; never cut or empty.
TEST_F(Senders, sendNothingWhenANameCannotTravel) {
    // The length is that of the name alone; the delimiter in front is not sent and not counted. So
    // 512 characters pass and 513 fail.
    const auto insert = [&](std::size_t length) {
        spec.ll = u"\\" + std::u16string(length, u'n');
        return cuBackIns(session(), {.spec = spec});
    };
    EXPECT_EQ(insert(512), Rc());
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(insert(513), rc::nameTooLong);

    // Another kind of file space, with a lower limit for the name.
    spec.space.edit().fsCSType = 1;
    // Here the length includes the delimiter, unlike in insert above: 505 means 504 letters behind
    // it.
    const auto remove = [&](std::size_t length) {
        spec.ll = u"\\" + std::u16string(length - 1, u'n');
        return cuBackDel(session(), spec, ObjType::file, 1);
    };
    // The name that was too long was refused before anything went out. Asking also sets the count
    // back for what follows.
    EXPECT_EQ(count(), 0);
    EXPECT_EQ(remove(505), Rc());
    EXPECT_EQ(remove(506), rc::nameTooLong);
    EXPECT_EQ(count(), 1);

    // Now the path is too long, and senders of several kinds have to notice it themselves.
    spec.hl = u"\\" + std::u16string(7000, u'd');
    EXPECT_EQ(cuBackUpd(session(), {.spec = spec, .objInfo = attributes}), rc::nameTooLong);
    EXPECT_EQ(cuBackRebind(session(), spec, ObjType::file, 1, 2), rc::nameTooLong);
    EXPECT_EQ(cuBackQry(session(), {.spec = spec}), rc::nameTooLong);
    EXPECT_EQ(count(), 0);
    // A query opens a transaction. It has to check its names first, or a refused one would leave
    // the transaction open.
    EXPECT_EQ(peer.count("BeginTxn"), 0);
}

TEST_F(Senders, changeWhatTheServerHas) {
    ASSERT_EQ(cuBackUpd(session(), {.spec = spec, .objInfo = attributes}), Rc());
    // The vector tells the server which fields to take: 2 for the attributes alone, and 3 once an
    // owner is added.
    EXPECT_EQ(got<verb::BackUpd>().actionVector, 2);
    // An owner that is given but empty is a change too, different from one that is not given.
    ASSERT_EQ(cuBackUpd(session(), {.spec = spec, .owner = u"", .objInfo = attributes}), Rc());
    EXPECT_EQ(got<verb::BackUpd>().actionVector, 3);
    ASSERT_EQ(cuBackRebind(session(), spec, ObjType::file, 1, 2), Rc());
    EXPECT_EQ(got<verb::BackRebind>().newMgmtClass, 2u);
    EXPECT_EQ(wire(got<verb::BackRebind>().ll), "a*b");

    // Sets the count back, so that the next check sees only the rename.
    count();
    const ObjectName from{u"\\d", u"\\a*"}, to{u"\\d", u"\\\u00fc"};
    // Old and new name are the same, so there is nothing to do: a success without a verb.
    EXPECT_EQ(cuBackRename(session(), 7, ObjType::file, from, from, Unicode::yes), Rc());
    EXPECT_EQ(count(), 0);
    EXPECT_EQ(cuBackRename(session(), 7, ObjType::file, from, to, Unicode::yes), Rc());
    EXPECT_TRUE(wire(got<verb::BackRename>().ll).starts_with("a*"));  // which is no pattern
    EXPECT_TRUE(wire(got<verb::BackRename>().newll).starts_with("\u00fc"));
    // There is no older verb to fall back on here, so the caller gets an error.
    EXPECT_EQ(cuBackRenameEnhanced(session(), {.from = from, .to = to}), rc::serverTooOld);
    serverHas({version3_7_4, forceRenameMerge});
    EXPECT_EQ(cuBackRenameEnhanced(session(), {.from = from, .to = to, .merge = 1}), Rc());
    // With forceRenameMerge the wish to merge travels in the newer field, and the older one stays
    // 0.
    EXPECT_EQ(got<verb::BackRenameEnhanced>().forceMerge, 1);
    EXPECT_EQ(got<verb::BackRenameEnhanced>().merge, 0);
}

TEST_F(Senders, handleGroups) {
    // The second id has its low 32 bits all zero, so an id that was cut would show up as 0.
    const std::vector<std::uint64_t> members = {1, 0x200000000, 3};
    // Takes plain numbers, so that actions outside the enumeration can be tried as well.
    const auto group = [&](int action, std::uint8_t type) {
        return cuGroupHandler(session(), static_cast<GroupAction>(action), type, 5, members);
    };
    ASSERT_EQ(group(5, groupType::peer), Rc());
    // Action 5 carries the list of members and action 2 does not: three ids of 8 bytes make the
    // difference between 71 and 47.
    EXPECT_EQ(size(), 71u);
    EXPECT_EQ(got<verb::GroupHandler>().leaderId, 5u);
    EXPECT_EQ(got<verb::GroupHandler>().objList[1], 0x200000000u);
    ASSERT_EQ(group(2, groupType::peer), Rc());
    EXPECT_EQ(size(), 47u);
    // 0 and 7 lie just outside the actions that are accepted. In the third case the action is good
    // and the type is not.
    EXPECT_EQ(group(0, groupType::peer), rc::invalidParameter);
    EXPECT_EQ(group(7, groupType::peer), rc::invalidParameter);
    EXPECT_EQ(group(1, 5), rc::invalidParameter);
    // Groups alone are enough for action 2, but not for action 5.
    serverHas({objectGroups});
    EXPECT_EQ(group(2, groupType::peer), Rc());
    EXPECT_EQ(group(5, groupType::peer), rc::serverTooOld);
}

TEST_F(Senders, markAndEndAStream) {
    sendMarkerState markers;
    // Both markers are due, but without the protocol the call succeeds and sends nothing.
    markers.metadataMarker = markers.dataMarker = true;
    EXPECT_EQ(cuSendMarker(session(), markers), Rc());
    EXPECT_EQ(count(), 0);
    markers.markerProtocol = true;
    // Each call sends one marker, so it takes two calls to send both, type 1 before type 2.
    for (const int type : {1, 2}) {
        EXPECT_EQ(cuSendMarker(session(), markers), Rc());
        EXPECT_EQ(got<verb::StreamMarker>().type, type);
    }
    EXPECT_EQ(size(), 13u);
    EXPECT_EQ(count(), 2);
    // What was sent is no longer due: a third call has nothing left.
    EXPECT_EQ(cuSendMarker(session(), markers), Rc());
    EXPECT_EQ(count(), 0);

    const std::vector<std::uint8_t> digest(16, 1);
    EXPECT_EQ(cuSendEndDataStream(session(), digest), Rc());
    EXPECT_EQ(size(), 39u);
    serverHas({version6_2});
    // The same digest, but this server gets a form that is 4 bytes shorter.
    EXPECT_EQ(cuSendEndDataStream(session(), digest), Rc());
    EXPECT_EQ(size(), 35u);
    serverHas({});
    EXPECT_EQ(cuSendEndDataStream(session(), digest), rc::serverTooOld);
}

TEST_F(Senders, askForObjects) {
    // Reads the answers to their end, so that the transaction is over before the next query
    // begins.
    const auto ask = [&](const BackupQuery& query) {
        EXPECT_EQ(cuBackQry(session(), query), Rc());
        AnswerLoop answers(session());
        EXPECT_EQ(answers.next(), rc::finished);
        return got<verb::BackQry>();
    };
    verb::BackQry query = ask({.spec = spec, .pitDate = dsDate(2020, 1, 1)});
    // A question about a day in the past needs inactive versions too. Without a date, as below,
    // only active ones are asked for.
    EXPECT_EQ(query.objState, ObjState::any);
    EXPECT_EQ(wire(query.owner), "\x18");
    // Two literals, because the compiler would read the "b" as one more digit of the escape. The
    // "*" of the name has become the server's code for it, since a query takes patterns.
    EXPECT_EQ(wire(query.ll),
              "a\x18"
              "b");
    // The caller says that "*" is part of the name, so it is sent unchanged.
    query = ask({.spec = spec, .wildcards = SELECTENCODE});
    EXPECT_EQ(query.objState, ObjState::active);
    EXPECT_EQ(wire(query.ll), "a*b");

    // Once the file space has an original name that differs from its present one, the path is sent
    // with the present name in front.
    spec.space.edit().origFsName = u"\\\\host\\d$";
    EXPECT_EQ(wire(ask({.spec = spec}).hl), "\\\\host\\c$\\home\\");

    // The same for the members of a group. Without a spec the path stays empty and the leader
    // alone selects them.
    const auto members = [&](const GroupQuery& group) {
        EXPECT_EQ(cuBackQryGroups(session(), group), Rc());
        AnswerLoop answers(session());
        EXPECT_EQ(answers.next(), rc::finished);
        return wire(got<verb::BackQryGroups>().hl);
    };
    EXPECT_EQ(members({.leader = 5}), "");
    EXPECT_EQ(members({.leader = 5, .below = &spec}), "\\home\\");
}

TEST_F(Senders, systemStatePathsKeepHalfTheirCase) {
    // Otherwise names could keep their case and the conversion would not show.
    setTestFlag(TEST_CASESENSITIVE, false);
    spec.fs = u"host\\SystemState\\NULL\\x";
    // Up to the "|" the path goes in small letters, behind it in capitals. A path that begins with
    // two delimiters is small throughout, and a plain one is in capitals.
    for (const auto& [path, wanted] : {std::pair(u"\\Host\\C$|\\Dir", "\\host\\c$|\\DIR\\"),
                                       {u"\\\\Host\\X", "\\\\host\\x\\"},
                                       {u"\\Dir", "\\DIR\\"}}) {
        spec.hl = path;
        // The query has to be read to its end in each round, as it opens a transaction.
        ASSERT_EQ(cuBackQry(session(), {.spec = spec}), Rc());
        AnswerLoop answers(session());
        EXPECT_EQ(answers.next(), rc::finished);
        EXPECT_EQ(wire(got<verb::BackQry>().hl), wanted);
    }
}

// --- File spaces ---

TEST_F(Senders, registerChangeAndDeleteFileSpaces) {
    // A file space needs a name, and so does an update that says it changes the name. Both are
    // refused before anything is sent.
    EXPECT_EQ(cuFSAdd(session(), {}), rc::nameInvalid);
    EXPECT_EQ(cuFSUpdEnhanced(session(), {.fsID = 7, .actions = fsUpdate::name}), rc::nameInvalid);
    EXPECT_EQ(count(), 0);

    ASSERT_EQ(cuFSAdd(session(), {.fsName = u"\\\\host\\c$", .fsType = u"NTFS", .capacity = 5}), Rc());
    EXPECT_TRUE(hasUnicodeMarker(got<verb::FSAdd>().fsName.wire()));
    EXPECT_EQ(got<verb::FSAdd>().dirDelimiter, '\\');
    // A server without any functions gets the name as plain text, without the Unicode marker.
    serverHas({});
    ASSERT_EQ(cuFSAdd(session(), {.fsName = u"\\\\host\\c$"}), Rc());
    EXPECT_EQ(wire(got<verb::FSAdd>().fsName), "\\\\host\\c$");

    const FileSpaceUpdate update{.fsID = 7, .actions = fsUpdate::objectCount, .objectCount = 3};
    // The enhanced call falls back to the old verb here, as the server still has no functions.
    ASSERT_EQ(cuFSUpdEnhanced(session(), update), Rc());
    EXPECT_EQ(got<verb::FSUpd>().actionVector, fsUpdate::objectCount);
    ASSERT_EQ(cuFSUpdEx(session(), update), Rc());
    EXPECT_EQ(got<verb::FSUpdEx>().objectCount, 3u);
    serverHas({version7_1});
    // With this flag the update that was refused above for want of a name goes through, and its
    // actions are replaced.
    setTestFlag(TEST_REPLUPDATEALLSTOREDATES);
    ASSERT_EQ(cuFSUpdEnhanced(session(), {.fsID = 7, .actions = fsUpdate::name}), Rc());
    EXPECT_EQ(got<verb::FSUpdEnhanced>().actionVector, 0x70000u);

    // From now on the peer ends transactions with an abort for reason 2, which the deletion has to
    // return to its caller.
    peer.on<verb::EndTxn>([](TestPeer::Client& client, const ReceivedVerb&) {
        return TestPeer::endQuery(client, Vote::abort, 2);
    });
    EXPECT_EQ(cuFSDel(session(), 7), Rc(2));
}

TEST_F(Senders, listFileSpacesInEveryForm) {
    // 512 bytes of info are the most that is accepted; one more makes the answer invalid.
    const std::vector<std::uint8_t> info(512, 1), tooMuch(513);
    // Fills any of the three forms. The two tests with requires set a field only where the form
    // has it, so one lambda does for all.
    const auto fill = [&](auto verb, std::uint32_t id) {
        verb.fsName = u"caf\u00e9";
        verb.fsID = id;
        verb.fsType = u"NTFS";
        verb.fsInfo = info;
        verb.dirDelimiter = '\\';
        verb.codePage = unicodeCodePage;
        // More than 32 bits hold, to show that the capacity is not cut on the way.
        verb.capacity = 0x100000000;
        if constexpr (requires { verb.objectCount; }) verb.objectCount = id;
        if constexpr (requires { verb.failOverWriteDelay; }) verb.failOverWriteDelay = id;
        says(verb);
    };
    // One list may mix the forms, so the reader has to recognize each answer by itself.
    fill(verb::FSQryResp(), 1);
    fill(verb::FSQryRespEnhanced(), 2);
    fill(verb::FSQryRespEnhanced2(), 3);
    ASSERT_EQ(cuFSQryEnhanced(session(), {.fsName = u"*"}), Rc());
    FileSpaceRecord record;
    {
        AnswerLoop answers(session());
        for (const std::uint32_t id : {1u, 2u, 3u}) {
            ASSERT_EQ(cuGetFSQryResp(answers, session(), record), Rc());
            EXPECT_EQ(record.fsName, u"caf\u00e9");
            EXPECT_EQ(record.fsID, id);
            EXPECT_EQ(record.fsInfo, info);
            EXPECT_EQ(record.dirDelimiter, u'\\');
            EXPECT_EQ(record.capacity, 0x100000000u);
            // The first form has no count of objects and only the third has the delay; where a
            // field is missing, the record shows 0.
            EXPECT_EQ(record.objectCount, id > 1 ? id : 0);
            EXPECT_EQ(record.failOverWriteDelay, id > 2 ? id : 0);
        }
        EXPECT_EQ(cuGetFSQryResp(answers, session(), record), rc::finished);
    }
    verb::FSQryResp big;
    big.fsInfo = tooMuch;
    says(big);
    // A good answer behind the bad one. It is never read, and must not turn up in the next query.
    fill(verb::FSQryResp(), 5);
    ASSERT_EQ(cuFSQry(session(), {}), Rc());
    {
        AnswerLoop answers(session());
        EXPECT_EQ(cuGetFSQryResp(answers, session(), record), rc::outOfSequence);
    }
    ASSERT_EQ(cuFSQry(session(), {}), Rc());  // the rest did not stay
    AnswerLoop answers(session());
    EXPECT_EQ(cuGetFSQryResp(answers, session(), record), rc::finished);
}

// --- Restores ---

TEST_F(Senders, describeWhatTheServerIsToRestore) {
    // Path and name as given, then as sent: the path ends with one delimiter or a "*", and an
    // empty name means all. The last row has a view without any data instead of an empty text.
    const struct {
        std::u16string_view hl, ll;
        std::string path, name;
    } cases[] = {
        {u"\\home", u"\\a", "\\home\\", "a"},           {u"\\home\\", u"", "\\home\\", "\x18"},
        {u"\\home\\*", u"\\*", "\\home\\\x18", "\x18"}, {u"", u"", "\\", "\x18"},
        {u"", std::u16string_view(), "\\", "\x18"},
    };
    // Each row goes to a server with the enhanced verb and to one with only the older, as both
    // have to get the same names.
    for (const bool newer : {false, true})
        for (const auto& c : cases) {
            spec.hl = c.hl;
            spec.ll = c.ll;
            serverHas(newer ? std::initializer_list<ServerFunction>{version5_5, version6_2}
                            : std::initializer_list<ServerFunction>{version4_2});
            const NoQueryRestoreRequest request{.spec = spec,
                                                .parameters = {.maxTxnByteLimit = 1024},
                                                .node = u"frida",
                                                .restart = true,
                                                .options = attributes,
                                                .storageAgent = u"agent"};
            ASSERT_EQ(cuNoQryRestore(session(), request), Rc());
            const auto check = [&](const auto& verb) {
                EXPECT_EQ(wire(verb.qualifier.hl), c.path);
                EXPECT_EQ(wire(verb.qualifier.ll), c.name);
                EXPECT_EQ(wire(verb.node), "FRIDA");
                EXPECT_EQ(wire(verb.stAgentName), "agent");
                EXPECT_TRUE(std::ranges::equal(verb.options, attributes));
                EXPECT_EQ(verb.maxTxnByteLimit, newer ? 1024u : 1048576u);
            };
            // The type of the verb has to be known when compiling, so each branch reads its own.
            newer ? check(got<verb::NoQueryRestoreEnh>()) : check(got<verb::NoQueryRestore>());
            // The same amount as above, given in bytes here: 1048576 stay so for the older server
            // and become 1024 KiB for the newer.
            ASSERT_EQ(cuObjNoQryRestore(session(), {.spec = spec, .byteLimit = 1048576}), Rc());
            EXPECT_EQ(wire(got<verb::ObjectNoQueryRestore>().hl), c.path);
            EXPECT_EQ(got<verb::ObjectNoQueryRestore>().maxTxnByteLimit, newer ? 1024u : 1048576u);
        }
}

TEST_F(Senders, listAndCancelInterruptedRestores) {
    // Without version6_2 the server counts the limit in bytes, so the 1048576 below have to come
    // back as 1024 KiB.
    serverHas({});
    verb::RestoreQryResp entry;
    entry.node = u"FRIDA";
    // Set as raw bytes, for this is the server's code for all owners and not a name. The caller
    // gets "*".
    entry.owner = std::string_view("\x18");
    entry.fsID = 7;
    entry.qualifier.hl = u"\\home\\";
    entry.qualifier.ll = u"*";
    entry.maxTxnByteLimit = 1048576;
    entry.options = attributes;
    entry.sessionNum = 99;
    says(entry);
    ASSERT_EQ(cuRestoreQry(session(), u"frida", u""), Rc());
    RestartableRestore restore;
    {
        // In a block of its own, so that the listing is over before the cancel begins its own
        // transaction.
        AnswerLoop answers(session());
        ASSERT_EQ(cuGetRestQryResp(answers, session(), restore), Rc());
        EXPECT_EQ(restore.owner, u"*");
        EXPECT_EQ(restore.hl, u"\\home\\");
        EXPECT_EQ(restore.ll, u"*");
        EXPECT_EQ(restore.parameters.maxTxnByteLimit, 1024u);
        EXPECT_EQ(restore.options, attributes);
        EXPECT_EQ(cuGetRestQryResp(answers, session(), restore), rc::finished);
    }
    // The parameters go from the list straight into the cancel, which is how the 99 gets there.
    EXPECT_EQ(cuCancelRestore(session(), restore.parameters), Rc());
    EXPECT_EQ(got<verb::CancelRestore>().sessionNum, 99u);
    // The verb is sent as before, but now the peer votes against it, and the reason has to come
    // out as the result.
    vote = Vote::abort;
    reason = 7;
    EXPECT_EQ(cuCancelRestore(session(), restore.parameters), Rc(7));
}

}  // namespace
}  // namespace zar
