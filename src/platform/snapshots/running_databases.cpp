#include "platform/snapshots/running_databases.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>
#include <string_view>
#include <system_error>

#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/processes/each_program.h"
#include "platform/security/token.h"
#include "platform/snapshots/owner.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// They work in the folder of their database.
constexpr std::string_view programs[] = {"postgres\n", "postmaster\n", "mariadbd\n", "mysqld\n"};

std::vector<std::string> foldersOf(const std::string& process) {
    std::string name;
    if (readWholeFile("/proc/" + process + "/comm", name) != 0 ||
        std::ranges::find(programs, name) == std::end(programs))
        return {};
    std::error_code error;
    const fs::path folder = fs::read_symlink("/proc/" + process + "/cwd", error);
    if (error || folder == "/" || mayNotAnswer(folder.native())) return {};
    const std::optional<Owner> owner = Owner::ofProcess(process);
    if (!owner || !owner->has(folder)) return {};
    std::vector<std::string> folders = {folder};
    const FilesOfUser theirs(owner->user, owner->group);
    const fs::path spaces = folder / "pg_tblspc";
    for (const std::string& name : namesIn(spaces, error)) {
        std::string space = fs::read_symlink(spaces / name, error);
        if (!error && !mayNotAnswer(space) && owner->has(space)) folders.push_back(std::move(space));
    }
    return folders;
}

}  // namespace

std::vector<std::string> foldersOfRunningDatabases() {
    return ofRunningPrograms(foldersOf);
}

}  // namespace zar
