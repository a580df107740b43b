#include "verbs/backup_updates.h"

#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/server_names.h"
#include "wire/backup_verbs.h"

namespace zar {
namespace {

ServerName nameOf(const SessionObject& session, const fileSpec_t& spec) {
    ServerName name(session, spec.hl, spec.ll, spec.space->dirDelimiter);
    name.upper(session, spec.space->bIsFSCaseSensitive);
    return name;
}

void fill(auto& verb, const fileSpec_t& spec, const ServerName& name, ObjType objType,
          std::uint32_t copyGroup) {
    verb.fsID = spec.fsID;
    verb.objType = objType;
    verb.hl = name.hl;
    verb.ll = name.ll;
    verb.copyGroup = copyGroup;
}

struct RenameNames {
    RenameNames(const SessionObject& session, const ObjectName& from, const ObjectName& to,
                char16_t delimiter)
        : before(session, from.hl, from.ll, delimiter), after(session, to.hl, to.ll, delimiter) {
        before.upper(session, false);
        after.upper(session, false);
    }

    ServerName before, after;
};
void fill(auto& verb, std::uint32_t fsID, ObjType objType, const RenameNames& names) {
    verb.fsID = fsID;
    verb.objType = objType;
    verb.hl = names.before.hl;
    verb.ll = names.before.ll;
    verb.newhl = names.after.hl;
    verb.newll = names.after.ll;
}

}  // namespace

Rc cuBackDel(SessionObject& session, const fileSpec_t& spec, ObjType objType, std::uint32_t copyGroup) {
    const Unicode unicode = unicodeOf(spec);
    if (unicode == Unicode::yes)
        if (Rc rc = checkLengthPath(spec.hl, spec.ll, true); rc.failed()) return rc;
    const ServerName name = nameOf(session, spec);
    verb::BackDel verb;
    fill(verb, spec, name, objType, copyGroup);
    return reportSend(send(session, verb, unicode), "cuBackDel", verb.code);
}

Rc cuBackUpd(SessionObject& session, const BackupUpdate& update) {
    const fileSpec_t& spec = update.spec;
    const ServerName name(session, spec.hl, spec.ll, spec.space->dirDelimiter);
    verb::BackUpd verb;
    fill(verb, spec, name, update.objType, update.copyGroup);
    if (update.owner) {
        verb.actionVector |= backupUpdate::owner;
        verb.owner = *update.owner;
    }
    if (!update.objInfo.empty()) {
        verb.actionVector |= backupUpdate::attributes;
        verb.objInfo = update.objInfo;
    }
    return reportSend(send(session, verb, unicodeOf(spec)), "cuBackUpd", verb.code);
}

Rc cuBackRebind(SessionObject& session, const fileSpec_t& spec, ObjType objType, std::uint32_t copyGroup,
                std::uint32_t newMgmtClass) {
    const ServerName name = nameOf(session, spec);
    verb::BackRebind verb;
    fill(verb, spec, name, objType, copyGroup);
    verb.newMgmtClass = newMgmtClass;
    return reportSend(send(session, verb, unicodeOf(spec)), "cuBackRebind", verb.code);
}

Rc cuBackRename(SessionObject& session, std::uint32_t fsID, ObjType objType, ObjectName from, ObjectName to,
                Unicode unicode) {
    if (from == to) return {};
    const RenameNames names(session, from, to, u'\\');
    verb::BackRename verb;
    fill(verb, fsID, objType, names);
    return reportSend(send(session, verb, unicode), "cuBackRename", verb.code);
}

Rc cuBackRenameEnhanced(SessionObject& session, const BackupRename& rename) {
    if (!sessTestFuncMap(session, ServerFunction::version3_7_4)) return rc::serverTooOld;
    if (rename.from == rename.to) return {};
    const RenameNames names(session, rename.from, rename.to, rename.delimiter);
    verb::BackRenameEnhanced verb;
    fill(verb, rename.fsID, rename.objType, names);
    if (sessTestFuncMap(session, ServerFunction::forceRenameMerge) &&
        cuGetSessAppType(session) != applTypeApi) {
        verb.version = 1;
        verb.forceMerge = rename.merge;
    } else {
        verb.merge = rename.merge;
    }
    return reportSend(send(session, verb, rename.unicode), "cuBackRenameEnhanced", verb.code);
}

Rc cuGroupHandler(SessionObject& session, GroupAction action, std::uint8_t groupType, std::uint64_t leader,
                  std::span<const std::uint64_t> members) {
    if (action < GroupAction::begin || action > GroupAction::remove || groupType > groupType::attr)
        return rc::invalidParameter;
    const bool takesMembers = action != GroupAction::open && action != GroupAction::close;
    if (!sessTestFuncMap(session, ServerFunction::objectGroups) ||
        (takesMembers && !sessTestFuncMap(session, ServerFunction::version5_1))) {
        ZAR_TRACE(TR_VERBINFO, "cuGroupHandler: server downlevel.\n");
        return rc::serverTooOld;
    }
    verb::GroupHandler verb;
    verb.action = action;
    verb.groupType = groupType;
    if (takesMembers) {
        verb.version = 1;
        verb.leaderId = leader;
        verb.objList = members;
    }
    return reportSend(send(session, verb), "cuGroupHandler", verb.code);
}

}  // namespace zar
