// Sends the objects of a transaction specification and has the server commit them. One
// specification may take several server transactions: what the server refuses is sent
// again, alone or later, until each object is committed or reported as failed.
#pragma once

#include "backup/transactions/consumer_context.h"
#include "backup/transactions/transaction_spec.h"

namespace zar {

// With the session's lock held. A lost session is opened again and what was not committed is
// sent anew. The result stands in the specification too:
//     success           every object is done
//     noMountPoint, dedup..., newSession..., sendUncompressed  it is to be sent over another session
//     others            it can't be sent; its open objects were not reported
Rc tlFlushTxnSpec(txnConCtx& ctx, txnSpec& spec);

}  // namespace zar
