/*
 * Opens folders and holds them by descriptor, so that a name handed on with one leads to the same
 * object whatever is renamed above it. open() starts from a path, while enter() goes one step down
 * from an open folder and compares what it finds with what a listing has shown. Both end in
 * look(), whose facts the later comparisons rest on. closed() copies path and facts, from which
 * opened() finds the folder again. In a snapshot paths lead instead of descriptors. One atomic
 * count of open folders is shared by all threads.
 */
#include "platform/files/folder.h"

#include <fcntl.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

#include "platform/errors.h"
#include "platform/files/object_ref.h"
#include "platform/files/open_file_limit.h"
#include "platform/names/fences.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"
#include "platform/names/volume_names.h"
#include "platform/security/changed_security.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

std::atomic<std::size_t> openFolders{0};

// O_PATH asks for no right to read the folder, just to reach it; whoever wants to list it must
// open it again for reading.
constexpr int how = O_PATH | O_DIRECTORY;

DWORD whyNotOpened(const LinuxPath& path, int reason) {
    if (reason == ENOENT) {
        const DWORD missing = nameError(path, ENOENT);
        return missing == ERROR_FILE_NOT_FOUND ? ERROR_PATH_NOT_FOUND : missing;
    }
    struct stat ignored;
    // ENOTDIR can also come from a file halfway along the path. If lstat() finds an object at the
    // whole path, that object is of the wrong kind; otherwise the reason lies on the way.
    const bool otherKind = (reason == ENOTDIR || reason == ELOOP) && lstat(path.c_str(), &ignored) == 0;
    // lstat() may have changed errno, and whyNotReached() is given no reason as an argument.
    errno = reason;
    return otherKind ? ERROR_DIRECTORY : whyNotReached();
}

// Another one with its owner and rights may lie where others can't get, and a link lead there.
bool isSame(const Folder& now, const Folder& before) {
    const Folder::Identity own = now.identity(), its = before.identity();
    if (!keepsFileNumbers(now.nameOf(), own.volume)) return now.isStill(its);
    // A file system may give the number of a deleted folder to a new one, so the moment of making
    // must agree too.
    const statx_timestamp &made = now.facts().stx_btime, &then = before.facts().stx_btime;
    return own.volume == its.volume && own.number == its.number && made.tv_sec == then.tv_sec &&
           made.tv_nsec == then.tv_nsec;
}

}  // namespace

Folder::~Folder() {
    if (isOpen()) --openFolders;
}

void Folder::hold(int opened) {
    directory_ = Descriptor(opened);
    if (isOpen()) ++openFolders;
}

bool Folder::mayHave(std::u16string_view name) const {
    std::string own;
    struct stat facts;
    return !appendLinuxName(own, name) || fstatat(number(), own.c_str(), &facts, AT_SYMLINK_NOFOLLOW) == 0 ||
           errno != ENOENT;
}

bool Folder::areMore(std::size_t percent) {
    // With 1024 files allowed and 50 percent, the answer turns true at the 513th open folder.
    // Multiplying comes first, as 50 / 100 would be 0 in whole numbers.
    static const std::size_t most = openFileLimit();
    return openFolders > most * percent / 100;
}

FolderPtr Folder::closed() const {
    const std::shared_ptr<Folder> same(new Folder);
    same->facts_ = facts_;
    same->path_ = path_;
    same->spelled_ = spelled_;
    same->inVolume_ = inVolume_;
    same->volume_ = volume_;
    same->isLeftToUser_ = isLeftToUser_;
    if (isLeftToUser_) same->hold(fcntl(number(), F_DUPFD_CLOEXEC, 0));  // no path leads there
    return same;
}

FolderPtr Folder::opened(const FolderPtr& folder) {
    if (!folder || folder->isOpen()) return folder;
    DWORD error = 0;
    // path_ has lost its last separator, so the root of a drive is kept as "C:" and needs it back.
    // Links may lead anywhere here, as isSame() judges where they end.
    FolderPtr now = open(folder->path_ + u'\\', Links::follow, error);
    return now && isSame(*now, *folder) ? now : nullptr;
}

Folder::Identity Folder::identity() const {
    return {makedev(facts_.stx_dev_major, facts_.stx_dev_minor),
            facts_.stx_ino,
            {facts_.stx_uid, facts_.stx_gid, facts_.stx_mode}};
}

FolderPtr Folder::open(std::u16string_view name, Links links, DWORD& error) {
    const LinuxPath path(name);
    if (error = path.error(); error) return nullptr;
    const bool leadsOn = links == Links::follow || path.isHeld();
    // With "/." behind it, a link at the end becomes one on the way, where trusted ones lead on.
    const std::string itself = std::string(path.view()) + (links == Links::trusted ? "/." : "");
    const int opened = leadsOn ? path.open(how) : LinuxPath(itself, Links::refuse).open(how);
    if (opened < 0) {
        error = whyNotOpened(path, errno);
        return nullptr;
    }
    const std::shared_ptr<Folder> folder(new Folder);
    folder->hold(opened);
    folder->path_ = name.substr(0, name.find_last_not_of(u'\\') + 1);
    folder->spelled_ = liveSpelling(path);
    folder->volume_ = path.volume();
    if (folder->volume_ && folder->volume_->view) {
        // For a view at "/snap/1", the path "/snap/1/home/a" becomes "/home/a".
        const std::string_view top = folder->volume_->directory;
        folder->inVolume_ = path.view().substr(path.view().starts_with(top) ? top.size() : 0);
    }
    error = folder->look();
    return error ? nullptr : folder;
}

// In a snapshot all is found by its path: nothing moves there, and some lies elsewhere. Of what is read live
// that is so of copies alone.
static bool goesByPath(const Folder& in, const std::string& name) {
    const SnapshotView* const view = in.volume() ? in.volume()->view.get() : nullptr;
    // Without a view this is false; in a view, a folder that is not read live makes it true.
    if (!view || !view->isReadLive(in.inVolume())) return view;
    const auto isIt = [&](const SnapshotView::Name& one) {
        return one.name == name && one.isOf(in.facts().stx_ino);
    };
    const std::vector<SnapshotView::Name>* const copies = view->in(in.inVolume());
    return copies && std::ranges::any_of(*copies, isIt);
}

FolderPtr Folder::enter(std::u16string_view name, const Identity& seen, DWORD& error) const {
    const std::u16string path = path_ + u'\\' + std::u16string(name);
    std::string own;
    if (!appendLinuxName(own, name)) {
        error = ERROR_INVALID_NAME;
        return nullptr;
    }
    // What was seen is not compared on this way: the path alone decides.
    if (goesByPath(*this, own)) return open(path, Links::refuse, error);
    const std::shared_ptr<Folder> folder(new Folder);
    // Nobody asks such a file system anything: it may never answer.
    const auto open = [&] {
        // This has to stay open until openat() has used its number.
        const Descriptor below = folder->isLeftToUser_ ? withoutMounts(number()) : Descriptor();
        const int above = folder->isLeftToUser_ ? below.number() : number();
        return openat(above, own.c_str(), how | O_NOFOLLOW | O_CLOEXEC);
    };
    // Comes before open(), which reads the flag to choose between the mount and the folder below
    // it.
    folder->isLeftToUser_ = areSomeLeftToUsers() && zar::isLeftToUser(number(), own.c_str());
    folder->hold(open());
    if (!folder->isOpen()) {
        // Kept before nameOf() and LinuxPath run, since they may change errno.
        const int reason = errno;
        error = whyNotOpened(LinuxPath(nameOf(name)), reason);
        return nullptr;
    }
    folder->path_ = path;
    folder->spelled_ = spelled_ + '/' + own;
    folder->inVolume_ = inVolume_ + '/' + own;
    folder->volume_ = volume_;
    error = folder->look();
    // A FUSE mount may refuse even root. Then the folder below the mount is opened in its place,
    // and the flag must be set first for open() to choose it.
    if (error == ERROR_ACCESS_DENIED && geteuid() == 0 && zar::isLeftToUser(number(), own.c_str())) {
        folder->isLeftToUser_ = true;  // it answers him alone
        folder->directory_ = Descriptor(open());
        error = folder->look();
    }
    if (!error && !folder->isStill(seen)) error = ERROR_FILE_INVALID;
    return error ? nullptr : folder;
}

// Names in a locked folder are not those that it shows, and a snapshot may have another folder's.
bool Folder::lacksFile(std::u16string_view name) const {
    if ((volume_ && volume_->view) || (facts_.stx_attributes & STATX_ATTR_ENCRYPTED)) return false;
    std::string own;
    struct stat ignored;
    return appendLinuxName(own, name) && fstatat(number(), own.c_str(), &ignored, AT_SYMLINK_NOFOLLOW) != 0 &&
           errno == ENOENT;
}

DWORD Folder::look() {
    const bool isKnown = statx(number(), "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &facts_) == 0;
    return isKnown ? 0 : errorFromErrno(errno);
}

// People may have made it anew, and not every file system keeps to its numbers: what counts is who may do
// what with it. Only root mounts one over it.
bool Folder::isStill(const Identity& seen) const {
    const std::uint64_t volume = makedev(facts_.stx_dev_major, facts_.stx_dev_minor);
    if (seen.number == 0 || (seen.number == facts_.stx_ino && seen.volume == volume)) return true;
    if (facts_.stx_attributes & STATX_ATTR_MOUNT_ROOT) return true;
    // A restore has many like this one, and each becomes somebody else's.
    if (seen.posix.mode == unfinishedFolder && keepsFileNumbers(nameOf(), volume)) return false;
    // Mode bits do not show what an access ACL grants to further accounts, so a folder that has
    // one does not pass.
    return seen.posix == PosixFacts{facts_.stx_uid, facts_.stx_gid, facts_.stx_mode} &&
           ObjectRef(number(), true).attribute("system.posix_acl_access", nullptr, 0) <= 0;
}

std::u16string Folder::nameOf(std::u16string_view name) const {
    std::string own;
    const bool byPath = volume_ && volume_->view && appendLinuxName(own, name) && goesByPath(*this, own);
    if (byPath) return path_ + u'\\' + std::u16string(name);
    const std::string digits = std::to_string(number());
    std::u16string whole;
    // For descriptor 7 and the name "may" this gives \\?\Folder\7\may, and the number means this
    // folder just while it is open.
    whole.reserve(folderByNumber.size() + digits.size() + 1 + name.size());
    whole = folderByNumber;
    for (const char digit : digits) whole += digit;
    (whole += u'\\') += name;
    return whole;
}

}  // namespace zar
