#include <algorithm>
#include <memory>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "vm/backup/codes.h"
#include "vm/exported/configuration_files.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

// "web", or "web of Shop" where it was backed up together with others.
std::string titleOf(const std::u16string& fs) {
    const std::string name = toUtf8(vmNameOf(fs));
    if (!fs.starts_with(vappMemberPrefix)) return name;
    const std::u16string_view group = std::u16string_view(fs).substr(0, fs.rfind(u"::"));
    return name + " of " + toUtf8(group.substr(group.rfind(u':') + 1));
}

Rc checkMachine(vmAPISendData& api, Console& console, const CommandLine& line,
                const vmQueryEntry& fileSpace) {
    const std::u16string& fs = fileSpace.hl;
    BackupContents backup;
    Rc rc = vmGetRestoreDetails(api, vmNameOf(fs), line.options.pitDate, backup, fs);
    if (rc == rc::nothingFound) return {};
    const std::string shown = titleOf(fs);
    SnapshotNews news = missingPartsOf(console, shown);
    news.isUnneeded = [&](std::uint32_t disk, const std::u16string& part) {
        console.say(shown + ", " + toUtf8(diskName(disk)) + ": " + toUtf8(part) +
                    " is there, and nothing needs it.");
        console.noteLeftOut();
    };
    if (rc.ok()) rc = vmVerifySnapshot(api, backup, news);
    VmFsInfo info;
    if (rc.ok() && vmGetFsInfo(fileSpace.objInfo, info).ok() && info.hypervisorType == 1)
        rc = checkConfiguration(api, backup);
    if (rc.ok()) console.say(shown + ": the backup of " + dateToString(backup.date) + " is whole.");
    if (rc == rc::backupIncomplete)
        console.failMissing(shown + ": the backup lacks its description, its configuration or its disks.");
    return rc == rc::backupIncomplete ? rc::partsMissing : rc;
}

}  // namespace

SnapshotNews missingPartsOf(Console& console, const std::string& machine) {
    return {.isMissing =
                [&console, machine](std::uint32_t disk, const std::u16string& part) {
                    console.failMissing(machine + ", " + toUtf8(diskName(disk)) + ": " + toUtf8(part) +
                                        " is missing or damaged.");
                },
            .isShort =
                [&console, machine](std::uint32_t disk, std::uint64_t had, std::uint64_t told) {
                    console.failMissing(nlMsgText(9921, machine, diskName(disk), utFormatByteCount(had),
                                                  utFormatByteCount(told)));
                }};
}

Rc checkMachines(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    readFromNode(*session, line);
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    std::vector<vmQueryEntry> fileSpaces;
    const VmObjectName everything{vmFileSpaceOf(u"*"), {}, {}};
    FirstFailure failure;
    failure.note(api->queryAll({.type = apiQuery::fileSpaces, .name = everything}, fileSpaces));
    std::vector<vmQueryEntry> members;
    const VmObjectName together{std::u16string(vappMemberPrefix) + u'*', {}, {}};
    failure.note(api->queryAll({.type = apiQuery::fileSpaces, .name = together}, members));
    std::ranges::move(members, std::back_inserter(fileSpaces));
    std::ranges::sort(fileSpaces, {}, &vmQueryEntry::hl);
    std::size_t checked = 0;
    for (const vmQueryEntry& fileSpace : fileSpaces) {
        const std::u16string name = vmNameOf(fileSpace.hl);
        if (name.empty() || !isNamedIn(line, name)) continue;
        ++checked;
        failure.note(checkMachine(*api, console, line, fileSpace));
    }
    if (checked == 0 && failure.result().ok()) {
        console.failMissing(line.operands.empty() ? "No virtual machine has been backed up yet."
                                                  : "There is no backup of " + line.operands.front() + ".");
        failure.note(rc::notFound);
    }
    failure.note(vmVddkQueryVMTerm(std::move(api)));
    return failure.result();
}

}  // namespace zar
