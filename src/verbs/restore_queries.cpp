/*
 * Asks the server to restore by name pattern, and lists and cancels restores that were
 * interrupted. Pattern brings the names of a request into the server's form and toServerLimit its
 * byte limit into the server's unit, then the verb is filled and sent, in the form that the
 * server's function map allows. A listing goes the other way: cuRestoreQry begins it,
 * cuGetRestQryResp is called until it fails or says finished, and take turns each answer into a
 * RestartableRestore. The sessionNum and restStartTime found there are what cuCancelRestore sends.
 */
#include "verbs/restore_queries.h"

#include <algorithm>
#include <limits>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_diagnostics.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/query_transaction.h"
#include "verbs/server_names.h"
#include "wire/restore_verbs.h"

namespace zar {
namespace {

constexpr std::uint32_t kibi = 1024;

// Old servers count the limit of a transaction in bytes.
std::uint32_t toServerLimit(SessionObject& session, std::uint64_t bytes) {
    const bool inKiB = sessTestFuncMap(session, ServerFunction::version6_2);
    // With version6_2 a limit of 1048576 bytes goes out as 1024, without it as 1048576. The
    // division rounds down.
    const std::uint64_t limit = inKiB ? bytes / kibi : bytes;
    ZAR_TRACE(TR_CONFIG, "sending transaction byte limit in %s: %lu\n", inKiB ? "KILOBYTES" : "BYTES", limit);
    // The cap comes after the conversion, because a count of bytes can outgrow the 32-bit field: 4
    // GiB is 4194304 in KiB and fits, but in bytes it is one too many and goes out as 4294967295.
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>(limit, std::numeric_limits<std::uint32_t>::max()));
}
std::uint32_t fromServerLimit(SessionObject& session, std::uint32_t limit) {
    const bool inKiB = sessTestFuncMap(session, ServerFunction::version6_2);
    ZAR_TRACE(TR_CONFIG, "cuGetRestQryResp: receiving transaction byte limit in %s: %u\n",
              inKiB ? "KILOBYTES" : "BYTES", limit);
    // Undoes toServerLimit, so that callers get KiB from either kind of server: 1048576 from an
    // old one becomes 1024.
    return inKiB ? limit : limit / kibi;
}

// What the server is to match: everything in a directory, or below it where the path ends in "*".
struct Pattern {
    Pattern(const SessionObject& session, const fileSpec_t& spec, bool systemStateCase)
        : hl(spec.hl), ll(spec.ll) {
        const char16_t delimiter = spec.space->dirDelimiter;
        // Testing for empty first keeps back() off an empty string. An empty path becomes the
        // delimiter alone, "\\home" becomes "\\home\\", and "\\home\\*" stays as it is.
        if (hl.empty() || (hl.back() != delimiter && hl.back() != u'*')) hl += delimiter;
        // The path already ends with the delimiter. This has to come before the test for an empty
        // name, so that a name of nothing but the delimiter becomes "*" too.
        if (ll.starts_with(delimiter)) ll.erase(0, 1);
        if (ll.empty()) ll = u"*";
        const bool caseSensitive = spec.space->bIsFSCaseSensitive;
        // The path of a system state follows its own rule of upper and lower case, which needs the
        // whole spec; the name below takes the common rule in both cases.
        if (systemStateCase)
            upperSystemStatePath(hl, spec, cuGetSessAppType(session));
        else
            cuUpperNameForServer(hl, cuGetSessAppType(session), caseSensitive);
        cuUpperNameForServer(ll, cuGetSessAppType(session), caseSensitive);
    }

    std::u16string hl, ll;
};

// Fills either form of the verb, whose common fields have the same names. Verb also decides how
// Pattern treats the case of the path.
template <class Verb>
Rc sendRestore(SessionObject& session, const NoQueryRestoreRequest& request, bool withAgent) {
    const Pattern pattern(session, request.spec, Verb::code == verb::NoQueryRestoreEnh::code);
    const std::u16string node = upperNode(request.node);
    const RestoreParameters& parameters = request.parameters;
    Verb verb;
    verb.node = node;
    verb.fsID = request.spec.fsID;
    verb.objType = parameters.objType;
    verb.owner = orAll(request.owner);
    // Taken from the request itself. The pitRestDate in its parameters is not read here, so
    // whoever repeats a listed restore has to hand that date over as pitDate.
    verb.pitRestDate = request.pitDate;
    verb.confirmsRequested = parameters.confirmsRequested;
    verb.aclInfoRequested = parameters.aclInfoRequested;
    verb.mountWait = parameters.mountWait;
    verb.qualifier.hl = pattern.hl;
    verb.qualifier.ll = pattern.ll;
    verb.includeTopDir = parameters.includeTopDir;
    verb.restart = request.restart;
    // The parameters count in KiB, toServerLimit takes bytes. The product is made in 64 bits,
    // since 4194304 KiB would already wrap to 0 in 32.
    verb.maxTxnByteLimit = toServerLimit(session, std::uint64_t{parameters.maxTxnByteLimit} * kibi);
    verb.minFileSize = parameters.minFileSize;
    verb.options = request.options;
    // Without version4_2 these three keep the verb's own defaults, whatever the request says.
    if (withAgent) {
        verb.processLAN = request.processLAN;
        verb.timeStamp = request.timeStamp;
        verb.stAgentName = request.storageAgent;
    }
    const Rc rc = send(session, verb, unicodeOf(request.spec));
    if (rc.failed()) (void)trMsgPrintfIf(TR_SESSION, 22181, rc);
    return rc;
}

// Takes both forms of the answer. It sets each field of restore, so a caller can pass the same
// object again for the next answer and nothing of the last one stays.
void take(SessionObject& session, const auto& answer, RestartableRestore& restore) {
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    restore.node = answer.node.text(rules);
    restore.owner = answer.owner.text(rules);
    // The server's code for "all" becomes the "*" that callers know, even if more follows the
    // code.
    if (restore.owner.starts_with(matchManyCode)) restore.owner = u"*";
    restore.fsID = answer.fsID;
    restore.hl = answer.qualifier.hl.text(rules);
    restore.ll = answer.qualifier.ll.text(rules);
    cuDecodeWildcardsW(restore.hl);
    cuDecodeWildcardsW(restore.ll);
    // Copied into the vector, so the options outlive the answer they came with.
    restore.options.assign(answer.options.begin(), answer.options.end());

    RestoreParameters& parameters = restore.parameters;
    parameters.restStartTime = answer.restStartTime;
    parameters.pitRestDate = answer.pitRestDate;
    parameters.objType = answer.objType;
    parameters.mountWait = answer.mountWait;
    parameters.includeTopDir = answer.includeTopDir;
    parameters.confirmsRequested = answer.confirmsRequested;
    parameters.requestMigrInfo = answer.requestMigrInfo;
    parameters.aclInfoRequested = answer.aclInfoRequested;
    parameters.maxTxnByteLimit = fromServerLimit(session, answer.maxTxnByteLimit);
    parameters.minFileSize = answer.minFileSize;
    parameters.sessionNum = answer.sessionNum;
}

}  // namespace

Rc cuNoQryRestore(SessionObject& session, const NoQueryRestoreRequest& request) {
    // Has a name so that it lives until the function returns; an unnamed one would end before the
    // send.
    const InstrInterval timed(InstrCategory::dataVerb);
    if (sessTestFuncMap(session, ServerFunction::version5_5))
        return sendRestore<verb::NoQueryRestoreEnh>(session, request, true);
    // From version4_2 up to version5_5 the older verb goes out with the storage agent's fields,
    // before that without them.
    return sendRestore<verb::NoQueryRestore>(session, request,
                                             sessTestFuncMap(session, ServerFunction::version4_2));
}

Rc cuObjNoQryRestore(SessionObject& session, const ObjectSetRestoreRequest& request) {
    const InstrInterval timed(InstrCategory::dataVerb);
    const Pattern pattern(session, request.spec, false);
    const std::u16string setNode = upperNode(request.setNode), node = upperNode(request.node);
    // A copy, because the name is changed in place and the request holds only a view.
    std::u16string setName(request.setName);
    cuUpperNameW(setName);
    const FileSpaceFacts& space = *request.spec.space;
    const std::u16string_view fsName = space.bIsMacHfsFS ? space.macHfsFsName : request.spec.fs.view();

    verb::ObjectNoQueryRestore verb;
    verb.setNode = setNode;
    verb.setOwner = orAll(request.setOwner);
    verb.objectSetName = setName;
    verb.objectSetType = request.setType;
    verb.node = node;
    verb.owner = orAll(request.owner);
    verb.objType = request.objType;
    verb.fsName = orAll(fsName);
    verb.hl = pattern.hl;
    verb.ll = pattern.ll;
    verb.pitDate = request.pitDate;
    verb.includeTopDir = request.includeTopDir;
    verb.confirmsRequested = request.confirmsRequested;
    verb.minFileSize = request.minFileSize;
    // This limit is in bytes already, unlike the one in RestoreParameters, and so is not
    // multiplied.
    verb.maxTxnByteLimit = toServerLimit(session, request.byteLimit);
    verb.lastRequested = request.lastRequested;
    verb.tocSetToken = request.tocSetToken;
    return reportSend(send(session, verb, unicodeOf(request.spec)), "cuObjNoQryRestore", verb.code);
}

Rc cuRestoreQry(SessionObject& session, std::u16string_view node, std::u16string_view owner) {
    const std::u16string nodeName = upperNode(node);
    verb::RestoreQry verb;
    verb.node = nodeName;
    verb.owner = orAll(owner);
    const Rc rc = sendQuery(session, verb);
    if (rc.failed()) (void)trMsgPrintfIf(TR_SESSION, 22227, rc);
    return rc;
}

Rc cuGetRestQryResp(AnswerLoop& answers, SessionObject& session, RestartableRestore& restore) {
    if (Rc rc = answers.next(); rc.failed()) {
        // The end of the list and a list without a match are no errors, so they are not logged.
        // The caller still gets them, noMatch included, and has to tell them apart from a real
        // failure.
        if (rc.number() > 0 && rc != rc::finished && rc != Rc(abortReason::noMatch))
            (void)errorLogWrite(formatNarrow("cuGetRestQryResp: Server aborted txn, reason: %u\n", rc));
        return rc;
    }
    // The newer form is tried first, then the older one. Until one of them has been read, restore
    // is left untouched.
    if (verb::RestoreQryEnhResp answer; answers.verb().read(answer).ok())
        take(session, answer, restore);
    else if (verb::RestoreQryResp old; answers.verb().read(old).ok())
        take(session, old, restore);
    else
        return answers.refuse(verb::RestoreQryResp::code);
    return {};
}

// The server ends this transaction.
Rc cuCancelRestore(SessionObject& session, const RestoreParameters& restore) {
    verb::CancelRestore verb;
    // These two fields name the restore; nothing else of the parameters is read, so they have to
    // come unchanged from the listing.
    verb.sessionNum = restore.sessionNum;
    verb.restStartTime = restore.restStartTime;
    if (Rc rc = sendQuery(session, verb); rc.failed()) return reportSend(rc, "cuCancelRestore", verb.code);
    ServerVote answer;
    // That the request was sent says nothing of its success. The server's vote at the end of the
    // transaction does: an abort with reason 7 is returned as 7.
    if (Rc rc = cuGetEndTxn(session, answer); rc.failed()) {
        (void)errorLogWrite(
            formatNarrow("cuCancelRestore: Received rc: %d trying to read a EndTxn verb\n", rc));
        return rc;
    }
    return answer.result();
}

}  // namespace zar
