// The end of a transaction and, with the last one, of its request: the server learns that
// the file space was backed up, the status how the request went.
#pragma once

#include "backup/transactions/consumer_context.h"
#include "backup/transactions/transaction_spec.h"

namespace zar {

// Every transaction ends here, once, whatever became of it. The session's lock is held, if
// there is a session.
void tlPostProcessTxnSpec(txnConCtx& ctx, txnSpecPtr spec, Rc rc);

// The server learns of the requests that wait for it in the context. Before anything else is sent, and when
// nothing more comes; the session's lock is held.
void noteEnded(txnConCtx& ctx);

// With the extras of a request whose backup stays on this machine: nothing of it went to the server, which
// hears of no date and of no run that has ended.
struct StaysHere {};

// Objects that the server has join the group that the transaction was for.
void GroupAssign(txnConCtx& ctx, txnSpec& spec);

}  // namespace zar
