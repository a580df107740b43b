#include "vm/host/guest/guest_facts.h"

#include <algorithm>
#include <cstring>

namespace zar {
namespace {

constexpr int secondsForAgent = 3;

void askAgent(virDomain* domain, GuestFacts& facts) {
    virTypedParameterPtr answers = nullptr;
    int count = 0;
    virDomainAgentSetResponseTimeout(domain, secondsForAgent, 0);
    if (virDomainGetGuestInfo(domain, VIR_DOMAIN_GUEST_INFO_OS | VIR_DOMAIN_GUEST_INFO_HOSTNAME, &answers,
                              &count, 0) == 0) {
        const auto text = [&](const char* name) {
            const char* value = nullptr;
            return virTypedParamsGetString(answers, count, name, &value) == 1 ? std::string(value) : "";
        };
        facts.hostName = text("hostname");
        facts.system = text("os.pretty-name");
        facts.systemId = text("os.id");
    }
    virTypedParamsFree(answers, count);

    virDomainInterfacePtr* cards = nullptr;
    const int cardCount =
        virDomainInterfaceAddresses(domain, &cards, VIR_DOMAIN_INTERFACE_ADDRESSES_SRC_AGENT, 0);
    for (int i = 0; i < cardCount; ++i) {
        for (unsigned j = 0; j < cards[i]->naddrs && facts.address.empty(); ++j)
            if (std::strcmp(cards[i]->name, "lo") != 0) facts.address = cards[i]->addrs[j].addr;
        virDomainInterfaceFree(cards[i]);
    }
    std::free(cards);
}

// "http://debian.org/debian/12", as the tools that make machines note it.
void askXml(const XmlNode& xml, GuestFacts& facts) {
    const std::string id = xml["metadata"]["libosinfo"]["os"].get("id");
    const std::size_t version = id.rfind('/'),
                      name = version == id.npos ? id.npos : id.rfind('/', version - 1);
    if (name == id.npos) return;
    facts.systemId = id.substr(name + 1, version - name - 1);
    facts.system = facts.systemId + ' ' + id.substr(version + 1);
}

bool isOfAgent(const XmlNode& channel) {
    return channel["target"].get("name") == "org.qemu.guest_agent.0";
}

bool isOther(const std::string& id) {
    return id.starts_with("win") || id.starts_with("mswin") || id.find("bsd") != id.npos ||
           id.starts_with("mac") || id.starts_with("solaris");
}

}  // namespace

bool hasAgent(const XmlNode& runningXml) {
    return std::ranges::any_of(runningXml["devices"].all("channel"), [](const XmlNode& channel) {
        return isOfAgent(channel) && channel["target"].get("state") == "connected";
    });
}
bool hasAgentChannel(const XmlNode& xml) {
    return std::ranges::any_of(xml["devices"].all("channel"), isOfAgent);
}

GuestFacts guestOf(virDomain* domain, const XmlNode& runningXml) {
    GuestFacts facts;
    facts.hasAgent = hasAgent(runningXml);
    if (facts.hasAgent) askAgent(domain, facts);
    if (facts.system.empty()) askXml(runningXml, facts);
    if (facts.systemId.starts_with("win") || facts.systemId.starts_with("mswin")) {
        facts.systemId = "windows";
        if (facts.system.find("Windows") == facts.system.npos) facts.system.insert(0, "Windows ");
    } else if (!facts.systemId.empty() && !isOther(facts.systemId) &&
               facts.system.find("Linux") == facts.system.npos) {
        facts.system += " (Linux)";
    }
    return facts;
}

}  // namespace zar
