// A request's way to its snapshot: taken once for all requests of the run that share it, read through
// the volume alias, let go when the last of them is done.
#pragma once

#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "snapshot/request_snapshot.h"

namespace zar {

// On the producer's thread, before the walk. rc::snapshotLost when the run's snapshot failed earlier.
Rc baHandleSnapshot(baProducerCtx& ctx, baSpec& spec);

// A request that reads live files gets what programs write into empty ones for it, all the same: those would
// take the place of their last dumps.
Rc bringDumps(baProducerCtx& ctx, baSpec& spec);

// Who has turned snapshots off hears of databases that are read while they change. Before the walk, once what
// people's own commands stop has stopped.
void tellOfUnkeptDatabases(const baSpec& spec);

// When the request's transactions are done; also tells when the snapshot died meanwhile.
Rc CleanUpSnapshot(const SnapshotRequest& own, bool failed);

// The command before may have changed what is left out of backups. Rules that can't be read are its fault.
Rc readRulesAgain(const SessionObject& session);

}  // namespace zar
