/*
 * Finds the volumes on raw disks by reading their tables itself. findVolumes first has
 * PartitionReader turn each disk into places, one area each; findLogicalVolumes then looks into
 * those places for disks of LVM, parses the text found there and works out where the logical
 * volumes lie. The steps refer to places by index, so that list has to stay in order and unmoved
 * until the logical volumes are built. Places that turn out to belong to LVM are dropped from the
 * result. Damaged input makes a step yield less, and limits on counts, depth and total text bound
 * the work.
 */
#include "vm/mount/disk_volumes.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <iterator>
#include <map>
#include <optional>
#include <set>

#include "base/crc32.h"
#include "base/text/format.h"
#include "platform/guid.h"
#include "platform/little_endian.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "vm/mount/guest_places.h"

namespace zar {
namespace {

constexpr std::uint64_t sector = 512;
// Bounds two things: the entries that a GPT may claim, and the chain of tables of logical
// partitions.
constexpr std::size_t mostPartitions = 1024;

// Types of partitions without a file system of their own.
struct PartitionKind {
    std::string_view type;  // "42" in the older table
    std::string_view kind;
};
constexpr PartitionKind partitionKinds[] = {
    {"42", volumeKind::dynamic},
    {"af9b60a0-1431-4f62-bc68-3311714a69ad", volumeKind::dynamic},
    {"41", volumeKind::boot},
    {"9e1a2d38-c612-4316-aa26-8b49521e5a8b", volumeKind::boot},
    {"21686148-6449-6e6f-744e-656564454649", volumeKind::boot},
    {"e3c9e316-0b5c-4db8-817d-f92df00215ae", volumeKind::boot},  // room that Windows keeps for itself
};
// Empty means no special kind, so a file system may be there. The views point into literals, so a
// DiskVolume can keep them.
std::string_view kindOf(std::string_view type) {
    const auto* const known = std::ranges::find(partitionKinds, type, &PartitionKind::type);
    return known == std::end(partitionKinds) ? std::string_view() : known->kind;
}

using Sector = std::array<std::uint8_t, sector>;

// "c12a7328-f81f-11d2-ba4b-00a0c93ec93b": its first three numbers have their low byte first.
std::string guidText(const std::uint8_t* bytes) {
    // The bytes 28 73 2A C1 1F F8 D2 11 give "c12a7328-f81f-11d2"; the last eight are taken in the
    // order in which they lie.
    GUID id{littleEndian(bytes),
            littleEndian<std::uint16_t>(bytes + 4),
            littleEndian<std::uint16_t>(bytes + 6),
            {}};
    std::copy_n(bytes + 8, 8, id.Data4);
    return textOf(id);
}

// Up to 36 letters, without those that would end a line.
std::string labelText(const std::uint8_t* letters) {
    std::u16string text;
    for (int i = 0; i < 36; ++i)
        if (const auto c = static_cast<char16_t>(letters[2 * i] | letters[2 * i + 1] << 8); c == 0)
            break;
        else if (c >= u' ')
            text += c;
    return toUtf8(text);
}

class PartitionReader {
public:
    PartitionReader(const ReadableDisk& disk, std::size_t index) : disk_(disk), index_(index) {}

    std::vector<DiskVolume> read() {
        Sector first{};
        if (disk_.read(0, first) && first[510] == 0x55 && first[511] == 0xAA) {
            bool isGpt = false;  // other entries may stand beside that one
            for (unsigned i = 0; i < 4; ++i) isGpt |= Entry(first, i).type == 0xEE;
            if (!isGpt)
                readMbr(first);
            else if (!readGpt(Must::beWhole))
                readGpt(Must::begin);
        }
        // Also reached when a table was found but none of its entries passed add. Number 0 leaves
        // out the suffix, so the volume is "disk1".
        if (volumes_.empty()) add(0, disk_.size, 0, {}, {});  // a file system without partitions
        return std::move(volumes_);
    }

private:
    // read asks for beWhole in all four spots first and for begin after that, so an intact copy at
    // the end wins over a damaged table at the front. begin checks the mark and the ranges, not
    // the checksums.
    enum class Must : bool { begin, beWhole };

    void add(std::uint64_t at, std::uint64_t size, unsigned number, std::string id, std::string_view kind,
             std::string label = {}) {
        // Subtracting keeps the check from overflowing: on a disk of 1000 bytes, an area at 900
        // with 200 bytes fails, as 200 is more than the 100 left.
        if (size == 0 || at >= disk_.size || size > disk_.size - at) return;
        std::string name = formatNarrow("disk%u", disk_.number);
        if (number) name += formatNarrow("p%u", number);
        volumes_.push_back({std::move(name), std::move(id), {{index_, at, size}}, kind, std::move(label)});
    }

    // The first table, or its copy at the end.
    bool readGpt(Must must) {
        // The block size isn't known here, so both are tried; the header lies in the second block,
        // at byte 512 or 4096.
        for (const std::uint64_t block : {512, 4096})
            if (readGpt(block, block, must)) return true;
        for (const std::uint64_t block : {512, 4096})
            if (disk_.size >= block && readGpt(disk_.size / block * block - block, block, must)) return true;
        return false;
    }

    bool readGpt(std::uint64_t at, std::uint64_t block, Must must) {
        Sector header{};
        constexpr std::string_view mark = "EFI PART";
        if (!disk_.read(at, header) || !std::equal(mark.begin(), mark.end(), header.begin())) return false;
        const std::uint64_t entries = littleEndian<std::uint64_t>(&header[72]);
        const std::uint32_t count = littleEndian(&header[80]), size = littleEndian(&header[84]);
        // An entry has to reach to byte 128, since its label ends there. The limits keep the table
        // at 4 MiB or less, and entries * block from overflowing.
        if (count > mostPartitions || size < 128 || size > 4096 || entries > disk_.size / block) return false;
        std::vector<std::uint8_t> table(std::size_t{count} * size);
        if (!disk_.read(entries * block, table)) return false;
        if (must == Must::beWhole && !isWhole(header, table)) return false;
        for (std::uint32_t i = 0; i < count; ++i) {
            const std::uint8_t* const entry = &table[std::size_t{i} * size];
            const std::uint64_t start = littleEndian<std::uint64_t>(entry + 32),
                                last = littleEndian<std::uint64_t>(entry + 40);
            // An unused slot is skipped but still counted, so the later partitions keep their
            // numbers.
            if (std::all_of(entry, entry + 16, [](std::uint8_t byte) { return byte == 0; })) continue;
            // The last block belongs to the partition: from 2048 to 4095 are 2048 blocks. The
            // range check comes before the multiplication, so that can't overflow.
            if (last < start || last > disk_.size / block) continue;
            add(start * block, (last - start + 1) * block, i + 1, guidText(entry + 16),
                kindOf(guidText(entry)), labelText(entry + 56));
        }
        return true;
    }

    // The header comes as a copy, since its checksum was formed with its own field at zero. That
    // field has to be read before it is cleared, and a length of at least 92 makes the sum cover
    // the table's checksum at byte 88.
    static bool isWhole(Sector header, std::span<const std::uint8_t> table) {
        const std::uint32_t length = littleEndian(&header[12]), ownSum = littleEndian(&header[16]),
                            sumOfTable = littleEndian(&header[88]);
        std::fill_n(&header[16], 4, std::uint8_t{0});
        return length >= 92 && length <= header.size() &&
               ~clmCalcCRC32(std::span(header).first(length), ~0u) == ownSum &&
               ~clmCalcCRC32(table, ~0u) == sumOfTable;
    }

    void readMbr(const Sector& table) {
        const std::uint32_t signature = littleEndian(&table[440]);
        // Signature 1234ABCD and partition 1 give "1234abcd-01", the form of 11 letters that
        // identificationOf takes apart.
        const auto idOf = [&](unsigned number) { return formatNarrow("%08x-%02x", signature, number); };
        // The boot sector of a file system ends with the same mark.
        for (int i = 0; i < 4; ++i)
            if (table[446 + 16 * i] & 0x7F) return;
        std::uint64_t extended = 0;
        for (unsigned i = 0; i < 4; ++i) {
            const Entry entry(table, i);
            if (entry.isExtended())
                extended = entry.start;
            else if (entry.type)
                add(entry.start * sector, entry.count * sector, i + 1, idOf(i + 1),
                    kindOf(formatNarrow("%02x", unsigned{entry.type})));
        }
        // Each logical partition has a table of its own, which leads to the next, wherever that lies. One
        // that was deleted may have left its table, and no number.
        unsigned number = 5;
        // Tables that have been visited, by sector. A chain that leads back to one of them ends
        // here instead of running forever.
        std::set<std::uint64_t> seen;
        for (std::uint64_t at = extended; at && seen.size() < mostPartitions;) {
            Sector own{};
            if (!seen.insert(at).second || at >= disk_.size / sector || !disk_.read(at * sector, own) ||
                own[510] != 0x55 || own[511] != 0xAA)
                return;
            std::uint64_t next = 0;
            for (const Entry entry : {Entry(own, 0), Entry(own, 1)})
                if (entry.isExtended()) {
                    // Links count from the start of the extended partition, while the partition
                    // itself counts from its own table. With the extended one at 10000, a link of
                    // 5000 leads to 15000, and a start of 63 there means 15063.
                    if (next == 0) next = extended + entry.start;
                } else if (entry.type && entry.count) {
                    add((at + entry.start) * sector, entry.count * sector, number, idOf(number), {});
                    ++number;
                }
            at = next;
        }
    }

    struct Entry {
        Entry(const Sector& table, unsigned index)
            : type(table[446 + 16 * index + 4]),
              start(littleEndian(&table[446 + 16 * index + 8])),
              count(littleEndian(&table[446 + 16 * index + 12])) {}
        bool isExtended() const { return type == 0x05 || type == 0x0F || type == 0x85; }

        std::uint8_t type;
        std::uint64_t start, count;
    };

    const ReadableDisk& disk_;
    const std::size_t index_;
    std::vector<DiskVolume> volumes_;
};

// --- Volumes of LVM, out of the text that it keeps on each of its disks ---

constexpr std::uint64_t longestText = std::uint64_t{16} << 20;

// What all disks together may take here. Partitions that lie over each other show one text a thousand times.
struct Room {
    // Taken down by readText before it reads, whether or not that works; words goes down with each
    // token. Both are shared by the texts of one whole search.
    std::uint64_t text = std::uint64_t{64} << 20;
    std::size_t words = 1 << 23;
};

//     vg {
//         id = "..."
//         extent_size = 8192
//         stripes = ["pv0", 0]
//         pv0 { ... }
//     }
struct Section {
    std::map<std::string, std::vector<std::string>, std::less<>> values;  // a single one is a list of one
    std::vector<std::pair<std::string, Section>> sections;

    const Section* section(std::string_view name) const {
        const auto found = std::ranges::find(sections, name, &std::pair<std::string, Section>::first);
        return found == sections.end() ? nullptr : &found->second;
    }
    std::string text(std::string_view name) const {
        const auto found = values.find(name);
        return found == values.end() || found->second.empty() ? std::string() : found->second.front();
    }
    std::uint64_t number(std::string_view name) const { return leadingNumber<std::uint64_t>(text(name)); }
};

class TextReader {
public:
    TextReader(std::string_view text, Room& room) : text_(text), room_(room) {}

    // Calls itself for each nested section. A "}" ends a nested one and is an error at the top;
    // text that ends inside a section fails, so one cut off there isn't taken for whole.
    bool read(Section& section, int depth = 0) {
        constexpr int deepest = 8;
        if (depth > deepest) return false;
        for (std::string name; next(name);) {
            if (name == "}") return depth > 0;
            if (isMark(name)) return false;
            std::string token;
            if (!next(token)) return false;
            if (token == "{") {
                if (!read(section.sections.emplace_back(name, Section()).second, depth + 1)) return false;
            } else if (token != "=" || !readValue(section.values[name])) {
                return false;
            }
        }
        return depth == 0;
    }

private:
    static bool isMark(std::string_view token) {
        return token.find_first_of("{}=[],") == 0 && token.size() == 1;
    }

    bool readValue(std::vector<std::string>& values) {
        std::string token;
        if (!next(token)) return false;
        if (token != "[") {
            values = {token};
            return true;
        }
        while (next(token) && token != "]")
            if (token != ",") values.push_back(token);
        return token == "]";
    }

    // Takes one token, with quotes and escapes resolved. False means the end of the text, a zero
    // byte, an open quote or no words left.
    bool next(std::string& token) {
        if (room_.words == 0) return false;
        --room_.words;
        for (;; ++at_) {
            if (at_ < text_.size() && text_[at_] == '#') at_ = std::min(text_.find('\n', at_), text_.size());
            if (at_ >= text_.size() || text_[at_] == '\0') return false;
            if (std::string_view(" \t\r\n").find(text_[at_]) == std::string_view::npos) break;
        }
        token.clear();
        if (text_[at_] == '"') {
            for (++at_; at_ < text_.size() && text_[at_] != '"'; ++at_) {
                if (text_[at_] == '\\' && at_ + 1 < text_.size()) ++at_;
                token += text_[at_];
            }
            return at_++ < text_.size();
        }
        constexpr std::string_view marks = "{}=[],";
        if (marks.find(text_[at_]) != marks.npos) {
            token = text_[at_++];
            return true;
        }
        const std::size_t end = std::min(text_.find_first_of(" \t\r\n{}=[],#\"", at_), text_.size());
        token = text_.substr(at_, end - at_);
        at_ = end;
        return true;
    }

    std::string_view text_;
    Room& room_;
    std::size_t at_ = 0;
};

struct Member {
    std::string id;  // without hyphens, as on the disk
    std::size_t place = 0;
    std::string text;
    bool isUsed = false;  // some group's text should be there
    unsigned copy = 0;    // of several disks with one id, which LVM can't tell apart either
};

class MemberReader {
public:
    MemberReader(const ReadableDisk& disk, const VolumePart& part, Room& room)
        : disk_(disk), part_(part), room_(room) {}

    // The label may lie in any of the first four sectors, and the first that fits counts. No
    // member means that this is no disk of LVM that can be read; a member with empty text is one
    // whose text couldn't be had.
    std::optional<Member> read() {
        for (std::uint64_t at = 0; at < 4 * sector; at += sector) {
            Sector label{};
            if (!readAt(at, label)) return std::nullopt;
            const auto says = [&](std::size_t field, std::string_view text) {
                return std::equal(text.begin(), text.end(),
                                  label.begin() + static_cast<std::ptrdiff_t>(field));
            };
            if (says(0, "LABELONE") && says(24, "LVM2 001")) return readHeader(label);
        }
        return std::nullopt;
    }

private:
    // Offsets in LVM's headers are checked against the partition and not the disk, so a wrong one
    // can't reach into a neighbour.
    bool readAt(std::uint64_t at, std::span<std::uint8_t> room) const {
        return at <= part_.size && room.size() <= part_.size - at && disk_.read(part_.at + at, room);
    }

    std::optional<Member> readHeader(const Sector& label) {
        std::size_t at = littleEndian(&label[20]);
        if (at > sector - 40) return std::nullopt;
        Member member;
        member.id.assign(label.begin() + static_cast<std::ptrdiff_t>(at),
                         label.begin() + static_cast<std::ptrdiff_t>(at + 32));
        at += 40;
        // Where its data lies, and behind a zero where its texts do.
        for (int lists = 0; at + 16 <= sector && lists < 2; at += 16) {
            // A zero start closes a list. The areas in the second list are tried in turn, and the
            // first whose text can be read is enough.
            const std::uint64_t start = littleEndian<std::uint64_t>(&label[at]),
                                size = littleEndian<std::uint64_t>(&label[at + 8]);
            if (start == 0)
                ++lists;
            else if (lists == 1 && readText(start, size, member))
                break;
        }
        return member;
    }

    // The texts lie in a ring: the newest may go on behind the area's header.
    bool readText(std::uint64_t start, std::uint64_t size, Member& member) const {
        Sector header{};
        constexpr std::string_view mark = " LVM2 x[5A%r0N*>";
        // Assumed until the header says otherwise: a damaged area still marks the disk as used, so
        // that findLogicalVolumes reports it. An offset of zero below means that there is no text.
        member.isUsed = true;
        if (!readAt(start, header) || !std::equal(mark.begin(), mark.end(), header.begin() + 4)) return false;
        const std::uint64_t offset = littleEndian<std::uint64_t>(&header[40]),
                            length = littleEndian<std::uint64_t>(&header[48]);
        member.isUsed = offset != 0;
        if (offset < sector || offset >= size || length == 0 ||
            length > std::min(size - sector, longestText) || length > room_.text)
            return false;
        room_.text -= length;
        std::vector<std::uint8_t> bytes(length);
        // With an area of 1048576 bytes, an offset of 1048064 and a length of 1000, 512 bytes come
        // from the end and 488 from behind the header. Without a wrap the second read is empty.
        const std::uint64_t before = std::min(length, size - offset);
        const std::span room(bytes);
        if (!readAt(start + offset, room.first(before)) || !readAt(start + sector, room.subspan(before)))
            return false;
        member.text.assign(bytes.begin(), bytes.end());
        return true;
    }

    const ReadableDisk& disk_;
    const VolumePart& part_;
    Room& room_;
};

std::string withoutHyphens(std::string id) {
    std::erase(id, '-');
    return id;
}

// As the device mapper writes names: "vg--one-root" is "root" of "vg-one".
std::string mappedName(std::string_view group, std::string_view volume) {
    std::string name;
    const auto append = [&](std::string_view part) {
        for (const char c : part) {
            if (!std::isalnum(static_cast<unsigned char>(c)) && std::string_view("+_.-").find(c) == part.npos)
                continue;
            name += c;
            // Doubling keeps names apart: "a-b" with "c" gives "a--b-c", and "a" with "b-c" gives
            // "a-b--c".
            if (c == '-') name += c;
        }
    };
    append(group);
    name += '-';
    append(volume);
    return name;
}

// Built for the newest text of one group. The constructor matches the disks named there with
// members by id and copy; read then turns the extents into areas on real disks. It keeps
// references to the group and the places, which have to outlive it.
class GroupReader {
public:
    // Its members are marked as known.
    GroupReader(std::string_view name, const Section& group, unsigned copy,
                std::span<const DiskVolume> places, std::span<const Member> members,
                std::set<std::size_t>& known)
        : name_(name), group_(group), copy_(copy), places_(places) {
        const Section* const disks = group.section("physical_volumes");
        if (!disks) return;
        for (const auto& [disk, facts] : disks->sections)
            for (const Member& member : members)
                if (member.copy == copy && member.id == withoutHyphens(facts.text("id"))) {
                    disks_[disk] = {member.place, facts.number("pe_start")};
                    known.insert(member.place);
                }
    }

    void read(std::vector<DiskVolume>& found) const {
        const Section* const volumes = group_.section("logical_volumes");
        if (!volumes) return;
        for (const auto& [name, facts] : volumes->sections) {
            const auto status = facts.values.find("status");
            if (status == facts.values.end() ||
                std::ranges::find(status->second, "VISIBLE") == status->second.end())
                continue;
            if (isPool(facts)) continue;
            DiskVolume volume{mappedName(name_, name), identifierOf(facts), {}, {}};
            if (copy_ > 0) volume.name += copyMark + std::to_string(copy_ + 1);
            if (!readParts(facts, volume.parts)) {
                // readParts may have added areas before it met a gap, and half a volume must not
                // get out. The volume is still listed, so that it can be seen that it exists.
                volume.parts.clear();
                volume.kind = volumeKind::logical;
            }
            found.push_back(std::move(volume));
        }
    }

private:
    struct Disk {
        std::size_t place = 0;
        std::uint64_t start = 0;  // of its first extent, in sectors
    };

    // What other volumes are made of.
    static bool isPool(const Section& volume) {
        return std::ranges::any_of(volume.sections, [](const auto& segment) {
            return segment.second.text("type").ends_with("-pool");
        });
    }

    // As the device mapper has it: "LVM-", and those of the group and of the volume.
    std::string identifierOf(const Section& volume) const {
        // 64 letters are two ids of 32. If either is missing or odd, the volume gets no identifier
        // rather than a wrong one.
        const std::string id = withoutHyphens(group_.text("id")) + withoutHyphens(volume.text("id"));
        const bool isWhole =
            id.size() == 64 && std::ranges::all_of(id, [](unsigned char c) { return std::isalnum(c); });
        return isWhole ? "LVM-" + id : "";
    }

    // Takes segments with a single stripe alone; one segment of another make, or on an absent
    // disk, fails the whole volume.
    bool readParts(const Section& volume, std::vector<VolumePart>& parts) const {
        std::map<std::uint64_t, VolumePart> byStart;
        const std::uint64_t extent = group_.number("extent_size");
        constexpr std::uint64_t most = std::uint64_t{1} << 40;  // keeps the sums below from running over
        for (const auto& [name, segment] : volume.sections) {
            const auto stripes = segment.values.find("stripes");
            if (!name.starts_with("segment") || segment.number("stripe_count") != 1 ||
                stripes == segment.values.end() || stripes->second.size() != 2)
                return false;
            const auto disk = disks_.find(stripes->second[0]);
            const std::uint64_t first = leadingNumber<std::uint64_t>(stripes->second[1]),
                                count = segment.number("extent_count");
            if (disk == disks_.end() || extent > 1u << 23 || first > most / 1024 || count > most / 1024 ||
                disk->second.start > most)
                return false;
            const VolumePart& place = places_[disk->second.place].parts.front();
            // With pe_start 2048, extent_size 8192 and first 10, the area begins at (2048 + 81920)
            // * 512 = 42991616; 25 extents are 104857600 bytes.
            const std::uint64_t at = (disk->second.start + first * extent) * sector,
                                size = count * extent * sector;
            // A size of zero has to fail here also because extent may be zero, and the loop below
            // divides by it.
            if (size == 0 || at > place.size || size > place.size - at) return false;
            byStart[segment.number("start_extent")] = {place.disk, place.at + at, size};
        }
        // Segments, sorted by their start, have to join without a gap: after one of 25 extents at
        // 0, the next has to start at 25.
        std::uint64_t expected = 0;
        for (const auto& [start, part] : byStart) {
            if (start != expected) return false;
            expected += part.size / sector / extent;
            parts.push_back(part);
        }
        return !parts.empty();
    }

    std::string_view name_;
    const Section& group_;
    const unsigned copy_;
    std::span<const DiskVolume> places_;
    std::map<std::string, Disk, std::less<>> disks_;
};

// `places`: where disks of LVM may lie. Those that are, are noted in `isMember`, which gets as many entries.
std::vector<DiskVolume> findLogicalVolumes(std::span<const ReadableDisk> disks,
                                           std::span<const DiskVolume> places, std::vector<bool>& isMember) {
    isMember.assign(places.size(), false);
    std::vector<Member> members;
    Room room;
    for (std::size_t i = 0; i < places.size(); ++i) {
        const VolumePart& part = places[i].parts.front();
        std::optional<Member> member = MemberReader(disks[part.disk], part, room).read();
        if (!member) continue;
        // Set even when the text can't be read, so that findVolumes doesn't offer the raw
        // partition as a file system.
        isMember[i] = true;
        member->place = i;
        members.push_back(std::move(*member));
    }
    std::map<std::string, unsigned> copies;
    // Two disks with one id get copies 0 and 1. Groups are then built from disks of one copy
    // number, so a cloned set appears beside the first under a marked name.
    for (Member& member : members) member.copy = copies[member.id]++;
    // Each disk of a group has its text; the one that was written last counts.
    std::map<std::pair<unsigned, std::string>, std::pair<std::string, Section>> newest;  // by the group's id
    for (const Member& member : members) {
        Section all;
        if (!TextReader(member.text, room).read(all)) continue;
        for (auto& [name, group] : all.sections) {
            auto& known = newest[{member.copy, group.text("id")}];
            // The higher seqno wins, and of equal ones the first. The key holds the group's id, so
            // two groups of one name stay apart.
            if (known.first.empty() || group.number("seqno") > known.second.number("seqno"))
                known = {name, group};
        }
    }
    std::vector<DiskVolume> found;
    std::set<std::size_t> known;
    for (const auto& [id, group] : newest)
        GroupReader(group.first, group.second, id.first, places, members, known).read(found);
    // Used disks that no group claimed, such as those with a damaged text, are listed without
    // parts. A disk on which no text was noted is left out.
    for (const Member& member : members)
        if (member.isUsed && !known.contains(member.place))
            found.push_back(
                {places[member.place].name, places[member.place].partition, {}, volumeKind::logical});
    return found;
}

}  // namespace

std::vector<DiskVolume> findVolumes(std::span<const ReadableDisk> disks) {
    std::vector<DiskVolume> places, found;
    for (std::size_t i = 0; i < disks.size(); ++i)
        for (DiskVolume& volume : PartitionReader(disks[i], i).read()) places.push_back(std::move(volume));
    std::vector<bool> isMember;
    std::vector<DiskVolume> logical = findLogicalVolumes(disks, places, isMember);
    // Has to come after findLogicalVolumes, which reads names and parts out of places.
    for (std::size_t i = 0; i < places.size(); ++i)
        if (!isMember[i]) found.push_back(std::move(places[i]));
    std::ranges::move(logical, std::back_inserter(found));
    return found;
}

}  // namespace zar
