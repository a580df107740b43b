/*
 * Builds answers about transactions, confirmations and backup queries, fills in the fields that
 * follow from others, and returns the result of sending them.
 */
#include "vserver/repository_codec.h"

#include <span>

namespace zar {

Rc vscuSendEndTxnEnhancedResp(QzcVirtualServerSession& session, std::uint16_t reason,
                              std::uint8_t deferredVote, std::uint64_t grpLeader) {
    verb::EndTxnEnhanced end;
    end.version = 0;
    // Derived from the reason, so that the two can't disagree: 0 commits, 12 aborts with code 12.
    end.vote = reason == 0 ? Vote::commit : Vote::abort;
    end.abortReasonCode = reason;
    end.deferredVote = deferredVote;
    end.grpLeader = grpLeader;
    return send(session, end);
}

Rc vscuSendConfirmResp(QzcVirtualServerSession& session) {
    verb::ConfirmResp answer;
    answer.resp = ConfirmAnswer::yes;
    return send(session, answer);
}

Rc vscuSendBackQryRespEnhanced3(QzcVirtualServerSession& session, verb::BackQryRespEnhanced3 object,
                                Unicode unicode) {
    const GroupMember peer[] = {{groupType::peer, object.groupObjId}};
    // Members that the object already lists are kept, and a group id of 0 means there is no leader
    // to name.
    if (object.groupInfo.empty() && object.groupObjId != 0 && object.objType == ObjType::file)
        object.groupInfo = GroupMembers(std::span(peer));
    return send(session, object, unicode);
}

}  // namespace zar
