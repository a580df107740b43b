// Which disks a restore has made. A note is kept of each, and means this very file: another one that has its
// name is somebody else's.
#pragma once

#include <string>

#include "platform/files/descriptor.h"
#include "vm/host/libvirt/libvirt.h"

namespace zar {

// In some folders others can put another file in its place at any moment, which this process must not write
// to, nor hand to a machine. So it knows what it has made from the first moment on.
void rememberNew(const std::string& file, const Descriptor& made);
bool isExchanged(const std::string& file, const Descriptor& found);

Rc noteMade(virConnect* connection, const std::string& file);
bool isMadeHere(virConnect* connection, const std::string& file);
bool forgetMade(virConnect* connection, const std::string& file);  // false for one that was not

}  // namespace zar
