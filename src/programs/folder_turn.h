// Backups of one folder that run at once would each send all that is new. So one waits for the other, and
// finds little to do then.
#pragma once

#include <string>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "programs/console.h"

namespace zar {

class FolderTurn {
public:
    // `store` is where the backups go: another one is no reason to wait. rc::abortedByUser after Ctrl-C.
    Rc take(Console& console, const std::string& store, std::vector<std::u16string> folders);

private:
    FileHandle file_;  // in which a byte stands for each folder: all are free again when it is closed
};

}  // namespace zar
