/*
 * Runs transactions, confirmations and queries against a test peer whose answers are set
 * beforehand. The first fixture signs on, has the peer answer the end of a transaction with a
 * prepared vote, and notes what the client voted. The second adds a query, which the peer answers
 * with numbered rules, a Confirm among them and an end. A ping after a test's main part shows that
 * both sides are still in step.
 */
#include "session/conversation/transaction.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "options/codes.h"
#include "session/codes.h"
#include "session/conversation/answer_loop.h"
#include "session/conversation/server_questions.h"
#include "session/session.h"
#include "session/sign_on/access_rules.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/sign_on.h"
#include "session/test_peer.h"
#include "wire/access_verbs.h"

namespace zar {
namespace {

class Transactions : public testing::Test {
protected:
    Transactions() : session_(peer_.session()) {
        EXPECT_EQ(OpenSess(*session_), Rc());
        // The client's own verb serves as the answer, so fields that are not set here go back as
        // they came.
        peer_.on<verb::EndTxnEnhanced>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::EndTxnEnhanced end;
            if (Rc rc = verb.read(end); rc.failed()) return rc;
            votes_.push_back(end.vote);
            end.vote = answer_.vote;
            end.abortReasonCode = answer_.reason;
            end.grpLeader = answer_.groupLeader;
            return send(client.connection, end);
        });
        peer_.forget();
    }

    TestProcess process_;
    ServerVote answer_{Vote::commit};
    std::vector<Vote> votes_;
    TestPeer peer_;  // ends before what it uses
    std::shared_ptr<SessionObject> session_;
};

TEST_F(Transactions, countWhenBothSidesVoteForThem) {
    // More than 32 bits, so a number cut short on its way would show.
    answer_.groupLeader = 0x123456789;
    Transaction transaction(*session_);
    ASSERT_EQ(transaction.begin(), Rc());
    EXPECT_EQ(transaction.end(), Rc());
    EXPECT_EQ(transaction.answer().groupLeader, 0x123456789u);

    // 300 does not fit in one byte, so it arrives only where the reason has its full width. A
    // reason of 0 comes out as 1, which is rc::serverAborted.
    for (const auto& [reason, rc] : {std::pair<std::uint16_t, int>{11, 11}, {300, 300}, {0, 1}}) {
        answer_ = {Vote::abort, reason};
        EXPECT_EQ(sendInTransaction(*session_, verb::AuthDel()), Rc(rc)) << reason;
    }
    // A vote against the transaction is no failure of the conversation.
    EXPECT_TRUE(session_->isSignedOn());
}

// Whatever a peer answers but a commit, nothing may count as stored.
TEST(Votes, onlyACommitIsOne) {
    // 1 is the commit, and stays one with the reason 11 beside it. 0 and 4 come out as 2 does: as
    // their reason, or as rc::serverAborted without one.
    const struct {
        int vote;
        std::uint16_t reason;
        Rc result;
    } cases[] = {{1, 0, {}},  {1, 11, {}},
                 {2, 11, 11}, {2, 0, rc::serverAborted},
                 {0, 11, 11}, {4, 0, rc::serverAborted}};
    for (const auto& c : cases)
        EXPECT_EQ(voteResult(static_cast<Vote>(c.vote), c.reason), c.result) << c.vote << ", " << c.reason;
}

TEST_F(Transactions, thatNobodyEndsAreAborted) {
    {
        Transaction transaction(*session_);
        ASSERT_EQ(transaction.begin(), Rc());
    }
    // One end and no more, sent by the destructor as the block closes. The ping then shows that
    // the answer to it has been read as well.
    EXPECT_EQ(votes_, std::vector<Vote>{Vote::abort});
    EXPECT_EQ(cuPing(*session_), Rc());
}

TEST_F(Transactions, confirmNeedsAYes) {
    // The handler holds a reference to it, so the loop changes what the peer says without setting
    // it up again.
    ConfirmAnswer answer{};
    peer_.on<verb::Confirm>([&](TestPeer::Client& client, const ReceivedVerb&) {
        return cuConfirmResp(client.connection, answer);
    });
    // An answer of 9 comes to the same 157, rc::notConfirmed, as a no.
    for (const auto& [said, rc] :
         {std::pair{ConfirmAnswer::yes, 0}, {ConfirmAnswer::no, 157}, {ConfirmAnswer{9}, 157}}) {
        answer = said;
        EXPECT_EQ(cuConfirm(*session_), Rc(rc));
    }
}

// --- Queries ---

class Queries : public Transactions {
protected:
    Queries() {
        peer_.on<verb::AuthQry>([this](TestPeer::Client& client, const ReceivedVerb&) {
            for (std::uint32_t i = 1; i <= rules_; ++i) {
                verb::AuthQryResp rule;
                rule.ruleNum = i;
                rule.repository = Repository::archive;
                rule.node = std::string_view("DIEGO");
                rule.hl = std::string_view("\\data\\");
                rule.ll = std::string_view("a.txt");
                if (Rc rc = send(client.connection, rule); rc.failed()) return rc;
                // Stands between the second rule and the third, so the reader has to deal with it
                // in the middle of the query. With rules_ at 1 it is not sent.
                if (i == 2)
                    if (Rc rc = send(client.connection, verb::Confirm()); rc.failed()) return rc;
            }
            return TestPeer::endQuery(client, end_.vote, end_.reason);
        });
    }

    std::vector<std::uint32_t> query(std::size_t most, Rc& rc) {
        std::vector<std::uint32_t> found;
        if (rc = cuAuthQry(*session_); rc.failed()) return found;
        AnswerLoop answers(*session_);
        AccessRule rule;
        // The size is looked at first: once `most` is reached nothing more is read, rc stays a
        // success, and the remaining answers lie unread. Otherwise rc is what stopped the reading,
        // such as rc::finished.
        while (found.size() < most && (rc = cuGetAuthQryResp(*session_, answers, rule)).ok())
            found.push_back(rule.number);
        return found;
    }

    std::uint32_t rules_ = 3;
    ServerVote end_{Vote::commit};
};

TEST_F(Queries, endWithTheTransaction) {
    Rc rc;
    EXPECT_EQ(query(99, rc), (std::vector<std::uint32_t>{1, 2, 3}));
    EXPECT_EQ(rc, rc::finished);
    EXPECT_EQ(cuPing(*session_), Rc());  // the peer has read all that came before it
    // The Confirm after the second rule was answered once, and did not show among the rules.
    EXPECT_EQ(peer_.count("ConfirmResp"), 1);
    // The abort comes behind the rules, so all three have been handed out by then, and only the
    // last result tells of it.
    for (const auto& [reason, result] : {std::pair<std::uint16_t, int>{2, 2}, {0, 1}}) {
        end_ = {Vote::abort, reason};
        EXPECT_EQ(query(99, rc).size(), 3u);
        EXPECT_EQ(rc, Rc(result));
    }
}

TEST_F(Queries, leaveNothingBehindForTheNextOne) {
    Rc rc;
    // Leaves rules 2 and 3, the Confirm and the end unread. If they were still in the way, the
    // next query would begin with 2.
    EXPECT_EQ(query(1, rc), std::vector<std::uint32_t>{1});
    rules_ = 1;
    EXPECT_EQ(query(99, rc), std::vector<std::uint32_t>{1});
    EXPECT_EQ(rc, rc::finished);
    EXPECT_EQ(cuPing(*session_), Rc());
}

// Also when somebody asks something else meanwhile, or one of them never.
TEST_F(Queries, thatAreAskedAheadHaveTheirAnswersInTheirTurn) {
    session_->connection().packs = true;
    const std::vector<std::uint32_t> all{1, 2, 3};
    // Asks a ping and a query and reads neither answer; the calls after it have to find their own.
    const auto askAhead = [&] {
        session_->askAhead([&] {
            EXPECT_EQ(cuAskPing(*session_), Rc());
            EXPECT_EQ(cuAuthQry(*session_), Rc());
        });
        peer_.forget();
    };
    Rc rc;
    askAhead();
    // First the answers are fetched in the order of asking, then the other way round, and then
    // with a whole transaction in between while nobody fetches the ping's.
    EXPECT_EQ(cuPing(*session_), Rc());
    EXPECT_EQ(query(99, rc), all);
    askAhead();
    EXPECT_EQ(query(99, rc), all);
    EXPECT_EQ(cuPing(*session_), Rc());
    askAhead();
    EXPECT_EQ(sendInTransaction(*session_, verb::AuthDel()), Rc());
    EXPECT_EQ(query(99, rc), all);
    EXPECT_EQ(rc, rc::finished);

    askAhead();
    askAhead();  // they are on their way
    EXPECT_EQ(cuAuthQry(*session_), Rc());
    EXPECT_EQ(cuAskPing(*session_), Rc());  // after it, and before anybody has read its answers
    // Passes over the query's rules and its end, so that the next verb to receive is the answer to
    // the ping asked behind it.
    EXPECT_EQ(cuSkipToEndTxn(*session_), Rc());
    Received<verb::Ping> answer;
    EXPECT_EQ(receive(*session_, answer), Rc());
    EXPECT_EQ(query(99, rc), all);
}

TEST_F(Queries, anAnswerToSomethingElseEndsTheConversation) {
    peer_.on<verb::AuthQry>([](TestPeer::Client& client, const ReceivedVerb&) {
        return send(client.connection, verb::TimeQryResp());
    });
    Rc rc;
    EXPECT_TRUE(query(99, rc).empty());
    // TimeQryResp has no place among the answers to this query. The session does not stay signed
    // on after it, but the same object can sign on again.
    EXPECT_EQ(rc, rc::outOfSequence);
    EXPECT_FALSE(session_->isSignedOn());
    EXPECT_EQ(OpenSess(*session_), Rc());
}

TEST_F(Queries, accessRulesTravelAsTheyWereMade) {
    std::vector<AccessRule> defined;
    peer_.on<verb::AuthDefEnhanced>([&](TestPeer::Client& client, const ReceivedVerb& verb) {
        verb::AuthDefEnhanced rule;
        if (Rc rc = verb.read(rule); rc.failed()) return rc;
        const TextRules rules = client.connection.textRules();
        AccessRule got{0, rule.repository, rule.node.text(rules), rule.owner.text(rules), {}};
        got.objects = fmNewFileSpec(u"", rule.hl.text(rules), rule.ll.text(rules));
        defined.push_back(got);
        return rc::success;
    });
    // Goes out as "diego" and "\data" and is expected as "DIEGO" and "\data\", while the owner
    // keeps its case.
    AccessRule rule{0, Repository::backup, u"diego", u"Rivera",
                    fmNewFileSpec(u"\\\\pc\\c$", u"\\data", u"\\*")};
    // With a file space number the enhanced verb is used, which the handler above takes apart.
    // With 0, further down, the plain AuthDef goes out instead.
    rule.objects.fsID = 5;
    ASSERT_EQ(cuAuthDefEnh(*session_, rule), Rc());
    ASSERT_EQ(defined.size(), 1u);
    EXPECT_EQ(defined[0].node, u"DIEGO");
    EXPECT_EQ(defined[0].owner, u"Rivera");
    EXPECT_EQ(defined[0].objects.hl, u"\\data\\");
    EXPECT_EQ(peer_.count("AuthDef"), 0);
    rule.objects.fsID = 0;  // for file spaces of both kinds
    ASSERT_EQ(cuAuthDefEnh(*session_, rule), Rc());
    EXPECT_EQ(peer_.count("AuthDef"), 1);
    // A node name of 65 characters is refused, and does not go out shortened.
    rule.node.assign(65, u'x');
    EXPECT_EQ(cuAuthDefEnh(*session_, rule), rc::unexpected);
}

}  // namespace
}  // namespace zar
