// Statements that say what an earlier one has said.
#include <string>
#include <unordered_set>

#include "base/messages/messages.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_display.h"

namespace zar {
namespace {

// Keywords and the disks of virtual machines may be named again.
bool hasPattern(IeKind kind) {
    return kind != IeKind::systemObject && kind != IeKind::systemState && kind != IeKind::systemService &&
           kind != IeKind::vmDisk;
}

// Equal for statements that say the same.
std::u16string meaningOf(const ieEntry& entry) {
    std::u16string meaning(MatchName(entry.pattern.code, matchCase()).text());
    meaning += static_cast<char16_t>(entry.mode);
    meaning += static_cast<char16_t>(entry.kind);
    meaning += static_cast<char16_t>(entry.details().objType.value_or(IeObjType::file));
    for (std::uint64_t size = entry.details().size; size; size >>= 16) meaning += static_cast<char16_t>(size);
    return meaning;
}

}  // namespace

std::size_t mxTellOfRepetitions(const ieListAnchor& anchor, std::uint16_t sources) {
    std::size_t count = 0;
    std::unordered_set<std::u16string> said;
    for (const StatementList<ieEntry>* list : {&anchor.fileList, &anchor.sizeList}) {
        for (auto next = list->end(); next != list->begin();) {
            const ieEntry& entry = *--next;
            if (!hasPattern(entry.kind) || !entry.partOf.empty() || said.insert(meaningOf(entry)).second)
                continue;
            if (!(entry.sourceBits & sources)) continue;
            const bool fromServer = entry.sourceBits & (optionSource::server | optionSource::serverForced);
            (void)nlMsgTextLogW(fromServer ? MessageNumber(1497) : MessageNumber(1496),
                                entry.mode == IeMode::include ? "INCLUDE " : "EXCLUDE ", mxEntryText(entry));
            ++count;
        }
    }
    return count;
}

}  // namespace zar
