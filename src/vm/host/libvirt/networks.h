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

// A part of a network with rules of its own. The key names it among all: "lan/sales".
struct PortGroup {
    std::string network, name;
    std::string key() const { return network + '/' + name; }
    static PortGroup ofKey(const std::string& key);
};

std::vector<std::string> allNetworks(virConnect* connection);
std::vector<PortGroup> allPortGroups(virConnect* connection);
std::optional<NetworkKind> kindOfNetwork(virConnect* connection, const std::string& name);

}  // namespace zar
