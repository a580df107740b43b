// What other rooms add to a backup run: snapshots, images, groups, virtual machines,
// the change journal. The engine fills one RunSteps and puts it in place (Present).
// What is not there has nothing to do.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "backup/consumer_context.h"
#include "backup/producer_context.h"
#include "backup/transaction_spec.h"
#include "base/current.h"

namespace zar {

// The snapshot from which a request's objects are read.
class SnapshotStep {
public:
    virtual ~SnapshotStep() = default;

    // Before the controller queues the request.
    virtual Rc baHandleSnapshotPreProcess(baSpec&, SessionObject&) { return {}; }
    // Before its walk. rc::noSnapshotWanted when it reads the objects themselves.
    virtual Rc baHandleSnapshot(baProducerCtx&, baSpec&) { return rc::noSnapshotWanted; }
    // When the request's last transaction is done.
    virtual Rc CleanUpSnapshot(const funcSpecInfo&, bool /*failed*/) { return {}; }
    // When the run is over.
    virtual Rc shutdownSnapshot() { return {}; }
};

// Does the work of a request in place of the walks.
class RequestRunner {
public:
    virtual ~RequestRunner() = default;
    virtual Rc run(baProducerCtx& ctx, baSpec& spec) = 0;
};

// Sends the transactions of a request in place of the commit loop.
class TransactionSender {
public:
    virtual ~TransactionSender() = default;
    virtual Rc send(txnConCtx& ctx, txnSpec& spec) = 0;
};

// A step when a request is complete. All its transactions are done.
class RequestCompletion {
public:
    virtual ~RequestCompletion() = default;
    // The session's lock is held. A failure becomes the request's.
    virtual Rc requestDone(txnConCtx& ctx, funcSpecInfo& funcSpec) = 0;
};

// Hears of each object.
class ObjectFollower {
public:
    virtual ~ObjectFollower() = default;
    virtual void committed(txnConCtx&, const funcSpecInfo&, const TxnItem&) {}
    virtual void failed(txnConCtx&, const funcSpecInfo&, const TxnItem&) {}
    // From time to time while there is nothing to do.
    virtual void keepAlive() {}
};

struct RunSteps {
    // For a consumer with a session of its own; null when the server has no part in it.
    std::function<std::unique_ptr<ConsumerDedup>(SessionObject&)> makeDedup;
    SnapshotStep* snapshot = nullptr;
    std::map<RequestType, RequestRunner*> runners;
    std::map<RequestType, TransactionSender*> senders;
    std::vector<RequestCompletion*> completions;
    std::vector<ObjectFollower*> followers;
};

inline const RunSteps& runSteps() {
    static const RunSteps none;
    const RunSteps* steps = current<RunSteps>();
    return steps ? *steps : none;
}

}  // namespace zar
