/*
 * Remembers, in one small file under the home directory, that a lost machine's disk was laid out
 * and mounted at a folder, and which other file systems of that machine are not on it.
 * keepRebuiltPlace writes the record and addToRebuiltPlace updates it; leaveOtherDisksOut reads it
 * before a restore to exclude those places, and tellWhatIsLeft afterwards to print the next steps.
 * Each of the readers does nothing if the record isn't for the given folder. Three settings from
 * the environment tell what a starting script wants.
 */
#include "programs/rebuilt_place.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <ranges>
#include <sstream>

#include "base/files/file_replacement.h"
#include "base/text/words.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"
#include "restore/choosing/object_choice.h"

namespace zar {
namespace {

// getenv gives null for an unset variable, which a std::string must not be built from. Unset and
// empty are therefore the same to the callers.
std::string valueOf(const char* name) {
    const char* const value = std::getenv(name);
    return value ? value : "";
}

std::string folderOf(std::u16string_view place) {
    return withoutSlash(typedPathOf(place));
}

// The disk's number and folder, a line for each other place, an empty one, and what is left.
constexpr char survives = '=';  // in front of a place
std::string recordFile() {
    return homeDirectory() + "/machine/rebuilt-disk";
}
// The first line is also the key of the record, for example "2049 /mnt". If another disk is
// mounted at the folder later, the number differs and the record no longer applies.
std::string beginning(const std::string& folder) {
    return std::to_string(diskOf(folder)) + ' ' + folder + '\n';
}

struct Record {
    OtherPlaces others;
    std::string left;
};
// With "/home" and "=/data" before the empty line, "/home" is awaited and "/data" survives. What
// follows the empty line is text for people.
std::optional<Record> recordOf(const std::string& folder) {
    const std::string text = textOf(recordFile()), start = beginning(folder);
    if (!text.starts_with(start)) return std::nullopt;
    Record record;
    std::istringstream lines(text.substr(start.size()));
    for (std::string line; std::getline(lines, line) && !line.empty();)
        line.starts_with(survives) ? record.others.surviving.push_back(line.substr(1))
                                   : record.others.awaited.push_back(line);
    // Reading up to a null character takes the whole remainder, line breaks included.
    std::getline(lines, record.left, '\0');
    return record;
}

}  // namespace

std::string typedProgram() {
    const std::string typed = valueOf("ZAR_TYPED_AS");
    return typed.empty() ? "zarc" : typed;
}

// Any value that isn't empty counts as yes, even "0".
bool scriptGoesOn() {
    return !valueOf("ZAR_GOES_ON").empty();
}

std::u16string machineOfScript() {
    return toUtf16(valueOf("ZAR_MACHINE"));
}

// Replaces the whole file, so there is one record at a time. A place with a line break in its name
// is left out, since it would be read back as two places or end the list early.
void keepRebuiltPlace(std::u16string_view place, const OtherPlaces& others, const std::string& left) {
    const std::string folder = folderOf(place);
    std::string text = beginning(folder);
    for (const std::string& other : others.awaited)
        if (other.find('\n') == other.npos) text += other + '\n';
    for (const std::string& other : others.surviving)
        if (other.find('\n') == other.npos) text += survives + other + '\n';
    (void)replaceFile(windowsPathOf(recordFile()), text + '\n' + left);
}

// Only places that are recorded as surviving move to the awaited ones; others in `added` are
// ignored. An empty `left` keeps the earlier text.
void addToRebuiltPlace(std::u16string_view place, const std::vector<std::string>& added,
                       const std::string& left) {
    std::optional<Record> record = recordOf(folderOf(place));
    if (!record) return;
    for (const std::string& one : added)
        if (std::erase(record->others.surviving, one) > 0) record->others.awaited.push_back(one);
    keepRebuiltPlace(place, record->others, left.empty() ? record->left : left);
}

bool isRebuiltPlace(std::u16string_view place) {
    return recordOf(folderOf(place)).has_value();
}

void leaveOtherDisksOut(restoreSpec& request, std::u16string_view place, Console& console) {
    const std::u16string source = request.srcFileSpec.hl.str();
    // Only a restore of everything is narrowed. Somebody who names a folder gets it, wherever it
    // belongs.
    if (request.func != RestoreFunc::restore || !(source.empty() || source == u"\\")) return;
    const std::string folder = folderOf(place);
    const std::optional<Record> record = recordOf(folder);
    if (!record) return;
    const std::vector<MountedFileSystem> mounts = mountsOf(folder);
    // An awaited place is restored after all once something is mounted there: for "/home" below
    // "/mnt" that is a mount at "/mnt/home". Surviving places pass true and stay out even then, as
    // older files would replace newer ones.
    const auto leaveOut = [&](const std::vector<std::string>& places, bool alsoMounted,
                              std::string_view why) {
        std::string told;
        for (const std::string& other : places) {
            if (!alsoMounted &&
                std::ranges::find(mounts, folder + other, &MountedFileSystem::directory) != mounts.end())
                continue;
            request.extras.get<OtherDisks>().folders.push_back(windowsPathOf(other).substr(2));
            told += (told.empty() ? "" : ", ") + other;
        }
        if (!told.empty()) console.say("Not restored, for " + std::string(why) + ": " + told);
    };
    leaveOut(record->others.awaited, false, "its file system is not here");
    leaveOut(record->others.surviving, true, "its disk was not lost");
}

void tellWhatIsLeft(Console& console, std::u16string_view place, Rc restored) {
    const std::string folder = folderOf(place);
    const std::optional<Record> record = recordOf(folder);
    if (!record) return;
    if (restored.ok()) {
        std::string mounted;
        // Reversed because a file system has to be unmounted before the one that contains it: with
        // "/mnt" listed before "/mnt/home", the command names "/mnt/home" first.
        for (const MountedFileSystem& mount : mountsOf(folder) | std::views::reverse)
            mounted += ' ' + forShell(mount.directory);
        console.say(
            "The files are there. Now unmount the disk, take out the rescue medium, and start: umount" +
            mounted);
    }
    // Told after a failed restore too, unlike the advice to unmount.
    if (!record->left.empty()) console.say(record->left);
}

}  // namespace zar
