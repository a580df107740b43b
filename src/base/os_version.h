// Which Windows generation the platform says it is. Detected once; the answers
// never change during a run.
#pragma once

#include <cstdint>
#include <string>

namespace zar {

enum class ProductType : std::uint16_t { unknown = 0, workstation = 1, domainController = 2, server = 3 };

// What the platform reports.
struct OsVersion {
    std::uint16_t major = 0;
    std::uint16_t minor = 0;
    bool isNT = false;
    bool extended = false;  // whether the fields below are known
    ProductType productType = ProductType::unknown;
    std::uint16_t suiteMask = 0;
    std::uint16_t servicePackMajor = 0;
    std::uint16_t servicePackMinor = 0;
    std::u16string servicePackText;
};

const OsVersion& getWinVersion();

// What the engine concludes from it.
bool psIsWinNT(const OsVersion& version = getWinVersion());
bool psIsWin2000OrLater(const OsVersion& version = getWinVersion());
bool psIsWinXPOrLater(const OsVersion& version = getWinVersion());
bool psIsWin2003OrLater(const OsVersion& version = getWinVersion());
bool psIsVistaOrLater(const OsVersion& version = getWinVersion());
bool psIsNT6OrLater(const OsVersion& version = getWinVersion());
bool psIsVistaClient(const OsVersion& version = getWinVersion());
bool psIsDomainControllerOS(const OsVersion& version = getWinVersion());
bool psIsWorkstationOS(const OsVersion& version = getWinVersion());
bool psIsWin6OrLater(const OsVersion& version = getWinVersion());
bool psIsWin7OrLater(const OsVersion& version = getWinVersion());
bool psIsWin81OrLater(const OsVersion& version = getWinVersion());
bool psIsServer2012OrLater(const OsVersion& version = getWinVersion());
bool psIsServer2012R2OrLater(const OsVersion& version = getWinVersion());
bool psIsServer2016OrLater(const OsVersion& version = getWinVersion());

const char16_t* psGetOsName();                                                // "WinNT"
std::u16string psGetOsVersionText();                                          // "WinNT 10.00"
std::u16string psGetOsLevelName(const OsVersion& version = getWinVersion());  // "WIN:Windows Server 2016"

enum class ProcessorType { other = 0, x86 = 1, amd64 = 2 };
ProcessorType psGetProcessorType();
bool psIs32BitProcess();
bool psIsWow64();

}  // namespace zar
