/*
 * Lets a backup send only what differs between two snapshots, and keeps the book of bases true to
 * what the server has. Before a run begins, queued drops lines that can no longer be relied on and
 * puts a temporary mark in the line of a folder to be compared. Then walks either handles the
 * changed objects itself or leaves the folder to the ordinary walk, while leftOut collects what
 * failed. At the end noted makes the snapshot just read the new base or removes the line. The
 * steps share their state through the request's extras, above all one FolderChanges.
 */
#include "snapshot/difference_step.h"

#include <fcntl.h>

#include <algorithm>

#include "backup/object_news.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/earlier_backups.h"
#include "backup/walk/listed_objects.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "base/trace/trace_flags.h"
#include "filespace/attribute_updates.h"
#include "filespace/client_corr_table.h"
#include "object/file_names.h"
#include "platform/files/descriptor.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "snapshot/decision.h"
#include "snapshot/folder_changes.h"
#include "snapshot/local_backup.h"
#include "snapshot/request_snapshot.h"
#include "snapshot/snapshot_control.h"

namespace zar {
namespace {

// What the server has after the request is no base for the next one: the command before the snapshot has
// changed the rules, or only objects of one sort were looked at.
struct NoBase {};

// A request that leaves all folders alone which the book knows, but works in their file space.
struct Neighbour {
    std::string server;
};

// The file space comes last, so all lines of one owner begin with the same text; serverLoses
// relies on that.
std::string serverOf(const baSpec& spec, SessionObject& session) {
    return ownerOf(session) + toUtf8(fmGetRealFsName(spec.fileSpec));
}

std::string folderOf(const baSpec& spec) {
    const LinuxPath path(readFolder(spec));
    return path.error() || path.view() == "/" ? std::string() : std::string(path.view());
}

std::string folderForPeople(const baSpec& spec) {
    return typedPathOf(readFolder(spec));
}

// A filer's volume: its own plug-in compares.
bool isOnNetwork(const baSpec& spec) {
    // The table is asked first; only without an answer there is the folder opened. One that can't
    // be opened counts as not on the network.
    const ClientCorrEntryPtr known =
        spec.cliCorrTable ? spec.cliCorrTable->ctFindItem(fmGetRealFsName(spec.fileSpec)) : nullptr;
    if (known && known->info.isRemote) return true;
    const LinuxPath path(readFolder(spec));
    const Descriptor folder(path.error() ? -1 : ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return folder.open() && fileSystemKind(folder.number()) == FileSystemKind::network;
}

// The snapshot that the request reads from.
std::string snapshotOf(const baSpec& spec) {
    const auto* const own = spec.extras.find<SnapshotRequest>();
    return own && !own->volumes.empty() ? toUtf8(own->volumes.front().snapshotName) : std::string();
}

// When the server's copy was last changed; 0 also when versions were deleted since.
std::int64_t lastUse(SessionObject& session, std::u16string_view fileSpace) {
    FileSpaceRecord atServer;
    if (fsQueryByName(session, fileSpace, atServer).failed()) return 0;
    const std::int64_t used = lastUseOf(atServer);
    const std::int64_t deleted = atServer.deletionDate.year() ? dateToTime(atServer.deletionDate) : 0;
    // A deletion at the very time of the last use counts as later, since the order can't be told:
    // used 500 and deleted 499 give 500, deleted 500 gives 0. A failed query gives 0 too, and
    // noted accepts no base with 0.
    return deleted < used ? used : 0;
}

// What is there already and is to be read in place of a new snapshot; `last`: what the last backup has read.
std::string existingFor(const baSpec& spec, const WantedSnapshots& wanted, bool isFirst,
                        const std::string& last = {}) {
    const bool asBase = isFirst && wanted.useExistingBase;
    // An existing version is looked for when the request wants the latest one, or when it has no
    // usable base yet and wants an existing one as its first. An empty answer means that there is
    // nothing to read in place of a new snapshot.
    if (!asBase && !wanted.useLatest) return {};
    const VersionToRead version =
        versionToRead(readFolder(spec), asBase ? wanted.baseSnapshotName : wanted.diffSnapshotName);
    const std::string folder = folderForPeople(spec);
    if (version.set.empty())
        nlPrintf(7594, folder);
    else if (version.set == last)
        tellWarning(
            formatText(u"The last backup of %s had its version %d of %s, too: nothing newer is backed "
                       u"up. 'zarc backup local %s' keeps a new one.",
                       folder, version.number, dateToString(version.taken), forShell(folder)));
    else
        nlOutputMsg(Severity::I, formatText(u"Version %d of %s is backed up, of %s.", version.number, folder,
                                            dateToString(version.taken)));
    return version.set;
}

// Null also for a DifferenceRequest without a folder, as queued leaves it for a folder that can't
// be compared but is read from an existing version. Such a request is walked as usual and noted
// makes no base of it.
FolderChanges* changesOf(const baSpec& spec) {
    const auto* const request = spec.extras.find<DifferenceRequest>();
    return request ? request->folder.get() : nullptr;
}

// The statistics count such objects apart.
void tellCompared(QzcTaskletStatus& tasklet, const fileSpec_t& fileSpec, std::size_t objects) {
    StatusChange news;
    news.spec = &fileSpec;
    news.to = StatusChange::To::snapDiffQuery;
    (void)tasklet.ccMsgStatus(news);
    for (; objects > 0; --objects)
        (void)tasklet.ccBackStatusCallbackRoutine(BackupNews::inspectedSnapDiff, {});
    news.to = StatusChange::To::snapDiffEnded;
    (void)tasklet.ccMsgStatus(news);
}

}  // namespace

// The line break after the node closes the prefix: without it, what is lost for node "web" would
// also match the lines of node "web2".
std::string ownerOf(SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    return toUtf8(attr.serverName + u' ' + attr.serverAddress + u' ' + session.options()->storage + u'\n' +
                  attr.names.node()) +
           "\n";
}

void DifferenceStep::join(BackupKinds& backups, RestoreKinds&) {
    // Both lists get a bare pointer to this object, so it has to outlive their use.
    backups.steps.push_back(this);
    backups.followers.push_back(this);
}

// All requests of a run come here before the first one begins, so what they do doesn't count yet.
Rc DifferenceStep::queued(baSpec& spec, SessionObject& session) {
    const auto* const snapshots = spec.extras.find<SnapshotRequest>();
    const bool staysHere =
        snapshots && snapshots->destination == BackupDest::local;  // the server hears of it
    const bool isWanted = spec.opType == RequestType::snapDiff, ofFiler = isWanted && isOnNetwork(spec);
    if (ofFiler)
        spec.extras.get<DifferenceRequest>().ofFiler = true;
    else if (isWanted)
        spec.opType = RequestType::incremental;
    if (ofFiler && !coversVolume(spec)) return {};  // it will be refused
    // Has to come before the book is read below, so that the lines of this owner are already gone
    // from what is known.
    if (spec.opType != RequestType::archive && spec.extras.find<FileListRequest>()) serverLoses(session);
    const std::string folder = folderOf(spec), server = serverOf(spec, session);
    const auto isOurs = [&](const DifferenceBase& base) { return base.server == server; };
    const std::vector<DifferenceBase> known = differenceBases();
    const bool hasAny = std::ranges::any_of(known, isOurs);
    if (!isWanted && !hasAny) return {};

    const std::int64_t used = hasAny ? lastUse(session, fmGetRealFsName(spec.fileSpec)) : 0;
    // A line is doubtful when the server's copy was changed at another time than the line says, or
    // when this request itself works above or below its folder. With a line for /srv/data, an
    // incremental backup of /srv drops it; an archive doesn't, nor does a backup that stays on
    // this machine. If the line says 500 and the server 620, it goes whatever the folder.
    const auto isDoubtful = [&](const DifferenceBase& base) {
        const bool meets = isBelow(base.folder, folder) || isBelow(folder, base.folder);
        const bool isMeant = isWanted && base.folder == folder;
        return isOurs(base) && (base.used != used ||
                                (meets && !isMeant && !staysHere && spec.opType != RequestType::archive));
    };
    // This backup may move the server's time of last use, say from 500 to 620. The Neighbour lets
    // noted write 620 into the lines that are still good, which would otherwise look doubtful to
    // the next run.
    if (!isWanted) {
        // Else the end of this backup would make them good.
        if (changeDifferenceBases([&](auto& bases) { std::erase_if(bases, isDoubtful); }) == 0)
            spec.extras.get<Neighbour>().server = server;
        return {};
    }
    if (!ofFiler && (!coversTree(spec) || !canTellDifferences(fmGetRealVolume(spec.fileSpec), folder))) {
        const bool isList = spec.extras.find<FileListRequest>();
        if (!spec.mayBeMissing)  // it goes with another one
            nlPrintf(7593, isList ? toUtf8(spec.fileSpec.ll.view()) : folderForPeople(spec));
        (void)changeDifferenceBases([&](auto& bases) { std::erase_if(bases, isDoubtful); });
        const auto* const wanted = spec.extras.find<WantedSnapshots>();
        std::string existing = wanted ? existingFor(spec, *wanted, true) : std::string();
        if (!existing.empty()) {
            spec.extras.get<DifferenceRequest>().existing = std::move(existing);
            (void)spec.extras.get<EarlierState>();
        }
        return {};
    }
    // The line stays as it is written now until this backup has come to its end: if it doesn't, the next
    // one looks at everything.
    DifferenceBase own{server, folder, "backup " + toUtf8(generateSnapId()), "", used};
    const std::string rules = toUtf8(rulesDigest(spec.fileSpec, *session.options(), session));
    DifferenceRequest& request = spec.extras.get<DifferenceRequest>();
    const WantedSnapshots& wanted = spec.extras.get<WantedSnapshots>();
    std::string before;
    const bool beginsAnew = !ofFiler && wanted.createNewBase == WantedSnapshots::NewBase::yes;
    (void)changeDifferenceBases([&](std::vector<DifferenceBase>& bases) {
        std::erase_if(bases, isDoubtful);
        if (beginsAnew)
            std::erase_if(bases, [&](const auto& base) { return isOurs(base) && base.folder == folder; });
        const auto line = std::ranges::find_if(
            bases, [&](const DifferenceBase& base) { return isOurs(base) && base.folder == folder; });
        request.isFirst = line == bases.end();
        // The line goes on naming the earlier snapshot during the run; without that,
        // changeDifferenceBases would let it be dropped before it is compared.
        if (!request.isFirst) own.snapshot = before = line->snapshot;
        // Compared before the line is overwritten, as its old rules are lost then.
        const bool sameRules = !request.isFirst && line->rules == rules;
        if (request.isFirst)
            bases.push_back(own);
        else
            *line = own;
        // Cleared only after the line has its copy: the book keeps the snapshot, but this backup
        // has nothing to compare with. The empty name also makes existingFor treat the folder like
        // a first one.
        if (!sameRules) own.snapshot.clear();
    });
    if (!ofFiler) request.existing = existingFor(spec, wanted, own.snapshot.empty(), before);
    if (!request.existing.empty()) (void)spec.extras.get<EarlierState>();
    request.folder = std::make_shared<FolderChanges>(std::move(own), rules, spec.fileSpec.hl.str());
    return {};
}

bool DifferenceStep::walks(baProducerCtx& ctx, baSpec& spec, Rc& result) {
    FolderChanges* const folder = changesOf(spec);
    if (!folder) return false;
    // Checked again because the rules may have changed since queued took their digest.
    const bool hasNewRules = rulesChangedSince(toUtf16(folder->rules()), spec.fileSpec, *ctx.session);
    const std::string snapshot = snapshotOf(spec);
    std::vector<ChangedObject> changes;
    // The cheap conditions stand first, so find runs and fills the changes only when a comparison
    // may be used at all.
    const bool isKnown =
        !spec.absolute && !snapshot.empty() && !hasNewRules && folder->find(snapshot, changes);
    if (hasNewRules || (!isKnown && !coversFolder(spec))) (void)spec.extras.get<NoBase>();
    if (spec.absolute) return false;
    if (!isKnown) {
        // It is announced as a first backup only if its snapshot and a walk of the whole folder
        // can give a base for the next one.
        const bool isFirst =
            !snapshot.empty() && coversFolder(spec) && spec.extras.find<DifferenceRequest>()->isFirst;
        (void)tellText(*ctx.tasklet,
                       nlMsgTextW(isFirst ? MessageNumber(7591) : MessageNumber(7592), folderForPeople(spec)),
                       &spec.fileSpec);
        return false;
    }
    (void)tellText(*ctx.tasklet, nlMsgTextW(7590, folderForPeople(spec), changes.size()), &spec.fileSpec);
    tellCompared(*ctx.tasklet, spec.fileSpec, changes.size());
    spec.requestDone = true;
    // The request is already marked as done, so without changes nothing is walked or sent and the
    // result stays as the caller set it.
    if (changes.empty()) return true;
    // All that the snapshots tell of is sent then, whatever the server has.
    spec.absolute = testFlag(TEST_SNAPDIFFNOINCR);
    result = baIncrementalOf(ctx, spec, changes);
    // It was false before, as absolute requests have returned above.
    spec.absolute = false;
    return true;
}

void DifferenceStep::noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) {
    const baSpec& spec = funcSpec.request;
    FolderChanges* const folder = changesOf(spec);
    const auto* const neighbour = spec.extras.find<Neighbour>();
    if (!folder && !neighbour) return;
    const std::string& server = folder ? folder->base().server : neighbour->server;
    // Asked anew, since this backup may itself have changed the file space.
    const std::int64_t used = lastUse(*ctx.session, fmGetRealFsName(spec.fileSpec));
    const bool counts = folder && funcSpec.workDone && !spec.extras.find<NoBase>();
    const std::string snapshot = counts ? snapshotOf(spec) : std::string();
    const bool isBase = !snapshot.empty() && used != 0 && folder->finish(snapshot, funcSpec.failCount);
    (void)changeDifferenceBases([&](std::vector<DifferenceBase>& bases) {
        // Another backup of the folder may have come between, or the book could not be written.
        const auto line =
            !folder ? bases.end() : std::ranges::find(bases, folder->base().rules, &DifferenceBase::rules);
        // The other lines keep their old time then, and the next run finds them doubtful if the
        // server's has moved.
        if (folder && line == bases.end()) return;
        // Doubtful ones went when the run began.
        for (DifferenceBase& base : bases)
            if (base.server == server) base.used = used;
        if (!folder) return;
        // The digest replaces the mark, which makes the line usable again. The earlier snapshot is
        // no longer named by it and can go once the book is written; without a base the line goes
        // too, and the next backup is a first one.
        if (isBase) {
            line->rules = folder->rules();
            line->snapshot = snapshot;
        } else {
            bases.erase(line);
        }
    });
}

void DifferenceStep::serverLoses(SessionObject& session) {
    const std::string owner = ownerOf(session);
    const auto isLost = [&](const DifferenceBase& base) { return base.server.starts_with(owner); };
    // Looks without the lock first, so that the book isn't rewritten when no line of this owner is
    // in it.
    if (std::ranges::any_of(differenceBases(), isLost))
        (void)changeDifferenceBases([&](auto& bases) { std::erase_if(bases, isLost); });
}

void DifferenceStep::leftOut(const funcSpecInfo& funcSpec, const fileSpec_t& fileSpec, Rc why) {
    if (FolderChanges* const folder = changesOf(funcSpec.request)) folder->leave(fileSpec, why);
}

}  // namespace zar
