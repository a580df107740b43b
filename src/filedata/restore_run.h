// What the objects of one restore have to do with each other: the directory that
// all of them stay below, the hard-linked files that it has written, and the
// directories that nobody may write to once all is there.
// Any thread of the restore may use it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "filedata/restore_folders.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/security/account_names.h"

namespace zar {

class RestoreNotes;
struct WrittenNames;

// Where a restore takes its objects from: whom their numbers mean.
struct ObjectsFrom {
    bool isThisComputer = true;    // by its name
    bool isNameLent = false;       // which is another computer's
    std::size_t depth = SIZE_MAX;  // of the folder that comes with all that is in it

    // All of another system that lies in a folder, with its accounts.
    bool bringsRoot(std::uint32_t atDepth) const { return atDepth > 0 && depth <= atDepth; }
};

class RestoreRun {
public:
    // Without a destination objects go back to their places, anywhere in their file spaces. `top` is the
    // folder that all of them lie in, where there is one.
    explicit RestoreRun(std::u16string destination = {}, std::u16string top = {});
    ~RestoreRun();  // protects the directories that waited for it
    RestoreRun(const RestoreRun&) = delete;
    RestoreRun& operator=(const RestoreRun&) = delete;

    const std::u16string& destination() const { return destination_; }
    bool hasDestination() const { return !destination_.empty(); }

    // A link of backups that a stranger could write leads out of what comes back.
    bool leadsAway(std::u16string_view link, std::u16string_view now) const;  // its names

    // For a complete file that has more names than one: the name under which this restore
    // wrote it first; nothing when that is this name. Each file may know only some of the
    // other names: those that the backup had met when it sent the file.
    std::optional<std::u16string> noteLinked(const std::u16string& name,
                                             std::span<const std::u16string> otherNames);
    // The same by what the attributes of all its names tell. Inodes are used again, and a name may have been
    // backed up alone: only the mark of the last change proves that it was one file at one time. `isAlike` is
    // asked about others of the same inode, size and date.
    std::optional<std::u16string> noteLinked(const std::u16string& name, const attrib_t& attrib,
                                             const std::function<bool(const std::u16string&)>& isAlike);

    // Another name that the file with this mark of names still has, in the folder of `name`: only this one
    // was deleted.
    std::optional<std::u16string> standingName(std::u16string_view name, std::uint64_t mark);

    // Set before its first object where several restores bring what one command names.
    std::shared_ptr<WrittenNames> written;

    // Names of a file whose data came under `name` alone, as other clients send it. At the end those are made
    // that nobody has then, inside what comes back.
    void hasMoreNames(const std::u16string& name, std::vector<std::u16string> others);

    // An earlier run was interrupted: files that it has written may be among those other names.
    void goOn() { goesOn_ = true; }

    // True the first time: who may not give files away hears it once, not for each file.
    bool notGivenAway() { return !notGivenAway_.exchange(true); }

    // The same for what is closed since it comes out of a closed folder.
    bool closesFirst() { return !closesSome_.exchange(true); }

    // It comes out of a folder that was closed then and is not any more: it is its owner's alone.
    void wasClosed(std::u16string_view name);
    bool isFromClosed(std::u16string_view name);

    // Folders that this restore made, and whose owner is what the backup says, whoever has told it that.
    void ownerIsDoubtful(std::u16string_view folder);
    bool isOfDoubtfulOwner(std::u16string_view folder);
    // All of the machine comes back: nobody knows better whose its folders are. Elsewhere it is another
    // machine, and so it is here when it replaces the accounts that are there.
    void bringsMachine(bool replaces) {
        bringsMachine_ = true, replacesAccounts_ = replaces;
        folders.keepLinks();
    }
    bool bringsOtherMachine() const { return bringsMachine_ && (replacesAccounts_ || !destination_.empty()); }

    ObjectsFrom source;  // set before its first object

    // Whether a folder is the one that was backed up, whatever its name, owner and rights have been since.
    // Only own backups prove it.
    bool isFolderOfBackup(HANDLE folder, const attrib_t& then) const;

    // An account of the object's is not here, or not the same. It is told at the end, once for each.
    void accountIsMissing(AccountsHere::Why why, const std::string& account, const std::u16string& object);

    // Of a restore that may have to go on later. Set before its first object.
    std::shared_ptr<RestoreNotes> notes;

    RestoreFolders folders;

    // A directory whose own protection would keep this restore from writing into it.
    void protectAtEnd(std::u16string directory, std::vector<std::uint8_t> security);

private:
    void makeMoreNames();
    DWORD addName(const std::u16string& name, const std::u16string& other);
    DWORD giveToOwner(const std::u16string& folder);
    DWORD protect(const std::u16string& folder, const std::vector<std::uint8_t>& security);

    const std::u16string destination_, top_;
    std::atomic<bool> notGivenAway_{false}, closesSome_{false}, goesOn_{false}, bringsMachine_{false},
        replacesAccounts_{false};
    std::mutex mutex_;
    std::u16string standingIn_;                                   // the folder of the next
    std::unordered_map<std::uint64_t, std::u16string> standing_;  // by their marks
    std::map<std::u16string, std::vector<std::u16string>> moreNames_;
    std::vector<std::pair<std::u16string, std::vector<std::uint8_t>>> unprotected_;
    std::set<std::u16string, std::less<>> doubtful_, fromClosed_;
    struct Left {
        std::u16string first;
        std::size_t count = 0;
    };
    std::map<std::pair<AccountsHere::Why, std::string>, Left> missing_;
};

}  // namespace zar
