// One directory that a walk compares. Other threads may begin to read it before its turn; the
// walk takes over wherever they are.
#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>

#include "base/trace/event_collector.h"
#include "filedata/directory_lists.h"

namespace zar {

// How many entries lie in memory before their turn.
using EntriesAhead = std::atomic<std::size_t>;

class DirectoryReading {
public:
    explicit DirectoryReading(DirRequest request);

    // For another thread: reads on until the walk comes or there is too much in memory.
    void readAhead(EntriesAhead& entries) noexcept;

    // For the walk, once: reads what is left. As fioGetDirEntries.
    Rc finish(EntriesAhead& entries);

    DirEntryList directories;
    FileEntryList files;
    DEventCollector events;
    DirectoryFigures figures;
    FolderPtr folder;

private:
    std::atomic<bool> isTaken_{false};
    std::mutex mutex_;  // held by who reads
    std::size_t ahead_ = 0;
    DirListing listing_;
};

}  // namespace zar
