// The engine's scheduler as a service of the cluster: it runs on the node that has the disks it backs up.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

namespace zar {

struct SchedulerResource {
    std::u16string node;             // as the server knows it: its stored settings move along
    std::u16string service;          // the name of the service, and of the resource
    std::u16string groupDescriptor;  // the group whose disks it is for
    bool clientAcceptor = false;     // "zarcad.exe" in place of "zarcsvc.exe"
};

// Creates and starts it. Disks that nobody used so far get a group of their own, named after the service.
// 0 or the first failure: rc::invalidParameter without a node. What was made until then stays.
DWORD dsCreateGenericService(const SchedulerResource& wanted);

// Disks of a group that was made for it are free again.
DWORD dsDeleteGenericService(std::u16string_view service);

}  // namespace zar
