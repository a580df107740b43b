// The mount agent shows disks out of the backups of virtual machines on this one. It is a product of its own,
// with a program that takes commands.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "session/session.h"

namespace zar {

struct VmPartition {
    std::u16string machine;
    std::u16string date;  // of the backup, 14 digits
    std::string disk, partition;
};

// Shows a partition in a folder. The session tells which server has the backup. 109 without a server, a node
// or a date, 6525 and 6526 without the agent, 6586 when it fails.
Rc RunMendrelMountCmd(const SessionObject& session, const VmPartition& partition, std::u16string_view target);
Rc dismountVmPartition(std::u16string_view target);

}  // namespace zar
