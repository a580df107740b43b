/*
 * Names are built, read back and compared with fixed spellings, and damaged names must give no
 * number instead of a wrong one.
 */
#include "vm/tables/object_names.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(ObjectNames, areBuiltAndReadInOnePlace) {
    // The path also holds JOB5, so 1012 comes out only if the last component alone is read.
    EXPECT_EQ(vmCommonParseJobNumber(u"\\web\\JOB5\\Hard Disk 12" + jobName(JobNumber(1012))),
              JobNumber(1012));
    EXPECT_EQ(dataName(Megablock(42), MegablockNames::fourDigits), u"MBLK002a.DAT");
    EXPECT_EQ(controlName(Megablock(0x12345), MegablockNames::eightDigits), u"MBLK00012345.CTL");
    EXPECT_EQ(vmCommonParseMblkNumber(u"\\MBLK000000ff.CTL"), Megablock(255));
    EXPECT_EQ(VmGetDiskNumber(diskName(3)), 3u);
}

TEST(ObjectNames, giveNoNumberWhereTheyAreDamaged) {
    // The second name has its job one component too early, and the last one exceeds 32 bits.
    for (const char16_t* name : {u"", u"\\JOB000000012\\x", u"\\JOB", u"\\JOB12x", u"\\JOB99999999999"})
        EXPECT_FALSE(vmCommonParseJobNumber(name)) << testing::PrintToString(std::u16string(name));
    // Nine digits are one more than the longest form has.
    for (const char16_t* name :
         {u"", u"\\BITMAP.DAT", u"\\MBLK.DAT", u"\\MBLKxyz.DAT", u"\\MBLK123456789.DAT"})
        EXPECT_FALSE(vmCommonParseMblkNumber(name)) << testing::PrintToString(std::u16string(name));
    for (const char16_t* label : {u"", u"Hard Disk", u"Hard Disk ", u"Hard Disk x"})
        EXPECT_FALSE(VmGetDiskNumber(label)) << testing::PrintToString(std::u16string(label));
}

}  // namespace
}  // namespace zar
