// Commands that bring archives back, or change what the server has.
#include "archive/listed_kinds.h"
#include "base/codes.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filespace/server_corr_table.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/text.h"
#include "programs/backup_dates.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/machine_runs.h"
#include "programs/console.h"
#include "programs/deletion_rights.h"
#include "programs/saved_databases.h"
#include "programs/stored_run.h"
#include "programs/subfolders.h"
#include "session/session.h"
#include "session/session_lock.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "verbs/archive_updates.h"
#include "verbs/file_space_verbs.h"
#include "vm/mover/server_groups.h"
#include "vss/backup_catalogue.h"

namespace zar {
namespace {

// isConfirmed compares the text it is given with this one, so the images' question must be built
// from this constant: a reworded copy would bring back the remark on subfolders.
constexpr std::string_view ofImages = "the images of";

// What a deletion takes is gone for good, so somebody has to say yes.
bool isConfirmed(Console& console, const CommandLine& line, std::string_view what,
                 std::string_view how = " from the server for good") {
    // With neither an operand nor one of these two options there is nothing to ask about, so the
    // answer is yes and the run that follows deals with the empty selection. A file list goes
    // before a description.
    const std::u16string_view named = line.options.has(u"FILELIST") ? u"FILELIST" : u"DESCRIPTION";
    const bool namesNothing = line.operands.empty() && !line.options.has(named);  // which ends the command
    if (line.options.has(u"NOPROMPT") || namesNothing) return true;
    // NOPROMPT has been looked at by now, so a script that gives it never gets here. Without it a
    // script is refused, as nobody could answer the question.
    if (!inputIsTerminal()) {
        console.fail("Nothing was deleted: nobody is here to say yes. -noprompt deletes without asking.");
        return false;
    }
    std::string names;
    bool hasPattern = false;
    for (const std::string& typed : line.operands) {
        names += " " + typed;
        hasPattern |= typed.find_first_of("*?") != typed.npos;
    }
    if (hasPattern && what != ofImages && subfoldersToDelete().value_or(false))
        names += " here and in all subfolders, of folders all that is in them,";
    if (line.options.has(u"FILELIST"))
        names += (names.empty() ? "" : " and") + std::string(" what the list ") +
                 line.options.value(u"FILELIST") + " names";
    // Names are empty only if there was no operand and no file list. As the check at the top let
    // this through, the option named is DESCRIPTION and it is there.
    if (names.empty()) names = " \"" + line.options.value(named) + "\"";
    if (console.agrees("Delete " + std::string(what) + names + std::string(how) + "?")) return true;
    console.fail("Nothing was deleted.");
    return false;
}

// Holding, releasing and activating differ only in the event. It is put into the request by the
// callback, which refers to this function's parameter and so must not be kept beyond the call of
// runStored.
Rc signal(Client& client, Console& console, const CommandLine& line, RetentionSignal event) {
    const auto choose = [&](restoreSpec& request) { request.extras.get<WantedArchives>().signal = event; };
    return runStored(client, console, line,
                     {.func = RestoreFunc::retentionEvent,
                      .repository = Repository::archive,
                      .bringsObjects = false,
                      .choose = choose});
}

// No word at all means every version. A word that is not in the table gives nullopt, which is not
// the same as "all": the caller has to refuse it, or a typing error would delete more than was
// meant.
std::optional<StateSelector> stateOf(const std::string& typed) {
    constexpr std::pair<std::string_view, StateSelector> words[] = {{"all", StateSelector::any},
                                                                    {"active", StateSelector::active},
                                                                    {"inactive", StateSelector::inactive}};
    if (typed.empty()) return StateSelector::any;
    for (const auto& [word, state] : words)
        if (StriCmp(typed, word) == 0) return state;
    return std::nullopt;
}

// Backups and images share this path: settle which versions are meant, fit the question to that,
// and only then start the run. The state is read by the callback, so it has to be final before
// runStored is called.
Rc deleteVersions(Client& client, Console& console, const CommandLine& line, RestoreFunc func,
                  std::string_view what) {
    std::optional<StateSelector> state = stateOf(line.options.value(u"DELTYPE"));
    if (!state) return console.refuse("-deltype is all, active or inactive.");
    // Of what has not changed since that day the version of today is the only one.
    const bool isByDate = line.options.fromDate || line.options.toDate || line.options.pitDate;
    // A date without DELTYPE takes inactive versions only. With a date and "-deltype=all" the
    // state stays as typed, and the question then warns about the only versions.
    if (isByDate && !line.options.has(u"DELTYPE")) state = StateSelector::inactive;
    // What people may take for safe: the one version of a file may be an old one, or that of a deleted file.
    std::string_view how = " from the server for good";
    // Images deleted by inactive state keep the plain wording, since the first case is for backups
    // of files and the second needs another state than inactive.
    if (*state == StateSelector::inactive && func == RestoreFunc::deleteBackup)
        how = " from the server for good, also the last ones of files that are deleted here";
    else if (*state != StateSelector::inactive && isByDate)
        how = " from the server for good, also the only ones of what has not changed since then";
    if (!isConfirmed(console, line, what, how)) return rc::abortedByUser;
    const auto choose = [&](restoreSpec& request) { request.stateSelector = *state; };
    return runStored(client, console, line, {.func = func, .bringsObjects = false, .choose = choose});
}

}  // namespace

// Nothing is changed on the server, so nobody is asked. The other runs in this file set
// bringsObjects to false; this one leaves it at its default.
Rc retrieve(Client& client, Console& console, const CommandLine& line) {
    return runStored(client, console, line,
                     {.func = RestoreFunc::retrieve, .repository = Repository::archive});
}

Rc deleteArchive(Client& client, Console& console, const CommandLine& line) {
    if (!isConfirmed(console, line, "the archives of")) return rc::abortedByUser;
    return runStored(
        client, console, line,
        {.func = RestoreFunc::deleteArchive, .repository = Repository::archive, .bringsObjects = false});
}

// With "image /mnt/disk" the first operand gives "delete image", and if a command has these words,
// or the same with "backup" added, the user is sent there. A single operand is not checked, and
// "./image" matches no command, so a folder of that name can still be deleted.
Rc deleteBackup(Client& client, Console& console, const CommandLine& line) {
    // Said as "backup image /mnt/disk" was, it would take the files of that folder.
    if (line.operands.size() > 1)
        for (const Command& command : allCommands())
            if (const std::string meant = "delete " + line.operands.front();
                command.words == meant || command.words == meant + "backup")
                return console.refuse("Nothing was deleted. 'zarc " + std::string(command.words) + ' ' +
                                      forShell(line.operands[1]) + "' means that, and ./" +
                                      line.operands.front() + " a folder.");
    return deleteVersions(client, console, line, RestoreFunc::deleteBackup, "the backups of");
}

Rc deleteImagesOf(Client& client, Console& console, const CommandLine& line) {
    return deleteVersions(client, console, line, RestoreFunc::deleteImage, ofImages);
}

// What this machine keeps of a writer's backups would only take room without them.
static Rc deleteKeptHere(SessionObject& session, const ServerCorrEntry& fileSpace) {
    if (fileSpace.fsType != u"VSS") return {};
    std::vector<VssStoredBackup> backups;
    if (const Rc rc = vssQueryBackup(session, {.inactive = true}, backups); rc.failed()) return rc;
    std::erase_if(backups, [&](const VssStoredBackup& one) {
        return one.fsName != fileSpace.fsName || one.component.backupDest != BackupDest::local;
    });
    return vssDeleteBackups(session, backups);
}

// The name must lead to exactly one file space before anything is asked or deleted. Then one
// result is carried through the steps: what is kept here, the file spaces of a group, the file
// space itself, and last the records of this client. The first failure stops the steps after it.
Rc deleteFileSpace(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    // The lock refers to the session, so it is declared after the pointer and let go before it.
    const SessionLock lock(*session);
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
    // No operand and several operands both leave this empty, and then the command ends with the
    // question which file space is meant.
    const std::string typed = line.operands.size() == 1 ? line.operands.front() : "";
    std::vector<ServerCorrEntryPtr> meant;
    // An entry that matches in both spellings is added once. Two entries that match, one as shown
    // and one as stored, are both kept, and the refusal below lists them by their stored names.
    for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems())
        if (typed == shownFileSpace(*entry) || typed == toUtf8(entry->fsName)) meant.push_back(entry);
    // Of "\\GROUPS", as the list has it, a shell leaves "GROUPS".
    if (meant.empty() && !typed.empty())
        for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems())
            if ('\\' + typed == toUtf8(entry->fsName)) meant.push_back(entry);
    if (meant.size() != 1) {
        std::string text = "Which file space? 'zarc query filespace' lists them.";
        for (const ServerCorrEntryPtr& entry : meant) text += "\n  " + forShell(toUtf8(entry->fsName));
        return console.refuse(text);
    }
    // Rights come before the question, so that nobody says yes to something that is refused
    // afterwards.
    if (!mayDelete(*session, Repository::backup)) return refuseDeletion(console, Repository::backup);
    if (!isConfirmed(console, line, "all backups and archives of")) return rc::abortedByUser;
    Rc rc = deleteKeptHere(*session, *meant.front());
    // Nobody would find what is left of a group.
    for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems())
        if (rc.ok() && groupOfMachine(entry->fsName) == meant.front()->fsName)
            rc = cuFSDel(*session, entry->fsID, Repository::all);
    if (rc.ok()) rc = cuFSDel(*session, meant.front()->fsID, Repository::all);
    // The local records go only after the server has deleted the file space; after a failure they
    // still describe what is there.
    if (rc.ok()) forgetBackups(client.store(), meant.front()->fsName);
    // Only the right to delete backups was checked beforehand. If the server does not serve the
    // request and the right to delete archives is lacking, that is told as the reason instead of
    // the bare code.
    const bool hasArchives = rc == Rc(abortReason::notServed) && !mayDelete(*session, Repository::archive);
    if (rc.ok())
        console.inform(shownFileSpace(*meant.front()) + " is deleted, with all that was kept of it.");
    return hasArchives ? refuseDeletion(console, Repository::archive) : rc;
}

// All words are turned into machines, and all machines into file spaces, before the first
// deletion. One unknown name therefore ends the command with nothing deleted.
Rc deleteVm(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse("Which virtual machine? For example: zarc delete vm web");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    // The copy keeps the options but gets the names that were found, so the question shows
    // machines and not the patterns typed.
    CommandLine meant = line;
    meant.operands.clear();
    for (const std::string& typed : line.operands) {
        std::vector<std::string> names;
        if (const Rc rc = findStoredMachines(session, typed, names); rc.failed()) return rc;
        if (names.empty()) names = {typed};  // which is told
        // With "web*" and "web1" the machine web1 is found twice. It is kept once, or the second
        // deletion would go to a file space that is already gone.
        for (const std::string& name : names)
            if (std::ranges::find(meant.operands, name) == meant.operands.end())
                meant.operands.push_back(name);
    }
    const SessionLock lock(*session);
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
    std::vector<ServerCorrEntryPtr> machines;
    for (const std::string& name : meant.operands) {
        // Added before it is checked, so that machines[i] and meant.operands[i] belong together in
        // the loop that deletes.
        machines.push_back(table.ctFindCorrItem(vmFileSpaceOf(toUtf16(name))));
        if (machines.back()) continue;
        return console.refuseMissing("There is no backup of a virtual machine '" + name +
                                     "'; 'zarc query vmbackup' lists them.");
    }
    if (!mayDelete(*session, Repository::backup)) return refuseDeletion(console, Repository::backup);
    if (!isConfirmed(console, meant, "all backups of the virtual machine")) return rc::abortedByUser;
    // A machine that can't be deleted does not keep the others from being tried; each result is
    // noted, and the command's own result comes from these notes.
    FirstFailure failure;
    for (std::size_t i = 0; i < machines.size(); ++i) {
        const Rc rc = cuFSDel(*session, machines[i]->fsID, Repository::all);
        if (rc.ok())
            console.say("The backups of " + meant.operands[i] + " are deleted.");
        else if (rc == Rc(abortReason::inUse))
            console.fail("The backups of " + meant.operands[i] +
                         " stay: somebody looks into one, or a machine runs from it.");
        failure.note(rc);
    }
    return failure.result();
}

// The terminal is checked first because isConfirmed refuses when there is none. NOPROMPT still
// spares the question at a terminal.
Rc expire(Client& client, Console& console, const CommandLine& line) {
    // Scripts go on: this is not for good as long as the files are here.
    if (inputIsTerminal() &&
        !isConfirmed(console, line, "the backups of", " as soon as if the files were deleted here"))
        return rc::abortedByUser;
    return runStored(client, console, line, {.func = RestoreFunc::expire, .bringsObjects = false});
}

Rc holdArchive(Client& client, Console& console, const CommandLine& line) {
    return signal(client, console, line, RetentionSignal::hold);
}
Rc releaseArchive(Client& client, Console& console, const CommandLine& line) {
    return signal(client, console, line, RetentionSignal::release);
}
Rc activateArchive(Client& client, Console& console, const CommandLine& line) {
    return signal(client, console, line, RetentionSignal::event);
}

}  // namespace zar
