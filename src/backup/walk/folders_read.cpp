#include "backup/walk/folders_read.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace zar {
namespace {

struct Head {
    std::uint64_t mark = 0;
    std::uint16_t shared = 0, own = 0;  // characters
};

std::uint64_t markOf(const Folder& folder) {
    constexpr std::uint64_t second = 1'000'000'000;
    const auto& changed = folder.facts().stx_mtime;
    return static_cast<std::uint64_t>(changed.tv_sec) * second + changed.tv_nsec +
           folder.facts().stx_ino * 31;
}

std::uint64_t keyOf(std::u16string_view path) {
    return std::hash<std::u16string_view>()(path);
}

std::uint64_t identityOf(const Folder& folder) {
    const Folder::Identity its = folder.identity();
    std::uint64_t whole = 0;
    for (const std::uint64_t part : {its.volume, its.number, std::uint64_t{its.posix.owner},
                                     std::uint64_t{its.posix.group}, std::uint64_t{its.posix.mode}})
        whole = (whole ^ part) * 0x9E37'79B9'7F4A'7C15;
    return whole;
}

}  // namespace

void FoldersRead::add(std::u16string_view path, const Folder& folder) {
    known_.insert_or_assign(keyOf(path), identityOf(folder));
    append(path, markOf(folder));
}

void FoldersRead::addUnread(std::u16string_view path) {
    known_.try_emplace(keyOf(path));
}

bool FoldersRead::has(std::u16string_view path) const {
    return known_.contains(keyOf(path));
}

bool FoldersRead::isStill(std::u16string_view path, const Folder& folder) const {
    const auto known = known_.find(keyOf(path));
    return known != known_.end() && known->second == identityOf(folder);
}

void FoldersRead::append(std::u16string_view path, std::uint64_t mark) {
    const auto end = std::ranges::mismatch(last_, path).in2;
    const auto shared = static_cast<std::size_t>(end - path.begin());
    const Head head{mark, static_cast<std::uint16_t>(shared),
                    static_cast<std::uint16_t>(path.size() - shared)};
    const std::size_t at = bytes_.size(), size = head.own * sizeof(char16_t);
    bytes_.resize(at + sizeof head + size);
    std::memcpy(&bytes_[at], &head, sizeof head);
    if (size != 0) std::memcpy(&bytes_[at + sizeof head], &path[shared], size);
    last_ = path;
}

std::vector<std::u16string> FoldersRead::takeChanged(
    const std::function<FolderPtr(const std::u16string& path)>& open) {
    std::vector<std::u16string> changed;
    const std::vector<std::uint8_t> before = std::exchange(bytes_, {});
    last_.clear();
    std::u16string path;
    for (std::size_t at = 0; at < before.size();) {
        Head head;
        std::memcpy(&head, &before[at], sizeof head);
        at += sizeof head;
        path.resize(head.shared + head.own);
        if (head.own != 0) std::memcpy(&path[head.shared], &before[at], head.own * sizeof(char16_t));
        at += head.own * sizeof(char16_t);
        const FolderPtr now = open(path);
        if (!now) continue;  // what was in it is elsewhere, or gone
        if (markOf(*now) == head.mark)
            append(path, head.mark);
        else
            changed.push_back(path);
    }
    return changed;
}

}  // namespace zar
