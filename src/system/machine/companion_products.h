// Products that the engine works with: whether they are there, and where.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// VMware's tools; the directories end in a backslash.
std::optional<std::u16string> psGetVCBInstallLocation();
std::optional<std::u16string> psGetVCBConverterInstallLocation();

bool psIsHyperVVssWriterInstalled();

// The snapshot-based backup product. Its directory has no backslash at the end.
std::optional<std::u16string> psGetQuenbyInstallPath();
bool psIsQuenbyHubInstalled();
bool psIsQuenbyMountInstalled();
bool psQuenbyShellExists();
bool psQuenbyShellExistsEx();  // whether or not its service is there

// Queries of the system's management interface (vm/described). Without it they find nothing.
class ManagementQueries {
public:
    virtual ~ManagementQueries() = default;
    virtual Rc count(std::u16string_view nameSpace, std::u16string_view query, std::size_t& objects) = 0;
};

// A correction of the operating system, "KB123456".
bool psIsHotfixInstalled(std::u16string_view id);

}  // namespace zar
