// The system's libraries that the engine loads when it starts instead of being linked
// with them. One that is not there is a normal answer: its functions are null, and
// callers ask before they call.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "platform/processes/libraries.h"

namespace zar {

// In the order in which they are loaded.
enum class SystemLibrary : std::uint8_t {
    removableStorage,
    directoryBackup,
    clusterVolumes,
    comCatalogue,
    network,
    security,
    fileReplication,
    fileProtection,
    certificates,
    directoryService,
    com,
    shadowCopy,
    recovery,
    virtualDisks,
    versions,
};
inline constexpr std::size_t systemLibraries = 15;

class SystemLibraries : NoCopy {
public:
    ~SystemLibraries();

    // 0 when all functions that the engine knows of were found, or when the library belongs to another
    // version of the system and nobody looked for it; rc::libraryMissing when it is missing,
    // rc::functionMissing when functions are.
    Rc load(SystemLibrary library);

    bool isLoaded(SystemLibrary library) const { return at(library) != nullptr; }

    // Null when library or function is missing. The caller names the function's type.
    template <class Function>
    Function* function(SystemLibrary library, const char* name) const {
        return reinterpret_cast<Function*>(find(library, name));
    }

    static std::u16string_view fileName(SystemLibrary library);

private:
    HMODULE at(SystemLibrary library) const { return modules_[static_cast<std::size_t>(library)]; }
    FARPROC find(SystemLibrary library, const char* name) const;

    std::array<HMODULE, systemLibraries> modules_{};
};

// Loading by name, for libraries that one room alone uses. Failures are mapped Win32 errors.
Rc DynaLoadLibrary(std::u16string_view name, HMODULE& module);
Rc DynaLoadFunction(HMODULE module, const char* name, FARPROC& function);

}  // namespace zar
