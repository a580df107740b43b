#include "object/packed_attributes.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace zar {
namespace {

// Calls `field` with each member that is a number, always in the same order.
template <class Attrib, class Field>
void forEachField(Attrib& attrib, Field field) {
    const auto all = [&](auto&... members) { (field(members), ...); };
    all(attrib.os, attrib.fs, attrib.client, attrib.type, attrib.fileSize, attrib.mcNum, attrib.cgNum,
        attrib.flags, attrib.encrAlg, attrib.flags2, attrib.build, attrib.mod, attrib.attrOnly);

    auto& dep = attrib.dep;
    all(dep.attribVersion, dep.securityCRC, dep.legacySecurityCRC, dep.SDSizes.dwOwnerSidSize,
        dep.SDSizes.dwGroupSidSize, dep.SDSizes.dwDaclSize, dep.SDSizes.dwSaclSize, dep.dwSecDescSize,
        dep.dwFileAttributes, dep.DOW_wr_time, dep.DOW_wr_date, dep.ftCreationTime, dep.ftLastAccessTime,
        dep.ftLastWriteTime, dep.bInUTF8, dep.bDblByteChars, dep.shareCRC, dep.ShrSizes.dwMachNameLen,
        dep.ShrSizes.dwShrNameLen, dep.ShrSizes.dwShrBuffLen, dep.sparseSDBSize, dep.bVolMountPoint,
        dep.repasrseSDBSize, dep.MSDfsSDBSize, dep.numberOfNamedStreams, dep.bMSDfsJunction,
        dep.bNTBackupFormat, dep.bContainsSecurity, dep.parvexReparceCRC, dep.totalBackupStreamSize,
        dep.totalNamedStreamSize, dep.objFileType, dep.objDrive, dep.vorrelChangeTime, dep.hardLinksHash);
    auto& streams = dep.AltStreamSizes;
    all(dep.changeMark, streams.dwAfpResourceSize, streams.dwAfpAfpInfoSize, streams.dwAfpInfoSize,
        streams.dwAfpIndIndexSize, streams.dwAfpDesktopSize);

    // The short name as two numbers.
    std::uint64_t name[2] = {};
    static_assert(sizeof dep.cAlternateFileName <= sizeof name);
    std::memcpy(name, dep.cAlternateFileName.data(), sizeof dep.cAlternateFileName);
    all(name[0], name[1]);
    if constexpr (!std::is_const_v<Attrib>)
        std::memcpy(dep.cAlternateFileName.data(), name, sizeof dep.cAlternateFileName);

    // Whoever adds a member adds it above, too.
    static_assert(sizeof(attrib_t) == 272 && sizeof(depAttrib_t) == 216);
}

constexpr std::size_t sharedField = 63;  // behind all others

}  // namespace

std::size_t AttributePacker::placeOf(const Shared& wanted) {
    // Management classes are few; special blocks belong to one object.
    const auto found = wanted.special ? shared_.end() : std::ranges::find(shared_, wanted);
    const auto place = static_cast<std::size_t>(found - shared_.begin());
    if (found == shared_.end()) shared_.push_back(wanted);
    return place;
}

// A bit for each field that differs from the first record's, then these fields, seven bits in a
// byte.
const std::vector<std::uint8_t>& AttributePacker::pack(const attrib_t& attrib) {
    Values values{};
    std::size_t count = 0;
    forEachField(attrib, [&](auto member) { values[count++] = static_cast<std::uint64_t>(member); });
    values[sharedField] = placeOf({attrib.mgmtClass, attrib.dep.special});
    if (!hasFirst_) first_ = values;
    hasFirst_ = true;

    std::uint64_t differing = 0;
    packed_.resize(sizeof differing);
    for (std::size_t i = 0; i < values.size(); ++i) {
        std::uint64_t difference = values[i] ^ first_[i];
        if (difference == 0) continue;
        differing |= std::uint64_t{1} << i;
        for (; difference >= 0x80; difference >>= 7)
            packed_.push_back(static_cast<std::uint8_t>(difference | 0x80));
        packed_.push_back(static_cast<std::uint8_t>(difference));
    }
    std::memcpy(packed_.data(), &differing, sizeof differing);
    return packed_;
}

attrib_t AttributePacker::unpack(const std::uint8_t* packed) const {
    std::uint64_t differing;
    std::memcpy(&differing, packed, sizeof differing);
    packed += sizeof differing;
    Values values = first_;
    for (; differing != 0; differing &= differing - 1) {
        std::uint64_t difference = 0;
        unsigned shift = 0;
        for (; *packed & 0x80; shift += 7) difference |= std::uint64_t{*packed++ & 0x7Fu} << shift;
        difference |= std::uint64_t{*packed++} << shift;
        values[static_cast<std::size_t>(std::countr_zero(differing))] ^= difference;
    }

    attrib_t attrib;
    std::size_t count = 0;
    forEachField(
        attrib, [&](auto& member) { member = static_cast<std::decay_t<decltype(member)>>(values[count++]); });
    const Shared& shared = shared_[static_cast<std::size_t>(values[sharedField])];
    attrib.mgmtClass = shared.mgmtClass;
    attrib.dep.special = shared.special;
    return attrib;
}

}  // namespace zar
