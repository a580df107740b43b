/*
 * Walks a directory tree depth first and hands what it finds to a callback. One directory is read
 * to its end, its entries are visited and its subdirectories collected; then those are entered in
 * turn. A single path buffer and a single entry record serve the whole walk, so each step extends
 * the path and cuts it back. A failing visit or a stop request unwinds the recursion at once,
 * while an unreadable directory is only noted and answered at the end.
 */
#include "system/paths/tree_walk.h"

#include <optional>
#include <string>
#include <vector>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/errors.h"

namespace zar {
namespace {

// Which directory a path leads to, whatever links are on the way.
struct Place {
    DWORD volume = 0;
    std::uint64_t index = 0;
    friend bool operator==(const Place&, const Place&) = default;
};

// Follows links, because the open lacks FILE_FLAG_OPEN_REPARSE_POINT; FILE_FLAG_BACKUP_SEMANTICS
// is what lets Windows open a directory at all. Empty for files, too, and for whatever can't be
// opened.
std::optional<Place> directoryAt(std::u16string_view path) {
    DWORD error = 0;
    const FileHandle object(uc_CreateFile(path, FILE_READ_ATTRIBUTES, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                          OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, error));
    BY_HANDLE_FILE_INFORMATION facts;
    if (!object.isOpen() || !GetFileInformationByHandle(object.get(), &facts)) return std::nullopt;
    if (!(facts.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY)) return std::nullopt;
    return Place{facts.dwVolumeSerialNumber, std::uint64_t{facts.nFileIndexHigh} << 32 | facts.nFileIndexLow};
}

class Walk {
public:
    Walk(std::u16string_view root, const TreePolicy& policy, const std::function<Rc(const TreeEntry&)>& visit)
        : path_(root), policy_(policy), visit_(visit) {}

    Rc run() {
        if (const Rc rc = walk(); rc.failed()) return rc;
        return unread_.result();
    }

private:
    struct Below {
        std::u16string name;
        bool isLink;
    };

    bool entersLinks() const { return policy_.links == TreePolicy::Links::enter; }

    Rc walk() {
        std::vector<Below> directories;
        if (const Rc rc = visitEntries(directories); rc.failed()) return rc;
        for (const Below& below : directories) {
            const std::size_t length = path_.size();
            if (path_.back() != u'\\') path_ += u'\\';
            path_ += below.name;
            const Rc rc = descend(below.isLink);
            // Cut back before the result is looked at, so the next name is joined to this
            // directory and not to its sibling.
            path_.resize(length);
            if (rc.failed()) return rc;
        }
        return {};
    }

    // The directory is closed before those below it are opened: their number is unlimited.
    Rc visitEntries(std::vector<Below>& directories) {
        DirectoryReader reader;
        const auto links = entersLinks() ? DirectoryReader::Links::follow : DirectoryReader::Links::refuse;
        const auto network =
            depth_ == 0 ? DirectoryReader::Network::read : DirectoryReader::Network::comeAlong;
        const auto end = [&](DWORD error) {
            // Below the start, a directory may go between listing and opening. The start itself
            // has no such excuse: if it is missing, that is noted.
            const bool vanished = depth_ > 0 && (error == ERROR_PATH_NOT_FOUND || error == ERROR_DIRECTORY);
            if (error && !vanished) noteUnread(error);
            return Rc();
        };
        if (const DWORD error = reader.open(path_, links, network)) return end(error);
        const std::size_t length = path_.size();
        if (path_.back() != u'\\') path_ += u'\\';
        const std::size_t nameAt = path_.size();
        while (reader.next(entry_)) {
            if (threadStopRequested()) return rc::abortedByUser;
            path_.resize(nameAt);
            path_ += entry_.name;
            // path_ must hold the whole name here, since leadsToDirectory() may open it.
            const TreeEntry entry{path_, entry_, leadsToDirectory()};
            const bool descends = entry.isDirectory && policy_.recurse;
            if (descends) directories.push_back({entry_.name, entry.isLink()});
            // Without recursion nothing would visit it later, so a directory is then visited here
            // in either order.
            const bool visitsLater = descends && policy_.order == TreePolicy::Order::contentsFirst;
            if (visitsLater) continue;
            if (const Rc rc = visit_(entry); rc.failed()) return rc;
        }
        path_.resize(length);
        return end(reader.error());
    }

    bool leadsToDirectory() const {
        if (entry_.attributes & FILE_ATTRIBUTE_DIRECTORY) return true;
        return entersLinks() && entry_.attributes & FILE_ATTRIBUTE_REPARSE_POINT && directoryAt(path_);
    }

    Rc descend(bool isLink) {
        links_ += isLink;
        ++depth_;
        // depth_ is already raised, so the check reaches up to the start. A link that loops isn't
        // entered but is still visited.
        const bool loops = links_ > 0 && isOnTheWay();
        if (loops) ZAR_TRACE(TR_FILEOPS, "'%s' leads back to where it is\n", path_);
        Rc rc = loops ? Rc() : walk();
        --depth_;
        links_ -= isLink;
        if (rc.failed() || policy_.order != TreePolicy::Order::contentsFirst) return rc;
        // The walk below has overwritten entry_, so the facts are read afresh.
        if (readEntry(path_, entry_) != ERROR_SUCCESS) return {};  // gone meanwhile
        return visit_(TreeEntry{path_, entry_, true});
    }

    // Only a link can lead back, so nobody asks before the first one.
    bool isOnTheWay() const {
        const std::optional<Place> here = directoryAt(path_);
        if (!here) return false;
        std::u16string_view above = path_;
        for (unsigned i = 0; i < depth_; ++i) {
            above.remove_suffix(above.size() - above.rfind(u'\\'));
            if (directoryAt(above.ends_with(u':') ? std::u16string(above) + u'\\' : std::u16string(above)) ==
                here)
                return true;
        }
        return false;
    }

    void noteUnread(DWORD error) {
        ZAR_TRACE(TR_FILEOPS, "directory '%s' can't be read: error %u\n", path_, error);
        unread_.note(rc::notOpened);
    }

    std::u16string path_;
    const TreePolicy& policy_;
    const std::function<Rc(const TreeEntry&)>& visit_;
    DirectoryEntry entry_;
    unsigned depth_ = 0;
    unsigned links_ = 0;  // entered on the way to here
    FirstFailure unread_;
};

}  // namespace

bool TreeEntry::isLink() const {
    return facts.attributes & FILE_ATTRIBUTE_REPARSE_POINT;
}

Rc walkTree(std::u16string_view directory, const TreePolicy& policy,
            const std::function<Rc(const TreeEntry&)>& visit) {
    // walk() looks at the last character of the path, so it can't start from an empty one.
    if (directory.empty()) return rc::invalidParameter;
    return Walk(directory, policy, visit).run();
}

}  // namespace zar
