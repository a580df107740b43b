#include "options/policy/unneeded_classes.h"

#include <memory>
#include <ranges>
#include <utility>

#include "options/statements/include_exclude.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// What an entry says beside its pattern is shared with others who read these statements.
ieEntry withoutClass(const ieEntry& entry) {
    ieEntry changed;
    changed.mode = entry.mode;
    changed.kind = entry.kind;
    changed.sourceBits = entry.sourceBits;
    changed.sourceId = entry.sourceId;
    changed.systemObject = entry.systemObject;
    changed.pattern = entry.pattern;
    changed.partOf = entry.partOf;
    changed.editDetails() = entry.details();
    changed.editDetails().mgmtClass.clear();
    return changed;
}

void forgetIn(StatementList<ieEntry>& list) {
    StatementList<ieEntry> changed;
    for (const ieEntry& entry : std::views::reverse(list))  // in the order in which they were read
        changed.add(entry.details().mgmtClass.empty() ? ieEntry(entry) : withoutClass(entry));
    list = std::move(changed);
}

}  // namespace

void optForgetClasses(clientOptions& options) {
    options.dirMc.clear();
    auto statements = std::make_shared<ieListAnchor>(*statementsOf(options));
    forgetIn(statements->fileList);
    forgetIn(statements->sizeList);
    options.inclExcl = std::move(statements);
}

}  // namespace zar
