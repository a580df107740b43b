// The folders that a walk has read, in some 100 bytes each: what moves out of one that is still to be read
// into one of these is in neither list.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/files/folder.h"

namespace zar {

class FoldersRead {
public:
    // As it was when it was opened to be read.
    void add(std::u16string_view path, const Folder& folder);
    void addUnread(std::u16string_view path);  // one that could not be
    bool has(std::u16string_view path) const;
    // Whether the one that was read by this path is still there, and as open to others as it was.
    bool isStill(std::u16string_view path, const Folder& folder) const;
    // Takes out those in which names came or went since. They are read again, and added anew.
    std::vector<std::u16string> takeChanged(const std::function<FolderPtr(const std::u16string& path)>& open);

private:
    void append(std::u16string_view path, std::uint64_t mark);

    std::vector<std::uint8_t> bytes_;  // of each path what the one before it has not got
    std::u16string last_;
    std::unordered_map<std::uint64_t, std::uint64_t> known_;  // which one each path has led to
};

}  // namespace zar
