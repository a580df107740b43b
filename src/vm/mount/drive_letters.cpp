/*
 * Works on the registry file of a machine's Windows to learn its drive letters. findSystemHive
 * names the file below a set of folders, readDriveLetters takes such a file's bytes and returns
 * letters with the data stored for each, and identificationOf builds the same kind of data from a
 * partition's identifier, so that the two can be compared. They share no state, and a failure in
 * them shows as an empty result. SanitizeLabel stands apart and replaces characters that would
 * trouble a name.
 */
#include "vm/mount/drive_letters.h"

#include <array>
#include <charconv>
#include <cstring>
#include <filesystem>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/little_endian.h"
#include "platform/registry/hives/hive_file.h"
#include "platform/registry/registry.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// Changes that still lie in its log don't matter to who only reads.
void settle(std::span<std::uint8_t> header) {
    // Makes the two sequence numbers equal, as after a finished write. The checksum covers them,
    // so it has to be formed after the copy.
    constexpr std::size_t begun = 4, ended = 8, sum = 508;
    std::memcpy(&header[ended], &header[begun], sizeof(DWORD));
    const DWORD checksum = hives::checksum(header);
    std::memcpy(&header[sum], &checksum, sizeof checksum);
}

// Whatever case it is written in. A link would lead into this computer.
fs::path findBelow(fs::path folder, std::span<const std::u16string_view> names) {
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

std::vector<RegHiveData> readDriveLetters(std::vector<std::uint8_t> file) {
    constexpr std::u16string_view prefix = u"\\DosDevices\\";
    constexpr std::size_t longest = 8192;
    Hive hive;
    // Room for the header and one more page; without this check, first() could go past the end of
    // a short file.
    if (file.size() < 2 * hives::pageSize) return {};
    settle(std::span(file).first(hives::pageSize));
    if (const DWORD error = readHive(file, hive)) {
        ZAR_TRACE(TR_VMRESTFILE, "The registry of the machine can't be read: %u\n", error);
        return {};
    }
    std::vector<RegHiveData> letters;
    for (const std::shared_ptr<HiveKey>& key : hive.top->keys) {
        if (StriCmp(key->name, u"MountedDevices") != 0) continue;
        for (const HiveValue& value : key->values) {
            const std::u16string& name = value.name;
            // "\DosDevices\C:" has 14 letters: 12 of the prefix, the drive's letter and the colon.
            // The size is checked before the letter is looked at.
            const bool isLetter = name.starts_with(prefix) && name.size() == prefix.size() + 2 &&
                                  name.back() == u':' && isAsciiCapital(name[prefix.size()]);
            if (isLetter && value.type == REG_BINARY && !value.data.empty() && value.data.size() <= longest)
                letters.push_back({static_cast<char>(name[prefix.size()]), value.data});
        }
    }
    return letters;
}

// "1234abcd-01" with start 1048576 gives CD AB 34 12 00 00 10 00 00 00 00 00. A GUID gives the
// mark and its 16 bytes, the first three numbers turned round. An identifier of another length
// gives nothing.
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
        for (const std::size_t at : {6, 4, 2, 0, 11, 9, 16, 14, 19, 21, 24, 26, 28, 30, 32, 34})
            append(partition.substr(at, 2));
    }
    return bytes;
}

// One character for one, so the length stays. The cast keeps bytes of UTF-8 above 127 from
// counting as control characters.
std::string SanitizeLabel(std::string label) {
    for (char& c : label)
        if (static_cast<unsigned char>(c) < ' ' ||
            std::string_view(" _:\\/?\"<>|").find(c) != std::string_view::npos)
            c = '-';
    return label;
}

std::string findSystemHive(std::span<const std::string> folders) {
    constexpr std::array<std::u16string_view, 4> path = {u"Windows", u"system32", u"config", u"SYSTEM"};
    std::string hive;
    for (const std::string& folder : folders) {
        const std::string found = findBelow(folder, path).string();
        if (found.empty()) continue;
        // Two systems would have two sets of letters, so neither is chosen.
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
