#include "programs/stored_objects.h"

#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {

Stored storedAs(SessionObject& session, const fileSpec_t& spec) {
    if (spec.fsID == 0) return Stored::nothing;
    if (spec.ll.str().find_first_of(u"*?") != std::u16string::npos) return Stored::file;
    const SessionLock lock(session);
    if (cuBackQryEnh(session, {.spec = spec, .objState = ObjState::any}).failed()) return Stored::nothing;
    BackupAnswers answers(session);
    BackupObject object;
    dsDate latest;
    Stored stored = Stored::nothing;
    while (cuGetBackQryResp(answers, object).ok()) {
        const dsDate& date = object.record.insDate;
        if (!object.record.isActive() && date < latest) continue;
        stored = (object.attrib.type & objectType::kind) == 2 ? Stored::folder : Stored::file;
        if (object.record.isActive()) break;
        latest = date;
    }
    return stored;
}

}  // namespace zar
