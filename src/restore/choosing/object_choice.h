// What a request decides about an object that the server has: whether it is wanted, and where it
// goes. The same for objects that a query found and for those that the server sends by itself.
//
//     ObjectChoice choice(restObj, spec);
//     Rc told;
//     if (choice.wants(object, told)) use(choice.entryOf(object));
//     if (told.failed()) return told;
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/rc.h"
#include "options/statements/include_exclude.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/restore_list.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"
#include "verbs/backup_answers.h"

namespace zar {

// Until when the server took a version for the newest; none: it still does, or the request names a moment.
dsDate endOfVersion(const restoreSpec& spec, const qryRespObj_t& version);

// Among a request's extras: folders such as "\\home", in which nothing is wanted.
struct OtherDisks {
    std::vector<std::u16string> folders;
    bool hold(std::u16string_view hl) const;
};

// Likewise, of a deletion that names a folder with a slash behind it: what is or was a file of that name
// stays.
struct FolderAlone {};

// Likewise, of objects that come without a list, as "\\home\\f": those whose place something else has, and of
// the folders on the way those that something comes back in.
struct KnownPlaces {
    std::unordered_set<std::u16string> taken;
    std::optional<std::unordered_set<std::u16string>> onTheWay;
};

class ObjectChoice {
public:
    ObjectChoice(restoreObj& restObj, restoreSpec& spec);

    // The user knows of one that fails here, or that stays as it is. `told` ends the request.
    // An excluded object is wanted: its flags tell (includedForRestore).
    bool wants(BackupObject& object, Rc& told);
    // Its texts are those of the object, the request and this choice.
    restListEntry entryOf(const BackupObject& object) const;

    const RestoredName& destination() const { return destination_; }  // of the last object
    void passDirectories(bool pass) { passesDirectories_ = pass; }  // that objects need, whatever their dates
    bool allExcluded() const { return allExcluded_ == true; }       // that were asked for

    Rc tellFailed(const BackupObject& object, Rc why);
    Rc tellRequestFailed(Rc why);

    // Whether a folder of the server comes along with what is in it, to the place that its name leads to.
    bool hasPlace(std::u16string_view hl, std::u16string_view ll, const RestoredName& place) const;
    // A folder that is named for what is in it. The last one that is wanted stays as it is, unless everything
    // is to be replaced, or what comes back into it is for other people than those who can enter it now.
    bool isFolderItself(const BackupObject& object) const;
    bool stays(const BackupObject& folder) const;
    // A folder that neither this restore has made, nor one that was killed.
    bool isHere(const RestoredName& folder) const;
    bool hasOtherRights(
        const BackupObject& folder) const;  // than what is here; of the last one that is wanted

private:
    bool wantsFolder(const BackupObject& object);
    bool isInWindow(const BackupObject& object) const;
    bool staysAsItIs(const BackupObject& object, Rc& told);
    bool goesToPlaceInUse(bool isFolder);
    Rc tellSkipped(const BackupObject& object, const attrib_t& local);
    void fillNews(const BackupObject& object);
    void rpCheckRestoreExclude(BackupObject& object);

    restoreObj& restObj_;
    restoreSpec& spec_;
    const std::shared_ptr<const ieListAnchor> statements_;
    RestoredName destination_;
    std::optional<std::u16string> askedFolder_;  // the last one, and whether all of it is a place in use
    bool isAskedInUse_ = false;
    bool passesDirectories_ = false;
    std::optional<bool> allExcluded_;  // none: there was nothing to decide
};

}  // namespace zar
