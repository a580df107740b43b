// What the engine learned about the machine and its own process when it started.
//
//     if (psGetSysInfo().isDomainController) ...
//
// The engine holds one (Present<SystemInfo>) from start to stop; nobody changes it
// once threads run. Without an engine only the facts of the system's version are known.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/machine_guid.h"
#include "base/os_version.h"
#include "base/program_type.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;

struct SystemInfo {
    SystemInfo();   // the version's facts
    void gather();  // the others; asks the machine

    // The process, as it may be shown: see psSysInfoSetArgs.
    std::vector<std::string> arguments;
    std::u16string szUserName;
    std::u16string szUserSid;  // "S-1-5-...", empty when it can't be had
    bool bRunningAsAdministrator = false;
    bool bRunningAsLocalSystemAcct = false;

    enum Privilege : std::uint8_t { backup = 1, restore = 2, security = 4, debug = 8 };
    std::uint8_t privilegesMask = 0;  // those granted at start-up

    // The machine
    std::u16string szComputerName;
    MachineGuid guid{};
    Rc guidStatus = rc::guidMissing;
    ProcessorType processorType;
    std::u16string szArchitecture = u"x64";
    bool bLanmanServerStarted = false;
    std::u16string szSystemDir, szSfpCatRootDir, szDllCacheDir;
    std::u16string szSystemPartition;
    bool bSystemPartitionIsEfi = false;

    // The system's version
    std::uint16_t wMajor, wMinor;
    std::uint16_t wServicePackMajor, wServicePackMinor;
    std::u16string szServicePack;
    std::u16string osLevel;  // "6.03"
    std::u16string szOsLevelName;
    ProductType wProductType;
    std::uint16_t wSuiteMask;
    bool bRunningWinNT, bRunningWin2000, bRunningWin2002, bRunningDotNET, bRunningVista, bRunningVistaClient;
    bool bRunningServer2012, bRunningServer2016;
    bool bSupportVssAsr;
    bool bRunningWinPEMode = false;  // a machine that is being rebuilt

    // Its part in a domain
    bool isDomainController = false;
    bool isADDSRunning = false;
    bool bReadOnlyDC = false;
    bool bSupportTombstoneReanimation = false;
    bool bSupportIADRestore = false;
};

const SystemInfo& psGetSysInfo();

// RUNASSERVICE of the options in force.
bool psIsRunningAsService();

// Options that follow from the machine: a service asks nobody before it replaces a
// file, and a machine that is being rebuilt is in ASRMODE unless somebody set it.
void psSysInfoSettle(clientOptions& options);

// Arguments are traced: hand them over with every secret in them hidden.
void psSysInfoSetArgs(std::vector<std::string> shown);

// Takes the privileges that the engine works with. rc::privilegesMissing when files can't be backed up or
// restored without one that was refused; message 7650 has told so.
Rc psSysInfoInit(ProgramType program);

// Into the trace, whatever classes are on.
void psDumpSysInfo();

}  // namespace zar
