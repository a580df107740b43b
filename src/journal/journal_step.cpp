#include "journal/journal_step.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <sstream>
#include <utility>
#include <vector>

#include "backup/object_news.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/changed_objects.h"
#include "backup/walk/earlier_backups.h"
#include "backup/walk/folders_read.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filespace/attribute_updates.h"
#include "filespace/server_corr_table.h"
#include "journal/operations.h"
#include "object/file_names.h"
#include "platform/changes/changed_paths.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "session/session_functions.h"

namespace zar {
namespace {

std::u16string folderOf(const fileSpec_t& spec) {
    std::u16string path = fmGetRealPathName(spec);
    while (path.ends_with(u'\\')) path.pop_back();
    std::u16string folder = commonPathOf(path + u'\\');
    while (folder.ends_with(u'\\')) folder.pop_back();
    return folder;
}

// The journal's part in one request. Its transactions end on several threads.
struct JournaledRequest {
    std::shared_ptr<JnlConnection> connection;
    std::uint32_t generation = 0;  // of the connection, when the service took the mark
    JnlOwner owner;
    std::u16string rules;  // by which the request was to be compared
    bool hasNewRules = false;
    std::u16string folder;  // as the service knows it
    std::u16string hl;      // and as the request does
    JnlEventCode state{};
    std::int64_t atServer = 1;  // stateOf() the file space when the request was made

    std::mutex mutex;  // guards the rest
    std::set<std::u16string> left;
    std::uint32_t failures = 0;  // that were told by name

    void leave(const fileSpec_t& object, Rc why) {
        const std::u16string path = object.hl.str().append(object.ll);
        const std::lock_guard lock(mutex);
        left.insert(path.starts_with(hl) ? folder + path.substr(hl.size()) : folder);
        failures += why.failed();
    }
};

struct JournalPart {
    std::shared_ptr<JournaledRequest> request;  // null when the service has not answered
    bool isAsked = false;  // else all is looked at, and later backups begin with this one
};

// A walk over all is quicker than to wait for longer. Who has set the usual limit himself waits for that.
std::chrono::milliseconds patience() {
    return testFlag(TEST_JNLINBNPTIMEOUT) ? PipeTransport::peekTime() : std::chrono::seconds(10);
}

JournaledRequest* journalOf(const baSpec& spec) {
    const auto* const part = spec.extras.find<JournalPart>();
    return part ? part->request.get() : nullptr;
}

std::int64_t timeOf(const dsDate& date) {
    return date.year() ? dateToTime(date) : 0;
}

std::string folderForPeople(const baSpec& spec) {
    return typedPathOf(fmGetRealFsName(spec.fileSpec), spec.fileSpec.hl, {});
}

// The date of a file space's last deletion says nothing of those before it. When this machine has made them,
// one behind the other, and has told the service of each object, they are nothing new.
class OwnDeletions {
public:
    struct Entry {
        std::string place;
        std::int64_t before = 0,
                     last = 0;  // the dates when the first one began, and when the last one had ended
    };

    OwnDeletions() {
        const Machine* const machine = current<Machine>();
        std::string content;
        if (machine) file_ = machine->file("own-deletions");
        if (!machine || readWholeFile(file_, content) != 0) return;
        std::istringstream lines(content);
        for (Entry one; lines >> one.before >> one.last && std::getline(lines >> std::ws, one.place);)
            entries_.push_back(one);
    }

    // What the date was before them, when they led to this one; else the date itself.
    std::int64_t begin(const std::string& place, std::int64_t date) const {
        const auto found = std::ranges::find(entries_, place, &Entry::place);
        return found != entries_.end() && found->last == date ? found->before : date;
    }

    void add(const std::string& place, std::int64_t before, std::int64_t after) {
        before = begin(place, before);
        std::erase_if(entries_, [&](const Entry& one) { return one.place == place; });
        entries_.push_back({place, before, after});
        std::string content;
        for (const Entry& one : entries_)
            content += formatNarrow("%lld %lld %s\n", one.before, one.last, one.place);
        if (!file_.empty()) (void)replaceFile(file_, content, 0600);
    }

private:
    std::string file_;
    std::vector<Entry> entries_;
};

std::string placeOf(const SessionObject& session, std::u16string_view fileSpace) {
    return toUtf8(session.attr.serverName + u'#' + session.attr.names.node() + u'#' +
                  std::u16string(fileSpace));
}

// The server has what comes from there.
class RestoredFiles final : public RestoredObjectListener {
public:
    RestoredFiles(std::unique_ptr<JnlConnection> connection, JnlOwner owner)
        : connection_(std::move(connection)), owner_(std::move(owner)) {}

    bool restored(const std::u16string& localName, const attrib_t& attrib) override {
        const std::optional<dsDate> written = fioGetAttribDate(attrib, AttribTime::lastWrite, false);
        const JnlNotification news{.event = JnlEventCode::deleteRestoreEntry,
                                   .name = localName,
                                   .objectKind = attrib.type,
                                   .objectTime = timeOf(written.value_or(dsDate()))};
        return JnlNotify(*connection_, owner_, news).ok();
    }

private:
    const std::unique_ptr<JnlConnection> connection_;
    const JnlOwner owner_;
};

// The dates of file spaces that lose something.
struct DeletionDates {
    std::map<std::u16string, std::int64_t> before;
};

// By this the last journaled backup knows again what it has left there. Any other time says that somebody
// else has backed up to this file space, perhaps by other rules, that versions were deleted, or that an older
// catalogue was put in place.
std::int64_t stateOf(const FileSpaceRecord& atServer, const SessionObject& session) {
    const std::int64_t used = lastUseOf(atServer), deleted = timeOf(atServer.deletionDate);
    const bool isWhole =
        deleted < used || OwnDeletions().begin(placeOf(session, atServer.fsName), deleted) < used;
    return std::max<std::int64_t>(isWhole ? used : deleted + 1, 1);
}

std::vector<ChangedObject> objectsOf(const std::vector<JnlChange>& changes, const JournaledRequest& journal) {
    std::vector<ChangedObject> objects;
    for (const JnlChange& change : changes) {
        if (!change.name.starts_with(journal.folder)) continue;
        std::u16string path = journal.hl + change.name.substr(journal.folder.size());
        const std::size_t name = path.rfind(u'\\');
        ChangedObject object;
        object.withAllBelow = change.isDirectory;
        if (path.empty())
            object.ll = u"\\";  // the root of the file space
        else
            object.hl = path.substr(0, name), object.ll = path.substr(name);
        objects.push_back(std::move(object));
    }
    return objects;
}

// An incremental backup of a part may expire by other rules: whole ones look at that part once more.
bool isLookedAtAgain(const baSpec& spec, const SessionObject& session) {
    if (spec.extras.find<FileListRequest>()) return false;  // of many folders
    const std::unique_ptr<JnlConnection> connection = JnlConnection::jnlSignon(patience());
    const std::u16string folder = folderOf(spec.fileSpec), name = spec.fileSpec.ll.str();
    const bool isOne = !spec.allNames && !clmHasWildcards(name);
    return connection && !folder.empty() &&
           JnlNotify(*connection, {session.attr.serverName, session.attr.names.node()},
                     {.event = JnlEventCode::addJournalEntry, .name = isOne ? folder + name : folder})
               .ok() &&
           connection->jnlPing();  // before anything expires
}

}  // namespace

void JournalStep::join(BackupKinds& backups, RestoreKinds& restores) {
    restores.listener = [](SessionObject& session) -> std::shared_ptr<RestoredObjectListener> {
        std::unique_ptr<JnlConnection> connection = JnlConnection::jnlSignon();
        if (!connection) return nullptr;
        return std::make_shared<RestoredFiles>(std::move(connection),
                                               JnlOwner{session.attr.serverName, session.attr.names.node()});
    };
    backups.steps.push_back(this);
    backups.followers.push_back(this);
}

bool WatchedFileSystems::watches(const fileSpec_t& fileSystem, const std::u16string& server,
                                 const std::u16string& node) {
    const std::unique_ptr<JnlConnection> connection = JnlConnection::jnlSignon(patience());
    JnlEventCode state = JnlEventCode::FSNotJournaled;
    return connection && jnlContact(*connection, {server, node}, folderOf(fileSystem), true, state).ok() &&
           state != JnlEventCode::FSNotJournaled;
}

Rc JournalStep::queued(baSpec& spec, SessionObject& session) {
    // Single files, groups and images go to the server beside whole backups, which are told when that was,
    // and nothing else.
    using enum RequestType;
    const bool isWhole = spec.opType == incremental && coversFolder(spec);
    if (!isOneOf(spec.opType, incremental, selective, groupSelective, groupIncremental, image, imageOffline))
        return {};
    const bool isOfPart = spec.opType == incremental && !isWhole;
    if (isOfPart && (coversTree(spec) || !isLookedAtAgain(spec, session))) return serverLoses(session), Rc();
    if (!sessTestFuncMap(session, ServerFunction::version7_1) || session.attr.mode == SessionMode::failover)
        return {};
    auto journal = std::make_shared<JournaledRequest>();
    journal->connection = JnlConnection::jnlSignon(patience());
    if (!journal->connection) return {};
    journal->folder = isWhole ? folderOf(spec.fileSpec) : u"\\\\files";  // nothing that is watched
    journal->hl = spec.fileSpec.hl == u"\\" ? std::u16string() : spec.fileSpec.hl.str();
    const std::u16string rules = rulesDigest(spec.fileSpec, *session.options(), session);
    if (journal->folder.empty() || rules.empty()) return {};
    constexpr std::size_t longest = 255;  // that travels
    const auto nameOf = [&](std::u16string_view fs) {
        return session.attr.serverName + u'#' + std::u16string(fs) + u'#' + rules;
    };
    std::u16string backups = nameOf(spec.fileSpec.fs.view());
    if (backups.size() > longest) backups = nameOf(shortDigest(backups));  // the service reads its parts
    journal->owner = {std::move(backups), session.attr.names.node()};
    journal->rules = rules;
    journal->generation = journal->connection->generation();
    // Before the first request of the run begins: what they leave there doesn't count yet.
    if (FileSpaceRecord atServer; fsQueryByName(session, fmGetRealFsName(spec.fileSpec), atServer).ok())
        journal->atServer = stateOf(atServer, session);
    Rc rc = JnlNotify(*journal->connection, journal->owner,
                      {.event = JnlEventCode::startingInitialBackup,
                       .name = journal->folder,
                       .objectTime = journal->atServer});
    // The answer also says that the mark is taken.
    if (rc.ok())
        rc = jnlContact(*journal->connection, journal->owner, journal->folder, spec.fullFs, journal->state);
    ZAR_TRACE(TR_JOURNAL, "JournalStep: '%s', rc=%d, %s\n", journal->folder, rc,
              jnlEventName(journal->state));
    if (rc.failed())
        spec.extras.get<JournalPart>().isAsked = spec.journaled && !spec.absolute;
    else {
        const bool isWatched = journal->state != JnlEventCode::FSNotJournaled;
        const std::lock_guard lock(mutex_);
        connections_.push_back(journal->connection);
        spec.extras.get<JournalPart>() = {std::move(journal), isWatched && spec.journaled && !spec.absolute};
    }
    return {};
}

bool JournalStep::walks(baProducerCtx& ctx, baSpec& spec, Rc& result) {
    const auto* const part = spec.extras.find<JournalPart>();
    if (!part || spec.extras.find<EarlierState>()) return false;
    const auto walksAll = [&](MessageNumber why) {
        (void)tellText(*ctx.tasklet, nlMsgTextW(why, folderForPeople(spec)), &spec.fileSpec,
                       StatusChange::To::same);
        return false;
    };
    JournaledRequest* const journal = part->request.get();
    if (!journal) return part->isAsked && walksAll(24643);
    journal->hasNewRules = rulesChangedSince(journal->rules, spec.fileSpec, *ctx.session);
    if (!part->isAsked)
        return spec.absolute && journal->state == JnlEventCode::journalValid && walksAll(7559);
    if (journal->state == JnlEventCode::journalInvalidActive) return walksAll(7562);
    if (journal->hasNewRules) return walksAll(7561);

    std::vector<JnlChange> changes;
    std::int64_t lastBackup = 0;
    const auto aborted = [&] {
        return ctx.tasklet->ccMsgTimer({.kind = Transfer::Kind::time}).ok() ? rc::success : rc::abortedByUser;
    };
    if (journal->state != JnlEventCode::journalValid) return walksAll(7561);
    const std::uint64_t asked = FoldersRead::now();
    if (const Rc rc = jnlQuery(*journal->connection, journal->owner, journal->folder, true, changes,
                               lastBackup, aborted);
        rc.failed())
        return rc == rc::pipeTimedOut ? walksAll(24643) : walksAll(7561);
    if (lastBackup == 0 || journal->atServer != lastBackup) return walksAll(7563);
    // The folder itself is always looked at: then a run has something to tell.
    if (changes.empty() || changes.front().name != journal->folder)
        changes.insert(changes.begin(), {JnlEventCode::backupFileorDir, journal->folder, false, 0});
    if (changes.front().isDirectory) return walksAll(7561);
    (void)tellText(*ctx.tasklet, nlMsgTextW(7560, folderForPeople(spec), changes.size()), &spec.fileSpec,
                   StatusChange::To::journalBackup);
    for (std::size_t i = 0; i < changes.size(); ++i)
        (void)ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::journaled, {});
    spec.requestDone = true;
    std::set<std::pair<std::u16string, bool>> told;
    const auto isNew = [&](const JnlChange& change) {
        return told.emplace(change.name, change.isDirectory).second;
    };
    for (const JnlChange& change : changes) (void)isNew(change);
    const auto askAgain = [&] {
        std::vector<JnlChange> now;
        if (jnlQuery(*journal->connection, journal->owner, journal->folder, true, now, lastBackup, aborted)
                .failed())
            now.clear();
        std::erase_if(now, [&](const JnlChange& change) { return !isNew(change); });
        return objectsOf(now, *journal);
    };
    result = baIncrementalOf(ctx, spec, objectsOf(changes, *journal), {asked, askAgain});
    return true;
}

// Everything was looked at. What could not be backed up is for the next time.
void JournalStep::noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) {
    JournaledRequest* const journal = journalOf(funcSpec.request);
    if (!journal || !funcSpec.workDone || journal->hasNewRules ||
        funcSpec.request.extras.find<EarlierState>())
        return;
    FileSpaceRecord atServer;
    if (fsQueryByName(*ctx.session, fmGetRealFsName(funcSpec.request.fileSpec), atServer).failed()) return;
    const std::lock_guard lock(journal->mutex);
    if (funcSpec.failCount > journal->failures) return;  // nobody knows what else failed
    for (const std::u16string& path : journal->left)
        if (JnlNotify(*journal->connection, journal->owner,
                      {.event = JnlEventCode::addJournalEntry, .name = path})
                .failed())
            return;
    // A service that was started anew knows nothing of this backup's beginning.
    if (journal->connection->generation() != journal->generation) return;
    (void)JnlNotify(*journal->connection, journal->owner,
                    {.event = JnlEventCode::successfulFilespaceIncr,
                     .name = journal->folder,
                     .objectTime = lastUseOf(atServer)});
    (void)journal->connection->jnlPing();  // the next backup may begin at once, and relies on this one
}

void JournalStep::keepAlive() {
    std::vector<std::shared_ptr<JnlConnection>> open;
    {
        const std::lock_guard lock(mutex_);
        std::erase_if(connections_, [](const auto& connection) { return connection.expired(); });
        for (const auto& connection : connections_)
            if (auto one = connection.lock()) open.push_back(std::move(one));
    }
    for (const auto& connection : open) connection->jnlShortPing();
}

void JournalStep::serverLoses(SessionObject& session) {
    const std::unique_ptr<JnlConnection> connection = JnlConnection::jnlSignon();
    if (!connection) return;
    (void)JnlNotify(*connection, {session.attr.serverName, session.attr.names.node()},
                    {.event = JnlEventCode::resetJournal, .name = {}});
    (void)connection->jnlPing();  // before anything is lost
}

void JournalStep::losesObjects(SessionObject& session, LostObjects& objects) {
    const std::unique_ptr<JnlConnection> connection = JnlConnection::jnlSignon();
    if (!connection) return;
    std::map<std::u16string, std::int64_t>& before = objects.notes.get<DeletionDates>().before;
    const JnlOwner owner{session.attr.serverName, session.attr.names.node()};
    std::u16string last, folder;
    bool isTold = true;
    objects.forEach([&](const fileSpec_t& object, bool isActive) {
        if (!isTold) return;
        const std::u16string fileSpace = fmGetRealFsName(object).str(), inside = fmGetRealPathName(object);
        if (FileSpaceRecord atServer; !before.contains(fileSpace)) {
            isTold = fsQueryByName(session, fileSpace, atServer).ok();
            before[fileSpace] = timeOf(atServer.deletionDate);
        }
        if (!isActive) return;
        if (std::exchange(last, inside) != inside) folder = commonPathOf(inside + u'\\');
        while (folder.ends_with(u'\\')) folder.pop_back();
        isTold = isTold && !folder.empty() &&
                 JnlNotify(*connection, owner,
                           {.event = JnlEventCode::addJournalEntry, .name = folder + object.ll.str()})
                     .ok();
    });
    if (!isTold) {
        before.clear();
        return serverLoses(session);
    }
    (void)connection->jnlPing();  // before anything is lost
}

void JournalStep::hasLostObjects(SessionObject& session, LostObjects& objects) {
    const auto* const dates = objects.notes.find<DeletionDates>();
    if (!dates) return;
    for (const auto& [fileSpace, before] : dates->before) {
        FileSpaceRecord atServer;
        if (fsQueryByName(session, fileSpace, atServer).failed()) continue;
        const std::int64_t after = timeOf(atServer.deletionDate);
        if (after != before) OwnDeletions().add(placeOf(session, atServer.fsName), before, after);
    }
}

void JournalStep::leftOut(const funcSpecInfo& funcSpec, const fileSpec_t& fileSpec, Rc why) {
    if (JournaledRequest* const journal = journalOf(funcSpec.request)) journal->leave(fileSpec, why);
}

}  // namespace zar
