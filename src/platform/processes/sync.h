// Mutexes, events and memory that processes share by name. Every process of one
// machine directory sees the same objects; they vanish with their last user, and
// what a killed process leaves behind counts as vanished. Waits go through
// WaitForSingleObject or zar::waitFor and measure time with the steady clock.
//
// Threads of one process need none of this: std::mutex and its kin cost less.
#pragma once

#include "platform/processes/handles.h"
#include "platform/types.h"

// Names are told apart by exact spelling. Those that begin with "Global\" are known to all processes of
// this user in one network, whatever their machine directories: in another one a port is another server's.
// With a name that exists already the handle is good and the last error is ERROR_ALREADY_EXISTS; with a new
// one it is 0. A name that another kind of object has fails with 6. The security attributes have no effect:
// objects belong to the owner of the machine directory.

// A mutex may be taken again by the thread that holds it and is free after as many
// releases. When its holder ended without a release, the next wait answers
// WAIT_ABANDONED and has the mutex.
HANDLE CreateMutexW(const void* security, BOOL initialOwner, const WCHAR* name);
HANDLE OpenMutexW(DWORD access, BOOL inherit, const WCHAR* name);  // null with ERROR_FILE_NOT_FOUND
BOOL ReleaseMutex(HANDLE mutex);  // ERROR_NOT_OWNER when the caller does not hold it

// An automatic event wakes one waiter and is unset again; set while nobody waits it
// stays set for the next wait. A manual one wakes all until it is reset.
HANDLE CreateEventW(const void* security, BOOL manualReset, BOOL initialState, const WCHAR* name);
HANDLE OpenEventW(DWORD access, BOOL inherit, const WCHAR* name);
BOOL SetEvent(HANDLE event);
BOOL ResetEvent(HANDLE event);

namespace zar {

// Memory behind a name, zeroed when it is new. An existing one that is smaller is
// refused with 5. CreateFileMappingW without a file is this.
HANDLE createSection(const WCHAR* name, std::size_t size);
HANDLE openSection(const WCHAR* name);          // null with ERROR_FILE_NOT_FOUND when there is none
std::span<BYTE> sectionMemory(HANDLE section);  // good while the handle is open

// Who has the object open keeps it; nobody else finds it any more, and nothing is left of it when all
// of them are killed.
void forgetName(HANDLE object);

// Removes what processes of this user have left under names when they were killed: it lies in memory for those
// that begin with "Global\", and in the machine's directory for others.
void removeLeftNames();

}  // namespace zar
