// The disks of one backup and their volumes as files that can be written to: what is written lies in a side
// file and is gone with this object. The backup never changes.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"
#include "platform/files/descriptor.h"
#include "vm/mount/disk_volumes.h"

namespace zar {

struct DiskArea {
    std::uint64_t end = 0;
    bool hasData = true;  // else zeros alone
};

// One disk of one backup, or what else is shown as a file. It is read when somebody wants a part of it, from
// any thread.
class BackupDisk {
public:
    virtual ~BackupDisk() = default;
    virtual std::uint64_t size() const = 0;
    // All of the room, which lies within the disk.
    virtual Rc read(std::uint64_t at, std::span<std::uint8_t> room) = 0;
    // What begins there, within the disk. Where nothing was ever written nobody needs to read.
    virtual DiskArea area(std::uint64_t) { return {size()}; }
};

class WrittenDisk {
public:
    explicit WrittenDisk(std::unique_ptr<BackupDisk> backup) : backup_(std::move(backup)) {}

    // `folder` is where the side file lies; nobody finds it there.
    Rc open(const std::string& folder);

    std::uint64_t size() const { return backup_->size(); }
    Rc read(std::uint64_t at, std::span<std::uint8_t> room);
    Rc write(std::uint64_t at, std::span<const std::uint8_t> bytes);
    DiskArea area(std::uint64_t at);

private:
    static constexpr std::uint64_t pageSize = 4096;

    Rc readPage(std::uint64_t page, std::span<std::uint8_t> room, std::uint64_t inside);

    const std::unique_ptr<BackupDisk> backup_;
    std::mutex mutex_;  // guards what is written
    std::set<std::uint64_t> pages_;
    Descriptor changes_;
};

class ShownDisks {
public:
    void add(std::uint32_t number, std::unique_ptr<WrittenDisk> disk);
    // Looks for their volumes. After the last disk.
    void findVolumes();

    // One line for each volume, with tabs: the name of its file, the partition's identifier, where it begins,
    // its kind, if it has one, and the partition's label.
    const std::string& description() const { return description_; }

    // Disks and volumes; the latter have the names of findVolumes.
    std::span<const DiskVolume> files() const { return files_; }
    const DiskVolume* file(std::string_view name) const;
    // Within the file.
    Rc read(const DiskVolume& file, std::uint64_t at, std::span<std::uint8_t> room);
    Rc write(const DiskVolume& file, std::uint64_t at, std::span<const std::uint8_t> bytes);
    DiskArea area(const DiskVolume& file, std::uint64_t at);

private:
    template <class Byte, class Work>
    static Rc eachPart(const DiskVolume& file, std::uint64_t at, std::span<Byte> bytes, const Work& work);

    std::vector<ReadableDisk> readable_;
    std::vector<std::unique_ptr<WrittenDisk>> disks_;
    std::vector<DiskVolume> files_;
    std::string description_;
};

}  // namespace zar
