// Short questions to the service for shadow copies, for whoever needs no requestor: each makes an
// object of the service, does one thing with it and lets it go. Results of the service come back as
// rc::writersFailed, unless a function says otherwise; what went wrong is logged.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

// E_UNEXPECTED where the machine has no such service.
HRESULT createVssBackupComponents(std::shared_ptr<IVssBackupComponents>& components);
// Ready for questions.
Rc CreateBackupComponents(std::shared_ptr<IVssBackupComponents>& components);

Rc vssQueryProviders(std::vector<VSS_PROVIDER_PROP>& providers, bool hardwareOnly = false);
Rc vssGetProviderVersion(std::u16string_view providerId, bool& found, std::u16string& version);

// A shadow copy that is kept on this machine.
struct winSnapEntry {
    std::u16string snapShotIdP, snapShotSetIdP;  // with braces
    std::u16string originalDriveP;               // "C$", or "D$\mnt\data"
    std::u16string deviceNameP;
    std::u16string exposedNameP;  // empty: nobody sees it
};
Rc vssQuerySnapshot(std::vector<winSnapEntry>& found);

// "C$" for the volume's first path; empty when it has none, -1 when that can't be told.
Rc vssVolumeToDriveShare(std::u16string_view volume, std::u16string& share);

// Shows a snapshot at a letter ("X:") or an empty folder, for everybody. Else rc::snapshotNotExposed.
Rc vssExposeSnapshot(std::u16string_view snapshotId, std::u16string_view mountPoint);
Rc vssUnexposeSnapshot(std::u16string_view snapshotId);

// 0 when the first file or folder of a component was kept still or copied for a snapshot. 4352: it was in use
// all the time, which may be over soon; 4353: its writer failed.
Rc vssWasKeptStill(std::u16string_view path);

// Where the texts of an event source are found. rc::vssRegistryFailed when the registry can't take it.
Rc vssRegisterEventMessageFile(std::u16string_view source);

}  // namespace zar
