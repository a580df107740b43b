#include "verbs/stored_moments.h"

#include <algorithm>

#include "session/conversation/answer_loop.h"
#include "session/session.h"
#include "verbs/backup_queries.h"
#include "wire/codes.h"
#include "wire/query_verbs.h"

namespace zar {

Rc cuQryMoment(SessionObject& session, std::uint32_t fsID, std::u16string_view node, dsDate& date) {
    const PitReconQuery query{.node = node, .fsID = fsID, .action = reconcileAction::number, .toDate = date};
    if (const Rc rc = cuPitReconQry(session, query); rc.failed()) return rc;
    AnswerLoop answers(session);
    verb::PITReconQryRespEnh answer;
    const Rc rc = answers.next(answer);
    dsDate::Bytes bytes;
    if (rc.ok() && answer.objInfo.size() == bytes.size()) {
        std::ranges::copy(answer.objInfo, bytes.begin());
        date = dsDate::fromBytes(bytes);
    }
    return rc == rc::finished || rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

}  // namespace zar
