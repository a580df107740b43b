#include "vss/saved_components.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/component_restore.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "vss/backup_catalogue.h"
#include "vss/requestor.h"
#include "vss/writer_selection.h"

namespace zar {

namespace {

bool isMeantBy(const VssFiledesc& file, std::u16string_view path) {
    if (file.recursive && file.filespec == u"*") return path == file.path;  // nobody looks into it then
    const std::size_t end = std::min(path.rfind(u'\\'), path.size());
    const std::u16string_view folder = path.substr(0, end),
                              name = path.substr(std::min(end + 1, path.size()));
    const bool isThere =
        folder.starts_with(file.path) &&
        (folder.size() == file.path.size() || (file.recursive && folder[file.path.size()] == u'\\'));
    return isThere && StrWildMatch(name, file.filespec);
}

}  // namespace

bool SavedComponents::contains(std::u16string_view path) {
    return paths_.contains(path) ||
           std::ranges::any_of(worthless_, [&](const VssFiledesc& file) { return isMeantBy(file, path); });
}

Rc SavedComponents::find(SessionObject& session, const std::vector<std::u16string>& operands) {
    std::vector<std::string> folders;
    for (const std::u16string_view operand : operands) {
        const std::size_t pattern = operand.find_first_of(u"*?");
        const LinuxPath folder(
            pattern == operand.npos ? operand : operand.substr(0, operand.rfind(u'\\', pattern) + 1));
        folders.emplace_back(folder.view());
        while (folders.back().ends_with('/')) folders.back().pop_back();
    }
    worthless_ = worthlessFiles(std::move(folders));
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
    if (testFlag(TEST_SHOWEXCLUDECACHE)) {
        for (const std::u16string& path : paths_) ZAR_TRACE(TR_VSS, "%s\n", path);
        ZAR_TRACE(TR_VSS, "\n*** Number of exclude cache entries = %u ***\n\n", paths_.size());
    }
    return {};
}

}  // namespace zar
