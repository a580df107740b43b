/*
 * Carries out commands on what the server or a backup set has stored: bringing files and images
 * back, and deleting or expiring objects. runStored() makes a StoredRun for the typed line, and
 * run() leads it through its stages: check the words, open the session, look up names, build
 * requests, hand them to a controller, tell what came of it. Later stages rest on members that
 * earlier ones fill, such as paths_, destination_ and question_, so their order is fixed. The
 * lines of a file list are the exception: they become requests while the controller already works.
 */
#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <ranges>
#include <set>
#include <utility>

#include "archive/listed_kinds.h"
#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "filedata/codes.h"
#include "filedata/restore_run.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "options/statements/include_exclude.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/meant_names.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"
#include "platform/volumes/mount_table.h"
#include "programs/backed_up_folders.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/half_restores.h"
#include "programs/deletion_rights.h"
#include "programs/emptied_archives.h"
#include "programs/file_lists.h"
#include "programs/folders_above.h"
#include "programs/killed_commands.h"
#include "programs/lost_machine.h"
#include "programs/other_machines.h"
#include "programs/picked_objects.h"
#include "programs/rebuilt_place.h"
#include "programs/saved_databases.h"
#include "programs/shown_names.h"
#include "programs/size_ahead.h"
#include "programs/stored_days.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "programs/subfolders.h"
#include "programs/typed_name.h"
#include "programs/why_nothing.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/object_choice.h"
#include "restore/choosing/restore_list.h"
#include "restore/codes.h"
#include "restore/receiving/streamed_restore.h"
#include "restore/request_steps.h"
#include "restore/restore_controller.h"
#include "restore/writing/begun_restores.h"
#include "restore/writing/restored_directories.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "status/codes.h"
#include "system/paths/operands.h"
#include "system/paths/system_state_names.h"
#include "system/paths/unc_names.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"
#include "verbs/file_space_verbs.h"
#include "verbs/high_level_queries.h"
#include "verbs/object_sets.h"
#include "verbs/tables_of_contents.h"
#include "vm/machine/machine_entry.h"

namespace zar {
namespace {

// One operand, looked up at the server.
struct Source {
    fileSpec_t spec;    // of a folder all that is in it
    fileSpec_t itself;  // the folder
    // Of a folder with the backslash that find() has put at its end.
    std::u16string path;
    Stored stored = Stored::nothing;
};
// A name that leads to nothing is no failure: the answer is success, and callers have to look at
// `stored`. A folder is parsed twice: `itself` keeps the meaning of "\srv\www", while `spec`
// becomes that of "\srv\www\", which is what lies in it.
Rc find(SessionObject& session, KnownFileSpaces& server, std::u16string path, const StoredQuestion& question,
        Source& source) {
    source.path = std::move(path);
    if (const Rc rc = parseRestOperand(source.path, server, source.spec); rc.failed()) return rc;
    source.itself = source.spec;
    source.stored = storedAs(session, source.spec, question);
    return source.stored == Stored::folder ? parseRestOperand(source.path += u'\\', server, source.spec)
                                           : rc::success;
}

// What an archive's description leads to: all of it, wherever it lies.
Rc findByDescription(SessionObject& session, const CommandOptions& options, std::u16string_view node,
                     std::vector<std::u16string>& paths) {
    const std::u16string description = toUtf16(options.value(u"DESCRIPTION"));
    std::vector<ArchiveDescription> found;
    const SessionLock lock(session);
    const Rc rc = hlQryArchDescr(session, {.description = description, .node = node}, found);
    // The path is the top of a file space, so several archives with this description in one file
    // space give it once. Which objects below it are meant is left to the description in the
    // question and in the requests.
    for (const ArchiveDescription& archive : found) {
        const std::u16string path = u"{" + archive.fsName + u"}\\";
        if (std::ranges::find(paths, path) == paths.end()) paths.push_back(path);
    }
    return rc;
}

// Made for one run() of one line. It refers to the client, the console, the line and the command,
// which have to outlive it. Options and operands are copies, because dates are converted in them
// and the destination is taken off them.
class StoredRun {
public:
    StoredRun(Client& client, Console& console, const CommandLine& line, const StoredCommand& command)
        : client_(client),
          console_(console),
          line_(line),
          command_(command),
          options_(line.options),
          sources_(line.operands),
          node_(upperNode(toUtf16(line.options.value(u"FROMNODE")))),
          foundArchives_(command.func == RestoreFunc::deleteArchive
                             ? std::make_shared<std::set<std::u16string>>()
                             : nullptr) {}

    Rc run() {
        if (const Rc rc = openFileList(console_, line_, list_); rc.failed()) return rc;
        // Beside a list a description names no paths. It stays a condition on what the list names,
        // through question_ and newRequest().
        byDescription_ = !list_ && options_.has(u"DESCRIPTION");
        if (const Rc rc = checkWords(); rc.failed()) return rc;
        // Done before open(), which turns what is left in sources_ into stored paths. With a
        // single operand there is no destination, as that one is the source.
        if (command_.isSingle && sources_.size() > 1) {
            destination_ = changedPath(sources_.back());
            sources_.pop_back();
        }
        if (const Rc rc = open(); rc.failed()) return rc;
        if (command_.bringsObjects && !command_.set) takeStoredNames(*session_);
        const bool deletes = command_.func == RestoreFunc::deleteBackup ||
                             command_.func == RestoreFunc::deleteImage ||
                             command_.func == RestoreFunc::deleteArchive;
        if (deletes && !mayDelete(*session_, command_.repository))
            return refuseDeletion(console_, command_.repository);
        // May set destination_, so it comes before the checks of the destination and before the
        // client is told of it.
        if (command_.set || byDescription_)
            if (const Rc rc = findEverything(); rc.failed()) return rc;
        if (takesEverything_ && command_.bringsObjects && destination_.empty())
            if (const Rc rc = refuseOldPlacesOfOthers(
                    client_, console_, command_.set ? typedPathOf(command_.set->name) : std::string());
                rc.failed())
                return rc;
        if (const Rc rc = checkDestination(); rc.failed()) return rc;
        client_.comesTo(destination_);
        // Collects what goes wrong with single names. makeRequests() returns a failure only if
        // nothing may run. What it notes here goes on to work(), so the other names are still done
        // and the command fails in the end.
        FirstFailure failure;
        if (const Rc rc = makeRequests(failure); rc.failed()) return rc;
        // Needs the finished requests, and may take some of them out again.
        if (command_.set)
            if (const Rc rc = lookThroughSet(); rc.failed()) return rc;
        return work(failure);
    }

private:
    // Runs before a session is opened, so a line that names nothing fails without the server.
    Rc checkWords() {
        if (sources_.empty() && !byDescription_ && !list_ && !command_.set)
            return console_.refuse("Which files? 'zarc help " + std::string(line_.command->words) +
                                   "' tells more.");
        if (options_.has(u"PRESERVEPATH") && !preservePathOf(options_.value(u"PRESERVEPATH")))
            return console_.refuse("-preservepath is subtree, complete, nobase or none.");
        return {};
    }

    // Files of another machine have no old place here. Alone behind a set or a description a name may also be
    // what is to come back: findEverything tells.
    Rc takeDestination() {
        // How many operands have to stay as sources. Without a list, a set or a description it is
        // one, so of "a b" the last may be a destination, while a lone "a" can't be.
        const std::size_t others = list_ || command_.set || byDescription_ ? 0 : 1;
        // A lone name behind a set or a description is left among the sources if it ends with a
        // slash or names no folder. findEverything() looks at it once more.
        const bool mayBeSource = node_.empty() && !list_ && sources_.size() == 1 &&
                                 (sources_.back().ends_with('/') || !namesFolder(sources_.back()));
        if (command_.bringsObjects && !command_.isSingle && sources_.size() > others && !mayBeSource) {
            // Without the day: a last name that was stored at some other time should still be
            // known as stored when takePlace() decides what it is.
            StoredQuestion everything = question_;
            everything.pitDate = {};
            // For takePlace(): what the last operand is at the server, or nothing. A pattern
            // counts as stored only if something fits it, since parsing one succeeds for names
            // that do not exist.
            const auto storedAsLast = [&](const std::string& typed) {
                Source last;
                const std::u16string path =
                    storedPath(*session_, console_, *server_, *table_, typed, everything);
                const bool isThere =
                    find(*session_, *server_, path, everything, last).ok() &&
                    (!isPattern(last.itself) || fitsSomething(*session_, last.itself, everything));
                return isThere ? last.stored : Stored::nothing;
            };
            if (const Rc rc =
                    takePlace(console_, line_, sources_, storedAsLast, destination_, command_.typedSet);
                rc.failed())
                return rc;
        }
        // Where a virtual machine had its /etc, its host has its own.
        const bool isOfGuest = command_.bringsObjects && isNodeOfGuest(client_.whose());
        if ((node_.empty() && !isOfGuest) || !destination_.empty()) return {};
        return console_.refuse(
            "The files are another machine's: name a folder here to put them into, after the others.");
    }

    // All names are looked up before the first request runs over the same session.
    Rc open() {
        // The order matters from here on. The table and the session come before the
        // ServerFileSpaces made of them, and load() before names are parsed against it. Dates are
        // converted before question_ copies one, the destination is taken off before paths_ is
        // built, and findDay() comes last because it reads paths_.
        const Rc opened =
            command_.set ? client_.openBackupSet(*command_.set, session_) : client_.openSession(session_);
        if (opened.failed()) return opened;
        table_ = std::make_shared<ServerCorrTable>(node_);
        if (command_.set) table_->ctSetVolumes(*command_.set);
        server_.emplace(*table_, *session_);
        if (const Rc rc = server_->load(); rc.failed()) return rc;
        askInServersTime();
        // Commands that bring nothing back ask for all versions, as a deletion may mean older
        // ones, too. For a set the table goes with the question.
        question_ = {.repository = command_.repository,
                     .node = node_,
                     .set = command_.set ? table_.get() : nullptr,
                     .pitDate = options_.pitDate.value_or(dsDate()),
                     .description = toUtf16(options_.value(u"DESCRIPTION")),
                     .allVersions = !command_.bringsObjects};
        if (const Rc rc = takeDestination(); rc.failed()) return rc;
        for (const std::string& typed : sources_)
            paths_.push_back(storedPath(*session_, console_, *server_, *table_,
                                        command_.bringsObjects ? typed : pathOfGuest(*table_, typed),
                                        question_));
        findDay();
        return {};
    }

    // The dates were typed as those of this machine.
    void askInServersTime() {
        // Kept as it was typed. findDay() gives it to StoredDays, while options_ holds the
        // converted one from here on.
        typedDay_ = options_.pitDate;
        // The newest versions, deleted or not, and archives belong to no day.
        const bool isOfNoDay = command_.repository == Repository::archive || options_.has(u"LATEST") ||
                               options_.has(u"INACTIVE");
        // The date that bounds the choice at its late end, for which a restore that goes on has a
        // moment of its own.
        std::optional<dsDate>& last = isOfNoDay ? options_.toDate : options_.pitDate;
        std::optional<dsDate> untilBegun;
        if (command_.bringsObjects && !command_.set && restoreToGoOnWith())
            untilBegun = momentAtServer(*session_, last);
        // Without a date neither the lock nor the server's clock is needed.
        if (options_.pitDate || options_.fromDate || options_.toDate) {
            const SessionLock lock(*session_);
            const ServerClock clock(*session_);
            for (std::optional<dsDate>* date : {&options_.pitDate, &options_.fromDate, &options_.toDate})
                if (*date) *date = clock.toTheirs(**date);
        }
        // Put in after the loop, because momentAtServer() answers in the server's time already:
        // converting it again would shift it by the difference of the clocks.
        if (untilBegun) last = untilBegun;
    }

    // False for a list that is too long to be read twice.
    bool findListedPlaces(std::vector<fileSpec_t>& places) {
        // Stops once more than mostReadTwice lines were read. `entry` is null only if the list
        // came to its end before that, and this is the answer. Lines that can't be read or parsed
        // are passed over here; addListed() tells of them later.
        auto entry = list_->next();
        for (; entry && list_->count() <= mostReadTwice; entry = list_->next())
            if (fileSpec_t spec; entry->rc.ok() && parseRestOperand(entry->path, *server_, spec).ok())
                places.push_back(std::move(spec));
        // Needed after either outcome: addRequests() reads the list from its first line.
        list_->rewind();
        return !entry;
    }

    // A day means what there was when the backups of these folders had ended by then. What has not ended once
    // is a part, and people would take it for all.
    void findDay() {
        // A set has no history of runs to ask, and neither archives nor deletions go by a day.
        // days_ stays empty for them.
        if (command_.set || !command_.bringsObjects || command_.repository != Repository::backup) return;
        std::vector<fileSpec_t> places;
        for (const std::u16string& path : paths_)
            if (fileSpec_t spec; parseRestOperand(path, *server_, spec).ok())
                places.push_back(std::move(spec));
        // A list too long to be read twice stands for all file spaces in the table. That may find
        // an earlier moment than its lines need, but none that is too late for one of them.
        if (list_ && typedDay_ && !findListedPlaces(places))
            for (const ServerCorrEntryPtr& fileSpace : table_->ctGetItems())
                places.emplace_back().fsID = fileSpace->fsID;
        days_.emplace(*session_, node_, typedDay_);
        const dsDate typed = days_->typed();
        dsDate moment = typed;
        // One question serves all places, so the earliest moment wins. If 18:00 was typed and two
        // folders answer 18:00 and 14:00, both come back as of 14:00.
        for (const fileSpec_t& place : places) {
            const RunHistory::Day day = days_->of(place);
            moment = std::min(moment, day.moment);
            if (day.isPart && !list_) parts_.push_back(firstRunText(place));
        }
        if (moment == typed) return;
        // The converted date still bounds it, so the moment is not later than what was typed.
        moment = std::min(moment, *options_.pitDate);
        const SessionLock lock(*session_);
        console_.say("A backup had not ended by then. This is what the last whole one had left at " +
                     dateToString(ServerClock(*session_).toOurs(moment)) + ".");
        // Both have to change: question_ looks names up, and options_ goes into the requests
        // through chooseObjects(). With one of them left, what is looked up and what comes back
        // would belong to different moments.
        options_.pitDate = question_.pitDate = moment;
    }

    // All of a set or of what has this description, unless files of it are named. A folder here that
    // is not stored there takes it.
    Rc findEverything() {
        Source only;
        // A lone name that is a folder here can mean two things. If it is stored, it is what comes
        // back, and the remark tells how to say the other. If it is not stored, it is the
        // destination.
        if (command_.bringsObjects && paths_.size() == 1 && destination_.empty() &&
            isFolderHere(sources_.front()) &&
            find(*session_, *server_, withoutEnd(paths_.front()), question_, only).ok()) {
            if (only.stored == Stored::nothing) {
                // The backslash at the end is what tells namesFile() that this is a folder.
                destination_ = withoutEnd(changedPath(sources_.front() + '/')) + u'\\';
                // With no path left, the code below takes everything.
                paths_.clear();
            } else {
                // Cuts off the slashes at the end: "/srv/www//" becomes "/srv/www".
                const std::string folder =
                    sources_.front().substr(0, sources_.front().find_last_not_of('/') + 1);
                console_.remark("Only what lay in " + folder + " comes back. As " + folder +
                                "/. it is where all of the " + (command_.set ? "set" : "archive") + " goes.");
            }
        }
        if (!paths_.empty()) return {};
        takesEverything_ = true;
        if (command_.set) {
            // Names that don't split as UNC names are no places for files. A restore tells of them
            // and leaves them out; other commands pass them by in silence.
            for (const ServerCorrEntryPtr& entry : table_->ctGetSortedItems())
                if (splitUncName(entry->fsName))
                    paths_.push_back(u"{" + entry->fsName + u"}\\");
                else if (command_.bringsObjects)  // of a set that another system has written
                    console_.warn(formatNarrow(
                        "%s stays in the set: only files come back.",
                        psIsSystemStateFsName(entry->fsName) ? u"The system state" : entry->fsName));
        } else if (const Rc rc = findByDescription(*session_, options_, node_, paths_); rc.failed()) {
            return rc;
        }
        // Told here, before requests are made, since a run would bring the bare folders back and
        // look like a success.
        if (byDescription_ && command_.bringsObjects && !paths_.empty() &&
            options_.kinds() != ObjType::directory && !hasArchivedFiles()) {
            console_.failMissing("Only folders are left of the archive \"" + options_.value(u"DESCRIPTION") +
                                 "\", no files. -dirsonly brings them back.");
            return Rc(abortReason::noMatch);
        }
        // Only on the way to the old places. Below a destination the folders above are new, and
        // there the whole tree is kept.
        if (byDescription_ && command_.bringsObjects && destination_.empty() &&
            options_.kinds() != ObjType::directory)
            for (std::u16string& path : paths_) path = withoutFoldersAbove(path);
        if (!paths_.empty() || !byDescription_) return {};
        console_.failMissing("There is no archive \"" + options_.value(u"DESCRIPTION") +
                             "\"; 'zarc query archive' lists them.");
        return Rc(abortReason::noMatch);
    }

    // An archive has the folders above what was named, too. Those that are there have the rights that they
    // got since; the others come all the same. Nothing tells who is one of them but that it holds no file.
    std::u16string withoutFoldersAbove(const std::u16string& all) {
        // Goes down from the top of the file space for as long as a folder holds a single name.
        // With \srv, in it \www, and in that the files \a and \b, it ends at "\srv\www\". If
        // several names are there but no file, it answers with a star: what is in the folder,
        // without the folder itself. A lone file is answered with its own path.
        for (std::u16string folder = all;;) {
            std::map<std::u16string, bool> names;  // of what lies in it, and whether that is a folder
            bool hasFile = false;
            fileSpec_t inside;
            if (parseRestOperand(folder + u'*', *server_, inside).failed()) return all;
            const Selection selection({.named = inside, .contents = Selection::Contents::none});
            // The map counts a name once, however many versions it has. The last argument ends the
            // search as soon as a file and a second name are known, because the answer can't
            // change after that.
            const Rc rc = forEachMeant(
                *session_, inside, selection, question_, ObjState::any,
                [&](const BackupObject& object) {
                    const bool isFolder = objectType::isDirectory(object.attrib.type);
                    names[object.ll] = isFolder;
                    hasFile |= !isFolder;
                },
                [&] { return hasFile && names.size() > 1; });
            // If in doubt, the whole file space is taken: too many folders do less harm than
            // missing files.
            if (rc.failed() || names.empty()) return all;
            if (names.size() > 1) return hasFile ? folder : folder + u'*';
            const auto& [name, isFolder] = *names.begin();
            // Put into the path, such a name would be read as a pattern and could fit others, so
            // the walk ends one folder above it.
            if (clmHasWildcards(name)) return folder;
            // The name begins with a backslash and `folder` ends with one, so one of them is
            // dropped.
            folder += name.substr(1);
            if (!isFolder) return folder;
            folder += u'\\';
        }
    }

    // The destination is the new name of the one file that comes, and no folder.
    bool namesFile() const {
        return !command_.isSingle && !destination_.empty() && !destination_.ends_with(u'\\');
    }
    // The folder that has to be there or be made: for "\srv\new.txt" it is "\srv", for "\srv\new\"
    // it is "\srv\new".
    std::u16string placeFolder() const {
        return namesFile() ? destination_.substr(0, destination_.rfind(u'\\')) : withoutEnd(destination_);
    }

    // A folder that can take nothing is told of once, and not for each file. It may hold some that can be
    // replaced.
    Rc checkDestination() {
        if (destination_.empty() || command_.isSingle) return {};
        const std::u16string folder = placeFolder();
        // Looks for each part of a source path right below the destination, as it is not settled
        // here which part will be the top of what comes. It leans towards yes: a wrong yes leaves
        // the failures to the single files, while a wrong no would refuse a restore that can work.
        const auto mayBeThere = [&](const auto& part) {
            const std::u16string name(part.begin(), part.end());
            return name.find_first_of(u"*?") != name.npos ||
                   (!name.empty() && psFileExists(destination_ + name));
        };
        const auto isPartlyThere = [&](const std::u16string& path) {
            return std::ranges::any_of(std::views::split(path, u'\\'), mayBeThere);
        };
        // What comes from a list or a whole archive, or without its folders, may have any names.
        const bool hasAnyNames = list_ || command_.set || byDescription_ || options_.has(u"PRESERVEPATH");
        if (canKeepFiles(typedPathOf(folder)) || hasAnyNames || std::ranges::any_of(paths_, isPartlyThere))
            return {};
        const DWORD attributes = GetFileAttributesW(folder.c_str());
        // No attributes mean that the folder is not there and could not be made. A directory means
        // that it may not be written to. What remains is something else that bears this name.
        const Rc why = attributes == INVALID_FILE_ATTRIBUTES   ? rc::folderNotMade
                       : attributes & FILE_ATTRIBUTE_DIRECTORY ? rc::accessDenied
                                                               : rc::notDirectory;
        return console_.refuse(why, failureText(why, typedPathOf(folder), Issue::shown));
    }

    // The folders above one that was deleted are no archive any more.
    bool hasArchivedFiles() {
        const SessionLock lock(*session_);
        // Only a plain noMatch counts as "no files". A path that can't be parsed or a query that
        // fails counts as if there were some, so that an error is not told as an archive of mere
        // folders.
        return std::ranges::any_of(paths_, [&](const std::u16string& path) {
            fileSpec_t spec;
            if (parseRestOperand(path, *server_, spec).failed()) return true;
            spec.hl = spec.ll = u"\\*";
            FoundVersion file;
            return hlQryNewestArchive(*session_,
                                      {.spec = spec,
                                       .objType = ObjType::file,
                                       .node = node_,
                                       .description = toUtf16(options_.value(u"DESCRIPTION"))},
                                      file) != Rc(abortReason::noMatch);
        });
    }

    // A failure ends all; what concerns one of them is noted.
    Rc makeRequests(FirstFailure& failure) {
        for (const std::u16string& path : paths_) {
            Source source;
            std::optional<fileSpec_t> target;
            Rc rc = find(*session_, *server_, path, question_, source);
            const bool isLast = &path == &paths_.back();
            // A last name that is neither in the set nor here is probably a destination with a
            // mistake in it. This ends the command before the names ahead of it go to their old
            // places.
            if (command_.bringsObjects && rc.ok() && source.stored == Stored::nothing && isLast &&
                destination_.empty() && command_.set && !psFileExists(path)) {
                refuseUnknownPlace(console_, sources_.back());
                return rc::notFound;
            }
            // A disk of which the set has nothing does not mean all that is in it.
            if (rc.ok() && command_.set && source.spec.fsID == 0) {
                // With several names this one is told of at once and the others go on. For a
                // single one the noted noMatch leads work() to tellWhyNothing(), which tells it:
                // done here as well, it would be told twice.
                if (paths_.size() > 1)
                    tellNotInSet(typedPathOf(withoutEnd(path)));
                else
                    failure.note(Rc(abortReason::noMatch));
                continue;
            }
            // Comes after find(), because the destination is worked out from the parsed source,
            // too.
            if (rc.ok() && !destination_.empty())
                rc = parseDestOperand(destination_, &source.spec, target.emplace());
            // Who types "notes/" means a folder. If a file of that name is stored, a deletion must
            // not take it instead.
            if (rc.ok() && !command_.bringsObjects && !clmHasWildcards(path) && isFileTypedAsFolder(path))
                rc = Rc(abortReason::noMatch);
            if (rc.failed()) {
                console_.fail(rc, source.path);
                failure.note(rc);
                continue;
            }
            if (!command_.bringsObjects && !clmHasWildcards(path) && source.stored != Stored::nothing)
                noteMeantName(withoutEnd(path));
            // Several images would fall onto one place, so a pattern is refused when a destination
            // was given. This ends the command, unlike the failures noted above.
            if (command_.isSingle && target && clmHasWildcards(fmGetFullName(source.spec)))
                return console_.refuse("Only one image goes to " + typedPathOf(destination_) +
                                       ": name it as 'zarc query image' does.");
            requests_.push_back(newRequest(source.spec, target, source.path));
            if (!command_.bringsObjects && path.ends_with(u'\\')) requests_.back()->extras.get<FolderAlone>();
            if (target) leaveOtherDisksOut(*requests_.back(), destination_, console_);
        }
        return {};
    }

    // `take` gets each object of the set with the requests for its file space. The session's lock is held.
    Rc forEachInSet(SetVolumes volumes,
                    const std::function<Rc(restoreSpec& request, const BackupObject& object)>& take) {
        // Each object is offered to all requests for its file space, so `take` may see it more
        // than once. The first failure of `take` ends the reading and is the answer; the regular
        // end of the contents is turned into success.
        if (const Rc rc = cuObjectSetContentsQuery(*session_, {.spec = fileSpec_t()}); rc.failed()) return rc;
        AnswerLoop answers(*session_, answeringVolumes(*session_, volumes));
        TocEntry found;
        Rc rc;
        while ((rc = cuGetObjectSetTocResp(answers, *session_, found)).ok())
            for (const auto& request : requests_) {
                const ServerCorrEntryPtr fileSpace = table_->ctFindCorrItem(request->srcFileSpec.fsID);
                if (!fileSpace || fileSpace->fsName != found.fsName) continue;
                if (const Rc taken = take(*request, found.object); taken.failed()) return taken;
            }
        return rc == rc::finished ? Rc() : rc;
    }

    // What can't be read now is told by the restore, which also asks for further volumes.
    void leaveFoldersAbove() {
        const SessionLock lock(*session_);
        // A copy, so that clearing the further volumes does not touch those that the restore will
        // need.
        SetVolumes volumes = *command_.set;
        volumes.next = {};
        std::map<std::uint32_t, FoldersAbove> all;  // by their file spaces
        // Only files are added. A folder that holds files shows through their paths, and the
        // folders above them are worked out per file space.
        const Rc rc = forEachInSet(volumes, [&](const restoreSpec& request, const BackupObject& object) {
            if (objectType::isDirectory(object.attrib.type)) return Rc();
            fileSpec_t file = request.srcFileSpec;
            file.hl = object.hl;
            file.ll = object.ll;
            all[file.fsID].add(typedPathOf(fmGetFullName(file)));
            return Rc();
        });
        // Nothing was changed in the requests up to here, so they then bring the folders above as
        // well.
        if (rc.failed()) return;
        for (const auto& request : requests_)
            if (const auto above = all.find(request->srcFileSpec.fsID); above != all.end())
                above->second.stay(*request);
    }

    // A set is read as it stands, and not listed before: its contents tell what would fall onto something
    // else, and which folders a pattern leads through.
    Rc lookThroughSet() {
        const auto mayMeet = [](const auto& request) { return request->selection->placesMayMeet(); };
        const auto hasPatterns = [](const auto& request) { return request->selection->hasPatterns(); };
        if (requests_.empty()) return {};
        // This reads the contents one time more, for which a tape would have to be wound back. It
        // matters only when everything goes to its old place.
        if (takesEverything_ && command_.bringsObjects && destination_.empty() &&
            command_.set->media != SetVolumes::Media::tape && options_.kinds() != ObjType::directory)
            leaveFoldersAbove();
        for (const auto& request : requests_)
            if (request->destFileSpec) settleDestination(*request);
        // Two things can fall onto one place only below a destination, and only if there are
        // several requests or the names of the one may meet.
        const bool isPossible = !destination_.empty() && (requests_.size() > 1 || mayMeet(requests_.front()));
        // Without such a danger, without patterns and with places that tell upper from lower case,
        // the contents need not be read here at all.
        if (!isPossible && std::ranges::none_of(requests_, hasPatterns) &&
            !placesIgnoreCase(*requests_.front()))
            return {};

        // Taken only now: leaveFoldersAbove() has a lock of its own and has given it back.
        const SessionLock lock(*session_);
        // For all requests before the first object is read, because the loop below goes through
        // the optional without asking whether it is filled.
        for (const auto& request : requests_) request->extras.get<KnownPlaces>().onTheWay.emplace();
        std::set<const restoreSpec*> fitting;
        RestoreList list;
        const Rc rc =
            forEachInSet(*command_.set, [&](restoreSpec& request, const BackupObject& object) -> Rc {
                if (!request.selection->means(object.hl, object.ll) ||
                    (!objectType::isDirectory(object.attrib.type) &&
                     request.selection->leavesOutFile(object.hl, object.ll)))
                    return {};
                fitting.insert(&request);
                auto& onTheWay = *request.extras.get<KnownPlaces>().onTheWay;
                // Notes the folder and those above it: "\srv\www", then "\srv", then the empty
                // name ends it. It may stop at the first known one, since the folders above that
                // were put in together with it. The name has to begin with a backslash, or rfind()
                // would find none to cut at.
                for (std::u16string folder = object.hl; !folder.empty(); folder.resize(folder.rfind(u'\\')))
                    if (!onTheWay.insert(folder).second) break;
                RestoredName place;
                if (rpBuildOneFile(request, object.hl, object.ll, place).failed()) return {};
                restListEntry entry;
                entry.spec = &request;
                entry.setVersion(object);
                entry.fsID = request.srcFileSpec.fsID;
                entry.fs = request.srcFileSpec.fs;
                entry.hl = object.hl;
                entry.ll = object.ll;
                entry.destHl = place.hl;
                entry.destLl = place.ll;
                return list.rpAdd(entry);
            });
        if (rc.failed()) return rc;
        // A request that no object fitted. Nothing would come of it.
        const auto isMissing = [&](const auto& request) { return !fitting.contains(request.get()); };
        if (!takesEverything_)  // else nobody has named the disk of which the set has nothing
            for (const auto& request : requests_)
                if (isMissing(request)) tellNotInSet(typedPathOf(fmGetFullName(request->srcFileSpec)));
        // Those told of above leave the list only now, as their names were needed for that. The
        // entries in `list` keep plain pointers to requests, and these stay good: an entry is made
        // only after its request was put into `fitting`, and such a request is not erased.
        const auto missing = static_cast<std::uint32_t>(std::erase_if(requests_, isMissing));
        if (!takesEverything_) refused_ += missing;
        if (requests_.empty()) return Rc(abortReason::noMatch);
        // What was put in with its destination is compared once all is known. The loop then goes
        // over the places that are taken already.
        list.order({});
        for (std::size_t i = 0; i < list.count(); ++i) {
            if (list.isIgnored(i) || !list.isPlaceTaken(i)) continue;
            const restListEntry entry = list.entry(i);
            // The restore finds the name among `taken`. It is told of and counted here, and work()
            // adds refused_ to the failures of the run.
            entry.spec->extras.get<KnownPlaces>().taken.insert(std::u16string(entry.hl).append(entry.ll));
            console_.fail(rc::placeTaken, std::u16string(entry.fs).append(entry.hl).append(entry.ll));
            ++refused_;
        }
        return {};
    }

    // Deletions take folders by a pattern only for who says so.
    bool takesFoldersByPattern() const {
        // Without an answer to that question a deletion takes no folder by a pattern. Other
        // commands do.
        return !isDeletion(command_.func) || subfoldersToDelete().value_or(false);
    }

    std::shared_ptr<restoreSpec> newRequest(const fileSpec_t& spec, const std::optional<fileSpec_t>& target,
                                            std::u16string_view path) {
        auto request = std::make_shared<restoreSpec>();
        // Comes first: what follows adds to the prepared request or replaces parts of it.
        request->initSpec(*session_, spec, target, command_.func);
        if (!node_.empty()) request->nodeName = node_;
        request->corrTable = table_;
        // All requests share one set for the archives found, and endDeletedArchives() reads it
        // after the run. It is null unless archives are deleted.
        request->extras.get<WantedArchives>() = {.description = toUtf16(options_.value(u"DESCRIPTION")),
                                                 .found = foundArchives_};
        chooseObjects(options_, *request);
        using Contents = Selection::Contents;
        // Leaving out subfolders is a wish about a named path. Where no path was named, all of it
        // is meant.
        const Contents contents =
            !takesEverything_ && leavesOutSubfolders() ? Contents::files : Contents::all;
        // Behind a pattern a slash means what is in the folders that fit, as in a query: no file beside them.
        if (!command_.bringsObjects && clmHasWildcards(spec.hl) && path.ends_with(u'\\'))
            path.remove_suffix(1);
        // The last argument says what a folder that fits a pattern brings with it: nothing at all
        // for a deletion without the word for it.
        chooseNames(*request, path, options_, contents, takesFoldersByPattern() ? contents : Contents::none);
        const bool isPattern = request->selection->hasPatterns() && !command_.bringsObjects;
        // Such a pattern then touches files and leaves the folders alone, unless folders are just
        // what was asked for.
        if (isPattern && request->selection->contents() != Contents::all)
            request->filesOnly |= !request->dirsOnly;
        // Last, so that the command sees the finished request and has the final word.
        if (command_.choose) command_.choose(*request);
        return request;
    }

    // A newer one may get its name. Of a tape nothing is asked: it would have to be wound back.
    std::string identityOfSet() {
        // Answers the time at which the set was made, in digits, or "-" where that can't be
        // learned. It is not empty in either case, because noteRestore() takes an empty text for
        // "no set".
        SetVolumes volume = *command_.set;
        std::vector<ObjectSet> sets;
        // The question only views the name in `volume`, which therefore has to live as long as it
        // does. A set that the server does not keep is asked for without a name.
        const SetQuery question{.name = isKeptByServer(volume) ? volume.name : std::u16string_view()};
        const SessionLock lock(*session_);
        if (volume.media == SetVolumes::Media::tape ||
            hlQryBackupSet(*session_, question, volume, sets).failed() || sets.empty())
            return "-";
        return std::to_string(dateToTime(sets.front().generationDate));
    }

    // What comes back, and to where. Of a list only the folder that all of it lies in.
    std::vector<SourceAndPlace> placesOfAll() {
        std::vector<SourceAndPlace> all;
        // A whole folder keeps its last name below the destination: "\srv\www" into "\new\" gives
        // "\new\www". With a pattern or -preservepath that name is not put on, and "\new" alone is
        // noted. If the top has no backslash, std::min keeps substr() within its length.
        const auto add = [&](std::u16string_view fileSpace, std::u16string top, bool isWhole) {
            const std::string path = typedPathOf(fileSpace, top, {});
            const std::size_t name = isWhole ? std::min(top.rfind(u'\\'), top.size()) : top.size();
            const std::u16string to = namesFile() ? destination_ : placeFolder() + top.substr(name);
            all.push_back({path, destination_.empty() ? path : typedPathOf(to)});
        };
        for (const auto& request : requests_)
            add(request->srcFileSpec.fs, request->selection->top(),
                !request->selection->hasPatterns() && !options_.has(u"PRESERVEPATH"));
        if (list_) add({}, folderOfList(), false);
        return all;
    }

    std::u16string folderOfList() {
        std::u16string folder;
        // The backslash is put behind both, so that "\srv\www2" does not count as below
        // "\srv\www".
        const auto isBelow = [&](const std::u16string& path) {
            return (path + u'\\').starts_with(folder + u'\\');
        };
        // Begins with the first path and cuts parts off its end until the present line lies below.
        // "C:\srv\www\a" and then "C:\srv\www\b" leave "C:\srv\www". The loop ends early when
        // nothing common is left or the list is too long.
        for (auto entry = list_->next(); entry && list_->count() <= mostReadTwice; entry = list_->next()) {
            if (entry->rc.failed()) continue;
            if (folder.empty()) folder = entry->path;
            while (!folder.empty() && !isBelow(entry->path))
                folder.resize(folder.find(u'\\') == folder.npos ? 0 : folder.rfind(u'\\'));
            if (folder.empty()) break;
        }
        // Worked out before rewind(), as it depends on the count of the lines just read.
        const bool isAll = list_->count() <= mostReadTwice && !folder.empty();
        list_->rewind();
        return isAll ? folder : u"C:";
    }

    // Which restore this is, for who goes on with it after an interruption; null for what is none. A set is
    // read anew then, and has to be the same one.
    Rc noteRestore(bool comesWhole, std::shared_ptr<BegunRestore>& begun) {
        begun = restoreToGoOnWith();
        // Only a set that comes back as files is compared. For the rest the text stays empty, and
        // nothing is asked of the server.
        const std::string set = comesWhole ? identityOfSet() : std::string();
        const std::string before = begun ? readText(begun->text(), {}).front().get("set") : std::string();
        // A begun restore without a noted set has nothing to compare. If the identities differ,
        // going on would mix files of two sets, so it is refused before the run.
        if (!before.empty() && before != set)
            return console_.refuse(
                "There is another set in the place of " + command_.typedSet +
                " since that restore began, and what has come is not of it. The same restore "
                "with -replace=all brings all of the new one.");
        // A new restore is noted with its line, its places and its destination. Images and
        // commands that bring nothing back are not, and `begun` stays null for them, which work()
        // checks before it uses it.
        if (!begun && command_.bringsObjects && command_.func != RestoreFunc::image) {
            TextPart ofSet;
            if (!set.empty()) ofSet.set("set", set);
            begun = std::make_shared<BegunRestore>(
                toGoOn(typedForLater(line_, command_.typedSet) + ofSet.text(), placesOfAll(),
                       destination_.empty() ? "" : typedPathOf(destination_)));
        }
        if (begun) noteBegin(console_, *begun);
        return {};
    }

    // Where objects come back, the kind stays as Run sets it. Of the other commands, what is
    // neither a retention event nor an expiration deletes.
    QzcRestoreController::Run newRun() const {
        QzcRestoreController::Run run;
        run.session = session_;
        if (command_.repository == Repository::archive) run.mode = RestoreMode::retrieve;
        if (!command_.bringsObjects)
            run.kind = command_.func == RestoreFunc::retentionEvent ? RunKind::updateObjects
                       : command_.func == RestoreFunc::expire       ? RunKind::expire
                                                                    : RunKind::deleteObjects;
        return run;
    }

    // Answers the first failure of all.
    Rc work(FirstFailure& failure) {
        // A whole folder comes without being listed before, and can go on after an interruption.
        const bool streamed = command_.bringsObjects && !list_ && requests_.size() == 1 &&
                              nqrServes(*session_, *requests_.front());
        const bool comesWhole = command_.set && command_.func != RestoreFunc::image;
        std::shared_ptr<BegunRestore> begun;
        if (const Rc rc = noteRestore(comesWhole, begun); rc.failed()) return rc;
        for (const auto& request : requests_) {
            // A set is read as it stands, so its requests get the mark just as a streamed folder
            // does.
            request->noQryRestore = streamed || comesWhole;
            if (begun) request->extras.get<std::shared_ptr<BegunRestore>>() = begun;
        }

        const std::string folder = destination_.empty() ? "" : typedPathOf(placeFolder());
        // Both are found out before the run, because afterwards the folder is there in any case
        // and nobody could tell whether the restore has made it.
        const std::string caller = folder.empty() ? "" : callerOwning(folder);
        const bool isNew = !caller.empty() && !psFileExists(placeFolder());
        RunOutput output(console_, client_.store(), destination_.empty() ? "" : typedPathOf(destination_));
        // What lookThroughSet() has refused is not seen by the controller, but it belongs to the
        // failures of this command.
        output.countFailed(refused_);
        const DisksBelow disks(destination_.empty() ? paths_ : std::vector{destination_},
                               !destination_.empty());
        std::optional<PickedObjects> picked;
        if (options_.has(u"PICK")) picked.emplace(console_);
        SizeAhead size(client_, output);
        // Has to happen before the run: addRequests() moves the requests away.
        if (streamed) size.ofFolder(*requests_.front());
        if (comesWhole) size.ofSet(*command_.set, requests_, *table_);
        // The requests are added from inside the run, so those of a list are made while earlier
        // ones are being worked on.
        failure.note(runRequests(output, newRun(), [&](QzcRestoreController& controller) {
            return addRequests(controller, output);
        }));
        dateListedDirectories();
        if (command_.bringsObjects)
            failure.note(disks.check(console_, replacingLine(line_, command_.typedSet)));
        // Gets the failures of the run and of the disks. Those noted further down, such as a
        // folder that was emptied, say nothing about whether this restore came to its end.
        if (begun) endRestore(client_, console_, *begun, failure.result());
        failure.note(checkListed(console_, list_, [this](const std::u16string& path) {
            return isStored(*session_, *server_, pathAtNode(*table_, path, node_), question_);
        }));
        // The destination folder may count as restored. With `made` at 1, a count of 1 therefore
        // still means that nothing came of what was asked for.
        const unsigned made =
            destination_.empty() || namesFile() ? 0 : 1;  // a folder there, for what was in it
        // Only after a success, since a failure explains by itself why nothing came.
        if (failure.result().ok() && output.restored() <= made) failure.note(findEmptied());
        if (command_.bringsObjects && output.restored() <= made && output.lackedKey()) console_.noteUndone();
        const Rc result = failure.result();
        // If the day lies before the first backup, that is the whole answer, and further hints
        // would distract from it.
        if (result == Rc(abortReason::noMatch) && tellWhyNothing() == Reason::isTime) return result;
        tellOfResult(result, output.restored(), made);
        if (!caller.empty() && command_.bringsObjects) tellOfOwner(folder, isNew, caller);
        if (command_.bringsObjects && !destination_.empty()) tellWhatIsLeft(console_, destination_, result);
        return result;
    }

    // Nothing of it is there.
    enum class Reason : bool { isTime, isOther };  // it was asked for a day before the first backup
    // The branches go from the kind of store to the more special reasons, and the first that fits
    // speaks. Only the one about the first backup answers isTime, and it leaves out the hint about
    // rights on the other machine, too.
    Reason tellWhyNothing() {
        if (command_.repository == Repository::archive) {
            if (const std::string why = whyNothing(); !why.empty()) console_.say(why);
            console_.fail(
                "'zarc query archive' tells which archives there are, and -description=NAME means all of "
                "one.");
        } else if (command_.set) {
            if (takesEverything_)
                console_.failMissing("There are no files in " + command_.typedSet + ".");
            else
                tellNotInSet(paths_.size() == 1 ? typedPathOf(paths_.front()) : "What you named");
        } else if (command_.func == RestoreFunc::image || command_.func == RestoreFunc::deleteImage) {
            console_.fail("'zarc query image -inactive' tells which images there are.");
        } else if (tellFirstBackups()) {
            return Reason::isTime;
        } else if (node_.empty()) {
            tellWhyNoBackups();
        }
        if (!node_.empty())
            console_.say("Does " + toUtf8(node_) +
                         " let this machine read it? There: zarc grant FOLDER -node=" +
                         forShell(toUtf8(session_->attr.names.node())));
        return Reason::isOther;
    }

    void tellWhyNoBackups() {
        const Rc missing(abortReason::noMatch);
        // The plain failure is told once for the command. It is marked as told, so that a later
        // one of the same kind does not repeat it.
        if (paths_.size() == 1 && !console_.hasTold(missing)) {
            console_.complain(failureText(missing, typedPathOf(paths_.front()), Issue::logged));
            console_.noteTold(missing);  // what to do is told once the reason is known
        }
        std::string link;
        for (const std::string& typed : sources_)
            if (link.empty()) link = othersLinkText(typed);
        if (!link.empty()) return console_.say(link);
        if (!takesFoldersByPattern() && std::ranges::any_of(paths_, clmHasWildcards))
            return console_.say(
                "A pattern means files here. With -subdir=yes it means folders, too, and all below them.");
        if (tellOfDatabases(Came::nothing)) return;  // an older version among the files would be no help
        if (const std::string why = whyNothing(); !why.empty()) console_.fail(why);
    }

    // What people could take for more than it is. `made`: folders that came for others.
    void tellOfResult(Rc result, std::uint32_t restored, unsigned made) {
        if (result.ok() && tellOfDatabases(Came::rest)) console_.noteLeftOut();
        if (!command_.set && result.ok()) tellOfListedFolder();
        // Some of it has come even if there were failures, and then people should still learn what
        // is missing in it.
        const bool isSome = result.ok() || restored > made;
        if (isSome) tellOfParts();
        if (command_.bringsObjects && command_.repository == Repository::backup) tellOfExcluded();
        if (command_.func == RestoreFunc::deleteArchive) endDeletedArchives();
        // Asks whether parts_ is empty, so it has to come after tellOfParts(), which may still add
        // to it. A place that is told of as a part needs no second note about runs that are open.
        if (isSome && command_.func == RestoreFunc::restore && !command_.set && !options_.pitDate &&
            parts_.empty())
            tellOfOpenRuns();
        if (result.ok()) tellOfDeleted(restored);
    }

    // What came back is older then than people think.
    void tellOfOpenRuns() {
        if (wantedDetail() == Detail::quiet) return;
        std::set<std::uint32_t> told;
        for (const std::vector<std::u16string>* const paths : {&paths_, &listed_})
            for (const std::u16string& path : *paths) {
                fileSpec_t spec;
                // One note per file space is enough. A path without a text does not mark its file
                // space, so the next path in it is still asked.
                if (parseRestOperand(path, *server_, spec).failed() || told.contains(spec.fsID)) continue;
                const std::string text = days_->openRunText(spec, typedPathOf(withoutEnd(path)));
                if (text.empty()) continue;
                console_.say(text);
                told.insert(spec.fsID);
            }
    }

    // Who takes a part for all loses the rest.
    void tellOfParts() {
        if (command_.bringsObjects && command_.repository == Repository::archive) findOpenArchives();
        // Images are looked at only if no other reason was found.
        if (parts_.empty()) findWhatIsInImages();
        for (const std::string& part : parts_) console_.warn(part);
    }

    void findWhatIsInImages() {
        if (!days_ || command_.func != RestoreFunc::restore) return;
        for (const std::u16string& path : paths_) {
            const Source source = sourceAt(path);
            if (source.stored == Stored::file && !isPattern(source.itself)) continue;  // it is whole
            const std::string text = days_->imageText(source.itself);
            if (!text.empty()) parts_.push_back(text);
        }
    }

    // Who has forgotten the line takes nothing for all.
    void tellOfExcluded() {
        BindRules rules;
        rules.statements = statementsOf(*optGetCurrentOptions());
        if (!rules.statements->restoreExcludes) return;
        constexpr std::u16string_view any = u"\\any name";  // in a folder that is left out with all names
        for (const std::u16string& each : paths_) {
            if (sourceAt(each).stored == Stored::file) continue;  // its own failure was told
            std::u16string path = withoutEnd(each);
            const auto isLeftOut = [&](const std::u16string& name) {
                return pbGetIEFilePattern(rules, name, OperationKind::restore, 0).has_value();
            };
            const bool isWhole = isLeftOut(path);
            // Either the path itself is left out, or whatever name would lie in it. The second is
            // tried with a made-up name, and the text is then about the folder.
            if (!isWhole && !isLeftOut(path + std::u16string(any))) continue;
            std::string text =
                excludedText(typedPathOf(isWhole ? path : path + std::u16string(any)), RunKind::restore);
            // Takes the made-up name out again: '/srv/www/any name' becomes '/srv/www/'. It has to
            // agree with `any` above, so a change to one needs the same in the other.
            const std::string end = "/any name'";
            if (const std::size_t at = isWhole ? text.npos : text.find(end); at != text.npos)
                text.replace(at, end.size(), "/'");
            while (text.ends_with('\n')) text.pop_back();
            console_.warn(text);
        }
    }

    void findOpenArchives() {
        const std::u16string description = toUtf16(options_.value(u"DESCRIPTION"));
        // An object of its own, as findDay() makes no days_ for archives.
        StoredDays days(*session_, node_, {});
        std::set<std::u16string> open;
        for (const std::u16string& path : paths_) {
            fileSpec_t spec;
            if (parseRestOperand(withoutEnd(path), *server_, spec).failed()) continue;
            // Several paths may lead to the same open archive. The set keeps its name once, so one
            // text is told of it.
            for (const std::u16string& name : days.openArchives(description, spec))
                if (storedAs(*session_, spec,
                             {.repository = Repository::archive, .node = node_, .description = name}) !=
                    Stored::nothing)  // else that archive was deleted
                    open.insert(name);
        }
        for (const std::u16string& name : open) parts_.push_back(openArchiveText(name));
    }

    // Nobody waits for the rest of an archive that was deleted.
    void endDeletedArchive(std::uint32_t fileSpace, std::u16string_view description) {
        // The answer of the server is dropped on purpose: the objects are deleted already, and a
        // note that stays open does not undo that.
        const std::string name = archiveName(description, {});
        const SessionLock lock(*session_);
        (void)cuFSUpdEnhanced(*session_,
                              {.fsID = fileSpace, .actions = fsUpdate::runEnds, .fsInfo = bytesOf(name)});
    }

    void endDeletedArchives() {
        std::map<std::uint32_t, EmptiedArchives> all;  // by file spaces
        for (const std::vector<std::u16string>* const paths : {&paths_, &listed_})
            for (const std::u16string& path : *paths) {
                fileSpec_t spec;
                // Paths without a file space are passed over, because the deletions below are
                // grouped by its number.
                if (parseRestOperand(withoutEnd(path), *server_, spec).ok() && spec.fsID != 0)
                    all[spec.fsID].noteDeleted(spec);
            }
        for (const auto& [fileSpace, archives] : all) {
            // foundArchives_ may be used without a check, since this runs only for deleteArchive,
            // for which the constructor has made the set.
            std::set<std::u16string> gone;
            (void)archives.deleteAll(*session_, *foundArchives_, gone);  // some empty folders may stay
            for (const std::u16string& description : gone) endDeletedArchive(fileSpace, description);
        }
    }

    void tellNotInSet(const std::string& name) {
        console_.failMissing(name + " is not in the set. 'zarc query backupset " +
                             forShell(command_.typedSet) + "' lists what is.");
    }

    bool tellOfDatabases(Came came) {
        // False at once for archives, sets, deletions and other machines, so callers need not ask
        // that themselves.
        return command_.bringsObjects && command_.repository == Repository::backup && !command_.set &&
               node_.empty() &&
               tellSavedDatabasesIn(paths_, came, session_, console_, line_, question_.pitDate);
    }

    // Who lists a folder may take what is in it for restored. Long lists come from programs.
    void tellOfListedFolder() {
        if (!list_ || list_->count() > mostTyped || options_.kinds() == ObjType::directory) return;
        for (const std::u16string& path : listed_) {
            // If the list also names something in the folder, whoever made it knew that the folder
            // alone brings little, and no hint is given.
            const auto isInside = [&](const std::u16string& other) {
                return other.starts_with(path + u'\\');
            };
            Source source;
            if (std::ranges::any_of(listed_, isInside) ||
                find(*session_, *server_, path, question_, source).failed() ||
                source.stored != Stored::folder || !hasStoredIn(*session_, source.itself, question_))
                continue;
            const std::string folder = typedPathOf(withoutEnd(path));
            console_.say(
                "The list means " + folder + " itself, not what is in it: " + folder +
                (command_.bringsObjects ? "/ there brings all of it back." : "/ there means all of it."));
            if (!command_.bringsObjects) console_.noteLeftOut();
            // One example is enough, so the first such folder ends it.
            return;
        }
    }

    // A lost computer had other users: root gives the files back to numbers that are nobody's here.
    void tellOfOwner(const std::string& folder, bool isNew, const std::string& caller) {
        std::string others;
        // A new folder holds nothing but what came back, so its name covers all. In one that was
        // there before, the single things are named, so that chown does not touch what lay beside
        // them.
        if (isNew && psFileExists(placeFolder())) others = ' ' + forShell(folder);
        for (const std::u16string& path : paths_) {
            const std::u16string source = withoutEnd(path);
            // Put together as the restore does it: "\srv\www" into "\new\" gives "\new\www". Only
            // what is there and is not the caller's goes into the command.
            const std::u16string restored =
                namesFile() ? destination_ : destination_ + source.substr(source.rfind(u'\\') + 1);
            const std::string place = typedPathOf(restored);
            if (!isNew && psFileExists(restored) && callerOwning(place).empty())
                others += ' ' + forShell(place);
        }
        if (!others.empty())
            console_.say("What came back belongs to others. This makes it yours: sudo chown -R " + caller +
                         others);
    }

    // Who asks for a day before the first backup has mistyped it, or learns how far they go back.
    bool tellFirstBackups() {
        bool told = false;
        // Goes through all paths without stopping at the first, since each may have a first backup
        // of its own.
        for (const std::u16string& path : paths_) {
            const std::string first = firstBackupText(*session_, sourceAt(path).itself, question_);
            if (!first.empty()) console_.fail(first);
            told |= !first.empty();
        }
        return told;
    }

    // What a path leads to, with or without a slash at its end.
    Source sourceAt(const std::u16string& path) {
        Source source;
        // A failure becomes a Source with Stored::nothing, so callers have one case less to tell
        // apart.
        return find(*session_, *server_, withoutEnd(path), question_, source).ok() ? source : Source();
    }

    bool isFileTypedAsFolder(const std::u16string& path) {
        return path.ends_with(u'\\') && sourceAt(path).stored == Stored::file;
    }

    // Who wants a folder back that a later backup has seen empty would take nothing for all.
    Rc findEmptied() {
        if (!isOfNow() || paths_.size() != 1) return {};
        std::u16string folder = paths_.front();
        // "\srv\*" and "\srv\" both come down to "\srv" here, as either asks for what is in the
        // folder.
        if (folder.ends_with(u"\\*")) folder.pop_back();
        folder = withoutEnd(folder);
        const Source source = sourceAt(folder);
        // Otherwise a success with nothing in it would stand. This turns it into a failure that
        // says why.
        if (source.stored != Stored::folder || !wasEmptied(*session_, source.itself, question_)) return {};
        return console_.refuseMissing(
            typedPathOf(folder) + (tellOfDatabases(Came::rest) ? " held nothing else" : " was empty") +
            " when it was last backed up. -latest brings back what was deleted there.");
    }

    bool isOfNow() const {
        // True if the question is about the present state, without a day, a range or older
        // versions. The hints about -latest make sense only then.
        return command_.func == RestoreFunc::restore && !command_.set && !options_.pitDate &&
               !options_.fromDate && !options_.toDate && !options_.has(u"LATEST") &&
               !options_.has(u"INACTIVE") && options_.kinds() != ObjType::directory;
    }

    // Who wants back what he has deleted takes the rest of its folder for all.
    void tellOfDeleted(std::uint64_t restored) {
        constexpr std::uint64_t mostCounted = 50'000;  // of more it takes too long
        if (!isOfNow() || wantedDetail() == Detail::quiet || restored > mostCounted) return;
        constexpr std::size_t many = 1000;
        std::size_t deleted = 0;
        for (const std::u16string& path : paths_) {
            if (deleted >= many) break;
            const Source source = sourceAt(path);
            if (source.stored == Stored::folder)
                deleted += countDeleted(*session_, source.itself, question_, many - deleted);
        }
        if (deleted > 0)
            console_.say(
                formatNarrow("%s that had been deleted there before the last backup stayed out. -latest "
                             "brings such files, too.",
                             deleted == 1      ? "1 file"
                             : deleted == many ? toUtf8(utFormatUInt64(many)) + " files or more"
                                               : toUtf8(utFormatUInt64(deleted)) + " files"));
    }

    std::string whyNothing() {
        // The reason is about one name. With several there is none that holds for all of them, and
        // the empty text tells callers so.
        if (paths_.size() != 1) return {};
        const std::u16string& path = paths_.front();
        const Source source = sourceAt(path);
        if (command_.func == RestoreFunc::deleteBackup && source.stored != Stored::nothing)
            return "It has backups, but none that -deltype or the dates mean: 'zarc query backup " +
                   forShell(typedPathOf(path)) + " -inactive' lists all.";
        return whyNothingText(*session_, source.itself, question_,
                              {.path = typedPathOf(path), .isOfNow = isOfNow()});
    }

    Rc addRequests(QzcRestoreController& controller, RunOutput& output) {
        FirstFailure added;
        // The pointers are moved to the controller, so requests_ holds nothing usable after this
        // loop.
        for (std::shared_ptr<restoreSpec>& request : requests_)
            added.note(
                controller.addRequest(std::move(request), command_.set ? LastOfUnit::yes : LastOfUnit::no));
        // The controller may be finished before the list is, for instance after an interrupt. The
        // remaining lines are then not read.
        while (list_ && !controller.isFinished()) {
            const auto entry = list_->next();
            if (!entry) break;
            // A line that fails is noted, and the next ones go on.
            added.note(addListed(controller, output, *entry));
        }
        return added.result();
    }

    // Each part of a long list has dated its directories, and a later one may have written into them.
    void dateListedDirectories() {
        // A list of up to 1000 lines was one part, and its directories need no second dating.
        if (!lastListed_ || list_->count() <= listedTogether) return;
        // A copy of the last request serves for all directories of the list. It gets a RestoreRun
        // of its own, as the parts of the list are done by now.
        restoreSpec all = *lastListed_;
        lastListed_.reset();
        all.fileRun = std::make_shared<RestoreRun>(all.destFileSpec ? fmGetPathName(*all.destFileSpec)
                                                                    : std::u16string());
        listedDirectories_->setDates(all);
    }

    Rc addListed(QzcRestoreController& controller, RunOutput& output, const FileList::Entry& entry) {
        fileSpec_t spec;
        std::optional<fileSpec_t> target;
        Rc rc = entry.rc;
        const std::u16string path = pathAtNode(*table_, entry.path, node_);
        if (rc.ok()) rc = parseRestOperand(path, *server_, spec);
        // Only the first 100 are kept. The hints after the run look at these, and the memory
        // needed stays small however long the list is.
        if (rc.ok() && listed_.size() < mostTyped) listed_.push_back(path);
        if (rc.ok() && !destination_.empty()) rc = parseDestOperand(destination_, &spec, target.emplace());
        spec.fileListEntry = true;
        if (rc.ok()) {
            std::shared_ptr<restoreSpec> request = newRequest(spec, target, path);
            if (command_.bringsObjects) {
                // All requests of the list share this object, so that dateListedDirectories() can
                // go over the directories of every part once more.
                request->extras.get<std::shared_ptr<RestoredDirectories>>() = listedDirectories_;
                lastListed_ = request;
            }
            return controller.addRequest(std::move(request),
                                         list_->count() % listedTogether ? LastOfUnit::no : LastOfUnit::yes);
        }
        // Such a line reaches no request, so it is counted here and told with its text from the
        // list.
        output.countFailed();
        return console_.refuse(rc, entry.text);
    }

    Client& client_;
    Console& console_;
    const CommandLine& line_;
    const StoredCommand& command_;
    CommandOptions options_;
    std::vector<std::string> sources_;  // as they were typed, without the destination
    const std::u16string node_;         // whose files they are; empty: this machine's
    // Empty: all goes to its old place. With a backslash at the end it is a folder, and without
    // one the new name of a file, except for commands that take a single source.
    std::u16string destination_;
    std::shared_ptr<FileList> list_;
    static constexpr std::uint32_t mostReadTwice = 10'000;  // lines of a list
    // Up to this many lines a list is treated as if people had written it, and gets the hint about
    // folders.
    static constexpr std::size_t mostTyped = 100;
    // A long list is worked through in parts, so that nothing keeps all of it.
    static constexpr std::uint32_t listedTogether = 1000;
    const std::shared_ptr<RestoredDirectories> listedDirectories_ = std::make_shared<RestoredDirectories>();
    std::shared_ptr<restoreSpec> lastListed_;
    std::vector<std::u16string> listed_;  // the first ones
    bool byDescription_ = false;
    bool takesEverything_ = false;  // no path was named
    std::uint32_t refused_ = 0;     // before the run
    const std::shared_ptr<std::set<std::u16string>>
        foundArchives_;  // by their descriptions; null: nobody asks

    std::shared_ptr<SessionObject> session_;
    // Shared with the requests, which look file spaces up in it during the run.
    std::shared_ptr<ServerCorrTable> table_;
    // An optional, since it can be made only when open() has the table and the session. Declared
    // behind both, it is gone before they are.
    std::optional<ServerFileSpaces> server_;
    // The conditions for each look-up of a name. findDay() may still move its day after open() has
    // filled it.
    StoredQuestion question_;
    std::vector<std::u16string> paths_;
    std::optional<dsDate> typedDay_;
    // Filled by findDay() for restores of backups from the server, and empty otherwise.
    std::optional<StoredDays> days_;
    std::vector<std::string> parts_;  // what is told of those that had not ended once
    std::vector<std::shared_ptr<restoreSpec>> requests_;
};

}  // namespace

Rc runStored(Client& client, Console& console, const CommandLine& line, const StoredCommand& command) {
    // What killed commands have left is cleared up before this one begins.
    clearUpAfterKilled(console);
    return StoredRun(client, console, line, command).run();
}

Rc restore(Client& client, Console& console, const CommandLine& line) {
    if (line.options.has(u"LOCAL")) return restoreLocal(client, console, line);
    const bool namesNothing = line.operands.empty() && !line.options.has(u"FILELIST");
    // The empty command stands for a plain restore with the defaults of StoredCommand.
    const Rc rc =
        namesNothing ? tellWhatThereIs(client, console, line) : runStored(client, console, line, {});
    // Nothing found under this machine's name may mean that the files lie under another one. Who
    // typed -fromnode knows that already. The hint does not change the answer.
    const bool isMissing = rc == Rc(abortReason::noMatch) && !line.options.has(u"FROMNODE");
    if (namesNothing || isMissing) tellOfOtherMachines(client, console, line);
    return rc;
}

}  // namespace zar
