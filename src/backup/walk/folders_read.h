// The folders that a walk has read, in some 100 bytes each: what moves out of one that is still to be read
// into one of these is in neither list.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "platform/files/folder.h"

namespace zar {

class FoldersRead {
public:
    // As it was when it was opened to be read.
    void add(std::u16string_view path, const Folder& folder);
    bool has(std::u16string_view path, std::uint64_t number) const;
    // Takes out those in which names came or went since. They are read again, and added anew.
    std::vector<std::u16string> takeChanged(const std::function<FolderPtr(const std::u16string& path)>& open);

private:
    void append(std::u16string_view path, std::uint64_t mark);

    std::vector<std::uint8_t> bytes_;  // of each path what the one before it has not got
    std::u16string last_;
    std::unordered_set<std::uint64_t> known_;
};

}  // namespace zar
