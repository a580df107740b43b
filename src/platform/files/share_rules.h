// Which handles of this process have a file open, and what they let others do.
#pragma once

#include <cstdint>
#include <utility>

#include "platform/types.h"

namespace zar {

struct FileKey {
    std::uint64_t volume = 0;
    std::uint64_t file = 0;
    std::uint64_t stream = 0;  // 0 for the file's own data

    friend bool operator==(const FileKey&, const FileKey&) = default;
};

// Both use the FILE_SHARE_ bits: what a handle does, and what it lets others do.
struct Sharing {
    DWORD uses = 0;
    DWORD allows = 0;
};

// Holds one handle's place in the table.
class ShareEntry {
public:
    ShareEntry() = default;
    ~ShareEntry() { leave(); }
    ShareEntry(ShareEntry&& other) noexcept { *this = std::move(other); }
    ShareEntry& operator=(ShareEntry&& other) noexcept {
        if (this == &other) return *this;
        leave();
        key_ = other.key_;
        sharing_ = other.sharing_;
        entered_ = std::exchange(other.entered_, false);
        return *this;
    }

    // False when another handle forbids it, or does what this one forbids.
    bool enter(const FileKey& key, const Sharing& sharing);
    void leave();

private:
    FileKey key_;
    Sharing sharing_;
    bool entered_ = false;
};

// Whether any handle keeps some file from being removed or renamed: a cheap first question.
bool anyRestrictsDeletion();
// False while one keeps this file so.
bool mayDelete(const FileKey& key);

}  // namespace zar
