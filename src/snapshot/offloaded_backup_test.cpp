/*
 * Runs baHandleRemote() against a scripted client. A test hands run() a queue of answers, the
 * session gives them out one by one, and the fixture counts what reaches the reports. The counters
 * live in `Other`, because the session is destroyed before baHandleRemote() returns.
 */
#include "snapshot/offloaded_backup.h"

#include <gtest/gtest.h>

#include <deque>

#include "base/codes.h"
#include "base/current.h"
#include "base/trace/trace_flags.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "session/codes.h"

namespace zar {
namespace {

using Kind = OffloadAnswer::Kind;

// The other client, as far as it matters here.
struct Other : OffloadClients {
    struct Session : OffloadSession {
        explicit Session(Other& other) : other(other) {}
        Rc putFile(const std::u16string&, const std::u16string&) override {
            ++other.files;
            return other.fileAnswer;
        }
        Rc askForBackup(const baSpec&) override {
            ++other.requests;
            return {};
        }
        Rc next(OffloadAnswer& answer) override {
            // A script without an end thus acts as a lost line.
            if (other.answers.empty()) return rc::commEnded;
            answer = other.answers.front();
            other.answers.pop_front();
            return {};
        }
        Rc goOn(bool yes) override {
            other.wentOn.push_back(yes);
            return {};
        }
        Other& other;
    };
    Rc open(const OffloadTarget&, std::unique_ptr<OffloadSession>& session) override {
        session = std::make_unique<Session>(*this);
        return {};
    }

    std::deque<OffloadAnswer> answers;
    std::vector<bool> wentOn;
    int files = 0, requests = 0;
    Rc fileAnswer;
};

class OffloadedBackup : public ::testing::Test {
protected:
    Rc run(std::deque<OffloadAnswer> answers) {
        other_.answers = std::move(answers);
        return baHandleRemote(spec_, request_, reports_);
    }

    baSpec spec_;
    OffloadedRequest request_;
    Other other_;
    // Makes `other_` the current client. It is declared after `other_` and so goes first; being
    // optional, it can be taken away within a test.
    std::optional<Present<OffloadClients>> present_{std::in_place, other_};
    int failed_ = 0;
    std::uint64_t bytes_ = 0;
    Rc answerToText_ = rc::success;
    // `component` stays unset, which the code under test has to bear.
    OffloadReports reports_{
        .failed = [this](const fileSpec_t&, Rc) { return ++failed_, rc::success; },
        .text = [this](std::u16string_view) { return answerToText_; },
        .sent = [this](std::uint64_t bytes) { return bytes_ += bytes, rc::success; },
    };
};

// A failed object counts once though the backup ends well; an end with rc::diskFull counts once
// for the request itself. In the last case the script runs dry after a good object, so the run
// fails without a failed object.
TEST_F(OffloadedBackup, endsAsItEndedThere) {
    const OffloadAnswer sent{.kind = Kind::progress, .bytes = 7}, good{.kind = Kind::object},
        bad{.kind = Kind::object, .result = rc::accessDenied}, ends{.kind = Kind::ended},
        breaks{.kind = Kind::ended, .result = rc::diskFull};
    const struct {
        std::deque<OffloadAnswer> answers;
        Rc result;
        int failed;
    } cases[] = {
        {{sent, good, sent, ends}, Rc(), 0},
        {{bad, good, ends}, Rc(5750), 1},
        {{good, breaks}, Rc(5750), 1},
        {{good}, Rc(5750), 0},  // its line is lost, not that to the server
    };
    for (const auto& one : cases) {
        failed_ = 0;
        EXPECT_EQ(run(one.answers), one.result);
        EXPECT_EQ(failed_, one.failed);
    }
    // Not reset between the cases: the first has two reports of 7 bytes, the others none.
    EXPECT_EQ(bytes_, 14u);
    present_.reset();
    EXPECT_EQ(run({}), rc::notOffered);
}

// The text stands between two questions, so the first is answered yes and the second no. That
// shows that the wish to stop is kept until the other client asks.
TEST_F(OffloadedBackup, stopsThereWhenPeopleWantNoMoreOfIt) {
    answerToText_ = rc::abortedByUser;
    const OffloadAnswer asks{.kind = Kind::mayItGoOn}, says{.kind = Kind::texts, .texts = {u"text"}};
    EXPECT_EQ(run({asks, says, asks, {.kind = Kind::ended, .result = rc::abortedByUser}}), rc::abortedByUser);
    EXPECT_EQ(other_.wentOn, (std::vector<bool>{true, false}));
}

TEST_F(OffloadedBackup, isLeftOutWhereOnlyTheSnapshotIsTried) {
    setTestFlag(TEST_VSSEXPIMP, true, 3);
    // Without the bypass an empty script would be a lost line and fail.
    EXPECT_EQ(run({}), Rc());
    EXPECT_EQ(other_.requests, 0);
    // Another value of the same flag does not bypass: the request is made.
    setTestFlag(TEST_VSSEXPIMP, true, 1);
    EXPECT_EQ(run({{.kind = Kind::ended}}), Rc());
    EXPECT_EQ(other_.requests, 1);
    // Switched off again so that later tests do not run with it.
    setTestFlag(TEST_VSSEXPIMP, false);
}

// Nobody waits for documents that never come.
TEST_F(OffloadedBackup, sendsTheDocumentsOfASetOnce) {
    for (const Rc answer : {Rc(), rc::diskFull}) {
        other_.files = other_.requests = 0;
        other_.fileAnswer = answer;
        // A fresh set for each answer, since a set keeps its first result for good.
        request_.documents = std::make_shared<OffloadDocuments>(OffloadDocuments::Pairs{{u"a", u"b"}});
        for (int i = 0; i < 2; ++i) EXPECT_EQ(run({{.kind = Kind::ended}}), answer);
        EXPECT_EQ(other_.files, 1);
        // The second run sends no file but gets the same answer. After a failure neither run comes
        // as far as asking for the backup; after success both do.
        EXPECT_EQ(other_.requests, answer.ok() ? 2 : 0);
    }
}

}  // namespace
}  // namespace zar
