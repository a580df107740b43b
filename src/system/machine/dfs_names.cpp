#include "system/machine/dfs_names.h"

#include "base/trace/trace.h"
#include "platform/network/network.h"
#include "system/machine/machine_names.h"

namespace zar {

bool IsMSDfsRoot(std::u16string_view server, std::u16string_view share) {
    Share information;
    return NetShareGetInfo(server, share, information) == NERR_Success && information.dfsRoot;
}

bool isDfsEntry(std::u16string_view path) {
    DfsEntry entry;
    return NetDfsGetInfo(path, {}, {}, entry) == NERR_Success;
}

std::vector<DfsName> QueryMSDfs() {
    const std::u16string server = u"\\\\" + lowerComputerName();
    std::vector<DfsEntry> roots;
    const DWORD error = NetDfsEnum(server, roots);
    ZAR_TRACE(TR_DFS, "%s has %d DFS roots, error %u\n", server, roots.size(), error);
    std::vector<DfsName> names;
    for (const DfsEntry& root : roots) {
        std::vector<DfsEntry> entries;
        if (NetDfsEnum(root.path, entries) != NERR_Success) continue;
        for (const DfsEntry& entry : entries)
            names.push_back({entry.path.substr(server.size() + 1),
                             entry.path.size() == root.path.size() ? DfsForm::root : DfsForm::link});
    }
    return names;
}

}  // namespace zar
