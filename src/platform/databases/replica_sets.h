// Folders that a service keeps alike on several machines, by the functions of "ntfrsapi.dll". Texts in
// `outside` describe them:
//
//     replicas   policies
//     folder     /srv/sysvol
//     sysvol     yes                     the one with a domain's policies
//     back       touch /srv/restored     after it came back; HOW is "primary", or "from others"
//
// All answer a Win32 error: ERROR_FILE_NOT_FOUND without the service, ERROR_NO_MORE_ITEMS after the last set.
#pragma once

#include <span>

#include "platform/processes/libraries.h"
#include "platform/types.h"

namespace replicaFlags {
inline constexpr DWORD backup = 0x120, primaryRestore = 0xCC, restoreFromOthers = 0xCA;
inline constexpr DWORD startService = 512;  // at the end
}  // namespace replicaFlags

DWORD NtFrsApiInitializeBackupRestore(DWORD (*tell)(const WCHAR*), DWORD flags, HANDLE* context);
DWORD NtFrsApiDestroyBackupRestore(HANDLE* context, DWORD flags, void*, void*, void*);
DWORD NtFrsApiGetBackupRestoreSets(HANDLE context);
DWORD NtFrsApiEnumBackupRestoreSets(HANDLE context, DWORD index, HANDLE* set);
DWORD NtFrsApiIsBackupRestoreSetASysvol(HANDLE context, HANDLE set, BOOL* isSysvol);
// `size` is in bytes.
DWORD NtFrsApiGetBackupRestoreSetDirectory(HANDLE context, HANDLE set, DWORD* size, WCHAR* directory);
DWORD NtFrsApiRestoringDirectory(HANDLE context, HANDLE set, const WCHAR* directory);
DWORD NtFrsApiFinishedRestoringDirectory(HANDLE context, HANDLE set, const WCHAR* directory, DWORD flags);

namespace zar {

std::span<const LibraryFunction> replicaLibrary();  // empty without a text

}  // namespace zar
