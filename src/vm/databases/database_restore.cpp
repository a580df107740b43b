#include "vm/databases/database_restore.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "restore/restore_kind.h"
#include "system/paths/operands.h"
#include "vm/databases/codes.h"
#include "vm/model/application_info.h"
#include "vm/mount/mount_place.h"

namespace zar {
namespace {

std::u16string infoFileBeside(std::u16string_view metadataFile) {
    const std::u16string directory(metadataFile.substr(0, metadataFile.rfind(u'\\') + 1));
    const std::u16string current = directory + u"appprotectiondbinfo.xml";
    return psFileExists(current) ? current : directory + u"SQLDBINFO.XML";
}

std::vector<VmDatabaseFile> filesOf(const VmDatabaseBackup& backup) {
    VmApplicationInfo info;
    if (vmAppParseVMInfo(infoFileBeside(backup.metadataFile), info).failed()) return {};
    std::u16string server = backup.server;
    StrUpr(server);
    return vmAppGetDatabaseFiles(info, toUtf8(server), toUtf8(backup.database));
}

}  // namespace

VmDatabaseRestore::~VmDatabaseRestore() {
    if (isShown_) (void)shown_.startCleanup(shown_.dataSet());
}

Rc VmDatabaseRestore::rpPreprocessLocalRest(const SessionObject& session, const BackupContents& contents,
                                            const VmDatabaseBackup& backup) {
    const std::vector<VmDatabaseFile> files = filesOf(backup);
    if (files.empty()) {
        (void)errorLogWrite(nlMsgTextW(9892));
        return rc::databaseMissing;
    }
    const std::string place = homeDirectory() + "/databases-" + formatBackupDate(contents.date);
    if (!isShown_)
        if (const Rc rc = shown_.startFileLevelRestore(contents, {place, backup.settings}); rc.failed())
            return rc;
    isShown_ = true;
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
        fileSpec_t source;
        if (const Rc rc = parseBackOperand(toUtf16(file.path), source); rc.failed()) return rc;
        auto request = std::make_shared<restoreSpec>();
        request->initSpec(session, std::move(source), {}, RestoreFunc::restore);
        request->extras.get<LocalSource>().volume = windowsPathOf(volume->MountDir);
        requests_.push_back(std::move(request));
    }
    return {};
}

}  // namespace zar
