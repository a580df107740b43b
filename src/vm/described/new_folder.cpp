/*
 * Builds a restored machine's folder under another name beside its place and swaps it in at the
 * end. make() takes the lock file for this name, settles what an earlier run left and creates the
 * empty private folder; the caller fills path() and then calls complete(). That swaps the names
 * and lets mergeOld() bring over what the old folder still holds. A list file found at place_
 * tells settle() of a merge that has not ended, so that it can be taken up again.
 */
#include "vm/described/new_folder.h"

#include <set>

#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/private_files.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "platform/files/exchange.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "system/paths/file_removal.h"
#include "vm/described/folder_machines.h"

namespace zar {
namespace {

constexpr std::u16string_view listName = u".replaced-files";
// No machine's file name ends so.
constexpr std::u16string_view oldEnding = u"%old", turnEnding = u"%turn";
// The length is given because a view made from the literal alone would end at the zero and be
// empty.
constexpr std::u16string_view between(u"\0", 1);  // its names

// "a\b.vhdx" passes; "a\..\b", "C:\b" and "a/b" do not.
bool staysBelow(std::u16string_view relative) {
    while (const auto name = StrTok(relative, u"\\"))
        if (*name == u"." || *name == u".." || name->find_first_of(u":/") != npos) return false;
    return true;
}

// A link to a folder is none. Nor is a path that does not exist: INVALID_FILE_ATTRIBUTES has both
// bits set.
bool isFolder(DWORD attributes) {
    return (attributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT)) ==
           FILE_ATTRIBUTE_DIRECTORY;
}

Rc readList(const std::u16string& file, FilesBelow& names) {
    FileView view;
    if (const Rc rc = psFileMap(view, file); rc.failed()) return rc;
    const std::u16string text = toUtf16(std::string(view.bytes().begin(), view.bytes().end()));
    std::u16string_view rest = text;
    // Names that lead out are dropped, since removeFiles() deletes what the list names.
    while (const auto name = StrTok(rest, between))
        if (staysBelow(*name)) names.emplace_back(*name);
    return {};
}

// Brings all that is in one folder into another one.
class Merge {
public:
    explicit Merge(FilesBelow& kept) : kept_(kept) {}

    Rc run(const std::u16string& from, const std::u16string& to, const std::u16string& below = {}) {
        std::vector<DirectoryEntry> entries;
        DirectoryReader reader;
        if (const DWORD error = reader.open(from, DirectoryReader::Links::refuse))
            return TransWin32RC(error, u"NewFolder::settle()");
        // All entries are read before the first move, because the moves change the folder that is
        // being listed.
        for (DirectoryEntry entry; reader.next(entry);) entries.push_back(entry);
        if (reader.error()) return TransWin32RC(reader.error(), u"NewFolder::settle()");
        for (const DirectoryEntry& entry : entries)
            if (const Rc rc = move(entry, from, to, below); rc.failed()) return rc;
        return psFileRemoveDir(from);
    }

private:
    Rc move(const DirectoryEntry& entry, const std::u16string& from, const std::u16string& to,
            const std::u16string& below) {
        const std::u16string name(entry.name), one = from + u'\\' + name;
        std::u16string other = to + u'\\' + name;
        if (psFileExists(other)) {
            if (isFolder(entry.attributes) && isFolder(GetFileAttributesW(other.c_str()))) {
                const DWORD error = letInLike(other, one);
                return error ? TransWin32RC(error, u"NewFolder::settle()")
                             : run(one, other, below + name + u'\\');
            }
            // The name is taken and the two cannot be merged: "a.txt" comes as "2-a.txt", or as
            // "3-a.txt" if that exists, too.
            for (int i = 2; psFileExists(other); ++i) other = formatText(u"%s\\%d-%s", to, i, name);
        }
        kept_.push_back(below + other.substr(to.size() + 1));
        return psFileRename(one, other);
    }

    FilesBelow& kept_;
};

// What lies behind a link is not in the folder.
bool leadsOut(const std::u16string& folder, const std::u16string& name) {
    // Looks only at the folders on the way: for "a\b\c.vhdx" at "a" and "a\b". One that is missing
    // counts as leading out, too, so a file whose folder has gone is passed over.
    for (std::size_t end = 0; (end = name.find(u'\\', end)) != npos; ++end)
        if (!isFolder(GetFileAttributesW((folder + u'\\' + name.substr(0, end)).c_str()))) return true;
    return false;
}

// With the folders that are empty then.
Rc removeFiles(const std::u16string& folder, const FilesBelow& names) {
    for (const std::u16string& name : names) {
        std::u16string path = folder + u'\\' + name;
        if (leadsOut(folder, name)) continue;
        if (const Rc rc = psFileRemove(path); rc.failed()) return rc;
        // Climbs from the file's folder towards the top one. RemoveDirectoryW fails for a folder
        // that still holds something, and that ends the climb.
        while ((path = path.substr(0, path.rfind(u'\\'))) != folder)
            if (!RemoveDirectoryW(path.c_str())) break;
    }
    return {};
}

}  // namespace

std::u16string fileBelow(std::u16string_view folder, std::u16string_view relative) {
    std::u16string path(folder);
    if (!staysBelow(relative)) return {};
    while (const auto name = StrTok(relative, u"\\")) path.append(u"\\").append(*name);
    if (path == folder) return {};
    return psFileCreateDirOK(path.substr(0, path.rfind(u'\\'))) ? path : std::u16string();
}

// Only works out names. The parent "D:\VMs" and the name "web" give "D:\VMs\web" and three more
// beside it that start with unfinishedMachine: the bare one, one with "%old" and one with "%turn".
NewFolder::NewFolder(std::u16string_view parent, std::u16string_view name)
    : place_(std::u16string(parent) + u'\\' + std::u16string(name)),
      beside_(std::u16string(parent) + u'\\' + std::u16string(unfinishedMachine) + std::u16string(name)),
      old_(beside_ + std::u16string(oldEnding)),
      turn_(beside_ + std::u16string(turnEnding)) {}

NewFolder::~NewFolder() {
    // The folder goes while the lock is still held, so that nobody else starts on it meanwhile.
    if (isMade_) static_cast<void>(psFileRemoveDirEx(beside_));
    if (lock_.isAt(turn_)) static_cast<void>(psFileRemove(turn_));
}

void NewFolder::settleLeft(const std::u16string& parent) {
    // There somebody can have given such a name to any folder.
    if (!exposedPlaceText(typedPathOf(parent)).empty()) return;
    // A folder, its %old and its %turn give the same name, which the set holds once.
    std::set<std::u16string> names;
    DirectoryReader reader;
    if (reader.open(parent)) return;
    for (DirectoryEntry entry; reader.next(entry);) {
        if (!entry.name.starts_with(unfinishedMachine)) continue;
        std::u16string_view name = std::u16string_view(entry.name).substr(unfinishedMachine.size());
        for (const std::u16string_view ending : {oldEnding, turnEnding})
            if (name.ends_with(ending)) name.remove_suffix(ending.size());
        names.emplace(name);
    }
    for (const std::u16string& name : names)
        if (NewFolder left(parent, name); left.takeTurn(psLockFile::Wait::no).ok())
            static_cast<void>(left.settle());
}

Rc NewFolder::takeTurn(psLockFile::Wait wait) {
    // A lock on a file that was removed meanwhile keeps nobody out, as the next one opens a new
    // file at turn_. Hence the check that the locked file is the one at that path.
    do {  // who had it takes the file away
        lock_.close();
        if (const Rc rc = lock_.open(turn_); rc.failed()) return rc;
        if (const Rc rc = lock_.lock(wait); rc.failed()) {
            lock_.close();
            return rc;
        }
    } while (!lock_.isAt(turn_));
    return {};
}

// The old folder lies under one of the two other names.
Rc NewFolder::mergeOld(FilesBelow& kept) {
    // The list reaches place_ only with the new folder, so finding it there means that the names
    // were swapped and the merge has not ended.
    const std::u16string list = place_ + u'\\' + std::u16string(listName);
    if (!psFileExists(list)) return {};
    FilesBelow replaced;
    if (const Rc rc = readList(list, replaced); rc.failed()) return rc;
    for (const std::u16string& old : {beside_, old_}) {
        if (!psFileExists(old)) continue;
        // Before the merge, which would otherwise bring these files along.
        if (const Rc rc = removeFiles(old, replaced); rc.failed()) return rc;
        if (const Rc rc = Merge(kept).run(old, place_); rc.failed()) return rc;
    }
    // Last, so that after a kill the next settle() takes up the merge again.
    return psFileRemove(list);
}

Rc NewFolder::settle() {
    // A restore that was killed between the two names: the old machine has its own again.
    if (psFileExists(old_) && !psFileExists(place_))
        if (const Rc rc = psFileRename(old_, place_); rc.failed()) return rc;
    FilesBelow kept;
    // beside_ may hold files of the old machine, so it is removed only after they have been
    // merged.
    const Rc rc = mergeOld(kept);
    return rc.ok() ? psFileRemoveDirEx(beside_) : rc;
}

Rc NewFolder::make() {
    if (const Rc rc = psFileCreateDir(place_.substr(0, place_.rfind(u'\\'))); rc.failed()) return rc;
    // Whoever only settles what was left has it for a moment.
    if (const Rc rc = takeTurn(psLockFile::Wait::tenSeconds); rc.failed()) return rc;
    if (const Rc rc = settle(); rc.failed()) return rc;
    const Rc rc = psCreatePrivateDir(beside_);
    isMade_ = rc.ok();
    return rc;
}

Rc NewFolder::complete(const FilesBelow& replaced, FilesBelow& kept) {
    if (!psFileExists(place_)) {
        const Rc rc = psFileRename(beside_, place_);
        isMade_ = rc.failed();
        return rc;
    }
    std::string list;
    for (const std::u16string& name : replaced) list += toUtf8(name) + '\0';
    // Written before the swap, so that it comes to place_ together with the folder.
    if (const Rc rc = replaceFile(beside_ + u'\\' + std::u16string(listName), list); rc.failed()) return rc;
    DWORD error = letInLike(beside_, place_);
    if (!error) error = exchangeNames(beside_, place_);
    // Two renames do it instead. Between them nothing lies at place_; settle() renames old_ back
    // if a kill happens there.
    if (error == ERROR_NOT_SUPPORTED) {
        if (const Rc rc = psFileRename(place_, old_); rc.failed()) return rc;
        if (const Rc rc = psFileRename(beside_, place_); rc.failed()) {
            static_cast<void>(psFileRename(old_, place_));
            return rc;
        }
    } else if (error) {
        return TransWin32RC(error, u"NewFolder::complete()");
    }
    // From here on beside_ may be the old machine's folder, which the destructor must not remove
    // even if the merge fails.
    isMade_ = false;
    return mergeOld(kept);
}

}  // namespace zar
