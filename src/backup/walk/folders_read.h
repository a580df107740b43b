// The folders that a walk has read, in some 100 bytes each: what moves into one of these, out of one that is
// still to be read, is in neither list.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/files/folder.h"

namespace zar {

class FoldersRead {
public:
    // As it was when it was opened to be read, and whether something of it is sent.
    void add(std::u16string_view path, const Folder& folder, bool hasNews);
    void addUnread(std::u16string_view path);  // one that could not be
    bool has(std::u16string_view path) const;
    // Whether the one that was read by this path is still there, and as open to others as it was.
    bool isStill(std::u16string_view path, const Folder& folder) const;
    // Whether one that was elsewhere before has the name of the one that was read.
    bool hasTaken(std::u16string_view path, const Folder& folder) const;
    // Takes out those in which names came or went since. They are read again, and added anew. Where nothing
    // is missed, only those matter of which something is sent: what came may belong to it.
    enum class Which : bool { withNews, all };
    std::vector<std::u16string> takeChanged(Which which,
                                            const std::function<FolderPtr(const std::u16string& path)>& open);
    // When the last look at them began, or the first. What has changed before, it has seen.
    std::uint64_t beginLook() { return std::exchange(looked_, now()); }

private:
    static std::uint64_t now();
    void append(std::u16string_view path, std::uint64_t mark, bool hasNews);

    std::vector<std::uint8_t> bytes_;  // of each path what the one before it has not got
    std::u16string last_;
    struct Known {
        std::uint64_t number = 0, whole = 0;  // with its rights
    };
    std::unordered_map<std::uint64_t, Known> known_;  // which one each path has led to
    const std::uint64_t begun_ = now();
    std::uint64_t looked_ = begun_;
};

}  // namespace zar
