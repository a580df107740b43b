/*
 * Renames file spaces at the server so that a volume is found under its present name. One way
 * leads from the label to the network name, the other settles names that differ only in case. Both
 * look a name up before they give it away, because another file space may hold it. Names that are
 * taken lead to a message or to the next numbered name, while other failures go back to the
 * caller.
 */
#include "filespace/name_migration.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filespace/attribute_updates.h"
#include "filespace/server_corr_table.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

template <class... Args>
void report(MessageNumber message, const Args&... inserts) {
    const std::string text = nlMsgText(message, inserts...);
    ZAR_TRACE(TR_FS, "%s", text);
    static_cast<void>(errorLogWrite(text));
}

Rc rename(SessionObject& session, const FileSpaceRecord& fileSpace, std::u16string_view newName) {
    const Rc rc = cuFSUpdEnhanced(session, {.fsID = fileSpace.fsID,
                                            .actions = fsUpdate::name,
                                            .unicode = fileSpace.isUnicode(),
                                            .fsName = newName});
    if (rc.failed())
        report(1054, fileSpace.fsName, newName, rc);
    else
        report(1053, fileSpace.fsName, newName);
    return rc;
}

// --- Names that differ in case ---

dsDate lastBackup(const ServerCorrEntryPtr& entry) {
    // The start counts too, so a backup that was never completed still makes its file space the
    // more recent one.
    return std::max({entry->backStartDate, entry->backCompleteDate, entry->incrImageDate});
}

// "NAME_save_01"; what follows "SystemState" in the name of one stays at its end.
std::u16string savedName(std::u16string_view volume, int number) {
    // With the number 1, XSystemStateY becomes XSystemState_save_01Y, and a plain volume V becomes
    // V_save_01.
    constexpr std::u16string_view systemState = u"SystemState";
    const std::size_t at = psIsSystemStateFsName(volume) ? volume.find(systemState) : volume.npos;
    const std::size_t front = at == volume.npos ? volume.size() : at + systemState.size();
    return formatText(u"%s_save_%02d%s", volume.substr(0, front), number, volume.substr(front));
}

// 0 when the file space has the name now; rc::alreadyExists when another one has it.
Rc renameUnlessTaken(SessionObject& session, const ServerCorrEntry& entry, std::u16string_view newName) {
    FileSpaceRecord other;
    const Rc found = fsQueryByName(session, newName, other);
    // A hit with the same ID is the file space itself and does not stand in the way of its new
    // name.
    if (found.ok() && other.fsID != entry.fsID) {
        ZAR_TRACE(TR_FS, "filespace '%s' exists on the server.\n", newName);
        return rc::alreadyExists;
    }
    if (found.failed() && found != Rc(abortReason::noMatch)) {
        report(1572, found);
        return found;
    }
    const Rc rc = rename(session, entry, newName);
    if (rc.ok()) static_cast<void>(cuLogEvent(eventTo::server, &session, 14943, entry.fsName, newName));
    return rc;
}

Rc saveAside(SessionObject& session, const ServerCorrEntry& entry, std::u16string_view volume, int& number) {
    Rc rc;
    // The number goes up with each attempt and belongs to the caller, so the next file space goes
    // on from there: if _save_01 was taken and _save_02 fitted, it begins with _save_03.
    do rc = renameUnlessTaken(session, entry, savedName(volume, number++));
    while (rc == rc::alreadyExists);
    return rc;
}

}  // namespace

Rc fsNameMigrate(SessionObject& session, const fsStatInfo_t& info) {
    if (info.label.empty() || info.isRemote || info.label == info.fsVolumeName) return {};
    FileSpaceRecord byLabel;
    if (Rc rc = fsQueryByName(session, info.label, byLabel); rc.failed())
        return rc == Rc(abortReason::noMatch) ? rc::success : rc;

    // The label alone does not prove that it is the same volume; the drive noted at the server
    // must agree as well. Drives count from A as 1, and 0, no drive, is shown as a dash.
    const std::uint8_t number = fsGetFSInfo(byLabel.fsInfo).lastFSLetter;
    if (number != fsDriveNumber(info.driveLetter)) {
        const auto letterOf = [](int drive) {
            return drive ? static_cast<char16_t>(u'A' + drive - 1) : u'-';
        };
        report(1055, info.label, info.fsVolumeName, letterOf(number),
               letterOf(fsDriveNumber(info.driveLetter)));
        return {};
    }
    FileSpaceRecord byName;
    const Rc rc = fsQueryByName(session, info.fsVolumeName, byName);
    if (rc.ok()) report(1057, info.label, info.fsVolumeName);
    // Only a free name is taken. If both file spaces exist, rc is success and both stay as they
    // are.
    return rc == Rc(abortReason::noMatch) ? rename(session, byLabel, info.fsVolumeName) : rc;
}

Rc fsNameMigrateVMP(SessionObject& session, const fsStatInfo_t& info) {
    const std::u16string& volume = info.fsVolumeName;
    const bool isSystemState = psIsSystemStateFsName(volume);
    if (!isSystemState && !StrIsLower(volume)) {
        ZAR_TRACE(TR_FS, "Exiting fsNameMigrateVMP(): filespace name '%s' is not lower case.\n", volume);
        return {};
    }
    ServerCorrTable table(session.attr.names.fromNode());
    if (Rc rc = table.ctGetTable(session); rc.failed()) return rc;
    std::vector<ServerCorrEntryPtr> same = table.ctGetItems();
    std::erase_if(same, [&](const auto& entry) { return StriCmp(entry->fsName, volume) != 0; });
    if (same.empty()) return {};

    const auto exact = std::ranges::find(same, volume, [](const auto& entry) { return entry->fsName; });
    // For the system state the exact name does not decide when there are several: the one backed
    // up last becomes the owner, even if another must give up the name. A sole entry with the
    // exact name stays in either case.
    const bool exactStays = exact != same.end() && (same.size() == 1 || !isSystemState);
    const ServerCorrEntryPtr owner = exactStays ? *exact : *std::ranges::max_element(same, {}, lastBackup);

    // The others move first, which frees the volume's name for the owner. The first failure ends
    // it, and what was renamed until then stays renamed.
    int number = 1;
    for (const ServerCorrEntryPtr& entry : same)
        if (entry != owner)
            if (Rc rc = saveAside(session, *entry, volume, number); rc.failed()) return rc;
    if (owner->fsName == volume) return {};
    // Last, for the name may have been another one's.
    const Rc rc = renameUnlessTaken(session, *owner, volume);
    // If the name is taken even now, the owner keeps its old one, and the caller goes on after the
    // message.
    if (rc != rc::alreadyExists) return rc;
    report(1054, owner->fsName, volume, rc);
    return {};
}

}  // namespace zar
