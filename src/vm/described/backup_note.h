// What the host of machines in folders remembers of one's last backup: when it was, and of which files the
// disks consisted. It lies in the machine directory of the home, so the folders may be read-only.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "disks/vhdx/vhdx_guid.h"

namespace zar {

struct NotedFile {
    std::u16string path;
    VhdxGuid data;        // the identity that its data had
    bool isLast = false;  // of its chain: the machine wrote to it then
};
struct BackupNote {
    dsDate time;  // UTC
    std::vector<NotedFile> files;
};

// A copy of a machine has its identifier, too, and another name.
std::optional<BackupNote> readBackupNote(std::u16string_view machineId, std::u16string_view name);
Rc writeBackupNote(std::u16string_view machineId, std::u16string_view name, const BackupNote& note);

}  // namespace zar
