#include "verbs/backup_answers.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/codes.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "verbs/answer_records.h"
#include "verbs/network_attributes.h"
#include "wire/archive_verbs.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

constexpr std::size_t longestPath = 6000;  // bytes, as it came

// "a.txt" becomes "a.txt-SM[20200302040506].txt", so that every version can be restored
// beside the others.
void nameByVersion(std::u16string& name, const dsDate& date) {
    const std::size_t dot = name.rfind(u'.');
    const std::u16string ending = dot == std::u16string::npos ? std::u16string() : name.substr(dot);
    constexpr std::size_t room = 512, stamp = 20, shortened = 489;
    const char16_t* between = u"";
    if (name.size() + stamp + ending.size() >= room) {
        name.resize(std::min(name.size(), shortened - std::min(shortened, ending.size())));
        between = u"...";
    }
    name += formatText(u"%s-SM[%4d%02d%02d%02d%02d%02d]%s", between, date.year(), date.month, date.day,
                       date.hour, date.minute, date.second, ending);
}

std::string textOf(const dsDate& date) {
    return formatNarrow("%04d-%02d-%02d %02d:%02d:%02d", date.year(), date.month, date.day, date.hour,
                        date.minute, date.second);
}
std::string textOf(const RestoreOrder& order) {
    return formatNarrow("%u.%u.%u.%u.%u", order[0], order[1], order[2], order[3], order[4]);
}

const char* kindName(ObjType type) {
    switch (type) {
        case ObjType::file:
            return "FILE";
        case ObjType::directory:
            return "DIR";
        case ObjType::delta:
            return "DELTA";
        default:
            return "AGGR";
    }
}

template <class Verb>
constexpr const char* receiverOf() {
    return requires(Verb verb) {
        verb.descr;
    }
    ? "cuGetArchQryResp" : "cuGetBackQryResp";
}

}  // namespace

BackupAnswers::BackupAnswers(SessionObject& session, Members members)
    : answers_(session),
      rules_(session.textRules().with(Unicode::byMarker)),
      policy_(session.policy->psqGetPolicySet(psqHandle::Which::alternate)),
      appType_(static_cast<std::uint32_t>(session.options()->appType)),
      members_(members == Members::yes) {}

// Objects come in rows of the same class.
void BackupAnswers::bind(std::uint32_t mgmtClass, std::uint32_t copyGroup, attrib_t& attrib) {
    if (!lastClass_ || mgmtClass != lastClassNumber_) {
        lastClass_ = sharedClass(policy_, psqGetMCByNumber(policy_.get(), mgmtClass));
        lastClassNumber_ = mgmtClass;
    }
    attrib.mgmtClass = lastClass_;
    attrib.mcNum = mgmtClass;
    attrib.cgNum = copyGroup;
    attrib.flags = 3;  // bound, by default
}

Rc BackupAnswers::takeNames(const Text<VF_HL>& hl, const Text<VF_LL>& ll, BackupObject& object) {
    if (Rc rc = hl.read(object.hl, rules_); rc.failed()) return rc;
    if (hl.wire().size() > longestPath) return rc::nameTooLong;
    if (Rc rc = ll.read(object.ll, rules_, maxLowLevel); rc.failed()) return rc::nameTooLong;
    if (!object.hl.empty()) ExtractSlashHack(object.hl, object.ll, object.hl.back(), appType_);
    return {};
}

// Everything but the verb's own header and end. rc::attributesUnreadable and
// rc::nameTooLong for an object that has to be skipped.
template <class Verb>
Rc BackupAnswers::take(const Verb& verb, BackupObject& object) {
    qryRespObj_t& record = object.record;
    takeRecord(verb, record, members_);
    object.fsID = 0;
    object.attrib = {};
    object.baseAttrib.reset();
    object.mediaClass = 0;
    object.isGroupLeader = object.isDefunct = false;
    object.objInfo = verb.objInfo;
    if constexpr (requires { verb.versId; }) {
        object.fsID = verb.fsID;
        object.mediaClass = verb.mediaClass;
    }
    if constexpr (requires { verb.isGroupLeader; }) object.isGroupLeader = verb.isGroupLeader != 0;
    if constexpr (requires { verb.descr; }) object.description = verb.descr.text(rules_);

    if (Rc rc = takeNames(verb.hl, verb.ll, object); rc.failed()) {
        (void)trMsgPrintfIf(TR_VERBINFO, 14056, u"", object.hl, object.ll);
        return rc;
    }
    if constexpr (requires { verb.isGroupLeader; }) {
        object.isDefunct = verb.defunct == verb::defunctObject;
        if (object.isDefunct) return {};
    }
    bind(verb.mgmtClass, verb.copyGroup, object.attrib);
    if (Rc rc = NetToAttrib(verb.objInfo, object.attrib); rc == rc::attributesUnreadable) {
        if (object.attrib.type == newerFormat) {
            ZAR_TRACE(TR_SESSION, "%s: Unknown objInfo header format: fsID = %lu, hl = %s, ll = %s\n",
                      receiverOf<Verb>(), object.fsID, object.hl, object.ll);
            return {};
        }
        (void)errorLogWrite(formatNarrow("%s(): Unknown attribs format for '%s%s', fsID:%lu, skipping\n",
                                         receiverOf<Verb>(), object.hl, object.ll, object.fsID));
        return rc;
    }
    if constexpr (requires { verb.baseObjInfo; }) {
        if (record.isDelta()) {
            bind(verb.mgmtClass, verb.copyGroup, object.baseAttrib.emplace());
            if (!verb.baseObjInfo.empty() &&
                NetToAttrib(verb.baseObjInfo, *object.baseAttrib) == rc::attributesUnreadable)
                return rc::attributesUnreadable;
        }
    }
    if (appType_ != applTypeApi && !testFlag(TEST_CASESENSITIVE))
        CnvtName(verb.objInfo, object.hl, object.ll);
    if (testFlag(TEST_GETALLVERSIONS) && record.objType == ObjType::file)
        nameByVersion(object.ll, record.insDate);
    if (traceOn(TR_VERBINFO) || traceOn(TR_ARVEX)) trace(object, verb.owner.text(rules_));
    return {};
}

Rc BackupAnswers::takeRecon(const auto& verb, BackupObject& object) {
    object = {};
    object.action = verb.action;
    qryRespObj_t& record = object.record;
    record.objId = verb.objId;
    record.restoreOrder = verb.restoreOrder;
    ByteView baseInfo;
    if constexpr (requires { verb.groupType; }) {
        record.objType = verb.objType;
        record.groupType = verb.groupType;
        record.groupObjId = verb.groupObjId;
        if (record.isDelta()) {
            record.baseRestoreOrder = verb.baseRestoreOrder;
            baseInfo = verb.baseObjInfo;
        }
    }
    if (Rc rc = takeNames(verb.hl, verb.ll, object); rc.failed()) return rc;
    if (verb.action == reconNameOnly) {
        if (NetToAttrib(verb.objInfo, object.attrib).failed()) object.attrib = {};
        return {};
    }
    object.objInfo = verb.objInfo;
    Rc rc = NetToAttrib(verb.objInfo, object.attrib);
    if (rc != rc::attributesUnreadable && record.isDelta())
        rc = NetToAttrib(baseInfo, object.baseAttrib.emplace());
    if (rc == rc::attributesUnreadable) {
        (void)trMsgPrintfIf(TR_SESSION, 20729, object.fsID, object.hl, object.ll);
        return rc;
    }
    if (appType_ != applTypeApi) CnvtName(verb.objInfo, object.hl, object.ll);
    return {};
}

void BackupAnswers::trace(const BackupObject& object, std::u16string_view owner) const {
    const qryRespObj_t& record = object.record;
    ZAR_TRACE(TR_ARVEX,
              "PARVEX - cuGetBackQryResp: object type: %s, active: %s, migrState: %d, dir path: '%s', file "
              "name: '%s'\n",
              kindName(record.objType), record.isActive() ? "A" : "I",
              (object.attrib.flags & attribFlag::migrState) >> 11, object.hl, object.ll);
    if (!traceOn(TR_VERBINFO)) return;
    (void)trMsgPrintfIf(
        TR_VERBINFO, 20730,
        formatNarrow("%s%s, fsID: %u, %s, %s, objId: %lu", object.hl, object.ll, object.fsID,
                     cuObjTypeName(record.objType), record.isActive() ? "active" : "inactive", record.objId));
    (void)trMsgPrintfIf(TR_VERBINFO, 20723, object.attrib.type, std::to_string(object.attrib.fileSize),
                        object.attrib.mcNum, object.attrib.cgNum, owner);
    ZAR_TRACE(TR_VERBINFO, "           objInfoSize: %d\n", object.objInfo.size());
    ZAR_TRACE(TR_VERBINFO, "                  insDate: %s, expDate: %s, restOrder: %s, mediaClass: %s\n",
              textOf(record.insDate), textOf(record.expDate), textOf(record.restoreOrder),
              cuMediaClassName(object.mediaClass));
    if (!object.description.empty()) (void)trMsgPrintfIf(TR_VERBINFO, 20734, object.description);
    for (const GroupMember& member : record.groupMembers)
        ZAR_TRACE(TR_VERBINFO, " group Type %d ID %lu\n", member.groupType, member.objectId);
}

// An answer of one kind, if it is one: then `result` tells how it went.
template <class Verb>
bool BackupAnswers::takeIf(BackupObject& object, Rc& result) {
    if (!answers_.verb().is<Verb>()) return false;
    Verb verb;
    if (answers_.verb().read(verb).failed())
        result = answers_.refuse(Verb::code);
    else if constexpr (requires { verb.action; })
        result = takeRecon(verb, object);
    else
        result = take(verb, object);
    return true;
}

struct BackupAnswers::Notes {
    MessageNumber aborted, unexpected;
};

template <class Newest, class... Older>
Rc BackupAnswers::next(BackupObject& object, const Notes& notes) {
    while (true) {
        if (Rc rc = answers_.next(); rc.failed()) {
            const bool aborted = rc.number() > 0 && rc != rc::finished && rc != Rc(abortReason::noMatch);
            if (aborted) (void)trMsgPrintfIf(TR_SESSION, notes.aborted, rc);
            return rc;
        }
        Rc rc;
        if (!takeIf<Newest>(object, rc) && !(takeIf<Older>(object, rc) || ...)) {
            (void)trMsgPrintfIf(TR_SESSION, notes.unexpected);
            return answers_.refuse(Newest::code);
        }
        if (rc != rc::attributesUnreadable && rc != rc::nameTooLong) return rc;
        ++skipped_;
    }
}

Rc cuGetBackQryResp(BackupAnswers& answers, BackupObject& object) {
    return answers.next<verb::BackQryRespEnhanced3, verb::BackActiveQryResp, verb::BackQryRespEnhanced2,
                        verb::BackQryResp>(object, {.aborted = 20731, .unexpected = 20732});
}

Rc cuGetArchQryResp(BackupAnswers& answers, BackupObject& object) {
    return answers.next<verb::ArchQryRespEnhanced2, verb::ArchQryResp>(
        object, {.aborted = 20725, .unexpected = 20726});
}

Rc cuGetPitReconQryResp(BackupAnswers& answers, BackupObject& object) {
    return answers.next<verb::PITReconQryRespEnh, verb::PITReconQryResp>(
        object, {.aborted = 20731, .unexpected = 20732});
}

}  // namespace zar
