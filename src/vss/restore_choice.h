// Which backups of a writer's components come back when several could: one for each place.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "vss/backup_catalogue.h"

namespace zar {

struct VssCandidate {
    VssStoredBackup backup;
    std::vector<std::u16string> places;  // where its files were; none when nobody can tell
    bool isThere = false;                // something is in one of them now
    std::size_t turn = 0;                // those that share a file come back one after the other
};

struct VssRestoreChoice {
    std::vector<VssCandidate> wanted;   // the newest first
    std::vector<VssCandidate> givenUp;  // nobody has backed them up for long, and their places are gone
};

// A database that was called otherwise once, or had another port, is still the one in its folder: only its
// newest backup is wanted. `name` is what somebody typed, perhaps a place; without one all are meant that
// were not given up long ago.
VssRestoreChoice vssChooseRestores(std::vector<VssCandidate> candidates, std::u16string_view name);

// Several that one name means, though it is not that of their group.
bool vssIsAmbiguous(const std::vector<VssCandidate>& wanted, std::u16string_view name);

}  // namespace zar
