// How a storage agent finds out that its folder is the server's own, and no copy of it, which the server
// would never look at: it asks the server over the network for a mark, and the server leaves that in
// the folder.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "storage/store_folder.h"

namespace zar {

class ServerMarks {
public:
    explicit ServerMarks(const StoreFolder& store) : store_(store) {}

    // The server's part. Empty when nothing can be left.
    std::u16string leave() const;
    // The agent's. Anybody may answer in the server's place: only who writes into the folder is believed.
    bool areThoseOf(std::u16string_view host, std::uint16_t port);

private:
    std::size_t clear() const;
    std::u16string folder() const { return store_.nameOf(u"marks"); }
    std::u16string pathOf(std::u16string_view mark) const { return folder() + u'\\' + std::u16string(mark); }

    const StoreFolder& store_;
    std::mutex mutex_;
    std::chrono::steady_clock::time_point knownUntil_{};
};

}  // namespace zar
