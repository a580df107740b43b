// The folders that a walk has read, in some 100 bytes each: what moves into one of these, out of one that is
// still to be read, is in neither list.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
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
    // With those of another walk. What both have read is as this one has seen it.
    void join(const FoldersRead& others);
    // Those that were gone when changes were looked for, and have been read by another name, too; each once.
    std::map<std::u16string, std::u16string> takeMoved();
    // Names came or went in some while the others were read: what has left one may be in any.
    bool haveMoved() const { return haveMoved_; }
    // When the last look at them began, or the first. What has changed before, it has seen.
    std::uint64_t beginLook() { return std::exchange(looked_, now()); }
    // For who knew then what there is to read. Dates of files may lag behind.
    void beginAt(std::uint64_t moment) { looked_ = moment; }
    static std::uint64_t now();

private:
    struct Head {
        std::uint64_t mark = 0;
        std::uint16_t shared = 0, own = 0;  // characters
        bool hasNews = false;
    };
    static void forEach(const std::vector<std::uint8_t>& bytes,
                        const std::function<void(const std::u16string& path, const Head& head)>& take);
    void append(std::u16string_view path, std::uint64_t mark, bool hasNews);

    std::vector<std::uint8_t> bytes_;  // of each path what the one before it has not got
    std::u16string last_;
    struct Known {
        std::uint64_t number = 0, whole = 0;  // with its rights
    };
    std::unordered_map<std::uint64_t, Known> known_;  // which one each path has led to
    std::set<std::u16string> gone_;
    bool haveMoved_ = false;
    std::uint64_t begun_ = now();
    std::uint64_t looked_ = begun_;
};

// What moves from one folder that was named into another is in neither list, either. So each request leaves
// here what it has read, and the last one looks at all of that again. Any thread.
class ReadTogether {
public:
    // Before a request counts as taken: who ends meanwhile knows that it will look at all of this, too.
    void begin(std::uint32_t request) {
        const std::lock_guard lock(mutex_);
        begun_.insert(request);
    }
    // It has nothing to leave here, or has done so.
    void leave(std::uint32_t request) {
        const std::lock_guard lock(mutex_);
        begun_.erase(request);
    }
    // True for the last one of all, which gets what the others in its file space had.
    bool end(std::uint32_t request, std::uint32_t fileSpace, FoldersRead& read,
             const std::function<bool()>& areAllTaken) {
        const std::lock_guard lock(mutex_);
        begun_.erase(request);
        if (!begun_.empty() || !areAllTaken()) {
            read_.emplace_back(fileSpace, std::move(read));
            return false;
        }
        for (const auto& [itsFileSpace, its] : read_)
            if (itsFileSpace == fileSpace) read.join(its);
        return std::ranges::any_of(read_, [&](const auto& one) { return one.first == fileSpace; });
    }

private:
    std::mutex mutex_;
    std::set<std::uint32_t> begun_;
    std::vector<std::pair<std::uint32_t, FoldersRead>> read_;
};

}  // namespace zar
