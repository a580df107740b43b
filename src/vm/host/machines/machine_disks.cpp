#include "vm/host/machines/machine_disks.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <span>
#include <string_view>
#include <utility>

#include "base/text/format.h"
#include "platform/processes/service_folder.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disk_layout.h"
#include "vm/host/libvirt/json_text.h"

namespace zar {
namespace {

using qcow2::numberAt;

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
    const LibvirtText text(pool ? virStoragePoolGetXMLDesc(pool.get(), 0) : nullptr);  // it is stopped
    const std::string folder = XmlTree(text ? text.get() : "").root()["target"]["path"].text();
    return folder.empty() ? "" : folder + '/' + source.get("volume");
}

void readBelow(const XmlNode& node, MachineDisk& disk) {
    if (node["backingStore"]) disk.below.emplace();
    for (XmlNode below = node["backingStore"]; below; below = below["backingStore"]) {
        for (const char* const place : {"file", "dev"})
            if (const std::string file = below["source"].get(place); !file.empty()) {
                disk.below->push_back(file);
                disk.formatsBelow.push_back(below["format"].get("type"));
            }
        disk.isToldWhole = !below["source"];
    }
}

std::optional<std::string> textAt(const Descriptor& file, std::uint64_t at, std::uint64_t size) {
    std::vector<BYTE> text(size);
    DWORD count = 0;
    if (!file.open() || !file.read(text, count, &at) || count < size) return std::nullopt;
    return std::string(text.begin(), text.end());
}

// None of other files.
std::optional<std::array<unsigned char, 104>> headOf(const Descriptor& file) {
    std::array<unsigned char, 104> head{};
    DWORD count = 0;
    const std::uint64_t begin = 0;
    const bool isRead = file.open() && file.read(head, count, &begin) && count >= 72;
    return isRead && numberAt(head.data(), 4) == qcow2::magic ? std::optional(head) : std::nullopt;
}

// Of a machine that runs, and without a look at the file.
std::optional<std::uint64_t> sizeInStatistics(virDomain* domain, const std::string& target) {
    virDomainPtr machines[] = {domain, nullptr};
    virDomainStatsRecordPtr* records = nullptr;
    std::optional<std::uint64_t> size;
    const int count = virDomainListGetStats(machines, VIR_DOMAIN_STATS_BLOCK, &records, 0);
    for (int i = 0; i < count; ++i) {
        const std::span facts(records[i]->params, static_cast<std::size_t>(records[i]->nparams));
        const auto name = std::ranges::find_if(facts, [&](const virTypedParameter& fact) {
            return std::string_view(fact.field).ends_with(".name") && fact.value.s == target;
        });
        if (name == facts.end()) continue;
        std::string field = name->field;
        field.replace(field.rfind('.'), field.npos, ".capacity");
        unsigned long long found = 0;
        if (virTypedParamsGetULLong(records[i]->params, records[i]->nparams, field.c_str(), &found) == 1)
            size = found;
    }
    if (count >= 0) virDomainStatsRecordListFree(records);
    return size;
}

constexpr std::pair<std::string_view, int> groups[] = {
    {"vd", 0}, {"sd", 100}, {"hd", 200}, {"xvd", 300}, {"ubd", 400}};

}  // namespace

std::optional<std::string> backingNameIn(const std::string& file) {
    const Descriptor open = openToRead(file);
    if (!open.open()) return std::nullopt;
    const auto head = headOf(open);
    if (!head) return "";
    const std::uint64_t at = numberAt(&(*head)[8], 8), size = numberAt(&(*head)[16], 4);
    constexpr std::uint64_t longest = 1023;
    if (at == 0 || size > longest) return "";
    return textAt(open, at, size);
}

// Behind the header: a number that tells what follows, and how long it is, up to the next whole 8 bytes.
std::string backingFormatIn(const std::string& file) {
    constexpr std::uint64_t ofFormat = 0xe2792aca, longest = 15, most = 1 << 16;
    const Descriptor open = openToRead(file);
    const auto head = headOf(open);
    if (!head) return "";
    const bool isOld = numberAt(&(*head)[4], 4) < 3;
    for (std::uint64_t at = isOld ? 72 : numberAt(&(*head)[100], 4); at < most;) {
        const std::string next = textAt(open, at, 8).value_or("");
        if (next.empty()) return "";
        const auto* const bytes = reinterpret_cast<const unsigned char*>(next.data());
        const std::uint64_t kind = numberAt(bytes, 4), size = numberAt(bytes + 4, 4);
        if (kind == ofFormat && size <= longest) return textAt(open, at + 8, size).value_or("");
        if (kind == 0) return "";
        at += 8 + (size + 7) / 8 * 8;
    }
    return "";
}

bool keepsDataElsewhere(const std::string& file) {
    constexpr std::size_t features = 79;  // the last byte of those that a reader must know
    constexpr unsigned char inOtherFile = 4;
    const auto head = headOf(openToRead(file));
    return head && numberAt(&(*head)[4], 4) >= 3 && ((*head)[features] & inOtherFile);
}

// A name as qcow2 files have it: a path, "file:PATH", or "json:{…}" with the path as "filename", also of a
// part: "file.filename".
std::string backingPathOf(std::string name, const std::string& above) {
    if (name.starts_with("json:")) {
        constexpr std::string_view word = "filename\"";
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
    if (format != "qcow2" || isPassing || isReadOnly) return false;
    const auto head = headOf(openToRead(file));
    return !head || numberAt(&(*head)[4], 4) != 2;
}

// Not the number of its device, which may change with a restart of the computer.
std::string MachineDisk::identity() const {
    struct stat about {};
    if (file.empty() || stat(file.c_str(), &about) < 0) return {};
    const std::optional<std::vector<std::string>> files = liesUpon();
    if (!files) return {};
    std::string text = std::to_string(about.st_ino) + ' ' + uuid + ' ' + file;
    for (const std::string& one : *files) {
        if (one.starts_with(targetsFolder() + '/')) break;  // a backup, which never changes
        if (stat(one.c_str(), &about) < 0) return {};
        text += S_ISREG(about.st_mode)
                    ? formatNarrow(" < %u %u %u.%u", about.st_ino, static_cast<std::uint64_t>(about.st_size),
                                   static_cast<std::uint64_t>(about.st_mtim.tv_sec),
                                   static_cast<std::uint64_t>(about.st_mtim.tv_nsec))
                    : " < " + one;
    }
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
        if (disk.uuid.empty()) disk.uuid = domain["uuid"].text().substr(0, 33) + disk.target;
        readBelow(node, disk);
        disk.isMapping = device == "lun";
        disk.isPassing = bool(node["transient"]);
        disk.isShared = bool(node["shareable"]);
        disk.isReadOnly = bool(node["readonly"]);
        disk.isEnciphered = bool(encryptionOf(node));
        disk.isSlice = bool(node["source"]["slices"]);
        std::error_code error;
        disk.isAbsent = node["source"].get("startupPolicy") == "optional" && !disk.file.empty() &&
                        fs::status(disk.file, error).type() == fs::file_type::not_found;
    }
    return disks;
}

// libvirt would open what has the name now, and wait for ever at a pipe that somebody has put there.
std::optional<std::uint64_t> sizeOf(virDomain* domain, const MachineDisk& disk) {
    if (virDomainIsActive(domain) == 1)
        if (const auto size = sizeInStatistics(domain, disk.target)) return size;
    if (geteuid() == 0 && disk.file.starts_with('/')) {
        const Descriptor file = openToRead(disk.file);
        if (!file.open() && errno != EACCES) return std::nullopt;  // some servers give root no rights
        const auto head = disk.format == "qcow2" ? headOf(file) : std::nullopt;
        if (head) return numberAt(&(*head)[24], 8);
    }
    virDomainBlockInfo info{};
    if (virDomainGetBlockInfo(domain, disk.target.c_str(), &info, 0) == 0) return info.capacity;
    const StorageVolume volume(virStorageVolLookupByPath(virDomainGetConnect(domain), disk.file.c_str()));
    virStorageVolInfo about{};
    if (!volume || virStorageVolGetInfo(volume.get(), &about) < 0) return std::nullopt;
    return about.capacity;
}

}  // namespace zar
