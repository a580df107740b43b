// What becomes of an object when the server did not take it: it is sent again, with the
// others or alone, is given up, or stops its whole transaction.
#pragma once

#include <cstdint>

#include "backup/consumer_context.h"
#include "backup/transaction_spec.h"

namespace zar {

// After the server's abort. `objects` were in the server transaction. Sets the item's state,
// and its status when it is given up. A result other than 0 ends the transaction.
Rc findAbortState(txnConCtx& ctx, const txnSpec& spec, TxnItem& item, std::uint16_t reason,
                  std::uint32_t objects);

// After a send that failed with the item's status.
Rc findSendFailState(TxnItem& item, bool deduplicates);

// A server refuses backups of what a restore may still continue with. Cancels the
// restores that overlap the object's directory; false when there were none, or they stayed.
bool CancelPendingRestart(SessionObject& session, const fileSpec_t& backedUp);

}  // namespace zar
