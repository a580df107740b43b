// Sends one object of a transaction: the verb with its attributes, then its data.
#pragma once

#include "backup/sending/read_ahead.h"
#include "backup/sending/send_context.h"

namespace zar {

// For the codes whose row names a verb. Fills the item's byte counts,
// verbSent once the server knows of the object, and changedWhileRead. The result:
// rc::fileChanging when it changed while it was read, rc::grewCompressed, rc::abortedByUser when the run
// ends. `ahead`: its data, where that was read before its turn.
Rc sdSendObj(const SendContext& context, TxnItem& item, DataAhead ahead = {});

}  // namespace zar
