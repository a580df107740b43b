#include "backup/groups/group_table.h"

#include <algorithm>
#include <utility>

#include "backup/codes.h"
#include "backup/groups/group_request.h"
#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filespace/registration.h"
#include "object/file_names.h"
#include "session/session.h"
#include "system/paths/operands.h"

namespace zar {

const groupMemberRec* gtFindGroup(const std::vector<groupMemberRec>& table, std::uint64_t id,
                                  std::u16string_view name) {
    if (id == 0 && name.empty()) {
        (void)trMsgPrintfIf(TR_GROUPS, 20630);
        return nullptr;
    }
    const auto found = std::ranges::find_if(table, [&](const groupMemberRec& group) {
        return id != 0 ? group.id == id : StriCmp(group.name, name) == 0;
    });
    return found == table.end() ? nullptr : &*found;
}

void gtBuildGroupFileSpec(fileSpec_t& spec, std::u16string_view fsName, std::u16string_view hl,
                          std::u16string_view groupName) {
    std::u16string ll = u"\\" + std::u16string(groupName);
    cuUpperNameW(ll);
    spec.fs = fsName;
    spec.hl = hl;
    spec.ll = ll;
}

Rc gtCheckAddGroup(SessionObject& session, RequestGroups& groups, const fileSpec_t& group,
                   const attrib_t& attrib, std::uint64_t& id) {
    const SessionLock held(session);
    const std::lock_guard lock(groups.mutex);
    std::u16string_view name = group.ll;
    if (name.starts_with(u'\\')) name.remove_prefix(1);
    if (const groupMemberRec* const known = gtFindGroup(groups.groups, 0, name)) {
        id = known->id;
        return {};
    }
    const Rc rc = baCreateGroupLeader(
        session, {.spec = group, .attrib = attrib, .type = ObjType::directory, .parent = groups.id}, id);
    if (rc.ok()) groups.groups.push_back({std::u16string(name), groups.id, id});
    return rc;
}

Rc baOpenGroup(SessionObject& session, baSpec& request, const GroupLeader& leader, RequestGroups& groups) {
    if (leader.spec.fs == u"SYSTEM STATE" && !leader.spec.groupLeader) return rc::groupRefused;
    const SessionLock lock(session);
    fileSpec_t spec = leader.spec;
    if (request.cliCorrTable && request.srvCorrTable)
        if (const Rc rc = fsPrepareFilespace(session, *request.cliCorrTable, *request.srvCorrTable, spec);
            rc.failed())
            return rc;
    std::vector<groupEntry_t> prior;
    std::uint64_t id = 0;
    const GroupLeader named{.spec = spec, .attrib = leader.attrib, .type = leader.type};
    if (const Rc rc = beginGroup(session, named, id, &prior); rc.failed()) return rc;

    GroupRequest& ofRequest = request.extras.get<GroupRequest>();
    ofRequest.handle = id;
    ofRequest.mode = spec.fsID;
    ofRequest.fsName = fmGetRealFsName(spec).str();
    ofRequest.groups = &groups;
    if (ofRequest.vals.mgmtClass == 0)
        ofRequest.vals = {.mgmtClass = leader.attrib.mcNum, .copyGroup = leader.attrib.cgNum};
    const std::lock_guard guard(groups.mutex);
    groups.id = id;
    if (leader.type == ObjType::groupDiff && prior.empty()) {
        ZAR_TRACE(TR_GROUPS, "NO base for a differential backup\n");
        return rc::noGroupBase;
    }
    for (const groupEntry_t& member : prior) groups.prior.push_back({member.name, member.parent, member.id});
    std::u16string_view name = spec.ll;
    if (name.starts_with(u'\\')) name.remove_prefix(1);
    groups.groups.push_back({std::u16string(name), id, id});
    return {};
}

Rc baCloseGroup(SessionObject& session, const GroupLeader& leader, RequestGroups& groups,
                std::vector<ListedAttributes> now) {
    const SessionLock held(session);
    const std::lock_guard guard(groups.mutex);
    if (groups.id == 0) return rc::invalidParameter;
    if (!groups.files.empty())
        if (const Rc rc = gtCheckGroupAttribs(groups.files, std::move(now)); rc.failed()) return rc;
    Rc rc = baCloseGroupLeader(session, leader, groups.id);
    if (rc.ok()) rc = baUpdateGroupLeader(session, leader);
    if (rc.ok()) groups.id = 0;
    return rc;
}

Rc gtCloseOpenGroups(SessionObject& session, std::list<OpenGroup>& groups) {
    FirstFailure failure;
    for (OpenGroup& group : groups)
        if (group.groups.id != 0)
            failure.note(baCloseGroup(
                session, {.spec = group.leader, .attrib = group.attrib, .type = group.type}, group.groups));
    return failure.result();
}

// --- Files that are to stay as they are ---

Rc BuildAttribList(FileList& list, std::vector<ListedAttributes>& attributes) {
    while (const auto entry = list.next()) {
        if (entry->rc.failed()) return entry->rc;
        fileSpec_t spec;
        ListedAttributes& object = attributes.emplace_back(entry->path);
        if (const Rc rc = parseBackOperand(entry->path, spec); rc.failed()) return rc;
        if (const Rc rc = fioGetAttrib(spec, object.attrib); rc.failed()) return rc;
    }
    return {};
}

Rc gtCheckGroupAttribs(std::vector<ListedAttributes> before, std::vector<ListedAttributes> now) {
    std::ranges::sort(before, {}, &ListedAttributes::name);
    std::ranges::sort(now, {}, &ListedAttributes::name);
    bool same = true;
    auto old = before.begin();
    auto found = now.begin();
    while (old != before.end() || found != now.end()) {
        const bool gone = found == now.end() || (old != before.end() && old->name < found->name);
        const bool isNew = !gone && (old == before.end() || found->name < old->name);
        if (gone || isNew) {
            (void)trMsgPrintfIf(TR_GROUPS, 9065, gone ? old->name : std::u16string(),
                                isNew ? found->name : std::u16string());
            same = false;
        } else if (fioCmpAttribs(old->attrib, found->attrib) != AttribChange::equal) {
            (void)trMsgPrintfIf(TR_GROUPS, 9062, old->name);
            same = false;
        }
        if (!isNew) ++old;
        if (!gone) ++found;
    }
    return same ? rc::success : rc::groupInconsistent;
}

}  // namespace zar
