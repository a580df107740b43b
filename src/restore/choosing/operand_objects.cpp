/*
 * Tells whether an operand names anything at the server, by asking for its objects and looking at
 * the first answer alone; a backup query that finds no files is followed by one for images.
 */
#include "restore/choosing/operand_objects.h"

#include "base/codes.h"
#include "object/file_spec.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "system/paths/operands.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {

OperandObjects baQueryOperandObjects(SessionObject& session, KnownFileSpaces& server, Repository repository,
                                     std::u16string_view operand) {
    if (operand == u"*") return OperandObjects::some;
    fileSpec_t spec;
    if (parseRestOperand(operand, server, spec).failed()) return OperandObjects::noName;
    if (spec.fsID == 0) return OperandObjects::noFileSpace;
    // An operand that ends at a folder has no ll, and any name in that folder will do.
    if (spec.ll.empty()) spec.ll = u"\\*";
    const bool archived = repository == Repository::archive;
    const Rc asked = archived ? cuArchQry(session, {.spec = spec}) : cuBackQry(session, {.spec = spec});
    if (asked.failed()) return OperandObjects::notAnswered;
    BackupAnswers answers(session);
    BackupObject object;
    Rc rc = archived ? cuGetArchQryResp(answers, object) : cuGetBackQryResp(answers, object);
    if (rc.ok()) return OperandObjects::some;
    // No match and an ended answer both mean that nothing was found. Any other failure leaves the
    // question open and must not pass for none.
    if (rc != Rc(abortReason::noMatch) && rc != rc::finished) return OperandObjects::notAnswered;
    // Volumes have names as files do.
    const auto& findImages = restoreKinds().findImages;
    if (archived || !findImages) return OperandObjects::none;
    rc = findImages(session, spec);
    if (rc == rc::finished) return OperandObjects::some;
    return rc == Rc(abortReason::noMatch) ? OperandObjects::none : OperandObjects::notAnswered;
}

}  // namespace zar
