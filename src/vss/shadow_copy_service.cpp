#include "vss/shadow_copy_service.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/processes/libraries.h"
#include "platform/registry/registry.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/volumes/volumes.h"
#include "snapshot/codes.h"
#include "system/machine/installation.h"
#include "vss/codes.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr std::u16string_view library = u"vssapi.dll";
constexpr char entry[] = "CreateVssBackupComponents";

// Null with the last error set.
CreateVssBackupComponentsFunction* serviceEntry() {
    static constexpr auto load = [] { return LoadLibraryW(std::u16string(library).c_str()); };
    const HMODULE module = load();
    return module ? reinterpret_cast<CreateVssBackupComponentsFunction*>(GetProcAddress(module, entry))
                  : nullptr;
}

Rc failedCall(std::string_view own, std::string_view call, HRESULT hr, Rc rc) {
    return vssFailed(own,
                     formatText(u"VSS[%s]: failure message %s, hr=%#8.8x", call, vssComHrName(hr),
                                static_cast<std::uint32_t>(hr)),
                     rc);
}

}  // namespace

HRESULT createVssBackupComponents(std::shared_ptr<IVssBackupComponents>& components) {
    CreateVssBackupComponentsFunction* const create = serviceEntry();
    return create ? create(&components) : E_UNEXPECTED;
}

Rc CreateBackupComponents(std::shared_ptr<IVssBackupComponents>& components) {
    constexpr std::string_view own = "CreateBackupComponents";
    components = nullptr;
    if (!serviceEntry()) {
        const DWORD error = GetLastError();
        const char16_t* const text = error == ERROR_PROC_NOT_FOUND
                                         ? u"%s(): Unable to get procedure address for '%s'; rc='%d'"
                                         : u"%s(): Unable to load library '%s'; rc='%d'";
        return vssFailed(own, formatText(text, own, library, error), static_cast<std::int32_t>(error));
    }
    std::shared_ptr<IVssBackupComponents> made;
    if (const HRESULT hr = createVssBackupComponents(made); hr != S_OK)
        return failedCall(own, entry, hr, rc::writersFailed);
    if (const HRESULT hr = made->InitializeForBackup(); hr < 0)
        return failedCall(own, "InitializeForBackup", hr, rc::writersFailed);
    if (const HRESULT hr = made->SetContext(VSS_CTX_ALL); hr < 0)
        return failedCall(own, "SetContext", hr, rc::writersFailed);
    components = std::move(made);
    return {};
}

Rc vssQueryProviders(std::vector<VSS_PROVIDER_PROP>& providers, bool hardwareOnly) {
    std::shared_ptr<IVssBackupComponents> components;
    if (const Rc rc = CreateBackupComponents(components); rc.failed()) return rc;
    std::vector<VSS_PROVIDER_PROP> found;
    if (const HRESULT hr = components->QueryProviders(found); hr != S_OK)
        return vssFailed(
            "vssQueryProviders",
            formatText(u"VSS[Query] VSS_OBJECT_PROVIDER failed, rc=%#8.8x", static_cast<std::uint32_t>(hr)),
            rc::writersFailed);
    for (VSS_PROVIDER_PROP& one : found)
        if (!hardwareOnly || one.type == VSS_PROV_HARDWARE) providers.push_back(std::move(one));
    return {};
}

Rc vssGetProviderVersion(std::u16string_view providerId, bool& found, std::u16string& version) {
    found = false;
    std::vector<VSS_PROVIDER_PROP> providers;
    if (const Rc rc = vssQueryProviders(providers); rc.failed()) return rc;
    for (const VSS_PROVIDER_PROP& one : providers) {
        if (StriCmp(writerGuidToText(one.providerId), providerId) != 0) continue;
        found = true;
        version = one.providerVersion;
    }
    return {};
}

Rc vssQuerySnapshot(std::vector<winSnapEntry>& found) {
    std::shared_ptr<IVssBackupComponents> components;
    if (const Rc rc = CreateBackupComponents(components); rc.failed()) return rc;
    std::vector<VSS_SNAPSHOT_PROP> snapshots;
    const HRESULT hr = components->QuerySnapshots(snapshots);
    if (hr != S_OK && hr != S_FALSE)
        return vssFailed(
            "vssQuerySnapshot",
            formatText(u"VSS[Query] VSS_OBJECT_SNAPSHOT failed, rc=%#8.8x", static_cast<std::uint32_t>(hr)),
            rc::writersFailed);
    for (const VSS_SNAPSHOT_PROP& one : snapshots) {
        winSnapEntry& snapshot = found.emplace_back();
        snapshot.snapShotIdP = writerGuidToText(one.snapshotId);
        snapshot.snapShotSetIdP = writerGuidToText(one.snapshotSetId);
        if (vssVolumeToDriveShare(one.originalVolumeName, snapshot.originalDriveP).failed())
            snapshot.originalDriveP.clear();
        snapshot.deviceNameP = one.snapshotDeviceObject;
        snapshot.exposedNameP = one.exposedName;
    }
    return {};
}

Rc vssVolumeToDriveShare(std::u16string_view volume, std::u16string& share) {
    share.clear();
    if (volume.empty()) return rc::refused;
    std::u16string path(volume);
    if (volume.starts_with(u"\\\\?\\")) {
        std::array<WCHAR, 6000> paths{};
        if (!GetVolumePathNamesForVolumeNameW(path.c_str(), paths.data(), paths.size(), nullptr))
            return rc::refused;
        path = paths.data();
    }
    std::ranges::replace(path, u':', u'$');
    if (!path.empty()) path.pop_back();
    share = std::move(path);
    return {};
}

Rc vssExposeSnapshot(std::u16string_view snapshotId, std::u16string_view mountPoint) {
    GUID id;
    if (mountPoint.empty() || writerTextToGuid(snapshotId, id).failed()) return rc::snapshotNotExposed;
    if (mountPoint.size() > 2 && !psFileExists(mountPoint)) {
        (void)errorLogWrite(nlMsgTextW(14006, mountPoint, u"", u""));
        return rc::snapshotNotExposed;
    }
    std::shared_ptr<IVssBackupComponents> components;
    if (CreateBackupComponents(components).failed()) return rc::snapshotNotExposed;
    std::u16string exposed;
    const HRESULT hr = components->ExposeSnapshot(id, mountPoint, exposed);
    if (hr >= 0) return {};
    return vssFailed("vssExposeSnapshot",
                     formatText(u"ExposeSnapshot() returned hr=%#8.8x", static_cast<std::uint32_t>(hr)),
                     rc::snapshotNotExposed);
}

Rc vssUnexposeSnapshot(std::u16string_view snapshotId) {
    GUID id;
    std::shared_ptr<IVssBackupComponents> components;
    if (writerTextToGuid(snapshotId, id).failed() || CreateBackupComponents(components).failed())
        return rc::snapshotStillExposed;
    const HRESULT hr = components->UnexposeSnapshot(id);
    if (hr >= 0) return {};
    return vssFailed("vssUnexposeSnapshot",
                     formatText(u"UnexposeSnapshot() returned hr=%#8.8x", static_cast<std::uint32_t>(hr)),
                     rc::snapshotStillExposed);
}

Rc vssWasKeptStill(std::u16string_view path) {
    const LinuxPath file(path);
    const DWORD why = file.error() ? 0 : SnapshotSet::whyRestless(std::string(file.view()));
    return why == 0 ? rc::success : why == ERROR_BUSY ? rc::writersBusy : rc::writersFailed;
}

Rc vssRegisterEventMessageFile(std::u16string_view source) {
    constexpr std::string_view own = "vssRegisterEventMessageFile";
    if (source.empty()) return rc::invalidParameter;
    const std::u16string path =
        u"SYSTEM\\CurrentControlSet\\Services\\EventLog\\Application\\" + std::u16string(source);
    const RegKey key(HKEY_LOCAL_MACHINE, path, KEY_WRITE, RegKey::Missing::isMade);
    DWORD error = key.error();
    if (!key.get())
        return vssFailed(own, formatText(u"RegCreatePathEx(%s) failed with Win32 error %d", path, error),
                         rc::vssRegistryFailed);
    const std::optional<std::u16string> directory = psGetRegInstallPath(InstalledPart::backupClient);
    if (!directory)
        return vssFailed(own, u"psGetZarEnvVar failed to read the installation directory",
                         rc::vssRegistryFailed);
    const std::u16string file = *directory + u"krvvssmr.dll";
    const auto set = [&](std::u16string_view name, const void* data, DWORD type, std::size_t size) -> Rc {
        if (setRegValue(key.get(), name, data, type, static_cast<DWORD>(size), error)) return {};
        return vssFailed(own, formatText(u"setRegValue(\"%s\") failed with Win32 error %d", name, error),
                         rc::vssRegistryFailed);
    };
    constexpr DWORD allTypes = 7;
    const Rc rc = set(u"EventMessageFile", file.c_str(), REG_SZ, (file.size() + 1) * sizeof(char16_t));
    return rc.ok() ? set(u"TypesSupported", &allTypes, REG_DWORD, sizeof allTypes) : rc;
}

}  // namespace zar
