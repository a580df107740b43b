/*
 * Announces a backup object to the server and sends the marks that divide and close its data
 * stream. cuBackIns picks the form of the verb by two questions: whether the server knows object
 * groups, and whether file space, class and copy group go by name or by number. The fill functions
 * are templates because the forms share field names but no common type. Each form is filled
 * completely before sendInsert passes it on, so a failure while names or keys are prepared leaves
 * no half-announced object.
 */
#include "verbs/backup_inserts.h"

#include <algorithm>
#include <string>

#include "base/trace/trace.h"
#include "options/policy/policy_object.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/object_keys.h"
#include "verbs/server_names.h"
#include "wire/backup_verbs.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

// Puts the file space in front of the path when the insert asks for it and the object has another
// file space name. With the UNC name "\\host\c$" and the path "\home" the result is
// "\\HOST\C$\home", or "\\HOST\C$|\home" with realFSInHl.
std::u16string pathOf(const BackupInsert& insert) {
    const fileSpec_t& spec = insert.spec;
    if (!insert.fsNameInPath || !hasOtherFsName(spec)) return std::u16string(spec.hl);
    std::u16string path(spec.volAliasInUse ? spec.realFs : spec.fs);
    // Has to come before the path is appended, whose case must not be changed here.
    if (spec.space->isUncFs) upperCase(path);
    if (spec.realFSInHl) path += u'|';
    return path + std::u16string(spec.hl);
}

// What all forms of the verb have.
void fill(auto& verb, const BackupInsert& insert, const ServerName& name) {
    verb.objType = insert.objType;
    verb.hl = name.hl;
    verb.ll = name.ll;
    verb.owner = insert.owner;
    verb.objInfo = insert.objInfo;
    verb.sizeEstimate = insert.sizeEstimate;
    verb.mountWait = insert.mountWait;
}

void fillNumbers(auto& verb, const BackupInsert& insert, const fileSpec_t& place) {
    verb.fsID = place.fsID;
    verb.copyGroup = insert.copyGroup;
    verb.mgmtClass = insert.mgmtClass;
}

// Forms that name file space, class and copy group.
struct PlaceNames {
    // Looks up the class by its number in the active policy set, once for both the class name and
    // the copy group name.
    PlaceNames(const SessionObject& session, const BackupInsert& insert)
        : policy(session.policy->psqGetPolicySet(psqHandle::Which::active)),
          mgmtClass(psqGetMCByNumber(policy.get(), insert.mgmtClass)) {}

    // Must stay declared before `mgmtClass`: members are initialised in this order, and the search
    // for the class uses the set.
    PolicySetPtr policy;
    // Null when no class was found; fillNames then leaves the names of class and copy group unset.
    const MgmtClass* mgmtClass;
};
void fillNames(auto& verb, const SessionObject& session, const PlaceNames& names,
               std::u16string_view fsName) {
    verb.nodeName = session.attr.names.node();
    verb.platform = session.attr.platform;
    if (names.policy) verb.domainName = names.policy->domainName;
    verb.fsName = fsName;
    if (!names.mgmtClass) return;
    verb.mgmtClassName = names.mgmtClass->name;
    // A class may have no copy group for backups, so the pointer is checked first.
    if (names.mgmtClass->backup) verb.copyGroupName = names.mgmtClass->backup->name;
}

// Names are used from server version 5.2 on, provided there is a file space name to send and the
// test flag doesn't forbid it. Otherwise the numbers go out.
bool takesNames(SessionObject& session, std::u16string_view fsName) {
    return !testFlag(TEST_NONORMVERB) && !fsName.empty() &&
           sessTestFuncMap(session, ServerFunction::version5_2);
}

Rc sendInsert(SessionObject& session, const auto& verb, Unicode unicode) {
    const Rc rc = send(session, verb, unicode);
    if (rc.failed()) ZAR_TRACE(TR_SESSION, "cuBackIns: Received rc: %d trying to send BackIns verb\n", rc);
    return reportSend(rc, "cuBackIns", verb.code);
}

// For servers without groups: they know no tokens and no headers of the client.
Rc cuBackInsPrev(SessionObject& session, const BackupInsert& insert) {
    const fileSpec_t& spec = insert.spec;
    // Takes the path as it is in the spec, without pathOf(), so fsNameInPath has no effect on
    // servers without groups.
    const ServerName name(session, spec.hl, spec.ll, spec.space->dirDelimiter);
    if (const std::u16string_view fsName = serverFsName(spec); takesNames(session, fsName)) {
        const PlaceNames names(session, insert);
        verb::BackInsNorm verb;
        fill(verb, insert, name);
        fillNames(verb, session, names, fsName);
        return sendInsert(session, verb, unicodeOf(spec));
    }
    verb::BackIns verb;
    fill(verb, insert, name);
    fillNumbers(verb, insert, spec);
    return sendInsert(session, verb, unicodeOf(spec));
}

}  // namespace

Rc cuBackIns(SessionObject& session, const BackupInsert& insert) {
    // Comes first, since the forms below have fields for tokens and client headers that such a
    // server does not know.
    if (!sessTestFuncMap(session, ServerFunction::objectGroups)) return cuBackInsPrev(session, insert);
    const ServerName name(session, pathOf(insert), insert.spec.ll, insert.spec.space->dirDelimiter);
    // An empty token and one of 32 zero bytes both count as none, because any_of finds no byte
    // other than 0.
    const bool hasToken = std::any_of(insert.recogToken.begin(), insert.recogToken.end(),
                                      [](std::uint8_t byte) { return byte != 0; });
    const std::uint8_t sendHeader = !insert.clientDataHdr.empty();

    const std::u16string_view fsName = serverFsName(insert.spec);
    if (!takesNames(session, fsName)) {
        verb::BackInsEnhanced verb;
        fill(verb, insert, name);
        fillNumbers(verb, insert, insert.spec);
        if (hasToken) verb.recogToken = insert.recogToken;
        verb.clientDataHdr = insert.clientDataHdr;
        verb.sendClientHdr = sendHeader;
        return sendInsert(session, verb, unicodeOf(insert.spec));
    }

    const PlaceNames names(session, insert);
    // Declared outside the condition because the verb below takes it in either case; it stays
    // empty without a password or before server version 5.3.
    Secret key;
    if (const Secret& password = insert.spec.extras->encrKeyPassword;
        !password.empty() && sessTestFuncMap(session, ServerFunction::version5_3))
        if (Rc rc = cuPutObjectKey(session, password, key); rc.failed()) return rc;
    verb::BackInsNormEnhanced verb;
    // The same condition as for the key above.
    verb.version = sessTestFuncMap(session, ServerFunction::version5_3) ? 3 : 0;
    fill(verb, insert, name);
    fillNames(verb, session, names, fsName);
    verb.clientDataHdr = insert.clientDataHdr;
    verb.sendClientHdr = sendHeader;
    verb.clientEncrKey = key;
    // Three cases: a token that the test flag suppresses is replaced by the bypass mark, a token
    // otherwise goes out, and without one the mark depends on the object type.
    if (hasToken && testFlag(TEST_BYPASSRECOGTOKEN)) {
        ZAR_TRACE(TR_VERBINFO, "Bypassing subfile recognition token.\n");
        verb.bypassRecogToken = 1;
    } else if (hasToken) {
        verb.recogToken = insert.recogToken;
    } else {
        // Becomes 1 for a delta, which would normally come with a token, and 0 for other objects.
        verb.bypassRecogToken = insert.objType == ObjType::delta;
    }
    return sendInsert(session, verb, unicodeOf(insert.spec));
}

// Sends at most one marker per call, metadata before data. If both are due, the first call sends
// type 1, the second type 2, and a third sends nothing and succeeds.
Rc cuSendMarker(SessionObject& session, sendMarkerState& markers) {
    constexpr std::uint8_t metadata = 1, data = 2;
    ZAR_TRACE(TR_GENERAL, "Enter cuSendMarker() protocol <%d>, MetadataMarker <%d> DataMarker <%d>\n",
              int{markers.markerProtocol}, int{markers.metadataMarker}, int{markers.dataMarker});
    if (!markers.markerProtocol || (!markers.metadataMarker && !markers.dataMarker)) return {};
    verb::StreamMarker marker;
    // Has to be chosen before the next statement, which clears the very flag it is chosen by. The
    // flag is cleared before sending, so it stays cleared even when the send fails.
    marker.type = markers.metadataMarker ? metadata : data;
    (markers.metadataMarker ? markers.metadataMarker : markers.dataMarker) = false;
    const Rc rc = send(session, marker);
    ZAR_TRACE(TR_GENERAL, "Exit cuSendMarker() rc is %d\n", rc);
    return rc;
}

Rc cuSendEndDataStream(SessionObject& session, ByteView digest) {
    // Checked before anything is sent, so the conversation is unchanged when the server is too
    // old.
    if (!sessTestFuncMap(session, ServerFunction::version6_2)) return rc::serverTooOld;
    verb::EndDataStream end;
    // Servers from 7.1 on get version 2 of the verb, those from 6.2 up to that get version 1.
    end.version = sessTestFuncMap(session, ServerFunction::version7_1) ? 2 : 1;
    end.MD5Value = digest;
    return send(session, end);
}

}  // namespace zar
