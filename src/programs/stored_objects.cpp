#include "programs/stored_objects.h"

#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {

Stored storedAs(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question) {
    if (spec.fsID == 0) return Stored::nothing;
    if (spec.ll.str().find_first_of(u"*?") != std::u16string::npos) return Stored::file;
    const SessionLock lock(session);
    const bool archived = question.repository == Repository::archive;
    const Rc asked =
        archived ? cuArchQry(session, {.spec = spec, .node = question.node})
                 : cuBackQryEnh(session, {.spec = spec, .node = question.node, .objState = ObjState::any});
    if (asked.failed()) return Stored::nothing;
    BackupAnswers answers(session);
    BackupObject object;
    dsDate latest;
    Stored stored = Stored::nothing;
    const auto next = archived ? cuGetArchQryResp : cuGetBackQryResp;
    while (next(answers, object).ok()) {
        const dsDate& date = object.record.insDate;
        if ((archived || !object.record.isActive()) && date < latest) continue;
        stored = (object.attrib.type & objectType::kind) == 2 ? Stored::folder : Stored::file;
        if (object.record.isActive() && !archived) break;
        latest = date;
    }
    return stored;
}

std::u16string pathAtNode(const ServerCorrTable& fileSpaces, std::u16string path, std::u16string_view node) {
    if (node.empty() || path.find(u':') != 1) return path;
    for (const ServerCorrEntryPtr& entry : fileSpaces.ctGetItems())
        if (entry->driveName == path.substr(0, 2)) return u"{" + entry->fsName + u"}" + path.substr(2);
    return path;
}

}  // namespace zar
