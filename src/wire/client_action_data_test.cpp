#include "wire/client_action_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <typeinfo>

#include "base/codes.h"
#include "wire/client_action_verbs.h"
#include "wire/verb_dump.h"
#include "wire/verb_writer.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

template <class Data>
Bytes written(const Data& data) {
    Bytes room(1 << 16);
    std::size_t length = 0;
    EXPECT_EQ(writeActionData(data, room, length), rc::success);
    room.resize(length);
    return room;
}

// In memory of just this size, so that a sanitizer sees one byte too many.
template <class Data>
Rc readExactly(ByteView bytes, Data& data, std::size_t entries = entriesToTheEnd) {
    const auto exact = std::make_unique<std::uint8_t[]>(bytes.size());
    std::copy(bytes.begin(), bytes.end(), exact.get());
    return readActionData({exact.get(), bytes.size()}, data, entries);
}

verb::InitHWData login() {
    verb::InitHWData data;
    data.hwType = 0x0102;
    data.userName = "me";
    data.password = Secret("planted-secret");
    data.serverName1 = u"a";
    data.serverHome = u"\u00E4\U0001F600";
    data.csTimeOut = 3;
    data.csCopyRate = 0x04050607;
    return data;
}

verb::InitSnapshotData threePairs() {
    const std::u16string serial(3000, u'7');
    return {2,
            0x01020304,
            {{u"s", 0x1122334455667788, u"t", 1, serial, u"B"}, {}, {u"x", ~0ull, u"y", 0, u"", serial}}};
}

// Every kind of data, with the number of its entries where another field tells it.
template <class Check>
void forEachKind(Check check) {
    check(threePairs(), entriesToTheEnd);
    check(verb::SnapshotHandleData{0xA1B2C3D4}, entriesToTheEnd);
    check(login(), entriesToTheEnd);
    check(verb::AppData{{1, 0xFFFFFFFF, 3}}, entriesToTheEnd);
    check(verb::ChangedVolumes{{{u"vg", u"lv"}, {std::u16string(1023, u'g'), u""}}}, 2);
    check(verb::DbLogPaths{{{1, u"/log"}, {0, std::u16string(6001, u'p')}}}, 2);
    check(verb::SourceLuns{{{u"lun0"}, {std::u16string(199, u'l')}}}, entriesToTheEnd);
    check(verb::DbPartitions{{{1, u"host"}, {0xFFFFFFFF, std::u16string(255, u'h')}}}, 2);
    check(verb::AppFileSystems{{{1ULL << 40, u"/srv"}, {0, u""}}}, 2);
}

TEST(ActionData, comesBackAsItWasWritten) {
    forEachKind([]<class Data>(const Data& data, std::size_t entries) {
        Data back;
        ASSERT_EQ(readExactly(written(data), back, entries), rc::success) << typeid(Data).name();
        EXPECT_TRUE(back == data) << typeid(Data).name();
    });
}

TEST(ActionData, hasTheBytesOfTheProtocol) {
    EXPECT_EQ(written(verb::InitSnapshotData{2, 0x01020304, {}}), (Bytes{0, 1, 2, 1, 2, 3, 4}));
    EXPECT_EQ(written(verb::InitSnapshotData{2, 3, {{u"s", 4, u"t", 5, u"A", u"B"}}}),
              (Bytes{0, 1, 2, 0,   0, 0, 3,                  //
                     0, 2, 0, 's', 0, 0, 0, 0,  0, 0, 0, 4,  // source
                     0, 2, 0, 't', 0, 0, 0, 0,  0, 0, 0, 5,  // target
                     0, 2, 0, 'A', 0, 2, 0, 'B'}));
    EXPECT_EQ(written(verb::SnapshotHandleData{0xA1B2C3D4}), (Bytes{0, 1, 0xA1, 0xB2, 0xC3, 0xD4}));
    EXPECT_EQ(written(verb::AppData{{7}}), (Bytes{0, 1, 0, 0, 0, 1, 0, 0, 0, 7}));
    EXPECT_EQ(written(verb::ChangedVolumes{{{u"g", u"v"}}}), (Bytes{0, 1, 0, 2, 0, 'g', 0, 2, 0, 'v'}));
    EXPECT_EQ(written(verb::SourceLuns{{{u"l"}}}), (Bytes{0, 2, 0, 'l'}));
    EXPECT_TRUE(written(verb::SourceLuns()).empty());
    EXPECT_EQ(written(verb::DbPartitions{{{7, u"h"}}}), (Bytes{0, 1, 0, 0, 0, 7, 0, 2, 0, 'h'}));
    EXPECT_EQ(written(verb::AppFileSystems{{{7, u"/"}}}),
              (Bytes{0, 1, 0, 0, 0, 0, 0, 0, 0, 7, 0, 2, 0, '/'}));

    verb::InitHWData small;
    small.hwType = 9;
    small.userName = "u";
    small.password = Secret("pw");
    small.csPortNum = u"1";
    small.csTimeOut = 5;
    small.csCopyRate = 6;
    EXPECT_EQ(written(small), (Bytes{0, 1, 0, 9, 0, 1, 'u', 0, 2, 'p', 'w',       //
                                     0, 0, 0, 0, 0, 0, 0,   0, 0, 2,   0,   '1',  // texts
                                     0, 0, 0, 5, 0, 0, 0,   6}));

    // The one record that keeps the order of the sender's memory.
    const Bytes log = written(verb::DbLogPaths{{{1, u"/\u0102"}}});
    ASSERT_EQ(log.size(), 2u + 12008);
    EXPECT_EQ(Bytes(log.begin(), log.begin() + 12), (Bytes{0, 1, 1, 0, 0, 0, '/', 0, 2, 1, 0, 0}));
}

TEST(ActionData, isRefusedWhenDamaged) {
    forEachKind([]<class Data>(const Data& data, std::size_t entries) {
        const Bytes whole = written(data);
        Data back;
        // Partitions may be fewer than their number says.
        if constexpr (!std::is_same_v<Data, verb::AppData>) {
            const ByteView cut = ByteView(whole).first(whole.size() - 1);
            EXPECT_EQ(readExactly(cut, back, entries).number(), 113) << typeid(Data).name();
        }
        for (std::size_t size = 0; size < whole.size(); size += 1 + size / 8)
            (void)readExactly(ByteView(whole).first(size), back, entries);
        if constexpr (!std::is_same_v<Data, verb::SourceLuns>) {
            Bytes newer = whole;
            newer[1] = 2;
            EXPECT_EQ(readExactly(newer, back, entries).number(), 113) << typeid(Data).name();
        }
    });

    verb::ChangedVolumes volumes;
    EXPECT_EQ(readExactly(written(verb::ChangedVolumes{{{u"g", u"v"}}}), volumes, 0x7FFFFFFF).number(), 113);
    EXPECT_EQ(volumes.volumes.size(), 1u);

    // A number of partitions beyond the bytes, and one below 0.
    verb::AppData partitions;
    EXPECT_EQ(readExactly(Bytes{0, 1, 0x7F, 0xFF, 0xFF, 0xFF, 0, 0, 0, 7, 0}, partitions), rc::success);
    EXPECT_EQ(partitions.partitions, std::vector<std::uint32_t>{7});
    EXPECT_EQ(readExactly(Bytes{0, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 7}, partitions), rc::success);
    EXPECT_TRUE(partitions.partitions.empty());

    // Texts end at 16386 bytes, names and passwords at 256, and a log path has an end.
    Bytes text(2 + 16388);
    text[0] = 16388 >> 8, text[1] = 16388 & 0xFF;
    verb::SourceLuns luns;
    EXPECT_EQ(readExactly(text, luns).number(), 113);
    Bytes name(600);
    name[1] = 1, name[4] = 1, name[5] = 1;
    verb::InitHWData hardware;
    EXPECT_EQ(readExactly(name, hardware).number(), 113);
    Bytes endless(2 + 12008, 'x');
    endless[0] = 0, endless[1] = 1;
    verb::DbLogPaths logs;
    EXPECT_EQ(readExactly(endless, logs, 1).number(), 113);
}

TEST(ActionData, isNeverCutToFit) {
    forEachKind([]<class Data>(const Data& data, std::size_t) {
        const std::size_t whole = written(data).size();
        for (std::size_t size = 0; size < whole; size += 1 + size / 8) {
            const auto room = std::make_unique<std::uint8_t[]>(size);
            std::size_t length = 1;
            EXPECT_EQ(writeActionData(data, {room.get(), size}, length), rc::invalidParameter)
                << typeid(Data).name() << ' ' << size;
            EXPECT_EQ(length, 0u);
        }
    });

    Bytes room(1 << 16);
    std::size_t length = 0;
    verb::InitHWData longName = login();
    longName.userName.assign(257, 'u');
    EXPECT_EQ(writeActionData(longName, room, length), rc::nameTooLong);
    EXPECT_EQ(writeActionData(verb::SourceLuns{{{std::u16string(200, u'l')}}}, room, length),
              rc::nameTooLong);
    EXPECT_EQ(writeActionData(verb::DbLogPaths{{{0, std::u16string(6002, u'p')}}}, room, length),
              rc::nameTooLong);
}

TEST(ActionData, goesOnInTheNextBuffer) {
    const verb::ChangedVolumes all{{{u"g", u"1"}, {u"g", u"2"}, {u"g", u"3"}}};  // 8 bytes each
    std::size_t next = 0, length = 0;
    Bytes room(2 + 2 * 8 + 8);
    ASSERT_EQ(writeActionData(all, room, length, &next), rc::success);
    EXPECT_EQ(next, 2u);
    EXPECT_EQ(length, 18u);
    ASSERT_EQ(writeActionData(all, room, length, &next), rc::success);
    EXPECT_EQ(next, 3u);
    verb::ChangedVolumes last;
    ASSERT_EQ(readExactly(ByteView(room).first(length), last, 1), rc::success);
    EXPECT_EQ(last.volumes, std::vector{all.volumes[2]});

    ASSERT_EQ(writeActionData(all, room, length, &next), rc::success);
    EXPECT_EQ(length, 2u);  // nothing is left

    next = 0;
    Bytes small(2 + 8 + 7);
    EXPECT_EQ(writeActionData(all, small, length, &next), rc::invalidParameter);
    EXPECT_EQ(next, 0u);
}

TEST(ActionData, keepsThePasswordOutOfDumps) {
    const Bytes data = written(login());
    verb::IcPerformAction action;
    action.actionTypeData = ByteView(data);
    Bytes room(1 << 12);
    ASSERT_EQ(writeVerb(action, room), rc::success);
    EXPECT_EQ(dumpVerb(room).find("planted"), std::string::npos);
    const Bytes masked = withoutSecrets(room);
    EXPECT_EQ(std::string(masked.begin(), masked.end()).find("planted"), std::string::npos);
}

}  // namespace
}  // namespace zar
