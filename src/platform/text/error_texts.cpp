/*
 * Finds the words for an error code in a table that is fixed at compile time and sorted by code,
 * so that a binary search can be used. The compiler checks the order, and a row in the wrong place
 * stops the build. A code without a row is next looked up among the C library's error numbers, and
 * one that is unknown there too gets an empty text. Nothing here is allocated or changed, so
 * threads may ask at the same time, and the texts that are handed out stay valid as long as the
 * program runs.
 */
#include "platform/text/error_texts.h"

#include <string.h>

#include <algorithm>
#include <iterator>

#include "platform/errors.h"
#include "platform/names/fences.h"
#include "platform/network/sockets.h"

namespace zar {

namespace {

// One row of the table. A new code goes where its number belongs, not at the end: the socket
// codes, which begin at 10004, stand behind the Win32 codes for that reason. The check below the
// table lets equal neighbours pass, since neither is less than the other, but the search stops at
// the first of them, and the words of the second would never be found.
struct Text {
    // The key of the search. The number decides the place of a row, not the name:
    // ERROR_OUTOFMEMORY is 14 and so stands between 8 and 15.
    DWORD code;
    // A view of a literal, which owns nothing and can be handed out without a copy. Words need not
    // be unique: codes 39 and 112 both say that the disk is full, so a text does not lead back to
    // one code.
    std::string_view words;
};

// clang-format off
constexpr Text texts[] = {
    {ERROR_SUCCESS, "No error."},
    {ERROR_INVALID_FUNCTION, "This object does not know the request."},
    {ERROR_FILE_NOT_FOUND, "There is no such file."},
    {ERROR_PATH_NOT_FOUND, "There is no such directory."},
    {ERROR_TOO_MANY_OPEN_FILES, "Too many files are open."},
    {ERROR_ACCESS_DENIED, "The access is not permitted."},
    {ERROR_INVALID_HANDLE, "The handle is not open or is of another kind."},
    {ERROR_NOT_ENOUGH_MEMORY, "There is not enough memory."},
    {ERROR_OUTOFMEMORY, "There is not enough memory."},
    {ERROR_INVALID_DRIVE, "There is no such drive."},
    {ERROR_NOT_SAME_DEVICE, "The two names lie on different file systems."},
    {ERROR_NO_MORE_FILES, "There are no more files."},
    {ERROR_WRITE_PROTECT, "The file system is read-only."},
    {ERROR_NOT_READY, "The device is not ready."},
    {ERROR_WRITE_FAULT, "The device failed to write."},
    {ERROR_READ_FAULT, "The device failed to read."},
    {ERROR_GEN_FAILURE, "The device does not work."},
    {ERROR_SHARING_VIOLATION, "The file is in use."},
    {ERROR_LOCK_VIOLATION, "A part of the file is locked."},
    {ERROR_HANDLE_EOF, "The end of the file is reached."},
    {ERROR_HANDLE_DISK_FULL, "The disk is full."},
    {ERROR_NOT_SUPPORTED, "The request is not supported here."},
    {ERROR_BAD_NETPATH, "The computer was not found in the network."},
    {ERROR_UNEXP_NET_ERR, "The network failed."},
    {ERROR_NETNAME_DELETED, "The connection to the share is lost."},
    {ERROR_BAD_NET_NAME, "The computer has no such share."},
    {ERROR_FILE_EXISTS, "The file exists."},
    {ERROR_CANNOT_MAKE, "The file or directory can't be made."},
    {ERROR_INVALID_PARAMETER, "A parameter is not valid."},
    {ERROR_BROKEN_PIPE, "The other end of the pipe is closed."},
    {ERROR_DISK_FULL, "The disk is full."},
    {ERROR_CALL_NOT_IMPLEMENTED, "The function does not exist here."},
    {ERROR_SEM_TIMEOUT, "The time for the request is over."},
    {ERROR_INSUFFICIENT_BUFFER, "The buffer is too small."},
    {ERROR_INVALID_NAME, "The name is not valid."},
    {ERROR_MOD_NOT_FOUND, "The library was not found."},
    {ERROR_PROC_NOT_FOUND, "The library has no such function."},
    {ERROR_NEGATIVE_SEEK, "A position before the file's begin was asked for."},
    {ERROR_DIR_NOT_ROOT, "The directory is not the root of a volume."},
    {ERROR_DIR_NOT_EMPTY, "The directory is not empty."},
    {ERROR_NOT_LOCKED, "This part of the file is not locked."},
    {ERROR_BAD_PATHNAME, "The path is not valid."},
    {ERROR_BUSY, "The object is busy."},
    {ERROR_ALREADY_EXISTS, "An object of this name exists."},
    {ERROR_ENVVAR_NOT_FOUND, "There is no such environment variable."},
    {ERROR_FILENAME_EXCED_RANGE, "The name is too long."},
    {ERROR_FILE_TOO_LARGE, "The file system takes no file of this size."},
    {ERROR_BAD_PIPE, "The pipe is in another state."},
    {ERROR_PIPE_BUSY, "All instances of the pipe are in use."},
    {ERROR_NO_DATA, "The pipe is being closed."},
    {ERROR_PIPE_NOT_CONNECTED, "Nobody is at the other end of the pipe."},
    {ERROR_MORE_DATA, "There is more data than was asked for."},
    {ERROR_NO_MORE_ITEMS, "There are no more entries."},
    {ERROR_DIRECTORY, "The name is not that of a directory."},
    {ERROR_NOT_OWNER, "The caller does not hold the mutex."},
    {ERROR_UNTRUSTED_MOUNT_POINT, "A link of another user is on the way."},
    {ERROR_PIPE_CONNECTED, "Somebody is at the other end of the pipe already."},
    {ERROR_OPERATION_ABORTED, "The operation was ended by a stop request."},
    {ERROR_NOACCESS, "The memory can't be used for this."},
    {ERROR_UNRECOGNIZED_VOLUME, "The volume holds no known file system."},
    {ERROR_FILE_INVALID, "The file was changed from outside while it was open."},
    {ERROR_BADDB, "The registry is damaged."},
    {ERROR_BADKEY, "The registry key is not valid."},
    {ERROR_KEY_HAS_CHILDREN, "The registry key has other keys below it."},
    {ERROR_DEPENDENT_SERVICES_RUNNING, "Other services that still run need this one."},
    {ERROR_SERVICE_ALREADY_RUNNING, "The service runs already."},
    {ERROR_SERVICE_DOES_NOT_EXIST, "There is no such service."},
    {ERROR_SERVICE_NOT_ACTIVE, "The service does not run."},
    {ERROR_NO_UNICODE_TRANSLATION, "The text has characters that the other code page lacks."},
    {ERROR_IO_DEVICE, "The device failed to read or write."},
    {ERROR_POSSIBLE_DEADLOCK, "Waiting here would never end."},
    {ERROR_BAD_DEVICE, "The device name is not valid."},
    {ERROR_NO_NETWORK, "There is no network."},
    {ERROR_CANCELLED, "The user ended the operation."},
    {ERROR_USER_MAPPED_FILE, "A program has this part of the file in its memory."},
    {ERROR_CONNECTION_REFUSED, "The other computer refused the connection."},
    {ERROR_NOT_ALL_ASSIGNED, "Not all of the privileges are held."},
    {ERROR_INVALID_OWNER, "The object can't belong to this owner."},
    {ERROR_NO_SUCH_PRIVILEGE, "There is no such privilege."},
    {ERROR_PRIVILEGE_NOT_HELD, "A privilege is missing for this."},
    {ERROR_NO_SUCH_USER, "There is no such user."},
    {ERROR_LOGON_FAILURE, "User name or password are wrong."},
    {ERROR_NONE_MAPPED, "The name belongs to no account."},
    {ERROR_INVALID_ACL, "The access list is damaged."},
    {ERROR_INVALID_SID, "The account number is damaged."},
    {ERROR_INVALID_SECURITY_DESCR, "The security descriptor is damaged."},
    {ERROR_FILE_CORRUPT, "The file is damaged."},
    {ERROR_DISK_CORRUPT, "The file system is damaged."},
    {ERROR_UNRECOGNIZED_MEDIA, "The disk holds no known format."},
    {ERROR_RESOURCE_TYPE_NOT_FOUND, "There is no such resource."},
    {ERROR_CANT_ACCESS_FILE, "The file can't be opened on this system."},
    {ERROR_CANT_RESOLVE_FILENAME, "The links on the way to this name lead nowhere."},
    {ERROR_NOT_A_REPARSE_POINT, "The object is not a link."},
    {ERROR_INVALID_REPARSE_DATA, "The link's data are not valid."},
    {ERROR_REPARSE_TAG_INVALID, "The link is of an unknown kind."},
    {ERROR_DECRYPTION_FAILED, "The file can't be deciphered."},
    {WSAEINTR, "The wait was ended."},
    {WSAEACCES, "The access is not permitted."},
    {WSAEINVAL, "The system can't use this address."},
    {WSAEMFILE, "Too many sockets are open."},
    {WSAEWOULDBLOCK, "The network is not ready yet."},
    {WSAENOTSOCK, "The socket is closed."},
    {WSAEADDRINUSE, "The address is in use."},
    {WSAEADDRNOTAVAIL, "This computer does not have the address."},
    {WSAENETDOWN, "The network is down."},
    {WSAENETUNREACH, "The network can't be reached."},
    {WSAECONNABORTED, "The connection was aborted."},
    {WSAECONNRESET, "The other side has closed the connection."},
    {WSAENOBUFS, "There is not enough memory for the network."},
    {WSAESHUTDOWN, "The connection is closed."},
    {WSAETIMEDOUT, "There was no answer in time."},
    {WSAECONNREFUSED, "Nobody answers at this address and port."},
    {WSAEHOSTDOWN, "The computer is down."},
    {WSAEHOSTUNREACH, "The computer can't be reached."},
    {WSAHOST_NOT_FOUND, "The computer's name is unknown."},
    {WSATRY_AGAIN, "The name server does not answer."},
    {WSANO_RECOVERY, "The name server failed."},
    {WSANO_DATA, "The name has no address."},
};
// clang-format on

static_assert(std::is_sorted(std::begin(texts), std::end(texts),
                             [](const Text& one, const Text& other) { return one.code < other.code; }));

}  // namespace

// The table is asked first because the two sets of numbers overlap: 33 is ERROR_LOCK_VIOLATION
// here and EDOM in Linux, and a caller with 33 gets the words about the locked file. 0 has a row
// as well, so success gives a text and not an empty one.
std::string_view errorText(DWORD code) {
    // Gives the first row whose code is not less than the wanted one. The comparison takes a row
    // and then a number because lower_bound passes the element first and the value second.
    const Text* text = std::lower_bound(std::begin(texts), std::end(texts), code,
                                        [](const Text& each, DWORD wanted) { return each.code < wanted; });
    // A code in a gap ends at the next higher row: 10 lies between 8 and 14 and stops at 14, so
    // the codes must be compared before the words are taken. A code above the last row ends behind
    // the table, where there is nothing to read, so the test for the end has to stand first.
    if (text != std::end(texts) && text->code == code) return text->words;
    // This glibc function answers null for a number it does not know, unlike strerror, which makes
    // up a text and would hide that there is none. Its texts are not translated, so they stay
    // English under every locale, like those of the table. A code above 0x7FFFFFFF turns negative
    // in the cast and is unknown there too.
    const char* const ofLibrary = strerrordesc_np(static_cast<int>(code));
    // Null must not reach the constructor of string_view, which would look for a terminator at
    // that address.
    return ofLibrary ? ofLibrary : std::string_view();
}

}  // namespace zar
