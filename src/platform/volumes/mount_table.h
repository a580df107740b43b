// Which file systems are mounted, and where. `stat` does not tell: btrfs has no device of its own
// there, and a part of a file system can be mounted alone.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

class Descriptor;

struct MountedFileSystem {
    std::string directory;    // where it is mounted, without a slash at the end
    std::string root;         // the part of the file system that is seen there, likewise
    std::string type;         // "ext4"
    std::string source;       // "/dev/sda1"
    bool readOnly = false;    // nobody writes to it, wherever it is mounted
    std::string device = {};  // "0:57"
};

// The file system that holds a directory, then those mounted below the directory, each after the
// one that it is mounted on. What others cover is left out.
std::vector<MountedFileSystem> mountsOf(std::string_view directory);

// All that a process can reach, in the order of the system's table, covered ones too: in a container others
// than here, at other places.
std::vector<MountedFileSystem> mountsOfProcess(const std::string& process);

// The one that holds a path.
const MountedFileSystem* holderOf(std::string_view path, const std::vector<MountedFileSystem>& mounts);

// Whether a path lies on a file system that a program or another machine serves, which may have stopped: who
// looks there may wait for ever. The table of mounts alone tells.
bool mayNotAnswer(std::string_view path);

// By which an object was opened. None: that has been taken away since, or is not mounted here.
std::optional<MountedFileSystem> mountOf(int object);

// Whether a program of an ordinary user serves what is mounted, by the id that `statx` has for it; also when
// it is mounted no longer.
bool isServedByUser(std::uint64_t mount);

// Stands for the disk that a file lies on, as long as that stays mounted; 0 when there is no such file.
std::uint64_t diskOf(const std::string& path);

// Whether what is mounted on this directory holds the directory itself, and can be seen above it as well: as
// with "mount --bind / /mnt". Whoever goes on in there meets everything a second time.
bool isMountedInItself(const std::string& directory);

// The block device that is mounted in a directory, "/dev/sda1"; empty for other directories.
std::string deviceMountedAt(const std::string& directory);

// Where a block device is mounted; empty for what is none, or is not.
std::string folderOfDevice(const std::string& device);

// What is mounted of a block device, by its device number.
std::optional<MountedFileSystem> mountOfDevice(std::uint64_t number);

// The path of something in a file system as that file system counts it, "" for its top.
std::string pathInside(const MountedFileSystem& mount, std::string_view path);

// A word of such a table, or of /etc/fstab, as it is meant: a blank is written as "\040" there.
std::string wordOfMounts(std::string_view text);

// Whether a path is the directory or lies below it. An empty directory is the root.
bool isBelow(std::string_view path, std::string_view directory);

// File systems that a program of an ordinary user serves for everybody: whoever asks one may wait for ever,
// and can't even be killed. So root asks none that nobody has named, and finds what is there without it.
bool areSomeLeftToUsers();  // good to be asked often
// Also one that answers nobody but its user. The system alone is asked.
bool isLeftToUser(int directory, const char* name);
std::optional<uid_t> whoseAloneIs(std::string_view directory);  // what is mounted there

struct MountOfUser {
    std::string directory;
    std::string number;  // of its connection, as the kernel has it
};
std::vector<MountOfUser> mountsLeftToUsers();

// The same directory, without what is mounted in it.
Descriptor withoutMounts(int directory);

}  // namespace zar
