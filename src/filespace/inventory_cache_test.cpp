/*
 * Takes one small inventory through a whole run, from adding entries over inspecting them to the
 * query for what is left, and checks that closing with removal deletes the cache folder.
 */
#include "filespace/inventory_cache.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(InventoryCache, whatNoLocalObjectMatchedIsLeftAtTheEnd) {
    TestMachine machine;
    baCache cache(1280);
    ASSERT_TRUE(cache.baCacheInit(u"C:\\data").ok());
    attrib_t file, directory;
    directory.type = objectType::directory;
    ASSERT_TRUE(cache.baCacheAddEntry(u"\\a", directory, 1).ok() &&
                cache.baCacheAddEntry(u"\\a\\f", file, 2).ok() &&
                cache.baCacheAddEntry(u"\\a\\gone", file, 3).ok() &&
                cache.baCacheAddEntry(u"\\was a file", file, 4).ok());

    InventoryEntry entry;
    // The file comes twice because inspecting a marked entry again must succeed. The third name
    // was stored as a file but is inspected as a directory, so it is found and stays unmarked.
    for (const char16_t* name : {u"\\a\\f", u"\\a\\f", u"\\was a file", u"\\a"})
        ASSERT_TRUE(cache
                        .baCacheInspectEntry(
                            name,
                            std::u16string_view(name) == u"\\a\\f" ? objectType::file : objectType::directory,
                            entry)
                        .ok());
    // The last name inspected was the directory, stored with 1.
    EXPECT_EQ(entry.value, 1u);
    EXPECT_EQ(cache.baCacheInspectEntry(u"\\new", objectType::file, entry), rc::notFound);

    std::vector<std::uint64_t> left;
    RunCache::Query<InventoryEntry> vanished;
    vanished.process = [&](std::u16string_view, const InventoryEntry& found) {
        return left.push_back(found.value), Rc{};
    };
    ASSERT_TRUE(cache.baCacheQuery(vanished).ok());
    // 3 was never inspected, and 4 was inspected with the wrong type.
    EXPECT_EQ(left, (std::vector<std::uint64_t>{3, 4}));
    EXPECT_TRUE(cache.baCacheClose(true).ok());
    EXPECT_FALSE(machine.exists("data/.KrvCacheDir"));
}

}  // namespace
}  // namespace zar
