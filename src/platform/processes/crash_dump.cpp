// A core file: program headers that say which memory lies where in it, notes with the registers and
// what debuggers need to find the libraries, then the memory.
#include <elf.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/procfs.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/processes/crashes.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

constexpr std::uint64_t pageSize = 4096;
constexpr std::uint64_t largest = std::uint64_t{64} << 30;  // room that was reserved and never used
// Bounds the arrays below, and keeps the number of headers within the 16 bits that the ELF header
// has for it.
constexpr std::size_t mostMappings = 8192;

struct Mapping {
    std::uint64_t start, end;
    std::uint32_t flags;
};
// Prepared: a thread that dies has no heap.
Mapping mappings[mostMappings];
// One more than the mappings, for the notes.
Elf64_Phdr headers[mostMappings + 1];
// Entries of the page map, one for each page: 512 of them cover 2 MiB at a time.
std::uint64_t pages[512];

// The system's own calls: what stands between is not made for memory that may be anything.
bool put(int file, const void* data, std::size_t size, std::uint64_t at) {
    // Writes at a given offset without moving the file's position; a short write counts as a
    // failure.
    return syscall(SYS_pwrite64, file, data, size, at) == static_cast<long>(size);
}

// Leaves the pointer on the first character that is no digit: from "7f00-8f00" it returns 0x7f00
// and stops at "-", which the caller steps over.
std::uint64_t hexNumber(const char*& at) {
    std::uint64_t number = 0;
    for (;; ++at) {
        const int digit = hexDigit(*at);
        if (digit < 0) return number;
        number = number << 4 | static_cast<std::uint64_t>(digit);
    }
}

// "7f00-8f00 rw-p ..." of each line.
std::size_t readMappings() {
    // Lines may be split between two reads, so they are put together byte by byte in a buffer of
    // their own.
    const int file = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    std::size_t count = 0, size = 0;
    static char line[512];
    static char buffer[4096];
    for (ssize_t got; file >= 0 && (got = read(file, buffer, sizeof buffer)) > 0;)
        for (ssize_t i = 0; i < got; ++i) {
            if (buffer[i] != '\n') {
                // The rest of a longer line is dropped; addresses and flags stand at its front.
                if (size + 1 < sizeof line) line[size++] = buffer[i];
                continue;
            }
            line[size] = 0;
            size = 0;
            const char* at = line;
            Mapping mapping{};
            mapping.start = hexNumber(at);
            mapping.end = hexNumber(++at);
            // The pointer is on the blank behind the second address, so "rwx" stands at 1 to 3.
            mapping.flags =
                (at[1] == 'r' ? PF_R : 0u) | (at[2] == 'w' ? PF_W : 0u) | (at[3] == 'x' ? PF_X : 0u);
            const bool counts = (mapping.flags & PF_R) && mapping.end - mapping.start <= largest &&
                                !std::strstr(line, "[vvar]") && !std::strstr(line, "[vsyscall]");
            // Mappings beyond the table's end are left out, and the dump goes on without them.
            if (counts && count < mostMappings) mappings[count++] = mapping;
        }
    if (file >= 0) close(file);
    return count;
}

class Notes {
public:
    void add(std::uint32_t type, const void* data, std::size_t size) {
        // 5 is the length of "CORE" with its final zero; in the file the name is padded to 8
        // bytes.
        const Elf64_Nhdr header{5, static_cast<std::uint32_t>(size), type};
        // A note that does not fit is left out whole. The 3 is the most that padding can add.
        if (size_ + sizeof header + 8 + size + 3 > sizeof bytes_) return;
        append(&header, sizeof header);
        append("CORE\0\0\0", 8);
        append(data, size);
        // The next note begins at a multiple of 4: a size of 13 becomes 16.
        size_ = (size_ + 3) & ~std::size_t{3};
    }
    const char* bytes() const { return bytes_; }
    std::size_t size() const { return size_; }

private:
    void append(const void* data, std::size_t size) {
        std::memcpy(bytes_ + size_, data, size);
        size_ += size;
    }
    char bytes_[4096] = {};
    std::size_t size_ = 0;
};

// A register's place in the array is its place in the note; -1 marks places that are left zero.
void addRegisters(Notes& notes, const ucontext_t& context, pid_t thread) {
    // In the order of user_regs_struct.
    constexpr int order[] = {REG_R15, REG_R14, REG_R13, REG_R12, REG_RBP, REG_RBX, REG_R11,
                             REG_R10, REG_R9,  REG_R8,  REG_RAX, REG_RCX, REG_RDX, REG_RSI,
                             REG_RDI, -1,      REG_RIP, -1,      REG_EFL, REG_RSP};
    prstatus_t status{};
    status.pr_pid = thread;
    for (std::size_t i = 0; i < std::size(order); ++i)
        if (order[i] >= 0) status.pr_reg[i] = static_cast<elf_greg_t>(context.uc_mcontext.gregs[order[i]]);
    notes.add(NT_PRSTATUS, &status, sizeof status);
}

// Debuggers use this vector to find the program's headers and the dynamic linker.
void addAuxiliaryVector(Notes& notes) {
    char vector[1024];
    const int file = open("/proc/self/auxv", O_RDONLY | O_CLOEXEC);
    const ssize_t size = file >= 0 ? read(file, vector, sizeof vector) : 0;
    if (size > 0) notes.add(NT_AUXV, vector, static_cast<std::size_t>(size));
    if (file >= 0) close(file);
}

// Pages that were never touched become holes.
int putMemory(int file, int pageMap, const Mapping& mapping, std::uint64_t at) {
    // Flags in the top bits of a page map entry; a page with neither has no contents of its own to
    // save.
    constexpr std::uint64_t present = std::uint64_t{1} << 63, swapped = std::uint64_t{1} << 62;
    for (std::uint64_t start = mapping.start; start < mapping.end;) {
        const std::uint64_t count =
            std::min<std::uint64_t>(std::size(pages), (mapping.end - start) / pageSize);
        // The map has 8 bytes for each page: address 0x7000 is page 7, at offset 56. If it cannot
        // be read, known is false and each page is tried.
        const bool known = pread(pageMap, pages, count * 8, static_cast<off_t>(start / pageSize * 8)) ==
                           static_cast<ssize_t>(count * 8);
        for (std::uint64_t i = 0; i < count; ++i) {
            if (known && (pages[i] & (present | swapped)) == 0) continue;
            const std::uint64_t from = start + i * pageSize;
            const bool written =
                put(file, reinterpret_cast<const void*>(from), pageSize, at + from - mapping.start);
            // EFAULT means that the page cannot be read, as behind the end of a mapped file; it
            // stays a hole. Other errors, such as a full disk, end the dump.
            if (!written && errno != EFAULT) return errno != 0 ? errno : EIO;
        }
        start += count * pageSize;
    }
    return 0;
}

// Answers 0 or an errno value. The notes and mappings are gathered first, because their sizes
// decide where the memory begins in the file.
int writeCore(int file, const ucontext_t& context, pid_t thread) {
    static Notes notes;
    addRegisters(notes, context, thread);
    addAuxiliaryVector(notes);
    const std::size_t count = readMappings();

    Elf64_Ehdr head{};
    std::memcpy(head.e_ident, ELFMAG, SELFMAG);
    head.e_ident[EI_CLASS] = ELFCLASS64;
    head.e_ident[EI_DATA] = ELFDATA2LSB;
    head.e_ident[EI_VERSION] = EV_CURRENT;
    head.e_type = ET_CORE;
    head.e_machine = EM_X86_64;
    head.e_version = EV_CURRENT;
    head.e_phoff = sizeof head;
    head.e_ehsize = sizeof head;
    head.e_phentsize = sizeof(Elf64_Phdr);
    head.e_phnum = static_cast<Elf64_Half>(count + 1);

    std::uint64_t at = sizeof head + (count + 1) * sizeof(Elf64_Phdr);
    headers[0] = {};
    headers[0].p_type = PT_NOTE;
    headers[0].p_offset = at;
    headers[0].p_filesz = notes.size();
    if (!put(file, notes.bytes(), notes.size(), at)) return errno;
    // Rounded up to a whole page, 5000 to 8192 for example, since a loaded segment's offset and
    // address must agree modulo its alignment.
    at = (at + notes.size() + pageSize - 1) / pageSize * pageSize;
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint64_t size = mappings[i].end - mappings[i].start;
        // The size in the file equals the size in memory, so skipped pages still take up their
        // range of offsets.
        headers[i + 1] = {PT_LOAD, mappings[i].flags, at, mappings[i].start, 0, size, size, pageSize};
        at += size;
    }
    // Setting the length lets untouched pages at the very end read as zeros, though nothing is
    // written there.
    if (!put(file, &head, sizeof head, 0) ||
        !put(file, headers, (count + 1) * sizeof(Elf64_Phdr), sizeof head) ||
        ftruncate(file, static_cast<off_t>(at)) != 0)
        return errno;
    const int pageMap = open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
    int error = 0;
    for (std::size_t i = 0; i < count && error == 0; ++i)
        error = putMemory(file, pageMap, mappings[i], headers[i + 1].p_offset);
    return error;
}

}  // namespace

// A copy of the process writes it: its memory stands still, whatever other threads do.
int writeCrashDump(const char* linuxPath, const EXCEPTION_POINTERS& exception) {
    // Asked before the fork, as the copy's only thread has another number.
    const auto thread = static_cast<pid_t>(syscall(SYS_gettid));
    unlink(linuxPath);  // never into a file that somebody else has made
    // O_EXCL fails if a file or link has appeared since the unlink, and 0600 keeps the memory's
    // contents to the owner.
    const int file = open(linuxPath, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (file < 0) return errno;
    // Unlike fork(), _Fork() runs no handlers registered with pthread_atfork, which might wait for
    // a lock.
    const pid_t copy = _Fork();
    if (copy == 0) {
        // Whatever another thread has locked stays locked here: it may wait for ever.
        constexpr unsigned longest = 120;
        // The copy inherits the handlers and the mask of the thread that crashed. SIGALRM must be
        // unblocked and have its default action to end the copy in time.
        signal(SIGALRM, SIG_DFL);
        sigset_t alarms;
        sigemptyset(&alarms);
        sigaddset(&alarms, SIGALRM);
        sigprocmask(SIG_UNBLOCK, &alarms, nullptr);
        alarm(longest);
        const int error = writeCore(file, *static_cast<const ucontext_t*>(exception.ContextRecord), thread);
        // An exit status keeps 8 bits, so 256 would arrive as 0 and look like success.
        syscall(SYS_exit_group, error > 255 ? 255 : error);  // nothing of the program's runs here
    }
    // -1 does not read as a normal exit, so a failed wait becomes EIO, just as a copy ended by its
    // alarm does.
    int status = -1;
    while (copy > 0 && waitpid(copy, &status, 0) < 0 && errno == EINTR) {
    }
    const int error = copy < 0 ? errno : WIFEXITED(status) ? WEXITSTATUS(status) : EIO;
    close(file);
    if (error != 0) unlink(linuxPath);  // half a dump helps nobody, and may fill the disk
    return error;
}

}  // namespace zar
