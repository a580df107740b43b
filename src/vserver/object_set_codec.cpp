#include "vserver/object_set_codec.h"

#include "base/codes.h"
#include "options/codes.h"
#include "session/session.h"

namespace zar {

Rc vscuSendEndTxnResp(QzcVirtualServerSession& session, std::uint8_t reason) {
    verb::EndTxn end;
    end.vote = reason == 0 ? Vote::commit : Vote::abort;
    end.abortReasonCode = reason;
    return send(session, end);
}

Rc vscuGetObjectNoQueryRestoreRequest(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                                      Parsed<verb::ObjectNoQueryRestore>& request) {
    constexpr std::size_t setName = 55, nodeName = 64, fileSpace = 511, highLevel = 5999, lowLevel = 512;
    constexpr ObjectSetParser<verb::ObjectNoQueryRestore, &verb::ObjectNoQueryRestore::fsName> parse;
    if (const Rc rc = parse(session, verb, request); rc.failed()) return rc;
    if (request->objType == ObjType::nqrFilesAndDirs) request->objType = ObjType::filesAndDirs;
    const bool fits =
        request.text(request->objectSetName).size() <= setName &&
        request.text(request->node).size() <= nodeName && request.text(request->owner).size() <= nodeName &&
        request.text(request->fsName).size() <= fileSpace && request.text(request->hl).size() <= highLevel &&
        request.text(request->ll).size() <= lowLevel;
    return fits ? rc::success : rc::outOfSequence;
}

Rc vscuSendEndObjectNoQueryResp(QzcVirtualServerSession& session, std::uint8_t reason) {
    verb::EndObjectNoQueryRestore end;
    end.abortReasonCode = reason;
    return send(session, end);
}

Rc vscuSendGetVolumeInfoRequest(QzcVirtualServerSession& session, std::uint8_t volumeOrder,
                                std::uint8_t volumeNumber) {
    verb::GetVolumeInfo question;
    question.volumeOrder = volumeOrder;
    question.volumeNumber = volumeNumber;
    return send(session, question);
}

Rc vscuGetGetVolumeInfoResp(QzcVirtualServerSession& session, Parsed<verb::GetVolumeInfoResp>& answer,
                            VolumeType& type) {
    constexpr std::size_t longestSpecs = 16;
    if (const Rc rc = answer.receive(session); rc.failed()) return rc;
    if (answer->recSpecs.size() > longestSpecs) return rc::outOfSequence;
    type = answer->volumeType == 2 ? VolumeType::tape : VolumeType::file;
    return answer->volumeName.empty() ? rc::abortedByUser : rc::success;
}

Rc vscuGetConfirmNumResponse(QzcVirtualServerSession& session, bool& confirmed) {
    confirmed = false;
    Parsed<verb::ConfirmRespNum> answer;
    if (const Rc rc = answer.receive(session); rc.failed()) return rc;
    confirmed = answer->resp != ConfirmAnswer::no;
    return {};
}

}  // namespace zar
