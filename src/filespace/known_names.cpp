/*
 * Answers questions about file space names from the correlation tables: those of the server
 * through a table that the caller owns, those of this machine through one built for each call. The
 * server's names can be looked up once load() has filled the table.
 */
#include "filespace/known_names.h"

#include "base/current.h"
#include "system/machine/system_objects.h"
#include "system/paths/unc_names.h"

namespace zar {

Rc ServerFileSpaces::load() {
    if (loaded_) return {};
    const Rc rc = table_.ctGetTable(session_);
    // A failed load is not remembered, so the next call asks the server again.
    loaded_ = rc.ok();
    return rc;
}

std::optional<std::u16string> ServerFileSpaces::localForm(std::u16string_view fsName) {
    const ServerCorrEntryPtr entry = table_.ctFindCorrItem(fsName);
    if (!entry) return std::nullopt;
    // A drive of another computer is reached by its name in the network.
    LocalName local;
    const bool isHere = psGetNonUncName(entry->driveName, local).ok() && local.sameComputer;
    // On pc1 itself \\pc1\c$ becomes C:, while another computer's drive keeps its network name.
    return isHere ? local.path : entry->driveName;
}

std::optional<KnownFileSpaces::Known> ServerFileSpaces::find(std::u16string_view fsName) {
    const ServerCorrEntryPtr entry = table_.ctFindCorrItem(fsName);
    if (!entry) return std::nullopt;
    return Known{entry->fsID, entry->isUnicode()};
}

std::vector<LocalFileSystem> MachineFileSystems::list() {
    ClientCorrTable table;
    // The caller cannot tell a failed search from a machine without file systems.
    if (table.fsFindDrive(fileSpaceKind::local).failed()) return {};
    const bool hasSystemState = current<SystemComponents>() != nullptr;
    std::vector<LocalFileSystem> found;
    for (const ClientCorrEntryPtr& entry : table.ctGetItems(fileSpaceKind::local)) {
        const bool isSystemState = entry->info.fsType == u"VSS";
        if (entry->info.valid && (!isSystemState || hasSystemState))
            found.push_back({entry->fileSpaceName, entry->info.fsType});
    }
    return found;
}

}  // namespace zar
