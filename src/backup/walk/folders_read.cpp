#include "backup/walk/folders_read.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <utility>

#include "platform/time.h"

namespace zar {
namespace {

struct Head {
    std::uint64_t mark = 0;
    std::uint16_t shared = 0, own = 0;  // characters
    bool hasNews = false;
};

std::uint64_t stepsOf(const statx_timestamp& time) {
    return fromUnixSeconds(time.tv_sec) + time.tv_nsec / 100;
}

std::uint64_t changeOf(const Folder& folder) {
    return stepsOf(folder.facts().stx_ctime);
}

std::uint64_t keyOf(std::u16string_view path) {
    return std::hash<std::u16string_view>()(path);
}

std::uint64_t mixed(std::initializer_list<std::uint64_t> parts) {
    std::uint64_t whole = 0;
    for (const std::uint64_t part : parts) whole = (whole ^ part) * 0x9E37'79B9'7F4A'7C15;
    return whole;
}

std::uint64_t numberOf(const Folder& folder) {
    const Folder::Identity its = folder.identity();
    return mixed({its.volume, its.number});
}

std::uint64_t identityOf(const Folder& folder) {
    const Folder::Identity its = folder.identity();
    return mixed({its.volume, its.number, its.posix.owner, its.posix.group, its.posix.mode});
}

}  // namespace

// Dates of files may lag behind.
std::uint64_t FoldersRead::now() {
    return theClock().wall() - stepsPerSecond / 50;
}

// What has changed since the last look may have done so after it was read.
void FoldersRead::add(std::u16string_view path, const Folder& folder, bool hasNews) {
    known_.insert_or_assign(keyOf(path), Known{numberOf(folder), identityOf(folder)});
    const std::uint64_t changed = changeOf(folder);
    append(path, changed < looked_ ? changed : 0, hasNews);
}

void FoldersRead::addUnread(std::u16string_view path) {
    known_.try_emplace(keyOf(path));
}

bool FoldersRead::has(std::u16string_view path) const {
    return known_.contains(keyOf(path));
}

bool FoldersRead::isStill(std::u16string_view path, const Folder& folder) const {
    const auto known = known_.find(keyOf(path));
    return known != known_.end() && known->second.whole == identityOf(folder);
}

// What is new since then the next backup would have anyway.
bool FoldersRead::hasTaken(std::u16string_view path, const Folder& folder) const {
    const auto known = known_.find(keyOf(path));
    return known != known_.end() && known->second.number != 0 && known->second.number != numberOf(folder) &&
           stepsOf(folder.facts().stx_btime) < begun_;
}

void FoldersRead::append(std::u16string_view path, std::uint64_t mark, bool hasNews) {
    const auto end = std::ranges::mismatch(last_, path).in2;
    const auto shared = static_cast<std::size_t>(end - path.begin());
    const Head head{mark, static_cast<std::uint16_t>(shared),
                    static_cast<std::uint16_t>(path.size() - shared), hasNews};
    const std::size_t at = bytes_.size(), size = head.own * sizeof(char16_t);
    bytes_.resize(at + sizeof head + size);
    std::memcpy(&bytes_[at], &head, sizeof head);
    if (size != 0) std::memcpy(&bytes_[at + sizeof head], &path[shared], size);
    last_ = path;
}

std::vector<std::u16string> FoldersRead::takeChanged(
    Which which, const std::function<FolderPtr(const std::u16string& path)>& open) {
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
        const bool isAsked = head.hasNews || which == Which::all;
        const FolderPtr now = isAsked ? open(path) : nullptr;
        if (isAsked && !now) continue;  // what was in it is elsewhere, or gone
        if (!isAsked || changeOf(*now) == head.mark)
            append(path, head.mark, head.hasNews);
        else
            changed.push_back(path);
    }
    return changed;
}

}  // namespace zar
