// Versions that this machine keeps: taken, listed, looked into, brought back. Only who takes one, or wants to
// know how much is protected, needs the server.
#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/private_files.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filedata/codes.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/commands/half_restores.h"
#include "programs/console.h"
#include "programs/killed_commands.h"
#include "programs/local_versions.h"
#include "programs/saved_databases.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "restore/restore_kind.h"
#include "restore/writing/begun_restores.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "snapshot/local_backup.h"
#include "snapshot/request_snapshot.h"
#include "snapshot/volume_revert.h"
#include "system/codes.h"
#include "system/paths/operands.h"
#include "system/volumes/vss_staging.h"
#include "versions/exposing.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"
#include "vss/codes.h"
#include "vss/component_record.h"
#include "vss/managed_capacity.h"
#include "vss/remote_exposure.h"
#include "vss/storage_restore.h"
#include "wire/codes.h"

namespace zar {
namespace {

// Handles the commands that work on versions kept as snapshots on this machine, and turns return
// codes into messages for the console. The handlers read the policy manager's list through
// listVersions, and findVersion picks one entry by its typed number. Names typed for a restore
// pass through pathIn and findInVersion, which look the object up on the snapshot's volume instead
// of the live one. A restore collects its requests first and then runs them together, with no
// server. Exposing and unexposing go by a place or a node name, and what is seen where is read
// from a property of the version.
std::string takenAt(const CDataContainer& version) {
    return dateToString(version.date());
}

// Takes off one backslash at the end so that typed folders compare equal to versionFolder. A root
// keeps its own: "C:\data\" has 8 characters and becomes "C:\data", while "C:\" has 3 and stays,
// since a bare "C:" means the current directory of that drive.
std::u16string withoutSlash(std::u16string path) {
    if (path.size() > 3 && path.ends_with(u'\\')) path.pop_back();
    return path;
}

bool isFolder(const std::u16string& path) {
    const DWORD attributes = GetFileAttributesW(path.c_str());
    // The failure value has all bits set, the directory bit among them, so without the first test
    // a missing path would pass for a folder.
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
}

// Chooses between two explanations when the files of a version aren't found. A deleted snapshot is
// claimed only if the mounts are known, none is missing on the way to the folder, the folder
// exists, and it isn't on another volume than the version's. If one of these fails, the disk is
// said to be absent.
std::string diskIsMissing(const CDataContainer& version) {
    Machine* const machine = current<Machine>();
    const bool isMounted =
        machine && machine->mounts().missingOne(typedPathOf(versionFolder(version))).empty();
    // The order matters little for the result, but the folder is looked at only once the mounts
    // are known to be complete.
    if (isMounted && isFolder(versionFolder(version)) && !isOfOtherVolume(version, versionFolder(version)))
        return formatNarrow("Somebody has deleted the snapshot of version %d: nothing is left of it.",
                            version.number());
    return formatNarrow("The disk that version %d lies on is not mounted; %s was on it.", version.number(),
                        typedPathOf(versionFolder(version)));
}

// Tells what a path is inside the opened version. The drive's two characters are cut off and the
// rest is put behind the snapshot's volume: for "C:\data\a.txt" the attributes are asked of volume
// + "\data\a.txt". Without a volume for the path the answer is Stored::nothing.
Stored storedIn(const VersionFiles& files, const std::u16string& path) {
    const std::u16string volume = files.volumeOf(path);
    // A pattern can't be looked up as one name, so it counts as a file, whether or not something
    // matches it. For restoreLocal this means that a pattern as the last operand is never taken
    // for a folder with versions of its own.
    if (clmHasWildcards(path)) return Stored::file;
    const DWORD attributes =
        volume.empty() ? INVALID_FILE_ATTRIBUTES : GetFileAttributesW((volume + path.substr(2)).c_str());
    return attributes == INVALID_FILE_ATTRIBUTES   ? Stored::nothing
           : attributes & FILE_ATTRIBUTE_DIRECTORY ? Stored::folder
                                                   : Stored::file;
}

// A version has one state of each file, and whole folders.
std::string idleForVersions(const CommandLine& line) {
    // Gives the text of one option that a version can't honour, without its dash, or an empty
    // string if there is none. The options refused by refusedOn come first; subdir=no is looked at
    // only when that finds nothing. restoreLocal refuses the command on any text that isn't empty.
    const std::string idle = line.options.refusedOn(optionBy::version);
    return idle.empty() && leavesOutSubfolders() ? "subdir=no" : idle;
}

// A name that is here or in the version, or on the way to it, is no pattern.
std::u16string pathIn(const std::u16string& folder, const VersionFiles& files, const std::string& typed) {
    // The slash at the end goes first, then each name is tested for whether it really exists. The
    // test counts names that lead to the version's folder, names on the live disk and names in the
    // snapshot, so a file that has since been deleted but has pattern characters in its name is
    // still taken literally.
    return withNamesThatAreThere(withoutSlash(changedPath(typed)), [&](const std::u16string& name) {
        return isWithin(folder, name) || psFileExists(name) || storedIn(files, name) != Stored::nothing;
    });
}

// What a typed name means in a version: an object, all that is in a folder, or a pattern.
Rc findInVersion(const std::u16string& folder, const VersionFiles& files, const std::string& typed,
                 const CommandOptions& options, restoreSpec& request) {
    std::u16string path = pathIn(folder, files, typed);
    const std::u16string volume = files.volumeOf(path);
    // No volume means that the snapshot doesn't cover this path. To the caller that is the same as
    // a name that isn't there.
    if (volume.empty()) return rc::notFound;
    if (!clmHasWildcards(path)) {
        const DWORD attributes = GetFileAttributesW((volume + path.substr(2)).c_str());
        if (attributes == INVALID_FILE_ATTRIBUTES) return rc::notFound;
        // The added backslash makes the operand mean all that is in the folder. A link or mount
        // point carries the reparse attribute as well and gets no backslash, so it is asked for as
        // an object itself and not as the contents of what it leads to.
        const bool isFolder =
            attributes & FILE_ATTRIBUTE_DIRECTORY && !(attributes & FILE_ATTRIBUTE_REPARSE_POINT);
        if (isFolder) path += u'\\';
    }
    // The path in srcFileSpec keeps its ordinary drive name, so the request needs the snapshot's
    // volume beside it to know where the data is to be read from.
    request.extras.get<LocalSource>().volume = volume;
    const Rc rc = parseBackOperand(path, request.srcFileSpec, OperandParsing::lite);
    chooseNames(request, path, options, Selection::Contents::all, Selection::Contents::all);
    return rc;
}

// Whole volumes change places with their snapshot, and what came since is lost.
bool mayRevert(Console& console, const CDataContainer& version) {
    // Asks for consent before a revert, unless -replace=all has given it already. False means that
    // nothing may be touched, and restoreLocal then ends with rc::abortedByUser.
    const Options options = optGetCurrentOptions();
    if (options->replace == Replace::all) return true;
    // The backslash added to the folder keeps neighbours apart: storage in "C:\data2\store"
    // doesn't start with "C:\data\", but "C:\data\store" does. In that case the question also
    // warns that backups go back to their older state.
    const bool hasBackups = options->storage.starts_with(versionFolder(version) + u'\\');
    const std::string what =
        "All that has changed or come since " + takenAt(version) +
        (hasBackups ? ", also among the backups in " + typedPathOf(options->storage) + "," : "");
    // Without an answer, as opposed to an answer of no, the user is told of the option that avoids
    // the question. Consent is any answer that starts with a small y; an empty line counts as no.
    const std::optional<std::string> answer = console.ask(what + " is lost. Go on? (yes, no)");
    if (!answer) console.fail(what + " would be lost. With -replace=all nobody is asked.");
    return answer && answer->starts_with('y');
}

// Whether an object can come back from a version, or has some of what is in it. One that can't be looked into
// may have it.
bool mayHave(const CDataContainer& version, const std::string& typed) {
    // Filters the list for queryLocal, and leans towards yes: only a path outside the version's
    // folder, or one that is proven absent from the snapshot, gives false. The tests by name alone
    // come first, so the snapshot is opened only for a path that lies within the folder.
    const std::u16string folder = versionFolder(version);
    VersionFiles files;
    std::u16string path = pathIn(folder, files, typed);
    if (path.ends_with(u'\\')) path.pop_back();  // of all
    // The typed path holds the whole folder of the version, or is that folder: for "C:\srv" a
    // version of "C:\srv\www" has some of what was asked for.
    if (isWithin(folder, path)) return true;
    if (!isWithin(path, folder)) return false;
    if (files.open(version).failed()) return true;
    // The name is worked out again now that the snapshot is open, because names that exist only in
    // it can change what counts as a pattern.
    path = pathIn(folder, files, typed);
    // A pattern is given no volume on purpose, so the next test answers yes without looking for
    // matches.
    const std::u16string volume = clmHasWildcards(path) ? u"" : files.volumeOf(path);
    if (volume.empty() || GetFileAttributesW((volume + path.substr(2)).c_str()) != INVALID_FILE_ATTRIBUTES)
        return true;
    // This is reached only when the lookup has just failed, so the error is that of
    // GetFileAttributesW. Two codes prove absence; another, such as access denied, leaves the
    // object possible and the version in the list.
    const DWORD error = GetLastError();
    return error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND;
}

// Words a failed exposure and hands the code back unchanged, so that callers can return the call
// itself. The two codes about the directory get a sentence of their own, the others go to the
// console's general text for the code.
Rc tellNotExposed(Console& console, Rc rc, const std::u16string& place) {
    if (rc == rc::alreadyExists)
        console.fail(typedPathOf(place) + " is not empty. Name a new directory.");
    else if (rc == rc::directoryNotMade)
        console.fail("No directory can be made at " + typedPathOf(place) + ".");
    else
        console.fail(rc, place);
    return rc;
}

// A writer's component may lie in several folders.
std::string componentOf(const CDataContainer& version) {
    // Gives the title of the writer's component that a version belongs to, or an empty string for
    // a plain folder. Both a component group and an object name that can be parsed are needed.
    // Other methods use the empty string as the test: deleteLocal refuses versions that have a
    // title, and tellWhatHoldsRoom leaves them out.
    vssCompInfo component;
    const bool isComponent =
        !version.getProperty(LmProperty::LM_COMPONENT_GROUP).empty() &&
        vssParseFSName(version.getProperty(LmProperty::LM_BACKUP_OBJNAME), component).ok();
    return isComponent ? titleOf(component.writerName, component.componentName) : std::string();
}

std::string titleOfVersion(const CDataContainer& version) {
    const std::string component = componentOf(version);
    return component.empty() ? typedPathOf(versionFolder(version)) : component;
}

// On failure the list's directory is asked for separately, just to name it in the message. The
// code returned is that of the query, not of this second call.
Rc listVersions(Console& console, std::vector<CDataContainer>& versions) {
    CLocalPolicyManager manager;
    std::u16string place;
    const Rc rc = manager.lpmQuery(versions);
    if (rc.failed() && manager.directory(place).ok())
        console.fail(formatNarrow("The list of versions in %s can't be read. Is that disk mounted?",
                                  typedPathOf(place)));
    return rc;
}

// Despite its name this gives text for the end of a table row, with its own two spaces in front,
// and an empty string when no copy is being made.
std::string isCopied(const CDataContainer& version) {
    return version.has(LmProperty::LM_COPY_STATE, copyStillMade) ? "  (still being copied)" : "";
}

// "  (seen at /mnt/then)"
std::string seenAt(const CDataContainer& version) {
    // One property serves two kinds of exposure. With the prefix forRemoteServer the rest is the
    // name of the other machine; otherwise the value is a path on this one. Empty means that the
    // version isn't exposed, which exposeLocal also relies on.
    const std::u16string& shown = version.getProperty(LmProperty::LM_EXPOSED_NAME);
    if (shown.empty()) return {};
    return shown.starts_with(forRemoteServer)
               ? formatNarrow("  (%s shows it)", shown.substr(forRemoteServer.size()))
               : formatNarrow("  (seen at %s)", typedPathOf(shown));
}

// Looks at the parent of a place. The last backslash is kept, so "C:\then" is tested as "C:\" and
// not as "C:". A place without a backslash makes rfind give npos, and npos + 1 is 0, so the empty
// path is tested and fails.
bool hasFolder(const std::u16string& place) {
    return isFolder(place.substr(0, place.rfind(u'\\') + 1));
}

}  // namespace

Rc findVersion(Console& console, const std::string& typed, CDataContainer& version) {
    std::vector<CDataContainer> versions;
    if (const Rc rc = listVersions(console, versions); rc.failed()) return rc;
    int number = 0;
    const bool good = readNumber(typed, number);
    const auto found = std::ranges::find(versions, number, &CDataContainer::number);
    // The search runs even for text that is no number, so the result of readNumber has to be
    // tested before what was found is used.
    if (!good || found == versions.end())
        return console.refuseMissing("There is no local version \"" + typed +
                                     "\". 'zarc query local' lists those that there are.");
    version = *found;
    return {};
}

Rc openKeptVolume(Console& console, const CommandLine& line, VolumeOfVersion& kept) {
    CDataContainer found;
    if (const Rc rc = findVersion(console, line.options.value(u"LOCAL"), found); rc.failed()) return rc;
    // The opened version is shared with the result: as long as the caller holds kept, the
    // VersionFiles object behind its volume lives on.
    const auto version = std::make_shared<VersionFiles>();
    if (const Rc rc = version->open(found); rc.failed()) return rc;
    if (line.operands.size() == 1) kept = {version->deviceOf(changedPath(line.operands.front())), version};
    if (!kept.volume.empty()) return {};
    return console.refuse(rc::notFound,
                          formatNarrow("Version %d has no snapshot of the whole of %s, as LVM takes them.",
                                       found.number(), line.operands.front()));
}

// Fixes only the kind of command and the destination. It brings no choose function of its own,
// which is why runBackupThatStays has to allow for an empty one.
Rc backUpLocally(Client& client, Console& console, const CommandLine& line) {
    return runBackupThatStays(
        client, console, line,
        {.type = RequestType::selective, .kind = RunKind::selective, .statistics = false}, BackupDest::local);
}

Rc runBackupThatStays(Client& client, Console& console, const CommandLine& line, BackupCommand command,
                      BackupDest destination) {
    // What is known of the versions lies there.
    if (const std::u16string staging = optGetCurrentOptions()->vssAltStagingDir;
        !staging.empty() && !isVssStagingAway(staging) && psCreatePrivateDir(staging).failed())
        return console.refuse(rc::noStagingDirectory, staging);
    // What this first reading gives isn't used. It is here so that an unreadable list stops the
    // command before a backup is made, and not after it.
    std::vector<CDataContainer> versions;
    if (const Rc rc = listVersions(console, versions); rc.failed()) return rc;
    // Shared, because the function below stores its own pointer in the request while this method
    // reads the set identifiers after the run.
    const auto made = std::make_shared<std::vector<std::u16string>>();
    // Wraps the command's own function instead of replacing it: the earlier one is moved in and
    // called first, then destination and list are set, so these two have the last word on the
    // request.
    command.choose = [choose = std::move(command.choose), destination, made](baSpec& request) {
        if (choose) choose(request);
        SnapshotRequest& own = request.extras.get<SnapshotRequest>();
        own.destination = destination;
        own.madeVersionsOf = made;
    };
    const Rc result = runBackup(client, console, line, command);
    if (result == rc::providerMissing) console.say(std::string(whereVersionsStay));
    // If both the run and this reading fail, the code of the run is returned, as it tells more
    // about why.
    if (const Rc rc = listVersions(console, versions); rc.failed()) return result.failed() ? result : rc;
    // Versions are recognised by their snapshot set. One backup of two folders can share a set,
    // and then both versions are named. This also happens after a run that ended with a failure,
    // if it kept something.
    for (const CDataContainer& version : versions)
        if (std::ranges::count(*made, version.getProperty(LmProperty::LM_SNAPSHOTSET_ID)) > 0)
            console.inform(formatNarrow("%s is kept here as version %d, of %s.",
                                        typedPathOf(versionFolder(version)), version.number(),
                                        takenAt(version)));
    return result;
}

Rc queryLocal(Client& client, Console& console, const CommandLine& line) {
    // Of some the snapshots may be gone. The server needn't be there: it hears of them later.
    if (const std::shared_ptr<SessionObject> session = client.newSession())
        (void)PrepareForSnapshotQuery(*session, false);
    std::vector<CDataContainer> versions;
    if (const Rc rc = listVersions(console, versions); rc.failed()) return rc;
    // Having no versions at all is a good answer when nothing was asked for by name. An operand
    // that no version fits ends below as missing instead, with a different code.
    if (versions.empty() && line.operands.empty()) {
        console.say("This machine keeps no versions. 'zarc backup local FOLDER' makes one.");
        return {};
    }
    // A version taken exactly at the point in time stays, since only later ones are dropped. The
    // comparison by date comes first and spares mayHave from opening snapshots that are out
    // anyway.
    std::erase_if(versions, [&](const CDataContainer& version) {
        return (line.options.pitDate && version.date() > *line.options.pitDate) ||
               (!line.operands.empty() && !mayHave(version, line.operands.front()));
    });
    if (versions.empty())
        return console.refuseMissing("There is no such version. 'zarc query local' lists all.");
    console.say(formatNarrow("%7s  %-19s  %s", "Version", "Taken", "Folder"));
    for (const CDataContainer& version : versions) {
        const std::string component = componentOf(version);
        console.say(formatNarrow(
            "%7d  %-19s  %s%s%s%s", version.number(), takenAt(version), typedPathOf(versionFolder(version)),
            component.empty() ? "" : "  of " + component, isCopied(version), seenAt(version)));
    }
    return {};
}

// Folders that one command has kept share a snapshot.
static void tellWhatHoldsRoom(Console& console, const std::vector<CDataContainer>& gone,
                              const std::vector<CDataContainer>& before) {
    // The list dates from before the deletion and still has the deleted versions, so they are
    // sorted out by identifier. If 4 and 5 share a set and 4 was deleted, others becomes " 5" and
    // the advice ends in "zarc delete local 5".
    std::string others;
    for (const CDataContainer& version : before) {
        const std::u16string& set = version.getProperty(LmProperty::LM_SNAPSHOTSET_ID);
        const auto isIt = [&](const CDataContainer& one) { return one.getDcId() == version.getDcId(); };
        const auto sharesIt = [&](const CDataContainer& one) {
            return one.getProperty(LmProperty::LM_SNAPSHOTSET_ID) == set;
        };
        // Versions without a set would all seem to share one, as their empty values are equal.
        // Components are left out because the advised command would refuse them.
        if (!set.empty() && componentOf(version).empty() && std::ranges::none_of(gone, isIt) &&
            std::ranges::any_of(gone, sharesIt))
            others += formatNarrow(" %d", version.number());
    }
    if (!others.empty())
        console.say("Its room is free once what the same snapshot holds is deleted, too: zarc delete local" +
                    others);
}

Rc deleteLocal(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse("Which version, or those of which folder? 'zarc query local' lists all.");
    std::vector<CDataContainer> versions, meant;
    if (const Rc rc = listVersions(console, versions); rc.failed()) return rc;
    // Every operand is resolved before the question is asked, so one that fits nothing, or that
    // means a component, ends the command with nothing deleted.
    for (const std::string& typed : line.operands) {
        int number = 0;
        const bool isNumber = readNumber(typed, number);
        // Text that reads as a number is a version number and not a folder. A folder stands for
        // all its versions, but only by its exact path: "C:\srv" doesn't reach versions of
        // "C:\srv\www".
        const std::u16string folder = isNumber ? u"" : withoutSlash(withoutPatterns(changedPath(typed)));
        // If the list hasn't grown after the search, this operand matched nothing, even if earlier
        // ones did.
        const std::size_t before = meant.size();
        for (const CDataContainer& version : versions) {
            if (isNumber ? version.number() != number : versionFolder(version) != folder) continue;
            // The rest of that backup would be worth nothing.
            if (const std::string component = componentOf(version); !component.empty())
                return console.refuse(
                    formatNarrow("Version %d is a backup of %s: 'zarc delete writerbackup' removes it.",
                                 version.number(), component));
            meant.push_back(version);
        }
        if (meant.size() == before)
            return console.refuseMissing("There is no local version \"" + typed +
                                         "\". 'zarc query local' lists those that there are.");
    }
    std::vector<std::u16string> ids;
    for (const CDataContainer& version : meant) {
        ids.push_back(version.getDcId());
        if (line.options.has(u"NOPROMPT")) continue;
        console.say(formatNarrow("Version %d: %s as it was at %s", version.number(),
                                 typedPathOf(versionFolder(version)), takenAt(version)));
    }
    // Tested before the question, so that a script gets a refusal that names -noprompt instead of
    // waiting for an answer.
    if (!line.options.has(u"NOPROMPT") && !inputIsTerminal())
        return console.refuse(
            rc::abortedByUser,
            "Nothing was deleted: nobody is here to say yes. -noprompt deletes without asking.");
    if (!line.options.has(u"NOPROMPT") && !console.agrees("Delete that for good?"))
        return console.refuse(rc::abortedByUser, "Nothing was deleted.");
    // The session is opened only after consent. lpmDelete needs it, so without one nothing is
    // deleted.
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const Rc rc = CLocalPolicyManager().lpmDelete(*session, ids);
    if (rc.failed()) return rc;
    console.say(ids.size() == 1 ? "It is deleted." : "They are deleted.");
    tellWhatHoldsRoom(console, meant, versions);
    return {};
}

Rc queryCapacity(Client& client, Console& console, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    VssCapacity capacity;
    if (const Rc rc = vssGetCapacityInfo(*session, protectedVolumes, {}, capacity); rc.failed()) return rc;
    // The figures are in megabytes; shifting by 20 bits makes bytes of them, so 3 becomes 3145728.
    const auto size = [](std::uint64_t megabytes) { return utFormatByteCount(megabytes << 20); };
    const LocalCapacity& local = capacity.local;
    console.say(formatNarrow("%-15s  %7s  %8s  %10s", "", "Volumes", "Versions", "Size"));
    console.say(formatNarrow("%-15s  %7llu  %8llu  %10s", "Data kept here", local.volumes, local.versions,
                             size(local.frontEnd)));
    console.say(formatNarrow("%-15s  %7llu  %8s  %10s", "Server knows of", capacity.serverVolumes, "",
                             size(capacity.serverCapacity)));
    return {};
}

// The newest one of a folder that was kept by itself; 0 for none.
static int versionOf(Console& console, const std::string& typed) {
    // An unreadable list also gives 0. Only the folder itself counts, not a version of a folder
    // above it, and the highest number is taken as the newest.
    std::vector<CDataContainer> versions;
    if (listVersions(console, versions).failed()) return 0;
    int newest = 0;
    for (const CDataContainer& version : versions)
        if (versionFolder(version) == withoutSlash(changedPath(typed)))
            newest = std::max(newest, version.number());
    return newest;
}

Rc restoreLocal(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::string> sources = line.operands;
    if (sources.empty()) return console.refuse("Which files? For example: zarc restore /srv/file -local=2");
    if (const std::string idle = idleForVersions(line); !idle.empty())
        return console.refuse("-" + idle +
                              " does nothing with -local: a version has one state of each file, and "
                              "whole folders.");
    clearUpAfterKilled(console);
    CDataContainer version;
    if (const Rc rc = findVersion(console, line.options.value(u"LOCAL"), version); rc.failed()) return rc;
    std::shared_ptr<BegunRestore> begun = restoreToGoOnWith();
    // A number can pass to a later version while a restore waits to be continued. Going on under
    // the same number would then mix the states of two versions, so the recorded text is compared
    // first.
    if (begun && !isOfVersion(begun->text(), version))
        return console.refuseMissing(
            formatNarrow("That version is gone: version %d is a later one now. "
                         "'zarc cancel restore' gives the restore up.",
                         version.number()));
    VersionFiles files;
    if (const Rc rc = files.open(version); rc.failed()) {
        if (rc == rc::notFound)
            console.failMissing(diskIsMissing(version));
        else if (rc != rc::snapshotGone)
            console.fail(formatNarrow("The snapshot of version %d can't be read.", version.number()));
        return rc;
    }
    std::u16string destination;
    const std::u16string folder = versionFolder(version);
    const auto storedAsLast = [&](const std::string& typed) {
        return storedIn(files, pathIn(folder, files, typed));
    };
    if (sources.size() > 1) {
        const std::string& last = sources.back();
        // The last of several operands may be meant as the place for the others. If it has no
        // slash at the end and isn't in this version, but has versions itself, it was probably
        // meant as a source, and restoring into it could overwrite it. In that case the command
        // stops and shows both ways to say it.
        const int own =
            namesFolder(last) || storedAsLast(last) != Stored::nothing ? 0 : versionOf(console, last);
        if (own != 0)
            return console.refuse(
                formatNarrow("%s has versions of its own: 'zarc restore %s -local=%d'. As the "
                             "place for the others it ends in a /. Nothing was restored.",
                             last, forShell(last), own));
        if (const Rc rc = takePlace(console, line, sources, storedAsLast, destination); rc.failed())
            return rc;
    }
    // Stays null unless an instant restore was asked for, and null is what later parts test. All
    // requests share the one object, as the volumes are to change places for the command as a
    // whole.
    std::shared_ptr<VolumeRevert> revert;
    if (line.options.has(u"INSTANTRESTORE")) {
        if (const Rc rc = askBeforeReplacing(); rc.failed()) return rc;
        if (!mayRevert(console, version)) return rc::abortedByUser;
        revert = std::make_shared<VolumeRevert>(toUtf8(version.getProperty(LmProperty::LM_SNAPSHOTSET_ID)),
                                                storageRevertOf(version));
    }
    // A restore that goes on keeps its old record. A new one is made only after the questions
    // above, so a user who declines doesn't leave one.
    if (!begun) begun = std::make_shared<BegunRestore>(toGoOn(line, version, sources, destination));
    const std::shared_ptr<SessionObject> session = client.newSession();
    if (!session) return rc::noMemory;
    RunOutput output(console,
                     formatNarrow("version %d on this machine, of %s", version.number(), takenAt(version)),
                     destination.empty() ? "" : typedPathOf(destination));
    // The loop goes through all sources even after a failure, so that each bad name is told at
    // once. Nothing runs unless all are good, which is what "Nothing was restored" promises.
    FirstFailure failure;
    std::vector<std::shared_ptr<restoreSpec>> requests;
    for (const std::string& typed : sources) {
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(*session, {}, {}, RestoreFunc::restore);
        chooseObjects(line.options, *request);
        Rc rc = findInVersion(folder, files, typed, line.options, *request);
        if (rc.ok() && !destination.empty())
            rc = parseDestOperand(destination, &request->srcFileSpec, request->destFileSpec.emplace());
        failure.note(rc);
        if (rc == rc::notFound) {
            console.failMissing(formatNarrow("%s is not in version %d, which is of %s. Nothing was restored.",
                                             typed, version.number(), typedPathOf(versionFolder(version))));
        } else if (rc.failed()) {
            console.fail(rc, changedPath(typed));
        } else {
            request->extras.get<LocalSource>().revert = revert;
            request->extras.get<std::shared_ptr<BegunRestore>>() = begun;
            requests.push_back(std::move(request));
        }
    }
    if (failure.result().failed()) return failure.result();
    // The places that will be written to: the one destination, or, if there is none, the original
    // place of each source.
    std::vector<std::u16string> places{destination};
    if (destination.empty()) {
        places.clear();
        for (const std::string& typed : sources) places.push_back(changedPath(typed));
    }
    const DisksBelow disks(places, !destination.empty());
    FirstFailure ended;
    ended.note(runRequests(output, {.session = session, .noServer = true}, [&](auto& controller) {
        // The requests are moved out, so their pointers are empty afterwards and this function can
        // serve one run only. It adds them all and reports the first failure.
        FirstFailure added;
        for (std::shared_ptr<restoreSpec>& request : requests)
            added.note(controller.addRequest(std::move(request), LastOfUnit::no));
        return added.result();
    }));
    if (!revert) ended.note(disks.check(console, replacingLine(line)));
    const Rc result = ended.result();
    constexpr Rc told[] = {rc::volumeLocked, rc::notUsable, rc::copyProviderFailed};
    // With a revert, these three codes are explained here in general words; other results don't
    // get that extra message.
    if (revert && std::ranges::find(told, result) != std::end(told)) console.noteFailure(result, {});
    if (result == Rc(abortReason::noMatch))
        console.failMissing("'zarc query local' with the same name tells which versions have it.");
    endRestore(client, console, *begun, result);
    return result;
}

Rc exposeLocal(Client&, Console& console, const CommandLine& line) {
    if (line.operands.size() != 2)
        return console.refuse("Which version, and where? For example: zarc expose local 2 /mnt/then");
    CDataContainer version;
    if (const Rc rc = findVersion(console, line.operands[0], version); rc.failed()) return rc;
    const std::u16string place = withoutSlash(changedPath(line.operands[1]));
    // With a node the place isn't where the version is seen, but the folder for the files by which
    // the other machine finds it. A version already exposed is the likelier cause of failure, so
    // the property decides which message is given.
    if (const std::u16string node = toUtf16(line.options.value(u"NODENAME")); !node.empty()) {
        const Rc rc = exposeSnapshotForRemoteServer(version, node, place);
        if (rc.failed()) {
            const bool isSeen = !version.getProperty(LmProperty::LM_EXPOSED_NAME).empty();
            return console.refuse(
                rc,
                isSeen
                    ? formatNarrow("Version %d can't be shown to another machine while it is seen somewhere.",
                                   version.number())
                    : formatNarrow("The files by which %s would find version %d can't be written in %s.",
                                   node, version.number(), typedPathOf(place)));
        }
        console.say(formatNarrow("%s can show it now, by the files in %s. 'zarc unexpose %s' ends that.",
                                 node, typedPathOf(place), forShell("-node=" + toUtf8(node))));
        return rc;
    }
    std::u16string missing;
    const Rc rc = exposeSnapshot(version, place, missing);
    if (rc == rc::busy)
        return console.refuse(rc, formatNarrow("Version %d can be seen in one place only%s.",
                                               version.number(), seenAt(version).substr(1)));
    // The order of these tests picks the most exact message. A lost part is named first;
    // rc::notFound can mean a missing parent folder, and only when that exists is the version's
    // disk blamed.
    if (!missing.empty())
        console.fail(formatNarrow(
            "Version %d can't be seen: its part of %s is lost, or on a disk that is not mounted.",
            version.number(), typedPathOf(missing)));
    else if (rc == rc::notFound && !hasFolder(place))
        console.fail("There is no folder for " + typedPathOf(place) + ".");
    else if (rc == rc::notFound)
        console.failMissing(diskIsMissing(version));
    else if (rc.failed())
        return tellNotExposed(console, rc, place);
    if (rc.failed()) return rc;
    console.say(formatNarrow("%s as it was at %s is seen at %s. 'zarc unexpose %s' ends that.",
                             titleOfVersion(version), takenAt(version), typedPathOf(place),
                             forShell(typedPathOf(place))));
    return {};
}

Rc exposeForeign(Client&, Console& console, const CommandLine& line) {
    if (line.operands.size() != 2)
        return console.refuse(
            "Which file, and where? For example: zarc expose /net/share/BERTA_KRV_Backup /mnt/then");
    const std::u16string document = enginePath(line.operands[0]),
                         place = withoutSlash(changedPath(line.operands[1]));
    // The three codes that tell of the document's version are handled first. A failure with any
    // other code is put down to the parent folder if that doesn't exist, and only then passed to
    // tellNotExposed.
    const Rc rc = exposeTransportableSnapshot(document, place);
    if (rc == rc::snapshotGone)
        console.fail("The disk with the version of " + typedPathOf(document) + " is not mounted here.");
    else if (rc == rc::busy)
        console.fail("The version of " + typedPathOf(document) +
                     " is seen here already. 'zarc unexpose' ends that.");
    else if (rc == rc::snapshotNotExposed)
        console.fail(typedPathOf(document) +
                     " and its list of snapshots do not tell of a version. 'zarc expose " +
                     "local' with -node writes both.");
    else if (rc.failed() && !hasFolder(place))
        console.fail("There is no folder for " + typedPathOf(place) + ".");
    else if (rc.failed())
        return tellNotExposed(console, rc, rc == rc::alreadyExists ? place : document);
    else
        console.say(formatNarrow("It is seen at %s. 'zarc unexpose %s' ends that.", typedPathOf(place),
                                 forShell(typedPathOf(place))));
    return rc;
}

Rc unexpose(Client& client, Console& console, const CommandLine& line) {
    const std::string node = line.options.value(u"NODENAME");
    if (line.options.has(u"VMMOUNTAGE") && line.operands.empty() && node.empty())
        return unexposeOldMachines(client, console, line.options.value(u"VMMOUNTAGE"));
    // Place and node together can only mean a machine's backup. An empty optional says that there
    // is none, and no other kind is tried.
    if (line.operands.size() == 1 && !node.empty()) {
        if (const std::optional<Rc> ended = unexposeMachine(client, console, line.operands[0], node))
            return *ended;
        return console.refuseMissing("No machine's backup is seen on " + node + " at " + line.operands[0] +
                                     ".");
    }
    // Here a node has to stand alone and a place has to come without a node, so the count must be
    // 0 with a node and 1 without.
    if (line.operands.size() != (node.empty() ? 1 : 0))
        return console.refuse("What is no more to be seen? For example: zarc unexpose /mnt/then");
    if (!node.empty()) {
        const Rc rc = unexposeSnapshotForRemoteServer(toUtf16(node));
        if (rc.failed()) console.failMissing("No version is shown to " + node + ".");
        return rc;
    }
    // A place can belong to three kinds of exposure, tried in turn: a machine, a local version, a
    // transportable one. Only rc::notFound leads from the second to the third; another failure is
    // reported as it is, because the place was then recognised.
    if (const std::optional<Rc> ended = unexposeMachine(client, console, line.operands[0], {})) return *ended;
    const std::u16string place = withoutSlash(changedPath(line.operands[0]));
    Rc rc = unexposeSnapshot(place);
    if (rc == rc::notFound) rc = unexposeTransportableSnapshot(place);
    if (rc == rc::notFound)
        console.failMissing("No version is seen at " + typedPathOf(place) + ".");
    else if (rc.failed())
        console.fail(rc, place);
    return rc;
}

}  // namespace zar
