// Files whose data a space manager has moved to other storage. What stands in their place is a stub.
#pragma once

#include "object/attributes.h"

namespace zar {

inline bool psIsParvexStubFile(const attrib_t& attrib) {
    return (attrib.flags & attribFlag::migrState) == attribFlag::migrated;
}

}  // namespace zar
