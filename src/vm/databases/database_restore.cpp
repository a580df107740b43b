#include "vm/databases/database_restore.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "restore/restore_kind.h"
#include "system/paths/operands.h"
#include "vm/databases/mount_agent.h"
#include "vm/model/application_info.h"

namespace zar {
namespace {

constexpr Rc nothingKept{974};
constexpr std::u16string_view machinePrefix = u"\\VMFULL-";

std::u16string infoFileBeside(std::u16string_view metadataFile) {
    const std::u16string directory(metadataFile.substr(0, metadataFile.rfind(u'\\') + 1));
    const std::u16string current = directory + u"appprotectiondbinfo.xml";
    return psFileExists(current) ? current : directory + u"SQLDBINFO.XML";
}

std::u16string dateIn(std::u16string_view token) {
    for (int parts = 0; parts < 3; ++parts) {
        const std::size_t end = token.find(u'^');
        if (end == token.npos) return {};
        token.remove_prefix(end + 1);
    }
    return std::u16string(token.substr(0, token.find(u'^')));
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
    for (const std::u16string& place : mounted_) (void)dismountVmPartition(place);
}

Rc VmDatabaseRestore::rpPreprocessLocalRest(const SessionObject& session, const VmDatabaseBackup& backup) {
    const std::vector<VmDatabaseFile> files = filesOf(backup);
    if (files.empty() || !backup.fileSpace.starts_with(machinePrefix)) {
        (void)errorLogWrite(nlMsgTextW(9892));
        return nothingKept;
    }
    VmPartition partition{backup.fileSpace.substr(machinePrefix.size()), dateIn(backup.token), {}, {}};
    for (const VmDatabaseFile& file : files) {
        const std::u16string path = toUtf16(file.path);
        if (path.size() < 3 || path[1] != u':') return rc::invalidParameter;
        // Some volumes have no place in the machine, only their files have.
        const char volume = file.volume.size() > 1 && file.volume[1] == ':' ? file.volume[0] : file.path[0];
        const std::u16string place = u"C:\\TEMP\\REDIRARU" + partition.date + static_cast<char16_t>(volume);
        if (std::ranges::find(mounted_, place) == mounted_.end()) {
            partition.disk = file.disk;
            partition.partition = file.partition;
            if (const Rc rc = RunMendrelMountCmd(session, partition, place); rc.failed()) return rc;
            mounted_.push_back(place);
        }
        auto request = std::make_shared<restoreSpec>();
        fileSpec_t source;
        if (const Rc rc = parseBackOperand(path, source); rc.failed()) return rc;
        request->initSpec(session, std::move(source), {}, RestoreFunc::restore);
        request->extras.get<LocalSource>().volume = place;
        requests_.push_back(std::move(request));
    }
    return {};
}

}  // namespace zar
