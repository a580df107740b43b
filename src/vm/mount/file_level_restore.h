// A machine's backup as a folder: nothing is restored, and nothing in the backup changes.
//
//     vmFileLevelRestore run;
//     Rc rc = run.startFileLevelRestore(backup, {.place = "/mnt/then"});
//     for (const auto& volume : run.dataSet().Volumes) ...
//     rc = run.startCleanup(run.dataSet());                                  // perhaps days later
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "vm/mount/mount_agent.h"
#include "vm/mount/mount_list.h"
#include "vm/restore/backup_contents.h"

namespace zar {

struct ExposedPlace {
    std::string folder;                         // an absolute Linux path: new, or empty
    std::vector<std::u16string> settings = {};  // "-storage=/srv/backups": what leads the agent to the backup
    std::string tag = {};                       // see mount_place.h
};

// "web-20261224183000-7": it tells another computer which backup it shows.
std::string targetNameOf(std::u16string_view machineName, const dsDate& when, std::uint32_t id);

// What the list of what is seen has of every backup, from now on.
vmFileLevelRestoreDataSet describeBackup(const BackupContents& backup);

// Since when it is seen. Zero when the list does not tell.
dsDate shownSince(const vmFileLevelRestoreDataSet& dataSet);

class vmFileLevelRestore {
public:
    // All of it or nothing, but for single volumes that can't be mounted: their status tells. 193 when the
    // folder is not empty, 6525 and 6526 without the agent, 6541 when it fails, 6833 when there is nothing to
    // be mounted.
    Rc startFileLevelRestore(const BackupContents& backup, const ExposedPlace& place);

    // The same in two steps, for who learns only between them where it is to be seen: the disks are there,
    // and each volume is a file. What was connected and is not mounted goes with startCleanup.
    Rc connectTargets(const BackupContents& backup, const std::vector<std::u16string>& settings);
    Rc mountAllDisks(const std::string& folder);

    // What is mounted, for this account, over the network: see mount_shares.h.
    Rc share(const std::string& account);

    // Takes away what is left of it, whatever has happened meanwhile. 6825 while somebody uses a file: then
    // it can be repeated. Nothing but mounts and empty folders is ever removed.
    Rc startCleanup(const vmFileLevelRestoreDataSet& dataSet);

    const vmFileLevelRestoreDataSet& dataSet() const { return dataSet_; }
    vmFileLevelRestoreDataSet& dataSet() { return dataSet_; }    // who mounts for others notes it there
    const std::string& errorText() const { return errorText_; }  // of the last failure; may be empty

private:
    Rc prepareFolder(const std::string& folder);
    Rc connect(const BackupContents& backup, const std::vector<std::u16string>& settings);
    Rc orNothing(Rc rc);

    vmFileLevelRestoreDataSet dataSet_;
    std::string errorText_;
};

}  // namespace zar
