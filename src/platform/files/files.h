// Files and directories by their Windows names. Each call answers as its
// Windows namesake does and leaves a Win32 code as the thread's last error.
//
// Names may be 6256 characters long, with or without the prefix "\\?\". They
// mean exactly the object spelled so, see Machine::setCaseSensitive. A symbolic
// link is an object of its own: calls that take a name act on the link, except
// CreateFileW without FILE_FLAG_OPEN_REPARSE_POINT. Share modes bind all handles of
// this process.
#pragma once

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/types.h"

// clang-format off
// Access
inline constexpr DWORD GENERIC_READ = 0x80000000;
inline constexpr DWORD GENERIC_WRITE = 0x40000000;
inline constexpr DWORD GENERIC_EXECUTE = 0x20000000;
inline constexpr DWORD GENERIC_ALL = 0x10000000;
inline constexpr DWORD ACCESS_SYSTEM_SECURITY = 0x01000000;
inline constexpr DWORD SYNCHRONIZE = 0x00100000;
inline constexpr DWORD WRITE_OWNER = 0x00080000;
inline constexpr DWORD WRITE_DAC = 0x00040000;
inline constexpr DWORD READ_CONTROL = 0x00020000;
inline constexpr DWORD DELETE = 0x00010000;
inline constexpr DWORD FILE_READ_DATA = 0x1;
inline constexpr DWORD FILE_WRITE_DATA = 0x2;
inline constexpr DWORD FILE_APPEND_DATA = 0x4;
inline constexpr DWORD FILE_EXECUTE = 0x20;
inline constexpr DWORD FILE_READ_ATTRIBUTES = 0x80;
inline constexpr DWORD FILE_WRITE_ATTRIBUTES = 0x100;

// Sharing
inline constexpr DWORD FILE_SHARE_READ = 1;
inline constexpr DWORD FILE_SHARE_WRITE = 2;
inline constexpr DWORD FILE_SHARE_DELETE = 4;

// Creation disposition
inline constexpr DWORD CREATE_NEW = 1;
inline constexpr DWORD CREATE_ALWAYS = 2;
inline constexpr DWORD OPEN_EXISTING = 3;
inline constexpr DWORD OPEN_ALWAYS = 4;
inline constexpr DWORD TRUNCATE_EXISTING = 5;

// Flags
inline constexpr DWORD FILE_FLAG_WRITE_THROUGH = 0x80000000;
inline constexpr DWORD FILE_FLAG_NO_BUFFERING = 0x20000000;
inline constexpr DWORD FILE_FLAG_SEQUENTIAL_SCAN = 0x08000000;
inline constexpr DWORD FILE_FLAG_DELETE_ON_CLOSE = 0x04000000;
inline constexpr DWORD FILE_FLAG_BACKUP_SEMANTICS = 0x02000000;    // opens directories too
inline constexpr DWORD FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;  // the link, not what it names

// Attributes
inline constexpr DWORD FILE_ATTRIBUTE_READONLY = 0x1;
inline constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x2;
inline constexpr DWORD FILE_ATTRIBUTE_SYSTEM = 0x4;
inline constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
inline constexpr DWORD FILE_ATTRIBUTE_ARCHIVE = 0x20;
inline constexpr DWORD FILE_ATTRIBUTE_DEVICE = 0x40;  // a device, pipe or socket: never backed up, never opened for data
inline constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;
inline constexpr DWORD FILE_ATTRIBUTE_TEMPORARY = 0x100;
inline constexpr DWORD FILE_ATTRIBUTE_SPARSE_FILE = 0x200;
inline constexpr DWORD FILE_ATTRIBUTE_REPARSE_POINT = 0x400;
inline constexpr DWORD FILE_ATTRIBUTE_COMPRESSED = 0x800;
inline constexpr DWORD FILE_ATTRIBUTE_OFFLINE = 0x1000;
inline constexpr DWORD FILE_ATTRIBUTE_NOT_CONTENT_INDEXED = 0x2000;
inline constexpr DWORD FILE_ATTRIBUTE_ENCRYPTED = 0x4000;
inline constexpr DWORD INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;

// File pointer
inline constexpr DWORD FILE_BEGIN = 0;
inline constexpr DWORD FILE_CURRENT = 1;
inline constexpr DWORD FILE_END = 2;
inline constexpr DWORD INVALID_SET_FILE_POINTER = 0xFFFFFFFF;
inline constexpr DWORD INVALID_FILE_SIZE = 0xFFFFFFFF;

// GetFileType
inline constexpr DWORD FILE_TYPE_UNKNOWN = 0;
inline constexpr DWORD FILE_TYPE_DISK = 1;
inline constexpr DWORD FILE_TYPE_CHAR = 2;
inline constexpr DWORD FILE_TYPE_PIPE = 3;

// MoveFileExW
inline constexpr DWORD MOVEFILE_REPLACE_EXISTING = 1;
inline constexpr DWORD MOVEFILE_COPY_ALLOWED = 2;
inline constexpr DWORD MOVEFILE_DELAY_UNTIL_REBOOT = 4;
inline constexpr DWORD MOVEFILE_WRITE_THROUGH = 8;

// LockFileEx
inline constexpr DWORD LOCKFILE_FAIL_IMMEDIATELY = 1;
inline constexpr DWORD LOCKFILE_EXCLUSIVE_LOCK = 2;
// clang-format on

// Where one call reads, writes or locks; the file pointer is neither used nor moved.
struct OVERLAPPED {
    DWORD Offset = 0;
    DWORD OffsetHigh = 0;
};

// Opening. Directories open with FILE_FLAG_BACKUP_SEMANTICS only; "f:s" opens the
// named stream s and creates f where the disposition creates. What writes a file anew
// takes the place of a link with FILE_FLAG_OPEN_REPARSE_POINT, and goes through it
// without: a restore needs the flag. A new file opened with WRITE_DAC is its owner's
// alone until its protection is set.
HANDLE CreateFileW(const WCHAR* name, DWORD access, DWORD share, const SECURITY_ATTRIBUTES* security,
                   DWORD disposition, DWORD flagsAndAttributes, HANDLE templateFile);

// Success with 0 bytes is the end of the file.
BOOL ReadFile(HANDLE file, void* buffer, DWORD count, DWORD* done, OVERLAPPED* at);
BOOL WriteFile(HANDLE file, const void* buffer, DWORD count, DWORD* done, OVERLAPPED* at);
BOOL FlushFileBuffers(HANDLE file);

DWORD SetFilePointer(HANDLE file, LONG distance, LONG* distanceHigh, DWORD method);
BOOL SetFilePointerEx(HANDLE file, LARGE_INTEGER distance, LARGE_INTEGER* position, DWORD method);
BOOL SetEndOfFile(HANDLE file);  // at the file pointer; what is added takes no room on disk
DWORD GetFileSize(HANDLE file, DWORD* high);
BOOL GetFileSizeEx(HANDLE file, LARGE_INTEGER* size);
DWORD GetFileType(HANDLE file);

// Times that are null, zero or all ones stay as they are. The creation time of a
// file that never got one is its last write time.
BOOL GetFileTime(HANDLE file, FILETIME* creation, FILETIME* lastAccess, FILETIME* lastWrite);
BOOL SetFileTime(HANDLE file, const FILETIME* creation, const FILETIME* lastAccess,
                 const FILETIME* lastWrite);

// Byte ranges belong to the handle and vanish with it, in this process as among
// others. A range that any handle holds, this one included, gives ERROR_LOCK_VIOLATION.
BOOL LockFile(HANDLE file, DWORD offset, DWORD offsetHigh, DWORD count, DWORD countHigh);
BOOL UnlockFile(HANDLE file, DWORD offset, DWORD offsetHigh, DWORD count, DWORD countHigh);
BOOL LockFileEx(HANDLE file, DWORD flags, DWORD reserved, DWORD count, DWORD countHigh, OVERLAPPED* at);
BOOL UnlockFileEx(HANDLE file, DWORD reserved, DWORD count, DWORD countHigh, OVERLAPPED* at);

struct WIN32_FILE_ATTRIBUTE_DATA {
    DWORD dwFileAttributes = 0;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD nFileSizeHigh = 0;
    DWORD nFileSizeLow = 0;
};
struct BY_HANDLE_FILE_INFORMATION : WIN32_FILE_ATTRIBUTE_DATA {
    DWORD dwVolumeSerialNumber = 0;
    DWORD nNumberOfLinks = 0;
    DWORD nFileIndexHigh = 0;
    DWORD nFileIndexLow = 0;
};
BOOL GetFileInformationByHandle(HANDLE file, BY_HANDLE_FILE_INFORMATION* information);

enum FILE_INFO_BY_HANDLE_CLASS {
    FileBasicInfo = 0,
    FileStandardInfo = 1,
    FileAllocationInfo = 5,
    FileAttributeTagInfo = 9
};
struct FILE_BASIC_INFO {
    LARGE_INTEGER CreationTime;
    LARGE_INTEGER LastAccessTime;
    LARGE_INTEGER LastWriteTime;
    LARGE_INTEGER ChangeTime;
    DWORD FileAttributes = 0;
};
struct FILE_STANDARD_INFO {
    LARGE_INTEGER AllocationSize;
    LARGE_INTEGER EndOfFile;
    DWORD NumberOfLinks = 0;
    bool DeletePending = false;
    bool Directory = false;
};
struct FILE_ATTRIBUTE_TAG_INFO {
    DWORD FileAttributes = 0;
    DWORD ReparseTag = 0;
};
BOOL GetFileInformationByHandleEx(HANDLE file, FILE_INFO_BY_HANDLE_CLASS what, void* information, DWORD size);

// FileAllocationInfo only: takes disk space for the file to grow to that size, which it does not yet.
// ERROR_DISK_FULL when there is none, ERROR_NOT_SUPPORTED where that can't be had ahead.
struct FILE_ALLOCATION_INFO {
    LARGE_INTEGER AllocationSize;
};
BOOL SetFileInformationByHandle(HANDLE file, FILE_INFO_BY_HANDLE_CLASS what, const void* information,
                                DWORD size);

// Attributes by name
enum GET_FILEEX_INFO_LEVELS { GetFileExInfoStandard = 0 };
DWORD GetFileAttributesW(const WCHAR* name);
BOOL GetFileAttributesExW(const WCHAR* name, GET_FILEEX_INFO_LEVELS level, WIN32_FILE_ATTRIBUTE_DATA* data);
BOOL SetFileAttributesW(const WCHAR* name, DWORD attributes);

// Bytes on disk. A low half of all ones is an error only when the last error is not 0.
DWORD GetCompressedFileSizeW(const WCHAR* name, DWORD* high);

// Searching. "dir\*" lists "." and ".." first; a name without wildcards finds that
// one object. No match is 2, a missing directory 3, the end of a search 18. Names
// that 259 units can't hold don't occur; directory_reader.h lists faster and tells more.
struct WIN32_FIND_DATAW : WIN32_FILE_ATTRIBUTE_DATA {
    DWORD dwReserved0 = 0;  // the reparse tag
    DWORD dwReserved1 = 0;
    WCHAR cFileName[MAX_PATH] = {};
    WCHAR cAlternateFileName[14] = {};
};
HANDLE FindFirstFileW(const WCHAR* pattern, WIN32_FIND_DATAW* found);
BOOL FindNextFileW(HANDLE search, WIN32_FIND_DATAW* found);
BOOL FindClose(HANDLE search);

// Making, moving, removing
BOOL CreateDirectoryW(const WCHAR* name, const SECURITY_ATTRIBUTES* security);
BOOL RemoveDirectoryW(const WCHAR* name);
BOOL DeleteFileW(const WCHAR* name);
// To another drive by copying; an existing target gives ERROR_ALREADY_EXISTS.
BOOL MoveFileW(const WCHAR* from, const WCHAR* to);
BOOL MoveFileExW(const WCHAR* from, const WCHAR* to, DWORD flags);
BOOL CopyFileW(const WCHAR* from, const WCHAR* to, BOOL failIfExists);  // data, streams, times, attributes

// Makes an empty file "DIRECTORY\PREnnnn.tmp" and answers nnnn; a given number other
// than 0 is used as it is and makes no file. `name` takes MAX_PATH units.
UINT GetTempFileNameW(const WCHAR* directory, const WCHAR* prefix, UINT unique, WCHAR* name);

// No file system here has short names (50) or encrypts for Windows (50).
BOOL SetFileShortNameW(HANDLE file, const WCHAR* name);
BOOL EncryptFileW(const WCHAR* name);

namespace zar {

// Does what MoveFileExW left for the next start, and forgets it. The engine calls
// this once when it starts. Answers how many entries failed; they are kept.
unsigned applyPendingRenames();

}  // namespace zar
