// What must be known before a request can run: its file space at the server, when that was
// backed up last, and the options that hold for it.
#pragma once

#include "backup/transactions/producer_context.h"
#include "filedata/directory_scan.h"
#include "localdb/fs_statistics.h"

namespace zar {

struct clientOptions;

struct BackupKind;
struct FileSpaceRecord;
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
const ieImageOptions* includeFsOptions(const clientOptions& options, std::u16string_view folder);

// What changed since the last backup that came to its end, and while that one ran, is newer than this.
// Dates of files are compared in steps of two seconds: in the first one a file may have changed after it
// was read. Zero when there was none.
dsDate beforeBackupOf(const FileSpaceRecord& atServer, SessionObject& session);

// Of a part of a file space only the longest path says something of all.
inline bool countsWhole(const baSpec& spec) {
    return spec.fullFs && spec.opType == RequestType::incremental;
}

inline bool hasLongerPath(const FsStatistics& statistics) {
    return statistics.maxPath > statistics.getUint32(FsStatKey::maxPath);
}

// Remembers what the walk has counted, here and at the server.
void baUpdateFsStatistics(baProducerCtx& ctx, baSpec& spec);

}  // namespace zar
