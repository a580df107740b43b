// Services and the event log. No Windows service exists here, and absence is a normal
// answer; what the engine reports as events goes to "events.log" in the machine
// directory.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

using SC_HANDLE = HANDLE;

inline constexpr DWORD SERVICE_STOPPED = 1;
inline constexpr DWORD SERVICE_START_PENDING = 2;
inline constexpr DWORD SERVICE_STOP_PENDING = 3;
inline constexpr DWORD SERVICE_RUNNING = 4;
inline constexpr DWORD SERVICE_CONTINUE_PENDING = 5;
inline constexpr DWORD SERVICE_PAUSE_PENDING = 6;
inline constexpr DWORD SERVICE_PAUSED = 7;

struct SERVICE_STATUS {
    DWORD dwServiceType;
    DWORD dwCurrentState;
    DWORD dwControlsAccepted;
    DWORD dwWin32ExitCode;
    DWORD dwServiceSpecificExitCode;
    DWORD dwCheckPoint;
    DWORD dwWaitHint;
};

SC_HANDLE OpenSCManagerW(const WCHAR* machine, const WCHAR* database, DWORD access);
SC_HANDLE OpenServiceW(SC_HANDLE manager, const WCHAR* name, DWORD access);  // null when there is none
BOOL QueryServiceStatus(SC_HANDLE service, SERVICE_STATUS* status);
BOOL CloseServiceHandle(SC_HANDLE handle);

// The utility library's.
BOOL IsServiceStarted(const WCHAR* computer, const WCHAR* service);
// Succeeds with `installed` set; false with last error set when it cannot be told.
BOOL IsServiceInstalled(const WCHAR* computer, const WCHAR* service, BOOL& installed);

// Nothing is done to a service that is not there: ERROR_SERVICE_DOES_NOT_EXIST in `error`.
BOOL StartSvc(const WCHAR* computer, const WCHAR* service, DWORD& error);
BOOL StopSvc(const WCHAR* computer, const WCHAR* service, DWORD& error);
// Those that run and need the service, to be stopped before it.
struct DependentService {
    std::u16string name, displayName;
};
BOOL krvEnumDependentServices(const WCHAR* computer, const WCHAR* service,
                              std::vector<DependentService>& found, DWORD& error);

inline constexpr WORD EVENTLOG_ERROR_TYPE = 1;
inline constexpr WORD EVENTLOG_WARNING_TYPE = 2;
inline constexpr WORD EVENTLOG_INFORMATION_TYPE = 4;

HANDLE RegisterEventSourceW(const WCHAR* machine, const WCHAR* source);
BOOL DeregisterEventSource(HANDLE log);

// Adds one record: time, source, type, identifier, user and the texts, which keep to
// one line. `user` is a binary SID or null.
BOOL ReportEventW(HANDLE log, WORD type, WORD category, DWORD identifier, const BYTE* user, WORD textCount,
                  DWORD dataSize, const WCHAR* const* texts, const void* data);
