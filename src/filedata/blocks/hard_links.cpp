/*
 * Makes one file again of restored names that belong together. For each file `linkToOtherName`
 * asks the restore run for a name that was dealt with earlier, compares the two directory entries
 * and, if they match, puts a hard link in the place of the new file. `linkWrittenBefore` sends
 * files of an interrupted run the same way. What is known of the names is shared in the run, so
 * search and exchange happen under one lock.
 */
#include "filedata/blocks/hard_links.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/data_handle.h"
#include "filedata/same_files.h"
#include "filedata/written_names.h"
#include "object/file_names.h"
#include "platform/files/directory_reader.h"
#include "platform/files/links.h"
#include "platform/files/restore_notes.h"
#include "system/paths/path_parsing.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

// How much of both names is the same at their ends, in whole components.
std::size_t commonEnd(std::u16string_view a, std::u16string_view b) {
    // Counts equal characters from the end, then drops a component that is only partly the same.
    // For `C:\a\mydocs\f` and `C:\b\docs\f` the last 6 characters agree, but the next backslash
    // leaves just `\f`, so the result is 2.
    const auto differ = std::mismatch(a.rbegin(), a.rend(), b.rbegin(), b.rend());
    const auto same = static_cast<std::size_t>(differ.first - a.rbegin());
    // Equal names count in full; the search for a backslash would leave out the drive.
    if (same == a.size() && same == b.size()) return same;
    const std::size_t component = a.find(u'\\', a.size() - same);
    return component == a.npos ? 0 : a.size() - component;
}

bool isSameFile(const DirectoryEntry& one, const DirectoryEntry& other) {
    // A file index is unique only within its volume.
    return one.fileIndex == other.fileIndex && one.volume == other.volume;
}

// Both names by way of their folders. Who may exchange names in the other one has the file that was `seen`
// joined, or none.
DWORD replaceByLink(const std::u16string& name, const std::u16string& other, const DirectoryEntry& seen,
                    const std::u16string& path) {
    // The link is made under a free name and then moved over `name`, so that the restored file
    // keeps its place if a step fails.
    const std::u16string beside = freeNameBeside(name);
    if (!CreateHardLinkW(beside.c_str(), other.c_str(), nullptr)) return GetLastError();
    DirectoryEntry linked;
    DWORD error = readEntry(beside, linked);
    if (!error && !isSameFile(linked, seen)) error = ERROR_FILE_INVALID;
    if (!error && uc_MoveFileEx(beside, name, MOVEFILE_REPLACE_EXISTING, error)) return ERROR_SUCCESS;
    // Somebody has the name open: it changes when the engine starts next.
    const std::u16string besidePath = path.substr(0, path.rfind(u'\\')) + beside.substr(beside.rfind(u'\\'));
    // Returns without deleting `beside`, which the later move still needs. If that move can't be
    // arranged, `error` now holds the reason and the link is removed.
    if (error == ERROR_SHARING_VIOLATION && (error = moveAtRestart(besidePath, path)) == 0)
        return ERROR_SUCCESS;
    DWORD ignored = 0;
    uc_DeleteFile(beside, ignored);
    return error;
}

// Under which this restore wrote the file already.
std::optional<std::u16string> firstNameOf(const DataHandle& object, const std::u16string& now) {
    const auto isAlike = [&](const std::u16string& other) { return areAlike(now, other); };
    // With the mark, the attributes alone tell which names belong together. Without it, the names
    // come from the list in the data, moved to where this file went.
    if (object.attrib.dep.hardLinksHash & markOfNames)
        return object.run->noteLinked(now, object.attrib, isAlike);
    std::vector<std::u16string> others;  // as other clients have them, and older backups
    if (object.hardLinkNames.size() > 1)
        others = followedNames(object.hardLinkNames[0], now, std::span(object.hardLinkNames).subspan(1));
    const std::optional<std::u16string> first = object.run->noteLinked(now, others);
    // Comes after `noteLinked`, because the list is moved away here.
    if (!first) object.run->hasMoreNames(now, std::move(others));
    return first;
}

}  // namespace

std::vector<std::u16string> followedNames(std::u16string_view own, std::u16string_view now,
                                          std::span<const std::u16string> others) {
    // From `C:\old\f.txt` to `D:\new\f.txt` the common end is `\f.txt`, so `C:\old` becomes
    // `D:\new`. Then `\old\g.txt` gives `D:\new\g.txt`, and `\else\h.txt` is left out.
    const std::size_t same = commonEnd(own, now);
    const std::u16string_view from = own.substr(0, own.size() - same), to = now.substr(0, now.size() - same);
    const std::u16string_view volume = own.substr(0, 2);  // "C:"
    std::vector<std::u16string> names;
    for (const std::u16string& other : others) {
        const std::u16string whole = std::u16string(volume) + other;
        if (!other.starts_with(u'\\') || !whole.starts_with(from)) continue;
        const std::u16string_view rest = std::u16string_view(whole).substr(from.size());
        // The backslash keeps `C:\older\h.txt` from passing as a name below `C:\old`. When the
        // file stayed where it was, `from` is empty and the names only get their volume.
        if (from.empty() || rest.starts_with(u'\\')) names.push_back(std::u16string(to).append(rest));
    }
    return names;
}

void linkToOtherName(const DataHandle& object) {
    if (!object.run || object.attrib.dep.hardLinksHash == 0) return;
    LocalName now;
    if (psGetNonUncName(object.name, now).failed()) return;
    // Held to the end: otherwise a file of the same group, restored at the same time, could be
    // noted or exchanged between the search and the link.
    const std::lock_guard alone(object.run->written->joining);
    std::optional<std::u16string> other = firstNameOf(object, now.path);
    // This run has written none of the names yet, so one that already stands on the disk may do,
    // if it is alike.
    if (const std::uint64_t names = object.attrib.dep.hardLinksHash; !other && (names & markOfNames)) {
        other = object.run->standingName(now.path, names);
        if (other && !areAlike(now.path, *other)) return;
    }
    if (!other) return;

    FolderPtr folder, otherFolder;
    std::u16string name, otherName;
    DirectoryEntry mine, theirs;
    RestoreFolders& folders = object.run->folders;
    if (folders.findName(now.path, {}, folder, name).failed() ||
        folders.findName(*other, {}, otherFolder, otherName).failed() || readEntry(name, mine) ||
        readEntry(otherName, theirs))
        return;
    const bool joined = isSameFile(mine, theirs);
    // The link gives up the new file in favour of the other, so one difference in size, time or
    // owner keeps them apart.
    const bool equal = mine.size == theirs.size && mine.lastWriteTime == theirs.lastWriteTime &&
                       mine.posix.owner == theirs.posix.owner;
    ZAR_TRACE(TR_FILELINK, "%s and %s: joined already %d, equal %d\n", now.path, *other, joined, equal);
    if (joined || !equal) return;
    // A link changes it, also one that nobody keeps.
    if (object.run->notes) object.run->notes->comes(otherName);
    // After a failure the restored file still has its name, as a file of its own; the restore goes
    // on.
    if (const DWORD error = replaceByLink(name, otherName, theirs, now.path))
        nlPrintf(1707, now.path, *other, error, psGetErrorText(error));
}

void linkWrittenBefore(const fileSpec_t& spec, const attrib_t& attrib, RestoreRun& run) {
    // Without the mark the names would have to come from the file's data, which isn't at hand
    // here.
    if (!(attrib.dep.hardLinksHash & markOfNames)) return;
    DataHandle object;
    object.spec = spec;
    fmResolveVolume(object.spec);
    object.name = fmGetFullName(object.spec);
    object.attrib = attrib;
    object.run = &run;
    // Told before the name can change, and `stands` after it, whether or not the file was joined.
    if (run.notes) run.notes->replaces(object.name);
    linkToOtherName(object);
    if (run.notes) run.notes->stands(object.name);
}

}  // namespace zar
