#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/snapshots/provider_id.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "system/paths/unc_names.h"
#include "vss/codes.h"
#include "vss/requestor.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// Whether one of the providers can take a snapshot of the volume.
Rc askProviders(IVssBackupComponents& components, const std::vector<VSS_PROVIDER_PROP>& providers,
                std::u16string_view volume, std::string_view own) {
    LocalName local;
    if (const Rc rc = psGetNonUncName(volume, local); rc.failed())
        return vssFailed(own, formatText(u"psGetNonUncName returned '%d' for volume '%s'", rc, volume),
                         rc::writersFailed);
    const std::u16string path = local.path + (local.path.ends_with(u'\\') ? u"" : u"\\");
    const bool systemOnly = optGetCurrentOptions()->vssUseSystemProvider;
    for (const VSS_PROVIDER_PROP& provider : providers) {
        if (systemOnly && provider.providerId != systemProvider) continue;
        bool supported = false;
        const HRESULT hr = components.IsVolumeSupported(provider.providerId, path, supported);
        if (hr != S_OK && hr != S_FALSE && hr != VSS_E_PROVIDER_NOT_REGISTERED) {
            if (VssRequestor::isOfCluster(path)) return hr;
            return vssFailed(
                own, formatText(u"IsVolumeSupported() returned '%s' for volume '%s'", vssHrName(hr), path),
                rc::writersFailed);
        }
        if (supported) return {};
    }
    return rc::vssNotSupported;
}

}  // namespace

bool VssRequestor::isOfCluster(std::u16string_view volume) {
    return volume.find(u"ClusterStorage") != npos || volume.find(u"clusterstorage") != npos;
}

Rc VssRequestor::isVolumeSupported(std::u16string_view volume) {
    std::vector<VSS_PROVIDER_PROP> providers;
    if (!backupComponents_) return rc::invalidParameter;
    if (const Rc rc = vssQueryProviders(providers); rc.failed()) return rc;
    return askProviders(*backupComponents_, providers, volume, "isVolumeSupported");
}

Rc VssRequestor::isVolumeTransportable(std::u16string_view volume) {
    if (volume.empty())
        return vssFailed("isVolumeTransportable", u"Invalid parameter passed.", rc::invalidParameter);
    if (volume.find(u"\\\\?\\GLOBALROOT") != npos) return rc::vssNotSupported;
    std::vector<VSS_PROVIDER_PROP> providers;
    if (const Rc rc = vssQueryProviders(providers, true); rc.failed()) return rc;
    std::shared_ptr<IVssBackupComponents> components;
    if (createVssBackupComponents(components) < 0 || components->InitializeForBackup() < 0)
        return rc::vssRefuses;
    return askProviders(*components, providers, volume, "isVolumeTransportable");
}

Rc VssRequestor::maskSnapshot(std::u16string_view snapshotSetId) {
    constexpr std::string_view own = "VssRequestor::maskSnapshot";
    constexpr std::uint32_t maskDisks = 0x801;
    GUID id;
    if (!backupComponents_) return rc::invalidParameter;
    if (const Rc rc = writerTextToGuid(snapshotSetId, id); rc.failed()) return rc;
    VssAsyncPtr async;
    if (const HRESULT hr = backupComponents_->BreakSnapshotSetEx(id, maskDisks, async); hr < 0)
        return vssFailed(own, formatText(u"BreakSnapshotSetEx() returned %s", vssHrName(hr)),
                         rc::snapshotNotMoved);
    HRESULT status = S_OK;
    if (async->Wait(static_cast<DWORD>(longestWait_.count())) != S_OK || async->QueryStatus(status) != S_OK)
        return rc::snapshotNotMoved;
    // A set that is no longer there is out of sight, too.
    if (status == VSS_S_ASYNC_FINISHED || status == VSS_E_OBJECT_NOT_FOUND) return {};
    return vssFailed(own, formatText(u"QueryStatus() returned %s", vssHrName(status)), rc::snapshotNotMoved);
}

Rc VssRequestor::importSnapshot() {
    constexpr std::string_view own = "VssRequestor::importSnapshot";
    if (!backupComponents_) return rc::invalidParameter;
    VssAsyncPtr async;
    if (const HRESULT hr = backupComponents_->ImportSnapshots(async); hr < 0)
        return vssFailed(own, formatText(u"ImportSnapshots() returned %s", vssHrName(hr)),
                         rc::snapshotNotMoved);
    HRESULT status = S_OK;
    if (async->Wait(static_cast<DWORD>(longestWait_.count())) != S_OK || async->QueryStatus(status) != S_OK)
        return rc::snapshotNotImported;
    if (status == VSS_S_ASYNC_FINISHED) return {};
    if (status == VSS_E_NO_SNAPSHOTS_IMPORTED) return rc::snapshotNotImported;
    return vssFailed(own,
                     formatText(u"QueryStatus() returned error 0x%08x %s", static_cast<std::uint32_t>(status),
                                vssHrName(status)),
                     rc::snapshotNotImported);
}

Rc VssRequestor::querySnapshotProps(std::u16string_view snapshotId, VSS_SNAPSHOT_PROP& properties,
                                    bool quiet) {
    GUID id;
    if (!backupComponents_ || writerTextToGuid(snapshotId, id).failed())
        return vssFailed("VssRequestor::querySnapshotProps", u"Invalid parameter passed",
                         rc::invalidParameter);
    const HRESULT hr = backupComponents_->GetSnapshotProperties(id, properties);
    if (hr >= 0) return {};
    if (quiet) return rc::snapshotUnknown;
    return vssFailed("VssRequestor::querySnapshotProps",
                     formatText(u"GetSnapshotProperties() returned %s", vssHrName(hr)), rc::snapshotUnknown);
}

}  // namespace zar
