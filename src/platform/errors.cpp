/*
 * Keeps a last error for each thread and turns errno values into Win32 codes. The two fail
 * functions store a code, while errorFromErrno only answers one and leaves storing it to its
 * caller. On the way it also notes whether a full disk was really a used-up quota, since both get
 * the same code.
 */
#include "platform/errors.h"

#include <cerrno>

#include "platform/used_quota.h"

namespace {

thread_local DWORD lastError = ERROR_SUCCESS;
thread_local bool quotaUsedUp = false;

}  // namespace

DWORD GetLastError() {
    return lastError;
}

void SetLastError(DWORD code) {
    lastError = code;
}

namespace zar {

bool wasQuotaUsedUp() {
    return quotaUsedUp;
}

DWORD errorFromErrno(int number) {
    // Only these two change the note: EDQUOT sets it, ENOSPC clears it, and another errno leaves
    // it alone. After EDQUOT and then ENOENT it is still true.
    if (number == ENOSPC || number == EDQUOT) quotaUsedUp = number == EDQUOT;
    switch (number) {
        // clang-format off
        case 0:             return ERROR_SUCCESS;
        case ENOENT:        return ERROR_FILE_NOT_FOUND;
        case ENOTDIR:       return ERROR_PATH_NOT_FOUND;
        case EMFILE:
        case ENFILE:
        case ENOLCK:        return ERROR_TOO_MANY_OPEN_FILES;
        case EACCES:
        case EPERM:
        case EISDIR:
        case EMLINK:        return ERROR_ACCESS_DENIED;
        case EBADF:         return ERROR_INVALID_HANDLE;
        case ENOMEM:        return ERROR_NOT_ENOUGH_MEMORY;
        case EROFS:         return ERROR_WRITE_PROTECT;
        case ENODEV:
        case ENXIO:
        case ENOMEDIUM:     return ERROR_NOT_READY;
        case EBUSY:
        case ETXTBSY:       return ERROR_SHARING_VIOLATION;
        case EAGAIN:        return ERROR_LOCK_VIOLATION;
        // On Linux EOPNOTSUPP has the same number as ENOTSUP, so a case of its own would not
        // compile.
        case ENOTSUP:
        case ENOSYS:
        case ENOTTY:        return ERROR_NOT_SUPPORTED;
        case EHOSTDOWN:
        case EHOSTUNREACH:
        case ENETUNREACH:   return ERROR_BAD_NETPATH;
        case ETIMEDOUT:
        case EPROTO:        return ERROR_UNEXP_NET_ERR;
        case ESTALE:
        case ENOTCONN:
        case ECONNRESET:
        case ECONNABORTED:  return ERROR_NETNAME_DELETED;
        case EPIPE:         return ERROR_BROKEN_PIPE;
        case ENOSPC:
        case EDQUOT:        return ERROR_DISK_FULL;
        case EFBIG:         return ERROR_FILE_TOO_LARGE;
        case EILSEQ:  // bytes that the disk's names can't have
        case EINVAL:        return ERROR_INVALID_NAME;
        case EEXIST:        return ERROR_ALREADY_EXISTS;
        case ENOTEMPTY:     return ERROR_DIR_NOT_EMPTY;
        case ENAMETOOLONG:  return ERROR_FILENAME_EXCED_RANGE;
        case EUCLEAN:
        case EBADMSG:       return ERROR_FILE_CORRUPT;
        case ELOOP:         return ERROR_CANT_RESOLVE_FILENAME;
        case ENOKEY:        return ERROR_DECRYPTION_FAILED;
        default:            return ERROR_IO_DEVICE;  // EIO and whatever a device makes up
            // clang-format on
    }
}

bool lacksFiles(int number) {
    // ENOLCK gets the same Win32 code but doesn't count here, so this has to be asked with the
    // errno, not with the code.
    return number == EMFILE || number == ENFILE;
}

BOOL failWithErrno() {
    // errno must still be that of the failed call, so nothing that may change it can come in
    // between.
    lastError = errorFromErrno(errno);
    return FALSE;
}

BOOL failWith(DWORD code) {
    lastError = code;
    return FALSE;
}

}  // namespace zar
