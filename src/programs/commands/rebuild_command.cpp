// An empty disk becomes one of this machine's again: "restore systemstate asr DEVICE FOLDER/ -asrmode=yes".
#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>
#include <system_error>
#include <vector>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/known_stores.h"
#include "programs/lost_disks.h"
#include "programs/rebuilt_place.h"
#include "programs/short_answers.h"
#include "programs/state_run.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "settings/option_ids.h"
#include "vss/requestor.h"
#include "vss/restore_places.h"

namespace zar {
namespace {

// One that was typed: an options file must not empty a disk.
bool isTyped(const CommandLine& line, OptionId id, std::u16string_view value) {
    // Goes through the settings of the command line, not through the merged options. Names are
    // compared by the option they lead to, so another spelling that the table knows counts as
    // well, and the value is compared without regard to case.
    return std::ranges::any_of(line.settings, [&](const CommandLine::Setting& setting) {
        const OptionRow* const name = optGetOptionName(toUtf16(setting.name));
        return name && name->id == id && StriCmp(toUtf16(setting.value), value) == 0;
    });
}

// The same backups, and the same day. The script of a rescue system names them itself.
std::string sameBackups(const CommandLine& line) {
    // The list names what is not to be repeated, since the callers write some of these themselves.
    // For zarc the storage has to be repeated, so asrMode fills its place a second time, which
    // changes nothing.
    const OptionId storage = typedProgram() == "zarc" ? OptionId::asrMode : OptionId::storage;
    std::string options =
        optionsAgain(line, {OptionId::asrMode, OptionId::replace, OptionId::subdir, storage});
    if (line.options.has(u"PITDATE")) options += " " + forShell("-pitdate=" + line.options.value(u"PITDATE"));
    if (line.options.has(u"PITTIME")) options += " " + forShell("-pittime=" + line.options.value(u"PITTIME"));
    return options;
}

// Either from the backups, or out of a backup set.
std::string restoreOf(const CommandLine& line) {
    // An empty name means the backups: the result is "zarc restore " or, for a set, "zarc restore
    // backupset NAME ", each with the space that the next word needs.
    const std::string set = line.options.value(u"BACKUPSETNAME");
    return typedProgram() + " restore " + (set.empty() ? "" : "backupset " + forShell(set) + " ");
}

// What brings the files.
std::string nextCommand(const CommandLine& line, const std::string& place) {
    // Another machine's files are named with its name in front: for "ALPHA" the source is
    // "ALPHA:/", for this one it is "/".
    const std::string root = line.machine.empty() ? "/" : toUtf8(line.machine) + ":/";
    return restoreOf(line) + forShell(root) + " " + forShell(place) + " -subdir=yes -replace=all" +
           sameBackups(line);
}

// The same for the new disks alone: on the others lies what is newer than the backups.
std::string commandsForNew(const std::vector<LostDisk>& disks, const CommandLine& line, std::string place) {
    while (place.ends_with('/')) place.pop_back();
    // The place has lost its slashes at the end by now, as each folder brings its own in front. A
    // place of "/" has become empty, which gives the right paths, too.
    const std::string machine = line.machine.empty() ? "" : toUtf8(line.machine) + ":";
    std::string commands;
    for (const LostDisk& disk : disks)
        for (const std::string& folder : disk.places) {
            // Skips the disks that are not rebuilt in this run and the entries that are no paths.
            // If nothing is left the result is empty, and rebuildDisk then names no command.
            if (!disk.isNew || !folder.starts_with('/')) continue;
            // The target is the folder above, as the restore puts the folder itself into it:
            // "/srv/data" with the place "/mnt" goes to "/mnt/srv/". One command stands on each
            // line.
            commands += (commands.empty() ? "" : "\n") + restoreOf(line) + forShell(machine + folder) + " " +
                        forShell(place + folder.substr(0, folder.rfind('/') + 1)) + " -replace=all";
            for (const LostDisk& other : disks)
                for (const std::string& inner : other.places)
                    if (inner != folder && isBelow(inner, folder))
                        commands += " " + forShell("-exclude.restore=" + inner + "/.../*");
            commands += sameBackups(line);
        }
    return commands;
}

// What adds another disk of the machine.
std::string commandFor(const LostDisk& disk, const CommandLine& line, const std::string& place) {
    const std::string machine = line.machine.empty() ? "" : forShell(toUtf8(line.machine) + ":") + " ",
                      set = line.options.value(u"BACKUPSETNAME");
    // DEVICE is printed as it stands, for the reader to replace: the new disk isn't known yet.
    return typedProgram() + " restore systemstate " + machine + "asr/" + disk.name + " DEVICE " +
           forShell(place) + " -asrmode=yes" + (set.empty() ? "" : " " + forShell("-backupsetname=" + set)) +
           sameBackups(line);
}

// Asks only if something would be lost and -replace=all was not typed. A refusal and the lack of
// anybody to answer both stop the run, but in different words, so that a script's author learns
// how to go on.
bool mayOverwrite(Console& console, const CommandLine& line, const std::string& lost) {
    if (lost.empty() || isTyped(line, OptionId::replace, u"ALL")) return true;
    const auto answer = console.ask(lost + " Go on? (yes, no)");
    if (isShortFor(answer.value_or(""), "yes")) return true;
    console.fail(
        answer ? "Nothing was written."
               : "Nobody is here to agree, so nothing was written: -replace=all goes on without asking.");
    return false;
}

// Without the end of its last line.
Rc rebuild(const SystemStateRestore& restore, const StateObject::Rebuild& what, StateObject::RebuildStep step,
           std::string& said) {
    // The steps share one text, so what an earlier one said must go before the next begins.
    said.clear();
    const Rc rc = restore.rebuild(what, step, said);
    while (said.ends_with('\n')) said.pop_back();
    return rc;
}

// One of the backup, and the new one that becomes what it was.
struct Pair {
    std::string name;  // "sda"; empty until it is known which one had the root
    std::string device;
    // Points into the vector that findDisks was given, so that vector must not grow or be sorted
    // afterwards. Null if no disk of the backup had the root and none was named.
    LostDisk* disk = nullptr;
};

// "asr /dev/sda sdb /dev/sdc": also "asr/sdb".
std::vector<Pair> readPairs(const CommandLine& line) {
    std::vector<Pair> pairs;
    // Takes two operands at a time and stops before the last, which is the place: "asr /dev/sda
    // sdb /dev/sdc /mnt" has five and gives the pairs (empty, /dev/sda) and (sdb, /dev/sdc).
    for (std::size_t i = 0; i + 2 < line.operands.size(); i += 2) {
        std::string name = line.operands[i];
        // What follows the slash is the disk's name, so "asr/sdb" becomes "sdb". A first operand
        // without a slash is the bare "asr" and names none; later ones are names as they stand.
        if (const std::size_t slash = name.find('/'); slash != name.npos)
            name.erase(0, slash + 1);
        else if (i == 0)
            name.clear();
        pairs.push_back({.name = name, .device = line.operands[i + 1]});
    }
    return pairs;
}

// Finds the disks that were typed. What is wrong with them; empty: nothing.
std::string findDisks(std::vector<Pair>& pairs, std::vector<LostDisk>& disks) {
    for (Pair& pair : pairs) {
        // Without a name the disk that held the root is meant.
        const auto disk = std::ranges::find_if(disks, [&](const LostDisk& one) {
            return pair.name.empty() ? one.holds("/") : one.name == pair.name;
        });
        if (disk == disks.end() && pair.name.empty()) continue;  // the check tells why
        if (disk == disks.end()) {
            std::string all;
            for (const LostDisk& one : disks) all += (all.empty() ? "" : "; ") + one.text();
            return "The backup has no disk " + pair.name + ". It has: " + all +
                   ". An earlier one with -pitdate may know others.";
        }
        // The mark is set just below, so finding it here means that an earlier pair has taken this
        // disk.
        if (disk->isNew) return "The disk " + disk->name + " is named twice.";
        disk->isNew = true;
        pair.disk = &*disk;
        const auto fileOf = [](const Pair& one) {
            std::error_code ignored;
            // Links are followed, so two names of one device are found to be the same. It does not
            // require that the file exists.
            return std::filesystem::weakly_canonical(one.device, ignored);
        };
        const auto isSame = [&](const Pair& other) {
            return &other != &pair && fileOf(other) == fileOf(pair);
        };
        if (std::ranges::any_of(pairs, isSame)) return pair.device + " can't become two disks.";
    }
    return {};
}

// The outer file systems are mounted first.
void putInOrder(std::vector<Pair>& pairs) {
    // Tells whether a place of one disk contains a place of the other. A pair without a disk has
    // no places and is around nothing.
    const auto isAround = [](const Pair& one, const Pair& other) {
        return one.disk && other.disk && one.disk != other.disk &&
               std::ranges::any_of(one.disk->places, [&](const std::string& place) {
                   return std::ranges::any_of(other.disk->places, [&](const std::string& inner) {
                       return place == "/" || isBelow(inner, place);
                   });
               });
    };
    for (auto next = pairs.begin(); next != pairs.end(); ++next) {
        // Looks for the first remaining pair that no other remaining one lies around, and the
        // rotation moves it to the front of the rest. For sdb with "/srv" and sda with "/" that is
        // sda. If two disks each lie around the other there is none, and the rest stays as it is.
        const auto first = std::find_if(next, pairs.end(), [&](const Pair& pair) {
            return std::none_of(next, pairs.end(), [&](const Pair& other) { return isAround(other, pair); });
        });
        if (first != pairs.end()) std::rotate(next, first, first + 1);
    }
}

// Tells what is mounted where, by the list that the rebuilding has left.
Rc showVolumes(Console& console, const std::u16string& staging) {
    VssRequestor requestor;
    Rc rc = requestor.resetStagingDir(u"ASR", u"ASR", staging);  // the list lies above those of nodes
    if (rc.ok()) rc = requestor.CreateAsrVolList();
    if (rc.failed()) return rc;
    for (const VolumeMapping& volume : requestor.asrVolumeList())
        console.say(toUtf8(volume.now) + " is mounted at " + toUtf8(volume.original));
    return {};
}

// The set is named before the staging folder is made, so a wrong name leaves nothing behind. The
// folder must exist before the files are brought, by an ordinary run with two operands: the source
// in the set and the target below the staging folder.
Rc bringFromSet(Client& client, Console& console, const CommandLine& line, SystemStateRestore& restore) {
    StoredCommand command{.typedSet = line.options.value(u"BACKUPSETNAME")};
    if (const Rc rc = nameBackupSet(client, console, line, command.set.emplace()); rc.failed()) return rc;
    if (const Rc rc = restore.makeStaging(); rc.failed()) return rc;
    // A copy, because the operands of the original still hold the disks and the place.
    CommandLine disks = line;
    disks.operands = {"/velk.sys/ASR/", typedPathOf(restore.staging()) + "/velk.sys/"};
    return runStored(client, console, disks, command);
}

Rc bringFromBackups(Client& client, Console& console, const CommandLine& line,
                    const std::shared_ptr<SessionObject>& session, SystemStateRestore& restore) {
    std::u16string unknown;
    // Only a missing backup gets a text of its own here; other failures are passed on as they are.
    if (const Rc rc = restore.find({u"ASR"}, line.options.pitDate, unknown); rc.failed()) {
        if (rc == rc::notFound)
            console.failMissing("There is no backup of the system state with the disks" +
                                noneUntilThen(line.options, "query systemstate"));
        return rc;
    }
    // Nothing has been written to a disk yet, so a failure here can still promise that.
    const Rc rc = bringSystemState(client, console, session, std::nullopt, restore, Figures::hidden);
    if (rc.failed())
        console.fail(
            "Nothing was written, for the disks' description did not come back as a whole. If it is damaged, "
            "-pitdate takes an earlier one.");
    return rc;
}

}  // namespace

// Brings the description of the disks, finds the typed ones in it, checks them all, asks, and only
// then writes. Everything that can refuse belongs before the loop with the make step; after it, a
// failure leaves disks that are partly laid out.
Rc rebuildDisk(Client& client, Console& console, const CommandLine& line) {
    const std::string& place = line.operands.back();
    std::vector<Pair> pairs = readPairs(line);
    // Pairs and the place make an odd number: three operands for one disk, five for two. An even
    // number means that a disk or a device was forgotten.
    if (line.operands.size() % 2 == 0 ||
        std::ranges::any_of(pairs, [](const Pair& pair) { return !pair.device.starts_with('/'); }))
        return console.refuse("Each further disk goes with its new device: /dev/sda sdb /dev/sdc");
    const bool isInSet = line.options.has(u"BACKUPSETNAME");
    // Stays empty for a backup set, which is read without a server; the checks further down that
    // need one go by this.
    std::shared_ptr<SessionObject> session;
    if (!isInSet)
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    client.comesTo({});
    SystemStateRestore restore(session);
    if (const Rc rc = isInSet ? bringFromSet(client, console, line, restore)
                              : bringFromBackups(client, console, line, session, restore);
        rc.failed())
        return rc;

    StateObject::Rebuild what{.disk = {},
                              .device = {},
                              .place = changedPath(place),
                              .exported = {},
                              .map = restore.staging() + u"\\vss_staging\\ASR\\krvvolmap.txt"};
    std::string said;
    // A text of several lines gets the closing sentence on a line of its own, a single line has it
    // behind it.
    const auto refuse = [&](Rc why, const std::string& text) {
        return console.refuse(why,
                              text + (text.find('\n') == text.npos ? " " : "\n") + "Nothing was written.");
    };
    // Before anything is written all of it was looked at.
    if (const Rc rc = rebuild(restore, what, StateObject::RebuildStep::list, said); rc.failed())
        return refuse(rc, said);
    // Read at once, for the next step overwrites the listing in said. The pairs point into this
    // vector from here on.
    std::vector<LostDisk> disks = readLostDisks(said);
    if (const std::string wrong = findDisks(pairs, disks); !wrong.empty())
        return refuse(rc::invalidParameter, wrong);
    putInOrder(pairs);
    // Only the first pair is looked at, so the order has to be settled before.
    const bool hasRoot = pairs.front().disk && pairs.front().disk->holds("/");
    // Without the root, and with a place that no earlier run laid out, the disks are added to a
    // machine that has its files. Then the commands must name the new disks only, not everything.
    const bool isAlone = !hasRoot && !isRebuiltPlace(what.place);
    what.next = isAlone ? commandsForNew(disks, line, place) : nextCommand(line, place);
    // Fills in what differs from pair to pair; the rest of what is shared by all steps.
    const auto step = [&](const Pair& pair, StateObject::RebuildStep one) {
        what.disk = toUtf16(pair.name);
        what.device = pair.device;
        what.afterRoot = hasRoot && &pair != &pairs.front();
        return rebuild(restore, what, one, said);
    };
    std::string lost;
    // All pairs are checked before the first is written, so a second device that is unfit doesn't
    // leave the first one emptied. A check that succeeds says what would be lost, and that is
    // gathered for a single question.
    for (const Pair& pair : pairs) {
        if (const Rc rc = step(pair, StateObject::RebuildStep::check); rc.failed()) {
            (void)refuse(rc, said);
            // The check may have failed because an earlier run got this far, so the command that
            // brings the files is repeated.
            if (hasRoot && isRebuiltPlace(what.place))
                console.say("A disk is laid out at " + place +
                            " already. This brings its files, also when that was interrupted:\n" +
                            nextCommand(line, place));
            return rc;
        }
        if (!said.empty()) lost += (lost.empty() ? "" : " ") + said;
    }
    // A set would have to be read to its end for this.
    std::optional<StoredFolders> stored;
    // Needs the session. With a set there is none, the check for missing files is left out, and
    // every folder further down counts as stored.
    if (session) stored.emplace(*session, line.options.pitDate);
    if (const std::string missing = stored ? missingForStart(*stored, disks) : ""; !missing.empty())
        return refuse(rc::notFound, "The machine would not start: the backups " +
                                        std::string(line.options.pitDate ? "of that day " : "") +
                                        "have no files of " + missing + ".");
    // Not a refusal, as the missing disk may be added later. It becomes part of the question, and
    // matters only when the root is among the new disks.
    if (const std::string away = disksMissingForStart(disks); hasRoot && !away.empty())
        lost += (lost.empty() ? "" : " ") + ("The machine does not start without " + away) +
                ": that is not here, and has no new device.";
    if (!mayOverwrite(console, line, lost)) return rc::abortedByUser;
    // In the order of putInOrder, so an outer file system is there before one that goes into it.
    for (const Pair& pair : pairs) {
        if (const Rc rc = step(pair, StateObject::RebuildStep::make); rc.failed())
            return console.refuse(rc, said);
        if (const Rc rc = showVolumes(console, restore.staging()); rc.failed()) return rc;
        if (!said.empty()) console.say(said);
    }
    const std::u16string firmware = restore.staging() + u"\\velk.sys\\ASR\\Layout\\firmware";
    std::string left;
    // The result is dropped on purpose: the disks are done by now, and a failure must not make the
    // run fail. What there is to tell comes through left.
    if (psFileExists(firmware)) (void)BCDImportExport(firmware, BootConfiguration::restore, left);
    if (!left.empty()) console.say(left);
    if (hasRoot) {
        OtherPlaces others;
        // Sorts the places of all disks into those that are still here untouched and those whose
        // files are yet to come. The root is in neither list, and a folder that the backups are
        // known not to have is left out.
        for (const LostDisk& disk : disks) {
            // Also of those that were laid out: not every file system can be made.
            std::vector<std::string>& places = disk.isHere && !disk.isNew ? others.surviving : others.awaited;
            std::ranges::copy_if(disk.places, std::back_inserter(places), [&](const std::string& folder) {
                return folder != "/" && folder.starts_with('/') && (!stored || stored->hasIn(folder));
            });
            // A disk that is neither here nor named gets a ready command, if it had any places at
            // all.
            if (!disk.isNew && !disk.isHere && !disk.places.empty())
                console.say("The machine had another disk, " + disk.text() +
                            ". If it is lost, too, this makes the disk DEVICE what it was:\n" +
                            commandFor(disk, line, place));
        }
        keepRebuiltPlace(what.place, others, left);
    } else {
        // A run without the root hands over only the places of its new disks.
        for (const LostDisk& disk : disks)
            if (disk.isNew) addToRebuiltPlace(what.place, disk.places, left);
    }
    // A script that goes on by itself brings the files, so the command is not shown to anybody.
    if (scriptGoesOn()) return console.say("The disk is laid out, and now gets its files."), rc::success;
    console.say(what.next.empty() ? "The disk is laid out."
                                  : "The disk is laid out. This brings its files:\n" + what.next);
    return {};
}

}  // namespace zar
