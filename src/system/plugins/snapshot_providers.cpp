#include "system/plugins/snapshot_providers.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/os_version.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"
#include "platform/volumes/device_control.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view snapshotKey = u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\Snapshot";
constexpr std::u16string_view legacyDriver = u"RURU";

constexpr int otherProduct = 5;  // snapshots that another product takes: nothing to ask

std::u16string_view valueOf(SnapshotFeature feature) {
    return feature == SnapshotFeature::openFiles ? u"OFS" : u"Image";
}

Rc reportRegistry(const char* step, DWORD error) {
    (void)errorLogWrite(
        formatNarrow("The registration of snapshot providers: %s failed with %u", step, error));
    return rc::refused;
}

}  // namespace

Rc psQuerySnapshotProviderForFeature(SnapshotFeature feature, SnapshotProvider wanted,
                                     ProviderAnswer& answer) {
    answer = {};
    if (wanted == SnapshotProvider::ruru || wanted == SnapshotProvider::vss) {
        if (!psIsWin2003OrLater()) return rc::systemTooOld;
        answer.provider = SnapshotProvider::vss;
        return {};
    }
    if (static_cast<int>(wanted) == otherProduct) {
        answer.provider = wanted;
        return {};
    }
    if (wanted != SnapshotProvider::none) return rc::refused;

    const auto provider = registryText(HKEY_LOCAL_MACHINE, snapshotKey, u"RURUProvider");
    const auto registered = registryText(HKEY_LOCAL_MACHINE, snapshotKey, valueOf(feature));
    if (provider && StriCmp(*provider, legacyDriver) == 0) answer.provider = SnapshotProvider::ruru;
    if (registered && StriCmp(*registered, legacyDriver) == 0) {
        answer.legacy = true;
        if (!provider) answer.provider = SnapshotProvider::ruru;
    }
    return {};
}

Rc psSnapshotFeatureRegister(Registration action, SnapshotFeature feature) {
    const RegKey key(HKEY_LOCAL_MACHINE, snapshotKey, KEY_ALL_ACCESS, RegKey::Missing::isMade);
    DWORD error = key.error();
    if (!key.get()) return reportRegistry("opening", error);
    const std::u16string driver(legacyDriver);
    const auto size = static_cast<DWORD>((driver.size() + 1) * sizeof(char16_t));
    const bool done = action == Registration::record
                          ? setRegValue(key.get(), valueOf(feature), driver.c_str(), REG_SZ, size, error)
                          : deleteRegValue(key.get(), valueOf(feature), error);
    return done ? Rc() : reportRegistry("a change", error);
}

std::vector<std::u16string> psBuildSnapshotCacheExclList(std::u16string_view volumeRoot) {
    if (volumeRoot.empty()) return {};
    std::u16string cache(volumeRoot);
    if (!cache.ends_with(u'\\')) cache += u'\\';
    cache += u"krvlvsacache";
    return {u"EXCLUDE.DIR \"" + cache + u'"', u"EXCLUDE.ARCHIVE \"" + cache + u"\\...\\*\""};
}

Rc psOnlineSnapshot(std::u16string_view device) {
    if (device.empty()) return rc::invalidParameter;
    FileHandle volume;
    const Rc rc = psFileOpen(volume, device, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                             OPEN_EXISTING);
    DWORD returned = 0;
    const bool online = rc.ok() && DeviceIoControl(volume.get(), IOCTL_VOLUME_ONLINE, nullptr, 0, nullptr, 0,
                                                   &returned, nullptr);
    ZAR_TRACE(TR_GENERAL, "psOnlineSnapshot: '%s' is %s\n", device, online ? "online" : "not online");
    return online ? Rc() : rc::refused;
}

}  // namespace zar
