// The library through which the engine reaches the virtual machines of this computer. It is the only one that
// sees libvirt, and stays loaded until the process ends: libvirt has threads of its own.
#include "vm/host/exports.h"

namespace zar {

#define FUNCTION(name, ...)
#define FACTORY(type)                         \
    host::type* new##type() {                 \
        return new (std::nothrow) host::type; \
    }
#include "vm/model/host_functions_table.h"
#undef FUNCTION
#undef FACTORY

// So that all of them are linked.
#define FUNCTION(name, ...) reinterpret_cast<FARPROC>(&name),
#define FACTORY(type)
[[gnu::used]] const FARPROC functions[] = {
#include "vm/model/host_functions_table.h"
};

}  // namespace zar
