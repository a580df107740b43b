// Files that look as they did at their last backup, but were changed since: a new name, other rights, or
// another content of the same size and date. They are compared with what the server has. The book tells which
// ones were, so that nobody reads them again the next night. It may be lost: then they are.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/text/ds_date.h"
#include "session/conversation/server_clock.h"

namespace zar {

class SessionObject;

class ComparedFiles {
public:
    explicit ComparedFiles(SessionObject& session);
    ~ComparedFiles();  // keeps what was noted
    ComparedFiles(const ComparedFiles&) = delete;
    ComparedFiles& operator=(const ComparedFiles&) = delete;

    // Whether a file that was changed at `changeTime`, a FILETIME value, may hold something else than the
    // version that the server took at `backedUp`. Asked of every file.
    bool isInDoubt(std::uint64_t changeTime, const dsDate& backedUp);
    // Somebody has looked, and it holds the same.
    bool isSettled(std::u16string_view path, std::uint64_t changeTime, const dsDate& backedUp);
    void note(std::u16string_view path, std::uint64_t changeTime, const dsDate& backedUp);

private:
    using Book = std::unordered_map<std::uint64_t, std::uint64_t>;  // when each was changed last
    std::uint64_t keyOf(std::u16string_view path, const dsDate& backedUp) const;
    static Book read();
    static std::uint64_t soon();

    const ServerClock clock_;
    const std::u16string server_;
    const std::uint64_t soon_ = soon();
    dsDate lastDate_;  // files of one backup have few dates
    std::uint64_t lastMoment_ = 0;
    bool isRead_ = false;
    Book known_, noted_;
};

}  // namespace zar
