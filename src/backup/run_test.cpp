// Runs with all their threads, against a server that the tests control. What they send are
// expirations: one small verb for each object.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <map>
#include <new>
#include <set>
#include <string>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/groups/peer_groups.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "base/answer.h"
#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "filedata/test_trees.h"
#include "platform/test_speed.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/test_peer.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "status/tasklet_messages.h"
#include "wire/backup_verbs.h"
#include "wire/codes.h"
#include "wire/dedup_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr RequestType requestType = RequestType::monitorProcess;

// What the server has of each object, and how it votes.
class ObjectServer {
public:
    ObjectServer() {
        peer.on<verb::BackDel>([this](TestPeer::Client& client, const ReceivedVerb& received) {
            verb::BackDel del;
            if (Rc rc = received.read(del); rc.failed()) return rc;
            const std::lock_guard lock(mutex);
            if (!hasDrive) hasDrive = &client;
            if (--verbsUntilCut == 0) return rc::connectionClosed;
            open[&client].push_back(toUtf8(del.ll.text(client.connection.textRules())));
            return Rc();
        });
        peer.on<verb::BeginTxnEnhanced>([this](TestPeer::Client& client, const ReceivedVerb&) {
            const std::lock_guard lock(mutex);
            open[&client].clear();
            return Rc();
        });
        peer.on<verb::EndTxnEnhanced>([this](TestPeer::Client& client, const ReceivedVerb& received) {
            verb::EndTxnEnhanced end;
            if (Rc rc = received.read(end); rc.failed()) return rc;
            const std::lock_guard lock(mutex);
            std::vector<std::string> objects = std::exchange(open[&client], {});
            std::uint16_t reason = vote ? vote(objects) : std::uint16_t{0};
            if (oneDrive && hasDrive != &client) reason = 41;
            if (hasDrive == &client) hasDrive = nullptr;
            if (end.vote == Vote::commit && !objects.empty()) {
                transactions.push_back(objects.size());
                if (reason == 0)
                    for (const std::string& name : objects) ++committed[name];
            }
            end.vote = end.vote == Vote::commit && reason == 0 ? Vote::commit : Vote::abort;
            end.abortReasonCode = reason;
            return send(client.connection, end);
        });
    }

    std::mutex mutex;
    std::function<std::uint16_t(const std::vector<std::string>&)> vote;  // 0: yes
    bool oneDrive = false;                                               // a single client may store
    TestPeer::Client* hasDrive = nullptr;
    int verbsUntilCut = 0;  // the connection ends in the middle of a transaction
    std::map<TestPeer::Client*, std::vector<std::string>> open;
    std::map<std::string, int> committed;
    std::vector<std::size_t> transactions;
    TestPeer peer;
};

// Walks nothing: each request has so many objects.
class Objects : public BackupKind {
public:
    explicit Objects(int count) : count_(count) {}
    bool hasFileSpace() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        spec.requestDone = true;
        ctx.list.tlBegin(spec);
        fileSpec_t object = spec.fileSpec;
        for (int i = 0; i < count_; ++i) {
            object.ll = toUtf16("\\" + std::to_string(spec.specId) + "-" + std::to_string(i));
            if (between) between(ctx);
            BackupEvent event;
            event.spec = &object;
            if (ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::inspected, event) == rc::abortedByUser) {
                ctx.list.tlDiscardList();
                return rc::abortedByUser;
            }
            if (Rc rc = ctx.list.tlBackObj(AddCode::expire, spec, {}, object); rc.failed()) return rc;
        }
        return ctx.list.tlEnd();
    }

    std::function<void(baProducerCtx&)> between;

private:
    const int count_;
};

class BackupRun : public ::testing::Test {
protected:
    void SetUp() override {
        session = server.peer.session();
        ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
        session->attr.txnGroupLimit = 4096;
        threads = process.threads.liveThreads();
    }

    QzcBackupController::Run settings(int resourceUtil = 2) const {
        QzcBackupController::Run run;
        run.session = session;
        run.resourceUtil = resourceUtil;
        return run;
    }
    // Hands in the requests and waits for the end.
    Rc run(BackupKind& objects, int requests, const QzcBackupController::Run& settings) {
        kinds.kinds[requestType] = &objects;
        QzcBackupController controller;
        if (Rc rc = controller.bacInit(settings); rc.failed()) return rc;
        for (int i = 0; i < requests; ++i) {
            baSpec spec = baInitSpec(fmNewFileSpec("\\\\pc\\c$", "\\data", ""), requestType);
            spec.extras.get<WorksAt>().host = i % 2 ? u"one" : u"another";
            if (choose) choose(spec);
            if (Rc rc = controller.bacRequestHandler(spec); rc.failed()) return rc;
        }
        controller.bacSetAllRequestsIn();
        const Rc rc = controller.bacWaitTillComplete(false);
        controller.bacGetTaskStatus().readStatistics(
            [&](const QzcStatusBlock& block) { total = block.total; });
        return rc;
    }

    // The server takes a moment to notice that a client is gone.
    bool noThreadIsLeft() const {
        const auto limit = Clock::now() + 1h;
        while (process.threads.liveThreads() > threads && Clock::now() < limit) std::this_thread::yield();
        return process.threads.liveThreads() == threads;
    }

    TestProcess process;
    SessionTable sessions;
    Present<SessionTable> sessionsPresent{sessions};
    BackupKinds kinds;
    Present<BackupKinds> kindsPresent{kinds};
    ObjectServer server;
    std::shared_ptr<SessionObject> session;
    std::function<void(baSpec&)> choose;
    TaskletCounters total;
    std::uint32_t threads = 0;  // without a run
};

TEST_F(BackupRun, withNothingToDoEndsAtOnce) {
    Objects none(0);
    EXPECT_TRUE(canTakeLessThan(500ms, [&] {
        EXPECT_EQ(run(none, 0, settings()), Rc());
        EXPECT_EQ(run(none, 1, settings()), Rc());
    }));
    EXPECT_TRUE(noThreadIsLeft());
}

TEST_F(BackupRun, sendsEveryObjectOnce) {
    struct {
        int resourceUtil, requests, objects;
    } const cases[] = {{1, 3, 10}, {2, 1, 1}, {2, 200, 3}, {10, 200, 30}, {100, 20, 1000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.resourceUtil);
        server.committed.clear();
        Objects objects(c.objects);
        QzcBackupController::Run run = settings(c.resourceUtil);
        run.consumersOwnSession = c.resourceUtil > 2;
        run.tick = 5ms;  // workers come and go
        std::uint32_t mostSessions = 0;
        std::mutex counting;
        objects.between = [&](baProducerCtx&) {
            const std::lock_guard lock(counting);
            mostSessions = std::max(mostSessions, sessions.serverSessions());
        };
        EXPECT_EQ(this->run(objects, c.requests, run), Rc());
        EXPECT_EQ(server.committed.size(), static_cast<std::size_t>(c.requests) * c.objects);
        for (const auto& [name, times] : server.committed) ASSERT_EQ(times, 1) << name;
        EXPECT_EQ(total.objectsExpired, static_cast<std::uint32_t>(c.requests * c.objects));
        EXPECT_LE(mostSessions, std::max(runLimitsOf(c.resourceUtil, true).sessions, 1U));
    }
}

// There is room for a second producer, but not for its consumer. When it notices, the first one has
// done the work.
TEST_F(BackupRun, missesNobodyWhoCameTooLate) {
    std::vector<ManagedThread> others(thrdMgr::maxThreads - 5);
    for (ManagedThread& other : others)
        ASSERT_EQ(BeginNamedThread(other, u"other", [] { (void)psThreadDelay(1h); }), Rc());
    Objects objects(1);
    objects.between = [&](baProducerCtx&) {
        const auto limit = Clock::now() + 1s;
        while (process.threads.liveThreads() < thrdMgr::maxThreads && Clock::now() < limit)
            std::this_thread::yield();
    };
    QzcBackupController::Run run = settings(100);
    run.consumersOwnSession = true;
    run.tick = 5ms;
    EXPECT_EQ(this->run(objects, 2, run), Rc());
    EXPECT_EQ(server.committed.size(), 2U);
}

// Each vote waits for three others: one consumer alone would never get an answer.
TEST_F(BackupRun, bringsInConsumersWhereAllAreBusy) {
    std::atomic<int> voting{0};
    const auto limit = Clock::now() + 1h;
    server.vote = [&](const std::vector<std::string>&) {
        ++voting;
        server.mutex.unlock();
        while (voting < 4 && Clock::now() < limit) std::this_thread::yield();
        server.mutex.lock();
        return std::uint16_t{0};
    };
    session->attr.txnGroupLimit = 10;
    Objects objects(200);
    QzcBackupController::Run shared = settings(10);
    shared.sharedSess = session;
    EXPECT_EQ(run(objects, 1, shared), Rc());
    EXPECT_LT(Clock::now(), limit);
    EXPECT_EQ(server.committed.size(), 200U);
}

TEST_F(BackupRun, keepsToTheServersGroupMaximum) {
    Objects objects(10001);
    QzcBackupController::Run shared = settings();
    shared.sharedSess = session;
    EXPECT_EQ(run(objects, 1, shared), Rc());
    std::ranges::sort(server.transactions);  // consumers overtake each other
    EXPECT_EQ(server.transactions, (std::vector<std::size_t>{1809, 4096, 4096}));
}

TEST_F(BackupRun, makesAGroupOfEachTransactionWhereThatIsAskedFor) {
    std::map<const TestPeer::Client*, std::vector<std::string>> said;  // two sessions may have one each
    server.peer.on<verb::GroupHandler>([&](TestPeer::Client& client, const ReceivedVerb& received) {
        verb::GroupHandler group;
        if (Rc rc = received.read(group); rc.failed()) return rc;
        const std::lock_guard lock(server.mutex);
        said[&client].emplace_back(group.action == GroupAction::open    ? "open"
                                   : group.action == GroupAction::close ? "close"
                                                                        : "other");
        return Rc();
    });
    server.peer.on<verb::BackInsNormEnhanced>([&](TestPeer::Client& client, const ReceivedVerb& received) {
        verb::BackInsNormEnhanced leader;
        if (Rc rc = received.read(leader); rc.failed()) return rc;
        const std::lock_guard lock(server.mutex);
        said[&client].push_back(toUtf8(leader.ll.text(client.connection.textRules())));
        return Rc();
    });
    choose = [](baSpec& spec) {
        spec.extras.get<FuncSpecGroup>().funcSpecFs = fmNewFileSpec("\\\\pc\\c$", "\\groups", "\\tonight");
    };
    session->attr.txnGroupLimit = 20;
    Objects objects(30);
    QzcBackupController::Run shared = settings();
    shared.sharedSess = session;
    EXPECT_EQ(run(objects, 1, shared), Rc());
    const std::vector<std::string> group{"open", "close", "tonight"};
    std::vector<std::string> both = group;
    both.insert(both.end(), group.begin(), group.end());
    std::vector<std::string> all;
    for (const auto& [client, its] : said) all.insert(all.end(), its.begin(), its.end());
    EXPECT_EQ(all, both);

    // Where the server lacks room, none of them comes alone, as a group of its own.
    server.transactions.clear();
    server.vote = [](const std::vector<std::string>&) { return std::uint16_t{11}; };
    EXPECT_EQ(run(objects, 1, shared), Rc(11));
    EXPECT_EQ(std::ranges::count(server.transactions, 1U), 0);
}

TEST_F(BackupRun, cutsWhatIsMoreThanTheServerTakesAtOnce) {
    struct : Objects {
        using Objects::Objects;
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            spec.bigTxn = true;
            spec.groupMax = 10;
            return Objects::send(ctx, spec);
        }
    } objects{25};
    EXPECT_EQ(run(objects, 1, settings()), Rc());
    EXPECT_EQ(server.transactions, (std::vector<std::size_t>{9, 9, 7}));
}

// Requests that know how many of them are at work, and which need another try.
struct Machines : Objects {
    Machines() : Objects(1) {}
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        {
            const std::lock_guard lock(mutex);
            most = std::max(most, ++now);
            mostOnHost = std::max(mostOnHost, ++onHost[spec.specId % 2]);
        }
        return Objects::walk(ctx, spec);  // which may wait until something was sent
    }
    Rc send(txnConCtx& ctx, txnSpec& spec) override {
        const std::uint32_t id = spec.funcSpec->request.specId;
        {
            const std::lock_guard lock(mutex);
            if (++tries[id] <= failures) {
                --now, --onHost[id % 2];
                return 6584;
            }
        }
        return Objects::send(ctx, spec);
    }
    Rc complete(txnConCtx&, funcSpecInfo& funcSpec) override {
        const std::lock_guard lock(mutex);
        --now, --onHost[funcSpec.request.specId % 2];
        return {};
    }

    int failures = 0;
    std::mutex mutex;
    int now = 0, most = 0, onHost[2] = {}, mostOnHost = 0;
    std::map<std::uint32_t, int> tries;
};

TEST_F(BackupRun, dispatchesSoManyAtATime) {
    Machines machines;
    machines.failures = 2;
    DispatchLimits limits;
    limits.atOnce = 3;
    limits.onHost = 2;
    QzcBackupController::Run dispatched = settings(10);
    dispatched.consumersOwnSession = true;
    dispatched.tick = 5ms;
    dispatched.dispatch = &limits;
    EXPECT_EQ(run(machines, 20, dispatched), Rc());
    EXPECT_EQ(server.committed.size(), 20U);
    for (const auto& [id, tries] : machines.tries) EXPECT_EQ(tries, 3) << id;
    EXPECT_LE(machines.most, 3);
    EXPECT_LE(machines.mostOnHost, 2);
}

TEST_F(BackupRun, givesUpWhatTheRulesLetNotTryAgain) {
    Machines machines;
    machines.failures = 1000;
    struct : DispatchLimits {
        Rc putsBack(const baSpec&, Rc, const DispatchCounts& counts) override {
            return counts.putBack < 5 ? Rc() : Rc(4370);
        }
    } limits;
    QzcBackupController::Run dispatched = settings();
    dispatched.tick = 5ms;
    dispatched.dispatch = &limits;
    EXPECT_EQ(run(machines, 3, dispatched), Rc(4370));
    EXPECT_EQ(total.objectsFailed, 3U);
}

// One object of fifty that the server does not take.
TEST_F(BackupRun, losesOnlyWhatTheServerRefuses) {
    struct {
        std::uint16_t reason;
        std::size_t committed;
        Rc result;
    } const cases[] = {
        {8, 49, 0},   {10, 49, 0},   {45, 49, 0},    // there is something wrong with the object
        {32, 49, 0},                                 // another object has its name
        {9, 49, 0},   {13, 49, 0},   {15, 49, 0},    // it may go another time, but it never does
        {12, 49, 0},                                 // no room for it
        {11, 20, 11},                                // nor for any other
        {41, 0, 41},  {254, 0, 863}, {257, 0, 863},  // another session would help
        {1, 0, 1},    {24, 0, 24},   {99, 0, 99},    // the server's own trouble, or nobody knows
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.reason);
        server.committed.clear();
        server.vote = [&](const std::vector<std::string>& names) {
            return std::ranges::count(names, "1-20") > 0 ? c.reason : std::uint16_t{0};
        };
        Objects objects(50);
        EXPECT_EQ(run(objects, 1, settings()), c.result);
        EXPECT_EQ(server.committed.size(), c.committed);
        EXPECT_EQ(total.objectsFailed, 50 - c.committed);
    }
}

struct Skipper : QzcStatusOutput {
    Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
        if (message.wantsAnswer) message.answer = answer::skipAll;
        return {};
    }
};

// Who doesn't mount its volume.
TEST_F(BackupRun, skipsOnlyWhatNeedsAVolume) {
    clientOptions options = server.peer.options();
    options.tapePrompt = true;
    OptionSet set(options);
    const Present<OptionSet> present(set);
    server.vote = [&](const std::vector<std::string>& names) {
        return std::ranges::count(names, "1-20") > 0 ? abortReason::mountNeeded : std::uint16_t{0};
    };
    Skipper output;
    Objects objects(50);
    kinds.kinds[requestType] = &objects;
    QzcBackupController controller;
    controller.bacSetStatusOutput(&output, {false, false});
    ASSERT_EQ(controller.bacInit(settings()), Rc());
    baSpec spec = baInitSpec(fmNewFileSpec("\\\\pc\\c$", "\\data", ""), requestType);
    ASSERT_EQ(controller.bacRequestHandler(spec), Rc());
    controller.bacSetAllRequestsIn();
    EXPECT_EQ(controller.bacWaitTillComplete(false), Rc());
    EXPECT_EQ(server.committed.size(), 49U);
}

// Two requests may find that the same object is gone.
TEST_F(BackupRun, isContentWhenAnObjectHasExpiredAlready) {
    server.vote = [&](const std::vector<std::string>& names) {
        return std::ranges::count(names, "1-20") > 0 ? std::uint16_t{4} : std::uint16_t{0};
    };
    Objects objects(50);
    EXPECT_EQ(run(objects, 1, settings()), Rc());
    EXPECT_EQ(server.committed.size(), 49U);
    EXPECT_EQ(total.objectsFailed, 0U);
}

// Consumers without a drive leave their transactions to the one that has it: in its queue, or
// after it when the objects of a queue are to stay together.
TEST_F(BackupRun, sharesTheOnlyDrive) {
    for (const bool together : {false, true}) {
        SCOPED_TRACE(together);
        server.committed.clear();
        server.oneDrive = true;
        server.hasDrive = nullptr;
        Objects objects(2000);
        std::atomic<int> atWork{0};
        objects.between = [&](baProducerCtx& ctx) {
            if (ctx.list.count() != 0) return;
            ++atWork;  // several producers, each with a queue of its own
            const auto limit = Clock::now() + 60s;
            while (atWork < 3 && Clock::now() < limit) std::this_thread::yield();
        };
        QzcBackupController::Run run = settings(10);
        run.tick = 1ms;
        run.consumersOwnSession = true;
        run.noMoreConsumers = together;
        EXPECT_EQ(this->run(objects, 6, run), Rc());
        EXPECT_EQ(server.committed.size(), 12000U);
    }
}

// Files, which the server wants in chunks.
class Files : public BackupKind {
public:
    Files(const TestMachine& machine, int count, std::size_t equalSize = 0) {
        const std::shared_ptr<const MgmtClass> mgmtClass = [] {
            MgmtClass some = TestPeer::standardPolicy().classes[0];
            some.backup->deduplicate = true;
            return std::make_shared<const MgmtClass>(some);
        }();
        for (int i = 0; i < count; ++i) {
            const std::string name = "data/" + std::to_string(i);
            if (equalSize > 0)
                machine.write(name, std::string(equalSize, 'x'));
            else
                machine.write(name,
                              std::string(i % 20 == 0 ? 5'000'000 : 10'000, static_cast<char>(i)) + name);
            attribs_.push_back(attribOf(pathMap().toWindows(machine.linuxPath(name))));
            attribs_.back().mgmtClass = mgmtClass;
        }
    }
    bool hasFileSpace() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        spec.requestDone = true;
        ctx.list.tlBegin(spec);
        for (std::size_t i = 0; i < attribs_.size(); ++i) {
            const fileSpec_t file = fmNewFileSpec("c:", "\\data", "\\" + std::to_string(i));
            if (Rc rc = ctx.list.tlBackObj(AddCode::backupFile, spec, attribs_[i], file); rc.failed())
                return rc;
        }
        return ctx.list.tlEnd();
    }

private:
    std::vector<attrib_t> attribs_;
};

// A server that wants files in chunks.
class ChunkRun : public BackupRun {
protected:
    void SetUp() override {
        BackupRun::SetUp();
        server.peer.on<verb::DedupParmsQry>([](TestPeer::Client& client, const ReceivedVerb&) {
            verb::DedupParmsQryResp answer;
            answer.version = 1;
            answer.distDedup = answer.HashAlgorithms = 1;
            answer.maxDedupTxnSize = std::uint64_t{1} << 40;
            answer.rabinMask = (1 << 16) - 1;
            answer.minChunkSize = 1 << 15;
            answer.maxChunkSize = 1 << 18;
            return send(client.connection, answer);
        });
        server.peer.on<verb::DedupChunkQry>([this](TestPeer::Client& client, const ReceivedVerb& received) {
            verb::DedupChunkQry question;
            if (Rc rc = received.read(question); rc.failed()) return rc;
            verb::DedupChunkQryResp answer;
            answer.chunkLength = question.chunkLength;
            answer.SHAvalue = question.SHAvalue;
            const std::lock_guard lock(server.mutex);
            if (isCut(client)) return rc::connectionClosed;
            answer.found = stored.contains(Chunk(question.SHAvalue.begin(), question.SHAvalue.end()));
            return send(client.connection, answer);
        });
        server.peer.on<verb::DistDedupChunk>([this](TestPeer::Client& client, const ReceivedVerb& received) {
            verb::DistDedupChunk chunk;
            if (Rc rc = received.read(chunk); rc.failed()) return rc;
            const std::lock_guard lock(server.mutex);
            if (isCut(client)) return rc::connectionClosed;
            open[&client.connection].chunks.emplace_back(Chunk(chunk.SHAvalue.begin(), chunk.SHAvalue.end()),
                                                         chunk.sendData != 0);
            return Rc();
        });
        server.peer.on<verb::BackInsNormEnhanced>([this](TestPeer::Client& client,
                                                         const ReceivedVerb& received) {
            verb::BackInsNormEnhanced insert;
            if (Rc rc = received.read(insert); rc.failed()) return rc;
            const std::lock_guard lock(server.mutex);
            open[&client.connection].objects.push_back(toUtf8(insert.ll.text(client.connection.textRules())));
            return Rc();
        });
        server.peer.on<verb::EndTxnEnhanced>([this](TestPeer::Client& client, const ReceivedVerb& received) {
            verb::EndTxnEnhanced end;
            if (Rc rc = received.read(end); rc.failed()) return rc;
            std::unique_lock lock(server.mutex);
            const Sent sent = std::exchange(open[&client.connection], {});
            lock.unlock();
            end.abortReasonCode = vote(sent);
            if (end.abortReasonCode != 0) end.vote = Vote::abort;
            return send(client.connection, end);
        });
        server.peer.functions.set(ServerFunction::streamMarkers);
        clientOptions options = server.peer.options();
        options.deduplication = true;
        options.commRestartDuration = 60;
        options.commRestartInterval = 1;
        session = server.peer.session(options);
        ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
        session->attr.txnGroupLimit = 5;
    }

    Rc backUp(Files& files) {
        QzcBackupController::Run run = settings(10);
        run.sharedSess = session;
        run.consumersOwnSession = true;
        run.tick = 5ms;
        return this->run(files, 1, run);
    }

    bool isCut(TestPeer::Client& client) {
        clients.insert(&client);
        if (--chunksUntilCut == 0) lost = clients;
        return lost.erase(&client) != 0;
    }

    using Chunk = std::vector<std::uint8_t>;  // its digest
    struct Sent {
        std::vector<std::string> objects;
        std::vector<std::pair<Chunk, bool>> chunks;  // and whether its data came
    };
    std::function<std::uint16_t(const Sent&)> vote;  // 0, or the reason for an abort
    std::map<CommObject*, Sent> open;
    std::set<Chunk> stored;
    int chunksUntilCut = 0;  // then every connection ends
    std::set<TestPeer::Client*> clients, lost;
};

// It finds out that its pieces are in disorder while several consumers are sending some.
TEST_F(ChunkRun, goesOnWithoutDeduplicationWhenTheServerRefusesIt) {
    std::set<std::string> objects;
    std::atomic<int> refused{0};
    vote = [&](const Sent& sent) -> std::uint16_t {
        if (!sent.chunks.empty()) {
            ++refused;
            const auto limit = Clock::now() + 2s;  // others may come, or not
            while (refused < 4 && Clock::now() < limit) std::this_thread::yield();
            return 255;
        }
        const std::lock_guard lock(server.mutex);
        objects.insert(sent.objects.begin(), sent.objects.end());
        return 0;
    };
    Files files(process.machine, 100);
    EXPECT_EQ(backUp(files), Rc());
    EXPECT_GE(refused, 1);
    EXPECT_EQ(objects.size(), 100U);
    EXPECT_EQ(total.objectsFailed, 0U);
    EXPECT_TRUE(noThreadIsLeft());
}

// Also when the transaction fails in which it was on its way. All meet the chunks in the same order, so
// that no two wait for each other.
TEST_F(ChunkRun, sendsAChunkOnceThatSeveralConsumersMeet) {
    std::size_t objects = 0, dangling = 0;
    std::map<Chunk, int> kept;
    bool refusedOne = false;
    vote = [&](const Sent& sent) -> std::uint16_t {
        const std::lock_guard lock(server.mutex);
        std::set<Chunk> here;
        for (const auto& [chunk, hasData] : sent.chunks) {
            if (hasData)
                here.insert(chunk);
            else
                dangling += !stored.contains(chunk) && !here.contains(chunk);
        }
        if (!std::exchange(refusedOne, true)) return 15;
        for (const Chunk& chunk : here) ++kept[chunk];
        stored.insert(here.begin(), here.end());
        objects += sent.objects.size();
        return 0;
    };
    for (const std::size_t size : {10'000, 5'000'000}) {
        objects = 0;
        refusedOne = false;
        Files files(process.machine, 30, size);
        EXPECT_EQ(backUp(files), Rc());
        EXPECT_EQ(objects, 30U);
    }
    EXPECT_EQ(dangling, 0U);
    EXPECT_EQ(kept.size(), 3U);
    for (const auto& [chunk, times] : kept) EXPECT_EQ(times, 1);
    EXPECT_EQ(total.objectsFailed, 0U);
}

// Chunks of the lost transaction have to come again, and the session that asks about them is lost as well.
TEST_F(ChunkRun, goesOnAfterAllItsLinesWereCut) {
    std::set<std::string> objects;
    std::size_t refused = 0;
    vote = [&](const Sent& sent) -> std::uint16_t {
        const std::lock_guard lock(server.mutex);
        std::set<Chunk> here;
        for (const auto& [chunk, hasData] : sent.chunks) {
            if (hasData) here.insert(chunk);
            if (hasData || stored.contains(chunk) || here.contains(chunk)) continue;
            ++refused;
            return 254;
        }
        stored.insert(here.begin(), here.end());
        objects.insert(sent.objects.begin(), sent.objects.end());
        return 0;
    };
    chunksUntilCut = 50;
    Files files(process.machine, 40);
    EXPECT_EQ(backUp(files), Rc());
    EXPECT_TRUE(chunksUntilCut < 0);
    EXPECT_EQ(objects.size(), 40U);
    EXPECT_EQ(refused, 0U);
}

TEST_F(BackupRun, goesOnAfterTheLineWasCut) {
    clientOptions options = server.peer.options();
    options.commRestartDuration = 60;
    options.commRestartInterval = 1;
    session = TestPeer::session(options);
    ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
    server.verbsUntilCut = 300;
    Objects objects(400);
    EXPECT_EQ(run(objects, 2, settings()), Rc());
    EXPECT_EQ(server.committed.size(), 800U);
    for (const auto& [name, times] : server.committed) ASSERT_EQ(times, 1) << name;
}

TEST_F(BackupRun, triesAgainByTheSameSenderAndMakesTheGroupWhole) {
    struct : Objects {
        using Objects::Objects;
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            return tries++ == 0 ? rc::newSessionWanted : Objects::send(ctx, spec);
        }
        int tries = 0;
    } objects{2};
    objects.between = [](baProducerCtx& ctx) { ctx.list.tlAddQueuedId(7, 99); };
    std::vector<std::uint64_t> assigned;
    server.peer.on<verb::GroupHandler>([&](TestPeer::Client&, const ReceivedVerb& received) {
        verb::GroupHandler group;
        if (Rc rc = received.read(group); rc.failed()) return rc;
        const std::lock_guard lock(server.mutex);
        for (std::size_t i = 0; i < group.objList.size(); ++i) assigned.push_back(group.leaderId);
        return Rc();
    });
    EXPECT_EQ(run(objects, 1, settings()), Rc());
    EXPECT_EQ(objects.tries, 2);
    EXPECT_EQ(server.committed.size(), 2u);
    EXPECT_EQ(assigned, (std::vector<std::uint64_t>{99, 99}));
}

// Who sends a kind's transaction sends it again, too, and its group is complete in the end.
TEST_F(BackupRun, triesAgainByTheSameSender) {
    struct Grouped : Objects {
        Grouped() : Objects(1) {
            between = [](baProducerCtx& ctx) { ctx.list.tlAddQueuedId(7, 5); };
        }
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            return ++tries == 1 ? rc::newSessionWanted : BackupKind::send(ctx, spec);
        }
        std::atomic<int> tries{0};
    } objects;
    std::vector<std::uint64_t> members;
    server.peer.on<verb::GroupHandler>([&](TestPeer::Client&, const ReceivedVerb& received) {
        verb::GroupHandler group;
        const Rc rc = received.read(group);
        for (std::size_t i = 0; i < group.objList.size(); ++i) members.push_back(group.objList[i]);
        return rc;
    });
    EXPECT_EQ(run(objects, 1, settings()), Rc());
    EXPECT_EQ(objects.tries, 2);
    EXPECT_EQ(server.committed.size(), 1U);
    EXPECT_EQ(members, std::vector<std::uint64_t>{7});
}

struct Stopper : QzcStatusOutput {
    std::atomic<bool> stop{false};
    Rc ccOutputProgress(const QzcStatusBlock&) override { return stop ? rc::abortedByUser : rc::success; }
};

TEST_F(BackupRun, stopsWhenTheOutputSaysSo) {
    Stopper output;
    Objects endless(1 << 30);
    endless.between = [&](baProducerCtx&) { output.stop = true; };
    kinds.kinds[requestType] = &endless;
    QzcBackupController controller;
    controller.bacSetStatusOutput(&output, {false, false});
    ASSERT_EQ(controller.bacInit(settings()), Rc());
    baSpec spec = baInitSpec(fmNewFileSpec("\\\\pc\\c$", "\\data", ""), requestType);
    for (int i = 0; i < 5; ++i) ASSERT_EQ(controller.bacRequestHandler(spec), Rc());
    controller.bacSetAllRequestsIn();
    EXPECT_EQ(controller.bacWaitTillComplete(false), rc::abortedByUser);
}

// Wherever memory fails a worker, nobody waits for him.
TEST_F(BackupRun, endsWhenAWorkerGetsNoMemory) {
    struct Poor : Objects {
        using Objects::Objects;
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            if (where == 0) throw std::bad_alloc();
            return Objects::send(ctx, spec);
        }
        Rc complete(txnConCtx&, funcSpecInfo&) override {
            if (where == 1) throw std::bad_alloc();
            return {};
        }
        Rc walk(baProducerCtx& ctx, baSpec& spec) override {
            if (where == 2) throw std::bad_alloc();
            return Objects::walk(ctx, spec);
        }
        int where = 0;
    };
    for (int where = 0; where < 3; ++where) {
        SCOPED_TRACE(where);
        Poor objects(3);
        objects.where = where;
        EXPECT_EQ(run(objects, 1, settings(10)), rc::noMemory);  // a run that has ended takes no other
    }
    EXPECT_TRUE(noThreadIsLeft());
}

TEST_F(BackupRun, canBeDestroyedInTheMiddle) {
    Objects endless(1 << 30);
    std::promise<void> begun;
    std::once_flag once;
    endless.between = [&](baProducerCtx&) { std::call_once(once, [&] { begun.set_value(); }); };
    kinds.kinds[requestType] = &endless;
    {
        QzcBackupController controller;
        ASSERT_EQ(controller.bacInit(settings(10)), Rc());
        baSpec spec = baInitSpec(fmNewFileSpec("\\\\pc\\c$", "\\data", ""), requestType);
        for (int i = 0; i < 50; ++i) ASSERT_EQ(controller.bacRequestHandler(spec), Rc());
        begun.get_future().wait();
    }
    EXPECT_TRUE(noThreadIsLeft());
}

}  // namespace
}  // namespace zar
