// Whatever is written into a directory changes its date: a restore sets the dates of its
// directories when all is there.
#pragma once

#include <mutex>

#include "restore/choosing/restore_list.h"

namespace zar {

void setDirectoryDate(const restListEntry& entry);

// For restores over several sessions. Among a request's extras it is that of a long list of files, whose
// later parts may write into the directories of earlier ones.
class RestoredDirectories {
public:
    void add(const restListEntry& entry);
    // Forgets them. `spec` is the request, or a copy of it that still lives.
    void setDates(restoreSpec& spec);

private:
    std::mutex mutex_;
    RestoreList list_;
};

}  // namespace zar
