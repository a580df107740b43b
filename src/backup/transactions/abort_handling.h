// One place judges what goes wrong while objects are sent. An object is sent again, with the others
// or alone, is given up, or stops its transaction; a transaction is done, is sent over another
// session or by another consumer, or ends the run.
#pragma once

#include <cstdint>

#include "backup/transactions/consumer_context.h"
#include "backup/transactions/transaction_spec.h"

namespace zar {

// --- Objects ---

// What was to be expired and is not there, is as it should be: another request was quicker, or the
// vote was lost.
bool isGoneAlready(const TxnItem& item, std::uint16_t reason, std::uint32_t objects);

// After the server's abort. `objects` were in the server transaction. Sets the item's state,
// and its status when it is given up. A result other than 0 ends the transaction.
Rc findAbortState(txnConCtx& ctx, const txnSpec& spec, TxnItem& item, std::uint16_t reason,
                  std::uint32_t objects);

// No object is to blame: the line is lost, or of no use any more as the server is silent or unproven. Unlike
// isCommFailure this does not say that another try may help.
bool isLineLost(Rc rc);

// After a send that failed with the item's status.
Rc findSendFailState(TxnItem& item);

// A server refuses backups of what a restore may still continue with. Cancels the
// restores that overlap the object's directory; false when there were none, or they stayed.
bool CancelPendingRestart(SessionObject& session, const fileSpec_t& backedUp);

// --- Transactions ---

struct TxnVerdict {
    enum class Fate : std::uint8_t {
        done,
        otherSession,   // it is sent again by the same consumer
        otherConsumer,  // one that has a drive; for want of one, as above
        later,          // with its whole request, which the dispatcher puts back
        failed,         // and the run with it
    } fate = Fate::failed;
    std::uint32_t tries = 0;  // over other sessions; 0: as many as it takes
    Rc whenSpent = {};        // the result after them
};

// By the transaction's result.
TxnVerdict judge(const txnSpec& spec);

// Reports those objects of a transaction that ends the run to whom its result belongs.
void reportBlamed(txnConCtx& ctx, txnSpec& spec);
// Reports the objects that are still open as failed, for want of another way.
void tlReportFailedObjects(txnConCtx& ctx, txnSpec& spec, Rc why);

}  // namespace zar
