// Places where disks are mounted, and those that /etc/fstab gives to them.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"

namespace zar {

// Itself, or the nearest folder above it that is there.
Descriptor openNearest(const std::string& path);

// What a path lies on, or would lie on.
struct HoldingDisk {
    std::string directory;     // where it is mounted; empty for the root
    std::uint64_t volume = 0;  // what it is known by elsewhere, too
    bool stays = false;        // it is expected back after a restart
};
HoldingDisk diskHolding(const std::string& path);

// Where the disk belongs that would hold a path, while nothing is mounted there. Else empty.
std::string placeWithoutDisk(const std::string& path);

// Whether all on a disk of this type belongs to who has mounted it, whoever has written it.
bool keepsNoOwners(std::string_view type);

// Whether a folder lies on a disk that comes and goes, such as a stick. Who mounts somebody's disk lets it
// give no rights (nosuid), unless it can't keep any, and /etc/fstab does not name it, or lets everybody mount
// there.
bool isOnPassingDisk(const Descriptor& folder);
bool isForPassingDisk(const std::string& path);  // or would be, once it is made

// On such a disk anything may be root's. So programs there have no rights of their own, and links of root's
// are nobody's, also in a backup, which may come back elsewhere. Of a snapshot the live disk decides.
void countAsOthers(struct statx& facts, const ObjectRef& object);
bool givesRights(const ObjectRef& object);
// Told of each part of a snapshot before somebody reads it: no path leads from there to the live folder.
void showsLive(const std::string& part, const std::string& live);

}  // namespace zar
