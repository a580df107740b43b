/*
 * Checks that a volume opened alone for writing shuts out a second writer and a reader who wants
 * it alone.
 */
#include "platform/volumes/disks/raw_volume.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/errors.h"

namespace zar {
namespace {

TEST(RawVolume, aFileIsWrittenByOneAtATime) {
    std::string name = std::filesystem::temp_directory_path() / "zar-volume-XXXXXX";
    { const Descriptor made(mkstemp(name.data())); }
    using enum RawVolume::Access;
    {
        RawVolume first, second, reader;
        ASSERT_EQ(first.open(name, writeAlone), 0U);
        EXPECT_EQ(second.open(name, writeAlone), ERROR_SHARING_VIOLATION);
        EXPECT_EQ(reader.open(name, readAlone), ERROR_SHARING_VIOLATION);
    }
    // The three objects above are gone with their block, and the file is free again.
    RawVolume later;
    EXPECT_EQ(later.open(name, writeAlone), 0U);
    std::filesystem::remove(name);
}

}  // namespace
}  // namespace zar
