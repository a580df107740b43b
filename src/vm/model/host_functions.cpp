/*
 * Loads the host library for its first user, fills the function table from it, and frees it after
 * the last. A mutex guards the count and the table's filling; readers get the table through the
 * atomic pointer present_.
 */
#include "vm/model/host_functions.h"

#include <utility>

#include "base/trace/trace.h"
#include "platform/errors.h"

namespace zar {
namespace {

constexpr const WCHAR libraryName[] = u"krvvisdk.dll";

template <class Function>
bool visdkGetProcAddress(HMODULE library, const char* name, Function*& slot) {
    slot = reinterpret_cast<Function*>(GetProcAddress(library, name));
    if (!slot) ZAR_TRACE(TR_VMVI, "GetProcAddress for %s failed with %d\n", name, GetLastError());
    return slot;
}

// Each table entry becomes one lookup joined by &&, so the first missing name ends the search and
// fails the whole; the closing true completes the chain.
bool bind(HMODULE library, visdkFunctionTable& table) {
#define FUNCTION(name, ...) visdkGetProcAddress(library, #name, table.name)&&
#define FACTORY(type) FUNCTION(new##type)
    return
#include "vm/model/host_functions_table.h"
        true;
#undef FUNCTION
#undef FACTORY
}

}  // namespace

HostLibrary::~HostLibrary() {
    if (library_) FreeLibrary(library_);
}

HostLibrary::Problem HostLibrary::load() {
    const TraceScope trace("LoadVISDKApi");
    const std::lock_guard lock(mutex_);
    if (!users_) {
        library_ = LoadLibraryW(libraryName);
        if (!library_) {
            const DWORD error = GetLastError();
            ZAR_TRACE(TR_VMVI, "dlopen error %d\n", error);
            return error == ERROR_DLL_NOT_FOUND ? Problem::lacksOthers : Problem::isMissing;
        }
        if (!bind(library_, table_)) {
            ZAR_TRACE(TR_VMVI, "dlsym error %d\n", GetLastError());
            FreeLibrary(std::exchange(library_, nullptr));
            return Problem::isIncomplete;
        }
        // Published only once the table is full, so that functions() can't hand out a half-filled
        // one.
        present_ = &table_;
    }
    ++users_;
    return Problem::none;
}

void HostLibrary::unload() {
    const TraceScope trace("UnLoadKRVApi");
    const std::lock_guard lock(mutex_);
    if (!users_ || --users_) return;
    // The logout has to come before FreeLibrary, since its code lies in the library.
    if (binding) (void)table_.visdkLogout(binding);  // a host has only so many sessions
    present_ = nullptr;
    FreeLibrary(std::exchange(library_, nullptr));
}

}  // namespace zar
