#include "programs/known_stores.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <sstream>
#include <string_view>
#include <system_error>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/places_of_disks.h"
#include "programs/shown_names.h"
#include "session/conversation/own_stores.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// Where file systems are mounted below the root that had backups, a line each: "disk 4711 /mnt/disk".
constexpr std::string_view diskWord = "disk ";

std::string realPath(const std::string& folder) {
    return typedPathOf(followLinks(windowsPathOf(folder)));
}

std::string diskLine(std::uint64_t volume, const std::string& place) {
    return std::string(diskWord) + std::to_string(volume) + ' ' + place;
}

std::string placeOf(const std::string& diskLine) {
    return diskLine.substr(std::min(diskLine.find('/'), diskLine.size()));
}

}  // namespace

std::string textOf(const std::string& path) {
    std::string text;
    const DWORD error = readWholeFile(path, text);
    const bool isThere =
        error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND && error != ERROR_ACCESS_DENIED;
    // Half of it would take the place of the whole.
    if (error != 0 && isThere)
        throw std::system_error(
            std::make_error_code(error == ERROR_TOO_MANY_OPEN_FILES ? std::errc::too_many_files_open
                                                                    : std::errc::io_error),
            path + " can't be read");
    return text;
}

bool hasLine(const std::string& lines, const std::string& line) {
    return ('\n' + lines).find('\n' + line + '\n') != std::string::npos;
}

bool KnownStores::has(const std::string& folder) const {
    return hasLine(textOf(file_), folder);
}

void KnownStores::remember(const std::string& folder) const {
    const HoldingDisk holder = diskHolding(realPath(folder));
    const std::string& place = holder.directory;
    const bool isNoted = holder.stays && !place.empty() && place.find('\n') == place.npos;
    const std::string known = textOf(file_), disk = isNoted ? diskLine(holder.volume, place) : "";
    if (hasLine(known, folder) && (disk.empty() || hasLine(known, disk))) return;
    std::string lines;
    std::istringstream before(known);
    for (std::string line; std::getline(before, line);)
        if (line != folder && (!line.starts_with(diskWord) || placeOf(line) != placeOf(disk)))
            lines += line + '\n';
    if (!disk.empty()) lines += disk + '\n';
    (void)replaceFile(windowsPathOf(file_), lines + folder + '\n');
}

std::string KnownStores::missingDiskText(const std::string& folder) const {
    const std::string real = realPath(folder);
    const std::string place = placeWithoutDisk(real);
    if (!place.empty() && !isBelow(home_, place))  // which is there: the table is of another computer
        return "The disk for " + place + " is not mounted: " + folder +
               " would lie on another one. This mounts it: sudo mount " + forShell(place) +
               "\nIf there is none any more, remove its line from /etc/fstab.";
    const HoldingDisk holder = diskHolding(real);
    std::istringstream known(textOf(file_));
    for (std::string line; std::getline(known, line);) {
        const std::string was = line.starts_with(diskWord) ? placeOf(line) : "";
        if (was.size() <= holder.directory.size() || !isBelow(real, was)) continue;
        if (line == diskLine(holder.volume, was)) continue;  // it is there, without a mount of its own
        if (isBelow(realPath(home_), was)) continue;         // this list lay there, too, and has moved
        return "The disk with the backups is missing: nothing is mounted at " + was +
               ". Connect it. If the backups have moved, and lie in " + folder +
               " without it from now on, this lets them be used: rm " + forShell(file_);
    }
    return {};
}

std::vector<std::string> KnownStores::all() const {
    std::vector<std::string> folders;
    std::istringstream known(textOf(file_));
    for (std::string folder; std::getline(known, folder);)
        if (!folder.starts_with(diskWord)) folders.push_back(folder);
    return folders;
}

std::string KnownStores::elsewhereText(const std::string& folder) const {
    const std::vector<std::string> folders = all();
    if (folder != home_ + "/storage") return {};
    if (folders.empty())
        return RunningAsAdministrator() ? "" : " Those that were made with sudo are found with sudo.";
    return " There were some in " + folders.back() + ": " + forShell("-storage=" + folders.back()) +
           " leads there, and so does a line in zar.opt: STORAGE " + folders.back();
}

std::vector<std::string> KnownStores::inUse() const {
    std::vector<std::string> folders = all();
    std::erase_if(folders, [](const std::string& folder) {
        return !mayNotAnswer(folder) && !psFileExists(windowsPathOf(folder + "/catalogue.db"));
    });
    return folders;
}

bool KnownStores::isEmptied(const std::string& folder) {
    std::error_code unreadable;
    return std::filesystem::is_empty(folder + "/data", unreadable) &&
           !std::filesystem::exists(folder + "/catalogue.db", unreadable) && !unreadable;
}

Rc KnownStores::look(const std::string& folder) {
    if (GetFileAttributesW(windowsPathOf(folder + "/data").c_str()) == INVALID_FILE_ATTRIBUTES)
        return GetLastError() == ERROR_ACCESS_DENIED ? rc::accessDenied : rc::notFound;
    return isEmptied(folder) ? rc::notFound : rc::success;
}

std::string KnownStores::failedDiskText(const std::string& folder) {
    return "The disk with the backups has failed, or was taken out: " + folder + " can't be used any more.";
}

std::string KnownStores::lostDiskText(const std::string& folder) {
    if (GetFileAttributesW(windowsPathOf(folder + "/data").c_str()) != INVALID_FILE_ATTRIBUTES) return {};
    switch (GetLastError()) {
        case ERROR_IO_DEVICE:
        case ERROR_NETNAME_DELETED:
            return failedDiskText(folder);
        case ERROR_NOT_READY:
            return "The disk with the backups is missing: nothing is mounted where " + folder +
                   " was. Connect it, or let -storage name another folder." + movedDiskText(folder);
        default:
            return {};
    }
}

std::string KnownStores::movedDiskText(const std::string& folder) {
    Machine* const machine = current<Machine>();
    std::string place = machine ? machine->mounts().missingOne(folder) : "";
    // A link may lead to a disk whose place has nothing to do with the folder's name.
    if (const auto mounts = mountsOf(folder);
        place.empty() && !mounts.empty() && isBelow(folder, mounts.front().directory))
        place = mounts.front().directory;
    const OwnStores own(homeDirectory());
    const std::u16string node = optGetCurrentOptions()->nodeName;
    // Other people's backups may lie in a folder of the same name. Earlier versions have noted nothing.
    const auto isOwnStore = [&](const std::string& store) {
        if (!psFileExists(windowsPathOf(own.file())) || own.has("? " + folder)) return true;
        const std::string mark = OwnStores::markOf(store);
        return !mark.empty() && (own.has(mark) || own.has(OwnStores::lineOf(mark, node)));
    };
    for (const MountedFileSystem& mount : mountsOf("")) {
        if (mount.directory.empty() || mount.type == "autofs") continue;  // a look would mount it, or wait
        const std::string seen = mount.directory + folder.substr(place.size());
        // Many disks have a folder "data".
        if (seen != folder && !mayNotAnswer(seen) && psFileExists(windowsPathOf(seen + "/catalogue.db")) &&
            isOwnStore(seen))
            return "\nThere are backups in " + seen +
                   ". If their disk is mounted there now, let STORAGE in zar.opt name that folder.";
    }
    return {};
}

std::string KnownStores::exposedText(const std::string& folder) {
    const std::string exposed = exposedPlaceText(folder);
    if (exposed.empty()) return {};
    return "Somebody could exchange root's backups in " + folder + ": " + exposed +
           ". Give that folder to root alone, or name another one with -storage.";
}

std::string KnownStores::goneText(const std::string& folder) {
    return "The backups that were in " + folder +
           " are gone: somebody has moved or deleted them, or their disk is not there.";
}

std::string KnownStores::beginAnewText() const {
    return "\nIf they are gone for good, or another disk takes turns with theirs, this lets new ones begin: "
           "rm " +
           forShell(file_);
}

std::uint64_t SeenStores::seen(const std::string& store) const {
    std::istringstream lines(textOf(file_));
    std::string name;
    for (std::uint64_t next = 0; lines >> name >> next;)
        if (name == store) return next;
    return 0;
}

void SeenStores::note(const std::string& store, std::uint64_t next) const {
    if (seen(store) == next) return;
    std::istringstream lines(textOf(file_));
    std::string name, others;
    for (std::uint64_t its = 0; lines >> name >> its;)
        if (name != store) others += name + ' ' + std::to_string(its) + '\n';
    (void)replaceFile(windowsPathOf(file_), others + store + ' ' + std::to_string(next) + '\n');
}

std::string KnownStores::sharedText(const std::string& folder) {
    constexpr std::string_view expected[] = {"lost+found",   "System Volume Information",
                                             "$RECYCLE.BIN", "server.opt",
                                             "engine",       "agent"};  // of a server
    std::error_code failed;
    if (std::filesystem::exists(folder + "/data", failed)) return {};  // they have begun
    for (std::filesystem::directory_iterator entry(folder, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        const std::string name = entry->path().filename();
        if (name.starts_with('.') || std::ranges::find(expected, name) != std::end(expected)) continue;
        return folder + " holds other files, too, such as '" + name +
               "'. Backups leave out all that lies there: give them a folder of their own, as " + folder +
               "/backups.";
    }
    return {};
}

std::string KnownStores::ownDiskText(const std::string& folder) {
    constexpr std::string_view places[] = {"/mnt/", "/media/", "/run/media/"};
    const auto place = std::ranges::find_if(places, [&](auto one) { return folder.starts_with(one); });
    if (place == std::end(places) || diskHolding(realPath(folder)).directory.size() + 1 >= place->size())
        return {};
    return "No disk is mounted where " + folder +
           " is: these backups lie on the computer's own disk, and are lost with it.";
}

}  // namespace zar
