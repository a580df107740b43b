// The functions that libzar.so exports: the streams of a file, one after the other, as the
// system's backup interface tells them. They follow its find-first, find-next, find-close
// convention: a context, TRUE or FALSE, and the thread's last error. Programs elsewhere
// know these names and layouts.
#pragma once

#include "platform/types.h"

extern "C" {

struct BackupStreamHeader {
    DWORD id, attributes;
    DWORD sizeLow, sizeHigh;  // of the data
    DWORD nameSize;           // in bytes
};
static_assert(sizeof(BackupStreamHeader) == 20);

inline constexpr DWORD backupStreamNameRoom = 2050;

struct BackupStreamFind {
    HANDLE file;
    void* backupContext;
    DWORD streamCount;                 // streams told so far
    DWORD headerLength;                // 20
    DWORD nameLength;                  // bytes of `name`
    DWORD skipLow, skipHigh;           // data of the current stream
    DWORD recordLow, recordHigh;       // its header, name and data
    WCHAR name[backupStreamNameRoom];  // without the first ':' and a last ":$DATA"
};

// Null with the last error set. The file of a context belongs to it, one handed in as well.
// 18 after the last stream, 234 for a name that has no room.
BackupStreamFind* FindFirstBackupStream(const WCHAR* fileName, BackupStreamHeader* header);
BackupStreamFind* FindFirstBackupStreamByHandle(HANDLE file, BackupStreamHeader* header);
BOOL FindNextBackupStream(BackupStreamFind* find, BackupStreamHeader* header);
BOOL FindCloseBackupStream(BackupStreamFind* find);

// A list of names that the caller made, all of it with malloc. Its first node is not told.
struct NamedStreamNode {
    DWORD value;
    DWORD nameSize;  // bytes, with the first ':'
    std::uint64_t reserved;
    NamedStreamNode* next;
    WCHAR name[1];  // begins with ':'
};
struct NamedStreamFind {
    void* block;  // freed with the context
    NamedStreamNode* current;
};
struct NamedStreamRecord {
    DWORD value;
    DWORD nameSize;  // as the node has it
    WCHAR name[1024];
};
static_assert(sizeof(NamedStreamRecord) == 2056);

BOOL FindNextNamedStream(NamedStreamFind* find, NamedStreamRecord* record, DWORD* error);
BOOL FindCloseNamedStream(NamedStreamFind* find, DWORD* error);
}
