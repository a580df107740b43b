// A volume below its file system: a block device, or a file that holds what a device would. Calls answer
// 0 or a Win32 code.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/names/path_map.h"
#include "platform/types.h"
#include "platform/volumes/disks/used_space.h"
#include "platform/volumes/mount_table.h"

namespace zar {

// Whether a name that leads nowhere is that of a missing device, and not of a new file.
inline bool isDeviceName(std::string_view path) {
    return path.starts_with("/dev/") && !path.starts_with("/dev/shm/");
}

class RawVolume : NoCopy {
public:
    ~RawVolume();  // nothing is left of a new file that was not finished

    // Alone: nobody has it mounted or otherwise in use, and nobody can while this object lives.
    enum class Access : std::uint8_t { read, readAlone, writeAlone };
    // ERROR_SHARING_VIOLATION, ERROR_DIRECTORY, or ERROR_NOT_SUPPORTED for what is neither device nor file.
    DWORD open(const std::string& path, Access access);
    // A new file for its owner alone, of this length. It takes its name when `finish` is called, also from
    // one that was there before.
    DWORD create(const std::string& path, std::uint64_t size);

    bool isDevice() const { return isDevice_; }
    bool isFileOfOthers() const;  // who could read what is written to it
    // Its path() opens this one again when this object is gone, whatever the name leads to by then.
    Descriptor reference() const;
    std::uint64_t size() const { return size_; }
    // Where it is mounted, if it is a device.
    std::optional<MountedFileSystem> mount() const;
    // "ext4" (for its ancestors, too), "xfs", "btrfs", "zfs"; empty for others and for none.
    std::string fileSystem() const;
    // The number that such a file system has got for itself, as text; empty for others.
    std::string uuid() const;
    // Whether its file system lies on other disks as well, as btrfs may; and all of them that are here.
    bool isPartOfMore() const;
    std::vector<std::string> disksTogether() const;
    // All that a copy needs. What the file system does not tell, or only after it was mended, is used, and
    // so are gaps up to this size.
    void usedSpace(std::uint64_t gap, std::vector<ByteRange>& used) const;

    // The next bytes that will be read.
    void announce(const ByteRange& range) const;
    DWORD read(std::uint64_t at, std::span<BYTE> room) const;  // all of the room, or ERROR_HANDLE_EOF
    DWORD write(std::uint64_t at, std::span<const BYTE> bytes) const;
    DWORD zero(const ByteRange& range) const;
    DWORD sync() const;  // what was written is on the disk
    DWORD finish();      // all is written

private:
    bool isAttached() const;

    Descriptor descriptor_;
    std::optional<const LinuxPath> place_;  // of a new file
    std::string unfinished_;                // its name until then, where it must have one
    bool isDevice_ = false;
    std::uint64_t size_ = 0;
};

// A file as a block device, which goes when nobody has it open or mounted any more. `file` may be a device as
// well. `name` is shown in the machine's list of such devices. Closed, with errno set, where there are none;
// else `device` gets its path.
enum class LoopUse : bool { readOnly, readWrite };
Descriptor attachLoop(int file, const std::string& name, LoopUse use, std::string& device);

}  // namespace zar
