/*
 * Loads a node's file spaces from the server, turns each answer into a constant entry and finds
 * entries by number or name. ctGetTable first lets LoadToc turn a named backup set into a token,
 * then sends one of three queries, collects the answers in a list of its own and swaps that list
 * in at the end. ctTakeAnswer later adds or replaces single entries. Both build entries through
 * makeEntry, which derives the drive name, the case rule and, in failover mode, the state of the
 * replica. ctCheckFSIntegrity reads the dates of an entry to judge whether a backup can build on
 * the last one.
 */
#include "filespace/server_corr_table.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filespace/replicas_behind.h"
#include "object/file_names.h"
#include "options/policy/policy_object.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/paths/file_space_list.h"
#include "system/paths/path_parsing.h"
#include "system/paths/system_state_names.h"
#include "verbs/codes.h"
#include "verbs/tables_of_contents.h"

namespace zar {
namespace {

using NodeReplicationTable::DataType;

bool isApi(const SessionObject& session) {
    return session.options()->appType == ProgramType::api;
}

// What was stored through this client, against what the replica has.
ReplState cuCompareFSQryRespTimes(const SessionObject& session, const FileSpaceRecord& record,
                                  DataType dataType, const dsDate& serverDate) {
    // `current` is a state that ctIsReplStateOk accepts, so this flag silences the message and
    // lets the operation go on as well.
    if (testFlag(TEST_REPLINCOMPLETEMSGS)) return ReplState::current;
    const SessionAttributes& attr = session.attr;
    // Local dates are looked up under the primary server's name, also when the session talks to
    // another one. Without such a name the session's own server is taken.
    const std::u16string& primary = attr.primaryServerName.empty() ? attr.serverName : attr.primaryServerName;
    dsDate localDate;
    if (!NodeReplicationTable::getLastStoreDate(dataType, primary, attr.names.node(), record.fsName,
                                                localDate)) {
        ZAR_TRACE(TR_FS, "cuCompareFSQryRespTimes(): '%s' not backed up\n", record.fsName);
        return ReplState::unknown;
    }
    // Only equal dates count as current: a server date later than the local one is `different`
    // too, not just an earlier one.
    if (localDate == serverDate) return ReplState::current;
    ReplicasBehind* const behind = current<ReplicasBehind>();
    // The flag is tested before isNew(), which remembers what it was asked: a suppressed message
    // is thus not noted as told. Without a ReplicasBehind in the current context the message comes
    // each time.
    if (!testFlag(TEST_SKIPDATEMISMATCHWARNING) && (!behind || behind->isNew(record.fsName, dataType)))
        nlPrintf(2120, attr.serverName, record.fsName, dateToString(serverDate), dateToString(localDate));
    return ReplState::different;
}

ServerCorrEntryPtr makeEntry(const SessionObject& session, FileSpaceRecord record, bool caseSensitive) {
    constexpr std::size_t apiInfo = 8;  // what follows belongs to the application
    auto entry = std::make_shared<ServerCorrEntry>();
    // `record` is moved from here on, so everything below must read the entry.
    static_cast<FileSpaceRecord&>(*entry) = std::move(record);
    const ByteView info = entry->fsInfo;
    // For an API session 20 bytes are cut to 8, while 5 bytes stay 5: the minimum keeps first()
    // within the record.
    entry->localInfo = fsGetFSInfo(isApi(session) ? info.first(std::min(info.size(), apiInfo)) : info);
    // The table's setting can only make the comparison stricter. A type that is not of Windows is
    // compared exactly in either case.
    entry->isCaseSensitive = caseSensitive || !psIsWindowsFsType(entry->fsType);

    // driveLetter() reads `localInfo`, which must be filled before this call.
    const char16_t letter = entry->driveLetter();
    // A file space `DATA` with drive number 3 gets the drive name `C:`, whereas `\\pc1\c$` keeps
    // its own name although it has the same letter.
    const bool keepsName =
        !letter || entry->fsName.starts_with(u"\\\\") || psIsSystemStateFsName(entry->fsName);
    entry->driveName = keepsName ? entry->fsName : std::u16string{letter, u':'};

    // Outside failover mode the three states stay `unknown`, which ctIsReplStateOk accepts.
    if (session.options()->failOverMode) {
        entry->backupState =
            cuCompareFSQryRespTimes(session, *entry, DataType::backup, entry->lastBackOpDate);
        entry->archiveState =
            cuCompareFSQryRespTimes(session, *entry, DataType::archive, entry->lastArchOpDate);
        entry->spaceManagedState =
            cuCompareFSQryRespTimes(session, *entry, DataType::spaceManaged, entry->lastSpMgOpDate);
    }
    if (traceOn(TR_FS))
        traceMsg(TR_FS, 20622, entry->fsName, entry->fsID, dateToString(entry->backStartDate),
                 dateToString(entry->backCompleteDate), std::u16string(1, letter ? letter : u'-'));
    return entry;
}

Rc readFileSpaces(SessionObject& session, bool caseSensitive, ConfirmPolicy questions,
                  std::vector<ServerCorrEntryPtr>& entries) {
    const bool anyDelimiter = session.attr.platform == u"DEVIVU" || isApi(session);
    AnswerLoop answers(session, std::move(questions));
    FileSpaceRecord record;
    Rc rc;
    while ((rc = cuGetFSQryResp(answers, session, record)).ok()) {
        if (record.fsName.empty()) continue;  // a backup set was found, and its file spaces follow
        // Zeroed before the test below, so that for these sessions the delimiter in the record has
        // no say in whether it is kept.
        if (anyDelimiter) record.dirDelimiter = 0;
        // Nodes of other platforms may have been here under the same name.
        if (psIsVmApiFileSpace(record.dirDelimiter, record.fsType))
            entries.push_back(makeEntry(session, std::exchange(record, {}), caseSensitive));
    }
    // `finished` is the normal end of the answers, and `noMatch` means that the node has no file
    // spaces. Any other code goes to ctGetTable, which then drops what was collected so far.
    return rc == rc::finished || rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

}  // namespace

char16_t ServerCorrEntry::driveLetter() const {
    const std::uint8_t number = localInfo.lastFSLetter;
    // Number 3 gives C; 0 and 27 lie outside the range and give no letter.
    return number >= 1 && number <= 26 ? static_cast<char16_t>(u'A' + number - 1) : u'\0';
}

bool ServerCorrEntry::ctIsReplStateOk(DataType dataType) const {
    const auto isOk = [&](DataType type, ReplState state) {
        // Only `different` counts against the replica, and only for the type asked for or for
        // `all`. With a differing backup and a current archive, the answer is true for archive and
        // false for backup and `all`.
        return state != ReplState::different || (dataType != type && dataType != DataType::all);
    };
    return isOk(DataType::backup, backupState) && isOk(DataType::archive, archiveState) &&
           isOk(DataType::spaceManaged, spaceManagedState);
}

void ServerCorrTable::ctSetNodeName(std::u16string_view name) {
    const std::lock_guard lock(mutex_);
    nodeName_ = name;
}

void ServerCorrTable::ctSetCaseSensitive(bool on) {
    const std::lock_guard lock(mutex_);
    caseSensitive_ = on;
}

void ServerCorrTable::ctSetObjSetId(std::uint32_t id) {
    const std::lock_guard lock(mutex_);
    objSetId_ = id;
}

std::uint32_t ServerCorrTable::ctGetObjSetId() const {
    const std::lock_guard lock(mutex_);
    return objSetId_;
}

void ServerCorrTable::ctSetBackupSetName(std::u16string_view name, std::uint8_t dataType) {
    const std::lock_guard lock(mutex_);
    backupSetName_ = name;
    objectSetDataType_ = dataType;
    // LoadToc does nothing while a token is set, so the token of an earlier set must go before the
    // new name can take effect.
    objSetId_ = 0;
}

void ServerCorrTable::ctSetVolumes(SetVolumes volumes) {
    const std::lock_guard lock(mutex_);
    volumes_ = std::move(volumes);
}

std::optional<SetVolumes> ServerCorrTable::ctGetVolumes() const {
    const std::lock_guard lock(mutex_);
    return volumes_;
}

// A set without such a table is asked like a node.
Rc ServerCorrTable::LoadToc(SessionObject& session) {
    std::u16string name;
    std::uint8_t dataType = 0;
    {
        const std::lock_guard lock(mutex_);
        if (backupSetName_.empty() || objSetId_ != 0) return {};
        name = backupSetName_;
        dataType = objectSetDataType_;
    }
    SetVolumes volumes;
    std::vector<ObjectSet> sets;
    const SetQuery query{.node = nodeName_, .name = name, .dataType = dataType};
    // A server that knows no such set answers `noMatch`, which elsewhere means an empty node. It
    // becomes `notInSet` so that the caller sees a failure and not an empty table.
    if (const Rc rc = hlQryBackupSet(session, query, volumes, sets); rc.failed())
        return rc == Rc(abortReason::noMatch) ? rc::notInSet : rc;
    const auto set =
        std::ranges::find_if(sets, [&](const ObjectSet& one) { return StriCmp(one.name, name) == 0; });
    if (set == sets.end()) return rc::notInSet;
    if (!set->hasToc) return {};
    std::uint32_t token = 0;
    const Rc rc = loadTables(session, {&set->objId, 1}, token);
    // Kept only after a load that worked. ctGetTable sends the token with its query, and a second
    // load of this table finds it and does not load the contents again.
    if (rc.ok()) ctSetObjSetId(token);
    return rc;
}

Rc ServerCorrTable::ctGetTable(SessionObject& session) {
    // Held from the request to the last answer, because the two are separate steps on the same
    // session.
    const SessionLock conversation(session);
    // Must come before the settings are copied below, since it may set the token that the query
    // carries. If it fails, entries of an earlier load are dropped too.
    if (const Rc rc = LoadToc(session); rc.failed()) {
        ctClearTable();
        return rc;
    }
    std::u16string node;
    FileSpaceQuery query;
    bool caseSensitive = false;
    // Taken before the lock below: ctGetVolumes() locks the same mutex, and a std::mutex must not
    // be locked twice by one thread.
    std::optional<SetVolumes> volumes = ctGetVolumes();
    {
        const std::lock_guard lock(mutex_);
        node = nodeName_;
        query.tocSetToken = objSetId_;
        caseSensitive = caseSensitive_;
    }
    query.node = node;
    query.fsName = u"*";

    std::vector<ServerCorrEntryPtr> entries;
    const auto askSet = [&] {
        return cuFSObjSetQry(session, {.node = query.node,
                                       .fsName = query.fsName,
                                       .setName = volumes->setName(),
                                       .volumeType = static_cast<std::uint8_t>(volumes->media),
                                       .unicode = Unicode::yes});
    };
    // Volumes take precedence over a token, and a token over the plain query for the node.
    Rc rc = volumes             ? askSet()
            : query.tocSetToken ? cuFSQryEnhanced(session, query)
                                : cuFSQry(session, query);
    if (rc.failed()) traceMsg(TR_FS, 20617, rc);
    if (rc.ok())
        rc = readFileSpaces(session, caseSensitive,
                            volumes ? answeringVolumes(session, *volumes) : ConfirmPolicy(), entries);
    if (rc.failed()) {
        ZAR_TRACE(TR_FS, "ctGetTable(): the file spaces could not be read, rc = %d\n", rc);
        // No partial list is kept: a failure after three records leaves the table empty, not with
        // three entries.
        entries.clear();
    }
    const std::lock_guard lock(mutex_);
    entries_ = std::move(entries);
    return rc;
}

ServerCorrEntryPtr ServerCorrTable::find(auto wanted) const {
    // The predicate runs under the mutex, so it must not call the table's own methods. The pointer
    // is copied before the lock ends and keeps the entry alive when the list is replaced.
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(entries_, wanted);
    return found == entries_.end() ? nullptr : *found;
}

ServerCorrEntryPtr ServerCorrTable::ctFindCorrItem(std::uint32_t fsID) const {
    return find([&](const ServerCorrEntryPtr& entry) { return entry->fsID == fsID; });
}

ServerCorrEntryPtr ServerCorrTable::ctFindCorrItem(std::u16string_view fsName) const {
    return find([&](const ServerCorrEntryPtr& entry) {
        // Each entry brings its own case rule, so one search can mix both kinds; the first match
        // in the server's order wins.
        return entry->isCaseSensitive ? entry->fsName == fsName : StriCmp(entry->fsName, fsName) == 0;
    });
}

ServerCorrEntryPtr ServerCorrTable::ctFindCorrItem(const fileSpec_t& spec) const {
    return spec.fsID ? ctFindCorrItem(spec.fsID) : ctFindCorrItem(fmGetRealFsName(spec).view());
}

std::vector<ServerCorrEntryPtr> ServerCorrTable::ctGetItems() const {
    const std::lock_guard lock(mutex_);
    return entries_;
}

std::vector<ServerCorrEntryPtr> ServerCorrTable::ctGetSortedItems() const {
    std::vector<ServerCorrEntryPtr> sorted = ctGetItems();
    // Sorts a copy, so the stored order stays. Names compare by code unit, which puts `Z` before
    // `a`.
    std::ranges::sort(sorted, {}, [](const ServerCorrEntryPtr& entry) { return entry->fsName; });
    return sorted;
}

std::size_t ServerCorrTable::ctGetCount() const {
    const std::lock_guard lock(mutex_);
    return entries_.size();
}

ServerCorrEntryPtr ServerCorrTable::ctTakeAnswer(SessionObject& session, FileSpaceRecord record,
                                                 bool newlyAdded) {
    // Copied now, because the record is moved into the new entry before the number is needed to
    // remove the old one.
    const std::uint32_t fsID = record.fsID;
    // For a known file space the new answer is thrown away and the old entry returned. A newly
    // added one skips this, as an entry with its number would describe an earlier file space.
    if (!newlyAdded)
        if (ServerCorrEntryPtr known = ctFindCorrItem(fsID)) return known;
    bool caseSensitive = false;
    {
        const std::lock_guard lock(mutex_);
        caseSensitive = caseSensitive_;
    }
    const ServerCorrEntryPtr entry = makeEntry(session, std::move(record), caseSensitive);
    const std::lock_guard lock(mutex_);
    // The mutex was free while the entry was built, so another thread may have added the same
    // number meanwhile. Removing it first keeps one entry per number.
    std::erase_if(entries_, [&](const ServerCorrEntryPtr& other) { return other->fsID == fsID; });
    entries_.push_back(entry);
    return entry;
}

FsIntegrity ServerCorrTable::ctCheckFSIntegrity(SessionObject& session, std::u16string_view fsName) const {
    // Indexed by the value of FsIntegrity, so the order must follow the enumeration, and a new
    // value there needs a name here.
    constexpr const char* names[] = {"is_integral", "no_fs", "incr_date", "del_date", "pol_date"};
    const auto judge = [&] {
        const ServerCorrEntryPtr entry = ctFindCorrItem(fsName);
        if (!entry) return FsIntegrity::noFileSpace;
        // Both dates are needed: a backup that has started but never completed is no base to build
        // on.
        if (!entry->backStartDate.year() || !entry->backCompleteDate.year())
            return FsIntegrity::noIncremental;
        const PolicySetPtr policy = session.policy->psqGetPolicySet();
        // A start at the very moment of activation counts as before it, hence `<=`. Without a
        // policy set this test is skipped.
        if (policy && entry->backStartDate <= policy->activation) return FsIntegrity::policyChanged;
        // A start on January 5 with a deletion on January 6 gives `deletedSince`; equal dates
        // still count as integral.
        return entry->backStartDate < entry->deletionDate ? FsIntegrity::deletedSince
                                                          : FsIntegrity::isIntegral;
    };
    FsIntegrity integrity = judge();
    // Overrides every verdict, even that the file space is not in the table.
    if (session.attr.mode == SessionMode::failover) {
        ZAR_TRACE(TR_FS, "ctCheckFSIntegrity(): fail over session.  Forcing the check to be is_integral\n");
        integrity = FsIntegrity::isIntegral;
    }
    ZAR_TRACE(TR_FS, "ctCheckFSIntegrity(): '%s' %s\n", fsName, names[static_cast<int>(integrity)]);
    return integrity;
}

void ServerCorrTable::ctClearTable() {
    const std::lock_guard lock(mutex_);
    entries_.clear();
}

}  // namespace zar
