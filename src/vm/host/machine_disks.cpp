/*
 * Reads a machine's disks out of its XML and finds out about their files: where they lie, how
 * large they are and what they lie upon. disksOf() makes the list, and the methods of MachineDisk
 * work from the fields that it fills. liesUpon() takes the chain that libvirt told, or else
 * follows it through the qcow2 headers with backingNameIn() and backingPathOf() in turn. From
 * backingNameIn() and liesUpon() an empty optional means that something could not be read, an
 * empty text or list that nothing was found below.
 */
#include "vm/host/machine_disks.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <utility>

#include "platform/processes/service_folder.h"
#include "vm/host/disk_layout.h"
#include "vm/host/json_text.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

std::string fileOf(const XmlNode& source, const std::string& kind, virConnect* connection) {
    if (kind == "file") return source.get("file");
    if (kind == "block") return source.get("dev");
    if (kind != "volume") return "";
    const StoragePool pool(virStoragePoolLookupByName(connection, source.get("pool").c_str()));
    const StorageVolume volume(pool ? virStorageVolLookupByName(pool.get(), source.get("volume").c_str())
                                    : nullptr);
    if (const LibvirtText path(volume ? virStorageVolGetPath(volume.get()) : nullptr); path)
        return path.get();
    // A stopped pool doesn't give out its volumes, so the path is put together from its target
    // folder and the volume's name.
    const LibvirtText text(pool ? virStoragePoolGetXMLDesc(pool.get(), 0) : nullptr);  // it is stopped
    const std::string folder = XmlTree(text ? text.get() : "").root()["target"]["path"].text();
    return folder.empty() ? "" : folder + '/' + source.get("volume");
}

std::optional<std::vector<std::string>> toldBelow(const XmlNode& disk) {
    // Without a backingStore element libvirt has told nothing. An empty one ends the chain, so the
    // list is then known, even with no file in it.
    if (!disk["backingStore"]) return std::nullopt;
    std::vector<std::string> files;
    for (XmlNode below = disk["backingStore"]; below; below = below["backingStore"])
        for (const char* const place : {"file", "dev"})
            if (const std::string file = below["source"].get(place); !file.empty()) files.push_back(file);
    return files;
}

// Each prefix has a hundred numbers: vda is 1, sdb is 102. The device key is 2000 more.
constexpr std::pair<std::string_view, int> groups[] = {
    {"vd", 0}, {"sd", 100}, {"hd", 200}, {"xvd", 300}, {"ubd", 400}};

}  // namespace

std::optional<std::string> backingNameIn(const std::string& file) {
    unsigned char begin[20] = {};
    std::ifstream header(file, std::ios::binary);
    if (!header) return std::nullopt;
    const auto number = [&](int at, int end) {
        std::uint64_t value = 0;
        for (; at < end; ++at) value = value << 8 | begin[at];
        return value;
    };
    // A file that is too short for the header, or of another format, has no backing name. The
    // numbers have their highest byte first.
    if (!header.read(reinterpret_cast<char*>(begin), sizeof begin) || number(0, 4) != qcow2::magic) return "";
    const std::uint64_t at = number(8, 16), size = number(16, 20);
    constexpr std::uint64_t longest = 1023;
    // An offset of 0 means that there is no backing file. A length above 1023 is not taken for a
    // name, which also bounds the memory below.
    if (at == 0 || size > longest) return "";
    std::string name(size, '\0');
    header.seekg(static_cast<std::streamoff>(at));
    if (!header.read(name.data(), static_cast<std::streamsize>(size))) return std::nullopt;
    return name;
}

// A name as qcow2 files have it: a path, "file:PATH", or "json:{…}" with the path as "filename", also of a
// part: "file.filename".
std::string backingPathOf(std::string name, const std::string& above) {
    if (name.starts_with("json:")) {
        constexpr std::string_view word = "filename\"";
        // The first quotation mark behind the word opens the value: in "filename":"/a/base.qcow2"
        // the text begins at /a.
        const std::size_t found = name.find(word);
        const std::size_t begin = found == name.npos ? found : name.find('"', found + word.size());
        name = begin == name.npos ? "" : unquotedJson(std::string_view(name).substr(begin + 1));
    }
    if (name.starts_with("file:")) name.erase(0, 5);
    if (name.empty() || name.starts_with('/')) return name;
    if (name.find(':') < name.find('/')) return "";  // on a network
    return (fs::path(above).parent_path() / name).lexically_normal();
}

int MachineDisk::number() const {
    for (const auto& [prefix, before] : groups) {
        if (!target.starts_with(prefix)) continue;
        // Letters count in base 26 without a zero: z is 26, aa is 27.
        int index = 0;
        for (const char c : std::string_view(target).substr(prefix.size()))
            if (c >= 'a' && c <= 'z') index = index * 26 + (c - 'a' + 1);
        return before + index;
    }
    return 0;
}

std::string MachineDisk::targetOf(int key) {
    // Undoes number(): the key 2102 leaves 101, which is group 1 and index 2, so sdb. Taking 1 off
    // before the division is what gives aa for 27.
    const int number = key - 2000 - 1, group = number / 100;
    if (number < 0 || group >= static_cast<int>(std::size(groups))) return "";
    std::string letters;
    for (int index = number % 100 + 1; index > 0; index = (index - 1) / 26)
        letters.insert(letters.begin(), static_cast<char>('a' + (index - 1) % 26));
    return std::string(groups[group].first) + letters;
}

// qcow2 files keep bitmaps from their version 3 on; libvirt's pools still make older ones.
bool MachineDisk::canTellChanges() const {
    if (format != "qcow2" || isPassing || isReadOnly) return false;
    char begin[8] = {};
    std::ifstream header(file, std::ios::binary);
    // Byte 7 is the lowest one of the version. A header that can't be read doesn't count against
    // the disk.
    return !header.read(begin, sizeof begin) || begin[7] != 2;
}

// Not the number of its device, which may change with a restart of the computer.
std::string MachineDisk::identity() const {
    struct stat about {};
    if (file.empty() || stat(file.c_str(), &about) < 0) return {};
    // Inode, UUID and path in one line, so that a file put in place of another under the same name
    // usually gives another text.
    std::string text = std::to_string(about.st_ino) + ' ' + uuid + ' ' + file;
    std::ranges::replace(text, '\n', ' ');
    return text;
}

std::optional<std::vector<std::string>> MachineDisk::liesUpon() const {
    if (below) return below;
    std::vector<std::string> files;
    std::string next = file;
    constexpr std::size_t most = 1000;  // a chain may be a ring
    // A backup that is seen here lies upon nothing, and may not answer now.
    while (!next.empty() && files.size() < most && !next.starts_with(targetsFolder() + '/')) {
        std::error_code error;
        if (!fs::exists(next, error)) {
            if (error) return std::nullopt;
            break;  // what was below is of no use without it
        }
        if (!fs::is_regular_file(next, error)) break;  // a raw device
        const std::optional<std::string> name = backingNameIn(next);
        if (!name) return std::nullopt;
        next = backingPathOf(*name, next);
        // Added before it is looked at, so a missing file or a backup still stands in the list, as
        // its last entry.
        if (!next.empty()) files.push_back(next);
    }
    return files;
}

XmlNode encryptionOf(const XmlNode& disk) {
    const XmlNode own = disk["source"]["encryption"];
    return own ? own : disk["encryption"];
}

std::string variablesIn(const XmlNode& machine) {
    const XmlNode variables = machine["os"]["nvram"];
    return variables["source"] ? variables["source"].get("file") : variables.text();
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
        // Without a serial, 33 characters of the machine's 36 and the target: with vda that makes
        // 36 again.
        if (disk.uuid.empty()) disk.uuid = domain["uuid"].text().substr(0, 33) + disk.target;
        disk.below = toldBelow(node);
        disk.isMapping = device == "lun";
        disk.isPassing = bool(node["transient"]);
        disk.isShared = bool(node["shareable"]);
        disk.isReadOnly = bool(node["readonly"]);
        disk.isEnciphered = bool(encryptionOf(node));
        std::error_code error;
        // Absent means optional and found to be missing; a path that can't be examined doesn't
        // count as not_found.
        disk.isAbsent = node["source"].get("startupPolicy") == "optional" && !disk.file.empty() &&
                        fs::status(disk.file, error).type() == fs::file_type::not_found;
    }
    return disks;
}

std::optional<std::uint64_t> sizeOf(virDomain* domain, const MachineDisk& disk) {
    virDomainBlockInfo info{};
    if (virDomainGetBlockInfo(domain, disk.target.c_str(), &info, 0) == 0) return info.capacity;
    // When the machine can't tell the size, the storage volume with the same path is asked.
    const StorageVolume volume(virStorageVolLookupByPath(virDomainGetConnect(domain), disk.file.c_str()));
    virStorageVolInfo about{};
    if (!volume || virStorageVolGetInfo(volume.get(), &about) < 0) return std::nullopt;
    return about.capacity;
}

}  // namespace zar
