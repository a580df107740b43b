// Which disks a restore has made. A note is kept of each, and means this very file: another one that has its
// name is somebody else's.
#pragma once

#include <string>

#include "vm/host/libvirt/libvirt.h"

namespace zar {

Rc noteMade(virConnect* connection, const std::string& file);
bool isMadeHere(virConnect* connection, const std::string& file);
bool forgetMade(virConnect* connection, const std::string& file);  // false for one that was not

}  // namespace zar
