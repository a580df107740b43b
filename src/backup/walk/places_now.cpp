/*
 * Finds out what lies at the path of an object now. look() first asks isBelowGone(), which opens
 * the folder of the object and remembers the topmost one that is missing, so that neighbours in
 * the order of a tree share one answer. What it remembers holds for a single file space and is
 * dropped when the fsID changes.
 */
#include "backup/walk/places_now.h"

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <utility>

#include "base/files/long_path.h"
#include "base/text/name_tests.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/open_names.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/sqlite_writer.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

bool isLogOfDatabase(std::u16string_view name) {
    return std::ranges::any_of(endsOfLogs, [&](std::u16string_view end) {
        return name.ends_with(end) && isSqliteDatabase(name.substr(0, name.size() - end.size()));
    });
}

}  // namespace

bool isSqliteDatabase(std::u16string_view name) {
    const LinuxPath path(name);
    return !path.error() && sqliteFileAt(path.c_str()) == SqliteFile::database;
}

PlaceNow PlacesNow::look(const fileSpec_t& object, const attrib_t& attrib) {
    if (isBelowGone(object)) return PlaceNow::nothing;
    DirectoryEntry entry;
    // The open folder can settle the question without reading the entry. substr(1) takes off the
    // delimiter before the name.
    const bool isMissing = folder_ && !objectType::isDirectory(attrib.type) && object.ll.size() > 1 &&
                           folder_->lacksFile(std::u16string_view(object.ll).substr(1));
    const DWORD error = isMissing ? ERROR_FILE_NOT_FOUND : fioReadEntry(object, entry);
    if (!error) {
        const auto kindOf = [](std::uint32_t attributes) {
            return attributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT);
        };
        const bool isOfKind = kindOf(entry.attributes) == kindOf(attrib.dep.dwFileAttributes);
        return isOfKind ? PlaceNow::itself : PlaceNow::another;
    }
    // A missing "x-wal" counts as another while "x" is a database: the old log must not come back
    // beside it.
    if (error == ERROR_FILE_NOT_FOUND)
        return isLogOfDatabase(fmGetFullName(object)) ? PlaceNow::another : PlaceNow::nothing;
    // Other errors, such as a denied access, don't prove that the object is gone.
    if (error != ERROR_PATH_NOT_FOUND && error != ERROR_DIRECTORY) return PlaceNow::itself;
    std::error_code why;
    (void)std::filesystem::symlink_status(std::string(LinuxPath(fmGetFullName(object)).view()), why);
    // Here a file has taken the place of a folder on the way, which the Windows code alone doesn't
    // tell from a missing folder.
    return why == std::errc::not_a_directory ? PlaceNow::another : PlaceNow::nothing;
}

bool PlacesNow::isBelowGone(const fileSpec_t& object) {
    const std::u16string_view path = object.hl;
    if (std::exchange(fsID_, object.fsID) != object.fsID) gone_.clear(), there_.clear(), folder_.reset();
    if (!gone_.empty() && isWithin(path, gone_)) return true;
    if (path == there_) return false;
    gone_.clear();
    there_ = path;
    fileSpec_t folder = object;
    folder.ll = SharedText();
    fmResolveVolume(folder);
    DWORD error = 0;
    folder_ = Folder::open(w32AddLongPathPrefix(fioOpenName(folder)) + u'\\', Folder::Links::follow, error);
    // Climbs to the topmost missing folder. For a/b/c without b, reading c finds no path and
    // reading b finds no file, so a/b is remembered.
    while (!folder_ && folder.hl.size() > 1) {
        fileSpec_t one = folder;
        fmSplitLastComponent(one);
        DirectoryEntry entry;
        error = fioReadEntry(one, entry);
        if (error == ERROR_FILE_NOT_FOUND) gone_ = folder.hl.str();
        if (error != ERROR_PATH_NOT_FOUND) break;
        folder.hl = one.hl;
    }
    return !gone_.empty();
}

}  // namespace zar
