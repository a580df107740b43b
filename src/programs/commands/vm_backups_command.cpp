// Backups of virtual machines, as the server has them.
#include <algorithm>
#include <memory>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "programs/console.h"
#include "session/session_functions.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/object_info.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

// A backup of type ifFull is listed as full; whatever is neither of the two counts as incremental.
const char* typeName(VmInfoBackupType type) {
    return type == VmInfoBackupType::full || type == VmInfoBackupType::ifFull ? "full" : "incremental";
}

// The size comes as text in kilobytes. Anything but digits is skipped, so "1,024" is read as 1024
// and shown as 1048576 bytes; a text without digits gives 0.
std::u16string sizeOf(const VmObjInfo& info) {
    std::uint64_t kilobytes = 0;
    for (const char16_t c : info.size)
        if (c >= u'0' && c <= u'9') kilobytes = kilobytes * 10 + (c - u'0');
    return utFormatByteCount(kilobytes * 1024);
}

// Keeps references to the query interface, the console and the command line, so it must not
// outlive them. One object serves one listing, as any_ is never set back.
class ListedBackups {
public:
    ListedBackups(vmAPISendData& api, Console& console, const CommandLine& line)
        : api_(api), console_(console), line_(line), all_(line.options.has(u"INACTIVE")) {
        (void)exposed_.ReadData();  // a damaged list is no reason to tell nothing
    }

    // Asks for the file spaces of all machines, sorts them so that the list has a steady order,
    // and shows the backups of those that were named. A failed query ends the list at once, with
    // the rows before it already printed.
    Rc show() {
        std::vector<vmQueryEntry> fileSpaces;
        const VmObjectName everything{vmFileSpaceOf(u"*"), {}, {}};
        if (const Rc rc = api_.queryAll({.type = apiQuery::fileSpaces, .name = everything}, fileSpaces);
            rc.failed())
            return rc;
        std::ranges::sort(fileSpaces, {}, &vmQueryEntry::hl);
        for (const vmQueryEntry& fileSpace : fileSpaces)
            if (const std::u16string name = vmNameOf(fileSpace.hl); !name.empty() && isNamedIn(line_, name))
                if (const Rc rc = showBackupsIn(fileSpace.hl); rc.failed()) return rc;
        // An empty list is a success if no machine was named, and a refusal if one was. With
        // several names, one that has backups is enough for success, and the refusal names only
        // the first.
        if (!any_ && line_.operands.empty()) console_.say("No virtual machine has been backed up yet.");
        if (any_ || line_.operands.empty()) return {};
        return console_.refuseMissing("There is no backup of " + line_.operands.front() + ".");
    }

private:
    Rc showBackupsIn(const std::u16string& fs) {
        std::vector<vmQueryEntry> backups;
        const std::u16string name = vmNameOf(fs);
        // Without INACTIVE only state 1 is asked for, which the rows show as "A". Without a date
        // option the limit is an empty date.
        const Rc rc = vmVddkQueryBackups(api_,
                                         {.fs = fs,
                                          .vmName = name,
                                          .objState = std::uint8_t(all_ ? 255 : 1),
                                          .dateLimit = line_.options.pitDate.value_or(dsDate())},
                                         backups);
        if (rc.failed()) return rc;
        for (const vmQueryEntry& backup : backups) {
            VmObjInfo info;
            // One backup that can't be read is told and left out; the rest of the list still
            // follows.
            if (vmGetObjInfoVM(backup.objInfo, info).failed()) {
                console_.fail(
                    formatNarrow("A backup of %s can't be read: it was made by another version.", name));
                continue;
            }
            // The heading comes with the first row that can be shown, and once for all machines,
            // since any_ outlasts the single file space.
            if (!std::exchange(any_, true))
                console_.say(formatNarrow("%-19s  %-11s  %10s  %10s  %5s  %s  %s", "Backup date", "Type",
                                          "Sent", "Size", "Disks", "A/I", "Machine"));
            console_.say(formatNarrow(
                "%-19s  %-11s  %10s  %10s  %5d   %s   %s%s", dateToString(vmBackupTime(backup)),
                typeName(info.backupType), utFormatByteCount(info.totalIncrementalSize), sizeOf(info),
                info.numberOfDisks, backup.objState == 1 ? "A" : "I", name, seenAt(backup.objId)));
        }
        return {};
    }

    // "  (seen at /mnt/then)"
    std::string seenAt(std::uint64_t backup) const {
        std::string places;
        for (const vmFileLevelRestoreDataSet& dataSet : exposed_.dataSets())
            if (dataSet.BackupID == backup)
                places += "  (seen at " + dataSet.MountPoint +
                          (dataSet.HostName.empty() ? "" : " on " + dataSet.HostName) + ')';
        return places;
    }

    vmAPISendData& api_;
    vmFileLevelRestoreLocalData exposed_;
    Console& console_;
    const CommandLine& line_;
    const bool all_;
    bool any_ = false;
};

}  // namespace

// The query is ended even if the listing failed, and the failure of the listing then counts before
// that of the ending. The object that lists is a temporary and is gone before the interface it
// refers to is moved away.
Rc queryVmBackup(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::unique_ptr<vmAPISendData> api;
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    if (const Rc rc = vmVddkQueryVMInit(session, api, false, {.fromNode = node}); rc.failed()) return rc;
    const Rc rc = ListedBackups(*api, console, line).show();
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    return rc.failed() ? rc : ended;
}

}  // namespace zar
