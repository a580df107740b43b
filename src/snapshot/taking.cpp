/*
 * Leads a request to the snapshot that it reads instead of the live files. baHandleSnapshot is the
 * way through: under the run's lock the first request takes the set for all, then each request
 * finds its own volumes in it, sets its alias, runs its own command and may make a local version.
 * RunSnapshots is what they share: its state leaves "wanted" once, and its failure answers those
 * who come later. When a step fails, the request either ends with that code or goes back to live
 * files. The handles collected on the way are what CleanUpSnapshot lets go at the end.
 */
#include "snapshot/taking.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "backup/backup_controller.h"
#include "backup/object_news.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "filespace/client_corr_table.h"
#include "object/file_names.h"
#include "options/table/option_processing.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "snapshot/codes.h"
#include "snapshot/decision.h"
#include "snapshot/filer_differences.h"
#include "snapshot/local_backup.h"
#include "snapshot/provider_types.h"
#include "snapshot/read_places.h"
#include "snapshot/snapshot_control.h"
#include "snapshot/taken_set.h"
#include "system/machine/commands.h"
#include "system/paths/path_parsing.h"
#include "versions/codes.h"

namespace zar {
namespace {

constexpr std::uint32_t clusterFileSystem = 41;  // keeps snapshots of its own

// These codes come from commands that people have set. takeOnce hands them to later requests
// unchanged, and baHandleSnapshot does not go on with live files after one.
bool isOfCommand(Rc rc) {
    return rc == rc::commandBeforeFailed || rc == rc::commandAfterFailed;
}

void tellStatus(baProducerCtx& ctx, StatusChange::To to, std::u16string_view text, std::uint32_t number = 0) {
    StatusChange news;
    news.to = to;
    news.argument = number;
    news.text = text;
    (void)ctx.tasklet->ccMsgStatus(news);
}

void baSendStatusText(baProducerCtx& ctx, std::u16string_view text) {
    (void)tellText(*ctx.tasklet, text);
}

// Without a requestor there are no writers to wait for. Only rc::writersBusy is tried again: with
// a retryCount of 3 the status is asked at most four times, with three sleeps between. Whatever
// fault is left becomes rc::writersFailed, but a sleep that is broken off returns its own code.
Rc BaWaitForVssWriters(baProducerCtx& ctx, SnapshotRequestor* requestor, const QzcPISnapshot& manager) {
    if (!requestor) return {};
    Rc rc = requestor->checkWriterStatus();
    for (std::uint32_t tries = 0; rc == rc::writersBusy && tries < manager.retryCount(); ++tries) {
        tellStatus(ctx, StatusChange::To::writersWait, {}, manager.retryWait());
        if (const Rc stopped = psSleepSeconds(manager.retryWait()); stopped.failed()) return stopped;
        rc = requestor->checkWriterStatus();
    }
    return rc.ok() ? rc : rc::writersFailed;
}

// A backup that may be partly old and partly new: also who wants to hear of faults alone is told.
void warn(baProducerCtx& ctx, std::u16string_view text) {
    raiseGlobalRC(1830);
    (void)errorLogWrite(text);
    if (optGetCurrentOptions()->verbose)
        baSendStatusText(ctx, text);
    else
        nlOutputMsg(Severity::W, std::u16string(text) + u'\n');
}

// What people shall know of the snapshots, once. rc::snapshotLost when one is missing.
Rc tellRemarks(baProducerCtx& ctx, const QzcPISnapshot& manager) {
    Rc missing;
    for (const SnapControlPtr& record : manager.records()) {
        const auto [rc, remark] = manager.getSnapshotErrorInfo(record->snapHandle);
        // A record without a remark is passed over before its rc is looked at, so a lost snapshot
        // counts as missing only when there is a text to tell.
        if (record->snapState == SnapState::none || remark.empty()) continue;
        if (rc.ok())
            baSendStatusText(ctx, remark);
        else
            warn(ctx, remark);
        if (rc == rc::snapshotLost) missing = rc;
    }
    return missing;
}

// Each command once that the volumes have: INCLUDE.FS may give a folder its own.
std::vector<std::u16string> commandsOf(const QzcPISnapshot& manager, std::u16string SnapshotOptions::*which) {
    // The member pointer picks the commands before or those after. They are parted at newlines and
    // kept in the order in which they first appear: records with "a\nb" and "b" give a and b. The
    // list serves the messages alone; the manager runs the commands itself.
    std::vector<std::u16string> commands;
    for (const SnapControlPtr& record : manager.records()) {
        std::u16string_view rest = record->options.*which;
        while (const auto one = StrTok(rest, u"\n"))
            if (std::ranges::find(commands, *one) == commands.end()) commands.emplace_back(*one);
    }
    return commands;
}

// A command of people may take long: they hear what is waited for.
void tellCommands(baProducerCtx& ctx, MessageNumber which, const std::vector<std::u16string>& commands) {
    for (const std::u16string& command : commands) baSendStatusText(ctx, nlMsgTextW(which, command));
}

void tellCommandEnd(baProducerCtx& ctx, MessageNumber which, const std::vector<std::u16string>& commands,
                    int answered) {
    // Without commands people hear nothing of an end, but an answer other than 0 goes to the error
    // log in either case.
    if (!commands.empty()) baSendStatusText(ctx, nlMsgTextW(which, answered));
    if (answered != 0) (void)errorLogWrite(nlMsgTextW(which, answered));
}

bool hasCommand(const SnapControlPtr& record) {
    return !record->options.preSnapshotCmd.empty();
}

// Why there is no set of snapshots. One that only lacks its provider is tried all the same.
Rc tellUnprepared(const SnapshotRequest& own, Rc why) {
    const std::u16string name = own.volumes.empty() ? u"" : own.volumes.front().volumeName;
    (void)errorLogWrite(nlMsgTextW(1327, name, why));
    if (why == rc::providerNotReady) {
        (void)errorLogWrite(nlMsgTextW(1408));
        return {};
    }
    if (why == rc::refused) (void)errorLogWrite(nlMsgTextW(5258));
    return why;
}

Rc BaStartSnapshot(baProducerCtx& ctx, const SnapshotRequest& own) {
    QzcPISnapshot& manager = own.run->manager;
    SnapshotRequestor* const requestor = own.requestor.get();
    manager.setTaskStatus(&ctx.controller.bacGetTaskStatus());
    if (const Rc rc = manager.prepareCallBack(ctx.session); rc.failed()) return rc;
    Rc started;
    {
        // Held from preparing the set until the snapshot is started or has failed, and let go
        // before the commands that follow, which may take long.
        const pkMutexGuard held(manager.lock());
        if (const Rc rc = manager.initializeSnapshotSet(requestor ? requestor->backupComponents() : nullptr);
            rc.failed())
            if (const Rc stops = tellUnprepared(own, rc); stops.failed()) return stops;
        // Writers have to be ready before any command has run: a return from here leaves nothing
        // stopped that postStartSnapshot would have to start again.
        if (const Rc rc = BaWaitForVssWriters(ctx, requestor, manager); rc.failed()) {
            (void)errorLogWrite(nlMsgTextW(5272));
            return rc;
        }
        std::int32_t answered = 0;
        const auto before = commandsOf(manager, &SnapshotOptions::preSnapshotCmd);
        tellCommands(ctx, 1785, before);
        // From here on nothing may return before postStartSnapshot has run. Failures are therefore
        // kept in started, and the later steps are skipped by asking it.
        started = manager.preStartSnapshot(answered);
        tellCommandEnd(ctx, 1786, before, answered);
        // Only a command before the snapshot is a reason to read the rules again. If that fails,
        // started holds rc::commandBeforeFailed and no snapshot is started.
        if (started.ok() && std::ranges::any_of(manager.records(), hasCommand))
            started = readRulesAgain(*ctx.session);
        if (started.ok()) {
            if (requestor) baSendStatusText(ctx, nlMsgTextW(1793));
            started = manager.startSnapshot();
            if (started.failed() && requestor) baSendStatusText(ctx, nlMsgTextW(15016, started));
        }
    }
    // What was stopped for the snapshot is started again, whether there is one or not.
    std::int32_t answered = 0;
    const auto behind = commandsOf(manager, &SnapshotOptions::postSnapshotCmd);
    tellCommands(ctx, 1791, behind);
    const Rc after = manager.postStartSnapshot(answered);
    tellCommandEnd(ctx, 1792, behind, answered);
    const Rc missing = tellRemarks(ctx, manager);
    // The order decides which fault the caller sees. A snapshot that didn't start outweighs the
    // commands after it, and a shutdown explains it better than its own code. With a requestor,
    // rc::commandAfterFailed alone doesn't spoil the snapshot; any other failure of that step
    // does.
    if (started.failed()) return shutdownIsWished() ? rc::abortedByUser : started;
    if (after.failed() && !(after == rc::commandAfterFailed && requestor)) return after;
    if (const Rc rc = BaWaitForVssWriters(ctx, requestor, manager); rc.failed()) {
        (void)errorLogWrite(nlMsgTextW(5273));
        return rc;
    }
    // Writers copy what they have. Who has asked for a snapshot gets no less.
    return own.mustHave && !requestor && missing.failed() ? rc::snapshotFailed : Rc();
}

// The first request takes the snapshots for all.
Rc takeOnce(baProducerCtx& ctx, const baSpec& spec, const SnapshotRequest& own) {
    RunSnapshots& run = *own.run;
    // Held for as long as the taking lasts. Other requests of the run wait here and then find the
    // state taken or failed, never half done.
    const std::lock_guard taking(run.taking);
    if (run.state == SnapRunState::wanted) {
        // Room for a local version is made before anything is stopped or started: if that fails,
        // BaStartSnapshot isn't called and no command of people runs.
        run.failure = isLocal(own.destination) ? CreateSpaceForSnapshot(*ctx.session, spec) : Rc();
        if (run.failure.ok()) run.failure = BaStartSnapshot(ctx, own);
        if (run.failure.ok() && own.requestor) run.failure = own.requestor->saveBackupDocument();
        run.state = run.failure.ok() ? SnapRunState::taken : SnapRunState::failed;
        if (run.failure.failed()) {
            ZAR_TRACE(TR_SNAPSHOT, "the snapshot could not be taken, rc = %d\n", run.failure);
            (void)run.manager.shutdownSnapshot(0, true, true);
            return run.failure;
        }
    }
    if (run.state != SnapRunState::failed) return {};
    // The first request has returned the real code above. Later ones get rc::snapshotLost, for
    // which baHandleSnapshot gives no warning, so that people hear of one failure once. Failed
    // commands and an abort keep their codes, since they must end every request that shares the
    // run.
    return isOfCommand(run.failure) || run.failure == rc::abortedByUser ? run.failure : rc::snapshotLost;
}

// Local names lead into the snapshot from now on; the server's stay.
Rc BaAccessSnapshot(baProducerCtx& ctx, baSpec& spec, SnapshotRequest& own) {
    FileListRequest* const listed = spec.extras.find<FileListRequest>();
    for (snapVolEntry& entry : own.volumes) {
        krvSnapVolumeList_t node;
        if (const Rc rc = BaPrepareSnapshotVolumeInfo(entry, own.provider, node); rc.failed()) return rc;
        const SnapControlPtr record = own.run->manager.find(node.sourceName);
        // A record may exist although its snapshot was never started; only from SnapState::started
        // on is there something to read.
        if (!record || record->snapState < SnapState::started) return rc::snapshotLost;
        // Noted before the rest of the entry is filled, so that a failure at a later volume still
        // lets baHandleSnapshot cancel this one.
        own.handles.push_back(record->snapHandle);
        // A filer shows its snapshots in a folder of the share: for the file space \\host\vol and
        // the snapshot nightly the path is \\host\vol\~snapshot\nightly. For other providers the
        // virtual volume name is the whole path.
        entry.snapshotPath = own.provider == filerProvider
                                 ? entry.fileSpaceName + u"\\~snapshot\\" + record->virtualVolumeName
                                 : record->virtualVolumeName;
        entry.snapshotName = own.provider == filerProvider ? record->virtualVolumeName : record->snapshotName;
        entry.snapshotAttr = record->snapshotAttr;
        entry.providerId = record->providerId;
        entry.providerType = own.provider == filerProvider
                                 ? snapshotBy::filer
                                 : vssGetSnapProviderType(entry.volumeName, entry.providerId);
        const Options options = optGetCurrentOptions();
        // That verbose is on isn't enough: its entry in setBy must be other than 0 too. A request
        // that reads from / alone gets no such line either.
        const bool isWanted =
            options->verbose && options->setBy[static_cast<std::size_t>(OptionId::verbose)] != 0;
        if (const std::string at = shownVolumes(readPlaces(spec)); isWanted && at != "/")
            baSendStatusText(ctx, nlMsgTextW(1750, node.sourceName, at, record->virtualVolumeName));

        // A list may reach over several volumes, so each adds an entry with its file space, handle
        // and path. Any other request carries the alias in its own file spec.
        if (listed) {
            listed->snapshots.push_back({entry.volumeName, record->snapHandle, entry.snapshotPath});
            continue;
        }
        fmUseVolAlias(spec.fileSpec, entry.snapshotPath, record->snapHandle);
    }
    return {};
}

Rc BaHandleSystemPostSnapshotCmd(baProducerCtx& ctx, const SnapshotRequest& own) {
    // Runs for each request that has such a command, unlike those of the manager, which run once
    // for the set. A command without a name runs too, but only its failure is told.
    if (own.postCommand.empty()) return {};
    const std::u16string& name = own.postCommandName;
    const bool logsEvents = optGetCurrentOptions()->eventLogging;
    if (!name.empty()) {
        tellStatus(ctx, StatusChange::To::systemCommand, name);
        nlEventLogMsg(15889, Severity::I, logsEvents, name);
    }
    ProgramResult result;
    const Rc rc = psCmdExecute(own.postCommand, result);
    // -1 stands for a command that could not be run at all; otherwise it is the status with which
    // the program ended. Anything but 0 counts as a failure.
    const int status = rc.failed() ? -1 : result.status;
    if (!name.empty()) {
        baSendStatusText(ctx, nlMsgTextW(15017, name, status));
        nlEventLogMsg(15017, status == 0 ? Severity::I : Severity::E, logsEvents, name, status);
    }
    if (status == 0) return {};
    const std::u16string text = nlMsgTextW(5252, own.postCommand, status);
    baSendStatusText(ctx, text);
    (void)errorLogWrite(text);
    // A command line that contains this name hands its status on as the code itself: status 12
    // becomes Rc(12). For others the code is rc::commandAfterFailed, which rules out going on with
    // live files.
    constexpr std::u16string_view tellsItself = u"zivudazu.exe";
    return own.postCommand.find(tellsItself) == std::u16string::npos ? rc::commandAfterFailed : Rc(status);
}

// The command may have taken so long that the server has given the session up.
Rc checkSessionAfter(baProducerCtx& ctx, const SnapshotRequest& own) {
    if (own.postCommand.empty()) return {};
    const auto lock = ctx.list.tlLockSessionTimed();
    return checkSession(*ctx.session);
}

// What the request reads, for people. Of a list its first file space.
std::string readName(const baSpec& spec, const SnapshotRequest& own) {
    const bool isListed = spec.extras.find<FileListRequest>() && !own.volumes.empty();
    return isListed ? typedPathOf(own.volumes.front().volumeName) : shownVolumes(readPlaces(spec));
}

// Whether a request reads anything of a database in its places: a folder, or a file with its journals.
bool readsDatabase(const baSpec& spec, const std::string& database) {
    if (const auto* const listed = spec.extras.find<FileListRequest>()) {
        bool isNamed = false;
        // The list is read to its end even after a hit, and then rewound, so that the next reader
        // starts at its first entry. Entries that have an error or whose path can't be turned into
        // a Linux one don't count.
        while (const auto entry = listed->list->next()) {
            const LinuxPath path(entry->path);
            isNamed |= entry->rc.ok() && path.error() == 0 && isBelow(databaseOf(path.view()), database);
        }
        listed->list->rewind();
        return isNamed;
    }
    const std::u16string_view pattern = spec.fileSpec.ll;
    if (spec.noFiles || spec.mayBeMissing) return false;
    // These requests take every name. A pattern of fewer than two characters has no room for a
    // name behind its backslash and is treated alike.
    if (spec.fullFs || spec.allNames || pattern.size() < 2) return true;
    // Patterns begin with a backslash, so the bare file name gets one as well: /srv/app/data.db is
    // compared as \data.db and fits \*.db.
    const auto fits = [&](const std::string& file) {
        return StrWildMatch(u'\\' + toUtf16(file.substr(file.rfind('/') + 1)), pattern);
    };
    std::error_code error;
    // A database that is a single file is also read when only a file beside it fits: for data.db
    // the names data.db, data.db-wal and data.db-journal are tried. If the path can't be looked
    // at, it is treated as a file too.
    if (!std::filesystem::is_directory(database, error))
        return std::ranges::any_of(std::array{"", "-wal", "-journal"},
                                   [&](const char* end) { return fits(database + end); });
    using std::filesystem::recursive_directory_iterator;
    // In a folder the search stops at the first file that fits, so an iterator short of the end
    // means a hit. A folder that can't be read counts as a hit as well: a needless remark does
    // less harm than a missing one.
    recursive_directory_iterator file(database, error);
    while (!error && file != recursive_directory_iterator() && !fits(file->path())) file.increment(error);
    return error || file != recursive_directory_iterator();
}

// Takes back what BaAccessSnapshot has set, which may be only part of it when a later volume
// failed: the alias of the file spec and the entries of a list.
void readLiveAgain(baSpec& spec) {
    fmSetSpecUseVolAlias(spec.fileSpec, false);
    if (FileListRequest* const listed = spec.extras.find<FileListRequest>()) listed->snapshots.clear();
}

}  // namespace

Rc readRulesAgain(const SessionObject& session) {
    if (testFlag(TEST_NOINCLEXCLREFRESH)) return {};
    return session.optionSet->change(optRefreshStatements).ok() ? Rc() : rc::commandBeforeFailed;
}

Rc baHandleSnapshot(baProducerCtx& ctx, baSpec& spec) {
    SnapshotRequest* const own = spec.extras.find<SnapshotRequest>();
    const auto* const differences = spec.extras.find<DifferenceRequest>();
    const bool ofFiler = differences && differences->ofFiler;
    // The filer's differences are worked out first, and takeOnce is then left out:
    // BaAccessSnapshot needs the records that the manager already has by now.
    if (ofFiler)
        if (const Rc rc = baPerformSnapdiff(ctx, spec); rc.failed()) return rc;
    // A snapshot that was named for the request is only read through. No handle is noted for it,
    // so it is neither cancelled nor shut down by these functions.
    if (own && !own->given.empty()) {
        spec.fileSpec.bSnapshotRoot = true;
        fmUseVolAlias(spec.fileSpec, own->given);
        return {};
    }
    if (!own || !own->run) return {};
    if (spec.fileSpec.space->fsBasicType == clusterFileSystem) return 668;
    Rc rc = ofFiler ? Rc() : takeOnce(ctx, spec, *own);
    if (rc.ok()) rc = BaAccessSnapshot(ctx, spec, *own);
    if (rc.ok()) rc = BaHandleSystemPostSnapshotCmd(ctx, *own);
    if (rc.ok()) rc = checkSessionAfter(ctx, *own);
    if (const std::u16string name = own->requestor ? own->requestor->componentName() : u"";
        rc.ok() && !name.empty()) {
        baSendStatusText(ctx, nlMsgTextW(15018, name));
        nlEventLogMsg(15018, Severity::I, optGetCurrentOptions()->eventLogging, name);
    }
    // Comes last, when the volumes lead into the snapshot and the request's command and the
    // session check have passed. A failure here still goes through the cancelling below.
    if (rc.ok()) rc = baCreateLocalBackup(*ctx.session, spec);
    if (rc.ok()) return {};

    for (const std::uint32_t handle : own->handles) (void)own->run->manager.cancelSnapshot(handle);
    // Nobody asked for a snapshot: the backup is worth more. So is the server's part than a version beside
    // it. What people's own commands refuse stays so.
    const bool lacksVersion = own->run->failure == rc::noFreeDisk && own->destination == BackupDest::both &&
                              isOneOf(spec.opType, RequestType::incremental, RequestType::selective);
    // Example: an incremental backup goes to both places and there is no room for the version.
    // lacksVersion is then true and the request goes on even if it must have a snapshot. The first
    // request has rc::noFreeDisk and warns; later ones have rc::snapshotLost, go on as well and
    // stay silent.
    const bool mayGoOn = (!own->mustHave || lacksVersion) && !isOfCommand(rc) && rc != rc::abortedByUser;
    if (!mayGoOn) return rc;
    if (lacksVersion && rc == rc::noFreeDisk) warn(ctx, nlMsgTextW(24487));
    readLiveAgain(spec);
    // Whoever had a database open when the run began has closed it.
    const bool isMissed = rc != rc::nothingToKeep || own->destination != BackupDest::server;
    // The warning comes before the request is emptied, because readName takes the name of a list
    // from its volumes. Emptying it then drops the handles, which were cancelled above and must
    // not be shut down again by CleanUpSnapshot.
    if (rc != rc::snapshotLost && !lacksVersion && isMissed)
        warn(ctx, nlMsgTextW(1377, readName(spec, *own)));
    *own = {};
    return {};
}

Rc bringDumps(baProducerCtx& ctx, baSpec& spec) {
    // With an alias in use the request already reads from a snapshot and needs no dumps.
    if (spec.fileSpec.volAliasInUse) return {};
    FileListRequest* const listed = spec.extras.find<FileListRequest>();
    std::vector<ListedVolume> volumes;
    if (listed) {
        volumes = BuildSnapListForFileList(*listed->list);
        // Volumes of the list that have a snapshot are left out; only those still read live can
        // need dumps.
        std::erase_if(volumes, [&](const ListedVolume& volume) {
            return std::ranges::find(listed->snapshots, volume.top.fs.view(),
                                     &FileListRequest::Snapshot::fileSpace) != listed->snapshots.end();
        });
    } else {
        volumes.push_back({spec.fileSpec, readPlaces(spec)});
    }
    const auto set = std::make_shared<SnapshotSet>();
    set->onlyDumps();
    // A volume stays only if the set has accepted it, that is, if add gave 0. So the volumes left
    // and the snapshots of the set run in step, and the loop below may use one index for both.
    // Excluded paths are handed over before add, which is when the set looks for what to dump.
    std::erase_if(volumes, [&](const ListedVolume& volume) {
        const std::vector<std::string> places = linuxPathsOf(volume.places);
        set->without(unreadPaths(obeysExcludes(spec), volume.places));
        return places.empty() || set->add(fmGetRealVolume(volume.top), places) != 0;
    });
    if (volumes.empty()) return {};  // there are none
    if (takeUnlessStopped(*set) != 0) return shutdownIsWished() ? rc::abortedByUser : rc::snapshotFailed;
    for (std::size_t i = 0; i < volumes.size(); ++i) {
        const Snapshot& snapshot = set->snapshots()[i];
        if (std::u16string remark = remarkOn(snapshot, false); !remark.empty()) {
            remark.pop_back();  // the end of its line
            warn(ctx, remark);
        }
        if (listed)
            listed->snapshots.push_back({std::u16string(volumes[i].top.fs.view()), 1, snapshot.device});
        else
            fmUseVolAlias(spec.fileSpec, snapshot.device);
    }
    // The request shares ownership of the set from here on. Otherwise the set would end with this
    // function, while the aliases still point to its devices.
    spec.extras.get<SnapshotRequest>().dumps = set;
    return {};
}

void tellOfUnkeptDatabases(const baSpec& spec) {
    // The request must carry a SnapshotRequest by now; the pointer is used without asking.
    const std::u16string& places = spec.extras.find<SnapshotRequest>()->unwantedOf;
    const std::vector<std::string> paths = linuxPathsOf(places);
    const std::vector<std::string> databases =
        paths.empty() ? std::vector<std::string>() : databasesAtWork(paths);  // of no places: all there are
    if (databases.empty()) return;
    using enum RequestType;
    const bool isArchive = spec.opType == archive;
    // Rules for leaving things out apply to archives and to the three kinds of backup named here.
    // The function may come back empty, and then nothing is left out.
    const auto isLeftOut = unreadPaths(isArchive || isOneOf(spec.opType, incremental, incrByDate, selective),
                                       places, isArchive ? OperationKind::archive : OperationKind::backup);
    for (const std::string& database : databases)
        if (readsDatabase(spec, database) && (!isLeftOut || !isLeftOut(database)))
            nlPrintf(24606, toUtf16(database));
}

Rc CleanUpSnapshot(const SnapshotRequest& own, bool failed) {
    FirstFailure first;
    // Goes through all handles even after a failure, so that none stays open. The code of each is
    // asked before its snapshot is shut down, and the first failure is what the caller gets.
    // Without handles the run isn't touched, so a request that has none may be passed.
    for (const std::uint32_t handle : own.handles) {
        QzcPISnapshot& manager = own.run->manager;
        first.note(manager.getSnapshotCBRc(handle));
        first.note(manager.shutdownSnapshot(handle, false, failed));
    }
    return first.result();
}

}  // namespace zar
