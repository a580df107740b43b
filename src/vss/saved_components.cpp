#include "vss/saved_components.h"

#include "base/files/files.h"
#include "base/text/dates.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/restored_places.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "vss/backup_catalogue.h"
#include "vss/requestor.h"
#include "vss/writer_selection.h"

namespace zar {

Rc SavedComponents::find(SessionObject& session) {
    constexpr std::int64_t day = 24 * 60 * 60;
    const std::int64_t now = dateToTime(dateGetCurrent());
    std::vector<VssStoredBackup> backups;
    const SessionLock lock(session);
    if (const Rc rc = vssQueryBackup(session, {}, backups); rc.failed()) return rc;
    for (VssStoredBackup& one : backups) {
        const std::int64_t age = now - dateToTime(one.component.backupTime);
        VssRequestor requestor;
        if (age < 0 || age > day || one.component.backupDest != BackupDest::server ||
            one.component.writerName == writerName::fileSystem ||  // an image is no place for single files
            requestor.useDocumentsOf(session, one.component.backupTime).failed() ||
            !psFileExists(requestor.getWriterDocPath(one.component.writerName)) ||
            requestor.readComponent(one.component).failed())
            continue;
        const bool isOfOwner = areOfOwners(toUtf8(one.component.writerName));
        for (const VssFiledesc& file : one.component.fileList) {
            const std::u16string path = file.fullName();
            // Nobody but who restores the whole would find what others have in there.
            if (isOfOwner && holdsOthersFiles(std::string(LinuxPath(path).view()))) continue;
            if (paths_.insert(path).second) all_.push_back({path, one.component.backupTime});
        }
    }
    return {};
}

}  // namespace zar
