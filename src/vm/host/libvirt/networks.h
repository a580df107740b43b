// What a machine's card can be plugged into here: networks of libvirt, bridges and other interfaces of the
// computer.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "vm/host/libvirt/libvirt.h"

namespace zar {

// As libvirt describes a card there: its type, and the attribute with the network's name.
struct NetworkKind {
    const char* type;
    const char* source;
};

std::vector<std::string> allNetworks(virConnect* connection);
std::optional<NetworkKind> kindOfNetwork(virConnect* connection, const std::string& name);

}  // namespace zar
