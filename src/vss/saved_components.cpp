/*
 * Collects the paths of components that were backed up to the server within the last day, so that
 * an ordinary backup can ask which ones to leave out. The search fills a list with times and a
 * sorted set with the same paths; lookups use the set, and taking a path out has to change both.
 * Whatever is doubtful is not collected, because the ordinary backup then saves it as well.
 */
#include "vss/saved_components.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/component_restore.h"
#include "platform/snapshots/their_files.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "vss/backup_catalogue.h"
#include "vss/requestor.h"
#include "vss/writer_selection.h"

namespace zar {

// Whether somebody else than its owner could have given this name to a folder that was not saved: that would
// be in no backup. What is saved twice only takes more room.
static bool mayBeAnother(const std::string& path) {
    // The parent is looked up with its trailing slash.
    const Descriptor found = lookFor(path), around = lookFor(path.substr(0, path.rfind('/') + 1));
    struct stat facts {};
    const bool isThere = found.open() && statOwned(found.number(), facts) == 0;
    // A parent that cannot be opened counts as doubtful. If the path itself cannot be opened,
    // owner 0 is assumed.
    return !around.open() || othersAround(around.number()).mayExchange(isThere ? facts.st_uid : 0);
}

// Exact comparison: a file below a saved folder is not found by its own path. The set's
// transparent comparison spares building a string for each question.
bool SavedComponents::contains(std::u16string_view path) {
    return paths_.contains(path);
}

// One path per line in the set's order, each ended by a line feed, and an empty text when none
// fits. The test is on the bare prefix: "C:\srv" also fits "C:\srv2\db", while "C:\srv\" does not.
std::u16string SavedComponents::allIn(std::u16string_view folder) {
    std::u16string all;
    for (const std::u16string& path : paths_)
        if (path.starts_with(folder)) all += path + u'\n';
    return all;
}

void SavedComponents::without(std::u16string_view named) {
    // Fits the saved path itself and whatever lies below it: "C:\srv\db\x" takes out "C:\srv\db",
    // but "C:\srv\db2" does not, as no backslash follows the prefix.
    const auto isNamed = [&](const Saved& one) {
        return named.starts_with(one.path) &&
               (named.size() == one.path.size() || named[one.path.size()] == u'\\');
    };
    // The set goes first, because the list is what tells which paths to erase from it.
    for (const Saved& one : all_)
        if (isNamed(one)) paths_.erase(one.path);
    std::erase_if(all_, isNamed);
}

Rc SavedComponents::find(SessionObject& session) {
    constexpr std::int64_t day = 24 * 60 * 60;
    const std::int64_t now = dateToTime(dateGetCurrent());
    std::vector<VssStoredBackup> backups;
    const SessionLock lock(session);
    if (const Rc rc = vssQueryBackup(session, {}, backups); rc.failed()) return rc;
    for (VssStoredBackup& one : backups) {
        const std::int64_t age = now - dateToTime(one.component.backupTime);
        VssRequestor requestor;
        // The order matters: the documents must be chosen before a writer's document is looked
        // for, and the component is read last. A failure only skips this backup. An age of exactly
        // 86400 seconds still counts, a time in the future does not.
        if (age < 0 || age > day || one.component.backupDest != BackupDest::server ||
            one.component.writerName == writerName::fileSystem ||  // an image is no place for single files
            requestor.useDocumentsOf(session, one.component.backupTime).failed() ||
            !psFileExists(requestor.getWriterDocPath(one.component.writerName)) ||
            requestor.readComponent(one.component).failed())
            continue;
        const bool isOfOwner = areOfOwners(toUtf8(one.component.writerName));
        for (const VssFiledesc& file : one.component.fileList) {
            const std::u16string path = file.alternate.empty() ? file.fullName() : file.alternate;
            const std::string place(LinuxPath(path).view());
            // Nobody but who restores the whole would find what others have in there.
            if (mayBeAnother(place) || (isOfOwner && holdsOthersFiles(place))) continue;
            // A path that several backups name is listed once, with the time of the first of them
            // in the order of the query.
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
