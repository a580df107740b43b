// Drives and volumes. Each mapped drive letter is one volume of type "NTFS"; file
// systems mounted below it belong to it, so there are no volume mount points.
#pragma once

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/types.h"

inline constexpr UINT DRIVE_UNKNOWN = 0;
inline constexpr UINT DRIVE_NO_ROOT_DIR = 1;
inline constexpr UINT DRIVE_REMOVABLE = 2;
inline constexpr UINT DRIVE_FIXED = 3;
inline constexpr UINT DRIVE_REMOTE = 4;
inline constexpr UINT DRIVE_CDROM = 5;
inline constexpr UINT DRIVE_RAMDISK = 6;

// File system flags
inline constexpr DWORD FILE_CASE_SENSITIVE_SEARCH = 0x1;
inline constexpr DWORD FILE_CASE_PRESERVED_NAMES = 0x2;
inline constexpr DWORD FILE_UNICODE_ON_DISK = 0x4;
inline constexpr DWORD FILE_PERSISTENT_ACLS = 0x8;
inline constexpr DWORD FILE_FILE_COMPRESSION = 0x10;
inline constexpr DWORD FILE_SUPPORTS_SPARSE_FILES = 0x40;
inline constexpr DWORD FILE_SUPPORTS_REPARSE_POINTS = 0x80;
inline constexpr DWORD FILE_SUPPORTS_ENCRYPTION = 0x20000;
inline constexpr DWORD FILE_NAMED_STREAMS = 0x40000;

UINT GetDriveTypeW(const WCHAR* root);  // 3 for a mapped drive, 1 for an unused letter
DWORD GetLogicalDrives();               // bit 0 is A:

// Lengths count characters. Any out may be null. A path that is not the root of a
// volume gives ERROR_DIR_NOT_ROOT.
BOOL GetVolumeInformationW(const WCHAR* root, WCHAR* label, DWORD labelLength, DWORD* serialNumber,
                           DWORD* maximumComponentLength, DWORD* flags, WCHAR* typeName,
                           DWORD typeNameLength);
BOOL GetDiskFreeSpaceExW(const WCHAR* directory, ULARGE_INTEGER* freeForCaller, ULARGE_INTEGER* total,
                         ULARGE_INTEGER* free);

BOOL GetVolumePathNameW(const WCHAR* path, WCHAR* volumePath, DWORD length);  // always "X:\"

// "\\?\Volume{...}\": stable for a device, and a path like any other.
BOOL GetVolumeNameForVolumeMountPointW(const WCHAR* root, WCHAR* name, DWORD length);
BOOL GetVolumePathNamesForVolumeNameW(const WCHAR* volumeName, WCHAR* names, DWORD length, DWORD* needed);

HANDLE FindFirstVolumeMountPointW(const WCHAR* root, WCHAR* name, DWORD length);  // none: ERROR_NO_MORE_FILES
BOOL FindNextVolumeMountPointW(HANDLE search, WCHAR* name, DWORD length);
BOOL FindVolumeMountPointClose(HANDLE search);

// "\Device\HarddiskVolume3" for "C:". Answers the characters stored, 0 on failure.
DWORD QueryDosDeviceW(const WCHAR* device, WCHAR* target, DWORD length);
