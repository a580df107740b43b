/*
 * Keeps a table of the objects in a snapshot that lie elsewhere, and turns paths in a snapshot
 * back into the live directory's spelling. replace() fills the table by parent directory and name,
 * and find() and in() look things up there. isReadLive() sets the copies noted by replace()
 * against the parts told to addPart(). Nothing here locks, so filling must not overlap with
 * lookups.
 */
#include "platform/snapshots/snapshot_view.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>

#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

constexpr char nowhere[] = "/proc/self/nowhere";  // no process has that

}  // namespace

void SnapshotView::replace(std::string_view path, std::string copy, std::uint64_t folderOfIt) {
    const std::size_t slash = path.rfind('/');
    // An object without a copy still gets an entry, so find() stops at it instead of going on to
    // an outer folder.
    const Name name{std::string(path.substr(slash + 1)), copy.empty() ? nowhere : std::move(copy),
                    folderOfIt};
    const auto add = [&](const std::string& directory) {
        std::vector<Name>& names = directories_[directory];
        // A name replaced twice keeps only its last copy.
        std::erase_if(names, [&](const Name& one) { return one.name == name.name; });
        names.push_back(name);
    };
    // What is reached by an open folder is the live one.
    if (name.copy != live_ + std::string(path) && !name.copy.starts_with("/proc/self/fd/"))
        copies_.push_back(name.copy);
    // A folder that was replaced before is read where its copy is.
    if (std::string folder; slash > 0 && find(path.substr(0, slash), folder)) add(folder);
    // With "/a" kept at "/c/a", "/a/b" is entered as "b" under both "/c/a" and "/a". Names at the
    // top have "" as their directory.
    add(std::string(path.substr(0, slash)));
}

const std::vector<SnapshotView::Name>* SnapshotView::in(std::string_view directory) const {
    const auto found = directories_.find(directory);
    return found == directories_.end() ? nullptr : &found->second;
}

void SnapshotView::addPart(std::string_view folder, bool isReadLive) {
    parts_[std::string(folder)] = isReadLive;
}

bool SnapshotView::isReadLive(std::string_view path) const {
    // Copies come first: they hold old data even when they lie below a part that is read live.
    if (std::ranges::any_of(copies_, [&](const std::string& copy) { return isBelow(path, copy); }))
        return false;
    // The first match decides. With "/a" live and "/a/b" not, "/a/b/c" meets "/a/b" first and is
    // not live.
    const auto part = std::ranges::find_if(parts_, [&](const auto& one) { return isBelow(path, one.first); });
    return part != parts_.end() && part->second;
}

bool SnapshotView::find(std::string_view path, std::string& where) const {
    // Goes from the whole path outwards, so the innermost entry wins. For "/a/b/c" with only "b"
    // replaced, by "/x", the second round gives "/x/c".
    for (std::size_t end = path.size(); end > 0; end = path.rfind('/', end - 1)) {
        const std::size_t slash = path.rfind('/', end - 1);
        if (slash == path.npos) return false;
        const std::vector<Name>* names = in(path.substr(0, slash));
        if (!names) continue;
        for (const Name& one : *names) {
            if (one.name != path.substr(slash + 1, end - slash - 1)) continue;
            where = one.copy + std::string(path.substr(end));
            return true;
        }
    }
    return false;
}

bool isLivePart(const FolderPtr& folder) {
    const SnapshotView* const view = folder && folder->volume() ? folder->volume()->view.get() : nullptr;
    return view && view->isReadLive(folder->inVolume());
}

std::string liveSpelling(const LinuxPath& path) {
    if (path.isHeld() || path.isShortened()) {
        const std::size_t slash = path.view().rfind('/');
        const std::string_view name = path.view().substr(slash);
        char directory[PATH_MAX];
        const ssize_t length =
            readlink(std::string(path.view().substr(0, slash)).c_str(), directory, sizeof directory);
        // readlink cuts a long target without an error, so a full buffer is not trusted.
        if (length > 0 && length < PATH_MAX)
            return std::string(directory, static_cast<std::size_t>(length)) +
                   (name == "/." ? "" : std::string(name));
    }
    const std::string_view spelled = path.view() == "/" ? "" : path.view();
    const Volume* volume = path.volume();
    if (!volume || !volume->view || !spelled.starts_with(volume->directory)) return std::string(spelled);
    // With the volume at "/mnt/s" and "/home" live, "/mnt/s/a" becomes "/home/a".
    return volume->view->live() + std::string(spelled.substr(volume->directory.size()));
}

}  // namespace zar
