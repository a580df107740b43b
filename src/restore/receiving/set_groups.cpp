#include "restore/receiving/set_groups.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "object/file_names.h"
#include "restore/choosing/group_lists.h"
#include "restore/codes.h"
#include "restore/restore_object.h"
#include "session/session.h"
#include "system/paths/system_state_names.h"
#include "verbs/backup_answers.h"
#include "wire/codes.h"

namespace zar {
namespace {

bool isGroup(const verb::ObjectInsNorm& entry) {
    return entry.objType == ObjType::groupBase || entry.objType == ObjType::groupDiff;
}

// The state of a machine comes back by 'restore systemstate' alone.
Rc problemOf(const restoreObj& restObj, const restoreSpec& spec, std::u16string_view fsName, bool isVss,
             bool isSystem) {
    const bool isState = psIsSystemStateFsName(fsName);
    const std::u16string wanted = fmGetFullName(spec.srcFileSpec);
    const bool isMeant = wanted.empty() || wanted.find(u"\\SystemState\\NULL\\") != wanted.npos;
    if (isVss && isState) return isMeant ? rc::systemStatePathMissing : rc::success;
    if (restObj.sessP->attr.names.proxy)
        return isSystem || isState || fsName == u"SYSTEM OBJECT" ? rc::systemStateOfOthers : rc::success;
    return isSystem && isMeant ? rc::systemObjectsInSet : rc::success;
}

}  // namespace

Rc SetGroups::take(restoreObj& restObj, const restoreSpec& spec, const verb::ObjectInsNorm& entry,
                   const BackupObject& object, bool& isFile, Rc& told) {
    const TextRules rules = restObj.sessP->textRules().with(Unicode::byMarker);
    const std::u16string fsName = entry.fsName.text(rules), fsType = entry.fsType.text(rules);
    const bool isVss = fsType == u"VSS", isSystem = fsType == u"SYSTEM";
    isFile = false;
    if (entry.objType == ObjType::filespace) {
        told = problemOf(restObj, spec, fsName, isVss, isSystem);
        return {};
    }
    if (isSystem || (isVss && psIsSystemStateFsName(fsName) && spec.destFileSpec)) return {};
    if (isGroup(entry)) {
        if (isVss)
            return systemObjects_.addVssObject(
                restObj, {fsName, object.hl, object.ll, entry.objId, object.record.insDate});
        groups_.push_back({fsName, entry.objId, {}});
        return {};
    }
    if (entry.objType == ObjType::groupList) {
        isFile = testFlag(TEST_RESTOREFILELIST);
        return {};
    }
    const bool isPeer = entry.groupType == groupType::peer;
    const auto group = std::ranges::find(groups_, fsName, &Group::fsName);
    if (group != groups_.end() && entry.isGroupLeader && isPeer) {
        ZAR_TRACE(TR_RESTORE, "Insert group member entry %s, ID %lld\n", object.ll, entry.objId);
        group->members.push_back({object.ll, entry.objId});
        return {};
    }
    if (isVss) {
        isFile = true;
        return systemObjects_.startVssRequest(fsName);
    }
    if (isPeer && group == groups_.end()) {
        if (entry.isGroupLeader) return systemObjects_.addSystemObject(object.hl, entry.objId);
        isFile = systemObjects_.getGroupInfo(entry.groupObjId);
        return {};
    }
    isFile = true;
    return {};
}

const SetGroups::Origin& SetGroups::originNamed(std::u16string_view fileSpace) {
    const auto known = std::ranges::find(origins_, fileSpace, &Origin::fileSpace);
    return known != origins_.end()
               ? *known
               : origins_.emplace_back(Origin{std::u16string(fileSpace), placeHere(fileSpace)});
}

const SetGroups::Origin* SetGroups::originOf(const verb::ObjectInsNorm& entry, BackupObject& object) {
    if (const std::size_t bar = object.hl.find(u'|'); bar != npos) {
        const Origin& origin = originNamed(std::u16string_view(object.hl).substr(0, bar));
        object.hl.erase(0, bar + 1);
        return &origin;
    }
    for (const Group& group : groups_)
        for (const Member& member : group.members) {
            bool isIts = entry.groupObjId == member.id;
            for (std::size_t i = 0; i < entry.groupInfo.size(); ++i)
                isIts |= entry.groupInfo[i].objectId == member.id;
            const std::u16string fileSpace = fileSpaceOfGroup(member.name);
            if (!isIts || !object.hl.starts_with(fileSpace)) continue;
            object.hl.erase(0, fileSpace.size());
            return &originNamed(fileSpace);
        }
    return nullptr;
}

}  // namespace zar
