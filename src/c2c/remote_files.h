// What files there are on the machine of another client. The agent lists folders that its owner
// has opened to others, as itself or as a user whose password the asking side has.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "c2c/file_transfer.h"
#include "c2c/machine_mounts.h"
#include "session/transport/comm_object.h"
#include "wire/vm_file_verbs.h"

namespace zar {

struct RemoteFile {
    std::u16string name;  // as the engine has it
    std::uint64_t size = 0;
    dsDate modified;  // by the clocks there
    bool folder = false;
};

// rc::pathNotFound for a folder that does not exist, rc::accessDenied for one that is not open to others.
Rc listRemoteFolder(CommObject& line, std::string_view folder,
                    const std::function<void(const RemoteFile&)>& found);
// A folder inside a Windows machine, whose backup that agent shows us: "\\web\c$\Users". It takes a login
// there.
Rc listMachineFolder(AgentSession& agent, const std::string& folder, const StoredLogin& login,
                     const std::function<void(const RemoteFile&)>& found);
// "\\web\c$\Users": the machine, the drive's letter, and the folder on it.
bool splitSharedFolder(std::string_view typed, std::string& machine, char& drive, std::string& folder);

// The agent's side: one verb for each entry, in the order of the disk. `key` is that of the session.
// rc::noDriveShare and rc::noGuestShare for what lies inside a virtual machine that can't be listed.
Rc answerListing(CommObject& line, const Secret& key, const verb::DiFLRGetDirEntries& question,
                 const OpenFolders& folders, MachineMounts* mounts);

}  // namespace zar
