// A machine that is off, but whose disks are needed: it is started paused, with its name and UUID and nothing
// but its disks. Its definition stays as it is, and what else it needs may be missing.
#pragma once

#include <sys/types.h>

#include "vm/host/xml_tree.h"

namespace zar {

Rc holdMachine(virConnect* connection, const XmlNode& definition);
bool isHeld(const XmlNode& runningXml);
pid_t holderOf(const XmlNode& runningXml);  // the process that wants its disks; 0 for none
// False when somebody has let it run meanwhile: then it is left alone.
bool letGo(virDomain* machine);

}  // namespace zar
