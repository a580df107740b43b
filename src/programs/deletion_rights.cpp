/*
 * Turns one deletion attribute of the session into a yes or no, and words the refusal that goes
 * with a no.
 */
#include "programs/deletion_rights.h"

#include "base/codes.h"
#include "session/session.h"

namespace zar {

bool mayDelete(const SessionObject& session, Repository repository) {
    const SessionAttributes& attr = session.attr;
    // Whatever is not an explicit no counts as permission, and any repository but archive is
    // judged by backupDelete.
    return (repository == Repository::archive ? attr.archiveDelete : attr.backupDelete) != serverSetting::no;
}

Rc refuseDeletion(Console& console, Repository repository) {
    const bool ofArchives = repository == Repository::archive;
    return console.refuse(
        Rc(abortReason::notServed),
        std::string("Nothing was deleted: the server does not allow this machine to delete ") +
            (ofArchives ? "archives (ARCHDELETE" : "backups (BACKDELETE") + " in its server.opt).");
}

}  // namespace zar
