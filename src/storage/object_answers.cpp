#include <algorithm>
#include <vector>

#include "storage/client_session.h"
#include "storage/object_query.h"
#include "wire/all_verbs.h"

namespace zar::answers {
namespace {

// --- File spaces: three forms of the answer, each with the fields of the one before ---

template <class Answer>
Rc sendFileSpace(ClientSession& session, const StoredFileSpace& fs) {
    Answer answer;
    answer.fsName.setWire(fs.name);
    answer.fsID = fs.id;
    answer.fsType.setWire(fs.type);
    answer.fsInfo = fs.info;
    answer.dirDelimiter = static_cast<char>(fs.delimiter);
    answer.codePage = fs.codePage;
    answer.backStartDate = verbDate(fs.backStart);
    answer.backCompleteDate = verbDate(fs.backComplete);
    answer.occupancy = fs.occupancy;
    answer.capacity = fs.capacity;
    if constexpr (requires { answer.incrImageDate; }) {
        answer.incrImageDate = verbDate(fs.imageDate);
        answer.deletionDate = verbDate(fs.deletion);
        answer.maxPathLength = fs.maxPathLength;
        answer.objectCount = fs.objectCount;
    }
    if constexpr (requires { answer.lastBackOpDate; }) {
        answer.lastBackOpDate = verbDate(fs.lastBackup);
        answer.lastArchOpDate = verbDate(fs.lastArchive);
        answer.lastSpMgOpDate = verbDate(fs.lastMigration);
        answer.entityName.setWire(fs.entityName);
        answer.entityType.setWire(fs.entityType);
        answer.parentName.setWire(fs.parentName);
        answer.entityInfoBitMap = fs.entityInfo;
        answer.protectSize = fs.protectSize;
        answer.macAddress.setWire(fs.macAddress);
    }
    return send(session.line, answer);
}

// --- Objects ---

template <class Answer>
void fill(Answer& answer, const StoredVersion& version) {
    answer.hl.setWire(version.name.hl);
    answer.ll.setWire(version.name.ll);
    answer.copyGroup = version.copyGroup;
    answer.mgmtClass = version.mgmtClass;
    answer.owner.setWire(version.owner);
    answer.insDate = verbDate(version.inserted);
    answer.objInfo = version.info;
    if constexpr (requires { answer.versId; }) {
        constexpr std::uint8_t onDisk = 16;
        answer.fsID = version.name.fileSpace;
        answer.objType = version.name.type;
        answer.versId = version.id;
        answer.mediaClass = onDisk;
        answer.objState = version.active() ? ObjState::active : ObjState::inactive;
        answer.expDate = verbDate(version.ended);
    }
}

Rc addGroups(ObjectCatalogue& catalogue, const StoredVersion& version, verb::BackQryRespEnhanced3& answer,
             std::vector<Membership>& memberships, std::vector<GroupMember>& members) {
    if (version.flags & StoredVersion::isLeader) {
        answer.isGroupLeader = 1;
        answer.groupType = version.leadsType();
    }
    if (!(version.flags & StoredVersion::isMember)) return {};
    if (const Rc rc = catalogue.memberships(version.id, memberships); rc.failed()) return rc;
    members.clear();
    for (const Membership& membership : memberships) members.push_back({membership.type, membership.leader});
    if (members.empty()) return {};
    answer.groupType = members.front().groupType;
    answer.groupObjId = members.front().objectId;
    answer.groupInfo = GroupMembers(members);
    return {};
}

template <class Answer>
Rc answerObjects(ClientSession& session, const ObjectFilter& filter) {
    CataloguePool::Lease catalogue;
    Rc rc = session.store.catalogues.borrow(catalogue);
    StoredFileSpace fileSpace;
    // 0 asks for all file spaces, which only a leader or an id can narrow down.
    if (rc.ok() && filter.fileSpace != 0) rc = session.ownFileSpace(*catalogue, filter.fileSpace, fileSpace);
    if (rc == rc::notFound || (rc.ok() && filter.fileSpace == 0 && filter.leader == 0 && filter.id == 0))
        return session.endQuestion(abortReason::noMatch);
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));

    bool found = false;
    {
        ObjectQuery query(*catalogue, filter);
        StoredVersion version;
        std::vector<Membership> memberships;
        std::vector<GroupMember> members;
        while (query.next(version)) {
            if (version.name.fileSpace != fileSpace.id) {
                const Rc owned = session.ownFileSpace(*catalogue, version.name.fileSpace, fileSpace);
                if (owned == rc::notFound) continue;
                if (owned.failed()) return session.endQuestion(abortReason::of(owned));
            }
            Answer answer;
            fill(answer, version);
            if constexpr (requires { answer.groupInfo; }) {
                const Rc grouped = addGroups(*catalogue, version, answer, memberships, members);
                if (grouped.failed()) return session.endQuestion(abortReason::of(grouped));
            }
            if (const Rc sent = send(session.line, answer); sent.failed()) return sent;
            found = true;
        }
        rc = query.result();
    }
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));
    return session.endQuestion(found ? 0 : abortReason::noMatch);
}

template <class Question>
ObjectFilter filterOf(const Question& question) {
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
Rc objectQuestion(ClientSession& session, const ReceivedVerb& verb) {
    Question question;
    if (const Rc rc = verb.read(question); rc.failed()) return rc;
    if (!session.isOwnNode(question.node)) return session.endQuestion(abortReason::noMatch);
    return answerObjects<Answer>(session, filterOf(question));
}

}  // namespace

Rc fileSpaces(ClientSession& session, const ReceivedVerb& verb) {
    ByteView name;
    bool own = false;
    if (const auto enhanced = readVerb<verb::FSQryEnhanced>(verb.view())) {
        name = enhanced->fsName.wire();
        own = session.isOwnNode(enhanced->node);
    } else {
        verb::FSQry question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        name = question.fsName.wire();
        own = session.isOwnNode(question.node);
    }
    if (!own) return session.endQuestion(abortReason::noMatch);

    CataloguePool::Lease catalogue;
    std::vector<StoredFileSpace> all;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = catalogue->listFileSpaces(session.node, all);
    if (rc.failed()) return session.endQuestion(abortReason::of(rc));
    const NamePattern pattern(name);
    const auto sendOne =
        session.announces(ServerFunction::version7_1)  ? sendFileSpace<verb::FSQryRespEnhanced2>
        : session.announces(ServerFunction::utf8Names) ? sendFileSpace<verb::FSQryRespEnhanced>
                                                       : sendFileSpace<verb::FSQryResp>;
    bool found = false;
    for (const StoredFileSpace& fileSpace : all) {
        if (!name.empty() && !pattern.matches(fileSpace.name)) continue;
        if (const Rc sent = sendOne(session, fileSpace); sent.failed()) return sent;
        found = true;
    }
    return session.endQuestion(found ? 0 : abortReason::noMatch);
}

Rc backQuery(ClientSession& session, const ReceivedVerb& verb) {
    return session.announces(ServerFunction::enhancedRestoreOrder)
               ? objectQuestion<verb::BackQry, verb::BackQryRespEnhanced2>(session, verb)
               : objectQuestion<verb::BackQry, verb::BackQryResp>(session, verb);
}

Rc backQueryEnhanced(ClientSession& session, const ReceivedVerb& verb) {
    return objectQuestion<verb::BackQryEnhanced3, verb::BackQryRespEnhanced3>(session, verb);
}

Rc groupQuery(ClientSession& session, const ReceivedVerb& verb) {
    return objectQuestion<verb::BackQryGroups, verb::BackQryRespEnhanced3>(session, verb);
}

Rc activeQuery(ClientSession& session, const ReceivedVerb& verb) {
    verb::BackActiveQry question;
    if (const Rc rc = verb.read(question); rc.failed()) return rc;
    constexpr std::uint8_t all[] = {NamePattern::anyNumber};
    ObjectFilter filter;
    filter.fileSpace = question.fsID;
    filter.type = question.objType;
    filter.hl = filter.ll = all;
    filter.state = ObjState::active;
    return answerObjects<verb::BackActiveQryResp>(session, filter);
}

}  // namespace zar::answers
