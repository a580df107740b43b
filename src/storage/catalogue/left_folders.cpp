/*
 * Keeps notes of directories that still hold something although their folder has ended, and makes
 * such folders active again. Whichever comes second, the end of the folder or the storing in it,
 * writes the note: noteEnded or noteUsed. bringBack reads the notes of a file space, looks whether
 * something active is still there, and climbs from the folder towards the root.
 */
#include "storage/catalogue/left_folders.h"

#include <algorithm>
#include <iterator>

#include "storage/catalogue/sqlite.h"
#include "wire/names.h"

namespace zar {
namespace {

void addMarker(std::vector<std::uint8_t>& name) {
    name.insert(name.end(), std::begin(unicodeMarker), std::end(unicodeMarker));
}

}  // namespace

// The path of a folder's directory is its own, its name and one more delimiter.
Rc LeftFolders::noteEnded(const ObjectKey& folder) {
    if (!hasUnicodeMarker(folder.hl) || folder.repository != Repository::backup) return {};
    std::vector<std::uint8_t> path = copied(shortName(folder.hl));
    if (path.empty()) return {};
    const std::uint8_t delimiter = path.back();
    // For the folder "sub" in "\d\" this makes "\d\sub\", to which the marker is added again.
    std::ranges::copy(shortName(folder.ll), std::back_inserter(path));
    path.push_back(delimiter);
    addMarker(path);
    Rc rc;
    const auto directory =
        sql_.value(rc, "SELECT id FROM directories WHERE fileSpace = ? AND repository = ? AND path = ?",
                   folder.fileSpace, folder.repository, ByteView(path));
    return rc.ok() && directory && hasActive(*directory, rc) ? note(folder.fileSpace, *directory) : rc;
}

Rc LeftFolders::noteUsed(const ObjectKey& object, std::int64_t directory) {
    Folder folder;
    const Rc rc = findFolder(object.fileSpace, object.hl, folder);
    return rc.ok() && folder.isEnded ? note(object.fileSpace, directory) : rc;
}

Rc LeftFolders::findFolder(std::uint32_t fileSpace, ByteView path, Folder& folder) {
    folder = {};
    if (!hasUnicodeMarker(path)) return {};
    path = shortName(path);
    if (path.size() < 2) return {};
    const std::uint8_t delimiter = path.back();
    path = path.first(path.size() - 1);
    // For "\d\sub\" the last delimiter is off by now, and base() points behind the one before it:
    // "\d\" is the path above and "sub" the name. Without such a delimiter there is no folder to
    // look for.
    const auto end = std::find(path.rbegin(), path.rend(), delimiter).base();
    if (end == path.begin()) return {};
    folder.above.assign(path.begin(), end);
    addMarker(folder.above);
    SqlRows row = sql_.query(
        "SELECT v.id, v.ended FROM directories d CROSS JOIN versions v ON v.directory = d.id AND "
        "v.shortName = ? WHERE d.fileSpace = ? AND d.repository = ? AND d.path = ? AND v.type = ? "
        "ORDER BY v.id DESC LIMIT 1",
        ByteView(end, path.end()), fileSpace, Repository::backup, ByteView(folder.above), ObjType::directory);
    // A folder without a version doesn't count as ended, so a climb stops at it.
    if (!row.next()) return row.result();
    folder.version = row.number<std::uint64_t>(0);
    folder.isEnded = !row.isNull(1);
    return {};
}

// Of what a backup of files looks for.
bool LeftFolders::hasActive(std::int64_t directory, Rc& rc) {
    return sql_
        .value(rc,
               "SELECT 1 FROM versions WHERE directory = ?1 AND ended IS NULL AND "
               "((type IN (?2, ?3) AND flags & ?4 = 0) OR type = ?5) LIMIT 1",
               directory, ObjType::file, ObjType::directory, StoredVersion::isMember, ObjType::delta)
        .has_value();
}

Rc LeftFolders::note(std::uint32_t fileSpace, std::int64_t directory) {
    return sql_.run("INSERT OR REPLACE INTO facts VALUES('left ' || ?, ?)", directory, fileSpace);
}

Rc LeftFolders::bringBack(std::uint32_t fileSpace, std::vector<std::uint64_t>& versions) {
    constexpr std::int64_t most = 10'000;  // others wait meanwhile; the next run does the rest
    std::vector<std::int64_t> directories;
    // The directory's number starts at the sixth character, behind 'left '. '!' is the character
    // after the blank, so 'left!' closes the range and no other facts get in.
    Rc rc = sql_.list(
        directories,
        "SELECT substr(name, 6) + 0 FROM facts WHERE name > 'left ' AND name < 'left!' AND value = ? LIMIT ?",
        fileSpace, most);
    for (auto directory = directories.begin(); rc.ok() && directory != directories.end(); ++directory) {
        // Looked at again, as what was in it may have gone since the note; the note is dropped
        // either way.
        if (hasActive(*directory, rc)) rc = bringBackAbove(fileSpace, *directory, versions);
        if (rc.ok()) rc = sql_.run("DELETE FROM facts WHERE name = 'left ' || ?", *directory);
    }
    return rc;
}

// The folder, and those on the way to it.
Rc LeftFolders::bringBackAbove(std::uint32_t fileSpace, std::int64_t directory,
                               std::vector<std::uint64_t>& versions) {
    Folder folder;
    {
        SqlRows row = sql_.query("SELECT path FROM directories WHERE id = ?", directory);
        if (!row.next()) return row.result();
        folder.above = copied(row.bytes(0));
    }
    while (true) {
        // Taken out first, since findFolder empties `folder` and then puts the next path above
        // into it. From "\d\sub\" this goes to "\d\" and then to the root, whose path is too short
        // to name a folder.
        const std::vector<std::uint8_t> path = std::move(folder.above);
        if (const Rc rc = findFolder(fileSpace, path, folder); rc.failed() || !folder.isEnded) return rc;
        const Rc rc =
            sql_.run("UPDATE versions SET ended = NULL, endNumber = 0 WHERE id = ?", folder.version);
        if (rc.failed()) return rc;
        versions.push_back(folder.version);
    }
}

}  // namespace zar
