/*
 * Gives the engine's look-ups by library name a table of functions that stand in for a Windows
 * DLL. The directory and version functions are defined here and answer that there is nothing to
 * find; the other tables list functions declared in the included headers. Each table pairs a
 * function's name with its address, and builtInLibrary chooses the table, or asks the database,
 * replica or cluster code for theirs.
 */
#include "platform/processes/built_in_libraries.h"

#include "platform/cluster/described_cluster.h"
#include "platform/databases/database_services.h"
#include "platform/databases/replica_sets.h"
#include "platform/errors.h"
#include "platform/network/directory_service.h"
#include "platform/network/network.h"
#include "platform/registry/hives/offline_registry.h"
#include "platform/security/security.h"
#include "platform/snapshots/shadow_copies.h"
#include "platform/text/buffers.h"

namespace {

constexpr int noDirectory = -1;  // no domain to ask

constexpr DWORD cannotInstall = 0x200;  // the installed file can't be written

BOOL noVersion() {
    return zar::failWith(ERROR_RESOURCE_TYPE_NOT_FOUND);
}

}  // namespace

// Clears the session before failing, so that the caller is not left with an uninitialised handle.
// The calls below ignore the session they get and leave their output strings and lists untouched,
// so only the returned number counts.
int krvAdSessionStart(int, int, AdSession* session, int) {
    *session = nullptr;
    return noDirectory;
}
int krvAdSessionEnd(AdSession) {
    return noDirectory;
}
int krvAdGetKRVServerlistA(AdSession, std::vector<std::string>&) {
    return noDirectory;
}
int krvAdGetKRVNodeInfolistA(AdSession, const std::string&, std::vector<std::string>&) {
    return noDirectory;
}
int krvAdgetServerAddInfoAEx(AdSession, const std::string&, std::string&) {
    return noDirectory;
}
int krvAdgetTcpInfoA(AdSession, const std::string&, std::string&, std::string&) {
    return noDirectory;
}
int krvAdgetNamedPipeInfoA(AdSession, const std::string&, std::string&) {
    return noDirectory;
}
int krvAdgetIpxspxInfoA(AdSession, const std::string&, std::string&) {
    return noDirectory;
}
int krvAdgetNetbiosInfoA(AdSession, const std::string&, std::string&) {
    return noDirectory;
}

// "Version.dll". Linux files carry no version records, so each look-up answers that there is none; and
// nothing is installed this way here.
DWORD GetFileVersionInfoSizeW(const WCHAR*, DWORD*) {
    // The BOOL is dropped because this function answers a size, and 0 is how it reports failure;
    // the call is made for the error number.
    noVersion();
    return 0;
}
DWORD GetFileVersionInfoSizeExW(DWORD, const WCHAR* file, DWORD* handle) {
    return GetFileVersionInfoSizeW(file, handle);
}
BOOL GetFileVersionInfoW(const WCHAR*, DWORD, DWORD, void*) {
    return noVersion();
}
BOOL GetFileVersionInfoExW(DWORD, const WCHAR*, DWORD, DWORD, void*) {
    return noVersion();
}
// Only the size is written, and it must not be null; the caller's value pointer keeps what it
// held, so it means nothing after this failure.
BOOL VerQueryValueW(const void*, const WCHAR*, void**, UINT* size) {
    *size = 0;
    return noVersion();
}
// The language number is ignored: every language gets the same text.
DWORD VerLanguageNameW(DWORD, WCHAR* buffer, DWORD size) {
    return zar::giveText(std::u16string_view(u"Language Neutral"), buffer, size);
}
// No flag is set in the answer, and both lengths become 0 because neither directory buffer is
// filled. The two length pointers must be valid.
DWORD VerFindFileW(DWORD, const WCHAR*, const WCHAR*, const WCHAR*, WCHAR*, UINT* currentSize, WCHAR*,
                   UINT* destinationSize) {
    *currentSize = *destinationSize = 0;
    return 0;
}
DWORD VerInstallFileW(DWORD, const WCHAR*, const WCHAR*, const WCHAR*, const WCHAR*, const WCHAR*, WCHAR*,
                      UINT* temporarySize) {
    *temporarySize = 0;
    return cannotInstall;
}

namespace zar {
namespace {

// Takes the name and the address from one word, so that they cannot differ: FUNCTION(ORGetValue)
// becomes exported("ORGetValue", &ORGetValue). A function missing from its table is not found by
// name, even if it is defined.
#define FUNCTION(name) exported(#name, &name)

const LibraryFunction directoryService[] = {
    FUNCTION(krvAdSessionStart),        FUNCTION(krvAdSessionEnd),          FUNCTION(krvAdGetKRVServerlistA),
    FUNCTION(krvAdGetKRVNodeInfolistA), FUNCTION(krvAdgetServerAddInfoAEx), FUNCTION(krvAdgetTcpInfoA),
    FUNCTION(krvAdgetNamedPipeInfoA),   FUNCTION(krvAdgetIpxspxInfoA),      FUNCTION(krvAdgetNetbiosInfoA),
};

const LibraryFunction fileVersions[] = {
    FUNCTION(GetFileVersionInfoW),       FUNCTION(GetFileVersionInfoExW), FUNCTION(GetFileVersionInfoSizeW),
    FUNCTION(GetFileVersionInfoSizeExW), FUNCTION(VerFindFileW),          FUNCTION(VerInstallFileW),
    FUNCTION(VerLanguageNameW),          FUNCTION(VerQueryValueW),
};

const LibraryFunction network[] = {
    FUNCTION(NetDfsGetInfo),   FUNCTION(NetDfsAdd),    FUNCTION(NetDfsAddStdRoot),
    FUNCTION(NetDfsAddFtRoot), FUNCTION(NetDfsEnum),   FUNCTION(NetShareGetInfo),
    FUNCTION(NetDfsRemove),    FUNCTION(NetShareEnum), FUNCTION(NetUseEnum),
    FUNCTION(NetShareAdd),     FUNCTION(NetShareDel),  FUNCTION(DsRoleGetPrimaryDomainInformation),
};

const LibraryFunction offlineRegistry[] = {
    FUNCTION(ORGetVersion),     FUNCTION(OROpenHive),        FUNCTION(ORCreateHive),
    FUNCTION(ORCloseHive),      FUNCTION(ORSaveHive),        FUNCTION(OROpenKey),
    FUNCTION(ORCloseKey),       FUNCTION(ORCreateKey),       FUNCTION(ORDeleteKey),
    FUNCTION(ORQueryInfoKey),   FUNCTION(OREnumKey),         FUNCTION(ORGetKeySecurity),
    FUNCTION(ORSetKeySecurity), FUNCTION(ORGetVirtualFlags), FUNCTION(ORSetVirtualFlags),
    FUNCTION(ORDeleteValue),    FUNCTION(ORGetValue),        FUNCTION(ORSetValue),
    FUNCTION(OREnumValue),
};

const LibraryFunction security[] = {
    FUNCTION(BuildExplicitAccessWithNameW),
    FUNCTION(SetNamedSecurityInfoW),
};

const LibraryFunction shadowCopies[] = {
    FUNCTION(CreateVssBackupComponents),
    FUNCTION(CreateVssExamineWriterMetadata),
};

#undef FUNCTION

}  // namespace

// Names are compared exactly, so they must come in lower case and with the extension:
// u"version.dll" finds its table, u"VERSION.DLL" gets the empty span of an unknown library. The
// tables in this file live as long as the program, so spans over them stay valid.
std::span<const LibraryFunction> builtInLibrary(std::u16string_view name) {
    if (name == u"ad_dll.dll") return directoryService;
    if (name == u"version.dll") return fileVersions;
    if (name == u"netapi32.dll") return network;
    if (name == u"advapi32.dll") return security;
    if (name == u"offreg.dll") return offlineRegistry;
    // One function serves both libraries and is given the name to tell them apart.
    if (name == u"ntdsbcli.dll" || name == u"certadm.dll") return databaseLibrary(name);
    if (name == u"ntfrsapi.dll") return replicaLibrary();
    if (name == u"vssapi.dll") return shadowCopies;
    // Without a described cluster, both cluster libraries fall through to the empty span, just
    // like unknown names. This is asked anew at each call.
    if (name == u"clusapi.dll" && describedCluster()) return clusterLibrary();
    if (name == u"resutils.dll" && describedCluster()) return resourceUtilityLibrary();
    return {};
}

}  // namespace zar
