#include "platform/snapshots/running_databases.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

#include "platform/snapshots/owner.h"
#include "platform/snapshots/their_files.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// They work in the folder of their database.
constexpr std::string_view programs[] = {"postgres", "postmaster", "mariadbd", "mysqld"};

// Nobody keeps others out of folders that are not his; root may have some anywhere.
bool mayHave(const std::string& process, const std::string& folder) {
    const std::optional<Owner> owner = Owner::whoRuns(process);
    return owner && (owner->user == 0 || owner->has(folder));
}

}  // namespace

std::vector<std::string> foldersOfRunningDatabases(ProgramsNow& now) {
    std::vector<std::string> found;
    for (const auto& [process, name] : now.all()) {
        if (std::ranges::find(programs, name) == std::end(programs)) continue;
        std::vector<std::string> folders;
        for (const std::string place : {"cwd", "cwd/pg_tblspc/*"})
            static_cast<void>(linksOf(now, process, place, folders));
        for (std::string& folder : folders)
            if (folder != "/" && !mayNotAnswer(folder) && std::ranges::find(found, folder) == found.end() &&
                mayHave(process, folder))
                found.push_back(std::move(folder));
    }
    return found;
}

}  // namespace zar
