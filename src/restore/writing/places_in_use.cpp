/*
 * Tells, before a file is written, whether it would land in backups, their owner's home or a
 * running database that should be left alone. placeOf() walks the folders between `top` and the
 * file and leaves the verdict to isInUse(), which remembers what this restore has brought itself.
 * databaseOf() compares with a list of folders fetched once. The remembered sets and lists are
 * shared between callers and guarded by lock_.
 */
#include "restore/writing/places_in_use.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <string_view>
#include <system_error>

#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/programs_now.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// How much of the path are folders that also lead to the other one.
std::size_t commonFolders(std::string_view path, std::string_view other) {
    // For "/a/b/c" and "/a/b" the result is 4, as the whole of the second is a folder of the
    // first. For "/a/bc" and "/a/b" it is 3: the match ends inside a name, so it is cut back to
    // the last slash.
    const auto differ = std::ranges::mismatch(path, other);
    const auto same = static_cast<std::size_t>(differ.in1 - path.begin());
    const bool isWhole = differ.in2 == other.end() && (same == path.size() || path[same] == '/');
    return isWhole ? same : path.substr(0, same).rfind('/') + 1;
}

// Without going through each folder above it, where it exists.
std::string realFolder(const std::string& folder) {
    std::error_code failed;
    // Where the folder is missing, the part of the path that exists is still resolved.
    if (!std::filesystem::exists(folder, failed)) return std::filesystem::weakly_canonical(folder, failed);
    return std::string(LinuxPath(followTrustedLinks(windowsPathOf(folder))).view());
}

// A database's program only reads them when it starts. Any other file of its folders may be data.
bool isOfSettings(std::string_view file) {
    return file.ends_with(".conf") || file.ends_with(".cnf");
}

// A folder with backups has the first two, the home of their owner the others.
constexpr std::string_view catalogue = "/catalogue.db", keyOfStore = "/key", keyOfHome = "/krvpswd.key",
                           registry = "/machine/registry";

}  // namespace

bool PlacesInUse::isSpecial(std::u16string_view name) {
    constexpr std::u16string_view names[] = {u"\\catalogue.db", u"\\key", u"\\krvpswd.key", u"\\registry"};
    return std::ranges::find(names, name) != std::end(names);
}

// An empty result means that the file may be written. `top` itself is not examined: with "/r" and
// "/r/a/f" the first folder is "/r/a".
std::string PlacesInUse::placeOf(const std::string& top, const std::string& file, bool isElsewhere) {
    const std::string own = file.substr(0, file.rfind('/'));
    std::size_t known = 0;  // of the path, which was asked about before
    {
        const std::lock_guard guard(lock_);
        if (isBelow(free_, top)) known = commonFolders(own, free_);
    }
    for (std::size_t end = file.find('/', top.size() + 1); end != file.npos; end = file.find('/', end + 1)) {
        // Folders already found free are skipped, but the file's own folder is asked about each
        // time, because the name of the file matters there. After "/r/a/b/e", the file "/r/a/b/f"
        // skips "/r/a" and checks "/r/a/b".
        if (end <= known && end != own.size()) continue;
        const std::string folder = file.substr(0, end);
        const std::string_view name = std::string_view(file).substr(end);
        if (isInUse(folder + std::string(catalogue), holdsBackups(folder),
                    name == catalogue || name == keyOfStore, isElsewhere))
            return folder;
    }
    // Reached only when no folder on the way was in use, so the whole path can be remembered as
    // free.
    if (own.size() > top.size()) {
        const std::lock_guard guard(lock_);
        free_ = own;
    }
    for (const std::string_view name : {keyOfHome, registry}) {
        if (!file.ends_with(name) || file == top) continue;
        const std::string home = file.substr(0, file.size() - name.size());
        const auto has = [&](std::string_view one) {
            std::error_code unreadable;
            return std::filesystem::exists(home + std::string(one), unreadable);
        };
        // Both files of a home share the registry as their mark, so they get the same verdict. A
        // home counts as there only if it has both.
        if (isInUse(home + std::string(registry), has(keyOfHome) && has(registry), true, isElsewhere))
            return file;
    }
    return {};
}

std::string PlacesInUse::databaseOf(const std::string& top, const std::string& file) {
    const std::lock_guard guard(lock_);
    if (!databases_) {
        ProgramsNow now;
        databases_ = foldersOfRunningDatabases(now);
    }
    if (databases_->empty() || (file == top && isOfSettings(file))) return {};
    // Links are followed first, so that a folder reached by another path is still recognised.
    const std::string folder = realFolder(file.substr(0, file.rfind('/') + 1));
    const auto found = std::ranges::find_if(
        *databases_, [&](const std::string& database) { return isBelow(folder, database); });
    return found == databases_->end() ? std::string() : *found;
}

bool PlacesInUse::isInUse(const std::string& mark, bool isThere, bool comesNow, bool isElsewhere) {
    if (!isThere && !comesNow) return false;
    const std::lock_guard guard(lock_);
    // What was missing and comes now belongs to this restore. If it brings a catalogue, later
    // files find that catalogue on the disk, but its mark is in brought_ and they pass.
    if (!isThere) brought_.insert(mark);
    if (brought_.contains(mark)) return false;
    // What was there before is in use, unless the restore goes on or goes elsewhere and the copy
    // is unused.
    return !(goesOn_ || isElsewhere) || !isUnusedCopy(mark);
}

bool PlacesInUse::isNews(const std::string& place) {
    const std::lock_guard guard(lock_);
    return told_.insert(place).second;
}

}  // namespace zar
