#include "object/packed_attributes.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(PackedAttributes, comeBackWhole) {
    AttributePacker packer;
    attrib_t attrib;
    attrib.dep.special = std::make_shared<std::vector<std::uint8_t>>(3, std::uint8_t{1});
    EXPECT_EQ(packer.unpack(packer.pack(attrib).data()).dep.special, attrib.dep.special);

    // Each byte by itself. Only the gaps between members may be lost.
    const auto lostOf = [&](const void* from, const void* to) {
        auto* const record = reinterpret_cast<std::uint8_t*>(&attrib);
        std::size_t lost = 0;
        for (auto* byte = record; byte != record + sizeof attrib; ++byte) {
            if (byte < from || byte >= to) continue;
            attrib = {};
            *byte ^= 1;
            const attrib_t back = packer.unpack(packer.pack(attrib).data());
            lost += reinterpret_cast<const std::uint8_t*>(&back)[byte - record] != *byte;
        }
        return lost;
    };
    EXPECT_EQ(lostOf(&attrib, &attrib.mgmtClass), 3u);
    EXPECT_EQ(lostOf(&attrib.mcNum, &attrib.dep), 1u);
    EXPECT_EQ(lostOf(&attrib.dep, &attrib.dep.special), 9u);
}

TEST(PackedAttributes, ofOneFolderAreSmall) {
    AttributePacker packer;
    attrib_t attrib;
    attrib.dep.securityCRC = 0x12345678;
    for (std::uint64_t i = 0; i < 1000; ++i) {
        attrib.fileSize = i * 1000;
        attrib.dep.ftCreationTime = attrib.dep.ftLastAccessTime = attrib.dep.ftLastWriteTime =
            0x1DB000000000000 + i * 0x123456789;
        const std::span<const std::uint8_t> packed = packer.pack(attrib);
        EXPECT_LE(packed.size(), 40u);
        EXPECT_EQ(packer.unpack(packed.data()).dep.ftLastWriteTime, attrib.dep.ftLastWriteTime);
    }
}

}  // namespace
}  // namespace zar
