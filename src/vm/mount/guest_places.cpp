/*
 * Turns a guest's own records into places for its volumes. For a mount table, readGuestPlaces
 * splits each line into words, cleans the folder and asks of each volume whether the line's source
 * means it. For Windows, findSystemHive looks for the one SYSTEM file below some folders,
 * readDriveLetters takes the letters with their identifications out of such a file's bytes, and
 * identificationOf builds bytes of that kind from a partition's identifier, to compare with them.
 * Nothing is kept between calls, so the caller joins these steps.
 */
#include "vm/mount/guest_places.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <optional>
#include <utility>

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/little_endian.h"
#include "platform/registry/hives/hive_file.h"
#include "platform/registry/registry.h"
#include "platform/text/digits.h"
#include "platform/text/error_texts.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// A run of blanks and tabs parts two words, and a blank line has none. The line is split before
// wordOfMounts sees a word, so whatever that makes of it can't split it again.
std::vector<std::string> wordsOf(std::string_view line) {
    std::vector<std::string> words;
    for (std::size_t at = line.find_first_not_of(" \t"); at != line.npos;
         at = line.find_first_not_of(" \t", at)) {
        // The last word has nothing after it: find_first_of gives npos then, which min turns into
        // the line's end.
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
    // Each round drops one slash and the name behind it, so what is left is empty or starts with a
    // slash again. "/srv//a/" gives "srv", "", "a" and "", of which the empty ones add nothing. A
    // ".." is refused, not resolved.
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
    // Takes the name without "/dev/". The place of the first letter in "vsh" picks the hundred:
    // "sdb1" has bus 1 and letter 'b', so 101 + 1 gives "disk102p1", while "hda" is "disk201".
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
    // Goes on behind the letter just put in, so that a decoded backslash doesn't start another
    // escape: "\x5cx20" becomes "\x20" and stays so. An escape cut short by the end, or without a
    // number, is left as it stands.
    for (std::size_t at = 0; (at = name.find("\\x", at)) != name.npos && at + 4 <= name.size(); ++at) {
        unsigned letter = 0;
        if (readNumber(name.substr(at + 2, 2), letter, 16)) name.replace(at, 4, 1, static_cast<char>(letter));
    }
    return name;
}

// The first prefix that fits decides, and no later one is tried. The plain "/dev/" has to come
// last, as it fits the longer ones too. Identifiers of file systems and partitions match in either
// case, labels only exactly. An empty value is refused for these, or it would match each volume
// that has none.
bool isMeant(std::string_view source, const MountableVolume& volume) {
    const auto rest = [&](std::string_view start) -> std::optional<std::string> {
        if (!source.starts_with(start)) return std::nullopt;
        std::string value(source.substr(start.size()));
        // Only link names carry escapes. The other forms may have their value in quotes, as in
        // LABEL="data", which are dropped.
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
    // Without its copy mark, "vg-root~2" answers to the same sources as "vg-root". So one line of
    // the table can mean several volumes.
    const std::string_view name = std::string_view(volume.name).substr(0, volume.name.find(copyMark));
    for (const char* const start : {"/dev/mapper/", "/dev/disk/by-id/dm-name-"})
        if (const auto value = rest(start)) return *value == name;
    if (const auto value = rest("/dev/disk/by-id/dm-uuid-"))
        return !value->empty() && *value == volume.partition;
    const auto device = rest("/dev/");
    if (!device) return false;
    const std::size_t slash = device->find('/');
    if (slash == device->npos) return fileOfDevice(*device) == name;
    // "vg-a/root" becomes "vg--a-root": the single hyphen stands for the slash.
    std::string mapped;  // "vg/root", whose own hyphens the mapper doubles
    for (const char c : *device) {
        mapped += c == '/' ? '-' : c;
        if (c == '-') mapped += '-';
    }
    return mapped == name;
}

// The first option that starts with the name wins. The name must include its "=", which keeps
// "subvol=" from taking "subvolid=5".
std::string valueIn(std::string_view options, std::string_view name) {
    while (!options.empty()) {
        const std::string_view option = takePart(options, ',');
        if (option.starts_with(name)) return std::string(option.substr(name.size()));
    }
    return {};
}

namespace fs = std::filesystem;

// Changes that still lie in its log don't matter to who only reads.
void settle(std::span<std::uint8_t> header) {
    constexpr std::size_t begun = 4, ended = 8, sum = 508;
    // With both numbers equal the header looks like that of a finished write. The checksum comes
    // after this, since the copy changes bytes of the header.
    std::memcpy(&header[ended], &header[begun], sizeof(DWORD));
    const DWORD checksum = hives::checksum(header);
    std::memcpy(&header[sum], &checksum, sizeof checksum);
}

// Whatever case it is written in. A link would lead into this computer.
fs::path findBelow(fs::path folder, std::span<const std::u16string_view> names) {
    // Goes one folder deeper with each name. The folder is listed instead of opened by name,
    // because the file system here may tell "Windows" from "WINDOWS". A name that isn't found, a
    // folder that can't be read, or a link on the way gives an empty path.
    for (const std::u16string_view name : names) {
        std::error_code error;
        fs::path found;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
            if (StriCmp(toUtf16(entry->path().filename().string()), name) == 0) found = entry->path();
        if (found.empty() || fs::symlink_status(found, error).type() == fs::file_type::symlink) return {};
        folder = found;
    }
    return folder;
}

}  // namespace

std::vector<GuestPlace> readGuestPlaces(std::string_view fstab, std::span<const MountableVolume> volumes) {
    std::vector<GuestPlace> places;
    while (!fstab.empty()) {
        const std::string_view line = takePart(fstab, '\n');
        const std::vector<std::string> words = wordsOf(line);
        // The count is tested first, as the other tests read words 0 and 2, which a blank line
        // doesn't have.
        if (words.size() < 3 || words[0].starts_with('#') || words[2] == "swap") continue;
        const std::optional<std::string> place = cleaned(words[1]);
        std::vector<std::size_t> meant;
        for (std::size_t i = 0; i < volumes.size(); ++i)
            if (isMeant(words[0], volumes[i])) meant.push_back(i);
        // The first usable line for a place keeps it. A line that means none of the volumes
        // doesn't take the place from a later one.
        if (!place || meant.empty() || std::ranges::find(places, *place, &GuestPlace::place) != places.end())
            continue;
        const std::string options = words.size() > 3 ? words[3] : std::string();
        // The number is looked for only when no name is given, so a name wins over it.
        std::string subvolume = valueIn(options, "subvol="), id;
        if (subvolume.empty()) id = valueIn(options, "subvolid=");
        // Must come before the slash is cut off: "/" ends as an empty name with the number 5, and
        // "/@home" as "@home" without a number.
        if (subvolume == "/") id = "5";  // the volume's top, which need not be what it shows by itself
        if (subvolume.starts_with('/')) subvolume.erase(0, 1);
        places.push_back({meant.front(), *place, subvolume, id, {meant.begin() + 1, meant.end()}});
    }
    // A folder's path is shorter than any path below it, so by length "/" comes before "/home",
    // and that before "/home/a". Places of equal length keep the table's order.
    std::ranges::stable_sort(places, {}, [](const GuestPlace& place) { return place.place.size(); });
    return places;
}

std::vector<RegHiveData> readDriveLetters(std::vector<std::uint8_t> file) {
    constexpr std::u16string_view prefix = u"\\DosDevices\\";
    constexpr std::size_t longest = 8192;
    Hive hive;
    // Stands for a file that is too short to hold two pages, which is then reported like one that
    // readHive refuses.
    DWORD error = ERROR_BADDB;
    if (file.size() >= 2 * hives::pageSize) {
        settle(std::span(file).first(hives::pageSize));
        error = readHive(file, hive);
    }
    if (error != 0) {
        (void)errorLogWrite(nlMsgTextW(26552, errorText(error)));
        return {};
    }
    std::vector<RegHiveData> letters;
    for (const std::shared_ptr<HiveKey>& key : hive.top->keys) {
        if (StriCmp(key->name, u"MountedDevices") != 0) continue;
        for (const HiveValue& value : key->values) {
            const std::u16string& name = value.name;
            // Only the whole form counts, such as "\DosDevices\C:", 12 characters and two more.
            // The size is tested before the letter is read by its index.
            const bool isLetter = name.starts_with(prefix) && name.size() == prefix.size() + 2 &&
                                  name.back() == u':' && isAsciiCapital(name[prefix.size()]);
            if (isLetter && value.type == REG_BINARY && !value.data.empty() && value.data.size() <= longest)
                letters.push_back({static_cast<char>(name[prefix.size()]), value.data});
        }
    }
    return letters;
}

// "1234abcd-01" with a start of 0x100000 gives cd ab 34 12 and then the start in 8 bytes, 12 in
// all; the "-01" isn't used. A GUID gives the mark and its 16 bytes, without the start. An
// identifier of any other length gives nothing.
std::vector<std::uint8_t> identificationOf(std::string_view partition, std::uint64_t start) {
    std::vector<std::uint8_t> bytes;
    const auto append = [&](std::string_view digits) {
        unsigned value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
        bytes.push_back(static_cast<std::uint8_t>(value));
    };
    constexpr std::size_t mbr = 11, guid = 36;
    if (partition.size() == mbr) {
        for (const std::size_t at : {6, 4, 2, 0}) append(partition.substr(at, 2));
        appendLittleEndian(bytes, start, 8);
    } else if (partition.size() == guid) {
        constexpr std::string_view mark = "DMIO:ID:";
        bytes.assign(mark.begin(), mark.end());
        // The first three groups are turned round and the rest keeps its order:
        // "01020304-0506-0708" begins 04 03 02 01 06 05 08 07. The offsets step over the hyphens.
        for (const std::size_t at : {6, 4, 2, 0, 11, 9, 16, 14, 19, 21, 24, 26, 28, 30, 32, 34})
            append(partition.substr(at, 2));
    }
    return bytes;
}

std::string SanitizeLabel(std::string label) {
    // Works byte by byte and keeps the length. Without the cast, bytes of UTF-8 letters would be
    // negative where char is signed, and count as control characters.
    for (char& c : label)
        if (static_cast<unsigned char>(c) < ' ' ||
            std::string_view(" _:\\/?\"<>|").find(c) != std::string_view::npos)
            c = '-';
    return label;
}

// A second find ends the search with an empty result, since letters from the wrong system would
// put volumes in wrong places. An empty list of folders gives the same, but without a line in the
// log.
std::string findSystemHive(std::span<const std::string> folders) {
    constexpr std::array<std::u16string_view, 4> path = {u"Windows", u"system32", u"config", u"SYSTEM"};
    std::string hive;
    for (const std::string& folder : folders) {
        const std::string found = findBelow(folder, path).string();
        if (found.empty()) continue;
        if (!hive.empty()) {
            (void)errorLogWrite(
                formatNarrow("%s and %s: more than one system is on these volumes.\n", hive, found));
            return {};
        }
        hive = found;
    }
    if (hive.empty() && !folders.empty())
        (void)errorLogWrite("No system is on these volumes, which would tell their drive letters.\n");
    return hive;
}

}  // namespace zar
