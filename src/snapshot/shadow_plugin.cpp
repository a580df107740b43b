/*
 * Offers snapshot sets through the plug-in interface, as a table of named functions. A volume is
 * put into a set by initialize(), which hands out its handle; preStart(), start() and postStart()
 * run the commands around the taking; poll() and end() tell whether the snapshot could be read
 * throughout, and terminate() lets go of it. Handles live in one Provider that all calls share.
 * Its mutex guards the maps, the counter and the volumes' `ended`, while commands and the taking
 * of snapshots run without it.
 */
#include "snapshot/shadow_plugin.h"

#include <algorithm>
#include <condition_variable>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "disks/snapshot_volumes.h"
#include "platform/errors.h"
#include "platform/snapshots/shadow_copies.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "snapshot/folder_changes.h"
#include "snapshot/plugin_records.h"
#include "snapshot/quiet_time.h"
#include "snapshot/read_places.h"
#include "snapshot/snapshot_control.h"
#include "snapshot/taken_set.h"
#include "system/machine/commands.h"
#include "system/plugins/plugins.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// What the plug-in answers.
constexpr std::int16_t good = 0, noMemory = 1, invalid = 2, preCommandFailed = 3, postCommandFailed = 4,
                       notSupported = 22, lost = 32, failed = 6;

constexpr auto betweenLooks = 1s;  // whether a snapshot is still there

// What the volumes of one set share. Each volume holds it, and so does the map until the set's own
// handle is terminated, so it lives until the last of them is gone.
struct Set {
    SnapshotSet snapshots;
    bool taken = false;
    std::vector<std::u16string> commandsRun;    // one that several volumes share runs once
    std::map<std::u16string, QuietTime> quiet;  // by the commands that end it
};

struct OneVolume {
    std::shared_ptr<Set> set;
    std::size_t index = 0;  // in the set
    std::u16string preCommand, postCommand;
    bool ended = false;
    bool ofWriters = false;  // who backs up databases as wholes tells of each what became of it
};

// Everything that has a handle. Snapshots of several runs live side by side.
class Provider {
public:
    std::mutex mutex;
    std::condition_variable changed;
    std::map<std::uint32_t, std::shared_ptr<Set>> sets;
    std::map<std::uint32_t, std::shared_ptr<OneVolume>> volumes;
    // Sets and volumes draw from the same counter, so a number means one or the other, and start()
    // and terminate() can look in both maps. Counting begins at 1, which leaves 0 for a volume
    // without a set.
    std::uint32_t next = 1;

    // The caller gets a share of its own, so the volume lives on even if terminate() removes its
    // entry meanwhile.
    std::shared_ptr<OneVolume> volume(std::uint32_t handle) {
        const std::lock_guard lock(mutex);
        const auto found = volumes.find(handle);
        return found == volumes.end() ? nullptr : found->second;
    }
    std::shared_ptr<Set> set(std::uint32_t handle) {
        const std::lock_guard lock(mutex);
        const auto found = sets.find(handle);
        return found == sets.end() ? nullptr : found->second;
    }
};
Provider& provider() {
    // Never deleted, so it is still there while other static objects are destroyed at exit.
    static auto* const instance = new Provider;
    return *instance;
}

std::u16string textOf(const char16_t* text) {
    return text ? std::u16string(text) : std::u16string();
}

void query(const void*, void* out) {
    // The layout is that of PiQueryAppOut in system/plugins/plugins.cpp.
    auto* const bytes = static_cast<char*>(out);
    // `at` counts bytes, the text characters of two bytes: "SHADOW" with its final zero takes
    // bytes 2 to 15. The length isn't checked, so each text must fit its field.
    const auto put = [&](std::size_t at, std::u16string_view text) {
        auto* const field = reinterpret_cast<char16_t*>(bytes + at);
        text.copy(field, text.size());
        field[text.size()] = 0;
    };
    // The type of the value decides how many bytes are written, which is why the calls below spell
    // it out. memcpy needs no alignment.
    const auto number = [&](std::size_t at, auto value) { std::memcpy(bytes + at, &value, sizeof value); };
    put(2, u"SHADOW");
    put(36, u"zerez.dll");
    put(548, u"Snapshots by the file system, by providers' texts and by writers");
    for (const std::size_t at : {2598, 2600, 2602}) number(at, std::uint16_t{1});
    number(2604, std::uint32_t{0});
    number(2608, static_cast<std::uint8_t>(PluginType::snapshot));
    // The record belongs to the caller, who must have put its address into the layout before the
    // call.
    PiSnapProviderInfo* info = nullptr;
    std::memcpy(&info, bytes + 2616, sizeof info);
    *info = {1, 2, 3, 0x2008, 0};
}

std::int16_t init(const void*, void*) {
    return good;
}

std::string_view keptFor(std::uint16_t reason) {
    return reason == keptAsVersion ? newVersion : reason == keptForDifferences ? comparedSnapshot : "";
}

std::int16_t initializeSet(char16_t*, SnapOptionsRecord*, std::uint32_t phase, std::uint32_t* set) {
    // Later phases answer good and leave *set as it was.
    if (phase != 0) return good;
    const std::lock_guard lock(provider().mutex);
    *set = provider().next++;
    provider().sets[*set] = std::make_shared<Set>();
    return good;
}

// Of a set that is kept. Nothing has to be still for it.
std::int16_t openKept(const std::string& id, std::u16string_view drive, Set& set, OneVolume& volume) {
    const std::optional<SetRecord> record = SnapshotSet::find(id);
    if (!record || set.snapshots.open(*record) != 0) return lost;
    // Makes start() hand out the snapshots that are there instead of taking new ones.
    set.taken = true;
    const std::vector<Snapshot>& all = set.snapshots.snapshots();
    const auto its = std::ranges::find(all, drive, &Snapshot::volume);
    volume.index = static_cast<std::size_t>(its - all.begin());
    return its == all.end() ? lost : good;
}

// Phases 0 and 1 both set up a volume; later ones do nothing. With a snapshot name the kept set is
// opened again, else the drive joins the set and waits for start(). An unknown set handle gives
// the volume a set of its own. *handle is written only on success.
std::int16_t initialize(SnapVolumeRecord* volume, SnapOptionsRecord* options, std::uint32_t phase,
                        std::uint32_t* handle, std::uint32_t setHandle) {
    if (phase > 1) return good;
    std::shared_ptr<Set> set = provider().set(setHandle);
    if (!set) set = std::make_shared<Set>();
    auto made = std::make_shared<OneVolume>();
    made->set = set;
    // Only the drive counts: "C:\data" gives "C:".
    const std::u16string drive = textOf(volume->sourceName).substr(0, 2);
    const std::u16string existing = textOf(volume->snapshotName);
    if (!existing.empty()) {
        if (const std::int16_t code = openKept(toUtf8(existing), drive, *set, *made)) return code;
    } else {
        if (volume->value16) set->snapshots.keep(keptFor(volume->value16));
        if (options && options->systemProviderOnly) set->snapshots.withoutHardware();
        const std::u16string places = textOf(volume->auxName);
        set->snapshots.without(unreadPaths(volume->obeysExcludes != 0, places));
        const DWORD error = set->snapshots.add(drive, linuxPathsOf(places));
        if (error) return error == ERROR_NOT_SUPPORTED ? notSupported : failed;
        // The volume just added is the last one: the third of a set gets index 2.
        made->index = set->snapshots.volumes() - 1;
    }
    // For a kept set both commands stay empty, so preStart() and postStart() find nothing to run.
    if (options && existing.empty()) {
        made->preCommand = textOf(options->preSnapshotCmd);
        made->postCommand = textOf(options->postSnapshotCmd);
        made->ofWriters = options->backupRequestor != nullptr;
    }
    // Locked only now, because provider().set() above takes the same mutex, and a thread must not
    // lock it twice.
    const std::lock_guard lock(provider().mutex);
    *handle = provider().next++;
    provider().volumes[*handle] = std::move(made);
    return good;
}

// Zero, or what the command has answered.
int runOnce(Set& set, const std::u16string& command, bool post) {
    // The sign keeps the two sides apart: a command that stands both before and after is noted as
    // "<" and ">" with its text, and runs once on each side.
    const std::u16string key = (post ? u">" : u"<") + command;
    if (std::ranges::find(set.commandsRun, key) != set.commandsRun.end()) return 0;
    // Noted before it runs, so a command that fails isn't tried again for the next volume, which
    // gets 0 for it.
    set.commandsRun.push_back(key);
    ProgramResult result;
    const Rc rc = psCmdExecute(command, result);
    // The debt ends whatever the command answered, for it has had its turn. Where none was begun,
    // the brackets make an empty entry first.
    if (post) set.quiet[command].end();
    return rc.failed() ? -1 : result.status;
}

// A line each.
std::int16_t runCommands(std::uint32_t handle, SnapInformation* information, bool post) {
    const std::shared_ptr<OneVolume> volume = provider().volume(handle);
    if (!volume) return invalid;
    Set& set = *volume->set;
    std::u16string_view before = volume->preCommand, after = volume->postCommand;
    // All commands after are owed before the first one before can stop anything. One that volumes
    // share is owed once, which contains() sees to. Without a command before nothing is stopped,
    // so nothing is owed.
    if (!post && !before.empty())
        while (const auto command = StrTok(after, u"\n"))
            if (const std::u16string text(*command); !set.quiet.contains(text)) set.quiet[text].begin(text);
    std::int16_t code = good;
    // Both views are variables of one type, so the choice yields the variable itself and StrTok
    // moves it on. A copy would yield the first line for ever.
    while (const auto command = StrTok(post ? after : before, u"\n")) {
        const int answered = runOnce(set, std::u16string(*command), post);
        if (answered == 0) continue;
        // Of several failures after the snapshot the last one stays: answers of 3, 0 and 7 leave
        // 7. A command that couldn't be executed leaves -1 as an unsigned number.
        information->commandResult = static_cast<std::uint32_t>(answered);
        code = post ? postCommandFailed : preCommandFailed;
        if (!post) break;  // what was stopped is started again whatever else fails
    }
    return code;
}
std::int16_t preStart(std::uint32_t handle, SnapInformation* information) {
    return runCommands(handle, information, false);
}
std::int16_t postStart(std::uint32_t handle, SnapInformation* information) {
    return runCommands(handle, information, true);
}

// What people should know of file systems that could keep snapshots.
std::u16string remarkOn(const std::vector<MissingSnapshot>& missing) {
    std::u16string text;
    for (const MissingSnapshot& one : missing)
        text += formatText(u"There is no snapshot of %s: %s\n", one.directory.empty() ? "/" : one.directory,
                           one.why);
    return text;
}

std::int16_t take(Set& set) {
    // The first volume to start takes the snapshots of the whole set. For the others, and for a
    // kept set that openKept() has marked, nothing is taken again.
    if (std::exchange(set.taken, true)) return good;
    const DWORD error = takeUnlessStopped(set.snapshots);
    return error == 0 ? good : error == ERROR_NOT_ENOUGH_MEMORY ? noMemory : failed;
}

std::int16_t start(std::uint32_t handle, SnapInformation* information) {
    // With a set's handle everything is taken at once and `information` stays untouched; the
    // details of a snapshot are given for a volume's handle only.
    if (const std::shared_ptr<Set> set = provider().set(handle)) return take(*set);
    const std::shared_ptr<OneVolume> volume = provider().volume(handle);
    if (!volume) return invalid;
    if (const std::int16_t code = take(*volume->set)) return code;
    const Snapshot& snapshot = volume->set->snapshots.snapshots()[volume->index];
    // Stops at the first text that doesn't fit, so fields before it may be filled although the
    // answer is `failed`. The provider's id gets braces, the form that vssGetSnapProviderType()
    // compares.
    const bool fits =
        putText(information->volumeName, snapshot.device) &&
        putText(information->snapshotName, toUtf16(volume->set->snapshots.id())) &&
        putText(information->providerId, toUtf16("{" + zar::textOf(providerIdOf(snapshot.provider)) + "}"));
    return fits ? good : failed;
}

// Waits until the snapshot is let go, or can't be read any more.
std::int16_t poll(std::uint32_t handle, SnapPolling* polling) {
    const std::shared_ptr<OneVolume> volume = provider().volume(handle);
    if (!volume) return good;
    std::unique_lock lock(provider().mutex);
    while (!volume->ended) {
        // terminate() wakes this early, else it looks again after a second. The mutex is free
        // during the wait, without which terminate() could never get in, but it is held while
        // isReadable() looks.
        provider().changed.wait_for(lock, betweenLooks);
        // `ended` is asked first, for a snapshot that was let go on purpose must not be reported
        // as lost.
        if (volume->ended || volume->set->snapshots.isReadable(volume->index)) continue;
        polling->code = lost;
        return good;
    }
    polling->status = 1;
    return good;
}

// Takes the handle of a volume or of a set. One that is unknown or already gone is no error, so it
// may be called twice.
std::int16_t terminate(std::uint32_t handle) {
    std::shared_ptr<OneVolume> volume;
    std::shared_ptr<Set> set;  // goes when nobody holds it any more, without the lock
    // Must stay below the two pointers: locals are destroyed in reverse order, so the lock is
    // released before they can drop the last hold on a set.
    const std::lock_guard lock(provider().mutex);
    const auto found = provider().volumes.find(handle);
    if (found != provider().volumes.end()) {
        volume = std::move(found->second);
        // A poll() that is waiting has its own share of the volume and sees this mark, though the
        // entry is removed from the map.
        volume->ended = true;
        provider().volumes.erase(found);
    }
    const auto ofSet = provider().sets.find(handle);
    if (ofSet != provider().sets.end()) {
        set = std::move(ofSet->second);
        provider().sets.erase(ofSet);
    }
    provider().changed.notify_all();
    return good;
}

// What was read from it counts only if it was there to the end.
std::int16_t end(std::uint32_t handle, std::uint32_t) {
    const std::shared_ptr<OneVolume> volume = provider().volume(handle);
    return !volume || volume->set->snapshots.isReadable(volume->index) ? good : lost;
}
std::int16_t cancel(std::uint32_t handle, std::uint32_t) {
    return terminate(handle);
}

// Gathers what people should know of one volume: first the file systems without a snapshot, then
// remarks on the snapshot itself. An unknown handle leaves `info` as it was.
std::int16_t getError(std::uint32_t handle, SnapErrorInfo* info) {
    const std::shared_ptr<OneVolume> volume = provider().volume(handle);
    if (!volume) return good;
    const SnapshotSet& set = volume->set->snapshots;
    if (volume->index >= set.volumes()) return good;
    const std::vector<MissingSnapshot>& missing = set.missing(volume->index);
    std::u16string text = remarkOn(missing);
    // Where the set has no snapshot at this index, only the missing file systems are told.
    if (volume->index < set.snapshots().size()) {
        const Snapshot& snapshot = set.snapshots()[volume->index];
        if (!missing.empty())
            text +=
                u"What is there is read while programs write to it. 'SNAPSHOTPROVIDERFS NONE' in zar.opt "
                u"does "
                u"without snapshots, and without this warning.\n";
        text += remarkOn(snapshot, volume->ofWriters);
        // Who backs up databases as wholes judges each by itself.
        if (!volume->ofWriters && !snapshot.restless.empty()) info->code = failed;
    }
    // Comes last so that it wins: with restless files and a missing file system, the code is
    // `lost`, not `failed`.
    if (!missing.empty()) info->code = lost;
    if (!text.empty()) text.pop_back();
    // Cut to leave room for the final zero: a field of 100 characters gets 99 at most.
    putText(info->text, text.substr(0, std::size(info->text) - 1));
    return good;
}

std::int16_t act(std::uint32_t, SnapActionRecord*, SnapResultRecord*) {
    return notSupported;  // filers do more
}

void finish() {}

// Callers find a function by the text, which is the name that has to stay; the functions
// themselves are local to this source.
const LibraryFunction functions[] = {
    exported("piQueryApp", &query),
    exported("piSnapshotInit", &init),
    exported("piTerminate", &finish),
    exported("krvInitializeSnapshot", &initialize),
    exported("krvInitializeSnapshotSet", &initializeSet),
    exported("krvTerminateSnapshot", &terminate),
    exported("krvStartSnapshot", &start),
    exported("krvEndSnapshot", &end),
    exported("krvSnapshotStatusCallback", &poll),
    exported("krvPostStartSnapshot", &postStart),
    exported("krvPreStartSnapshot", &preStart),
    exported("krvSnapshotGetErrorInfo", &getError),
    exported("krvCancelSnapshot", &cancel),
    exported("krvSnapshotAction", &act),
};

}  // namespace

// The table is static, so the span stays valid as long as the program runs.
std::span<const LibraryFunction> shadowPlugin() {
    return functions;
}

}  // namespace zar
