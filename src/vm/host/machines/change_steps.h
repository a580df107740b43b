// What changed on the disks of a machine from one snapshot to the next. QEMU need only tell what has changed
// since the last one; any older is answered by joining steps. So a failed backup costs nothing, and several
// servers can each have backups of their own.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "vm/model/disk_reader.h"

namespace zar {

using ChangeId = std::string;

class ChangeSteps {
public:
    // Those that a file keeps; none when it is missing or damaged, for nobody may guess.
    static ChangeSteps read(const std::string& file);
    Rc write(const std::string& file) const;  // beside, and renamed

    const ChangeId& last() const { return last_; }
    struct DiskChange {
        std::string disk;                 // "vda"
        std::string identity = {};        // of its file, which another one at this place has not; or unknown
        std::uint64_t size = 0;           // of the disk at the later moment, in sectors
        Areas inUse = {};                 // at that moment
        std::optional<Areas> areas = {};  // nothing: it can't be told
        std::string mark = {};   // the bitmap in its file from which the next changes count; may be missing
        std::string state = {};  // of the file of a machine that was off: the same means the same content
    };
    void add(ChangeId to, std::vector<DiskChange> changes);
    // The disk has moved to another file, with all that it holds.
    void hasMoved(const std::string& disk, const std::string& from, const std::string& to);

    // What the file of a disk had at the last snapshot.
    std::string markOf(const std::string& disk) const;
    std::string stateOf(const std::string& disk) const;
    std::optional<Areas> since(const ChangeId& id, const std::string& disk) const;

private:
    struct Step {
        ChangeId from;
        std::vector<DiskChange> changes;
    };
    std::vector<Step> steps_;  // the oldest first
    ChangeId last_;
    struct Disk {
        std::string identity;
        std::uint64_t size = 0;
        Areas inUse;
        std::string mark, state;
    };
    std::map<std::string, Disk> disks_;  // as they were then
};

}  // namespace zar
