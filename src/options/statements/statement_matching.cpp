/*
 * Answers questions about one object by walking the statement lists of an anchor from the front,
 * so the order of a list is the order of precedence. Lookups by pattern build a MatchName once and
 * compare it with the compiled pattern of the entries whose kind fits; services and system objects
 * are compared by name or number instead. Callers get a mode, a flag, text or pointers to entries,
 * and the lists stay as they were.
 */
#include "options/statements/statement_matching.h"

#include <algorithm>

#include "base/text/strings.h"
#include "options/policy/operation_kind.h"

namespace zar {
namespace {

// Size statements have a list of their own. The other kinds share fileList, so callers must still
// compare the kind of each entry.
const StatementList<ieEntry>& listOf(const ieListAnchor& anchor, IeKind kind) {
    return kind == IeKind::size ? anchor.sizeList : anchor.fileList;
}

// A deduplication entry without an object type counts as one for files. For krvVss any nonzero
// subtype asks for keepSqlLog and 0 asks for its absence; other kinds ignore the subtype.
bool fitsSubType(const ieEntry& entry, IeSubType subType) {
    if (entry.kind == IeKind::dedup)
        return static_cast<IeSubType>(entry.details().objType.value_or(IeObjType::file)) == subType;
    return entry.kind != IeKind::krvVss || entry.details().keepSqlLog == (subType != 0);
}

// Objects of the system state have no names that people write patterns for.
bool matchesByTypeAlone(const ieEntry& entry) {
    // Relies on the order of IeObjType: systemState and the values above it are matched without a
    // pattern.
    return entry.kind == IeKind::dedup &&
           entry.details().objType.value_or(IeObjType::file) >= IeObjType::systemState;
}

// Calls `visit` for each statement that applies until it answers true.
void findEntries(const ieListAnchor& anchor, std::u16string_view name, IeKind kind, MatchCase rule,
                 std::optional<IeMode> mode, auto visit) {
    const MatchName wanted(name, rule);
    for (const auto& entry : listOf(anchor, kind)) {
        if (entry.kind != kind || (mode && entry.mode != *mode)) continue;
        // The pattern is tested first, so `visit` sees only entries that apply.
        if (mxMatch(entry.pattern, wanted) && visit(entry)) return;
    }
}

}  // namespace

bool mxIsOfServer(const ieEntry& entry) {
    return (entry.sourceBits & (optionSource::server | optionSource::serverForced)) != 0;
}

std::optional<IeMode> mxMatchOptionList(const ieListAnchor& anchor, std::u16string_view name, IeKind kind,
                                        MatchCase rule, IeSubType subType) {
    const MatchName wanted(name, rule);
    std::optional<IeMode> ofServer;
    for (const auto& entry : listOf(anchor, kind)) {
        // Once a server's exclusion is remembered, only a client's own statement can still change
        // the answer, so the server's later ones are passed over.
        if (entry.kind != kind || !fitsSubType(entry, subType) || (ofServer && mxIsOfServer(entry))) continue;
        if (!matchesByTypeAlone(entry) && !mxMatch(entry.pattern, wanted)) continue;
        // What the client enciphers is not the server's to read.
        const bool asksOwn =
            kind == IeKind::encryption && entry.mode == IeMode::exclude && mxIsOfServer(entry);
        if (!asksOwn) return entry.mode;
        // With a server's encryption exclude first and a client's include behind it, the walk goes
        // on and returns include. Without a fitting client statement the remembered exclude is
        // returned at the end.
        ofServer = entry.mode;
    }
    return ofServer;
}

bool mxEnciphersSome(const ieListAnchor& anchor) {
    return std::ranges::any_of(anchor.fileList, [](const ieEntry& entry) {
        return entry.kind == IeKind::encryption && entry.mode == IeMode::include;
    });
}

const ieEntry* mxFindOptionEntry(const ieListAnchor& anchor, std::u16string_view name, IeKind kind,
                                 MatchCase rule, std::optional<IeMode> mode) {
    const ieEntry* found = nullptr;
    findEntries(anchor, name, kind, rule, mode, [&](const auto& entry) {
        // Points at the entry in the list, so it must not outlive that entry.
        found = &entry;
        return true;
    });
    return found;
}

std::vector<const ieEntry*> mxFindOptionEntries(const ieListAnchor& anchor, std::u16string_view name,
                                                IeKind kind, MatchCase rule, std::optional<IeMode> mode) {
    std::vector<const ieEntry*> found;
    findEntries(anchor, name, kind, rule, mode, [&](const auto& entry) {
        found.push_back(&entry);
        // Answering false keeps the walk going, which leaves the result in list order.
        return false;
    });
    return found;
}

bool mxIsNameExcluded(const ieListAnchor& anchor, std::u16string_view name) {
    for (const auto& entry : anchor.fileList)
        if (entry.kind == IeKind::systemService && StriCmp(entry.details().name, name) == 0)
            return entry.mode == IeMode::exclude;
    return false;
}

// Zero marks an entry without a system object, so asking for 0 gives false.
bool mxIsSysObjExcluded(const ieListAnchor& anchor, std::uint32_t systemObject) {
    for (const auto& entry : anchor.fileList)
        if (entry.systemObject != 0 && entry.systemObject == systemObject)
            return entry.mode == IeMode::exclude;
    return false;
}

bool mxMatchAuxDirList(const ieListAnchor& anchor, std::u16string_view name, MatchCase rule) {
    const MatchName wanted(name, rule);
    return std::ranges::any_of(anchor.auxDirList,
                               [&](const auto& entry) { return mxMatch(entry.pattern, wanted); });
}

bool mxIsFsExcluded(const ieListAnchor& anchor, std::u16string_view fs) {
    // "E:\" and "E:" become equal, as trailing backslashes are dropped from both sides.
    const auto plain = [](std::u16string_view name) {
        while (name.ends_with(u'\\')) name.remove_suffix(1);
        return name;
    };
    return std::ranges::any_of(anchor.fsList, [&](const auto& entry) {
        return StrWildMatch(plain(fs), plain(entry.fs), u'*', u'?', true);
    });
}

// A comma follows each name, the last one too; without such statements the text is empty.
std::u16string mxGetVmSysServiceExcludes(const ieListAnchor& anchor) {
    std::u16string names;
    for (const auto& entry : anchor.fileList)
        if (entry.kind == IeKind::vmSystemService) names += entry.details().name + u',';
    return names;
}

// Archive and restore accept only their own kind, so even IeKind::all doesn't count for them. Any
// other operation is treated like a backup.
bool mxFuncAppliesTo(OperationKind operation, IeKind kind) {
    if (operation == OperationKind::archive) return kind == IeKind::archive;
    if (operation == OperationKind::restore) return kind == IeKind::restore;
    return kind == IeKind::all || kind == IeKind::backup || kind == IeKind::dir || kind == IeKind::file ||
           kind == IeKind::fileBackup;
}

}  // namespace zar
