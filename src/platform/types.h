// The Windows types that the engine's code names, with the sizes they have there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/no_copy.h"

using BYTE = std::uint8_t;
using WORD = std::uint16_t;
using DWORD = std::uint32_t;
using DWORD64 = std::uint64_t;
using LONG = std::int32_t;
using ULONG = std::uint32_t;
using UINT = std::uint32_t;
using LONGLONG = std::int64_t;
using ULONGLONG = std::uint64_t;
using BOOL = std::int32_t;
using WCHAR = char16_t;
using HANDLE = void*;

inline constexpr BOOL TRUE = 1;
inline constexpr BOOL FALSE = 0;

// What opening a file answers when it fails; other calls answer null.
inline const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(~std::uintptr_t{0});

// 100 ns steps since 1601, in two halves.
struct FILETIME {
    DWORD dwLowDateTime = 0;
    DWORD dwHighDateTime = 0;

    friend constexpr bool operator==(const FILETIME&, const FILETIME&) = default;
};

struct LARGE_INTEGER {
    LONGLONG QuadPart = 0;
};
struct ULARGE_INTEGER {
    ULONGLONG QuadPart = 0;
};

// How a new object is protected. The descriptor is self-relative; none gives
// the object what the process gives everything it makes.
struct SECURITY_ATTRIBUTES {
    std::span<const BYTE> securityDescriptor;
    BOOL bInheritHandle = FALSE;
};

inline constexpr DWORD MAX_PATH = 260;
