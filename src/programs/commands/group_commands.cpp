// Virtual machines that are backed up as one.
#include <algorithm>
#include <fstream>
#include <ranges>
#include <set>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "platform/files/object_ref.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "programs/console.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/file_removal.h"
#include "vm/chains/backup_check.h"
#include "vm/groups/codes.h"
#include "vm/groups/group_backup.h"
#include "vm/groups/group_contents.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/host_functions.h"
#include "vm/mount/offloaded_volumes.h"
#include "vm/mount/target_mounter.h"
#include "vm/mover/backup_queries.h"

namespace zar {
namespace {

using Groups = std::vector<std::unique_ptr<MachineGroup>>;

// Without a name those of DOMAIN.VCD. What nobody has is told.
Groups wantedGroups(Console& console, const CommandLine& line) {
    std::vector<std::u16string> wanted;
    for (const std::string& operand : line.operands) wanted.push_back(toUtf16(operand));
    const std::u16string domain = optGetCurrentOptions()->domainVcd;
    std::u16string_view rest = domain;
    if (wanted.empty())
        while (const auto name = StrTok(rest, u";,"))
            wanted.emplace_back(name->starts_with(u"vapp=") ? name->substr(5) : *name);
    Groups all = machineGroups(), found;
    for (const std::u16string& name : wanted) {
        bool any = false;
        for (std::unique_ptr<MachineGroup>& group : all) {
            if (!group || !StrWildMatch(group->name(), name)) continue;
            found.push_back(std::move(group));
            any = true;
        }
        if (!any)
            console.failMissing("No text in machine/outside of the home describes the group '" +
                                toUtf8(name) + "': 'zarc help backup vapp' shows one.");
    }
    return found;
}

Rc backUpGroup(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
               MachineRun& host, MachineGroup& group) {
    const std::string shown = toUtf8(group.name());
    if (group.machines().empty())
        return console.refuse("The text of the group '" + shown + "' names no machine.");
    if (group.path().find_first_of(u"\\/*?") != std::u16string::npos ||
        group.name().find(u':') != std::u16string::npos)
        return console.refuse("The server can't keep the name of the group '" + shown +
                              "': leave out : \\ / * ?");
    std::u16string names;
    for (const std::u16string& machine : group.machines()) {
        if (machine.find_first_of(u"*?") != std::u16string::npos)
            return console.refuse("The text of the group '" + shown +
                                  "' has to name each machine by itself, not '" + toUtf8(machine) + "'.");
        names += u"vm=" + machine + u';';
    }
    VmList machines;
    if (const Rc rc = host.vmGetVMList({.text = names, .session = session.get()}, machines); rc.failed())
        return rc;
    std::erase_if(machines, [&](const auto& machine) {
        const bool isInFolder = machine->vmBackupType == VmBackupType::hyperVFull;
        if (isInFolder)
            console.failMissing(toUtf8(machine->vi.vmName.view()) +
                                " lies in a folder: only machines of libvirt can belong to a group.");
        return isInFolder;
    });
    std::vector<std::u16string> there;
    for (const auto& machine : machines) there.emplace_back(machine->vi.vmName.view());
    group.callAs(there);
    std::erase_if(machines, [&](const auto& machine) {  // one whose name differs in its case alone
        const std::vector<std::u16string>& members = group.machines();
        return std::ranges::find(members, machine->vi.vmName.view()) == members.end();
    });
    GroupBackup backup(session, group);
    Rc rc = backup.BackupVAppInfo();
    if (rc == rc::groupNotStill)
        console.fail("The group '" + shown +
                     "' was not backed up: its command \"hold\" did not keep it still.");
    else if (rc.failed())
        console.fail(rc, group.name());
    if (rc.failed()) return rc;
    constexpr RequestType incremental{48};
    rc = runMachineBackups(client, console, session, machines, incremental,
                           [&](const std::u16string& name, MachineRequest& machine) {
                               const auto member =
                                   std::ranges::find(backup.members(), name, &VappMachine::name);
                               if (member == backup.members().end()) return;
                               machine.fsName = member->fileSpace;
                               machine.mgmtClass = backup.mgmtClass();
                               machine.outcome = member->outcome;
                           });
    if (rc == rc::abortedByUser) return rc;
    rc = backup.PerformVAppCompletion();
    if (rc.failed())
        console.failMissing("The group '" + shown + "' was not backed up; its last backup still counts.");
    else if (backup.completed() < backup.members().size())
        console.noteMissing();
    return rc;
}

}  // namespace

Rc backUpGroups(Client& client, Console& console, const CommandLine& line) {
    const Groups groups = wantedGroups(console, line);
    if (groups.empty()) {
        if (line.operands.empty())
            console.fail(
                "Which group? For example: zarc backup vapp Shop. 'zarc help backup vapp' tells more.");
        return rc::notFound;
    }
    MachineRun host;
    if (const Rc rc = openHost(console, host, MachineTask::backup); rc.failed()) return rc;
    OffloadedVolumes::endLeft(*optGetCurrentOptions());
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    FirstFailure failure;
    for (const std::unique_ptr<MachineGroup>& group : groups) {
        const Rc rc = backUpGroup(client, console, session, host, *group);
        console.noteTold(rc);
        failure.note(rc);
        if (rc == rc::abortedByUser) break;
    }
    return failure.result();
}

// --- What there is ---

Rc queryGroups(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::u16string> shown;
    for (const std::unique_ptr<MachineGroup>& group : machineGroups()) {
        if (!isNamedIn(line, group->name())) continue;
        std::string machines;
        for (const std::u16string& machine : group->machines())
            machines += (machines.empty() ? "" : ", ") + toUtf8(machine);
        console.say(toUtf8(group->name()) + ": " + machines);
        shown.push_back(group->name());
    }
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return shown.empty() ? rc : rc::success;
    readFromNode(*session, line);
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    std::vector<GroupVersion> versions;
    const Rc rc = vmQueryGroups(*api, {}, versions);
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc.failed() || ended.failed()) return rc.failed() ? rc : ended;
    bool isFirst = true;
    for (const GroupVersion& version : versions) {
        if (!isNamedIn(line, version.name) || (!version.isLast && !line.options.has(u"INACTIVE"))) continue;
        if (std::exchange(isFirst, false))
            console.say("Backup date          Machines        Size  A/I  Group");
        console.say(formatNarrow(
            "%-19s  %8s  %10s   %s   %s", dateToString(version.date),
            formatNarrow("%d of %d", version.info.getVmBackedUpCount(), version.info.getVmCount()),
            utFormatByteCount(version.info.getTotalSize()), version.isLast ? "A" : "I", version.name));
        shown.push_back(version.name);
    }
    if (shown.empty() && line.operands.empty()) console.say("There are no groups of virtual machines.");
    return tellUnknownNames(console, line, "There is no group ", shown);
}

// --- Restore ---

namespace {

// Which of its machines a restore was about to make. Whoever types it again after a kill gets the others.
class GroupNote {
public:
    // Another group, or another backup of it, knows nothing of this one.
    void read(const std::string& restore) {
        std::ifstream text(file());
        std::string line;
        restore_ = restore;
        if (!std::getline(text, line) || line != restore) return;
        while (std::getline(text, line)) machines_.insert(toUtf16(line));
    }
    bool has(const std::u16string& machine) const { return machines_.contains(machine); }
    Rc add(const std::u16string& machine) {
        machines_.insert(machine);
        std::string text = restore_ + '\n';
        for (const std::u16string& each : machines_) text += toUtf8(each) + '\n';
        return replaceFile(windowsPathOf(file()), text);
    }
    static void end() { (void)psFileRemove(windowsPathOf(file())); }

private:
    static std::string file() { return current<Machine>()->file("group-on-its-way"); }

    std::string restore_;
    std::set<std::u16string> machines_;
};

class GroupRestore {
public:
    GroupRestore(Client& client, Console& console, const CommandLine& line)
        : client_(client), console_(console), line_(line) {}

    Rc run() {
        if (const Rc rc = client_.openSession(session_); rc.failed()) return rc;
        readFromNode(*session_, line_);
        if (const Rc rc = vmVddkQueryVMInit(session_, api_); rc.failed()) return rc;
        Rc rc = choose();
        const Options options = optGetCurrentOptions();
        if (rc.ok() && (options->verifyVapp || options->verifyVappExt))
            rc = check(options->verifyVappExt);
        else if (rc.ok())
            rc = testFlag(TEST_VERIFYVAPPRE) ? check(true) : rc::success;
        if (rc.ok() && !options->verifyVapp && !options->verifyVappExt) rc = bringBack();
        if (api_) static_cast<void>(vmVddkQueryVMTerm(std::move(api_)));
        return rc;
    }

private:
    Rc choose() {
        const std::u16string name = toUtf16(line_.operands.front());
        shown_ = line_.operands.front();
        if (const Rc rc = vmQueryGroups(*api_, name, versions_); rc.failed()) return rc;
        const GroupVersion* wanted = nullptr;
        for (const GroupVersion& version : versions_)
            if (line_.options.pitDate ? version.date <= *line_.options.pitDate : version.isLast)
                wanted = &version;
        if (!wanted)
            return console_.refuseMissing("There is no such backup of the group '" + shown_ +
                                          "'; 'zarc query vapp -inactive' lists them.");
        date_ = wanted->date;
        note_.read(toUtf8(wanted->name) + ' ' + dateForAgent(wanted->date) + ' ' +
                   toUtf8(optGetCurrentOptions()->vappName));
        const Rc rc = vmVddkVerifyRestoreVApp(*api_, *wanted, description_);
        if (rc == rc::groupIncomplete)
            console_.failMissing("The server has lost what the group '" + shown_ + "' consisted of.");
        return rc;
    }

    std::string notInBackupText(const std::u16string& machine) {
        const std::string text = " is not in this backup.";
        for (const GroupVersion& version : std::views::reverse(versions_)) {
            vmVAppDescription then;
            if (version.date >= date_ || vmVddkVerifyRestoreVApp(*api_, version, then).failed()) continue;
            const auto isIt = [&](const vmVAppVmRecord& one) { return one.date && one.name == machine; };
            if (std::ranges::none_of(then.machines, isIt)) continue;
            const std::string date = dateToString(version.date);
            const std::size_t blank = date.find(' ');
            return text +
                   " An earlier one has it, and brings the group as it was then beside this one: zarc " +
                   "restore vapp " + forShell(shown_) + " -vappname=NAME -pitdate=" + date.substr(0, blank) +
                   " -pittime=" + date.substr(blank + 1);
        }
        return text;
    }

    // Whether all of it is there; of disks also each part. Nothing is restored.
    Rc check(bool disks) {
        FirstFailure failure;
        for (const vmVAppVmRecord& machine : description_.machines) {
            const std::string name = toUtf8(machine.name);
            Rc rc = machine.date ? rc::success : rc::groupIncomplete;
            BackupContents backup;
            if (machine.date && disks) {
                rc = vmGetRestoreDetails(*api_, machine.name, machine.date, backup, machine.fileSpace);
                if (rc.ok()) rc = vmVerifySnapshot(*api_, backup, missingPartsOf(console_, name));
            }
            if (rc.ok())
                console_.say(name + ": its backup is whole.");
            else if (!machine.date)
                console_.failMissing(name + notInBackupText(machine.name));
            failure.note(rc);
        }
        return failure.result();
    }

    Rc findPresent() {
        MachineRun host;
        if (const Rc rc = openHost(console_, host, MachineTask::query); rc.failed()) return rc;
        VmList machines;
        if (const Rc rc = host.vmGetVMList({.text = u"all-vm", .isForBackup = false}, machines); rc.failed())
            return rc;
        for (const auto& machine : machines) {
            const std::u16string name(machine->vi.vmName.view());
            present_.push_back(name);
            std::vector<VmDiskDevice> disks;
            if (note_.has(name) &&
                visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), machine->vi.vmMoRefP, disks, nullptr).ok() &&
                std::ranges::all_of(disks, &VmDiskDevice::isOurs))
                back_.insert(name);
        }
        return {};
    }
    // A killed run has brought it back, and it has the disks that it got then.
    bool isBack(const std::u16string& name) const {
        return std::ranges::any_of(back_, [&](const auto& other) { return StriCmp(other, name) == 0; });
    }
    bool isPresent(const std::u16string& name) const {
        return std::ranges::any_of(present_, [&](const auto& other) { return StriCmp(other, name) == 0; });
    }

    // Its own where nobody has that; else one that nobody has.
    std::u16string nameFor(const std::u16string& machine) const {
        if (!isPresent(machine)) return machine;
        constexpr std::size_t longest = 80;
        const std::u16string end = u'_' + session_->attr.names.node() + u'_' + begun_.substr(2);
        return machine.substr(0, longest - std::min(end.size(), longest - 1)) + end;
    }

    Rc bringBack() {
        if (const Rc rc = findPresent(); rc.failed()) return rc;
        const std::u16string other = optGetCurrentOptions()->vappName;
        const std::u16string name = other.empty() ? description_.group->name() : other;
        // A group whose machines are all gone can have its name again.
        MachineGroup* here = nullptr;
        const Groups groups = machineGroups();
        for (const std::unique_ptr<MachineGroup>& group : groups) {
            if (group->name() != name) continue;
            here = group.get();
            if (std::ranges::none_of(group->machines(), [&](const std::u16string& one) {
                    return isPresent(one) && !isBack(one);
                }))
                continue;
            return console_.refuse(rc::groupExists,
                                   "There is a group '" + toUtf8(name) +
                                       "' with machines here. -vappname=NAME makes another one beside it.");
        }
        if (here) here->callAs(description_.group->machines());
        // In its old place it stays what it was: who does not come back now is missed by its next backup.
        std::vector<std::u16string> members = here ? here->machines() : std::vector<std::u16string>();
        const auto belongs = [&](const std::u16string& machine) {
            if (std::ranges::find(members, machine) == members.end()) members.push_back(machine);
        };
        std::size_t restored = 0;
        const std::size_t all = description_.machines.size();
        FirstFailure failure;
        for (const vmVAppVmRecord& machine : description_.machines) {
            const std::string shown = toUtf8(machine.name);
            if (isBack(machine.name)) {
                console_.say(shown + " is back already.");
                belongs(machine.name);
                ++restored;
                continue;
            }
            const std::u16string its = nameFor(machine.name);
            Rc rc = rc::groupIncomplete;
            if (machine.date) rc = note_.add(its);
            if (machine.date && rc.ok()) rc = restoreAs(machine, its);
            if (rc == rc::abortedByUser) return rc;
            if (rc.ok() || (other.empty() && its == machine.name)) belongs(its);
            if (rc.failed()) {
                console_.failMissing(shown + (machine.date
                                                  ? " was not restored."
                                                  : " was not restored: it" + notInBackupText(machine.name)));
                failure.note(rc);
                continue;
            }
            ++restored;
            if (its != machine.name) console_.say(shown + " is called " + toUtf8(its) + " here.");
        }
        if (restored < all) nlPrintf(2891, name, all - restored, all);
        if (restored == 0) return failure.result();
        if (restored < all) endAsPartly(failure.result());
        if (!here && WithoutSpecialRights::stands())
            if (const std::string commands = description_.group->dropCommands(); !commands.empty())
                nlPrintf(28240, name, commands);
        if (!here || members != here->machines())
            if (const Rc rc = (here ? here : description_.group.get())->save(name, members); rc.failed()) {
                console_.fail(rc, name);
                failure.note(rc);
            }
        console_.say(formatNarrow("%s: %d of %d machines are back.", name, restored, all));
        if (failure.result().ok()) GroupNote::end();  // the group is known by now
        return failure.result();
    }

    Rc restoreAs(const vmVAppVmRecord& machine, const std::u16string& name) {
        const auto call = [&](clientOptions& options) {
            options.vmName = name == machine.name ? std::u16string() : name;
            return Rc();
        };
        if (const Rc rc = session_->optionSet->change(call); rc.failed()) return rc;
        return runMachineRestore(client_, console_, session_, machine.fileSpace, machine.name, machine.date);
    }

    Client& client_;
    Console& console_;
    const CommandLine& line_;
    const std::u16string begun_ = dateToWString(dateGetCurrent());  // all members' names have it
    std::string shown_;
    std::shared_ptr<SessionObject> session_;
    std::unique_ptr<vmAPISendData> api_;
    std::vector<GroupVersion> versions_;
    dsDate date_;  // of the one that is wanted
    vmVAppDescription description_;
    std::vector<std::u16string> present_;
    GroupNote note_;
    std::set<std::u16string> back_;
};

}  // namespace

Rc restoreGroup(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.size() != 1)
        return console.refuse("Which group of virtual machines? For example: zarc restore vapp Shop");
    const Rc rc = GroupRestore(client, console, line).run();
    if (rc.failed()) console.noteTold(rc);
    return rc;
}

}  // namespace zar
