// Where the variable area of each verb begins, as earlier releases know it. Nothing here ever changes, but
// for a row that a new verb adds: verb_writer.h says how verbs grow.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>

#include "wire/all_verbs.h"

namespace zar {
namespace {

struct Size {
    std::uint32_t code;
    std::size_t fixedPart;
};

// clang-format off
constexpr Size sizes[] = {
    {0x12, 4},       // BeginTxn
    {0xC4, 20},      // BeginTxnEnhanced
    {0x9, 4},        // Confirm
    {0xA, 5},        // ConfirmResp
    {0x56, 7},       // ConfirmRespNum
    {0x57, 28},      // MediaMount
    {0x58, 5},       // MediaMountResp
    {0x13, 6},       // EndTxn
    {0x3C, 28},      // EndTxnEnhanced
    {0x54, 6},       // EndTxnResp
    {0x1D, 4},       // Identify
    {0x1E, 45},      // IdentifyResp
    {0xBB, 53},      // SAIdentifyResp
    {0x1A, 42},      // SignOn
    {0x1B, 33},      // SignOnEnhanced
    {0x2A, 103},     // SignOnEnhanced2
    {0x1C, 18},      // SignOnResp
    {0x1F, 193},     // SignOnEResp
    {0x14, 4},       // SignOff
    {0x10, 6},       // SignOffEnhanced
    {0xA5, 4},       // NewClientSession
    {0x10002, 33},   // GetClientInfo
    {0x10003, 37},   // GetClientInfoResp
    {0x16, 8},       // SignOnAuth
    {0x3A, 32},      // SignOnAuthEx
    {0x11, 12},      // AuthResult
    {0x3B, 44},      // AuthResultEx
    {0x3D0000, 23},  // SignOnSimpleAuth
    {0x27, 20},      // SignOnAsAdmin
    {0x28, 16},      // SignOnAsAdminResp
    {0xDA, 12},      // VerUpd
    {0xDD, 12},      // OpenReg
    {0x18, 4},       // Ping
    {0xB6, 4},       // TimeQry
    {0xB7, 18},      // TimeQryResp
    {0x10004, 33},   // GetStats
    {0x10005, 81},   // GetStatsResp
    {0x26, 8},       // CSSchedPing
    {0x20, 20},      // CSQryPending
    {0x22500, 51},   // QryNodes
    {0x22600, 68},   // QryNodesResp
    {0xA2, 16},      // OptQry
    {0xA3, 20},      // OptQryResp
    {0xE0, 30},      // EventLog
    {0x30000, 21},   // CRC
    {0xF0, 10},      // AdmCmd
    {0xF1, 4},       // AdmCmdResp
    {0xA0, 8},       // PSQry
    {0x9100, 37},    // PSQryEnhanced
    {0xA1, 8},       // PSQryResp
    {0x9200, 29},    // QueryConfig
    {0x9300, 41},    // QueryConfigResp
    {0x10006, 41},   // VsTxnMcSetting
    {0x8D, 43},      // BackIns
    {0xC6, 79},      // BackInsEnhanced
    {0x8F, 66},      // BackInsNorm
    {0xC5, 104},     // BackInsNormEnhanced
    {0x8C, 21},      // BackDel
    {0x91, 31},      // BackUpd
    {0x90, 25},      // BackRebind
    {0x96, 25},      // BackRename
    {0x97, 43},      // BackRenameEnhanced
    {0x9A, 30},      // ObjectDel
    {0x3E00, 47},    // GroupHandler
    {0x89, 47},      // ArchIns
    {0x92, 70},      // ArchInsNorm
    {0x88, 12},      // ArchDel
    {0x8A, 26},      // ArchUpd
    {0x98, 42},      // ArchRename
    {0x50000, 38},   // ObjectSignal
    {0x30, 50},      // MigrIns
    {0x93, 73},      // MigrInsNorm
    {0x46, 67},      // ArchQry
    {0x45, 46},      // ArchDescQry
    {0xF, 44},       // ArchDescQryResp
    {0xD, 69},       // ArchQryResp
    {0xC3, 97},      // ArchQryRespEnhanced2
    {0x60, 9},       // BackActiveQry
    {0x47, 43},      // BackQry
    {0x3F00, 80},    // BackQryEnhanced3
    {0x4E, 43},      // BackQryGroups
    {0x4A, 44},      // PITReconQry
    {0x4B, 61},      // PITReconQryResp
    {0x4C, 99},      // PITReconQryRespEnh
    {0x61, 36},      // BackActiveQryResp
    {0xE, 66},       // BackQryResp
    {0x59, 94},      // BackQryRespEnhanced2
    {0x4D, 131},     // BackQryRespEnhanced3
    {0x48, 10},      // ObjRtrv
    {0x2F400, 40},   // ObjRtrvEnhanced
    {0x2F300, 28},   // ObjectRtrvPartial
    {0x53, 58},      // NoQueryRestore
    {0x65200, 91},   // NoQueryRestoreEnh
    {0x55, 5},       // EndNoQueryRestore
    {0x7200, 23},    // RestoreObjectInfo
    {0x1600, 105},   // ObjectNoQueryRestore
    {0x1700, 29},    // EndObjectNoQueryRestore
    {0x62, 20},      // RestoreQry
    {0x63, 65},      // RestoreQryResp
    {0x65100, 75},   // RestoreQryEnhResp
    {0x64, 26},      // CancelRestore
    {0x7, 4},        // Data
    {0x100, 12},     // ExtData
    {0x7A0100, 12},  // PackedVerbs
    {0x52, 4},       // PartialObjData
    {0x1B00, 12},    // PartialObjDataEnh
    {0x200, 51},     // FramedData
    {0x300, 52},     // EndFramedData
    {0x50, 12},      // BeginObjData
    {0x50100, 25},   // BeginObjDataEnhanced
    {0x51, 13},      // EndObjData
    {0x400, 13},     // StreamMarker
    {0x700, 19},     // EndDataStream
    {0x4400, 15},    // DedupParmsQry
    {0x4500, 45},    // DedupParmsQryResp
    {0x4600, 27},    // DedupChunkQry
    {0x4700, 28},    // DedupChunkQryResp
    {0x600, 30},     // DistDedupChunk
    {0xB0, 35},      // FSAdd
    {0xB2, 9},       // FSDel
    {0xB3, 12},      // FSQry
    {0x2F100, 41},   // FSQryEnhanced
    {0xB1, 39},      // FSUpd
    {0x87, 63},      // FSUpdEx
    {0x22700, 100},  // FSUpdEnhanced
    {0xB4, 53},      // FSQryResp
    {0xB5, 76},      // FSQryRespEnhanced
    {0xBC, 154},     // FSQryRespEnhanced2
    {0x67600, 59},   // AddPlatformRelationship
    {0x31100, 31},   // ProxyNodeBegin
    {0x31200, 50},   // ProxyNodeOpResp
    {0x31300, 25},   // ProxyNodeEnd
    {0x31400, 26},   // ProxyNodeQry
    {0x31500, 48},   // ProxyNodeQryResp
    {0x31600, 38},   // RegisterCad
    {0x31700, 33},   // RegisterCadResp
    {0xC1, 25},      // AuthDef
    {0xC8, 44},      // AuthDefEnhanced
    {0x3, 8},        // AuthDel
    {0x4, 4},        // AuthQry
    {0xC2, 29},      // AuthQryResp
    {0xC7, 48},      // AuthQryRespEnhanced
    {0xB8, 48},      // ObjectDescQry
    {0xB9, 38},      // ObjectDescQryResp
    {0x1400, 90},    // ObjectSetQuery
    {0x1500, 79},    // ObjectSetContentsQuery
    {0xBA, 49},      // FSObjectSetQry
    {0x2F000, 38},   // ObjectSetforFSQuery
    {0x22200, 55},   // LoadToc
    {0x22300, 56},   // LoadTocResp
    {0x22400, 72},   // ImageObjRtrv
    {0x10000, 35},   // GetVolumeInfo
    {0x10001, 38},   // GetVolumeInfoResp
    {0x1100, 122},   // ObjectSetInsNorm
    {0x1000, 149},   // ObjectInsNorm
    {0x1200, 170},   // ObjectSetTOC
    {0x1300, 36},    // ObjectSetTOCIndex
    {0x1900, 77},    // ObjectSetMTOC
    {0x1A00, 36},    // ObjectSetMTOCIndex
    {0x20000, 48},   // QryAuthNodes
    {0x20100, 67},   // QryAuthNodesResp
    {0x20200, 50},   // QryRemoteFS
    {0x20300, 70},   // QryRemoteFSResp
    {0x20400, 57},   // RemoteOpInit
    {0x20500, 20},   // RemoteOpInitResp
    {0x20600, 50},   // RemoteOpEndDef
    {0x20700, 105},  // RemoteOpEndDefResp
    {0x20800, 50},   // RemoteOpProgress
    {0x20900, 42},   // RemoteOpProgressResp
    {0x20A00, 51},   // RemoteOpQry
    {0x20B00, 117},  // RemoteOpQryResp
    {0x20C00, 47},   // RemoteRefNDMPBck
    {0x20D00, 58},   // RemoteRefNDMPRst
    {0x21000, 50},   // RemoteDataRef
    {0x21200, 50},   // RemoteOpCancel
    {0x10200, 16},   // DiRequestConnection
    {0x10A00, 16},   // DiPing
    {0x10B00, 16},   // DiBeginTxn
    {0x11B00, 16},   // DiDisconnect
    {0x10D00, 16},   // DiConfirm
    {0x10300, 22},   // DiRequestConnectionResp
    {0x10400, 31},   // DiIdentify
    {0x10500, 198},  // DiIdentifyResp
    {0x10600, 74},   // DiSignOn
    {0x10700, 32},   // DiSignOnResp
    {0x14000, 25},   // DiSignOnAuthEx
    {0x14100, 32},   // DiAuthResultEx
    {0x10C00, 27},   // DiEndTxn
    {0x12000, 18},   // DiResponse
    {0x10E00, 18},   // DiKillProcess
    {0x1B000, 67},   // IcInitApp
    {0x1B100, 36},   // IcInitAppResp
    {0x1B200, 31},   // IcTermApp
    {0x1B300, 30},   // IcTermAppResp
    {0x1B400, 36},   // IcQryApp
    {0x1B500, 59},   // IcQryAppResp
    {0x1B600, 66},   // IcQryRelvexResp
    {0x12500, 226},  // DiBackup
    {0x12600, 52},   // DiBackupResp
    {0x13A00, 516},  // DiStatsNew
    {0x11700, 16},   // DiBeginRestore
    {0x11800, 40},   // DiBeginRestoreResp
    {0x11900, 370},  // DiRestore
    {0x11A00, 63},   // DiRestoreResp
    {0x1B700, 81},   // IcQryCfg
    {0x1B800, 82},   // IcQryCfgFSResp
    {0x1B900, 56},   // IcQryCfgHWResp
    {0x11300, 113},  // DiBackQry
    {0x11400, 230},  // DiBackQryResp
    {0x1A400, 18},   // DiVSSQryComponents
    {0x1A500, 45},   // DiVSSQryComponentsResp
    {0x1A800, 30},   // DiVSSQryManagedCapacity
    {0x1A900, 28},   // DiVSSQryManagedCapacityResp
    {0x1BA00, 44},   // IcPerformAction
    {0x1BB00, 44},   // IcPerformActionResp
    {0x1BC00, 54},   // IcPerformActionRelvexResp
    {0x1BD00, 42},   // IcPerformActionLunResp
    {0x1BE00, 48},   // IcPerformActionInitSnapResp
    {0x1BF00, 48},   // IcPerformActionHwResp
    {0x1C000, 54},   // IcPerformActionVmResp
    {0x1DE10, 19},   // DiQueryVMInfo
    {0x1DE20, 150},  // DiQueryVMInfoResp
    {0x1DF10, 17},   // DiQueryVappInfo
    {0x1DF20, 20},   // DiQueryVappInfoResp
    {0x1DE70, 24},   // DiQueryVMInstantInfo
    {0x1DE80, 46},   // DiQueryVMInstantInfoResp
    {0x1DF30, 28},   // DiQueryFileLevelRestore
    {0x1DF40, 90},   // DiQueryFileLevelRestoreResp
    {0x1DF41, 38},   // DiQueryFLRMountPointResp
    {0x1DE30, 20},   // DiQueryGuestInfo
    {0x1DE40, 104},  // DiQueryGuestInfoResp
    {0x1C100, 72},   // IcVMFileLevelRestore
    {0x1C200, 100},  // IcVMFileLevelRestoreResp
    {0x1DF70, 52},   // DiFLRGetDirEntries
    {0x1DF80, 73},   // DiFLRGetDirEntriesResp
    {0x1DF90, 47},   // DiFLRRestoreFile
    {0x1DFA0, 28},   // DiFLRRestoreFileResp
};
// clang-format on

template <class Verb>
struct Check {
    static constexpr auto known = std::ranges::find(sizes, Verb::code, &Size::code);
    static_assert(known != std::end(sizes), "a new verb needs a row here");
    static_assert(known->fixedPart == Verb::fixedPart,
                  "earlier releases find no names in this verb any more");
    static constexpr bool holds = true;
};

template <class... Verbs>
constexpr bool allHold(VerbList<Verbs...>) {
    return (Check<Verbs>::holds && ...) && sizeof...(Verbs) == std::size(sizes);
}
static_assert(allHold(verb::All()), "a verb that earlier releases send is gone");

}  // namespace
}  // namespace zar
