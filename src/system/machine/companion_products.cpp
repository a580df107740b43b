#include "system/machine/companion_products.h"

#include <span>

#include "base/current.h"
#include "base/files/files.h"
#include "base/trace/trace.h"
#include "platform/registry/registry.h"

namespace zar {
namespace {

#define UNINSTALL u"Microsoft\\Windows\\CurrentVersion\\Uninstall\\"

// Where installers of 64-bit and of 32-bit programs write.
constexpr std::u16string_view hives[] = {u"SOFTWARE\\", u"SOFTWARE\\Wow6432Node\\"};

struct InstalledValue {
    std::u16string_view key;
    std::u16string_view value;
};

enum class EmptyValue { keepLooking, isTheAnswer };

std::optional<std::u16string> findInstallation(std::span<const InstalledValue> places, EmptyValue empty) {
    for (const InstalledValue& place : places)
        for (const std::u16string_view hive : hives) {
            auto path = registryText(HKEY_LOCAL_MACHINE, std::u16string(hive).append(place.key), place.value);
            if (!path) continue;
            if (path->empty()) {
                if (empty == EmptyValue::isTheAnswer) return std::nullopt;
                continue;
            }
            if (path->back() != u'\\') *path += u'\\';
            ZAR_TRACE(TR_GENERAL, "found '%s' at '%s%s'\n", *path, hive, place.key);
            return path;
        }
    return std::nullopt;
}

bool quenbyHas(std::u16string_view program) {
    const std::optional<std::u16string> directory = psGetQuenbyInstallPath();
    const bool found = directory && psFileExists(*directory + std::u16string(program));
    ZAR_TRACE(TR_NTREGISTRY, "Quenby program '%s' %s\n", program, found ? "exists" : "does NOT exist");
    return found;
}

constexpr std::u16string_view quenbyShell = u"\\shell\\QuenbyShell.exe";

// A text inside quotes of a query.
std::u16string quoted(std::u16string_view text) {
    std::u16string out;
    for (const char16_t unit : text) {
        if (unit == u'\'' || unit == u'\\') out += u'\\';
        out += unit;
    }
    return out;
}

}  // namespace

std::optional<std::u16string> psGetVCBInstallLocation() {
    constexpr InstalledValue places[] = {
        {UNINSTALL u"{EE247ED5-FD9F-432C-BEBA-458BBAA8766C}", u"InstallLocation"},
        {u"VMware, Inc.\\VMware Consolidated Backup", u"InstallPath"},
    };
    return findInstallation(places, EmptyValue::keepLooking);
}

std::optional<std::u16string> psGetVCBConverterInstallLocation() {
    constexpr InstalledValue places[] = {
        {UNINSTALL u"{EF8B6B5D-A38C-431A-81FF-2C8E3215C6A2}", u"InstallLocation"},
        {u"VMware, Inc.\\VMware Converter", u"InstallPath"},
        {UNINSTALL u"{C5344219-9988-480B-8D1F-EFAB0EEF3F3C}", u"InstallLocation"},
        {u"VMware, Inc.\\VMware vCenter Converter Standalone", u"InstallPath"},
        {UNINSTALL u"{6E63E621-CE86-4F1B-8268-C161B1E25E41}", u"InstallLocation"},
        {u"VMware, Inc.\\VMware Converter Enterprise", u"InstallPath"},
        {UNINSTALL u"{5573C8A0-AEE4-46AA-81E7-FE803C56AE6C}", u"InstallLocation"},
    };
    return findInstallation(places, EmptyValue::isTheAnswer);
}

bool psIsHyperVVssWriterInstalled() {
    return registryHas(HKEY_LOCAL_MACHINE,
                       u"SYSTEM\\CurrentControlSet\\Services\\VSS\\Diag\\Microsoft Hyper-V VSS Writer");
}

std::optional<std::u16string> psGetQuenbyInstallPath() {
    for (const std::u16string_view hive : hives) {
        const std::u16string key = std::u16string(hive) + u"OKV\\Quenby";
        if (!registryHas(HKEY_LOCAL_MACHINE, key)) continue;
        auto path = registryText(HKEY_LOCAL_MACHINE, key, u"InstallPath");
        if (path && path->ends_with(u'\\')) path->pop_back();
        return path && !path->empty() ? path : std::nullopt;
    }
    return std::nullopt;
}

bool psIsQuenbyHubInstalled() {
    return registryHas(HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Services\\QuenbyDRHubServer") &&
           quenbyHas(quenbyShell);
}

bool psIsQuenbyMountInstalled() {
    return registryHas(HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Services\\QuenbyMount") &&
           quenbyHas(u"\\mount\\QuenbyMount.exe");
}

bool psQuenbyShellExists() {
    return registryHas(HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Services\\QuenbyServer") &&
           quenbyHas(quenbyShell);
}

bool psQuenbyShellExistsEx() {
    return quenbyHas(quenbyShell);
}

bool psIsHotfixInstalled(std::u16string_view id) {
    ManagementQueries* const queries = current<ManagementQueries>();
    if (id.empty() || !queries) return false;
    std::size_t found = 0;
    const std::u16string query =
        formatText(u"select * from  Win32_QuickFixEngineering where HotFixID='%s'", quoted(id));
    const Rc rc = queries->count(u"root\\cimv2", query, found);
    ZAR_TRACE(TR_WMI, "hotfix %s: rc %d, %u found\n", id, rc, found);
    return rc.ok() && found > 0;
}

}  // namespace zar
