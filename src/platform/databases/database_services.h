// Databases that only their service can read and take back. A domain's directory is reached by
// "ntdsbcli.dll", the certificates of an authority by "certadm.dll": its functions begin with "CertSrv" in
// place of "Ds" and are the same, but for those that stand here. Both are there when a text in `outside`
// describes such a service:
//
//     database   directory              or certificates
//     running    test -e /run/ntds      tells whether it does
//     readonly   yes                    a directory that takes no changes here
//     file       /srv/ntds/ntds.dit
//     log        /srv/ntds/edb00017.log
//     dynamic    /srv/certs/list        of certificates only: any program can read it
//     truncate   rm /srv/ntds/*.log     the logs are saved
//     register   echo "$DATABASE $LOGS $LOW $HIGH" >/srv/ntds/restored
//
// All functions answer a Win32 error. A list holds names, each with a terminator and, but for dynamic files,
// a letter for its kind in front; an empty one ends it. `DsBackupFree` takes whatever they have allocated.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/processes/libraries.h"
#include "platform/types.h"

namespace databaseFile {
inline constexpr WCHAR database = u'D', log = u'!', patch = u'%';
inline constexpr WCHAR logDirectory = 0x82, checkpointDirectory = 0x83;  // in the places for a restore
}  // namespace databaseFile

struct DatabaseMap {
    const WCHAR* database = nullptr;
    const WCHAR* newDatabase = nullptr;
};

DWORD DsIsNTDSOnlineW(const WCHAR* server, BOOL* online);
DWORD CertSrvIsServerOnlineW(const WCHAR* server, BOOL* online);

// A restore shows the token of its backup.
DWORD DsBackupPrepareW(const WCHAR* server, DWORD flags, DWORD type, BYTE** token, DWORD* tokenSize,
                       HANDLE* context);
DWORD CertSrvBackupPrepareW(const WCHAR* server, DWORD flags, DWORD type, HANDLE* context);
DWORD DsBackupGetDatabaseNamesW(HANDLE context, WCHAR** names, DWORD* size);
DWORD DsBackupGetBackupLogsW(HANDLE context, WCHAR** names, DWORD* size);
DWORD CertSrvBackupGetDynamicFileListW(HANDLE context, WCHAR** names, DWORD* size);
DWORD DsBackupOpenFileW(HANDLE context, const WCHAR* name, DWORD readSize, std::uint64_t* size);
DWORD DsBackupRead(HANDLE context, void* buffer, DWORD size, DWORD* read);
DWORD DsBackupClose(HANDLE context);
DWORD DsBackupTruncateLogs(HANDLE context);
DWORD DsBackupEnd(HANDLE context);
void DsBackupFree(void* allocated);

DWORD DsRestorePrepareW(const WCHAR* server, DWORD flags, const BYTE* token, DWORD tokenSize,
                        HANDLE* context);
DWORD CertSrvRestorePrepareW(const WCHAR* server, DWORD flags, HANDLE* context);
DWORD DsRestoreGetDatabaseLocationsW(HANDLE context, WCHAR** places, DWORD* size);
DWORD DsRestoreRegisterW(HANDLE context, const WCHAR* checkpoints, const WCHAR* logs, const DatabaseMap* map,
                         DWORD maps, const WCHAR* backupLogs, DWORD lowestLog, DWORD highestLog);
DWORD DsRestoreRegisterComplete(HANDLE context, DWORD state);
DWORD DsRestoreEnd(HANDLE context);

DWORD DsSetCurrentBackupLogW(const WCHAR* server, DWORD log);
DWORD DsSetAuthIdentityW(const WCHAR* user, const WCHAR* domain, const WCHAR* password);
DWORD CertSrvServerControlW(const WCHAR* server, DWORD code);

namespace zar {

// Empty without a text.
std::span<const LibraryFunction> databaseLibrary(std::u16string_view name);
// 1 the directory runs, 8 it is read-only.
DWORD describedDirectoryFlags();

}  // namespace zar
