// The news of image plug-ins, as people hear them.
#pragma once

#include "backup/transactions/consumer_context.h"
#include "backup/transactions/transaction_spec.h"
#include "image/image_records.h"
#include "restore/restore_object.h"

namespace zar {

// Both answer 0 to go on.
Rc tellOfBackup(txnConCtx& ctx, txnSpec& spec, const piImgCallbackMsg& message);
// `toldOfWaiting` stays with the restore.
Rc tellOfRestore(restoreObj& restObj, piImgCallbackMsg& message, bool noPrompt, bool& toldOfWaiting);

}  // namespace zar
