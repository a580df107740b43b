// Databases and other components of writers, as wholes.
#include <functional>
#include <optional>

#include "backup/groups/vss_groups.h"
#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "options/table/option_text.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/console.h"
#include "programs/earlier_key.h"
#include "programs/killed_commands.h"
#include "programs/known_stores.h"
#include "programs/remote_agent.h"
#include "programs/saved_databases.h"
#include "programs/shown_names.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "system/codes.h"
#include "vm/databases/codes.h"
#include "vm/databases/database_restore.h"
#include "vm/mount/codes.h"
#include "vss/backup_catalogue.h"
#include "vss/codes.h"
#include "vss/component_backup.h"
#include "vss/component_restore.h"
#include "vss/restore_choice.h"
#include "vss/writer_selection.h"

namespace zar {
namespace {

// Lists, deletes, restores and backs up the components of writers. Each of the four commands at
// the end opens a session through the client; query, delete and restore then look up stored
// backups with findBackups and narrow that list by version, place and state. A restore sorts what
// is left into turns, prepares each component, and only then replaces files, between vssPreRestore
// and vssPostRestore. Databases in virtual machines take a path of their own, out into a folder.
// Where several components are worked on, failures are collected, so that one bad component does
// not keep the others from their turn.
constexpr std::string_view ofDrives = "drives", ofDrivesBefore = "File System Writer";

// Both words for drives give the file system writer. Any other name passes through unchecked, so a
// misspelt one shows only when a query or a search finds nothing.
std::u16string writerNamed(const std::string& typed) {
    const bool isOfDrives = StriCmp(typed, ofDrives) == 0 || StriCmp(typed, ofDrivesBefore) == 0;
    return isOfDrives ? std::u16string(writerName::fileSystem) : toUtf16(typed);
}

// People know a drive by its folder: "/srv" for "D:".
std::vector<std::string> withDriveNamed(std::vector<std::string> operands) {
    // Only a path behind the file system writer is translated. The number of operands stays the
    // same in every case, which restoreWriter and backUpTo rely on when they count or index the
    // result.
    if (operands.size() < 2 || !operands[1].starts_with('/') ||
        writerNamed(operands[0]) != writerName::fileSystem)
        return operands;
    const std::u16string path = enginePath(operands[1]);
    // "D:" and "D:\" are both the root of a drive, and both become "D:". Any longer path is no
    // drive letter and takes the other branch.
    if (path.size() == 2 || (path.size() == 3 && path.ends_with(u'\\')))
        operands[1] = toUtf8(path.substr(0, 2));
    else
        operands[1] = typedPathOf(path);  // a disk without a letter
    return operands;
}

// No value means full. An unknown word gives nullopt instead of a default, so that backUpWriter
// can refuse it before it opens a session.
std::optional<VssBackupType> typeIn(const CommandOptions& options) {
    const std::string typed = options.value(u"BACKUPTYPE");
    if (typed.empty() || StriCmp(typed, "full") == 0) return VssBackupType::full;
    if (StriCmp(typed, "incremental") == 0) return VssBackupType::incremental;
    if (StriCmp(typed, "differential") == 0) return VssBackupType::differential;
    if (StriCmp(typed, "copy") == 0) return VssBackupType::copy;
    if (StriCmp(typed, "log") == 0) return VssBackupType::log;
    return std::nullopt;
}

// Null for a word that is none, which was told.
const BackupDest* destinationIn(Console& console, const CommandOptions& options) {
    // The row with the empty word makes the server the destination when the option is not given.
    struct Row {
        std::string_view word;
        BackupDest destination;
    };
    // Static, because the caller gets a pointer into this table and uses it after the function has
    // returned.
    static constexpr Row rows[] = {{"", BackupDest::server},
                                   {"server", BackupDest::server},
                                   {"local", BackupDest::local},
                                   {"both", BackupDest::both}};
    const std::string typed = options.value(u"BACKUPDESTINATION");
    const auto row =
        std::ranges::find_if(rows, [&](const Row& one) { return StriCmp(one.word, typed) == 0; });
    if (row != std::end(rows)) return &row->destination;
    console.fail("-backupdestination is server, local or both.");
    return nullptr;
}

// Tells how the backup of one component ended. The order of the tests matters: a failure ends it
// first, then a local backup, so the lines below are reached only when data went to the server.
void tellOutcome(Console& console, const VssBackup::Outcome& one, BackupDest destination) {
    const std::string title = titleOf(one.writer, one.component);
    if (!one.succeeded) return console.fail(title + " was not backed up as a whole; its last backup stays.");
    const std::string size = formatNarrow("%s in %llu %s", utFormatByteCount(one.bytes), one.objects,
                                          one.objects == 1 ? "object" : "objects");
    if (destination == BackupDest::local)
        return console.inform(title + " is kept on this machine: " + size + ".");
    // A type that is not sent whole also tells how many objects were sent, as the size and object
    // count alone describe the whole component.
    console.inform(isSentWhole(one.type)
                       ? title + " is backed up: " + size + "."
                       : formatNarrow("%s is backed up: %s, %d of them changed.", title, size, one.sent));
    if (destination == BackupDest::both) console.inform("It is kept on this machine, too.");
}

// Backups in machines are told apart by their destination alone. Deleting leaves them out, and
// restoring sends them to bringOutOfMachines.
bool isInMachine(const VssStoredBackup& backup) {
    return backup.component.backupDest == BackupDest::virtualMachine;
}

// What the operands and options mean.
Rc findBackups(Console& console, const std::shared_ptr<SessionObject>& session, const CommandLine& line,
               std::span<const std::string> operands, bool inactive, std::vector<VssStoredBackup>& found) {
    // Checked before any query. The console has had its message by then, so only the code goes
    // back.
    const BackupDest* const wanted = destinationIn(console, line.options);
    if (!wanted) return rc::invalidParameter;
    VssQuery query{.inactive = inactive};
    if (!operands.empty()) query.writer = writerNamed(operands[0]);
    if (operands.size() > 1) query.component = toUtf16(operands[1]);
    // Without a date the query gets a default dsDate.
    query.pitDate = line.options.pitDate.value_or(dsDate());
    {
        // The lock covers this query only. The block ends before vmQueryDatabases runs, which is
        // given the shared pointer and not a locked session.
        const SessionLock lock(*session);
        if (const Rc rc = vssQueryBackup(*session, query, found); rc.failed()) return rc;
    }
    if (const Rc rc = vmQueryDatabases(session, query, found); rc.failed()) return rc;
    // The filter works only when the option was typed. Otherwise the default, server, would hide
    // what is kept on this machine. With server or local typed, databases in machines drop out
    // too, as their destination is neither.
    if (line.options.has(u"BACKUPDESTINATION") && *wanted != BackupDest::both)
        std::erase_if(found, [&](const auto& one) { return one.component.backupDest != *wanted; });
    return {};
}

// Of each component the newest; of two that are the same the one on this machine, which comes back at once.
void keepNewest(std::vector<VssStoredBackup>& backups) {
    // Type, date and id do not count here: a full and a log backup of one component are versions
    // of the same thing.
    const auto isSame = [](const VssStoredBackup& a, const VssStoredBackup& b) {
        return a.fsName == b.fsName && a.component.componentFullPath == b.component.componentFullPath;
    };
    std::vector<VssStoredBackup> newest;
    for (VssStoredBackup& one : backups) {
        // Only neighbours are compared, and the later one wins. So the list has to come with the
        // versions of a component side by side and the preferred one last: A1 A2 B1 becomes A2 B1,
        // but A1 B1 A2 would keep all three.
        if (!newest.empty() && isSame(newest.back(), one)) newest.pop_back();
        newest.push_back(std::move(one));
    }
    backups = std::move(newest);
}

// What this machine has lost comes from the server.
void keepNewestReadable(const std::shared_ptr<SessionObject>& session,
                        std::vector<VssStoredBackup>& backups) {
    // Only a local backup can be lost. One that is elsewhere counts as lost without a look at it,
    // and isStillKept is asked only after vssReadPlaces has succeeded on the same object.
    const auto isLost = [&](const VssStoredBackup& one) {
        VssRestore restore(session);
        return one.component.backupDest == BackupDest::local &&
               (one.isElsewhere || restore.vssReadPlaces(one.token).failed() || !restore.isStillKept());
    };
    std::vector<VssStoredBackup> newest;
    // Once a lost version is gone, the next older one is the newest and may be lost as well, hence
    // the loop. With local versions 3 and 2 lost and version 1 on the server, the first round
    // drops 3, the second drops 2, and the third finds nothing lost and ends. Each round but the
    // last removes at least one backup.
    do {
        // A copy, because keepNewest throws away the older versions that a later round may have to
        // fall back on.
        newest = backups;
        keepNewest(newest);
        // What stays in newest are the lost ones, which are then taken out of the full list by
        // their id.
        std::erase_if(newest, [&](const VssStoredBackup& one) { return !isLost(one); });
        std::erase_if(backups, [&](const VssStoredBackup& one) {
            return std::ranges::find(newest, one.id, &VssStoredBackup::id) != newest.end();
        });
    } while (!newest.empty());
    keepNewest(backups);
}

// What a database has now is lost with a restore, so somebody has to say yes.
bool mayReplace(Console& console, const std::vector<std::u16string>& places, const std::string& then) {
    // One existing place is enough to ask. The message names the first that is found, and the
    // answer counts for all places of the component.
    const auto isThere = std::ranges::find_if(places, [](const auto& place) { return psFileExists(place); });
    // Only prompt and no can hold a restore up here; with any other setting existing files are
    // replaced without a question.
    const Replace replace = optGetCurrentOptions()->replace;
    if (isThere == places.end() || (replace != Replace::prompt && replace != Replace::no)) return true;
    const std::string name = typedPathOf(*isThere);
    // With prompt but no terminal nobody can answer, so it ends like no: the files stay and the
    // message names the option.
    if (replace == Replace::prompt && inputIsTerminal() &&
        console.agrees(name + " exists. Replace all of it by what it was at " + then + "?"))
        return true;
    console.fail(name + " exists and stays as it is. With -replace=all it is replaced.");
    return false;
}

// All of a place is replaced. Backups that lie there would go, or be those of an earlier day.
bool holdsBackups(Console& console, const std::vector<std::u16string>& places) {
    // True means that the restore must not go on, and that the console has said why.
    const std::vector<std::string> stores = KnownStores(homeDirectory()).inUse();
    for (const std::u16string& place : places) {
        // Links are followed first, so that a place which is a link is compared by the folder it
        // leads to, not by its own name.
        const std::string name = typedPathOf(followLinks(place));
        const auto store = std::ranges::find_if(stores, [&](const auto& one) { return isBelow(one, name); });
        if (store == stores.end()) continue;
        console.fail("Backups lie in " + *store + ", and would be lost: all of " + name +
                     " is replaced. Restore into another folder, typed with a / at its end.");
        return true;
    }
    return false;
}

// Used for a list that the restore can't read and for an option typed without a value.
constexpr const char* listForm = "-rmslist is 1^PATTERN^FOLDER, and may go on with ^PATTERN^FOLDER.";

// "1^/srv/db/*^/mnt/new/=2": patterns and folders as the engine writes them. A folder may be relative to the
// one that one is in.
std::u16string relocationListIn(const CommandOptions& options) {
    const std::u16string typed = toUtf16(options.value(u"RMSLIST"));
    std::u16string list;
    std::size_t number = 0;
    for (std::u16string_view left = typed; !left.empty(); ++number) {
        std::u16string field(takePart(left, u'^'));
        // In a field that begins with a slash, the last "\=" becomes "/=", so "/mnt/new\=2" is
        // read like "/mnt/new/=2". This has to come before the conversions below, which see the
        // field as a Linux path.
        if (const std::size_t mark = field.rfind(u"\\="); field.starts_with(u'/') && mark != npos)
            field[mark] = u'/';
        // The separator goes in front of every field but the first, so the converted list keeps
        // the order and positions of the typed one.
        if (number > 0) list += u'^';
        // A folder that is no Linux path is a relative one and only has its form changed;
        // optTypedPath is kept for absolute ones and the leading number.
        if (number % 2 == 1)
            list += optTypedPattern(field);
        else if (number == 0 || optIsLinuxPath(field))
            list += optTypedPath(field);
        else
            list += windowsPathOf(toUtf8(field));
    }
    return list;
}

// Whether it is the list's fault.
bool tellBadList(Console& console, const VssRestore& restore, Rc rc) {
    // Any other code, success included, gives false without a message, and prepare goes on with
    // its own tests. For alreadyExists the folder named is the last of the restore's places.
    if (rc == rc::placesUnusable || rc == rc::placesOfOtherVersion)
        console.fail(listForm);
    else if (rc == rc::placeNotListed)
        console.fail("-rmslist does not say where all of its files go. 'zarc query writers' shows them.");
    else if (rc == rc::alreadyExists)
        console.fail(typedPathOf(restore.places().back()) +
                     " has files already. Only a new or empty folder can take the component's.");
    else
        return false;
    return true;
}

// One that comes back.
struct Returning {
    // The backup's date as text, for the messages before and after the restore.
    std::string title, then;
    bool isDrive = false;
    // Held by pointer, so the object keeps its address while its owner is moved from vector to
    // vector. bringBack keeps a reference to the first one and tells it from the others by
    // address.
    std::unique_ptr<VssRestore> restore;
    // Filled by vssInitRestSpec in prepare and used up by vssRunRestore in bringBack.
    VssRestoreRequests requests;
};

// Joins the places for a message, such as "/srv/a and /srv/b". It needs a restore that prepare has
// set up.
std::string placesOf(const Returning& one) {
    std::string places;
    for (const std::u16string& place : one.restore->places())
        places += (places.empty() ? "" : " and ") + typedPathOf(place);
    return places;
}

// Where its files go, and whether they may.
Rc prepare(Console& console, const std::shared_ptr<SessionObject>& session, const VssStoredBackup& backup,
           VssTarget& target, KeyOutput& documents, Returning& one) {
    // Title and date are set before anything can fail, since the messages below need them.
    one.title = titleOf(backup);
    one.then = dateToString(backup.component.backupTime);
    one.restore = std::make_unique<VssRestore>(session, &documents);
    // This settles the places and fills the requests. Files are replaced only later, in bringBack,
    // so each return from here on leaves what is there as it was.
    const Rc rc = one.restore->vssInitRestSpec(backup.token, target, one.requests);
    // These codes are blamed on the list only if one was given. Without it they fall through to
    // the general message.
    if (!target.relocationList.empty() && tellBadList(console, *one.restore, rc)) return rc;
    if (rc == rc::systemVolume)
        console.fail(
            "That is the volume which this system runs from. Name another one behind the drive, or a file.");
    else if (rc.failed())
        console.fail(one.title + " could not be restored. Nothing was changed.");
    if (rc.failed()) return rc;
    const std::vector<std::u16string>& places = one.restore->places();
    // The target is shared by all components of the command. Noting the places here lets
    // vssInitRestSpec see, for the next component, which ones are spoken for.
    target.taken.insert(target.taken.end(), places.begin(), places.end());
    one.isDrive = backup.component.writerName == writerName::fileSystem;
    // Drives are left out of this test. For others it comes before the question, so that nobody is
    // asked to agree to a restore that is refused anyway.
    if (!one.isDrive && holdsBackups(console, places)) return rc::abortedByUser;
    return mayReplace(console, places, one.then) ? Rc() : rc::abortedByUser;
}

// Here data is how preparing and copying went, and rc is what vssPostRestore gave. The restore
// called work is the leading one, whose state counts for the whole group, while one holds the
// component's own title and places.
void tellOutcome(Console& console, const Returning& one, const VssRestore& work, Rc data, Rc rc,
                 bool isInPlace) {
    using enum VssRestore::After;
    // The two busy codes come first, because they mean that nothing was touched, and the state
    // after the restore would add nothing.
    if (data == rc::writersBusy)
        return console.fail(one.title + " is in use by programs that only you can end. Nothing was changed.");
    if (data == rc::busy) return console.fail(one.title + " is being restored already. Nothing was changed.");
    if (work.after() == halfThere)
        return console.fail(
            one.title +
            " could not be restored, and what was there before could not be put back yet. The "
            "next backup or restore tries again.");
    if (work.after() == asBefore)
        return console.fail(one.title + " could not be restored. What was there before is there again.");
    // By now the files are known to be back, so a failure that is left concerns the start of the
    // program.
    if (rc.failed()) return console.fail(one.title + " is back, but its program does not start again.");
    console.inform(one.title + " is back as it was at " + one.then + ", in " + placesOf(one) + ".");
    // Both of these notes are for a restore into the original place only; in another folder
    // neither the old files nor the program are concerned.
    if (isInPlace && one.isDrive) console.inform("Files that were not there then stay.");
    if (isInPlace && one.restore->needsStart())
        console.say("Its program does not run: it did not before, either. Start it when you need it.");
}

// Together: all of them, or none.
Rc bringBack(Console& console, Client& client, const std::shared_ptr<SessionObject>& session,
             std::vector<Returning> together, const VssTarget& target) {
    // The first restore leads and the others join it, so the vector must not be empty. Both calls
    // in bringAllBack see to that.
    VssRestore& restore = *together.front().restore;
    std::string place = target.folder.empty() ? "" : typedPathOf(target.folder);
    // With a relocation list there is no single folder, so the places of all components are named.
    // For a restore into the original place the text stays empty.
    if (!target.relocationList.empty())
        for (const Returning& one : together) place += (place.empty() ? "" : " and ") + placesOf(one);
    RunOutput output(console, client.store(), place);
    // Whoever interrupts it gets back what was there, and a program that runs.
    const StopAtInterrupt interrupt([&] {
        // Both are needed: one stops the output of the run, the other tells the restore itself to
        // give up. The handler refers to output and restore, and as it is declared after them it
        // is gone before they are.
        output.stop();
        restore.cancel();
    });
    // From here on data holds the first failure, and each later step runs only while it is ok.
    Rc data;
    // All join before vssPreRestore, so that it prepares the whole group at once. The leader is
    // skipped, as it can't join itself.
    for (Returning& one : together)
        if (data.ok() && one.restore.get() != &restore) data = restore.join(*one.restore);
    if (data.ok()) data = restore.vssPreRestore();
    for (const Returning& one : together)
        if (data.ok())
            data = vssRunRestore(session, one.requests, &output, wantedDetail() == Detail::verbose);
    // Called even when a step above failed, with that result handed in. It completes the restore
    // or puts back what was there, and after() is read only once it has run.
    const Rc rc = restore.vssPostRestore(data);
    for (const Returning& one : together) tellOutcome(console, one, restore, data, rc, target.isOriginal());
    return rc;
}

Rc bringAllBack(Console& console, Client& client, const std::shared_ptr<SessionObject>& session,
                const std::vector<VssStoredBackup>& backups, VssTarget& target, KeyOutput& documents) {
    FirstFailure failure;
    std::vector<Returning> together;
    for (const VssStoredBackup& backup : backups) {
        Returning one;
        const Rc rc = prepare(console, session, backup, target, documents, one);
        // A component that can't be prepared is noted and passed over, and the rest still come
        // back.
        failure.note(rc);
        if (rc.failed()) continue;
        // Those that belong together are only collected here and run after the loop, when each of
        // them has been prepared and agreed to. In another folder nothing ties them to each other,
        // so they run one by one.
        if (target.isOriginal() && one.restore->belongsTogether()) {
            together.push_back(std::move(one));
            continue;
        }
        // A vector of one for bringBack. The component is moved in, since its unique_ptr rules out
        // the copy that a braced list would make.
        std::vector<Returning> alone;
        alone.push_back(std::move(one));
        failure.note(bringBack(console, client, session, std::move(alone), target));
    }
    if (!together.empty()) failure.note(bringBack(console, client, session, std::move(together), target));
    return failure.result();
}

// Turns a failure to get at a machine's database into a reason that the user can act on; other
// codes get the general message.
void explain(Console& console, const std::string& title, Rc rc) {
    if (rc == rc::volumeNotShown)
        console.fail(title + " lies on a volume that this computer can't read.");
    else if (rc == rc::agentMissing || rc == rc::shellMissing)
        console.fail("The program zarmount is missing, which belongs beside zarc.");
    else
        console.fail(title + " could not be restored.");
}

// Databases of one machine come back without it, as files in a folder.
Rc bringOutOfMachine(Console& console, Client& client, const std::shared_ptr<SessionObject>& session,
                     std::span<const VssStoredBackup> backups, const std::u16string& folder) {
    // One object gathers the requests for all databases of the machine, so that a single run below
    // brings them all out.
    VmDatabaseRestore machine;
    FirstFailure failure;
    std::vector<std::string> titles;
    for (const VssStoredBackup& one : backups) {
        const std::string title = titleOf(one);
        BackupContents contents;
        VmDatabaseBackup database;
        // The folder and the settings must be in place before rpPreprocessLocalRest, which is
        // called only if the database was found.
        Rc rc = vmFindDatabase(session, one.token, contents, database);
        database.folder = folder;
        database.settings = settingsForAgent();
        if (rc.ok()) rc = machine.rpPreprocessLocalRest(*session, contents, database);
        if (rc.failed())
            explain(console, title, rc);
        else
            titles.push_back(title);
        failure.note(rc);
    }
    // The first date stands for all: bringOutOfMachines passes only databases that share an id,
    // and at least one.
    const std::string then = dateToString(backups.front().component.backupTime);
    if (titles.empty()) return failure.result();
    // The question has to wait until here, because the places are known only after each database
    // has been prepared.
    if (!mayReplace(console, machine.places(), then)) return rc::abortedByUser;
    RunOutput output(console, client.store(), typedPathOf(folder));
    const StopAtInterrupt interrupt([&] { output.stop(); });
    // One result for all: either every title is told as back, or every one as incomplete.
    // Databases that failed earlier are not in titles and have had their message.
    const Rc rc = vssRunRestore(session, machine.requests(), &output, wantedDetail() == Detail::verbose);
    for (const std::string& title : titles)
        if (rc.ok())
            console.say(title + " is back as it was at " + then + ", in " + typedPathOf(folder) + ".");
        else
            console.fail(title + " did not come back as a whole.");
    failure.note(rc);
    return failure.result();
}

Rc bringOutOfMachines(Console& console, Client& client, const std::shared_ptr<SessionObject>& session,
                      std::vector<VssStoredBackup> backups, const std::u16string& folder) {
    // Such a database has no original place on this computer, so a folder is required.
    if (folder.empty())
        return console.refuse(
            "That is a database in a virtual machine. Say where its files go: a folder, with a / at its "
            "end.");
    // This must come before the sort: keepNewest needs the versions of a component side by side,
    // and sorting by id would pull them apart.
    keepNewest(backups);
    // Brings the databases of one backup together for the loop below. Ids 7, 9, 7 become 7, 7, 9
    // and give two calls, one with two databases and one with one.
    std::ranges::stable_sort(backups, {}, &VssStoredBackup::id);
    FirstFailure failure;
    for (auto first = backups.begin(); first != backups.end();) {
        // Finds the end of the run with the same id, which is also where the next one starts.
        const auto last =
            std::find_if(first, backups.end(), [&](const auto& one) { return one.id != first->id; });
        failure.note(bringOutOfMachine(console, client, session, {first, last}, folder));
        first = last;
    }
    return failure.result();
}

// Those that come back, and a word about the others.
Rc chooseBackups(Console& console, const std::shared_ptr<SessionObject>& session, const std::string& typed,
                 std::vector<VssStoredBackup> backups, KeyOutput& documents,
                 std::vector<std::vector<VssStoredBackup>>& turns) {
    // Each backup gets its former places, and whether any of them still exists, which
    // vssChooseRestores needs to pick.
    std::vector<VssCandidate> candidates;
    FirstFailure unread;
    for (VssStoredBackup& one : backups) {
        VssRestore restore(session, &documents);
        unread.note(restore.vssReadPlaces(one.token));  // its restore will say what is wrong
        const bool isThere = std::ranges::any_of(restore.formerPlaces(),
                                                 [](const auto& place) { return psFileExists(place); });
        candidates.push_back({std::move(one), restore.formerPlaces(), isThere});
    }
    // A typed path is brought into the engine's form, to match places; anything else is taken as a
    // name.
    const std::u16string name = typed.starts_with('/') ? enginePath(typed) : toUtf16(typed);
    const VssRestoreChoice choice = vssChooseRestores(std::move(candidates), name);
    // Unreadable backups matter only when nothing was chosen. If something was, a damaged backup
    // of another component does not stop it.
    if (choice.wanted.empty() && unread.result().failed()) {  // it may be the one that is meant
        console.fail("The backup of " + typed + " can't be read: it is damaged, or the disk with " +
                     homeDirectory() + " is full. Nothing was changed.");
        return unread.result();
    }
    const auto nameOf = [](const VssCandidate& one) { return titleOf(one.backup); };
    if (vssIsAmbiguous(choice.wanted, name)) {
        std::string text = "There are several of that name. Say which one, by its folder or file:";
        // Places tell apart what shares a name. A backup whose places are not known is listed by
        // its title.
        for (const VssCandidate& one : choice.wanted)
            text += "\n  " + (one.places.empty() ? nameOf(one) : typedPathOf(one.places.front()));
        return console.refuse(text);
    }
    for (const VssCandidate& one : choice.givenUp)
        console.say(nameOf(one) + " was last backed up at " + dateToString(one.backup.component.backupTime) +
                    " and stays away. It comes back when you name it.");
    for (const VssCandidate& one : choice.wanted) {
        // The list grows to the highest turn seen and never shrinks. With turns 0 and 2 it has
        // three entries and the middle one stays empty, so the caller has to skip empty ones.
        turns.resize(std::max(turns.size(), one.turn + 1));
        turns[one.turn].push_back(one.backup);
    }
    // Nothing chosen is no failure here: turns stays empty, and restoreWriter tells that there is
    // no such backup.
    return {};
}

}  // namespace

Rc queryWriterBackup(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::vector<VssStoredBackup> backups;
    if (const Rc rc = findBackups(console, session, line, withDriveNamed(line.operands),
                                  line.options.has(u"INACTIVE"), backups);
        rc.failed())
        return rc;
    // With a date the list shows one version of each component, the newest the query gave for that
    // time. Without one, all versions found are shown.
    if (line.options.pitDate) keepNewest(backups);
    // The hint for beginners fits only if nothing narrowed the search. With a name or a date there
    // may be other backups, so the message below is used.
    if (backups.empty() && line.operands.empty() && !line.options.pitDate) {
        console.say("No writer has been backed up yet: 'zarc backup writer NAME'.");
        return {};
    }
    if (backups.empty())
        return console.refuseMissing("There is no backup of " +
                                     (line.operands.empty() ? "a writer" : line.operands.back()) +
                                     noneUntilThen(line.options, "query writerbackup"));
    console.say(formatNarrow("%-19s  %-12s  %10s  %s  %s", "Backup date", "Type", "Size", "A/I",
                             "Writer and component"));
    for (const VssStoredBackup& one : backups) {
        const VssBackupType type = one.component.backupType;
        // The first match wins, and where a backup lies goes before its type: a full backup on
        // this machine shows as "kept here", not "full".
        const std::string name = one.isElsewhere ? "kept at " + toUtf8(one.component.fileSrvName)
                                 : one.component.backupDest == BackupDest::local ? "kept here"
                                 : isInMachine(one)                              ? "in a machine"
                                 : type == VssBackupType::full                   ? "full"
                                 : type == VssBackupType::incremental            ? "incremental"
                                 : type == VssBackupType::copy                   ? "copy"
                                 : type == VssBackupType::log                    ? "log"
                                                                                 : "differential";
        const std::string caption = toUtf8(one.component.componentCaption);
        console.say(formatNarrow("%-19s  %-12s  %10s  %s    %s%s%s%s", dateToString(one.component.backupTime),
                                 name, utFormatByteCount(one.bytes), one.isActive ? "A" : "I", titleOf(one),
                                 caption.empty() ? "" : ": " + caption,
                                 one.result & VssGroupInformation::enciphered ? "  (enciphered)" : "",
                                 one.shownAt.empty() ? "" : "  (seen at " + typedPathOf(one.shownAt) + ")"));
    }
    return {};
}

// All versions, or those that -deltype and the date choose.
Rc deleteWriterBackup(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse("Which writer? 'zarc query writerbackup' lists what there is.");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const std::string which = line.options.value(u"DELTYPE");
    // A date without -deltype means the older versions only, so that the current backup does not
    // go by accident. With neither, all versions go.
    const bool onlyActive = StriCmp(which, "active") == 0,
               onlyInactive = StriCmp(which, "inactive") == 0 || (which.empty() && line.options.pitDate);
    if (!which.empty() && !onlyActive && !onlyInactive && StriCmp(which, "all") != 0)
        return console.refuse("-deltype is all, active or inactive.");
    std::vector<VssStoredBackup> backups;
    // The query leaves out inactive versions only for -deltype=active. In the other cases they are
    // needed, and the active ones are taken out below if they must stay.
    if (const Rc rc =
            findBackups(console, session, line, withDriveNamed(line.operands), !onlyActive, backups);
        rc.failed())
        return rc;
    // Databases inside machines are not deleted by this command, so they must be gone before
    // isKnown is set.
    std::erase_if(backups, isInMachine);
    // Noted before the active ones are removed, so that the message can tell "no older backup"
    // from "no backup" at all.
    const bool isKnown = !backups.empty();
    if (onlyInactive) std::erase_if(backups, [](const VssStoredBackup& one) { return one.isActive; });
    if (backups.empty())
        return console.refuseMissing((isKnown ? "There is no older backup of " : "There is no backup of ") +
                                     line.operands.back() +
                                     noneUntilThen(line.options, "query writerbackup"));
    std::string list;
    for (const VssStoredBackup& one : backups)
        list += "  " + dateToString(one.component.backupTime) + "  " + titleOf(one) + '\n';
    // Without a terminal the command refuses instead of waiting for an answer. Only -noprompt
    // deletes unasked.
    if (!line.options.has(u"NOPROMPT")) {
        if (!inputIsTerminal())
            return console.refuse(
                rc::abortedByUser,
                "Nothing was deleted: nobody is here to say yes. -noprompt deletes without asking.");
        if (!console.agrees("These backups go for good:\n" + list + "Delete them?"))
            return console.refuse(rc::abortedByUser, "Nothing was deleted.");
    }
    // Taken only after the answer, so the session is not locked while somebody makes up their
    // mind.
    const SessionLock lock(*session);
    const Rc rc = vssDeleteBackups(*session, backups);
    if (rc.failed())
        console.fail("Not all of these backups could be deleted. 'zarc query writerbackup' shows the rest.");
    else
        console.say(formatNarrow("%llu %s deleted.", backups.size(),
                                 backups.size() == 1 ? "backup is" : "backups are"));
    return rc;
}

Rc restoreWriter(Client& client, Console& console, const CommandLine& line) {
    if (const Rc rc = askBeforeReplacing(); rc.failed()) return rc;
    std::vector<std::string> operands = withDriveNamed(line.operands);
    VssTarget target{.folder = {}, .relocationList = relocationListIn(line.options)};
    // A drive goes to a volume or a file, anything else below a folder.
    const bool ofDrive = operands.size() == 3 && writerNamed(operands[0]) == writerName::fileSystem;
    // For a drive the last operand is the target even without a slash at its end. For other
    // writers only that slash tells a folder from a component. It is taken off the operands, so
    // what remains is the writer and perhaps a component.
    if (ofDrive || (operands.size() > 1 && operands.back().ends_with('/'))) {
        target.folder = changedPath(operands.back());
        while (target.folder.ends_with(u'\\')) target.folder.pop_back();
        operands.pop_back();
    }
    // No folder counts as a directory, so that a restore into the original place passes the next
    // test.
    const DWORD there =
        target.folder.empty() ? FILE_ATTRIBUTE_DIRECTORY : GetFileAttributesW(target.folder.c_str());
    // A folder that does not exist yet is fine. Only something else of that name is refused, and a
    // drive may go to a file.
    if (!ofDrive && there != INVALID_FILE_ATTRIBUTES && !(there & FILE_ATTRIBUTE_DIRECTORY))
        return console.refuse(typedPathOf(target.folder) + " is a file. Name a folder.");
    // Refused are an option without a list, and a list together with a folder, as both say where
    // files go.
    if (line.options.has(u"RMSLIST") && (target.relocationList.empty() || !target.folder.empty()))
        return console.refuse(target.folder.empty() ? listForm
                                                    : "Either a folder or -rmslist says where files go.");
    if (operands.empty() || operands.size() > 2)
        return console.refuse(
            "Which writer? 'zarc query writerbackup' lists what there is. For example:\n"
            "zarc restore writer postgresql");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::vector<VssStoredBackup> backups;
    const std::string component = operands.size() > 1 ? operands[1] : "";
    // A place is compared with where the files were, whatever it was called.
    const std::span<const std::string> named(operands.data(),
                                             component.starts_with('/') ? 1 : operands.size());
    if (const Rc rc = findBackups(console, session, line, named, line.options.has(u"INACTIVE"), backups);
        rc.failed())
        return rc;
    // Backups in machines move to the back. The partition is stable because keepNewest and
    // keepNewestReadable rely on the order that the query gave.
    const auto inMachines = std::ranges::stable_partition(backups, std::not_fn(isInMachine));
    // This way is taken only if nothing but databases in machines was found, and not by path. If
    // there are others as well, those in machines are dropped below.
    if (inMachines.begin() == backups.begin() && !inMachines.empty() && !component.starts_with('/'))
        return bringOutOfMachines(console, client, session, std::move(backups), target.folder);
    backups.erase(inMachines.begin(), inMachines.end());
    keepNewestReadable(session, backups);
    // One object for all turns, shared by the reading of places and the restores.
    KeyOutput documents(console, "the databases");
    std::vector<std::vector<VssStoredBackup>> turns;
    if (const Rc rc = chooseBackups(console, session, component, std::move(backups), documents, turns);
        rc.failed())
        return rc;
    if (turns.empty())
        return console.refuseMissing("There is no backup of " + operands.back() +
                                     noneUntilThen(line.options, "query writerbackup"));
    // Matters only where files go back to their old places; another folder or a list avoids the
    // question.
    if (target.isOriginal())
        if (const Rc rc = refuseOldPlacesOfOthers(client, console); rc.failed()) return rc;
    FirstFailure failure;
    // Turns run in order, and a failure in one does not stop the next. Empty ones are gaps in the
    // numbering.
    for (std::vector<VssStoredBackup>& turn : turns)
        if (!turn.empty()) failure.note(bringAllBack(console, client, session, turn, target, documents));
    return failure.result();
}

// All are ready before the first one begins: they share the snapshot.
static Rc handIn(Console& console, QzcBackupController& controller, VssBackup& backup,
                 const std::vector<vssCompInfo>& components) {
    FirstFailure failure;
    // Filled completely before the second loop hands the first one on, so the vector no longer
    // grows, and moves its elements, once the controller sees them.
    std::vector<baSpec> requests;
    for (const vssCompInfo& one : components) {
        const Rc rc = backup.vssInitBackupSpec(one, requests.emplace_back());
        if (rc.ok()) continue;
        // Takes the unfinished request out again, so that the controller gets only those that are
        // ready.
        requests.pop_back();
        console.fail(rc, one.writerName + u" " + one.componentName);
        failure.note(rc);
    }
    for (baSpec& request : requests) failure.note(controller.bacRequestHandler(request));
    // Needed even if no request was ready: it tells the controller that no more will follow,
    // before backUpTo waits for the end.
    controller.bacSetAllRequestsIn();
    return failure.result();
}

static Rc backUpTo(BackupDest destination, VssBackupType type, const std::u16string& writer,
                   const CommandLine& line, Client& client, const std::shared_ptr<SessionObject>& session,
                   Console& console) {
    VssBackup backup(session, type, destination);
    // This machine does the work for a local backup, whatever the offload option says, and for any
    // other if no offload node is set.
    const bool isOurs = destination == BackupDest::local || session->options()->offloadNodeName.empty();
    if (!isOurs) {
        AgentSession agent;
        Rc rc = meetOffloadAgent(console, line, *session, agent);
        if (rc.ok()) rc = backup.offloadTo(agent);
        if (rc.failed()) return rc;
    }
    std::vector<vssCompInfo> wanted;
    // The operand can be indexed because withDriveNamed keeps their number. No second operand
    // gives an empty component.
    const std::u16string component =
        line.operands.size() > 1 ? toUtf16(withDriveNamed(line.operands)[1]) : u"";
    // Only a missing name gets a message here; other failures go back as their code.
    if (const Rc rc = backup.find(writer, component, wanted); rc.failed()) {
        if (rc == rc::notFound)
            console.failMissing("Nothing of that name runs here: " + line.operands.back() +
                                ". 'zarc query writers' lists what there is." + rootSeesMore());
        return rc;
    }

    RunOutput output(console, client.store());
    const StopAtInterrupt interrupt([&] { output.stop(); });
    FirstFailure failure;
    {
        // The block ends the controller before finish is called, so the backup is completed only
        // after all requests are through.
        QzcBackupController controller;
        if (const Rc rc = beginBackup(controller, session, RunKind::selective, output); rc.failed())
            return rc;
        failure.note(handIn(console, controller, backup, wanted));
        failure.note(controller.bacWaitTillComplete(isOurs));
    }
    // Called even if some requests failed, because outcomes below reports each component by
    // itself.
    failure.note(backup.finish());
    // Tells what is needed for a snapshot. The first text is for drives that another machine or
    // the server is to read, the second for everything else.
    if (failure.result() == rc::providerMissing)
        console.say(
            writer == writerName::fileSystem && destination != BackupDest::local
                ? "Another machine reads a drive from a snapshot of its device: LVM takes those, or a "
                  "storage system that a provider's text describes."
                : std::string(whereVersionsStay));
    for (const VssBackup::Outcome& one : backup.outcomes()) {
        tellOutcome(console, one, destination);
        if (one.lostFiles) console.noteLeftOut();
        // A component that was not saved as a whole makes the command fail, even if every step
        // before it returned success.
        if (!one.succeeded) failure.note(rc::documentsNotSaved);
    }
    return failure.result();
}

Rc backUpWriter(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse(
            "Which writer? 'zarc query writers' lists them. For example: zarc backup writer postgresql");
    // Type and destination are checked before anything is cleaned up or a session is opened, so a
    // typing mistake has no effects.
    const std::optional<VssBackupType> type = typeIn(line.options);
    if (!type) return console.refuse("-backuptype is full, incremental, differential, log or copy.");
    const BackupDest* const destination = destinationIn(console, line.options);
    if (!destination) return rc::invalidParameter;
    clearUpAfterKilled(console);
    const std::u16string writer = writerNamed(line.operands[0]);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (const Rc rc = useEarlierKey(client, session, console); rc.failed()) return rc;
    const auto to = [&](BackupDest one) {
        return backUpTo(one, *type, writer, line, client, session, console);
    };
    // Only drives with both as destination need two runs. For other writers a single run is given
    // both and sees to the two copies itself.
    if (writer != writerName::fileSystem || *destination != BackupDest::both) return to(*destination);
    // The server gets an image of a drive, and a snapshot of its files stays here.
    FirstFailure failure;
    // The second run starts even if the first one failed, so one copy can still be made; the
    // command's result tells of the failure.
    failure.note(to(BackupDest::local));
    failure.note(to(BackupDest::server));
    return failure.result();
}

}  // namespace zar
