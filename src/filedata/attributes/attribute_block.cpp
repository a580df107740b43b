/*
 * Turns the Windows-dependent part of an attribute record into bytes and back. The layout stands
 * once, in fields(), which hands each member to a visitor: Writer builds a block, Reader takes one
 * apart and Dump prints it. transSrvAttribDep chooses by the first byte of the block between the
 * special forms, little-endian and big-endian reading, while transCliAttribDep writes ordinary
 * parts in the newest layout whatever they were read from. Whatever cannot be read ends in
 * undecodable, which empties the part and marks it.
 */
#include "filedata/attributes/attribute_block.h"

#include <algorithm>
#include <array>
#include <source_location>
#include <span>
#include <string_view>
#include <utility>

#include "base/messages/messages.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/codes.h"
#include "platform/time.h"

namespace zar {
namespace {

constexpr std::uint8_t currentVersion = 10;
// Lies above currentVersion and is no special form, so a block written from a marked part is
// refused again when it is read.
constexpr std::uint8_t undecoded = 255;
constexpr std::size_t shortFormSize = 28;

// Versions whose part is `special`.
constexpr bool isOpaque(std::uint8_t version) {
    return version == 100 || version == 101 || version == 200;  // a length and so many bytes
}
constexpr bool isShortForm(std::uint8_t version) {
    return version == 201 || version == 202;  // the bytes as they travel
}

// Everything behind the version, in its order. A flag is a member that is 0 or not.
template <class Visitor, class Part>
void fields(Visitor&& field, Part& dep, std::uint8_t version) {
    // The order of these calls is the layout, and the width of each number is that of its member.
    // A field put in between, or a member of another type, moves everything behind it: with the
    // version byte in front, version 10 must add up to depAttribSize, 169 bytes.
    field("securityCRC", dep.securityCRC);
    field("dwOwnerSidSize", dep.SDSizes.dwOwnerSidSize);
    field("dwGroupSidSize", dep.SDSizes.dwGroupSidSize);
    field("dwDaclSize", dep.SDSizes.dwDaclSize);
    field("dwSaclSize", dep.SDSizes.dwSaclSize);
    // Stands in the middle, so from version 8 on all that follows moves by 4 bytes: the last write
    // time begins at 45 instead of 41.
    if (version >= 8) field("dwSecDescSize", dep.dwSecDescSize);
    field("dwFileAttributes", dep.dwFileAttributes);
    field("ftCreationTime", dep.ftCreationTime);
    field("ftLastAccessTime", dep.ftLastAccessTime);
    field("ftLastWriteTime", dep.ftLastWriteTime);
    field("DOW_wr_time", dep.DOW_wr_time);
    field("DOW_wr_date", dep.DOW_wr_date);
    if (version >= 2) {
        field("changeMark", dep.changeMark);
        field("dwAfpResourceSize", dep.AltStreamSizes.dwAfpResourceSize);
        field("dwAfpAfpInfoSize", dep.AltStreamSizes.dwAfpAfpInfoSize);
        field("dwAfpInfoSize", dep.AltStreamSizes.dwAfpInfoSize);
        field("dwAfpIndIndexSize", dep.AltStreamSizes.dwAfpIndIndexSize);
        field("dwAfpDesktopSize", dep.AltStreamSizes.dwAfpDesktopSize);
        field.flag("bInUTF8", dep.bInUTF8);
        field.flag("bDblByteChars", dep.bDblByteChars);
    }
    if (version >= 3) {
        field("shareCRC", dep.shareCRC);
        field("dwMachNameLen", dep.ShrSizes.dwMachNameLen);
        field("dwShrNameLen", dep.ShrSizes.dwShrNameLen);
        field("dwShrBuffLen", dep.ShrSizes.dwShrBuffLen);
    }
    if (version >= 4) {
        field("sparseSDBSize", dep.sparseSDBSize);
        field.flag("bVolMountPoint", dep.bVolMountPoint);
        field("repasrseSDBSize", dep.repasrseSDBSize);
    }
    // These two came with version 6 but stand among the fields of version 4, which is why the
    // condition for 4 appears twice. Joining the two blocks would break the reading of versions 6
    // and later.
    if (version >= 6) {
        field("MSDfsSDBSize", dep.MSDfsSDBSize);
        field.flag("bMSDfsJunction", dep.bMSDfsJunction);
    }
    if (version >= 4) {
        field.flag("bNTBackupFormat", dep.bNTBackupFormat);
        field.flag("bContainsSecurity", dep.bContainsSecurity);
        field("totalBackupStreamSize", dep.totalBackupStreamSize);
        field("numberOfNamedStreams", dep.numberOfNamedStreams);
        field("totalNamedStreamSize", dep.totalNamedStreamSize);
    }
    if (version >= 6) {
        field("objFileType", dep.objFileType);
        field("objDrive", dep.objDrive);
    }
    // Every version has the name: in 0 and 1 it is the last field, at 53 to 66, and from 8 on it
    // begins at 135.
    field("cAlternateFileName", dep.cAlternateFileName);
    if (version >= 9) {
        field("vorrelChangeTime", dep.vorrelChangeTime);
        field("hardLinksHash", dep.hardLinksHash);
    }
    if (version >= 10) field("parvexReparceCRC", dep.parvexReparceCRC);
}

class Writer {
public:
    explicit Writer(std::span<std::uint8_t> room) : writer_(room) {}
    template <std::unsigned_integral T>
    void operator()(std::string_view, T value) {
        writer_.number(value);
    }
    void operator()(std::string_view, const std::array<char, 14>& text) {
        for (const char byte : text) writer_.u8(static_cast<std::uint8_t>(byte));
    }
    // A flag shrinks to one byte that is 0 or 1, so a member of 7 is written as 1 and comes back
    // as 1.
    void flag(std::string_view, std::uint32_t value) { writer_.u8(value != 0); }

private:
    ByteWriter writer_;
};

// Each object of a server's answer passes here: with the order known a number is one instruction.
template <ByteOrder order>
class Reader {
public:
    // `left_` is what has not been read yet. A field that does not fit leaves its member and
    // `left_` alone and clears `ok_`, which nothing sets again. So fields() can run to its end
    // without checks, and one look at ok() afterwards tells whether the block was long enough.
    explicit Reader(ByteView block) : left_(block) {}
    template <std::unsigned_integral T>
    void operator()(std::string_view, T& value) {
        if (sizeof value > left_.size()) {
            ok_ = false;
            return;
        }
        T read = 0;
        for (std::size_t i = 0; i < sizeof value; ++i) {
            // `i` counts from the lowest byte up. For a big-endian 01 02 03 04 the first round
            // takes the 04 at index 3, the last one shifts the 01 at index 0 by 24, which gives
            // 0x01020304.
            const std::size_t at = order == ByteOrder::big ? sizeof value - 1 - i : i;
            read = static_cast<T>(read | static_cast<T>(T{left_[at]} << (8 * i)));
        }
        value = read;
        left_ = left_.subspan(sizeof value);
    }
    void operator()(std::string_view, std::array<char, 14>& text) {
        if (text.size() > left_.size()) {
            ok_ = false;
            return;
        }
        std::copy_n(left_.begin(), text.size(), text.begin());
        // The block may fill all 14 bytes, while Dump prints the name as a text that ends with a
        // zero. The last byte is given up for it.
        text.back() = 0;
        left_ = left_.subspan(text.size());
    }
    void flag(std::string_view name, std::uint32_t& value) {
        std::uint8_t narrow = 0;
        // Little-endian blocks are those below version 7, whose flags have the full 4 bytes of the
        // member. Later ones have a single byte, which needs a narrow variable to read into; if it
        // is cut off, the flag becomes 0.
        if constexpr (order == ByteOrder::little) {
            (*this)(name, value);
        } else {
            (*this)(name, narrow);
            value = narrow;
        }
    }

    bool ok() const { return ok_; }

private:
    ByteView left_;
    bool ok_ = true;
};

template <ByteOrder order>
bool read(ByteView block, depAttrib_t& dep, std::uint8_t version) {
    Reader<order> reader(block);
    fields(reader, dep, version);
    return reader.ok();
}

class Dump {
public:
    template <std::unsigned_integral T>
    void operator()(std::string_view name, T value) {
        // Checksums and attribute bits are easier to compare in hexadecimal. The test goes by the
        // end of the name, so hardLinksHash is printed as a decimal number.
        const bool bits = name.ends_with("CRC") || name == "dwFileAttributes";
        traceLine(bits ? formatNarrow("   %-21s: %#8.8x\n", name, value)
                       : formatNarrow("   %-21s: %llu\n", name, std::uint64_t{value}));
    }
    void operator()(std::string_view name, const std::array<char, 14>& text) {
        traceLine(formatNarrow("   %-21s: %s\n", name, text.data()));
    }
    void flag(std::string_view name, std::uint32_t value) {
        traceLine(formatNarrow("   %-21s: %s\n", name, value ? "YES" : "NO"));
    }
};

Rc undecodable(depAttrib_t& dep, std::uint8_t version) {
    const std::source_location here = std::source_location::current();
    static_cast<void>(
        nlMsgTextLog(5250, "transSrvAttribDep",
                     formatNarrow("Unknown Windows depedendent attribute format '0x%X'", unsigned{version}),
                     rc::attributesUndecodable, here.file_name(), here.line()));
    // A block that was cut short may have filled some members already. They are thrown away, so
    // that nobody takes half a part for a whole one.
    dep = {};
    dep.attribVersion = undecoded;
    return rc::attributesUndecodable;
}

std::vector<std::uint8_t> specialBlock(const depAttrib_t& dep) {
    // Static, because `bytes` refers to it when the part has no special bytes at all.
    static const std::vector<std::uint8_t> nothing;
    const std::vector<std::uint8_t>& bytes = dep.special ? *dep.special : nothing;
    std::vector<std::uint8_t> block;
    if (isShortForm(dep.attribVersion)) {
        block.assign(bytes.begin(), bytes.end());
        // Cut or filled with zeros to exactly 28 bytes. The version then goes over the first of
        // them, as this form has no separate place for it.
        block.resize(shortFormSize);
        block[0] = dep.attribVersion;
        return block;
    }
    constexpr std::size_t head = 5;
    const std::size_t count = std::min(bytes.size(), depAttrib_t::specialLimit);
    // Version 200 never gets smaller than an ordinary block: 10 bytes need 5 + 10 = 15 and get
    // 169, 240 bytes need 245 and get them. The others are as long as their content.
    block.resize(dep.attribVersion == 200 ? std::max(depAttribSize, head + count) : head + count);
    ByteWriter writer(block);
    writer.u8(dep.attribVersion);
    // The count leaves out the padding of version 200, so the reader gets back just the bytes that
    // were put in.
    writer.u32(static_cast<std::uint32_t>(count));
    writer.put(ByteView(bytes).first(count));
    return block;
}

bool readSpecial(ByteView block, std::uint8_t version, depAttrib_t& dep) {
    ByteReader reader(block, version == 100 ? ByteOrder::little : ByteOrder::big);
    std::vector<std::uint8_t> bytes;
    if (isShortForm(version)) {
        // The version byte is part of these bytes, so nothing is skipped. Version 201 brings 24 of
        // them and the resize below adds four zeros; version 202 brings all 28.
        const ByteView given = reader.take(version == 201 ? shortFormSize - 4 : shortFormSize);
        bytes.assign(given.begin(), given.end());
        bytes.resize(shortFormSize);
    } else {
        reader.skip(1);
        const std::uint32_t count = reader.u32();
        // Checked before anything is taken, so the announced length cannot exceed what a part may
        // hold. A count within the limit but beyond the end of the block is caught by reader.ok().
        if (count > depAttrib_t::specialLimit) return false;
        const ByteView given = reader.take(count);
        bytes.assign(given.begin(), given.end());
    }
    dep.special = std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes));
    return reader.ok();
}

// NTDEPATTRCHECK: what was written must read back as what it was.
void checkBlock(const std::vector<std::uint8_t>& block) {
    attrib_t again;
    std::vector<std::uint8_t> second(block.size());
    // If reading fails, `second` stays all zeros and differs from the block by its version byte,
    // so this is reported as well.
    if (transSrvAttribDep(block, again).ok()) {
        second[0] = again.dep.attribVersion;
        // Writes through fields() and not through transCliAttribDep, which would call this check
        // again without end.
        fields(Writer(std::span(second).subspan(1)), std::as_const(again.dep), again.dep.attribVersion);
    }
    if (second == block) return;
    traceErrorMsg(TR_ERROR, "NTDEPATTRCHECK: Error occurred in construction of dependent attributes.\n");
    traceLine("dumping unpacked structure:\n");
    trDumpMemory(second);
    traceLine("dumping dep attr structure:\n");
    trDumpMemory(block);
}

}  // namespace

std::vector<std::uint8_t> transCliAttribDep(const depAttrib_t& dep) {
    ZAR_TRACE(TR_FIOATTRIBS, "transCliAttribDep: sending dep attrib version %d, size %d\n", dep.attribVersion,
              depAttribSize);
    if (isOpaque(dep.attribVersion) || isShortForm(dep.attribVersion)) return specialBlock(dep);
    std::vector<std::uint8_t> block(depAttribSize);
    block[0] = dep.attribVersion;
    // The newest layout even for a part that came from an older block: members which that block
    // lacked go out with their defaults.
    fields(Writer(std::span(block).subspan(1)), dep, currentVersion);
    if (testFlag(TEST_NTDEPATTRCHECK)) checkBlock(block);
    return block;
}

Rc transSrvAttribDep(ByteView block, attrib_t& attrib) {
    depAttrib_t& dep = attrib.dep;
    dep = {};
    // Set first and taken back at the very end for versions from 6 on. Special forms and every
    // failure therefore leave it set.
    attrib.flags |= attribFlag::legacyDependent;
    if (block.empty()) return undecodable(dep, undecoded);
    const std::uint8_t version = block[0];
    ZAR_TRACE(TR_FIOATTRIBS, "transSrvAttribDep: restoring dep attrib version %d\n", version);
    if (isOpaque(version) || isShortForm(version)) {
        if (!readSpecial(block, version, dep)) return undecodable(dep, version);
        // Comes after readSpecial, as the part was emptied above. Ordinary versions do not store
        // theirs: the part keeps its default and is written as the newest one.
        dep.attribVersion = version;
        return {};
    }
    // Version 5 has no layout here, though its neighbours 4 and 6 have.
    if (version > currentVersion || version == 5) return undecodable(dep, version);
    const ByteView rest = block.subspan(1);
    // Version 6 is still little-endian but no longer counts as legacy below; the two limits are
    // different on purpose and must not be merged.
    if (!(version < 7 ? read<ByteOrder::little> : read<ByteOrder::big>)(rest, dep, version))
        return undecodable(dep, version);
    if (version >= 6) attrib.flags &= ~attribFlag::legacyDependent;
    psDumpDepAttrib(dep);
    return {};
}

Rc psConvertLegacyDepAttrib(ByteView legacy, std::uint8_t os, std::uint8_t level, depAttrib_t& dep) {
    dep = {};
    // Where the three values stand in the old record. Date and time have 2 bytes each, the
    // attributes one, so a record of system 13 with 24, 26 and 36 needs at least 37 bytes.
    struct {
        std::size_t date, time, attributes;
    } at;
    if (os == 14)
        at = {4, 2, level >= 5 ? 1u : 0u};
    else if (os != 13)
        return rc::otherPlatform;
    else if (level < 5)
        at = {12, 14, 24};
    else if (!legacy.empty() && (legacy[0] == 1 || legacy[0] == 2))
        at = {24, 26, 36};
    else
        return {};  // it has none
    ByteReader reader(legacy, ByteOrder::little);
    reader.moveTo(at.date);
    const std::uint16_t date = reader.u16();
    reader.moveTo(at.time);
    const std::uint16_t time = reader.u16();
    reader.moveTo(at.attributes);
    const std::uint8_t attributes = reader.u8();
    // One check is enough for all three reads. An empty record fails here too, unless it is of
    // system 13 from level 5 on, which returned above with an empty part.
    if (!reader.ok()) return undecodable(dep, os);

    dep.DOW_wr_date = date;
    dep.DOW_wr_time = time;
    dep.dwFileAttributes = attributes;
    FILETIME local, utc;
    // The old record has local time, and a single date that serves for all three times. A date
    // that cannot be converted, such as day 0, leaves them at their defaults, while the DOS fields
    // keep the raw values.
    if (DosDateTimeToFileTime(date, time, &local) && LocalFileTimeToFileTime(&local, &utc))
        dep.ftCreationTime = dep.ftLastAccessTime = dep.ftLastWriteTime = steps(utc);
    return {};
}

void psDumpDepAttrib(const depAttrib_t& dep) {
    if (!testFlag(TEST_NTDEPATTRCHECK) || !trIsActive()) return;
    traceLine("Windows depenedent attributes \n");
    Dump dump;
    dump("attribVersion", dep.attribVersion);
    // Prints all fields of the newest layout, so those an older block lacked appear with their
    // defaults.
    fields(dump, dep, currentVersion);
}

}  // namespace zar
