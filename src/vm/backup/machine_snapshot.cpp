/*
 * Takes or finds the snapshot a machine is backed up from, opens its disks for reading and clears
 * up afterwards. vmVddkFullVMPrePareToOpenVMDKs gets the snapshot, connects to it and lists the
 * disks, each with a HostDisk as its reader; vmVddkFullVMCloseVMDKs undoes this in reverse order.
 * Connecting, opening and closing go through the utility thread, while reads call the library
 * directly. A snapshot whose name was given belongs to somebody else and is left in place, whereas
 * one taken here is removed at the end.
 */
#include "vm/backup/machine_snapshot.h"

#include <chrono>
#include <mutex>
#include <utility>

#include "base/text/dates.h"
#include "base/threads/threads.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "options/statements/statement_matching.h"
#include "platform/text/letters.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "vm/model/codes.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

constexpr std::uint32_t readOnly = 4;
const std::string unknownId = "bad bad bad bad";  // to try what happens then

// The connection and each disk on it get their transport from here, so both use the same one.
std::string transportOf(const clientOptions& options) {
    const std::string name = asciiLower(toUtf8(options.vmVstorTransport));
    return name.empty() ? "nbd" : name;
}

// Bytes of a disk can be had again for a while when the host stumbles.
constexpr auto betweenTries = std::chrono::seconds(10);

// Reads one disk of the snapshot. The disk is opened by the first read, so a disk that nobody
// reads costs no open; the connection is borrowed and must outlast this object, whose destructor
// still closes the disk.
class HostDisk final : public DiskReader {
public:
    HostDisk(DiskConnection* connection, Reference snapshot, const VmDiskDevice& device,
             std::string transport, DiskUtilityThread& utility)
        : connection_(connection),
          snapshot_(snapshot),
          device_(device),
          transport_(std::move(transport)),
          utility_(utility) {}
    ~HostDisk() override {
        if (disk_) (void)utility_.HandleVddkUtilityCmd([this] { return visdk()->vddksdkClose(disk_); });
    }

    std::uint64_t size() const override { return device_.capacity * diskSectorSize; }

    Rc open() {
        // Several callers may come for the first open at once; the lock lets one of them open the
        // disk, and the others find disk_ set.
        const std::lock_guard lock(opening_);
        if (disk_) return rc::success;
        return utility_.HandleVddkUtilityCmd(
            [this] { return visdk()->vddksdkOpen(connection_, device_.path, readOnly, transport_, disk_); });
    }

    // Both at and the length of bytes must be multiples of diskSectorSize, since the divisions
    // below drop a remainder. A failed read is repeated every ten seconds until the time is up:
    // with 120 seconds and reads that fail at once, that makes about 13 tries.
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override {
        if (Rc rc = open(); rc.failed()) return rc;
        const auto end = std::chrono::steady_clock::now() + timeForTries();
        while (true) {
            const Rc rc =
                visdk()->vddksdkRead(disk_, at / diskSectorSize, bytes.size() / diskSectorSize, bytes.data());
            // These failures would not go away by waiting, or need an answer from the caller, so
            // they are returned without another try.
            const bool isFinal = rc.ok() || rc == rc::cancelledAtHost || rc == rc::snapshotGone ||
                                 rc == rc::datastoreFull || rc == rc::machineBusy;
            if (isFinal || std::chrono::steady_clock::now() >= end) return rc;
            ZAR_TRACE(TR_VMBACK, "vmVMwareRetryVDDKRead(): rc = %d at %llu\n", rc, at);
            // A delay that is broken off ends the read with its own code, not with that of the
            // last try.
            if (Rc stopped = psThreadDelay(betweenTries); stopped.failed()) return stopped;
        }
    }

    // No value means that the changes are unknown, which differs from an empty list, where the
    // host found none.
    std::optional<Areas> areas(const std::string& since) override {
        const std::string& changeId = testFlag(TEST_VMBACKUP_CBT_CHANGEID) ? unknownId : since;
        Areas found;
        const auto key = static_cast<std::int32_t>(device_.key);
        // Without change tracking on the device, a question about changes since some id is not put
        // to the host; only "*" is.
        if (!device_.changeTracking && changeId != "*") return std::nullopt;
        if (visdk()->visdkQueryChangedDiskAreas(vimP(), snapshot_, key, changeId, found).failed())
            return std::nullopt;
        return found;
    }

private:
    static std::chrono::seconds timeForTries() {
        // A test flag with 30 gives 30 seconds; without the flag, or with 0 or a negative number,
        // it stays at 120.
        const std::int32_t wanted = testFlagNumber(TEST_VMBACKUP_VDDK_READRETRY);
        return std::chrono::seconds(testFlag(TEST_VMBACKUP_VDDK_READRETRY) && wanted > 0 ? wanted : 120);
    }

    DiskConnection* const connection_;
    const Reference snapshot_;
    const VmDiskDevice device_;
    const std::string transport_;
    DiskUtilityThread& utility_;
    std::mutex opening_;
    OpenDisk* disk_ = nullptr;
};

// Names made by take begin with this, and leftovers are found by it. Snapshots named with another
// beginning would no longer be cleared away.
constexpr char nameBegins[] = "KRV-VM Snapshot";

}  // namespace

SnapshotAttempts snapshotAttemptsFor(const clientOptions& options, std::u16string_view vmName) {
    // The literal stands for four backslashes, so the machine web is looked up as \\\\web. Without
    // a list or a matching entry the default attempts apply.
    const std::u16string key = u"\\\\\\\\" + std::u16string(vmName);
    const ieEntry* const wanted =
        options.inclExcl ? mxFindOptionEntry(*options.inclExcl, key, IeKind::snapshotRetry, MatchCase::ignore)
                         : nullptr;
    return wanted ? SnapshotAttempts{wanted->details().vssRetries, wanted->details().nonVssRetries}
                  : SnapshotAttempts();
}

// A failure on the way leaves what was reached so far in snapshot_, connection_ and disks_;
// vmVddkFullVMCloseVMDKs copes with any of these states.
Rc MachineSnapshot::vmVddkFullVMPrePareToOpenVMDKs(bool quiesce, GuestApplications* applications) {
    const visdkFunctionTable& host = *visdk();
    Rc rc;
    if (given_.empty()) {
        // What a backup that was killed has left. Others at work with the machine are left alone.
        rc = host.visdkRemoveAllSnapshots(vimP(), nameBegins, machine_.vmMoRefP, true);
        if (rc.failed()) return rc;
        quiesce = quiesce && !testFlag(TEST_VM_DONT_QUIESCE_ON_SNAPSHOT);
        // With applications at hand they are held by takeHeld; otherwise the host is asked to
        // quiesce within vmTimeout, and 0 seconds stands for a snapshot without that.
        rc = quiesce && applications ? takeHeld(*applications) : take(quiesce ? options_.vmTimeout : 0);
    } else {
        rc = takeGiven();
    }
    if (rc.failed()) return rc;
    const std::string transport = transportOf(options_);
    rc = utility_.HandleVddkUtilityCmd([&] {
        return host.vddksdkConnectEx(machine_.vmMoRefP->value, snapshot_->value, transport, connection_,
                                     true);
    });
    return rc.ok() ? listDisks() : rc;
}

Rc MachineSnapshot::takeGiven() {
    name_ = given_;
    snapshot_ = visdk()->visdkGetVmSnapshotMoRef(vimP(), name_, machine_.vmMoRefP);
    // The name may no longer exist on the host, and all later steps need the reference.
    if (!snapshot_) return rc::snapshotGone;
    (void)visdk()->visdkGetVmSnapshotCreateTime(vimP(), name_, machine_.vmMoRefP, time_, isQuiesced_);
    return {};
}

Rc MachineSnapshot::take(std::int32_t seconds) {
    const visdkFunctionTable& host = *visdk();
    name_ = std::string(nameBegins) + ' ' + dateToString(dateGetCurrent());
    ZAR_TRACE(TR_VMBACK, "vmVddkFullVMPrePareToOpenVMDKs: Taking snapshot '%s'\n", name_);
    const InstrInterval timed(InstrCategory::vmSnapshot);
    if (const Rc rc = host.visdkCreateUniqueVmSnapshotMoRef(vimP(), name_, name_, machine_.vmMoRefP,
                                                            snapshot_, seconds, true);
        rc.failed())
        return rc;
    // The host can report success and still give no reference, which counts as a failure here.
    if (!snapshot_) return rc::snapshotGone;
    (void)host.visdkGetVmSnapshotCreateTime(vimP(), name_, machine_.vmMoRefP, time_, isQuiesced_);
    return {};
}

// They go on whatever has failed.
Rc MachineSnapshot::takeHeld(GuestApplications& applications) {
    // Thaw is called even after Freeze or take has failed. If only Thaw fails, the new snapshot is
    // removed and the code of Thaw returned; if something failed earlier, that first code is kept.
    Rc rc = applications.Freeze();
    if (rc.ok()) rc = take(0);
    const Rc thawed = applications.Thaw();
    if (rc.ok() && thawed.failed())
        (void)visdk()->visdkRemoveVmSnapshot(vimP(), std::exchange(snapshot_, nullptr), true);
    if (rc.ok()) rc = thawed;
    // Replaces what take has read from the host, which was asked for a plain snapshot and knows
    // nothing of the held applications.
    isQuiesced_ = rc.ok();
    return rc;
}

Rc MachineSnapshot::listDisks() {
    std::vector<VmDiskDevice> devices;
    Rc rc;
    // A host may have to copy them first.
    while ((rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), snapshot_, devices, nullptr)) ==
           rc::timedOut)
        if (const Rc stopped = psThreadDelay(std::chrono::milliseconds(50)); stopped.failed()) return stopped;
    if (rc.failed()) return rc;
    for (VmDiskDevice& device : devices) {
        std::u16string label;
        if (Rc rc = visdk()->visdkNormalizeVMDKDiskLabel(device.label, label); rc.failed()) return rc;
        const auto number = VmGetDiskNumber(label);
        // The number comes from the normalized label; a disk without one makes the whole machine
        // unusable for the backup instead of being passed over.
        if (!number) return rc::notUsable;
        SnapshotDisk& disk = disks_.emplace_back();
        disk.number = *number;
        // From here on device is moved from, which is why the label is compared through
        // disk.device below.
        disk.device = std::move(device);
        if (machine_.vmDiskListP)
            for (const VmDisk& chosen : *machine_.vmDiskListP)
                if (chosen.normalizedLabel == label || chosen.label == disk.device.label)
                    disk.excluded = chosen.status;
        auto reader =
            std::make_unique<HostDisk>(connection_, snapshot_, disk.device, transportOf(options_), utility_);
        // Normally a disk that can't be opened shows at its first read; with this flag it shows
        // before any data is sent. Excluded disks have a reader too but are not opened here.
        if (testFlag(TEST_VMBACKUP_OPEN_ALL_VMDKS) && !disk.excluded)
            if (Rc rc = reader->open(); rc.failed()) return rc;
        disk.reader = std::move(reader);
    }
    return rc::success;
}

bool vmOnlyTidiesSnapshots() {
    return testFlag(TEST_VM_SNAPSHOT_CLEANUP_ONLY) || testFlag(TEST_VM_SNAPSHOT_CONSOLIDATE_ONLY);
}

// With both flags set the snapshots are removed first and the disks consolidated after that; a
// failed removal skips the second step. With neither flag nothing is done.
Rc vmTidySnapshots(const viEntry& machine) {
    const visdkFunctionTable& host = *visdk();
    if (testFlag(TEST_VM_SNAPSHOT_CLEANUP_ONLY))
        if (Rc rc = host.visdkRemoveAllSnapshots(vimP(), nameBegins, machine.vmMoRefP, true); rc.failed())
            return rc;
    return testFlag(TEST_VM_SNAPSHOT_CONSOLIDATE_ONLY)
               ? host.visdkConsolidateVmDisks(vimP(), machine.vmMoRefP)
               : Rc();
}

// Looks the snapshot up by name again instead of relying on the reference held. Once it is found,
// only a busy machine counts as a failure; other codes of the device query are dropped, and so is
// its list.
Rc MachineSnapshot::vmVddkConfirmWorkingSnapshotExists() const {
    if (!visdk()->visdkGetVmSnapshotMoRef(vimP(), name_, machine_.vmMoRefP)) return rc::snapshotGone;
    std::vector<VmDiskDevice> devices;
    const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), snapshot_, devices, nullptr);
    return rc == rc::machineBusy ? rc : Rc();
}

Rc MachineSnapshot::vmVddkFullVMCloseVMDKs() {
    // The readers go first, as their destructors close disks that were opened over connection_.
    disks_.clear();
    if (connection_)
        (void)utility_.HandleVddkUtilityCmd([this] {
            (void)visdk()->vddksdkDisconnect(connection_);
            return visdk()->vddksdkCleanup(std::exchange(connection_, nullptr));
        });
    if (!given_.empty()) snapshot_ = nullptr;  // it is not ours
    if (!snapshot_) return rc::success;
    const InstrInterval timed(InstrCategory::vmSnapshot);
    (void)visdk()->visdkLogin(vimP(), options_.vmcUser, options_.vmcPw);  // hours may have gone by
    // snapshot_ is emptied even if the removal fails, so a second call does nothing. What stays
    // behind is caught by its name when the machine's next own snapshot is prepared.
    return visdk()->visdkRemoveVmSnapshot(vimP(), std::exchange(snapshot_, nullptr), true);
}

}  // namespace zar
