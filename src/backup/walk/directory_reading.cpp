#include "backup/walk/directory_reading.h"

#include <utility>

namespace zar {
namespace {

constexpr std::size_t mostAhead = 20'000;  // about 8 MB

DirRequest tellingOf(DirRequest request, DEventCollector& events, DirectoryFigures& figures) {
    request.events = &events;
    request.figures = &figures;
    return request;
}

}  // namespace

DirectoryReading::DirectoryReading(DirRequest request)
    : listing_(tellingOf(std::move(request), events, figures), &directories, &files) {}

void DirectoryReading::readAhead(EntriesAhead& entries) {
    const std::lock_guard lock(mutex_);
    while (!isTaken_ && entries < mostAhead && listing_.next()) {
        ++entries;
        ++ahead_;
    }
}

Rc DirectoryReading::finish(EntriesAhead& entries) {
    isTaken_ = true;
    const std::lock_guard lock(mutex_);
    entries -= std::exchange(ahead_, 0);
    while (listing_.next()) {
    }
    return listing_.result();
}

}  // namespace zar
