// Where the changes of a watched file system are now, as a walk over a folder would meet them.
//
// Names are looked up when they are wanted, not when they change: a directory that was moved
// since answers with its new place, and what went away again is not there.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/changes/change_watch.h"

namespace zar {

// A folder, and the file systems that are mounted below it, as far as walks enter them.
struct WatchedFolder {
    struct Part {
        std::string directory;         // where it is mounted
        std::uint32_t fileSystem = 0;  // 0: nobody watches it
        friend bool operator==(const Part&, const Part&) = default;
    };
    std::string path;         // without symbolic links
    std::string identity;     // another folder in its place has another one
    std::vector<Part> parts;  // the first one holds the folder

    bool isWatched() const { return !parts.empty() && parts.front().fileSystem != 0; }
    // It is the folder that was there before, and nothing that happened since was missed.
    bool continues(const WatchedFolder& before) const {
        return isWatched() && path == before.path && identity == before.identity && !before.parts.empty() &&
               parts.front() == before.parts.front();
    }
};

// The folder by its path on drive C:, which is the root directory. Nothing when it is none.
// `begin`: file systems that nobody watches are watched from now on.
std::optional<WatchedFolder> watchedFolder(ChangeWatch& watch, std::u16string_view path, bool begin);

struct ChangedPath {
    std::u16string path;        // on the drive C: of watchedFolder
    bool withAllBelow = false;  // it came, went or moved: what lies below it as well
    friend auto operator<=>(const ChangedPath&, const ChangedPath&) = default;
};

// Files that programs can write to right now, though nobody hears of it: through memory, or the kernel
// through a loop device. Closing them tells, which may take years.
struct WritableFile {
    std::string path;  // that its program knows
    struct stat facts;
    std::string directory;  // the handle of its folder, when the path means something else here
};
// It takes its time: every program is asked.
std::vector<WritableFile> writableFiles();

// In order, each path once. Names that lead to a changed file by another way (hard links) are among
// them, files that programs may write to without a word, and file systems that were mounted, unmounted
// or not watched all the time since `before`.
std::vector<ChangedPath> changedPaths(const WatchedFolder& folder, const WatchedFolder& before,
                                      std::span<const FileChange> changes,
                                      std::span<const WritableFile> writable);

// The same place as other programs of this computer know it, on the drive C: of watchedFolder and
// without symbolic links. Empty when there is nothing.
std::u16string commonPathOf(std::u16string_view path);

}  // namespace zar
