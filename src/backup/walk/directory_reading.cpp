#include "backup/walk/directory_reading.h"

#include <new>
#include <utility>

#include "base/codes.h"

namespace zar {
namespace {

constexpr std::size_t mostAhead = 4000;  // about 2 MB

DirRequest tellingOf(DirRequest request, DEventCollector& events, DirectoryFigures& figures,
                     FolderPtr& folder) {
    request.events = &events;
    request.figures = &figures;
    request.folder = &folder;
    return request;
}

}  // namespace

DirectoryReading::DirectoryReading(DirRequest request)
    : listing_(tellingOf(std::move(request), events, figures, folder), &directories, &files) {}

void DirectoryReading::readAhead(EntriesAhead& entries) noexcept {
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
