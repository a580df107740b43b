// What somebody wants who looks into a machine's backup: where it is to be seen, and by whom.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"

namespace zar {

struct vmFileLevelRestoreBlockDevice {
    std::string name, type;  // "disk1p2", "ext4"
};

// With the machine's identifier behind it, the mount agent shows no backup, but the machine as it is now.
inline constexpr std::string_view asItIsNow = "-asitisnow=";

struct vmFileLevelRestoreParameter {
    std::string m_strMountPoint = {};  // an absolute Linux path: new, or empty
    std::string m_strMountTag = {};
    std::vector<std::u16string> settings = {};  // "-storage=/srv/backups": what leads the agent to the backup
    bool isOfWindows = false;
    bool m_bExportFs = false;
    std::string m_strExportParameter = {};  // the account that may read it over the network
    std::string asksForIt = {};             // another computer, which has the tag as its number for it

    // Left by the steps of a mount: who attaches the disks, and what is on them.
    std::string m_strISCSIInitiatorName = {};
    std::vector<vmFileLevelRestoreBlockDevice> m_vecBlockDevices = {};

    std::string print() const;
};

// "2026-12-20-18_30_00"
std::string formatBackupDate(const dsDate& date);
// Without the others.
std::string keepAllowedCharacters(std::string text, std::string_view allowed);

}  // namespace zar
