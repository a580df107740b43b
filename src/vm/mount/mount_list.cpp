#include "vm/mount/mount_list.h"

#include <algorithm>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "vm/mount/mount_parameters.h"

namespace zar {

DateAndTime recorded(const dsDate& date) {
    return {formatNarrow("%.4d-%.2d-%.2d", date.year(), date.month, date.day),
            formatNarrow("%.2d:%.2d:%.2d", date.hour, date.minute, date.second)};
}

dsDate dateOf(const DateAndTime& recorded) {
    constexpr std::size_t length = 14;
    const std::string digits = keepAllowedCharacters(recorded.Date + recorded.Time, "0123456789");
    return digits.size() == length ? dateFromWString(toUtf16(digits)) : dsDate();
}

std::u16string mountListPath(std::string_view name) {
    return windowsPathOf(homeDirectory() + '/' + std::string(name));
}

vmFileLevelRestoreLocalData::vmFileLevelRestoreLocalData(std::u16string path)
    : file_(path.empty() ? mountListPath("vmFileLevelRestoreDataSet.xml") : std::move(path),
            "vmFileLevelRestoreData") {}

const vmFileLevelRestoreDataSet* vmFileLevelRestoreLocalData::FindDataSetByMountID(std::uint32_t id) const {
    const auto found = std::ranges::find(dataSets(), id, &vmFileLevelRestoreDataSet::MountID);
    return found == dataSets().end() ? nullptr : &*found;
}

Rc vmFileLevelRestoreLocalData::SaveData(vmFileLevelRestoreDataSet& dataSet) {
    return file_.change([&](std::vector<vmFileLevelRestoreDataSet>& all) {
        const auto old = std::ranges::find(all, dataSet.MountID, &vmFileLevelRestoreDataSet::MountID);
        if (dataSet.MountID != 0 && old != all.end()) {
            *old = dataSet;
            return;
        }
        std::uint32_t last = 0;
        for (const vmFileLevelRestoreDataSet& other : all) last = std::max(last, other.MountID);
        dataSet.MountID = last + 1;
        all.push_back(dataSet);
    });
}

Rc vmFileLevelRestoreLocalData::RemoveDataSetByMountID(std::uint32_t id) {
    return file_.change([&](std::vector<vmFileLevelRestoreDataSet>& all) {
        std::erase_if(all, [&](const auto& dataSet) { return dataSet.MountID == id; });
    });
}

}  // namespace zar
