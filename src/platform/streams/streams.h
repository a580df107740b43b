// Everything an object holds, as one stream (BackupRead and its siblings), and the
// list of its named streams.
//
// Named streams are extended attributes: a stream "s" is the attribute "user.s";
// attributes of other kinds, such as "security.capability", appear under their whole
// name. A stream too large for the file system's attributes lies in the machine
// directory. ACLs and the layer's own attributes are no streams.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/types.h"

// Stream kinds of the 20-byte header: kind, attributes, 64-bit size, length of the
// name in bytes; all little-endian. The name and the data follow it.
inline constexpr DWORD BACKUP_DATA = 1;
inline constexpr DWORD BACKUP_EA_DATA = 2;
inline constexpr DWORD BACKUP_SECURITY_DATA = 3;
inline constexpr DWORD BACKUP_ALTERNATE_DATA = 4;
inline constexpr DWORD BACKUP_LINK = 5;
inline constexpr DWORD BACKUP_REPARSE_DATA = 8;
inline constexpr DWORD BACKUP_SPARSE_BLOCK = 9;

inline constexpr DWORD STREAM_CONTAINS_SECURITY = 2;
inline constexpr DWORD STREAM_SPARSE_ATTRIBUTE = 8;

// The context starts as null, lives across the calls of one object and is freed by
// a call with `abort`. Success with 0 bytes is the end.
BOOL BackupRead(HANDLE file, BYTE* buffer, DWORD count, DWORD* done, BOOL abort, BOOL processSecurity,
                void** context);

// Skips data of the current stream, at most to its end. A skip that hits the end is
// a success when it was asked for exactly.
BOOL BackupSeek(HANDLE file, DWORD low, DWORD high, DWORD* doneLow, DWORD* doneHigh, void** context);

// Takes the stream in pieces of any size.
BOOL BackupWrite(HANDLE file, const BYTE* buffer, DWORD count, DWORD* done, BOOL abort, BOOL processSecurity,
                 void** context);

// "::$DATA" for the file's own data, ":name:$DATA" for the others; ERROR_HANDLE_EOF when there is none.
struct WIN32_FIND_STREAM_DATA {
    LARGE_INTEGER StreamSize;
    WCHAR cStreamName[MAX_PATH + 36] = {};
};
enum STREAM_INFO_LEVELS { FindStreamInfoStandard = 0 };
HANDLE FindFirstStreamW(const WCHAR* name, STREAM_INFO_LEVELS level, WIN32_FIND_STREAM_DATA* found,
                        DWORD flags);
BOOL FindNextStreamW(HANDLE search, WIN32_FIND_STREAM_DATA* found);

namespace zar {

struct NamedStream {
    std::u16string name;
    std::uint64_t size = 0;
    std::vector<BYTE> value;  // empty when it lies in the machine directory
};

// All of an object at once, in the order of their names. Answers 0 or a Win32 code; an
// object or a file system without attributes has none.
DWORD listNamedStreams(std::u16string_view path, std::vector<NamedStream>& streams);

// The same of what is open, whatever has its name by now.
DWORD listStreamsOf(HANDLE file, std::vector<NamedStream>& streams);
// As CreateFileW does it with "name:stream".
HANDLE openStreamOf(HANDLE file, std::u16string_view stream, DWORD access, DWORD disposition);
DWORD removeStreamOf(HANDLE file, std::u16string_view stream);

}  // namespace zar
