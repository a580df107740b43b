// A volume opened as a device: "\\.\C:". Serves the requests of DeviceIoControl.
#pragma once

#include <memory>

#include "platform/files/descriptor.h"
#include "platform/names/path_map.h"
#include "platform/processes/handles.h"

namespace zar {

class VolumeDevice : public StreamObject {
public:
    VolumeDevice(Descriptor root, Descriptor device) : root_(std::move(root)), device_(std::move(device)) {}

    // The bytes of the block device under the file system, where there is one.
    bool read(std::span<BYTE> room, DWORD& count) override;
    bool write(std::span<const BYTE> bytes, DWORD& count) override;

    bool flush();  // all that its file system still has in memory

    // The length in bytes; false with 1 when the volume is no device of its own.
    bool length(std::uint64_t& bytes) const;

    // One handle at a time, among all processes that ask this way.
    bool lock();
    bool unlock();

    Descriptor& device() { return device_; }

private:
    Descriptor root_;    // the volume's directory
    Descriptor device_;  // closed when there is none
};

// Null with the last error set.
std::shared_ptr<KernelObject> openVolumeDevice(const LinuxPath& path, DWORD access);

}  // namespace zar
