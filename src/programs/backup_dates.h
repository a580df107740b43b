// When each folder was last backed up from here as a whole. The server has one date for all of a file system,
// which any single file renews.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"

namespace zar {

struct FolderDate {
    std::string folder;
    dsDate date;
};

// `store` says where the backups are. What is no folder is passed over.
void noteBackup(const std::string& store, const std::vector<std::u16string>& operands, const dsDate& begun);
// A file space was deleted with all backups: "\\pc\c$".
void forgetBackups(const std::string& store, std::u16string_view fileSpace);
// Of those that had been backed up before.
void noteFailedBackup(const std::string& store, const std::vector<std::u16string>& operands,
                      const dsDate& begun);
// Since yesterday, and not made up for. Another line of cron may have written over what that one has said.
std::vector<FolderDate> failedBackups(const std::string& store);
// Where that folder lies by now, when another one has taken its name in the last days, without most of what
// it had. Empty for those that are replaced all the time.
std::string movedFolder(const std::string& store, const std::string& folder);
// The oldest date first.
std::vector<FolderDate> backupDates(const std::string& store);

}  // namespace zar
