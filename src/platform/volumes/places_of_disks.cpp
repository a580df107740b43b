#include "platform/volumes/places_of_disks.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <sstream>

#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/volume_identity.h"

namespace zar {

namespace {

MountedFileSystem mountHolding(const std::string& path) {
    MountedFileSystem holder;
    for (MountedFileSystem& mount : mountsOf(""))  // the deepest is the last one
        if (isBelow(path, mount.directory)) holder = std::move(mount);
    return holder;
}

}  // namespace

HoldingDisk diskHolding(const std::string& path) {
    std::filesystem::path there = path;
    std::error_code failed;
    while (!std::filesystem::exists(there, failed) && there.has_relative_path()) there = there.parent_path();
    const Descriptor opened(::open(there.c_str(), O_PATH | O_CLOEXEC));
    HoldingDisk place{.directory = mountHolding(path).directory};
    if (!opened.open()) return place;
    place.volume = volumeIdentity(opened.number());
    place.stays = fileSystemKind(opened.number()) != FileSystemKind::passing;
    return place;
}

std::string placeWithoutDisk(const std::string& path) {
    std::string table, place;
    if (readWholeFile("/etc/fstab", table) != 0) return {};
    std::istringstream lines(table);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string source, typed, type;
        if (!(words >> source >> typed >> type) || source.starts_with('#')) continue;
        if (type == "tmpfs" || type == "ramfs") continue;  // no disk
        std::string directory = wordOfMounts(typed);
        while (directory.ends_with('/')) directory.pop_back();
        if (directory.size() > place.size() && isBelow(path, directory)) place = std::move(directory);
    }
    if (place.empty()) return {};
    (void)access((place + "/.").c_str(), F_OK);  // some are mounted when somebody looks
    const MountedFileSystem holder = mountHolding(path);
    return holder.directory.size() < place.size() || holder.type == "autofs" ? place : std::string();
}

}  // namespace zar
