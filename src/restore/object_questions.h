// What to do about an object that can't be written: the user says it, for this object or for
// all. Each answers
//     restoreAnswer::retry     once more; the answer stands in restoreObj::replaceAnswer
//     restoreAnswer::skipped   without this object, which the user knows then
//     anything else            the restore ends with it
#pragma once

#include "base/rc.h"
#include "filedata/fio.h"
#include "restore/restore_object.h"

namespace zar {

// Somebody uses the object that is in the way, or it denies being replaced.
Rc rcHandleFileInUse(restoreObj& restObj);

// rc::diskFull, rc::quotaExceeded or rc::fileTooLarge.
Rc rcHandleWriteError(restoreObj& restObj, Rc why);

// What the answers so far mean for an object that exists.
OpenMode openModeFor(ReplaceAnswer answer);

}  // namespace zar
