/*
 * Lists what cards can be plugged into and tells how a machine's XML must name it. The names come
 * from libvirt and from the interfaces in /sys/class/net. kindOfNetwork() asks the same two
 * sources, libvirt first, so a name that is in both means the libvirt network.
 */
#include "vm/host/libvirt/networks.h"

#include <algorithm>
#include <filesystem>

#include "platform/files/names_in.h"
#include "vm/host/libvirt/xml_tree.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr const char* interfaces = "/sys/class/net";

bool isOfMachine(const fs::path& interface) {
    // The kernel shows tun_flags for tun and tap devices, such as those that connect running
    // machines.
    std::error_code error;
    return fs::exists(interface / "tun_flags", error);
}

}  // namespace

// A network's name has no slash.
PortGroup PortGroup::ofKey(const std::string& key) {
    const std::size_t slash = key.find('/');
    // Cut at the first slash: "lan/sales" gives lan and sales, "lan" alone an empty group.
    return slash == key.npos ? PortGroup{key, {}} : PortGroup{key.substr(0, slash), key.substr(slash + 1)};
}

std::vector<std::string> allNetworks(virConnect* connection) {
    std::vector<std::string> names;
    for (const Network& network : listed<Network, virConnectListAllNetworks>(connection))
        names.emplace_back(virNetworkGetName(network.get()));
    std::error_code error;
    for (const std::string& name : namesIn(interfaces, error))
        if (name != "lo" && !isOfMachine(fs::path(interfaces) / name) &&
            std::ranges::find(names, name) == names.end())
            names.push_back(name);
    return names;
}

std::vector<PortGroup> allPortGroups(virConnect* connection) {
    std::vector<PortGroup> groups;
    for (const Network& network : listed<Network, virConnectListAllNetworks>(connection)) {
        const LibvirtText text(virNetworkGetXMLDesc(network.get(), 0));
        // A network that has gone since it was listed is passed over.
        if (!text) continue;
        const XmlTree description(text.get());
        for (const XmlNode group : description.root().all("portgroup"))
            groups.push_back({virNetworkGetName(network.get()), group.get("name")});
    }
    return groups;
}

std::optional<NetworkKind> kindOfNetwork(virConnect* connection, const std::string& name) {
    // With a slash the name could lead out of the folder below.
    if (name.empty() || name.find('/') != name.npos) return std::nullopt;
    if (Network(virNetworkLookupByName(connection, name.c_str()))) return NetworkKind{"network", "network"};
    const fs::path interface = fs::path(interfaces) / name;
    std::error_code error;
    // A bridge is an interface too, so it must be tested first.
    if (fs::exists(interface / "bridge", error)) return NetworkKind{"bridge", "bridge"};
    if (fs::exists(interface, error)) return NetworkKind{"direct", "dev"};
    return std::nullopt;
}

}  // namespace zar
