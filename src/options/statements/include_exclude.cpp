#include "options/statements/include_exclude.h"

#include <utility>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "settings/client_options.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

struct SystemObjectWord {
    std::u16string_view word;
    std::uint32_t code;
    IeMode mode;
    IeKind kind = IeKind::systemObject;
};
constexpr SystemObjectWord systemObjectWords[] = {
    {u"ALL", systemObject::all, IeMode::include},
    {u"ACTIVEDIRECTORY", systemObject::activeDirectory, IeMode::exclude},
    {u"CERTSERVERDB", systemObject::certServerDb, IeMode::exclude},
    {u"CLUSTERDB", systemObject::clusterDb, IeMode::exclude},
    {u"COMPLUSDB", systemObject::comPlusDb, IeMode::exclude},
    {u"EVENTLOG", systemObject::eventLog, IeMode::exclude},
    {u"FRS", systemObject::frs, IeMode::exclude},
    {u"REGISTRY", systemObject::registry, IeMode::exclude},
    {u"RSM", systemObject::rsm, IeMode::exclude},
    {u"SYSFILES", systemObject::sysFiles, IeMode::exclude},
    {u"SYSVOL", systemObject::sysvol, IeMode::exclude},
    {u"WMI", systemObject::wmi, IeMode::exclude},
    {u"ALL", systemObject::group, IeMode::include, IeKind::systemState},
};

// What the compiler answers, as the readers of options know it.
Rc compile(std::u16string_view pattern, IeKind kind, mxCompiledPattern& compiled) {
    const Rc rc =
        mxCompile(pattern, compiled, kind == IeKind::nas ? PatternMode::slash : PatternMode::windows);
    if (rc.failed()) ZAR_TRACE(TR_INCLEXCL, "Pattern compilation failed, mxCompile rc= %d\n", rc);
    if (rc == rc::patternTooLong) return rc::patternUnusable;
    if (rc == rc::patternUnclosed) return rc::patternOpen;
    return rc;
}

bool isOwn(std::uint32_t sourceId) {
    return sourceId != static_cast<std::uint32_t>(StatementOrigin::optionsFile) &&
           sourceId < static_cast<std::uint32_t>(StatementOrigin::files);
}

}  // namespace

const ieDetails& ieEntry::details() const {
    static const ieDetails none;
    return details_ ? *details_ : none;
}
ieDetails& ieEntry::editDetails() {
    if (!details_ || details_.use_count() > 1) details_ = std::make_shared<ieDetails>(details());
    return *details_;
}

ieListAnchor& editStatements(OptionInput& input) {
    // Two owners are the input and its options; a third one reads, and keeps what it has.
    if (!input.statements || input.statements != input.options.inclExcl || input.statements.use_count() > 2) {
        const auto& before = input.options.inclExcl;
        input.statements =
            before ? std::make_shared<ieListAnchor>(*before) : std::make_shared<ieListAnchor>();
        input.options.inclExcl = input.statements;
    }
    return *input.statements;
}

std::shared_ptr<const ieListAnchor> statementsOf(const clientOptions& options) {
    static const auto none = std::make_shared<const ieListAnchor>();
    return options.inclExcl ? options.inclExcl : none;
}

// --- Adding ---

Rc AddIncludeExcludeEntry(OptionInput& input, std::u16string_view pattern, ieEntry&& entry,
                          EntryPlace place) {
    ZAR_TRACE(TR_INCLEXCL, "AddIncludeExcludeEntry: pattern to compile '%s'.\n", pattern);
    if (const Rc rc = compile(pattern, entry.kind, entry.pattern); rc.failed()) return rc;
    switch (entry.kind) {
        case IeKind::systemObject:
        case IeKind::systemState:
            entry.systemObject = mxSysObjCode(entry.mode, entry.kind, pattern);
            if (!entry.systemObject) return rc::invalidParameter;
            break;
        case IeKind::vmDisk:  // its name is the disk's
            if (pattern.empty()) return rc::invalidParameter;
            break;
        case IeKind::systemService:
            if (pattern.empty() || StriCmp(pattern, u"ALL") == 0) return rc::invalidParameter;
            [[fallthrough]];
        case IeKind::vmSystemService:
        case IeKind::krvVss:
        case IeKind::vm:
        case IeKind::vapp:
        case IeKind::snapshotRetry:
            entry.editDetails().name = pattern;
            break;
        default:
            break;
    }

    ieListAnchor& anchor = editStatements(input);
    StatementList<ieEntry>& list = entry.kind == IeKind::size ? anchor.sizeList : anchor.fileList;
    if (entry.kind == IeKind::restore) anchor.restoreExcludes = true;
    if (place == EntryPlace::newest)
        list.add(std::move(entry));
    else
        list.addBelow([](const ieEntry& other) { return isOwn(other.sourceId); }, std::move(entry));
    return rc::success;
}

Rc mxAddDirEntry(OptionInput& input, std::u16string_view pattern, DirList list) {
    return mxAddDirEntry(input, pattern, list, static_cast<std::uint32_t>(input.origin), input.source);
}

Rc mxAddDirEntry(OptionInput& input, std::u16string_view pattern, DirList list, std::uint32_t sourceId,
                 std::uint16_t sourceBits, std::u16string partOf) {
    ieDirEntry entry{sourceId, sourceBits, {}, std::move(partOf)};
    if (const Rc rc = compile(pattern, IeKind::dir, entry.pattern); rc.failed()) return rc;
    ieListAnchor& anchor = editStatements(input);
    (list == DirList::exclude ? anchor.dirList : anchor.auxDirList).add(std::move(entry));
    return rc::success;
}

// --- Removing ---

std::optional<std::uint32_t> mxRemoveDirExclude(ieListAnchor& anchor, std::u16string_view displayed) {
    std::optional<std::uint32_t> source;
    anchor.dirList.removeIf([&](const ieDirEntry& entry) {
        if (StriCmp(mxDisplayPattern(entry.pattern), displayed) != 0) return false;
        if (!source) source = entry.sourceId;  // the first one read is the last in the list
        return true;
    });
    return source;
}

void mxRemoveEntriesBySource(ieListAnchor& anchor, std::uint16_t sourceBits) {
    const auto isFrom = [&](const auto& entry) { return (entry.sourceBits & sourceBits) != 0; };
    anchor.fileList.removeIf(isFrom);
    anchor.sizeList.removeIf(isFrom);
    anchor.dirList.removeIf(isFrom);
    anchor.auxDirList.removeIf(isFrom);
    anchor.fsList.removeIf(isFrom);
}

void mxRemoveEntriesBySource(ieListAnchor& anchor, StatementOrigin origin) {
    const auto isFrom = [&](const auto& entry) {
        return entry.sourceId == static_cast<std::uint32_t>(origin);
    };
    anchor.fileList.removeIf(isFrom);
    anchor.dirList.removeIf(isFrom);
}

// --- System objects in statements ---

std::uint32_t mxSysObjCode(IeMode mode, IeKind kind, std::u16string_view keyword) {
    for (const SystemObjectWord& row : systemObjectWords)
        if (row.mode == mode && row.kind == kind && StriCmp(row.word, keyword) == 0) return row.code;
    return 0;
}

std::vector<std::u16string_view> mxSysObjWords(IeMode mode, IeKind kind) {
    std::vector<std::u16string_view> words;
    for (const SystemObjectWord& row : systemObjectWords)
        if (row.mode == mode && row.kind == kind) words.push_back(row.word);
    return words;
}

std::u16string_view mxSysObjName(std::uint32_t code) {
    for (const SystemObjectWord& row : systemObjectWords)
        if (row.code == code) return row.word;
    return {};
}

}  // namespace zar
