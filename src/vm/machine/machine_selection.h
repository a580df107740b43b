// Which machines are meant: the words that DOMAIN.VMFULL, DOMAIN.VMFILE and commands take.
//
//     all-vm                          all-windows, all-linux
//     vmfolder=web,shop;-vm=scratch   also vmhost, vmhostcluster, vmdatastore and vmdatacenter
//     vm=web*,db:vmdk=Hard Disk 1     "vm=" may be missing; ":-vmdk=" leaves a disk out
#pragma once

#include <string_view>

#include "base/rc.h"
#include "settings/option_values.h"
#include "vm/machine/machine_entry.h"

namespace zar {

struct clientOptions;

class SessionObject;

struct VmSelection {
    std::u16string_view text;
    bool keepsAll = false;             // also those that are not selected
    bool isInstanceUuid = false;       // the text is one
    bool isForAll = true;              // a host that does not answer is missed
    bool isForBackup = true;           // else nobody cares which of their disks a backup takes
    SessionObject* session = nullptr;  // its server hears of disks that are not there
};

// Leaves those on the list that are meant. A name that nobody has comes as an entry with code rc::vmNotFound.
// rc::invalidParameter for what is too long.
Rc selectMachines(const clientOptions& options, const VmSelection& selection, VmList& list);

}  // namespace zar
