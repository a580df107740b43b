#include "vm/host/disks_in_use.h"

#include <sys/stat.h>

#include "vm/host/machine_disks.h"

namespace zar {
namespace {

std::optional<std::pair<std::uint64_t, std::uint64_t>> inodeOf(const std::string& file) {
    struct stat about {};
    if (file.empty() || stat(file.c_str(), &about) < 0) return std::nullopt;
    return std::pair<std::uint64_t, std::uint64_t>(about.st_dev, about.st_ino);
}

}  // namespace

void DisksInUse::Files::add(const std::string& file) {
    if (file.empty()) return;
    names.insert(file);
    if (const auto inode = inodeOf(file)) inodes.insert(*inode);
}

bool DisksInUse::Files::has(const std::string& file) const {
    const auto inode = inodeOf(file);
    return names.contains(file) || (inode && inodes.contains(*inode));
}

bool DisksInUse::add(const XmlNode& machine, virConnect* connection) {
    for (const XmlNode& disk : machine["devices"].all("disk"))
        for (const char* const place : {"file", "dev"}) {
            own_.add(disk["source"].get(place));
            growing_.add(disk["mirror"]["source"].get(place));
        }
    for (const MachineDisk& disk : disksOf(machine, connection)) {
        own_.add(disk.file);
        const std::optional<std::vector<std::string>> below = disk.liesUpon();
        if (!below) return false;
        for (const std::string& file : *below) own_.add(file);
    }
    return true;
}

std::optional<DisksInUse> DisksInUse::of(virConnect* connection, const std::string& except) {
    return of(connection, except, 0);
}
std::optional<DisksInUse> DisksInUse::ofRunning(virConnect* connection, const std::string& except) {
    return of(connection, except, VIR_CONNECT_LIST_DOMAINS_ACTIVE);
}

std::optional<DisksInUse> DisksInUse::of(virConnect* connection, const std::string& except, unsigned wanted) {
    virDomainPtr* found = nullptr;
    const int count = virConnectListAllDomains(connection, &found, wanted);
    if (count < 0) return std::nullopt;
    const std::vector<virDomainPtr> machines(found, found + count);
    std::free(found);
    std::optional<DisksInUse> inUse(std::in_place);
    for (virDomain* const each : machines) {
        const Domain machine(each);
        if (!except.empty() && except == uuidOf(each)) continue;
        for (const unsigned which : {0U, unsigned{VIR_DOMAIN_XML_INACTIVE}}) {
            const LibvirtText text(virDomainGetXMLDesc(each, which));
            if (!text || !inUse || !inUse->add(XmlTree(text.get()).root(), connection)) inUse.reset();
        }
    }
    return inUse;
}

}  // namespace zar
