/*
 * Maps a new device name under which the copy of a folder is read in place of the folder. A folder
 * that is a whole volume is mapped straight to its copy; for a deeper one the volume is mapped
 * with a view that replaces that path alone. open() keeps the name, and the destructor maps it to
 * nothing.
 */
#include "platform/snapshots/given_snapshot.h"

#include <atomic>
#include <memory>

#include "platform/current.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// "/srv//" keeps its first 4 characters. Slashes alone give npos, and npos + 1 is 0, so "/"
// becomes empty.
std::string withoutEnd(std::string_view path) {
    return std::string(path.substr(0, path.find_last_not_of('/') + 1));
}

}  // namespace

GivenSnapshot::~GivenSnapshot() {
    if (Machine* const machine = current<Machine>(); machine && !device_.empty())
        machine->paths().mapVolume(device_, {});
}

DWORD GivenSnapshot::open(const std::u16string& folder, const std::u16string& copy) {
    static std::atomic<unsigned> number{0};
    Machine* const machine = current<Machine>();
    const LinuxPath live(folder), given(copy);
    if (live.error() || given.error()) return live.error() ? live.error() : given.error();
    if (!machine || !live.volume() || live.isShortened() || given.isShortened()) return ERROR_NOT_SUPPORTED;
    const std::string path = withoutEnd(live.view()), drive = live.volume()->directory,
                      source = withoutEnd(given.view());
    device_ = u"\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopyGiven" + toUtf16(std::to_string(++number));
    if (path.size() <= drive.size()) {
        machine->paths().mapVolume(device_, source);
        return 0;
    }
    const auto view = std::make_shared<SnapshotView>(drive);
    // With the drive at "/mnt/d", the folder "/mnt/d/data" is replaced as "/data".
    view->replace(path.substr(drive.size()), source);
    machine->paths().mapVolume(device_, drive.empty() ? "/" : drive, view);
    return 0;
}

}  // namespace zar
