#include "backup/groups/peer_groups.h"

#include <vector>

#include "backup/sending/sent_attributes.h"
#include "session/session.h"
#include "verbs/backup_inserts.h"
#include "verbs/backup_updates.h"

namespace zar {

Rc sdSendGroupLeader(SessionObject& session, const FuncSpecGroup& group, std::uint64_t size) {
    attrib_t attrib = group.funcSpecAttr;
    attrib.fileSize = size;
    fileSpec_t names = group.funcSpecFs;
    const std::vector<std::uint8_t> objInfo = objInfoOf(attrib, names);
    if (const Rc rc = cuGroupHandler(session, GroupAction::close, groupType::peer); rc.failed()) return rc;
    return cuBackIns(session, {.spec = names,
                               .objType = ObjType::groupLeader,
                               .mgmtClass = attrib.mcNum,
                               .copyGroup = attrib.cgNum,
                               .owner = session.attr.names.owner(),
                               .objInfo = objInfo,
                               .mountWait = 1});
}

}  // namespace zar
