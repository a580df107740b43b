// Questions for the versions of backed-up objects.
#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "base/codes.h"
#include "session/session.h"
#include "storage/catalogue/deleted_names.h"
#include "storage/catalogue/long_texts.h"
#include "storage/catalogue/object_query.h"
#include "storage/catalogue/read_rights.h"
#include "storage/catalogue/restore_moments.h"
#include "storage/catalogue/sqlite.h"
#include "storage/catalogue/stored_runs.h"
#include "storage/catalogue/thinned_versions.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/retrieval.h"
#include "storage/verbs/verb_families.h"
#include "verbs/deleted_names.h"
#include "verbs/network_attributes.h"
#include "verbs/run_history.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// Where the data lies: read in this order, containers are read from front to back. Directories
// come before all others.
void setOrder(std::array<std::uint32_t, 5>& order, const StoredVersion& version) {
    // Directories and versions without data keep the order that the answer was made with.
    if (version.name.type == ObjType::directory || version.stream.length == 0) return;
    const StoredStream& stream = version.stream;
    // The 64-bit start is split into its high and low half, so comparing the five numbers from
    // left to right sorts by container and then by start. Container 7 with start 0x100000005 gives
    // {0, 0, 7, 1, 5}.
    order = {0, 0, stream.container, static_cast<std::uint32_t>(stream.start >> 32),
             static_cast<std::uint32_t>(stream.start)};
}
void setOrder(std::uint64_t& order, const StoredVersion& version) {
    if (version.name.type == ObjType::directory || version.stream.length == 0) return;
    constexpr std::uint64_t most = 0xFFFFFFFF;
    // Only 32 bits are left for the start, so larger ones are held at the greatest value. Without
    // that their high bits would run into the container number. Container 2 with start 16 gives
    // 0x200000010.
    order = std::uint64_t{version.stream.container} << 32 | std::min(version.stream.start, most);
}

// A client compares what it has with these, and sends an object again that differs. So it does
// with one whose data is damaged here: it looks as if it had been shared otherwise.
ByteView infoOfDamaged(ByteView info, std::vector<std::uint8_t>& room) {
    attrib_t attrib;
    // Attributes that can't be read are handed on as they are. In the other case the result is a
    // view of room, which has to stay unchanged until the answer is sent.
    if (NetToAttrib(info, attrib).failed()) return info;
    // Flipping one bit makes the value differ whatever it was: 0x1234 becomes 0x1235, and 0x1235
    // becomes 0x1234.
    attrib.dep.shareCRC ^= 1;
    AttribToNet(attrib, room);
    return room;
}

void fill(auto& answer, const StoredVersion& version) {
    setTexts(answer, version);
    answer.copyGroup = version.copyGroup;
    answer.mgmtClass = version.mgmtClass;
    answer.insDate = verbDate(version.inserted);
    // One function serves several kinds of answer: which of them have the fields below is settled
    // when the template is compiled, and setOrder is chosen by the type of the answer's
    // restoreOrder.
    if constexpr (requires { answer.versId; }) {
        answer.fsID = version.name.fileSpace;
        answer.objType = version.name.type;
        answer.versId = version.id;
        answer.mediaClass = mediaClass::fixed;
        answer.objState = version.active() ? ObjState::active : ObjState::inactive;
        answer.expDate = verbDate(version.ended);
        setOrder(answer.restoreOrder, version);
    }
}

void addGroups(const StoredVersion& version, std::span<const Membership> memberships,
               verb::BackQryRespEnhanced3& answer, std::vector<GroupMember>& members) {
    // For a leader that is itself a member of another group, the type set here is replaced below
    // by that of its first membership.
    if (version.flags & StoredVersion::isLeader) {
        answer.isGroupLeader = 1;
        answer.groupType = version.leadsType();
    }
    // The caller lends the same vector for each version, so what the last one left has to go
    // first.
    members.clear();
    constexpr std::size_t most = 5000;  // that a field of a verb holds
    // With 6000 memberships the first 5000 are told; with 3, all of them.
    for (const Membership& membership : memberships.first(std::min(memberships.size(), most)))
        members.push_back({membership.type, membership.leader});
    if (members.empty()) return;
    // The single fields repeat the first membership, and groupInfo holds the whole list. For a
    // delta addBase then takes groupObjId as the id of its base, so this has to be set before.
    answer.groupType = members.front().groupType;
    answer.groupObjId = members.front().objectId;
    answer.groupInfo = GroupMembers(members);
}

// What a restore needs in front of differences.
Rc addBase(ObjectCatalogue& catalogue, auto& answer, std::vector<std::uint8_t>& info) {
    SqlRows row = catalogue.sql().query("SELECT * FROM objects WHERE id = ?", answer.groupObjId);
    // No row is not a failure in itself: result() tells a missing base, which leaves the base
    // fields unset, from a query that went wrong.
    if (!row.next()) return row.result();
    StoredVersion base = readVersion(row);
    cutLongTexts(base);
    setOrder(answer.baseRestoreOrder, base);
    // The bytes are copied into the caller's buffer, because the row they were read from ends with
    // this function.
    info = copied(base.info);
    answer.baseObjInfo = info;
    return {};
}

template <class Answer>
Rc answerObjects(ClientSession& session, const TextValue& node, ObjectFilter filter) {
    // Every step below runs only while rc is good, so the first failure is the one that is
    // answered. The lease comes first, as the rights, the moment and the query all use its
    // connection.
    CataloguePool::Lease catalogue;
    ReadRights rights;
    Rc rc = session.store.catalogues.borrow(catalogue);
    // The rights, the restore moment and the first row are read under it. It is optional so that
    // it can be ended halfway through the function, with the query still going on.
    std::optional<SqlMoment> moment;  // ends before the client takes its time
    if (rc.ok()) moment.emplace(catalogue->sql());
    if (rc.ok()) rc = rights.find(session.asker(), *catalogue, node);
    // 0 asks for all file spaces, which only a leader or an id can narrow down.
    const bool mayAsk =
        filter.fileSpace != 0 ? rights.seesFileSpace(filter.fileSpace) : filter.leader != 0 || filter.id != 0;
    // A file space that the asker may not see gives the same code as one that does not exist.
    if (rc.ok() && !mayAsk) rc = rc::notFound;
    // The time 0 means that no moment was asked for. Otherwise it is looked up among the moments
    // of the session's node, and the query needs what is found for its filter.
    if (rc.ok() && filter.at != 0)
        rc = RestoreMoments::find(catalogue->sql(), session.node, filter.at, filter.firstLater);
    if (rc.failed()) {
        moment.reset();
        return session.endQuestion(abortReason::ofSearch(rc));
    }

    std::size_t found = 0;
    {
        // This has to be set before the query is made: addGroups reads the memberships that the
        // query gathers along with each version.
        if constexpr (requires(Answer answer) { answer.groupInfo; }) filter.withGroups = true;
        ObjectQuery query(*catalogue, filter);
        StoredVersion version;
        std::vector<GroupMember> members;
        std::vector<std::uint8_t> info, baseInfo;
        // Only answers that were sent count towards the limit, not versions skipped for want of
        // rights. With mostGone = 3 the loop ends after the third answer without reading a fourth
        // version; 0 sets no limit.
        while ((filter.mostGone == 0 || found < filter.mostGone) && query.next(version)) {
            // The first row has been read, so the moment ends before the first send can block. In
            // later rounds this does nothing.
            moment.reset();
            if (!rights.sees(version.name)) continue;
            Answer answer;
            fill(answer, version);
            // Only an active version is changed like this: it is the one that a client compares
            // its own object with. An inactive one keeps its true attributes.
            if (version.active() && version.flags & StoredVersion::isDamaged)
                answer.objInfo = infoOfDamaged(answer.objInfo, info);
            if constexpr (requires { answer.groupInfo; }) {
                addGroups(version, query.memberships(), answer, members);
                if (version.name.type == ObjType::delta)
                    if (const Rc based = addBase(*catalogue, answer, baseInfo); based.failed())
                        return session.endQuestion(abortReason::of(based));
            }
            // A failed send is returned as it is, since a closing verb could not be sent over that
            // connection either. Failures of the catalogue are told to the client with endQuestion
            // instead.
            if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
            ++found;
        }
        // next() gives false both at the end and on a failure, and only result() tells them apart.
        // It is taken while the query still lives.
        rc = query.result();
    }
    // Needed when the loop never ran its body: without any version the moment would still be open
    // here.
    moment.reset();
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));
    return session.endQuestion(found != 0 ? 0 : abortReason::noMatch);
}

ObjectFilter filterOf(const auto& question) {
    // Serves every question with these fields. Those that only some questions have are tested at
    // compile time, and where one is missing the filter keeps its default. The filter is used only
    // while the question it was made from is still there.
    ObjectFilter filter;
    filter.fileSpace = question.fsID;
    filter.type = question.objType;
    filter.hl = question.hl.wire();
    filter.owner = question.owner.wire();
    filter.state = question.objState;
    if constexpr (requires { question.ll; }) filter.ll = question.ll.wire();
    if constexpr (requires { question.pitRestDate; }) filter.at = secondsOf(question.pitRestDate);
    if constexpr (requires { question.versId; }) filter.id = question.versId;
    if constexpr (requires { question.grpLeader; }) filter.leader = question.grpLeader;
    return filter;
}

template <class Question, class Answer>
Rc objectQuestion(ClientSession& session, const Question& question) {
    return answerObjects<Answer>(session, question.node, filterOf(question));
}

Rc backQuery(ClientSession& session, const verb::BackQry& question) {
    // Both branches ask the same and differ only in the answer. A client that has announced the
    // function gets the newer verb.
    return session.announces(ServerFunction::enhancedRestoreOrder)
               ? objectQuestion<verb::BackQry, verb::BackQryRespEnhanced2>(session, question)
               : objectQuestion<verb::BackQry, verb::BackQryResp>(session, question);
}

// What is missing of a moment in the past.
Rc answerDefunct(ClientSession& session, const verb::BackQryEnhanced3& question) {
    CataloguePool::Lease catalogue;
    ReadRights rights;
    std::vector<ThinnedVersions::File> files;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = rights.find(session.asker(), *catalogue, question.node);
    if (rc.ok() && !rights.seesFileSpace(question.fsID)) rc = rc::notFound;
    // All files are gathered before the first one is sent, so no query stays open while the client
    // reads.
    if (rc.ok()) rc = ThinnedVersions(catalogue->sql()).find(filterOf(question), files);
    if (rc.failed()) return session.endQuestion(abortReason::ofSearch(rc));
    bool found = false;
    for (const ThinnedVersions::File& file : files) {
        // The rights are asked with the whole names. Only afterwards are the local views cut for
        // the answer, and the entry in files stays as it was.
        if (!rights.sees({question.fsID, ObjType::file, file.hl, file.ll})) continue;
        ByteView hl = file.hl, ll = file.ll;
        cutLongTexts({&hl, &ll});
        verb::BackQryRespEnhanced3 answer;
        answer.fsID = question.fsID;
        answer.objType = ObjType::file;
        answer.objState = ObjState::inactive;
        answer.defunct = verb::defunctObject;
        answer.hl.setWire(hl);
        answer.ll.setWire(ll);
        if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
        // Set only after a send, so a list that the rights hide entirely ends with noMatch, just
        // like an empty one.
        found = true;
    }
    return session.endQuestion(found ? 0 : abortReason::noMatch);
}

Rc backQueryEnhanced(ClientSession& session, const verb::BackQryEnhanced3& question) {
    if (question.defunct == verb::defunctObject) return answerDefunct(session, question);
    ObjectFilter filter = filterOf(question);
    filter.mostGone = question.mostGone;
    // Groups are limited to complete ones unless the client asks for open ones too, or names a
    // single version by its id.
    filter.completeGroups = filter.id == 0 && question.avoidGroupInfo != verb::withOpenGroups;
    return answerObjects<verb::BackQryRespEnhanced3>(session, question.node, filter);
}

Rc activeQuery(ClientSession& session, const verb::BackActiveQry& question) {
    // The pattern stands for any name in both parts, so the file space, the type and the active
    // state are all that narrows the question.
    constexpr std::uint8_t all[] = {NamePattern::anyNumber};
    ObjectFilter filter;
    filter.fileSpace = question.fsID;
    filter.type = question.objType;
    filter.hl = filter.ll = all;
    filter.state = ObjState::active;
    return answerObjects<verb::BackActiveQryResp>(session, Text<VF_NODE>(), filter);
}

// --- What changed between two moments ---

class Reconciliation {
public:
    // Keeps references to the catalogue and the question, so both have to outlive it. The end is
    // looked up in the catalogue only when the client gave no number for it. A failure there stays
    // in rc_, and each() then visits nothing.
    Reconciliation(ObjectCatalogue& catalogue, const verb::PITReconQry& question)
        : catalogue_(catalogue),
          question_(question),
          from_(secondsOf(question.fromDate), question.fromNumber),
          to_(secondsOf(question.toDate), question.toNumber) {
        if (question.toNumber == 0) rc_ = to_.find(catalogue.sql());
        // It is static because the filter is used long after the constructor has returned.
        constexpr static std::uint8_t all[] = {NamePattern::anyNumber};
        filter_.fileSpace = question.fsID;
        filter_.type = question.objType;
        filter_.hl = filter_.ll = all;
        filter_.completeGroups = true;
    }

    using Take = std::function<Rc(const StoredVersion& version)>;
    // What went after the first moment, and is not there at the second one.
    Rc gone(const Take& take) {
        // Take moments 10 and 20. A version that came at 5 and ended at 15 went in between; one
        // that ended at 8 was gone before, and one that came at 25 was never seen. One that ended
        // at 30 passes this test, but isThereLater then finds its own row. The costly look into
        // the catalogue is made only for versions that pass.
        return each([&](const StoredVersion& version) {
            const bool went = !version.active() && to_.hadCome(version) && !from_.hadEnded(version);
            return !went || isThereLater(version) ? Rc() : take(version);
        });
    }
    // What is there at the second one, and has come since the first, or was found again then: what an image
    // holds in its place is another one.
    Rc changed(const Take& take) {
        // The set is read in full before the walk begins. If that fails, rc_ is set and each()
        // does not start.
        const std::set<std::uint64_t> confirmed = foundAgain();
        return each([&](const StoredVersion& version) {
            const bool isNew = !from_.hadCome(version) || confirmed.contains(version.id);
            return isNew && to_.sees(version) ? take(version) : Rc();
        });
    }
    Rc result() const { return rc_; }

private:
    // With a first number of 0 no row is read and the set stays empty. The others count only if
    // they had happened by the second moment.
    std::set<std::uint64_t> foundAgain() {
        std::set<std::uint64_t> versions;
        SqlRows rows = catalogue_.sql().query("SELECT version, number, time FROM confirmed WHERE number >= ?",
                                              question_.fromNumber);
        while (question_.fromNumber != 0 && rows.next())
            if (to_.hadHappened(rows.number<std::uint64_t>(1), rows.number(2)))
                versions.insert(rows.number<std::uint64_t>(0));
        if (rc_.ok()) rc_ = rows.result();
        return versions;
    }
    // Failures go two ways: what take returns comes back to the caller at once, while those of the
    // catalogue are kept in rc_ and read with result(). An empty return value alone therefore does
    // not mean that all versions were visited.
    Rc each(const Take& take) {
        ObjectQuery query(catalogue_, filter_);
        StoredVersion version;
        // rc_ is looked at in each round because isThereLater, called from within take, may have
        // set it.
        while (rc_.ok() && query.next(version))
            if (const Rc rc = take(version); rc.failed()) return rc;
        if (rc_.ok()) rc_ = query.result();
        return {};
    }
    // Also as a version that the rules have removed by now.
    bool isThereLater(const StoredVersion& version) {
        // Looks for any version of the same name and kind that is seen at the second moment, first
        // among those still kept and then among the thinned ones.
        const ObjectKey& name = version.name;
        bool found = false;
        {
            // SQLite keeps the order of the tables in a CROSS JOIN: the directory is found first,
            // and then only its versions are searched.
            SqlRows rows = catalogue_.sql().query(
                "SELECT v.id, v.type, v.inserted, v.ended, v.endNumber FROM directories d CROSS JOIN "
                "versions v "
                "ON v.directory = d.id WHERE d.fileSpace = ? AND d.repository = ? AND d.path = ? AND "
                "v.shortName = ? AND v.wholeName = ?",
                name.fileSpace, name.repository, name.hl, shortName(name.ll), name.ll);
            while (!found && rows.next()) {
                // Only the fields read here are filled in: they are what to_.sees needs to place
                // the version in time.
                StoredVersion other;
                other.id = rows.number<std::uint64_t>(0);
                other.inserted = rows.number(2);
                other.ended = rows.number(3);
                other.endNumber = rows.number<std::uint64_t>(4);
                found = sameKind(rows.number<ObjType>(1), name.type) && to_.sees(other);
            }
            // The braces end this query before the next one begins, and its failure keeps the
            // second from being asked at all.
            rc_ = rows.result();
        }
        // What is there now no rule has removed.
        if (found || isNow_ || rc_.failed() || !sameKind(ObjType::file, name.type)) return found;
        // A thinned version counts if it was there at that time: the start is included and the end
        // is not. One from 100 to 200 is found for 100 and 199, but not for 200.
        const Seconds to = secondsOf(question_.toDate);
        return catalogue_.sql()
            .value(
                rc_,
                "SELECT 1 FROM directories d CROSS JOIN thinned t ON t.directory = d.id WHERE d.fileSpace = "
                "? AND d.repository = ? AND d.path = ? AND t.name = ? AND t.inserted <= ? AND t.ended > ?",
                name.fileSpace, name.repository, name.hl, name.ll, to, to)
            .has_value();
    }

    ObjectCatalogue& catalogue_;
    const verb::PITReconQry& question_;
    NamedMoment from_, to_;
    // Needs question_, so it has to stay declared after it: members are initialized in the order
    // of their declaration.
    const bool isNow_ = question_.toNumber != 0 && secondsOf(question_.toDate) >= secondsNow();
    ObjectFilter filter_;
    Rc rc_;  // of the catalogue; other failures are the connection's
};

// The number that the next version got then.
Rc answerNumber(ClientSession& session, ObjectCatalogue& catalogue, const verb::PITReconQry& question) {
    const dsDate& then = question.toDate;
    SqlDatabase& sql = catalogue.sql();
    RestoreMoment moment;
    verb::PITReconQryRespEnh answer;
    Rc rc = RestoreMoments::next(sql, moment);
    NamedMoment named(secondsOf(then));
    // A date of zero names no moment, and then nothing is looked up. The answer carries the number
    // of the asked moment in groupObjId and the present one in objId, so the client gets both at
    // once.
    if (rc.ok() && !then.isZero()) rc = named.find(sql);
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));
    answer.action = reconcileAction::number;
    answer.groupObjId = named.number();
    answer.objId = moment.firstLater;
    if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
    return session.endQuestion(0);
}

// By which the client understands a moment: see verbs/run_history.h.
Rc answerRuns(ClientSession& session, ObjectCatalogue& catalogue, const verb::PITReconQry& question) {
    const Asker asker = session.asker();
    const Seconds moment = secondsOf(question.toDate);
    std::vector<StoredRuns::Run> runs;
    // An asker at its own node gets the runs of its owner; one that asks for another node gets
    // those of all owners. Without a date the runs up to now are listed.
    const Rc rc =
        StoredRuns(catalogue.sql(), question.fsID, asker.isOwnNode(question.node) ? asker.owner : u"*")
            .list(moment != 0 ? moment : secondsNow(), runs);
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));
    for (const StoredRuns::Run& run : runs) {
        verb::PITReconQryRespEnh answer;
        answer.action = reconcileAction::runs;
        answer.objInfo = run.name;
        // Both dates go one behind the other into a single field. The beginning is told one second
        // early, but not below 0: a run from 1000 to 1060 is told as 999 and 1060.
        std::vector<std::uint8_t> dates;
        for (const dsDate& date : {verbDate(std::max<Seconds>(run.began - 1, 0)), verbDate(run.ended)})
            std::ranges::copy(date.bytes(), std::back_inserter(dates));
        answer.baseObjInfo = dates;
        if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
    }
    return session.endQuestion(runs.empty() ? abortReason::noMatch : 0);
}

Rc answerDeletedNames(ClientSession& session, ObjectCatalogue& catalogue, std::uint32_t fileSpace) {
    std::vector<std::int64_t> marks;
    if (const Rc rc = DeletedNames(catalogue.sql()).list(fileSpace, marks); rc.failed())
        return session.endQuestion(abortReason::of(rc));
    // Each mark travels in objId as an unsigned number with the same bits; the client has to turn
    // it back to get a negative one.
    for (const std::int64_t mark : marks) {
        verb::PITReconQryRespEnh answer;
        answer.action = reconcileAction::deletedNames;
        answer.objId = static_cast<std::uint64_t>(mark);
        if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
    }
    return session.endQuestion(marks.empty() ? abortReason::noMatch : 0);
}

Rc reconciliationQuery(ClientSession& session, const verb::PITReconQry& question) {
    CataloguePool::Lease catalogue;
    ReadRights rights;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok() && question.action == reconcileAction::number)
        return answerNumber(session, *catalogue, question);
    if (rc.ok()) rc = rights.find(session.asker(), *catalogue, question.node);
    if (rc.ok() && !rights.seesFileSpace(question.fsID)) rc = rc::notFound;
    if (rc.ok() && question.action == reconcileAction::runs) return answerRuns(session, *catalogue, question);
    if (rc.ok() && question.action == reconcileAction::deletedNames)
        return answerDeletedNames(session, *catalogue, question.fsID);
    // Has to come before the test for other failures, as it takes rc::notFound out of them. After
    // this only remove and restore are left, which the choice between gone and changed relies on.
    if (rc == rc::notFound ||
        (question.action != reconcileAction::remove && question.action != reconcileAction::restore))
        return session.endQuestion(abortReason::noMatch);
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));

    bool found = false;
    std::vector<std::uint8_t> baseInfo;
    // The function below returns its own failures and those of send in the same way. This copy
    // tells them apart afterwards: with it the client can still be answered.
    Rc wrong;  // here, not with the connection
    const auto tell = [&](const StoredVersion& version) -> Rc {
        if (!rights.sees(version.name)) return {};
        verb::PITReconQryRespEnh answer;
        answer.action = question.action;
        setTexts(answer, version);
        answer.objId = version.id;
        answer.objType = version.name.type;
        setOrder(answer.restoreOrder, version);
        if (version.name.type == ObjType::delta) {
            // No memberships are read here, so the base of a delta is looked up by the version's
            // id. Without one, groupObjId stays 0 and the delta is sent alone.
            wrong = findBase(*catalogue, version.id, answer.groupObjId);
            if (wrong.ok() && answer.groupObjId != 0) {
                answer.groupType = groupType::delta;
                wrong = addBase(*catalogue, answer, baseInfo);
            }
            if (wrong.failed()) return wrong;
        }
        found = true;
        return send(session.line, answer);
    };
    Reconciliation reconciliation(*catalogue, question);
    rc =
        question.action == reconcileAction::remove ? reconciliation.gone(tell) : reconciliation.changed(tell);
    // The walk was broken off and nothing went wrong here, so the connection has failed and no
    // closing verb is tried. Otherwise the client is told of the failure in a delta's base or of
    // one in the catalogue.
    if (rc.failed() && wrong.ok()) return rc;
    rc = wrong.failed() ? wrong : reconciliation.result();
    return session.endQuestion(rc.failed() ? abortReason::of(rc) : found ? 0 : abortReason::noMatch);
}

constexpr AnswerRow answers[] = {
    answerBy<reconciliationQuery>(When::inTransaction),
    answerBy<backQuery>(When::inTransaction),
    answerBy<backQueryEnhanced>(When::inTransaction),
    answerBy<objectQuestion<verb::BackQryGroups, verb::BackQryRespEnhanced3>>(When::inTransaction),
    answerBy<activeQuery>(When::inTransaction),
};

}  // namespace

extern const VerbFamily queryVerbs{answers};

}  // namespace zar
