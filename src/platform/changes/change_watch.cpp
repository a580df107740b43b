/*
 * Watches whole file systems through fanotify and turns the kernel's events into FileChange
 * values. A file system is known by its fsid, for which watch gives out a number; read empties the
 * queue and passes each event on with that number. Files and directories appear as handles in
 * bytes, and handleOf makes the same bytes from a path, so the two can be compared. Whoever hands
 * in a descriptor that is already in use must also bring its numbers with takeOver, or its events
 * come with file system 0.
 */
#include "platform/changes/change_watch.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/fanotify.h>
#include <sys/statfs.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <optional>

namespace zar {
namespace {

constexpr std::size_t bufferSize = 256 * 1024;
constexpr std::uint64_t nameEvents = FAN_CREATE | FAN_DELETE | FAN_MOVED_FROM | FAN_MOVED_TO;
// Closing tells of what was written through memory, which no other event does.
constexpr std::uint64_t contentEvents = FAN_MODIFY | FAN_ATTRIB | FAN_CLOSE_WRITE;
// Without FAN_ONDIR, events on directories themselves, such as making one, would not be told.
constexpr std::uint64_t wanted = nameEvents | contentEvents | FAN_ONDIR;

// Before that, nothing tells what containers write through their overlays.
bool isKernelOfUse() {
    utsname kernel;
    int major = 0, minor = 0;
    if (uname(&kernel) != 0 || std::sscanf(kernel.release, "%d.%d", &major, &minor) != 2) return false;
    // Compared as numbers, not as text: 6.10 is newer than 6.5.
    return major > 6 || (major == 6 && minor >= 5);
}

Descriptor beginEvents() {
    // The descriptor stays closed, and errno tells why, as it would after a failed fanotify_init.
    if (!isKernelOfUse()) return errno = ENOSYS, Descriptor();
    // FAN_NONBLOCK lets read end when the queue is empty instead of waiting. The last flag asks
    // for the directory, the name and the handle of the file itself.
    return Descriptor(fanotify_init(FAN_CLASS_NOTIF | FAN_CLOEXEC | FAN_NONBLOCK | FAN_UNLIMITED_QUEUE |
                                        FAN_UNLIMITED_MARKS | FAN_REPORT_DFID_NAME_TARGET,
                                    O_RDONLY | O_CLOEXEC | O_LARGEFILE));
}

std::uint64_t idOf(const void* fsid) {
    std::uint64_t id;
    // Copied as bytes, so that the id from statfs and the one in an event become the same number,
    // whatever their types and alignment.
    std::memcpy(&id, fsid, sizeof id);
    return id;
}

std::optional<std::uint64_t> idOf(const std::string& directory) {
    struct statfs facts;
    if (statfs(directory.c_str(), &facts) != 0) return std::nullopt;
    return idOf(&facts.f_fsid);
}

// One record behind an event: which file system, a handle and perhaps a name.
struct Record {
    std::uint64_t fileSystem;
    std::string handle, name;
};

Record readRecord(const fanotify_event_info_fid& info) {
    const auto* const handle = reinterpret_cast<const file_handle*>(info.handle);
    const char* const bytes = reinterpret_cast<const char*>(handle);
    const std::size_t size = sizeof(file_handle) + handle->handle_bytes;
    Record record{idOf(&info.fsid), std::string(bytes, size), {}};
    // In the other kinds a name follows right behind the handle and ends with a zero.
    if (info.hdr.info_type != FAN_EVENT_INFO_TYPE_FID && info.hdr.info_type != FAN_EVENT_INFO_TYPE_DFID)
        record.name = bytes + size;
    return record;
}

}  // namespace

std::string handleOf(const std::string& path) {
    alignas(file_handle) char room[sizeof(file_handle) + MAX_HANDLE_SZ] = {};
    auto* const handle = reinterpret_cast<file_handle*>(room);
    // Goes in as the room there is and comes back as the length used. Only that much is returned,
    // or the result would not equal the handles in events. Empty if the path has none.
    handle->handle_bytes = MAX_HANDLE_SZ;
    int mount = 0;
    if (name_to_handle_at(AT_FDCWD, path.c_str(), handle, &mount, AT_SYMLINK_FOLLOW) != 0) return {};
    return std::string(room, sizeof(file_handle) + handle->handle_bytes);
}

ChangeWatch::ChangeWatch(Descriptor kept)
    : events_(kept.open() ? std::move(kept) : beginEvents()), buffer_(std::make_unique<char[]>(bufferSize)) {}

void ChangeWatch::takeOver(Numbers numbers, std::uint32_t last) {
    numbers_ = std::move(numbers);
    // Must be the highest number given so far, for watch counts on from it.
    last_ = last;
}

// Taking away an event that nobody asked for changes nothing, and fails where nothing is watched:
// unmounting ends that.
bool ChangeWatch::isMarked(const std::string& directory) const {
    // The test relies on FAN_ACCESS not being among the wanted events; if it were, asking would
    // take it away.
    return fanotify_mark(events_.number(), FAN_MARK_REMOVE | FAN_MARK_FILESYSTEM, FAN_ACCESS, AT_FDCWD,
                         directory.c_str()) == 0;
}

std::uint32_t ChangeWatch::watched(const std::string& directory) const {
    const auto id = idOf(directory);
    const auto known = id ? numbers_.find(*id) : numbers_.end();
    // A known id isn't enough: after unmounting and mounting again it can be the same while the
    // mark is gone.
    return known != numbers_.end() && isMarked(directory) ? known->second : 0;
}

std::uint32_t ChangeWatch::watch(const std::string& directory) {
    if (const std::uint32_t number = watched(directory)) return number;
    const auto id = idOf(directory);
    // File systems without an id all show 0 and couldn't be told apart.
    if (!id || *id == 0) return 0;
    if (fanotify_mark(events_.number(), FAN_MARK_ADD | FAN_MARK_FILESYSTEM, wanted, AT_FDCWD,
                      directory.c_str()) != 0)
        return 0;
    // One whose mark was lost gets a new number in place of its old one, so the gap can be
    // noticed.
    return numbers_[*id] = ++last_;
}

bool ChangeWatch::hasNews() const {
    pollfd wait{events_.number(), POLLIN, 0};
    return poll(&wait, 1, 0) != 0;  // also when it fails: reading tells
}

void ChangeWatch::read(const std::function<void(FileChange&&)>& take) {
    for (;;) {
        const ssize_t got = ::read(events_.number(), buffer_.get(), bufferSize);
        if (got < 0 && errno == EINTR) continue;
        // An empty change, as after an overflow: events may be missing, and nothing more is read
        // this time.
        if (got < 0 && errno != EAGAIN) take({});
        if (got <= 0) return;
        std::string_view left(buffer_.get(), static_cast<std::size_t>(got));
        fanotify_event_metadata event;  // they lie closer together than their numbers like
        while (left.size() >= sizeof event) {
            std::memcpy(&event, left.data(), sizeof event);
            // A length below the fixed part would never let the loop move on properly, and one
            // beyond the rest would read past what was got.
            if (event.event_len < sizeof event || event.event_len > left.size()) break;
            take(changeOf(event.mask, left.substr(event.metadata_len, event.event_len - event.metadata_len)));
            left.remove_prefix(event.event_len);
        }
    }
}

FileChange ChangeWatch::changeOf(std::uint64_t mask, std::string_view records) const {
    // The queue ran over and this event belongs to no file, so there is nothing to fill in.
    if (mask & FAN_Q_OVERFLOW) return {};
    FileChange change;
    // The kernel may merge events, so one mask can be about both name and contents.
    change.named = mask & nameEvents;
    change.contents = mask & contentEvents;
    change.isDirectory = mask & FAN_ONDIR;
    std::optional<std::uint64_t> id;
    while (records.size() >= sizeof(fanotify_event_info_fid)) {
        const auto& info = *reinterpret_cast<const fanotify_event_info_fid*>(records.data());
        Record record = readRecord(info);
        id = record.fileSystem;
        if (info.hdr.info_type == FAN_EVENT_INFO_TYPE_FID) {
            change.file = std::move(record.handle);
        } else {
            change.directory = std::move(record.handle);
            // The name "." means the directory itself.
            change.name = record.name == "." ? std::string() : std::move(record.name);
        }
        // The record's own length counts its padding too, so it and not the handle's size leads to
        // the next one.
        records.remove_prefix(std::min<std::size_t>(info.hdr.len, records.size()));
    }
    // Only when FAN_ATTRIB stands alone in the mask and no record named a directory; any further
    // bit, FAN_ONDIR included, rules it out.
    change.onlyLinks = change.directory.empty() && mask == FAN_ATTRIB;
    const auto known = id ? numbers_.find(*id) : numbers_.end();
    // 0 when no record gave an id or its file system has no number here.
    change.fileSystem = known == numbers_.end() ? 0 : known->second;
    return change;
}

}  // namespace zar
