// Owners travel by name: on another computer the same person may have another number, and hers may be a
// stranger's there.
//
// The names stand behind a descriptor, where its own readers don't look: "NAME", and for each account that it
// speaks of, but for root
//   0  kind: 1 user, 2 group      1  its number, little-endian      5  bytes of its name, which follows
// Before them, as kind 3, whose people these are: so many folders below the top of the file space lies the
// root that has them, and the mark of the computer has the place of a name.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/current.h"
#include "platform/security/people.h"
#include "platform/security/security.h"

namespace zar {

// Whether its owner, its group and its lists are root's alone: that is everywhere the same.
bool isRootsAlone(SecurityBytes descriptor);

// What belongs behind the descriptor. Empty when it speaks of root alone.
std::vector<BYTE> namesOfAccounts(SecurityBytes descriptor, const PeopleThere& there, std::uint32_t depth);

struct AccountsOrigin {
    std::uint32_t depth = 0;     // of the root that has them, below the top of the file space
    std::uint32_t computer = 0;  // 0: unknown
};
AccountsOrigin originOfAccounts(SecurityBytes withNames);

// A descriptor with names, as it is meant where these people are: who may read what comes back is decided
// here. What belonged to somebody who is not there becomes root's when root restores it, without special
// rights; others can't give anything away. Entries of lists for such people go. Where a backup comes back to
// its own people, the number of such an account stays while nobody else has it: a directory service may be
// away.
struct AccountsHere {
    enum class Why : BYTE {
        isRootsNow,  // the name of an owner or group that is not there
        isNobodys,   // a number that had no name, and is somebody else's there
        notInList,   // a name that lists had
        isShared,    // somebody here whose number another system has, too, that came back with its people
    };
    std::vector<BYTE> descriptor;
    std::vector<std::pair<Why, std::string>> told = {};
    bool isMissing = false;  // the owner or the group
};
AccountsHere withAccountsHere(SecurityBytes withNames, const People& people, bool areTheSame);

// As long as one stands, numbers stay: the accounts come back as well, and theirs are found afterwards.
class OwnersByNumber : public StandingRule<OwnersByNumber> {};

// The accounts of this machine by their Linux names.
std::string nameOfUser(std::uint32_t number);  // empty: nobody has it
std::string nameOfGroup(std::uint32_t number);
std::optional<std::uint32_t> userNamed(const std::string& name);
std::optional<std::uint32_t> groupNamed(const std::string& name);
std::string homeOfUser(const std::string& name);

}  // namespace zar
