// File mappings. Where a file shrinks under a view the kernel sends SIGBUS at the next
// touch; a handler puts zeroed memory there, so the reader goes on.
#include "platform/files/mappings.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <unordered_map>

#include "platform/files/open_file.h"
#include "platform/processes/sync.h"

using namespace zar;

namespace {

// Coarser than the pages that mmap() asks for: an offset of 4096 is refused although Linux could
// map it.
constexpr std::uint64_t granularity = 65536;

// What a handle of a mapped file stands for. It has a descriptor of its own, so it outlives the
// handle it was made from. The size is that of its making: views are checked against it, even if
// the file has changed since.
class FileMapping : public KernelObject {
public:
    FileMapping(Descriptor file, std::uint64_t size, DWORD protection)
        : file(std::move(file)), size(size), protection(protection) {}

    const Descriptor file;
    const std::uint64_t size;
    const DWORD protection;
};

// The views that the handler looks at: a fixed table, since it may not take a lock.
struct View {
    // 0 marks a free place. The size is stored before the start, so whoever sees a start also sees
    // the size that belongs to it.
    std::atomic<std::uintptr_t> start{0};
    std::atomic<std::size_t> size{0};
};
std::array<View, 4096> views;
std::atomic<std::size_t> viewsUsed{0};  // none beyond this place was ever used
// The handler that was there before ours; onBusError() passes on what isn't in a view.
struct sigaction before;

// Runs inside the signal, so it reads atomics and takes no lock. When it returns after putting a
// page there, the same instruction runs again and succeeds. Each page beyond the end of the file
// costs one such signal, at its first touch.
void onBusError(int signal, siginfo_t* info, void* context) {
    const auto address = reinterpret_cast<std::uintptr_t>(info->si_addr);
    const auto page = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));
    const std::size_t used = viewsUsed.load(std::memory_order_acquire);
    for (std::size_t i = 0; i < used; ++i) {
        const std::uintptr_t start = views[i].start.load(std::memory_order_acquire);
        if (!start || address < start || address - start >= views[i].size.load(std::memory_order_relaxed))
            continue;
        // Rounds down to the start of the page: with pages of 4096 bytes, 0x12345 becomes 0x12000.
        // MAP_FIXED then replaces just this page of the view. It is private memory from then on,
        // so what is written there no longer reaches the file.
        void* at = reinterpret_cast<void*>(address & ~(page - 1));
        if (mmap(at, page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) !=
            MAP_FAILED)
            return;
    }
    if (before.sa_flags & SA_SIGINFO && before.sa_sigaction) {
        before.sa_sigaction(signal, info, context);
        return;
    }
    if (before.sa_handler && before.sa_handler != SIG_DFL && before.sa_handler != SIG_IGN) {
        before.sa_handler(signal);
        return;
    }
    // Nobody's view: the touch comes again and ends the process as usual.
    ::signal(SIGBUS, SIG_DFL);
}

void watchBusErrors() {
    // A static in a function is set up once, even when several threads map their first file
    // together. A second installation would store our own handler in "before", and passing a
    // signal on would then never end.
    static const bool installed = [] {
        struct sigaction action = {};
        action.sa_sigaction = onBusError;
        action.sa_flags = SA_SIGINFO;
        return sigaction(SIGBUS, &action, &before) == 0;
    }();
    (void)installed;
}

// Views of sections keep the section; views of files know how long they are.
struct ViewTable {
    // Views of files use the size and the place in the table above; views of sections use the
    // section and the count. Two views of a section from the same offset have the same address and
    // so share one entry, which is why they are counted.
    struct Held {
        std::size_t size = 0;
        std::size_t place = 0;
        unsigned count = 1;
        std::shared_ptr<KernelObject> section;
    };
    std::mutex mutex;
    std::unordered_map<const void*, Held> held;

    // False when too many files are mapped.
    bool keep(void* start, std::size_t size) {
        const std::lock_guard lock(mutex);
        // Takes the first free place. Relaxed reads are enough, since whoever changes the table
        // holds the mutex; the order matters to the handler alone.
        for (std::size_t i = 0; i < views.size(); ++i) {
            if (views[i].start.load(std::memory_order_relaxed)) continue;
            views[i].size.store(size, std::memory_order_relaxed);
            views[i].start.store(reinterpret_cast<std::uintptr_t>(start), std::memory_order_release);
            // Raised after the view is filled in, so the handler finds no half-made entry below
            // it. It doesn't fall again when views go.
            if (i >= viewsUsed.load(std::memory_order_relaxed))
                viewsUsed.store(i + 1, std::memory_order_release);
            held[start] = {size, i, 1, nullptr};
            return true;
        }
        return false;
    }

    void keep(void* start, std::shared_ptr<KernelObject> section) {
        const std::lock_guard lock(mutex);
        // A new entry has no section yet and starts with a count of 1. The next view at this
        // address finds the section and makes it 2.
        Held& view = held[start];
        if (view.section) ++view.count;
        view.section = std::move(section);
    }
};

ViewTable& viewTable() {
    static ViewTable table;
    return table;
}

// A section is already in memory, so a view of it is a pointer into that memory and nothing is
// mapped.
void* viewSection(HANDLE mapping, std::uint64_t offset, std::size_t count) {
    const std::span<BYTE> memory = sectionMemory(mapping);
    if (memory.empty()) return nullptr;
    // The offset is compared first, so the subtraction can't wrap. Of 100 bytes from offset 0, a
    // count of 100 passes and 101 doesn't.
    if (offset > memory.size() || count > memory.size() - offset) {
        SetLastError(ERROR_ACCESS_DENIED);
        return nullptr;
    }
    void* start = memory.data() + offset;
    // The view holds the section itself, so the memory stays when the handle is closed before the
    // view.
    viewTable().keep(start, shareObject(mapping));
    return start;
}

}  // namespace

HANDLE CreateFileMappingW(HANDLE handle, const SECURITY_ATTRIBUTES*, DWORD protection, DWORD sizeHigh,
                          DWORD sizeLow, const WCHAR* name) {
    const std::uint64_t wanted = std::uint64_t{sizeHigh} << 32 | sizeLow;
    if (handle == INVALID_HANDLE_VALUE) return createSection(name, wanted);

    OpenFile* file = openFile(handle);
    std::uint64_t size = 0;
    if (!file || !file->size(size)) return nullptr;
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return nullptr;
    };
    if (file->descriptor() < 0) return fail(ERROR_NOT_SUPPORTED);
    // A mapping may be larger than the file only when it can write, and the file then grows at
    // once. A smaller size leaves the file alone and limits the views to its beginning.
    if (wanted > size) {
        if (protection != PAGE_READWRITE) return fail(ERROR_NOT_ENOUGH_MEMORY);
        if (ftruncate(file->descriptor(), static_cast<off_t>(wanted)) != 0)
            return fail(errorFromErrno(errno));
    }
    if (wanted) size = wanted;
    if (size == 0) return fail(ERROR_FILE_INVALID);
    // A descriptor of its own lets the caller close the file and go on with the mapping.
    Descriptor own(dup(file->descriptor()));
    if (!own.open()) return fail(errorFromErrno(errno));
    // Callers look at the last error after a success, too, to learn whether a named mapping
    // existed. An older error must not be taken for that.
    SetLastError(ERROR_SUCCESS);
    return openHandle(std::make_shared<FileMapping>(std::move(own), size, protection));
}

HANDLE OpenFileMappingW(DWORD, BOOL, const WCHAR* name) {
    return openSection(name);
}

void* MapViewOfFile(HANDLE handle, DWORD access, DWORD offsetHigh, DWORD offsetLow, std::size_t count) {
    const std::uint64_t offset = std::uint64_t{offsetHigh} << 32 | offsetLow;
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return nullptr;
    };
    if (offset % granularity != 0) return fail(ERROR_NOT_SUPPORTED);
    KernelObject* object = objectOf(handle);
    if (!object) return nullptr;
    const auto* mapping = dynamic_cast<FileMapping*>(object);
    // What isn't a mapped file is tried as a section.
    if (!mapping) return viewSection(handle, offset, count);

    // At least one byte is left after this, so a count of 0 never asks mmap() for nothing. With a
    // size of 265536 and an offset of 65536 it becomes 200000.
    if (offset >= mapping->size || count > mapping->size - offset) return fail(ERROR_ACCESS_DENIED);
    if (count == 0) count = static_cast<std::size_t>(mapping->size - offset);
    // Compared as a whole and not as a bit: FILE_MAP_ALL_ACCESS contains the bit of FILE_MAP_COPY,
    // but means a shared view whose writes reach the file.
    const bool copies = access == FILE_MAP_COPY || mapping->protection == PAGE_WRITECOPY;
    const bool writes = copies || (access & FILE_MAP_WRITE);
    if (writes && !copies && mapping->protection != PAGE_READWRITE) return fail(ERROR_ACCESS_DENIED);
    // Comes before the mapping, so that no view can be touched without the handler.
    watchBusErrors();
    void* start = mmap(nullptr, count, PROT_READ | (writes ? PROT_WRITE : 0),
                       copies ? MAP_PRIVATE : MAP_SHARED, mapping->file.number(), static_cast<off_t>(offset));
    if (start == MAP_FAILED) return fail(errorFromErrno(errno));
    // With all 4096 places taken the handler couldn't look after this view, so it is given up
    // again.
    if (viewTable().keep(start, count)) return start;
    munmap(start, count);
    return fail(ERROR_NOT_ENOUGH_MEMORY);
}

BOOL UnmapViewOfFile(const void* view) {
    ViewTable& table = viewTable();
    // Declared before the lock and so destroyed after it: the last owner of a section may have
    // more to do than should happen under the mutex.
    std::shared_ptr<KernelObject> section;  // goes after the lock
    const std::lock_guard lock(table.mutex);
    const auto found = table.held.find(view);
    if (found == table.held.end()) return failWith(ERROR_INVALID_PARAMETER);
    ViewTable::Held& held = found->second;
    // Memory of a section isn't unmapped here. Its last view only lets go of it.
    if (held.section) {
        if (--held.count > 0) return TRUE;
        section = std::move(held.section);
    } else {
        munmap(const_cast<void*>(view), held.size);
        views[held.place].start.store(0, std::memory_order_release);
    }
    table.held.erase(found);
    return TRUE;
}

// Brings the pages in as a write would, but leaves their content. EFAULT stands for the SIGBUS
// that a real write would meet, so it alone answers false.
bool zar::canWriteMapped(void* start, std::size_t size) {
    return madvise(start, size, MADV_POPULATE_WRITE) == 0 || errno != EFAULT;  // older kernels can't tell
}

void zar::keepMapped(const void* start, std::size_t size) {
    (void)mlock(start, size);
}

static int whyNoLeaseOf(int descriptor, int kind) {
    // The system would tell by a signal that ends programs. This one is ignored.
    fcntl(descriptor, F_SETSIG, SIGURG);
    // The kernel grants a read lease when nobody has the file open to write, and a write lease
    // when nobody else has it open at all. The lease is given back at once, so the answer is about
    // this moment only.
    if (fcntl(descriptor, F_SETLEASE, kind) != 0) return errno;
    fcntl(descriptor, F_SETLEASE, F_UNLCK);
    return 0;
}

int zar::whyNoLease(int descriptor) {
    return whyNoLeaseOf(descriptor, F_RDLCK);
}

bool zar::isOpenElsewhere(HANDLE file) {
    const DiskFile* const open = objectOf<DiskFile>(file);
    // Just EAGAIN means that somebody is in the way. Other errors, as from a file system without
    // leases, count as not open.
    return open && whyNoLeaseOf(open->descriptor(), F_WRLCK) == EAGAIN;
}

bool zar::isSettled(std::time_t changed) {
    constexpr std::time_t minute = 60;
    // A file changed at second 1000 is settled from second 1061 on.
    return changed + minute < std::time(nullptr);
}

void zar::settleDates(HANDLE file) {
    const DiskFile* const open = objectOf<DiskFile>(file);
    if (!open || isSettled(open->openedAs().changed.tv_sec)) return;
    // Once the pages lie on the disk, the next write through memory counts as a first one again
    // and gives a new date. A lease that is granted spares this, as nobody writes then.
    if (whyNoLease(open->descriptor()) != 0) (void)fdatasync(open->descriptor());
}
