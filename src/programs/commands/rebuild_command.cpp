// An empty disk becomes one of this machine's again: "restore systemstate asr DEVICE FOLDER/ -asrmode=yes".
#include <algorithm>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "session/session.h"
#include "system/paths/file_removal.h"
#include "vss/requestor.h"
#include "vss/restore_places.h"

namespace zar {
namespace {

// One that was typed: an options file must not empty a disk.
bool isTyped(const CommandLine& line, OptionId id, std::u16string_view value) {
    return std::ranges::any_of(line.settings, [&](const CommandLine::Setting& setting) {
        const OptionName* const name = optGetOptionName(toUtf16(setting.name));
        return name && name->id == id && StriCmp(toUtf16(setting.value), value) == 0;
    });
}

// What brings the files, from the same backups and the same day.
std::string nextCommand(const CommandLine& line, const std::string& place) {
    const std::string root = line.machine.empty() ? "/" : toUtf8(line.machine) + ":/";
    std::string command = "zarc restore " + forShell(root) + " " + forShell(place) +
                          " -subdir=yes -replace=all" +
                          optionsAgain(line, {OptionId::asrMode, OptionId::replace, OptionId::subdir});
    if (line.options.has(u"PITDATE")) command += " " + forShell("-pitdate=" + line.options.value(u"PITDATE"));
    if (line.options.has(u"PITTIME")) command += " " + forShell("-pittime=" + line.options.value(u"PITTIME"));
    return command;
}

bool mayOverwrite(Console& console, const CommandLine& line, const std::string& lost) {
    if (lost.empty() || isTyped(line, OptionId::replace, u"ALL")) return true;
    const auto answer = console.ask(lost + " Go on? (yes, no)");
    if (answer && !answer->empty() && std::string_view("yes").starts_with(*answer)) return true;
    console.fail(
        answer ? "Nothing was written."
               : "Nobody is here to agree, so nothing was written: -replace=all takes the disk as it is.");
    return false;
}

// Without the end of its last line.
Rc rebuild(const SystemStateRestore& restore, const StateObject::Rebuild& what, StateObject::RebuildStep step,
           std::string& said) {
    said.clear();
    const Rc rc = restore.rebuild(what, step, said);
    while (said.ends_with('\n')) said.pop_back();
    return rc;
}

// Tells what is mounted where, by the list that the rebuilding has left.
Rc showVolumes(Console& console, const SessionObject& session, const std::u16string& staging) {
    VssRequestor requestor;
    Rc rc = requestor.resetStagingDir(session.attr.names.node(), session.attr.serverName, staging);
    if (rc.ok()) rc = requestor.CreateAsrVolList();
    if (rc.failed()) return rc;
    for (const VolumeMapping& volume : requestor.asrVolumeList())
        console.say(toUtf8(volume.now) + " is mounted at " + toUtf8(volume.original));
    return {};
}

// The folder, and what is left to people when it has its files.
std::string leftFile() {
    return homeDirectory() + "/machine/left-to-do";
}
void keepWhatIsLeft(const std::u16string& place, const std::string& left) {
    const std::u16string file = windowsPathOf(leftFile());
    (void)(left.empty() ? psFileRemove(file) : replaceFile(file, toUtf8(place) + '\n' + left));
}

}  // namespace

void tellWhatIsLeft(Console& console, const std::u16string& place, Rc restored) {
    const std::string text = textOf(leftFile()), start = toUtf8(place) + '\n';
    if (!text.starts_with(start)) return;
    console.say(text.substr(start.size()));
    if (restored.ok()) keepWhatIsLeft(place, {});
}

Rc rebuildDisk(Client& client, Console& console, const CommandLine& line) {
    const std::string& disk = line.operands[0];
    const std::string& place = line.operands[2];
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    SystemStateRestore restore(session);
    std::u16string unknown;
    if (const Rc rc = restore.find({u"ASR"}, line.options.pitDate, unknown); rc.failed()) {
        if (rc == rc::notFound)
            console.failMissing("There is no backup of the system state with the disks" +
                                noneUntilThen(line.options, "query systemstate"));
        return rc;
    }
    if (const Rc rc = bringSystemState(client, console, session, std::nullopt, restore, Figures::hidden);
        rc.failed()) {
        console.fail(
            "Nothing was written, for the disks' description is not whole. -pitdate takes an earlier one.");
        return rc;
    }

    const std::u16string map = restore.staging() + u"\\vss_staging\\ASR\\krvvolmap.txt";
    const std::size_t slash = std::min(disk.find('/'), disk.size());
    const StateObject::Rebuild what{.disk = toUtf16(disk.substr(std::min(slash + 1, disk.size()))),
                                    .device = line.operands[1],
                                    .place = changedPath(place),
                                    .exported = {},
                                    .map = map};
    std::string said;
    Rc rc = rebuild(restore, what, StateObject::RebuildStep::check, said);
    if (rc.failed()) {
        console.fail(said + " Nothing was written.");
        return rc;
    }
    if (!mayOverwrite(console, line, said)) return rc::abortedByUser;
    rc = rebuild(restore, what, StateObject::RebuildStep::make, said);
    if (rc.failed()) {
        console.fail(said);
        return rc;
    }
    if (rc = showVolumes(console, *session, restore.staging()); rc.failed()) return rc;
    if (!said.empty()) console.say(said);
    const std::u16string firmware = restore.staging() + u"\\velk.sys\\ASR\\Layout\\firmware";
    std::string left;
    if (psFileExists(firmware)) (void)BCDImportExport(firmware, BootConfiguration::restore, left);
    if (!left.empty()) console.say(left);
    keepWhatIsLeft(what.place, left);
    console.say(
        "The disk is laid out. This brings its files; then unmount, take out the rescue medium, and start:");
    console.say(nextCommand(line, place));
    return {};
}

}  // namespace zar
