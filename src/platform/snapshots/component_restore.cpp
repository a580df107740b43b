/*
 * Brings files back to their places while the programs that use them are stopped, and starts those
 * programs again afterwards. A ComponentRestore is begun, its caller brings the files, and end()
 * either keeps them or puts back what was set aside; its destructor ends it as failed. The record
 * of a restore is written before the steps that it describes, so that a later process can settle
 * one that was killed: takeOver() does so for places that a new restore meets, endKilledRestores()
 * for what it can reach and lock. StoppedPrograms does the stopping and starting around work on a
 * whole directory, with debts in place of a record.
 */
#include "platform/snapshots/component_restore.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/btrfs.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/owner.h"
#include "platform/snapshots/provider.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/error_texts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/remount.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// An empty name and an unknown one both give null, which callers take as "no program to stop or
// start".
std::unique_ptr<Writer> writerNamed(std::string_view name) {
    if (name.empty()) return nullptr;
    for (std::unique_ptr<Writer>& writer : machineWriters())
        if (writer->name() == name) return std::move(writer);
    return nullptr;
}

std::vector<std::string> pathsOf(const std::vector<RestoreRecord::Place>& places) {
    std::vector<std::string> paths;
    for (const RestoreRecord::Place& place : places) paths.push_back(place.path);
    return paths;
}

// An empty answer may also mean that the writer could not tell: where that matters, ask
// writer.error() afterwards.
std::vector<Component> usersOf(Writer& writer, const std::vector<RestoreRecord::Place>& places) {
    Wanted wanted;
    wanted.folders = pathsOf(places);
    wanted.isReplaced = true;
    return writer.components(wanted);
}

// Whether one is another thing that has only a part of its files there, like the table space that a moved
// database still has: it would be worth nothing beside the old state of that part.
bool losesAPart(const Component& user, const std::vector<RestoreRecord::Place>& places) {
    // The first file stands for the component itself. With a database in /srv/db and a table space
    // in /mnt/ts, a restore to /mnt/ts is refused, and one to /srv/db is not. A component needs at
    // least one file here.
    const std::string& own = user.files.front();
    const auto isIn = [&](const RestoreRecord::Place& place) { return isBelow(own, place.path); };
    if (std::ranges::any_of(places, isIn)) return false;
    noticeOnce(own +
               " has a part of its files where others would come back, and would be destroyed. "
               "Restore into another folder.");
    return true;
}

// Its owner was asked where it is, and may have put something there that is not his.
void removeNote(const TextPart& component, const std::string& note) {
    // Without a readable owner the note goes whoever it belongs to; with one, it must be that
    // user's file. A path that leads through links is refused, and lstat() looks at a last link
    // itself, not at what it points to.
    const std::optional<Owner> owner = Owner::fromText(component.get("as"));
    const LinuxPath place(note, Folder::Links::refuse);
    struct stat facts;
    if (!place.error() && lstat(place.c_str(), &facts) == 0 && (!owner || facts.st_uid == owner->user))
        unlink(place.c_str());
}

// Programs that somebody has started meanwhile need no start. `notes` go before it.
DWORD start(Writer& writer, const std::vector<RestoreRecord::Place>& places,
            const std::vector<TextPart>& stopped, const std::string& lock,
            const std::vector<std::string>& notes = {}) {
    // A writer that can't list what runs gets a start for all of `stopped`.
    const std::vector<Component> running =
        writer.listsRunning() ? usersOf(writer, places) : std::vector<Component>();
    DWORD first = 0;
    for (const TextPart& text : stopped) {
        Component component{.name = text.get("component"), .files = text.all("files"), .text = text};
        component.text.set(programLock, lock);
        // The files tell who it is, not the name, which may have changed meanwhile.
        const auto isIt = [&](const Component& one) { return one.files == component.files; };
        if (std::ranges::any_of(running, isIt)) continue;
        // Notes are removed when the writer has surely answered that this one doesn't run: a
        // running program may still need its note.
        if (writer.listsRunning() && writer.error() == 0)
            for (const std::string& note : notes) removeNote(text, note);
        // One failure doesn't keep the others from their start; the first error is the answer.
        if (const DWORD error = writer.start(component); first == 0) first = error;
    }
    return first;
}

// The name under which debts of stopped programs are kept. StoppedPrograms and payDebts() must use
// the same one, or nobody starts what a killed process has stopped.
constexpr std::string_view stoppedPrograms = "stopped";

// A command that stops or starts one of them goes on when who called it is killed: the last one ends first.
std::string lockOfStopped() {
    // Without a machine the path is empty, and a command then runs without a lock. `last` is let
    // go at the return; what is handed on is the path, for the command that comes next.
    const Machine* const machine = current<Machine>();
    if (!machine) return {};
    const Descriptor last = lockOf(machine->file(stoppedPrograms));
    return machine->file(stoppedPrograms) + ".lock";
}

void goOn(Writer& writer, const TextPart& left) {
    // A text within a text: the constructor of StoppedPrograms stored all that the component says
    // under "component". Its place serves to ask whether it runs again already.
    const TextPart component = readText(left.get("component"), {}).front();
    const std::string place(component.get("files")), lock = lockOfStopped();
    static_cast<void>(start(writer, {{place}}, {component}, lock, left.all("note")));
}

void startWhoWasStopped(std::vector<std::string>& places) {
    // The debt counts as paid even when no writer has that name or the start fails. Several
    // programs of one directory add that directory once.
    payDebts(stoppedPrograms, [&](const std::string& text) {
        const TextPart left = readText(text, {}).front();
        if (const std::unique_ptr<Writer> writer = writerNamed(left.get("writer"))) goOn(*writer, left);
        const std::string place(left.get("place"));
        if (std::ranges::find(places, place) == places.end()) places.push_back(place);
        return true;
    });
}

// Who could be stopped has been: any other database there would be destroyed. A program says that it has
// ended when it is about to.
bool isAnyoneLeft(const std::vector<std::string>& places, bool areSomeStopped) {
    // When nothing was stopped, there is nothing to wait for: `until` is now, and one look
    // decides. Otherwise it looks again after pauses of 50 ms, for about 30 seconds at most, and
    // stops as soon as nobody is left.
    constexpr auto longestEnd = 30s;
    constexpr auto betweenLooks = 50ms;
    const auto until = std::chrono::steady_clock::now() + (areSomeStopped ? longestEnd : 0s);
    std::vector<std::string> left = databasesAtWork(places);
    while (!left.empty() && std::chrono::steady_clock::now() < until) {
        std::this_thread::sleep_for(betweenLooks);
        left = databasesAtWork(places);
    }
    for (const std::string& database : left)
        noticeOnce("A program works with the database " + database +
                   ", which would be destroyed. End it before, or restore into another folder.");
    return !left.empty();
}

RestoreRecord::Others othersOf(const Writer* writer) {
    return writer && writer->isOfOwners() ? RestoreRecord::Others::stay : RestoreRecord::Others::go;
}

// What others have put there meanwhile is not the restore's to take away.
DWORD bringBack(RestoreRecord& record) {
    // `kept` are the places where files of others were moved to, `left` is what stays where it is.
    // Both are told even when bringing back fails.
    std::vector<std::string> left, kept;
    const DWORD error = record.bringBack(left, kept);
    const std::string ended = "A restore to " + record.places.front().path + " has not come to its end. ";
    for (const std::string& one : kept)
        if (!one.empty())
            noticeOnce(
                ended +
                "What was there before is back, and files that somebody has put there since are now in " +
                one + ".");
    // With seven names left, five are listed, followed by " and 2 more".
    constexpr std::size_t most = 5;
    std::string names;
    for (std::size_t i = 0; i < std::min(left.size(), most); ++i) names += (i ? ", " : "") + left[i];
    if (left.size() > most) names += " and " + std::to_string(left.size() - most) + " more";
    if (!left.empty())
        noticeOnce(ended + "What it had brought is gone. This is not of it, and stays: " + names);
    return error;
}

// What keeps the files of a restore from their places.
std::string inTheWayOf(const std::vector<RestoreRecord::Place>& places) {
    for (const RestoreRecord::Place& place : places) {
        struct stat facts;
        // stat() follows links, so a link to a folder counts as a folder. A place where nothing is
        // yet is not in the way.
        if (stat(place.path.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) != place.isFolder)
            return place.path + (place.isFolder
                                     ? " is no folder: move it away, and a folder takes its place."
                                     : " is a folder: move it away, and the file takes its place.");
        // A longer path is asked for, so a place that is itself a mount point is no obstacle, but
        // a disk mounted deeper inside it is.
        for (const MountedFileSystem& mount : mountsOf(place.path))
            if (mount.directory.size() > place.path.size() && isBelow(mount.directory, place.path))
                return mount.directory +
                       " is a disk of its own: unmount it while what it lies in comes back.";
    }
    return {};
}

// The end of one that was killed. Who has worked with the files since has found them good, or has put them
// right: they stay, and what was there before is his to delete.
DWORD settle(Writer* writer, RestoreRecord& record, bool& isUsed) {
    // `isUsed` tells the caller whether somebody has taken over the files: if so, it doesn't start
    // the stopped programs again. An error leaves the record to be settled another time.
    if (!record.waitForPrograms()) return ERROR_BUSY;
    const bool isAside = record.hasAnythingAside();
    const bool hasUsers = (writer && writer->listsRunning() && !usersOf(*writer, record.places).empty()) ||
                          !databasesAtWork(pathsOf(record.places)).empty();
    if (writer && writer->error()) return ERROR_BUSY;  // who gives no answer may work with the files
    // In the phase "moving" with nothing aside, no new files have come yet, since begin() writes
    // "coming" before the caller brings any. Changes there would say nothing about the restore, so
    // they are not asked for.
    isUsed =
        hasUsers || ((isAside || record.phase != RestoreRecord::Phase::moving) && record.hasBeenUsedSince());
    const std::string& place = record.places.front().path;
    const bool isHalf = !isAside && record.isHalfWhereNothingWas();
    if (isHalf && isUsed)
        noticeOnce(place +
                   " has been used since a restore to it was killed, and stays as it is. Not all of it may "
                   "have come back: restore it again if something is missing.");
    // Nothing has to come back here: the restore was complete, or nothing was set aside and there
    // is no unused half to take away.
    if (record.phase == RestoreRecord::Phase::complete || (!isAside && (!isHalf || isUsed))) {
        record.open();
        return record.removeAside(othersOf(writer));
    }
    if (!isUsed) return bringBack(record);
    std::vector<std::string> kept;
    // Nobody works there now, and the traces may come from a mere attempt to start. That doesn't
    // count as use, so `isUsed` is taken back and the old state returns. If the program may have
    // run, the new files are moved away and reported instead of deleted.
    if (!hasUsers && record.mayOnlyHaveBeenStarted()) {
        isUsed = false;
        const DWORD failed = record.mayHaveRun() ? record.keepNew(kept) : record.removeStarted();
        for (const std::string& one : kept)
            if (!one.empty())
                noticeOnce(
                    "A restore to " + place +
                    " was killed, and somebody has tried to start the database with half of its files. "
                    "What was there before is back. The half is now " +
                    one + ": delete it, unless somebody has worked with it.");
        return failed ? failed : bringBack(record);
    }
    // The files are really in use: they keep their place, and the old ones are kept beside them
    // under a name that people are told.
    record.open();
    const DWORD error = record.keepAside(kept);
    for (const std::string& one : kept)
        if (!one.empty())
            noticeOnce(
                place +
                " has been used since a restore to it was killed, and stays as it is. What was there "
                "before that restore is now " +
                one + ": put it back if something is missing or does not start, and delete it otherwise." +
                (holdsOthersFiles(one) ? " Other people have files in it: give them those first." : ""));
    return error;
}

}  // namespace

ComponentRestore::ComponentRestore(std::unique_ptr<Writer> writer, std::vector<Place> places, TextPart facts)
    : writer_(std::move(writer)), places_(std::move(places)), facts_(std::move(facts)) {
    // `count` is taken before the loop, so that companions added below aren't asked for companions
    // of their own.
    for (std::size_t i = 0, count = places_.size(); i < count; ++i) {
        // A copy, not a reference: push_back() may move the whole vector while `place` is still
        // read.
        const Place place = places_[i];
        if (!writer_ || place.isFolder) continue;
        // A file that comes back alone needs its companions of the same moment. For an end "-wal",
        // a place from /old/a.db to /srv/a.db also adds /old/a.db-wal to /srv/a.db-wal, unless
        // something is to go there already. Folders are skipped, as they bring what lies in them.
        for (const std::string& end : writer_->endsOfCompanions(place.to))
            if (std::ranges::find(places_, place.to + end, &Place::to) == places_.end())
                places_.push_back({place.from + end, place.to + end, false});
    }
    std::vector<RestoreRecord::Place> to;
    for (const Place& place : places_) to.push_back({place.to, place.isFolder, {}});
    record_ = RestoreRecord::begin(writer_ ? std::string(writer_->name()) : "", std::move(to));
}

// A restore that nobody has ended counts as failed: what was there before comes back and the
// programs start. After end() this does nothing.
ComponentRestore::~ComponentRestore() {
    if (begun_) static_cast<void>(end(false));
}

bool ComponentRestore::isMoved() const {
    return std::ranges::any_of(places_, [](const Place& place) { return place.from != place.to; });
}

// What killed restores have left there is put right first. Who was stopped for them goes on after this one.
DWORD ComponentRestore::takeOver() {
    for (RestoreRecord& left : RestoreRecord::all()) {
        if (!left.meets(record_) || !left.isReachable()) continue;
        // The list was read before the places were locked, and another process may have settled
        // this one since. It is read again under the lock, and skipped if that fails.
        if (const DWORD error = locks_.add(left.places)) return error;
        if (!left.readAgain()) continue;
        bool isUsed = false;
        if (const DWORD error = settle(writer_.get(), left, isUsed)) return error;
        if (!isUsed && writer_ && left.writer == writer_->name())
            std::ranges::move(left.stopped, std::back_inserter(record_.stopped));
        // This record must hold the programs of the old one before that is forgotten. If this
        // process is killed in between, they stand in both, and never in none.
        if (const DWORD failed = record_.write(RestoreRecord::Phase::moving)) return failed;
        left.forget();
    }
    // These are taken to be stopped already; stopUsers() adds those that it stops itself.
    stopped_ = record_.stopped;
    return 0;
}

// Whatever component of the writer lies there now, and under whatever name.
DWORD ComponentRestore::stopUsers(const std::stop_token& stop) {
    std::vector<Component> users = writer_ ? usersOf(*writer_, record_.places) : std::vector<Component>();
    for (Component& user : users)
        for (const NamedText& fact : facts_.values()) user.text.set(fact.word, fact.value);
    if (writer_ && writer_->error()) return ERROR_BUSY;  // who gives no answer may work with the files
    if (writer_ && writer_->listsRunning())
        for (const Component& user : users)
            if (losesAPart(user, record_.places)) return ERROR_BUSY;
    // All of them are written down before the first is stopped, so that a later process knows whom
    // to start if this one is killed halfway. An entry with the same files is replaced, not
    // doubled.
    for (const Component& user : users) {
        std::erase_if(record_.stopped, [&](const TextPart& one) { return one.all("files") == user.files; });
        record_.stopped.push_back(user.text);
    }
    if (const DWORD error = record_.write(RestoreRecord::Phase::moving)) return error;
    for (const Component& user : users) {
        const auto isStopped = [&](const TextPart& one) { return one.all("files") == user.files; };
        // A writer that can't list what runs also names components that are stopped: those that a
        // killed restore had stopped aren't stopped twice. With one that can, whoever is named
        // runs again and has to be stopped once more.
        if (!writer_->listsRunning() && std::ranges::any_of(stopped_, isStopped)) continue;
        Component locked = user;
        locked.text.set(programLock, record_.lockOfPrograms());
        // Those stopped before this one are in `stopped_`, and end() starts them. This one is not,
        // so it is started here, except after ERROR_BUSY.
        if (const DWORD error = writer_->stop(locked, stop)) {
            // It may have begun to stop.
            if (error != ERROR_BUSY) static_cast<void>(writer_->start(locked));
            return error;
        }
        std::erase_if(stopped_, isStopped);
        stopped_.push_back(user.text);
    }
    // The machine's own folders are used at any moment, and come back all the same.
    const bool isOfSystem = writer_ && writer_->usage() != WriterUsage::userData;
    return !isOfSystem && isAnyoneLeft(pathsOf(record_.places), !stopped_.empty()) ? ERROR_BUSY : 0;
}

// What is in the way is looked for after a failure, to explain it. The caller may bring files when
// this answers 0; after an error, end() still has to run, by call or by the destructor.
DWORD ComponentRestore::begin(const std::stop_token& stop) {
    const DWORD error = makeRoom(stop);
    const std::string why = error ? inTheWayOf(record_.places) : "";
    if (!why.empty()) noticeOnce(why);
    return error ? error : closeToOthers();
}

DWORD ComponentRestore::makeRoom(const std::stop_token& stop) {
    // Before `begun_`: if the places can't be locked, nothing has been touched, and end() has
    // nothing to undo.
    if (const DWORD error = locks_.add(record_.places)) return error;
    begun_ = true;
    if (const DWORD error = takeOver()) return error;
    if (const DWORD error = stopUsers(stop)) return error;
    const DWORD error = record_.putAside();
    // Where something is in the way, begin() tells it more exactly; this keeps people from getting
    // two messages.
    if (error && inTheWayOf(record_.places).empty())
        noticeOnce("What is in " + record_.places.front().path +
                   " can't make room: " + std::string(errorText(error)) + ".");
    return error;
}

DWORD ComponentRestore::closeToOthers() {
    // Who is not root could not enter, either. The system's own folders are others' at any moment.
    const bool isClosed = writer_ && writer_->usage() == WriterUsage::userData && geteuid() == 0;
    // The modes are noted before the record is written, and the folders closed after it. Whoever
    // settles a killed restore can thus read what the modes were.
    if (isClosed) record_.noteModes();
    std::vector<ReplacedFolders::Folder> folders;
    for (const RestoreRecord::Place& place : record_.places)
        if (place.isFolder) folders.push_back({place.path, place.number, !place.made.empty()});
    replacedFolders_.emplace(folders, record_.notesOfFiles());
    // The constructor above returns no error, so the file of notes is looked for here: without it
    // the restore doesn't go on.
    if (access(record_.notesOfFiles().c_str(), F_OK) != 0) return errorFromErrno(errno);
    // From here on new files may arrive. end() accepts success in this phase alone.
    if (const DWORD error = record_.write(RestoreRecord::Phase::coming)) return error;
    if (isClosed) replacedFolders_->close();
    return 0;
}

DWORD ComponentRestore::end(bool succeeded) {
    // The second call finds `begun_` false and answers 0, so the destructor is harmless after an
    // end() of the caller.
    if (!std::exchange(begun_, false)) return 0;
    DWORD first = 0;
    const auto note = [&](DWORD error) {
        if (first == 0) first = error;
    };
    // Success can't be claimed for a restore whose begin() failed: its record is still at
    // "moving", and what was there before comes back.
    succeeded = succeeded && record_.phase == RestoreRecord::Phase::coming;
    if (succeeded) {
        note(replacedFolders_->open());
        succeeded = first == 0;
    }
    replacedFolders_.reset();
    if (succeeded) {
        std::vector<std::string> from, to;
        for (const Place& place : places_) {
            from.push_back(place.from);
            to.push_back(place.to);
        }
        // An error here is reported, but the restored files stay: it doesn't change `succeeded`.
        if (isMoved() && writer_) note(writer_->moved(from, to));
        note(record_.write(RestoreRecord::Phase::complete));
    }
    // The phase in the record decides, as it would for a later process that settles this restore:
    // "complete" gives up the old files, anything else brings them back.
    const bool isNew = record_.phase == RestoreRecord::Phase::complete;
    const DWORD left = isNew ? record_.removeAside(othersOf(writer_.get())) : bringBack(record_);
    files_ = isNew ? Files::restored : left == 0 ? Files::asBefore : Files::ofBoth;
    note(left);
    // The programs start in either case, and after the files have their final state.
    if (writer_) note(start(*writer_, record_.places, stopped_, record_.lockOfPrograms()));
    // With something left to do the record stays, so that takeOver() or endKilledRestores() can go
    // on with it.
    if (left == 0) record_.forget();
    return first;
}

StoppedPrograms::StoppedPrograms(const std::string& directory) {
    Wanted wanted;
    wanted.folders = {directory};
    for (const auto& writer : writers_)
        for (Component& component : writer->components(wanted)) {
            // Beside what stays as it is its files of then are worth nothing.
            const auto isInside = [&](const std::string& file) { return wanted.includes(file); };
            // Programs with a file outside can't go back as a whole: with /srv as the directory, a
            // database in /srv/db that has a table space in /mnt/ts is left running and sets
            // `isAnyLeft_`. Writers that start no programs aren't held to this.
            if (writer->startsPrograms() && (component.text.get("moment") == "never" ||
                                             !std::ranges::all_of(component.files, isInside))) {
                noticeOnce(component.files.front() + " has a part of its files outside of " + directory +
                           ", which would not go back with it: the database would be destroyed.");
                isAnyLeft_ = true;
                continue;
            }
            TextPart left;
            left.set("writer", writer->name());
            left.set("place", directory);
            // The text is stored before the lock is set in it; goOn() sets the lock anew.
            left.set("component", component.text.text());
            component.text.set(programLock, lockOfStopped());
            Debt debt, whole;
            // The debt comes before the stop: a process killed between the two leaves a start too
            // many, not a program that stays down. If either fails, the program isn't counted as
            // stopped, and the look at the end finds it if it still works there.
            if (debt.begin(stoppedPrograms, left.text()) != 0 || writer->stop(component) != 0) {
                debt.end();
                continue;
            }
            // What a program notes only while it runs keeps it from a start when a snapshot brings it back,
            // or means another process by now.
            for (const std::string& file : component.text.all("without"))
                if (access(file.c_str(), F_OK) != 0) left.set("note", file);
            // The debt with the notes begins before the one without them ends, so one is in force
            // at any time. If it can't begin, the first stays, and `whole` has nothing to keep.
            if (whole.begin(stoppedPrograms, left.text()) == 0) std::swap(debt, whole);
            whole.end();
            stopped_.push_back({writer.get(), std::move(left), std::move(debt)});
        }
    isAnyLeft_ = isAnyLeft_ || isAnyoneLeft({directory}, !stopped_.empty());
}

// The debt ends after the start. If this is killed in between, the next process tries again, and
// start() passes over what its writer lists as running.
StoppedPrograms::~StoppedPrograms() {
    for (Stopped& one : stopped_) {
        goOn(*one.writer, one.left);
        one.debt.end();
    }
}

bool restoresTogether(std::string_view name) {
    const std::unique_ptr<Writer> writer = writerNamed(name);
    return writer && writer->isOneProgram();
}

bool areOfOwners(std::string_view name) {
    const std::unique_ptr<Writer> writer = writerNamed(name);
    return writer && writer->isOfOwners();
}

// An unknown writer, or one that starts no programs, misses nothing: that is false, not true.
bool isProgramMissing(std::string_view name, const std::vector<std::string>& places) {
    const std::unique_ptr<Writer> writer = writerNamed(name);
    if (!writer || !writer->startsPrograms()) return false;
    Wanted wanted;
    wanted.folders = places;
    return writer->components(wanted).empty();
}

// Reverts and mounts are put in order before any program starts, or it would begin on files that
// are still to be replaced. The answer names the directories of stopped programs and the first
// place of each settled restore that nobody has used since.
std::vector<std::string> endKilledRestores() {
    endKilledReverts();
    mountWhatWasLeft();
    tellOfHalfReverts();
    SnapshotSet::sweep();  // backups, too: there may be the copy of a database
    std::vector<std::string> places;
    startWhoWasStopped(places);
    for (RestoreRecord& left : RestoreRecord::all()) {
        PlaceLocks locks;
        // The locks last for one turn of the loop. What can't be reached, locked or read again is
        // passed over and keeps its record, as does one that settle() can't finish.
        if (!left.isReachable() || locks.add(left.places) != 0 || !left.readAgain()) continue;
        const std::unique_ptr<Writer> writer = writerNamed(left.writer);
        bool isUsed = false;
        if (settle(writer.get(), left, isUsed) != 0) continue;
        if (writer && !isUsed)
            static_cast<void>(start(*writer, left.places, left.stopped, left.lockOfPrograms()));
        left.forget();
        if (!isUsed) places.push_back(left.places.front().path);
    }
    return places;
}

}  // namespace zar
