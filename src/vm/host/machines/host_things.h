// What a machine has of its host besides its own disks: programs, folders, files, devices, commands for QEMU.
// A backup may come from anybody, and its description with it. So a machine that comes back gets only what
// the same machine has here, or had at a backup that was made here.
//
//     HostThings things(connection, tree.root());     // as it stands in the backup
//     ...                                             // it gets its new disks and cards
//     things.removeUnknown(tree.root(), files);
//     for (const std::string& what : things.removed()) ...
#pragma once

#include <set>
#include <string>
#include <vector>

#include "vm/host/libvirt/xml_tree.h"

namespace zar {

class HostThings {
public:
    HostThings(virConnect* connection, const XmlNode& machine, bool isOfStranger);

    // `made`: the files of its new disks.
    void removeUnknown(XmlNode machine, const std::set<std::string>& made);
    const std::vector<std::string>& removed() const { return removed_; }  // "filesystem /srv/shared"
    // What stays, but elsewhere: where a port leads to, or the variables of its firmware.
    bool has(const XmlNode& thing) const;

    // At its backup.
    static void remember(const XmlNode& machine);

private:
    bool isFromHost(const XmlNode& part) const;

    virConnect* const connection_;
    std::set<std::string> known_;
    std::vector<std::string> removed_;
};

}  // namespace zar
