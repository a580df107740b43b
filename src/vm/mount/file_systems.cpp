/*
 * Tells from the bytes of a volume's file which file system it has, with its identifier and label.
 * readFileSystemFacts reads the beginning once into a Head and compares marks at fixed places, in
 * an order that matters: parts of a RAID first, a test for emptiness last. Just three questions go
 * back to the file for more: the RAID test, the NTFS label and the emptiness test. beginAlike uses
 * the same beginning to compare two files.
 */
#include "vm/mount/file_systems.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "base/text/format.h"
#include "platform/little_endian.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Reaches beyond the farthest field that is read, the btrfs label, which ends at 0x1012B + 256 =
// 0x1022B.
constexpr std::size_t headSize = 0x10400;

class Head {
public:
    // Filled with zeros first, so a short or unreadable file leaves zeros where bytes are missing,
    // and no mark fits there. uuid, number and serial don't check their places, which must lie
    // within headSize.
    explicit Head(const std::string& file) : bytes_(headSize, '\0') {
        std::ifstream stream(file, std::ios::binary);
        stream.read(bytes_.data(), static_cast<std::streamsize>(bytes_.size()));
    }

    bool says(std::size_t at, std::string_view mark) const {
        return std::string_view(bytes_).substr(at, mark.size()) == mark;
    }
    std::string text(std::size_t at, std::size_t size) const {
        const std::string all = bytes_.substr(at, size);
        // A label that fills its field has no zero byte at the end; find then answers npos and the
        // whole field is taken.
        return all.substr(0, all.find('\0'));
    }
    std::string uuid(std::size_t at) const {
        std::string text;
        for (std::size_t i = 0; i < 16; ++i) {
            // The bytes keep their order, with dashes that make groups of 8, 4, 4, 4 and 12
            // digits.
            if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
            text += formatNarrow("%02x", unsigned{static_cast<std::uint8_t>(bytes_[at + i])});
        }
        return text;
    }
    bool operator==(const Head&) const = default;

    std::uint64_t number(std::size_t at, std::size_t size) const {
        std::uint64_t value = 0;
        // Low byte first, so it starts at the last one: the bytes 00 02 give 512.
        for (std::size_t i = size; i-- > 0;) value = value << 8 | static_cast<std::uint8_t>(bytes_[at + i]);
        return value;
    }
    // With its low byte first, in capitals.
    std::string serial(std::size_t at, std::size_t size) const {
        std::string text;
        for (std::size_t i = size; i-- > 0;)
            text += formatNarrow("%02X", unsigned{static_cast<std::uint8_t>(bytes_[at + i])});
        return text;
    }

private:
    std::string bytes_;
};

// It stands in the fourth record of the master table, which a list of attributes follows.
std::string ntfsLabel(const std::string& file, const Head& head) {
    constexpr std::size_t recordSize = 1024, volumeName = 0x60, longest = 512;
    const std::uint64_t sectorSize = head.number(11, 2), cluster = sectorSize * head.number(13, 1);
    std::string record(recordSize, '\0');
    std::ifstream stream(file, std::ios::binary);
    // The header gives the table's first cluster. With 8 sectors of 512 bytes a cluster has 4096,
    // and a table at cluster 786432 has its fourth record at 786432 * 4096 + 3072.
    stream.seekg(static_cast<std::streamoff>(head.number(48, 8) * cluster + 3 * recordSize));
    if (!stream.read(record.data(), recordSize) || !record.starts_with("FILE")) return {};
    // The places come from the volume itself and may be wrong. A field that reaches past the
    // record reads as 0, because the loop starts with its last byte and stops there.
    const auto number = [&](std::size_t at, std::size_t size) {
        std::size_t value = 0;
        for (std::size_t i = size; i-- > 0 && at + i < recordSize;)
            value = value << 8 | static_cast<std::uint8_t>(record[at + i]);
        return value;
    };
    for (std::size_t at = number(20, 2); at + 24 <= recordSize; at += number(at + 4, 4)) {
        if (number(at, 4) == volumeName) {
            const std::size_t size = number(at + 16, 4), begin = at + number(at + 20, 2);
            // Keeps a damaged length from reaching outside the record.
            if (size > longest || begin + size > recordSize) return {};
            std::u16string label(size / 2, u'\0');
            for (std::size_t i = 0; i < label.size(); ++i)
                label[i] = static_cast<char16_t>(number(begin + 2 * i, 2));
            return toUtf8(label);
        }
        // Attributes are sorted by type, so a higher one means that there is no label. A length
        // below 24 can't be right, and 0 would keep the loop in place for ever.
        if (number(at, 4) > volumeName || number(at + 4, 4) < 24) return {};
    }
    return {};
}

// A part of a software RAID says so near its beginning or its end. Where the end has it, a mirror's part can
// be read like any other volume.
bool isPartOfRaid(const std::string& file) {
    constexpr std::uint64_t sector = 512, mirrored = 1;
    constexpr std::uint32_t mark = 0xA92B4EFC;
    std::error_code error;
    const std::uint64_t size = std::filesystem::file_size(file, error);
    // Also keeps the subtractions below from falling under zero.
    if (error || size < headSize) return false;
    // For a file of 1 MiB this is 2048 - 16 = 2032, so the third place is byte 1040384; the
    // fourth, for the older format, is 983040.
    const std::uint64_t last = size / sector - 16;
    const struct {
        std::uint64_t at;
        bool isEnd, isOld;
    } places[] = {{0, false, false},
                  {4096, false, false},
                  {last / 8 * 8 * sector, true, false},
                  {size / 65536 * 65536 - 65536, true, true}};
    std::ifstream stream(file, std::ios::binary);
    for (const auto& place : places) {
        std::array<std::uint8_t, sector> block{};
        stream.seekg(static_cast<std::streamoff>(place.at));
        if (!stream.read(reinterpret_cast<char*>(block.data()), sector)) return false;
        const std::uint32_t version = littleEndian(&block[4]);
        if (littleEndian(&block[0]) != mark || version != (place.isOld ? 0 : 1)) continue;
        // The block names the sector where it belongs: the one at byte 4096 must say 8.
        if (!place.isOld && littleEndian(&block[144]) != place.at / sector) continue;  // an older one's rest
        // At the beginning any level counts. At the end a mirror is let through, so that its own
        // file system is recognised.
        if (!place.isEnd || littleEndian(&block[place.isOld ? 28 : 72]) != mirrored) return true;
    }
    return false;
}

// As far as its beginning and places all over it tell.
bool isEmpty(const std::string& file) {
    constexpr std::uint64_t pieceSize = 64 << 10, megabyte = 1 << 20, spots = 16;
    std::error_code error;
    const std::uint64_t size = std::filesystem::file_size(file, error);
    std::ifstream stream(file, std::ios::binary);
    std::string piece(pieceSize, '\0');
    for (std::uint64_t i = 0; i < 2 * spots && !error; ++i) {
        // The first 16 places lie a megabyte apart, the other 16 are spread over the whole: for 1
        // GiB, every 64 MiB. In a small file those past the end are left out, and a file of size 0
        // counts as empty.
        const std::uint64_t at = i < spots ? i * megabyte : (i - spots) * (size / spots);
        if (at >= size) continue;
        stream.clear();
        stream.seekg(static_cast<std::streamoff>(at));
        stream.read(piece.data(), static_cast<std::streamsize>(std::min(pieceSize, size - at)));
        // What can't be read is not called empty.
        if (!stream && !stream.eof()) return false;
        if (piece.find_first_not_of('\0') != piece.npos) return false;
    }
    return !error;
}

std::string trimmed(std::string text) {
    // With nothing but blanks find_last_not_of answers npos, and npos + 1 is 0, so all of it is
    // erased.
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

}  // namespace

bool beginAlike(const std::string& file, const std::string& other) {
    return Head(file) == Head(other);
}

FileSystemFacts readFileSystemFacts(const std::string& file) {
    const Head head(file);
    // Asked first, because a part of a RAID may also show the marks of the file system that lies
    // on it.
    if (isPartOfRaid(file)) return {"raid", {}, {}};
    if (head.says(0x438, "\x53\xEF")) return {"ext4", head.uuid(0x468), head.text(0x478, 16)};
    if (head.says(0, "XFSB")) return {"xfs", head.uuid(32), head.text(108, 12)};
    if (head.says(0x10040, "_BHRfS_M"))
        return {"btrfs", head.uuid(0x10020), head.text(0x1012B, 256), head.number(0x10088, 8)};
    if (head.says(4086, "SWAPSPACE2")) return {"swap", head.uuid(1036), head.text(1052, 16)};
    if (head.says(0, "LUKS\xBA\xBE")) return {"crypto", head.text(168, 40), {}};
    if (head.says(3, "-FVE-FS-")) return {"crypto", {}, {}};
    if (head.says(3, "NTFS    ")) return {"ntfs", head.serial(72, 8), ntfsLabel(file, head)};
    if (head.says(3, "EXFAT   ")) return {"exfat", head.serial(102, 2) + '-' + head.serial(100, 2), {}};
    for (const std::size_t at : {std::size_t{82}, std::size_t{54}})
        if (head.says(at, "FAT") && head.says(510, "\x55\xAA")) {
            // The place of the type text tells which of two layouts it is, and so where the serial
            // number stands; the label follows it. The bytes 78 56 34 12 become "1234-5678".
            const std::size_t serial = at == 82 ? 67 : 39;
            return {"vfat", head.serial(serial + 2, 2) + '-' + head.serial(serial, 2),
                    trimmed(head.text(serial + 4, 11))};
        }
    if (head.says(0x8001, "CD001")) return {"iso9660", {}, trimmed(head.text(0x8028, 32))};
    // An empty type means that nothing was found on it, "unknown" that there is something without
    // a known mark.
    return {isEmpty(file) ? "" : "unknown", {}, {}};
}

}  // namespace zar
