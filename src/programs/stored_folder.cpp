/*
 * Reads the stored versions of one name and judges by the active one or, when none is active, by
 * the newest; patterns, unknown file spaces and failed queries give false.
 */
#include "programs/stored_folder.h"

#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {

bool isStoredFolder(SessionObject& session, const fileSpec_t& spec) {
    if (spec.fsID == 0 || spec.ll.str().find_first_of(u"*?") != std::u16string::npos) return false;
    const SessionLock lock(session);
    if (cuBackQryEnh(session, {.spec = spec, .objState = ObjState::any}).failed()) return false;
    BackupAnswers answers(session);
    BackupObject object;
    dsDate latest;
    bool folder = false;
    while (cuGetBackQryResp(answers, object).ok()) {
        const dsDate& date = object.record.insDate;
        // No order of the answers is relied on: an active version decides at once, an inactive one
        // only when none newer came before.
        if (!object.record.isActive() && date < latest) continue;
        folder = (object.attrib.type & objectType::kind) == 2;
        if (object.record.isActive()) break;
        latest = date;
    }
    return folder;
}

}  // namespace zar
