/*
 * Loads the system's optional DLLs and checks that they export what the engine needs. A constant
 * table gives, for each SystemLibrary value, the file, the systems to look for it on and the
 * required functions; load() works through one row and keeps the handle, find() looks functions up
 * in what was loaded, and the destructor lets the handles go. Missing libraries and functions are
 * traced and returned as codes, so the caller decides whether they matter. DynaLoadLibrary and
 * DynaLoadFunction work apart from the table and leave the handle to their caller.
 */
#include "system/machine/system_libraries.h"

#include <span>
#include <string>

#include "base/os_version.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "system/codes.h"

namespace zar {
namespace {

// Turns the workstation test round into a plain function, since the table holds function pointers.
bool isServer(const OsVersion& version) {
    return !psIsWorkstationOS(version);
}

// clang-format off
constexpr const char* removableStorageFunctions[] = {
    "OpenNtmsSessionA", "CloseNtmsSession", "ExportNtmsDatabase", "ImportNtmsDatabase"};
// GetProcAddress compares names exactly, so case and the A or W at the end must match the export.
// A name that some supported system lacks makes load() answer functionMissing there, even if
// nothing calls that function.
constexpr const char* directoryBackupFunctions[] = {
    "DsBackupPrepareW", "DsBackupGetDatabaseNamesW", "DsBackupOpenFileW", "DsBackupRead", "DsBackupClose",
    "DsBackupGetBackupLogsW", "DsBackupTruncateLogs", "DsBackupEnd", "DsBackupFree", "DsRestorePrepareW",
    "DsRestoreGetDatabaseLocationsW", "DsRestoreRegisterW", "DsRestoreRegisterComplete", "DsRestoreEnd",
    "DsSetCurrentBackupLogW", "DsIsNTDSOnlineW", "DsSetAuthIdentityW"};
constexpr const char* clusterVolumeFunctions[] = {
    "ClusterIsPathOnSharedVolume", "ClusterGetVolumePathName", "ClusterGetVolumeNameForVolumeMountPoint",
    "ClusterPrepareSharedVolumeForBackup", "ClusterClearBackupStateForSharedVolume"};
constexpr const char* comCatalogueFunctions[] = {"RegDBBackup", "RegDBRestore"};
// Grouped by the DLL that exports them and not by subject, which is why a DsRole function stands
// among the share and DFS calls.
constexpr const char* networkFunctions[] = {
    "NetDfsGetInfo", "NetDfsAdd", "NetDfsAddStdRoot", "NetDfsAddFtRoot", "NetDfsEnum", "NetShareGetInfo",
    "NetDfsRemove", "NetShareEnum", "NetUseEnum", "DsRoleGetPrimaryDomainInformation"};
constexpr const char* securityFunctions[] = {"BuildExplicitAccessWithNameW", "SetNamedSecurityInfoW"};
constexpr const char* fileReplicationFunctions[] = {
    "NtFrsApiInitializeBackupRestore", "NtFrsApiDestroyBackupRestore", "NtFrsApiGetBackupRestoreSets",
    "NtFrsApiEnumBackupRestoreSets", "NtFrsApiIsBackupRestoreSetASysvol", "NtFrsApiGetBackupRestoreSetDirectory",
    "NtFrsApiRestoringDirectory", "NtFrsApiFinishedRestoringDirectory"};
constexpr const char* fileProtectionFunctions[] = {"SfcGetNextProtectedFile", "SfcIsFileProtected"};
constexpr const char* certificateFunctions[] = {
    "CertSrvIsServerOnlineW", "CertSrvBackupPrepareW", "CertSrvRestoreGetDatabaseLocationsW",
    "CertSrvBackupGetDatabaseNamesW", "CertSrvBackupOpenFileW", "CertSrvBackupRead", "CertSrvBackupClose",
    "CertSrvBackupGetBackupLogsW", "CertSrvBackupTruncateLogs", "CertSrvBackupGetDynamicFileListW",
    "CertSrvBackupEnd", "CertSrvBackupFree", "CertSrvRestorePrepareW", "CertSrvRestoreRegisterW",
    "CertSrvRestoreRegisterComplete", "CertSrvRestoreEnd", "CertSrvServerControlW"};
constexpr const char* directoryServiceFunctions[] = {
    "krvAdSessionStart", "krvAdSessionEnd", "krvAdGetKRVServerlistA", "krvAdGetKRVNodeInfolistA",
    "krvAdgetServerAddInfoAEx", "krvAdgetTcpInfoA", "krvAdgetNamedPipeInfoA", "krvAdgetIpxspxInfoA",
    "krvAdgetNetbiosInfoA"};
constexpr const char* comFunctions[] = {
    "CoInitialize", "CoCreateInstance", "CoUninitialize", "CoInitializeEx", "CoInitializeSecurity",
    "CoSetProxyBlanket"};
constexpr const char* shadowCopyFunctions[] = {
    "CreateVssBackupComponents", "CreateVssExamineWriterMetadata", "VssFreeSnapshotProperties"};
constexpr const char* recoveryFunctions[] = {
    "AsrRestorePlugPlayRegistryData", "AsrCreateStateFileW", "AsrAddSifEntryW", "AsrFreeContext"};
constexpr const char* virtualDiskFunctions[] = {
    "AddVirtualDiskParent", "AttachVirtualDisk", "BreakMirrorVirtualDisk", "CompactVirtualDisk",
    "CreateVirtualDisk", "DeleteVirtualDiskMetadata", "DetachVirtualDisk", "EnumerateVirtualDiskMetadata",
    "ExpandVirtualDisk", "GetStorageDependencyInformation", "GetVirtualDiskInformation",
    "GetVirtualDiskMetadata", "GetVirtualDiskOperationProgress", "GetVirtualDiskPhysicalPath",
    "MergeVirtualDisk", "MirrorVirtualDisk", "OpenVirtualDisk", "ResizeVirtualDisk",
    "SetVirtualDiskInformation", "SetVirtualDiskMetadata"};
constexpr const char* versionFunctions[] = {
    "GetFileVersionInfoW", "GetFileVersionInfoExW", "GetFileVersionInfoSizeW", "GetFileVersionInfoSizeExW",
    "VerFindFileW", "VerInstallFileW", "VerLanguageNameW", "VerQueryValueW"};

// Owns nothing: file and functions refer to literals and to the constant arrays above, which live
// as long as the program.
struct Row {
    const char16_t* file;
    bool (*exists)(const OsVersion&);  // on which systems to look for it
    std::span<const char* const> functions;
};
// The enum value is the index, so a new library needs its row at the same position as in the enum.
// A swapped row compiles and loads the wrong DLL; a row too few also compiles and leaves a null
// exists pointer, which load() would call.
constexpr Row rows[systemLibraries] = {  // by SystemLibrary
    {u"ntmsapi.dll",   psIsWin2000OrLater,    removableStorageFunctions},
    {u"ntdsbcli.dll",  psIsWin2000OrLater,    directoryBackupFunctions},
    {u"resutils.dll",  psIsWin2000OrLater,    clusterVolumeFunctions},
    {u"catsrvut.dll",  psIsWin2000OrLater,    comCatalogueFunctions},
    {u"netapi32.dll",  psIsWinNT,             networkFunctions},
    {u"advapi32.dll",  psIsWinNT,             securityFunctions},
    {u"ntfrsapi.dll",  isServer,              fileReplicationFunctions},
    {u"sfc.dll",       psIsWin2000OrLater,    fileProtectionFunctions},
    {u"certadm.dll",   isServer,              certificateFunctions},
    {u"ad_dll.dll",    psIsWin2000OrLater,    directoryServiceFunctions},
    {u"ole32.dll",     psIsWinNT,             comFunctions},
    {u"vssapi.dll",    psIsWin2003OrLater,    shadowCopyFunctions},
    {u"syssetup.dll",  psIsWinXPOrLater,      recoveryFunctions},
    {u"VirtDisk.dll",  psIsServer2012OrLater, virtualDiskFunctions},
    {u"Version.dll",   psIsWin6OrLater,       versionFunctions},
};
// clang-format on

const Row& rowOf(SystemLibrary library) {
    // There is no range check: library must be a real member of the enum, not its count.
    return rows[static_cast<std::size_t>(library)];
}

}  // namespace

// Slots that were never filled are null and are skipped. Function pointers got from find() must
// not be called after this, as their DLL may be gone.
SystemLibraries::~SystemLibraries() {
    for (const HMODULE module : modules_)
        if (module) FreeLibrary(module);
}

// Answers success, libraryMissing or functionMissing. With functionMissing the library stays
// loaded, so find() still delivers the functions that it does have.
Rc SystemLibraries::load(SystemLibrary library) {
    const Row& row = rowOf(library);
    // A library that isn't expected on this version of Windows counts as success, though nothing
    // is loaded. Success therefore doesn't mean that find() will return a function.
    if (!row.exists(getWinVersion())) return {};
    HMODULE& module = modules_[static_cast<std::size_t>(library)];
    // A repeated call keeps the first handle, so the one FreeLibrary in the destructor balances
    // the one load. The functions are checked again each time.
    if (!module) module = LoadLibraryW(row.file);
    if (!module) {
        ZAR_TRACE(TR_GENERAL, "%s is not present, error %u\n", row.file, GetLastError());
        return rc::libraryMissing;
    }
    Rc result;
    // Goes on after the first gap so that the trace names every missing function. A Version.dll
    // with nothing but VerQueryValueW leaves seven lines there and one functionMissing.
    for (const char* name : row.functions) {
        if (GetProcAddress(module, name)) continue;
        ZAR_TRACE(TR_GENERAL, "%s lacks %s\n", row.file, name);
        result = rc::functionMissing;
    }
    return result;
}

// Null means either that the library isn't loaded or that it lacks the function; callers test the
// pointer before the call.
FARPROC SystemLibraries::find(SystemLibrary library, const char* name) const {
    const HMODULE module = at(library);
    return module ? GetProcAddress(module, name) : nullptr;
}

// The view refers to a literal in the table and stays valid after the SystemLibraries object is
// gone.
std::u16string_view SystemLibraries::fileName(SystemLibrary library) {
    return rowOf(library).file;
}

Rc DynaLoadLibrary(std::u16string_view name, HMODULE& module) {
    // A view needn't end in a null, which LoadLibraryW requires, hence the copy. On failure module
    // is null; on success the caller has to free it.
    module = LoadLibraryW(std::u16string(name).c_str());
    return module ? Rc() : TransWin32RC(GetLastError(), u"DynaLoadLibrary() LoadLibrary");
}

// On failure function is null and the Windows error comes back translated. The pointer is good for
// as long as the caller keeps module loaded.
Rc DynaLoadFunction(HMODULE module, const char* name, FARPROC& function) {
    function = GetProcAddress(module, name);
    return function ? Rc() : TransWin32RC(GetLastError(), u"DynaLoadFunction() GetProcAddress");
}

}  // namespace zar
