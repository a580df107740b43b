/*
 * Checks the decoding of attribute blocks directly and then the apicuGet functions against a
 * scripted server. In the conversations the answers are queued with says, the query is sent, and
 * an AnswerLoop reads the answers one for each call until rc::finished. The blocks come from one
 * helper, whose version, client and header size are varied to reach the accepted and the refused
 * forms.
 */
#include "verbs/api_answers.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/current.h"
#include "filedata/codes.h"
#include "localdb/node_replication_table.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_queries.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

using Block = std::vector<std::uint8_t>;

// A block with the application's part "xyz" behind a header of this size.
Block block(std::uint8_t major, std::uint8_t client, std::size_t header = 22) {
    Block bytes(header);
    bytes[0] = major;
    // The low byte of the length in bytes 3 and 4: the three characters of "xyz".
    bytes[4] = 3;
    bytes[7] = client;
    // The last byte of the big-endian size estimate in bytes 8 to 15, which makes it 9.
    bytes[15] = 9;
    bytes[18] = 0xA0;  // compressed, encrypted
    bytes[19] = 0x31;  // with the client's own key by AES-256, deduplicated
    bytes.insert(bytes.end(), {'x', 'y', 'z'});
    return bytes;
}

TEST(ApiObjects, haveBlocksOfTheirOwn) {
    apiObjInfo_t info;
    ASSERT_EQ(ApiNetToAttrib(block(9, 2), info), Rc());
    EXPECT_EQ(info.content, Block({'x', 'y', 'z'}));
    EXPECT_EQ(info.sizeEstimate, 9u);
    EXPECT_TRUE(info.compressed && info.clientDedup && info.ownKey);
    EXPECT_EQ(info.encryption, EncrAlg::aes256);
    // The flag bytes are set here too, but version 5 is too old for them to count, so the
    // encryption stays none. It also shows that nothing remains from the block decoded before.
    ASSERT_EQ(ApiNetToAttrib(block(5, 3, 20), info), Rc());
    EXPECT_EQ(info.content, Block({'x', 'y', 'z'}));
    EXPECT_EQ(info.encryption, EncrAlg::none);
    // The first form with a length of 1: the 'y' behind it is left out.
    ASSERT_EQ(ApiNetToAttrib(Block{4, 0, 0, 1, 'x', 'y'}, info), Rc());
    EXPECT_EQ(info.content, Block({'x'}));

    Block tooLong = block(9, 2);
    // Claims four bytes of content where three follow.
    tooLong[4] = 4;
    // In turn: a client that is no application, a version too new, one too old, a length beyond
    // the end in the newer and in the first form, and an empty block.
    for (const Block& wrong :
         {block(9, 1), block(12, 2), block(2, 2), tooLong, Block{4, 0, 0, 9, 'x'}, Block{}})
        EXPECT_EQ(ApiNetToAttrib(wrong, info), rc::attributesUnreadable);
}

TEST(ApiFileSpaces, comeWithTheDatesThatThisMachineRemembers) {
    Conversation server;
    OptionSet options;
    clientOptions values;
    // The options must be current before the first access to the replication table, as they say
    // where it lies.
    values.nrTablePath = u"C:\\tables";
    options.publish(values);
    const Present<OptionSet> present(options);
    SessionAttributes& attr = server.session().attr;
    // Part of the key under which the date is stored; the lookup takes it from the session, so
    // both must agree, as must the node and the file space's name.
    attr.primaryServerName = u"FIRST";
    const dsDate stored(2026, 5, 10);
    ASSERT_TRUE(NodeReplicationTable::setLastStoreDate(NodeReplicationTable::DataType::archive, u"/db",
                                                       u"FIRST", attr.names.node(), stored));
    verb::FSQryRespEnhanced2 answer;
    answer.fsName = u"/db";
    answer.codePage = unicodeCodePage;
    answer.fsID = 7;
    server.says(answer);
    ASSERT_EQ(cuFSQryEnhanced(server.session(), {}), Rc());
    AnswerLoop answers(server.session());
    ApiFileSpaceRecord fileSpace;
    ASSERT_EQ(apicuGetFSQryResp(answers, server.session(), fileSpace), Rc());
    EXPECT_EQ(fileSpace.record.fsID, 7u);
    EXPECT_EQ(fileSpace.localArchOpDate, stored);
    // No backup date was stored, which has to show as zero and not as an error or as the archive
    // date.
    EXPECT_TRUE(fileSpace.localBackOpDate.isZero());
    EXPECT_EQ(apicuGetFSQryResp(answers, server.session(), fileSpace), rc::finished);
}

TEST(ApiObjects, comeOneByOne) {
    Conversation server;
    const Block good = block(9, 2), foreign = block(9, 1);
    verb::ArchQryRespEnhanced2 archived;
    archived.fsID = 7;
    archived.hl = u"\\db\\";
    archived.ll = u"table";
    archived.owner = u"me";
    archived.descr = u"May";
    archived.mgmtClass = 1;
    archived.objInfo = foreign;
    // The unreadable object goes first, so that the good one behind it proves that the
    // conversation goes on.
    server.says(archived);
    archived.objInfo = good;
    server.says(archived);
    ASSERT_EQ(cuArchQry(server.session(), {.spec = fileSpec_t()}), Rc());
    ApiObject object;
    {
        AnswerLoop answers(server.session());
        EXPECT_EQ(apicuGetArchQryResp(answers, server.session(), object), rc::attributesUnreadable);
        ASSERT_EQ(apicuGetArchQryResp(answers, server.session(), object), Rc());
        // The delimiter at the end of hl has moved to the front of ll.
        EXPECT_EQ(object.ll, u"\\table");
        EXPECT_EQ(object.owner, u"me");
        EXPECT_EQ(object.description, u"May");
        EXPECT_EQ(object.info.sizeEstimate, 9u);
        ASSERT_TRUE(object.mgmtClass);
        EXPECT_EQ(apicuGetArchQryResp(answers, server.session(), object), rc::finished);
    }
    verb::BackQryRespEnhanced3 image;
    image.objType = ObjType::imageDelta;
    image.hl = u"\\";
    // The same block serves for the image and its base, so both can be decoded.
    image.objInfo = image.baseObjInfo = good;
    image.baseRestoreOrder = {1, 2, 3, 4, 5};
    image.tocStatus = 4;
    const std::vector<GroupMember> groups = {{2, 3}};
    image.groupInfo = groups;
    server.says(image);
    ASSERT_EQ(cuBackQry(server.session(), {.spec = fileSpec_t()}), Rc());
    AnswerLoop answers(server.session());
    // The object is the one used for the archive answers. Members come back only because they are
    // asked for here and the session has version5_2, on which tocStatus depends too.
    ASSERT_EQ(apicuGetBackQryResp(answers, server.session(), object, BackupAnswers::Members::yes), Rc());
    EXPECT_TRUE(object.baseInfo);
    EXPECT_EQ(object.record.baseRestoreOrder, (RestoreOrder{1, 2, 3, 4, 5}));
    EXPECT_EQ(object.record.groupMembers, groups);
    EXPECT_EQ(object.tocStatus, 4);
}

}  // namespace
}  // namespace zar
