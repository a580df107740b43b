#include "backup/groups/group_leaders.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "backup/codes.h"
#include "backup/sending/sent_attributes.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "session/conversation/object_requests.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_inserts.h"
#include "verbs/backup_updates.h"
#include "verbs/server_names.h"

namespace zar {
namespace {

fileSpec_t underTemporaryName(fileSpec_t spec) {
    spec.hl = spec.hl.str().append(temporaryGroupName);
    return spec;
}

// Hours of sending hang on a few short talks around it, with a session that has been idle meanwhile: when
// its connection is lost, or the server just starts anew, it is opened again, and the work begins anew.
Rc inSpiteOfLosses(SessionObject& session, const std::function<Rc()>& work) {
    const auto tell = [](SessionObject&, RestartEvent event, std::u16string_view) {
        if (event == RestartEvent::begins) nlPrintf(28110);
        return Rc();
    };
    const std::shared_ptr<SessionObject> borrowed(std::shared_ptr<SessionObject>(), &session);
    return SessionKeeper(borrowed, tell).run(work);
}

// One change in a transaction of its own.
Rc changeAlone(SessionObject& session, auto&& change) {
    if (const Rc rc = checkSession(session); rc.failed()) return rc;
    Transaction transaction(session);
    if (const Rc rc = transaction.begin(); rc.failed()) return rc;
    if (const Rc rc = change(); rc.failed()) return rc;
    return transaction.end();
}

// All that the server has under the name; nothing is fine.
Rc find(SessionObject& session, const fileSpec_t& spec, ObjType type, ObjState state,
        std::vector<BackupObject>& found) {
    const Rc asked = cuBackQryEnh(session, {.spec = spec,
                                            .objType = type,
                                            .node = session.attr.names.node(),
                                            .objState = state,
                                            .wildcards = NOENCODE});
    if (asked.failed()) return asked;
    return forEachAnswer(BackupAnswers(session),
                         [&](const BackupObject& object) { found.push_back(object); });
}

Rc findSubgroup(SessionObject& session, const GroupLeader& leader, std::uint64_t& id) {
    std::vector<groupEntry_t> members;
    const Rc rc = baQueryGroupLeaders(
        session, {.fsID = leader.spec.fsID, .leader = leader.parent, .node = session.attr.names.node()},
        members);
    const auto same = std::ranges::find_if(members, [&](const groupEntry_t& member) {
        return member.fsID == leader.spec.fsID && member.name == leader.spec.ll.view() &&
               member.secondName == leader.spec.hl.view();
    });
    if (same == members.end()) return rc;
    ZAR_TRACE(TR_GROUPS, "beginGroup: Found existing subgroup %s Id:%llu\n", same->name, same->id);
    id = same->id;
    return {};
}

Rc findPriorMembers(SessionObject& session, const fileSpec_t& leader, std::vector<groupEntry_t>& members) {
    std::vector<BackupObject> found;
    const Rc rc = find(session, leader, ObjType::groupBase, ObjState::active, found);
    if (rc.failed() || found.empty() || !found.back().isGroupLeader) return rc;
    return baQueryGroupLeaders(session,
                               {.fsID = leader.fsID,
                                .leader = found.back().record.objId,
                                .objType = ObjType::wildcard,
                                .node = session.attr.names.node(),
                                // Its parts are called like those of a differential group that came since.
                                .objState = ObjState::any},
                               members);
}

// As people know it.
std::u16string shownName(const fileSpec_t& leader) {
    const auto lastOf = [](const std::u16string& name) { return name.substr(name.rfind(u'\\') + 1); };
    const std::u16string name = lastOf(leader.ll.str());
    return name == u"null" ? lastOf(leader.fs.str()) : name;
}

// What a backup that did not finish has left.
Rc removeLeftovers(SessionObject& session, const fileSpec_t& leader) {
    std::vector<BackupObject> found;
    const Rc rc = find(session, underTemporaryName(leader), ObjType::groupLeader, ObjState::any, found);
    for (const BackupObject& object : found) {
        const std::uint64_t id = object.record.objId;
        const auto high = static_cast<std::uint32_t>(id >> 32), low = static_cast<std::uint32_t>(id);
        nlPrintf(1959, shownName(leader), high, low);
        if (GroupRecoveryProcess(session, id).failed()) nlPrintf(1974, high, low);
    }
    return rc;
}

Rc beginOnce(SessionObject& session, const GroupLeader& leader, std::uint64_t& id,
             std::vector<groupEntry_t>* prior) {
    id = 0;
    if (prior) prior->clear();
    if (leader.parent != 0) {
        if (const Rc rc = findSubgroup(session, leader, id); rc.failed() || id != 0) return rc;
    } else {
        if (prior)
            if (const Rc rc = findPriorMembers(session, leader.spec, *prior); rc.failed()) return rc;
        if (const Rc rc = removeLeftovers(session, leader.spec); rc.failed()) return rc;
    }
    fileSpec_t names = leader.parent != 0 ? leader.spec : underTemporaryName(leader.spec);
    const std::vector<std::uint8_t> objInfo = objInfoOf(leader.attrib, names);
    if (const Rc rc = checkSession(session); rc.failed()) return rc;
    Transaction transaction(session);
    Rc rc = transaction.begin(0, 1);
    if (rc.ok()) rc = cuGroupHandler(session, GroupAction::begin, groupType::peer);
    if (rc.ok())
        rc = cuBackIns(session, {.spec = names,
                                 .objType = leader.type,
                                 .mgmtClass = leader.attrib.mcNum,
                                 .copyGroup = leader.attrib.cgNum,
                                 .owner = session.attr.names.owner(),
                                 .objInfo = objInfo,
                                 .mountWait = 1});
    if (rc.ok()) rc = transaction.end();
    if (rc.ok()) id = transaction.answer().groupLeader;
    return rc.ok() && id == 0 ? Rc(rc::groupInconsistent) : rc;  // nothing could join it
}

Rc closeOnce(SessionObject& session, const GroupLeader& leader, std::uint64_t id) {
    const fileSpec_t& spec = leader.spec;
    const fileSpec_t temporary = underTemporaryName(spec);
    std::vector<BackupObject> found, before;
    if (const Rc rc = find(session, temporary, leader.type, ObjState::active, found); rc.failed()) return rc;
    if (const Rc rc = find(session, spec, leader.type, ObjState::active, before); rc.failed()) return rc;
    const auto isOther = [id](const BackupObject& object) { return object.record.objId != id; };
    // The answer to that was lost.
    if (found.empty() && !before.empty() && !isOther(before.back())) return {};
    if (found.empty() || std::ranges::any_of(found, isOther)) return rc::groupInconsistent;

    // All versions of a name have one class.
    if (!before.empty() && before.back().attrib.mcNum != 0 &&
        before.back().attrib.mcNum != leader.attrib.mcNum) {
        const Rc rc = changeAlone(session, [&] {
            return cuBackRebind(session, spec, leader.type, leader.attrib.cgNum, leader.attrib.mcNum);
        });
        if (rc.failed()) return rc;
    }
    const Rc rc = changeAlone(session, [&] {
        return cuBackRenameEnhanced(session, {.fsID = spec.fsID,
                                              .objType = leader.type,
                                              .from = {temporary.hl, temporary.ll},
                                              .to = {spec.hl, spec.ll},
                                              .unicode = unicodeOf(spec),
                                              .merge = 1});
    });
    if (rc.number() > 0) nlPrintf(1975, rc);
    return rc;
}

}  // namespace

Rc beginGroup(SessionObject& session, const GroupLeader& leader, std::uint64_t& id,
              std::vector<groupEntry_t>* prior) {
    return inSpiteOfLosses(session, [&] { return beginOnce(session, leader, id, prior); });
}

Rc baCreateGroupLeader(SessionObject& session, const GroupLeader& leader, std::uint64_t& id) {
    const Rc rc = beginGroup(session, leader, id);
    if (rc.failed() || leader.parent == 0) return rc;
    return baAssignMembersToGroup(session, groupType::peer, leader.parent, {&id, 1});
}

Rc baCloseGroupLeader(SessionObject& session, const GroupLeader& leader, std::uint64_t id) {
    return inSpiteOfLosses(session, [&] { return closeOnce(session, leader, id); });
}

Rc baUpdateGroupLeader(SessionObject& session, const GroupLeader& leader) {
    fileSpec_t names = leader.spec;
    const std::vector<std::uint8_t> objInfo = objInfoOf(leader.attrib, names);
    const auto update = [&] {
        return cuBackUpd(
            session,
            {.spec = names, .objType = leader.type, .copyGroup = leader.attrib.cgNum, .objInfo = objInfo});
    };
    return inSpiteOfLosses(session, [&] { return changeAlone(session, update); });
}

Rc baExpireGroup(SessionObject& session, const GroupLeader& leader) {
    return inSpiteOfLosses(session, [&] {
        std::vector<BackupObject> found;
        const Rc rc = find(session, leader.spec, leader.type, ObjState::active, found);
        if (rc.failed() || found.empty()) return rc;
        return changeAlone(session,
                           [&] { return cuBackDel(session, leader.spec, leader.type, leader.attrib.cgNum); });
    });
}

Rc baAssignMembersToGroup(SessionObject& session, std::uint8_t type, std::uint64_t leader,
                          std::span<const std::uint64_t> members) {
    const std::size_t most = std::clamp<std::size_t>(session.attr.txnGroupLimit, 1, 256);
    for (; !members.empty(); members = members.subspan(std::min(most, members.size()))) {
        const Rc rc = changeAlone(session, [&] {
            return cuGroupHandler(session, GroupAction::assignTo, type, leader,
                                  members.first(std::min(most, members.size())));
        });
        if (rc.failed()) return rc;
    }
    return {};
}

Rc baRemoveMemberFromGroup(SessionObject& session, std::uint8_t type, std::uint64_t leader,
                           std::uint64_t member) {
    return changeAlone(session, [&] {
        return cuGroupHandler(session, GroupAction::remove, type, leader, {&member, 1});
    });
}

Rc GroupRecoveryProcess(SessionObject& session, std::uint64_t id) {
    return changeAlone(session, [&] { return cuObjectDel(session, Repository::backup, id); });
}

}  // namespace zar
