#include "image/image_kinds.h"

#include "base/current.h"
#include "system/installation.h"
#include "system/plugins.h"

namespace zar {
namespace {

// Plug-ins lie beside the program, or where the installation put them.
void addPlugin(PluginTable& table, std::u16string_view library) {
    const std::u16string beside = psGetProgramDir(), name = u"\\" + std::u16string(library);
    if (!table.add(beside + name))
        (void)table.add(beside.substr(0, beside.rfind(u'\\')) + u"\\lib\\zar" + name);
}

}  // namespace

void ImageKinds::join(BackupKinds& backups, RestoreKinds& restores) {
    if (PluginTable* const table = current<PluginTable>()) addPlugin(*table, u"zarimage.so");
    backups.kinds[RequestType::image] = &backup_;
    restores.kinds[RestoreFunc::image] = &restore_;
    restores.kinds[RestoreFunc::deleteImage] = &delete_;
}

}  // namespace zar
