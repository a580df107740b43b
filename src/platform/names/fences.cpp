#include "platform/names/fences.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <shared_mutex>

#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_view.h"

namespace zar {
namespace {

std::atomic<int> standing{0};
std::shared_mutex mutex;  // guards the next
std::vector<std::shared_ptr<const Fences::Folder>> all;

Descriptor openDirectory(int from, const std::string& path, std::uint64_t resolve) {
    open_how how = {};
    how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    how.resolve = resolve | RESOLVE_NO_MAGICLINKS;
    // After a rename on the way the kernel can't tell, and asks for another try.
    for (int attempt = 0;; ++attempt) {
        const long found = syscall(SYS_openat2, from, path.c_str(), &how, sizeof how);
        if (found >= 0 || errno != EAGAIN || attempt == 100) return Descriptor(static_cast<int>(found));
    }
}

bool isIn(std::string_view path, std::string_view folder) {
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

}  // namespace

Descriptor openWithoutLinks(const std::string& directory) {
    return openDirectory(AT_FDCWD, directory, RESOLVE_NO_SYMLINKS);
}

Fences::Fences(const std::vector<std::string>& folders) {
    for (std::string path : folders) {
        Descriptor top = openWithoutLinks(path);
        while (path.ends_with('/')) path.pop_back();
        folders_.push_back(std::make_shared<const Folder>(Folder{std::move(path), std::move(top)}));
    }
    const std::unique_lock lock(mutex);
    all.insert(all.end(), folders_.begin(), folders_.end());
    ++standing;
}

Fences::~Fences() {
    const std::unique_lock lock(mutex);
    std::erase_if(all,
                  [&](const auto& folder) { return std::ranges::find(folders_, folder) != folders_.end(); });
    --standing;
}

std::shared_ptr<const Fences::Folder> fenceAround(std::string_view path) {
    if (standing.load(std::memory_order_acquire) == 0) return nullptr;
    const std::shared_lock lock(mutex);
    std::shared_ptr<const Fences::Folder> found;
    for (const auto& folder : all)
        if (isIn(path, folder->path) && (!found || folder->path.size() > found->path.size())) found = folder;
    return found;
}

bool isFenced(const LinuxPath& path) {
    return path.isShortened() && fenceAround(liveSpelling(path));
}

Descriptor directoryInFence(const Fences::Folder& fence, std::string_view path) {
    if (!fence.top.open()) {
        errno = EACCES;
        return {};
    }
    path.remove_prefix(std::min(fence.path.size() + 1, path.size()));
    const std::size_t slash = path.rfind('/');
    return openDirectory(fence.top.number(), slash == path.npos ? "." : std::string(path.substr(0, slash)),
                         RESOLVE_BENEATH);
}

}  // namespace zar
