// Opens a path with limits for what may lie on the way, as the kernel's openat2 does: the RESOLVE_ values of
// <linux/openat2.h> say which. Linux before 5.6 and the filters of some containers don't have that call:
// there the path is gone through name by name.
//
//     const Descriptor logs = openGuarded(top, "var/log", O_PATH | O_DIRECTORY, RESOLVE_IN_ROOT);
#pragma once

#include <linux/openat2.h>

#include <cstdint>
#include <string>

#include "platform/files/descriptor.h"

namespace zar {

// Closed in programs that this one starts. Not open, with errno set, when it fails. What /proc shows of open
// files is no way.
Descriptor openGuarded(int from, const std::string& path, int flags, std::uint64_t resolve);

// A folder, by way of no link at all.
Descriptor openWithoutLinks(const std::string& folder);

// What it does without that call.
Descriptor openNameByName(int from, const std::string& path, int flags, std::uint64_t resolve);

// The folder of this path, by way of links that may lead there. EXDEV: another one is on the way.
using MayLead = bool(const Descriptor& folder, const Descriptor& link);
Descriptor openFolderByLinks(int from, const std::string& path, MayLead* mayLead, std::uint64_t resolve = 0);

}  // namespace zar
