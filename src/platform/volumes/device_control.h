// DeviceIoControl and the requests that it knows.
#pragma once

#include <array>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/types.h"

// clang-format off
inline constexpr DWORD FSCTL_LOCK_VOLUME = 0x90018;  // ERROR_ACCESS_DENIED while another handle holds it
inline constexpr DWORD FSCTL_UNLOCK_VOLUME = 0x9001C;
inline constexpr DWORD FSCTL_DISMOUNT_VOLUME = 0x90020;
inline constexpr DWORD FSCTL_SET_COMPRESSION = 0x9C040;           // ERROR_NOT_SUPPORTED
inline constexpr DWORD FSCTL_SET_REPARSE_POINT = 0x900A4;         // makes the object a symbolic link
inline constexpr DWORD FSCTL_GET_REPARSE_POINT = 0x900A8;         // 4390: not a reparse point
inline constexpr DWORD FSCTL_DELETE_REPARSE_POINT = 0x900AC;
inline constexpr DWORD FSCTL_SET_SPARSE = 0x900C4;                // always so
inline constexpr DWORD FSCTL_SET_ZERO_DATA = 0x980C8;
inline constexpr DWORD FSCTL_QUERY_ALLOCATED_RANGES = 0x940CF;    // ERROR_MORE_DATA when not all fit
inline constexpr DWORD IOCTL_DISK_GET_PARTITION_INFO_EX = 0x70048;
inline constexpr DWORD IOCTL_DISK_GET_LENGTH_INFO = 0x7405C;      // 1: the volume is no device of its own
inline constexpr DWORD IOCTL_VOLUME_ONLINE = 0x56C008;

inline constexpr WORD COMPRESSION_FORMAT_NONE = 0;
inline constexpr WORD COMPRESSION_FORMAT_DEFAULT = 1;
// clang-format on

struct FILE_ALLOCATED_RANGE_BUFFER {
    LARGE_INTEGER FileOffset;
    LARGE_INTEGER Length;
};
struct FILE_ZERO_DATA_INFORMATION {
    LARGE_INTEGER FileOffset;
    LARGE_INTEGER BeyondFinalZero;
};
struct PARTITION_INFORMATION_EX {
    DWORD PartitionStyle = 0;  // 0 MBR, 1 GPT, 2 none
    LARGE_INTEGER StartingOffset;
    LARGE_INTEGER PartitionLength;
    DWORD PartitionNumber = 0;
    BYTE RewritePartition = 0;
    std::array<BYTE, 16> PartitionType{};  // a GUID, of GPT partitions
};

struct OVERLAPPED;
BOOL DeviceIoControl(HANDLE device, DWORD request, const void* in, DWORD inSize, void* out, DWORD outSize,
                     DWORD* returned, OVERLAPPED* at);
