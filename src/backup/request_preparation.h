// What must be known before a request can run: its file space at the server, when that was
// backed up last, and the options that hold for it.
#pragma once

#include "backup/producer_context.h"

namespace zar {

struct BackupKind;

// Fills the fields of `spec` that its preparation finds out. After a failure the request can't run.
Rc baPrepareRequest(baProducerCtx& ctx, baSpec& spec, BackupKind& kind);

// Remembers what the walk of a whole file space has counted, here and at the server.
void baUpdateFsStatistics(baProducerCtx& ctx, baSpec& spec);

}  // namespace zar
