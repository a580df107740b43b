// A disk as QEMU shows it over a socket. Several threads read at once, each over a line of its own.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "vm/host/libvirt/libvirt.h"
#include "vm/model/disk_reader.h"

struct nbd_handle;

namespace zar {

// Of the system's libvirt, which others may use.
inline constexpr const char* forRootAlone = "only root can read its disks: try it with sudo";

void closeLine(nbd_handle* line);
Rc refusedByNbd(Rc rc);  // with what libnbd has just said on this thread

class NbdDisk {
public:
    // The name of the disk at the socket, and of the bitmap with what has changed, if it has one.
    NbdDisk(std::string socket, std::string name, std::string bitmap);

    Rc open();
    std::uint64_t size() const { return size_; }
    Rc read(std::uint64_t at, std::span<std::byte> bytes);
    // Behind it QEMU has no reader here, and gets none.
    void close();

    std::optional<Areas> used();
    std::optional<Areas> changed();  // nothing without a bitmap

private:
    using Line = std::unique_ptr<nbd_handle, Freed<&closeLine>>;
    class Reader;
    Line connect(const std::string& context) const;
    std::optional<Areas> ask(const std::string& context, bool isWanted(std::uint32_t flags));

    const std::string socket_, name_, bitmap_;
    std::uint64_t size_ = 0;
    std::mutex mutex_;
    std::condition_variable left_;
    int readers_ = 0;
    bool isClosed_ = false;
    std::vector<Line> free_;
};

}  // namespace zar
