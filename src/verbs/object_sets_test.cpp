// Backup sets and their tables of contents, against a server that asks for volumes.
#include "verbs/object_sets.h"
#include "base/codes.h"
#include "filedata/codes.h"
#include "session/codes.h"
#include "verbs/codes.h"

#include <gtest/gtest.h>

#include "session/session.h"
#include "verbs/descriptions.h"
#include "verbs/file_space_verbs.h"
#include "verbs/network_attributes.h"
#include "verbs/tables_of_contents.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

// The server's part is scripted: says() lines up its verbs before the call under test, and bytes()
// or asked() gives what the client sent, as hex digits to compare.
struct Sets : testing::Test, Conversation {
    void asksForVolume(VolumeOrder order) {
        verb::GetVolumeInfo request;
        request.volumeOrder = static_cast<std::uint8_t>(order);
        says(request);
    }
    verb::ObjectSetInsNorm set(std::u16string_view name, std::uint8_t protocol = 7) {
        verb::ObjectSetInsNorm set;
        set.objectSetName = name;
        set.protocol = protocol;
        set.objId = 5;
        set.tocExists = 1;
        return set;
    }

    fileSpec_t spec = fmNewFileSpec(u"\\\\h\\c$", u"\\D", u"\\*");
    const std::string noDate = "00000000000000", never = "FFFF0000000000";
};

TEST_F(Sets, areAskedFor) {
    // Texts follow the fixed part, and each is found by an offset and a length of two bytes: 0000
    // 0001 is the node, 0001 0002 the description. The node goes out in upper case, the
    // description keeps its case, and * travels as 18. The third text wasn't given and travels as
    // 18 too.
    EXPECT_EQ(asked([&] { return cuObjectDescQry(session(), {.description = u"m*", .node = u"n"}, 7); }),
              hex("0034 B8A5 01 0000 0001 0001 0002 0003 0001 " + noDate + never +
                  "07 00 000000000000000000000000000000 4E 6D18 18"));
    EXPECT_EQ(asked([&] {
                  return cuObjectSetQuery(session(), {.node = u"n", .name = u"may", .withTocOnly = true});
              }),
              hex("0000 08A5 00001400 0000005F 02 0000 0001 0001 0001 0002 0003 07 0000 0000 " + noDate +
                  never + noDate + never + "00 01" + std::string(60, '0') + "4E 18 4D4159"));
    // The set's name becomes 4D4159 in upper case. The three parts of the file's name stand last,
    // at 0006, 000C and 000E: each offset is the one before plus that part's length, 6 and then 2.
    EXPECT_EQ(asked([&] {
                  return cuObjectSetContentsQuery(session(), {.setName = u"may", .node = u"n", .spec = spec});
              }),
              hex("0000 08A5 00001500 0000005F 01 0000 0000 0000 0001 0001 0003 07 0004 0001 0005 0001 FF"
                  "0006 0006 000C 0002 000E 0002" +
                  std::string(64, '0') + "18 4D4159 4E 18 5C5C685C6324 5C44 5C18"));
    EXPECT_EQ(asked([&] { return cuFSObjSetQry(session(), {.fsName = u"*", .setName = u"may"}); }),
              hex("0035 BAA5 0000 0000 0000 0001 0001 0003 00 00" + std::string(62, '0') + "18 4D4159"));
    // The fixed part is 49 bytes or 98 digits, so the texts alone are left. With keepCase the name
    // stays 6D6179, and a file space that wasn't given takes no byte.
    EXPECT_EQ(
        asked([&] { return cuFSObjSetQry(session(), {.setName = u"may", .keepCase = true}); }).substr(98),
        hex("6D6179"));
    EXPECT_EQ(asked([&] { return cuObjectSetforFSQuery(session(), u"n", u"c"); }),
              hex("0000 08A5 0002F000 00000028 0001 0000 0001 0001 0001" + std::string(32, '0') + "4E 63"));
}

TEST_F(Sets, areListedWhileVolumesAreAskedFor) {
    std::vector<VolumeOrder> orders;
    // The request for the first volume must not reach this function, as `volumes` already names
    // one. `orders` shows that.
    SetVolumes volumes{.name = u"one", .next = [&](VolumeOrder order, SetVolumes& volume) {
                           orders.push_back(order);
                           volume.name = u"two";
                           volume.media = SetVolumes::Media::tape;
                           return Rc();
                       }};
    says(verb::Confirm());
    asksForVolume(VolumeOrder::first);
    says(set(u"MAY"));
    asksForVolume(VolumeOrder::last);
    // A set of protocol 8 is left out of the list without failing the query.
    says(set(u"FUTURE", 8));
    std::vector<ObjectSet> sets;
    ASSERT_EQ(hlQryBackupSet(session(), {.name = u"*"}, volumes, sets), Rc());
    ASSERT_EQ(sets.size(), 1u);
    EXPECT_EQ(sets[0].name, u"MAY");
    EXPECT_TRUE(sets[0].hasToc);
    EXPECT_EQ(orders, std::vector{VolumeOrder::last});
    // The last verb sent answers the second request: the name at offset 0010, three bytes long, is
    // the `two` that next() filled in.
    EXPECT_EQ(bytes(),
              hex("0000 08A5 00010001 00000039 02 02 0010 0003 0000 0010" + std::string(64, '0') + "74776F"));

    verb::ObjectDescQryResp description;
    description.descr = u"May";
    says(description);
    std::vector<ArchiveDescription> descriptions;
    ASSERT_EQ(hlQryDescr(session(), {.description = u"*"}, Described::backupSets, volumes, descriptions),
              Rc());
    ASSERT_EQ(descriptions.size(), 1u);
    EXPECT_EQ(descriptions[0].description, u"May");

    // The error depends on the server's reason: an abort with 3 comes back as abortedByUser.
    vote = Vote::abort;
    reason = 3;
    EXPECT_EQ(hlQryBackupSet(session(), {.name = u"*"}, volumes, sets), rc::abortedByUser);
}

TEST_F(Sets, withNobodyToAskEndWithAnError) {
    // Without a next() the request for another volume can't be met, so the query has to fail and
    // list nothing.
    SetVolumes volumes{.name = u"one"};
    asksForVolume(VolumeOrder::next);
    std::vector<ObjectSet> sets;
    EXPECT_EQ(hlQryBackupSet(session(), {.name = u"*"}, volumes, sets), rc::systemError);
    EXPECT_TRUE(sets.empty());
}

TEST_F(Sets, haveFileSpacesAndContents) {
    verb::FSQryRespEnhanced space;
    space.fsName = u"c";
    space.fsID = 3;
    says(space);
    ASSERT_EQ(cuFSObjSetQry(session(), {.setName = u"may"}), Rc());
    {
        AnswerLoop answers(session());
        FileSpaceRecord record;
        ASSERT_EQ(cuGetFSQryResp(answers, session(), record), Rc());
        EXPECT_EQ(record.fsID, 3u);
    }

    std::vector<std::uint8_t> block;
    attrib_t attrib;
    attrib.fileSize = 99;
    AttribToNet(attrib, block);
    verb::ObjectInsNorm file;
    file.fsName = u"c";
    // The delimiter ends hl here and ll has none, but the receiver has to hand out ll as \a.
    file.dirDelim = '\\';
    file.hl = u"\\d\\";
    file.ll = u"a";
    file.objType = ObjType::file;
    file.objInfo = block;
    file.objId = 5;
    says(file);
    // Sent again with objId still 5, yet the entry has to show 0, though `entry` is reused and
    // held 5 before.
    file.objType = ObjType::filespace;
    says(file);
    verb::ObjectSetTOC table;
    table.fsName = u"d";
    says(table);
    ASSERT_EQ(cuObjectSetContentsQuery(session(), {.setName = u"may", .spec = spec}), Rc());
    AnswerLoop answers(session());
    TocEntry entry;
    ASSERT_EQ(cuGetObjectSetTocResp(answers, session(), entry), Rc());
    EXPECT_EQ(entry.object.ll, u"\\a");
    EXPECT_EQ(entry.object.attrib.fileSize, 99u);
    EXPECT_EQ(entry.object.record.objId, 5u);
    ASSERT_EQ(cuGetObjectSetTocResp(answers, session(), entry), Rc());
    EXPECT_EQ(entry.object.ll, u"\\a");
    EXPECT_EQ(entry.object.record.objId, 0u);
    ASSERT_EQ(cuGetObjectSetTocResp(answers, session(), entry), Rc());
    EXPECT_EQ(entry.fsName, u"d");
    EXPECT_EQ(cuGetObjectSetTocResp(answers, session(), entry), rc::finished);
}

TEST_F(Sets, haveTablesThatTheServerLoads) {
    const std::vector<std::uint64_t> ids = {0x100000002, 3, 4};
    verb::LoadTocResp state;
    state.verbVersion = 1;
    state.tocSetToken = 77;
    says(state);
    state.status = LoadTocState::complete;
    says(state);
    std::uint32_t token = 0;
    count();
    ASSERT_EQ(loadTables(session(), ids, token), Rc());
    EXPECT_EQ(token, 77u);
    // The first answer isn't complete, so loadTables asks again. The second question names no ids
    // and carries the token 77, which is 4D, instead.
    EXPECT_EQ(count(), 2);
    EXPECT_EQ(bytes(),
              hex("0000 08A5 00022200 00000038 0002 02 0000 0000 0000004D 00" + std::string(64, '0')));

    says(state);
    ASSERT_EQ(loadTables(session(), ids, token), Rc());
    // Complete at once, so the first question is also the last verb sent. Three ids of eight bytes
    // make 0018, and the token goes out as 0 though the variable still holds 77.
    EXPECT_EQ(bytes(), hex("0000 08A5 00022200 00000050 0002 05 0000 0018 00000000 00" +
                           std::string(62, '0') + "0000000100000002 0000000000000003 0000000000000004 00"));
    state.status = 1;
    state.abortReasonCode = 9;
    says(state);
    EXPECT_EQ(loadTables(session(), ids, token), rc::tocNotLoaded);
    // 10000 ids are 80000 bytes, beyond the 65535 that a length of two bytes can tell.
    const std::vector<std::uint64_t> tooMany(10000);
    EXPECT_EQ(loadTables(session(), tooMany, token), rc::invalidParameter);
    // The status is still 1, so rc::unexpected shows that the version is judged first.
    state.verbVersion = 2;
    says(state);
    EXPECT_EQ(loadTables(session(), ids, token), rc::unexpected);
}

TEST_F(Sets, giveImagesByTheirTable) {
    EXPECT_EQ(cuSendImageObjRtrv(session(), {.hl = u"\\"}), rc::nameInvalid);
    ASSERT_EQ(
        cuSendImageObjRtrv(session(), {.fsID = 7, .hl = u"\\d", .ll = u"\\a", .objId = 5, .tocSetToken = 77}),
        Rc());
    // The delimiter moves from the front of ll to the end of hl: \d and \a travel as 5C645C and
    // 61. The same eight bytes follow each name and count in its length: 3 + 8 is 000B, 1 + 8 is
    // 0009.
    EXPECT_EQ(bytes(),
              hex("0000 08A5 00022400 0000005D 0001 00000007 06 0000 000B 000B 0009 00000000 00000005 01"
                  "0000004D" +
                  std::string(64, '0') + "5C645C 01FFFE11FFFFFFFE 61 01FFFE11FFFFFFFE 00"));
}

}  // namespace
}  // namespace zar
