#include "system/volumes/file_systems.h"

#include <gtest/gtest.h>
#include <sys/statvfs.h>

#include "base/codes.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "system/codes.h"
#include "system/machine/test_network.h"
#include "system/paths/file_space_list.h"

namespace zar {
namespace {

TEST(FileSystems, factsOfADriveAreThoseOfItsFileSystem) {
    TestComputer computer;
    fileSpec_t spec = fmNewFileSpec(u"c:", u"", u"");
    fsStatInfo_t info;
    struct statvfs now;
    ASSERT_EQ(statvfs(computer.linuxPath("").c_str(), &now), 0);
    ASSERT_TRUE(fioStatFS(spec, info).ok());
    EXPECT_TRUE(info.valid);
    EXPECT_EQ(info.fsVolumeName, u"\\\\pc1\\c$");
    EXPECT_EQ(info.driveLetter, u'C');
    EXPECT_EQ(info.fsType, u"NTFS");
    EXPECT_EQ(info.fsKind, FsCode::ntfs);
    EXPECT_TRUE(info.isNtfsLike);
    EXPECT_TRUE(info.isCaseSensitive);
    EXPECT_TRUE(info.isSystemDrive);
    EXPECT_EQ(info.fsFlags & 0xC8, 0xC8u);
    EXPECT_EQ(info.fsCapacity, now.f_blocks * now.f_frsize);
    const auto used = static_cast<double>((now.f_blocks - now.f_bfree) * now.f_frsize);
    EXPECT_NEAR(static_cast<double>(info.fsOccupancy), used, 1e9);  // others write meanwhile

    // The name that the server uses finds the same drive.
    fileSpec_t named = fmNewFileSpec(u"\\\\pc1\\c$", u"\\dir", u"\\f");
    ASSERT_TRUE(fioStatFS(named, info).ok());
    EXPECT_EQ(info.fsVolumeName, u"\\\\pc1\\c$");
    EXPECT_EQ(named.driveLetter, u'C');
}

TEST(FileSystems, whatHasNoVolumeIsRefused) {
    TestComputer computer;
    fsStatInfo_t info;
    for (const char16_t* name : {u"Q:", u"\\\\other\\share", u"\\\\pc1\\q$", u""}) {
        fileSpec_t spec = fmNewFileSpec(name, u"", u"");
        EXPECT_EQ(fioStatFS(spec, info), rc::invalidFileSystem) << toUtf8(name);
        EXPECT_FALSE(info.valid);
    }

    // NoDrives hides C:, its third bit.
    HKEY key = nullptr;
    DWORD error = 0, hidden = 4;
    ASSERT_TRUE(RegCreatePathEx(
        HKEY_CURRENT_USER, u"Software\\Microsoft\\Windows\\CurrentVersion\\Policies\\Explorer", key, error));
    ASSERT_TRUE(setRegValue(key, u"NoDrives", &hidden, REG_DWORD, sizeof hidden, error));
    RegCloseKey(key);
    fileSpec_t spec = fmNewFileSpec(u"C:", u"", u"");
    EXPECT_EQ(fioStatFS(spec, info), rc::fileSystemUnusable);
    EXPECT_FALSE(info.valid);
}

TEST(FileSpaceList, drivesByLetterThenTheSystemState) {
    TestComputer computer;
    computer.mapDrive(u'E', "E");
    computer.mapDrive(u'D', "D");
    computer.mapDrive(u'X', "gone");
    std::filesystem::remove(computer.folder() + "/gone");

    std::vector<std::string> names;
    FileSpaceEnum list(fileSpaceKind::local | fileSpaceKind::remote | fileSpaceKind::dfs);
    fsStatInfo_t info;
    fileSpec_t spec;
    while (fsGetNextFileSpace(list, info, spec).ok()) {
        names.push_back(toUtf8(spec.fs));
        EXPECT_EQ(info.fsVolumeName, spec.fs.view());
        EXPECT_EQ(info.fsType, names.size() <= 3 ? u"NTFS" : u"VSS");
        EXPECT_EQ(spec.volume.empty(), names.size() > 3);
    }
    const std::vector<std::string> expected = {"\\\\pc1\\c$", "\\\\pc1\\d$", "\\\\pc1\\e$",
                                               "PC1\\SystemState\\NULL\\System State\\SystemState"};
    EXPECT_EQ(names, expected);
    EXPECT_EQ(fsGetNextFileSpace(list, info, spec), rc::finished);

    FileSpaceEnum removable(fileSpaceKind::removable);
    ASSERT_TRUE(fsGetNextFileSpace(removable, info, spec).ok());
    EXPECT_EQ(info.fsType, u"VSS");
    EXPECT_EQ(fsGetNextFileSpace(removable, info, spec), rc::finished);

    std::vector<fsVssEligibleVolume> volumes;
    ASSERT_TRUE(psGetVssEligibleVolumes(volumes).ok());
    ASSERT_EQ(volumes.size(), 3u);
    EXPECT_EQ(volumes[1].name, u"D:");
    EXPECT_TRUE(volumes[1].guid.starts_with(u"\\\\?\\Volume{"));
    EXPECT_FALSE(volumes[1].eligible);
}

}  // namespace
}  // namespace zar
