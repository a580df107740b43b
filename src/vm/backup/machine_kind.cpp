/*
 * Turns a virtual machine into a request, decides when that request may begin, and sends it as one
 * object. machineRequest notes the host and datastores for the limits and attaches a
 * MachineRequest, MachineLimits holds the machine back or lets it start, and MachineBackups::send
 * runs the backup and reports the result. MachineLimits and send meet in the shared Tries record:
 * putsBack counts the failures and sets the next time there, and mayBegin leaves a refusal there
 * that send turns into the machine's failure.
 */
#include "vm/backup/machine_kind.h"

#include <algorithm>

#include "backup/backup_controller.h"
#include "backup/codes.h"
#include "backup/object_news.h"
#include "backup/transactions/abort_handling.h"
#include "backup/transactions/consumer_context.h"
#include "base/messages/messages.h"
#include "settings/client_options.h"
#include "vm/backup/codes.h"

namespace zar {
namespace {

constexpr int mostTries = 3;
constexpr auto betweenTries = std::chrono::seconds(10);

VmOperation operationOf(RequestType type) {
    return static_cast<VmOperation>(type);  // both count as the server's records do
}

// "[ssd] web/web.qcow2" lies on "[ssd".
std::u16string storeOf(std::string_view path) {
    // A path without a bracket is taken whole, as find then gives npos.
    return toUtf16(path.substr(0, path.find(']')));
}

}  // namespace

baSpec machineRequest(std::shared_ptr<const viEntry> machine, RequestType type) {
    baSpec request = baInitSpec(fmNewFileSpec(u"", u"", machine->vmName.view()), type);
    WorksAt& place = request.extras.get<WorksAt>();
    // Those in folders count in all alone.
    const bool isInFolder = type == RequestType::hyperVFull || type == RequestType::hyperVIncremental;
    if (!isInFolder) place.host = machine->hostSystem.view();
    // Disks with another status are left out of the backup, so their datastores do not count
    // against the limit.
    if (machine->vmDiskListP && !isInFolder)
        for (const VmDisk& disk : *machine->vmDiskListP)
            if (disk.status == 0) place.stores.push_back(storeOf(disk.path));
    // Has to come last, as the lines above still read through machine, which is empty after the
    // move.
    request.extras.get<MachineRequest>().machine = std::move(machine);
    return request;
}

// --- How many at a time ---

MachineLimits::MachineLimits(const clientOptions& options, std::size_t mountPoints)
    : mountPoints_(mountPoints) {
    // A setting of 0 or less still gives one machine at a time; negative limits for a host or
    // datastore become 0.
    limits_.atOnce = static_cast<std::size_t>(std::max(options.vmMaxParallel, 1));
    limits_.onHost = static_cast<std::size_t>(std::max(options.vmLimitPerHost, 0));
    limits_.onStore = static_cast<std::size_t>(std::max(options.vmLimitPerDatastore, 0));
}

bool MachineLimits::mayBegin(const baSpec& next, Running running) {
    const MachineRequest* const request = next.extras.find<MachineRequest>();
    // Once there are no mount points at all, machines pass both the wait and the limits, so that
    // send fails them with this code instead of leaving them queued.
    if (request && ends_) {
        request->tries->refused = rc::nothingAtOnce;
        return true;
    }
    // Stands before the test for an empty run, so a machine in use waits its ten seconds even when
    // nothing else is running.
    if (request && std::chrono::steady_clock::now() < request->tries->next) return false;
    return running.empty() || limits_.mayBegin(next, running);
}

// Success lets the request be tried again, another code gives it up. With 8 at once and 3 mount
// points, successive calls for want of one lower atOnce to 3, 2 and 1; after that ends_ is set
// once putBack exceeds waiting, running and completed together, and it stays set.
Rc MachineLimits::putsBack(const baSpec& spec, Rc why, const DispatchCounts& counts) {
    if (why == rc::snapshotLater) {
        const MachineRequest* const request = spec.extras.find<MachineRequest>();
        // The first two failures are put back, the third is final. Missing mount points do not
        // count here.
        if (!request || ++request->tries->failed >= mostTries) return rc::snapshotImpossible;
        request->tries->next = std::chrono::steady_clock::now() + betweenTries;
        return rc::success;
    }
    // The server has no mount point left for another session: fewer may do.
    if (mountPoints_ != 0 && mountPoints_ < limits_.atOnce)
        limits_.atOnce = mountPoints_;
    else if (limits_.atOnce > 1)
        --limits_.atOnce;
    else
        ends_ = ends_ || counts.waiting + counts.running + counts.completed < counts.putBack;
    return ends_ ? rc::nothingAtOnce : rc::success;
}

// --- The kind ---

void MachineBackups::join(BackupKinds& backups, RestoreKinds&) {
    // The table gets a plain pointer, so this object has to live as long as the table is used.
    for (const RequestType type : {RequestType::vmFull, RequestType::vmIncremental,
                                   RequestType::vmForeverFull, RequestType::vmForeverIncremental})
        backups.kinds[type] = this;
}

Rc MachineBackups::send(txnConCtx& ctx, txnSpec& spec) {
    const MachineRequest* const request = spec.funcSpec->request.extras.find<MachineRequest>();
    VmFinalStats stats;
    // A refusal skips the utility thread and the backup. An ok code also means that request is
    // set, which the code below relies on.
    Rc rc = request ? request->tries->refused : rc::systemError;
    if (rc.ok()) rc = utility_.vmStartUtilityThread();
    if (rc.ok()) {
        const auto text = [&](VmMessageKind kind, const std::u16string& words) {
            if (kind == VmMessageKind::information) return tellText(*ctx.tasklet, words);
            nlOutputMsg(kind == VmMessageKind::error ? Severity::E : Severity::W, words);
            return ctx.controller.bacIsAborted() ? rc::abortedByUser : rc::success;
        };
        // An abort by the user is noticed here while data flows. 2.5 seconds are passed on as
        // 2500000 microseconds.
        const auto progress = [&](std::uint64_t bytes, double seconds) {
            if (ctx.controller.bacIsAborted()) return rc::abortedByUser;
            return ctx.tasklet->ccMsgTimer({.kind = Transfer::Kind::network,
                                            .ofObject = true,
                                            .bytes = bytes,
                                            .microseconds = seconds * 1e6});
        };
        rc = save({.machine = *request->machine,
                   .operation = operationOf(spec.funcSpec->request.opType),
                   .session = ctx.session,
                   .utility = utility_,
                   .news = {text, progress},
                   .takesOverName = request->takesOverName,
                   .fsName = request->fsName,
                   .mgmtClass = request->mgmtClass,
                   .outcome = request->outcome.get(),
                   .jqt = request->jqt.get(),
                   .stats = &stats});
        utility_.vmEndUtilityThread();
    }
    // Leaves before anything is reported, as a machine that gets another try is neither inspected
    // nor failed yet.
    if (rc == rc::snapshotLater || rc == rc::noMountPoint) return rc;  // another try
    TxnItem& item = spec.items.front();
    reportInspected(*ctx.tasklet, item.fileSpec, item.attrib);
    if (rc.failed()) {
        tlReportFailedObjects(ctx, spec, rc);
    } else {
        BackupEvent event = eventOf(item, spec.funcSpec.get());
        event.bytesPreCompress = stats.processed;
        event.bytesPostCompress = stats.transferred;
        event.lanFree[2] = stats.lanFree;
        if (stats.dedupUsed)
            event.dedup = {stats.dedupExamined, stats.afterDedup, stats.afterDedup, stats.afterCompression};
        (void)ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::committed, event);
        item.state.finish();
    }
    // Success for a failed machine too: its code has already gone to tlReportFailedObjects.
    return {};
}

}  // namespace zar
