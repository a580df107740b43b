// The backups that are seen on this computer: a list in the home, which outlives every process. Each change
// reads it, changes it and replaces it under its lock.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "vm/mount/mount_records.h"
#include "vm/mount/record_file.h"

namespace zar {

// The dates of a record, whatever form people want to see. A zero date for what is none.
DateAndTime recorded(const dsDate& date);
dsDate dateOf(const DateAndTime& recorded);

// In the home.
std::u16string mountListPath(std::string_view name);

class vmFileLevelRestoreLocalData {
public:
    explicit vmFileLevelRestoreLocalData(std::u16string path = {});  // empty: that of the home

    const std::u16string& path() const { return file_.path(); }
    const std::vector<vmFileLevelRestoreDataSet>& dataSets() const { return file_.records(); }
    const vmFileLevelRestoreDataSet* FindDataSetByMountID(std::uint32_t id) const;

    // None is an empty list. rc::systemError for a damaged one: then nothing is changed, and nothing lost.
    Rc ReadData() { return file_.read(); }
    // A new one gets its number; one that has a number takes the place of the old.
    Rc SaveData(vmFileLevelRestoreDataSet& dataSet);
    Rc RemoveDataSetByMountID(std::uint32_t id);

private:
    RecordFile<vmFileLevelRestoreDataSet> file_;
};

// --- Places ---

// MOUNTPOINT when nobody says where.
inline constexpr char usualMountRoot[] = "/krvmount";

// "2026-12-20-18_30_00"
std::string formatBackupDate(const dsDate& date);
// Without the others.
std::string keepAllowedCharacters(std::string text, std::string_view allowed);

// Where a machine's backup is seen when nobody names a folder for it: in one of its own below MOUNTPOINT,
// "/mnt/machines/audit/web/2026-12-20-18_30_00" with the tag "audit". Of that letters, digits and "_" count;
// it may be empty.
std::string mountPlace(std::string_view top, std::string_view tag, std::u16string_view machine,
                       const dsDate& date);
// As which others read a folder over the network.
std::string shareNameOf(std::string_view folder);
// Those from the folder of a mount up to MOUNTPOINT, innermost first. None where somebody has named one.
std::vector<std::string> foldersAbove(const vmFileLevelRestoreDataSet& dataSet);

}  // namespace zar
