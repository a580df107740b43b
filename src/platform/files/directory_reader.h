// Reads a directory as fast as the kernel gives it, with all that a backup
// wants to know of each object. FindFirstFileW stands on this.
#pragma once

#include <time.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/files/directory_entry.h"
#include "platform/files/folder.h"
#include "platform/files/posix_facts.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/types.h"

namespace zar {

class DirectoryReader : NoCopy {
public:
    // Answers 0 or a Win32 code: ERROR_PATH_NOT_FOUND for a directory that is missing, ERROR_DIRECTORY for
    // another kind of object, ERROR_NOT_READY for a file system that was here once and is not mounted now. A
    // link to a directory is either read as that directory or another kind of object.
    using Links = Folder::Links;
    // What a backup does with a network file system that is mounted on the directory. A walk that
    // only comes along finds it empty, unless a walk has begun on it before: then it belongs to the
    // drive. Everybody else reads what is there.
    enum class Network { read, comeAlong, begin };
    DWORD open(std::u16string_view directory, Links links = Links::follow, Network network = Network::read);
    DWORD open(const FolderPtr& folder, Network network = Network::read);
    const FolderPtr& folder() const { return folder_; }  // null for one that can't be entered

    // The next entry; "." and ".." are left out. False at the end and after an error. One that a walk finds
    // listed, and never there, has ERROR_FILE_NOT_FOUND as its own.
    // The entry's memory is used again, so keep one entry for a whole walk.
    bool next(DirectoryEntry& entry);

    // A network file system stands here, and a walk that came along found it empty. So does root's walk one
    // that a program of an ordinary user serves, which is not even asked.
    bool leavesOutNetwork() const { return leavesOutNetwork_; }

    // 0 at the end of a directory that was read whole. Anything else: it was not.
    DWORD error() const { return error_; }

private:
    struct Name {
        std::uint64_t inode;
        std::uint32_t offset;
        unsigned char type;
    };

    void begin(Network network);
    DWORD read(const FolderPtr& folder, Network network);
    bool fill();
    bool hasChanged();
    bool lookAgain();
    bool nextMissingMount(DirectoryEntry& entry);
    void describeCovered(const Name& place, DirectoryEntry& entry) const;
    bool isCopied(const char* name) const;
    bool nextCopy(DirectoryEntry& entry);

    FolderPtr folder_;
    Descriptor directory_;
    DWORD error_ = 0;
    bool empty_ = false;  // what this is the root of is not walked
    bool leavesOutNetwork_ = false;
    bool finished_ = false;
    bool isRootsWalk_ = false, meetsUsersMounts_ = false;
    std::string path_;  // of names in it, for calls that take no directory
    std::uint64_t volume_ = 0;
    std::unique_ptr<char[]> buffer_;
    std::vector<Name> names_;  // of one buffer, in the order of the disk
    std::size_t at_ = 0;
    // A walk may have to look again.
    bool isWalk_ = false, mayLackNames_ = false;
    int looks_ = 1;
    timespec lookedAt_{}, written_{};             // when the last look began, and the directory's time then
    std::vector<std::size_t> met_;                // hashes of the names that were found, where some may lack,
    std::size_t metBefore_ = 0;                   // so many of them in earlier looks
    std::vector<std::string> lost_, alwaysLost_;  // listed and not there: in this look, in all before
    std::vector<std::string> missingMounts_;
    std::optional<std::vector<std::string>> onlyThose_;        // the others are not walked
    const std::vector<SnapshotView::Name>* copies_ = nullptr;  // what a snapshot keeps elsewhere
    std::size_t copiesTaken_ = 0;
};

// The same facts of one object. A link is not followed.
DWORD readEntry(std::u16string_view name, DirectoryEntry& entry);

// Names and fileIndex alone, of all but the folders in it: a tenth of the time. As many as it gets.
void forEachNumber(const Folder& folder,
                   const std::function<void(std::u16string_view name, std::uint64_t fileIndex)>& take);

}  // namespace zar
