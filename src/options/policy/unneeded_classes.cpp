#include "options/policy/unneeded_classes.h"

#include <memory>
#include <ranges>
#include <utility>

#include "options/statements/include_exclude.h"
#include "settings/client_options.h"

namespace zar {
namespace {

void forgetIn(StatementList<ieEntry>& list) {
    StatementList<ieEntry> changed;
    for (ieEntry entry : std::views::reverse(list)) {  // in the order in which they were read
        if (!entry.details().mgmtClass.empty()) entry.editDetails().mgmtClass.clear();
        changed.add(std::move(entry));
    }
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
