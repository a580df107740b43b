/*
 * Lays writes over a backup disk and shows disks and their volumes as files. A WrittenDisk keeps
 * changed pages whole in a side file, at the offsets they have on the disk, and notes their
 * numbers in a set; reads take those pages from there and the rest from the backup. ShownDisks
 * turns a place in a file into places on disks through the file's parts. Volumes are searched for
 * on the disks added so far, so findVolumes has to come last.
 */
#include "vm/agent/shown_disks.h"

#include <fcntl.h>

#include <algorithm>

#include "base/codes.h"
#include "base/text/format.h"

namespace zar {

// --- WrittenDisk ---

Rc WrittenDisk::open(const std::string& folder) {
    // O_TMPFILE gives a file without a name, so the system drops it once its descriptor is closed,
    // even if the process is killed.
    changes_ = Descriptor(::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    return changes_.open() ? rc::success : rc::accessDenied;
}

Rc WrittenDisk::readPage(std::uint64_t page, std::span<std::uint8_t> room, std::uint64_t inside) {
    const std::uint64_t at = page * pageSize + inside;
    if (!pages_.contains(page)) return backup_->read(at, room);
    DWORD count = 0;
    return changes_.read(room, count, &at) && count == room.size() ? rc::success : rc::systemError;
}

Rc WrittenDisk::read(std::uint64_t at, std::span<std::uint8_t> room) {
    const std::uint64_t end = at + room.size();
    {
        const std::lock_guard lock(mutex_);
        const auto first = pages_.lower_bound(at / pageSize);
        // If no changed page begins before the end, the backup answers alone and the lock isn't
        // held meanwhile. A read of 100 bytes at 5000 looks from page 1 on: page 1 begins at 4096,
        // before 5100, so pages are mixed; page 2 at 8192 would not matter.
        if (first != pages_.end() && *first * pageSize < end) {
            while (at < end) {
                const std::uint64_t inside = at % pageSize, count = std::min(pageSize - inside, end - at);
                if (const Rc rc = readPage(at / pageSize, room.first(count), inside); rc.failed()) return rc;
                room = room.subspan(count);
                at += count;
            }
            return {};
        }
    }
    return backup_->read(at, room);
}

Rc WrittenDisk::write(std::uint64_t at, std::span<const std::uint8_t> bytes) {
    const std::lock_guard lock(mutex_);
    while (!bytes.empty()) {
        // The last page may be shorter. With a size of 10000, a write at 9000 has page 2, inside
        // 808, start 8192 and whole 1808.
        const std::uint64_t page = at / pageSize, inside = at % pageSize, start = page * pageSize,
                            whole = std::min(pageSize, size() - start);
        const std::size_t count = std::min<std::uint64_t>(whole - inside, bytes.size());
        std::vector<std::uint8_t> content(whole);
        // A page in the set is read from the side file alone, so the bytes around a partial write
        // must be brought in first.
        if (count < whole)
            if (const Rc rc = readPage(page, content, 0); rc.failed()) return rc;
        std::copy_n(bytes.begin(), count, content.begin() + static_cast<std::ptrdiff_t>(inside));
        DWORD written = 0;
        if (!changes_.write(content, written, &start)) return rc::diskFull;
        // Noted after its content is stored, so a page whose first write fails is still read from
        // the backup.
        pages_.insert(page);
        bytes = bytes.subspan(count);
        at += count;
    }
    return {};
}

DiskArea WrittenDisk::area(std::uint64_t at) {
    DiskArea area = backup_->area(at);
    // Such an area is read anyway, and read() finds the changed pages itself; only areas of zeros
    // must be cut where something was written.
    if (area.hasData) return area;
    const std::lock_guard lock(mutex_);
    const auto page = pages_.lower_bound(at / pageSize);
    if (page == pages_.end() || *page * pageSize >= area.end) return area;
    // With zeros up to 1 MiB and page 3 written, the answer at 0 is zeros up to 12288, and at
    // 12288 data up to 16384.
    return *page * pageSize > at ? DiskArea{*page * pageSize, false}
                                 : DiskArea{std::min((*page + 1) * pageSize, size())};
}

// --- ShownDisks ---

void ShownDisks::add(std::uint32_t number, std::unique_ptr<WrittenDisk> disk) {
    // The pointer stays good while disks_ grows, since the vector moves the owners and not the
    // disks.
    WrittenDisk* const readable = disk.get();
    readable_.push_back(
        {number, readable->size(), [readable](std::uint64_t at, std::span<std::uint8_t> room) {
             return at <= readable->size() && room.size() <= readable->size() - at &&
                    readable->read(at, room).ok();
         }});
    // The size before the push_back below is the index this disk gets.
    files_.push_back({formatNarrow("disk%u", number), {}, {{disks_.size(), 0, readable->size()}}});
    disks_.push_back(std::move(disk));
}

void ShownDisks::findVolumes() {
    for (DiskVolume& volume : zar::findVolumes(readable_)) {
        description_ += volume.name + '\t' + volume.partition + '\t' +
                        std::to_string(volume.parts.empty() ? 0 : volume.parts.front().at) + '\t' +
                        std::string(volume.kind) + '\t' + volume.partitionLabel + '\n';
        if (!file(volume.name)) files_.push_back(std::move(volume));
    }
}

const DiskVolume* ShownDisks::file(std::string_view name) const {
    const auto found = std::ranges::find(files_, name, &DiskVolume::name);
    return found == files_.end() ? nullptr : &*found;
}

template <class Byte, class Work>
Rc ShownDisks::eachPart(const DiskVolume& file, std::uint64_t at, std::span<Byte> bytes, const Work& work) {
    for (const VolumePart& part : file.parts) {
        if (bytes.empty()) break;
        // Here `at` counts from the beginning of the part. With parts of 100 and 200 bytes, 150
        // skips the first and becomes 50 in the second.
        if (at >= part.size) {
            at -= part.size;
            continue;
        }
        const std::size_t count = std::min<std::uint64_t>(part.size - at, bytes.size());
        if (const Rc rc = work(part.disk, part.at + at, bytes.first(count)); rc.failed()) return rc;
        bytes = bytes.subspan(count);
        at = 0;
    }
    return {};
}

Rc ShownDisks::read(const DiskVolume& file, std::uint64_t at, std::span<std::uint8_t> room) {
    return eachPart(file, at, room, [&](std::size_t disk, std::uint64_t place, std::span<std::uint8_t> part) {
        return disks_[disk]->read(place, part);
    });
}

DiskArea ShownDisks::area(const DiskVolume& file, std::uint64_t at) {
    std::uint64_t before = 0;
    for (const VolumePart& part : file.parts) {
        if (const std::uint64_t inside = at - before; inside < part.size) {
            DiskArea area = disks_[part.disk]->area(part.at + inside);
            // The disk's end is turned into one of the file and cut at the part. A part of 500
            // bytes at 1000, with 200 before it, and an area that ends at 5000 give 200 +
            // min(4000, 500) = 700.
            area.end = before + std::min(area.end - part.at, part.size);
            return area;
        }
        before += part.size;
    }
    return {before};
}

Rc ShownDisks::write(const DiskVolume& file, std::uint64_t at, std::span<const std::uint8_t> bytes) {
    return eachPart(file, at, bytes,
                    [&](std::size_t disk, std::uint64_t place, std::span<const std::uint8_t> part) {
                        return disks_[disk]->write(place, part);
                    });
}

}  // namespace zar
