/*
 * Tells whether the key of an enciphered folder is missing, and whether a path that isn't found
 * may only be hidden by such a folder. isInLockedFolder() climbs to the lowest folder that exists,
 * sees by its attributes whether it is enciphered, and only then opens it for isLocked(). That one
 * asks the kernel for the policy first, because the policy names the key whose state is asked
 * next.
 */
#include "platform/files/locked_folders.h"

#include <fcntl.h>
#include <linux/fscrypt.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "platform/files/descriptor.h"

namespace zar {

bool isLocked(int directory) {
    fscrypt_get_policy_ex_arg found = {};
    // The kernel reads here how much room there is for the policy, and refuses when it is too
    // little.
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
    // A key that is only partly removed counts as missing, too. Where the kernel can't tell, the
    // folder counts as not locked.
    return ioctl(directory, FS_IOC_GET_ENCRYPTION_KEY_STATUS, &key) == 0 &&
           key.status != FSCRYPT_KEY_STATUS_PRESENT;
}

bool isInLockedFolder(std::string path) {
    struct statx facts = {};
    // From /a/b/c it tries /a/b, then /a, and gives up with false before the root. An error other
    // than ENOENT ends the climb as well; the facts are then still zero, which also gives false.
    do {
        const std::size_t slash = path.rfind('/');
        path.resize(slash == path.npos ? 0 : slash);
        if (path.empty()) return false;
    } while (statx(AT_FDCWD, path.c_str(), 0, 0, &facts) != 0 && errno == ENOENT);
    if ((facts.stx_attributes & STATX_ATTR_ENCRYPTED) == 0) return false;
    const Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return folder.open() && isLocked(folder.number());
}

}  // namespace zar
