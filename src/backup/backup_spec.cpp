#include "backup/backup_spec.h"

#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {

baSpec baInitSpec(fileSpec_t fileSpec, RequestType opType) {
    const Options options = optGetCurrentOptions();
    baSpec spec;
    spec.fileSpec = std::move(fileSpec);
    spec.opType = opType;
    spec.compression = options->compression;
    spec.compressAlways = options->compressAlways;
    spec.resetArchAttr = options->resetArchiveAttribute;
    if (opType == RequestType::incremental) {
        spec.diskCacheMethod = options->diskCacheMethod;
        spec.diskCacheLoc = options->diskCacheLocation;
    }
    return spec;
}

}  // namespace zar
