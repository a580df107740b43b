// What takes part in a backup run, and joins when the engine starts:
//
//     void ImageKinds::join(BackupKinds& backups, RestoreKinds& restores) {
//         backups.kinds[RequestType::image] = &backup_;
//     }
//
// A BackupKind backs up one kind of object. What it does not say, it does as files do; threads,
// sessions, retries, groups and reports are the run's. A RequestStep takes part in every kind:
// snapshots, the change journal, local versions. Several threads use a kind or a step at the same
// time: what belongs to one request stands in the request's extras.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "backup/sending/object_source.h"
#include "backup/transactions/transaction_spec.h"
#include "base/codes.h"
#include "status/backup_event.h"

namespace zar {

// What producers and consumers work with.
struct baProducerCtx;
struct txnConCtx;
struct ObjectHeader;
struct SendContext;

struct LostObjects {
    using Take = std::function<void(const fileSpec_t& object, bool isActive)>;
    std::function<void(const Take& take)> forEach;
    Extras notes;  // of the steps
};

struct BackupKind {
    virtual ~BackupKind() = default;

    // --- On a producer's thread ---

    // The source names a file space, which is looked up at the server and registered first.
    virtual bool hasFileSpace() const { return true; }
    // What must be known beyond the file space.
    virtual Rc prepare(baProducerCtx&, baSpec&) { return {}; }
    // It leaves archives, not backups.
    virtual bool archives() const { return false; }
    // Files whose data a space manager has on tape come too, after the walk, in the order of the tapes.
    virtual bool fetchesFromTape() const { return false; }
    // Puts what is to be sent into transactions, and sets requestDone once there is work.
    virtual Rc walk(baProducerCtx& ctx, baSpec& spec) = 0;

    // --- On a consumer's thread, with the session's lock held ---

    // Sends a whole transaction, for the first time or again. 0: what became of each object
    // was told. Failures are judged by the run, which may call again.
    virtual Rc send(txnConCtx& ctx, txnSpec& spec);
    // One object's verb. Its data follows, where it has some.
    virtual Rc tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header);
    // Where its data comes from. None: a file.
    virtual std::unique_ptr<ObjectSource> sourceOf(const TxnItem&) { return nullptr; }
    // After the last transaction of a request without failures.
    virtual Rc complete(txnConCtx&, funcSpecInfo&) { return {}; }
    // People hear of its end as a request's.
    virtual bool reportsItsEnd() const { return true; }
};

// Steps begin in the order in which they joined and end in the opposite one, also after a failure.
struct RequestStep {
    virtual ~RequestStep() = default;

    // On the caller's thread, before the request is queued. It is queued whatever this answers.
    virtual Rc queued(baSpec&, SessionObject&) { return {}; }
    // No request of the run begins before all are queued.
    virtual bool wantsAllRequests() const { return false; }
    // Before the walk. A failure is told and ends the request.
    virtual Rc begins(baProducerCtx&, baSpec&) { return {}; }
    // True: it knew what has changed and did the walk's work, with this result.
    virtual bool walks(baProducerCtx&, baSpec&, Rc& /*result*/) { return false; }
    // Every transaction is done. Only for requests that it let begin.
    virtual Rc ends(txnConCtx&, funcSpecInfo&, bool /*failed*/) { return {}; }
    // After that, unless the request has failed as a whole: the server has noted that it is done.
    virtual void noted(txnConCtx&, const funcSpecInfo&) {}
    virtual Rc runEnds() { return {}; }
    // From time to time while there is nothing to do.
    virtual void keepAlive() {}
    // Somebody is about to take active versions from the server, whatever the client still has.
    virtual void serverLoses(SessionObject&) {}
    // The same for objects that are known; then all of them went.
    virtual void losesObjects(SessionObject& session, LostObjects&) { serverLoses(session); }
    virtual void hasLostObjects(SessionObject&, LostObjects&) {}
};

// Hears of each server transaction and of each object.
struct ObjectFollower {
    virtual ~ObjectFollower() = default;
    // What the server is told now stands or goes with the objects.
    virtual Rc beforeVote(txnConCtx&, txnSpec&) { return {}; }
    virtual void afterCommit(txnConCtx&, const txnSpec&) {}
    // It may have something to add to what people hear.
    virtual void committed(txnConCtx&, const funcSpecInfo&, const TxnItem&, BackupEvent&) {}
    // It failed, whether its turn came or not, or is not due yet (rc::success). Any thread.
    virtual void leftOut(const funcSpecInfo&, const fileSpec_t&, Rc /*why*/) {}
};

struct BackupKinds {
    BackupKinds();  // files are there from the beginning

    std::map<RequestType, BackupKind*> kinds;
    std::vector<RequestStep*> steps;
    std::vector<ObjectFollower*> followers;

    void keepAlive() const {
        for (RequestStep* step : steps) step->keepAlive();
    }
};

// Those of the process, or files alone.
const BackupKinds& backupKinds();

// Null for a request that nobody understands: it is refused.
BackupKind* kindOf(RequestType type);

// For kinds that send a request as one object.
Rc walkAsOneObject(baProducerCtx& ctx, baSpec& spec, AddCode code, ListKind list = ListKind::backup);

}  // namespace zar
