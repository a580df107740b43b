/*
 * Makes the snapshots of a version visible at a directory and takes them away again, in step with
 * the repository. exposeSnapshot() looks the snapshots up first and hands show() to the policy
 * manager as a callback; unexposeSnapshot() starts from the directory and finds the version by its
 * LM_EXPOSED_NAME.
 */
#include "versions/exposing.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "platform/errors.h"
#include "platform/snapshots/exposure.h"
#include "platform/snapshots/writer.h"
#include "platform/text/text.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"

namespace zar {

static DWORD show(const CDataContainer& version, const SetRecord& record, std::u16string_view directory,
                  std::u16string& missing) {
    // A database may lie on several disks: then one folder has all of them.
    const auto pieces = record.pieces();
    // Pieces without a maker don't count: two pieces of which one has no maker are not several.
    const bool isSeveral =
        std::ranges::count_if(pieces, [](const auto& one) { return !one.maker.empty(); }) > 1;
    const bool isComponent = !version.getProperty(LmProperty::LM_COMPONENT_GROUP).empty();
    const bool isDrive =
        version.getProperty(LmProperty::LM_BACKUP_OBJNAME).find(toUtf16(fileSystemWriterName)) !=
        std::u16string::npos;
    return isComponent && isSeveral && !isDrive
               ? exposeSet(record, directory, &missing)
               : exposeSnapshots(record, versionFolder(version) + u'\\', directory, &missing);
}

Rc exposeSnapshot(const CDataContainer& version, std::u16string_view directory, std::u16string& missing) {
    const std::optional<SetRecord> record = snapshotsOf(version);
    if (!record) return rc::snapshotGone;
    const Rc rc = CLocalPolicyManager().lpmExpose(version.getDcId(), directory, [&]() -> Rc {
        // The callback fills `missing` through show(), so the caller learns what was lacking even
        // though it just gets a code back.
        const DWORD error = show(version, *record, directory, missing);
        return error == ERROR_DIR_NOT_EMPTY ? rc::alreadyExists
               : error == ERROR_CANNOT_MAKE ? rc::directoryNotMade
                                            : TransWin32Err(error);
    });
    if (rc.failed()) (void)errorLogWrite(nlMsgTextW(1742, versionFolder(version)));
    return rc;
}

Rc unexposeSnapshot(std::u16string_view directory) {
    CLocalPolicyManager manager;
    std::vector<CDataContainer> versions;
    if (const Rc rc = manager.lpmQuery(versions); rc.failed()) return rc;
    // The recorded name has to equal the directory exactly, upper and lower case included.
    const auto shown = std::ranges::find_if(versions, [&](const CDataContainer& version) {
        return version.has(LmProperty::LM_EXPOSED_NAME, directory);
    });
    if (shown == versions.end()) return rc::notFound;
    // The snapshots are hidden before the name is cleared. If hiding fails, the record still names
    // the directory, and the call can be repeated.
    if (const Rc rc = TransWin32Err(unexposeSnapshots(directory)); rc.failed()) {
        (void)errorLogWrite(nlMsgTextW(1743, directory));
        return rc;
    }
    return manager.lpmSetSnapshotExposedName(shown->getDcId(), {});
}

}  // namespace zar
