/*
 * Finds the directory in which shadow copies stage their documents. A tree of former versions,
 * test mode or WinPE leads to a fixed place on the system drive; otherwise the directory
 * remembered in the registry is taken, and if that can't be used, one below the installation is
 * chosen, remembered and made. The registry value is the state that lasts between calls.
 */
#include "system/volumes/vss_staging.h"

#include <array>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"
#include "platform/volumes/mounts.h"
#include "system/machine/sys_info.h"

namespace zar {
namespace {

constexpr std::u16string_view rememberedValue = u"DefaultVssStagingDir";

// The staging tree of former versions, on the system drive.
std::u16string formerPath() {
    // The first two characters of the system directory are the drive, such as "C:", which gives
    // "C:\velk.sys".
    std::array<WCHAR, MAX_PATH> system{};
    GetSystemDirectoryW(system.data(), system.size());
    return std::u16string(system.data(), 2) + u"\\velk.sys";
}

bool remember(const std::u16string& path) {
    const RegKey key(HKEY_LOCAL_MACHINE, clientKey, KEY_READ | KEY_WRITE);
    // REG_SZ data is counted in bytes with its closing zero: a path of 11 characters takes 24.
    const auto size = static_cast<DWORD>((path.size() + 1) * sizeof(WCHAR));
    DWORD error = 0;
    return key.get() && setRegValue(key.get(), rememberedValue, path.c_str(), REG_SZ, size, error);
}

}  // namespace

Rc psGetDefaultVssStagingPath(std::u16string& path) {
    // Comes before the registry, so an existing former tree wins over a remembered directory. This
    // path is returned without being checked or made.
    if (psVelkSysExist() || testFlag(TEST_WINPE) || psGetSysInfo().bRunningWinPEMode) {
        path = formerPath();
        ZAR_TRACE(TR_VSS, "use former vss staging dir '%s'\n", path);
        return {};
    }
    if (const auto remembered = registryText(HKEY_LOCAL_MACHINE, clientKey, rememberedValue)) {
        path = *remembered;
        // Also makes the directory again if it has gone. If that fails, the default below replaces
        // the remembered value.
        if (IsVssStagPathValid(path)) return {};
    }
    return psCreateDefaultVssStaging(path);
}

Rc psCreateDefaultVssStaging(std::u16string& path) {
    const auto installation = registryText(HKEY_LOCAL_MACHINE, clientKey, u"Path");
    if (!installation) return rc::noStagingDirectory;
    path = *installation + u"\\velk.sys";
    // Remembering comes first: if the registry can't be written, no directory is made that a later
    // call wouldn't find.
    if (remember(path) && IsVssStagPathValid(path)) return {};
    ZAR_TRACE(TR_VSS, "no vss staging dir at '%s'\n", path);
    return rc::noStagingDirectory;
}

bool psVelkSysExist() {
    // The directory alone doesn't count; one of these two entries must be in it.
    const std::u16string staging = formerPath() + u"\\vss_staging\\";
    return psFileExists(staging + u"LSM_REP_LOG_VOL_SNAP") || psFileExists(staging + u".KrvFmDatabases");
}

bool IsVssStagPathValid(std::u16string_view path) {
    DWORD error = 0;
    // Not a mere check: a missing directory is created here. An empty path is refused before
    // anything is touched.
    const bool valid = !path.empty() && (psFileExists(path) || uc_CreateDirectory(path, error));
    ZAR_TRACE(TR_VSS, "VSS staging path '%s' is %s\n", path, valid ? "valid" : "not valid");
    return valid;
}

bool isVssStagingAway(std::u16string_view path) {
    Machine* const machine = current<Machine>();
    // Without a current Machine nothing is known of mounts, and the answer is false.
    return machine && machine->mounts().isMissing(typedPathOf(path));
}

}  // namespace zar
