#include "image/image_kinds.h"

#include "backup/staging.h"
#include "image/quenby/quenby_backup.h"
#include "session/session_functions.h"
#include "system/machine/installation.h"
#include "system/plugins/plugins.h"

namespace zar {
namespace {

// Plug-ins lie beside the program, or where the installation put them.
void addPlugin(PluginTable& table, std::u16string_view library) {
    const std::u16string beside = psGetProgramDir(), name = u"\\" + std::u16string(library);
    if (!table.add(beside + name))
        (void)table.add(beside.substr(0, beside.rfind(u'\\')) + u"\\lib\\zar" + name);
}

Rc findImages(SessionObject& session, const fileSpec_t& spec) {
    if (!sessTestFuncMap(session, ServerFunction::version3_5)) return Rc(abortReason::noMatch);
    Rc rc;
    const std::unique_ptr<ImageObject> image = new_ImageObject(session, ImageUse::query, 0, rc);
    if (!image) return rc;
    image->source = spec;
    return baRunImageQuery(*image);
}

}  // namespace

void ImageKinds::join(BackupKinds& backups, RestoreKinds& restores) {
    // What stays mounted keeps its directory.
    if (StagingCleanUps* const cleanUps = current<StagingCleanUps>())
        cleanUps->dismount.push_back(
            [](std::u16string_view directory) { return (void)qjCleanupLingeringMounts(directory), Rc(); });
    if (PluginTable* const table = current<PluginTable>()) {
        addPlugin(*table, u"zarimage.so");
        if (!table->piFindPluginsByType(PluginType::image).empty()) restores.findImages = findImages;
    }
    backups.kinds[RequestType::image] = backups.kinds[RequestType::imageOffline] = &backup_;
    backups.kinds[RequestType::imageIncrByDate] = &byDate_;
    backups.steps.push_back(&folders_);
    restores.kinds[RestoreFunc::image] = &restore_;
    restores.kinds[RestoreFunc::deleteImage] = &delete_;
    backups.kinds[RequestType::nas] = backups.kinds[RequestType::nasDifferential] = &nasBackup_;
    restores.kinds[RestoreFunc::nasImage] = restores.kinds[RestoreFunc::nasImageAgain] = &nasRestore_;
    backups.kinds[RequestType::monitorProcess] = &following_;
    backups.kinds[RequestType::groupware] = &groupwareBackup_;
    restores.kinds[RestoreFunc::groupware] = &groupwareRestore_;
}

}  // namespace zar
