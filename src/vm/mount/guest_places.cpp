#include "vm/mount/guest_places.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/text/format.h"
#include "platform/text/digits.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

std::vector<std::string> wordsOf(std::string_view line) {
    std::vector<std::string> words;
    for (std::size_t at = line.find_first_not_of(" \t"); at != line.npos;
         at = line.find_first_not_of(" \t", at)) {
        const std::size_t end = std::min(line.find_first_of(" \t", at), line.size());
        words.push_back(wordOfMounts(line.substr(at, end - at)));
        at = end;
    }
    return words;
}

// "/srv//a/" -> "/srv/a". Nothing for one that leads elsewhere.
std::optional<std::string> cleaned(std::string_view place) {
    std::string out;
    if (!place.starts_with('/')) return std::nullopt;
    while (!place.empty()) {
        place.remove_prefix(1);
        const std::string_view name = place.substr(0, place.find('/'));
        if (name == "..") return std::nullopt;
        if (!name.empty() && name != ".") (out += '/') += name;
        place.remove_prefix(name.size());
    }
    return out.empty() ? "/" : out;
}

// "/dev/vda2" is partition 2 of the first disk on that bus, and each bus has its own hundred of numbers.
std::string fileOfDevice(std::string_view device) {
    if (device.size() < 3 || device[1] != 'd') return {};
    const std::string_view buses = "vsh";
    const std::size_t bus = buses.find(device[0]);
    const char letter = device[2];
    if (bus == buses.npos || letter < 'a' || letter > 'z') return {};
    const std::string_view partition = device.substr(3);
    const std::string disk =
        formatNarrow("disk%u", static_cast<unsigned>(100 * bus + 1) + static_cast<unsigned>(letter - 'a'));
    return partition.empty() ? disk : disk + 'p' + std::string(partition);
}

// Names below /dev/disk have "\x20" for a blank.
std::string nameOfLink(std::string name) {
    for (std::size_t at = 0; (at = name.find("\\x", at)) != name.npos && at + 4 <= name.size(); ++at) {
        unsigned letter = 0;
        if (readNumber(name.substr(at + 2, 2), letter, 16)) name.replace(at, 4, 1, static_cast<char>(letter));
    }
    return name;
}

bool isMeant(std::string_view source, const MountableVolume& volume) {
    const auto rest = [&](std::string_view start) -> std::optional<std::string> {
        if (!source.starts_with(start)) return std::nullopt;
        std::string value(source.substr(start.size()));
        if (start.starts_with("/dev/disk/")) return nameOfLink(std::move(value));
        std::erase(value, '"');
        return value;
    };
    for (const char* const start : {"UUID=", "/dev/disk/by-uuid/"})
        if (const auto value = rest(start))
            return !value->empty() && asciiLower(*value) == asciiLower(volume.facts.uuid);
    for (const char* const start : {"LABEL=", "/dev/disk/by-label/"})
        if (const auto value = rest(start)) return !value->empty() && *value == volume.facts.label;
    for (const char* const start : {"PARTUUID=", "/dev/disk/by-partuuid/"})
        if (const auto value = rest(start))
            return !value->empty() && asciiLower(*value) == asciiLower(volume.partition);
    for (const char* const start : {"PARTLABEL=", "/dev/disk/by-partlabel/"})
        if (const auto value = rest(start)) return !value->empty() && *value == volume.partitionLabel;
    const std::string_view name = std::string_view(volume.name).substr(0, volume.name.find(copyMark));
    for (const char* const start : {"/dev/mapper/", "/dev/disk/by-id/dm-name-"})
        if (const auto value = rest(start)) return *value == name;
    if (const auto value = rest("/dev/disk/by-id/dm-uuid-"))
        return !value->empty() && *value == volume.partition;
    const auto device = rest("/dev/");
    if (!device) return false;
    const std::size_t slash = device->find('/');
    if (slash == device->npos) return fileOfDevice(*device) == name;
    std::string mapped;  // "vg/root", whose own hyphens the mapper doubles
    for (const char c : *device) {
        mapped += c == '/' ? '-' : c;
        if (c == '-') mapped += '-';
    }
    return mapped == name;
}

std::string valueIn(std::string_view options, std::string_view name) {
    while (!options.empty()) {
        const std::string_view option = takePart(options, ',');
        if (option.starts_with(name)) return std::string(option.substr(name.size()));
    }
    return {};
}

}  // namespace

std::vector<GuestPlace> readGuestPlaces(std::string_view fstab, std::span<const MountableVolume> volumes) {
    std::vector<GuestPlace> places;
    while (!fstab.empty()) {
        const std::string_view line = takePart(fstab, '\n');
        const std::vector<std::string> words = wordsOf(line);
        if (words.size() < 3 || words[0].starts_with('#') || words[2] == "swap") continue;
        const std::optional<std::string> place = cleaned(words[1]);
        std::vector<std::size_t> meant;
        for (std::size_t i = 0; i < volumes.size(); ++i)
            if (isMeant(words[0], volumes[i])) meant.push_back(i);
        if (!place || meant.empty() || std::ranges::find(places, *place, &GuestPlace::place) != places.end())
            continue;
        const std::string options = words.size() > 3 ? words[3] : std::string();
        std::string subvolume = valueIn(options, "subvol="), id;
        if (subvolume.empty()) id = valueIn(options, "subvolid=");
        if (subvolume == "/") id = "5";  // the volume's top, which need not be what it shows by itself
        if (subvolume.starts_with('/')) subvolume.erase(0, 1);
        places.push_back({meant.front(), *place, subvolume, id, {meant.begin() + 1, meant.end()}});
    }
    std::ranges::stable_sort(places, {}, [](const GuestPlace& place) { return place.place.size(); });
    return places;
}

}  // namespace zar
