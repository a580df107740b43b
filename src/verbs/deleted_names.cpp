#include "verbs/deleted_names.h"

#include "object/file_spec.h"
#include "platform/text/text.h"
#include "reduction/digest.h"
#include "session/conversation/answer_loop.h"
#include "session/session.h"
#include "session/session_lock.h"
#include "verbs/backup_queries.h"
#include "wire/codes.h"
#include "wire/query_verbs.h"

namespace zar {

std::int64_t markOfDeleted(std::u16string_view path) {
    constexpr std::u16string_view letters = u"\xF02A\xF03F";  // "*" and "?" of a Linux name
    if (path.substr(path.rfind(u'\\') + 1).find_first_of(letters) == path.npos) return 0;
    return static_cast<std::int64_t>(shortDigestOf(toUtf8(path)));
}

bool wasDeletedAsName(SessionObject& session, const fileSpec_t& name, std::u16string_view node) {
    const std::int64_t mark = markOfDeleted(name.hl.str() + name.ll.str());
    const SessionLock lock(session);
    if (mark == 0 ||
        cuPitReconQry(session, {.node = node, .fsID = name.fsID, .action = reconcileAction::deletedNames})
            .failed())
        return false;
    AnswerLoop answers(session);
    verb::PITReconQryRespEnh answer;
    bool isOne = false;
    while (answers.next(answer).ok()) isOne |= answer.objId == static_cast<std::uint64_t>(mark);
    return isOne;
}

}  // namespace zar
