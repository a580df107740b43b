/*
 * Turns query descriptions into verbs and sends them; the answers are left for the caller to read,
 * except in cuQryNumber, which reads its own. Names are first brought into the server's form and
 * kept in local objects, which must outlive the send because the verbs refer to them. cuBackQryEnh
 * falls back to cuBackQry for servers without object groups, and both share one fill function.
 * Failures of the send go through reportSend together with the name of the function.
 */
#include "verbs/backup_queries.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "session/conversation/answer_loop.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/query_transaction.h"
#include "verbs/server_names.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

// The names of a query, which the verb only looks at.
struct QueryNames {
    // Upper-cases path and last name by separate rules: the path by what upperSystemStatePath
    // decides for the spec, the last name by the application type and whether the file space is
    // case sensitive.
    QueryNames(SessionObject& session, const BackupQuery& query, std::u16string_view path)
        : node(upperNode(query.node)), object(session, path, query.spec.ll, query.spec.space->dirDelimiter) {
        upperSystemStatePath(object.hl, query.spec, cuGetSessAppType(session));
        cuUpperNameForServer(object.ll, cuGetSessAppType(session), query.spec.space->bIsFSCaseSensitive);
    }

    std::u16string node;
    ServerName object;
};

// The file space that stands in front of the path of an object that has another one now.
std::u16string realFsInPath(const fileSpec_t& spec) {
    // Empty for an object that still has its own file space name, so callers can put the result in
    // front of the path without asking.
    if (!hasOtherFsName(spec)) return {};
    std::u16string name(spec.volAliasInUse ? spec.realFs : spec.fs);
    // With an alias, the real name "\\h\c$" and realFSInHl the result is "\\h\c$|"; without the
    // alias no bar is added.
    if (spec.volAliasInUse && spec.realFSInHl) name += u'|';
    return name;
}

void fill(auto& verb, const BackupQuery& query, const QueryNames& names, const char* sender) {
    verb.node = names.node;
    verb.fsID = query.spec.fsID;
    verb.objType = query.objType;
    verb.hl = names.object.hl;
    verb.ll = names.object.ll;
    // Both names follow the same rule for wildcards; set for one of them alone, the pair would be
    // matched inconsistently.
    verb.hl.wildcards = verb.ll.wildcards = query.wildcards;
    verb.copyGroup = query.copyGroup;
    verb.mgmtClass = query.mgmtClass;
    verb.owner = orAll(query.owner);
    // For a point in time the state asked for is ignored: a version that was active on that day
    // may have been replaced since, and asking for active ones would miss it.
    verb.objState = query.pitDate.isZero() ? query.objState : ObjState::any;
    verb.ordering = query.ordering;
    verb.pitRestDate = query.pitDate;
    const char* const mode = query.wildcards == SELECTENCODE ? "SELECTENCODE" : "DOENCODE";
    ZAR_TRACE(TR_VERBINFO, "%s(): %s for VF_HL %s\n", sender, mode, names.object.hl);
    ZAR_TRACE(TR_VERBINFO, "%s(): %s for VF_LL %s\n", sender, mode, names.object.ll);
}

}  // namespace

// Carries no names, owner or state, just the file space and the type.
Rc cuBackActiveQry(SessionObject& session, std::uint32_t fsID, ObjType objType) {
    verb::BackActiveQry verb;
    verb.fsID = fsID;
    verb.objType = objType;
    return reportSend(sendQuery(session, verb), "cuBackActiveQry", verb.code);
}

Rc cuBackQry(SessionObject& session, const BackupQuery& query) {
    const std::u16string prefix = realFsInPath(query.spec);
    // Not const, because the path is upper-cased together with the prefix and the prefix is then
    // copied back over its first characters. That relies on the conversion keeping the number and
    // position of the characters, and it must be done before the verb is filled.
    QueryNames names(session, query, prefix + std::u16string(query.spec.hl));
    // The real name keeps its own case.
    if (query.spec.realFSInHl) std::copy(prefix.begin(), prefix.end(), names.object.hl.begin());

    verb::BackQry verb;
    fill(verb, query, names, "cuBackQry");
    return reportSend(sendQuery(session, verb, unicodeOf(query.spec)), "cuBackQry", verb.code);
}

Rc cuBackQryEnh(SessionObject& session, const BackupQuery& query) {
    // The older query has no place for version number, open groups, table of contents token,
    // mostGone or defunct, so these have no effect on such servers.
    if (!sessTestFuncMap(session, ServerFunction::objectGroups)) return cuBackQry(session, query);
    // The path goes without the real file space name here, unlike in cuBackQry.
    const QueryNames names(session, query, query.spec.hl);
    verb::BackQryEnhanced3 verb;
    fill(verb, query, names, "cuBackQryEnh");
    verb.versId = query.versionId;
    // Asks for peer groups when group members are wanted; other object types are not restricted to
    // a group type.
    verb.groupType = query.objType == ObjType::groupMember ? groupType::peer : groupType::none;
    if (query.openGroups) verb.avoidGroupInfo = verb::withOpenGroups;
    verb.tocSetToken = query.tocSetToken;
    verb.mostGone = query.mostGone;
    if (query.defunct) verb.defunct = verb::defunctObject;
    return reportSend(sendQuery(session, verb, unicodeOf(query.spec)), "cuBackQryEnh", verb.code);
}

Rc cuBackQryGroups(SessionObject& session, const GroupQuery& query) {
    const std::u16string node = upperNode(query.node);
    std::u16string path;
    Unicode unicode = Unicode::no;
    // Without a directory, or with an empty path in it, the path stays empty and the query goes
    // out without Unicode.
    if (query.below && !query.below->hl.empty()) {
        path = query.below->hl;
        const char16_t delimiter = query.below->space->dirDelimiter;
        // The path is known not to be empty here, which back() requires. "\home" becomes "\home\",
        // while a path that ends with the delimiter stays as it is.
        if (path.back() != delimiter) path += delimiter;
        cuUpperNameForServer(path, cuGetSessAppType(session), query.below->space->bIsFSCaseSensitive);
        unicode = unicodeOf(*query.below);
    }
    verb::BackQryGroups verb;
    verb.node = node;
    verb.fsID = query.fsID;
    verb.owner = query.owner;
    verb.groupType = query.groupType;
    verb.grpLeader = query.leader;
    verb.objType = query.objType;
    verb.hl = path;
    verb.objState = query.objState;
    verb.tocSetToken = query.tocSetToken;
    verb.ordering = query.ordering;
    // Left at its default for servers before 6.3.3, even if the caller has set it.
    if (sessTestFuncMap(session, ServerFunction::version6_3_3)) verb.avoidGroupInfo = query.avoidGroupInfo;
    return reportSend(sendQuery(session, verb, unicode), "cuBackQryGroups", verb.code);
}

Rc cuPitReconQry(SessionObject& session, const PitReconQuery& query) {
    std::u16string node(query.node);
    cuUpperNameW(node);
    verb::PITReconQry verb;
    verb.node = node;
    verb.fsID = query.fsID;
    verb.objType = query.objType;
    verb.action = query.action;
    verb.fromDate = query.fromDate;
    verb.toDate = query.toDate;
    verb.fromNumber = query.fromNumber;
    verb.toNumber = query.toNumber;
    return reportSend(sendQuery(session, verb), "cuPitReconQry", verb.code);
}

Rc cuQryNumber(SessionObject& session, std::uint64_t& number, const dsDate& then) {
    // Set before anything can fail, so the caller finds 0 and no old value after an error.
    number = 0;
    if (const Rc rc = cuPitReconQry(session, {.action = reconcileAction::number, .toDate = then});
        rc.failed())
        return rc;
    AnswerLoop answers(session);
    verb::PITReconQryRespEnh answer;
    const Rc rc = answers.next(answer);
    // Without a date the number is in objId, with a date in groupObjId. The test must use the same
    // `then` that was sent in the query.
    if (rc.ok()) number = then.isZero() ? answer.objId : answer.groupObjId;
    // These two aborts mean that there is no number to give. They become a success with `number`
    // still 0, so a caller has to look at the number and not just at the result.
    const bool hasNone = rc == Rc(abortReason::noMatch) || rc == Rc(abortReason::notServed);
    return rc == rc::finished || hasNone ? rc::success : rc;
}

}  // namespace zar
