#include "restore/restore_spec.h"

#include <utility>

namespace zar {
namespace {

constexpr std::array<RestoreListKind, restoreFuncs> listKinds{
    RestoreListKind::objects,           // restore
    RestoreListKind::objects,           // retrieve
    RestoreListKind::objects,           // deleteArchive
    RestoreListKind::images,            // image
    RestoreListKind::systemObjects,     // systemObject
    RestoreListKind::legacyObject,      // legacyObject
    RestoreListKind::images,            // imageRequest
    RestoreListKind::unlooked,          // restoreUnlooked
    RestoreListKind::objects,           // expire
    RestoreListKind::nas,               // nasImage
    RestoreListKind::nas,               // nasImageAgain
    RestoreListKind::objects,           // deleteById
    RestoreListKind::objects,           // retentionEvent
    RestoreListKind::objects,           // deleteBackup
    RestoreListKind::groupware,         // groupware
    RestoreListKind::images,            // deleteImage
    RestoreListKind::unprepared,        // unprepared
    RestoreListKind::objects,           // vssComponent
    RestoreListKind::objects,           // undefined
    RestoreListKind::directoryService,  // reanimate
    RestoreListKind::directoryService,  // directoryService
    RestoreListKind::vm,                // vm
    RestoreListKind::vm,                // vApp
    RestoreListKind::vm,                // vmAgain
    RestoreListKind::vm,                // vmFileCopy
    RestoreListKind::vm,                // vmFileSearch
};

}  // namespace

RestoreListKind rlType(RestoreFunc func) {
    const auto at = static_cast<std::size_t>(func);
    return at < listKinds.size() ? listKinds[at] : RestoreListKind::unprepared;
}

void restoreSpec::initSpec(const SessionObject& session, fileSpec_t source,
                           std::optional<fileSpec_t> destination, RestoreFunc function) {
    srcFileSpec = std::move(source);
    destFileSpec = std::move(destination);
    func = function;
    nodeName = session.attr.names.node();
    ownerName = session.attr.names.owner();
}

bool restoreSpec::objectsOnly() const {
    const bool tree = subdir || sysObjFlagA;
    if (!destFileSpec) return !tree;
    return !destFileSpec->ll.empty() || (!tree && preservePath != PreservePath::complete);
}

}  // namespace zar
