// Files that look as they did at their last backup, but were changed since: a new name, other rights, or
// another content of the same size and date. They are compared with what the server has. The book tells which
// ones were, so that nobody reads them again the next night. It may be lost: then they are. It forgets what
// nobody has asked for in some months.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "backup/walk/own_times.h"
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
    // version that the server took at `backedUp`: also when somebody else sent that. Asked of every file.
    bool isInDoubt(std::uint64_t changeTime, const dsDate& backedUp);
    // Somebody has looked, and it holds the same. `state`: any number that changes with the file.
    bool isSettled(std::u16string_view path, std::uint64_t state, const dsDate& backedUp);
    void note(std::u16string_view path, std::uint64_t state, const dsDate& backedUp);

private:
    using Files = std::unordered_map<std::uint64_t, std::uint64_t>;  // the state of each
    struct Book {
        Files earlier, recent;    // asked for before `since`, and from then on
        std::uint64_t since = 0;  // a FILETIME value
    };
    std::uint64_t keyOf(std::u16string_view path, const dsDate& backedUp) const;
    static Book read();

    const ServerClock clock_;
    const std::u16string server_;
    const std::uint64_t soon_;
    dsDate lastDate_;  // files of one backup have few dates
    std::uint64_t lastMoment_ = 0;
    bool lastIsForeign_ = false;
    const OwnTimes times_;
    bool isRead_ = false;
    Book known_;
    Files noted_;
};

}  // namespace zar
