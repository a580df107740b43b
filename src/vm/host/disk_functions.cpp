// Reading the disks of a snapshot, and writing those of a new machine.
#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "filedata/codes.h"
#include "vm/host/disks/enciphered_disk.h"
#include "vm/host/disks/new_disk.h"
#include "vm/host/exports.h"
#include "vm/host/machines/moment.h"
#include "vm/model/codes.h"

namespace zar {

struct DiskLibrary {
    Host* host;
};

namespace {

Host* theHost = nullptr;  // the functions for disks are not told

// A disk as it was at the snapshot, for reading only. It shares ownership of the moment, which
// therefore lasts at least as long as the disk is open.
class PastDisk : public OpenDisk {
public:
    PastDisk(std::shared_ptr<Moment> moment, std::shared_ptr<NbdDisk> disk)
        : moment_(std::move(moment)), disk_(std::move(disk)) {}

    std::uint64_t size() const override { return disk_->size(); }
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override {
        const Rc rc = disk_->read(at, bytes);
        // Asked after the read, as the moment may end while the bytes are on their way, and then
        // even a successful read does not count by itself. The moment's reason goes before the
        // disk's own error, which is returned when there is no reason.
        if (rc.ok() && !moment_->isOver()) return rc;
        const Rc reason = moment_->whyGone();
        return reason.failed() ? reason : rc;
    }
    Rc write(std::uint64_t, std::span<const std::byte>) override { return rc::accessDenied; }

private:
    std::shared_ptr<Moment> moment_;
    std::shared_ptr<NbdDisk> disk_;
};

// The caller's pointer is set only after a successful open; otherwise the new object is deleted
// here and the pointer keeps its value.
template <class Disk, class... Place>
Rc openNew(OpenDisk*& disk, const Place&... place) {
    auto made = std::make_unique<Disk>();
    const Rc rc = made->open(place...);
    if (rc.ok()) disk = made.release();
    return rc;
}

// Without a moment the connection is to the machine itself, and vddksdkOpen then gives disks that
// can be written.
struct MachineConnection : DiskConnection {
    std::shared_ptr<Moment> moment;  // of a snapshot
    const InventoryObject* machine = nullptr;
};

template <class Byte>
std::span<Byte> sectors(std::uint64_t count, auto* bytes) {
    return {static_cast<Byte*>(bytes), static_cast<std::size_t>(count * diskSectorSize)};
}

}  // namespace

// Stays true after vddksdkExitInstance, which leaves theHost in place.
bool vddksdkIsInitialized() {
    return theHost;
}
Rc vddksdkInitInstance(const std::u16string&, const std::u16string&, const Secret&, DiskLibrary** library) {
    VimBinding* binding = nullptr;
    if (const Rc rc = visdkInitInstance(&binding); rc.failed()) return rc;
    theHost = &Host::of(binding);
    // One object for the whole process, made at the first call, so there is nothing for
    // vddksdkExitInstance to free.
    static DiskLibrary instance{theHost};
    *library = &instance;
    return {};
}
Rc vddksdkExitInstance(DiskLibrary*) {
    return {};
}

// The connection is null after every failure. An empty transport is accepted like one that names
// nbd. A call before vddksdkInitInstance ends as rc::machineMissing, since there is no inventory
// to look in.
Rc vddksdkConnectEx(const std::string& vm, const std::string& snapshot, const std::string& transport,
                    DiskConnection*& connection, bool) {
    connection = nullptr;
    // "san:nbd": any of them will do, and there is one.
    if (!transport.empty() && transport.find("nbd") == transport.npos)
        return failure(rc::transportMissing, "the disks are read by nbd alone, not by " + transport);
    auto made = std::make_unique<MachineConnection>();
    made->machine = theHost ? theHost->inventory.withValue(vm) : nullptr;
    if (!made->machine) return failure(rc::machineMissing, "the machine is not there");
    if (!snapshot.empty()) {
        const InventoryObject* const object = theHost->inventory.withValue(snapshot);
        made->moment = object ? momentOf(object) : nullptr;
        if (!made->moment) return failure(rc::snapshotGone, "the snapshot is gone");
    }
    connection = made.release();
    return {};
}
// Closes the disks but keeps the connection, which has to be handed to vddksdkCleanup afterwards.
Rc vddksdkDisconnect(DiskConnection* connection) {
    return vddksdkCloseDisks(connection);
}
Rc vddksdkCleanup(DiskConnection* connection) {
    delete connection;
    return {};
}

// The path must be spelled just as Datastores::pathOf would write it, since each disk of the
// machine is turned into that text and compared. The opened disk is not entered in
// connection->disks: who calls this directly must close it with vddksdkClose.
Rc vddksdkOpen(DiskConnection* connection, const std::string& path, std::uint32_t, const std::string&,
               OpenDisk*& disk) {
    disk = nullptr;
    // Holds only for connections that vddksdkConnectEx has made.
    auto& machine = *static_cast<MachineConnection*>(connection);
    const Domain domain = theHost->domainOf(machine.machine);
    const XmlTree tree = descriptionOf(domain.get());
    if (!tree.root()) return failure();
    const Datastores datastores(theHost->connection.get());
    for (const MachineDisk& candidate : disksOf(tree.root(), theHost->connection.get())) {
        if (datastores.pathOf(candidate.file).text() != path) continue;
        // A connection to a snapshot never falls back to the present disk: if the moment has none
        // for this target, the answer is rc::notFound.
        if (machine.moment) {
            std::shared_ptr<NbdDisk> past = machine.moment->disk(candidate.target);
            if (!past) break;
            disk = new PastDisk(machine.moment, std::move(past));
            return {};
        }
        // An enciphered disk is opened by way of the domain, any other directly by its file and
        // format.
        return candidate.isEnciphered ? openNew<EncipheredDisk>(disk, domain.get(), candidate)
                                      : openNew<NewDisk>(disk, candidate.file, candidate.format);
    }
    return failure(rc::notFound, "the machine has no disk " + path);
}
// The object is deleted even if closing fails, so the pointer is of no use afterwards. Null is
// accepted.
Rc vddksdkClose(OpenDisk* disk) {
    const std::unique_ptr<OpenDisk> closed(disk);
    return disk ? disk->close() : Rc();
}

// Stops at the first failure. The disks opened until then stay in the connection, and
// vddksdkCloseDisks or vddksdkDisconnect has to close them.
Rc vddksdkOpenDisks(DiskConnection* connection, std::uint32_t flags, const std::vector<std::string>& paths,
                    std::int32_t, const std::string& transport) {
    for (const std::string& path : paths) {
        OpenDisk* disk = nullptr;
        if (const Rc rc = vddksdkOpen(connection, path, flags, transport, disk); rc.failed()) return rc;
        connection->disks.push_back(disk);
    }
    return {};
}
Rc vddksdkCloseDisks(DiskConnection* connection) {
    FirstFailure failure;
    // The list is emptied before the first disk is closed, so a second call, such as
    // vddksdkDisconnect after this, finds nothing to close twice. A failure does not keep the
    // remaining disks open.
    for (OpenDisk* const disk : std::exchange(connection->disks, {})) failure.note(vddksdkClose(disk));
    return failure.result();
}

std::string vddksdkTransportModeByDiskHandle(OpenDisk*) {
    return "nbd";
}
// Start and count are in sectors here and in vddksdkWrite, while OpenDisk counts in bytes; the
// buffer must hold count whole sectors.
Rc vddksdkRead(OpenDisk* disk, std::uint64_t start, std::uint64_t count, void* bytes) {
    return disk->read(start * diskSectorSize, sectors<std::byte>(count, bytes));
}
Rc vddksdkWrite(OpenDisk* disk, std::uint64_t start, std::uint64_t count, const void* bytes) {
    return disk->write(start * diskSectorSize, sectors<const std::byte>(count, bytes));
}
Rc vddksdkGetDiskInfo(OpenDisk* disk, OpenDiskInfo*& info) {
    // A last sector that is not full is left out by the division. The caller owns the result until
    // vddksdkFreeDiskInfo, which also sets the pointer to null, so that calling it again does
    // nothing.
    info = new OpenDiskInfo{disk->size() / diskSectorSize, 0};
    return {};
}
void vddksdkFreeDiskInfo(OpenDiskInfo*& info) {
    delete std::exchange(info, nullptr);
}

Rc vddksdkPrepareForAccess(const std::string&) {
    return {};
}
Rc vddksdkEndAccess(const std::string&) {
    return {};
}

}  // namespace zar
