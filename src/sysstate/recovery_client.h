// The client on the recovery medium: a folder beside the backups from which a rescue system that has nothing
// installed brings this machine back.
//
//     rescue/GREEN-HILL/rebuild     the script that people start; its folder has the machine's name
//     rescue/GREEN-HILL/0f3a.../    the client, its libraries with their loader, its messages
//
// The second is there as a whole or not at all, and the first always names one that is.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// Brings it up to date. `folder` receives where it is. After a failure the former one is as it was.
Rc writeRecoveryClient(std::u16string_view store, std::u16string_view node, std::u16string& folder);

// The same for all machines that have one beside these backups: a newer version has changed their catalogue.
// Those that stay as they are, since they are of another kind of processor or nothing can be written there.
std::vector<std::string> renewRecoveryClients(std::u16string_view store);

// Whether it is of another version or missing. It has no room where it would take much of what backups need.
enum class RecoveryClient { isCurrent, isMissing, hasNoRoom };
RecoveryClient stateOfRecoveryClient(std::u16string_view store, std::u16string_view node);

// Folders whose programs are not those that this computer has put there, also with an earlier version: its
// home remembers them (StoresOfHome), for what lies on a disk proves nothing.
struct ExchangedClient {
    std::string folder;
    bool mayBeOwn = false;  // another home's, or one's own of a time that this home does not remember
};
std::vector<ExchangedClient> exchangedRecoveryClients(std::u16string_view store);

}  // namespace zar
