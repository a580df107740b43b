/*
 * Checks the blocks of dependent attributes from both sides: byte positions of the newest layout,
 * reading of the older ones, special forms, and records of the two older systems. Most tests build
 * bytes by hand or write a part and read it again, then compare the members. One feeds random
 * bytes and asserts nothing, as it is enough that the calls come back.
 */
#include "filedata/attributes/attribute_block.h"

#include <gtest/gtest.h>

#include <random>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

class AttributeBlock : public testing::Test {
    TestMachine machine_;
    TestMessages messages_;
};

// Nearly every member has a value of its own, so two fields that changed places show up. Some need
// more than 32 bits, to catch a number that is cut.
depAttrib_t fullPart() {
    depAttrib_t dep;
    dep.securityCRC = 0x01020304;
    dep.SDSizes = {28, 29, 100, 0};
    dep.dwSecDescSize = 160;
    dep.dwFileAttributes = 0x20;
    dep.ftCreationTime = 0x1122334455667788;
    dep.ftLastAccessTime = 2;
    dep.ftLastWriteTime = 3;
    dep.DOW_wr_time = 0x1234;
    dep.DOW_wr_date = 0x5678;
    dep.changeMark = 1ull << 40;
    dep.AltStreamSizes = {5, 6, 7, 8, 9};
    // Not 1 on purpose: the block must have 1 there, and so must the part that is read back.
    dep.bInUTF8 = 7;
    dep.shareCRC = 10;
    dep.ShrSizes = {11, 12, 13};
    dep.sparseSDBSize = 14;
    dep.bVolMountPoint = 1;
    dep.repasrseSDBSize = 15;
    dep.MSDfsSDBSize = 16;
    dep.bContainsSecurity = 1;
    dep.totalBackupStreamSize = 17;
    dep.numberOfNamedStreams = 18;
    dep.totalNamedStreamSize = 1ull << 33;
    dep.objDrive = 'C';
    dep.cAlternateFileName = {'A', '~', '1'};
    dep.vorrelChangeTime = 19;
    dep.hardLinksHash = 20;
    dep.parvexReparceCRC = 21;
    return dep;
}

TEST_F(AttributeBlock, hasItsFieldsInTheirPlaces) {
    const std::vector<std::uint8_t> block = transCliAttribDep(fullPart());
    ASSERT_EQ(block.size(), depAttribSize);
    struct {
        std::size_t at;
        unsigned value, bytes;
    } const cases[] = {
        {0, 10, 1},      {1, 0x01020304, 4}, {21, 160, 4}, {29, 0x11223344, 4}, {33, 0x55667788, 4},
        {53, 0x1234, 2}, {61, 0, 4},         {81, 9, 4},   {85, 1, 1},          {99, 13, 4},
        {107, 1, 1},     {110, 16, 2},       {123, 18, 2}, {134, 'C', 1},       {135, 'A', 1},
        {164, 20, 1},    {168, 21, 1},
    };
    for (const auto& c : cases) {
        unsigned value = 0;
        for (unsigned i = 0; i < c.bytes; ++i) value = value << 8 | block[c.at + i];
        EXPECT_EQ(value, c.value) << c.at;
    }

    attrib_t back;
    ASSERT_EQ(transSrvAttribDep(block, back), rc::success);
    EXPECT_EQ(back.flags, 0u);
    EXPECT_EQ(back.dep.bInUTF8, 1u);
    // Compares blocks instead of parts, since the flag of 7 came back as 1 and the parts are no
    // longer equal.
    EXPECT_EQ(transCliAttribDep(back.dep), block);
}

TEST_F(AttributeBlock, isReadInEveryVersion) {
    // Where the size of the last field ends, and where fields of interest stand.
    struct {
        // The sizes follow from fields(): version 6 has 163 bytes, and version 7 has 145 because
        // its six flags shrink from 4 bytes to 1, which saves 18.
        std::uint8_t version;
        std::size_t size, lastWrite, shortName;
        bool legacy;
    } const cases[] = {
        {0, 67, 41, 53, true},    {1, 67, 41, 53, true},    {2, 103, 41, 89, true},
        {3, 119, 41, 105, true},  {4, 155, 41, 141, true},  {6, 163, 41, 149, false},
        {7, 145, 41, 131, false}, {8, 149, 45, 135, false}, {9, 165, 45, 135, false},
    };
    for (const auto& c : cases) {
        std::vector<std::uint8_t> block(c.size);
        block[0] = c.version;
        for (std::size_t i = 0; i < 8; ++i)
            block[c.lastWrite + (c.version < 7 ? 7 - i : i)] = static_cast<std::uint8_t>(i + 1);
        // Fills the name without a closing zero; the reader must put one in the last place, which
        // leaves 13 letters.
        std::fill_n(block.begin() + static_cast<std::ptrdiff_t>(c.shortName), 14, 'N');
        attrib_t attrib;
        EXPECT_EQ(transSrvAttribDep(block, attrib), rc::success) << int{c.version};
        EXPECT_EQ(attrib.dep.ftLastWriteTime, 0x0102030405060708u) << int{c.version};
        EXPECT_EQ(attrib.dep.cAlternateFileName.data(), std::string(13, 'N')) << int{c.version};
        EXPECT_EQ(attrib.flags, c.legacy ? attribFlag::legacyDependent : 0) << int{c.version};
        EXPECT_EQ(attrib.dep.attribVersion, 10);

        // One byte less cuts the last field of each version, so this also proves that the size in
        // the table is the smallest that can be read.
        block.pop_back();
        EXPECT_EQ(transSrvAttribDep(block, attrib), rc::attributesUndecodable) << int{c.version};
        EXPECT_TRUE(fioIsDepAttribUnusable(attrib));
    }
    for (const std::uint8_t unknown : {5, 11, 99, 255}) {
        // Longer than any layout, so the version alone can be the reason for the refusal.
        std::vector<std::uint8_t> block(300);
        block[0] = unknown;
        attrib_t attrib;
        EXPECT_EQ(transSrvAttribDep(block, attrib), rc::attributesUndecodable);
        EXPECT_TRUE(fioIsDepAttribUnusable(attrib));
    }
}

TEST_F(AttributeBlock, carriesSpecialParts) {
    struct {
        std::uint8_t version;
        std::size_t bytes, block;
    } const cases[] = {{101, 0, 5},     {101, 240, 245}, {200, 10, 169},
                       {200, 240, 245}, {201, 28, 28},   {202, 28, 28}};
    for (const auto& c : cases) {
        depAttrib_t dep;
        dep.attribVersion = c.version;
        std::vector<std::uint8_t> bytes(c.bytes, 0xAB);
        // Short forms carry their version as first byte, and 201 loses its last four bytes on
        // reading. The expected bytes are made to match, or the comparison below would fail.
        if (c.version > 200) bytes[0] = c.version;
        if (c.version == 201) std::fill_n(bytes.end() - 4, 4, std::uint8_t{0});
        dep.special = std::make_shared<const std::vector<std::uint8_t>>(bytes);
        const std::vector<std::uint8_t> block = transCliAttribDep(dep);
        EXPECT_EQ(block.size(), c.block);
        attrib_t back;
        EXPECT_EQ(transSrvAttribDep(block, back), rc::success) << int{c.version};
        EXPECT_EQ(back.dep.attribVersion, c.version);
        EXPECT_EQ(*back.dep.special, bytes) << int{c.version};
    }
    attrib_t attrib;
    // Announces 241 bytes and brings none.
    EXPECT_EQ(transSrvAttribDep(std::vector<std::uint8_t>{101, 0, 0, 0, 241}, attrib),
              rc::attributesUndecodable);
}

TEST_F(AttributeBlock, withstandsAnyBytes) {
    // A fixed seed, so a failure comes again in the next run.
    std::mt19937 random(1);
    // With this flag each ordinary block that is written is also read back and compared.
    setTestFlag(TEST_NTDEPATTRCHECK);
    for (int i = 0; i < 100'000; ++i) {
        std::vector<std::uint8_t> bytes(random() % 260);
        for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
        // Every other round gets a version that can be read; random first bytes would mostly be
        // refused at once.
        if (!bytes.empty() && i % 2)
            bytes[0] = std::array<std::uint8_t, 6>{0, 4, 10, 100, 101, 200}[random() % 6];
        attrib_t attrib;
        if (transSrvAttribDep(bytes, attrib).ok()) transCliAttribDep(attrib.dep);
        depAttrib_t legacy;
        static_cast<void>(
            psConvertLegacyDepAttrib(bytes, i % 2 ? 13 : 14, static_cast<std::uint8_t>(i % 8), legacy));
    }
    setTestFlag(TEST_NTDEPATTRCHECK, false);
}

TEST_F(AttributeBlock, convertsOlderSystems) {
    // Just long enough: the attributes are the last byte, at 36.
    std::vector<std::uint8_t> legacy(37);
    legacy[0] = 1;
    const auto put = [&](std::size_t at, unsigned value) {
        legacy[at] = static_cast<std::uint8_t>(value);
        legacy[at + 1] = static_cast<std::uint8_t>(value >> 8);
    };
    // The upper 7 bits are 29 years after 1980, then come month 1 and day 1. In the time below the
    // upper 5 bits are the hour, 12.
    put(24, 0x3A21);  // 1 January 2009
    put(26, 0x6000);  // 12:00
    legacy[36] = 0x21;
    depAttrib_t dep;
    ASSERT_EQ(psConvertLegacyDepAttrib(legacy, 13, 5, dep), rc::success);
    EXPECT_EQ(dep.dwFileAttributes, 0x21u);
    EXPECT_EQ(dep.DOW_wr_date, 0x3A21);
    attrib_t attrib;
    attrib.dep = dep;
    EXPECT_EQ(fioGetAttribDate(attrib, AttribTime::lastWrite, true), dsDate(2009, 1, 1, 12));
    EXPECT_EQ(psConvertLegacyDepAttrib(legacy, 22, 5, dep), rc::otherPlatform);
    // Thirty bytes still hold date and time, but not the attributes at 36.
    EXPECT_EQ(psConvertLegacyDepAttrib(ByteView(legacy).first(30), 13, 5, dep), rc::attributesUndecodable);
}

}  // namespace
}  // namespace zar
