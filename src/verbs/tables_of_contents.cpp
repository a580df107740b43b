#include "verbs/tables_of_contents.h"

#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "session/session.h"
#include "system/codes.h"
#include "verbs/codes.h"
#include "verbs/network_attributes.h"
#include "verbs/server_names.h"
#include "wire/object_set_verbs.h"

namespace zar {
namespace {

// What both kinds of answers have.
void takeNames(const auto& answer, SessionObject& session, TocEntry& entry) {
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    BackupObject& object = entry.object;
    entry.fsName = answer.fsName.text(rules);
    object.hl = answer.hl.text(rules);
    object.ll = answer.ll.text(rules);
    ExtractSlashHack(object.hl, object.ll, static_cast<unsigned char>(answer.dirDelim),
                     cuGetSessAppType(session));
}

Rc take(const verb::ObjectInsNorm& answer, SessionObject& session, TocEntry& entry) {
    BackupObject& object = entry.object;
    takeNames(answer, session, entry);
    if (answer.objType == ObjType::filespace || answer.objType == ObjType::groupBase ||
        answer.objType == ObjType::groupDiff)
        return {};

    object.record.objType = answer.objType;
    object.record.objId = answer.objId;
    object.record.objState = answer.objState;
    object.record.insDate = answer.insertDate;
    object.objInfo = answer.objInfo;
    object.attrib.flags = 3;  // bound, by default
    const Rc rc = NetToAttrib(answer.objInfo, object.attrib);
    if (cuGetSessAppType(session) != applTypeApi) CnvtName(answer.objInfo, object.hl, object.ll);
    return rc;
}

}  // namespace

Rc cuSendLoadToc(SessionObject& session, const LoadTocRequest& request) {
    ZAR_TRACE(TR_ENTER, "=========> Entering cuSendLoadToc()\n");
    for (const std::uint64_t id : request.sets)
        ZAR_TRACE(TR_VERBINFO, "cuSendLoadToc:  adding id %08lu %08lu to LoadToc verb\n",
                  static_cast<std::uint32_t>(id >> 32), static_cast<std::uint32_t>(id));
    verb::LoadToc verb;
    verb.action = static_cast<std::uint8_t>(request.action);
    verb.idList = request.sets;
    verb.tocSetToken = request.tocSetToken;
    verb.mergeActive = request.mergeActive;
    return reportSend(send(session, verb), "cuSendLoadToc", verb.code);
}

Rc cuLoadTocResp(SessionObject& session, LoadTocState& state) {
    ZAR_TRACE(TR_ENTER, "=========> Entering cuLoadTocResp()\n");
    Received<verb::LoadTocResp> answer;
    if (Rc rc = receive(session, answer); rc.failed()) return rc;
    if (answer->verbVersion != 1) return rc::unexpected;
    state.tocSetToken = answer->tocSetToken;
    state.status = answer->status;
    state.abortReason = answer->abortReasonCode;
    state.percentComplete = answer->percentComplete;
    state.askAgainAfter = answer->statusQryDelay;
    return {};
}

Rc loadTables(SessionObject& session, std::span<const std::uint64_t> sets, std::uint32_t& tocSetToken) {
    LoadTocRequest request{.sets = sets};
    while (true) {
        if (Rc rc = cuSendLoadToc(session, request); rc.failed()) return rc;
        LoadTocState state;
        if (Rc rc = cuLoadTocResp(session, state); rc.failed()) return rc;
        if (state.status == LoadTocState::complete) {
            tocSetToken = state.tocSetToken;
            return {};
        }
        if (state.abortReason != 0) return rc::tocNotLoaded;
        request = {.action = LoadTocRequest::Action::ask, .tocSetToken = state.tocSetToken};
        if (Rc rc = psThreadDelay(std::chrono::seconds(state.askAgainAfter)); rc.failed()) return rc;
    }
}

Rc cuGetObjectSetTocResp(AnswerLoop& answers, SessionObject& session, TocEntry& entry) {
    entry = {};
    if (Rc rc = answers.next(); rc.failed()) return rc;
    if (verb::ObjectInsNorm object; answers.verb().read(object).ok()) return take(object, session, entry);
    verb::ObjectSetTOC toc;
    if (answers.verb().read(toc).failed()) return answers.refuse(verb::ObjectInsNorm::code);
    takeNames(toc, session, entry);
    entry.object.record.objId = toc.objId;
    entry.object.record.insDate = toc.insertDate;
    static_cast<void>(NetToAttrib(toc.objInfo, entry.object.attrib));
    return {};
}

Rc cuSendImageObjRtrv(SessionObject& session, const ImageRetrieve& request) {
    ZAR_TRACE(TR_ENTER, "=========> Entering cuSendImageObjRtrv()\n");
    if (request.ll.empty()) return rc::nameInvalid;
    const ServerName name(session, request.hl, request.ll, u'\\');
    verb::ImageObjRtrv verb;
    verb.fsID = request.fsID;
    verb.objType = request.objType;
    verb.hl = name.hl;
    verb.ll = name.ll;
    verb.objId = request.objId;
    verb.objState = request.objState;
    verb.tocSetToken = request.tocSetToken;
    return reportSend(send(session, verb, Unicode::yes), "cuSendImageObjRtrv", verb.code);
}

}  // namespace zar
