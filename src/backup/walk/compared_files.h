// Files that look as they did at their last backup, but were changed since: a new name, other rights, or
// another content of the same size and date. They are compared with what the server has. The book tells which
// ones were, so that nobody reads them again the next night. It may be lost: then they are. It forgets what
// nobody has asked for in some months.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/text/ds_date.h"

namespace zar {

class SessionObject;

class ComparedFiles {
public:
    explicit ComparedFiles(const SessionObject& session);
    ~ComparedFiles();  // keeps what was noted
    ComparedFiles(const ComparedFiles&) = delete;
    ComparedFiles& operator=(const ComparedFiles&) = delete;

    // Somebody has looked, and it holds the same. `state`: any number that changes with the file.
    bool isSettled(std::u16string_view path, std::uint64_t state, const dsDate& backedUp);
    // Nobody has looked yet.
    bool isNew(std::u16string_view path, const dsDate& backedUp);
    void note(std::u16string_view path, std::uint64_t state, const dsDate& backedUp);

private:
    using Files = std::unordered_map<std::uint64_t, std::uint64_t>;  // the state of each
    struct Book {
        Files earlier, recent;    // asked for before `since`, and from then on
        std::uint64_t since = 0;  // a FILETIME value
    };
    std::uint64_t keyOf(std::u16string_view path, const dsDate& backedUp) const;
    static Book read();
    const Book& known();

    const std::u16string server_;
    std::optional<Book> known_;
    Files noted_;
};

}  // namespace zar
