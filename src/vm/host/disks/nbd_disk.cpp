/*
 * Reads a disk over NBD from a Unix socket and asks which of its areas are in use or have changed.
 * open() learns the size, on which the questions rely, and leaves its line in free_. A read
 * borrows an idle line or connects another, and puts it back when all went well; a question takes
 * a line of its own. Both register a Reader, so that close() can turn newcomers away and wait
 * until the others have left. mutex_ guards free_, readers_ and isClosed_, and is not held during
 * a transfer.
 */
#include "vm/host/disks/nbd_disk.h"

#include <libnbd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <deque>
#include <utility>

#include "base/codes.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// Until an answer is out, QEMU can neither pause its guest nor answer libvirt. So no more is asked for at
// once than the socket itself takes in (208 KiB), also when this process stands still.
constexpr std::size_t piece = 80 << 10, mostUnderWay = 2;
// 64 MiB in extents of 4 KiB are 16384 pairs of 32-bit numbers, so 128 KiB of answer.
constexpr std::uint64_t longest = 64u << 20;  // that is asked about at once: 8 bytes for each 4 KiB at most

struct Question {
    Areas areas;
    bool (*isWanted)(std::uint32_t flags);
    std::uint64_t at = 0, end = 0;

    // Neighbours become one.
    void take(std::uint64_t length, std::uint32_t flags) {
        const std::uint64_t until = std::min(at + length, end);
        if (isWanted(flags) && until > at) {
            // Rounded outwards, so that no wanted byte is lost: with sectors of 512 bytes, 1000 up
            // to 1500 becomes start 1, count 2.
            const std::uint64_t first = at / diskSectorSize,
                                last = (until + diskSectorSize - 1) / diskSectorSize;
            // Rounding can make neighbours share a sector, hence >= and not ==.
            if (!areas.empty() && areas.back().end() >= first)
                areas.back().count = last - areas.back().start;
            else
                areas.push_back({first, last - first});
        }
        // Moves past unwanted extents too, for ask() goes on from here.
        at = until;
    }
};

int takeAnswer(void* context, const char*, std::uint64_t, std::uint32_t* entries, std::size_t count, int*) {
    auto& question = *static_cast<Question*>(context);
    for (std::size_t i = 0; i + 1 < count; i += 2) question.take(entries[i], entries[i + 1]);
    return 0;
}

}  // namespace

void closeLine(nbd_handle* line) {
    nbd_shutdown(line, 0);
    nbd_close(line);
}

Rc refusedByNbd(Rc rc) {
    const char* const text = nbd_get_error();
    return failure(rc, text ? text : "");
}

NbdDisk::NbdDisk(std::string socket, std::string name, std::string bitmap)
    : socket_(std::move(socket)), name_(std::move(name)), bitmap_(std::move(bitmap)) {}

// Outlives the line that it uses.
class NbdDisk::Reader {
public:
    explicit Reader(NbdDisk& disk) : disk_(disk) {
        const std::lock_guard lock(disk_.mutex_);
        ++disk_.readers_;
        // Read under the lock that also covers the count: either close() sees this reader, or the
        // reader sees that the disk is closed.
        isWelcome_ = !disk_.isClosed_;
    }
    ~Reader() {
        const std::lock_guard lock(disk_.mutex_);
        --disk_.readers_;
        // Told under the lock, so that close() can't return, and the disk vanish, while it is
        // still in use here.
        disk_.left_.notify_all();
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;
    bool isWelcome() const { return isWelcome_; }

private:
    NbdDisk& disk_;
    bool isWelcome_ = false;
};

void NbdDisk::close() {
    std::unique_lock lock(mutex_);
    isClosed_ = true;
    free_.clear();
    left_.wait(lock, [this] { return readers_ == 0; });
}

// An empty context gives a line for reading, another one a line for questions. Both are settled in
// the handshake, so they are set before the line connects.
NbdDisk::Line NbdDisk::connect(const std::string& context) const {
    Line line(nbd_create());
    if (!line || nbd_set_export_name(line.get(), name_.c_str()) < 0) return nullptr;
    // A read is answered in one piece, for many small ones take more of the socket's room.
    if ((context.empty() ? nbd_set_request_structured_replies(line.get(), false)
                         : nbd_add_meta_context(line.get(), context.c_str())) < 0)
        return nullptr;
    return nbd_connect_unix(line.get(), socket_.c_str()) < 0 ? nullptr : std::move(line);
}

Rc NbdDisk::open() {
    Line line = connect("");
    const std::int64_t size = line ? nbd_get_size(line.get()) : -1;
    if (size < 0)
        return access(socket_.c_str(), W_OK) < 0 && errno == EACCES ? failure(rc::hostRefused, forRootAlone)
                                                                    : refusedByNbd(rc::readFailed);
    size_ = static_cast<std::uint64_t>(size);
    free_.push_back(std::move(line));
    return {};
}

Rc NbdDisk::read(std::uint64_t at, std::span<std::byte> bytes) {
    const Reader reader(*this);
    if (!reader.isWelcome()) return rc::readFailed;
    Line line;
    {
        const std::lock_guard lock(mutex_);
        if (!free_.empty()) {
            line = std::move(free_.back());
            free_.pop_back();
        }
    }
    // Connects without the lock, so that other threads can take and return lines meanwhile.
    if (!line && !(line = connect(""))) return refusedByNbd(rc::readFailed);

    std::deque<std::uint64_t> underWay;
    const auto wait = [&]() -> Rc {
        int done = 0;
        // 1 means done, 0 still under way, -1 failed. The oldest request is awaited first, even if
        // a later one is answered sooner.
        while ((done = nbd_aio_command_completed(line.get(), underWay.front())) == 0)
            if (nbd_poll(line.get(), -1) < 0) return refusedByNbd(rc::readFailed);
        underWay.pop_front();
        return done < 0 ? refusedByNbd(rc::readFailed) : Rc();
    };
    Rc rc;
    // 200 KiB go as 80, 80 and 40 KiB, and the third is asked for when the first has come.
    for (std::size_t done = 0; done < bytes.size() && rc.ok(); done += piece) {
        if (underWay.size() == mostUnderWay) rc = wait();
        if (rc.failed()) break;
        const std::int64_t request =
            nbd_aio_pread(line.get(), bytes.data() + done, std::min(piece, bytes.size() - done), at + done,
                          NBD_NULL_COMPLETION, 0);
        if (request < 0) rc = refusedByNbd(rc::readFailed);
        // After a refusal this is no real request, but rc ends both loops before anybody waits for
        // it.
        underWay.push_back(static_cast<std::uint64_t>(request));
    }
    while (rc.ok() && !underWay.empty()) rc = wait();
    // The buffer is the caller's. Closing the line on the way out keeps a late answer from being
    // written into it.
    if (rc.failed()) return rc;  // answers may still be on their way: the line is given up
    const std::lock_guard lock(mutex_);
    if (!isClosed_) free_.push_back(std::move(line));
    return {};
}

std::optional<Areas> NbdDisk::ask(const std::string& context, bool isWanted(std::uint32_t flags)) {
    const Reader reader(*this);
    if (!reader.isWelcome()) return std::nullopt;
    const Line line = connect(context);
    if (!line || nbd_can_meta_context(line.get(), context.c_str()) != 1) return std::nullopt;
    Question question{{}, isWanted, 0, size_};
    while (question.at < size_) {
        const std::uint64_t before = question.at;
        const nbd_extent_callback callback{takeAnswer, &question, nullptr};
        // The server may answer for less than was asked, so the next question starts where the
        // answer ended. One that brings no progress counts as a failure, or this would go on
        // forever.
        if (nbd_block_status(line.get(), std::min(longest, size_ - before), before, callback, 0) < 0 ||
            question.at == before) {
            (void)refusedByNbd(rc::readFailed);
            return std::nullopt;
        }
    }
    return std::move(question.areas);
}

std::optional<Areas> NbdDisk::used() {
    // What reads as zeros needs no room in a backup.
    return ask(LIBNBD_CONTEXT_BASE_ALLOCATION,
               [](std::uint32_t flags) { return !(flags & LIBNBD_STATE_ZERO); });
}
std::optional<Areas> NbdDisk::changed() {
    if (bitmap_.empty()) return std::nullopt;
    // In QEMU's bitmap contexts the lowest bit marks an extent as dirty.
    return ask("qemu:dirty-bitmap:" + bitmap_, [](std::uint32_t flags) { return (flags & 1) != 0; });
}

}  // namespace zar
