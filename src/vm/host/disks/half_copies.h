// Disks that a machine is to have, and whose data is on its way. QEMU or the program that waits for it may
// die before they are whole: they are noted before they are there, so whoever comes next removes them.
#pragma once

#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "vm/host/libvirt/libvirt.h"

namespace zar {

class HalfCopies {
public:
    explicit HalfCopies(virDomain* machine);  // other programs wait until it ends

    Rc add(const std::string& file);
    void removeUnused();  // those that the machine has, or still writes to, stay

private:
    virDomain* const machine_;
    std::string note_;
    Descriptor turn_;
};

}  // namespace zar
