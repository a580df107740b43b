// The backups that are seen on this computer: a list in the home, which outlives every process. Each change
// reads it, changes it and replaces it under its lock.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/files/lock_file.h"
#include "base/rc.h"
#include "vm/mount/mount_records.h"

namespace zar {

class vmFileLevelRestoreLocalData {
public:
    explicit vmFileLevelRestoreLocalData(std::u16string path = {});  // empty: that of the home

    const std::u16string& path() const { return path_; }
    const std::vector<vmFileLevelRestoreDataSet>& dataSets() const { return dataSets_; }
    const vmFileLevelRestoreDataSet* FindDataSetByMountID(std::uint32_t id) const;

    // None is an empty list. 131 for one that is damaged: then nothing is changed, and nothing lost.
    Rc ReadData();
    // A new one gets its number; one that has a number takes the place of the old.
    Rc SaveData(vmFileLevelRestoreDataSet& dataSet);
    Rc RemoveDataSetByMountID(std::uint32_t id);

private:
    Rc change(const std::function<void()>& work);

    std::u16string path_;
    std::vector<vmFileLevelRestoreDataSet> dataSets_;
};

}  // namespace zar
