/*
 * Keeps a list of unfinished copies for each machine, and clears up those that were left behind.
 * The constructor waits for a lock that lasts as long as the object, so add() and removeUnused()
 * can read and rewrite the list undisturbed.
 */
#include "vm/host/disks/half_copies.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>
#include <optional>

#include "vm/host/disks/disks_in_use.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/machines/state_files.h"

namespace zar {
HalfCopies::HalfCopies(virDomain* machine) : machine_(machine), note_(stateFile(uuidOf(machine), "copies")) {
    if (note_.empty()) return;
    turn_ = Descriptor(open((note_ + ".turn").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // A signal may interrupt the wait; only then is it repeated.
    while (turn_.open() && flock(turn_.number(), LOCK_EX) < 0 && errno == EINTR) {
    }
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
    const DisksInUse inUse(connection);
    std::vector<std::string> left;
    for (const std::string& copy : copies)
        if (inUse.has(copy) && !inUse.grows(copy))
            continue;  // it is whole
        else if (!inUse.grows(copy) && inUse.of(copy).answer == FileUse::onlyOurs)
            removeDisk(connection, copy);
        else
            left.push_back(copy);
    (void)replaceLines(note_, left);
}

}  // namespace zar
