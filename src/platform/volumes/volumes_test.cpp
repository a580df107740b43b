/*
 * These tests drive the volume calls through a TestMachine, whose temporary folder stands in for
 * drive C: and to which some tests map further letters. They compare the answers and error codes
 * for mapped letters, unmapped letters and folders inside a volume. Others mount real disks to see
 * what happens to rights, file system numbers and private folders as mounts come and go. Those
 * that need a mount skip themselves where mounting is not possible.
 */
#include "platform/volumes/volumes.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"
#include "platform/names/volume_names.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/device_control.h"
#include "platform/volumes/file_mount.h"
#include "platform/volumes/places_of_disks.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

TEST(Volumes, answerForMappedDrivesOnly) {
    TestMachine box;
    // D: is mapped besides C:, so the mask below has bits 2 and 3: 4 + 8 = 0xC. E: stays unmapped
    // and serves as the counterexample.
    box.machine().paths().mapDrive(u'D', box.folder() + "/machine");
    box.write("dir/f", "");
    EXPECT_EQ(GetDriveTypeW(u"C:\\"), DRIVE_FIXED);
    EXPECT_EQ(GetDriveTypeW(u"E:\\"), DRIVE_NO_ROOT_DIR);
    EXPECT_EQ(GetDriveTypeW(u"C:\\dir"), DRIVE_NO_ROOT_DIR);
    EXPECT_EQ(GetLogicalDrives(), 0xCu);

    WCHAR text[300], label[10];
    DWORD serial = 0, longest = 0, flags = 0;
    ASSERT_TRUE(GetVolumeInformationW(u"C:\\", label, 10, &serial, &longest, &flags, text, 300));
    EXPECT_EQ(std::u16string(text), u"NTFS");
    EXPECT_EQ(longest, 255u);
    // The mask is 0x80 + 0x8 + 0x10 = 0x98. The result 0x88 therefore asserts two things: reparse
    // points and access lists are offered, compression is not.
    EXPECT_EQ(flags & (FILE_SUPPORTS_REPARSE_POINTS | FILE_PERSISTENT_ACLS | FILE_FILE_COMPRESSION), 0x88u);
    EXPECT_FALSE(GetVolumeInformationW(u"C:\\dir", nullptr, 0, nullptr, nullptr, nullptr, nullptr, 0));
    EXPECT_EQ(GetLastError(), ERROR_DIR_NOT_ROOT);

    ULARGE_INTEGER available, total, free;
    // Unlike GetVolumeInformationW, this call takes any folder on the volume, not only its root.
    ASSERT_TRUE(GetDiskFreeSpaceExW(u"C:\\dir", &available, &total, &free));
    EXPECT_LE(available.QuadPart, free.QuadPart);
    EXPECT_LT(free.QuadPart, total.QuadPart);

    ASSERT_TRUE(GetVolumePathNameW(u"C:\\dir\\f", text, 300));
    EXPECT_EQ(std::u16string(text), u"C:\\");
    EXPECT_EQ(FindFirstVolumeMountPointW(u"C:\\", text, 300), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    EXPECT_GT(QueryDosDeviceW(u"C:", text, 300), 0u);
    EXPECT_EQ(std::u16string(text), u"\\Device\\HarddiskVolume3");
    EXPECT_EQ(QueryDosDeviceW(u"E:", text, 300), 0u);
}

// Somebody may unmount his stick while root reads it, and what is open stays readable. Its device number may
// have been that of a disk which gives rights.
TEST(Volumes, giveNoRightsOnceTheyAreTakenAway) {
    TestMachine box;
    box.write("disk/f", "");
    const std::string disk = box.folder() + "/C/disk", other = box.folder() + "/C";
    // The number that comes back says how far the body got: 1 is the wanted result, 0 means the
    // rights were judged wrongly, and 2 to 4 name the step of the preparation that failed.
    const int looked = withMount("tmpfs", disk, [&] {
        const auto makeProgram = [&] {
            std::filesystem::create_directory(disk + "/folder");
            std::ofstream(disk + "/folder/program") << "runs";
            return chmod((disk + "/folder/program").c_str(), 04755) == 0;
        };
        // The set-user-ID bit is read after countAsOthers has had its chance to take it out of the
        // facts, so this is the mode as others would get it, not as the disk stores it.
        const auto hasRights = [](const std::string& program) {
            struct statx facts {};
            const ObjectRef object(program.c_str());
            if (object.status(facts) == 0) countAsOthers(facts, object);
            return (facts.stx_mode & S_ISUID) != 0;
        };
        // The bit has to count on the first mount. Without this check, its absence at the end
        // would prove nothing.
        if (!makeProgram() || !hasRights(disk + "/folder/program")) return 2;
        // Older kernels would give its mount's number again as well, so something else takes that.
        while (umount2(disk.c_str(), 0) != 0)  // somebody may look just now at what we have open
            if (errno != EBUSY) return 3;
        if (mount(other.c_str(), other.c_str(), "", MS_BIND, "") != 0) return 3;
        if (mount("none", disk.c_str(), "tmpfs", MS_NOSUID, "") != 0 || !makeProgram()) return 3;
        // The descriptor is opened before the lazy unmount. MNT_DETACH takes the mount out of the
        // tree at once but keeps it alive for what is open, so the program can still be reached
        // through this folder and no longer through its old path.
        const Descriptor folder(open((disk + "/folder").c_str(), O_PATH | O_CLOEXEC));
        if (umount2(disk.c_str(), MNT_DETACH) != 0) return 4;
        return isOnPassingDisk(folder) && !hasRights(folder.path() + "/program") ? 1 : 0;
    });
    if (looked == cannotMount) GTEST_SKIP() << "mounts a disk";
    EXPECT_EQ(looked, 1);
}

TEST(Volumes, haveNamesThatArePathsToo) {
    TestMachine box;
    box.machine().paths().mapDrive(u'D', box.folder() + "/machine");
    box.machine().paths().mapDrive(u'E', box.folder() + "/C");  // C: under another letter
    box.write("f", "data");
    WCHAR name[128], again[128], other[128], names[32];
    ASSERT_TRUE(GetVolumeNameForVolumeMountPointW(u"C:\\", name, 128));
    ASSERT_TRUE(GetVolumeNameForVolumeMountPointW(u"C:\\", again, 128));
    ASSERT_TRUE(GetVolumeNameForVolumeMountPointW(u"D:\\", other, 128));
    EXPECT_EQ(std::u16string(name), again);
    EXPECT_NE(std::u16string(name), other);
    EXPECT_EQ(readPath(name + std::u16string(u"f")), "data");
    DWORD needed = 0;
    // Four characters hold only the first name. The call fails but still sets needed, which the
    // next call uses as its length.
    EXPECT_FALSE(GetVolumePathNamesForVolumeNameW(name, names, 4, &needed));
    EXPECT_EQ(GetLastError(), ERROR_MORE_DATA);
    ASSERT_TRUE(GetVolumePathNamesForVolumeNameW(name, names, needed, &needed));
    // "C:\" and "E:\" take four characters each with their terminators, and one more null ends the
    // list: 4 + 4 + 1 = 9. The length is given explicitly because a view made from the literal
    // alone would stop at the first null.
    EXPECT_EQ(std::u16string_view(names, needed), std::u16string_view(u"C:\\\0E:\\\0\0", 9));
    EXPECT_FALSE(GetVolumeNameForVolumeMountPointW(u"C:\\none", name, 128));
}

TEST(Volumes, haveTheirNumberAlsoInASnapshotOfWhatIsGone) {
    TestMachine box;
    constexpr std::u16string_view snapshot = u"\\\\?\\GLOBALROOT\\Device\\Then";
    box.machine().paths().mapVolume(snapshot, box.linuxPath("then"),
                                    std::make_shared<SnapshotView>(box.folder()));
    const std::uint64_t number = fileSystemNumberOf(u"C:\\");
    // Zero is ruled out first, or two failed lookups would pass as equal numbers.
    EXPECT_NE(number, 0u);
    EXPECT_EQ(fileSystemNumberOf(std::u16string(snapshot) + u"\\gone\\since\\"), number);
}

// Its own top may let in everybody, where a folder above it has kept them out.
TEST(Volumes, areClosedToOthersWhileTheyAreRestoredInto) {
    TestMachine box;
    TestDisk disk("ext4", box.folder(), "image");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    std::ofstream(disk.directory() + "/letter") << "private";
    // The image is unmounted before WritableMount opens it, so the file written above is on the
    // image and only one mount uses it.
    ASSERT_EQ(umount2(disk.directory().c_str(), 0), 0);
    WritableMount mount;
    ASSERT_EQ(mount.open(disk.image()), 0u);
    EXPECT_TRUE(std::filesystem::exists(mount.folder() + "/letter"));
    const std::filesystem::path around = std::filesystem::path(mount.folder()).parent_path();
    EXPECT_EQ(std::filesystem::status(around).permissions(), std::filesystem::perms::owner_all);
    EXPECT_EQ(mount.end(), 0u);
    EXPECT_FALSE(std::filesystem::exists(around));
}

TEST(Volumes, areLockedByOneHandle) {
    TestMachine box;
    // Gives 0 for success and the last error otherwise, so that each step below is one comparison.
    const auto control = [](HANDLE volume, DWORD code) {
        return DeviceIoControl(volume, code, nullptr, 0, nullptr, 0, nullptr, nullptr) ? 0 : GetLastError();
    };
    const Handle one = openPath(u"\\\\.\\C:", GENERIC_READ | GENERIC_WRITE);
    const Handle two = openPath(u"\\\\.\\C:", GENERIC_READ | GENERIC_WRITE);
    ASSERT_TRUE(one.good() && two.good());
    EXPECT_EQ(control(one, FSCTL_LOCK_VOLUME), 0u);
    EXPECT_EQ(control(two, FSCTL_LOCK_VOLUME), ERROR_ACCESS_DENIED);
    EXPECT_EQ(control(one, FSCTL_UNLOCK_VOLUME), 0u);
    EXPECT_EQ(control(two, FSCTL_LOCK_VOLUME), 0u);
    EXPECT_EQ(control(two, IOCTL_VOLUME_ONLINE), 0u);
    // A folder is no device: no length, and nothing is written under a file system.
    LARGE_INTEGER length;
    DWORD done = 0;
    EXPECT_FALSE(
        DeviceIoControl(one, IOCTL_DISK_GET_LENGTH_INFO, nullptr, 0, &length, sizeof length, &done, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_FUNCTION);
    // The handle was opened with GENERIC_WRITE, so it is the volume that refuses the write, not
    // the access asked for.
    EXPECT_FALSE(put(one, "x"));
    EXPECT_FALSE(openPath(u"\\\\.\\E:").good());
}

}  // namespace
}  // namespace zar
