// Pipes. Both ends are handles that ReadFile and WriteFile take, and that can be waited
// for until there is something to read. Reading fails with ERROR_BROKEN_PIPE after the other end closed
// and all was read; writing then fails with ERROR_PIPE_NOT_CONNECTED. Named pipes are "\\.\pipe\name", seen
// by all processes of one machine directory; both ends read and write.
#pragma once

#include <stop_token>
#include <string_view>

#include "platform/types.h"

BOOL CreatePipe(HANDLE* reading, HANDLE* writing, const void* security, DWORD size);

inline constexpr DWORD NMPWAIT_WAIT_FOREVER = 0xFFFFFFFF;

// The inbound end: waits for one client after another. At most `instances` of one name
// at a time, ERROR_PIPE_BUSY beyond them. Only the user of the process and administrators can
// connect. INVALID_HANDLE_VALUE on failure.
HANDLE CreateNamedPipeW(const WCHAR* name, DWORD openMode, DWORD pipeMode, DWORD instances, DWORD outSize,
                        DWORD inSize, DWORD defaultTimeout, const void* security);

// Waits for a client. False with ERROR_PIPE_CONNECTED when one is connected already, with ERROR_NO_DATA when
// one came and went again: then the next call waits for another. ERROR_OPERATION_ABORTED when asked to stop,
// ERROR_SEM_TIMEOUT when the time is over.
BOOL ConnectNamedPipe(HANDLE pipe, const std::stop_token& stop = {},
                      DWORD milliseconds = NMPWAIT_WAIT_FOREVER);
BOOL DisconnectNamedPipe(HANDLE pipe);

// Waits until the inbound end is free for a client: ERROR_FILE_NOT_FOUND when nobody made the pipe,
// ERROR_SEM_TIMEOUT when the time is over.
BOOL WaitNamedPipeW(const WCHAR* name, DWORD milliseconds);

// Copies what can be read without taking it, and tells how much there is. False with ERROR_BROKEN_PIPE
// when the other end is gone and nothing is left.
BOOL PeekNamedPipe(HANDLE pipe, void* buffer, DWORD size, DWORD* read, DWORD* available, DWORD* left);

namespace zar {

// True for "\\.\pipe\..." and "\\host\pipe\..." of this computer.
bool isPipeName(std::u16string_view name);

// What CreateFileW does for such a name: the client's end. INVALID_HANDLE_VALUE with ERROR_FILE_NOT_FOUND
// when there is no such pipe, ERROR_PIPE_BUSY when its ends are all taken.
HANDLE openPipe(std::u16string_view name);

// Writing fails when the other end takes nothing for so long; without this it waits.
void limitPipeWrites(HANDLE pipe, DWORD milliseconds);

// Takes away what killed processes of this user have left.
void removeLeftPipes();

// Whether an administrator or the user of this process has the other end of a named pipe.
bool isPipePartnerTrusted(HANDLE pipe);

}  // namespace zar
