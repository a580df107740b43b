/*
 * Makes the files of new disks and writes a guest's bytes straight to their places in them.
 * makeDisk() has a storage pool or qemu-img create the file, and layOut() then gives it its
 * clusters or its room if asked to. NewDisk::open() loads the first table of a qcow2 file once, so
 * the tables have to be there by then; eachRun() uses it to turn a place on the disk into places
 * in the file, for reads and writes alike. What was made is handed to rememberNew(), and
 * isExchanged() is asked before a file is opened, removed or accepted as finished.
 */
#include "vm/host/disks/new_disk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <utility>

#include "base/codes.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disk_layout.h"
#include "vm/host/disks/made_disks.h"
#include "vm/host/libvirt/xml_tree.h"

namespace zar {
namespace {

using qcow2::numberAt;

// Fewer bytes than asked for are a failure too, so no caller works with a table that is half
// filled.
bool readAll(const Descriptor& file, std::span<unsigned char> room, std::uint64_t at) {
    DWORD count = 0;
    return file.read(room, count, &at) && count == room.size();
}

// Others tell only in words that a disk is full.
Rc notMade(const std::string& file, Rc rc) {
    // Looks for the system's own words for ENOSPC in the last failure; without them the caller's
    // rc stays as it is.
    const bool isFull = lastFailure().find(std::strerror(ENOSPC)) != std::string::npos;
    return isFull ? failure(rc::diskFull, file + " gets no room") : rc;
}

Descriptor openNew(const std::string& file) {
    Descriptor opened = openToChange(file);
    // Asks about the descriptor and not just the name, so the answer concerns the very file that
    // gets written. An exchanged one is returned as a Descriptor that isn't open.
    return opened.open() && isExchanged(file, opened) ? Descriptor() : std::move(opened);
}

Rc layOut(const std::string& file, const std::string& format, std::uint64_t size, Layout layout) {
    std::error_code error;
    // A raw disk has no tables, so there only a thick layout leaves work to do. A block device has
    // its room already and is left out of isThick.
    const bool hasTables = format == "qcow2" && layout != Layout::later;
    const bool isThick = layout == Layout::thick && std::filesystem::is_regular_file(file, error);
    if (!hasTables && !isThick) return {};
    const Descriptor open = openNew(file);
    if (hasTables)
        if (const Rc rc = layOutDisk(open, file, size); rc.failed()) return rc;
    if (!isThick) return {};
    // Comes after the tables, because the room is reserved up to where the file ends by now.
    // posix_fallocate returns its error and leaves errno alone.
    const int failed =
        open.open() ? posix_fallocate(open.number(), 0, lseek(open.number(), 0, SEEK_END)) : errno;
    if (failed == 0) return {};
    return failure(failed == ENOSPC ? rc::diskFull : rc::writeFailed, file + " gets no room");
}

}  // namespace

// A slash in the name would lead into another folder, so "a/b" becomes "a_b". Links are not
// followed: one that leads nowhere still takes its name. The name is free only at this moment;
// O_EXCL in makeDisk() notices if somebody was faster.
std::string freeName(const std::string& folder, std::string name, const std::string& ending) {
    std::ranges::replace(name, '/', '_');
    std::string file = folder + '/' + name + ending;
    std::error_code hidden;
    for (int i = 2; exists(std::filesystem::symlink_status(file, hidden)); ++i)
        file = folder + '/' + name + '-' + std::to_string(i) + ending;
    return file;
}

// A file that was exchanged is not ours to delete and stays. Otherwise libvirt deletes the volume
// if it knows one; if that fails, the file is removed here, but only a regular one, so that no
// device node goes.
void removeDisk(virConnect* connection, const std::string& file) {
    const Descriptor found(::open(file.c_str(), O_PATH | O_CLOEXEC));
    if (found.open() && isExchanged(file, found)) return;
    (void)forgetMade(connection, file);
    const StorageVolume volume(virStorageVolLookupByPath(connection, file.c_str()));
    if (volume && virStorageVolDelete(volume.get(), 0) == 0) return;
    std::error_code error;
    if (std::filesystem::is_regular_file(file, error)) (void)removeFile(file);
}

Rc makeVolume(virStoragePool* pool, const std::string& file, const std::string& format, std::uint64_t size,
              const XmlNode& encryption) {
    XmlTree tree("<volume/>");
    XmlNode root = tree.root();
    // Without a slash rfind gives npos, and npos + 1 is 0: the whole name is taken.
    root.add("name").setText(file.substr(file.rfind('/') + 1));
    root.add("capacity").set("unit", "bytes").setText(std::to_string(size));
    // Nothing is reserved here; layOut() does that for thick disks.
    root.add("allocation").setText("0");
    XmlNode target = root.add("target");
    target.add("format").set("type", format);
    // Older qcow2 files keep no bitmaps: it could not be told later what has changed.
    if (format == "qcow2") target.add("compat").setText("1.1");
    target.add(encryption);
    // May run twice, the second time after the pool was refreshed. Only the handle is freed at
    // once, the volume stays.
    const auto make = [&] {
        return bool(StorageVolume(virStorageVolCreateXML(pool, tree.text().c_str(), 0)));
    };
    // The pool may still know a file that somebody has deleted.
    if (!make() && (virStoragePoolRefresh(pool, 0) < 0 || !make())) return notMade(file, failure());
    // O_PATH needs no right to read the file, which may belong to another user.
    rememberNew(file, Descriptor(::open(file.c_str(), O_PATH | O_CLOEXEC)));
    return {};
}

Rc makeDisk(virConnect* connection, const Datastore& datastore, const std::string& file,
            const std::string& format, std::uint64_t size, Layout layout) {
    const StoragePool pool(datastore.isPool() ? virStoragePoolLookupByName(connection, datastore.name.c_str())
                                              : nullptr);
    // A pool that keeps files is passed over when others may exchange the file: then it is made
    // here, under a descriptor that stays open. The same happens when the pool isn't found.
    if (pool && !(datastore.keepsFiles() && othersMayExchange(file))) {
        if (const Rc rc = makeVolume(pool.get(), file, format, size, {}); rc.failed()) return rc;
        return layOut(file, format, size, layout);
    }
    // With O_EXCL neither a file that is there nor a link is taken over.
    const Descriptor made = openToChange(file, O_CREAT | O_EXCL);
    if (!made.open()) return failure(rc::writeFailed, file + " can't be made");
    rememberNew(file, made);
    // Leads qemu-img to the file that is open here, whatever its name means by then. The process
    // number is spelled out because "self" would be qemu-img, and made has to stay open until that
    // has ended.
    const std::string place = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(made.number());
    if (const Rc rc =
            runQemu({"qemu-img", "create", "-q", "-f", format, place, std::to_string(size)}, rc::writeFailed);
        rc.failed())
        return notMade(file, rc);
    if (pool) (void)virStoragePoolRefresh(pool.get(), 0);
    return layOut(file, format, size, layout);
}

Rc NewDisk::open(const std::string& file, const std::string& format) {
    name_ = file;
    file_ = openNew(file);
    if (!file_.open()) return failure(rc::writeFailed, file + " can't be opened");
    if (format == "qcow2") return readTables();
    // Seeking also finds the size of a block device, for which fstat gives 0.
    const off_t end = lseek(file_.number(), 0, SEEK_END);
    size_ = static_cast<std::uint64_t>(std::max<off_t>(end, 0));
    return {};
}

//   0  "QFI" 0xfb        24  size of the disk       40  where the first table lies: it names the
//  20  bits of a cluster 36  entries of that table      others, and they the clusters
Rc NewDisk::readTables() {
    std::array<unsigned char, 48> head{};
    // Clusters of 512 bytes up to 2 MiB. The limits are checked before bits is used for a shift
    // and count for an allocation, as both come from the file.
    constexpr std::uint64_t fewestBits = 9, mostBits = 21, mostTables = 1 << 22;
    const bool isRead = readAll(file_, head, 0) && numberAt(&head[0], 4) == qcow2::magic;
    const std::uint64_t bits = numberAt(&head[20], 4), count = numberAt(&head[36], 4);
    if (!isRead || bits < fewestBits || bits > mostBits || count > mostTables)
        return failure(rc::writeFailed, name_ + " is no new disk");
    clusterSize_ = std::uint64_t{1} << bits;
    size_ = numberAt(&head[24], 8);
    std::vector<unsigned char> entries(count * qcow2::entrySize);
    if (!readAll(file_, entries, numberAt(&head[40], 8)))
        return failure(rc::writeFailed, name_ + " can't be read");
    // The mask takes the flags away and leaves the offset. 0 stays for a table that isn't there,
    // and runAt() finds no place under it.
    for (std::size_t at = 0; at < entries.size(); at += qcow2::entrySize)
        tables_.push_back(numberAt(&entries[at], qcow2::entrySize) & qcow2::placeInEntry);
    return {};
}

// With clusters of 64 KiB, 100000 bytes at 70000 begin 4464 bytes into cluster 1 and touch two
// clusters. If these adjoin in the file, the run has 131072 bytes, of which 126608 are left behind
// the start, and all 100000 are returned as one run.
NewDisk::Run NewDisk::runAt(std::uint64_t at, std::uint64_t wanted) const {
    if (at >= size_) return {};
    // A request across the end is cut here. eachRun() then asks again at the end, gets nothing and
    // fails.
    wanted = std::min(wanted, size_ - at);
    if (clusterSize_ == 0) return {at, wanted};
    const std::uint64_t perTable = clusterSize_ / qcow2::entrySize, cluster = at / clusterSize_,
                        first = cluster % perTable;
    if (cluster / perTable >= tables_.size() || tables_[cluster / perTable] == 0) return {};
    // 64 entries at once cover 4 MiB with clusters of 64 KiB; eachRun() comes back for more.
    std::array<unsigned char, 64 * qcow2::entrySize> entries;
    const std::uint64_t count = std::min({entries.size() / qcow2::entrySize, perTable - first,
                                          (at % clusterSize_ + wanted + clusterSize_ - 1) / clusterSize_});
    if (!readAll(file_, std::span(entries).first(count * qcow2::entrySize),
                 tables_[cluster / perTable] + first * qcow2::entrySize))
        return {};
    Run run;
    for (std::uint64_t i = 0; i < count; ++i) {
        const std::uint64_t entry = numberAt(&entries[i * qcow2::entrySize], qcow2::entrySize),
                            place = entry & qcow2::placeInEntry;
        // The run ends at the first cluster that has no place, is flagged or doesn't follow the
        // one before. If that is the very first, there is no run.
        if (place == 0 || (entry & qcow2::unlikeData) || (i > 0 && place != run.place + run.length)) break;
        if (i == 0) run.place = place;
        run.length += clusterSize_;
    }
    if (run.length == 0) return {};
    const std::uint64_t before = at % clusterSize_;
    return {run.place + before, std::min(run.length - before, wanted)};
}

template <class Bytes, class Move>
Rc NewDisk::eachRun(std::uint64_t at, Bytes bytes, Move move) const {
    while (!bytes.empty()) {
        const Run run = runAt(at, bytes.size());
        if (run.length == 0) return failure(rc::writeFailed, name_ + " has no place for some of the data");
        // pread and pwrite may move less than they were given, so the rest is tried again. Moving
        // nothing ends it, or the loop would never end.
        for (std::size_t done = 0; done < run.length;) {
            const ssize_t moved =
                move(bytes.subspan(done, run.length - done), static_cast<off_t>(run.place + done));
            if (moved <= 0)
                return failure(errno == ENOSPC ? rc::diskFull : rc::writeFailed, name_ + " can't be written");
            done += static_cast<std::size_t>(moved);
        }
        at += run.length;
        bytes = bytes.subspan(run.length);
    }
    return {};
}

// pwrite gets its place with each call and leaves the file's own position alone, so threads don't
// disturb each other.
Rc NewDisk::write(std::uint64_t at, std::span<const std::byte> bytes) {
    const Rc rc = eachRun(at, bytes, [&](auto part, off_t place) {
        return pwrite(file_.number(), part.data(), part.size(), place);
    });
    // On its way to the disk while the next data comes: else all of that is left for the end.
    constexpr std::uint64_t portion = 32 << 20;
    // Each write gets a stretch of the total for itself, so a mark at a multiple of 32 MiB is
    // crossed by just one of them. From 33000000, a write of 1000000 bytes crosses 33554432 and
    // starts the transfer.
    const std::uint64_t before = written_.fetch_add(bytes.size());
    // A length of 0 means up to the end of the file. This only starts the writing; close() still
    // needs its fsync.
    if (before / portion != (before + bytes.size()) / portion)
        (void)sync_file_range(file_.number(), 0, 0, SYNC_FILE_RANGE_WRITE);
    return rc;
}
Rc NewDisk::read(std::uint64_t at, std::span<std::byte> bytes) {
    return eachRun(at, bytes, [&](auto part, off_t place) {
        return pread(file_.number(), part.data(), part.size(), place);
    });
}

Rc NewDisk::close() {
    if (!file_.open()) return {};
    const bool isThere = fsync(file_.number()) == 0;
    struct stat about {};
    // A deleted file takes writes and fsync without complaint; only its count of links tells. It
    // has to be read while the descriptor is open.
    const bool isRemoved = fstat(file_.number(), &about) == 0 && about.st_nlink == 0;
    const bool isClosed = file_.close();
    if (isRemoved) return failure(rc::writeFailed, name_ + " was deleted while it was written");
    // The name is opened anew, to see whether it still leads to the file that was made.
    if (isExchanged(name_, Descriptor(::open(name_.c_str(), O_PATH | O_CLOEXEC))))
        return failure(rc::writeFailed, name_ + " was exchanged while it was written");
    return isThere && isClosed ? Rc() : failure(rc::writeFailed, name_ + " can't be written");
}

}  // namespace zar
