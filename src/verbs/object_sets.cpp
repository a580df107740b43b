#include "verbs/object_sets.h"

#include <array>
#include <cstring>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/codes.h"
#include "verbs/query_transaction.h"
#include "verbs/server_names.h"
#include "wire/object_set_verbs.h"

namespace zar {
namespace {

constexpr std::uint8_t firstUnreadableProtocol = 8;

// The server's answer to a reason of its own, where one was given.
Rc tellAbort(Rc rc, const char* receiver) {
    if (rc.number() > 0 && rc != rc::finished && rc != rc::outOfSequence && rc != Rc(abortReason::noMatch) &&
        rc != rc::notInSet)
        ZAR_TRACE(TR_SESSION, "%s: Server aborted txn, reason: %d\n", receiver, rc);
    return rc;
}

std::u16string upperName(std::u16string_view name) {
    std::u16string upper(name);
    cuUpperNameW(upper);
    return upper;
}

// A question whose answers are read to their end. A server without a match is no failure.
Rc endOf(Rc rc) {
    if (rc == rc::finished || rc == Rc(abortReason::noMatch)) return {};
    return rc == rc::setNotSent ? rc::abortedByUser : rc;
}

}  // namespace

// --- Volumes ---

Rc cuSendGetVolumeInfoResp(SessionObject& session, const SetVolumes& volume) {
    // As the devices of this machine are told: its own order of bytes.
    const std::array<std::int32_t, 4> buffers = {
        testFlagNumber(TEST_PVRBLOCKSIZET), testFlagNumber(TEST_PVRBLOCKSIZED),
        testFlagNumber(TEST_PVRNUMBUFFST), testFlagNumber(TEST_PVRNUMBUFFSD)};
    std::array<std::uint8_t, sizeof buffers> specs;
    std::memcpy(specs.data(), buffers.data(), sizeof buffers);
    verb::GetVolumeInfoResp verb;
    verb.volumeType = static_cast<std::uint8_t>(volume.media);
    verb.volumeName = volume.name;
    verb.recSpecs = specs;
    return reportSend(send(session, verb), "cuSendGetVolumeInfoResp", verb.code);
}

Rc cuAnswerVolumeQuestion(SessionObject& session, const VerbView& question, SetVolumes& volumes) {
    const auto request = readVerb<verb::GetVolumeInfo>(question);
    if (!request) return rc::outOfSequence;
    VolumeOrder order = VolumeOrder::next;
    if (request->volumeOrder == static_cast<std::uint8_t>(VolumeOrder::first)) order = VolumeOrder::first;
    if (request->volumeOrder == static_cast<std::uint8_t>(VolumeOrder::last)) order = VolumeOrder::last;
    volumes.number = request->volumeNumber;
    if (order != VolumeOrder::first) {
        if (!volumes.next) {
            ZAR_TRACE(TR_SESSION, "Nobody to ask for volume %d.\n", request->volumeNumber);
            return rc::systemError;
        }
        if (const Rc rc = volumes.next(order, volumes); rc.failed()) return rc;
    }
    return cuSendGetVolumeInfoResp(session, volumes);
}

ConfirmPolicy answeringVolumes(SessionObject& session, SetVolumes& volumes) {
    const auto answer = [&session, &volumes](const ReceivedVerb& verb, Rc& result) {
        if (!verb.is<verb::GetVolumeInfo>()) return false;
        result = cuAnswerVolumeQuestion(session, verb.view(), volumes);
        return true;
    };
    return {.answer = ConfirmAnswer::yes, .numbered = true, .otherQuestions = answer};
}

// --- Sets ---

Rc cuObjectSetQuery(SessionObject& session, const SetQuery& query) {
    const std::u16string node = upperNode(query.node), name = upperName(query.name);
    verb::ObjectSetQuery verb;
    verb.node = node;
    verb.owner = orAll(query.owner);
    verb.objectSetName = name;
    verb.objectSetType = query.type;
    verb.descr = query.description;
    verb.insDateLowerBound = query.inserted.from;
    verb.insDateUpperBound = query.inserted.to;
    verb.expDateLowerBound = query.expires.from;
    verb.expDateUpperBound = query.expires.to;
    verb.objectSetDataType = query.dataType;
    verb.tocReqd = query.withTocOnly;
    return reportSend(sendQuery(session, verb), "cuObjectSetQuery", verb.code);
}

Rc cuObjectSetQryResp(AnswerLoop& answers, SessionObject& session, ObjectSet& set) {
    verb::ObjectSetInsNorm answer;
    if (Rc rc = answers.next(answer); rc.failed()) return tellAbort(rc, "cuObjectSetQryResp");
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    set.nodeName = answer.nodeName.text(rules);
    set.platform = answer.platform.text(rules);
    set.domainName = answer.domainName.text(rules);
    set.name = answer.objectSetName.text(rules);
    set.description = answer.descr.text(rules);
    set.command = answer.command.text(rules);
    set.language = answer.langAttr.text(rules);
    set.serverName = answer.serverName.text(rules);
    for (auto [list, field] :
         {std::pair(&set.fsNames, answer.fsNameList), {&set.nodeNames, answer.nodeNmList}}) {
        list->clear();
        if (Rc rc = cuExtractVchar(VF_TEXT, field, *list, rules); rc.failed()) return rc;
    }
    set.type = answer.objectSetType;
    set.dataType = answer.dataType;
    set.baseDataType = answer.baseDataType;
    set.hasToc = answer.tocExists == 1;
    set.retention = answer.retention;
    set.generationDate = answer.generationDate;
    set.objId = answer.objId;
    set.baseObjId = answer.baseObjId;
    set.protocol = answer.protocol;
    return {};
}

Rc hlQryBackupSet(SessionObject& session, const SetQuery& query, SetVolumes& volumes,
                  std::vector<ObjectSet>& sets) {
    if (!sessTestFuncMap(session, ServerFunction::version3_5)) return rc::notOffered;
    if (Rc rc = cuObjectSetQuery(session, query); rc.failed()) return rc;
    AnswerLoop answers(session, answeringVolumes(session, volumes));
    ObjectSet set;
    Rc rc;
    while ((rc = cuObjectSetQryResp(answers, session, set)).ok()) {
        if (set.protocol < firstUnreadableProtocol)
            sets.push_back(set);
        else
            ZAR_TRACE(TR_SESSION,
                      "hlQueryBackupSet: cannot process: %s  Skipping. Uplevel server generated backupset.\n",
                      set.name);
    }
    return endOf(rc);
}

// --- Their descriptions ---

Rc cuObjectDescQry(SessionObject& session, const DescriptionQuery& query, std::uint8_t setType) {
    const std::u16string node = upperNode(query.node);
    verb::ObjectDescQry verb;
    verb.node = node;
    verb.descr = query.description;
    verb.owner = orAll(query.owner);
    verb.insDateLowerBound = query.inserted.from;
    verb.insDateUpperBound = query.inserted.to;
    verb.objectSetType = setType;
    return reportSend(sendQuery(session, verb), "cuObjectDescQry", verb.code);
}

Rc cuObjectDescQryResp(AnswerLoop& answers, SessionObject& session, ArchiveDescription& description) {
    verb::ObjectDescQryResp answer;
    if (Rc rc = answers.next(answer); rc.failed()) return tellAbort(rc, "cuObjectDescQryResp");
    description = {};
    description.description = answer.descr.text(session.textRules().with(Unicode::byMarker));
    description.owner = answer.owner.text(session.textRules().with(Unicode::byMarker));
    description.fsID = 1;  // sets have none of their own
    description.insDate = answer.insDate;
    description.version = answer.descrVer;
    return {};
}

Rc hlQryUniqueObjDescr(SessionObject& session, const DescriptionQuery& query, std::uint8_t setType,
                       SetVolumes& volumes, std::vector<ArchiveDescription>& descriptions) {
    if (!sessTestFuncMap(session, ServerFunction::version3_5)) return rc::notOffered;
    if (Rc rc = cuObjectDescQry(session, query, setType); rc.failed()) return rc;
    AnswerLoop answers(session, answeringVolumes(session, volumes));
    ArchiveDescription description;
    Rc rc;
    while ((rc = cuObjectDescQryResp(answers, session, description)).ok())
        descriptions.push_back(description);
    return endOf(rc);
}

// --- What is in a set ---

Rc cuFSObjSetQry(SessionObject& session, const SetFileSpaceQuery& query) {
    const std::u16string node = upperNode(query.node);
    const std::u16string name = query.keepCase ? std::u16string(query.setName) : upperName(query.setName);
    verb::FSObjectSetQry verb;
    verb.node = node;
    verb.fsName = query.fsName;
    verb.objSetName = name;
    verb.volType = query.volumeType;
    return reportSend(sendQuery(session, verb, query.unicode), "cuFSObjSetQry", verb.code);
}

Rc cuObjectSetforFSQuery(SessionObject& session, std::u16string_view node, std::u16string_view fsName,
                         Unicode unicode) {
    const std::u16string nodeName = upperNode(node);
    verb::ObjectSetforFSQuery verb;
    verb.node = nodeName;
    verb.fsName = fsName;
    return reportSend(sendQuery(session, verb, unicode), "cuObjectSetforFSQuery", verb.code);
}

Rc cuObjectSetContentsQuery(SessionObject& session, const SetContentsQuery& query) {
    const fileSpec_t& spec = query.spec;
    const auto name = [&](std::u16string_view text) {
        return spec.space->bIsFSCaseSensitive || testFlag(TEST_CASESENSITIVE) ? std::u16string(text)
                                                                              : upperName(text);
    };
    const std::u16string setNode = upperNode(query.setNode), setName = upperName(query.setName);
    const std::u16string node = upperNode(query.node);
    const std::u16string fs = name(spec.fs), hl = name(spec.hl), ll = name(spec.ll);
    verb::ObjectSetContentsQuery verb;
    verb.setNode = setNode;
    verb.setOwner = orAll(query.setOwner);
    verb.objectSetName = setName;
    verb.objectSetType = query.setType;
    verb.node = node;
    verb.owner = orAll(query.owner);
    verb.objType = query.objType;
    verb.fsName = fs;
    verb.hl = hl;
    verb.ll = ll;
    return reportSend(sendQuery(session, verb), "cuObjectSetContentsQuery", verb.code);
}

}  // namespace zar
