// Attribute records for lists of millions: each is kept as its difference from the first one,
// which takes some 40 bytes in place of 270.
//
//     AttributePacker packer;
//     std::vector<std::uint8_t> packed;
//     packer.pack(attrib, packed);
//     attrib = packer.unpack(packed.data());  // or from a copy of these bytes
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "object/attributes.h"

namespace zar {

class AttributePacker {
public:
    // Replaces `packed`, which keeps its memory.
    void pack(const attrib_t& attrib, std::vector<std::uint8_t>& packed);
    // Of bytes that this packer made; others may follow them.
    attrib_t unpack(const std::uint8_t* packed) const;

private:
    using Values = std::array<std::uint64_t, 64>;

    // What bytes can't hold.
    struct Shared {
        std::shared_ptr<const MgmtClass> mgmtClass;
        std::shared_ptr<const std::vector<std::uint8_t>> special;
        bool operator==(const Shared&) const = default;
    };
    std::size_t placeOf(const Shared& wanted);

    Values first_{};
    bool hasFirst_ = false;
    std::vector<Shared> shared_;
};

}  // namespace zar
