#include "snapshot/snapshot_step.h"

#include "backup/local_snapshots.h"
#include "backup/object_news.h"
#include "backup/request_completion.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "base/current.h"
#include "base/text/strings.h"
#include "session/session.h"
#include "snapshot/codes.h"
#include "snapshot/decision.h"
#include "snapshot/local_backup.h"
#include "snapshot/reading_commands.h"
#include "snapshot/shadow_plugin.h"
#include "snapshot/snapshot_control.h"
#include "snapshot/taking.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view ownPlugin = u"zerez.dll";

// Both have a line for each command.
void drop(std::u16string& commands, std::u16string_view dropped) {
    std::u16string others;
    std::u16string_view rest = commands;
    while (const auto one = StrTok(rest, u"\n")) {
        bool stays = true;
        std::u16string_view those = dropped;
        while (const auto other = StrTok(those, u"\n")) stays &= *other != *one;
        if (stays) addCommands(others, std::u16string(*one));
    }
    commands = std::move(others);
}

}  // namespace

SnapshotStep::SnapshotStep() : plugin_(ownPlugin, shadowPlugin()) {}

void SnapshotStep::join(BackupKinds& backups, RestoreKinds&) {
    if (PluginTable* table = current<PluginTable>()) table->add(ownPlugin);
    backups.steps.push_back(this);
}

// The requests hold it; nothing is left of a run that has ended.
std::shared_ptr<RunSnapshots> SnapshotStep::runOf(const baSpec& spec) {
    const std::lock_guard lock(mutex_);
    std::erase_if(runs_, [](const auto& one) { return one.second.expired(); });
    std::weak_ptr<RunSnapshots>& known = runs_[spec.controller];
    std::shared_ptr<RunSnapshots> run = known.lock();
    if (!run) known = run = std::make_shared<RunSnapshots>();
    return run;
}

// Whoever sets commands around the snapshot means them where there is none, too.
void SnapshotStep::readLive(baSpec& spec, const SessionObject& session) {
    const SnapshotOptions options = snapshotOptionsFor(*session.options(), spec);
    if (options.preSnapshotCmd.empty() && options.postSnapshotCmd.empty()) return;
    std::shared_ptr<ReadingCommands>& around = spec.extras.get<SnapshotRequest>().around;
    const std::lock_guard lock(mutex_);
    std::erase_if(commands_, [](const auto& one) { return one.second.expired(); });
    std::weak_ptr<ReadingCommands>& known =
        commands_[{spec.controller, options.preSnapshotCmd, options.postSnapshotCmd}];
    around = known.lock();
    if (!around)
        known = around = std::make_shared<ReadingCommands>(options.preSnapshotCmd, options.postSnapshotCmd);
    around->expect();
}

// Null where no request of the run reads live files between the same commands. Else they run for these alone,
// and not around the snapshot once more.
std::shared_ptr<ReadingCommands> SnapshotStep::sharedCommands(const baSpec& spec,
                                                              const SessionObject& session) {
    const SnapshotOptions options = snapshotOptionsFor(*session.options(), spec);
    const SnapshotRequest& own = *spec.extras.find<SnapshotRequest>();
    std::shared_ptr<ReadingCommands> commands = own.around;
    if (!commands) {
        const std::lock_guard lock(mutex_);
        const auto known = commands_.find({spec.controller, options.preSnapshotCmd, options.postSnapshotCmd});
        if (known != commands_.end()) commands = known->second.lock();
    }
    if (!commands) return nullptr;
    QzcPISnapshot& manager = own.run->manager;
    const pkMutexGuard held(manager.lock());
    for (const SnapControlPtr& record : manager.records()) {
        drop(record->options.preSnapshotCmd, options.preSnapshotCmd);
        drop(record->options.postSnapshotCmd, options.postSnapshotCmd);
    }
    return commands;
}

Rc SnapshotStep::queued(baSpec& spec, SessionObject& session) {
    if (const auto* const own = spec.extras.find<SnapshotRequest>(); own && own->isOurs) return {};
    const auto* const differences = spec.extras.find<DifferenceRequest>();
    const bool isItsOwn = differences && !differences->existing.empty();  // no other request reads that one
    const auto run = isItsOwn ? std::make_shared<RunSnapshots>() : runOf(spec);
    spec.extras.get<SnapshotRequest>().askedWith = run;
    Rc rc = baHandleSnapshotPreProcess(run, spec, session);
    const Rc withoutVersion = rc;
    // The server's part is worth having also where no version can stay beside it.
    if (SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
        rc == rc::providerMissing && own.destination == BackupDest::both && !own.requestor) {
        own.destination = BackupDest::server;
        rc = baHandleSnapshotPreProcess(run, spec, session);
    }
    const SnapshotRequest& asked = spec.extras.get<SnapshotRequest>();
    if (rc.ok() && readsFiles(spec) && (!asked.run || (asked.readsLive && !asked.requestor)))
        readLive(spec, session);
    if (rc.ok()) rc = withoutVersion;
    if (spec.opType != RequestType::snapDiff) return rc;
    spec.opType = RequestType::incremental;  // what stands against it is told when its turn comes
    return {};
}

Rc SnapshotStep::begins(baProducerCtx& ctx, baSpec& spec) {
    const SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    const bool hadSnapshot = own.run != nullptr;
    // What is quiet for the snapshot stays so until the last live file is read, whoever reads it.
    const std::shared_ptr<ReadingCommands> quiet = hadSnapshot ? sharedCommands(spec, *ctx.session) : nullptr;
    if (quiet) {
        if (!own.around) quiet->expect();
        if (const Rc rc = quiet->begin(ctx); rc.failed()) return rc;
    }
    Rc rc = baHandleSnapshot(ctx, spec);
    const bool staysQuiet = own.run && own.around;
    if (rc.ok()) rc = beginLive(ctx, spec, hadSnapshot, staysQuiet);
    if (!quiet || (staysQuiet && rc.ok())) return rc;
    const Rc after = quiet->end(*ctx.tasklet);
    if (rc.failed() || after.ok()) return rc;
    (void)CleanUpSnapshot(own, true);
    return after;
}

Rc SnapshotStep::beginLive(baProducerCtx& ctx, baSpec& spec, bool hadSnapshot, bool isQuiet) {
    const SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    if (hadSnapshot && !own.run) readLive(spec, *ctx.session);  // it could not be taken
    if ((hadSnapshot && !own.run) || !own.unwantedOf.empty())   // of a list perhaps a part
        if (const Rc rc = bringDumps(ctx, spec); rc.failed()) return rc;
    if (own.around && !isQuiet)
        if (const Rc rc = own.around->begin(ctx); rc.failed()) return rc;
    tellOfUnkeptDatabases(spec);
    return {};
}

// The snapshot is all that is wanted of a backup that stays here. Components have documents for the server.
bool SnapshotStep::walks(baProducerCtx&, baSpec& spec, Rc& result) {
    const auto* const own = spec.extras.find<SnapshotRequest>();
    if (!own || !isLocal(own->destination)) return false;
    if (spec.opType == RequestType::vssGroup ? own->run != nullptr : own->destination != BackupDest::local)
        return false;
    if (spec.opType != RequestType::vssGroup) (void)spec.extras.get<StaysHere>();
    result = own->run ? Rc() : rc::providerMissing;
    return true;
}

Rc SnapshotStep::ends(txnConCtx& ctx, funcSpecInfo& funcSpec, bool failed) {
    const auto* const own = funcSpec.request.extras.find<SnapshotRequest>();
    const Rc after = own && own->around ? own->around->end(*ctx.tasklet) : Rc();
    if (!own || !own->run) return after;
    const Rc rc = CleanUpSnapshot(*own, failed);
    // Objects that were not found in it may well exist.
    if (rc == rc::snapshotLost) (void)reportFailed(*ctx.tasklet, &funcSpec, funcSpec.request.fileSpec, rc);
    return rc.failed() ? rc : after;
}

void SnapshotStep::noted(txnConCtx&, const funcSpecInfo& funcSpec) {
    const auto* const own = funcSpec.request.extras.find<SnapshotRequest>();
    if (!own || own->destination != BackupDest::both || own->volumes.empty()) return;
    if (LocalSnapshots* const kept = current<LocalSnapshots>())
        (void)kept->lpmCommitBackupRegistration(keptSetOf(own->volumes.front()));
}

}  // namespace zar
