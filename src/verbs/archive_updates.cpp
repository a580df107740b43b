#include "verbs/archive_updates.h"

#include <algorithm>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/server_names.h"
#include "wire/archive_verbs.h"

namespace zar {
namespace {

const char* nameOf(RetentionSignal signal) {
    switch (signal) {
        case RetentionSignal::event:
            return "EVENT";
        case RetentionSignal::hold:
            return "HOLD";
        case RetentionSignal::release:
            return "RELEASE";
    }
    return nullptr;
}

}  // namespace

Rc cuArchDel(SessionObject& session, std::uint64_t versionId) {
    ZAR_TRACE(TR_VERBINFO, "cuArchDel: Deleting archive object, versId: %ld.%ld\n",
              static_cast<std::uint32_t>(versionId >> 32), static_cast<std::uint32_t>(versionId));
    verb::ArchDel verb;
    verb.versId = versionId;
    return reportSend(send(session, verb), "cuArchDel", verb.code);
}

Rc cuArchUpd(SessionObject& session, const ArchiveUpdate& update) {
    constexpr FourPartVersion first{3, 1, 2, 1};
    const FourPartVersion& server = session.attr.serverVersion;
    const auto number = [](const FourPartVersion& version) {
        return version.version * 1000 + version.release * 100 + version.level * 10 + version.sublevel;
    };
    if (number(server) < number(first)) return rc::serverTooOld;
    verb::ArchUpd verb;
    verb.versId = update.versionId;
    verb.actionVector = update.actions;
    verb.owner = update.owner;
    verb.objInfo = update.objInfo;
    verb.descr = update.description;
    return reportSend(send(session, verb, update.unicode), "cuArchUpd", verb.code);
}

Rc hlArchUpdate(SessionObject& session, const ArchiveUpdate& update) {
    Transaction transaction(session);
    if (Rc rc = transaction.begin(); rc.failed()) return rc;
    if (Rc rc = cuArchUpd(session, update); rc.failed()) return rc;
    return transaction.end();
}

Rc cuArchRename(SessionObject& session, const ArchiveRename& rename) {
    if (!sessTestFuncMap(session, ServerFunction::objectGroups)) return rc::serverTooOld;
    ServerName name(session, rename.to.hl, rename.to.ll, rename.delimiter);
    name.upper(session, false);
    verb::ArchRename verb;
    verb.versId = rename.versionId;
    verb.fsID = rename.fsID;
    verb.objType = rename.objType;
    verb.newhl = name.hl;
    verb.newll = name.ll;
    return reportSend(send(session, verb, rename.unicode), "cuArchRename", verb.code);
}

Rc cuSignalObj(SessionObject& session, RetentionSignal signal, std::span<const std::uint64_t> versionIds) {
    const std::size_t most = std::min<std::size_t>(session.attr.txnGroupLimit, mostSignalled);
    if (!nameOf(signal) || versionIds.size() > most) return rc::invalidParameter;
    if (!sessTestFuncMap(session, ServerFunction::version5_2_2)) {
        ZAR_TRACE(TR_VERBINFO, "cuSignalobj: server downlevel.\n");
        return rc::serverTooOld;
    }
    ZAR_TRACE(TR_VERBINFO, "cuSignalObj: num Objects %d signalType: >%s<\n", versionIds.size(),
              nameOf(signal));
    verb::ObjectSignal verb;
    verb.signalType = static_cast<std::uint8_t>(signal);
    verb.versIdList = versionIds;
    return reportSend(send(session, verb), "cuSignalObj", verb.code);
}

}  // namespace zar
