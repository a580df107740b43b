// The machine that a restore makes, as its backup describes it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "settings/client_options.h"
#include "settings/option_values.h"
#include "vm/machine/device_options.h"
#include "vm/machine/unfinished_machine.h"
#include "vm/model/machine_records.h"
#include "vm/restore/backup_contents.h"

namespace zar {

// Says which there are.
void tellMissingDatastore(const std::string& name);

// Names of devices are given by the system, and nothing can be made among them: disks that were some get
// another place, which is told.
void leaveDevices(const clientOptions& options, visdkVmDeviceOptions& description);

// Disks grow with what is written to them, unless people want their room taken at once.
bool takesRoomAtOnce(const clientOptions& options);

// Until it is complete it goes again with this object.
class NewMachine {
public:
    // `name`: as it is called here. `mayReplace`: one of this name may go.
    NewMachine(const clientOptions& options, visdkVmDeviceOptions& description, bool mayReplace)
        : options_(options), description_(description), mayReplace_(mayReplace) {}
    ~NewMachine();
    NewMachine(const NewMachine&) = delete;
    NewMachine& operator=(const NewMachine&) = delete;

    // What is in the way is told.
    Rc vmCreateNewVmMachine();
    // A file with the variables of its firmware.
    Rc UploadNvramFile(std::u16string_view file);
    // From now on it stays, whatever happens. The old one goes, if there is one, and it takes its place.
    Rc complete();

    Reference vm() const { return vm_; }
    const std::string& uuid() const { return uuid_; }  // that it has in the end
    bool isReplacing() const { return old_; }
    // The old one is kept until the new one has started. Its disks that go then; none without an old one.
    bool keepsOld() const { return old_ && isInstant_; }
    const std::vector<std::string>& oldDisks() const { return oldDisks_; }

private:
    Rc findOld();
    Rc keepLeftOut();
    Rc refuseOtherFolders();
    Rc refuseSharedFolders();
    Rc chooseIdentity();
    Rc explain(Rc rc) const;

    const clientOptions& options_;
    visdkVmDeviceOptions& description_;
    const bool mayReplace_;
    const bool isOnItsWay_ = options_.vmRestoreType == VmRestoreType::instantRestore;  // its disks come later
    std::string name_, uuid_;  // that it has in the end
    const bool isInstant_ = isOnItsWay_ || options_.vmRestoreType == VmRestoreType::instantAccess;
    std::vector<std::string> oldDisks_, oldStates_, keptDisks_;
    UnfinishedMachine unfinished_;
    Reference old_ = nullptr;
    Reference vm_ = nullptr;
    bool isComplete_ = false;
};

// What the request for a machine's restore says of its disks, in words like ":-vmdk=Hard Disk 2".
struct WantedDisks {
    std::u16string words;  // empty: all of them
};

// A machine with the disks that its backup has. Those that were left out are named. rc::vmDiskNotFound when
// there is none that `wanted` names.
Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description,
                   std::u16string_view wanted = {});

}  // namespace zar
