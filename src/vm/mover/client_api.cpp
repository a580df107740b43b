#include "vm/mover/client_api.h"

#include <string>
#include <utility>

namespace zar {

bool zarApiFunctionTable::load() {
    unload();
    module_ = LoadLibraryW(std::u16string(libraryName).c_str());
    if (!module_) return false;
    ApiFunctions found;
#define ZAR_SLOT(name, ...)                                                              \
    found.name = reinterpret_cast<decltype(found.name)>(GetProcAddress(module_, #name)); \
    if (!found.name) return false;
    ZAR_API_FUNCTIONS(ZAR_SLOT)
#undef ZAR_SLOT
    static_cast<ApiFunctions&>(*this) = found;
    return true;
}

void zarApiFunctionTable::unload() {
    if (module_) FreeLibrary(std::exchange(module_, nullptr));
    static_cast<ApiFunctions&>(*this) = {};
}

}  // namespace zar
