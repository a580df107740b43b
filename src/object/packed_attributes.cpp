#include "object/packed_attributes.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>

namespace zar {
namespace {

static_assert(std::endian::native == std::endian::little);

// Calls `field` with each number of `attrib`, and the same one of `first`, always in the same order. Of
// groups that `field` skips it sees none.
template <class Attrib, class Field>
void forEachField(Attrib& attrib, const attrib_t& first, Field& field) {
    using Own = attrib_t;
    using Dep = depAttrib_t;
    using Security = decltype(Dep::SDSizes);
    using Share = decltype(Dep::ShrSizes);
    using Streams = decltype(Dep::AltStreamSizes);
    const auto all = [&field](auto& of, const auto& firstOf, auto... members) {
        if (!field.skips(sizeof...(members))) (field(of.*members, firstOf.*members), ...);
    };
    auto& dep = attrib.dep;
    const auto& firstDep = first.dep;
    // What differs from file to file.
    all(attrib, first, &Own::fileSize);
    all(dep, firstDep, &Dep::securityCRC, &Dep::dwFileAttributes, &Dep::DOW_wr_time, &Dep::DOW_wr_date,
        &Dep::ftCreationTime, &Dep::ftLastAccessTime, &Dep::ftLastWriteTime, &Dep::changeMark,
        &Dep::totalBackupStreamSize, &Dep::vorrelChangeTime, &Dep::hardLinksHash);

    all(attrib, first, &Own::os, &Own::fs, &Own::client, &Own::type, &Own::mcNum, &Own::cgNum, &Own::flags,
        &Own::encrAlg, &Own::flags2, &Own::build, &Own::mod, &Own::attrOnly);
    all(dep, firstDep, &Dep::attribVersion, &Dep::legacySecurityCRC, &Dep::dwSecDescSize, &Dep::bInUTF8,
        &Dep::bDblByteChars, &Dep::shareCRC, &Dep::sparseSDBSize, &Dep::bVolMountPoint, &Dep::repasrseSDBSize,
        &Dep::MSDfsSDBSize, &Dep::numberOfNamedStreams, &Dep::bMSDfsJunction, &Dep::bNTBackupFormat,
        &Dep::bContainsSecurity, &Dep::parvexReparceCRC, &Dep::totalNamedStreamSize, &Dep::objFileType,
        &Dep::objDrive);
    all(dep.SDSizes, firstDep.SDSizes, &Security::dwOwnerSidSize, &Security::dwGroupSidSize,
        &Security::dwDaclSize, &Security::dwSaclSize);
    all(dep.ShrSizes, firstDep.ShrSizes, &Share::dwMachNameLen, &Share::dwShrNameLen, &Share::dwShrBuffLen);
    all(dep.AltStreamSizes, firstDep.AltStreamSizes, &Streams::dwAfpResourceSize, &Streams::dwAfpAfpInfoSize,
        &Streams::dwAfpInfoSize, &Streams::dwAfpIndIndexSize, &Streams::dwAfpDesktopSize);

    // The short name as two numbers.
    if (field.skips(2)) return;
    std::uint64_t name[2] = {}, firstName[2] = {};
    static_assert(sizeof dep.cAlternateFileName <= sizeof name);
    std::memcpy(name, dep.cAlternateFileName.data(), sizeof dep.cAlternateFileName);
    std::memcpy(firstName, first.dep.cAlternateFileName.data(), sizeof dep.cAlternateFileName);
    field(name[0], firstName[0]);
    field(name[1], firstName[1]);
    if constexpr (!std::is_const_v<Attrib>)
        std::memcpy(dep.cAlternateFileName.data(), name, sizeof dep.cAlternateFileName);

    // Whoever adds a member adds it above, too.
    static_assert(sizeof(attrib_t) == 272 && sizeof(depAttrib_t) == 216);
}

// --- Numbers of one to nine bytes ---
// The lowest bit that is set in the first byte tells how many there are; none is: eight more.

std::uint8_t* put(std::uint64_t number, std::uint8_t* to) {
    const auto size = static_cast<unsigned>(std::bit_width(number) + 6) / 7;
    if (size > 8) {
        *to = 0;
        std::memcpy(to + 1, &number, sizeof number);
        return to + 9;
    }
    number = number << size | std::uint64_t{1} << (size - 1);
    std::memcpy(to, &number, sizeof number);
    return to + size;
}

// Reads what lies in front, too, and nothing behind.
std::uint64_t take(const std::uint8_t*& from) {
    const auto size = static_cast<unsigned>(std::countr_zero(*from)) + 1;
    from += size;
    std::uint64_t number;
    std::memcpy(&number, from - sizeof number, sizeof number);
    return size > 8 ? number : number >> (64 - 8 * size) >> size;
}

// A bit for each number that differs from the first record's, then these differences.
struct Packing {
    std::uint8_t* end;
    std::uint64_t differing = 0, bit = 1;

    static bool skips(std::size_t) { return false; }
    void note(std::uint64_t difference) {
        if (difference != 0) {
            differing |= bit;
            end = put(difference, end);
        }
        bit <<= 1;
    }
    template <class Number>
    void operator()(Number number, Number first) {
        note(static_cast<std::uint64_t>(number) ^ static_cast<std::uint64_t>(first));
    }
};

struct Unpacking {
    const std::uint8_t* from;
    std::uint64_t differing;

    bool skips(std::size_t count) {
        if (differing & ((std::uint64_t{1} << count) - 1)) return false;
        differing >>= count;
        return true;
    }
    std::uint64_t next() {
        const std::uint64_t difference = differing & 1 ? take(from) : 0;
        differing >>= 1;
        return difference;
    }
    template <class Number>
    void operator()(Number& number, Number first) {
        if (const std::uint64_t difference = next(); difference != 0)
            number = static_cast<Number>(static_cast<std::uint64_t>(first) ^ difference);
    }
};

}  // namespace

std::size_t AttributePacker::placeOf(const attrib_t& attrib) {
    // Management classes are few; special blocks belong to one object.
    const auto found = std::ranges::find_if(shared_, [&](const Shared& known) {
        return known.mgmtClass == attrib.mgmtClass && !known.special && !attrib.dep.special;
    });
    const auto place = static_cast<std::size_t>(found - shared_.begin());
    if (found == shared_.end()) shared_.push_back({attrib.mgmtClass, attrib.dep.special});
    return place;
}

std::span<const std::uint8_t> AttributePacker::pack(const attrib_t& attrib) {
    if (!hasFirst_) {
        first_ = attrib;
        first_.mgmtClass = {};
        first_.dep.special = {};
        hasFirst_ = true;
    }
    Packing packing{packed_.data() + sizeof packing.differing};
    forEachField(attrib, first_, packing);
    packing.note(placeOf(attrib));
    std::memcpy(packed_.data(), &packing.differing, sizeof packing.differing);
    return {packed_.data(), packing.end};
}

attrib_t AttributePacker::unpack(const std::uint8_t* packed) const {
    std::uint64_t differing;
    std::memcpy(&differing, packed, sizeof differing);
    Unpacking unpacking{packed + sizeof differing, differing};
    attrib_t attrib = first_;
    forEachField(attrib, first_, unpacking);
    const Shared& shared = shared_[static_cast<std::size_t>(unpacking.next())];
    attrib.mgmtClass = shared.mgmtClass;
    attrib.dep.special = shared.special;
    return attrib;
}

}  // namespace zar
