// Files and accounts that were restored beside the system take their places in it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace zar {

// Files go from below one folder to below another and replace those that differ. Each is whole at any
// moment, and what it was lies below `before` then.
struct FilesBack {
    std::u16string from, to, before;
    // Backups that lie there now stay as well: an earlier catalogue would lose all later ones.
    std::vector<std::u16string> except = {};  // "etc\\passwd": these stay, with all that is in them
    std::size_t replaced = 0;                 // what came of it
    std::string problems = {};                // a line for each file that did not return

    // "etc", a folder or a file. Where the accounts lie beside it, it belongs to the same people as then,
    // whatever their numbers are now. Answers 0 or the first Win32 code; the others return all the same.
    DWORD bring(std::u16string_view name);
};

// Which numbers people and groups of one folder "etc" have in another one, where these are others.
struct ChangedNumbers {
    std::map<std::uint32_t, std::uint32_t> users, groups;
    bool empty() const { return users.empty() && groups.empty(); }
};
ChangedNumbers changedNumbers(const std::string& from, const std::string& to);

// What comes back into a folder of root's in which everybody may write could be exchanged: from now on he may
// not. Answers what is to be said of it, or nothing.
std::string closeToEverybody(const std::string& folder);

// Users and groups return from the folder "etc" of one system to that of another. Whoever is there keeps
// the number that owns files there; people, and root, get their passwords, shells and groups as they
// were; nobody goes. `said` names those who had to take another number.
DWORD bringAccountsBack(std::u16string_view from, std::u16string_view to, std::string& said);

}  // namespace zar
