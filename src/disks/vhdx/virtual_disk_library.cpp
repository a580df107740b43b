#include <algorithm>
#include <mutex>

#include "base/codes.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/disk_chain.h"
#include "disks/vhdx/virtual_disk_api.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/open_file.h"

namespace zar {
namespace {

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

// An open disk. Its handle is read and written as that of a file of the disk's size.
class OpenDisk : public OpenFile {
public:
    // Nothing is written to a file before somebody asks for it. A child without its parent can be asked, too.
    Rc open(std::u16string_view path) {
        const Rc rc = chain_.open(path);
        return rc == rc::parentDiskMissing ? Rc() : rc;
    }
    Rc makeWritable() {
        if (writable_) return {};
        DiskChain chain;
        const Rc rc = chain.open(file().path(), VhdxFile::Use::write);
        if (rc.failed() && rc != rc::parentDiskMissing) return rc;
        chain_ = std::move(chain);
        writable_ = true;
        return {};
    }

    bool readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) override {
        const std::lock_guard lock(mutex_);
        const std::uint64_t from = at ? *at : position_, size = chain_.size();
        if (!attached_) return fail(ERROR_NOT_READY);
        const std::size_t there = from >= size ? 0 : std::min<std::uint64_t>(room.size(), size - from);
        if (const Rc rc = chain_.read(std::min(from, size), room.first(there)); rc.failed())
            return fail(codeOf(rc));
        count = static_cast<DWORD>(there);
        if (!at) position_ += there;
        return true;
    }
    bool writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) override {
        const std::lock_guard lock(mutex_);
        if (!attached_ || !writable_) return fail(ERROR_WRITE_PROTECT);
        if (const Rc rc = chain_.write(at ? *at : position_, bytes); rc.failed()) return fail(codeOf(rc));
        count = static_cast<DWORD>(bytes.size());
        if (!at) position_ += bytes.size();
        return true;
    }
    bool seek(std::int64_t distance, DWORD method, std::uint64_t& position) override {
        const std::lock_guard lock(mutex_);
        const std::uint64_t from = method == FILE_BEGIN     ? 0
                                   : method == FILE_CURRENT ? position_
                                                            : chain_.size();
        if (distance < 0 && std::uint64_t{0} - static_cast<std::uint64_t>(distance) > from)
            return fail(ERROR_NEGATIVE_SEEK);
        position = position_ = from + static_cast<std::uint64_t>(distance);
        return true;
    }
    bool size(std::uint64_t& size) override {
        size = chain_.size();
        return true;
    }
    bool cutHere() override { return fail(ERROR_INVALID_FUNCTION); }
    bool flush() override {
        const DWORD code = codeOf(file().sync());
        return code == 0 || fail(code);
    }
    DWORD lastClose() override { return codeOf(chain_.close()); }

    ObjectRef object() const override { return openFile(chain_.files().front()->handle())->object(); }
    mode_t type() const override { return openFile(chain_.files().front()->handle())->type(); }
    int descriptor() const override { return -1; }

    VhdxFile& file() { return *chain_.files().front(); }
    const DiskChain& chain() const { return chain_; }
    void attach() { attached_ = true; }
    bool detach() { return std::exchange(attached_, false); }
    bool isWritable() const { return writable_; }

private:
    static bool fail(DWORD code) {
        SetLastError(code);
        return false;
    }

    std::mutex mutex_;
    DiskChain chain_;
    std::uint64_t position_ = 0;
    bool attached_ = false, writable_ = false;
};

// Works on the disk of a handle.
DWORD onDisk(HANDLE handle, auto work) {
    auto* const disk = objectOf<OpenDisk>(handle);
    return disk ? work(*disk) : ERROR_INVALID_HANDLE;
}

DWORD open(const StorageType& type, const WCHAR* path, HANDLE& handle) {
    handle = INVALID_HANDLE_VALUE;
    if (type.kind != DiskFileKind::unknown && type.kind != DiskFileKind::vhdx) return ERROR_NOT_SUPPORTED;
    auto disk = std::make_shared<OpenDisk>();
    if (const Rc rc = disk->open(path); rc.failed()) return codeOf(rc);
    const HANDLE opened = openHandle(std::move(disk));
    if (!opened) return GetLastError();
    handle = opened;
    return ERROR_SUCCESS;
}

DWORD create(const StorageType& type, const WCHAR* path, DWORD flags, const NewDisk& disk, HANDLE& handle) {
    handle = INVALID_HANDLE_VALUE;
    if (type.kind != DiskFileKind::vhdx) return ERROR_NOT_SUPPORTED;
    NewVhdx file;
    file.page83 = disk.id;
    file.size = disk.size;
    file.fixed = flags & createFullAllocation;
    if (disk.blockSize) file.blockSize = disk.blockSize;
    if (disk.sectorSize) file.logicalSectorSize = disk.sectorSize;
    if (disk.physicalSectorSize) file.physicalSectorSize = disk.physicalSectorSize;
    if (disk.parent) {
        VhdxFile parent;
        if (const Rc rc = parent.open(disk.parent); rc.failed()) return codeOf(rc);
        if (file.page83.isZero()) file.page83 = parent.facts().page83;
        file.size = parent.facts().virtualSize;
        file.logicalSectorSize = parent.facts().logicalSectorSize;
        file.physicalSectorSize = parent.facts().physicalSectorSize;
        file.parent = parentKeys(path, parent);
    }
    if (const Rc rc = VhdxFile::create(path, file); rc.failed()) return codeOf(rc);
    return open(type, path, handle);
}

DWORD attach(HANDLE handle, DWORD flags) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        if (disk.chain().files().back()->facts().hasParent) return ERROR_VHD_PARENT_VHD_NOT_FOUND;
        const Rc rc = flags & attachReadOnly ? Rc() : disk.makeWritable();
        if (rc.ok()) disk.attach();
        return codeOf(rc);
    });
}

DWORD detach(HANDLE handle) {
    return onDisk(handle, [](OpenDisk& disk) -> DWORD {
        if (!disk.detach()) return ERROR_NOT_READY;
        return disk.isWritable() ? codeOf(disk.file().sync()) : ERROR_SUCCESS;
    });
}

// No disk of this machine's stands for it: the file names it.
DWORD physicalPath(HANDLE handle, std::span<WCHAR> room) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        const std::u16string& path = disk.file().path();
        if (room.size() <= path.size()) return ERROR_INSUFFICIENT_BUFFER;
        room[path.copy(room.data(), path.size())] = u'\0';
        return ERROR_SUCCESS;
    });
}

DWORD information(HANDLE handle, DiskSizes* sizes, DiskParent* parent) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        const VhdxFacts& facts = disk.file().facts();
        if (sizes)
            *sizes = {facts.virtualSize, disk.file().fileSize(), facts.blockSize, facts.logicalSectorSize};
        if (parent && !facts.hasParent) return ERROR_INVALID_PARAMETER;
        if (!parent) return ERROR_SUCCESS;
        *parent = {};
        const auto& files = disk.chain().files();
        parent->resolved = files.size() > 1;
        if (parent->resolved) parent->paths.push_back(files[1]->path());
        for (const auto& [key, value] : facts.parent)
            if (!parent->resolved && !key.starts_with(u"parent_linkage")) parent->paths.push_back(value);
        return ERROR_SUCCESS;
    });
}

DWORD setParent(HANDLE handle, const WCHAR* path) {
    return onDisk(handle, [&](OpenDisk& disk) -> DWORD {
        VhdxFile parent;
        if (!disk.file().facts().hasParent) return ERROR_INVALID_PARAMETER;
        if (const Rc rc = parent.open(path); rc.failed()) return codeOf(rc);
        auto keys = parentKeys(disk.file().path(), parent);
        // The same data elsewhere, not other data.
        for (const auto& [key, value] : disk.file().facts().parent)
            if (VhdxGuid was; key == keys.front().first && (!was.Parse(value) || was != parent.facts().data))
                return ERROR_VHD_PARENT_VHD_ID_MISMATCH;
        if (const Rc rc = disk.makeWritable(); rc.failed()) return codeOf(rc);
        return codeOf(disk.file().setParent(std::move(keys)));
    });
}

DWORD setMetadata(HANDLE handle, const VhdxGuid& item, std::span<const BYTE> data) {
    return onDisk(handle, [&](OpenDisk& disk) {
        const Rc rc = disk.makeWritable();
        return codeOf(rc.ok() ? disk.file().setItem(item, data) : rc);
    });
}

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
