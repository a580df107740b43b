// Archives: versions that nothing replaces, each with a description and a last day of its own.
#include <algorithm>
#include <map>
#include <optional>
#include <tuple>
#include <vector>

#include "base/codes.h"
#include "session/session.h"
#include "storage/catalogue/deleted_names.h"
#include "storage/catalogue/long_texts.h"
#include "storage/catalogue/object_query.h"
#include "storage/catalogue/read_rights.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/inserted_versions.h"
#include "storage/verbs/verb_families.h"
#include "wire/archive_verbs.h"
#include "wire/backup_verbs.h"

namespace zar {
namespace {

// --- Questions ---

struct StoredArchive {
    std::vector<std::uint8_t> description;
    // Empty means that the archive stays for ever.
    std::optional<Seconds> lastDay;
    // waitsForEvent is set as long as the row has a value in daysAfterEvent; the event signal sets
    // that to NULL.
    bool waitsForEvent = false, held = false;
};

// A missing row gives notFound, a failed query its own failure. Callers rely on the difference:
// sendArchives passes over an archive that is gone but stops at other failures.
Rc readArchive(ObjectCatalogue& catalogue, std::uint64_t id, StoredArchive& archive) {
    SqlRows rows = catalogue.sql().query(
        "SELECT description, lastDay, daysAfterEvent, held FROM archives WHERE version = ?", id);
    if (!rows.next()) return rows.result().failed() ? rows.result() : rc::notFound;
    // Copied because the archive is used after the query that owns the row has ended.
    archive.description = copied(rows.bytes(0));
    archive.lastDay = rows.isNull(1) ? std::nullopt : std::optional(rows.number(1));
    archive.waitsForEvent = !rows.isNull(2);
    archive.held = rows.number(3) != 0;
    return {};
}

// What a question says of dates; a bound of 0 is none.
class DateBounds {
public:
    // Both bounds belong to the range, and each can be left open on its own.
    DateBounds(const dsDate& from, const dsDate& to) : from_(secondsOf(from)), to_(secondsOf(to)) {}
    // An archive without a last day stays for ever.
    bool hold(std::optional<Seconds> date) const {
        // With bounds 100 and 200, the dates 100 and 200 pass and 99 doesn't. A missing date
        // counts as later than every other: it passes any lower bound, but fails as soon as there
        // is an upper one.
        return (!date || *date >= from_) && (to_ == 0 || (date && *date <= to_));
    }

private:
    const Seconds from_, to_;
};

// One body fills both forms of the answer; the fields on retention go only into the form that has
// them.
template <class Answer>
Answer answerFor(const StoredVersion& version, const StoredArchive& archive) {
    Answer answer;
    answer.fsID = version.name.fileSpace;
    answer.objType = version.name.type;
    setTexts(answer, version);
    answer.copyGroup = version.copyGroup;
    answer.mgmtClass = version.mgmtClass;
    answer.versId = version.id;
    answer.mediaClass = mediaClass::fixed;
    answer.insDate = verbDate(version.inserted);
    // While the event is awaited, a stored last day is just the least time, which the event may
    // extend. The client is therefore told that the archive never expires.
    answer.expDate = archive.lastDay && !archive.waitsForEvent ? verbDate(*archive.lastDay) : neverDate;
    // Only this view is shortened; the description in the archive keeps its length.
    ByteView description = archive.description;
    cutLongTexts({&description});
    answer.descr.setWire(description);
    if constexpr (requires { answer.objHeld; }) {
        answer.retentionInitiated = archive.waitsForEvent ? retention::waitsForEvent : retention::runs;
        answer.objHeld = archive.held;
    }
    return answer;
}

// The longer form goes only to a session for which enhancedRestoreOrder is announced; others get
// the form without the hold and the retention state.
Rc sendArchive(ClientSession& session, const StoredVersion& version, const StoredArchive& archive) {
    return session.announces(ServerFunction::enhancedRestoreOrder)
               ? send(session.line, answerFor<verb::ArchQryRespEnhanced2>(version, archive))
               : send(session.line, answerFor<verb::ArchQryResp>(version, archive));
}

// The reason that ends the question. A failure is one of the connection.
Rc sendArchives(ClientSession& session, const verb::ArchQry& question, std::uint16_t& reason) {
    // Two kinds of failure are kept apart: trouble with the catalogue or the search goes into
    // `reason` and the function returns success, while a failed send is returned at once and
    // leaves `reason` without meaning.
    CataloguePool::Lease catalogue;
    ReadRights rights;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = rights.find(session.asker(), *catalogue, question.node);
    // A file space that the asker may not see is treated like one that doesn't exist, so the
    // answer doesn't reveal it.
    if (rc.ok() && question.fsID != 0 && !rights.seesFileSpace(question.fsID)) rc = rc::notFound;

    ObjectFilter filter;
    filter.repository = Repository::archive;
    filter.fileSpace = question.fsID;
    filter.type = question.objType;
    filter.hl = question.hl.wire();
    filter.ll = question.ll.wire();
    filter.owner = question.owner.wire();
    // The description leads to few objects where the path leads to many.
    const NamePattern description(question.descr.wire()), path(filter.hl);
    // This only narrows the query. The loop still compares the description of each archive, which
    // covers patterns and the case where the path was the better lead.
    if (description.isExact() && !path.isExact()) filter.description = question.descr.wire();
    // The query needs a file space or an exact description to start from. A question with neither
    // ends with noMatch instead of going through everything.
    if (rc == rc::notFound || (rc.ok() && filter.fileSpace == 0 && filter.description.empty())) {
        reason = abortReason::noMatch;
        return {};
    }

    const DateBounds inserted(question.insDateLowerBound, question.insDateUpperBound);
    const DateBounds expires(question.expDateLowerBound, question.expDateUpperBound);
    // Stands until the first answer has been sent, which sets it to 0.
    reason = abortReason::noMatch;
    if (rc.ok()) {
        ObjectQuery query(*catalogue, filter);
        StoredVersion version;
        StoredArchive archive;
        while (rc.ok() && query.next(version)) {
            // These two tests need nothing beyond the version, so they come before readArchive,
            // which costs a query for each object.
            if (!inserted.hold(version.inserted) || !rights.sees(version.name)) continue;
            rc = readArchive(*catalogue, version.id, archive);
            if (rc == rc::notFound) {  // gone meanwhile
                // The loop runs only while rc is good, so notFound has to be cleared before going
                // on.
                rc = {};
                continue;
            }
            if (rc.failed()) break;
            // An empty description in the question sets no condition. It is tested apart from the
            // pattern.
            if (!question.descr.empty() && !description.matches(archive.description)) continue;
            // An archive that waits for its event counts as having no last day, even if a least
            // time is stored. Any upper bound on expiry thus leaves it out.
            if (!expires.hold(archive.waitsForEvent ? std::nullopt : archive.lastDay)) continue;
            if (const Rc sent = sendArchive(session, version, archive); sent.failed()) return sent;
            reason = 0;
        }
        if (rc.ok()) rc = query.result();
    }
    // A failure replaces the 0 of answers already sent, so the client learns that the list is not
    // complete.
    if (rc.failed()) reason = abortReason::of(rc);
    return {};
}

// The question is ended only if the connection still works; otherwise its failure goes up to the
// caller.
Rc archives(ClientSession& session, const verb::ArchQry& question) {
    std::uint16_t reason = 0;
    const Rc rc = sendArchives(session, question, reason);
    return rc.ok() ? session.endQuestion(reason) : rc;
}

// One answer for each description, file space and owner of what the session may see, with the date of the
// first object.
Rc descriptions(ClientSession& session, const verb::ArchDescQry& question) {
    CataloguePool::Lease catalogue;
    ReadRights rights;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = rights.find(session.asker(), *catalogue, question.node);
    if (rc.failed()) return session.endQuestion(abortReason::ofSearch(rc));

    const NamePattern wanted(question.descr.wire()), owner(question.owner.wire());
    const DateBounds inserted(question.insDateLowerBound, question.insDateUpperBound);
    using Key = std::tuple<std::vector<std::uint8_t>, std::uint32_t, std::vector<std::uint8_t>>;
    // The order of the key is the order of the answers: by description, then file space, then
    // owner.
    std::map<Key, Seconds> first;
    {
        // Nothing of the catalogue is held while the client takes the answers.
        SqlRows rows = catalogue->sql().query(
            "SELECT a.description, d.fileSpace, v.owner, v.inserted, v.type, d.path, v.wholeName "
            "FROM fileSpaces f CROSS JOIN directories d ON d.fileSpace = f.id AND d.repository = ? "
            "CROSS JOIN versions v ON v.directory = d.id JOIN archives a ON a.version = v.id "
            "WHERE f.node = ?",
            Repository::archive, rights.node());
        while (rows.next()) {
            const ByteView description = rows.bytes(0), itsOwner = rows.bytes(2);
            if (!question.descr.empty() && !wanted.matches(description)) continue;
            if (!question.owner.empty() && !owner.matchesAll() && !owner.matches(itsOwner)) continue;
            // Rights are tested for each object, not for each description: a description shows up
            // only if the session may see at least one object that has it.
            if (!rights.sees({rows.number<std::uint32_t>(1), rows.number<ObjType>(4), rows.bytes(5),
                              rows.bytes(6), Repository::archive}))
                continue;
            const Seconds date = rows.number(3);
            // try_emplace leaves an entry that is already there untouched and returns it, so the
            // first object of a key creates the entry and later ones can only lower its date.
            const auto known =
                first
                    .try_emplace({copied(description), rows.number<std::uint32_t>(1), copied(itsOwner)}, date)
                    .first;
            // Objects dated 300, 200 and 250 under one key leave the date 200.
            known->second = std::min(known->second, date);
        }
        rc = rows.result();
    }
    bool found = false;
    StoredFileSpace fileSpace;
    for (const auto& [key, date] : first) {
        const std::uint32_t itsFileSpace = std::get<1>(key);
        ByteView description = std::get<0>(key), itsOwner = std::get<2>(key);
        cutLongTexts({&description, &itsOwner});
        // The file space last found is kept, so neighbouring keys of the same one cost a single
        // lookup.
        if (rc.ok() && fileSpace.id != itsFileSpace) rc = catalogue->findFileSpace(itsFileSpace, fileSpace);
        // Also catches a failure of the query above: then no answer goes out, just the reason.
        if (rc.failed()) break;
        // The bounds apply to the earliest date, so they can be tested only once all rows are
        // merged. With objects from 100 and 300 and a lower bound of 200, the description is not
        // listed, although one object lies within the bounds.
        if (!inserted.hold(date)) continue;
        verb::ArchDescQryResp answer;
        answer.descr.setWire(description);
        answer.fsName.setWire(fileSpace.name);
        answer.fsId = fileSpace.id;
        answer.owner.setWire(itsOwner);
        answer.insDate = verbDate(date);
        answer.codePage = fileSpace.codePage;
        if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
        found = true;
    }
    return session.endQuestion(rc.failed() ? abortReason::of(rc) : found ? 0 : abortReason::noMatch);
}

// --- Inserts ---

std::optional<Seconds> after(Seconds from, std::uint16_t days) {
    // noLimit must be caught before the sum, or it would count as a number of days. Otherwise 30
    // days give `from` plus 30 times `day`.
    return days == noLimit ? std::nullopt : std::optional(from + days * day);
}

// An archive takes its last day along: later settings of its class don't touch it. One of a
// class that says nothing of archives stays for ever.
ArchiveFacts factsOf(const ChangeRun& run, std::uint32_t mgmtClass, ByteView description) {
    // Starts with no last day and no days after an event, which is what an unknown class, or one
    // without rules for archives, leaves in place.
    ArchiveFacts facts{.description = description, .lastDay = {}, .daysAfterEvent = {}};
    const MgmtClass* const found = psqGetMCByNumber(&run.context.settings.policy, mgmtClass);
    if (!found || !found->archive) return facts;
    const CopyGroup& rules = *found->archive;
    // With an event, the last day holds only the least time, and the real retention is kept as
    // days for the signal to add. With a minimum of 10 and a retention of 30, an event on day 5
    // gives day 35; with a retention of 3 it gives day 10, as 8 would be too early.
    if (rules.retentionInit == retentionFromEvent) {
        facts.lastDay = after(run.now, rules.retentionMinimum);
        facts.daysAfterEvent = rules.retainVersion;
    } else {
        facts.lastDay = after(run.now, rules.retainVersion);
    }
    return facts;
}

// takeVersion has to come first: it fills in the management class from which factsOf reads the
// rules.
std::uint16_t archIns(ChangeRun& run, const auto& verb) {
    NewVersion version;
    if (const std::uint16_t refused = takeVersion(run, verb, Repository::archive, version)) return refused;
    version.archive = factsOf(run, version.mgmtClass, verb.descr.wire());
    std::uint64_t id = 0;
    return abortReason::of(run.objects.insert(version, id));
}

// --- Changes to one archive of the session's node ---

std::uint16_t findOwn(ChangeRun& run, std::uint64_t id, StoredArchive& archive) {
    // Ownership is checked before the row is read, so each change that names an archive by its
    // number is limited to archives of the session's node.
    Rc rc = run.objects.checkOwned(id, run.context.node, Repository::archive);
    if (rc.ok()) rc = readArchive(run.catalogue, id, archive);
    return abortReason::ofSearch(rc);
}

std::uint16_t archDel(ChangeRun& run, const verb::ArchDel& verb) {
    if (!run.context.settings.archiveDelete) return abortReason::notServed;
    StoredArchive archive;
    if (const std::uint16_t refused = findOwn(run, verb.versId, archive)) return refused;
    // A hold blocks deletion whatever the last day says; the release signal lifts it.
    if (archive.held) return abortReason::held;
    run.objects.tellRemovals();
    // note() gets only the number of the version, so it must run while the version is still there
    // to be looked up.
    Rc rc = DeletedNames(run.catalogue.sql()).note(verb.versId, secondsNow());
    if (rc.ok()) rc = run.objects.removeArchived(verb.versId);
    return abortReason::of(rc);
}

// The bits of the action vector are independent, and one verb may set several. A failed update
// doesn't stop the later ones; the failure noted decides the answer at the end.
std::uint16_t archUpd(ChangeRun& run, const verb::ArchUpd& verb) {
    StoredArchive archive;
    if (const std::uint16_t refused = findOwn(run, verb.versId, archive)) return refused;
    run.objects.tellChanged(verb.versId);
    SqlDatabase& sql = run.catalogue.sql();
    const std::uint16_t what = verb.actionVector;
    FirstFailure failure;
    if (what & archiveUpdate::owner)
        failure.note(sql.run("UPDATE versions SET owner = ? WHERE id = ?", verb.owner.wire(), verb.versId));
    if (what & archiveUpdate::attributes)
        failure.note(sql.run("UPDATE versions SET info = packed(?) WHERE id = ?", verb.objInfo, verb.versId));
    if (what & archiveUpdate::description)
        failure.note(
            sql.run("UPDATE archives SET description = ? WHERE version = ?", verb.descr.wire(), verb.versId));
    // The new last day is counted from now, not from the insert. A stored day 100 stays if the
    // class now gives 80, moves if it gives 120 and is removed if there is no limit. An archive
    // without a last day keeps none, and one that waits for its event goes on waiting.
    if (what & archiveUpdate::renew) {
        Rc rc;
        const auto mgmtClass = sql.value(rc, "SELECT mgmtClass FROM versions WHERE id = ?", verb.versId);
        failure.note(rc);
        // Only the last day is used here, so the description is left empty.
        const ArchiveFacts now = factsOf(run, static_cast<std::uint32_t>(mgmtClass.value_or(0)), {});
        // Never earlier than it was.
        if (archive.lastDay && (!now.lastDay || *now.lastDay > *archive.lastDay))
            failure.note(
                sql.run("UPDATE archives SET lastDay = ?, dated = (SELECT value FROM facts WHERE name = "
                        "'nextVersion') WHERE version = ?",
                        now.lastDay, verb.versId));
    }
    return abortReason::of(failure.result());
}

// Both ends are checked: the file space that the archive moves to and the archive itself must
// belong to the node.
std::uint16_t archRename(ChangeRun& run, const verb::ArchRename& verb) {
    StoredArchive archive;
    if (const std::uint16_t refused = run.own(verb.fsID)) return refused;
    if (const std::uint16_t refused = findOwn(run, verb.versId, archive)) return refused;
    return abortReason::of(run.objects.moveArchived(
        verb.versId, {verb.fsID, verb.objType, verb.newhl.wire(), verb.newll.wire(), Repository::archive}));
}

// What the signal changes in the row. Days begin to count with the event, and none ends before
// the least time.
const char* changeOf(RetentionSignal signal) {
    // Each statement takes ?1 as the version and ?2 as the present time. Hold and release have no
    // use for the time, but objectSignal binds two values to whichever statement it gets, so they
    // mention it as `AND ?2`, which is true for any time but 0.
    switch (signal) {
        // Setting daysAfterEvent to NULL ends the waiting, and the WHERE clause then makes a
        // second event change nothing. If lastDay is NULL, max() in SQLite gives NULL too, so an
        // archive with an unlimited least time stays for ever.
        case RetentionSignal::event:
            return "UPDATE archives SET lastDay = CASE WHEN daysAfterEvent = 65535 THEN NULL ELSE "
                   "max(lastDay, ?2 + daysAfterEvent * 86400) END, daysAfterEvent = NULL, "
                   "dated = (SELECT value FROM facts WHERE name = 'nextVersion') "
                   "WHERE version = ?1 AND daysAfterEvent IS NOT NULL";
        case RetentionSignal::hold:
            return "UPDATE archives SET held = 1 WHERE version = ?1 AND ?2";
        case RetentionSignal::release:
            return "UPDATE archives SET held = 0 WHERE version = ?1 AND ?2";
        default:
            // Tells objectSignal to refuse a signal type that has no case here; the type comes
            // straight from the verb.
            return nullptr;
    }
}

// The signal type is checked before any archive is touched. The list is then worked through in
// order and stops at the first refusal; nothing is undone here for the archives before it.
std::uint16_t objectSignal(ChangeRun& run, const verb::ObjectSignal& verb) {
    const char* const change = changeOf(static_cast<RetentionSignal>(verb.signalType));
    if (!change) return abortReason::notServed;
    for (std::size_t i = 0; i < verb.versIdList.size(); ++i) {
        const std::uint64_t id = verb.versIdList[i];
        StoredArchive archive;
        if (const std::uint16_t refused = findOwn(run, id, archive)) return refused;
        run.objects.tellChanged(id);
        if (const Rc rc = run.catalogue.sql().run(change, id, run.now); rc.failed())
            return abortReason::of(rc);
    }
    return 0;
}

constexpr AnswerRow answers[] = {
    answerBy<archives>(When::inTransaction),
    answerBy<descriptions>(When::inTransaction),
};
// Both insert forms share one template, since their fields differ only in ways that takeVersion
// and archIns take from the verb type.
constexpr ChangeRow changes[] = {
    {verb::ArchIns::code, Data::follows, changeBy<archIns<verb::ArchIns>>},
    {verb::ArchInsNorm::code, Data::follows, changeBy<archIns<verb::ArchInsNorm>>},
    {verb::ArchDel::code, Data::goes, changeBy<archDel>},
    {verb::ArchUpd::code, Data::none, changeBy<archUpd>},
    {verb::ArchRename::code, Data::none, changeBy<archRename>},
    {verb::ObjectSignal::code, Data::none, changeBy<objectSignal>},
};

}  // namespace

extern const VerbFamily archiveVerbs{answers, changes};

}  // namespace zar
