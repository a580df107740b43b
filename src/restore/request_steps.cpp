#include "restore/request_steps.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filedata/object_names.h"
#include "filespace/registration.h"
#include "object/file_names.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/people.h"
#include "reduction/sealing/sealed_note.h"
#include "restore/choosing/group_lists.h"
#include "restore/choosing/list_building.h"
#include "restore/choosing/object_choice.h"
#include "restore/choosing/restore_list.h"
#include "restore/choosing/selection.h"
#include "restore/receiving/decryption_key.h"
#include "restore/restore_kind.h"
#include "restore/writing/closed_sources.h"
#include "restore/writing/database_logs.h"
#include "session/codes.h"
#include "settings/client_options.h"
#include "system/machine/machine_names.h"
#include "system/paths/path_parsing.h"
#include "wire/codes.h"

namespace zar {
namespace {

using Names = RestoreKind::Names;

// This one, or another one that is to stand up again.
bool bringsMachine(const restoreSpec& spec) {
    const std::string source = typedPathOf(fmGetPathName(spec.srcFileSpec)), root = typedPathOf(u"C:");
    return spec.subdir && (source == root || source.ends_with(':' + root));
}

// Where a component comes back to another folder than its own: that folder, and a place that it had.
std::optional<std::pair<std::u16string, std::u16string>> newPlaceOf(const restoreSpec& spec) {
    const GroupRestore* const group = spec.extras.find<GroupRestore>();
    std::optional<std::pair<std::u16string, std::u16string>> found;
    for (const RestoredPlace& place : group ? group->places : std::vector<RestoredPlace>()) {
        const std::u16string to = fmGetFullName(place.to), folder = to.substr(0, to.rfind(u'\\'));
        if (to == place.from || (found && found->first != folder)) return std::nullopt;
        found = {folder, place.from};
    }
    return found;
}

// Links of others lead away from the old places only, and only who asks for it.
std::shared_ptr<RestoreRun> runFor(const restoreSpec& spec) {
    if (const auto place = newPlaceOf(spec)) {
        const auto run = std::make_shared<RestoreRun>(place->first);
        if (auto insiders = insidersAround(place->second)) run->folders.keepClosed(std::move(*insiders));
        return run;
    }
    if (spec.destFileSpec) return std::make_shared<RestoreRun>(fmGetPathName(*spec.destFileSpec));
    fileSpec_t named = spec.srcFileSpec;
    named.hl = spec.selection->top();
    const std::u16string top = fmGetPathName(named);
    if (!spec.followSymbolic) return std::make_shared<RestoreRun>(std::u16string(), top);
    struct Following {
        explicit Following(const std::u16string& top) : run({}, top) {}
        OthersLinksLead lead;
        RestoreRun run;
    };
    const auto both = std::make_shared<Following>(top);
    both->run.folders.followLinks();
    return {both, &both->run};
}

std::size_t depthOf(std::u16string_view folder) {
    return static_cast<std::size_t>(
        std::ranges::count(folder.substr(0, folder.find_last_not_of(u'\\') + 1), u'\\'));
}

ObjectsFrom sourceOf(const restoreSpec& spec) {
    const std::u16string fileSpace = spec.srcFileSpec.fs.str();  // "\\anna-pc\c$"
    const std::size_t host = fileSpace.find_first_not_of(u'\\');
    ObjectsFrom source;
    source.isThisComputer =
        host == 0 || host == fileSpace.npos ||
        namesThisComputer(std::u16string_view(fileSpace).substr(host, fileSpace.find(u'\\', host) - host));
    source.isNameLent = isAnotherComputer();
    const std::u16string top = spec.selection->top();
    const bool isWhole = spec.subdir && spec.selection->means(top + u"\\etc", u"\\passwd");
    if (isWhole) source.depth = depthOf(top);
    return source;
}

// Who asks for a whole system gets what there is of it: without its accounts the names of owners count.
bool lacksAccounts(restoreObj& restObj, const restoreSpec& spec) {
    fileSpec_t accounts = spec.srcFileSpec;
    accounts.hl = spec.selection->top() + u"\\etc";
    accounts.ll = u"\\passwd";
    bool isThere = false;
    const auto take = [&](const BackupObject&) {
        isThere = true;
        return Rc();
    };
    std::size_t unreadable = 0;
    const Rc rc = kindOf(spec)->query(restObj, spec, questionOf(restObj, spec, accounts, ObjType::file), take,
                                      unreadable);
    return !isThere && (rc.ok() || rc == Rc(abortReason::noMatch));
}

// What comes to another place is new there.
RestoredObjectListener* listenerFor(restoreObj& restObj, const restoreSpec& spec) {
    if (spec.func != RestoreFunc::restore || spec.destFileSpec || !restoreKinds().listener) return nullptr;
    if (!restObj.listener) restObj.listener = restoreKinds().listener(*restObj.sessP);
    return restObj.listener->get();
}

void prepareForSpec(restoreObj& restObj, restoreSpec& spec) {
    fmResolveVolume(spec.srcFileSpec);
    if (spec.destFileSpec) settleDestination(spec);
    spec.followSymbolic = restObj.options->followSymbolic;
    restObj.objType = spec.dirsOnly    ? ObjType::directory
                      : spec.filesOnly ? ObjType::file
                                       : ObjType::filesAndDirs;
    restObj.notifyInfo.listener = listenerFor(restObj, spec);
    if (!spec.bringsObjects || spec.fileRun) return;  // another session goes on with the first one's
    spec.fileRun = runFor(spec);
    spec.fileRun->written = restObj.shared.globalData->writtenInto(spec.fileRun->destination());
    spec.fileRun->source = sourceOf(spec);
    if (spec.destFileSpec && spec.fileRun->source.isThisComputer)
        if (auto insiders = insidersOf(restObj, spec)) spec.fileRun->folders.keepClosed(std::move(*insiders));
    const bool isWhole = bringsMachine(spec) || spec.fileRun->source.depth != SIZE_MAX;
    const bool isPart = isWhole && lacksAccounts(restObj, spec);
    if (isPart) spec.fileRun->source.depth = SIZE_MAX;
    const Replace mode = restObj.shared.globalData->replaceMode;
    if (bringsMachine(spec) && !isPart)
        spec.fileRun->bringsMachine(mode == Replace::yes || mode == Replace::all);
    spec.databaseLogs = restObj.shared.databaseLogs;
}

// Where nothing comes enciphered, nobody else asks for the key of the note, which tells that it should not.
void askForNote(restoreObj& restObj, const restoreSpec& spec) {
    restObj.notifyInfo.source = {u"C:", u"\\velk.sys", u"\\note"};  // as what backups write down themselves
    DecryptionKeys keys(restObj);
    for (const ServerCorrEntryPtr& one : spec.corrTable->ctGetItems())
        if (one->fsID == spec.srcFileSpec.fsID)
            (void)openNote(
                one->fsInfo, {spec.nodeName, one->fsName},
                [&](const SealHeader& header, SealingKey& key) { return keys.find(header, {}, key); });
}

Rc findFileSpace(restoreObj& restObj, restoreSpec& spec) {
    if (!spec.corrTable) {
        if (!restObj.fileSpaces) {
            auto table = std::make_shared<ServerCorrTable>(spec.nodeName);
            if (const Rc rc = table->ctGetTable(*restObj.sessP); rc.failed()) return rc;
            restObj.fileSpaces = std::move(table);
        }
        spec.corrTable = restObj.fileSpaces;
    }
    restObj.shared.globalData->readable.expect(spec, restObj.sessP->attr.names.node(),
                                               restObj.shared.keyRing);
    const Rc rc = fsPrepareFilespaceForRestore(*spec.corrTable, spec.srcFileSpec, &spec.fsNameCopy);
    if (rc.ok() && spec.needsNote) askForNote(restObj, spec);
    return rc;
}

// Folders that don't come to the destination might have closed to some what lay in them.
bool leavesFoldersOut(const restoreSpec& spec) {
    return spec.fileRun && spec.destFileSpec && spec.fileRun->source.isThisComputer &&
           spec.selection->placesMayMeet();
}

// Who names a database only gets the logs that its backup had as well (database_logs.h). They join the list,
// which has the request's own objects from the `first` one on.
Rc addLogsOfDatabases(restoreObj& restObj, restoreSpec& spec, std::size_t first) {
    const std::u16string_view pattern = spec.srcFileSpec.ll;
    const bool bringsFiles = spec.bringsObjects && !spec.keepDuplicates &&
                             (spec.func == RestoreFunc::restore || spec.func == RestoreFunc::retrieve);
    if (!bringsFiles || pattern == u"\\*") return {};
    std::vector<restListEntry> databases;
    for (std::size_t i = first; i < restObj.list.count(); ++i)
        if (restListEntry entry = restObj.list.entry(i);
            !entry.ignore && entry.spec == &spec && mayBeDatabase(entry.attrib))
            databases.push_back(std::move(entry));

    const bool archived = restObj.rpType == RestoreMode::retrieve;
    for (const restListEntry& database : databases)
        for (const std::u16string_view end : {u"-wal", u"-journal"}) {
            const std::u16string name = std::u16string(database.ll).append(end);
            if (StrWildMatch(name, pattern)) continue;  // it was asked for
            fileSpec_t place = spec.srcFileSpec;
            place.hl = database.hl;
            place.ll = name;
            std::optional<restListEntry> log;
            const auto choose = [&](BackupObject& version) {
                const dsDate ended = endOfVersion(spec, version.record);
                const bool isOfItsTime =
                    archived ? !log || timeBetween(version.record.insDate, database.insDate) <
                                           timeBetween(log->insDate, database.insDate)
                             : !endedBefore(ended, database.ended) &&
                                   (database.ended.isZero() || version.record.insDate < database.ended);
                if (version.isDefunct || version.attrib.fileSize == 0 || !isOfItsTime) return Rc();
                log = database;
                log->setVersion(version);
                log->ended = ended;
                log->attrib.flags |= database.attrib.flags & attribFlag::decision;
                log->comesAlong = true;
                return Rc();
            };
            std::size_t unreadable = 0;
            const BackupQuery question = questionOf(restObj, spec, place, ObjType::file);
            const Rc rc = kindOf(spec)->query(restObj, spec, question, choose, unreadable);
            if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
            if (!log) continue;
            const std::u16string to = std::u16string(database.destLl).append(end);
            log->ll = name;
            log->destLl = to;
            if (const Rc added = restObj.list.rpAdd(*log); added.failed()) return added;
        }
    return {};
}

}  // namespace

void settleDestination(restoreSpec& spec) {
    fileSpec_t& destination = *spec.destFileSpec;
    fmResolveVolume(destination);
    const char16_t delimiter = destination.space->dirDelimiter;
    const bool manyObjects = spec.subdir || clmHasWildcards(spec.srcFileSpec.ll);
    if (manyObjects && destination.ll.size() > 1)
        destination.hl = destination.hl.str().append(destination.ll);
    if (manyObjects || destination.ll == std::u16string_view(&delimiter, 1)) destination.ll = SharedText();
}

Rc rpSetupRestSpec(restoreObj& restObj, restoreSpec& spec) {
    RestoreKind* const kind = kindOf(spec);
    if (!kind) {
        ZAR_TRACE(
            TR_RESTORE,
            "%s(): restoreSpecP->func set to invalid value %d.  Aborting with rc=RC_SYSTEM_ERROR (131)\n",
            "rpSetupRestSpec", static_cast<std::uint32_t>(spec.func));
        return rc::systemError;
    }
    restObj.rpType = RestoreMode::restore;
    spec.latest |= spec.inactive;
    restObj.objState = spec.latest || spec.pitDate ? ObjState::any : ObjState::active;
    if (const Rc rc = kind->setUp(restObj, spec); rc.failed()) return rc;
    settleSelection(spec);
    if (kind->names() == Names::none) return {};
    if (kind->names() == Names::atServer)
        if (const Rc rc = findFileSpace(restObj, spec); rc.failed()) return rc;
    prepareForSpec(restObj, spec);
    return {};
}

Rc rpPreRestoreProcessing(restoreObj& restObj, restoreSpec& spec) {
    RestoreKind* const kind = kindOf(spec);
    if (!kind) return rc::systemError;
    if (spec.noQryRestore) {  // nobody knows yet what comes
        if (leavesFoldersOut(spec)) spec.fileRun->folders.keepClosed({});
        return {};
    }
    if (spec.singleObject) {
        const Rc rc = rpAddFileEntry(restObj, spec, *spec.singleObject);
        return rc == Rc(abortReason::noMatch) ? rc::success : rc;
    }
    if (kind->names() != Names::none && !fioFsIsCaseSensitive(spec.srcFileSpec) &&
        !spec.srcFileSpec.fileListEntry)
        fmUpperCaseNames(spec.srcFileSpec);

    const std::size_t first = restObj.list.count();
    const Rc rc = kind->buildList(restObj, spec);
    if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    if (!spec.objectsAdded) {
        restObj.notifyInfo.source = {spec.srcFileSpec.fs.str(), spec.srcFileSpec.hl.str(),
                                     spec.srcFileSpec.ll.str()};
        restObj.notifyInfo.destination = restObj.notifyInfo.source;
        return restObj.report(RestoreNews::failed, abortReason::noMatch);
    }
    if (spec.pick) {
        const Rc chosen =
            restoreKinds().choose ? restoreKinds().choose(restObj, spec) : rc::storedKindUnknown;
        if (chosen.failed()) return chosen == Rc(abortReason::noMatch) ? rc::success : chosen;
    }
    if (leavesFoldersOut(spec))
        if (auto insiders = insidersOfListed(restObj, spec, first))
            spec.fileRun->folders.keepClosed(std::move(*insiders));
    if (spec.fileRun && spec.destFileSpec && spec.fileRun->source.isThisComputer)
        closeInStanding(restObj, spec, first);
    return addLogsOfDatabases(restObj, spec, first);
}

Rc ProcessRequest(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    if (unit.empty()) return {};
    DatabaseLogs& logs = *restObj.shared.databaseLogs;
    const DatabaseLogs::Work work(logs);
    RestoreKind* const kind = kindOf(*unit.back());
    const Rc rc = kind ? kind->process(restObj, unit) : rc::systemError;
    for (const std::u16string& text : logs.takeNews()) restObj.tellText(text);
    return rc;
}

}  // namespace zar
