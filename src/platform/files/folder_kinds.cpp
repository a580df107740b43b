/*
 * Answers two questions about names in a folder: whether fscrypt keeps them unreadable for want of
 * the key, and whether letter case tells them apart. The first is asked of the kernel by ioctl,
 * for isInLockedFolder() after a climb to a folder that exists. The second goes by the kind of
 * file system where that settles it, and otherwise by a trial file that is looked for in capitals.
 * A question that cannot be answered ends as false.
 */
#include "platform/files/folder_kinds.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/fscrypt.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <optional>

#include "platform/files/descriptor.h"

namespace zar {
namespace {

// None: its kind does not tell.
std::optional<bool> knownOf(int folder) {
    struct statfs disk {};
    if (fstatfs(folder, &disk) != 0) return false;
    constexpr unsigned long xfs = 0x58465342, f2fs = 0xF2F52010, kinds = 0xFFFFFFFF;
    // Where f_type is a signed 32-bit field, 0xF2F52010 is negative and widens with leading ones;
    // the mask cuts them off.
    const unsigned long kind = static_cast<unsigned long>(disk.f_type) & kinds;
    constexpr unsigned long exact[] = {xfs, BTRFS_SUPER_MAGIC, OVERLAYFS_SUPER_MAGIC};
    if (std::ranges::find(exact, kind) != std::end(exact)) return false;
    if (kind != EXT4_SUPER_MAGIC && kind != f2fs && kind != TMPFS_MAGIC) return std::nullopt;
    long flags = 0;  // each folder there may have its own way
    return ioctl(folder, FS_IOC_GETFLAGS, &flags) == 0 && (flags & FS_CASEFOLD_FL) != 0;
}

}  // namespace

bool isLocked(int directory) {
    fscrypt_get_policy_ex_arg found = {};
    // The kernel reads this as the room that it may fill, so it is set before the call.
    found.policy_size = sizeof found.policy;
    if (ioctl(directory, FS_IOC_GET_ENCRYPTION_POLICY_EX, &found) != 0) return false;
    fscrypt_get_key_status_arg key = {};
    if (found.policy.version == FSCRYPT_POLICY_V1) {
        key.key_spec.type = FSCRYPT_KEY_SPEC_TYPE_DESCRIPTOR;
        std::ranges::copy(found.policy.v1.master_key_descriptor, std::begin(key.key_spec.u.descriptor));
    } else {
        key.key_spec.type = FSCRYPT_KEY_SPEC_TYPE_IDENTIFIER;
        std::ranges::copy(found.policy.v2.master_key_identifier, std::begin(key.key_spec.u.identifier));
    }
    // A key whose removal is not complete counts as locked as well.
    return ioctl(directory, FS_IOC_GET_ENCRYPTION_KEY_STATUS, &key) == 0 &&
           key.status != FSCRYPT_KEY_STATUS_PRESENT;
}

bool isInLockedFolder(std::string path) {
    struct statx facts = {};
    do {
        // The last part goes before the first look: of "/a/b/c", "/a/b" is asked, then "/a". An
        // error other than ENOENT ends the loop with the attributes still zero, and so with false.
        const std::size_t slash = path.rfind('/');
        path.resize(slash == path.npos ? 0 : slash);
        if (path.empty()) return false;
    } while (statx(AT_FDCWD, path.c_str(), 0, 0, &facts) != 0 && errno == ENOENT);
    if ((facts.stx_attributes & STATX_ATTR_ENCRYPTED) == 0) return false;
    const Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return folder.open() && isLocked(folder.number());
}

bool ignoresLetterCase(std::string folder) {
    Descriptor held;
    while (true) {
        held = Descriptor(open(folder.empty() ? "/" : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (held.open() || folder.empty()) break;
        // "/a/b" becomes "/a", then "", which is opened as "/". The path gets shorter each time,
        // so the loop ends.
        folder.resize(std::min(folder.rfind('/'), folder.size() - 1));
    }
    if (!held.open()) return false;
    if (const std::optional<bool> known = knownOf(held.number())) return *known;
    struct stat before {};
    if (fstat(held.number(), &before) != 0) return false;
    const std::string name = ".zar-case-" + std::to_string(getpid());
    const int flags = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
    const Descriptor made(openat(held.number(), name.c_str(), flags, 0600));
    if (!made.open()) return false;
    std::string capitals = name;
    std::ranges::transform(capitals, capitals.begin(), [](char letter) {
        return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
    });
    const bool isSame = faccessat(held.number(), capitals.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
    unlinkat(held.number(), name.c_str(), 0);
    // Making and removing the file has changed the folder's times; access and modification are put
    // back as they were.
    const timespec dates[] = {before.st_atim, before.st_mtim};
    futimens(held.number(), dates);
    return isSame;
}

}  // namespace zar
