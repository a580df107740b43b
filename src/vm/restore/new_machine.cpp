#include "vm/restore/new_machine.h"

#include <filesystem>
#include <functional>
#include <set>

#include "base/files/log_file.h"
#include "base/files/whole_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/shown_lines.h"
#include "base/text/strings.h"
#include "base/text/uuid.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "platform/files/home.h"
#include "platform/files/object_ref.h"
#include "platform/names/others_around.h"
#include "platform/security/accounts.h"
#include "platform/text/text.h"
#include "platform/volumes/places_of_disks.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "vm/machine/codes.h"
#include "vm/machine/creation.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/disk_removal.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/lookups.h"
#include "vm/machine/work_folders.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/model/host_notes.h"
#include "vm/model/machine_folder.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

std::string listOf(const std::vector<std::string>& names) {
    std::string list;
    for (const std::string& name : names) list += (list.empty() ? "" : ", ") + name;
    return list;
}

host::Answer<host::ConfigTarget> offered() {
    host::Answer<host::ConfigTarget> target;
    (void)visdk()->visdkQueryConfigTarget(vimP(), nullptr, nullptr, target);
    return target;
}

// Where programs may obey whatever file they find, as those in /etc/network/interfaces.d.
bool isOfSystem(const std::filesystem::path& folder) {
    constexpr std::string_view ofMachines[] = {"/var/lib/libvirt/", "/var/tmp/"};
    std::error_code error;
    const std::string path = std::filesystem::canonical(folder, error).native() + '/';
    if (error || path.find("/.") != path.npos) return true;
    if (std::ranges::any_of(ofMachines, [&](std::string_view place) { return path.starts_with(place); }))
        return false;
    const std::string top = path.substr(1, path.find('/', 1) - 1);
    constexpr std::string_view ofSystem[] = {"",      "bin",   "boot", "dev",    "etc",  "lib",
                                             "lib32", "lib64", "opt",  "libx32", "proc", "root",
                                             "run",   "sbin",  "sys",  "usr",    "var"};
    return std::ranges::find(ofSystem, top) != std::end(ofSystem);
}

bool mayHoldOtherFiles(const std::string& folder) {
    std::error_code error;
    if (folder.empty() || isOfSystem(folder)) return true;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (entry.path().filename() != "lost+found") return true;
    return bool(error);
}

// Empty when the host does not tell.
std::string folderOf(Reference datastore) {
    host::Answer<host::HostObject> answer;
    (void)visdk()->visdkGetAnyTypeMoRefProp(vimP(), datastore, "info", answer);
    const auto* const info = host::as<host::DatastoreInfo>(answer.get());
    return info ? info->url : std::string();
}

// Whether only one person can exchange what lies there.
bool isOnesAlone(const std::string& folder) {
    const OthersAround others = othersAround(openNearest(folder).number());
    return !others.owners.empty() && !others.mayExchange(others.owners.front());
}

// Where this computer's machines usually are, the folder "default" before the one with the most room.
std::string usualDatastore(const std::function<bool(const std::string& name)>& mayBe) {
    const auto target = offered();
    const host::DatastoreSummary* usual = nullptr;
    if (target)
        for (const auto& one : target->datastore) {
            const host::DatastoreSummary* const place = one->datastore;
            if (place->type != "dir" || !place->accessible || !mayBe(place->name)) continue;
            if (!usual || place->name == "default" ||
                (usual->name != "default" && place->freeSpace > usual->freeSpace))
                usual = place;
        }
    return usual ? usual->name : std::string();
}

// The disks that a person names, before anybody looks at what the backup has of them.
Rc chooseDisks(std::u16string_view machine, std::u16string_view words, visdkVmDeviceOptions& description,
               VmDisks& choices) {
    if (words.empty()) return {};
    const std::u16string typed = std::u16string(machine).append(words);
    std::u16string_view name = typed;
    const bool includes = DiskWords::cutOff(name).includes();
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        VmDisk& choice = choices.emplace_back();
        choice.label = disk.label();
        choice.wideLabel = choice.normalizedLabel = toUtf16(disk.label());
        if (includes) choice.status = VmDisk::excludedByUser;
    });
    while (const auto word = StrTok(words, u":'\"")) {
        const std::size_t equals = word->find(u'=');
        if (equals == npos) continue;
        const std::u16string_view label = word->substr(equals + 1);
        const bool include = !word->starts_with(u'-');
        if (updateVirtualDiskIncludeExclude(machine, choices, label, include).failed()) {
            nlPrintf(include ? MessageNumber(14947) : MessageNumber(14946), machine, label);
            return rc::vmDiskNotFound;
        }
        // A machine without the one disk that was wanted is of no use.
        bool isLeftOut = false;
        description.devices.eachDisk([&](const visdkVirtualDevice& disk) {
            isLeftOut |= disk.diskStatus != 0 && StriCmp(toUtf16(disk.label()), label) == 0;
        });
        if (!include || !isLeftOut) continue;
        nlPrintf(27930, machine, label, nameForShell(toUtf8(machine)));
        return rc::vmDiskNotFound;
    }
    return {};
}

// For who looks for the reason of a failure: the description stays here, and another one may lie beside it.
std::u16string fileForTest(std::u16string_view machine, std::u16string_view ending) {
    return vmWorkingFolder(*optGetCurrentOptions()) + u'\\' + machineFileName(machine) +
           std::u16string(ending);
}
void keepDescription(std::u16string_view machine, std::span<const std::uint8_t> bytes) {
    const std::u16string path = fileForTest(machine, u"_rest.ovf");
    if (psFileCreateDirOK(vmWorkingFolder(*optGetCurrentOptions()))) (void)writeWholeFile(path, {bytes});
}
void overrideDescription(std::u16string_view machine, std::string& text) {
    const std::u16string path = fileForTest(machine, u"_rest_test.ovf");
    std::string other;
    if (psReadWholeFile(path, other).failed()) {
        ZAR_TRACE(TR_VMREST, "vmCreateNewVmMachine(): Couldn't open overide ovf file at path '%s'\n", path);
        return;
    }
    (void)errorLogWrite(
        formatText(u"WARNING: using a testflag to override VM Configuration file at path '%s' !!!\n", path));
    text = std::move(other);
}

// In the oldest backups a disk's number is its place where the labels don't tell.
void numberByPlaces(visdkVmDeviceOptions& description) {
    std::vector<std::string> labels;
    description.devices.eachDisk([&](const visdkVirtualDevice& disk) { labels.push_back(disk.label()); });
    labels = visdkGetKRVDiskLabels(labels);
    auto next = labels.begin();
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        if (!disk.device->deviceInfo)
            disk.device->deviceInfo = description.devices.store.make<host::Description>();
        disk.device->deviceInfo->label = *next++;
    });
}

// Former backups describe a machine without the disks that it had only as long as it ran.
void addPluggedDisks(const BackupContents& backup, visdkVmDeviceOptions& description) {
    std::set<std::int32_t> described;
    description.devices.eachDisk(
        [&](const visdkVirtualDevice& disk) { described.insert(diskNumberOf(disk.label())); });
    host::ObjectStore& store = description.devices.store;
    for (const DiskRestoreData& saved : backup.disks) {
        const auto number = static_cast<std::int32_t>(saved.diskNumber);
        if (saved.diskObjInfo.status || !saved.diskObjId || described.contains(number)) continue;
        constexpr std::int32_t firstKey = 2000;
        visdkVirtualDevice& disk = *description.devices.add(DeviceKind::flatDisk);
        disk.change->operation = &host::deviceOperation::add;
        disk.change->fileOperation = &host::fileOperation::create;
        disk.device->key = firstKey + number;
        disk.device->deviceInfo = store.make<host::Description>();
        disk.device->deviceInfo->label = toUtf8(diskName(saved.diskNumber));
        const auto size = static_cast<std::int64_t>(saved.diskObjInfo.capacity);
        auto* const made = host::as<host::VirtualDisk>(disk.device);
        made->capacityInKB = size / 1024;
        made->capacityInBytes = store.keep(size);
        auto* const file = host::as<host::VirtualDiskFlatVer2BackingInfo>(disk.device->backing);
        file->diskMode = "persistent";
        file->thinProvisioned = store.keep(true);
    }
}

}  // namespace

bool takesRoomAtOnce(const clientOptions& options) {
    return options.vmDiskProvision == VmDiskProvision::thick &&
           options.setBy[static_cast<std::size_t>(OptionId::vmDiskProvision)] != 0;
}

void tellMissingDatastore(const std::string& name) {
    std::vector<std::string> names;  // that this computer has, for who has to choose
    if (const auto target = offered())
        for (const auto& one : target->datastore)
            if (one->datastore->accessible) names.push_back(one->datastore->name);
    nlPrintf(2697, name, names.empty() ? "-" : listOf(names));
}

NewMachine::~NewMachine() {
    if (!vm_ || isComplete_ || testFlag(TEST_VMRESTORE_NODELETEONERROR)) return;
    (void)visdk()->visdkDestroy(vimP(), vm_);
}

Rc NewMachine::findOld() {
    Reference datacenter = nullptr;
    if (const Rc rc = visdkFindVmDatacenter(vimP(), description_, datacenter); rc.failed())
        return explain(rc);
    if (const Rc rc = visdkFindVmByName(vimP(), datacenter, description_, old_); rc.failed() || !old_)
        return rc;
    std::int32_t state = host::powerState::unknown;
    if (const Rc rc = visdk()->visdkGetVmPowerStateProp(vimP(), old_, state); rc.failed()) return rc;
    if (state != host::powerState::off) {
        nlPrintf(14285, name_);
        return rc::vmNameInUse;
    }
    if (!mayReplace_) {
        nlPrintf(24460, name_);
        return rc::vmNameInUse;
    }
    if (const Rc rc = diskStates(old_, oldStates_); rc.failed()) return rc;
    bool hasDisks = false;
    description_.devices.eachDisk([&](const visdkVirtualDevice&) { hasDisks = true; });
    if (!hasDisks && !oldStates_.empty()) {  // all were left out of the backup
        nlPrintf(24498, name_);
        return rc::vmNameInUse;
    }
    nlPrintf(2145, name_);
    std::vector<std::string> snapshots;
    if (visdk()->visdkTraverseVmSnapshot(vimP(), old_, snapshots).ok() && !snapshots.empty())
        nlPrintf(17301, name_, listOf(snapshots));
    if (const Rc rc = keepLeftOut(); rc.failed()) return rc;
    return disksThatGo(old_, description_, oldDisks_);
}

// Who leaves a disk out of the backups does not want to lose it with a restore.
Rc NewMachine::keepLeftOut() {
    if (isInstant_ || description_.leftOut.empty())
        return {};  // the old one may still have to start with them
    std::vector<VmDiskDevice> disks;
    const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), old_, disks, nullptr);
    for (const VmDiskDevice& disk : disks)
        if (std::ranges::find(description_.leftOut, diskNumberOf(disk.label)) != description_.leftOut.end())
            keptDisks_.push_back(disk.definition);
    return rc;
}

void leaveDevices(const clientOptions& options, visdkVmDeviceOptions& description) {
    const auto isOfDevices = [](const std::string& place) { return (place + '/').starts_with("/dev/"); };
    std::string& path = description.vmPathName;
    const std::string before(datastoreOf(path));
    if (!options.datastore.empty() || !isOfDevices(before)) return;
    const std::string usual = usualDatastore([](const std::string&) { return true; });
    if (usual.empty()) return;  // the message about the missing place says what to do
    nlPrintf(24840, options.vmName.empty() ? toUtf16(description.name) : options.vmName, usual);
    path.replace(path.find(before), before.size(), usual);
    for (visdkVirtualDevice& device : description.devices)
        if (isOfDevices(device.datastoreName)) device.datastoreName = usual;
}

// A stranger's backup could name one in which programs obey whatever file they find: it has to be a place of
// machines, or an empty folder where people keep what they have.
Rc NewMachine::refuseOtherFolders() {
    if (!options_.datastore.empty() || !WithoutSpecialRights::stands()) return {};
    description_.jqtVm = false;  // the backup says so, and a shorter name would count than the one looked at
    std::set<std::string> places{std::string(datastoreOf(description_.vmPathName))};
    for (const visdkVirtualDevice& device : description_.devices) places.insert(device.datastoreName);
    const auto target = offered();
    if (target)
        for (const auto& one : target->datastore) places.erase(one->datastore->name);
    Reference datacenter = nullptr;
    if (const Rc rc = visdkFindVmDatacenter(vimP(), description_, datacenter); rc.failed()) return rc;
    for (const std::string& place : places) {
        FoundDatastore found;
        if (place.empty() || visdkFindVMDatastore(vimP(), datacenter, place, found).failed() ||
            !found.datastore || !mayHoldOtherFiles(folderOf(found.datastore)))
            continue;
        nlPrintf(24841, name_, place);
        return rc::datastoreUnusable;
    }
    return {};
}

// Whoever can put another file in the place of a disk chooses what the machine reads and writes after each
// start. One person alone may have a machine among his own files, but a stranger's backup names whose it
// likes.
Rc NewMachine::refuseSharedFolders() {
    if (options_.datastore.empty() && !WithoutSpecialRights::stands()) return {};  // there it lay before
    Reference datacenter = nullptr;
    if (const Rc rc = visdkFindVmDatacenter(vimP(), description_, datacenter); rc.failed()) return rc;
    const auto whoExchanges = [&](const std::string& place, bool mayBeOnes) {
        FoundDatastore found;
        if (place.empty() || visdkFindVMDatastore(vimP(), datacenter, place, found).failed() ||
            !found.datastore)
            return std::string();
        const std::string folder = folderOf(found.datastore);
        const bool isWell = folder.empty() || (mayBeOnes && isOnesAlone(folder));
        return isWell ? std::string() : exchangeablePlaceText(folder);
    };
    std::set<std::string> places{description_.datastoreName};
    if (description_.datastoreName.empty()) {
        places.emplace(datastoreOf(description_.vmPathName));
        for (const visdkVirtualDevice& device : description_.devices) places.insert(device.datastoreName);
    }
    for (const std::string& place : places) {
        const std::string who = whoExchanges(place, !WithoutSpecialRights::stands());
        if (who.empty()) continue;
        std::string usual =
            usualDatastore([&](const std::string& name) { return whoExchanges(name, false).empty(); });
        if (usual.empty()) usual = RunningAsAdministrator() ? "/var/lib/libvirt/images" : homeOfUser();
        nlPrintf(28290, name_, place, who, usual);
        return rc::datastoreUnusable;
    }
    return {};
}

// In its old place it is the same machine. Beside the original it is another one.
Rc NewMachine::chooseIdentity() {
    Reference original = nullptr;
    const bool isHere =
        !description_.uuid.empty() &&
        visdk()->visdkFindVmByUuid(vimP(), toUtf16(description_.uuid), original, false).ok() && original;
    uuid_ = isHere && original != old_ ? "" : description_.uuid;
    description_.uuid = uuidCreate().text();  // until it is whole
    if (uuid_.empty()) uuid_ = description_.uuid;
    // Two of one name can only be there as the same machine.
    if (keepsOld())
        if (const Rc rc = visdk()->visdkGetVmMoRefUUID(vimP(), old_, uuid_); rc.failed()) return rc;
    description_.instanceUuid.clear();
    description_.fileName = isOnItsWay_ ? name_ + "-changes" : name_;
    description_.name += " (new)";
    return {};
}

Rc NewMachine::vmCreateNewVmMachine() {
    if (!options_.vmName.empty()) description_.name = toUtf8(options_.vmName);
    name_ = description_.name;
    const auto choose = [this](const std::u16string& option, std::string& place) {
        if (option.empty()) return;
        place = toUtf8(option);
        if (&place != &description_.datastoreName) description_.alternateLocation = true;
    };
    choose(options_.datacenter, description_.datacenterName);
    choose(options_.datastore, description_.datastoreName);
    choose(options_.host, description_.hostName);
    // The one of the backup may be gone, and then this computer counts. A name that somebody types does not.
    Reference computer = nullptr;
    if (!options_.host.empty() &&
        (visdk()->visdkFindHostByDnsSoap(vimP(), description_.hostName, computer).failed() || !computer))
        return explain(rc::hostMissing);
    // What it writes until its disks are whole.
    if (isOnItsWay_) choose(options_.vmTempDatastore, description_.datastoreName);
    if (const Rc rc = refuseOtherFolders(); rc.failed()) return rc;
    if (const Rc rc = findOld(); rc.failed()) return rc;
    leaveDevices(options_, description_);
    if (const Rc rc = refuseSharedFolders(); rc.failed()) return rc;
    if (const Rc rc = chooseIdentity(); rc.failed()) return rc;
    if (const Rc rc = unfinished_.begin(options_, toUtf16(description_.uuid)); rc.failed()) return rc;
    if (WithoutSpecialRights::stands()) {
        host::ObjectStore& store = description_.devices.store;
        auto* const note = description_.settings.extraConfig.emplace_back(store.make<host::OptionValue>());
        note->key = host::isOfStranger;
        note->value = store.text("yes");
    }
    CreationWishes wishes;
    wishes.noPhysicalMappings = options_.vmNoPrdmDisks;
    wishes.noVirtualMappings = options_.vmNoVrdmDisks;
    wishes.defaultSwitch = toUtf8(options_.vmDefaultDvSwitch);
    wishes.defaultPortGroup = toUtf8(options_.vmDefaultDvPortGroup);
    wishes.defaultNetwork = toUtf8(options_.vmDefaultNetwork);
    wishes.takesRoomAtOnce = takesRoomAtOnce(options_);
    wishes.onlyWhole = old_;
    const Rc rc =
        visdkCreateOrUpdateVmWithDeviceOptions(vimP(), description_, vm_, MachineOrderKind::create, wishes);
    if (rc.failed() && rc != rc::vmNameInUse && old_) nlPrintf(24498, name_);
    std::vector<std::string> leftOut;
    if (rc.ok() && visdk()->visdkGetLeftOut(vimP(), leftOut).ok() && !leftOut.empty())
        nlPrintf(17300, name_, listOf(leftOut));
    return explain(rc);
}

Rc NewMachine::explain(Rc rc) const {
    if (rc == rc::datastoreUnusable)
        tellMissingDatastore(description_.inaccessibleDatastore);
    else if (rc == rc::hostMissing)
        nlPrintf(14165, description_.hostName);
    else if (rc == rc::datacenterMissing)
        nlPrintf(14166, description_.datacenterName);
    else if (rc == rc::vmNameInUse)
        nlPrintf(24464, description_.name);  // until it is whole
    else if (rc == rc::vmHardwareTooNew)
        nlPrintf(2149);
    else if (rc.failed())
        nlPrintf(9355, visdk()->visdkGetLastSOAPError());
    return rc == rc::hostRefused ? rc::machineNotMade : rc;
}

Rc NewMachine::UploadNvramFile(std::u16string_view file) {
    const std::string datastore(description_.datastoreName.empty() ? datastoreOf(description_.vmPathName)
                                                                   : description_.datastoreName);
    return visdk()->visdkCopyFileToDatastore(vimP(), std::u16string(file),
                                             '[' + datastore + "] " + description_.name + ".nvram");
}

// The new one is whole: now it gets the name, the identity and the addresses that it shall have.
Rc NewMachine::complete() {
    isComplete_ = true;
    MachineIdentity identity{.name = name_, .uuid = uuid_, .replaced = ""};
    identity.disks = oldDisks_;
    identity.before = oldStates_;
    identity.kept = keptDisks_;
    identity.keepsReplaced = keepsOld();
    // A copy beside the machine is started by who wants it.
    identity.startsWithComputer =
        options_.vmName.empty() && host::isNoted(description_.settings.extraConfig, host::startsWithComputer);
    if (old_) {
        if (const Rc rc = visdk()->visdkGetVmMoRefUUID(vimP(), old_, identity.replaced); rc.failed())
            return rc;
        for (const visdkVirtualDevice& device : description_.devices)
            if (const auto* const card = host::as<host::VirtualEthernetCard>(device.device);
                card && card->macAddress)
                identity.addresses.emplace_back(card->key, *card->macAddress);
    }
    const Rc rc = unfinished_.complete(identity);
    if (rc.ok() || !isInstant_) unfinished_.end();  // one that would run from its backup goes again
    if (rc.failed()) return rc;
    description_.name = name_;
    return visdk()->visdkFindVmByUuid(vimP(), toUtf16(uuid_), vm_, false);
}

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description,
                   std::u16string_view wanted) {
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = readObject(api, backup.configuration, bytes); rc.failed()) return rc;
    std::string text(bytes.begin(), bytes.end());
    if (testFlag(TEST_VMBACKUP_SAVE_LOCAL) || testFlag(TEST_VMRESTORE_OVF_OVERRIDE))
        keepDescription(backup.vmName, bytes);
    if (testFlag(TEST_VMRESTORE_OVF_OVERRIDE)) overrideDescription(backup.vmName, text);
    if (const Rc rc = ovfGetConfiguration(text, description); rc.failed()) return rc;
    // One of another name must not take that one's place.
    if (StriCmp(toUtf16(description.name), backup.vmName) != 0) description.name = toUtf8(backup.vmName);
    constexpr std::uint8_t snapshotManager = 1;
    description.jqtVm = backup.info.backupOrigin == snapshotManager;
    if (backup.info.major < 2) numberByPlaces(description);
    addPluggedDisks(backup, description);
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        if (const DiskRestoreData* const saved =
                backup.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label()))))
            disk.diskStatus = saved->diskObjInfo.status;
    });
    VmDisks choices;
    if (const Rc rc = chooseDisks(backup.vmName, wanted, description, choices); rc.failed()) return rc;
    std::set<std::string> unwanted;
    for (const VmDisk& choice : choices)
        if (choice.status) unwanted.insert(choice.label);
    const auto isThere = [&](std::int32_t number, bool& exists) {
        exists = backup.disk(static_cast<std::uint32_t>(number));
        return Rc();
    };
    const Rc rc = reconcileDisks(description, backup.vmName, choices, isThere);
    description.devices.removeDisks([&](const visdkVirtualDevice& disk) {
        const auto* const saved = backup.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label())));
        if (disk.diskStatus && (!saved || saved->diskObjInfo.status) && !unwanted.contains(disk.label())) {
            raiseGlobalRC(somethingLeftOut);
            description.leftOut.push_back(diskNumberOf(disk.label()));
        }
        return disk.diskStatus != 0;
    });
    return rc;
}

}  // namespace zar
