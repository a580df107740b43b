/*
 * Finds or creates the server's file space for a file specification before a backup, and looks it
 * up for a restore. A backup first finds the local file system, refuses those that must not go
 * under this node's name, and settles the name. The server is asked only if the client's entry has
 * no ID that the server table knows; then older names are migrated, the file space is added or
 * brought up to date, and the answer is kept in both tables. A restore relies on the server table
 * alone, which must be loaded by then.
 */
#include "filespace/registration.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filespace/attribute_updates.h"
#include "filespace/codes.h"
#include "filespace/name_migration.h"
#include "filespace/writers.h"
#include "object/file_names.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/machine/cluster.h"
#include "system/paths/system_state_names.h"
#include "system/volumes/file_systems.h"

namespace zar {
namespace {

constexpr std::uint32_t shadowCopyFsCode = 56;
constexpr std::uint16_t noTargetService = 9;  // FileSpaceFacts::tsaType

// What a home knows of a cluster's images goes with them, wherever it lies.
bool isNoteOfMachine(const fileSpec_t& spec) {
    const Machine* const machine = current<Machine>();
    return machine && spec.ll.size() > 1 &&
           LinuxPath(fmGetRealFullName(spec)).view().starts_with(machine->file(""));
}

// Why the file system must not be backed up under this node's name.
Rc refusal(const fileSpec_t& spec, const ClientCorrEntry& entry) {
    // Of things that have their files anywhere, and are asked about each.
    const bool isVirtual = !spec.space->origFsName.empty() && spec.driveLetter == 0;
    // System object groups and virtual spaces pass without the checks below.
    if (spec.objType == systemObject::group || isVirtual) return {};
    const fsStatInfo_t& info = entry.info;
    const bool hasLetter = spec.driveLetter != 0, isOfCluster = info.isClusterDisk || isDeviceOfCluster(spec);
    if (psUseClusterNodeName()) {
        // Comes before the test for cluster disks, which a witness disk might pass.
        if (!testFlag(TEST_DISABLEQUORUMFILTER) && psIsWitnessDisk(fmGetRealVolume(spec))) {
            ZAR_TRACE(TR_FS, "volume is witness disk. skip.\n");
            return rc::witnessDisk;
        }
        if (psGetClusterDisksOnly() && !isOfCluster && !isNoteOfMachine(spec))
            return hasLetter ? rc::notClusterDrive : rc::notClusterVolume;
        if (!psGetClusterDisksOnly() && info.isRemote) return rc::remoteInCluster;
    } else if (isOfCluster) {
        // Without the cluster's node name its disks are refused here, as they belong under that
        // name.
        return hasLetter ? rc::clusterDrive : rc::clusterVolume;
    }
    // Reached by both kinds of node. An alias of a remote drive passes, a local one is refused.
    if (info.isAlias && !info.isRemote) return rc::otherDrive;
    if (info.isRemovable && info.label.empty()) return rc::noVolumeLabel;
    return entry.duplicateLabel ? rc::duplicateLabel : rc::success;
}

Rc nameFor(const fileSpec_t& spec, const ClientCorrEntry& entry, std::u16string& name) {
    const FileSpaceFacts& space = *spec.space;
    if (!space.origFsName.empty()) {
        name = space.origFsName;
        return {};
    }
    if (!spec.volAliasInUse) {
        name = entry.fileSpaceName;
        return {};
    }
    name = fmGetRealFsName(spec).str();
    if (space.targetService.empty() || space.tsaType == noTargetService) return {};
    if (space.tsaType == 6 || space.tsaType == 8) {
        nlPrintf(7531);
        return rc::refused;
    }
    const std::u16string host = computerName();
    // The name of the server in the facts stands in if the computer's own name is empty.
    name = (host.empty() ? space.serverName : host) + space.fsDelimiter + name;
    return {};
}

void take(fileSpec_t& spec, const ServerCorrEntry& entry) {
    spec.fsID = entry.fsID;
    FileSpaceFacts& space = spec.space.edit();
    space.fsCSType = entry.isUnicode();
    space.fsType = entry.fsType;
    space.serverFsName = entry.fsName;
}

// --- At the server ---

Rc add(SessionObject& session, std::u16string_view fsName, const fsStatInfo_t& info, bool& added) {
    FsInfoRecord record;
    const auto clientType = static_cast<std::uint8_t>(session.options()->appType);
    const auto typeCode = static_cast<std::uint8_t>(info.fsTypeCode);
    if (Rc rc = fsSetFSInfo(record, fsDriveNumber(info.driveLetter), typeCode, clientType); rc.failed())
        return rc;
    const Rc rc =
        cuFSAdd(session, {.fsName = fsName,
                          .fsType = info.fsType,
                          .fsInfo = record,
                          .dirDelimiter = info.delimiter,
                          .codePage = sessIsUnicodeEnabled(session) ? unicodeCodePage : info.codePage,
                          .capacity = info.fsCapacity,
                          .occupancy = info.fsOccupancy});
    // Stays false when another session has added it, so that fsCheckAdd treats the file space as
    // an existing one and keeps its backup dates.
    added = rc.ok();
    ZAR_TRACE(TR_FS, "fsCheckAdd: Adding new fs name = %s, rc = %d\n", fsName, rc);
    return rc == rc::fileSpaceExists ? rc::success : rc;  // another session was quicker
}

// As exactly as people read it. Each folder that is backed up would cost a transaction for the rest.
bool hasAbout(const FileSpaceRecord& record, const fsStatInfo_t& info) {
    // The larger comes first, as an unsigned difference would wrap around. With a capacity of
    // 500000 the tolerance is 500: 1200 against 900 counts as unchanged, 1500 against 900 does
    // not.
    const std::uint64_t used = info.fsOccupancy, known = record.occupancy;
    return record.capacity == info.fsCapacity &&
           (used > known ? used - known : known - used) <= info.fsCapacity / 1000;
}

Rc bringUpToDate(SessionObject& session, const fsStatInfo_t& info, FileSpaceRecord& record) {
    constexpr std::size_t oldSize = 8;  // records of the first clients: only the drive, in the last byte
    FileSpaceUpdate update{.fsID = record.fsID,
                           .actions = fsUpdate::info | fsUpdate::occupancy | fsUpdate::capacity,
                           .unicode = record.isUnicode(),
                           .fsType = info.fsType,
                           .dirDelimiter = info.delimiter,
                           .capacity = info.fsCapacity,
                           .occupancy = info.fsOccupancy};
    const std::uint8_t drive = fsDriveNumber(info.driveLetter);
    std::vector<std::uint8_t> newInfo(oldSize);
    // A short record keeps its size: the drive goes into the last byte and the others become 0.
    // Longer ones are rebuilt below.
    if (record.fsInfo.size() == oldSize) {
        newInfo.back() = drive;
        update.actions |= fsUpdate::delimiter;
        if (record.fsType == u"UNKNOWN" && info.fsType == u"NSS") update.actions |= fsUpdate::type;
    } else {
        // The record is built anew, so the snapshot it refers to must be read from the old one and
        // passed on, or it would be lost.
        const auto snapshot = psGetBaseSnapShotInfo(fsGetFSInfo(record.fsInfo)).value_or(BaseSnapshot());
        FsInfoRecord built;
        const Rc rc = fsSetFSInfo(built, drive, static_cast<std::uint8_t>(info.fsTypeCode),
                                  static_cast<std::uint8_t>(session.options()->appType), snapshot);
        if (rc.failed()) return rc;
        // Starts from the old bytes, so that whatever fsReplaceRecord leaves alone is kept.
        newInfo = record.fsInfo;
        fsReplaceRecord(newInfo, built);
        if (newInfo == record.fsInfo && hasAbout(record, info)) return {};
    }
    update.fsInfo = newInfo;
    const Rc rc = cuFSUpdEnhanced(session, update);
    // Changed only after the server has agreed, so that the caller's copy matches what is stored
    // there.
    if (rc.ok()) record.fsInfo = std::move(newInfo);
    return rc;
}

// `known`: what the server has, unless there is nothing in it.
Rc migrateNames(SessionObject& session, const fileSpec_t& spec, const fsStatInfo_t& info,
                const ServerCorrTable& known) {
    const std::vector<ServerCorrEntryPtr> atServer = known.ctGetItems();
    // Spares the queries of a migration that has nothing to find. An empty table proves nothing
    // and counts as yes. With otherCase an exact match does not count: for \\pc1\c$ only an entry
    // such as \\PC1\C$ calls for work.
    const auto mayHave = [&](std::u16string_view name, bool otherCase) {
        return atServer.empty() || std::ranges::any_of(atServer, [&](const ServerCorrEntryPtr& entry) {
                   return StriCmp(entry->fsName, name) == 0 && !(otherCase && entry->fsName == name);
               });
    };
    const FileSpaceFacts& space = *spec.space;
    if (space.isUncFs && mayHave(info.label, false))
        if (Rc rc = fsNameMigrate(session, info); rc.failed()) return rc;
    const bool isSystemState =
        info.fsTypeCode == shadowCopyFsCode && psIsSystemStateFsName(info.fsVolumeName);
    // Elsewhere another case is another volume.
    const bool foldsCase = space.isUncFs && space.useVolumeName && sessIsUnicodeEnabled(session) &&
                           !testFlag(TEST_CASESENSITIVE);
    return (isSystemState || foldsCase) && mayHave(info.fsVolumeName, true) ? fsNameMigrateVMP(session, info)
                                                                            : rc::success;
}

}  // namespace

Rc fsPrepareFilespace(SessionObject& session, ClientCorrTable& clientTable, ServerCorrTable& serverTable,
                      fileSpec_t& spec, std::u16string* fsName) {
    ClientCorrEntryPtr entry;
    if (clientTable.ctFindOrAddItem(spec, entry).failed()) return rc::fileSystemUnreadable;
    if (Rc rc = refusal(spec, *entry); rc.failed()) return rc;
    std::u16string name;
    if (Rc rc = nameFor(spec, *entry, name); rc.failed()) return rc;
    if (fsName) *fsName = name;

    ServerCorrEntryPtr known;
    // An ID from an earlier call spares the server the question, provided that this server table
    // has it too.
    if (entry->fsID) known = serverTable.ctFindCorrItem(entry->fsID);
    if (!known) {
        FileSpaceRecord record;
        bool newlyAdded = false;
        const Rc rc = fsCheckAdd(session, name, spec, serverTable, record, newlyAdded);
        // The server does not find what it has just taken.
        if (rc == Rc(abortReason::noMatch)) return rc::fileSystemUnusable;
        // A file space that still waits is taken like any other, for its record has been filled
        // in. A read-only one ends here.
        if (rc.failed() && rc != rc::fileSpaceWaits) return rc;
        known = serverTable.ctTakeAnswer(session, std::move(record), newlyAdded);
        // Lets the next specification on this file system take the short way above.
        entry->fsID = known->fsID;
        entry->fsCSType = known->isUnicode();
    }
    take(spec, *known);

    const FileSpaceFacts& space = *spec.space;
    // The last part may hold one component only. \a\b has two delimiters, so it is appended to the
    // path before it and split again, which leaves \b as the last part.
    if (space.tsaType == 0 && fmCountDelimiters(spec.ll, space.dirDelimiter, space.escapeCharacter) > 1) {
        fmAppendToName(spec, spec.ll.str(), NamePart::hl);
        fmSplitLastComponent(spec);
    }
    return {};
}

Rc fsPrepareFilespaceForRestore(const ServerCorrTable& serverTable, fileSpec_t& spec,
                                std::u16string* fsName) {
    if (fsName) fsName->clear();
    const ServerCorrEntryPtr entry = serverTable.ctFindCorrItem(spec);
    // An entry whose ID is 0 counts as missing, and fsName then stays empty.
    if (!entry || !entry->fsID) return abortReason::noMatch;
    spec.fsID = entry->fsID;
    spec.space.edit().fsCSType = entry->isUnicode();
    if (fsName) *fsName = entry->fsName;
    return {};
}

Rc fsCheckAdd(SessionObject& session, std::u16string_view fsName, fileSpec_t& spec,
              const ServerCorrTable& known, FileSpaceRecord& record, bool& newlyAdded) {
    newlyAdded = false;
    if (testFlag(TEST_DISABLEUNICODEFLAG)) return rc::unicodeDisabled;
    fsStatInfo_t info;
    // A failure is tolerated as long as the facts were filled in.
    if (Rc rc = fsStatFileSpace(spec, info); rc.failed() && !info.valid) {
        traceMsg(TR_FS, 21600, spec.fs);
        return rc;
    }
    // Must come before the query: a file space still under its old name would not be found, and a
    // second one would be added beside it.
    if (Rc rc = migrateNames(session, spec, info, known); rc.failed()) return rc;

    Rc rc = fsQueryByName(session, fsName, record);
    if (rc == Rc(abortReason::noMatch)) {
        rc = add(session, fsName, info, newlyAdded);
        // Asked again because the server assigns the ID, which the caller needs from the record.
        if (rc.ok()) rc = fsQueryByName(session, fsName, record);
    }
    if (rc.failed()) return rc;
    if (newlyAdded) {  // what an earlier one of this name had is over
        record.backStartDate = record.backCompleteDate = record.incrImageDate = {};
        (void)fsNoteWriter(session, record, false);  // a note for people
    } else if (record.failOverWriteDelay == 0) {
        // Skipped while a write delay is set, since the server takes no changes then.
        rc = bringUpToDate(session, info, record);
    }
    if (rc.failed()) return rc;

    if (record.failOverWriteDelay == 0) return {};
    ZAR_TRACE(TR_FS, "fsCheckAdd() fail over write delay is %d.\n", record.failOverWriteDelay);
    // The two highest values mean read-only; a delay of 30 gives fileSpaceWaits. The record is
    // complete in both cases.
    return record.failOverWriteDelay >= 0xFFFFFFFE ? rc::fileSpaceReadOnly : rc::fileSpaceWaits;
}

}  // namespace zar
