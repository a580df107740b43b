// What the last backup of a component has and this machine has not any more.
#pragma once

#include <string>
#include <vector>

#include "backup/groups/component_files.h"

namespace zar {

// Which of the files that are not there now the group of the last backup has something of, as paths. They are
// told; without SKIPMISSINGSYSWFILES the component is not to be backed up: rc::notFound.
Rc checkLost(SessionObject& session, const objEnum& component, std::uint32_t fsID, std::uint64_t lastGroup,
             const std::vector<VssFiledesc>& gone, std::vector<std::u16string>& lost);

}  // namespace zar
