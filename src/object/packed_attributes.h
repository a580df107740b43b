// Attribute records for lists of millions: each is kept as its difference from the first one,
// which takes some 40 bytes in place of 270.
//
//     AttributePacker packer;
//     const std::span<const std::uint8_t> packed = packer.pack(attrib);
//     attrib = packer.unpack(packed.data());
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <vector>

#include "object/attributes.h"

namespace zar {

class AttributePacker {
public:
    // Good until the next one.
    std::span<const std::uint8_t> pack(const attrib_t& attrib);
    // Of bytes that this packer made; others may follow them.
    attrib_t unpack(const std::uint8_t* packed) const;

private:
    // What bytes can't hold.
    struct Shared {
        std::shared_ptr<const MgmtClass> mgmtClass;
        std::shared_ptr<const std::vector<std::uint8_t>> special;
    };
    std::size_t placeOf(const attrib_t& attrib);

    attrib_t first_;
    bool hasFirst_ = false;
    std::vector<Shared> shared_;
    std::array<std::uint8_t, 8 + 64 * 9> packed_;
};

// What lists of very many keep of an object: its name, its attributes and some `Facts`, in one piece of
// memory.
template <class Facts>
class PackedObject : public Facts {
public:
    struct Delete {
        void operator()(PackedObject* object) const {
            object->~PackedObject();
            ::operator delete(object);
        }
    };
    using Ptr = std::unique_ptr<PackedObject, Delete>;

    // The packer has to stay.
    static Ptr make(std::u16string_view name, const attrib_t& attrib, AttributePacker& packer,
                    const Facts& facts) {
        const std::span<const std::uint8_t> packed = packer.pack(attrib);
        void* const memory =
            ::operator new(sizeof(PackedObject) + name.size() * sizeof(char16_t) + packed.size());
        Ptr object(new (memory) PackedObject(facts, packer, name.size()));
        const auto behind = std::ranges::copy(name, reinterpret_cast<char16_t*>(object.get() + 1)).out;
        std::ranges::copy(packed, reinterpret_cast<std::uint8_t*>(behind));
        return object;
    }

    std::u16string_view name() const { return {reinterpret_cast<const char16_t*>(this + 1), nameSize_}; }
    attrib_t attrib() const {
        const std::u16string_view text = name();
        return packer_->unpack(reinterpret_cast<const std::uint8_t*>(text.data() + text.size()));
    }

private:
    PackedObject(const Facts& facts, const AttributePacker& packer, std::size_t nameSize)
        : Facts(facts), packer_(&packer), nameSize_(static_cast<std::uint32_t>(nameSize)) {}
    ~PackedObject() = default;

    const AttributePacker* const packer_;
    const std::uint32_t nameSize_;
};

}  // namespace zar
