#include "object/attributes.h"

#include <gtest/gtest.h>

#include "base/text/dates.h"
#include "base/trace/trace_flags.h"

namespace zar {
namespace {

TEST(Attributes, streamSizeCountsWhatIsSent) {
    attrib_t file;
    file.fs = FsCode::fat32;
    EXPECT_EQ(fioCalcStreamSize(file), 0u);
    file.fileSize = 100;
    EXPECT_EQ(fioCalcStreamSize(file), 110u);

    file.fs = FsCode::ntfs;
    file.dep.SDSizes = {10, 10, 20, 20};
    file.dep.numberOfNamedStreams = 2;
    file.dep.totalNamedStreamSize = 1000;
    EXPECT_EQ(fioCalcStreamSize(file), 110u + 60 + 25 + 2 * 17 + 6 + 1000);

    attrib_t directory;
    directory.type = objectType::directory;
    directory.fs = FsCode::ntfs;
    EXPECT_EQ(fioCalcStreamSize(directory), 0u);
    directory.dep.ShrSizes = {0xFFFFFFFF, 0xFFFFFFFF, 50};
    EXPECT_EQ(fioCalcStreamSize(directory), 51u);
    directory.dep.ShrSizes = {4, 6, 50};
    EXPECT_EQ(fioCalcStreamSize(directory), 90u);
}

TEST(Attributes, encryptedFilesAreEstimated) {
    EXPECT_EQ(rawEfsSizeEstimate(1000), 200u);
    EXPECT_EQ(rawEfsSizeEstimate(0), 65536u);
    setTestFlag(TEST_EFSAPPROXSIZE, true, 8);
    EXPECT_EQ(rawEfsSizeEstimate(0), 8192u);
    setTestFlag(TEST_EFSAPPROXSIZE, false);
}

TEST(Attributes, datesHaveTheStepsThatWereAskedFor) {
    attrib_t file;
    const dsDate written(2015, 6, 1, 10, 15, 37);
    constexpr std::int64_t secondsFrom1601 = 11644473600;
    file.dep.ftLastWriteTime = static_cast<std::uint64_t>(dateToTime(written) + secondsFrom1601) * 10000000;
    EXPECT_EQ(fioGetAttribDate(file, AttribTime::lastWrite, true), written);
    EXPECT_EQ(fioGetAttribDate(file, AttribTime::lastWrite, false)->second, 36);
    file.dep.ftCreationTime = UINT64_MAX;
    EXPECT_EQ(fioGetAttribDate(file, AttribTime::creation, true), std::nullopt);
}

TEST(Attributes, textShowsEveryFlag) {
    EXPECT_EQ(fioAttribsToText(0), "-------------- -- -- -- ");
    EXPECT_EQ(fioAttribsToText(0x10 | 0x2 | 0x4000), "D ----H ------ -- -- XE ");
}

}  // namespace
}  // namespace zar
