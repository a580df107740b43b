#include "system/machine/sys_info.h"

#include <array>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "platform/processes/services.h"
#include "platform/registry/registry.h"
#include "platform/security/accounts.h"
#include "platform/system_info.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "system/machine/system_objects.h"
#include "system/volumes/raw_volumes.h"

namespace zar {
namespace {

std::u16string userName() {
    std::array<WCHAR, 256> name{};
    DWORD size = name.size();
    return GetUserNameW(name.data(), &size) ? std::u16string(name.data()) : std::u16string();
}

std::u16string systemDirectory() {
    std::array<WCHAR, 6000> path{};
    return {path.data(), GetSystemDirectoryW(path.data(), path.size())};
}

// --- The dump: one line a field, the values in one column ---

void line(std::string_view label, std::string_view value) {
    traceWrite(formatNarrow("%-32s%s\n", std::string(label) + ':', value));
}
void line(std::string_view label, std::u16string_view value) {
    line(label, formatNarrow("%s", value));
}
void line(std::string_view label, bool value) {
    line(label, std::string_view(value ? "true" : "false"));
}
void line(std::string_view label, std::uint32_t value) {
    line(label, formatNarrow("%u", value));
}
void rule() {
    traceWrite(std::string(80, '-') + "\n");
}

std::string_view processorName(ProcessorType type) {
    if (type == ProcessorType::x86) return "Intel 32";
    return type == ProcessorType::amd64 ? "AMD 64" : "unknown";
}

void dumpProductType(const SystemInfo& info) {
    line("wProductType", static_cast<std::uint32_t>(info.wProductType));
    line("  VER_NT_WORKSTATION", info.wProductType == ProductType::workstation);
    line("  VER_NT_SERVER", info.wProductType == ProductType::server);
    line("  VER_NT_DOMAIN_CONTROLLER", info.wProductType == ProductType::domainController);
    constexpr struct {
        std::string_view name;
        std::uint16_t bit;
    } suites[] = {
        {"  VER_SUITE_BACKOFFICE", 4},
        {"  VER_SUITE_BLADE", 0x400},
        {"  VER_SUITE_DATACENTER", 0x80},
        {"  VER_SUITE_ENTERPRISE", 2},
        {"  VER_SUITE_PERSONAL", 0x200},
        {"  VER_SUITE_SMALLBUSINESS", 1},
        {"  VER_SUITE_SMALLBUSINESS_RESTRICTED", 0x20},
        {"  VER_SUITE_TERMINAL", 0x10},
    };
    line("wSuiteMask", std::uint32_t{info.wSuiteMask});
    for (const auto& suite : suites) line(suite.name, (info.wSuiteMask & suite.bit) != 0);
}

void dumpPrivileges(const SystemInfo& info) {
    line("privilegesMask", std::uint32_t{info.privilegesMask});
    line("  SE_BACKUP_NAME", (info.privilegesMask & SystemInfo::backup) != 0);
    line("  SE_RESTORE_NAME", (info.privilegesMask & SystemInfo::restore) != 0);
    line("  SE_SECURITY_NAME", (info.privilegesMask & SystemInfo::security) != 0);
    line("  SE_DEBUG_NAME", (info.privilegesMask & SystemInfo::debug) != 0);
}

void dump(const SystemInfo& info) {
    const KeepErrors keep;
    traceWrite("GLOBAL SYSTEM INFORMATION\n");
    rule();
    line("processorType", processorName(info.processorType));
    line("szComputerName", info.szComputerName);
    line("szUserName", info.szUserName);
    line("szUserSid", info.szUserSid);
    line("bRunningAsAdministrator", info.bRunningAsAdministrator);
    line("bRunningAsService", psIsRunningAsService());
    line("bRunningAsLocalSystemAcct", info.bRunningAsLocalSystemAcct);
    line("bRunningWinPEMode", info.bRunningWinPEMode);
    line("bRunningWinNT", info.bRunningWinNT);
    line("bRunningWin2000", info.bRunningWin2000);
    line("bRunningWin2002", info.bRunningWin2002);
    line("bRunningDotNET", info.bRunningDotNET);
    line("bRunningVista", info.bRunningVista);
    line("bSupportVssAsr", info.bSupportVssAsr);
    line("isDomainController", info.isDomainController);
    if (info.isDomainController) {
        line("isADDSRunning", info.isADDSRunning);
        line("bReadOnlyDC", info.bReadOnlyDC);
    }
    line("bSupportTombstoneReanimation", info.bSupportTombstoneReanimation);
    line("bSupportIADRestore", info.bSupportIADRestore);
    line("wMajor", std::uint32_t{info.wMajor});
    line("wMinor", std::uint32_t{info.wMinor});
    line("szServicePack", info.szServicePack);
    line("wServicePackMajor", std::uint32_t{info.wServicePackMajor});
    line("wServicePackMinor", std::uint32_t{info.wServicePackMinor});
    line("osLevel", info.osLevel);
    line("isSystemSupported", true);
    line("isAfsSupported", false);
    line("isDfsSupported", false);
    dumpProductType(info);
    line("szSystemDir", info.szSystemDir);
    line("szDllCacheDir", info.szDllCacheDir);
    line("szSfpCatRootDir", info.szSfpCatRootDir);
    dumpPrivileges(info);
    std::string guid;
    for (const std::uint8_t byte : info.guid) guid += formatNarrow(guid.empty() ? "%02x" : " %02x", byte);
    line("guid", guid);
    line("guidStatus", formatNarrow("%d", info.guidStatus));
    line("argc", static_cast<std::uint32_t>(info.arguments.size()));
    for (std::size_t i = 0; i < info.arguments.size(); ++i)
        line(formatNarrow("argv[%u]", i), formatNarrow("'%s'", info.arguments[i]));
    rule();
}

}  // namespace

SystemInfo::SystemInfo()
    : processorType(psGetProcessorType()),
      wMajor(getWinVersion().major),
      wMinor(getWinVersion().minor),
      wServicePackMajor(getWinVersion().servicePackMajor),
      wServicePackMinor(getWinVersion().servicePackMinor),
      szServicePack(getWinVersion().servicePackText),
      osLevel(formatText(u"%d.%02d", wMajor, wMinor)),
      szOsLevelName(psGetOsLevelName()),
      wProductType(getWinVersion().productType),
      wSuiteMask(getWinVersion().suiteMask),
      bRunningWinNT(psIsWinNT()),
      bRunningWin2000(psIsWin2000OrLater()),
      bRunningWin2002(psIsWinXPOrLater()),
      bRunningDotNET(psIsWin2003OrLater()),
      bRunningVista(psIsVistaOrLater()),
      bRunningVistaClient(psIsVistaClient()),
      bRunningServer2012(psIsServer2012OrLater()),
      bRunningServer2016(psIsServer2016OrLater()),
      bSupportVssAsr(bRunningVista) {}

void SystemInfo::gather() {
    szComputerName = computerName();
    szUserName = userName();
    szUserSid = tokenUser().text();
    bRunningAsAdministrator = RunningAsAdministrator();
    bRunningAsLocalSystemAcct = RunningAsLocalSystemAcct();
    bRunningWinPEMode = registryHas(HKEY_LOCAL_MACHINE, u"System\\CurrentControlSet\\Control\\MiniNT");

    isDomainController = wProductType == ProductType::domainController;
    if (isDomainController) {
        bSupportTombstoneReanimation = true;
        bSupportIADRestore = psIsDomainControllerOS();
        bReadOnlyDC = systemComponents().domainControllerReadOnly();
        isADDSRunning = !bRunningVista || systemComponents().directoryServiceOnline();
    }

    szSystemDir = systemDirectory();
    szSfpCatRootDir = szSystemDir + u"\\CatRoot";
    szDllCacheDir = szSystemDir + u"\\DllCache";
    if (psGetSystemPartition(szSystemPartition).ok())
        bSystemPartitionIsEfi = psIsEfiSystemPartition(u"\\\\?\\GLOBALROOT" + szSystemPartition);
    guidStatus = utGuidEnsure(guid);
    bLanmanServerStarted = IsServiceStarted(szComputerName.c_str(), u"lanmanserver");
}

const SystemInfo& psGetSysInfo() {
    return currentOrFresh<SystemInfo>();
}

bool psIsRunningAsService() {
    return optGetCurrentOptions()->runAsService;
}

void psSysInfoSettle(clientOptions& options) {
    if (options.runAsService && options.replace == Replace::prompt) options.replace = Replace::no;
    const bool asrModeGiven = options.setBy[static_cast<std::size_t>(OptionId::asrMode)] != 0;
    if (psGetSysInfo().bRunningWinPEMode && !asrModeGiven) options.asrMode = true;
}

void psSysInfoSetArgs(std::vector<std::string> shown) {
    if (SystemInfo* info = current<SystemInfo>()) info->arguments = std::move(shown);
}

Rc psSysInfoInit(ProgramType program) {
    SystemInfo* info = current<SystemInfo>();
    if (!info) return {};
    constexpr struct {
        std::u16string_view name;
        SystemInfo::Privilege bit;
    } privileges[] = {
        {u"SeSecurityPrivilege", SystemInfo::security},
        {u"SeBackupPrivilege", SystemInfo::backup},
        {u"SeRestorePrivilege", SystemInfo::restore},
        {u"SeDebugPrivilege", SystemInfo::debug},
    };
    for (const auto& privilege : privileges)
        if (setProcessSecurityPrivilege(privilege.name) == 0) info->privilegesMask |= privilege.bit;

    constexpr std::uint8_t needed = SystemInfo::backup | SystemInfo::restore;
    const bool worksWithFiles = program != ProgramType::admin;
    if (worksWithFiles && info->bRunningVista && (info->privilegesMask & needed) != needed) {
        nlPrintf(7650);
        return rc::privilegesMissing;
    }
    // Ordinary users protect their own files; what a whole machine needs is the administrator's.
    if (worksWithFiles && info->bSupportVssAsr && !info->bRunningAsAdministrator)
        setTestFlag(TEST_SKIPVSSASR);
    if (info->bRunningWinPEMode) setTestFlag(TEST_LOCALVCX);
    return {};
}

void psDumpSysInfo() {
    dump(psGetSysInfo());
}

}  // namespace zar
