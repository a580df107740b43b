// Facts about the machine and the process, as the engine expects them of Windows.
// Directories and environment have drive form: paths are translated at this door.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"

// The name of the machine directory: at most 15 characters, and never changed by
// itself, for it names every file space on the server. `size` counts characters:
// room in, length out; ERROR_BUFFER_OVERFLOW and the room needed when there is too little.
BOOL GetComputerNameW(WCHAR* buffer, DWORD* size);

enum COMPUTER_NAME_FORMAT : UINT {
    ComputerNameNetBIOS = 0,
    ComputerNameDnsHostname = 1,
    ComputerNameDnsDomain = 2,
    ComputerNameDnsFullyQualified = 3,
    ComputerNamePhysicalNetBIOS = 4,
    ComputerNamePhysicalDnsHostname = 5,
    ComputerNamePhysicalDnsDomain = 6,
    ComputerNamePhysicalDnsFullyQualified = 7,
};
BOOL GetComputerNameExW(COMPUTER_NAME_FORMAT format, WCHAR* buffer, DWORD* size);

// Version 6.3, a server, wherever it is asked.
inline constexpr WORD VER_NT_WORKSTATION = 1;
inline constexpr WORD VER_NT_DOMAIN_CONTROLLER = 2;
inline constexpr WORD VER_NT_SERVER = 3;

struct OSVERSIONINFOEXW {
    DWORD dwOSVersionInfoSize = sizeof(OSVERSIONINFOEXW);
    DWORD dwMajorVersion = 0;
    DWORD dwMinorVersion = 0;
    DWORD dwBuildNumber = 0;
    DWORD dwPlatformId = 0;
    WCHAR szCSDVersion[128] = {};
    WORD wServicePackMajor = 0;
    WORD wServicePackMinor = 0;
    WORD wSuiteMask = 0;
    BYTE wProductType = 0;
    BYTE wReserved = 0;
};
DWORD GetVersion();
BOOL GetVersionExW(OSVERSIONINFOEXW* info);

BOOL IsWow64Process(HANDLE process, BOOL* wow64);

inline constexpr WORD PROCESSOR_ARCHITECTURE_INTEL = 0;
inline constexpr WORD PROCESSOR_ARCHITECTURE_AMD64 = 9;
inline constexpr WORD PROCESSOR_ARCHITECTURE_ARM64 = 12;
struct SYSTEM_INFO {
    WORD wProcessorArchitecture;
    DWORD dwPageSize;
    DWORD dwNumberOfProcessors;
    DWORD dwAllocationGranularity;
};
void GetSystemInfo(SYSTEM_INFO* info);

// These answer the length without the terminator, or the room needed, terminator
// included, when there is too little; 0 is a failure.
UINT GetSystemDirectoryW(WCHAR* buffer, UINT size);
DWORD GetTempPathW(DWORD size, WCHAR* buffer);  // ends in a backslash

// Looks beside the program, in the system directory, in the current one and on the
// search path; a built-in library is found in the system directory. 0 with last
// error ERROR_FILE_NOT_FOUND when it is nowhere.
DWORD SearchPathW(const WCHAR* path, const WCHAR* file, const WCHAR* extension, DWORD size, WCHAR* buffer,
                  WCHAR** filePart);

// Names are told apart without case where no exact one exists. The names that only
// Windows has (TEMP, SYSTEMDRIVE, SYSTEMROOT, COMSPEC, ALLUSERSPROFILE, USERNAME,
// COMPUTERNAME) have their answers unless the environment sets them. PATH is a list
// with semicolons. 0 with last error ERROR_ENVVAR_NOT_FOUND when there is none.
DWORD GetEnvironmentVariableW(const WCHAR* name, WCHAR* buffer, DWORD size);
BOOL SetEnvironmentVariableW(const WCHAR* name, const WCHAR* value);  // null removes it

// Puts values in place of %NAME%; unknown names stay. Answers the characters of the
// whole result with its terminator.
DWORD ExpandEnvironmentStringsW(const WCHAR* text, WCHAR* buffer, DWORD size);

DWORD GetThreadLocale();  // the language number of LANG, 1033 by default
DWORD GetUserDefaultUILanguage();
int GetUserDefaultLocaleName(WCHAR* buffer, int size);  // "en-US"

namespace zar {

std::u16string computerName();
std::u16string temporaryDirectory();  // ends in a backslash
std::optional<std::u16string> environmentVariable(std::u16string_view name);
std::u16string expandEnvironment(std::u16string_view text);

// What the process was started with, in drive form where a path was meant.
std::u16string programFile();

}  // namespace zar
