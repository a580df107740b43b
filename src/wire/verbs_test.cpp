#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "base/codes.h"
#include "wire/all_verbs.h"
#include "wire/catalogue.h"
#include "wire/test_verbs.h"
#include "wire/verb_dump.h"
#include "wire/verb_reader.h"
#include "wire/verb_writer.h"

namespace zar {
namespace {

const TextRules unicode = TextRules().with(Unicode::yes);

std::vector<std::uint8_t> bytesOf(const VerbView& verb) {
    return {verb.bytes().begin(), verb.bytes().end()};
}

template <class Verb>
std::vector<std::uint8_t> written(const Verb& verb, const TextRules& rules = {}) {
    std::vector<std::uint8_t> room(1 << 16);
    const Rc rc = writeVerb(verb, room, rules);
    EXPECT_EQ(rc, rc::success) << trVerbName(Verb::code) << ' ' << rc.number();
    const auto view = VerbView::of(room);
    return view ? bytesOf(*view) : std::vector<std::uint8_t>();
}

std::vector<std::uint8_t> fromHex(std::string_view hex) {
    std::vector<std::uint8_t> bytes;
    std::string digits;
    for (const char c : hex) {
        if (c == ' ') continue;
        digits += c;
        if (digits.size() < 2) continue;
        bytes.push_back(static_cast<std::uint8_t>(std::stoi(digits, nullptr, 16)));
        digits.clear();
    }
    return bytes;
}

}  // namespace

#ifdef __SANITIZE_THREAD__
constexpr std::uint32_t share = 20;  // there is one thread here, which takes a hundred times as long then
#else
constexpr std::uint32_t share = 1;
#endif

// The writer also proves that the fixed fields fit in front of the variable area.
TEST(Verbs, comeBackAsTheyWereWritten) {
    verb::All::forEach([]<class Verb> {
        for (std::uint32_t seed = 0; seed < 60 / share; ++seed) {
            RandomVerb random(seed);
            const auto first = written(random.make<Verb>(), unicode);
            const auto view = VerbView::of(first);
            ASSERT_TRUE(view);
            Verb verb;
            ASSERT_EQ(readVerb(*view, verb), rc::success) << trVerbName(Verb::code) << " seed " << seed;
            ASSERT_EQ(written(verb, unicode), first) << trVerbName(Verb::code) << " seed " << seed;
        }
    });
}

TEST(Verbs, bytesFromOutsideNeverCrash) {
    RandomVerb random(7);
    std::u16string text;
    verb::All::forEach([&]<class Verb> {
        for (int round = 0; round < 300 / static_cast<int>(share); ++round) {
            auto bytes = written(RandomVerb(static_cast<std::uint32_t>(round)).make<Verb>());
            const std::size_t header = verbHeaderSize(Verb::code);
            for (std::uint32_t hits = 1 + random.below(6); hits > 0 && bytes.size() > header; --hits)
                bytes[header + random.below(static_cast<std::uint32_t>(bytes.size() - header))] =
                    static_cast<std::uint8_t>(random.below(3) ? random.below(256) : 0xFF);
            // Also cut short, in memory of just this size so that a sanitizer sees one byte too many.
            const std::size_t size =
                random.below(2)
                    ? bytes.size()
                    : header + random.below(static_cast<std::uint32_t>(bytes.size() - header + 1));
            ASSERT_TRUE(putVerbHeader(bytes, Verb::code, size));
            const auto exact = std::make_unique<std::uint8_t[]>(size);
            std::memcpy(exact.get(), bytes.data(), size);
            const auto view = VerbView::of({exact.get(), size});
            ASSERT_TRUE(view);
            Verb verb;
            if (readVerb(*view, verb).ok()) written(verb);  // touches every byte that it points to
            dumpVerb(view->bytes());
            withoutSecrets(view->bytes());
        }
    });
}

TEST(Verbs, haveTheBytesOfTheProtocol) {
    verb::EndTxn commit;
    commit.vote = Vote::commit;
    EXPECT_EQ(written(commit), fromHex("0006 13A5 01 00"));
    EXPECT_EQ(written(verb::Identify()), fromHex("0004 1DA5"));

    verb::BackDel del;
    del.fsID = 0x01020304;
    del.objType = ObjType::file;
    del.hl = u"\\d\\";
    del.ll = u"\u00E4";
    del.copyGroup = 5;
    EXPECT_EQ(written(del, unicode), fromHex("002A 8CA5 01020304 01 0000 000B 000B 000A 00000005"
                                             "5C645C 01FFFE11FFFFFFFE C3A4 01FFFE11FFFFFFFE"));

    verb::BackQryResp object;
    object.fsID = 1;
    object.objType = ObjType::directory;
    object.hl = u"\\";
    object.ll = u"a";
    object.owner = u"me";
    object.versId = 0x100000002;
    object.restoreOrder = 3;
    object.mediaClass = 16;
    object.objState = ObjState::active;
    object.insDate = dsDate(2020, 3, 2, 4, 5, 6);
    const std::uint8_t info[] = {0xAB, 0xCD};
    object.objInfo = info;
    EXPECT_EQ(written(object),
              fromHex("0048 0EA5 00000001 02 0000 0001 0001 0001 00000000 00000000 0002 0002"
                      "00000001 00000002 00000000 00000003 10 01 07E40302040506 00000000000000"
                      "00 0004 0002 5C 61 6D65 ABCD"));

    verb::ObjRtrvEnhanced retrieve;
    const std::vector<std::uint64_t> ids = {0x0000000100000002, 3};
    retrieve.repository = Repository::backup;
    retrieve.mountWait = 2;
    retrieve.versIdList = ids;
    EXPECT_EQ(written(retrieve), fromHex("0000 08A5 0002F400 00000038 0001 0B 02 00000000 0000 0010"
                                         "00000000000000000000000000000000"
                                         "0000000100000002 0000000000000003"));

    const std::uint8_t digest[16] = {1};
    verb::EndDataStream end;
    end.MD5Value = digest;
    EXPECT_EQ(written(end).size(), 35u);
    end.version = 2;
    EXPECT_EQ(written(end).size(), 39u);

    verb::SignOnEResp signedOn;
    signedOn.version = 0;
    EXPECT_EQ(written(signedOn).size(), 193u);
    EXPECT_EQ(written(verb::QryNodes()).size(), 52u);
}

// Some contents stand in another order than their fields.
TEST(Verbs, keepTheOrderOfTheVariableArea) {
    const auto tail = [](const std::vector<std::uint8_t>& verb, std::size_t fixedPart) {
        return std::string(verb.begin() + static_cast<std::ptrdiff_t>(fixedPart), verb.end());
    };
    const auto bytes = [](const char* text) {
        return ByteView(reinterpret_cast<const std::uint8_t*>(text), std::strlen(text));
    };

    verb::BackInsNormEnhanced insert;
    insert.objInfo = bytes("info ");
    insert.recogToken = bytes("token ");
    insert.clientDataHdr = bytes("header ");
    insert.clientEncrKey = bytes("key");
    EXPECT_EQ(tail(written(insert), insert.fixedPart), "info token header key");

    verb::NoQueryRestore restore;
    restore.node = u"NODE";
    restore.owner = u"*";
    restore.qualifier.hl = u"h";
    restore.qualifier.ll = u"*";
    restore.options = bytes("options");
    restore.stAgentName = u"agent";
    const auto verb = written(restore);
    EXPECT_EQ(tail(verb, restore.fixedPart), std::string("NODE\x18"
                                                         "agent\0\1h\0\1\x18options",
                                                         23));
    const auto read = readVerb<verb::NoQueryRestore>(*VerbView::of(verb));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->qualifier.start, 10);
    EXPECT_EQ(read->qualifier.ll.text({}), u"\x18");
}

TEST(Verbs, refuseWhatTheirNumbersCannotSay) {
    std::vector<std::uint8_t> room(1 << 20);
    const std::vector<std::uint64_t> ids(8192);
    const std::u16string name(513, u'n');
    const auto id = [&](std::size_t count) { return std::span(ids).first(count); };

    verb::ObjRtrv byShortHeader;  // 16 bits of verb length
    byShortHeader.versIdList = id(8190);
    EXPECT_EQ(writeVerb(byShortHeader, room), rc::success);
    byShortHeader.versIdList = id(8191);
    EXPECT_EQ(writeVerb(byShortHeader, room), rc::invalidParameter);
    EXPECT_FALSE(VerbView::of(room));  // and nothing is left to send

    verb::ObjRtrvEnhanced byField;  // 16 bits of field length
    byField.versIdList = id(8191);
    EXPECT_EQ(writeVerb(byField, room), rc::success);
    byField.versIdList = id(8192);
    EXPECT_EQ(writeVerb(byField, room), rc::invalidParameter);

    const std::vector<std::uint8_t> block(65535);
    verb::DedupChunkQry query;
    query.SHAvalue = block;
    query.storagePoolName = u"P";
    EXPECT_EQ(writeVerb(query, room), rc::success);
    verb::ObjectSetTOC toc;
    toc.fsInfo = toc.objInfo = toc.position = block;
    EXPECT_EQ(writeVerb(toc, room), rc::invalidParameter);

    verb::BackInsNormEnhanced insert;
    insert.ll = std::u16string_view(name).substr(1);
    EXPECT_EQ(writeVerb(insert, room), rc::success);
    insert.ll = name;
    EXPECT_EQ(writeVerb(insert, room), rc::nameTooLong);

    EXPECT_EQ(writeVerb(verb::SignOnEResp(), std::span(room).first(192)), rc::invalidParameter);
}

TEST(Verbs, ofOlderAndNewerPeersAreRead) {
    // Version 0: no dataOffset, the event vector stands at 29.
    const auto old = fromHex("001F 1FA5 00 0000 0002 00000E10 0002 0000 02 02 00 0005 00 0000 00000000 1122");
    const auto signedOn = readVerb<verb::SignOnEResp>(*VerbView::of(old));
    ASSERT_TRUE(signedOn);
    EXPECT_EQ(signedOn->commTimeout, 3600u);
    ASSERT_EQ(signedOn->eventVector.size(), 2u);
    EXPECT_EQ(signedOn->eventVector[0], 0x11);

    // A file space from a server that does not know the last fields yet.
    verb::FSQryRespEnhanced2 space;
    space.fsName = u"C";
    space.entityName = u"x";
    auto bytes = written(space);
    const std::size_t knownFields = 118;
    bytes.erase(bytes.begin() + knownFields, bytes.begin() + 154);
    bytes[6] = knownFields;
    ASSERT_TRUE(putVerbHeader(bytes, space.code, bytes.size()));
    const auto read = readVerb<verb::FSQryRespEnhanced2>(*VerbView::of(bytes));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->fsName.text({}), u"C");
    EXPECT_TRUE(read->entityName.empty());

    // The same code behind an extended header.
    const auto extended = fromHex("0000 08A5 00000013 0000000E 02 05");
    const auto end = readVerb<verb::EndTxn>(*VerbView::of(extended));
    ASSERT_TRUE(end);
    EXPECT_EQ(end->vote, Vote::abort);
    EXPECT_EQ(end->abortReasonCode, 5);
}

TEST(VerbView, takesOnlyWholeVerbs) {
    struct {
        const char* bytes;
        std::uint32_t code;  // 0: no verb
        std::size_t size;
    } const cases[] = {
        {"0004 18A5", 0x18, 4},
        {"0004 18A5 FF", 0x18, 4},  // more follows
        {"0005 18A5", 0, 0},
        {"0003 18A5", 0, 0},
        {"0000 18A5", 0, 0},
        {"0004 18A6", 0, 0},
        {"0004", 0, 0},
        {"", 0, 0},
        {"0000 08A5 00000700 0000000C", 0x700, 12},
        {"0000 08A5 00000700 0000000B", 0, 0},
        {"0000 08A5 00000700 FFFFFFFF", 0, 0},
        {"0000 08A5 00000700", 0, 0},
    };
    for (const auto& c : cases) {
        const auto bytes = fromHex(c.bytes);
        const auto view = VerbView::of(bytes);
        ASSERT_EQ(view.has_value(), c.code != 0) << c.bytes;
        if (!view) continue;
        EXPECT_EQ(view->code(), c.code) << c.bytes;
        EXPECT_EQ(view->size(), c.size) << c.bytes;
    }
}

TEST(VerbDump, namesFieldsAndHidesSecrets) {
    verb::OpenReg registration;
    registration.verifier = u"hush";
    registration.contact = u"Ann";
    const std::string dump = dumpVerb(written(registration));
    EXPECT_NE(dump.find("Contents of verb (0xdd) OpenReg, length: 19:"), std::string::npos) << dump;
    EXPECT_NE(dump.find("verifier            : <hidden>\n"), std::string::npos) << dump;
    EXPECT_NE(dump.find("contact             : Ann\n"), std::string::npos) << dump;

    // No secret of any verb, in text or in raw bytes.
    verb::All::forEach([]<class Verb> {
        const auto bytes = written(RandomVerb(1).make<Verb>());
        EXPECT_EQ(dumpVerb(bytes).find(RandomVerb::secretText), std::string::npos) << trVerbName(Verb::code);
        const auto masked = withoutSecrets(bytes);
        EXPECT_EQ(masked.size(), bytes.size());
        EXPECT_EQ(std::string(masked.begin(), masked.end()).find(RandomVerb::secretText), std::string::npos)
            << trVerbName(Verb::code);
    });

    auto cut = written(verb::BackQryResp());
    cut[65] = 9;  // length of objInfo
    const std::string text = dumpVerb(cut);
    EXPECT_NE(text.find("defunct "), std::string::npos);
    EXPECT_NE(text.find("Unexpected Verb size for BackQryResp, omitting rest to avoid crash!\n"),
              std::string::npos);
    EXPECT_EQ(text.find("objInfo"), std::string::npos);

    EXPECT_EQ(dumpVerb(fromHex("0000 08A5 00012345 0000000C")), "Unknown verb: 0x12345\n");
}

TEST(Catalogue, namesEveryVerb) {
    EXPECT_EQ(trVerbName(0x19000), "diQueryDTNFormatResp");
    EXPECT_EQ(trVerbName(0x12345), "Unknown");
    std::uint32_t described = 0;
    verb::All::forEach([&]<class Verb> {
        EXPECT_NE(trVerbName(Verb::code), "Unknown") << std::hex << Verb::code;
        ++described;
    });
    EXPECT_GT(described, 150u);
}

}  // namespace zar
