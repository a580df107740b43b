// Follows an operation that the server has others carry out for this node, until it has ended:
//
//     BackupOperationNews news(ctx, spec);
//     const Rc rc = monitorProcess(session, token, news);
//
// The session is free for others between the questions.
#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "backup/transactions/consumer_context.h"
#include "backup/transactions/transaction_spec.h"
#include "base/threads/timers.h"
#include "restore/restore_object.h"
#include "verbs/remote_operations.h"

namespace zar {

enum class OperationState : std::uint8_t {
    running = 1,
    completed = 2,
    aborted = 3,
    prepares = 4,
    waits = 5,
    failed = 6,
    failedAtServer = 7,
    failedAtMover = 8,
    moves = 9,
    finishes = 10,
};

// Hears of each answer of the server.
class OperationNews {
public:
    virtual ~OperationNews() = default;
    // `moved`: bytes since the last answer. Nothing while the operation goes on, else the monitor's result.
    virtual std::optional<Rc> hear(const OperationProgress& progress, std::uint64_t moved) = 0;
    virtual bool isStopped() const = 0;  // by people
};

// How it ended: 0, rc::abortedByUser for an abort, or why it failed. Nothing while it goes on.
std::optional<Rc> operationResult(const OperationProgress& progress);

Rc monitorProcess(SessionObject& session, const OperationToken& token, OperationNews& news,
                  const Pause& pause = psThreadDelay);

// Tells the status of a backup about its one object. Who fails is told of, and answers 0 but for an abort.
class BackupOperationNews final : public OperationNews {
public:
    BackupOperationNews(txnConCtx& ctx, txnSpec& spec) : ctx_(ctx), spec_(spec) {}
    std::optional<Rc> hear(const OperationProgress& progress, std::uint64_t moved) override;
    bool isStopped() const override;

private:
    Rc tellChange(StatusChange::To to);
    std::optional<Rc> ended(const OperationProgress& progress, Rc result);

    txnConCtx& ctx_;
    txnSpec& spec_;
    bool toldWait_ = false;
    StatusChange::To toldChange_ = StatusChange::To::same;
};

// Tells the run of a restore, and answers why it failed.
class RestoreOperationNews final : public OperationNews {
public:
    explicit RestoreOperationNews(restoreObj& restObj) : restObj_(restObj) {}
    std::optional<Rc> hear(const OperationProgress& progress, std::uint64_t moved) override;
    bool isStopped() const override;

private:
    restoreObj& restObj_;
    bool toldWait_ = false;
};

// All operations that the server carries out now: abortReason::noMatch for none.
Rc queryRemoteOps(SessionObject& session, std::vector<ServerOperation>& operations);

}  // namespace zar
