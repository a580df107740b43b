#include "backup/groups/group_files.h"

#include "platform/text/text.h"
#include "session/session.h"
#include "verbs/backup_queries.h"

namespace zar {

std::u16string groupFileKey(std::u16string_view fs, std::u16string_view path, std::u16string_view name) {
    std::u16string key(fs);
    upperCase(key);
    return ((key += u'|') += path) += name;
}

Rc listGroupFiles(SessionObject& session, std::uint32_t fsID, std::uint64_t group,
                  const std::function<void(const std::u16string& key, const BackupObject& object)>& visit) {
    if (const Rc rc = cuBackQryGroups(session, {.fsID = fsID,
                                                .leader = group,
                                                .objType = ObjType::groupMember,
                                                .node = session.attr.names.node(),
                                                .objState = ObjState::any});
        rc.failed())
        return rc;
    return forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        const std::size_t bar = object.hl.find(u'|');
        if (object.isGroupLeader || bar == object.hl.npos) return;
        const std::u16string_view hl = object.hl;
        visit(groupFileKey(hl.substr(0, bar), hl.substr(bar + 1), object.ll), object);
    });
}

}  // namespace zar
