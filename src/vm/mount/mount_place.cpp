/*
 * Builds the folder of a mount from top, tag, machine and date, and later finds these parts in a
 * record again by cutting them off the end of the path. Both ways must share the machine's file
 * name and the form of the date, or the folder counts as one that somebody has named.
 */
#include "vm/mount/mount_place.h"

#include <algorithm>

#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "vm/model/machine_folder.h"

namespace zar {

std::string mountPlace(std::string_view top, std::string_view tag, std::u16string_view machine,
                       const dsDate& date) {
    std::string place(top);
    if (!tag.empty()) (place += '/') += tag;
    return place + '/' + toUtf8(machineFileName(machine)) + '/' + formatBackupDate(date);
}

std::string shareNameOf(std::string_view folder) {
    // The name depends on the path alone, so a second mount there meets its own leftover share.
    return "MOUNT_" + std::to_string(Crypto::keyHash(
                          {reinterpret_cast<const std::uint8_t*>(folder.data()), folder.size()}));
}

std::vector<std::string> foldersAbove(const vmFileLevelRestoreDataSet& dataSet) {
    constexpr std::string_view form = "0000-00-00-00_00_00";
    std::string folder = dataSet.MountPoint;
    const auto cut = [&folder](std::string_view name) {
        if (name.empty() || !folder.ends_with('/' + std::string(name))) return false;
        folder.resize(folder.size() - name.size() - 1);
        return true;
    };
    const std::string date = folder.substr(folder.rfind('/') + 1);
    const bool isDate = std::ranges::equal(
        date, form, [](char c, char f) { return f == '0' ? c >= '0' && c <= '9' : c == f; });
    std::vector<std::string> above;
    const std::string machine = toUtf8(machineFileName(toUtf16(dataSet.VMName)));
    if (!isDate || !cut(date)) return above;
    const std::string ofMachine = folder;
    if (!cut(machine)) return above;
    above.push_back(ofMachine);
    const std::string ofTag = folder;
    // With /mnt and audit this adds /mnt/audit; an empty tag isn't cut, so the top stays out.
    if (cut(dataSet.MountTag)) above.push_back(ofTag);
    return above;
}

}  // namespace zar
