// What must be known before a request can run: its file space at the server, when that was
// backed up last, and the options that hold for it.
#pragma once

#include "backup/transactions/producer_context.h"
#include "filedata/directory_scan.h"

namespace zar {

struct clientOptions;

struct BackupKind;
struct ieImageOptions;

// Unless it has them.
void baGiveFileSpaceTables(baSpec& spec);

// Fills the fields of `spec` that its preparation finds out. After a failure the request can't run.
Rc baPrepareRequest(baProducerCtx& ctx, baSpec& spec, BackupKind& kind);

// What the server takes depends on its age.
NameLimits nameLimitsOf(SessionObject& session);

// What INCLUDE.FS says for a file space or the folder of it that is backed up; null when it says
// nothing. Lives as long as the options.
const ieImageOptions* includeFsOptions(const clientOptions& options, const fileSpec_t& spec);

// Remembers what the walk of a whole file space has counted, here and at the server.
void baUpdateFsStatistics(baProducerCtx& ctx, baSpec& spec);

}  // namespace zar
