#include "vm/host/machine_disks.h"

#include <fstream>
#include <string_view>
#include <utility>

namespace zar {
namespace {

std::string fileOf(const XmlNode& source, const std::string& kind, virConnect* connection) {
    if (kind == "file") return source.get("file");
    if (kind == "block") return source.get("dev");
    if (kind != "volume") return "";
    const StoragePool pool(virStoragePoolLookupByName(connection, source.get("pool").c_str()));
    const StorageVolume volume(pool ? virStorageVolLookupByName(pool.get(), source.get("volume").c_str())
                                    : nullptr);
    const LibvirtText path(volume ? virStorageVolGetPath(volume.get()) : nullptr);
    return path ? path.get() : "";
}

constexpr std::pair<std::string_view, int> groups[] = {
    {"vd", 0}, {"sd", 100}, {"hd", 200}, {"xvd", 300}, {"ubd", 400}};

}  // namespace

int MachineDisk::number() const {
    for (const auto& [prefix, before] : groups) {
        if (!target.starts_with(prefix)) continue;
        int index = 0;
        for (const char c : std::string_view(target).substr(prefix.size()))
            if (c >= 'a' && c <= 'z') index = index * 26 + (c - 'a' + 1);
        return before + index;
    }
    return 0;
}

std::string MachineDisk::targetOf(int key) {
    const int number = key - 2000 - 1, group = number / 100;
    if (number < 0 || group >= static_cast<int>(std::size(groups))) return "";
    std::string letters;
    for (int index = number % 100 + 1; index > 0; index = (index - 1) / 26)
        letters.insert(letters.begin(), static_cast<char>('a' + (index - 1) % 26));
    return std::string(groups[group].first) + letters;
}

// qcow2 files keep bitmaps from their version 3 on; libvirt's pools still make older ones.
bool MachineDisk::canTellChanges() const {
    if (format != "qcow2" || isPassing) return false;
    char begin[8] = {};
    std::ifstream header(file, std::ios::binary);
    return !header.read(begin, sizeof begin) || begin[7] != 2;
}

std::string MachineDisk::backingFile() const {
    if (format != "qcow2") return {};
    unsigned char begin[20] = {};
    std::ifstream header(file, std::ios::binary);
    if (!header.read(reinterpret_cast<char*>(begin), sizeof begin)) return {};
    std::uint64_t at = 0;
    std::uint32_t size = 0;
    for (int i = 8; i < 16; ++i) at = at << 8 | begin[i];
    for (int i = 16; i < 20; ++i) size = size << 8 | begin[i];
    constexpr std::uint32_t longest = 1023;
    std::string name(at == 0 || size > longest ? 0 : size, '\0');
    header.seekg(static_cast<std::streamoff>(at));
    return header.read(name.data(), static_cast<std::streamsize>(name.size())) ? name : std::string();
}

std::vector<MachineDisk> disksOf(const XmlNode& domain, virConnect* connection) {
    std::vector<MachineDisk> disks;
    for (const XmlNode& node : domain["devices"].all("disk")) {
        const std::string device = node.get("device"), kind = node.get("type");
        if (!device.empty() && device != "disk" && device != "lun") continue;
        MachineDisk& disk = disks.emplace_back();
        disk.target = node["target"].get("dev");
        disk.bus = node["target"].get("bus");
        disk.file = fileOf(node["source"], kind, connection);
        disk.format = node["driver"].get("type");
        if (disk.format.empty()) disk.format = "raw";
        disk.uuid = node["serial"].text();
        if (disk.uuid.empty()) disk.uuid = domain["uuid"].text().substr(0, 33) + disk.target;
        disk.isMapping = device == "lun";
        disk.isPassing = bool(node["transient"]);
    }
    return disks;
}

std::uint64_t sizeOf(virDomain* domain, const MachineDisk& disk) {
    virDomainBlockInfo info{};
    if (virDomainGetBlockInfo(domain, disk.target.c_str(), &info, 0) == 0) return info.capacity;
    const StorageVolume volume(virStorageVolLookupByPath(virDomainGetConnect(domain), disk.file.c_str()));
    virStorageVolInfo about{};
    return volume && virStorageVolGetInfo(volume.get(), &about) == 0 ? about.capacity : 0;
}

}  // namespace zar
