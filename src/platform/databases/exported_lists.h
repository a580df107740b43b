// Two services that write what they know into a file, and read it again. Their libraries, "ntmsapi.dll" and
// "catsrvut.dll", exist nowhere here; whoever brings one gives it these functions.
#pragma once

#include "platform/types.h"

// Removable media: "OpenNtmsSessionA"; "ExportNtmsDatabase", "ImportNtmsDatabase" and "CloseNtmsSession".
using OpenNtmsSession = HANDLE(const WCHAR* server, const char* application, DWORD options);
using UseNtmsSession = DWORD(HANDLE session);

// Registered programs: "RegDBBackup" and "RegDBRestore".
using UseRegisteredPrograms = DWORD(const WCHAR* file);
