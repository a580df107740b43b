/*
 * Turns the server's answers about objects and file spaces of API applications into ApiObject and
 * ApiFileSpaceRecord. For objects, nextObject takes the next verb from the answer loop, tries the
 * expected forms in turn and hands the matching one to takeObject, which fills the names, policy
 * and record and has ApiNetToAttrib decode the attribute block. An unreadable block fails just
 * that call, so the caller can go on to the next object. File spaces come through cuGetFSQryResp
 * and are completed with dates from the local replication table.
 */
#include "verbs/api_answers.h"

#include "base/codes.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "localdb/node_replication_table.h"
#include "options/codes.h"
#include "options/policy/policy_object.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/answer_records.h"
#include "verbs/server_names.h"
#include "wire/archive_verbs.h"
#include "wire/object_info.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

bool isApplication(std::uint8_t client) {
    return client == 2 || client == 3;
}

// What an application stored before its blocks had the form of all others.
Rc readFirstForm(ByteView block, apiObjInfo_t& info) {
    // The length stands in bytes 2 and 3 and the content follows at once: 4, 0, 0, 1, 'x', 'y'
    // gives "x", and the byte left over is ignored. The other fields keep the defaults that the
    // caller has set.
    ByteReader reader(block);
    reader.skip(2);
    const ByteView content = reader.take(reader.u16());
    if (!reader.ok()) return rc::attributesUnreadable;
    info.content.assign(content.begin(), content.end());
    return {};
}

// Asked only for encrypted objects. With neither AES bit set the answer is des56, not none, and
// aes128 wins if both are set.
EncrAlg algorithmOf(std::uint8_t moreFlags) {
    if (moreFlags & ObjectInfo::aes128) return EncrAlg::aes128;
    return moreFlags & ObjectInfo::aes256 ? EncrAlg::aes256 : EncrAlg::des56;
}

// One body for several verbs: the requires blocks take the fields that a form has and compile to
// nothing for the others.
Rc takeObject(const auto& verb, SessionObject& session, bool members, const char* receiver,
              ApiObject& object) {
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    const PolicySetPtr policy = session.policy->psqGetPolicySet(psqHandle::Which::alternate);
    // Replaces the whole record, so it must come before the base restore order is set for images
    // below.
    takeRecord(verb, object.record, members);
    object.hl = verb.hl.text(rules);
    object.ll = verb.ll.text(rules);
    // Calling back() on an empty string is undefined. Otherwise the last character of hl serves as
    // the delimiter: "\db\" and "table" give an ll of "\table".
    if (!object.hl.empty())
        ExtractSlashHack(object.hl, object.ll, object.hl.back(), cuGetSessAppType(session));
    object.owner = verb.owner.text(rules);
    object.copyGroup = verb.copyGroup;
    object.mgmtClassNumber = verb.mgmtClass;
    object.mgmtClass = sharedClass(policy, psqGetMCByNumber(policy.get(), verb.mgmtClass));
    if constexpr (requires { verb.versId; }) {
        object.fsID = verb.fsID;
        object.mediaClass = verb.mediaClass;
    }
    if constexpr (requires { verb.descr; }) object.description = verb.descr.text(rules);
    // The caller may reuse the object, and the base of an earlier image must not stay with this
    // one.
    object.baseInfo.reset();
    if constexpr (requires { verb.baseObjInfo; }) {
        object.isGroupLeader = verb.isGroupLeader != 0;
        if (sessTestFuncMap(session, ServerFunction::version5_2)) object.tocStatus = verb.tocStatus;
        const bool isImage = verb.objType == ObjType::imageBase || verb.objType == ObjType::imageDelta;
        if (isImage) object.record.baseRestoreOrder = verb.baseRestoreOrder;
        // An image without a base block leaves baseInfo empty. A base block that can't be read
        // ends the call before the object's own block is looked at.
        if (isImage && !verb.baseObjInfo.empty())
            if (Rc rc = ApiNetToAttrib(verb.baseObjInfo, object.baseInfo.emplace()); rc.failed()) return rc;
    }
    // Comes last, so that even with an unreadable block the object has its names, which the trace
    // prints.
    const Rc rc = ApiNetToAttrib(verb.objInfo, object.info);
    if (rc.failed())
        ZAR_TRACE(TR_API, "%s: unknown objInfo header format:%lx,%s,%s\n", receiver, object.fsID, object.hl,
                  object.ll);
    return rc;
}

// Verbs are the forms the server may answer with, tried in the order given.
template <class... Verbs>
Rc nextObject(AnswerLoop& answers, SessionObject& session, bool members, const char* receiver,
              ApiObject& object) {
    if (Rc rc = answers.next(); rc.failed()) {
        // The end of the answers and "no match" are normal outcomes and are not traced as aborts.
        if (rc.number() > 0 && rc != rc::finished && rc != Rc(abortReason::noMatch))
            ZAR_TRACE(TR_API, "%s: Server aborted txn, reason = %u\n", receiver, rc);
        return rc;
    }
    Rc result = rc::outOfSequence;
    const auto takeIf = [&]<class Verb>(Verb verb) {
        // A verb that can't be read as this form leads on to the next one. Once it can be read,
        // the form is settled, even if takeObject then fails.
        if (answers.verb().read(verb).failed()) return false;
        result = takeObject(verb, session, members, receiver, object);
        return true;
    };
    // The fold stops at the first form that fits. An attribute error therefore returns here and
    // doesn't reach refuse, which is for verbs that fit no form.
    if ((takeIf(Verbs()) || ...)) return result;
    ZAR_TRACE(TR_API, "%s: Out of sequence verb received; EndTxn wanted\n", receiver);
    return answers.refuse(0);
}

}  // namespace

// Bytes 3 and 4 hold the content's length, byte 7 the client, 8 to 15 the size estimate, and 18
// and 19 the flags. On failure the content is empty, but header fields may already be set, so
// callers must go by the code returned.
Rc ApiNetToAttrib(ByteView block, apiObjInfo_t& info) {
    info = {};
    // An empty block counts as version 0 and is refused by the check at the end.
    const std::uint8_t major = block.empty() ? std::uint8_t(0) : block[0];
    if (major == 3 || major == 4) return readFirstForm(block, info);

    constexpr std::uint8_t firstWithFlags = 7, firstWithDedup = 9;
    ByteReader reader(block);
    reader.skip(3);
    const std::uint16_t length = reader.u16();
    reader.skip(2);
    const std::uint8_t client = reader.u8();
    info.sizeEstimate = reader.u64();
    reader.skip(2);
    const std::uint8_t flags = reader.u8(), moreFlags = reader.u8();
    // From version 7 on the header has two more bytes, build and mod: content starts at 22 instead
    // of 20. Reading them for an older block would swallow the first two bytes of its content.
    if (major >= firstWithFlags) {
        info.compressed = flags & ObjectInfo::compressed;
        info.build = reader.u8();
        info.mod = reader.u8();
        if (flags & ObjectInfo::encrypted) {
            info.ownKey = moreFlags & ObjectInfo::ownKey;
            info.encryption = algorithmOf(moreFlags);
        }
        // The bit is ignored in versions 7 and 8.
        info.clientDedup = major >= firstWithDedup && (moreFlags & ObjectInfo::clientDedup);
    }
    const ByteView content = reader.take(length);
    // One check after all reads: reader.ok() also covers a header cut short and a length beyond
    // the block's end, such as 4 with three bytes left.
    if (major < 5 || major > ObjectInfo::currentMajor || !isApplication(client) || !reader.ok())
        return rc::attributesUnreadable;
    info.content.assign(content.begin(), content.end());
    return {};
}

Rc apicuGetArchQryResp(AnswerLoop& answers, SessionObject& session, ApiObject& object) {
    return nextObject<verb::ArchQryRespEnhanced2, verb::ArchQryResp>(answers, session, false,
                                                                     "apicuGetArchQryResp", object);
}

Rc apicuGetBackQryResp(AnswerLoop& answers, SessionObject& session, ApiObject& object,
                       BackupAnswers::Members members) {
    // Members are asked for only from a server that has version5_2, whatever the caller wants.
    const bool wanted =
        members == BackupAnswers::Members::yes && sessTestFuncMap(session, ServerFunction::version5_2);
    return nextObject<verb::BackQryRespEnhanced3, verb::BackQryRespEnhanced2, verb::BackQryResp,
                      verb::BackActiveQryResp>(answers, session, wanted, "apicuGetBackQryResp", object);
}

Rc apicuGetFSQryResp(AnswerLoop& answers, SessionObject& session, ApiFileSpaceRecord& fileSpace) {
    fileSpace = {};
    if (const Rc rc = cuGetFSQryResp(answers, session, fileSpace.record); rc.failed()) return rc;
    using NodeReplicationTable::DataType;
    // The pairs hold references, so the loop writes straight into fileSpace.
    const std::pair<DataType, dsDate&> dates[] = {{DataType::backup, fileSpace.localBackOpDate},
                                                  {DataType::archive, fileSpace.localArchOpDate},
                                                  {DataType::spaceManaged, fileSpace.localSpMgOpDate}};
    for (const auto& [type, date] : dates)
        (void)NodeReplicationTable::getLastStoreDate(
            type, session.attr.primaryServerName, session.attr.names.node(), fileSpace.record.fsName, date);
    return {};
}

}  // namespace zar
