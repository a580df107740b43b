#include "vm/databases/database_restore.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "restore/restore_kind.h"
#include "system/paths/operands.h"
#include "vm/databases/codes.h"
#include "vm/mount/mount_parameters.h"

namespace zar {
namespace {

// Where it lies in its volume, behind the machine's name for that: "D:\data\orders.mdf". A volume may be a
// folder of another one: "C:\mounted\".
Rc inVolume(const VmDatabaseFile& file, fileSpec_t& spec) {
    std::u16string path = toUtf16(file.path);
    const std::u16string volume = toUtf16(file.volume);
    if (volume.size() > 3 && volume.ends_with(u'\\') && StrniCmp(path, volume, volume.size()) == 0)
        path.erase(2, volume.size() - 3);
    const bool isPath = path.size() > 3 && path[1] == u':' && path[2] == u'\\' && !path.ends_with(u'\\');
    if (!isPath || (path + u'\\').find(u"\\..\\") != npos) return rc::invalidParameter;
    const std::size_t name = path.rfind(u'\\');
    spec =
        fmNewFileSpec(std::u16string_view(path).substr(0, 2), std::u16string_view(path).substr(2, name - 2),
                      std::u16string_view(path).substr(name));
    return {};
}

// No two go to the same place.
std::u16string placeIn(const std::u16string& folder, std::u16string_view name,
                       const std::vector<std::u16string>& taken) {
    const std::u16string wanted = folder + std::u16string(name);
    std::u16string place = wanted;
    for (int number = 2; std::ranges::find(taken, place) != taken.end(); ++number)
        place = wanted + formatText(u"_%d", number);
    return place;
}

}  // namespace

VmDatabaseRestore::~VmDatabaseRestore() {
    if (isShown_) (void)shown_.startCleanup(shown_.dataSet());
}

Rc VmDatabaseRestore::rpPreprocessLocalRest(const SessionObject& session, const BackupContents& contents,
                                            const VmDatabaseBackup& backup) {
    const std::vector<VmDatabaseFile> files =
        vmAppGetDatabaseFiles(backup.info, toUtf8(backup.server), toUtf8(backup.database));
    if (files.empty()) {
        (void)errorLogWrite(nlMsgTextW(9892));
        return rc::databaseMissing;
    }
    const std::string place = homeDirectory() + "/databases-" + formatBackupDate(contents.date);
    if (!isShown_)
        if (const Rc rc = shown_.startFileLevelRestore(
                contents, {.m_strMountPoint = place, .settings = backup.settings});
            rc.failed())
            return rc;
    isShown_ = true;
    std::vector<std::shared_ptr<restoreSpec>> requests;  // all of the database, or nothing
    std::vector<std::u16string> places = places_;
    for (const VmDatabaseFile& file : files) {
        const auto isItsVolume = [&](const vmFileLevelRestoreVolumeData& volume) {
            return volume.DeviceName == "disk" + file.disk + 'p' + file.partition &&
                   volume.VolumeMountStatus == volumeStatus::mounted;
        };
        const std::vector<vmFileLevelRestoreVolumeData>& volumes = shown_.dataSet().Volumes;
        const auto volume = std::ranges::find_if(volumes, isItsVolume);
        if (volume == volumes.end()) {
            (void)errorLogWrite(nlMsgTextW(6586));
            return rc::volumeNotShown;
        }
        fileSpec_t source, to;
        if (const Rc rc = inVolume(file, source); rc.failed()) return rc;
        places.push_back(backup.folder.empty() ? toUtf16(file.path)
                                               : placeIn(backup.folder, source.ll.view(), places));
        if (const Rc rc = parseBackOperand(places.back(), to); rc.failed()) return rc;
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(session, std::move(source), std::move(to), RestoreFunc::restore);
        request->extras.get<LocalSource>().volume = windowsPathOf(volume->MountDir);
        requests.push_back(std::move(request));
    }
    std::ranges::move(requests, std::back_inserter(requests_));
    places_ = std::move(places);
    return {};
}

}  // namespace zar
