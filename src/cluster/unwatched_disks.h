// Disks of a cluster that it does not watch for a while: their blocks change under it. It watches them again
// when this object goes, unless the caller keeps them so.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "cluster/maintenance.h"
#include "disks/disk_mapper.h"

namespace zar {

// Fills in which resource of the cluster each disk is. False when none is one.
bool GetClusterResourceNames(dmDiskList& disks);

class UnwatchedDisks {
public:
    UnwatchedDisks(const char* operation, MaintenanceMode mode) : operation_(operation), mode_(mode) {}
    ~UnwatchedDisks() { release(); }
    UnwatchedDisks(const UnwatchedDisks&) = delete;
    UnwatchedDisks& operator=(const UnwatchedDisks&) = delete;

    // The first that refuses ends it; then all are watched again.
    Rc take(const dmDiskList& disks);
    Rc takeThoseOf(std::u16string_view volume);  // nothing on a machine without a cluster
    void add(const dmDiskList& disks);           // those that are unwatched already
    void keep() { names_.clear(); }

private:
    Rc tell(std::u16string_view direction, const std::u16string& name, Rc rc) const;
    void release();

    const char* const operation_;
    const MaintenanceMode mode_;
    std::vector<std::u16string> names_;
};

}  // namespace zar
