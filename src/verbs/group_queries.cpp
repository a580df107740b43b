#include "verbs/group_queries.h"

#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/session_check.h"
#include "verbs/backup_answers.h"

namespace zar {

Rc baQueryGroupLeaders(SessionObject& session, const GroupQuery& query, std::vector<groupEntry_t>& entries,
                       bool dataOnly) {
    if (const Rc rc = checkSession(session); rc.failed()) return rc;
    if (const Rc rc = cuBackQryGroups(session, query); rc.failed()) return rc;
    return forEachAnswer(BackupAnswers(session, BackupAnswers::Members::yes),
                         [&](const BackupObject& object) {
                             const bool hasData = object.attrib.fileSize != 0;
                             if (object.ll.empty())
                                 ZAR_TRACE(TR_GROUPS, "Unexpected entry returned from cuGetBackQryResp\n");
                             else if (hasData || !dataOnly)
                                 entries.push_back({object.ll, object.hl, query.leader, object.record.objId,
                                                    object.fsID, hasData, object.attrib});
                         });
}

}  // namespace zar
