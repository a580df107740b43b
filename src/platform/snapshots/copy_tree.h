// Copies an object with all that is in it and all that belongs to it. Where the file system can,
// copy and original share their data.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

namespace zar {

enum class CopyOver {
    all,    // what is there is replaced
    older,  // if it is older
    none,
};

struct TreeCopy {
    CopyOver over = CopyOver::all;
    bool onlyShared = false;  // in one file system; a copy that needs room of its own is a failure
};

// Linux paths. Folders that exist keep what else is in them. Answers 0, or a Win32 code, and what
// could not be copied then, a line for each. Files that vanish meanwhile are no failure.
DWORD copyTree(std::string_view from, std::string_view to, TreeCopy how, std::string& problems);

}  // namespace zar
