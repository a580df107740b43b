// What the host tells of each machine and disk, and what several rooms hand each other about them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "system/plugins/plugin_description.h"
#include "vm/model/disk_reader.h"
#include "vm/model/host_objects.h"

namespace zar {

// Stands for one object of the host's inventory, as long as the process lives.
using Reference = const host::ManagedObjectReference*;

// A text in a field of fixed length; its end takes one unit.
template <std::size_t size>
struct FixedText {
    char16_t units[size];

    std::u16string_view view() const {
        std::size_t length = 0;
        while (length < size && units[length]) ++length;
        return {units, length};
    }
    bool empty() const { return !units[0]; }
    // False when it does not fit: then the field is empty.
    bool put(std::u16string_view text) {
        const bool fits = text.size() < size;
        units[fits ? text.copy(units, size - 1) : 0] = 0;
        return fits;
    }
};
using MacAddress = FixedText<31>;

// A disk of a machine, with what people chose about it.
struct VmDisk {
    enum Status : std::uint8_t {
        excludedByUser = 1,
        independent = 2,
        physicalMapping = 4,
        tooLarge = 16,
        onNetwork = 32
    };

    std::uint8_t status = 0;         // other than 0: it stays out of the backup
    std::string label;               // of the host: "vda"
    std::u16string wideLabel;        // the same
    std::u16string normalizedLabel;  // "Hard Disk 1", by which it is stored
    std::string path;                // "[datastore] folder/file"
    std::string format;              // "qcow2"
    std::uint64_t size = 0;
};
using VmDisks = std::vector<VmDisk>;

// A machine as the host lists it. Every field has its place in the host's record.
struct viEntry {
    FixedText<255> hostAddress;  // the guest's name in the network
    FixedText<128> ipAddress;
    FixedText<128> hostSystem;  // the computer that runs it
    FixedText<255> vmName;
    FixedText<255> DisplayName;
    FixedText<38> uuid;
    FixedText<128> guestId, guestIdentifier;
    FixedText<128> guestFolder;
    FixedText<128> vApp, resourcePool;
    FixedText<128> hostCluster;
    FixedText<128> guestFullName;
    FixedText<12> moref;        // the value of vmMoRefP
    FixedText<128> guestState;  // "running"
    FixedText<128> alternateGuestName;
    FixedText<128> datacenter;
    FixedText<28> bootTime;
    FixedText<8> more0;
    std::uint8_t changeTrackingEnabled;  // 2: nobody knows
    std::uint8_t connectionStateInvalid;
    FixedText<25> connectionState;
    FixedText<38> instanceUuid;
    FixedText<128> snapshotDescription;
    FixedText<38> more1;
    FixedText<128> more2[3];
    FixedText<1024> more3[2];
    FixedText<1025> annotation;
    UnalignedNumber memory;  // in MiB
    std::uint32_t isTemplate;
    Reference vmMoRefP;
    Reference snapshotMoRefP, datastoreMoRefP;
    FixedText<1024> pathName;
    FixedText<128> datastore;
    FixedText<30> more4;
    std::uint32_t consolidationNeeded;
    FixedText<128> toolsRunningState;
    FixedText<128> toolsVersionState;
    FixedText<8> more5[2];
    FixedText<128> more6[2];
    std::uint64_t more7;
    std::unique_ptr<VmDisks> vmDiskListP;
    std::uint64_t more8;
    std::uint32_t snapshotDisabled;
    UnalignedNumber more9;
    std::int8_t vmPowerState;  // host::powerState
    std::uint32_t faultTolerant;
    std::uint64_t totalDiskSize;  // in bytes
    std::uint32_t placeholder;
    FixedText<30> more10;
};

// One that was not deleted with its machine.
struct KeptFile {
    std::string name, why;
};

// A disk of a snapshot on its way to the server.
struct VmDiskDevice {
    std::uint32_t key = 0;
    std::uint32_t type = 0;
    bool changeTracking = false;
    std::uint64_t capacityInKB = 0, capacity = 0, changed = 0;  // the others in sectors
    std::string label, uuid, path;
    std::string writtenAt;  // and the machine's name: another text once somebody has changed either
    bool isOurs = false;    // a restore has made it
    bool isEnciphered = false;
    std::string changeId;         // asked about: what has changed since? "*" for all that is in use
    std::string currentChangeId;  // of the snapshot itself: what the next backup asks about
    std::string jobId;
    // Files of this computer that the disk reads from as long as it is not whole itself, down to the lowest.
    // Nothing when that can't be told.
    std::optional<std::vector<std::string>> liesUpon = {};
    std::vector<std::string> pathsBelow = {};  // the same, as the host calls them
    std::string definition;                    // a line in the host's own words: host::keptDisk
    std::vector<vmExtent> extents;
};

// The way to the disks of one machine.
struct OpenDisk;
struct DiskLibrary;
struct OpenDiskInfo {
    std::uint64_t capacity = 0;  // in sectors
    std::uint32_t type = 0;
};
struct GuestVolume {
    std::string devicePath;
    std::vector<std::string> mountPoints;  // in the guest
};
struct DiskConnection {
    DiskConnection() = default;
    DiskConnection(const DiskConnection&) = delete;
    DiskConnection& operator=(const DiskConnection&) = delete;
    virtual ~DiskConnection() = default;

    std::vector<OpenDisk*> disks;
    std::size_t next = 0;  // the index of the path to open next
    std::vector<GuestVolume> volumes;
    std::string systemFolder;  // of the guest
};

// How much of a file or tree a guest may make this computer take: whoever answers for ever is not listened to
// for ever.
inline constexpr std::uint64_t mostGuestBytes = std::uint64_t{1} << 30;

// What the host notes among a machine's extra settings: it has a TPM, whose keys are in no backup.
namespace host {
inline constexpr const char* ownTpm = "libvirt.tpm";
}

// The process's way to the host.
struct VimBinding {
    host::ServiceContent* serviceContent = nullptr;  // once it is connected
    DiskLibrary* diskLibrary = nullptr;
};

}  // namespace zar
