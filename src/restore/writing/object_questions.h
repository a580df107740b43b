// What to do about an object that can't be written: the user says it, for this object or for
// all. Each answers
//     answer::retry     once more; the answer stands in restoreObj::replaceAnswer
//     answer::skipped   without this object, which the user knows then
//     anything else            the restore ends with it
#pragma once

#include <string>
#include <unordered_map>

#include "base/codes.h"
#include "filedata/fio.h"
#include "restore/codes.h"
#include "restore/restore_object.h"

namespace zar {

// A date of this machine as files have it; 0 for no date.
std::uint64_t fileTimeOf(const dsDate& date);

// An EXCLUDE.RESTORE keeps it where it is.
bool rcIsExcluded(const restoreObj& restObj, const attrib_t& attrib);

// The places of a restore, as far as somebody may have files there.
class TakenPlaces {
public:
    // A file of the object's name that is there already.
    bool has(const restListEntry& entry);

private:
    // By directory. One that was missing or empty before the restore is looked at once.
    std::unordered_map<std::u16string, bool> wasNew_;
};

// About the local file that is in the object's place, if there is one. 0 to restore the object,
// answer::skip to leave the local one alone.
Rc rcPromptFileExists(restoreObj& restObj, const restListEntry& entry);

// Somebody uses the object that is in the way, or it denies being replaced.
Rc rcHandleFileInUse(restoreObj& restObj);

// rc::diskFull, rc::quotaExceeded or rc::fileTooLarge.
Rc rcHandleWriteError(restoreObj& restObj, Rc why);

// The one of these that a failure to open or write an object asks for. Others come back as they are.
// `decided`: the user wants it no more.
Rc rcAskAboutPlace(restoreObj& restObj, const restListEntry& entry, Rc why, bool& decided);

// It is left out, for this reason.
Rc rpTellFailed(restoreObj& restObj, const restListEntry& entry, Rc why, std::uint64_t bytes = 0);

// What the answers so far mean for an object that exists.
OpenMode openModeFor(ReplaceAnswer answer);

}  // namespace zar
