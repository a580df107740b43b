// Machines go, and with them only disks that may. One that gives its place to another is kept until that one
// runs: its definition is noted, its disks stay.
#pragma once

#include <string>
#include <vector>

#include "vm/host/host.h"

namespace zar {

// With these of its disks ("[datastore] file"); without a list it is a new one, and all are its own. What
// somebody else uses, or what that can't be told of, stays: `kept` names it. A machine that it has replaced
// is there again.
Rc removeMachine(Host& host, virDomain* domain, const std::vector<std::string>* disks,
                 std::vector<KeptFile>& kept);

// `newer` is about to be defined with the identity of `domain`, which is off.
Rc stepBack(virDomain* domain, const XmlNode& newer);

}  // namespace zar
