// While a backup reads one folder after the other, files move: mail from "new" to "cur", a folder into one
// that was read already. And names come that others refer to, as in a LevelDB. So when all that a request
// found is stored, folders whose names have changed since are read again, until nothing is missed.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "backup/transactions/func_spec_info.h"
#include "backup/transactions/producer_context.h"

namespace zar {

// Among the extras of a request that is taken up again.
struct SecondLook {
    funcSpecPtr request;
    std::vector<std::u16string> folders;
    std::uint64_t since = 0;  // what changed before was seen
    // Later ones look for new names alone: else a file that always changes would get a version by each.
    bool isFirst = false;
};

// Null when no name has changed in its folders.
std::shared_ptr<baSpec> lookAgainAt(const funcSpecPtr& request, FoldersRead::Which which, bool isFirst);

}  // namespace zar
