// A disk of a machine that is off, read where it lies. Nothing is started for it and nobody is kept from it:
// the machine can start at any moment, and what was read since then is of no use.
//
//     StillDisk still(disk, opened);
//     Rc rc = still.open(socket, {.last = "zar-1-vda", .next = "zar-2-vda"}, processFile);
//     if (rc.ok()) rc = still.shown()->read(0, bytes);
//     if (!still.isStill()) ...  // all of it is read again
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "platform/files/descriptor.h"
#include "vm/host/disks/nbd_disk.h"
#include "vm/host/machines/machine_disks.h"

namespace zar {

class StillDisk {
public:
    // Only libvirt can open some: it has their secrets, or its description says what they lie upon.
    static bool needsLibvirt(const MachineDisk& disk);

    // `opened`: what QEMU's programs call it; empty for its own name.
    StillDisk(const MachineDisk& disk, std::string opened);

    // Marks are bitmaps in the file, which QEMU keeps: what has changed since they were put there.
    struct Marks {
        std::string last, next;  // empty: there is none, and none is wanted
        std::string state;       // that the file had when `last` counted; empty when it is not known
    };
    // rc::machineBusy when somebody works with it.
    Rc open(const std::string& socket, const Marks& marks, const std::string& processFile);

    const std::shared_ptr<NbdDisk>& shown() const { return shown_; }
    const std::optional<Areas>& changed() const { return changed_; }  // nothing: that can't be told
    const std::string& mark() const { return mark_; }                 // that it has now; may be empty
    std::string state() const;  // to be compared another day; empty where nothing tells so long
    bool isStill() const;       // nobody has changed it since it was opened
    bool isWritten() const;     // somebody is about to

private:
    std::string stateNow() const;
    std::string name(bool isShared) const;
    Rc show(const std::string& socket, const std::string& mark, const std::string& processFile);
    void renewMark(const std::string& socket, const Marks& marks);

    const MachineDisk disk_;
    const std::string opened_;
    Descriptor file_;
    std::string state_, mark_;
    std::optional<Areas> changed_;
    std::shared_ptr<NbdDisk> shown_;
};

inline constexpr char ourMark[] = "zar-";  // so they begin
// The bitmaps of ours that a qcow2 file has, also one that a running machine uses.
std::vector<std::string> marksIn(const std::string& file);

}  // namespace zar
