/*
 * Shows virtual machines and their backups. The listings of machines go through findMachines,
 * which opens the host, fetches the wanted entries and sorts them by name; queryMachines then
 * prints a table, while listMachines fills FoundMachine records for its caller. Both join the
 * entries with machinesOnBackups by uuid, and skip entries marked vmNotFound after telling the
 * console. Checks for what hinders a backup are gathered by faultsOf and serve both paths. Backups
 * come from the server instead: queryVmBackup opens a session, starts the query, lets
 * ListedBackups print, and ends the query even when printing failed.
 */
#include <algorithm>
#include <memory>
#include <set>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/strings.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/found_lists.h"
#include "programs/commands/machine_runs.h"
#include "programs/console.h"
#include "programs/shown_names.h"
#include "session/session_functions.h"
#include "status/return_code_messages.h"
#include "vm/backup/machine_backup.h"
#include "vm/described/codes.h"
#include "vm/described/machine_record.h"
#include "vm/guest/guest_report.h"
#include "vm/guest/last_scans.h"
#include "vm/instant/instant_records.h"
#include "vm/machine/capture.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/host_functions.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/object_info.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

std::string shownSize(std::uint64_t bytes) {
    return toUtf8(utFormatByteCount(bytes));
}

// A power state beyond the three known ones reads "unknown", so the column is filled for each
// machine.
std::string stateOf(const viEntry& machine) {
    switch (machine.vmPowerState) {
        case host::powerState::on:
            return "running";
        case host::powerState::suspended:
            return "paused";
        case host::powerState::off:
            return "off";
        default:
            return "unknown";
    }
}

// One that lies in a folder: the files of each disk, the one that needs no other first.
void showFolderDetails(Console& console, const WMIVM& machine, Rc unfit) {
    // Raised before use, so the first disk is shown as 1.
    int number = 0;
    for (const HyperVDiskBase& disk : machine.VirtualDisks) {
        // The size shown is that of the last file in the chain. back() needs a chain with at least
        // one file.
        console.say(formatNarrow("  Disk %d %12s", ++number, shownSize(disk.subDisks.back().virtualSize)));
        for (const HyperVDiskChain& file : disk.subDisks) console.say("    " + typedPathOf(file.path));
    }
    if (unfit.failed()) {
        // Only isReplica gets the machine's GUID as a second insert; for other codes that insert
        // is an empty string. The trailing line breaks go, because say() is given one line.
        std::string why = nlMsgText(QzcRCMap::ccMap(unfit), machine.vssCaption,
                                    unfit == rc::isReplica ? machine.guidName : std::u16string());
        while (why.ends_with('\n')) why.pop_back();
        // What stands before the first blank is cut off: "X1 Disk lost" becomes "Disk lost". A
        // text without a blank stays whole, since npos + 1 is 0.
        console.say("  It can't be backed up: " +
                    why.substr(why.find(' ') + 1));  // without the message's number
    }
}

// Empty when the disk and all that it lies upon can be read.
std::string whyUnreadable(const VmDisk& disk, const std::vector<VmDiskDevice>& devices) {
    // Disks and devices are matched by label. A disk without a device of its label is judged by
    // its size alone, at the end.
    const auto device = std::ranges::find(devices, toUtf8(disk.normalizedLabel), &VmDiskDevice::label);
    if (device != devices.end() && device->liesUpon) {
        std::set<std::string> files;
        for (const std::string& file : *device->liesUpon) {
            // insert() gives false in second for a file already met, so the chain a, b, a stops at
            // its third entry with "a lies upon itself". The first trouble found is the one told.
            if (!files.insert(file).second) return file + " lies upon itself";
            if (!psFileExists(windowsPathOf(file))) return file + " is missing, which it lies upon";
        }
    }
    // Reached when the chain holds no trouble or isn't known. A size of 0 then stands for a file
    // that could not be read, and an empty text for a disk without trouble.
    return disk.size == 0 ? "its file is missing or can't be read" : "";
}

// What would keep it from being backed up.
std::vector<std::string> faultsOf(vmEntry& machine) {
    // Every fault is collected instead of stopping at the first, so one look shows all that has to
    // be put right.
    std::vector<std::string> faults;
    if (machine.vi.vmName.view().find_first_of(notInMachineNames) != std::u16string_view::npos)
        faults.push_back("its name has one of the characters " + toUtf8(notInMachineNames));
    // The result of the query that fills this is dropped on purpose: without the devices,
    // whyUnreadable can still judge the disks by size.
    std::vector<VmDiskDevice> devices;
    (void)visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), machine.vi.vmMoRefP, devices, nullptr);
    // Only disks with status 0 are looked at; the others add no fault.
    for (const VmDisk& disk : machine.disks())
        if (disk.status == 0)
            if (const std::string why = whyUnreadable(disk, devices); !why.empty())
                faults.push_back(toUtf8(disk.normalizedLabel) + ": " + why);
    return faults;
}

// Prints each fault and returns true when there was none, which showDetails uses to decide whether
// to speak of later backups.
bool showFaults(Console& console, vmEntry& machine) {
    const std::vector<std::string> faults = faultsOf(machine);
    for (const std::string& why : faults) console.say("  It can't be backed up: " + why);
    return faults.empty();
}

void showDetails(Console& console, vmEntry& machine) {
    // A machine that carries a WMIVM record is described from that record alone; the host queries
    // below are not made for it.
    if (const WMIVM* const record = machine.extras.find<WMIVM>())
        return showFolderDetails(console, *record, machine.vmFinalRCInternal);
    for (const VmDisk& disk : machine.disks())
        console.say(formatNarrow("  %-13s %8s  %s%s", disk.normalizedLabel, shownSize(disk.size), disk.path,
                                 disk.format.empty() ? "" : ", " + disk.format));
    // If this query fails, the network cards are left out and the lines after them still appear.
    visdkVmDeviceOptions options;
    if (visdkQueryVmForDeviceOptions(vimP(), machine.vi.vmMoRefP, options, nullptr).ok())
        for (const visdkVirtualDevice& device : options.devices) {
            // as() gives null for a device of another kind, so disks, controllers and the like are
            // passed over here.
            const auto* const card = host::as<host::VirtualEthernetCard>(device.device);
            if (!card) continue;
            // Null when the card is backed in another way; the line then ends after the MAC
            // address.
            const auto* const network = host::as<host::VirtualDeviceDeviceBackingInfo>(card->backing);
            console.say(
                formatNarrow("  %-22s  %s%s", device.label(), card->macAddress ? *card->macAddress : "",
                             network && !network->deviceName.empty() ? ", " + network->deviceName : ""));
        }
    // showFaults stands first because it also prints: the other way round, a machine with the
    // value 2 would not have its faults shown. For 2 neither sentence is said, 0 gives the second
    // one, and other values the first.
    if (showFaults(console, machine) && machine.vi.changeTrackingEnabled != 2)
        console.say(machine.vi.changeTrackingEnabled
                        ? "  What changes on its disks can be told: later backups send only that."
                        : "  What changes on its disks can't be told: each backup reads them whole.");
}

// In the order of their names.
Rc findMachines(Console& console, MachineRun& run, std::u16string_view wanted, VmList& machines) {
    // An empty wish asks for "all-vm". A host that can't be opened ends the search before the list
    // is touched.
    if (const Rc rc = openHost(console, run, MachineTask::query); rc.failed()) return rc;
    const Rc rc = run.vmGetVMList({wanted.empty() ? u"all-vm" : wanted}, machines);
    // Compared with StrColl, not by code unit, so that the order suits a reader. Sorting comes
    // before the result is looked at; the caller gets the list's own code.
    std::ranges::sort(machines, [](const auto& a, const auto& b) {
        return StrColl(a->vi.vmName.view(), b->vi.vmName.view()) < 0;
    });
    return rc;
}

// "8.2.1" is 8002001.
std::uint32_t versionNumber(std::string_view text) {
    std::uint32_t number = 0;
    for (int part = 0; part < 3; ++part) {
        // Without a further dot find() gives npos, and min turns that into the end of the text, so
        // the last part is read whole.
        const std::size_t end = std::min(text.find('.'), text.size());
        std::uint32_t value = 0;
        (void)readNumber(std::string(text.substr(0, end)), value);
        // Three digits are kept for each part: 8.2.1 grows as 8, 8002, 8002001. The cap of 999
        // keeps a large part from spilling into the one before, and the highest result, 999999999,
        // fits into 32 bits. A fourth part is not read.
        number = number * 1000 + std::min(value, 999U);
        // The min keeps the cut within the text: for "8", end + 1 is 2 while only one character is
        // there. The rounds that are left then read an empty text.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return number;
}

void addHost(FoundMachine& found, vmEntry& machine) {
    std::vector<std::string> troubles;
    // Null for a machine with a WMIVM record, which has no host to ask. Its version fields and its
    // trouble then stay as they were.
    const VimBinding* const host = machine.extras.find<WMIVM>() ? nullptr : vimP();
    if (host && host->serviceContent && host->serviceContent->about) {
        found.hostVersion = versionNumber(host->serviceContent->about->version);
        found.apiVersion = versionNumber(host->serviceContent->about->apiVersion);
        troubles = faultsOf(machine);
        visdkVmDeviceOptions options;
        if (visdkQueryVmForDeviceOptions(vimP(), machine.vi.vmMoRefP, options, nullptr).ok() &&
            options.settings.tools && options.settings.tools->toolsVersion)
            found.toolsVersion = static_cast<std::uint32_t>(*options.settings.tools->toolsVersion);
    }
    // Joined with "; " between two faults and nothing before the first.
    for (const std::string& trouble : troubles)
        found.trouble += (found.trouble.empty() ? "" : "; ") + trouble;
}

void tellMissing(Console& console, const std::string& name) {
    console.failMissing(noMachineText(name));
}

}  // namespace

// Appends to found and does not clear it. Machines that are missing are told on the console and
// get no record.
Rc listMachines(Console& console, std::u16string_view wanted, std::vector<FoundMachine>& found) {
    MachineRun run;
    VmList machines;
    if (const Rc rc = findMachines(console, run, wanted, machines); rc.failed()) return rc;
    const std::map<std::string, InstantRestoreDataSet> onBackups = machinesOnBackups();
    for (const auto& machine : machines) {
        const viEntry& facts = machine->vi;
        // A name that was asked for but doesn't exist comes back as an entry with this code, not
        // as a gap in the list.
        if (machine->vmFinalRCInternal == rc::vmNotFound) {
            tellMissing(console, toUtf8(facts.vmName.view()));
            continue;
        }
        // The reference is good only until the next emplace_back, so it is used within this round
        // alone.
        FoundMachine& one = found.emplace_back(
            FoundMachine{toUtf8(facts.vmName.view()), toUtf8(facts.uuid.view()), stateOf(facts),
                         toUtf8(facts.hostSystem.view()), toUtf8(facts.guestFullName.view()),
                         toUtf8(facts.ipAddress.view()),
                         facts.toolsRunningState.view() == u"guestToolsRunning" ? "answers" : ""});
        one.hostName = toUtf8(facts.hostAddress.view());
        one.datacenter = toUtf8(facts.datacenter.view());
        one.folder = toUtf8(facts.guestFolder.view());
        one.changeTracking = facts.changeTrackingEnabled;
        one.isConnected = facts.connectionStateInvalid == 0;
        const std::string applications = lastScanOf(facts.uuid.view()).applications;
        one.sqlVersion = versionsIn(applications, "MS SQL");
        one.exchangeVersion = versionsIn(applications, "MS Exchange");
        addHost(one, *machine);
        const auto onBackup = onBackups.find(one.id);
        // The fields below belong to machines that run from a backup; for all others the record is
        // finished here.
        if (onBackup == onBackups.end()) continue;
        one.backup = onBackup->second.BackupDate;
        one.restoreType = restoreTypeName(onBackup->second);
        one.move = moveText(onBackup->second);
        // Gives "label: path|label: path", with the bar between disks only.
        for (const VmDisk& disk : machine->disks())
            one.diskInfo +=
                (one.diskInfo.empty() ? "" : "|") + toUtf8(disk.normalizedLabel) + ": " + disk.path;
        // The field has 8 bits. Without the limit 256 disks would be stored as 0; now they are
        // stored as 255.
        one.disks = static_cast<std::uint8_t>(std::min<std::size_t>(machine->disks().size(), 255));
    }
    // notFound means that entries came back and none was kept. No entries at all is a success with
    // nothing to show.
    return found.empty() && !machines.empty() ? rc::notFound : rc::success;
}

Rc queryMachines(Client&, Console& console, const CommandLine& line) {
    std::u16string wanted;
    // "web mail" becomes "web;mail;". Without operands the text stays empty, which findMachines
    // takes as all machines.
    for (const std::string& operand : line.operands) wanted += toUtf16(operand) + u';';
    MachineRun run;
    VmList machines;
    if (const Rc rc = findMachines(console, run, wanted, machines); rc.failed()) return rc;
    // Starts at the length of "Name", so the heading fits even when all the names are shorter.
    std::size_t width = 4;
    for (const auto& machine : machines) width = std::max(width, machine->vi.vmName.view().size());
    const auto padded = [width](std::string name) {
        const std::size_t length = StrCharCount(name);
        // The comparison guards an unsigned subtraction: a name longer than width would otherwise
        // ask for a huge number of blanks.
        return name.append(length < width ? width - length : 0, ' ');
    };
    const std::map<std::string, InstantRestoreDataSet> onBackups = machinesOnBackups();
    bool isFirst = true;
    for (const auto& machine : machines) {
        const std::string name = toUtf8(machine->vi.vmName.view());
        if (machine->vmFinalRCInternal == rc::vmNotFound) {
            tellMissing(console, name);
            continue;
        }
        // The heading waits for the first machine that exists, so a list of nothing but missing
        // names prints none.
        if (std::exchange(isFirst, false)) console.say(padded("Name") + "  State       Disks  Datastore");
        const auto onBackup = onBackups.find(toUtf8(machine->vi.uuid.view()));
        console.say(formatNarrow(
            "%s  %-8s %8s  %s%s", padded(name), stateOf(machine->vi), shownSize(machine->vi.totalDiskSize),
            machine->vi.datastore.view(),
            onBackup == onBackups.end()
                ? ""
                : ", from its backup of " + onBackup->second.BackupDate + ", " + moveText(onBackup->second)));
        if (line.options.has(u"DETAIL")) showDetails(console, *machine);
    }
    if (machines.empty())
        console.say((wanted.empty() ? "There are no virtual machines." : "No virtual machine fits.") +
                    rootSeesMore());
    // Missing machines don't change this code; the console was told of them by failMissing.
    return {};
}

// --- Their backups, as the server has them ---

namespace {

const char* typeName(VmInfoBackupType type) {
    return type == VmInfoBackupType::full || type == VmInfoBackupType::ifFull ? "full" : "incremental";
}

// Reads the digits and skips everything else: "1,024" grows as 1, 10, 102, 1024 kilobytes and is
// formatted as 1048576 bytes. A text without digits counts as 0.
std::u16string sizeOf(const VmObjInfo& info) {
    std::uint64_t kilobytes = 0;
    for (const char16_t c : info.size)
        if (c >= u'0' && c <= u'9') kilobytes = kilobytes * 10 + (c - u'0');
    return utFormatByteCount(kilobytes * 1024);
}

// Prints one row for each readable backup of the machines named on the command line. It keeps
// references to the api, the console and the line, so these must outlive it. An entry in shown_
// also means that the heading is out.
class ListedBackups {
public:
    ListedBackups(vmAPISendData& api, Console& console, const CommandLine& line)
        : api_(api), console_(console), line_(line), all_(line.options.has(u"INACTIVE")) {
        (void)exposed_.ReadData();  // a damaged list is no reason to tell nothing
    }

    Rc show() {
        std::vector<vmQueryEntry> fileSpaces;
        if (const Rc rc = vmVddkQueryMachines(api_, fileSpaces); rc.failed()) return rc;
        // Sorted by the high-level name, so that the machines come in a steady order.
        std::ranges::sort(fileSpaces, {}, &vmQueryEntry::hl);
        for (const vmQueryEntry& fileSpace : fileSpaces)
            if (const std::u16string name = vmNameOf(fileSpace.hl); !name.empty() && isNamedIn(line_, name))
                if (const Rc rc = showBackupsIn(fileSpace.hl); rc.failed()) return rc;
        if (shown_.empty() && line_.operands.empty())
            console_.say("No virtual machine has been backed up yet.");
        return tellUnknownNames(console_, line_, "There is no backup of ", shown_);
    }

private:
    Rc showBackupsIn(const std::u16string& fs) {
        std::vector<vmQueryEntry> backups;
        const std::u16string name = vmNameOf(fs);
        // With INACTIVE the state asked for is 255, else 1, the value that the rows mark with "A".
        // Without a point in time the limit is an empty date.
        const Rc rc = vmVddkQueryBackups(api_,
                                         {.fs = fs,
                                          .vmName = name,
                                          .objState = std::uint8_t(all_ ? 255 : 1),
                                          .dateLimit = line_.options.pitDate.value_or(dsDate())},
                                         backups);
        if (rc.failed()) return rc;
        for (const vmQueryEntry& backup : backups) {
            VmObjInfo info;
            // One backup that can't be decoded is told and passed over; the rest of the machine's
            // backups still appear.
            if (vmGetObjInfoVM(backup.objInfo, info).failed()) {
                console_.fail(
                    formatNarrow("A backup of %s can't be read: it was made by another version.", name));
                continue;
            }
            // shown_ lasts over all machines, so the heading comes once, before the first row of
            // the whole listing.
            if (shown_.empty())
                console_.say(formatNarrow("%-19s  %-11s  %10s  %10s  %5s  %s  %s", "Backup date", "Type",
                                          "Sent", "Size", "Disks", "A/I", "Machine"));
            shown_.push_back(name);
            console_.say(formatNarrow(
                "%-19s  %-11s  %10s  %10s  %5d   %s   %s%s", dateToString(vmBackupTime(backup)),
                typeName(info.backupType), utFormatByteCount(info.totalIncrementalSize), sizeOf(info),
                info.numberOfDisks, backup.objState == 1 ? "A" : "I", name, seenAt(backup.objId)));
        }
        return {};
    }

    // "  (seen at /mnt/then)"
    std::string seenAt(std::uint64_t backup) const {
        // A backup can be mounted in several places, and each adds its own piece. Without a mount
        // the text is empty and the row ends with the name.
        std::string places;
        for (const vmFileLevelRestoreDataSet& dataSet : exposed_.dataSets())
            if (dataSet.BackupID == backup)
                places += "  (seen at " + dataSet.MountPoint +
                          (dataSet.HostName.empty() ? "" : " on " + dataSet.HostName) + ')';
        return places;
    }

    vmAPISendData& api_;
    vmFileLevelRestoreLocalData exposed_;
    Console& console_;
    const CommandLine& line_;
    const bool all_;
    std::vector<std::u16string> shown_;  // the machine of each
};

}  // namespace

Rc queryVmBackup(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::unique_ptr<vmAPISendData> api;
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    if (const Rc rc = vmVddkQueryVMInit(session, api, false, {.fromNode = node}); rc.failed()) return rc;
    const Rc rc = ListedBackups(*api, console, line).show();
    // Ends the query whether or not the listing worked, and takes the api over. A failure of the
    // listing counts before one of the ending.
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    return rc.failed() ? rc : ended;
}

}  // namespace zar
