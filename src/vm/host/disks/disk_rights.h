// libvirt opens the disks of a machine with root's rights and gives them to it. But whoever owns an image has
// written into it what it lies upon, and whoever put a link there has chosen where it leads. So a machine
// that we start for its backup gets nothing that they could not open themselves. They can exchange names at
// any moment, and libvirt would give what it finds there to the machine's user: it gets open files in their
// place.
//
//     DiskRights rights(connection);
//     for (const MachineDisk& disk : disks)
//         if (const Rc rc = rights.check(disk); rc.failed()) return rc;
//     Connection lender;
//     if (const Rc rc = rights.lend(lender, connection, machine); rc.failed()) return rc;
//     ...                                     // the machine starts
//     if (!rights.hasOnlyChecked(runningDisks)) ...
#pragma once

#include <sys/types.h>

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/files/descriptor.h"
#include "vm/host/machines/machine_disks.h"

namespace zar {

class Connection;

class DiskRights {
public:
    explicit DiskRights(virConnect* connection);

    Rc check(const MachineDisk& disk);
    // Writes the disks in which others have a say into the machine's description as the files that were
    // checked.
    Rc lend(Connection& lender, virConnect* connection, const XmlNode& machine);
    // The same for a machine that stays: it finds them by their names, as what they are, and may run when it
    // has all of them open. False when others have no say.
    bool give(const XmlNode& machine) const;
    bool hasOpenAllGiven(virDomain* machine) const;
    // Of such a disk, for QEMU's own programs, which find the files through this process; empty for others.
    std::string openedName(const std::string& target) const;
    // It can be changed: others have no say in it, or it is one that was checked.
    bool isSure(const std::string& target) const {
        return !ofOthers_.contains(target) || images_.contains(target);
    }
    // One that was checked is not the file that this process has made for it.
    bool isExchanged(const MachineDisk& disk) const;
    // Where libvirt had to look for them by their names, it has found the same files.
    bool hasOnlyChecked(const std::vector<MachineDisk>& disks) const;
    // So has the process of a machine that has nothing but its disks; a file of libvirt's holds its number.
    // Somebody may have exchanged one for just as long as it was opened.
    bool hasOpenOnlyChecked(const std::string& processFile) const;
    bool hasOpenOnlyChecked(virDomain* machine) const;

private:
    struct Image {
        std::string name, format;
        Descriptor open = {};  // not of a device: its name is root's
    };
    bool decidesAlone(uid_t user) const;
    Rc checkLinks(const std::string& file) const;
    Rc follow(const MachineDisk& disk, std::vector<Image>& images, bool& isKnown);
    static bool areAsTold(const MachineDisk& disk, std::vector<Image>& images);

    Rc describe(const XmlNode& machine, auto hand) const;

    uid_t user_ = 0;
    gid_t group_ = 0;
    std::set<uid_t> ofMachines_;  // under whom they run: their disks may belong to them
    std::set<std::pair<dev_t, ino_t>> checked_;
    std::set<std::string> ofOthers_;  // "vda"
    std::map<std::string, std::vector<Image>> images_;
    bool areLent_ = false;
};

}  // namespace zar
