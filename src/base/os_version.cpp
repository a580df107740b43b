#include "base/os_version.h"

#include <algorithm>
#include <iterator>

#include "base/text/format.h"
#include "platform/processes/process.h"
#include "platform/system_info.h"

namespace zar {

namespace {

constexpr DWORD notNT = 0x80000000;

OsVersion detect() {
    OsVersion version;
    const DWORD answer = GetVersion();
    version.major = answer & 0xFF;
    version.minor = answer >> 8 & 0xFF;
    version.isNT = (answer & notNT) == 0;
    OSVERSIONINFOEXW info;
    if (!version.isNT || version.major < 5 || !GetVersionExW(&info)) return version;
    version.extended = true;
    version.productType = static_cast<ProductType>(info.wProductType);
    version.suiteMask = info.wSuiteMask;
    version.servicePackMajor = info.wServicePackMajor;
    version.servicePackMinor = info.wServicePackMinor;
    version.servicePackText.assign(
        std::begin(info.szCSDVersion),
        std::find(std::begin(info.szCSDVersion), std::end(info.szCSDVersion), u'\0'));
    return version;
}

bool isServer(const OsVersion& version) {
    return version.productType != ProductType::workstation;
}

bool atLeast(const OsVersion& version, unsigned major, unsigned minor) {
    return version.major > major || (version.major == major && version.minor >= minor);
}

}  // namespace

const OsVersion& getWinVersion() {
    static const OsVersion version = detect();
    return version;
}

bool psIsWinNT(const OsVersion& version) {
    return version.isNT;
}

bool psIsWin2000OrLater(const OsVersion& version) {
    return version.extended;
}

bool psIsWinXPOrLater(const OsVersion& version) {
    return version.extended && atLeast(version, 5, 1);
}

bool psIsWin2003OrLater(const OsVersion& version) {
    return version.extended && (version.major >= 6 || (atLeast(version, 5, 2) && isServer(version)));
}

bool psIsVistaOrLater(const OsVersion& version) {
    return version.extended && version.major >= 6;
}

bool psIsNT6OrLater(const OsVersion& version) {
    return psIsVistaOrLater(version);
}

bool psIsVistaClient(const OsVersion& version) {
    return psIsVistaOrLater(version) && version.productType == ProductType::workstation;
}

bool psIsDomainControllerOS(const OsVersion& version) {
    return psIsVistaOrLater(version) && version.productType == ProductType::domainController;
}

bool psIsWorkstationOS(const OsVersion& version) {
    return version.productType == ProductType::workstation;
}

bool psIsWin6OrLater(const OsVersion& version) {
    return version.major >= 6;
}

bool psIsWin7OrLater(const OsVersion& version) {
    return atLeast(version, 6, 1);
}

bool psIsWin81OrLater(const OsVersion& version) {
    return atLeast(version, 6, 3);
}

bool psIsServer2012OrLater(const OsVersion& version) {
    return isServer(version) && atLeast(version, 6, 2);
}

bool psIsServer2012R2OrLater(const OsVersion& version) {
    return isServer(version) && atLeast(version, 6, 3);
}

bool psIsServer2016OrLater(const OsVersion& version) {
    return isServer(version) && atLeast(version, 10, 0);
}

const char16_t* psGetOsName() {
    return psIsWinNT() ? u"WinNT" : nullptr;
}

std::u16string psGetOsVersionText() {
    return formatText(u"%s %d.%02d", psGetOsName(), getWinVersion().major, getWinVersion().minor);
}

std::u16string psGetOsLevelName(const OsVersion& version) {
    static constexpr struct {
        int major, minor;
        const char16_t* workstation;
        const char16_t* server;
    } levels[] = {
        {5, 0, u"WIN:Windows 2000", u"WIN:Windows 2000"},
        {5, 1, u"WIN:Windows XP", u"WIN:Windows XP"},
        {5, 2, u"WIN:Windows 2003", u"WIN:Windows 2003"},
        {6, 0, u"WIN:Windows Vista", u"WIN:Windows Server 2008"},
        {6, 1, u"WIN:Windows 7", u"WIN:Windows Server 2008 R2"},
        {6, 2, u"WIN:Windows 8", u"WIN:Windows Server 2012"},
        {6, 3, u"WIN:Windows 8.1", u"WIN:Windows Server 2012 R2"},
        {10, 0, u"WIN:Windows 10", u"WIN:Windows Server 2016"},
    };
    if (version.major == 4) return u"WIN:Windows NT";
    for (const auto& level : levels)
        if (version.major == level.major && version.minor == level.minor)
            return isServer(version) ? level.server : level.workstation;
    return u"WIN:unknown";
}

ProcessorType psGetProcessorType() {
    SYSTEM_INFO info;
    GetSystemInfo(&info);
    return info.wProcessorArchitecture == PROCESSOR_ARCHITECTURE_INTEL   ? ProcessorType::x86
           : info.wProcessorArchitecture == PROCESSOR_ARCHITECTURE_AMD64 ? ProcessorType::amd64
                                                                         : ProcessorType::other;
}

bool psIs32BitProcess() {
    return psGetProcessorType() == ProcessorType::x86 || psIsWow64();
}

bool psIsWow64() {
    BOOL wow64 = FALSE;
    return IsWow64Process(GetCurrentProcess(), &wow64) && wow64;
}

}  // namespace zar
