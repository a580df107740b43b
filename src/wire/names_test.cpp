/*
 * Checks how names, object attributes and the storage agent's options look as bytes and how they
 * are read back. The name tests run tables of cases through small helpers that build the rules and
 * return the bytes sent. Limits are tried on both sides, at the last length that passes and the
 * first that fails. One test switches a global test flag and must put it back.
 */
#include "wire/names.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "platform/text/unicode.h"
#include "wire/lan_free_options.h"
#include "wire/object_info.h"

namespace zar {
namespace {

// The administrator flag stays false, so VF_DEVCLASS is tested as ASCII only.
TextRules rules(std::uint8_t charSet, Unicode unicode = Unicode::no, bool proxy = false) {
    return {.serverCharSet = charSet, .proxy = proxy, .unicode = unicode};
}

// Returns just the bytes that length covers; what lies behind them in room is undefined. Names
// must fit into 200 bytes, marker included.
std::string sent(FieldKind kind, WildcardMode mode, std::u16string_view name, const TextRules& rules) {
    std::uint8_t room[200];
    std::size_t length = 0;
    EXPECT_EQ(cuNameToNet(kind, mode, name, room, length, rules), rc::success);
    return std::string(room, room + length);
}

ByteView asBytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The length is given because the array has no zero at its end.
const std::string marker(reinterpret_cast<const char*>(unicodeMarker), sizeof(unicodeMarker));

}  // namespace

TEST(Names, travelAsTheServerExpectsThem) {
    const TextRules ascii = rules(CS_ASCII), ebcdic = rules(CS_EBCDIC), utf8 = rules(CS_ASCII, Unicode::yes);
    struct {
        FieldKind kind;
        WildcardMode mode;
        const char16_t* name;
        TextRules rules;
        std::string wire;
    } const cases[] = {
        {VF_HL, NOENCODE, u"", utf8, ""},
        {VF_HL, NOENCODE, u"\\d*?", ascii, "\\d*?"},
        {VF_HL, DOENCODE, u"\\d*?", ascii, "\\d\x18\x19"},
        {VF_HL, SELECTENCODE, u"\\d*\\*", ascii, "\\d*\\\x18"},
        {VF_HL, SELECTENCODE, u"*", ascii, "\x18"},
        {VF_HL, SELECTENCODE, u"\\d?\\*\\", ascii, "\\d?\\\x18\\"},
        {VF_HL, SELECTENCODE, u"\\d*", ascii, "\\d*"},
        {VF_LL, NOENCODE, u"\u00E4", utf8, "\xC3\xA4" + marker},
        {VF_LL, NOENCODE, u"\xDCFF", utf8, "\xFF" + marker},  // a byte that is no UTF-8
        {VF_LL, NOENCODE, u"\u00E4", ascii, "\xC3\xA4"},
        {VF_OWNER, NOENCODE, u"me", utf8, "me"},  // never marked
        {VF_OWNER, DOENCODE, u"A*", ebcdic, "\xC1\x18"},
        {VF_HL, DOENCODE, u"A*", ebcdic, "A\x18"},  // paths are never EBCDIC
        {VF_DEVCLASS, NOENCODE, u"A", ebcdic, "A"},
        {VF_OWNER, DOENCODE, u"me", rules(CS_ASCII, Unicode::no, true), "\x18"},
    };
    for (const auto& c : cases) EXPECT_EQ(sent(c.kind, c.mode, c.name, c.rules), c.wire) << toUtf8(c.name);
}

TEST(Names, thatAreTooLongAreNotSent) {
    std::vector<std::uint8_t> room(20000);
    // Starts at 1 so that the check for 0 proves that a failure resets it.
    std::size_t length = 1;
    const std::u16string name(6002, u'n');
    const TextRules utf8 = rules(CS_ASCII, Unicode::yes);
    EXPECT_EQ(cuNameToNet(VF_HL, NOENCODE, name, room, length, utf8), rc::nameTooLong);
    EXPECT_EQ(length, 0u);
    // One letter less makes 6001 bytes, the most a marked field may hold; with the 8 of the marker
    // that is 6009.
    EXPECT_EQ(cuNameToNet(VF_HL, NOENCODE, std::u16string_view(name).substr(1), room, length, utf8),
              rc::success);
    EXPECT_EQ(length, 6009u);
    // As plain text 6002 bytes are allowed, so here it is the room of 100 that fails, with another
    // code.
    EXPECT_EQ(cuNameToNet(VF_HL, NOENCODE, name, std::span(room).first(100), length, rules(CS_ASCII)),
              rc::invalidParameter);
}

TEST(Names, areReadInTheFormTheyCameIn) {
    const TextRules plain = rules(CS_ASCII), utf8 = rules(CS_ASCII, Unicode::yes),
                    server = rules(CS_ASCII, Unicode::byMarker);
    struct {
        FieldKind kind;
        std::string wire;
        TextRules rules;
        const char16_t* name;
    } const cases[] = {
        {VF_HL, "", utf8, u""},
        {VF_HL, marker, utf8, u""},
        {VF_HL, "\xC3\xA4" + marker, utf8, u"\u00E4"},
        {VF_HL, "short", utf8, u"short"},
        {VF_HL, "longer than it", utf8, u"longer than it"},  // eight bytes that are no marker stay
        {VF_HL, "a" + marker, server, u"a"},
        {VF_HL, "a\x18", server, u"a\x18"},
        {VF_OWNER, "\xC1\x18", rules(CS_EBCDIC), u"A\x18"},
        {VF_HL, "A", rules(CS_EBCDIC), u"A"},
        {VF_NODE, "N", plain, u"N"},
    };
    // Each case starts with an empty name, because cuExtractVchar appends. The codes 0x18 come
    // back unchanged, since reading does not decode wildcards.
    for (const auto& c : cases) {
        std::u16string name;
        EXPECT_EQ(cuExtractVchar(c.kind, asBytes(c.wire), name, c.rules), rc::success);
        EXPECT_EQ(name, c.name);
    }
    std::u16string name;
    EXPECT_EQ(cuExtractVchar(VF_NODE, asBytes("12345"), name, plain, 5), rc::success);
    // The name already holds five characters, and the limit looks only at the six being added.
    // They are taken off again, so the first five remain.
    EXPECT_EQ(cuExtractVchar(VF_NODE, asBytes("123456"), name, plain, 5), rc::outOfSequence);
    EXPECT_EQ(name, u"12345");
}

TEST(Names, upperCaseFollowsTheServersRule) {
    std::u16string name =
        u"a\u03C2\u03C3\u00DF\u0131";  // dotless i: its capital leads back to another letter
    // Both small sigmas become 0x3A3, while sharp s and dotless i stay, as no capital leads back
    // to them.
    cuUpperNameW(name);
    EXPECT_EQ(name, u"A\u03A3\u03A3\u00DF\u0131");

    std::u16string kept = u"a";
    cuUpperNameForServer(kept, 0, false);  // CASESENSITIVE is on from the start
    EXPECT_EQ(kept, u"a");
    // With the flag off, the application type and the case-sensitive file space must each keep the
    // name by itself; only the third call has neither.
    setTestFlag(TEST_CASESENSITIVE, false);
    cuUpperNameForServer(kept, applTypeApi, false);
    cuUpperNameForServer(kept, 0, true);
    EXPECT_EQ(kept, u"a");
    cuUpperNameForServer(kept, 0, false);
    EXPECT_EQ(kept, u"A");
    // The flag is shared by the whole process, so later tests would otherwise run with it off.
    setTestFlag(TEST_CASESENSITIVE);
}

// The empty path is the object at the root: it travels as "\" and must come back empty, not as a
// delimiter.
TEST(Names, delimiterMovesAndComesBack) {
    for (const char16_t* path : {u"", u"\\dir", u"\\dir\\sub"}) {
        std::u16string hl = path;
        const std::u16string ll = u"\\file";
        // A view on ll, so InsertSlashHack leaves ll itself whole for the comparison at the end.
        std::u16string_view sentLl = ll;
        InsertSlashHack(hl, sentLl, u'\\', 0);
        EXPECT_EQ(hl, path + std::u16string(u"\\"));
        EXPECT_EQ(sentLl, u"file");
        // Needs a string of its own, since ExtractSlashHack inserts at the front.
        std::u16string receivedLl(sentLl);
        ExtractSlashHack(hl, receivedLl, u'\\', 0);
        EXPECT_EQ(hl, path);
        EXPECT_EQ(receivedLl, ll);
    }
}

TEST(Names, pathLengthCountsWhatTravels) {
    const auto path = [](std::size_t hl, std::size_t ll, bool unicode) {
        return checkLengthPath(std::u16string(hl, u'h'), std::u16string(ll, u'l'), unicode);
    };
    // Exactly at both limits: 5991 + 1 + 8 = 6000 for the path and 505 - 1 + 8 = 512 for the name.
    // The next two checks exceed one limit each.
    EXPECT_EQ(path(5991, 505, true), rc::success);
    EXPECT_EQ(path(5992, 505, true), rc::nameTooLong);
    EXPECT_EQ(path(5991, 506, true), rc::nameTooLong);
    // Without Unicode nothing is added or taken off, so the limits apply to the lengths as given.
    EXPECT_EQ(path(6000, 512, false), rc::success);
    EXPECT_EQ(path(6001, 1, false), rc::nameTooLong);
    EXPECT_EQ(path(1, 513, false), rc::nameTooLong);
}

TEST(ObjectInfo, readsEveryForm) {
    const std::uint8_t dependent[] = {1, 2, 3}, masks[] = {1, 0xC0};
    ObjectInfo info;
    info.fileSize = 0x123456789;
    info.type = 585;
    info.flags = ObjectInfo::compressed | ObjectInfo::encrypted;
    info.moreFlags = ObjectInfo::aes128;
    info.dependent = dependent;
    info.nameCase = masks;
    std::vector<std::uint8_t> block(100);
    const std::size_t size = info.write(block);
    ASSERT_EQ(size, 27u);
    // Cut to what was written, so that read does not meet the unused rest of the 100 bytes.
    block.resize(size);

    ObjectInfo read;
    ASSERT_EQ(read.read(block), rc::success);
    EXPECT_EQ(read.fileSize, info.fileSize);
    EXPECT_EQ(read.flags, info.flags);
    EXPECT_EQ(read.moreFlags, info.moreFlags);
    EXPECT_TRUE(std::ranges::equal(read.dependent, dependent));
    EXPECT_TRUE(std::ranges::equal(read.nameCase, masks));

    // Each shorter block up to 24 bytes must be refused and not read in part.
    for (std::size_t cut = 0; cut < 25; ++cut)
        EXPECT_EQ(read.read(ByteView(block).first(cut)), rc::attributesUnreadable) << cut;
    // With this value in the second byte the same block yields only the compressed flag, and
    // moreFlags must be cleared although the previous read had set it.
    block[1] = 8;  // an older writer's bits
    EXPECT_EQ(read.read(block), rc::success);
    EXPECT_EQ(read.flags, ObjectInfo::compressed);
    EXPECT_EQ(read.moreFlags, 0);
    block[0] = 12;
    EXPECT_EQ(read.read(block), rc::attributesUnreadable);
    // A refused block leaves the size from the last good read.
    EXPECT_EQ(read.fileSize, info.fileSize);
    block[0] = 3;
    EXPECT_EQ(read.read(block), rc::attributesUnreadable);

    // A shorter form of 13 bytes, written out by hand because write made the longer one above.
    const std::uint8_t old[] = {2, 1, 22, 20, 0, 0, 1, 0, 2, 0x49, 0xEE, 0, 0};
    ASSERT_EQ(read.read(old), rc::success);
    EXPECT_EQ(read.fileSize, 256u);
    EXPECT_EQ(read.type, 0x249);
    EXPECT_EQ(read.dependent.size(), 1u);
    EXPECT_EQ(read.nameCase.size(), 2u);
}

TEST(LanFreeOptions, comeBackAndStandAtTheirPlaces) {
    LanFreeOptions options;
    options.clientDir = u"C:\\client";
    options.tcpPort = 1500;
    options.icsSName = u"12345678";
    options.tcpServerAddress = u"server";
    options.lanFreeShmPort = 7;
    // Not initialised, so every byte that read relies on must come from write, the zeros of unset
    // options included.
    LanFreeOptions::Block block;
    ASSERT_EQ(options.write(block), rc::success);
    // These places are fixed by the other side of the record, and a round trip alone would not
    // notice if a field moved.
    EXPECT_EQ(block[2052], 'C');
    // Low byte first: 1500 is 0x05DC, so DC stands at 8872 and 05 at 8873. This holds on
    // little-endian machines.
    EXPECT_EQ(block[8872] | block[8873] << 8, 1500);
    EXPECT_EQ(block[8916], 's');
    EXPECT_EQ(block[9328], 7);
    LanFreeOptions read;
    ASSERT_EQ(read.read(block), rc::success);
    // Compares every field, so options that were never set must come back as zero or empty too.
    EXPECT_EQ(read, options);
    EXPECT_EQ(read.read(ByteView(block).first(100)), rc::outOfSequence);

    // 64 characters still fit into the place of the server address; the one added below must be
    // refused and not cut off.
    const std::u16string longest(64, u'a');
    options.tcpServerAddress = longest;
    EXPECT_EQ(options.write(block), rc::success);
    options.tcpServerAddress += u'a';
    EXPECT_EQ(options.write(block), rc::nameTooLong);
}

}  // namespace zar
