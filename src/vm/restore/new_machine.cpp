#include "vm/restore/new_machine.h"

#include <filesystem>
#include <set>

#include "base/messages/messages.h"
#include "base/text/uuid.h"
#include "base/trace/trace_flags.h"
#include "platform/files/object_ref.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "vm/machine/codes.h"
#include "vm/machine/creation.h"
#include "vm/machine/disk_removal.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

// What this computer has, for who has to choose: "ssd, disk".
template <class Entry>
std::string namesOf(const std::vector<Entry*>& entries,
                    const std::function<std::string(const Entry&)>& nameOf) {
    std::string names;
    for (const Entry* const entry : entries) names += (names.empty() ? "" : ", ") + nameOf(*entry);
    return names.empty() ? "-" : names;
}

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

bool holdsFiles(Reference datastore) {
    host::Answer<host::HostObject> answer;
    (void)visdk()->visdkGetAnyTypeMoRefProp(vimP(), datastore, "info", answer);
    const auto* const info = host::as<host::DatastoreInfo>(answer.get());
    std::error_code error;
    if (info)
        for (const auto& entry : std::filesystem::directory_iterator(info->url, error))
            if (entry.path().filename() != "lost+found") return true;
    return !info || error;
}

}  // namespace

void tellMissingDatastore(const std::string& name) {
    const auto target = offered();
    nlPrintf(2697, name,
             !target ? "-"
                     : namesOf<host::VirtualMachineDatastoreInfo>(
                           target->datastore, [](const auto& one) { return one.datastore->name; }));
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
    nlPrintf(2145, name_);
    std::vector<std::string> snapshots;
    if (visdk()->visdkTraverseVmSnapshot(vimP(), old_, snapshots).ok() && !snapshots.empty())
        nlPrintf(17301, name_, listOf(snapshots));
    return disksThatGo(old_, description_, oldDisks_);
}

// Names of devices are given by the system, and nothing can be made among them.
void NewMachine::leaveDevices() {
    std::string& path = description_.vmPathName;
    const std::string before(datastoreOf(path));
    if (!description_.datastoreName.empty() || !(before + '/').starts_with("/dev/")) return;
    const auto target = offered();
    const host::DatastoreSummary* usual = nullptr;
    if (target)
        for (const auto& one : target->datastore) {
            const host::DatastoreSummary* const place = one->datastore;
            if (place->type != "dir" || !place->accessible) continue;
            if (!usual || place->name == "default" ||
                (usual->name != "default" && place->freeSpace > usual->freeSpace))
                usual = place;
        }
    if (!usual) return;  // the message about the missing place says what to do
    nlPrintf(24840, name_, usual->name);
    path.replace(path.find(before), before.size(), usual->name);
}

// A stranger's backup could name one in which programs obey whatever file they find: it has to be a place of
// machines, or an empty folder.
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
            !found.datastore || !holdsFiles(found.datastore))
            continue;
        nlPrintf(24841, name_, place);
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
    leaveDevices();
    if (const Rc rc = chooseIdentity(); rc.failed()) return rc;
    if (const Rc rc = unfinished_.begin(options_, toUtf16(description_.uuid)); rc.failed()) return rc;
    CreationWishes wishes;
    wishes.noPhysicalMappings = options_.vmNoPrdmDisks;
    wishes.noVirtualMappings = options_.vmNoVrdmDisks;
    wishes.defaultSwitch = toUtf8(options_.vmDefaultDvSwitch);
    wishes.defaultPortGroup = toUtf8(options_.vmDefaultDvPortGroup);
    wishes.defaultNetwork = toUtf8(options_.vmDefaultNetwork);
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
    identity.keepsReplaced = keepsOld();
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

}  // namespace zar
