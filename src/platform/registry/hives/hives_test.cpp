/*
 * Builds hives through the offline registry calls, saves them on a test machine and reads them
 * back with readHive, to see what both file formats keep and how bad files are answered. fill
 * makes the content that two of the tests share, read parses a saved file, and expectEqual walks
 * two trees side by side. The last test lays out its file by hand, cell by cell.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string_view>

#include "platform/errors.h"
#include "platform/registry/hives/hive_file.h"
#include "platform/registry/hives/offline_registry.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

// Decimal digits lie in ASCII, so they widen unit by unit: u"Service" with 7 gives Service7, the
// key that the first test opens and deletes.
std::u16string numbered(std::u16string name, unsigned number) {
    for (const char digit : std::to_string(number)) name += static_cast<char16_t>(digit);
    return name;
}

// One with everything that a hive can hold: lists of lists, long values, names of all kinds.
void fill(ORHKEY hive) {
    ORHKEY key = nullptr;
    // One call makes both keys of the path, and the class goes to Services, the last. A failing
    // ASSERT leaves fill alone; the test that called it goes on.
    ASSERT_EQ(ORCreateKey(hive, u"ControlSet001\\Services", u"Class", 0, {}, &key, nullptr), 0u);
    // Keys are kept by folded name, not by number, so Service10 comes before Service2.
    for (unsigned i = 0; i < 1200; ++i) {
        ORHKEY one = nullptr;
        ASSERT_EQ(ORCreateKey(key, numbered(u"Service", i).c_str(), nullptr, 0, {}, &one, nullptr), 0u);
        ORCloseKey(one);
    }
    // The sizes stand on both sides of limits of the format: up to 4 bytes fit in the value's own
    // cell, and up to 16344 in one data cell.
    for (const std::size_t size : {0, 4, 5, 16344, 16345, 100000}) {
        // The filler is the size's low byte, so data that got mixed up shows: 100000 fills with
        // 160, 5 with 5.
        const std::vector<BYTE> data(size, static_cast<BYTE>(size));
        // Neither letter fits in one byte, so these names cannot be stored in the short form that
        // plain ones may take.
        const std::u16string name = numbered(u"\u0416\u2603", static_cast<unsigned>(size));
        ASSERT_EQ(ORSetValue(key, name.c_str(), REG_BINARY, data.data(), static_cast<DWORD>(size)), 0u);
    }
    // The unnamed value: little-endian 7, which the first test reads back through ORGetValue.
    ASSERT_EQ(ORSetValue(key, nullptr, REG_DWORD, reinterpret_cast<const BYTE*>("\7\0\0\0"), 4), 0u);
    ORCloseKey(key);
}

// Compares by position, so both sides must hold their keys and values in the same order.
void expectEqual(const HiveKey& left, const HiveKey& right) {
    EXPECT_EQ(left.name, right.name);
    EXPECT_EQ(left.className, right.className);
    EXPECT_EQ(left.written, right.written);
    // Both pointers must be there before the next line looks behind them. In the same way the size
    // checks below guard the indexing, since a failed ASSERT leaves this call.
    ASSERT_TRUE(left.protection && right.protection);
    EXPECT_EQ(*left.protection, *right.protection);
    ASSERT_EQ(left.values.size(), right.values.size());
    for (std::size_t i = 0; i < left.values.size(); ++i) {
        EXPECT_EQ(left.values[i].name, right.values[i].name);
        EXPECT_EQ(left.values[i].type, right.values[i].type);
        // Compared as a bool, so that a failure prints the size and not up to 100000 bytes.
        EXPECT_TRUE(left.values[i].data == right.values[i].data) << left.values[i].data.size() << " bytes";
    }
    ASSERT_EQ(left.keys.size(), right.keys.size());
    for (std::size_t i = 0; i < left.keys.size(); ++i) expectEqual(*left.keys[i], *right.keys[i]);
}

// EXPECT, because ASSERT works only in functions that return nothing. The caller gets the hive
// even when reading failed.
Hive read(const std::string& file) {
    Hive hive;
    EXPECT_EQ(readHive({reinterpret_cast<const BYTE*>(file.data()), file.size()}, hive), 0u);
    return hive;
}

TEST(OfflineRegistry, keepsAllThatAHiveHolds) {
    const TestMachine machine;
    ORHKEY hive = nullptr, again = nullptr;
    ASSERT_EQ(ORCreateHive(&hive), 0u);
    fill(hive);
    // 6.1 selects the newer format and 5.0 the older one; both files must give the same tree.
    ASSERT_EQ(ORSaveHive(hive, u"C:\\new", 6, 1), 0u);
    ASSERT_EQ(ORSaveHive(hive, u"C:\\old", 5, 0), 0u);
    EXPECT_EQ(ORSaveHive(hive, u"C:\\old", 5, 0), DWORD{ERROR_ALREADY_EXISTS});
    EXPECT_EQ(ORCloseHive(hive), 0u);
    const Hive written = read(machine.read("new"));
    expectEqual(*written.top, *read(machine.read("old")).top);

    ASSERT_EQ(OROpenHive(u"C:\\new", &again), 0u);
    DWORD number = 0, size = sizeof number, type = 0;
    EXPECT_EQ(ORGetValue(again, u"controlset001\\SERVICES", nullptr, &type, &number, &size), 0u);
    EXPECT_EQ(number, 7u);
    EXPECT_EQ(ORDeleteKey(again, u"ControlSet001"), DWORD{ERROR_KEY_HAS_CHILDREN});
    ORHKEY key = nullptr;
    ASSERT_EQ(OROpenKey(again, u"ControlSet001\\Services\\Service7", &key), 0u);
    // The handle from above stays open, and its share keeps the key in memory. The next call
    // therefore answers ERROR_KEY_DELETED.
    EXPECT_EQ(ORDeleteKey(again, u"ControlSet001\\Services\\Service7"), 0u);
    EXPECT_EQ(ORSetValue(key, u"late", REG_DWORD, reinterpret_cast<const BYTE*>(&number), 4),
              DWORD{ERROR_KEY_DELETED});
    ORCloseKey(key);
    EXPECT_EQ(OROpenKey(again, u"ControlSet001\\Services\\Service7", &key), DWORD{ERROR_FILE_NOT_FOUND});
    ORCloseHive(again);
}

TEST(OfflineRegistry, refusesWhatIsDamaged) {
    const TestMachine machine;
    ORHKEY hive = nullptr;
    ASSERT_EQ(ORCreateHive(&hive), 0u);
    fill(hive);
    ASSERT_EQ(ORSaveHive(hive, u"C:\\sound", 6, 1), 0u);
    ORCloseHive(hive);
    const std::string sound = machine.read("sound");

    std::string unfinished = sound;
    // Byte 4 lies in the first of the header's two sequence numbers, which agree in a file that
    // was written to its end.
    unfinished[4] = 9;  // its log has more
    machine.write("unfinished", unfinished);
    machine.write("empty", "");
    // Shares three letters with the signature "regf", but not the fourth.
    machine.write("text", "regards");
    EXPECT_EQ(OROpenHive(u"C:\\unfinished", &hive), DWORD{ERROR_REGISTRY_CORRUPT});
    EXPECT_EQ(OROpenHive(u"C:\\empty", &hive), DWORD{ERROR_BADDB});
    EXPECT_EQ(OROpenHive(u"C:\\text", &hive), DWORD{ERROR_NOT_REGISTRY_FILE});
    EXPECT_EQ(OROpenHive(u"C:\\missing", &hive), DWORD{ERROR_FILE_NOT_FOUND});

    // Whatever stands in the bins: an answer, soon.
    std::mt19937 random(1);
    // The fixed seed damages the same bytes in every run. The first page stays whole, so the
    // reader gets past the header and meets the damage in the cells.
    for (int round = 0; round < 300; ++round) {
        std::string damaged = sound;
        for (int i = 0; i < 20; ++i)
            damaged[hives::pageSize + random() % (damaged.size() - hives::pageSize)] =
                static_cast<char>(random());
        Hive read;
        // Either answer will do, as the damage may hit bytes that nobody reads; a crash or a hang
        // is what fails here.
        static_cast<void>(readHive({reinterpret_cast<const BYTE*>(damaged.data()), damaged.size()}, read));
    }
}

// A list that names one small value again and again would take many times the file's room.
TEST(OfflineRegistry, holdsNoMoreThanItsFile) {
    std::vector<BYTE> file(hives::pageSize + (1 << 20));
    const auto put = [&](std::size_t at, std::uint32_t number) {
        std::memcpy(&file[at], &number, sizeof number);
    };
    // Offsets count from the start of the bins. The cells do not overlap: 32 + 96 = 128 and 160 +
    // 32 = 192, each below the next one's start.
    constexpr std::uint32_t key = 32, value = 160, list = 256;  // behind the first page
    const auto cell = [&](std::uint32_t at, std::uint32_t size, std::string_view kind) {
        // A cell in use stores its size negated: 96 becomes 0xFFFFFFA0. The content begins behind
        // these four bytes, at the place returned.
        put(hives::pageSize + at, ~size + 1);
        std::memcpy(&file[hives::pageSize + at + 4], kind.data(), kind.size());
        return hives::pageSize + at + 4;
    };
    const auto bins = static_cast<std::uint32_t>(file.size() - hives::pageSize);
    std::memcpy(file.data(), "regf", 4);
    put(24, 5);
    put(36, key);
    put(40, bins);
    // Must follow the other header fields, which the sum covers.
    put(508, hives::checksum(std::span(file).first(hives::pageSize)));
    const std::size_t top = cell(key, 96, "nk");
    // (1048576 - 256 - 4) / 4 = 262079 entries, and the loop below points them all at the one
    // value cell.
    put(top + 36, (bins - list - 4) / 4);
    put(top + 40, list);
    put(top + 44, hives::none);
    cell(value, 32, "vk");
    for (std::size_t at = cell(list, bins - list, ""); at < file.size(); at += 4) put(at, value);
    Hive hive;
    EXPECT_EQ(readHive(file, hive), DWORD{ERROR_REGISTRY_CORRUPT});
    // The reader must give up before 1048576 / 16 = 65536 values, about a quarter of what the list
    // claims.
    EXPECT_LT(hive.top->values.size(), bins / 16);
}

}  // namespace
}  // namespace zar
