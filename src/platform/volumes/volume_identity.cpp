#include "platform/volumes/volume_identity.h"

#include <sys/stat.h>
#include <sys/statfs.h>

#include <filesystem>
#include <functional>
#include <string>
#include <system_error>

namespace zar {
namespace {

constexpr auto xfs = 0x58465342;  // it says where it lies in place of what it is

std::string uuidOfDevice(dev_t device) {
    std::error_code failed;
    const std::filesystem::path known = "/dev/disk/by-uuid";
    for (std::filesystem::directory_iterator entry(known, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        struct stat facts {};
        if (stat(entry->path().c_str(), &facts) == 0 && facts.st_rdev == device)
            return entry->path().filename();
    }
    return {};
}

}  // namespace

std::uint64_t volumeIdentity(int descriptor) {
    struct statfs disk {};
    struct stat facts {};
    if (fstatfs(descriptor, &disk) != 0 || fstat(descriptor, &facts) != 0) return 0;
    std::string name = disk.f_type == xfs ? uuidOfDevice(facts.st_dev) : std::string();
    if (name.empty())
        name = std::to_string(disk.f_fsid.__val[0]) + '.' + std::to_string(disk.f_fsid.__val[1]);
    return std::hash<std::string>()(std::to_string(disk.f_type) + ':' + name);
}

}  // namespace zar
