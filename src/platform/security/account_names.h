// Owners travel by name: on another computer the same person may have another number, and hers may be a
// stranger's there.
//
// The names stand behind a descriptor, where its own readers don't look: "NAME", and for each account that it
// speaks of, but for root
//   0  kind: 1 user, 2 group      1  its number, little-endian      5  bytes of its name, which follows
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/security/security.h"

namespace zar {

// What belongs behind the descriptor. Empty when it speaks of nobody with a name.
std::vector<BYTE> namesOfAccounts(SecurityBytes descriptor);

// A descriptor with names, as it is meant here. What belonged to somebody who is not here becomes root's when
// root restores it, without special rights; others can't give anything away. Entries of lists for such people
// go.
struct AccountsHere {
    std::vector<BYTE> descriptor;
    std::string missing;  // the owner or the group that is not here
};
AccountsHere withAccountsHere(SecurityBytes withNames);

// Whether a folder is part of another system, such as a container's or one on a new disk, whose numbers mean
// the people there.
bool hasOtherAccounts(std::u16string_view folder);

// As long as one stands, numbers stay: the accounts come back as well, and theirs are found afterwards.
class OwnersByNumber {
public:
    OwnersByNumber();
    ~OwnersByNumber();
    OwnersByNumber(const OwnersByNumber&) = delete;
    OwnersByNumber& operator=(const OwnersByNumber&) = delete;

    static bool stand();
};

// The accounts of this machine by their Linux names.
std::string nameOfUser(std::uint32_t number);  // empty: nobody has it
std::string nameOfGroup(std::uint32_t number);
std::optional<std::uint32_t> userNamed(const std::string& name);
std::optional<std::uint32_t> groupNamed(const std::string& name);

}  // namespace zar
