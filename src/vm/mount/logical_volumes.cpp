/*
 * Probes places on raw disks for LVM labels and works out from LVM's own text which byte ranges
 * make up its volumes, without the device mapper. A place with a label becomes a member; members
 * that share an identifier are then numbered, their texts are parsed into nested sections, and the
 * newest text of a group is kept. GroupReader matches that text with the members and adds the
 * volumes. Members whose group has not turned up are listed last, so this step must follow the
 * groups. One Room is drawn on by both reading and parsing, so its limits hold across the disks.
 */
#include "vm/mount/logical_volumes.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <map>
#include <optional>
#include <set>
#include <string_view>

#include "platform/little_endian.h"
#include "platform/text/digits.h"
#include "vm/mount/guest_places.h"

namespace zar {
namespace {

constexpr std::uint64_t sector = 512;
// The length of a text comes from the disk, so it is held against these 16 MiB before a buffer of
// that size is made.
constexpr std::uint64_t longestText = std::uint64_t{16} << 20;

// What all disks together may take here. Partitions that lie over each other show one text a thousand times.
struct Room {
    // Taken before a text is read and not given back when the read fails. It is enough for four
    // texts of the greatest length.
    std::uint64_t text = std::uint64_t{64} << 20;
    // Counts the calls of TextReader::next over the texts of all disks. Once it is used up, next
    // answers as at the end of a text: one that breaks off inside a section fails, one not yet
    // begun reads as empty.
    std::size_t words = 1 << 23;
};

// --- The text ---
//
//     vg {
//         id = "..."
//         extent_size = 8192
//         stripes = ["pv0", 0]
//         pv0 { ... }
//     }

struct Section {
    std::map<std::string, std::vector<std::string>, std::less<>> values;  // a single one is a list of one
    // In the order of the text, with repeated names kept; section() gives the first of them.
    std::vector<std::pair<std::string, Section>> sections;

    const Section* section(std::string_view name) const {
        const auto found = std::ranges::find(sections, name, &std::pair<std::string, Section>::first);
        return found == sections.end() ? nullptr : &found->second;
    }
    // A missing name and an empty list both give an empty text; of a longer list the first entry
    // counts.
    std::string text(std::string_view name) const {
        const auto found = values.find(name);
        return found == values.end() || found->second.empty() ? std::string() : found->second.front();
    }
    std::uint64_t number(std::string_view name) const { return leadingNumber<std::uint64_t>(text(name)); }
};

// Recursive descent over one text: read takes names and sections, readValue what follows "=", next
// the single words. The sections get copies of the words, so they don't depend on the text
// afterwards.
class TextReader {
public:
    TextReader(std::string_view text, Room& room) : text_(text), room_(room) {}

    // At depth 0 the text has to end without a "}", deeper down it has to end with one. The limit
    // bounds the recursion whatever the disk holds; the segments of a volume, the deepest that is
    // used here, stand at depth 4: group, "logical_volumes", volume, segment.
    bool read(Section& section, int depth = 0) {
        constexpr int deepest = 8;
        if (depth > deepest) return false;
        for (std::string name; next(name);) {
            if (name == "}") return depth > 0;
            if (isMark(name)) return false;
            std::string token;
            if (!next(token)) return false;
            if (token == "{") {
                // The new section is filled in place. The reference stays good during the
                // recursion, because that adds to the inner lists and not to this one.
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

    // For `["pv0", 0]` the values are "pv0" and "0": commas are passed over and numbers stay text
    // until somebody asks for them.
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

    // Skips blanks and comments, then takes a quoted text, a single mark or a bare word: `size=8 #
    // x` gives "size", "=" and "8". Quotes are not part of the token.
    bool next(std::string& token) {
        if (room_.words == 0) return false;
        --room_.words;
        for (;; ++at_) {
            // Stops on the newline, which then counts as a blank. In a last line without one, min
            // turns npos into the end of the text.
            if (at_ < text_.size() && text_[at_] == '#') at_ = std::min(text_.find('\n', at_), text_.size());
            if (at_ >= text_.size() || text_[at_] == '\0') return false;
            if (std::string_view(" \t\r\n").find(text_[at_]) == std::string_view::npos) break;
        }
        token.clear();
        if (text_[at_] == '"') {
            for (++at_; at_ < text_.size() && text_[at_] != '"'; ++at_) {
                // A backslash takes the next character as it is, so an escaped quote doesn't end
                // the text.
                if (text_[at_] == '\\' && at_ + 1 < text_.size()) ++at_;
                token += text_[at_];
            }
            // Steps over the closing quote; without one the token is refused.
            return at_++ < text_.size();
        }
        constexpr std::string_view marks = "{}=[],";
        if (marks.find(text_[at_]) != marks.npos) {
            token = text_[at_++];
            return true;
        }
        // The character at at_ is none of these by now, so the word has at least one character and
        // the reader moves on.
        const std::size_t end = std::min(text_.find_first_of(" \t\r\n{}=[],#\"", at_), text_.size());
        token = text_.substr(at_, end - at_);
        at_ = end;
        return true;
    }

    std::string_view text_;
    Room& room_;
    std::size_t at_ = 0;
};

// --- Disks of LVM ---

struct Member {
    std::string id;  // without hyphens, as on the disk
    // Index into `places`, set by findLogicalVolumes once the disk has been read.
    std::size_t place = 0;
    std::string text;
    bool isUsed = false;  // some group's text should be there
    // 0 for the first disk with this id, 1 for the next one.
    unsigned copy = 0;    // of several disks with one id, which LVM can't tell apart either
};

class MemberReader {
public:
    MemberReader(const ReadableDisk& disk, const VolumePart& part, Room& room)
        : disk_(disk), part_(part), room_(room) {}

    // The label may stand in any of the first four sectors. Nothing is returned when none has it,
    // or when a sector before it can't be read.
    std::optional<Member> read() {
        for (std::uint64_t at = 0; at < 4 * sector; at += sector) {
            std::array<std::uint8_t, sector> label{};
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
    // Compares with what is left behind `at` rather than adding up, since a sum of numbers from
    // the disk could wrap around and seem to fit.
    bool readAt(std::uint64_t at, std::span<std::uint8_t> room) const {
        return at <= part_.size && room.size() <= part_.size - at && disk_.read(part_.at + at, room);
    }

    std::optional<Member> readHeader(const std::array<std::uint8_t, sector>& label) {
        // The label tells where its header begins. The limit of 472 keeps the 32 characters of the
        // identifier and the eight bytes behind them inside the sector.
        std::size_t at = littleEndian(&label[20]);
        if (at > sector - 40) return std::nullopt;
        Member member;
        member.id.assign(label.begin() + static_cast<std::ptrdiff_t>(at),
                         label.begin() + static_cast<std::ptrdiff_t>(at + 32));
        at += 40;
        // Where its data lies, and behind a zero where its texts do.
        for (int lists = 0; at + 16 <= sector && lists < 2; at += 16) {
            // Pairs of start and size. With (1048576, 0), (0, 0), (4096, 1044480), (0, 0) the
            // first pair is data, the zero start moves on to the second list, and 4096 is tried as
            // an area of texts. The first area that yields a text ends the search.
            const std::uint64_t start = littleEndian<std::uint64_t>(&label[at]),
                                size = littleEndian<std::uint64_t>(&label[at + 8]);
            if (start == 0)
                ++lists;
            else if (lists == 1 && readText(start, size, member))
                break;
        }
        // Also without a text: the label alone makes it a disk of LVM.
        return member;
    }

    // The texts lie in a ring: the newest may go on behind the area's header.
    bool readText(std::uint64_t start, std::uint64_t size, Member& member) const {
        std::array<std::uint8_t, sector> header{};
        constexpr std::string_view mark = " LVM2 x[5A%r0N*>";
        // Set before anything is checked, so that a damaged area still counts as one that should
        // have a text. A good header with an offset of zero takes it back below.
        member.isUsed = true;
        if (!readAt(start, header) || !std::equal(mark.begin(), mark.end(), header.begin() + 4)) return false;
        const std::uint64_t offset = littleEndian<std::uint64_t>(&header[40]),
                            length = littleEndian<std::uint64_t>(&header[48]);
        member.isUsed = offset != 0;
        // The order matters: once the offset is at least a sector and below the size, `size -
        // sector` can't wrap around. The check against the room does the same for the subtraction
        // that follows.
        if (offset < sector || offset >= size || length == 0 ||
            length > std::min(size - sector, longestText) || length > room_.text)
            return false;
        room_.text -= length;
        std::vector<std::uint8_t> bytes(length);
        // In an area of 1048576 bytes, a text of 3000 at offset 1047552 has 1024 bytes up to the
        // end; the other 1976 go on at 512, behind the header. A text that doesn't wrap leaves the
        // second read with an empty span.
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

// Group texts write identifiers with hyphens, the label without; they are compared in the latter
// form.
std::string withoutHyphens(std::string id) {
    std::erase(id, '-');
    return id;
}

// As the device mapper writes names: "vg--one-root" is "root" of "vg-one".
std::string mappedName(std::string_view group, std::string_view volume) {
    std::string name;
    const auto append = [&](std::string_view part) {
        for (const char c : part) {
            // Other characters are dropped. The cast is needed because isalnum is undefined for
            // negative values of char.
            if (!std::isalnum(static_cast<unsigned char>(c)) && std::string_view("+_.-").find(c) == part.npos)
                continue;
            name += c;
            // Doubling keeps the border clear: "a-b" with "c" gives "a--b-c", but "a" with "b-c"
            // gives "a-b--c".
            if (c == '-') name += c;
        }
    };
    append(group);
    name += '-';
    append(volume);
    return name;
}

// The constructor finds out where the disks of one group lie, read() then builds its volumes from
// that. It refers to the group and the places without copying them, so both must outlive it.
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
                    // Stripes call a disk by its name in the text, such as "pv0", so that is the
                    // key. A disk that isn't here gets no entry, and readParts then refuses the
                    // volumes that lie on it. Comparing the copy keeps the disks of two cloned
                    // groups apart.
                    disks_[disk] = {member.place, facts.number("pe_start")};
                    known.insert(member.place);
                }
    }

    void read(std::vector<DiskVolume>& found) const {
        const Section* const volumes = group_.section("logical_volumes");
        if (!volumes) return;
        for (const auto& [name, facts] : volumes->sections) {
            const auto status = facts.values.find("status");
            // Volumes without this flag are internal to LVM and are left out.
            if (status == facts.values.end() ||
                std::ranges::find(status->second, "VISIBLE") == status->second.end())
                continue;
            if (isPool(facts)) continue;
            DiskVolume volume{mappedName(name_, name), identifierOf(facts), {}, {}};
            // Counts from one for people: copy 1 is the second and gets the number 2.
            if (copy_ > 0) volume.name += copyMark + std::to_string(copy_ + 1);
            // Some parts may have been added before a gap was found, so they are cleared. The
            // volume is still listed, but with a kind that says it can't be laid out here.
            if (!readParts(facts, volume.parts)) {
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
        // Two identifiers of 32 characters make 64. If either is missing or odd, there is none at
        // all rather than half of one.
        const std::string id = withoutHyphens(group_.text("id")) + withoutHyphens(volume.text("id"));
        const bool isWhole =
            id.size() == 64 && std::ranges::all_of(id, [](unsigned char c) { return std::isalnum(c); });
        return isWhole ? "LVM-" + id : "";
    }

    // Handles volumes whose segments lie on one disk each, and fails for the whole volume if a
    // single segment doesn't fit. Segments are sorted by their first extent, as the text may have
    // them in another order.
    bool readParts(const Section& volume, std::vector<VolumePart>& parts) const {
        std::map<std::uint64_t, VolumePart> byStart;
        const std::uint64_t extent = group_.number("extent_size");
        // With `first` and `count` up to 2^30, an extent up to 2^23 and 512 bytes to a sector, the
        // products stay at 2^62, and a start of up to 2^40 sectors adds too little to pass 2^64.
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
            // With pe_start 2048, extents of 8192 sectors and ["pv0", 10], the segment begins at
            // (2048 + 81920) * 512 = 42991616; five extents are 20971520 bytes.
            const std::uint64_t at = (disk->second.start + first * extent) * sector,
                                size = count * extent * sector;
            // A size of zero also covers an extent of zero, by which the loop below would
            // otherwise divide.
            if (size == 0 || at > place.size || size > place.size - at) return false;
            byStart[segment.number("start_extent")] = {place.disk, place.at + at, size};
        }
        std::uint64_t expected = 0;
        for (const auto& [start, part] : byStart) {
            // Segments must join without a gap: after one of 5 extents at 0 the next has to start
            // at 5.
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

}  // namespace

// Every place needs at least one part, whose `disk` is an index into `disks`.
std::vector<DiskVolume> findLogicalVolumes(std::span<const ReadableDisk> disks,
                                           std::span<const DiskVolume> places, std::vector<bool>& isMember) {
    isMember.assign(places.size(), false);
    std::vector<Member> members;
    Room room;
    for (std::size_t i = 0; i < places.size(); ++i) {
        const VolumePart& part = places[i].parts.front();
        std::optional<Member> member = MemberReader(disks[part.disk], part, room).read();
        if (!member) continue;
        isMember[i] = true;
        member->place = i;
        members.push_back(std::move(*member));
    }
    std::map<std::string, unsigned> copies;
    // Counted in the order of the places: the ids A, B, A get 0, 0, 1. This has to come before the
    // texts are compared, because the copy is part of their key.
    for (Member& member : members) member.copy = copies[member.id]++;
    // Each disk of a group has its text; the one that was written last counts.
    std::map<std::pair<unsigned, std::string>, std::pair<std::string, Section>> newest;  // by the group's id
    for (const Member& member : members) {
        Section all;
        // A text that can't be parsed is passed over; another disk of the group may still have a
        // good one.
        if (!TextReader(member.text, room).read(all)) continue;
        for (auto& [name, group] : all.sections) {
            auto& known = newest[{member.copy, group.text("id")}];
            // An empty name marks an entry just made. Among equal seqno the first text stays.
            if (known.first.empty() || group.number("seqno") > known.second.number("seqno"))
                known = {name, group};
        }
    }
    std::vector<DiskVolume> found;
    std::set<std::size_t> known;
    for (const auto& [id, group] : newest)
        GroupReader(group.first, group.second, id.first, places, members, known).read(found);
    // These get no parts, and go by the name and partition of their place, so that the disk
    // doesn't vanish from the list.
    for (const Member& member : members)
        if (member.isUsed && !known.contains(member.place))
            found.push_back(
                {places[member.place].name, places[member.place].partition, {}, volumeKind::logical});
    return found;
}

}  // namespace zar
