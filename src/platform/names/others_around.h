// Who else gets to what lies in an open folder. It is asked of the folder itself and, upwards by "..", of all
// that it lies in, whatever links have led to it.
//
//     if (othersAround(folder).mayExchange()) return ERROR_ACCESS_DENIED;
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <functional>
#include <vector>

#include "platform/files/descriptor.h"

namespace zar {

struct OthersAround {
    std::vector<uid_t> owners;  // besides root
    bool mayWrite = false;      // who owns none of them, too, may put something there, or in a folder's place
    bool mayEnter = true;       // nobody who is trusted keeps all of them out
    std::vector<uid_t> keepers;  // who let nobody in but themselves

    // Whether somebody else than these two, and who is trusted, could have put there what is there.
    bool mayExchange(uid_t owner = 0, uid_t other = 0) const;
};
OthersAround othersAround(int folder);

// Whether somebody can't get there, for any folder above keeps out all others, a group or whom its list
// names.
bool areSomeKeptOut(int folder);

// Whether others than a folder's owner may put something there, or exchange what is there.
bool othersMayWrite(int folder, const struct stat& facts);

// Whether somebody else may have made the folder, where another one had its name.
bool othersMayHaveMade(int folder);

// As fstat. What a program of somebody's serves is his, whatever it says.
int statOwned(int object, struct stat& facts);

// `visit` gets each folder, and answers whether to go on. False when the way up ends before the root.
bool goUp(int folder, const std::function<bool(int folder, const struct stat& facts)>& visit);

}  // namespace zar
