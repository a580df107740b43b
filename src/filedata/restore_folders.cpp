/*
 * Finds, opens and makes the folders that a restore writes into, and remembers which folder stood
 * at each path so that an exchanged one is noticed. find() starts from the nearest folder that is
 * open or reachable by path, then enters one component after the other, making what is missing if
 * asked to. open_ holds folders for reuse and may be emptied at any time; known_ keeps identities
 * and refusals for longer. Once a path is refused, what lies below it is refused too. Public
 * methods take the mutex, and the private steps they share rely on it being held.
 */
#include "filedata/restore_folders.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <utility>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/text/name_tests.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "platform/files/links.h"
#include "platform/files/object_ref.h"
#include "platform/files/open_file.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "platform/volumes/mounts.h"

namespace zar {
namespace {

using View = std::u16string_view;

View withoutEnd(View path) {
    // A path of nothing but backslashes becomes empty, since npos + 1 is 0.
    return path.substr(0, path.find_last_not_of(u'\\') + 1);
}

View directoryOf(View name) {
    return name.substr(0, name.rfind(u'\\'));
}

// "C:", or "\\host\share": nobody makes that.
std::size_t volumeSize(View path) {
    // "C:\data" gives 2 and "\\host\share\dir" gives 12; a path with nothing behind the volume
    // gives its whole length.
    if (!path.starts_with(u"\\\\")) return std::min(path.find(u'\\'), path.size());
    const std::size_t share = path.find(u'\\', 2);
    return share == path.npos ? path.size() : std::min(path.find(u'\\', share + 1), path.size());
}

std::size_t keyOf(View path) {
    // The hash is of the exact text, so a path has to lose its trailing backslashes before it is
    // looked up.
    return std::hash<View>()(path);
}

// Stands for the folder in which a restore has last removed what killed ones had left there.
using Mark = std::array<std::uint64_t, 5>;

Mark exchangeLast(const Mark& now) {
    // One mark for the whole process, shared by the runs that follow each other, hence a mutex of
    // its own.
    static std::mutex mutex;
    static Mark last{};
    const std::lock_guard guard(mutex);
    return std::exchange(last, now);
}

// Notes this one, too. Each name of a list comes back by a run of its own, and the next one mostly lies in
// the same folder: for this that is read once, and not as often as it has files.
bool wasLastCleared(const Folder& folder) {
    const struct statx& facts = folder.facts();
    // The time of birth belongs to it because a new folder can get the inode number of a removed
    // one.
    const Mark now{facts.stx_dev_major, facts.stx_dev_minor, facts.stx_ino,
                   static_cast<std::uint64_t>(facts.stx_btime.tv_sec), facts.stx_btime.tv_nsec};
    return exchangeLast(now) == now;
}

Rc whyNotEntered(DWORD error) {
    switch (error) {
        case ERROR_PATH_NOT_FOUND:
            return rc::pathNotFound;
        case ERROR_DIRECTORY:
        case ERROR_UNTRUSTED_MOUNT_POINT:
            return rc::directoryExpected;
        case ERROR_ACCESS_DENIED:
            return rc::directoryNotMade;
        case ERROR_FILE_INVALID:
            return rc::folderExchanged;
        default:
            return TransWin32RC(error, u"Folder");
    }
}

}  // namespace

bool linksLeadNowhere() {
    // Then goThroughLink() follows no link, even where following is switched on.
    return WithoutSpecialRights::stands() && RunningAsAdministrator();
}

RestoreFolders::RestoreFolders(std::u16string destination, std::u16string top)
    : destination_(withoutEnd(destination)), top_(withoutEnd(top)) {}

bool RestoreFolders::isBelowTop(View path) const {
    // The top itself does not count: it may be opened by its path, while what lies below it is
    // entered step by step.
    return !top_.empty() && path != top_ && isWithin(path, top_);
}

bool RestoreFolders::isInside(View name) const {
    // An empty destination sets no bounds.
    return destination_.empty() || isWithin(withoutEnd(name), destination_);
}

bool RestoreFolders::mayWrite(View name) {
    FolderPtr folder;
    const Rc rc = isInside(name) ? find(directoryOf(withoutEnd(name)), {}, folder) : rc::directoryExpected;
    // A missing folder is no obstacle, as it can still be made.
    return rc.ok() || rc == rc::pathNotFound;
}

// By its path, through trusted links, as far as they stay on its volume.
FolderPtr RestoreFolders::open(View path, DWORD& error) {
    const auto at = [&](View folder) {
        return Folder::open(w32AddLongPathPrefix(std::u16string(folder) + u'\\'), Folder::Links::trusted,
                            error);
    };
    FolderPtr folder = at(path);
    if (!folder || !folder->volume() || folder->volume()->directory.empty()) return folder;
    // The volume's own folder is opened the same way, and the result must lie in it: a link that
    // leads to another volume ends in ERROR_DIRECTORY.
    const FolderPtr volume = at(path.substr(0, volumeSize(path)));
    if (volume && !liesIn(*folder, *volume)) error = ERROR_DIRECTORY;
    return error ? nullptr : folder;
}

Rc RestoreFolders::find(View path, const Way& way, FolderPtr& folder) {
    path = withoutEnd(path);
    const std::lock_guard guard(mutex_);
    Rc rc = findOnce(path, way, folder);
    // A mere lookup ends here, without a second try and without removing leftovers.
    if (!way.makes) return rc;
    if (rc == rc::pathNotFound) {
        open_.clear();  // somebody has removed one
        rc = findOnce(path, way, folder);
    }
    // What a killed restore has left there goes.
    if (rc.failed()) return rc;
    Known& known = known_[keyOf(path)];
    // The order matters: isClear is set on the first visit whatever follows, a new folder can hold
    // no leftovers, and wasLastCleared() comes last because asking it also replaces the mark.
    if (!std::exchange(known.isClear, true) && !known.isNew && !wasLastCleared(*folder))
        removeUnfinishedFiles(folder->nameOf());
    return rc;
}

Rc RestoreFolders::make(const Folder& above, View path, DirectoryFor whom, FolderPtr& folder) {
    const std::lock_guard guard(mutex_);
    // makeIn() takes no lock itself, because enter() also calls it while find() holds the mutex.
    return makeIn(above, withoutEnd(path), whom, folder);
}

Rc RestoreFolders::makeIn(const Folder& above, View path, DirectoryFor whom, FolderPtr& folder) {
    FolderPtr made;
    const Rc rc = fioMakeDirectory(above, path.substr(path.rfind(u'\\') + 1), whom, made);
    if (rc == rc::folderExchanged) return refuse(path);
    if (rc == rc::notFound) {  // the one above was removed; else it takes none, as /proc
        struct stat its {};
        const bool isGone = fstat(above.number(), &its) == 0 && its.st_nlink == 0;
        // An open directory without links has been removed. pathNotFound lets find() drop its open
        // folders and walk once more, while directoryNotMade ends the attempt.
        return isGone ? rc::pathNotFound : rc::directoryNotMade;
    }
    if (rc.failed()) return rc == rc::accessDenied ? rc::directoryNotMade : rc;
    folder = std::move(made);
    // keep() uses emplace(), which would leave an older folder under this path in place.
    open_.erase(std::u16string(path));
    // Starts afresh: an earlier identity and refusal of this path are gone, and keep() fills in
    // seen because its number is 0.
    known_[keyOf(path)] = {.seen = {}, .isNew = true};
    const Rc kept = keep(path, folder);
    return kept == rc::folderExchanged ? refuse(path) : kept;
}

bool RestoreFolders::isNew(View path) {
    const std::lock_guard guard(mutex_);
    const auto known = known_.find(keyOf(withoutEnd(path)));
    return known != known_.end() && known->second.isNew;
}

Rc RestoreFolders::findName(View path, const Way& way, FolderPtr& above, std::u16string& name) {
    const std::size_t end = path.rfind(u'\\');
    const Rc rc = find(path.substr(0, end), way, above);
    // The name goes through the open folder, so the caller has to keep above for as long as it
    // uses the name.
    if (rc.ok()) name = above->nameOf(path.substr(end + 1));
    return rc;
}

Rc RestoreFolders::findOnce(View path, const Way& way, FolderPtr& folder) {
    if (const auto known = open_.find(std::u16string(path)); known != open_.end()) {
        folder = known->second;
        return {};
    }
    // The nearest one that is open, or can be reached by its path.
    const std::size_t byPath = isBelowTop(path) ? top_.size() : path.size();
    std::size_t end = path.size();
    for (folder = nullptr; !folder; end = folder ? end : path.rfind(u'\\', end - 1)) {
        const View one = path.substr(0, end);
        // Above byPath the table is not asked, and the folder is opened anew by its path.
        const auto known = end < byPath ? open_.end() : open_.find(std::u16string(one));
        DWORD error = 0;
        if (known != open_.end())
            folder = known->second;
        else if (end <= byPath)
            folder = open(one, error);
        // One just opened must pass keep(), which compares it with what stood there before; one
        // from the table has done so already.
        if (folder && known == open_.end())
            if (const Rc rc = keep(one, folder); rc.failed()) return rc;
        if (error && whyNotEntered(error) == rc::directoryExpected) return refuse(one, rc::directoryExpected);
        // A missing folder sends the search one level up, until the volume itself is missing;
        // other errors end it.
        if (error && (error != ERROR_PATH_NOT_FOUND || one.size() <= volumeSize(path)))
            return whyNotEntered(error);
    }
    while (end < path.size()) {
        end = std::min(path.find(u'\\', end + 1), path.size());
        // Holds the parent open while the next component is entered from it.
        const FolderPtr above = std::move(folder);
        if (const Rc rc = enter(*above, path.substr(0, end), way, folder); rc.failed()) return rc;
    }
    return {};
}

Rc RestoreFolders::enter(const Folder& above, View path, const Way& way, FolderPtr& folder) {
    const View name = path.substr(path.rfind(u'\\') + 1);
    const auto known = known_.find(keyOf(path));
    // A path seen before hands its identity to enter(), so that another folder in its place is not
    // taken for it.
    const Folder::Identity seen = known == known_.end() ? Folder::Identity{} : known->second.seen;
    DWORD error = 0;
    folder = above.enter(name, seen, error);
    // A link that was removed comes back as ERROR_PATH_NOT_FOUND, so the next block makes a folder
    // in its place.
    if (error == ERROR_DIRECTORY)
        if (const Rc rc = goThroughLink(above, path, way, error, folder); rc.failed()) return rc;
    if (error == ERROR_PATH_NOT_FOUND && way.makes) {
        // Applies to folders below the destination, not to the destination itself or those above
        // it.
        const bool isPrivate = isPrivate_ && path.size() > destination_.size();
        const Rc rc = makeIn(above, path,
                             isPrivate      ? DirectoryFor::restore
                             : opens(above) ? DirectoryFor::owner
                                            : way.whom,
                             folder);
        if (rc.ok() && isPrivate) {
            // The folder is marked on disk as unfinished and stays in unknown_ until entryCame()
            // reports its entry.
            markUnfinished(ObjectRef(folder->number(), true), path);
            unknown_.emplace(path);
        }
        // Success leaves here too, since makeIn() has already kept the folder. With alreadyExists
        // somebody else was quicker: theirs is entered, and keep() still checks it.
        if (rc != rc::alreadyExists) return rc;
        folder = above.enter(name, {}, error);
    }
    return folder ? keep(path, folder) : whyNotEntered(error);
}

// Another kind of object stands there.
Rc RestoreFolders::goThroughLink(const Folder& above, View path, const Way& way, DWORD& error,
                                 FolderPtr& folder) {
    const std::u16string link = above.nameOf(path.substr(path.rfind(u'\\') + 1));
    DirectoryEntry there;
    // A file or another object that is no link cannot be passed at all.
    if (readEntry(link, there) != 0 || !(there.attributes & FILE_ATTRIBUTE_REPARSE_POINT))
        return rc::directoryExpected;
    if (followsLinks_ && !linksLeadNowhere()) {
        DWORD ignored = 0;
        folder = open(path, error);
        const FolderPtr top = open(top_, ignored);
        // A link that leads back into the top is not accepted. If the link could not be opened,
        // this still succeeds, and enter() reports the code left in error.
        return folder && top && liesIn(*folder, *top) ? rc::directoryExpected : rc::success;
    }
    // Replacing needs both the caller's wish and mayReplaceLink(); otherwise the path stays
    // refused for later calls.
    if (!way.replaces || !mayReplaceLink(path)) return refuse(path, rc::directoryExpected);
    if (!uc_DeleteFile(link, error)) return TransWin32RC(error, u"DeleteFile");
    error = ERROR_PATH_NOT_FOUND;
    return {};
}

Rc RestoreFolders::refuse(View path, Rc why) {
    known_[keyOf(path)].refused = why;
    // Any open folder may lie below the refused path, so all go; the next search has to pass
    // keep() again.
    open_.clear();
    return why;
}

// It, or one that it lies in: the folder that was asked for is opened by its path. Whatever lies there by
// now.
Rc RestoreFolders::whyRefused(View path) const {
    // For "C:\a\b" this asks about "C:\a\b", "C:\a" and "C:". The test for 0 keeps end - 1 from
    // wrapping around.
    for (std::size_t end = path.size(); end != 0 && end != path.npos; end = path.rfind(u'\\', end - 1))
        if (const auto known = known_.find(keyOf(path.substr(0, end)));
            known != known_.end() && known->second.refused.failed())
            return known->second.refused;
    return {};
}

// Unfinished ones are alike, and each becomes somebody else's.
bool RestoreFolders::isOfOtherPath(View path, const Folder::Identity& folder) {
    if (folder.posix.mode != unfinishedFolder) return false;
    // try_emplace() keeps the first path under which the folder was met, so the same one under a
    // second path is told apart.
    return unfinished_.try_emplace({folder.volume, folder.number}, keyOf(path)).first->second != keyOf(path);
}

Rc RestoreFolders::hold(const Folder& above, View path, FolderPtr& folder) {
    path = withoutEnd(path);
    const std::lock_guard guard(mutex_);
    if (const Rc why = whyRefused(path); why.failed()) return why;
    const auto known = known_.find(keyOf(path));
    DWORD error = 0;
    // Unlike find(), this makes nothing, follows no link and puts nothing into open_: the caller
    // alone decides how long the folder stays open.
    folder = above.enter(path.substr(path.rfind(u'\\') + 1),
                         known == known_.end() ? Folder::Identity{} : known->second.seen, error);
    const bool isOther = folder && isOfOtherPath(path, folder->identity());
    return isOther ? Rc(rc::folderExchanged) : folder ? Rc() : whyNotEntered(error);
}

Rc RestoreFolders::keep(View path, const FolderPtr& folder) {
    constexpr std::size_t most = 100;
    // What came into the folder below a disk that is away would be hidden by it later.
    if (Machine* const machine = current<Machine>();
        machine && machine->mounts().isMissing(folder->spelled()))
        return whyNotEntered(ERROR_NOT_READY);
    // The entry may exist without an identity, if the path was refused or has just been made; a
    // number of 0 shows that below.
    const auto [found, isFirst] = known_.try_emplace(keyOf(path));
    Known& known = found->second;
    if (const Rc why = whyRefused(path); why.failed()) return why;
    if (!isFirst && !folder->isStill(known.seen)) return rc::folderExchanged;
    const Folder::Identity now = folder->identity();
    if (isOfOtherPath(path, now)) return rc::folderExchanged;
    if (isFirst || known.seen.number == 0) known.seen = now;
    // Bounds the number of open folders. Dropping them loses nothing but time, as known_ still has
    // their identities for the comparison when they are opened again.
    if (open_.size() >= most) open_.clear();
    open_.emplace(path, folder);
    return {};
}

bool RestoreFolders::opens(const Folder& above) const {
    const auto isInsider = [&](uid_t who) {
        return isTrusted(who) || std::ranges::find(insiders_, who) != insiders_.end();
    };
    // True if the source was closed to others and none of the keepers of this folder is trusted or
    // an insider.
    return isFromClosed_ && std::ranges::none_of(othersAround(above.number()).keepers, isInsider);
}

bool RestoreFolders::opens(View name, const FolderPtr& above) {
    if (!isFromClosed_ || !isInside(directoryOf(withoutEnd(name)))) return false;
    const std::lock_guard guard(mutex_);
    // Files mostly come one after the other from the same folder, so the last answer is kept.
    // Holding the pointer as well keeps its address from being used for another folder.
    if (lastOpening_.first != above) lastOpening_ = {above, opens(*above)};
    return lastOpening_.second;
}

void RestoreFolders::forget(View path) {
    const std::lock_guard guard(mutex_);
    // Drops the open folder but not its identity, so what is opened there next is still compared.
    open_.erase(std::u16string(withoutEnd(path)));
}

void RestoreFolders::isNoFolder(View path) {
    // Where links are followed, something other than a folder at this path is no reason to refuse
    // it.
    if (followsLinks_) return;
    const std::lock_guard guard(mutex_);
    static_cast<void>(refuse(withoutEnd(path), rc::directoryExpected));
}

void RestoreFolders::know(View path, HANDLE folder) {
    path = withoutEnd(path);
    const OpenFile* const opened = folder ? openFile(folder) : nullptr;
    struct stat facts {};
    // A handle that is not an open directory is ignored, while a null handle refuses the path.
    if (folder && (!opened || fstat(opened->descriptor(), &facts) != 0 || !S_ISDIR(facts.st_mode))) return;
    const std::lock_guard guard(mutex_);
    if (!folder) return static_cast<void>(refuse(path));
    Known& known = known_[keyOf(path)];
    // Another inode means that the folder held open under this path is no longer the one in use.
    if (known.seen.number != facts.st_ino) open_.erase(std::u16string(path));
    known.seen = {facts.st_dev, facts.st_ino, {facts.st_uid, facts.st_gid, facts.st_mode}};
    // Assigns, where isOfOtherPath() keeps the first: the caller knows that the folder belongs
    // here. With any other mode it is finished and needs no entry.
    if (facts.st_mode == unfinishedFolder)
        unfinished_[{facts.st_dev, facts.st_ino}] = keyOf(path);
    else
        unfinished_.erase({facts.st_dev, facts.st_ino});
}

bool RestoreFolders::entryCame(View folder) {
    const std::lock_guard guard(mutex_);
    const auto found = unknown_.find(std::u16string(folder));
    if (found == unknown_.end()) return false;
    // Removed on the first call, so true comes back once for each folder.
    unknown_.erase(found);
    return true;
}

bool RestoreFolders::lacksEntry(View folder) {
    const std::lock_guard guard(mutex_);
    return unknown_.contains(std::u16string(folder));
}

std::set<std::u16string, std::greater<>> RestoreFolders::takeUnknown() {
    const std::lock_guard guard(mutex_);
    // Leaves the set empty. Its descending order puts "C:\a\b" before "C:\a", so a caller going
    // through it meets inner folders first.
    return std::exchange(unknown_, {});
}

void forgetLastCleared() {
    // An empty mark matches no real folder, so the next one is searched for leftovers again.
    exchangeLast({});
}

}  // namespace zar
