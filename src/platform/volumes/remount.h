// Unmounts a file system and mounts it again at the same place, as it was.
#pragma once

#include <functional>
#include <string>

#include "platform/files/debts.h"
#include "platform/files/descriptor.h"
#include "platform/types.h"
#include "platform/volumes/mount_table.h"

namespace zar {

// Whether somebody has a device, or a part of it, for himself: also mounts that only other programs see.
bool isInUse(const std::string& device);

// Whether nobody else can run what comes into a folder with the rights that programs have there: somebody who
// is trusted keeps all others out above it, or a disk is mounted there. That gives no such rights from now
// on, until it is mounted anew.
bool runsForNobodyElse(const std::string& folder);

class UnmountedFileSystem {
public:
    // ERROR_BUSY while somebody works there: it stays mounted then.
    DWORD unmount(const MountedFileSystem& mount);
    // What has its place on the device now. 0 also when nothing was unmounted.
    DWORD mountAgain();

private:
    MountedFileSystem mount_;
    Descriptor device_;  // some devices go with their last user
    unsigned long flags_ = 0;
    bool gone_ = false;
    Debt debt_;
};

// What a killed process has left unmounted is mounted again, unless something else is there now, or a command
// with this lock still changes a device.
void mountWhatWasLeft();
std::string lockOfChanges();

// Runs what changes a device below its file system, which is mounted nowhere meanwhile. ERROR_BUSY while
// somebody works there: then nothing runs.
DWORD whileUnmounted(const std::string& device, const std::function<DWORD()>& change);

}  // namespace zar
