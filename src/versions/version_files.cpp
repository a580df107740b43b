/*
 * Finds the snapshot set behind a local version and turns paths of the live system into paths in
 * its snapshots. VersionFiles::open comes first: it settles the version's folder and then takes
 * one of two ways, a filer's snapshot folder or a set of this machine, and volumeOf follows the
 * same choice. The free functions find a set by its identifier, or by the version's
 * LM_SNAPSHOTSET_ID, and need no open object.
 */
#include "versions/version_files.h"

#include <optional>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/name_tests.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "system/paths/unc_names.h"

namespace zar {

std::optional<SetRecord> keptSet(std::string_view id) {
    for (SetRecord& record : SnapshotSet::kept())
        if (record.id == id) return std::move(record);
    return std::nullopt;
}

std::optional<SetRecord> importSet(std::string_view id) {
    if (std::optional<SetRecord> known = keptSet(id)) return known;
    std::size_t found = 0;
    // Zero from discover is success. The set is then looked up again among the kept ones, and
    // nothing is returned if it still isn't there. An empty identifier doesn't get as far as
    // discover.
    return !id.empty() && SnapshotSet::discover(found, id) == 0 ? keptSet(id) : std::nullopt;
}

std::optional<SetRecord> snapshotsOf(const CDataContainer& version) {
    std::optional<SetRecord> record = importSet(toUtf8(version.getProperty(LmProperty::LM_SNAPSHOTSET_ID)));
    // A set that is kept as nothing yet is marked as a local version's here; if that fails the
    // record is still returned.
    if (record && record->keptAs.empty()) (void)SnapshotSet::keepAs(*record, localVersion);
    return record;
}

std::u16string versionFolder(const CDataContainer& version) {
    if (version.isOfComponent()) return version.getProperty(LmProperty::LM_FOLDER);
    LocalName local;
    const std::u16string& space = version.getProperty(LmProperty::LM_BACKUP_OBJNAME);
    std::u16string folder = psGetNonUncName(space, local).ok() ? local.path : space;
    // Only one backslash goes, so that "C:\" and "\srv" give "C:\srv" and not "C:\\srv".
    if (folder.ends_with(u'\\')) folder.pop_back();
    return folder + version.getProperty(LmProperty::LM_FOLDER);
}

bool isOfOtherVolume(const CDataContainer& version, std::u16string_view folder) {
    const LinuxPath path(folder);
    bool unread = false;
    const std::optional<SetRecord> set =
        SnapshotSet::find(toUtf8(version.getProperty(LmProperty::LM_SNAPSHOTSET_ID)), &unread);
    if (unread && !set) return true;  // else it would make room for another one
    if (!set || path.error()) return false;
    return SnapshotSet::isOfOtherVolume(*set, path.view() == "/" ? "" : std::string(path.view()));
}

bool isOnFiler(const CDataContainer& version) {
    return version.has(LmProperty::LM_PROVIDER_TYPE, u"11");
}

std::u16string filersSnapshot(const CDataContainer& version) {
    const std::u16string& path = version.getProperty(LmProperty::LM_SNAPSHOTSET_ID);
    if (path.empty() || !isOnFiler(version)) return {};
    // For the folder "C:\srv" and a property that ends in "\daily" this gives
    // "C:\~snapshot\daily". Without a backslash rfind gives npos, and npos + 1 is 0, so the whole
    // property is the name.
    return versionFolder(version).substr(0, 2) + u"\\~snapshot\\" + path.substr(path.rfind(u'\\') + 1);
}

Rc VersionFiles::open(const CDataContainer& version) {
    folder_ = versionFolder(version);
    filersSnapshot_ = filersSnapshot(version);
    if (!filersSnapshot_.empty()) return psFileExists(filersSnapshot_) ? rc::success : rc::snapshotGone;
    const std::optional<SetRecord> record = snapshotsOf(version);
    if (!record) return rc::snapshotGone;
    return TransWin32Err(snapshots_.open(*record));
}

std::u16string VersionFiles::volumeOf(std::u16string_view path) const {
    if (!isWithin(path, folder_)) return {};
    if (!filersSnapshot_.empty()) return filersSnapshot_;
    for (const Snapshot& snapshot : snapshots_.snapshots())
        if (path.starts_with(snapshot.volume)) return snapshot.device;
    return {};
}

std::u16string VersionFiles::deviceOf(std::u16string_view device) const {
    const LinuxPath live(device);
    const std::string copy = live.error() ? std::string() : snapshots_.deviceOf(std::string(live.view()));
    return copy.empty() ? std::u16string() : windowsPathOf(copy);
}

}  // namespace zar
