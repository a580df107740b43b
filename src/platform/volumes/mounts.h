// Which of the file systems mounted below a drive a walk enters, and which were
// there once. Local ones belong to the drive, and network file systems from the day on
// which a walk began on them. Others, and pseudo file systems, are empty directories for
// a walk unless a drive letter leads into them. One that was seen and is gone can't be
// read; it never looks empty.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/names/path_map.h"
#include "platform/types.h"

namespace zar {

// passing: local, and not expected back
enum class FileSystemKind { local, passing, pseudo, network };

FileSystemKind fileSystemKind(int descriptor);
bool isOnNetwork(std::u16string_view file);

// Whether a walk that came from `volume` lists the directory behind the descriptor, which is of this kind.
bool isWalked(int descriptor, FileSystemKind kind, const Volume* volume);

// Whether a machine's backup that somebody looks into begins at this directory.
bool beginsBackup(int directory);

// "media" of "/run/media/anna" below "/run".
std::string firstNameBelow(std::string_view directory, std::string_view path);

class MountMemory {
public:
    explicit MountMemory(std::string file);  // one path a line
    ~MountMemory();
    DWORD error() const { return error_; }  // 0, or why nobody knows what was seen

    // Paths are spelled as a walk spells them, without a slash at the end.
    void remember(std::string_view path);
    void rememberMountOf(const std::string& directory);  // unless it lies on the root, or on one that passes
    void forget(std::string_view path);                  // it is gone for good
    bool knows(std::string_view path) const;
    std::vector<std::string> allBelow(std::string_view directory) const;
    std::vector<std::string> namesIn(std::string_view directory) const;
    std::vector<std::string> namesTowards(std::string_view directory) const;  // also of those deeper in it

    // The file system that the path lies on, or below, and that is not mounted now. Empty when none is
    // missing.
    std::string missingOne(std::string_view path) const;
    bool isMissing(std::string_view path) const { return !missingOne(path).empty(); }

private:
    using Paths = std::vector<std::string>;

    DWORD read(Paths& paths) const;
    // Lets a function change what all processes of this machine have seen; when it answers
    // true, that is kept.
    void change(auto change);
    void use(Paths paths);  // under the mutex

    const std::string file_;
    DWORD error_ = 0;
    std::mutex mutex_;
    bool stored_ = true;  // the file holds all that this process has seen
    std::atomic<const Paths*> paths_;
    std::vector<std::unique_ptr<Paths>> kept_;  // readers take no lock
};

}  // namespace zar
