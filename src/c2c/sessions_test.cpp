#include "c2c/sessions.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>

#include "c2c/codes.h"
#include "c2c/request_end.h"
#include "options/codes.h"
#include "platform/test_speed.h"
#include "session/session.h"
#include "session/test_server.h"
#include "system/codes.h"
#include "wire/client_application_verbs.h"
#include "wire/client_contact_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// Agents that answer a question about an application with its number, and count who greets them.
class AgentSessions : public testing::Test {
protected:
    C2C::Work open() {
        return [this](AgentSession& session) { return session.line().open(server_.info()); };
    }
    std::uint16_t begin() {
        std::uint16_t handle = 0;
        EXPECT_EQ(agents_.C2CInitSession(open(), handle), Rc());
        return handle;
    }
    static Rc askFor(CommObject& line, std::uint32_t number, std::uint32_t& answer) {
        verb::IcQryApp question;
        question.queryObjectId = number;
        Received<verb::IcQryAppResp> received;
        const Rc rc = ask(line, question, received);
        if (rc.ok()) answer = received->agentReason;
        return rc;
    }
    void serve(CommObject& line) {
        ReceivedVerb verb;
        verb::IcQryApp question;
        while (line.receiveVerb(verb).ok() && !verb.is<verb::DiDisconnect>()) {
            if (verb.is<verb::DiPing>()) {
                ++pings_;
                pings_.notify_all();
                if (send(line, verb::DiPing()).failed()) return;
            } else if (verb.read(question).ok()) {
                if (question.queryType == silent) continue;
                if (question.queryType == refuses) {
                    if (endRequest(line, 12).failed()) return;
                    continue;
                }
                verb::IcQryAppResp answer;
                answer.agentReason = static_cast<std::uint16_t>(question.queryObjectId);
                if (send(line, answer).failed()) return;
                if (question.appType != 0 && endRequest(line, {}).failed()) return;
            }
            if (line.flushVerbs().failed()) return;
        }
    }

    static constexpr std::uint8_t silent = 1, refuses = 2;

    TestProcess process_;
    std::atomic<int> pings_{0};
    TestServer server_{Way::inProcess, [this](CommObject& line) { serve(line); }};
    C2C agents_;
};

// A greeting falls between all exchanges, and none meets the answer of another.
TEST_F(AgentSessions, greetWhileThereIsNothingToDo) {
    agents_.C2CSetKeepAliveInterval(1ms);
    const std::uint16_t handle = begin();
    const std::uint32_t exchanges = isSanitized ? 100 : 1000;
    for (std::uint32_t i = 0; i < exchanges; ++i) {
        std::uint32_t answer = 0;
        ASSERT_EQ(
            agents_.give(handle, [&](AgentSession& one) { return askFor(one.line(), i, answer); }).get(),
            Rc());
        ASSERT_EQ(answer, i);
        if (i % 100 == 0) pings_.wait(pings_);
    }
    EXPECT_GE(pings_, static_cast<int>(exchanges / 100));
}

TEST_F(AgentSessions, endAlsoWhenTheAgentIsSilent) {
    const std::uint16_t stuck = begin(), good = begin();
    std::latch asked(1);
    std::future<Rc> waits = agents_.give(stuck, [&](AgentSession& session) {
        verb::IcQryApp question;
        question.queryType = silent;
        const Rc rc = send(session.line(), question);
        asked.count_down();
        Received<verb::IcQryAppResp> answer;
        return rc.ok() ? receive(session.line(), answer) : rc;
    });
    asked.wait();
    EXPECT_EQ(agents_.C2CEndSession(stuck), Rc());
    EXPECT_TRUE(waits.get().failed());
    EXPECT_EQ(agents_.C2CEndSession(stuck), Rc());
    for (const std::uint16_t gone : {stuck, std::uint16_t{0}, std::uint16_t{7}})
        EXPECT_EQ(agents_.give(gone, [](AgentSession&) { return Rc(); }).get(), rc::agentSessionMissing);
    std::uint32_t answer = 0;
    EXPECT_EQ(agents_.give(good, [&](AgentSession& one) { return askFor(one.line(), 5, answer); }).get(),
              Rc());
    EXPECT_EQ(answer, 5u);
}

TEST_F(AgentSessions, failAsTheyWereOpened) {
    std::uint16_t handle = 0;
    const auto refused = [](AgentSession&) { return rc::authenticationFailure; };
    ASSERT_EQ(agents_.C2CInitSession(refused, handle), Rc());
    EXPECT_EQ(agents_.give(handle, [](AgentSession&) { return Rc(); }).get(), rc::authenticationFailure);
}

TEST_F(AgentSessions, hearEachAgentByItself) {
    const std::uint16_t anna = begin(), berta = begin();
    std::vector<IcResponse> responses = {{anna}, {berta}, {99}};
    verb::IcQryApp question;
    question.appType = verb::IcQryApp::writers;
    question.queryObjectId = 7;
    std::vector<std::size_t> heard;
    const auto take = [&](std::size_t who, const ReceivedVerb& answer) {
        heard.push_back(who);
        return answer.is<verb::IcQryAppResp>() ? Rc() : rc::outOfSequence;
    };
    EXPECT_EQ(icGetResp(agents_, question, {0, 3}, responses, take), Rc());
    EXPECT_EQ(heard.size(), 2u);
    EXPECT_EQ(responses[0].rc, Rc());
    EXPECT_EQ(responses[1].count, 1);
    EXPECT_EQ(responses[2].rc, rc::agentSessionMissing);

    // One refuses: the other one's answer counts all the same.
    std::vector<IcResponse> both = {{anna}, {berta}};
    int asked = 0;
    std::mutex mutex;
    const auto ask = [&](CommObject& line) {
        const std::lock_guard lock(mutex);
        verb::IcQryApp other = question;
        if (asked++ == 0) other.queryType = refuses;
        return send(line, other);
    };
    EXPECT_EQ(icGetResp(agents_, verb::IcQryApp::code, {0, 3}, both, ask, take), Rc());
    EXPECT_EQ(both[0].rc.number() + both[1].rc.number(), 12);
    EXPECT_EQ(both[0].count + both[1].count, 1);

    // No such question, nobody to ask, and an answer to something else.
    EXPECT_EQ(icGetResp(agents_, question, {9, 9}, both, take), Rc(113));
    EXPECT_EQ(icGetResp(agents_, question, {0, 3}, std::span<IcResponse>(), take), Rc(113));
    std::vector<IcResponse> one = {{anna}};
    EXPECT_EQ(icGetResp(agents_, verb::IcTermApp::code, {}, one, ask, take), Rc(113));
    EXPECT_EQ(one[0].rc, Rc(113));
}

}  // namespace
}  // namespace zar
