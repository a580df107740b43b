#include "vm/host/half_copies.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <set>

#include "vm/host/machine_disks.h"
#include "vm/host/new_disk.h"
#include "vm/host/state_files.h"
#include "vm/host/xml_tree.h"

namespace zar {
namespace {

struct DisksInUse {
    std::set<std::string> own, growing;

    void add(const XmlNode& machine, virConnect* connection) {
        for (const MachineDisk& disk : disksOf(machine, connection)) own.insert(disk.file);
        for (const XmlNode& disk : machine["devices"].all("disk"))
            for (const char* const place : {"file", "dev"}) {
                for (XmlNode below = disk["backingStore"]; below; below = below["backingStore"])
                    own.insert(below["source"].get(place));
                growing.insert(disk["mirror"]["source"].get(place));
            }
    }
};

// Of all machines: somebody may have removed a copy and given its name to another disk. Nothing when one
// can't be asked.
std::optional<DisksInUse> disksInUse(virConnect* connection) {
    virDomainPtr* found = nullptr;
    const int count = virConnectListAllDomains(connection, &found, 0);
    if (count < 0) return std::nullopt;
    const std::vector<virDomainPtr> machines(found, found + count);
    std::free(found);
    std::optional<DisksInUse> inUse(std::in_place);
    for (virDomain* const each : machines) {
        const Domain machine(each);
        for (const unsigned which : {0U, unsigned{VIR_DOMAIN_XML_INACTIVE}}) {
            const LibvirtText text(virDomainGetXMLDesc(each, which));
            if (text && inUse)
                inUse->add(XmlTree(text.get()).root(), connection);
            else
                inUse.reset();
        }
    }
    return inUse;
}

}  // namespace

HalfCopies::HalfCopies(virDomain* machine) : machine_(machine) {
    char uuid[VIR_UUID_STRING_BUFLEN] = {};
    if (virDomainGetUUIDString(machine, uuid) == 0) note_ = stateFile(uuid, "copies");
    if (note_.empty()) return;
    turn_ = open((note_ + ".turn").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    while (turn_ >= 0 && flock(turn_, LOCK_EX) < 0 && errno == EINTR) {
    }
}
HalfCopies::~HalfCopies() {
    if (turn_ >= 0) close(turn_);
}

Rc HalfCopies::add(const std::string& file) {
    if (note_.empty()) return {};
    std::vector<std::string> copies = linesOf(note_);
    copies.push_back(file);
    return replaceLines(note_, copies);
}

void HalfCopies::removeUnused() {
    const std::vector<std::string> copies = linesOf(note_);
    if (copies.empty()) return;
    virConnect* const connection = virDomainGetConnect(machine_);
    const std::optional<DisksInUse> inUse = disksInUse(connection);
    if (!inUse) return;
    std::vector<std::string> left;
    for (const std::string& copy : copies)
        if (inUse->growing.contains(copy))
            left.push_back(copy);
        else if (!inUse->own.contains(copy))
            removeDisk(connection, copy);
    (void)replaceLines(note_, left);
}

}  // namespace zar
