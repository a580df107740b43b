/*
 * Puts snapshots on view at a directory and takes them away again. exposeSnapshots() builds the
 * tree in a mount table of its own and moves it to the directory in one step; exposeSet() calls it
 * for the pieces that have a maker, in numbered folders. No list of what is shown is kept here: it
 * is worked out from the mounts, the numbers and an extended attribute on folders made for this.
 * So unexposeSnapshots() unmounts first and leaves the folders to forgetExposurePlace(), which
 * refuses while something is still mounted.
 */
#include "platform/snapshots/exposure.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "platform/files/new_folder.h"
#include "platform/machine.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// On a folder that was made for what is seen there: it goes with that. One that somebody has given stays.
constexpr const char* madeHere = "trusted.zar.shown";

bool isMountPoint(std::u16string_view at) {
    const LinuxPath place(at);
    struct statx facts {};
    return !place.error() && statx(AT_FDCWD, place.c_str(), AT_NO_AUTOMOUNT, 0, &facts) == 0 &&
           (facts.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
}

// The attribute's presence alone counts, not its value. Names under "trusted." can be read and set
// only with CAP_SYS_ADMIN, so an ordinary user can't mark a folder for removal.
bool wasMadeHere(const LinuxPath& held) {
    char mark[2];
    return lgetxattr(held.c_str(), madeHere, mark, sizeof mark) >= 0;
}

// Open from its first moment on: whoever works around it may exchange names there all the time. Answers
// ERROR_DIR_NOT_EMPTY for one with something in it.
DWORD makePlace(const LinuxPath& held, Descriptor& seen, bool& isMade) {
    if (held.error()) return held.error();
    seen = makeFolder(held.folder(), held.name(), 0700);
    isMade = seen.open();
    // A mark that can't be set is no error: the folder then counts as given and stays.
    if (isMade) static_cast<void>(fsetxattr(seen.number(), madeHere, "1", 1, 0));
    if (!isMade && errno != EEXIST) {
        // Taken before faccessat(), which may change errno.
        const DWORD error = errorFromErrno(errno);
        // Some file systems refuse new folders as if the way there were missing.
        const bool isRefused = faccessat(held.folder(), ".", F_OK, 0) == 0;
        return error == ERROR_FILE_NOT_FOUND && isRefused ? ERROR_CANNOT_MAKE : error;
    }
    if (!isMade) seen = held.openFolder();
    std::error_code error;
    // A folder that can't be read is answered like a full one, so that nothing is mounted over
    // unknown contents.
    return std::filesystem::is_empty(seen.path(), error) && !error ? 0 : ERROR_DIR_NOT_EMPTY;
}

std::u16string placeOfSnapshot(std::u16string_view at, int number) {
    return std::u16string(at) + (at.ends_with(u'\\') ? u"" : u"\\") +
           toUtf16("JQT-vol-" + std::to_string(number));
}

// The folders of a whole set's snapshots, which exposeSet() has made there.
std::vector<std::u16string> placesOfSnapshots(std::u16string_view at) {
    std::vector<std::u16string> places;
    // Ends at the first number that is missing: with 1, 2 and 4 there, 4 is not found. A folder
    // that is neither mounted on nor marked is passed over without ending the search.
    for (int number = 1;; ++number) {
        std::u16string one = placeOfSnapshot(at, number);
        const LinuxPath held(one, Folder::Links::refuse);
        struct stat facts;
        if (held.error() || lstat(held.c_str(), &facts) != 0) return places;
        if (isMountPoint(one) || wasMadeHere(held)) places.push_back(std::move(one));
    }
}

}  // namespace

DWORD exposeSet(const SetRecord& record, std::u16string_view at, std::u16string* missing) {
    Descriptor seen;
    bool isMade = false;
    if (const DWORD error = makePlace(LinuxPath(at, Folder::Links::refuse), seen, isMade)) return error;
    int number = 0;
    for (const SnapshotPiece& piece : record.pieces()) {
        // Takes no number: if the second of three pieces has no maker, the third becomes
        // "JQT-vol-2".
        if (piece.maker.empty()) continue;
        const std::u16string folder =
            piece.at.empty() ? pathMap().toWindows("/") : pathMap().toWindows(piece.at) + u'\\';
        const DWORD error = exposeSnapshots(record, folder, placeOfSnapshot(at, ++number), missing);
        if (!error) continue;
        static_cast<void>(unexposeSnapshots(at));
        return error;
    }
    return number > 0 ? 0 : ERROR_PATH_NOT_FOUND;
}

DWORD exposeSnapshots(const SetRecord& record, std::u16string_view folder, std::u16string_view at,
                      std::u16string* missing) {
    const LinuxPath shown(folder);
    if (shown.error()) return shown.error();
    // The root is the empty string here, as in `piece.at`, so that the rest of a path can be cut
    // off and appended without a double slash.
    const std::string top(shown.view() == "/" ? "" : shown.view());
    const LinuxPath held(at, Folder::Links::refuse);
    const Machine* const machine = current<Machine>();
    if (!machine) return ERROR_NOT_SUPPORTED;
    Descriptor seen;
    bool made = false;
    if (const DWORD error = makePlace(held, seen, made)) return error;

    const SnapshotMakers all = snapshotMakers();
    const SnapshotPiece* holder = nullptr;  // of the folder itself
    // The last match wins, so of two nested pieces the inner one has to come later in the record
    // to be chosen.
    for (const SnapshotPiece& piece : record.pieces())
        if (isBelow(top, piece.at)) holder = &piece;
    const auto show = [&](SnapshotPiece piece, const std::string& inside, const std::string& where) -> DWORD {
        SnapshotMaker* const maker = makerOf(all, piece);
        // Changes only the lambda's own copy of the piece. For a holder at "/srv" and the folder
        // "/srv/data", `inside` is "/data".
        piece.part += inside;
        const DWORD error = piece.maker.empty() ? mountLive(piece.at + inside, where)
                            : maker             ? maker->place(piece, where)
                                                : ERROR_NOT_SUPPORTED;
        if (error && missing) *missing = pathMap().toWindows(piece.at + inside);
        return error;
    };
    // Nobody sees it before it is whole, nor where it is put together.
    const std::string spot = machine->file("shown");
    std::error_code error;
    // One directory serves all calls, since each mounts on it in a separate mount table.
    std::filesystem::create_directories(spot, error);
    FrozenTree tree;
    Descriptor whole;
    const DWORD failed = tree.make(spot, [&]() -> DWORD {
        if (!holder) return ERROR_PATH_NOT_FOUND;
        if (const DWORD error = show(*holder, top.substr(holder->at.size()), spot)) return error;
        // Has to come between the holder and the pieces below it: closeToOthers() copies the top
        // mount alone and lays the result over `spot`, which would hide whatever was mounted below
        // before.
        if (const DWORD error = othersAround(held.folder()).mayEnter ? closeToOthers(spot) : 0) return error;
        for (const SnapshotPiece& piece : record.pieces())
            if (&piece != holder && piece.at.size() > top.size() && isBelow(piece.at, top))
                if (const DWORD error = show(piece, "", spot + piece.at.substr(top.size()))) return error;
        // Databases that their programs have copied, where the pieces were not made at one moment.
        for (const VolumeRecord& volume : record.volumes)
            for (const auto& [place, copy, folder, around] : volume.copies) {
                // With the copy "/c" of "/srv/db": showing "/srv" mounts "/c" at "/db" in the
                // tree, while showing "/srv/db/x" mounts "/c/x" over the top itself.
                const bool isInside = isBelow(place, top);
                if (copy.empty() || copy == place || (!isInside && !isBelow(top, place))) continue;
                const DWORD error = isInside ? mountLive(copy, spot + place.substr(top.size()))
                                             : mountLive(copy + top.substr(place.size()), spot);
                if (error) return error;
            }
        // After the last mount, because it changes only those that are there already, and before
        // the copy, which takes the attributes along.
        if (const DWORD error = showOnly(spot)) return error;
        // Detached from the thread's mount table, so it can be moved into the caller's once the
        // thread has ended.
        whole = copyOfTree(spot, AT_RECURSIVE);
        return whole.open() ? 0 : errorFromErrno(errno);
    });
    constexpr unsigned both = MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH;
    // Both ends are descriptors, so renaming something at the place meanwhile doesn't lead the
    // mount elsewhere.
    if (!failed && move_mount(whole.number(), "", seen.number(), "", both) == 0) return 0;
    // Read before rmdir(), which may change errno.
    const DWORD reason = failed ? failed : errorFromErrno(errno);
    if (made) rmdir(held.c_str());
    return reason;
}

bool isExposed(std::u16string_view at) {
    // A set has its mounts in the numbered folders and none on the directory itself, so both are
    // looked at.
    return isMountPoint(at) || std::ranges::any_of(placesOfSnapshots(at), isMountPoint);
}

DWORD unexposeSnapshots(std::u16string_view at) {
    const LinuxPath place(at);
    if (place.error()) return place.error();
    // Somebody may have been faster.
    for (const std::u16string& one : placesOfSnapshots(at))
        static_cast<void>(unmountAll(std::string(LinuxPath(one).view())));
    // Failures are not answered here: what is still mounted makes forgetExposurePlace() answer
    // ERROR_BUSY.
    static_cast<void>(unmountAll(std::string(place.view())));
    return forgetExposurePlace(at);
}

DWORD forgetExposurePlace(std::u16string_view at) {
    if (isExposed(at)) return ERROR_BUSY;
    // Collected before the first removal, as the search stops at a gap. The directory itself comes
    // last, because rmdir() takes only empty folders.
    std::vector<std::u16string> places = placesOfSnapshots(at);
    places.emplace_back(at);
    for (const std::u16string& one : places) {
        const LinuxPath held(one, Folder::Links::refuse);
        if (held.error() == ERROR_PATH_NOT_FOUND) continue;
        if (held.error()) return held.error();
        // Unmarked folders stay, and one that has vanished meanwhile counts as removed.
        if (wasMadeHere(held) && rmdir(held.c_str()) != 0 && errno != ENOENT) return errorFromErrno(errno);
    }
    return 0;
}

}  // namespace zar
