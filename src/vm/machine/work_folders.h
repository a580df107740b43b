// Where runs keep tables and other files of machines for a while, a folder for each machine
// (vm/model/machine_folder.h). What a killed run has left there goes with the next one that finds nobody else
// at work.
#pragma once

#include <string>
#include <string_view>

#include "base/files/lock_file.h"

namespace zar {

struct clientOptions;

// A disk in there, before it comes to a host. People have real ones in folders that look like ours.
inline constexpr std::u16string_view workDisk = u"disk-on-its-way.qcow2";

// VMBACKDIR, or a folder of the configuration's.
std::u16string vmWorkingFolder(const clientOptions& options);

class WorkFolders {
public:
    ~WorkFolders() { leave(); }

    // Nothing fails by it: who can't note that he is there can't make a folder either.
    void enter(const std::u16string& base);
    void leave();

private:
    psLockFile lock_;  // of a file that tells others that somebody is at work
    std::u16string file_;
};

}  // namespace zar
