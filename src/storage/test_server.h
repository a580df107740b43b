// A storage server for tests of every room: it lives in a folder of the test's
// machine, knows one node, and does what a test tells it to.
//
//     TestProcess process;                    // session/test_server.h; or a machine, a thread
//     TestStorageServer server;               // manager and InProcessListeners of your own
//     server.announce({ServerFunction::version3});
//     server.voteAbort(11);                   // the next transaction ends as if the disk were full
//     server.dropLineAt<verb::BackIns>(3);    // the third insert from now on gets no answer
//     server.dropLineAt<verb::BackIns>(3, 5); // and neither does each third one, five times in all
//
// Sessions with COMMMETHOD TSMEM reach it, others by server.commInfo() or port().
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "session/conversation/buffer_lease.h"
#include "session/transport/comm_info.h"
#include "storage/storage_server.h"
#include "wire/transaction_verbs.h"

namespace zar {

// A server cleans up each minute. A test's waits to be told: on a busy machine a test may take longer.
inline StorageSettings cleanedWhenTold(StorageSettings settings) {
    settings.reclaimInterval = 0;
    return settings;
}

// What a settings file with these lines makes of `settings`.
inline StorageSettings settingsWith(const TestMachine& machine, std::string_view lines,
                                    StorageSettings settings = {}) {
    settings = cleanedWhenTold(std::move(settings));
    machine.write("server.opt", lines);
    std::u16string problem;
    EXPECT_EQ(readStorageSettings(u"C:\\server.opt", settings, problem), Rc()) << toUtf8(problem);
    return settings;
}

class TestStorageServer {
public:
    static constexpr std::u16string_view directory = u"C:\\storage", node = u"TESTNODE";
    static constexpr std::string_view password = "TestPassword1";

    explicit TestStorageServer(StorageSettings settings = {})
        : server_(directory, cleanedWhenTold(std::move(settings))) {
        server_.setWatch(
            [this](const ReceivedVerb& verb, std::uint16_t& reason) { return watch(verb, reason); });
        EXPECT_EQ(server_.listenInProcess(), Rc());
        EXPECT_EQ(server_.registerNode(node, Secret(password)), Rc());
    }
    ~TestStorageServer() { server_.stop(); }

    StorageServer& server() { return server_; }

    // For sessions that begin from now on.
    void announce(ServerFunctions functions) {
        StorageSettings settings = server_.settings();
        settings.functions = functions;
        server_.setSettings(std::move(settings));
    }
    void withoutFunctions(std::initializer_list<ServerFunction> functions) {
        ServerFunctions map = servedFunctions();
        for (const ServerFunction function : functions) map.set(function, false);
        announce(map);
    }

    // The next transactions that the client wants to commit end with this reason instead.
    void voteAbort(std::uint16_t reason, int transactions = 1) {
        std::lock_guard lock(mutex_);
        abortReason_ = reason;
        aborts_ = transactions;
    }
    // The connection ends at the n-th of these verbs, counted from now.
    template <class Verb>
    void dropLineAt(int nth = 1, int times = 1) {
        std::lock_guard lock(mutex_);
        drops_[Verb::code] = {nth, nth, times};
    }

    // The next transaction is committed, and nobody hears of it.
    void loseNextVote() {
        std::lock_guard lock(mutex_);
        losesVote_ = true;
    }

    // The codes of all verbs that clients have sent, data verbs included.
    std::vector<std::uint32_t> received() const {
        std::lock_guard lock(mutex_);
        return received_;
    }
    template <class Verb>
    int count() const {
        int count = 0;
        for (const std::uint32_t code : received()) count += code == Verb::code;
        return count;
    }

    // The way to it for connections without a session.
    CommInfo commInfo() const {
        CommInfo info;
        info.method = CommMethod::tsMem;
        info.largeVerbs = true;
        return info;
    }

private:
    StorageServer::Intervention watch(const ReceivedVerb& verb, std::uint16_t& reason) {
        std::lock_guard lock(mutex_);
        received_.push_back(verb.code());
        if (const auto drop = drops_.find(verb.code()); drop != drops_.end() && --drop->second.left == 0) {
            drop->second.left = drop->second.nth;
            if (--drop->second.times == 0) drops_.erase(drop);
            return StorageServer::Intervention::dropLine;
        }
        const bool ends = verb.is<verb::EndTxn>() || verb.is<verb::EndTxnEnhanced>();
        if (ends && std::exchange(losesVote_, false)) return StorageServer::Intervention::loseAnswer;
        if (aborts_ > 0 && ends) {
            --aborts_;
            reason = abortReason_;
            return StorageServer::Intervention::fail;
        }
        return StorageServer::Intervention::none;
    }

    mutable std::mutex mutex_;
    struct Drop {
        int nth = 0, left = 0, times = 0;
    };
    std::map<std::uint32_t, Drop> drops_;
    std::uint16_t abortReason_ = 0;
    int aborts_ = 0;
    bool losesVote_ = false;
    std::vector<std::uint32_t> received_;
    StorageServer server_;
};

// Watches sessions that begin from now on, with what lies on the test's stack. Sessions of the fixture would
// go on doing so when that is gone: the server ends before.
class TestWatch {
public:
    TestWatch(TestStorageServer& server, StorageServer::Watch watch) : server_(server.server()) {
        server_.setWatch(std::move(watch));
    }
    ~TestWatch() { server_.stop(); }
    TestWatch(const TestWatch&) = delete;
    TestWatch& operator=(const TestWatch&) = delete;

private:
    StorageServer& server_;
};

}  // namespace zar
