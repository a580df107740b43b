// The folders that a replication service keeps alike on several machines. It is told of a backup and of a
// restore: it must not spread what came back, or take it for changes of its own.
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "platform/databases/replica_sets.h"

namespace zar {

struct ReplicaFolder {
    std::u16string path;
    bool isSysvol = false;  // the policies of a domain; they are a system object of their own
};

class ReplicaBackup {
public:
    ReplicaBackup() = default;
    ~ReplicaBackup() { (void)end(0); }
    ReplicaBackup(const ReplicaBackup&) = delete;
    ReplicaBackup& operator=(const ReplicaBackup&) = delete;

    // Win32 errors; ERROR_FILE_NOT_FOUND when the service does not run.
    DWORD begin(DWORD flags);
    DWORD folders(std::vector<ReplicaFolder>& found) const;
    DWORD end(DWORD flags);

private:
    HANDLE context_ = nullptr;
};

}  // namespace zar
