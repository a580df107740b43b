/*
 * Keeps the list of mounts and derives the dates, folders and share names that go with them.
 * Changes to the list are made inside file_.change, on the records it hands over. mountPlace joins
 * top, tag, machine and date into a folder, and foldersAbove takes such a folder apart from its
 * end, so both must agree on the form, that of formatBackupDate included.
 */
#include "vm/mount/mount_list.h"

#include <algorithm>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "vm/model/machine_folder.h"
#include "vm/mount/codes.h"

namespace zar {

DateAndTime recorded(const dsDate& date) {
    return {formatNarrow("%.4d-%.2d-%.2d", date.year(), date.month, date.day),
            formatNarrow("%.2d:%.2d:%.2d", date.hour, date.minute, date.second)};
}

dsDate dateOf(const DateAndTime& recorded) {
    // Four digits for the year and two for each of the other five: "2026-12-20" and "18:30:00"
    // become "20261220183000". Another count of digits gives the zero date.
    constexpr std::size_t length = 14;
    const std::string digits = keepAllowedCharacters(recorded.Date + recorded.Time, "0123456789");
    return digits.size() == length ? dateFromWString(toUtf16(digits)) : dsDate();
}

std::u16string mountListPath(std::string_view name) {
    return windowsPathOf(homeDirectory() + '/' + std::string(name));
}

// Takes over the status and error text of the disk with the same ShortName. This changes the
// record in memory; SaveData puts it into the list.
Rc vmFileLevelRestoreDataSet::UpdateDiskStatus(const vmFileLevelRestoreDiskData& news) {
    const auto disk = std::ranges::find(Disks, news.ShortName, &vmFileLevelRestoreDiskData::ShortName);
    if (disk == Disks.end()) return rc::targetUnknown;
    disk->connectionStatus = news.connectionStatus;
    disk->errorText = news.errorText;
    ZAR_TRACE(TR_VMRESTFILE, "%s: Target Name '%s' updated with status '%s' in the data set.\n", __func__,
              disk->ShortName, disk->connectionStatus);
    return {};
}

vmFileLevelRestoreLocalData::vmFileLevelRestoreLocalData(std::u16string path)
    : file_(path.empty() ? mountListPath("vmFileLevelRestoreDataSet.xml") : std::move(path),
            "vmFileLevelRestoreData") {}

// The pointer leads into the list itself, so it is good only until the list changes.
const vmFileLevelRestoreDataSet* vmFileLevelRestoreLocalData::FindDataSetByMountID(std::uint32_t id) const {
    const auto found = std::ranges::find(dataSets(), id, &vmFileLevelRestoreDataSet::MountID);
    return found == dataSets().end() ? nullptr : &*found;
}

Rc vmFileLevelRestoreLocalData::SaveData(vmFileLevelRestoreDataSet& dataSet) {
    return file_.change([&](std::vector<vmFileLevelRestoreDataSet>& all) {
        const auto old = std::ranges::find(all, dataSet.MountID, &vmFileLevelRestoreDataSet::MountID);
        // A record whose number is no longer in the list is added again under a new one.
        if (dataSet.MountID != 0 && old != all.end()) {
            *old = dataSet;
            return;
        }
        // One more than the highest in use: after 1, 2 and 5 comes 6. The caller's record gets the
        // number too.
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

std::string formatBackupDate(const dsDate& date) {
    return formatNarrow("%.4d-%.2d-%.2d-%.2d_%.2d_%.2d", date.year(), date.month, date.day, date.hour,
                        date.minute, date.second);
}

std::string keepAllowedCharacters(std::string text, std::string_view allowed) {
    std::erase_if(text, [&](char c) { return allowed.find(c) == allowed.npos; });
    return text;
}

std::string mountPlace(std::string_view top, std::string_view tag, std::u16string_view machine,
                       const dsDate& date) {
    std::string place(top);
    // Without a tag its level is left out, rather than leaving an empty one.
    if (!tag.empty()) (place += '/') += tag;
    return place + '/' + toUtf8(machineFileName(machine)) + '/' + formatBackupDate(date);
}

std::string shareNameOf(std::string_view folder) {
    return "MOUNT_" + std::to_string(Crypto::keyHash(
                          {reinterpret_cast<const std::uint8_t*>(folder.data()), folder.size()}));
}

// For "/krvmount/audit/web/2026-12-20-18_30_00" with the tag "audit" and the machine "web" these
// are "/krvmount/audit/web", "/krvmount/audit" and "/krvmount". A top of a single level other than
// usualMountRoot is left out.
std::vector<std::string> foldersAbove(const vmFileLevelRestoreDataSet& dataSet) {
    constexpr std::string_view form = "0000-00-00-00_00_00";
    std::string folder = dataSet.MountPoint;
    // Takes off the last level if it is exactly this name, and leaves the folder alone otherwise.
    // The slash in the comparison keeps "web" from matching the end of "myweb".
    const auto cut = [&folder](std::string_view name) {
        if (name.empty() || !folder.ends_with('/' + std::string(name))) return false;
        folder.resize(folder.size() - name.size() - 1);
        return true;
    };
    const std::string date = folder.substr(folder.rfind('/') + 1);
    // A "0" in the form stands for a digit, other characters for themselves; a different length
    // fails as well.
    const bool isDate = std::ranges::equal(
        date, form, [](char c, char f) { return f == '0' ? c >= '0' && c <= '9' : c == f; });
    std::vector<std::string> above;
    const std::string machine = toUtf8(machineFileName(toUtf16(dataSet.VMName)));
    if (!isDate || !cut(date)) return above;
    const std::string ofMachine = folder;
    if (!cut(machine)) return above;
    above.push_back(ofMachine);
    // Copied first, because cut shortens the folder when the tag matches.
    const std::string ofTag = folder;
    if (cut(dataSet.MountTag)) above.push_back(ofTag);
    // Folders such as /mnt are the system's.
    if (folder == usualMountRoot || folder.find('/', 1) != folder.npos) above.push_back(folder);
    return above;
}

}  // namespace zar
