// What lies in the folders of a backup and does not come along, for it is on another disk or machine: a link
// is stored as a link, and network file systems wait until somebody names them. It is told in every run, also
// when a journal knows that nothing has changed and no walk meets it.
#pragma once

#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "base/current.h"
#include "filedata/link_watcher.h"
#include "platform/volumes/mount_table.h"

namespace zar {

class Console;
struct CommandLine;

// From backups, by a line of the options.
bool isExcluded(const std::string& path);
// By one with EXCLUDE.DIR, which may name a folder above it.
bool isExcludedFolder(const std::u16string& folder);

class LeftOut final : LinkWatcher {
public:
    // `store` says where the backups are.
    LeftOut(const std::vector<std::u16string>& operands, const std::string& store);

    // Whether this run takes the folder, or another one has done so within the last days.
    bool isTaken(const std::string& folder) const;
    void tell(Console& console, const CommandLine& line);  // at its end

private:
    void met(const std::string& link) override;
    bool isInFolders(const std::string& path) const;
    std::string folderBehind(const std::string& link) const;
    std::vector<std::string> links();
    void tellMounts(Console& console) const;
    void tellClusterDisks(Console& console) const;

    const std::vector<MountedFileSystem> mounts_;
    std::vector<std::string> folders_, taken_;
    std::mutex mutex_;
    std::set<std::string> met_;
    const Present<LinkWatcher> present_{*this};
};

// Root's backups, say, don't know where the options of whoever owns these folders send his.
void warnOfOtherStore(Console& console, const std::vector<std::u16string>& operands);

}  // namespace zar
