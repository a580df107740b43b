#include "platform/snapshots/running_databases.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

#include "platform/machine.h"
#include "platform/processes/each_program.h"
#include "platform/snapshots/owner.h"
#include "platform/snapshots/their_files.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// They work in the folder of their database.
constexpr std::string_view programs[] = {"postgres\n", "postmaster\n", "mariadbd\n", "mysqld\n"};

std::vector<std::string> foldersOf(const std::string& process) {
    std::string name;
    if (readWholeFile("/proc/" + process + "/comm", name) != 0 ||
        std::ranges::find(programs, name) == std::end(programs))
        return {};
    std::vector<std::string> folders, spaces;
    if (!linksOf(process, "cwd", folders) || folders.empty() || folders[0] == "/" || mayNotAnswer(folders[0]))
        return {};
    const std::optional<Owner> owner = Owner::ofProcess(process);
    if (!owner || !owner->has(folders[0])) return {};
    static_cast<void>(linksOf(process, "cwd/pg_tblspc/*", spaces));
    for (std::string& space : spaces)
        if (!mayNotAnswer(space) && owner->has(space)) folders.push_back(std::move(space));
    return folders;
}

}  // namespace

std::vector<std::string> foldersOfRunningDatabases() {
    return ofRunningPrograms(foldersOf);
}

}  // namespace zar
