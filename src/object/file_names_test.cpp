#include "object/file_names.h"

#include <gtest/gtest.h>

#include "object/codes.h"
#include "object/name_length.h"
#include "platform/text/text.h"

namespace zar {
namespace {

fileSpec_t onDriveC() {
    fileSpec_t spec = fmNewFileSpec(u"\\\\host\\c$", u"\\data", u"\\report.txt");
    fmSetVolume(spec, u"C:");
    fmSetDriveLetter(spec, u'c');
    return spec;
}

TEST(FileNames, areCountedInBytes) {
    EXPECT_EQ(psCheckUtf8NameLength(std::u16string(247, u'a')), Rc());
    EXPECT_EQ(psCheckUtf8NameLength(std::u16string(124, u'\u00e4')), rc::nameTooLongAsUtf8);
}

TEST(FileNames, leadToTheObject) {
    fileSpec_t spec = onDriveC();
    EXPECT_EQ(fmGetFullName(spec), u"\\\\host\\c$\\data\\report.txt");
    EXPECT_EQ(fmGetPathName(spec), u"\\\\host\\c$\\data");
    EXPECT_EQ(fmGetServerFormName(spec), u"{\\\\host\\c$}\\data\\report.txt");

    spec.space.edit().useDriveLetter = true;
    EXPECT_EQ(fmGetFullName(spec), u"C:\\data\\report.txt");
    EXPECT_EQ(fmGetUncName(spec), u"\\\\host\\c$\\data\\report.txt");

    spec.space.edit().useVolumeName = true;
    EXPECT_EQ(fmGetFullName(spec), u"C:\\data\\report.txt");
    EXPECT_EQ(fmGetRealVolume(spec), u"C:");
}

TEST(FileNames, partsThatStandForMoreOrLess) {
    struct {
        const char16_t *fs, *hl, *ll, *full;
    } const cases[] = {
        {u"\\\\?\\Volume{1}", u"", u"", u"\\\\?\\Volume{1}\\"},
        {u"C:", u"*", u"\\name", u"C:\\name"},
        {u"C:", u"*", u"", u"C:*"},
        {u"\\", u"\\dir", u"\\name", u"\\dir\\name"},
        {u"\\", u"", u"\\name", u"\\name"},
        {u"\\", u"", u"", u"\\"},
        {u"", u"", u"", u""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(toUtf8(fmGetFullName(fmNewFileSpec(c.fs, c.hl, c.ll))), toUtf8(c.full)) << toUtf8(c.fs);
}

TEST(FileNames, volumesAreTheirDrives) {
    struct {
        const char16_t *fs, *volume, *drive, *full;
    } const cases[] = {
        {u"\\\\host\\c$", u"c$", u"C:", u"C:\\Dir"},
        {u"\\\\host\\c$\\mnt\\Data", u"c$\\mnt\\Data", u"C:\\mnt\\Data", u"C:\\mnt\\Data\\Dir"},
        {u"\\\\host\\hidden$", u"hidden$", u"\\\\host\\hidden$", u"hidden$:\\Dir"},
        {u"$", u"SYS", u"$", u"SYS:\\Dir"},
    };
    for (const auto& c : cases) {
        fileSpec_t spec = fmNewFileSpec(c.fs, u"\\Dir", u"");
        spec.space.edit().useVolumeName = true;
        fmSetVolume(spec, c.volume);
        EXPECT_EQ(toUtf8(fmGetRealVolume(spec)), toUtf8(c.drive));
        EXPECT_EQ(toUtf8(fmGetFullName(spec)), toUtf8(c.full));
    }
}

TEST(FileNames, aVolumeAliasStandsInAndLeavesNoTrace) {
    fileSpec_t spec = onDriveC();
    spec.space.edit().volAlias = u"\\\\?\\GLOBALROOT\\Device\\Snapshot1";
    const fileSpec_t before = spec;

    fmSwapVolAlias(spec);
    EXPECT_EQ(fmGetFullName(spec), u"\\\\?\\GLOBALROOT\\Device\\Snapshot1\\data\\report.txt");
    EXPECT_EQ(fmGetRealFullName(spec), u"\\\\host\\c$\\data\\report.txt");
    EXPECT_EQ(fmGetRealPathName(spec), u"\\\\host\\c$\\data");
    EXPECT_EQ(fmGetRealVolume(spec), u"C:");

    fmSwapVolAlias(spec);
    EXPECT_EQ(spec.fs, before.fs);
    EXPECT_EQ(spec.volume, before.volume);
    EXPECT_EQ(spec.driveLetter, before.driveLetter);
}

TEST(FileNames, lastComponentBecomesTheName) {
    fileSpec_t spec = fmNewFileSpec(u"C:", u"\\a\\b\\c", u"");
    fmSplitLastComponent(spec);
    EXPECT_EQ(spec.hl, u"\\a\\b");
    EXPECT_EQ(spec.ll, u"\\c");

    fileSpec_t escaped = fmNewFileSpec(u"C:", u"/a/b^/c", u"");
    escaped.space.edit().dirDelimiter = u'/';
    escaped.space.edit().escapeCharacter = u'^';
    fmSplitLastComponent(escaped);
    EXPECT_EQ(escaped.hl, u"/a");
    EXPECT_EQ(escaped.ll, u"/b^/c");
}

TEST(FileNames, escapedDelimitersAreLetters) {
    EXPECT_EQ(fmCountDelimiters(u"/a^/b/c^^/d", u'/', u'^'), 3u);
    EXPECT_EQ(fmFindNthDelimiter(u"a^/b/c", 0, u'/', u'^'), 2u);
    EXPECT_EQ(fmFindNthDelimiter(u"a^/b/c", 1, u'/', u'^'), 4u);
    EXPECT_EQ(fmFindNthDelimiter(u"a^/b/c", 2, u'/', u'^'), std::nullopt);
    EXPECT_EQ(fmReverseDottedName(u".a.b.c"), u".c.b.a");
    EXPECT_EQ(fmReverseDottedName(u".a\\.x.b"), u".b.a\\.x");
    EXPECT_EQ(fmReverseDottedName(u"none"), u"");
}

TEST(FileNames, upperCaseKeepsLettersThatWouldNotComeBack) {
    fileSpec_t spec = fmNewFileSpec(u"C:",
                                    u"\\stra\xDF"
                                    u"e",
                                    u"\\na\xEFve \x131");
    fmUpperCaseNames(spec);
    EXPECT_EQ(spec.hl,
              u"\\STRA\xDF"
              u"E");
    EXPECT_EQ(spec.ll, u"\\NA\xCFVE \x131");
}

TEST(FileNames, snapshotsOfAFilesetKnowTheirOwnPaths) {
    fileSpec_t spec = fmNewFileSpec(u"/gpfs", u"/projects/x", u"/f");
    fmSetIsVorrelFilesetSnapRoot(spec, u"/proj/.snapshots/s1");
    EXPECT_FALSE(spec.bIsVorrelFilesetSnapRoot);
    fmSetIsVorrelFilesetSnapRoot(spec, u"/.snapshots/s1");
    EXPECT_FALSE(spec.bIsVorrelFilesetSnapRoot);

    fmSetIsVorrelFilesetSnapRoot(spec, u"/projects/.snapshots/s1");
    ASSERT_TRUE(spec.bIsVorrelFilesetSnapRoot);
    fmUseFsetSnapRootLocHl(spec);
    EXPECT_EQ(spec.hl, u"/x");
    fmUseFsetSnapRootSrvHl(spec);
    EXPECT_EQ(spec.hl, u"/projects/x");
}

TEST(FileSpec, copiesShareUntilOneChanges) {
    fileSpec_t spec = onDriveC();
    fmSetServerName(spec, u"/server");
    fileSpec_t copy = spec;
    copy.hl = u"\\other";
    copy.space.edit().fsType = u"NTFS";
    copy.extras.edit().encrKeyPassword = Secret("key");
    EXPECT_EQ(spec.hl, u"\\data");
    EXPECT_EQ(spec.space->fsType, u"");
    EXPECT_EQ(copy.space->serverName, u"server");
    EXPECT_TRUE(spec.extras->encrKeyPassword.empty());

    const fileSpec_t renamed = fmFileSpecDup(copy, spec);
    EXPECT_EQ(renamed.hl, spec.hl);
    EXPECT_EQ(renamed.space->fsType, u"NTFS");
}

}  // namespace
}  // namespace zar
