// A new disk for a machine that comes back. Its clusters are laid out before there is data, so each byte goes
// straight to its place in the file, which stays sparse.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "vm/host/disks/datastores.h"
#include "vm/host/disks/open_disk.h"
#include "vm/host/libvirt/xml_tree.h"

namespace zar {

// A file that is not there yet: "web-vda.qcow2", "web-vda-2.qcow2".
std::string freeName(const std::string& folder, std::string name, const std::string& ending);
// Of a file's clusters: later by QEMU, where there is data; thick ones take their room on the disk at once.
enum class Layout : std::uint8_t { now, later, thick };
Rc makeVolume(virStoragePool* pool, const std::string& file, const std::string& format, std::uint64_t size,
              const XmlNode& encryption);  // none for a plain one
// Through the pool when there is one: then the file belongs to whom QEMU works for.
Rc makeDisk(virConnect* connection, const Datastore& datastore, const std::string& file,
            const std::string& format, std::uint64_t size, Layout layout = Layout::now);
void removeDisk(virConnect* connection, const std::string& file);

class NewDisk final : public OpenDisk {
public:
    Rc open(const std::string& file, const std::string& format);
    std::uint64_t size() const override { return size_; }
    Rc write(std::uint64_t at, std::span<const std::byte> bytes) override;
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override;
    Rc close() override;

private:
    struct Run {  // of bytes that follow each other in the file, too
        std::uint64_t place = 0, length = 0;
    };
    Rc readTables();
    Run runAt(std::uint64_t at, std::uint64_t wanted) const;  // none where the file has no place
    template <class Bytes, class Move>
    Rc eachRun(std::uint64_t at, Bytes bytes, Move move) const;

    std::string name_;
    Descriptor file_;
    std::uint64_t size_ = 0;
    std::atomic<std::uint64_t> written_ = 0;  // bytes
    std::uint64_t clusterSize_ = 0;           // 0 for a raw disk: its bytes lie in their order
    std::vector<std::uint64_t> tables_;       // where those lie that name the clusters
};

}  // namespace zar
