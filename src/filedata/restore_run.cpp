/*
 * Keeps what the objects of one restore must share until its end: which names belong to one file,
 * which folders still wait for their protection, and which accounts were missing. Threads add to
 * these lists under mutex_ while objects are written; the tables of written names have a mutex of
 * their own, since several restores may share them. The destructor works the lists off in a fixed
 * order: further names, folders without an entry, postponed descriptors, and last the messages
 * about accounts. It takes no lock for that, so no thread may use the object by then.
 */
#include "filedata/restore_run.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/attributes/change_mark.h"
#include "filedata/blocks/security_access.h"
#include "filedata/written_names.h"
#include "platform/files/directory_reader.h"
#include "platform/files/links.h"
#include "platform/files/object_ref.h"
#include "platform/files/restore_notes.h"
#include "platform/names/path_map.h"
#include "platform/names/volume_names.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

std::u16string_view directoryOf(std::u16string_view name) {
    // Without a backslash rfind gives npos and the whole name comes back. A loop that climbs with
    // this must stop by itself: C:\a\b gives C:\a, then C:, and then C: again and again.
    return name.substr(0, name.rfind(u'\\'));
}

// As the restore has left it. Who may change names there can have put another folder in its place, to get
// that.
FileHandle openToProtect(const Folder& folder, const std::u16string& path, DWORD& error) {
    // The mark is looked up through the open handle, not by the name, so the folder that is
    // checked is the one that gets the rights. A handle may come back although the check failed:
    // callers go by `error`.
    FileHandle opened(uc_OpenObject(folder.nameOf(), READ_CONTROL | WRITE_DAC | WRITE_OWNER, error));
    if (!error && !isUnfinished(opened.get(), path)) error = ERROR_ACCESS_DENIED;
    return opened;
}

MessageNumber messageOf(AccountsHere::Why why) {
    switch (why) {
        case AccountsHere::Why::isRootsNow:
            return 17202;
        case AccountsHere::Why::isNobodys:
            return 24551;
        case AccountsHere::Why::notInList:
            return 24552;
        case AccountsHere::Why::isShared:
            return 24555;
    }
    return 17202;
}

}  // namespace

// Members are initialised in the order of their declaration: `folders` copies both strings before
// destination_ and top_ move them away. For an empty `top`, top_ must copy the member
// destination_, since the parameter has been moved from by then.
RestoreRun::RestoreRun(std::u16string destination, std::u16string top)
    : written(std::make_shared<WrittenNames>()),
      folders(destination, top.empty() ? destination : top),
      destination_(std::move(destination)),
      top_(top.empty() ? destination_ : std::move(top)) {
    folders.makePrivately();
}

// The first thing in the folder gives the owner and the group. If all the rest has the same owner,
// the folder becomes his with mode 0700; groups are not compared. With files of 1234 alone it goes
// to 1234; with one of 1235 among them it stays as it is, and message 27001 tells so. When nothing
// is in it, nothing changes.
DWORD RestoreRun::giveToOwner(const std::u16string& path) {
    if (!RunningAsAdministrator()) return 0;  // it is his own, and stays unfinished
    constexpr std::uint32_t ownerAlone = 040700;
    FolderPtr folder;
    if (folders.find(path, {}, folder).failed()) return ERROR_PATH_NOT_FOUND;
    DWORD error = 0;
    const FileHandle opened = openToProtect(*folder, path, error);
    if (error) return error;
    DirectoryReader reader;
    DirectoryEntry inside;
    if (error = reader.open(folder->nameOf()); error) return error;
    if (!reader.next(inside)) return reader.error();
    const PosixFacts facts{inside.posix.owner, inside.posix.group, ownerAlone};
    while (reader.next(inside)) {
        if (inside.posix.owner == facts.owner) continue;
        nlPrintf(27001, path);
        return 0;
    }
    // It stays marked: its own entry may come with the next restore.
    return reader.error() ? reader.error() : SetFileSecurityInfo(opened.get(), securityOf(facts));
}

// Marking it as finished comes first, so a second descriptor queued for the same path is turned
// away by openToProtect. The one that is handled first counts.
DWORD RestoreRun::protect(const std::u16string& path, const std::vector<std::uint8_t>& security) {
    FolderPtr folder;
    if (folders.find(path, {}, folder).failed()) return ERROR_PATH_NOT_FOUND;
    DWORD error = 0;
    const FileHandle directory = openToProtect(*folder, path, error);
    if (!error) markFinished(directory.get());
    return error ? error : SetFileSecurityInfo(directory.get(), security);
}

// makeMoreNames goes first because it may make folders, and those without an entry must be among
// what takeUnknown hands out. That set has inner folders before outer ones: once a\b belongs to
// 1234, giveToOwner sees that owner when it reads a.
RestoreRun::~RestoreRun() {
    makeMoreNames();
    for (const std::u16string& folder : folders.takeUnknown())
        if (const DWORD error = giveToOwner(folder))
            ZAR_TRACE(TR_FILEOPS, "'%s' stays with who restored it: error %u\n", folder, error);
    for (const auto& [name, security] : std::views::reverse(unprotected_))  // the last one counts
        if (const DWORD error = protect(name, security))
            ZAR_TRACE(TR_FILEOPS, "'%s' stays its owner's alone: error %u\n", name, error);
    for (const auto& [account, left] : missing_)
        nlPrintf(messageOf(account.first), account.second, left.first, left.count);
}

// Nothing is linked yet, since data for these names may still come. A second call for the same
// name replaces the list of the first.
void RestoreRun::hasMoreNames(const std::u16string& name, std::vector<std::u16string> others) {
    if (others.empty()) return;
    const std::lock_guard guard(mutex_);
    moreNames_[name] = std::move(others);
}

void RestoreRun::makeMoreNames() {
    if (moreNames_.empty()) return;
    LocalName local;
    static_cast<void>(psGetNonUncName(top_, local));
    const std::u16string_view top =
        std::u16string_view(local.path).substr(0, local.path.find_last_not_of(u'\\') + 1);
    for (const auto& [name, others] : moreNames_)
        for (const std::u16string& other : others) {
            // The backslash behind `top` is asked for separately, to keep neighbours out: with
            // C:\dst, C:\dst\b passes and C:\dst2\b does not. An empty `top` excludes nothing
            // here, and folders.isInside decides.
            const bool isInside =
                other.starts_with(top) && (top.empty() || other.substr(top.size()).starts_with(u'\\'));
            if (!isInside || !folders.isInside(other)) continue;
            if (const DWORD error = addName(name, other)) nlPrintf(27960, other, name, psGetErrorText(error));
        }
}

// A file that stands there may be somebody's own by now.
DWORD RestoreRun::addName(const std::u16string& name, const std::u16string& other) {
    // Both folders must stay open until the end, as `here` and `there` lead through them.
    FolderPtr folder, otherFolder;
    std::u16string here, there;
    if (folders.findName(name, {}, folder, here).failed() ||
        folders.findName(other, {.makes = true}, otherFolder, there).failed())
        return ERROR_PATH_NOT_FOUND;
    DirectoryEntry mine, theirs;
    if (const DWORD error = readEntry(here, mine)) return error;
    // If the name is taken, it is a success only when it is this very file already, by index and
    // volume. Otherwise nothing is replaced. CreateHardLinkW refuses a name that appears after
    // this look.
    if (readEntry(there, theirs) == 0)
        return mine.fileIndex == theirs.fileIndex && mine.volume == theirs.volume ? 0 : ERROR_ALREADY_EXISTS;
    return CreateHardLinkW(there.c_str(), here.c_str(), nullptr) ? 0 : GetLastError();
}

void RestoreRun::protectAtEnd(std::u16string directory, std::vector<std::uint8_t> security) {
    const std::lock_guard guard(mutex_);
    unprotected_.emplace_back(std::move(directory), std::move(security));
}

bool RestoreRun::isFolderOfBackup(HANDLE folder, const attrib_t& then) const {
    return source.isThisComputer && !source.isNameLent && !WithoutSpecialRights::stands() &&
           then.dep.changeMark != 0 && fioIsFolderWithMark(folder, then.dep.changeMark);
}

void RestoreRun::accountIsMissing(AccountsHere::Why why, const std::string& account,
                                  const std::u16string& object) {
    const std::lock_guard guard(mutex_);
    // A new entry starts with a count of 0, so just the first object leaves its name; three files
    // of one account give one message with that name and 3. The reason is part of the key: one
    // account may be told about once for each reason.
    Left& left = missing_[{why, account}];
    if (left.count++ == 0) left.first = object;
}

void RestoreRun::wasClosed(std::u16string_view name) {
    const std::lock_guard guard(mutex_);
    fromClosed_.emplace(name);
}

// Climbs from the name through the folders above it. A folder that this restore made ends the
// climb, as it carries the protection itself: with C:\a noted and C:\a\b new, C:\a\b\c gives false
// at C:\a\b. The name itself may be new without ending it.
bool RestoreRun::isFromClosed(std::u16string_view name) {
    const std::lock_guard guard(mutex_);
    // Or a folder that takes it, and was not made for it.
    for (bool isAbove = false; !fromClosed_.empty(); isAbove = true) {
        if (fromClosed_.contains(name)) return true;
        if ((isAbove && folders.isNew(name)) || name.find(u'\\') == name.npos) return false;
        name = directoryOf(name);
    }
    return false;
}

void RestoreRun::ownerIsDoubtful(std::u16string_view folder) {
    const std::lock_guard guard(mutex_);
    if (!bringsMachine_) doubtful_.emplace(folder);
}

// Starts with the folder itself, so a doubt about C:\home holds for all below it.
bool RestoreRun::isOfDoubtfulOwner(std::u16string_view folder) {
    const std::lock_guard guard(mutex_);
    for (; !folder.empty() && !doubtful_.empty(); folder = directoryOf(folder)) {
        if (doubtful_.contains(folder)) return true;
        if (folder.find(u'\\') == folder.npos) break;
    }
    return false;
}

// What lies below the top is measured against the top. For top_ C:\dst, `end` is 6: C:\dst\a has a
// backslash there, while C:\dst has none and is measured against the folder that `now` stands in.
bool RestoreRun::leadsAway(std::u16string_view link, std::u16string_view now) const {
    if (!linksLeadNowhere() || top_.empty()) return false;
    const std::size_t end = top_.find_last_not_of(u'\\') + 1;
    const bool isInTop = link.starts_with(top_) && link.find(u'\\', end) != link.npos;
    return leadsOut(isInTop ? top_ : now.substr(0, now.rfind(u'\\') + 1), now);  // it may be the top itself
}

// One common name is enough to join files. If a came with b, both are filed under a; when c comes
// with b, it finds b and gets a. emplace leaves entries alone that are there, so a first name does
// not change later.
std::optional<std::u16string> RestoreRun::noteLinked(const std::u16string& name,
                                                     std::span<const std::u16string> otherNames) {
    const std::lock_guard guard(written->mutex);
    const std::u16string* known = nullptr;
    const auto look = [&](const std::u16string& each) {
        const auto found = written->firstNames.find(each);
        if (!known && found != written->firstNames.end()) known = &found->second;
    };
    look(name);
    for (const std::u16string& other : otherNames) look(other);

    if (!known && goesOn_ && notes) {
        // Whoever writes a backup chooses these names: only our own notes prove that the earlier run wrote
        // it.
        using Found = RestoreNotes::Found;
        const auto earlier = std::ranges::find_if(otherNames, [&](const auto& other) {
            const Found found = notes->find(other);
            return found == Found::ours || found == Found::touched;
        });
        if (earlier != otherNames.end()) known = &*earlier;
    }
    const std::u16string first = known ? *known : name;
    written->firstNames.emplace(name, first);
    for (const std::u16string& other : otherNames) written->firstNames.emplace(other, first);
    if (first == name) return std::nullopt;
    return first;
}

// Equal marks of change prove one file and settle it under the lock. Without that proof `isAlike`
// is asked about copies of the names after the lock is released, so other threads need not wait
// for it. Meanwhile this name stands as a first name, too, and is taken out again when a like one
// is found.
std::optional<std::u16string> RestoreRun::noteLinked(
    const std::u16string& name, const attrib_t& attrib,
    const std::function<bool(const std::u16string&)>& isAlike) {
    const WrittenNames::Content content{attrib.dep.hardLinksHash, attrib.fileSize,
                                        attrib.dep.ftLastWriteTime};
    const std::uint64_t change = attrib.dep.changeMark;
    const bool isProof = change != 0 && (change & justChanged) == 0;
    std::vector<std::u16string> others;
    {
        const std::lock_guard guard(written->mutex);
        const auto [first, end] = written->firstOfContent.equal_range(content);
        for (auto each = first; each != end; ++each) {
            const bool isOwn = each->second.name == name;
            if (isOwn || (isProof && each->second.change == change))
                return isOwn ? std::nullopt : std::optional(each->second.name);
            others.push_back(each->second.name);
        }
        written->firstOfContent.emplace(content, WrittenNames::First{change, name});
    }
    const auto same = std::ranges::find_if(others, isAlike);
    if (same == others.end()) return std::nullopt;
    // It is no first name, also when it comes once more.
    const std::lock_guard guard(written->mutex);
    // Searched anew, because other threads may have changed the table while it was not locked.
    const auto [first, end] = written->firstOfContent.equal_range(content);
    const auto own = std::find_if(first, end, [&](const auto& each) { return each.second.name == name; });
    if (own != end) written->firstOfContent.erase(own);
    return *same;
}

// One folder is read once, and its marks serve the next questions about it until another folder is
// asked for. If it can't be opened, standing_ stays empty and later questions find nothing without
// another try.
std::optional<std::u16string> RestoreRun::standingName(std::u16string_view name, std::uint64_t mark) {
    const std::u16string_view folder = directoryOf(name);
    const std::lock_guard guard(mutex_);
    if (standingIn_ != folder) {
        standingIn_ = folder;
        standing_.clear();
        // With the backslash C: becomes C:\, the root of the drive.
        const std::u16string path = w32AddLongPathPrefix(std::u16string(folder) + u'\\');
        const std::uint64_t fileSystem = fileSystemNumberOf(path);
        DirectoryReader reader;
        DirectoryEntry entry;
        if (reader.open(path) != 0) return std::nullopt;
        while (reader.next(entry))
            if (entry.error == 0 && !(entry.attributes & FILE_ATTRIBUTE_DIRECTORY))
                standing_.emplace(fioMarkOfNames(fileSystem, entry.fileIndex), entry.name);
    }
    const auto found = standing_.find(mark);
    if (found == standing_.end()) return std::nullopt;
    std::u16string other = std::u16string(folder) + u'\\' + found->second;
    return other == name ? std::nullopt : std::optional(std::move(other));
}

}  // namespace zar
