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
#include <vector>

#include "base/rc.h"
#include "options/statements/include_exclude.h"
#include "restore/destination_names.h"
#include "restore/restore_list.h"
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

    // The folder that the request names, to its own place.
    bool isSource(std::u16string_view hl, std::u16string_view ll) const;
    bool isReplacedSource(std::u16string_view hl, std::u16string_view ll) const;
    bool isSourceWithOtherRights(const BackupObject& object) const;

private:
    bool isInSubfolder(const BackupObject& object) const;
    bool isInWindow(const BackupObject& object) const;
    bool staysAsItIs(const BackupObject& object, Rc& told);
    bool goesToPlaceInUse();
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
