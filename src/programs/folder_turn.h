// Backups of one folder that run at once would each send all that is new. So one waits for the other, and
// finds little to do then.
#pragma once

#include <list>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/threads/named_mutex.h"
#include "programs/console.h"

namespace zar {

class FolderTurn {
public:
    FolderTurn() = default;
    ~FolderTurn();

    // `store` is where the backups go: another one is no reason to wait. rc::abortedByUser after Ctrl-C.
    Rc take(Console& console, const std::string& store, std::vector<std::u16string> folders);

private:
    std::list<psMutex> taken_;
};

}  // namespace zar
