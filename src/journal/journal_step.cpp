#include "journal/journal_step.h"

#include <chrono>
#include <mutex>
#include <set>

#include "backup/object_news.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/changed_objects.h"
#include "backup/walk/earlier_backups.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filespace/attribute_updates.h"
#include "filespace/server_corr_table.h"
#include "journal/operations.h"
#include "object/file_names.h"
#include "platform/changes/changed_paths.h"
#include "platform/names/path_map.h"
#include "session/session.h"
#include "session/session_functions.h"

namespace zar {
namespace {

// The journal's part in one request. Its transactions end on several threads.
struct JournaledRequest {
    std::unique_ptr<JnlConnection> connection;
    std::uint32_t generation = 0;  // of the connection, when the service took the mark
    JnlOwner owner;
    std::u16string rules;  // by which the request was to be compared
    bool hasNewRules = false;
    std::u16string folder;  // as the service knows it
    std::u16string hl;      // and as the request does
    JnlEventCode state{};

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

// The server has what the last journaled backup left there. Otherwise somebody else has backed up to this
// file space, perhaps by other rules, versions were deleted, or an older catalogue was put in place.
bool serverIsAsLeft(const baSpec& spec, std::int64_t lastBackup) {
    const ServerCorrEntryPtr atServer =
        spec.srvCorrTable ? spec.srvCorrTable->ctFindCorrItem(spec.fileSpec.fsID) : nullptr;
    return atServer && lastBackup != 0 && lastUseOf(*atServer) == lastBackup &&
           timeOf(atServer->deletionDate) < lastBackup;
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

}  // namespace

void JournalStep::join(BackupKinds& backups, RestoreKinds&) {
    backups.steps.push_back(this);
    backups.followers.push_back(this);
}

Rc JournalStep::queued(baSpec& spec, SessionObject& session) {
    if (spec.opType != RequestType::incremental) return {};
    if (!coversFolder(spec)) return serverLoses(session), Rc();  // it may expire by other rules
    if (!sessTestFuncMap(session, ServerFunction::version7_1) || session.attr.mode == SessionMode::failover)
        return {};
    auto journal = std::make_shared<JournaledRequest>();
    journal->connection = JnlConnection::jnlSignon(patience());
    if (!journal->connection) return {};
    std::u16string path = fmGetRealPathName(spec.fileSpec);
    while (path.ends_with(u'\\')) path.pop_back();
    journal->folder = commonPathOf(path + u'\\');
    while (journal->folder.ends_with(u'\\')) journal->folder.pop_back();
    journal->hl = spec.fileSpec.hl == u"\\" ? std::u16string() : spec.fileSpec.hl.str();
    const std::u16string rules = rulesDigest(*session.options(), session);
    if (journal->folder.empty() || rules.empty()) return {};
    constexpr std::size_t longest = 255;  // that travels
    std::u16string backups = session.attr.serverName + u'#' + spec.fileSpec.fs.str() + u'#' + rules;
    if (backups.size() > longest) backups = shortDigest(backups);
    journal->owner = {std::move(backups), session.attr.names.node()};
    journal->rules = rules;
    journal->generation = journal->connection->generation();
    Rc rc = JnlNotify(*journal->connection, journal->owner,
                      {.event = JnlEventCode::startingInitialBackup, .name = journal->folder});
    // The answer also says that the mark is taken.
    if (rc.ok())
        rc = jnlContact(*journal->connection, journal->owner, journal->folder, spec.fullFs, journal->state);
    ZAR_TRACE(TR_JOURNAL, "JournalStep: '%s', rc=%d, %s\n", journal->folder, rc,
              jnlEventName(journal->state));
    if (rc.failed())
        spec.extras.get<JournalPart>().isAsked = spec.journaled && !spec.absolute;
    else if (journal->state != JnlEventCode::FSNotJournaled)
        spec.extras.get<JournalPart>() = {std::move(journal), spec.journaled && !spec.absolute};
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
    journal->hasNewRules = rulesChangedSince(journal->rules, *ctx.session);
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
    if (const Rc rc = jnlQuery(*journal->connection, journal->owner, journal->folder, true, changes,
                               lastBackup, aborted);
        rc.failed())
        return rc == rc::pipeTimedOut ? walksAll(24643) : walksAll(7561);
    if (!serverIsAsLeft(spec, lastBackup)) return walksAll(7563);
    // The folder itself is always looked at: then a run has something to tell.
    if (changes.empty() || changes.front().name != journal->folder)
        changes.insert(changes.begin(), {JnlEventCode::backupFileorDir, journal->folder, false, 0});
    if (changes.front().isDirectory) return walksAll(7561);
    (void)tellText(*ctx.tasklet, nlMsgTextW(7560, folderForPeople(spec), changes.size()), &spec.fileSpec,
                   StatusChange::To::journalBackup);
    for (std::size_t i = 0; i < changes.size(); ++i)
        (void)ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::journaled, {});
    spec.requestDone = true;
    result = baIncrementalOf(ctx, spec, objectsOf(changes, *journal));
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

void JournalStep::serverLoses(SessionObject& session) {
    const std::unique_ptr<JnlConnection> connection = JnlConnection::jnlSignon();
    if (!connection) return;
    (void)JnlNotify(*connection, {session.attr.serverName, session.attr.names.node()},
                    {.event = JnlEventCode::resetJournal, .name = {}});
    (void)connection->jnlPing();  // before anything is lost
}

void JournalStep::leftOut(const funcSpecInfo& funcSpec, const fileSpec_t& fileSpec, Rc why) {
    if (JournaledRequest* const journal = journalOf(funcSpec.request)) journal->leave(fileSpec, why);
}

}  // namespace zar
