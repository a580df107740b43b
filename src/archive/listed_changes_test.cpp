#include "archive/listed_changes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "archive/listed_kinds.h"
#include "base/answer.h"
#include "base/codes.h"
#include "filespace/codes.h"
#include "session/session.h"
#include "verbs/archive_updates.h"
#include "verbs/test_conversation.h"

namespace zar {
namespace {

// A server that refuses every transaction with one of its objects in it.
class ListedChanges : public ::testing::Test {
protected:
    ListedChanges() {
        line_.serverHas({ServerFunction::extendedData, ServerFunction::version5_2_2});
        line_.peer.on<verb::ArchDel>([this](TestPeer::Client&, const ReceivedVerb& received) {
            verb::ArchDel del;
            const Rc rc = received.read(del);
            ids_.push_back(del.versId);
            return rc;
        });
        line_.peer.on<verb::ObjectSignal>([this](TestPeer::Client&, const ReceivedVerb& received) {
            verb::ObjectSignal signal;
            const Rc rc = received.read(signal);
            for (std::size_t i = 0; i < signal.versIdList.size(); ++i) ids_.push_back(signal.versIdList[i]);
            return rc;
        });
        line_.peer.on<verb::EndTxn>([this](TestPeer::Client& client, const ReceivedVerb&) {
            const bool refused = std::ranges::find(ids_, refusedId_) != ids_.end();
            const bool hasRoom = ids_.size() <= room_;
            sizes_.push_back(ids_.size());
            ids_.clear();
            if (!hasRoom) return TestPeer::endQuery(client, Vote::abort, abortReason::noSpace);
            return refused ? TestPeer::endQuery(client, Vote::abort,
                                                static_cast<std::uint16_t>(rc::objectHeld.number()))
                           : TestPeer::endQuery(client);
        });
    }

    // Objects 1, 2, 3 ... What was told of each is in news_ then.
    Rc change(RestoreKind& kind, std::size_t objects, std::uint16_t serversMost) {
        line_.session().attr.txnGroupLimit = serversMost;
        restoreSpec spec;
        spec.extras.get<WantedArchives>().signal = RetentionSignal::hold;
        const auto notify = [this](RestoreNews news, restNotifyInfo&, std::uint32_t value, std::uint64_t,
                                   double, std::uint32_t) {
            if (news == RestoreNews::archiveDeleteConfirm) return answer_;
            news_.push_back(news == RestoreNews::failed ? "refused " + std::to_string(value) : "done");
            return news == RestoreNews::backupExpired && news_.size() == keptFrom_ ? Rc(answer::skip)
                                                                                   : rc::success;
        };
        restoreObj restObj({std::shared_ptr<SessionObject>(), &line_.session()}, RestoreMode::retrieve,
                           notify);
        for (std::size_t i = 1; i <= objects; ++i) {
            restListEntry entry;
            entry.spec = &spec;
            entry.versId = i;
            EXPECT_EQ(restObj.list.rpAdd(entry), Rc());
        }
        restoreSpec* const unit[] = {&spec};
        return kind.process(restObj, unit);
    }

    Rc answer_;                 // to whether archives may go
    std::size_t keptFrom_ = 0;  // this one is not to expire
    std::uint64_t refusedId_ = 0;
    std::size_t room_ = 100'000;  // for the changes of one transaction
    std::vector<std::string> news_;

    // The server's, while it is asked.
    std::vector<std::uint64_t> ids_;
    std::vector<std::size_t> sizes_;  // of the transactions

    Conversation line_;  // ends before what its server writes to
};

TEST_F(ListedChanges, keepToTheServersMaximum) {
    DeleteArchives deletion;
    EXPECT_EQ(change(deletion, 10, 4), Rc());
    EXPECT_EQ(sizes_, (std::vector<std::size_t>{4, 4, 2}));
    EXPECT_EQ(news_, std::vector<std::string>(10, "done"));

    sizes_.clear();
    SignalRetention signal;
    EXPECT_EQ(change(signal, 10'000, 65'000), Rc());
    EXPECT_EQ(sizes_, (std::vector<std::size_t>{8187, 1813}));
}

TEST_F(ListedChanges, goInSmallPartsOnAFullDisk) {
    room_ = 3;
    DeleteArchives deletion;
    EXPECT_EQ(change(deletion, 13, 8), Rc());
    EXPECT_EQ(sizes_, (std::vector<std::size_t>{8, 4, 2, 2, 2, 2, 2, 2, 1}));
    EXPECT_EQ(news_, std::vector<std::string>(13, "done"));

    room_ = 0;
    news_.clear();
    EXPECT_EQ(change(deletion, 1000, 2), rc::noServerSpace);
    EXPECT_EQ(news_, std::vector<std::string>{"refused " + std::to_string(rc::noServerSpace.number())})
        << "one stands for all";
}

TEST_F(ListedChanges, canBePreventedBeforeTheyAreMade) {
    answer_ = answer::skip;
    DeleteArchives deletion;
    EXPECT_EQ(change(deletion, 3, 10), answer::skip);
    EXPECT_TRUE(sizes_.empty());

    line_.peer.on<verb::BackDel>([this](TestPeer::Client&, const ReceivedVerb&) {
        ids_.push_back(1);
        return Rc();
    });
    keptFrom_ = 3;
    ExpireBackups expiry;
    EXPECT_EQ(change(expiry, 5, 10), answer::skip);
    EXPECT_EQ(sizes_, std::vector<std::size_t>{2}) << "what was told before goes";
}

TEST_F(ListedChanges, tellWhichObjectIsRefusedAndWhy) {
    refusedId_ = 6;
    DeleteArchives deletion;
    EXPECT_EQ(change(deletion, 10, 4), rc::objectHeld);
    EXPECT_EQ(sizes_, (std::vector<std::size_t>{4, 4, 1, 1, 1, 1, 2}));
    std::vector<std::string> expected(10, "done");
    expected[5] = "refused " + std::to_string(rc::objectHeld.number());
    EXPECT_EQ(news_, expected);
}

}  // namespace
}  // namespace zar
