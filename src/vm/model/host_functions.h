// The way to the host of virtual machines: a library that is loaded when somebody asks for a machine. All
// that it can do is listed in one table (host_functions_table.h).
//
//     if (!LoadVISDKApi()) return rc::libraryMissing;  // and UnLoadKRVApi() at the end
//     Rc rc = visdk()->visdkLogin(vimP(), user, password);
//
// Narrow text is UTF-8.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <type_traits>
#include <vector>

#include "base/current.h"
#include "base/rc.h"
#include "base/secret.h"
#include "platform/processes/libraries.h"
#include "vm/model/host_objects.h"
#include "vm/model/machine_records.h"

namespace zar {

struct ClientUtil;

namespace host {
using ObjectContents = std::vector<ObjectContent*>;
}

namespace hostCall {  // how the functions take their arguments
using Narrow = const std::string&;
using Wide = const std::u16string&;

#define FUNCTION(name, ...) using name##_t = __VA_ARGS__;
#define FACTORY(type) using new##type##_t = host::type*();
#include "vm/model/host_functions_table.h"
#undef FUNCTION
#undef FACTORY
}  // namespace hostCall

struct visdkFunctionTable {
#define FUNCTION(name, ...) hostCall::name##_t* name = nullptr;
#define FACTORY(type) FUNCTION(new##type)
#include "vm/model/host_functions_table.h"
#undef FUNCTION
#undef FACTORY
};

// The library, which counts its users, and the process's way through it.
class HostLibrary {
public:
    HostLibrary() = default;
    ~HostLibrary();
    HostLibrary(const HostLibrary&) = delete;
    HostLibrary& operator=(const HostLibrary&) = delete;

    // Whatever it is, a later call of load() tries again.
    enum class Problem {
        none,
        isMissing,    // the library of this program
        lacksOthers,  // it is there, but libvirt is not
        isIncomplete  // it belongs to another version
    };
    Problem load();
    void unload();

    // Null while nobody uses it.
    const visdkFunctionTable* functions() const { return present_.load(std::memory_order_acquire); }
    // Null until the host was asked for it. Only begins and ends of runs write it.
    VimBinding* binding = nullptr;

private:
    std::mutex mutex_;
    HMODULE library_ = nullptr;
    unsigned users_ = 0;
    visdkFunctionTable table_;
    std::atomic<const visdkFunctionTable*> present_{nullptr};
};

inline bool LoadVISDKApi() {
    HostLibrary* const library = current<HostLibrary>();
    return library && library->load() == HostLibrary::Problem::none;
}
inline void UnLoadKRVApi() {
    if (HostLibrary* const library = current<HostLibrary>()) library->unload();
}
inline const visdkFunctionTable* visdk() {
    const HostLibrary* const library = current<HostLibrary>();
    return library ? library->functions() : nullptr;
}
inline VimBinding* vimP() {
    const HostLibrary* const library = current<HostLibrary>();
    return library ? library->binding : nullptr;
}

}  // namespace zar
