// The folders that a restore writes into: each is opened once, from the one above it, and what comes into it
// takes its handle and a name. Whoever exchanges names meanwhile changes nothing.
//
//     FolderPtr folder;
//     rc = folders.find(u"C:\\data\\letters", {.makes = true}, folder);
//     CreateFileW(folder->nameOf(u"may").c_str(), ...);
//
// On the way to what was asked for, and for that itself, trusted links lead on; below it none does.
// Any thread of the restore may use it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "filedata/directory_creation.h"
#include "platform/files/folder.h"

namespace zar {

class RestoreFolders {
public:
    // See RestoreRun. Without one what it makes is for everybody.
    RestoreFolders(std::u16string destination, std::u16string top);

    struct Way {
        bool makes = false;     // what is missing of it
        bool replaces = false;  // links that stand in the place of folders
        DirectoryFor whom = DirectoryFor::everybody;
    };
    // rc::directoryExpected: something else is on the way. rc::folderExchanged: another folder is there than
    // before, and others may do other things with it. rc::pathNotFound without Way::makes.
    Rc find(std::u16string_view path, const Way& way, FolderPtr& folder);
    // A file's name by way of its folder, which `above` holds open.
    Rc findName(std::u16string_view path, const Way& way, FolderPtr& above, std::u16string& name);
    // It was removed meanwhile.
    void forget(std::u16string_view path);

    // False for what does not lie in the destination.
    bool isInside(std::u16string_view name) const;
    // The folder above it is where this restore may write, or missing.
    bool mayWrite(std::u16string_view name);

    // In `above`, which is open. This restore has made it then: what is in it has come since.
    Rc make(const Folder& above, std::u16string_view path, DirectoryFor whom, FolderPtr& folder);
    bool isNew(std::u16string_view path);
    // One that is there, whose own entry has come and decides what may come into it.
    Rc hold(const Folder& above, std::u16string_view path, FolderPtr& folder);
    // As the restore has left it. Null: nothing goes there.
    void know(std::u16string_view path, HANDLE folder);
    // Something else stands there: what is in it in the backup stays out, whatever has its name later.
    void isNoFolder(std::u16string_view path);

    // Of those in the destination that it makes nobody knows yet who may enter them: each is for the owner of
    // what came into it alone, unless its own entry comes as well.
    void makePrivately() { isPrivate_ = true; }
    bool entryCame(std::u16string_view folder);  // whether it is one of them
    bool lacksEntry(std::u16string_view folder);
    std::set<std::u16string, std::greater<>> takeUnknown();  // those inside first

    // What comes lay behind a closed folder: one that is made for it is closed, too, and in another one the
    // objects themselves are.
    // Where one of the `insiders` keeps all others out, nobody gets to it who could not before.
    void keepClosed(std::vector<std::uint32_t> insiders) {
        isFromClosed_ = true;
        insiders_ = std::move(insiders);
    }
    bool opens(std::u16string_view name, const FolderPtr& above);  // to who could not get there

    // Who asks for it goes through links below, too, but not to where other objects of this restore belong.
    void followLinks() { followsLinks_ = true; }
    // A machine needs its links while it comes back.
    void keepLinks() { keepsLinks_ = true; }
    // What was asked for may be a link of one's own by now, and comes back to where that leads. Where others
    // lead root, the folder there does not become theirs.
    bool leadsOn(std::u16string_view folder) const { return folder == top_ && !followsLinks_; }
    bool mayReplaceLink(std::u16string_view link) const {
        return !followsLinks_ && !keepsLinks_ && isBelowTop(link);
    }

private:
    struct Known {
        Folder::Identity seen;
        Rc refused = {};  // why nothing comes into it
        bool isNew = false, isClear = false;
    };
    bool isBelowTop(std::u16string_view path) const;
    bool opens(const Folder& above) const;
    FolderPtr open(std::u16string_view path, DWORD& error);
    Rc enter(const Folder& above, std::u16string_view path, const Way& way, FolderPtr& folder);
    Rc goThroughLink(const Folder& above, std::u16string_view path, const Way& way, DWORD& error,
                     FolderPtr& folder);
    Rc makeIn(const Folder& above, std::u16string_view path, DirectoryFor whom, FolderPtr& folder);
    Rc findOnce(std::u16string_view path, const Way& way, FolderPtr& folder);
    Rc keep(std::u16string_view path, const FolderPtr& folder);
    // What is in it in the backup stays out, too.
    Rc refuse(std::u16string_view path, Rc why = rc::folderExchanged);
    Rc whyRefused(std::u16string_view path) const;
    bool isOfOtherPath(std::u16string_view path, const Folder::Identity& folder);

    const std::u16string destination_, top_;
    std::vector<std::uint32_t> insiders_;
    bool isPrivate_ = false, isFromClosed_ = false, followsLinks_ = false, keepsLinks_ = false;
    std::mutex mutex_;
    std::unordered_map<std::u16string, FolderPtr> open_;     // that were written to lately
    std::unordered_map<std::size_t, Known> known_;           // by hashes of their paths
    using OnDisk = std::pair<std::uint64_t, std::uint64_t>;  // its volume and number
    std::map<OnDisk, std::size_t> unfinished_;               // which path each has
    std::set<std::u16string, std::greater<>> unknown_;       // folders without an entry
    std::pair<FolderPtr, bool> lastOpening_;  // whether it opens what comes: neighbours ask, too
};

// Of backups that a stranger could write. Only root can give their links away.
bool linksLeadNowhere();

// Another command begins, in a program that may live long: killed restores may have left something since in
// the folder where that was removed last.
void forgetLastCleared();

}  // namespace zar
