#include "platform/names/volume_names.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"
#include "platform/volumes/places_of_disks.h"
#include "platform/volumes/volume_identity.h"

namespace zar {
namespace {

std::uint64_t mix(std::uint64_t value) {
    value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
    value = (value ^ value >> 27) * 0x94D049BB133111EB;
    return value ^ value >> 31;
}

struct Identity {
    std::uint64_t one = 0;
    std::uint64_t two = 0;
};

std::uint64_t numberOf(const struct statfs& system) {
    std::uint64_t number = 0;
    std::memcpy(&number, &system.f_fsid, sizeof number);
    return number;
}

// Some, as xfs, say on which device they lie, and may lie on another one next time.
std::uint64_t lastingNumberOf(const char* directory, const struct statfs& system) {
    const std::uint64_t number = numberOf(system);
    struct stat facts;
    if (number == 0 || stat(directory, &facts) != 0 || number != facts.st_dev) return number;
    return volumeIdentity(Descriptor(open(directory, O_PATH | O_CLOEXEC)).number());
}

bool identify(const Volume& volume, Identity& identity) {
    const char* root = volume.directory.empty() ? "/" : volume.directory.c_str();
    struct stat facts;
    struct statfs system;
    if (stat(root, &facts) != 0 || statfs(root, &system) != 0) return false;
    std::uint64_t fileSystem = numberOf(system);
    if (fileSystem == 0) fileSystem = facts.st_dev;
    identity.one = mix(fileSystem + 0x9E3779B97F4A7C15);
    identity.two = mix(identity.one ^ facts.st_ino);
    return true;
}

// Others, such as vfat and shares, give other inode numbers after each mount.
bool keepsInodeNumbers(const struct statfs& system) {
    constexpr std::uint32_t kinds[] = {
        0xEF53,      // ext4
        0x58465342,  // xfs
        0x9123683E,  // btrfs
        0x2FC12FC1,  // zfs
        0xF2F52010,  // f2fs
        0xCA451A4E,  // bcachefs
        0x7366746E,  // ntfs3
        0x01021994,  // tmpfs
        0x6969,      // nfs
    };
    return std::ranges::find(kinds, static_cast<std::uint32_t>(system.f_type)) != std::end(kinds);
}

constexpr std::u16string_view guidStart = u"\\\\?\\Volume{";
constexpr std::size_t guidNameLength = guidStart.size() + 37;

}  // namespace

std::u16string guidNameOf(const Volume& volume) {
    Identity id;
    if (!identify(volume, id)) return {};
    char text[40];
    std::snprintf(text, sizeof text, "%08x-%04x-%04x-%04x-%012llx}", static_cast<unsigned>(id.one >> 32),
                  static_cast<unsigned>(id.one >> 16 & 0xFFFF),
                  static_cast<unsigned>(id.one & 0xFFF) | 0x8000u,
                  static_cast<unsigned>(id.two >> 48 & 0x3FFF) | 0x8000u,
                  static_cast<unsigned long long>(id.two & 0xFFFFFFFFFFFF));
    return std::u16string(guidStart) + toUtf16(text);
}

DWORD serialNumberOf(const Volume& volume) {
    Identity id;
    return identify(volume, id) ? static_cast<DWORD>(id.two) : 0;
}

std::uint64_t fileSystemNumberOf(std::u16string_view directory) {
    const LinuxPath path(directory);
    if (path.error()) return 0;
    // A snapshot has another number each time, and a path that is shortened leads to its own place.
    std::string live = path.isShortened() ? std::string(path.view()) : liveSpelling(path);
    struct statfs system;
    while (statfs(live.empty() ? "/" : live.c_str(), &system) != 0) {
        if (live.empty() || (errno != ENOENT && errno != ENOTDIR)) return 0;
        live.resize(live.rfind('/'));  // gone since the snapshot
    }
    const char* const there = live.empty() ? "/" : live.c_str();
    // Who has a stick may give it the number of any disk, and its files those of others.
    const bool isOfOthers = (system.f_flags & ST_NOSUID) != 0 && !givesRights(ObjectRef(there));
    const std::uint64_t number = mix(lastingNumberOf(there, system) + 0x9E3779B97F4A7C15);
    return isOfOthers ? mix(~number) : number;
}

// Threads ask this for each folder, and seldom change disks.
bool keepsFileNumbers(std::u16string_view directory, std::uint64_t volume) {
    thread_local std::uint64_t lastVolume = 0;
    thread_local bool keepsNumbers = false;
    if (volume == lastVolume) return keepsNumbers;
    const LinuxPath path(directory);
    struct statfs system;
    if (path.error() || statfs(path.c_str(), &system) != 0) return true;
    lastVolume = volume;
    return keepsNumbers = keepsInodeNumbers(system);
}

const Volume* volumeByGuidName(const PathMap& map, std::u16string_view path) {
    if (!path.starts_with(guidStart) || path.size() < guidNameLength) return nullptr;
    for (const Volume* volume : map.drives())
        if (guidNameOf(*volume) == path.substr(0, guidNameLength)) return volume;
    return nullptr;
}

}  // namespace zar
