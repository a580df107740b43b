// The disks of a machine at one moment: a backup job of libvirt, for which QEMU keeps the old content of what
// the guest overwrites from then on. The disks of a machine that is off are read where they lie; only where
// libvirt alone can open them it is started for it, paused and with nothing but its disks.
//
//     Rc rc;
//     auto moment = Moment::take(host, domain.get(), 180s, rc);
//     moment->disk("vda")->read(0, bytes);
//
// Its end gives back the job, its files and the machine as it was.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "vm/host/disks/disk_rights.h"
#include "vm/host/disks/nbd_disk.h"
#include "vm/host/disks/still_disk.h"
#include "vm/host/guest/guest_freeze.h"
#include "vm/host/guest/guest_watch.h"
#include "vm/host/host.h"
#include "vm/host/machines/change_steps.h"
#include "vm/host/machines/held_machine.h"

namespace zar {

// The folder of a running machine that QEMU's profile lets it use.
std::string socketFolderOf(virConnect* connection, virDomain* machine);

class Moment {
public:
    // A guest with an agent can bring its file systems and databases into order first, and may take so long
    // for it; without one, and with no time, the moment is that of a power cut.
    static std::unique_ptr<Moment> take(Host& host, virDomain* machine, std::chrono::seconds toFreeze,
                                        Rc& rc);
    ~Moment();
    // Before its disks are read, and after it: rc::machineBusy when they were those of a machine that was
    // off, and is no more. rc::timedOut while QEMU still copies them, which may take hours: programs of
    // the guest that wait for the moment go on meanwhile.
    Rc complete();
    Moment(const Moment&) = delete;
    Moment& operator=(const Moment&) = delete;

    // What a former run has left behind: its job when the program is gone, its files, a machine that it
    // holds. Fails when somebody is at work with the machine.
    static Rc cleanUp(Host& host, virDomain* machine);
    // True when another run, which was killed, held a machine that was off: it is off again.
    static bool endLeftHold(Host& host, virDomain* machine, const XmlNode& runningXml);

    const ChangeId& id() const { return id_; }
    std::int64_t time() const { return time_; }
    bool stoodStill() const { return freeze_.stoodStill(); }
    std::shared_ptr<NbdDisk> disk(const std::string& target) const;  // null when it has no such disk
    // "*": all that is in use. Nothing for an id that is not known any more.
    std::optional<Areas> areas(const std::string& target, const ChangeId& since) const;

    std::string targetOf(std::int32_t deviceKey) const;  // empty when it has no such disk
    // All that the machine had then, also those that can't be read.
    const std::vector<MachineDisk>& disks() const { return all_; }
    const std::string& description() const { return description_; }

    // Its end is wanted: machines lack the room that it takes.
    bool gaveWay() const { return watch_ && watch_->gaveWay(); }
    bool isOver() const;  // also where a machine that was off has been started: what was read is of no use
    // Why a disk can't be read any more.
    Rc whyGone() const;
    bool isCancelled() const;  // with libvirt's tools

private:
    Moment(Host& host, Domain machine);

    Rc prepare();
    Rc checkShared() const;
    Rc begin();
    Rc beginJob();
    Rc tryJob();
    Rc open();
    Rc openStill();
    bool isOff() const;  // still
    Rc open(const std::string& target, const std::string& socket);
    Rc takeCopies();
    Rc noteChanges();
    void closeDisks();
    bool hasLostJob() const;
    std::string socket() const;
    std::string jobXml() const;
    std::string checkpointXml(const MachineDisk& tracked) const;

    Host& host_;
    Domain machine_;
    DiskRights rights_;
    std::string uuid_, folder_;  // where QEMU may have sockets
    std::string description_;
    std::vector<MachineDisk> all_, disks_;        // the second without those that can't be read
    std::vector<MachineDisk> fixed_;              // nor those that the machine can't write to
    std::map<std::string, std::string> scratch_;  // of each disk: the file with what the guest overwrites
    std::map<std::string, Areas> inUse_;
    std::unique_ptr<GuestWatch> watch_;
    std::unique_ptr<HoldWatch> hold_;  // of a machine that was off
    bool isOff_ = false, isHeld_ = false, hasJob_ = false, hasAgent_ = false;
    std::map<std::string, StillDisk> still_;  // of a machine that is off
    bool isCopied_ = false;  // QEMU writes the disks as they were into files, which are read instead
    bool isComplete_ = false;
    std::vector<Descriptor> copies_;
    GuestFreeze freeze_;
    std::chrono::seconds toFreeze_{};

    ChangeId id_;
    std::int64_t time_ = 0;
    ChangeSteps steps_;
    std::map<std::string, std::string> tracked_;  // disks, and the checkpoint that tells their changes
    std::mutex opening_;
    std::map<std::string, std::shared_ptr<NbdDisk>> open_;
};

// Machines whose backups begin at once get different ones: by it a backup finds its own machine's disks.
ChangeId newMomentId();

// One that this process has taken and not given back; null when it is gone.
std::shared_ptr<Moment> momentOf(const InventoryObject* snapshot);
// What libvirt told of the machine at the moment whose backup is under way; empty when there is none.
std::string descriptionAtBackup(const InventoryObject* vm);
// Whether somebody has ended the job of the machine with libvirt's tools.
bool isCancelledFor(const InventoryObject* vm);

}  // namespace zar
