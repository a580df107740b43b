/*
 * Opens disk files and lends them out as handles whose reads and writes count in offsets of the
 * disk, not of the file. Opening picks an OpenVhdx or an OpenPlainDisk and wraps it in a handle;
 * the later calls find the object again through onDisk or onVhdx. A disk starts detached and
 * read-only: reads need it attached, writes need it attached and writable, and attaching is what
 * normally brings about both. Detaching syncs a writable disk, and the last close of the handle
 * closes its files. The table near the end offers the functions by name to those who load the
 * library.
 */
#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>

#include "base/codes.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/disk_chain.h"
#include "disks/vhdx/plain_disk.h"
#include "disks/vhdx/virtual_disk_api.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/open_file.h"

namespace zar {
namespace {

// Looks the result up in a small table. One that has no row becomes ERROR_GEN_FAILURE, so a new
// kind of failure can't pass for success; give it a row only if callers must tell it apart.
DWORD codeOf(Rc rc) {
    constexpr struct {
        Rc rc;
        DWORD code;
    } rows[] = {
        {rc::success, ERROR_SUCCESS},
        {rc::notFound, ERROR_FILE_NOT_FOUND},
        {rc::accessDenied, ERROR_ACCESS_DENIED},
        {rc::alreadyExists, ERROR_FILE_EXISTS},
        {rc::invalidParameter, ERROR_INVALID_PARAMETER},
        {rc::diskFull, ERROR_DISK_FULL},
        {rc::readFailed, ERROR_READ_FAULT},
        {rc::writeFailed, ERROR_WRITE_FAULT},
        {rc::ioFailure, ERROR_FILE_CORRUPT},
        {rc::parentDiskMissing, ERROR_VHD_PARENT_VHD_NOT_FOUND},
    };
    const auto* const found = std::ranges::find(rows, rc, [](const auto& row) { return row.rc; });
    return found == std::end(rows) ? ERROR_GEN_FAILURE : found->code;
}

// An open disk. Its handle is read and written as that of a file of the disk's size. Nothing is written to a
// file before somebody asks for it.
class OpenDisk : public OpenFile {
public:
    // Both formats reopen their file for writing here and keep the read-only one if that fails.
    // Once it has worked, further calls do nothing.
    virtual Rc makeWritable() = 0;
    virtual Rc sync() = 0;
    virtual const std::u16string& path() const = 0;
    virtual DiskSizes sizes() const = 0;
    // Stays false for plain disks, which have no chain; OpenVhdx looks at its own.
    virtual bool lacksParent() const { return false; }

    // Reads at the given place, or at position_ when there is none, and only in that second case
    // moves position_. A read at or behind the end succeeds with a count of 0, as with a file.
    bool readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) override {
        const std::lock_guard lock(mutex_);
        const std::uint64_t from = at ? *at : position_, size = diskSize();
        if (!attached_) return fail(ERROR_NOT_READY);
        // Cuts the read at the end of the disk: with 1000 bytes, a read of 512 from 900 gets 100.
        // The comparison comes first because size - from would wrap for a place behind the end.
        const std::size_t there = from >= size ? 0 : std::min<std::uint64_t>(room.size(), size - from);
        // A place behind the end is pulled back to the end, so that the empty read still names an
        // offset within the disk.
        if (const Rc rc = readDisk(std::min(from, size), room.first(there)); rc.failed())
            return fail(codeOf(rc));
        count = static_cast<DWORD>(there);
        if (!at) position_ += there;
        return true;
    }
    // Unlike a read, a write is not cut at the end of the disk: it is handed on whole, and
    // writeDisk decides whether it fits. A disk that is detached and one that is read-only both
    // answer ERROR_WRITE_PROTECT.
    bool writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) override {
        const std::lock_guard lock(mutex_);
        if (!attached_ || !writable_) return fail(ERROR_WRITE_PROTECT);
        if (const Rc rc = writeDisk(at ? *at : position_, bytes); rc.failed()) return fail(codeOf(rc));
        count = static_cast<DWORD>(bytes.size());
        if (!at) position_ += bytes.size();
        return true;
    }
    // A method other than FILE_BEGIN and FILE_CURRENT counts from the end of the disk. Going
    // behind the end is allowed; reads there find nothing.
    bool seek(std::int64_t distance, DWORD method, std::uint64_t& position) override {
        const std::lock_guard lock(mutex_);
        const std::uint64_t from = method == FILE_BEGIN ? 0 : method == FILE_CURRENT ? position_ : diskSize();
        // Negating as unsigned gives the length of the way back, even for the lowest 64-bit value,
        // where a signed negation would overflow. A distance of -10 from place 4 gives 10 > 4 and
        // fails before position_ changes.
        if (distance < 0 && std::uint64_t{0} - static_cast<std::uint64_t>(distance) > from)
            return fail(ERROR_NEGATIVE_SEEK);
        // The sum wraps around on purpose: -10 becomes 2^64 - 10, and adding that to 100 gives 90.
        position = position_ = from + static_cast<std::uint64_t>(distance);
        return true;
    }
    bool size(std::uint64_t& size) override {
        size = diskSize();
        return true;
    }
    // The size of a disk is settled when it is made, so its end can't be moved as that of a file
    // can.
    bool cutHere() override { return fail(ERROR_INVALID_FUNCTION); }
    bool flush() override {
        const DWORD code = codeOf(sync());
        return code == 0 || fail(code);
    }

    // Asks the file behind the disk each time instead of keeping the answer, since makeWritable
    // replaces that file and its handle.
    ObjectRef object() const override { return openFile(fileHandle())->object(); }
    mode_t type() const override { return openFile(fileHandle())->type(); }
    // No descriptor is given out: offsets in the file are in general not offsets on the disk, so
    // transfers have to come through readAt and writeAt.
    int descriptor() const override { return -1; }

    void attach() { attached_ = true; }
    // Tells whether the disk was attached until now, by which a second detach is noticed.
    bool detach() { return std::exchange(attached_, false); }
    bool isWritable() const { return writable_; }

protected:
    // Set by makeWritable and kept after a detach, which decides by it whether there is anything
    // to sync.
    bool writable_ = false;

private:
    virtual std::uint64_t diskSize() const = 0;
    virtual Rc readDisk(std::uint64_t offset, std::span<BYTE> room) = 0;
    virtual Rc writeDisk(std::uint64_t offset, std::span<const BYTE> bytes) = 0;
    virtual HANDLE fileHandle() const = 0;

    static bool fail(DWORD code) {
        SetLastError(code);
        return false;
    }

    // Held during a whole transfer, so that position_ and the bytes read or written at it belong
    // together when several threads use one handle.
    std::mutex mutex_;
    std::uint64_t position_ = 0;
    bool attached_ = false;
};

// A VHDX file with its parents. The first file of the chain is the disk itself, the next one its
// parent, and the last one the furthest that was found.
class OpenVhdx final : public OpenDisk {
public:
    // A child without its parent can be asked, too.
    Rc open(std::u16string_view path) {
        // A missing parent counts as success here, so that sizes, metadata and the parent's paths
        // can still be had and setParent can mend the link. Attaching is refused later, by
        // lacksParent.
        const Rc rc = chain_.open(path);
        return rc == rc::parentDiskMissing ? Rc() : rc;
    }
    Rc makeWritable() override {
        if (writable_) return {};
        // The new chain is opened beside the old one, which still supplies path() and stays in use
        // if this fails.
        DiskChain chain;
        const Rc rc = chain.open(path(), VhdxFile::Use::write);
        if (rc.failed() && rc != rc::parentDiskMissing) return rc;
        // The files of the old chain go away here. Whoever took a reference from file(), path() or
        // chain() before has to ask for it again.
        chain_ = std::move(chain);
        writable_ = true;
        return {};
    }
    // Syncs the disk's own file, not those of its parents.
    Rc sync() override { return file().sync(); }
    DWORD lastClose() override { return codeOf(chain_.close()); }
    const std::u16string& path() const override { return chain_.files().front()->path(); }
    DiskSizes sizes() const override {
        const VhdxFile& file = *chain_.files().front();
        const VhdxFacts& facts = file.facts();
        return {facts.virtualSize, file.fileSize(), facts.blockSize, facts.logicalSectorSize};
    }
    // The last file of a complete chain has no parent. If it names one, the chain broke off there:
    // with child and middle found but not the base, the middle still has hasParent set.
    bool lacksParent() const override { return chain_.files().back()->facts().hasParent; }

    VhdxFile& file() { return *chain_.files().front(); }
    const DiskChain& chain() const { return chain_; }

private:
    std::uint64_t diskSize() const override { return chain_.size(); }
    Rc readDisk(std::uint64_t offset, std::span<BYTE> room) override { return chain_.read(offset, room); }
    Rc writeDisk(std::uint64_t offset, std::span<const BYTE> bytes) override {
        return chain_.write(offset, bytes);
    }
    HANDLE fileHandle() const override { return chain_.files().front()->handle(); }

    DiskChain chain_;
};

class OpenPlainDisk final : public OpenDisk {
public:
    // An unknown kind takes whichever format the file turns out to have. A kind that was asked for
    // must match, so an ISO image opened as a VHD is rc::ioFailure although it could be read.
    Rc open(std::u16string_view path, DiskFileKind kind) {
        const Rc rc = disk_.open(path);
        const DiskFileKind found = disk_.isImage() ? DiskFileKind::iso : DiskFileKind::vhd;
        return rc.failed() || kind == DiskFileKind::unknown || kind == found ? rc : rc::ioFailure;
    }
    Rc makeWritable() override {
        if (writable_) return {};
        // This is why an image can only be attached with attachReadOnly; without it the caller
        // gets ERROR_ACCESS_DENIED.
        if (disk_.isImage()) return rc::accessDenied;
        PlainDisk disk;
        if (const Rc rc = disk.open(path(), PlacedFile::Use::write); rc.failed()) return rc;
        disk_ = std::move(disk);
        writable_ = true;
        return {};
    }
    Rc sync() override { return disk_.sync(); }
    DWORD lastClose() override { return codeOf(disk_.close()); }
    const std::u16string& path() const override { return disk_.path(); }
    DiskSizes sizes() const override {
        return {disk_.size(), disk_.fileSize(), disk_.blockSize(), disk_.sectorSize()};
    }

private:
    std::uint64_t diskSize() const override { return disk_.size(); }
    Rc readDisk(std::uint64_t offset, std::span<BYTE> room) override { return disk_.read(offset, room); }
    Rc writeDisk(std::uint64_t offset, std::span<const BYTE> bytes) override {
        return disk_.write(offset, bytes);
    }
    HANDLE fileHandle() const override { return disk_.handle(); }

    PlainDisk disk_;
};

// Works on the disk of a handle.
DWORD onDisk(HANDLE handle, auto work) {
    // The result is null when the handle doesn't lead to an OpenDisk, so work may rely on having
    // one.
    auto* const disk = objectOf<OpenDisk>(handle);
    return disk ? work(*disk) : ERROR_INVALID_HANDLE;
}
// What only VHDX files have.
DWORD onVhdx(HANDLE handle, auto work) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        auto* const vhdx = dynamic_cast<OpenVhdx*>(&disk);
        return vhdx ? work(*vhdx) : ERROR_NOT_SUPPORTED;
    });
}

// A file without a kind tells it by what it holds.
Rc openDisk(DiskFileKind kind, std::u16string_view path, std::shared_ptr<OpenDisk>& disk) {
    if (kind == DiskFileKind::unknown || kind == DiskFileKind::vhdx) {
        const auto vhdx = std::make_shared<OpenVhdx>();
        const Rc rc = vhdx->open(path);
        if (rc.ok()) disk = vhdx;
        // Only rc::ioFailure, the sign that the content is not a usable VHDX, lets the other
        // formats have a try. A missing file or a denied access is final, and so is any result
        // when VHDX was asked for.
        if (rc != rc::ioFailure || kind == DiskFileKind::vhdx) return rc;
    }
    const auto plain = std::make_shared<OpenPlainDisk>();
    const Rc rc = plain->open(path, kind);
    if (rc.ok()) disk = plain;
    return rc;
}

DWORD open(const StorageType& type, const WCHAR* path, HANDLE& handle) {
    // Set first, so that the caller holds no stale handle on the ways out that fail.
    handle = INVALID_HANDLE_VALUE;
    std::shared_ptr<OpenDisk> disk;
    if (const Rc rc = openDisk(type.kind, path, disk); rc.failed()) return codeOf(rc);
    const HANDLE opened = openHandle(std::move(disk));
    if (!opened) return GetLastError();
    handle = opened;
    return ERROR_SUCCESS;
}

// Makes the file and then opens it in the ordinary way, so the new disk starts detached and
// read-only like any other. Sizes of 0 leave the defaults of NewVhd and NewVhdx in place.
DWORD create(const StorageType& type, const WCHAR* path, DWORD flags, const NewDisk& disk, HANDLE& handle) {
    handle = INVALID_HANDLE_VALUE;
    // A VHD with a parent is not made: it falls through to ERROR_NOT_SUPPORTED below. The sector
    // sizes of the request play no part for a VHD.
    if (type.kind == DiskFileKind::vhd && !disk.parent) {
        NewVhd file{.size = disk.size, .fixed = (flags & createFullAllocation) != 0, .id = disk.id};
        if (disk.blockSize) file.blockSize = disk.blockSize;
        const Rc rc = PlainDisk::create(path, file);
        return rc.failed() ? codeOf(rc) : open(type, path, handle);
    }
    if (type.kind != DiskFileKind::vhdx) return ERROR_NOT_SUPPORTED;  // nobody writes images, either
    NewVhdx file;
    file.page83 = disk.id;
    file.size = disk.size;
    file.fixed = flags & createFullAllocation;
    if (disk.blockSize) file.blockSize = disk.blockSize;
    if (disk.sectorSize) file.logicalSectorSize = disk.sectorSize;
    if (disk.physicalSectorSize) file.physicalSectorSize = disk.physicalSectorSize;
    // A child has to match its parent, so the disk size and both sector sizes of the request are
    // overwritten. The block size is not inherited: it stays as requested, or usual.
    if (disk.parent) {
        VhdxFile parent;
        if (const Rc rc = parent.open(disk.parent); rc.failed()) return codeOf(rc);
        // A child goes by the identity of its parent unless the caller gave one; only a disk
        // without a parent is left with the zero id.
        if (file.page83.isZero()) file.page83 = parent.facts().page83;
        file.size = parent.facts().virtualSize;
        file.logicalSectorSize = parent.facts().logicalSectorSize;
        file.physicalSectorSize = parent.facts().physicalSectorSize;
        file.parent = parentKeys(path, parent);
    }
    if (const Rc rc = VhdxFile::create(path, file); rc.failed()) return codeOf(rc);
    return open(type, path, handle);
}

// A disk whose chain is incomplete can be opened and asked but not attached, as a part of its data
// can't be found. Of the flags only attachReadOnly matters here.
DWORD attach(HANDLE handle, DWORD flags) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        if (disk.lacksParent()) return ERROR_VHD_PARENT_VHD_NOT_FOUND;
        const Rc rc = flags & attachReadOnly ? Rc() : disk.makeWritable();
        // Comes after makeWritable, so a disk that could not be made writable stays detached and
        // may be attached again, read-only.
        if (rc.ok()) disk.attach();
        return codeOf(rc);
    });
}

DWORD detach(HANDLE handle) {
    return onDisk(handle, [](OpenDisk& disk) -> DWORD {
        // The disk counts as detached before the sync. If the sync fails, the caller gets its
        // code, but a second detach answers ERROR_NOT_READY.
        if (!disk.detach()) return ERROR_NOT_READY;
        return disk.isWritable() ? codeOf(disk.sync()) : ERROR_SUCCESS;
    });
}

// No disk of this machine's stands for it: the file names it.
DWORD physicalPath(HANDLE handle, std::span<WCHAR> room) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        const std::u16string& path = disk.path();
        // Counts in characters and wants one more for the zero at the end: the 11 characters of
        // C:\new.vhdx need room for 12.
        if (room.size() <= path.size()) return ERROR_INSUFFICIENT_BUFFER;
        room[path.copy(room.data(), path.size())] = u'\0';
        return ERROR_SUCCESS;
    });
}

// Sizes can be had of any disk, a parent only of a VHDX that has one. Either pointer may be null.
DWORD information(HANDLE handle, DiskSizes* sizes, DiskParent* parent) {
    if (!parent)
        return onDisk(handle, [&](const OpenDisk& disk) -> DWORD {
            if (sizes) *sizes = disk.sizes();
            return ERROR_SUCCESS;
        });
    return onVhdx(handle, [&](OpenVhdx& disk) -> DWORD {
        // Filled before the parent is looked at, so the sizes are there even when the answer is
        // ERROR_INVALID_PARAMETER for a disk without a parent.
        if (sizes) *sizes = disk.sizes();
        const VhdxFacts& facts = disk.file().facts();
        if (!facts.hasParent) return ERROR_INVALID_PARAMETER;
        *parent = {};
        const auto& files = disk.chain().files();
        // A second file in the chain means that the parent was opened, and its path is then the
        // only one given. Otherwise the caller gets the places that the disk itself names; the
        // parent_linkage keys are left out, as they hold ids and not paths.
        parent->resolved = files.size() > 1;
        if (parent->resolved) parent->paths.push_back(files[1]->path());
        for (const auto& [key, value] : facts.parent)
            if (!parent->resolved && !key.starts_with(u"parent_linkage")) parent->paths.push_back(value);
        return ERROR_SUCCESS;
    });
}

// Points a child to the place where its parent lies now. The checks come before makeWritable, so a
// wrong parent is turned down before the child is opened for writing.
DWORD setParent(HANDLE handle, const WCHAR* path) {
    return onVhdx(handle, [&](OpenVhdx& disk) -> DWORD {
        VhdxFile parent;
        if (!disk.file().facts().hasParent) return ERROR_INVALID_PARAMETER;
        if (const Rc rc = parent.open(path); rc.failed()) return codeOf(rc);
        auto keys = parentKeys(disk.file().path(), parent);
        // The same data elsewhere, not other data.
        for (const auto& [key, value] : disk.file().facts().parent)
            if (VhdxGuid was; key == keys.front().first && (!was.Parse(value) || was != parent.facts().data))
                return ERROR_VHD_PARENT_VHD_ID_MISMATCH;
        if (const Rc rc = disk.makeWritable(); rc.failed()) return codeOf(rc);
        // Asks for the file anew, because makeWritable may just have replaced the one that was
        // checked above.
        return codeOf(disk.file().setParent(std::move(keys)));
    });
}

DWORD setMetadata(HANDLE handle, const VhdxGuid& item, std::span<const BYTE> data) {
    return onVhdx(handle, [&](OpenVhdx& disk) -> DWORD {
        // The disk need not be attached for this, only writable, which also leaves it writable for
        // a later attach.
        const Rc rc = disk.makeWritable();
        return codeOf(rc.ok() ? disk.file().setItem(item, data) : rc);
    });
}

// The type is given by hand, so a function whose parameters differ from the alias in the header
// doesn't compile instead of being called wrongly through a bare pointer.
LibraryFunction function(const char* name, auto& function) {  // of the type that callers expect
    return exported(name, &function);
}

const LibraryFunction functions[] = {
    function<CreateVirtualDisk>("CreateVirtualDisk", create),
    function<OpenVirtualDisk>("OpenVirtualDisk", open),
    function<AttachVirtualDisk>("AttachVirtualDisk", attach),
    function<DetachVirtualDisk>("DetachVirtualDisk", detach),
    function<GetVirtualDiskPhysicalPath>("GetVirtualDiskPhysicalPath", physicalPath),
    function<GetVirtualDiskInformation>("GetVirtualDiskInformation", information),
    function<SetVirtualDiskInformation>("SetVirtualDiskInformation", setParent),
    function<SetVirtualDiskMetadata>("SetVirtualDiskMetadata", setMetadata),
};

}  // namespace

std::span<const LibraryFunction> virtualDiskLibrary() {
    return functions;
}

}  // namespace zar
