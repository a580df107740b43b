#include "platform/snapshots/exposure.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/errors.h"
#include "platform/files/new_folder.h"
#include "platform/machine.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/volumes/mount_table.h"

namespace zar {

DWORD exposeSnapshots(const SetRecord& record, std::u16string_view folder, std::u16string_view at,
                      std::u16string* missing) {
    const LinuxPath shown(folder);
    if (shown.error()) return shown.error();
    const std::string top(shown.view() == "/" ? "" : shown.view());
    const LinuxPath held(at, Folder::Links::refuse);
    const Machine* const machine = current<Machine>();
    if (held.error() || !machine) return held.error() ? held.error() : ERROR_NOT_SUPPORTED;
    // Whoever works around it may exchange names there all the time: this one is shown in, whatever it is
    // called.
    Descriptor seen = makeFolder(held.folder(), held.name(), 0700);
    const bool made = seen.open();
    if (!made && errno != EEXIST) {
        const DWORD error = errorFromErrno(errno);
        // Some file systems refuse new folders as if the way there were missing.
        const bool isRefused = faccessat(held.folder(), ".", F_OK, 0) == 0;
        return error == ERROR_FILE_NOT_FOUND && isRefused ? ERROR_CANNOT_MAKE : error;
    }
    if (!made) seen = held.openFolder();
    std::error_code error;
    if (!std::filesystem::is_empty(seen.path(), error) || error) return ERROR_DIR_NOT_EMPTY;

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
    // Nobody sees it before it is whole, nor where it is put together.
    const std::string spot = machine->file("shown");
    std::filesystem::create_directories(spot, error);
    FrozenTree tree;
    Descriptor whole;
    const DWORD failed = tree.make(spot, [&]() -> DWORD {
        if (!holder) return ERROR_PATH_NOT_FOUND;
        if (const DWORD error = show(*holder, top.substr(holder->at.size()), spot)) return error;
        if (const DWORD error = othersAround(held.folder()).mayEnter ? closeToOthers(spot) : 0) return error;
        for (const SnapshotPiece& piece : record.pieces())
            if (&piece != holder && piece.at.size() > top.size() && isBelow(piece.at, top))
                if (const DWORD error = show(piece, "", spot + piece.at.substr(top.size()))) return error;
        if (const DWORD error = showOnly(spot)) return error;
        whole = copyOfTree(spot, AT_RECURSIVE);
        return whole.open() ? 0 : errorFromErrno(errno);
    });
    constexpr unsigned both = MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH;
    if (!failed && move_mount(whole.number(), "", seen.number(), "", both) == 0) return 0;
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
