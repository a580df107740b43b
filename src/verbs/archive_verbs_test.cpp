// Archived objects: what goes out, byte for byte, and what comes back.
#include <gtest/gtest.h>

#include "base/codes.h"
#include "options/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "verbs/archive_inserts.h"
#include "verbs/archive_queries.h"
#include "verbs/archive_updates.h"
#include "verbs/backup_queries.h"
#include "verbs/codes.h"
#include "verbs/descriptions.h"
#include "verbs/high_level_queries.h"
#include "verbs/network_attributes.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

using enum ServerFunction;

struct Archives : testing::Test, Conversation {
    Archives() {
        spec.fsID = 7;
        attrib_t attrib;
        attrib.fileSize = 99;
        AttribToNet(attrib, block);
    }

    verb::ArchQryRespEnhanced2 archived(std::u16string_view name, const dsDate& date,
                                        std::uint64_t number = 5) {
        verb::ArchQryRespEnhanced2 answer;
        answer.fsID = 7;
        answer.objType = ObjType::file;
        answer.hl = u"\\home\\";
        answer.ll = name;
        answer.versId = number;
        answer.mgmtClass = answer.copyGroup = 1;
        answer.insDate = date;
        answer.descr = u"May";
        answer.objInfo = block;
        answer.objHeld = 1;
        return answer;
    }

    fileSpec_t spec = fmNewFileSpec(u"\\\\h\\c$", u"\\d", u"\\a*b");
    std::vector<std::uint8_t> block;
};

TEST_F(Archives, goOutInTheFormThatTheServerKnows) {
    const std::uint8_t attributes[] = {1, 2, 3};
    spec.extras.edit().encrKeyPassword = Secret("key");
    const ArchiveInsert insert{.spec = spec,
                               .mgmtClass = 1,
                               .copyGroup = 2,
                               .owner = u"me",
                               .description = u"May",
                               .objInfo = attributes,
                               .sizeEstimate = 0x100000002,
                               .mountWait = 2};
    serverHas({});
    ASSERT_EQ(cuArchIns(session(), insert), Rc());
    EXPECT_EQ(bytes(), hex("003D 89A5 00000007 01 0000 0003 0003 0003 00000002 00000001 0006 0002 0008 0003"
                           "000B 0003 00000001 00000002 00 02 5C645C 612A62 6D65 4D6179 010203"));

    for (const bool withKey : {false, true}) {
        serverHas(withKey ? std::initializer_list<ServerFunction>{version5_3, version5_2}
                          : std::initializer_list<ServerFunction>{version5_2});
        ASSERT_EQ(cuArchIns(session(), insert), Rc());
        const auto named = got<verb::ArchInsNorm>();
        EXPECT_EQ(named.version, withKey ? 2 : 0);
        EXPECT_EQ(wire(named.nodeName), "FRIDA");
        EXPECT_EQ(wire(named.fsName), "\\\\h\\c$");
        EXPECT_EQ(wire(named.mgmtClassName), "DEFAULT");
        EXPECT_EQ(wire(named.descr), "May");
        EXPECT_EQ(named.sizeEstimate, 0x100000002u);
        EXPECT_EQ(named.clientEncrKey.bytes.empty(), !withKey);
    }
    serverHas({version5_2, archiveRetention});
    ASSERT_EQ(cuArchIns(session(), insert), Rc());
    EXPECT_EQ(wire(got<verb::ArchInsNorm>().mgmtClassName), "STANDARD");
    setTestFlag(TEST_NONORMVERB);
    ASSERT_EQ(cuArchIns(session(), insert), Rc());
    EXPECT_EQ(got<verb::ArchIns>().copyGroup, 2u);
}

TEST_F(Archives, areAskedForAndChanged) {
    const auto ask = [&](auto question) {
        const Rc rc = question();
        if (rc.failed()) return rc;
        AnswerLoop answers(session());
        return answers.next();
    };
    const DateRange year{.from = dsDate(2026, 1, 1), .to = dsDate(2026, 12, 31)};
    EXPECT_EQ(ask([&] {
                  return cuArchQry(session(),
                                   {.spec = spec, .node = u"n", .description = u"Ma?", .inserted = year});
              }),
              rc::finished);
    EXPECT_EQ(bytes(),
              hex("004E 46A5 0000 0001 00000007 FF 0001 0003 0004 0003 00000000 00000000 0007 0001 00"
                  "07EA0101000000 07EA0C1F000000 00000000000000 FFFF0000000000 0008 0003 00"
                  "4E 5C645C 611862 18 4D6119"));
    EXPECT_EQ(ask([&] {
                  return cuArchDescQry(session(),
                                       {.description = u"M*", .node = u"n", .unicode = Unicode::no});
              }),
              rc::finished);
    EXPECT_EQ(bytes(), hex("0032 45A5 0000 0001 0001 0002 0003 0001 00000000000000 FFFF0000000000"
                           "00000000000000000000000000000000 4E 4D18 18"));

    const std::uint64_t id = 0x100000002;
    ASSERT_EQ(cuArchDel(session(), id), Rc());
    EXPECT_EQ(bytes(), hex("000C 88A5 00000001 00000002"));

    session().attr.serverVersion = {3, 1, 2, 0};
    EXPECT_EQ(cuArchUpd(session(), {.versionId = id}), rc::serverTooOld);
    session().attr.serverVersion = {3, 1, 2, 1};
    ASSERT_EQ(cuArchUpd(session(), {.versionId = id, .actions = archiveUpdate::renew}), Rc());
    EXPECT_EQ(bytes(), hex("001A 8AA5 00000001 00000002 0008 0000 0000 0000 0000 0000 0000"));
    const ArchiveUpdate update{.versionId = id,
                               .actions = archiveUpdate::owner | archiveUpdate::description,
                               .owner = u"me",
                               .description = u"June",
                               .unicode = Unicode::no};
    ASSERT_EQ(cuArchUpd(session(), update), Rc());
    EXPECT_EQ(bytes(), hex("0020 8AA5 00000001 00000002 0005 0000 0002 0000 0000 0002 0004 6D65 4A756E65"));

    const ArchiveRename rename{.versionId = id, .fsID = 7, .to = {u"\\e", u"\\f*"}, .unicode = Unicode::no};
    ASSERT_EQ(cuArchRename(session(), rename), Rc());
    EXPECT_EQ(bytes(), hex("002F 98A5 00 00000007 01 00000001 00000002 0000 0003 0003 0002"
                           "00000000000000000000000000000000 5C655C 662A"));
    serverHas({});
    EXPECT_EQ(cuArchRename(session(), rename), rc::serverTooOld);
}

TEST_F(Archives, areHeldAndReleasedInLists) {
    const std::vector<std::uint64_t> ids(300, 0x100000002);
    const auto signal = [&](int kind, std::size_t count) {
        return cuSignalObj(session(), static_cast<RetentionSignal>(kind), std::span(ids).first(count));
    };
    session().attr.txnGroupLimit = 256;
    EXPECT_EQ(signal(2, 1), rc::serverTooOld);
    serverHas({version5_2_2});
    ASSERT_EQ(signal(2, 1), Rc());
    EXPECT_EQ(bytes(),
              hex("0000 08A5 00050000 0000002E 00 02 0000 0008 0000000000000000000000000000000000000000"
                  "00000001 00000002"));
    EXPECT_EQ(signal(3, 256), Rc());
    EXPECT_EQ(got<verb::ObjectSignal>().versIdList.size(), 256u);
    EXPECT_EQ(signal(3, 257), rc::invalidParameter);
    EXPECT_EQ(signal(4, 1), rc::invalidParameter);
    EXPECT_EQ(signal(0, 1), rc::invalidParameter);
}

TEST_F(Archives, comeWithDescriptionAndRetention) {
    verb::ArchQryResp old;
    old.hl = u"\\";
    old.ll = u"home";
    old.objType = ObjType::directory;
    old.restoreOrder = 0x500000006;
    old.objInfo = block;
    says(archived(u"a", dsDate(2026, 1, 1)));
    says(old);
    ASSERT_EQ(cuArchQry(session(), {.spec = spec}), Rc());
    BackupObject object;
    {
        BackupAnswers answers(session());
        ASSERT_EQ(cuGetArchQryResp(answers, object), Rc());
        EXPECT_EQ(object.ll, u"\\a");
        EXPECT_EQ(object.description, u"May");
        EXPECT_EQ(object.attrib.fileSize, 99u);
        EXPECT_TRUE(object.record.isActive());
        EXPECT_EQ(object.record.objHeld, 1);
        ASSERT_EQ(cuGetArchQryResp(answers, object), Rc());
        EXPECT_EQ(object.ll, u"\\home");
        EXPECT_EQ(object.description, u"");
        EXPECT_EQ(object.record.objHeld, 0);
        EXPECT_EQ(object.record.restoreOrder, (RestoreOrder{0, 0, 0, 5, 6}));
        EXPECT_EQ(cuGetArchQryResp(answers, object), rc::finished);
    }
    says(archived(u"a", dsDate(2026, 1, 1)));
    says(archived(u"b", dsDate(2026, 2, 1), 7));
    says(archived(u"c", dsDate(2026, 3, 1), 6));
    FoundVersion newest;
    ASSERT_EQ(hlQryNewestArchive(session(), {.spec = spec}, newest), Rc());
    EXPECT_EQ(newest.ll, u"\\b");

    verb::ArchQryRespEnhanced2 directory = archived(u"x", dsDate(2026, 1, 1));
    directory.objType = ObjType::directory;
    says(directory);
    DirTree tree{NameOrder(spec)};
    ASSERT_EQ(hlQryServerDirs(session(), {.spec = spec, .archived = true}, tree), Rc());
    EXPECT_EQ(got<verb::ArchQry>().objType, ObjType::directory);
    EXPECT_EQ(tree.dtCountDirs(), 2u);
}

TEST_F(Archives, areListedByDescription) {
    verb::ArchDescQryResp answer;
    answer.descr = u"caf\u00e9";
    answer.fsName = u"\\\\h\\c$";
    answer.fsId = 7;
    answer.owner = u"me";
    answer.insDate = dsDate(2026, 1, 1);
    answer.codePage = unicodeCodePage;
    const auto list = [&](std::u16string_view pattern) {
        std::vector<ArchiveDescription> found;
        EXPECT_EQ(hlQryArchDescr(session(), {.description = pattern}, found), Rc());
        return found;
    };
    count();
    says(answer);
    says(answer);  // once is enough
    const std::vector<ArchiveDescription> found = list(u"*");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].description, u"caf\u00e9");
    EXPECT_TRUE(found[0].unicode);
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(list(u"a").size(), 0u);
    EXPECT_EQ(count(), 2);  // as Unicode, too
    bool notFound = false;
    EXPECT_EQ(hlArchDescrNotFound(session(), {.description = u"*"}, notFound), Rc());
    EXPECT_TRUE(notFound);
    says(answer);
    EXPECT_EQ(hlArchDescrNotFound(session(), {.description = u"*"}, notFound), Rc());
    EXPECT_FALSE(notFound);

    says(verb::Confirm());
    ASSERT_EQ(cuArchDescQry(session(), {.description = u"*"}), Rc());
    AnswerLoop refusing(session(), {.answer = ConfirmAnswer::no});
    ArchiveDescription description;
    EXPECT_EQ(cuGetArchDescQryResp(refusing, session(), description), rc::waitForVolume);
    serverHas({});
    std::vector<ArchiveDescription> none;
    EXPECT_EQ(hlQryArchDescr(session(), {.description = u"*"}, none), rc::notOffered);
}

// --- Reconciliation and objects of other applications ---

TEST_F(Archives, reconciliationsBringActions) {
    verb::PITReconQryRespEnh answer;
    answer.hl = u"\\home\\";
    answer.ll = u"a";
    answer.objId = 5;
    answer.action = reconNameOnly;
    says(answer);
    answer.action = 2;
    answer.objInfo = answer.baseObjInfo = block;
    answer.objType = ObjType::delta;
    answer.groupType = groupType::delta;
    answer.baseRestoreOrder = {1, 2, 3, 4, 5};
    says(answer);
    answer.objInfo = {};
    says(answer);  // nobody can read it
    ASSERT_EQ(cuPitReconQry(session(), {.fsID = 7}), Rc());
    BackupAnswers answers(session());
    BackupObject object;
    ASSERT_EQ(cuGetPitReconQryResp(answers, object), Rc());
    EXPECT_EQ(object.action, reconNameOnly);
    EXPECT_EQ(object.ll, u"\\a");
    ASSERT_EQ(cuGetPitReconQryResp(answers, object), Rc());
    EXPECT_EQ(object.action, 2);
    EXPECT_EQ(object.attrib.fileSize, 99u);
    EXPECT_EQ(object.record.baseRestoreOrder, (RestoreOrder{1, 2, 3, 4, 5}));
    ASSERT_TRUE(object.baseAttrib);
    EXPECT_EQ(cuGetPitReconQryResp(answers, object), rc::finished);
    EXPECT_EQ(answers.skipped(), 1u);
}

TEST_F(Archives, momentsHaveNoNumberAtServersThatCountNone) {
    struct {
        std::uint16_t reason;
        Rc result;
    } const cases[] = {{abortReason::noMatch, {}},
                       {abortReason::notServed, {}},
                       {abortReason::system, Rc(abortReason::system)}};
    for (const auto& c : cases) {
        vote = Vote::abort;
        reason = c.reason;
        std::uint64_t number = 1;
        EXPECT_EQ(cuQryNumber(session(), number), c.result) << c.reason;
        EXPECT_EQ(number, 0u);
    }
}

}  // namespace
}  // namespace zar
