// The one place that knows how a Windows path and a Linux path belong together.
//
// A drive letter, or the name of a volume, stands for a directory. Below it each
// name is translated by itself, and every Linux name comes back unchanged:
//   - characters that a Windows name cannot hold (\ : * ? " < > | and control
//     characters, a dot or a space at the end) become U+F000 + character;
//   - such a private character that a name really holds has U+F080 in front;
//   - a byte that is not UTF-8 becomes the lone surrogate 0xDC00 + byte.
#pragma once

#include <fcntl.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/files/folder.h"
#include "platform/types.h"

namespace zar {

class SnapshotView;

// Adds the Windows form of one Linux name. Every name has one.
void appendWindowsName(std::u16string& out, std::string_view linuxName);

// Adds the Linux form of one Windows name. False when there is none: an empty
// name, ".", "..", a character that Windows names do not hold, a lone surrogate
// that stands for no byte, or a second spelling of another name.
bool appendLinuxName(std::string& out, std::u16string_view windowsName);

// The same for names that are no part of a path: "/" and the dots mean nothing there.
bool appendAttributeName(std::string& out, std::u16string_view windowsName);

// A directory that paths are counted from.
struct Volume {
    std::u16string name;    // "C:", or a device name such as "\\?\GLOBALROOT\Device\X"
    std::string directory;  // Linux path without a slash at its end; empty for the root
    std::shared_ptr<const SnapshotView> view = {};  // of a snapshot
};

// The drive letters and named volumes of a machine. Look-ups take no lock.
class PathMap : NoCopy {
public:
    PathMap();  // C: is the root directory
    ~PathMap();

    // An empty directory takes the mapping away. Paths that were made before stay valid.
    void mapDrive(char16_t letter, std::string directory);
    void mapVolume(std::u16string_view deviceName, std::string directory,
                   std::shared_ptr<const SnapshotView> view = {});

    const Volume* drive(char16_t letter) const;  // null for a letter that stands for nothing
    std::vector<const Volume*> drives() const;   // by letter

    // The named volume that the path begins with, or null.
    const Volume* volumeOf(std::u16string_view path) const;

    // The Windows path of an absolute Linux path, by the drive whose directory is
    // deepest above it; empty when no drive holds it.
    std::u16string toWindows(std::string_view linuxPath) const;

private:
    const Volume* keep(std::u16string name, std::string directory, std::shared_ptr<const SnapshotView> view);

    std::array<std::atomic<const Volume*>, 26> letters_{};
    mutable std::shared_mutex mutex_;  // guards the two lists
    std::vector<const Volume*> named_;
    std::vector<std::unique_ptr<Volume>> kept_;  // all that ever were, for paths still in use
};

// The map in force: that of the current machine, or C: as the root directory.
const PathMap& pathMap();

// What people type: a Linux path, absolute or relative to the current directory,
// or a Windows path, which comes back as it is. For command lines, environment
// variables and options.
std::u16string windowsPathOf(std::string_view typed);

// The way back, for people: "/home/anna/f" for "C:\home\anna\f" and for "\\host\c$\home\anna\f",
// "host:/home/anna/f" when that is another computer. Patterns pass. What could steer a terminal
// becomes "?", which a shell takes for the same. What is no such path comes back as it is.
std::string typedPathOf(std::u16string_view windowsPath);
// The same of an object by its three names. Without a file space it is one of the first drive.
std::string typedPathOf(std::u16string_view fileSpace, std::u16string_view directory,
                        std::u16string_view name);

// The Linux path that a Windows path names, ready for a system call. Takes
// "C:\a\b", "\\?\C:\a\b", "\\?\Volume{...}\a", "\\host\c$\a" of this computer,
// mapped device names and relative paths. Paths beyond the kernel's 4095 bytes
// are reached through a directory that this object holds open.
//
// Who makes, changes or removes something, or copies it for others, lets no links lead on that somebody else
// may have put there a moment ago: this object then holds the folder open, and the path is a name in it.
class LinuxPath : NoCopy {
public:
    explicit LinuxPath(std::u16string_view windowsPath, Folder::Links links = Folder::Links::follow);
    // The same of a path as the system has it, always by way of its folder. When it fails, errno is set, too.
    LinuxPath(std::string_view path, Folder::Links links);

    // 0, or the code with which a call on this path fails.
    DWORD error() const { return error_; }

    // -1 with errno set, as open(2). Closed in programs that this one starts.
    int open(int flags, mode_t mode = 0) const;
    // The same to copy it for others: what somebody's link leads to would come back as theirs. No program of
    // theirs is asked, either: see mount_table.h.
    int openToCopy(int flags) const;
    Descriptor openFolder() const;  // the one that the path names, good for all that is done in it and to it
    int folder() const { return folder_; }  // that is held, for calls that take it with a name
    const char* name() const { return start_ + name_; }

    const char* c_str() const { return start_; }
    std::string_view view() const { return {start_, size_}; }

    std::u16string_view stream() const { return stream_; }  // "s" of "C:\f:s" and "C:\f:s:$DATA"
    const Volume* volume() const { return volume_; }        // null for a relative path
    bool isVolumeRoot() const { return root_; }
    bool isDevice() const { return device_; }  // "\\.\C:": the volume itself, not its root

    bool isShortened() const { return anchor_.open(); }  // good only while this object lives

    // Its directory can't be changed for another one, and its last name is never followed.
    bool isHeld() const { return held_; }

    // The path of another name in the same directory.
    std::string sibling(std::string_view linuxName) const;

private:
    void read(std::u16string_view path);
    void readServerPath(std::u16string_view path, bool verbatim);
    void append(std::string_view text);
    void appendNames(std::u16string_view names, bool verbatim);
    void takeCopy();
    void shorten();
    void hold(Descriptor folder, const std::string& name);
    bool reach(Folder::Links links);

    static constexpr std::size_t room = 512;

    char inline_[room];
    std::string long_;
    char* start_ = inline_;
    std::size_t size_ = 0;
    DWORD error_ = 0;
    Descriptor anchor_;
    int folder_ = AT_FDCWD;  // that is held, for the name that begins here:
    std::size_t name_ = 0;
    bool root_ = false;
    bool device_ = false;
    bool held_ = false;
    const Volume* volume_ = nullptr;
    std::u16string stream_;
};

}  // namespace zar
