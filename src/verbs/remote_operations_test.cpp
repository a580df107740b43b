/*
 * Plays the server's side of remote operations and compares what the client sends byte for byte.
 * Answers are lined up with says() before the call that reads them, serverHas() sets the functions
 * on which accepted versions and the delay depend, and vote and reason decide how a transaction
 * ends. The expected verbs have a fixed part, in which pairs of offset and length point into the
 * data behind it.
 */
#include "verbs/remote_operations.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

using enum ServerFunction;

struct RemoteOperations : testing::Test, Conversation {
    // Sixteen bytes, hence the length 0010 in the expected verbs. tokenBytes is the same token as
    // 32 digits.
    const OperationToken token = OperationToken(16, 0xAB);
    const std::string tokenBytes = [] {
        std::string text;
        for (int i = 0; i < 16; ++i) text += "AB";
        return text;
    }();
};

TEST_F(RemoteOperations, areDefinedStepByStep) {
    verb::RemoteOpInitResp begun;
    // With version5_1 the receiver takes nothing below version 2.
    begun.verbVersion = 2;
    begun.resultCode = 5;
    says(begun);
    const std::uint8_t disks[] = {1, 2};
    serverHas({version5_1});
    ASSERT_EQ(cuSendRemoteOpInit(session(), {.moverType = 1,
                                             .operation = 2,
                                             .mountWait = 1,
                                             .destinationPool = u"p",
                                             .node = u"n",
                                             .diskList = disks}),
              Rc());
    std::uint16_t result = 0;
    ASSERT_EQ(cuGetRemoteOpInitResp(session(), result), Rc());
    EXPECT_EQ(result, 5);
    // Behind version 2 come mover type 1, operation 2 and mount wait 1. The pairs then place the
    // pool at 0000, the node at 0001 and the two disk bytes at 0002.
    EXPECT_EQ(bytes(), hex("0000 08A5 00020400 0000003D 0002 01 02 01 0000 0001 0001 0001 0002 0002" +
                           std::string(56, '0') + "50 4E 0102"));
    ASSERT_EQ(cuSendRemoteRefNDMPBck(session()), Rc());
    EXPECT_EQ(bytes(), hex("0000 08A5 00020C00 0000002F 0001" + std::string(66, '0')));
    // These names go out as they are: f isn't put in upper case, and a* stays 612A.
    ASSERT_EQ(cuSendRemoteRefNDMPRst(session(), {u"f", u"\\d\\", u"a*"}), Rc());
    EXPECT_EQ(bytes(), hex("0000 08A5 00020D00 00000040 0001 0000 0001 0001 0003 0004 0002" +
                           std::string(64, '0') + "66 5C645C 612A"));
    ASSERT_EQ(cuSendRemoteDataRef(session(), disks), Rc());
    EXPECT_EQ(bytes(), hex("0000 08A5 00021000 00000034 0001 0000 0002" + std::string(64, '0') + "0102"));

    verb::RemoteOpEndDefResp defined;
    defined.verbVersion = 1;
    defined.processID = 9;
    defined.procToken = token;
    defined.sourceFsName = u"f";
    // One more than 32 bits can hold, so a total that was cut short would be noticed.
    defined.totalBytesInOp = 0x100000000;
    defined.abortReasonCode = 4;
    says(defined);
    // The node changes its case but keeps its *, as 2A, where the question for a list sends 18.
    ASSERT_EQ(cuSendRemoteOpEndDef(session(), u"n*"), Rc());
    ServerOperation operation;
    ASSERT_EQ(cuGetRemoteOpEndDefResp(session(), operation), Rc());
    EXPECT_EQ(bytes(), hex("0000 08A5 00020600 00000035 0001 0000 0002" + std::string(64, '0') + "4E2A 00"));
    EXPECT_EQ(operation.token, token);
    EXPECT_EQ(operation.source.fsName, u"f");
    EXPECT_EQ(operation.totalBytes, 0x100000000u);
    EXPECT_EQ(operation.abortReason, 4);
}

TEST_F(RemoteOperations, tellTheirProgressAndCanBeCancelled) {
    // The same answer from two servers: its delay of 20 counts with version5_2, and otherwise the
    // default of 3 remains.
    for (const bool newer : {false, true}) {
        serverHas(newer ? std::initializer_list<ServerFunction>{version5_2}
                        : std::initializer_list<ServerFunction>{});
        verb::RemoteOpProgressResp answer;
        answer.verbVersion = 1;
        answer.percentComplete = 50;
        answer.statusQryDelay = 20;
        says(answer);
        ASSERT_EQ(cuSendRemoteOpProgress(session(), token), Rc());
        OperationProgress progress;
        ASSERT_EQ(cuGetRemoteOpProgressResp(session(), progress), Rc());
        EXPECT_EQ(progress.percentComplete, 50);
        EXPECT_EQ(progress.askAgainAfter, newer ? 20 : 3);
    }
    EXPECT_EQ(bytes(),
              hex("0000 08A5 00020800 00000043 0001 0000 0010" + std::string(64, '0') + tokenBytes + "00"));
    // No answer is lined up, as the cancel reads just the end of its transaction.
    ASSERT_EQ(cuRemoteOpCancel(session(), token), Rc());
    EXPECT_EQ(bytes(),
              hex("0000 08A5 00021200 00000043 0001 0000 0010" + std::string(64, '0') + tokenBytes + "00"));
    // The question is sent as before; the reason in the server's abort becomes the result.
    vote = Vote::abort;
    reason = 7;
    EXPECT_EQ(cuRemoteOpCancel(session(), token), Rc(7));
}

TEST_F(RemoteOperations, areListedWithTheirNodesAndFileSpaces) {
    EXPECT_EQ(asked([&] { return cuSendRemoteOpQry(session(), u"n*", 3); }),
              hex("0000 08A5 00020A00 00000035 0001 0000 0002 03" + std::string(64, '0') + "4E18"));
    EXPECT_EQ(asked([&] { return cuSendQryAuthNodes(session(), 3); }),
              hex("0000 08A5 00020000 00000030 0001 03" + std::string(66, '0')));
    EXPECT_EQ(asked([&] { return cuSendQryRemoteFS(session(), u"n"); }),
              hex("0000 08A5 00020200 00000034 0001 0000 0001" + std::string(64, '0') + "4E 00"));

    verb::RemoteOpQryResp running;
    running.verbVersion = 1;
    running.procToken = token;
    running.bytesMoved = 12;
    says(running);
    ASSERT_EQ(cuSendRemoteOpQry(session(), u"", 3), Rc());
    {
        AnswerLoop answers(session());
        ServerOperation operation;
        ASSERT_EQ(cuGetQryRemoteQryResp(answers, session(), operation), Rc());
        EXPECT_EQ(operation.token, token);
        EXPECT_EQ(operation.bytesMoved, 12u);
        // The list has one entry, so the second call already finds the end.
        EXPECT_EQ(cuGetQryRemoteQryResp(answers, session(), operation), rc::finished);
    }
    verb::QryAuthNodesResp node;
    node.verbVersion = 1;
    node.nodeName = u"N";
    node.locked = 1;
    says(node);
    ASSERT_EQ(cuSendQryAuthNodes(session(), 3), Rc());
    {
        AnswerLoop answers(session());
        AuthorizedNode found;
        ASSERT_EQ(cuGetQryAuthNodesResp(answers, session(), found), Rc());
        EXPECT_EQ(found.name, u"N");
        EXPECT_TRUE(found.locked);
    }
    verb::QryRemoteFSResp space;
    space.verbVersion = 2;  // nobody knows it
    says(space);
    ASSERT_EQ(cuSendQryRemoteFS(session(), u"n"), Rc());
    AnswerLoop answers(session());
    RemoteFileSpace found;
    // Lists take version 1 and nothing else, so this entry is refused and not handed out as a file
    // space.
    EXPECT_EQ(cuGetQryRemoteFSResp(answers, session(), found), rc::unexpected);
}

}  // namespace
}  // namespace zar
