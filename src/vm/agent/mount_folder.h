// A folder that shows files which are made when somebody reads them: a file system of its own (FUSE).
#pragma once

#include <memory>
#include <string>

#include "vm/agent/shown_disks.h"

namespace zar {

class MountFolder {
public:
    struct Inside;

    // `description` is one more file there, called "volumes"; "ReadStatistics.stat" tells what was read.
    MountFolder(ShownDisks& disks, std::string description);
    ~MountFolder();
    MountFolder(const MountFolder&) = delete;
    MountFolder& operator=(const MountFolder&) = delete;

    // False with errno set.
    bool mount(const std::string& folder);
    // Answers those who read, until the folder is unmounted.
    void serve();

private:
    std::unique_ptr<Inside> inside_;
};

}  // namespace zar
