/*
 * Finds out whether a folder treats names that differ only in case as one. It opens the folder or
 * the nearest one above it, and first asks what kind of disk it is. Where that leaves it open, it
 * makes a file, looks for it in capitals and removes it. Whatever fails on the way gives false.
 */
#include "platform/files/letter_case.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "platform/files/descriptor.h"

namespace zar {
namespace {

// None: its kind does not tell.
std::optional<bool> knownOf(int folder) {
    struct statfs disk {};
    if (fstatfs(folder, &disk) != 0) return false;
    constexpr unsigned long xfs = 0x58465342, f2fs = 0xF2F52010, kinds = 0xFFFFFFFF;
    // The field may be signed and narrower than the constants: 0xF2F52010 could arrive as
    // 0xFFFFFFFFF2F52010. Only the low 32 bits are compared.
    const unsigned long kind = static_cast<unsigned long>(disk.f_type) & kinds;
    constexpr unsigned long exact[] = {xfs, BTRFS_SUPER_MAGIC, OVERLAYFS_SUPER_MAGIC};
    if (std::ranges::find(exact, kind) != std::end(exact)) return false;
    if (kind != EXT4_SUPER_MAGIC && kind != f2fs && kind != TMPFS_MAGIC) return std::nullopt;
    long flags = 0;  // each folder there may have its own way
    return ioctl(folder, FS_IOC_GETFLAGS, &flags) == 0 && (flags & FS_CASEFOLD_FL) != 0;
}

}  // namespace

bool ignoresLetterCase(std::string folder) {
    Descriptor held;
    while (true) {
        held = Descriptor(open(folder.empty() ? "/" : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (held.open() || folder.empty()) break;
        // "/a/b" becomes "/a", then "", which stands for the root. Without a slash rfind gives
        // npos, and the other value takes off one letter, so that the loop ends.
        folder.resize(std::min(folder.rfind('/'), folder.size() - 1));
    }
    if (!held.open()) return false;
    if (const std::optional<bool> known = knownOf(held.number())) return *known;
    struct stat before {};
    if (fstat(held.number(), &before) != 0) return false;
    const std::string name = ".zar-case-" + std::to_string(getpid());
    // With O_EXCL a file that is there already makes this fail, so what is removed below is our
    // own.
    const int flags = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
    const Descriptor made(openat(held.number(), name.c_str(), flags, 0600));
    if (!made.open()) return false;
    std::string capitals = name;
    std::ranges::transform(capitals, capitals.begin(), [](char letter) {
        return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
    });
    const bool isSame = faccessat(held.number(), capitals.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
    unlinkat(held.number(), name.c_str(), 0);
    // Making and removing the file has changed the folder's dates; they are set back to what they
    // were.
    const timespec dates[] = {before.st_atim, before.st_mtim};
    futimens(held.number(), dates);
    return isSame;
}

}  // namespace zar
