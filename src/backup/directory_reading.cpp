/*
 * Lists a directory partly ahead of its turn, then to its end once it is wanted, with a mutex
 * between the two.
 */
#include "backup/directory_reading.h"

#include <utility>

namespace zar {
namespace {

constexpr std::size_t mostAhead = 20'000;  // about 8 MB

DirRequest withEvents(DirRequest request, DEventCollector& events) {
    request.events = &events;
    return request;
}

}  // namespace

DirectoryReading::DirectoryReading(DirRequest request, EventReceiver* receiver)
    : events(receiver), listing_(withEvents(std::move(request), events), &directories, &files) {}

void DirectoryReading::readAhead(EntriesAhead& entries) {
    const std::lock_guard lock(mutex_);
    while (!isTaken_ && entries < mostAhead && listing_.next()) {
        ++entries;
        ++ahead_;
    }
}

Rc DirectoryReading::finish(EntriesAhead& entries) {
    // Set before the lock is asked for: readAhead holds the mutex through its whole loop and looks
    // at this before each entry.
    isTaken_ = true;
    const std::lock_guard lock(mutex_);
    entries -= std::exchange(ahead_, 0);
    while (listing_.next()) {
    }
    return listing_.result();
}

}  // namespace zar
