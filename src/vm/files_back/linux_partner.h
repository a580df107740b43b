// A computer whose node is called "SALES_MP_WIN" leaves file systems to its partner "SALES_MP_LNX", which may
// act for the same nodes and whose agent mounts them. Those of Windows machines it shows itself.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/backup_contents.h"

namespace zar {

class SessionObject;

bool hasLinuxMountPartner(std::u16string_view node);
// Whether a backup is of a Windows machine, as its description says.
Rc isOfWindows(vmAPISendData& api, const BackupContents& backup, bool& isWindows);

// As the server knows it; rc::noMountPartner when there is none.
Rc getLinuxMountPartner(const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner);

// Where its agent is: the address that the server has, else its name.
std::string addressOfPartner(const vmAPISendData::MountProxy& partner);

// Whether a machine at this address lets a login in, as the partner finds: rc::authenticationFailure when it
// does not. Nothing is told of the partner then.
Rc vmAuthenticateLinux(std::string_view guestAddress, std::string_view user, const Secret& password,
                       const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner);

}  // namespace zar
