/*
 * Works out, object by object, which include or exclude statement applies and which management
 * class follows from it, and writes both into the attribute record. Files go through IncludeObj,
 * where the first statement in the list that decides for the operation and matches the name
 * normally wins; pbFileBind then lets the class slots and the size statements replace the class.
 * Directories take their class from a slot and look at EXCLUDE.DIR alone. pbDecision and
 * pbIsObjExcluded read the record back, so a bind has to come first. The functions at the end
 * search the statement lists anew to show the deciding statement as text.
 */
#include "options/policy/policy_binding.h"

#include <algorithm>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/os_version.h"
#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/server_options.h"
#include "options/statements/bracket_names.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_matching.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/text/text.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

using Statements = std::vector<BoundStatement>;

constexpr std::uint32_t serverOrigin = static_cast<std::uint32_t>(StatementOrigin::server);
constexpr std::uint32_t systemOrigin = static_cast<std::uint32_t>(StatementOrigin::system);
constexpr std::uint32_t generatedOrigin = static_cast<std::uint32_t>(StatementOrigin::generated);

// Kinds of system objects of older systems; no statement speaks of them.
constexpr std::uint32_t oldRegistry = 0x20;
constexpr std::uint32_t oldEventLog = 0x40;
constexpr std::uint32_t vssGroup = 0x8000000;

// groupBackup and vmGroupFull do not count as members: pbIsObjExcluded names them separately, and
// IncludeObj settles vmGroupFull before it reads any file statement.
bool isGroupMember(OperationKind kind) {
    return kind == OperationKind::group || kind == OperationKind::groupOther ||
           kind == OperationKind::groupLast;
}
bool isImage(OperationKind kind) {
    return kind == OperationKind::image || kind == OperationKind::imageOther ||
           kind == OperationKind::snapshotImage;
}
bool isArchive(OperationKind kind) {
    return kind == OperationKind::archive || kind == OperationKind::archiveOther;
}
// OperationKind::backup is not in here, so in decides() it is the general statements, IeKind::all,
// that speak for it and not those of the backup kinds.
bool isFileBackup(OperationKind kind) {
    return kind == OperationKind::selective || kind == OperationKind::incremental;
}
// The type of a link on this system is that of a file: statements about links know it as other systems do.
std::uint16_t typeOf(const attrib_t& attrib) {
    // The kind bits are cleared before the foreign link bits go in; otherwise the result would
    // carry both kinds. IncludeObj tests it with isForeignLink to find the symlink statements.
    return attrib.isLink()
               ? static_cast<std::uint16_t>((attrib.type & ~objectType::linkKind) | objectType::foreignLink)
               : attrib.type;
}

// Whether a statement that matches an object decides about it in this operation.
bool decides(const ieEntry& entry, OperationKind operation) {
    const bool excludes = entry.mode == IeMode::exclude;
    switch (entry.kind) {
        case IeKind::all:
            // A general include also gives archives their class, but a general exclude does not
            // keep an object out of OperationKind::archive. archiveOther obeys both.
            return !isImage(operation) && !(excludes && operation == OperationKind::archive);
        case IeKind::backup:
        case IeKind::file:
            return isFileBackup(operation) || isGroupMember(operation);
        case IeKind::fileBackup:
            // An include of this kind decides nothing, so the search in IncludeObj goes on to the
            // next statement.
            return excludes && (isFileBackup(operation) || isGroupMember(operation));
        case IeKind::archive:
            return operation == OperationKind::archive;
        case IeKind::spaceMgmt:
        case IeKind::spaceMgmtImplicit:
        case IeKind::fileSpaceMgmt:
            return excludes && operation == OperationKind::spaceManagement;
        case IeKind::nas:
            return operation == OperationKind::nas;
        case IeKind::image:
            return isImage(operation);
        default:
            // Symlink, system state and system object statements end here: IncludeObj and
            // bindSystemObject look for them by kind, without asking this function.
            return false;
    }
}

// The result of a search before it goes into the record. The class is a plain pointer; bindClass
// turns it into a shared one through sharedClass and rules.policy.
struct Binding {
    Decision decision = Decision::byDefault;
    const MgmtClass* mgmtClass = nullptr;
    std::uint32_t sourceId = 0;
};

// The class is passed on for an exclude as well; pbFileBind replaces it with the default class
// once the object turns out to be excluded.
Binding byStatement(const BoundStatement& statement) {
    const bool includes = statement.entry->mode == IeMode::include;
    return {includes ? Decision::included : Decision::excluded, statement.mgmtClass,
            statement.entry->sourceId};
}

// System objects are never excluded here: excludes are skipped, and without a fitting include the
// default class applies. From Windows 2003 on, asr, group and vssGroup follow system state
// statements; other objects follow system object statements, for all or for just that object. The
// comparisons are by equality, so a value with several bits set does not count as a group.
Binding bindSystemObject(const BindRules& rules, std::uint32_t systemObject, const MgmtClass* defaultClass) {
    const bool asGroup = (systemObject == systemObject::asr || systemObject == systemObject::group ||
                          systemObject == vssGroup) &&
                         psIsWin2003OrLater();
    const bool isOld = systemObject == oldRegistry || systemObject == oldEventLog;
    for (const BoundStatement& statement : rules.files) {
        const ieEntry& entry = *statement.entry;
        if (entry.mode != IeMode::include) continue;
        const bool applies =
            asGroup ? entry.kind == IeKind::systemState
                    : !isOld && entry.kind == IeKind::systemObject &&
                          (entry.systemObject == systemObject::all || entry.systemObject == systemObject);
        if (applies) return byStatement(statement);
    }
    return {Decision::byDefault, defaultClass, 0};
}

// Whether a statement is about this object.
bool fits(const BindRules& rules, const auto& entry, const MatchName& name) {
    // The pattern alone is not enough: a statement can match the name and still not be meant for
    // it, which mxIsMeant settles from the full text.
    return mxMatch(entry.pattern, name) && mxIsMeant(*rules.statements, entry, name.text());
}

// A file system that is backed up from outside is not this system's own: what the
// system names as not to be backed up says nothing about it. Other statements do.
bool isExcludedOtherwise(const BindRules& rules, Statements::const_iterator from, const MatchName& name) {
    // The caller passes the position after the system's own exclude, so just later statements
    // count. Their kind is not asked about.
    return std::any_of(from, rules.files.end(), [&](const BoundStatement& statement) {
        const ieEntry& entry = *statement.entry;
        return entry.mode == IeMode::exclude && entry.sourceId <= serverOrigin &&
               mxMatch(entry.pattern, name);
    });
}

// What the client leaves out by itself, such as its keys, no server asks for.
bool isLeftOutByItself(const BindRules& rules, Statements::const_iterator from, const MatchName& name,
                       OperationKind kind) {
    return std::any_of(from, rules.files.end(), [&](const BoundStatement& statement) {
        const ieEntry& entry = *statement.entry;
        return entry.sourceId == generatedOrigin && entry.mode == IeMode::exclude && decides(entry, kind) &&
               mxMatch(entry.pattern, name);
    });
}

// Disks go from hand to hand: none asks for what the owner of the files leaves out.
bool isLeftOutHere(const BindRules& rules, Statements::const_iterator from, const MatchName& name,
                   OperationKind kind) {
    // The first statement of the owner's that decides is the one that counts. If it is an include,
    // an exclude further down changes nothing and the server's include stands.
    const auto own = std::find_if(from, rules.files.end(), [&](const BoundStatement& statement) {
        const ieEntry& entry = *statement.entry;
        return !mxIsOfServer(entry) && decides(entry, kind) && mxMatch(entry.pattern, name);
    });
    return own != rules.files.end() && own->entry->mode == IeMode::exclude;
}

Binding IncludeObj(const BindRules& rules, const MatchName& name, OperationKind kind, std::uint16_t type,
                   std::uint32_t systemObject, Excludes excludes) {
    // Covers selective, incremental and backup, the values 0 to 2. A symlink statement goes before
    // all others, wherever it stands in the list; if none matches, the link is treated like any
    // file below.
    if (objectType::isForeignLink(type) && kind <= OperationKind::backup)
        for (const BoundStatement& statement : rules.files)
            if (statement.entry->kind == IeKind::symlink && mxMatch(statement.entry->pattern, name))
                return byStatement(statement);

    const MgmtClass* const defaultClass = psqGetMCByName(rules.policy.get(), {});
    // Decided by the slot or the default class, without a look at the statements, so no exclude
    // can keep it out.
    if (kind == OperationKind::vmGroupFull)
        return {Decision::byDefault, rules.slots.vmGroup ? rules.slots.vmGroup : defaultClass, 0};
    if (systemObject) return bindSystemObject(rules, systemObject, defaultClass);

    // Group members bypass excludes even when the caller asked to obey them; isOwn below makes the
    // exception.
    const bool bypass = excludes == Excludes::bypass || isGroupMember(kind);
    // Order is meaning here: the first statement that decides and fits ends the search, unless it
    // is a server's include that has to give way.
    for (auto statement = rules.files.begin(); statement != rules.files.end(); ++statement) {
        const ieEntry& entry = *statement->entry;
        if (!decides(entry, kind) || !fits(rules, entry, name)) continue;
        Binding binding = byStatement(*statement);
        if (entry.mode == IeMode::include) {
            // Skipping the include, rather than returning a result for it, lets the loop walk on
            // to the exclude found further down, or to another statement before it. That one then
            // decides.
            if (mxIsOfServer(entry) && isLeftOutByItself(rules, statement + 1, name, kind)) continue;
            // Wider than the test above: an include with the unprovenServer bit gives way to
            // whatever exclude comes first among the statements that are not the server's.
            if (entry.sourceBits & unprovenServer && isLeftOutHere(rules, statement + 1, name, kind))
                continue;
            return binding;
        }
        // All bits of vmFileSystem must be set; one shared bit is not enough. Only an exclude from
        // the system itself is lifted, and only if no later one from another permitted source
        // matches.
        const bool fromOutside = (type & objectType::vmFileSystem) == objectType::vmFileSystem &&
                                 entry.sourceId == systemOrigin &&
                                 !isExcludedOtherwise(rules, statement + 1, name);
        // Members of groups are taken all the same, but no keys of the client.
        const bool isOwn = isGroupMember(kind) && isLeftOutByItself(rules, statement, name, kind);
        // Only the decision changes. The binding keeps the statement's class and source, though
        // setDecision does not store a source with byDefault.
        if ((bypass && !isOwn) || fromOutside)
            binding.decision = Decision::byDefault;
        else if (entry.kind == IeKind::spaceMgmtImplicit)
            binding.decision = Decision::excludedBySpm;
        return binding;
    }
    // No statement decided. This differs from a lifted exclude, which keeps the class of its
    // statement.
    return {Decision::byDefault, defaultClass, 0};
}

// Decision and source share the flags: the decision in the low bits, the source in the three bits
// from bit 3 on. Excluded by source 2 gives 0 | 2 << 3 = 0x10. With byDefault the earlier source
// bits stay as they were, so they mean something only beside another decision.
void setDecision(attrib_t& attrib, Decision decision, std::uint32_t sourceId) {
    attrib.flags = (attrib.flags & ~attribFlag::decision) | static_cast<std::uint32_t>(decision);
    if (decision != Decision::byDefault)
        attrib.flags = (attrib.flags & ~attribFlag::decisionSource) | (sourceId & 7) << 3;
}

std::uint32_t numberOf(const std::optional<CopyGroup>& group) {
    return group ? group->number : 0;
}

void bindClass(const BindRules& rules, attrib_t& attrib, const MgmtClass* mgmtClass) {
    // Files in a row mostly have the same class: leave the count of its owners alone.
    if (attrib.mgmtClass.get() != mgmtClass) attrib.mgmtClass = sharedClass(rules.policy, mgmtClass);
}

// With the numbers of the class and its copy group; 0 for what is missing.
void bindNumbers(const BindRules& rules, attrib_t& attrib, const MgmtClass* mgmtClass,
                 std::optional<CopyGroup> MgmtClass::*group) {
    // The member pointer chooses between backup and archive group, so one function serves both. A
    // null class is allowed and sets both numbers to 0.
    bindClass(rules, attrib, mgmtClass);
    attrib.mcNum = mgmtClass ? mgmtClass->number : 0;
    attrib.cgNum = mgmtClass ? numberOf(mgmtClass->*group) : 0;
}

// Runs after the ordinary binding and replaces class and numbers, but not the decision in the
// flags. Kinds above archive, archiveOther among them, are left alone.
void IncludeSizeObj(const BindRules& rules, const MatchName& name, attrib_t& attrib, OperationKind kind) {
    if (kind > OperationKind::archive) return;
    const auto group = kind == OperationKind::archive ? &MgmtClass::archive : &MgmtClass::backup;
    for (const BoundStatement& statement : rules.sizes) {
        // The size is a lower bound that includes the value itself. The list order decides, not
        // the closest size: with 100 before 200, a file of 300 takes the class of the 100
        // statement.
        const bool applies = statement.mgmtClass && attrib.fileSize >= statement.entry->details().size &&
                             mxMatch(statement.entry->pattern, name);
        if (!applies) continue;
        // A class without the copy group this operation needs is reported, and the search goes on
        // with the next statement instead of binding to it.
        if (statement.mgmtClass->*group) {
            ZAR_TRACE(TR_INCLEXCL, "%s(): Binding file '%s' to mgmtclass '%s' based on file size.",
                      "IncludeSizeObj", name.text(), statement.mgmtClass->name);
            bindNumbers(rules, attrib, statement.mgmtClass, group);
            return;
        }
        (void)nlMsgTextLogW(7500, name.text(), statement.mgmtClass->name, "INCLUDE.SIZE");
    }
}

// For the trace alone. Whatever is neither the server's nor the system's appears as OPTFILE.
std::u16string_view sourceName(std::uint32_t sourceId) {
    return sourceId == serverOrigin ? u"SERVER" : sourceId == systemOrigin ? u"SYSTEM" : u"OPTFILE";
}

}  // namespace

Decision pbDecision(const attrib_t& attrib) {
    return static_cast<Decision>(attrib.flags & attribFlag::decision);
}

void pbFileBind(const BindRules& rules, std::u16string_view objectName, attrib_t& attrib, OperationKind kind,
                std::uint32_t systemObject, Excludes excludes) {
    // Made once and used for every pattern, in IncludeObj as well as in IncludeSizeObj.
    const MatchName name(objectName, matchCase());
    Binding binding = IncludeObj(rules, name, kind, typeOf(attrib), systemObject, excludes);
    setDecision(attrib, binding.decision, binding.sourceId);

    constexpr std::uint64_t megabyte = 1 << 20;
    // The limit is in megabytes and the test is strict: with 5, a file of 5242880 bytes passes and
    // one of 5242881 is excluded. The cast makes the product 64 bits wide before it is formed.
    if (testFlag(TEST_EXCLUDESIZE) &&
        attrib.fileSize > static_cast<std::uint64_t>(testFlagNumber(TEST_EXCLUDESIZE)) * megabyte) {
        binding.decision = Decision::excluded;
        // Excluded is 0, so clearing the bits writes it. The source bits stay as setDecision left
        // them.
        attrib.flags &= ~attribFlag::decision;
    }
    // Taken after the size limit, so that it covers both ways of being excluded; the branches
    // below rely on it.
    const bool excluded = isExcluded(binding.decision);
    // An excluded object still gets a class, because pbIsObjExcluded answers false for a record
    // that has none.
    if (excluded) binding.mgmtClass = psqGetMCByName(rules.policy.get(), {});
    ZAR_TRACE(TR_INCLEXCL, "File '%s': decision %u by %s, mc='%s'\n", objectName,
              static_cast<unsigned>(binding.decision), sourceName(binding.sourceId),
              binding.mgmtClass ? binding.mgmtClass->name : u"");

    if (isArchive(kind)) {
        // The slot replaces whatever class a statement gave, and does so for excluded objects too.
        if (rules.slots.archive) binding.mgmtClass = rules.slots.archive;
        bindNumbers(rules, attrib, binding.mgmtClass, &MgmtClass::archive);
    } else if (kind == OperationKind::incremental ||
               (kind == OperationKind::selective && rules.slots.backup && !excluded)) {
        // An incremental backup comes here even when excluded and has its numbers written afresh.
        // An excluded selective one goes to the next branch, which leaves its numbers alone.
        if (rules.slots.backup) binding.mgmtClass = rules.slots.backup;
        bindNumbers(rules, attrib, binding.mgmtClass, &MgmtClass::backup);
    } else if (excluded) {
        bindClass(rules, attrib, binding.mgmtClass);
    } else if (kind == OperationKind::spaceManagement || kind == OperationKind::image ||
               kind == OperationKind::snapshotImage) {
        // These operations use the class but no backup copy group, so cgNum keeps its value unless
        // there is no class at all.
        bindClass(rules, attrib, binding.mgmtClass);
        attrib.mcNum = binding.mgmtClass ? binding.mgmtClass->number : 0;
        if (!binding.mgmtClass) attrib.cgNum = 0;
    } else {
        bindNumbers(rules, attrib, binding.mgmtClass, &MgmtClass::backup);
    }
    // Has to come last: a size statement wins over the slots set above.
    if (!rules.sizes.empty()) IncludeSizeObj(rules, name, attrib, kind);
}

// With no class in the slot the directory is excluded and its numbers become 0. A full VM group
// takes its own slot if there is one, and the directory slot otherwise.
void pbBindDefaultMC(const BindRules& rules, attrib_t& attrib, OperationKind kind) {
    const bool archive = isArchive(kind);
    const MgmtClass* mgmtClass = archive ? rules.slots.archiveDirectory : rules.slots.directory;
    if (kind == OperationKind::vmGroupFull && rules.slots.vmGroup) mgmtClass = rules.slots.vmGroup;
    bindNumbers(rules, attrib, mgmtClass, archive ? &MgmtClass::archive : &MgmtClass::backup);
    setDecision(attrib, mgmtClass ? Decision::byDefault : Decision::excluded, 0);
}

namespace {

// EXCLUDE is for files. Who names a folder with it hears what leaves folders out.
void tellOfFolder(const BindRules& rules, std::u16string_view directory) {
    if (rules.namedAlone.empty()) return;
    const MatchName name(directory, matchCase());
    // Each matching pattern gives a notice, not just the first, but only where the thread has a
    // current Machine.
    for (const ieEntry* entry : rules.namedAlone)
        if (mxMatch(entry->pattern, name))
            if (Machine* machine = current<Machine>())
                machine->noticeOnce(nlMsgTextW(15641, directory,
                                               utQuoteIfBlank(toUtf16(mxTypedPattern(mxEntryText(*entry))))));
}

}  // namespace

void pbDirEntryBind(const BindRules& rules, std::u16string_view name, attrib_t& attrib, OperationKind kind,
                    std::uint32_t systemObject) {
    if (isArchive(kind)) {
        bindNumbers(rules, attrib, rules.slots.archiveDirectory, &MgmtClass::archive);
        // Without a slot the decision bits stay as the caller had them; archives do not ask about
        // EXCLUDE.DIR.
        if (rules.slots.archiveDirectory) setDecision(attrib, Decision::byDefault, 0);
        return;
    }
    const MgmtClass* mgmtClass = rules.slots.directory;
    // A class that has no backup copy group is as good as none: the record loses the class and the
    // directory is excluded, with source 0.
    if (!mgmtClass || !mgmtClass->backup) {
        bindNumbers(rules, attrib, nullptr, &MgmtClass::backup);
        setDecision(attrib, Decision::excluded, 0);
        return;
    }
    bindNumbers(rules, attrib, mgmtClass, &MgmtClass::backup);
    const std::optional<std::uint32_t> source = fioCheckDirEclude(rules, name, systemObject);
    // notExcluded is 3 rather than byDefault, which tells that EXCLUDE.DIR was looked at. Its
    // source is stored as 0.
    setDecision(attrib, source ? Decision::excluded : Decision::notExcluded, source.value_or(0));
    if (!source) tellOfFolder(rules, name);
}

std::optional<std::uint32_t> fioCheckDirEclude(const BindRules& rules, std::u16string_view directory,
                                               std::uint32_t systemObject) {
    // Files, with 0, and the two old kinds obey EXCLUDE.DIR; a folder of any other system object
    // is never kept out by it.
    if (systemObject != 0 && systemObject != oldRegistry && systemObject != oldEventLog) return std::nullopt;
    const MatchName name(directory, matchCase());
    // The mode is not checked, since this list is taken to hold excludes. The optional keeps a
    // source number of 0 apart from no match.
    for (const auto& entry : rules.statements->dirList)
        if (fits(rules, entry, name)) return entry.sourceId;
    return std::nullopt;
}

bool pbIsObjExcluded(const attrib_t& attrib, OperationKind kind) {
    // Comes before the flags: a record without a class counts as not excluded, whatever its
    // decision bits say.
    if (!attrib.mgmtClass) return false;
    if (isExcluded(pbDecision(attrib))) return true;
    if (kind == OperationKind::archive) return !attrib.mgmtClass->archive;
    // archiveOther, restore, space management and nas need no copy group, so for them the decision
    // bits alone count.
    const bool needsBackupGroup = kind <= OperationKind::backup || isImage(kind) || isGroupMember(kind) ||
                                  kind == OperationKind::groupBackup || kind == OperationKind::vmGroupFull;
    return needsBackupGroup && !attrib.mgmtClass->backup;
}

// --- The statement that decides, for people to read ---

namespace {

// INCLUDE.ARCHIVE "C:\dir\*"
std::u16string statementText(const ieEntry& entry) {
    std::u16string text = entry.mode == IeMode::include ? u"INCLUDE" : u"EXCLUDE";
    // The kinds listed are written with their name after the dot; others show as a bare INCLUDE or
    // EXCLUDE.
    const bool isPlain = entry.kind != IeKind::archive && entry.kind != IeKind::backup &&
                         entry.kind != IeKind::file && entry.kind != IeKind::fileBackup &&
                         entry.kind != IeKind::restore;
    if (!isPlain) {
        std::u16string kind(mxFuncName(entry.kind));
        StrUpr(kind);
        text += u'.' + kind;
    }
    // The text must go on beginning with INCLUDE or EXCLUDE in capitals: pbStatementExcluding
    // tells the mode by it.
    return text + u" \"" + mxEntryText(entry) + u'"';
}

}  // namespace

std::optional<DecidingStatement> pbGetIEFilePattern(const BindRules& rules, std::u16string_view objectName,
                                                    OperationKind kind, std::uint16_t type) {
    const MatchName name(objectName, matchCase());
    if (objectType::isForeignLink(type) && kind <= OperationKind::backup)
        for (const auto& entry : rules.statements->fileList)
            if (entry.kind == IeKind::symlink && mxMatch(entry.pattern, name))
                return DecidingStatement{
                    std::u16string(mxModeName(entry.mode)) + u" Symlink " + mxEntryText(entry),
                    entry.sourceId, entry.sourceBits};
    // The first match is reported. The exceptions that IncludeObj makes for server includes,
    // bypassed excludes and file systems backed up from outside are not made here.
    for (const auto& entry : rules.statements->fileList)
        if (mxFuncAppliesTo(kind, entry.kind) && fits(rules, entry, name))
            return DecidingStatement{statementText(entry), entry.sourceId, entry.sourceBits};
    return std::nullopt;
}

std::optional<DecidingStatement> pbGetIEDirPattern(const BindRules& rules, std::u16string_view directory) {
    const MatchName name(directory, matchCase());
    for (const auto& entry : rules.statements->dirList)
        if (fits(rules, entry, name))
            return DecidingStatement{
                // When partOf is filled, it is shown in place of the entry's own pattern.
                u"EXCLUDE.DIR \"" + (entry.partOf.empty() ? mxDisplayPattern(entry.pattern) : entry.partOf) +
                    u'"',
                entry.sourceId, entry.sourceBits};
    return std::nullopt;
}

std::optional<DecidingStatement> pbStatementExcluding(const BindRules& rules, std::u16string path,
                                                      OperationKind kind) {
    const auto ofFile = pbGetIEFilePattern(rules, path, kind, 0);
    // An include does not end the question: a folder above the file may still be left out by
    // EXCLUDE.DIR.
    if (ofFile && !ofFile->text.starts_with(u"INCLUDE")) return ofFile;
    // Archives have no EXCLUDE.DIR.
    return isArchive(kind) ? std::nullopt : pbStatementExcludingDir(rules, std::move(path));
}

std::optional<DecidingStatement> pbStatementExcludingDir(const BindRules& rules, std::u16string path) {
    // Cuts the path back one folder at a time: C:\a\b.txt, then C:\a, then C:, which is too short
    // and ends the loop. The minimum guarantees progress: without a backslash rfind gives npos,
    // and one character is dropped instead.
    for (; path.size() > 3; path.resize(std::min(path.rfind(u'\\'), path.size() - 1)))
        if (auto ofFolder = pbGetIEDirPattern(rules, path)) return ofFolder;
    return std::nullopt;
}

}  // namespace zar
