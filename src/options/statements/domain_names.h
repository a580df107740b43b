// The name lists of the domain options: what an incremental or an image backup
// covers when the command names no file systems.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "settings/option_values.h"

namespace zar {

struct clientOptions;

using NameList = std::vector<std::u16string>;

// One file system of this machine, as ALL-LOCAL counts them.
struct LocalFileSystem {
    std::u16string volume;  // "C:" or "\\host\c$"
    std::u16string type;    // "NTFS"; "VSS" stands for the system state
};

// Knows the file systems of this machine (src/filespace/). Without it there are none.
class LocalFileSystems {
public:
    virtual ~LocalFileSystems() = default;
    virtual std::vector<LocalFileSystem> list() = 0;  // without the drives of other cluster nodes
};

// A cluster's disk is backed up under the name of the cluster, but that leads to no folder here: in a domain
// it has this machine's name.
std::u16string optDomainName(std::u16string_view volume);

// Adds a name at the end unless it is there.
void optAddUniqueName(NameList& names, std::u16string_view name);

// Adds a name that the user gave to DOMAIN, in front of what ALL-LOCAL stands for.
void optAddDomain(clientOptions& options, std::u16string_view name);

void optRemoveExcludedDomains(const NameList& excluded, NameList& names);
// The same for the names of DOMAIN and what DOMAIN excludes.
void optRemoveExcludedDomains(clientOptions& options);

// What an incremental backup covers when the command names nothing.
NameList optBackupDomain(const clientOptions& options);

// Puts the machine's local file systems in place of the ones that ALL-LOCAL stood for before.
enum class DomainKind : std::uint8_t { incremental, image };
void optExpandLocalDomains(clientOptions& options, DomainKind kind);

}  // namespace zar
