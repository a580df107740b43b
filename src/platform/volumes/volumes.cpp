/*
 * Answers the Windows functions about volumes from the map of paths, and takes sizes from statvfs.
 * Names pass through LinuxPath, and where a function wants the root of a volume, volumeAt()
 * refuses other paths. Texts go out through give() or as lists with a second terminator. Mounted
 * folders are never listed: that search ends before its first result.
 */
#include "platform/volumes/volumes.h"

#include <limits.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "platform/files/extras.h"
#include "platform/names/path_map.h"
#include "platform/names/volume_names.h"

using namespace zar;

namespace {

// Copies a text with its terminator.
bool give(std::u16string_view text, WCHAR* out, DWORD length) {
    // The terminator needs room, too: "C:\" has 3 characters and takes a length of 4.
    if (text.size() >= length) return failWith(ERROR_FILENAME_EXCED_RANGE);
    text.copy(out, text.size());
    out[text.size()] = 0;
    return true;
}

const char* rootOf(const Volume& volume) {
    return volume.directory.empty() ? "/" : volume.directory.c_str();
}

// The volume whose root the path names; null with the last error set.
const Volume* volumeAt(const WCHAR* root) {
    const LinuxPath path(root);
    if (path.error()) {
        failWith(path.error());
        return nullptr;
    }
    if (path.volume() && path.isVolumeRoot()) return path.volume();
    failWith(ERROR_DIR_NOT_ROOT);
    return nullptr;
}

bool keepsAttributes(const char* directory) {
    // With no room given, getxattr only tells the size. A missing attribute is an error as well,
    // but still shows that the file system can keep some, so only ENOTSUP means no.
    return getxattr(directory, extrasAttribute, nullptr, 0) >= 0 || errno != ENOTSUP;
}

}  // namespace

UINT GetDriveTypeW(const WCHAR* root) {
    // Null means the root of the current drive, as it does for GetVolumeInformationW.
    const LinuxPath path(root ? root : u"\\");
    return !path.error() && path.volume() && path.isVolumeRoot() ? DRIVE_FIXED : DRIVE_NO_ROOT_DIR;
}

DWORD GetLogicalDrives() {
    DWORD bits = 0;
    // Bit 0 stands for A, so a drive C sets bit 2, which is 4.
    for (const Volume* drive : pathMap().drives()) bits |= 1u << (drive->name[0] - u'A');
    return bits;
}

BOOL GetVolumeInformationW(const WCHAR* root, WCHAR* label, DWORD labelLength, DWORD* serialNumber,
                           DWORD* maximumComponentLength, DWORD* flags, WCHAR* typeName,
                           DWORD typeNameLength) {
    const Volume* volume = volumeAt(root ? root : u"\\");
    if (!volume) return FALSE;
    struct statvfs facts;
    // Only the success counts here: it shows that the volume's directory can be reached.
    if (statvfs(rootOf(*volume), &facts) != 0) return failWithErrno();
    if (serialNumber) *serialNumber = serialNumberOf(*volume);
    if (maximumComponentLength) *maximumComponentLength = 255;
    if (flags)
        *flags = FILE_CASE_SENSITIVE_SEARCH | FILE_CASE_PRESERVED_NAMES | FILE_UNICODE_ON_DISK |
                 FILE_PERSISTENT_ACLS | FILE_SUPPORTS_SPARSE_FILES | FILE_SUPPORTS_REPARSE_POINTS |
                 (keepsAttributes(rootOf(*volume)) ? FILE_NAMED_STREAMS : 0);
    // The label is always empty, yet needs room for its terminator. If it has none, the type's
    // name isn't written either, though the numbers above are already set.
    return (!label || give(u"", label, labelLength)) &&
           (!typeName || give(u"NTFS", typeName, typeNameLength));
}

BOOL GetDiskFreeSpaceExW(const WCHAR* directory, ULARGE_INTEGER* freeForCaller, ULARGE_INTEGER* total,
                         ULARGE_INTEGER* free) {
    const LinuxPath path(directory ? directory : u".");
    if (path.error()) return failWith(path.error());
    struct statvfs facts;
    if (statvfs(path.c_str(), &facts) != 0) return failWithErrno();
    const std::uint64_t block = facts.f_frsize;
    // Some blocks may be kept back for root. With blocks of 4096 bytes, 1000 free and 900 of them
    // for everybody, root is told 4096000 bytes and others 3686400.
    if (freeForCaller) freeForCaller->QuadPart = (geteuid() == 0 ? facts.f_bfree : facts.f_bavail) * block;
    if (total) total->QuadPart = facts.f_blocks * block;
    if (free) free->QuadPart = facts.f_bfree * block;
    return TRUE;
}

BOOL GetVolumePathNameW(const WCHAR* name, WCHAR* volumePath, DWORD length) {
    const LinuxPath path(name);
    if (path.error()) return failWith(path.error());
    std::u16string root;
    if (path.volume()) {
        root = path.volume()->name;
    } else {
        char here[PATH_MAX];
        if (!realpath(".", here)) return failWithErrno();
        // A path that names no volume is taken to lie on the drive of the current folder:
        // "C:\work" gives "C:", and the answer is "C:\". It is empty when no drive leads to that
        // folder.
        root = pathMap().toWindows(here).substr(0, 2);
        if (root.empty()) return failWith(ERROR_PATH_NOT_FOUND);
    }
    return give(root + u"\\", volumePath, length);
}

BOOL GetVolumeNameForVolumeMountPointW(const WCHAR* root, WCHAR* name, DWORD length) {
    const Volume* volume = volumeAt(root);
    // The caller gets another error for a folder that is no root; other errors of volumeAt() stay
    // as they are.
    if (!volume) return GetLastError() == ERROR_DIR_NOT_ROOT ? failWith(ERROR_NOT_A_REPARSE_POINT) : FALSE;
    const std::u16string guid = guidNameOf(*volume);
    return guid.empty() ? failWith(ERROR_NOT_READY) : give(guid + u"\\", name, length);
}

BOOL GetVolumePathNamesForVolumeNameW(const WCHAR* volumeName, WCHAR* names, DWORD length, DWORD* needed) {
    std::u16string_view wanted(volumeName);
    // The name is accepted with or without its last backslash, while guidNameOf() gives it without
    // one.
    if (wanted.ends_with(u'\\')) wanted.remove_suffix(1);
    std::u16string all;
    for (const Volume* drive : pathMap().drives())
        if (guidNameOf(*drive) == wanted) ((all += drive->name) += u'\\') += u'\0';
    if (all.empty()) return failWith(ERROR_FILE_NOT_FOUND);
    all += u'\0';
    // Set before the room is checked, so that a caller who gets ERROR_MORE_DATA knows how much to
    // bring. Drives C and D under one name would need 9: twice 3 characters and a terminator, and
    // one more at the end.
    if (needed) *needed = static_cast<DWORD>(all.size());
    if (all.size() > length) return failWith(ERROR_MORE_DATA);
    all.copy(names, all.size());
    return TRUE;
}

HANDLE FindFirstVolumeMountPointW(const WCHAR* root, WCHAR*, DWORD) {
    // For a root that is no volume, the error from volumeAt() stays.
    if (volumeAt(root)) SetLastError(ERROR_NO_MORE_FILES);
    return INVALID_HANDLE_VALUE;
}

BOOL FindNextVolumeMountPointW(HANDLE, WCHAR*, DWORD) {
    return failWith(ERROR_NO_MORE_FILES);
}

BOOL FindVolumeMountPointClose(HANDLE search) {
    return CloseHandle(search);
}

DWORD QueryDosDeviceW(const WCHAR* device, WCHAR* target, DWORD length) {
    std::u16string_view name(device ? device : u"");
    const Volume* volume = name.size() == 2 && name[1] == u':' ? pathMap().drive(name[0]) : nullptr;
    // "Volume{...}", without the prefix of a path.
    if (!volume && name.starts_with(u"Volume{"))
        volume = volumeByGuidName(pathMap(), u"\\\\?\\" + std::u16string(name));
    // The false becomes 0, which tells the caller of the failure, since success gives a count of
    // characters.
    if (!volume) return static_cast<DWORD>(failWith(ERROR_FILE_NOT_FOUND));
    std::u16string path = u"\\Device\\HarddiskVolume";
    // C gives 3 and Z gives 26, which is written as two digits.
    const int number = volume->name[0] - u'A' + 1;
    if (number >= 10) path += static_cast<char16_t>(u'0' + number / 10);
    path += static_cast<char16_t>(u'0' + number % 10);
    // The list ends with two terminators, which count as well: the path for C has 23 characters,
    // so it needs a length of 25 and returns 25.
    if (path.size() + 2 > length) return static_cast<DWORD>(failWith(ERROR_INSUFFICIENT_BUFFER));
    path.copy(target, path.size());
    target[path.size()] = target[path.size() + 1] = 0;
    return static_cast<DWORD>(path.size() + 2);
}
