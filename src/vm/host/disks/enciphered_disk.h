// A new disk that is enciphered. Only libvirt has its secret: it makes the file, and QEMU writes to it, in a
// machine that never runs and has nothing but this disk.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "vm/host/disks/datastores.h"
#include "vm/host/disks/nbd_disk.h"
#include "vm/host/disks/open_disk.h"
#include "vm/host/machines/machine_disks.h"

namespace zar {

// `encryption` names the secret.
Rc makeEnciphered(virConnect* connection, const Datastore& datastore, const std::string& file,
                  const std::string& format, std::uint64_t size, const XmlNode& encryption);

class EncipheredDisk final : public OpenDisk {
public:
    ~EncipheredDisk() override;

    Rc open(virDomain* machine, const MachineDisk& disk);  // it is off, and nobody starts it meanwhile
    std::uint64_t size() const override { return size_; }
    Rc write(std::uint64_t at, std::span<const std::byte> bytes) override;
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override;
    Rc close() override;

private:
    Rc show(const MachineDisk& disk, const std::string& socket) const;
    Rc ask(const std::string& command, std::string& answer) const;

    Domain machine_;
    std::uint64_t size_ = 0;
    std::mutex mutex_;
    std::unique_ptr<nbd_handle, Freed<&closeLine>> line_;
};

}  // namespace zar
