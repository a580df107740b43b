// Disks that read from somewhere else, a backup that is seen here, become whole while their machine runs.
#pragma once

#include "vm/host/libvirt/libvirt.h"

namespace zar {

struct Relocation {
    bool runs = false, isWhole = false;  // neither: it has failed, or was ended
    int percent = 0;
};
Relocation relocationOf(virDomain* domain);
Rc cancelRelocation(virDomain* domain);  // the machine reads from where it did

}  // namespace zar
