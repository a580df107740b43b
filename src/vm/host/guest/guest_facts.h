// What is known of the system in a machine: from its agent when one answers, else from the machine's XML.
#pragma once

#include <string>

#include "vm/host/libvirt/xml_tree.h"

namespace zar {

struct GuestFacts {
    bool hasAgent = false;
    std::string hostName, address;
    std::string system;    // "Debian GNU/Linux 12 (bookworm)"
    std::string systemId;  // "debian"
};
GuestFacts guestOf(virDomain* domain, const XmlNode& runningXml);

bool hasAgent(const XmlNode& runningXml);
bool hasAgentChannel(const XmlNode& xml);  // one could answer

}  // namespace zar
