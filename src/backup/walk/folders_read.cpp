/*
 * Records the folders that a walk has read in two ways: a packed list of paths with their change
 * marks, and a map from the hash of a path to the folder's number and rights. add() fills both;
 * takeChanged() takes out of the list what has changed since, for the caller to read and add anew.
 * What can't be opened any more goes to gone_, where takeMoved() looks for it under another path.
 * Nothing here locks.
 */
#include "backup/walk/folders_read.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <utility>

#include "platform/time.h"

namespace zar {
namespace {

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

// Goes back by a fiftieth of a second, 20 milliseconds, so that a change stamped slightly late
// still counts as one after the look.
std::uint64_t FoldersRead::now() {
    return theClock().wall() - stepsPerSecond / 50;
}

// What has changed since the last look may have done so after it was read.
void FoldersRead::add(std::u16string_view path, const Folder& folder, bool hasNews) {
    known_.insert_or_assign(keyOf(path), Known{numberOf(folder), identityOf(folder)});
    // A change at the moment of the look or later gets the mark 0, so that takeChanged() finds a
    // difference and hands the folder out again. With a look at 1000, a change at 999 keeps its
    // mark and one at 1000 does not.
    const std::uint64_t changed = changeOf(folder);
    haveMoved_ |= changed >= looked_;
    append(path, changed < looked_ ? changed : 0, hasNews);
}

// Leaves both numbers at 0, and an earlier reading as it was. Nothing is appended, so
// takeChanged() does not hear of it.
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
    // Another number under the known path, of a folder older than this record: it was elsewhere
    // and has moved here. A number of 0 means that none was read, and tells nothing.
    const auto known = known_.find(keyOf(path));
    return known != known_.end() && known->second.number != 0 && known->second.number != numberOf(folder) &&
           stepsOf(folder.facts().stx_btime) < begun_;
}

void FoldersRead::append(std::u16string_view path, std::uint64_t mark, bool hasNews) {
    // Stores only what the path does not share with the one appended before: after \docs\a,
    // \docs\b has 6 shared characters and 1 of its own. So last_ must be the path at the end of
    // bytes_, and both counts must fit 16 bits.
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

void FoldersRead::forEach(const std::vector<std::uint8_t>& bytes,
                          const std::function<void(const std::u16string& path, const Head& head)>& take) {
    std::u16string path;
    for (std::size_t at = 0; at < bytes.size();) {
        Head head;
        std::memcpy(&head, &bytes[at], sizeof head);
        at += sizeof head;
        // Keeps the shared beginning of the path before, so the bytes can only be read from the
        // start and in order.
        path.resize(head.shared + head.own);
        if (head.own != 0) std::memcpy(&path[head.shared], &bytes[at], head.own * sizeof(char16_t));
        at += head.own * sizeof(char16_t);
        take(path, head);
    }
}

std::vector<std::u16string> FoldersRead::takeChanged(
    Which which, const std::function<FolderPtr(const std::u16string& path)>& open) {
    std::vector<std::u16string> changed;
    // The list is built anew while the old one is read. last_ is cleared with it, for the first
    // path appended has nothing before it to share.
    const std::vector<std::uint8_t> before = std::exchange(bytes_, {});
    last_.clear();
    forEach(before, [&](const std::u16string& path, const Head& head) {
        const bool isAsked = head.hasNews || which == Which::all;
        const FolderPtr now = isAsked ? open(path) : nullptr;
        if (isAsked && !now) return static_cast<void>(gone_.insert(path));  // what was in it may be elsewhere
        if (!isAsked || changeOf(*now) == head.mark)
            append(path, head.mark, head.hasNews);
        else
            changed.push_back(path);
    });
    haveMoved_ |= !changed.empty();
    return changed;
}

void FoldersRead::join(const FoldersRead& others) {
    // The paths go first: once known_ has the others' entries, has() would be true for their paths
    // and none would be appended.
    forEach(others.bytes_, [&](const std::u16string& path, const Head& head) {
        if (!has(path)) append(path, head.mark, head.hasNews);
    });
    known_.insert(others.known_.begin(), others.known_.end());
    gone_.insert(others.gone_.begin(), others.gone_.end());
    haveMoved_ |= others.haveMoved_;
    begun_ = std::min(begun_, others.begun_);
    looked_ = std::min(looked_, others.looked_);
}

// Pairs old and new paths by the number of the folder: if \a is gone and \b was read with the same
// number, the answer leads from \a to \b. One that is back under its old path has not moved.
std::map<std::u16string, std::u16string> FoldersRead::takeMoved() {
    std::map<std::u16string, std::u16string> names;
    if (gone_.empty()) return names;
    std::unordered_map<std::uint64_t, std::u16string> oldNames;  // by numbers
    for (const std::u16string& path : gone_)
        if (const auto known = known_.find(keyOf(path)); known != known_.end() && known->second.number != 0)
            oldNames.emplace(known->second.number, path);
    forEach(bytes_, [&](const std::u16string& path, const Head&) {
        const auto known = known_.find(keyOf(path));
        const auto old = known == known_.end() ? oldNames.end() : oldNames.find(known->second.number);
        if (old != oldNames.end() && old->second != path) names.emplace(old->second, path);
    });
    for (const auto& [from, to] : names) gone_.erase(from);
    return names;
}

}  // namespace zar
