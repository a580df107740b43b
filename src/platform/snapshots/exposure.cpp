#include "platform/snapshots/exposure.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/volumes/mount_table.h"

namespace zar {

DWORD exposeSnapshots(const SetRecord& record, std::u16string_view folder, std::u16string_view at,
                      std::u16string* missing) {
    const LinuxPath shown(folder), place(at);
    if (shown.error() || place.error()) return shown.error() ? shown.error() : place.error();
    const std::string top(shown.view() == "/" ? "" : shown.view()), spot(place.view());
    const LinuxPath held(at, Folder::Links::refuse);
    const bool made = !held.error() && mkdir(held.c_str(), 0700) == 0;
    if (held.error()) return held.error();
    if (!made && errno != EEXIST) {
        const DWORD error = errorFromErrno(errno);
        // Some file systems refuse new folders as if the way there were missing.
        const bool isRefused = access(spot.substr(0, spot.rfind('/') + 1).c_str(), F_OK) == 0;
        return error == ERROR_FILE_NOT_FOUND && isRefused ? ERROR_CANNOT_MAKE : error;
    }
    std::error_code error;
    if (!std::filesystem::is_empty(spot, error) || error) return ERROR_DIR_NOT_EMPTY;

    const SnapshotMakers all = snapshotMakers();
    const SnapshotPiece* holder = nullptr;  // of the folder itself
    for (const SnapshotPiece& piece : record.pieces())
        if (isBelow(top, piece.at)) holder = &piece;
    const auto show = [&](SnapshotPiece piece, const std::string& inside, const std::string& where) -> DWORD {
        SnapshotMaker* const maker = makerOf(all, piece);
        piece.part += inside;
        const DWORD error = piece.maker.empty() ? mountLive(piece.at + inside, where)
                            : maker             ? maker->place(piece, where)
                                                : ERROR_NOT_SUPPORTED;
        if (error && missing) *missing = pathMap().toWindows(piece.at + inside);
        return error;
    };
    // Nobody sees it before it is whole.
    FrozenTree tree;
    Descriptor whole;
    const DWORD failed = tree.make(spot, [&]() -> DWORD {
        if (!holder) return ERROR_PATH_NOT_FOUND;
        if (const DWORD error = show(*holder, top.substr(holder->at.size()), spot)) return error;
        if (const DWORD error = closeToOthers(spot)) return error;
        for (const SnapshotPiece& piece : record.pieces())
            if (&piece != holder && piece.at.size() > top.size() && isBelow(piece.at, top))
                if (const DWORD error = show(piece, "", spot + piece.at.substr(top.size()))) return error;
        if (const DWORD error = showOnly(spot)) return error;
        whole = copyOfTree(spot, AT_RECURSIVE);
        return whole.open() ? 0 : errorFromErrno(errno);
    });
    const Descriptor seen = LinuxPath(spot, Folder::Links::refuse).openFolder();
    constexpr unsigned both = MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH;
    if (!failed && seen.open() && move_mount(whole.number(), "", seen.number(), "", both) == 0) return 0;
    const DWORD reason = failed ? failed : errorFromErrno(errno);
    if (made) rmdir(held.c_str());
    return reason;
}

bool isExposed(std::u16string_view at) {
    const LinuxPath place(at);
    struct statx facts {};
    return !place.error() && statx(AT_FDCWD, place.c_str(), AT_NO_AUTOMOUNT, 0, &facts) == 0 &&
           (facts.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
}

DWORD unexposeSnapshots(std::u16string_view at) {
    const LinuxPath place(at);
    if (place.error()) return place.error();
    static_cast<void>(unmountAll(std::string(place.view())));  // somebody may have been faster
    const LinuxPath held(at, Folder::Links::refuse);
    if (held.error() && held.error() != ERROR_PATH_NOT_FOUND) return held.error();
    return rmdir(held.c_str()) == 0 || errno == ENOENT ? 0 : errorFromErrno(errno);
}

}  // namespace zar
