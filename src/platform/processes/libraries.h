// Libraries that the engine loads at run time. Those that the platform answers for
// are built in; others are shared objects of their own, found by path. Every loader
// of the engine comes through here, so one table decides what is present.
#pragma once

#include <span>
#include <string_view>

#include "platform/types.h"

using HMODULE = HANDLE;
using FARPROC = void (*)();

// The name is taken without case, with or without a directory. Null with last error
// ERROR_MOD_NOT_FOUND when there is none, and ERROR_DLL_NOT_FOUND when it lacks what it needs itself.
HMODULE LoadLibraryW(const WCHAR* name);
inline constexpr DWORD ERROR_DLL_NOT_FOUND = 1157;
FARPROC GetProcAddress(HMODULE module, const char* function);  // null with ERROR_PROC_NOT_FOUND
BOOL FreeLibrary(HMODULE module);

namespace zar {

struct LibraryFunction {
    const char* name;
    FARPROC address;
};

template <class Function>
LibraryFunction exported(const char* name, Function* function) {
    return {name, reinterpret_cast<FARPROC>(function)};
}

// A library that exists while this object does. It hides a built-in one of the same
// name; without functions it makes that name absent.
class LibraryInPlace : NoCopy {
public:
    LibraryInPlace(std::u16string_view name, std::span<const LibraryFunction> functions);
    ~LibraryInPlace();

private:
    std::size_t id_;
};

bool isBuiltIn(std::u16string_view name);

}  // namespace zar
