#include "platform/names/volume_names.h"

#include <sys/stat.h>
#include <sys/statfs.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"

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
    return mix(numberOf(system) + 0x9E3779B97F4A7C15);
}

const Volume* volumeByGuidName(const PathMap& map, std::u16string_view path) {
    if (!path.starts_with(guidStart) || path.size() < guidNameLength) return nullptr;
    for (const Volume* volume : map.drives())
        if (guidNameOf(*volume) == path.substr(0, guidNameLength)) return volume;
    return nullptr;
}

}  // namespace zar
