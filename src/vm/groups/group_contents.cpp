#include "vm/groups/group_contents.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "vm/groups/codes.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/chain_queries.h"

namespace zar {
Rc vmQueryGroups(vmAPISendData& api, std::u16string_view name, std::vector<GroupVersion>& versions) {
    std::vector<vmQueryEntry> fileSpaces;
    const VmObjectName all{std::u16string(vappPrefix) + u'*', {}, {}};
    if (const Rc rc = api.queryAll({.type = apiQuery::fileSpaces, .name = all}, fileSpaces); rc.failed())
        return rc;
    std::ranges::sort(fileSpaces, {}, &vmQueryEntry::hl);
    for (const vmQueryEntry& fileSpace : fileSpaces) {
        const std::u16string group = vmNameOf(fileSpace.hl);
        if (!name.empty() && group != name) continue;
        std::vector<vmQueryEntry> found;
        const VmObjectName leader{fileSpace.hl, u"\\VAPP", u"\\::" + group};
        if (const Rc rc = api.queryAll({.name = leader}, found); rc.failed()) return rc;
        const auto first = static_cast<std::ptrdiff_t>(versions.size());
        for (const vmQueryEntry& entry : found) {
            CVAppObjInfo info(entry.objInfo);
            const dsDate date = vmReadTimeStamp(info.getFirstText());
            versions.push_back(
                {fileSpace.hl, group, date, entry.objId, entry.objState == 1, std::move(info)});
        }
        std::stable_sort(versions.begin() + first, versions.end(),
                         [](const auto& a, const auto& b) { return a.leader < b.leader; });
    }
    return {};
}

namespace {

Rc readProperties(vmAPISendData& api, const GroupVersion& version, std::unique_ptr<MachineGroup>& group) {
    std::vector<vmQueryEntry> found;
    if (const Rc rc = vmMembersOf(api, version.fileSpace, version.leader, found); rc.failed()) return rc;
    const std::u16string name = u'\\' + version.name + u".xml";
    std::erase_if(found,
                  [&](const vmQueryEntry& member) { return member.isGroupLeader || member.ll != name; });
    if (found.size() != 1) return rc::groupIncomplete;
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = readObject(api, found.front().objId, bytes); rc.failed()) return rc;
    group = MachineGroup::fromXML({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    return group ? rc::success : rc::groupIncomplete;
}

}  // namespace

Rc vmVddkVerifyRestoreVApp(vmAPISendData& api, const GroupVersion& version, vmVAppDescription& description) {
    if (const Rc rc = readProperties(api, version, description.group); rc.failed()) return rc;
    std::map<std::uint64_t, std::vector<vmQueryEntry>> byLeader;
    if (const Rc rc = vmVddkFindVAppGLMemberVMs(api, version.fileSpace, version.leader, byLeader);
        rc.failed())
        return rc;
    std::vector<vmQueryEntry> objects;
    for (auto& [leader, members] : byLeader) std::ranges::move(members, std::back_inserter(objects));
    const VappMembers members = vmVddkCreateListVMRefsPairs(std::move(objects));
    unsigned known = 0;
    for (const std::u16string& name : description.group->machines()) {
        vmVAppVmRecord& machine =
            description.machines.emplace_back(name, description.group->fileSpaceOf(name), std::nullopt);
        const auto member = members.byName.find(u"\\::" + version.name + u"::" + name);
        if (member == members.byName.end()) continue;
        const auto info = vmVddkGetVMRefObjInfoData(member->second);
        if (!info) continue;  // its backup failed then
        ++known;
        const dsDate date = vmReadTimeStamp(info->snapshotName.substr(info->snapshotName.rfind(u'_') + 1));
        BackupContents contents;
        const Rc rc = vmGetRestoreDetails(api, name, date, contents, machine.fileSpace);
        if (rc.ok() && contents.date == date) machine.date = date;
        if (rc.failed() && rc != rc::nothingFound && rc != rc::backupIncomplete) return rc;
    }
    if (known < version.info.getVmBackedUpCount())
        nlPrintf(2195, version.name, known, version.info.getVmBackedUpCount());
    return {};
}

}  // namespace zar
