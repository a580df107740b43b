// What Windows would keep for the engine lives in one directory, the machine:
//
//   computer-name     names every file space on the server; never changes by itself
//   drives            one line a drive: "D: /srv/data"
//   mounts            file systems that were seen below the drives
//   missed-mounts     those of them that are gone, as people were told
//   pending-renames   renames and deletions for the next start
//   streams/          named streams that are too large for an extended attribute
//   registry, ...     see registry.h and its neighbours
//
// The program opens its machine once and holds a Present<Machine> for it.
// Without one, C: is the root directory and nothing is remembered.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_set>

#include "platform/current.h"
#include "platform/names/path_map.h"
#include "platform/types.h"

namespace zar {

class MountMemory;

class Machine : NoCopy {
public:
    // Takes a Linux path; makes the directory and what it lacks.
    explicit Machine(std::string directory);
    ~Machine();

    // 0, or the Win32 code that kept the directory from being made or read.
    DWORD error() const { return error_; }

    const std::string& directory() const { return directory_; }
    std::string file(std::string_view name) const { return directory_ + "/" + std::string(name); }

    // At most 15 characters, upper case. Setting it is an administrator's decision.
    std::u16string computerName() const;
    bool setComputerName(std::u16string_view name);
    // Another computer's name, for this process only: what that one called its own is then ours.
    void goBy(std::u16string_view name);

    PathMap& paths() { return paths_; }
    bool saveDrives() const;  // keeps the drive letters as they are now

    // On from the start: a name means exactly the object spelled so. Off, a name
    // that does not exist is looked for in every spelling.
    bool caseSensitive() const { return caseSensitive_.load(std::memory_order_relaxed); }
    void setCaseSensitive(bool on) { caseSensitive_.store(on, std::memory_order_relaxed); }

    // Hands a text to PlatformNotices unless it had that text before.
    void noticeOnce(std::u16string_view text);

    MountMemory& mounts() { return *mounts_; }
    MountMemory& missedMounts() { return *missedMounts_; }  // those that are gone, as people know

private:
    void readDrives();
    void readComputerName();

    std::string directory_;
    DWORD error_ = 0;
    PathMap paths_;
    mutable std::mutex nameMutex_;
    std::u16string computerName_;
    std::atomic<bool> caseSensitive_{true};
    std::mutex noticesMutex_;
    std::unordered_set<std::u16string> notices_;
    std::unique_ptr<MountMemory> mounts_, missedMounts_;
};

// Differs after each start of the machine: what lives no longer, such as a mount, is noted with it.
std::u16string runOfMachine();

// What the platform layer has to tell people but no call can answer: a file
// system that keeps no extended attributes, a mount that is missing. Each is
// told once. With nobody present it goes nowhere.
class PlatformNotices {
public:
    virtual ~PlatformNotices() = default;
    virtual void notice(std::u16string_view text) = 0;
};

// Replaces a file whole: written beside it, synced, renamed. After a kill it is
// old or new. Answers 0 or a Win32 code; mode is that of the new file.
DWORD replaceFile(const std::string& linuxPath, std::string_view content, unsigned mode = 0644);

// Answers 0 or a Win32 code.
DWORD readWholeFile(const std::string& linuxPath, std::string& content);

}  // namespace zar
