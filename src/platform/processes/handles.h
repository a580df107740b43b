// What a HANDLE stands for. Files, events, mutexes, processes, pipes and tokens
// are kernel objects; one table knows the open handles of them all, so that
// CloseHandle and the waits take any of them.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>

#include "platform/types.h"

inline constexpr DWORD INFINITE = 0xFFFFFFFF;
inline constexpr DWORD WAIT_OBJECT_0 = 0;
inline constexpr DWORD WAIT_ABANDONED = 0x80;
inline constexpr DWORD WAIT_TIMEOUT = 258;
inline constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;

namespace zar {

// When a wait gives up; nothing means never.
using Deadline = std::optional<std::chrono::steady_clock::time_point>;

// The object lives as long as a handle, or somebody's shared_ptr, refers to it;
// its destructor gives back what it holds.
class KernelObject : NoCopy {
public:
    virtual ~KernelObject();

    // Waits until the object is signalled, and takes the signal where it is for one
    // waiter only. Answers a WAIT_ value; WAIT_FAILED with last error ERROR_OPERATION_ABORTED when the
    // thread is asked to stop. Files and the like are always signalled.
    virtual DWORD wait(Deadline until, const std::stop_token& stop);

    // The last handle closes. Answers 0, or the code that CloseHandle fails with: a
    // file server may refuse earlier writes only now.
    virtual DWORD lastClose();
};

// What ReadFile and WriteFile take: files, pipes.
class StreamObject : public KernelObject {
public:
    // False with the last error set. A read of 0 bytes that succeeds is the end.
    virtual bool read(std::span<BYTE> room, DWORD& count) = 0;
    virtual bool write(std::span<const BYTE> bytes, DWORD& count) = 0;
};

// A new handle: small, never null nor INVALID_HANDLE_VALUE. Null with last error ERROR_TOO_MANY_OPEN_FILES
// when the process has a million of them open.
HANDLE openHandle(std::shared_ptr<KernelObject> object);

// The object of an open handle; null with last error ERROR_INVALID_HANDLE when the handle is closed or
// never was one. Costs no lock. Good while nobody closes the handle.
KernelObject* objectOf(HANDLE handle);
std::shared_ptr<KernelObject> shareObject(HANDLE handle);

// The same, and null with last error ERROR_INVALID_HANDLE when the object is of another kind.
template <class Kind>
Kind* objectOf(HANDLE handle);

// Waits as WaitForSingleObject does, and ends when the caller is asked to stop.
DWORD waitFor(HANDLE handle, DWORD milliseconds, const std::stop_token& stop);

void refuseHandle();  // sets last error ERROR_INVALID_HANDLE

template <class Kind>
Kind* objectOf(HANDLE handle) {
    KernelObject* object = objectOf(handle);
    if (!object) return nullptr;
    auto* wanted = dynamic_cast<Kind*>(object);
    if (!wanted) refuseHandle();
    return wanted;
}

}  // namespace zar

// False with last error ERROR_INVALID_HANDLE for a handle that is not open, a second close included. A
// file that could not be stored whole tells it here; the handle is closed all the same.
BOOL CloseHandle(HANDLE handle);

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds);
