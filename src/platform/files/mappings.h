// Memory that is a file, and memory that processes share by name.
#pragma once

#include <ctime>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/types.h"

inline constexpr DWORD PAGE_READONLY = 0x02;
inline constexpr DWORD PAGE_READWRITE = 0x04;
inline constexpr DWORD PAGE_WRITECOPY = 0x08;

inline constexpr DWORD FILE_MAP_COPY = 1;
inline constexpr DWORD FILE_MAP_WRITE = 2;
inline constexpr DWORD FILE_MAP_READ = 4;
inline constexpr DWORD FILE_MAP_ALL_ACCESS = 0xF001F;

// Answers null on failure. Size 0 is the file's size; an empty file gives ERROR_FILE_INVALID. With
// INVALID_HANDLE_VALUE the memory has no file: a name then lets other processes open
// it, and last error ERROR_ALREADY_EXISTS tells that it existed. It vanishes with its last handle.
HANDLE CreateFileMappingW(HANDLE file, const SECURITY_ATTRIBUTES* security, DWORD protection, DWORD sizeHigh,
                          DWORD sizeLow, const WCHAR* name);
HANDLE OpenFileMappingW(DWORD access, BOOL inherit, const WCHAR* name);

// The offset is a multiple of the allocation granularity (65536). Count 0 maps all
// the rest. Where the file shrinks under a view, the view reads as zeros.
void* MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, std::size_t count);
BOOL UnmapViewOfFile(const void* view);

namespace zar {

// For who has mapped a file by other means. Where its disk has failed, or has no room for what
// changes, a write to such memory ends the process: false tells so before.
bool canWriteMapped(void* start, std::size_t size);
// From now on it can be read whatever becomes of the disk, as far as this user may keep memory.
void keepMapped(const void* start, std::size_t size);

// Programs that write to a file through their memory, as LMDB does. The first write to a page gives the file
// a new date, and later ones none until that page lies on the disk: who notes the date in between, and has
// read the file, hears nothing of them.
//
// 0 when nobody has the file open to write, or has it in his memory so; else errno, also where that can't be
// told.
int whyNoLease(int descriptor);
// Somebody else has it open, too, to read or to write, as far as the system tells.
bool isOpenElsewhere(HANDLE file);

// Whether the system has brought the pages of a file that was changed then to the disk.
bool isSettled(std::time_t changed);

// From now on each write gives this open file a new date. Nothing is done for those that are settled, or that
// nobody writes to.
void settleDates(HANDLE file);

}  // namespace zar
