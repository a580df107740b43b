/*
 * Provides named mutexes, events and memory sections that several processes share through files. A
 * name becomes a path, and NamesInUse makes sure that all handles of this process on it lead to
 * one object, which works on the state in the shared file. Waiting follows one pattern: try, check
 * for stop and deadline, then sleep until the file's word changes. A mutex has two steps, first a
 * turn among the threads of this process and then the file's lock among processes; it is given
 * back in the opposite order.
 */
#include "platform/processes/sync.h"

#include <algorithm>
#include <climits>
#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "platform/files/shared_file.h"
#include "platform/machine.h"
#include "platform/processes/service_folder.h"
#include "platform/processes/threads.h"
#include "platform/text/letters.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

using Kind = SharedFile::Kind;
using std::chrono::steady_clock;

// No deadline means waiting without end.
bool over(const Deadline& until) {
    return until && steady_clock::now() >= *until;
}

DWORD stoppedWait() {
    SetLastError(ERROR_OPERATION_ABORTED);
    return WAIT_FAILED;
}

class NamedObject : public KernelObject {
public:
    explicit NamedObject(std::unique_ptr<SharedFile> file) : file_(std::move(file)) {}
    void forgetName() { file_->forgetPath(); }

protected:
    std::unique_ptr<SharedFile> file_;
};

// The word is 1 while the event is set; the flag tells a manual one.
class EventObject : public NamedObject {
public:
    static constexpr Kind kind = Kind::event;
    using NamedObject::NamedObject;

    void set() {
        state().word.store(1, std::memory_order_release);
        // A manual event lets everybody through, so all are woken. Otherwise only one can take the
        // signal, and waking more would be for nothing.
        wakeWaiters(state().word, state().flag ? INT_MAX : 1);
    }
    void reset() { state().word = 0; }

    DWORD wait(Deadline until, const std::stop_token& stop) override {
        for (;;) {
            // Set anew at each turn, because a failed exchange overwrites it with the value that
            // it found.
            std::uint32_t signal = 1;
            // A manual event is only read and stays set. The other kind goes from 1 to 0 in one
            // step, so that of several waiters just one gets it. This comes before the checks
            // below: an event that is set counts even when the time is already over.
            if (state().flag ? state().word.load(std::memory_order_acquire) == 1
                             : state().word.compare_exchange_strong(signal, 0))
                return WAIT_OBJECT_0;
            if (stop.stop_requested()) return stoppedWait();
            if (over(until)) return WAIT_TIMEOUT;
            waitWhile(state().word, 0, until, stop, Sleep::mayBeLong);
        }
    }

private:
    SharedFile::State& state() { return file_->state(); }
};

// Threads of this process take turns here first; the one whose turn it is asks for the
// file's lock, which stands for the process among others. The word counts releases; the
// flag is 1 while somebody holds the mutex, and still is when he never released it.
class MutexObject : public NamedObject, public std::enable_shared_from_this<MutexObject> {
public:
    static constexpr Kind kind = Kind::mutex;
    using NamedObject::NamedObject;

    DWORD wait(Deadline until, const std::stop_token& stop) override;
    bool release();
    void letGo();

private:
    bool takeTurn(const Deadline& until, const std::stop_token& stop);
    void endTurn();

    std::mutex mutex_;
    std::condition_variable_any free_;
    // The thread whose turn it is, or 0. It is set already while that thread still waits for the
    // file's lock.
    DWORD owner_ = 0;
    // How many times the owner has taken it. Only the thread in owner_ touches this, so it can be
    // set without the lock.
    unsigned holds_ = 0;
};

// A thread that ends gives its mutexes back as abandoned.
struct HeldMutexes {
    // Weak, so that the list doesn't keep a mutex alive whose handles are all closed.
    std::vector<std::weak_ptr<MutexObject>> list;
    // letGo leaves the flag at 1, and by that the next one to get the mutex learns that it was
    // abandoned.
    ~HeldMutexes() {
        for (const auto& held : list)
            if (const auto mutex = held.lock()) mutex->letGo();
    }
};
thread_local HeldMutexes held;

bool MutexObject::takeTurn(const Deadline& until, const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    const auto free = [this] { return owner_ == 0; };
    const bool mine = until ? free_.wait_until(lock, stop, *until, free) : free_.wait(lock, stop, free);
    if (mine) owner_ = GetCurrentThreadId();
    return mine;
}

void MutexObject::endTurn() {
    {
        const std::lock_guard lock(mutex_);
        owner_ = 0;
    }
    free_.notify_one();
}

DWORD MutexObject::wait(Deadline until, const std::stop_token& stop) {
    {
        const std::lock_guard lock(mutex_);
        // The owner only counts up and doesn't ask for the file's lock again; without this it
        // would wait for itself. Two waits need two releases.
        if (owner_ == GetCurrentThreadId()) {
            ++holds_;
            return WAIT_OBJECT_0;
        }
    }
    if (!takeTurn(until, stop)) return stop.stop_requested() ? stoppedWait() : WAIT_TIMEOUT;
    SharedFile::State& state = file_->state();
    for (;;) {
        // Read before the lock is tried. If another process releases between the failed try and
        // the sleep, the word is no longer this value and the wait ends at once; read afterwards,
        // that release would go unnoticed.
        const std::uint32_t releases = state.word;
        if (file_->tryOwn()) break;
        if (stop.stop_requested() || over(until)) {
            // The turn must be given back, or no other thread of this process could ever get the
            // mutex.
            endTurn();
            return stop.stop_requested() ? stoppedWait() : WAIT_TIMEOUT;
        }
        waitWhile(state.word, releases, until, stop);
    }
    holds_ = 1;
    held.list.push_back(weak_from_this());
    // The flag is set for this holder, and its old value tells about the one before: 1 means that
    // it went without release.
    return state.flag.exchange(1) ? WAIT_ABANDONED : WAIT_OBJECT_0;
}

bool MutexObject::release() {
    {
        const std::lock_guard lock(mutex_);
        if (owner_ != GetCurrentThreadId()) return false;
        // After three waits the first release leaves 2 and the mutex stays held.
        if (--holds_ > 0) return true;
    }
    std::erase_if(held.list, [this](const auto& other) { return other.lock().get() == this; });
    // Cleared while the lock is still held. Once it is free, another process may set the flag for
    // itself, and clearing it then would wipe out that mark.
    file_->state().flag = 0;
    letGo();
    return true;
}

void MutexObject::letGo() {
    // Whoever is woken must find the lock free, so it goes first, then the count changes, then one
    // waiter is woken. The turn ends last, so that the next thread of this process doesn't meet a
    // lock that is still to be given up.
    file_->disown();
    ++file_->state().word;
    wakeWaiters(file_->state().word, 1);
    endTurn();
}

class SectionObject : public NamedObject {
public:
    static constexpr Kind kind = Kind::section;
    using NamedObject::NamedObject;
    std::span<BYTE> memory() { return file_->memory(); }
};

// Whoever runs with another layout of this memory, after an update, has a name of its own for it.
constexpr char16_t layout[] = u"2";

// Without a machine names are known in this process only.
std::string fileFor(std::u16string_view name) {
    if (name.empty()) return {};
    if (!name.starts_with(u"Global\\")) {
        // Monitors look for them by their names, as far as files can have these.
        const std::string path = sharedFilePath("objects", name);
        // A name such as "Backup_1" becomes the file's name as it is. One that is longer than 64
        // units or has other characters keeps the path made by sharedFilePath.
        const bool isPlain = name.size() <= 64 && std::ranges::all_of(name, [](char16_t unit) {
                                 return unit == u'_' || isAsciiLetterOrDigit(unit);
                             });
        return path.empty() || !isPlain ? path : path.substr(0, path.rfind('/') + 1) + toUtf8(name);
    }
    const std::string folder = memoryFolder();
    std::error_code unknown;
    // The network namespace becomes part of the name, so that programs in different ones don't
    // meet in an object even if they see the same folder.
    const std::string network = std::filesystem::read_symlink("/proc/self/ns/net", unknown);
    return folder.empty() ? folder
                          : sharedFilePathIn(folder, std::u16string(name) + layout + toUtf16(network));
}

// All handles that this process has on a name lead to one object, so that a thread may
// take a mutex again through another handle.
class NamesInUse {
public:
    template <class Object>
    HANDLE open(const WCHAR* name, bool create, const SharedFile::Beginning& beginning = {}) {
        const std::u16string_view text = name ? std::u16string_view(name) : std::u16string_view();
        const std::string path = fileFor(text);
        const std::string key = path.empty() ? toUtf8(text) : path;
        // Held until the object is listed. Otherwise two threads that open a new name at once
        // could each make an object of their own.
        const std::lock_guard lock(mutex_);
        std::shared_ptr<KernelObject> object = text.empty() ? nullptr : objects_[key].lock();
        bool existed = object != nullptr;
        // One name can't stand for two kinds: an event's name is refused for a mutex.
        if (existed && !dynamic_cast<Object*>(object.get())) return refuse(ERROR_INVALID_HANDLE);
        if (!existed) {
            // Without a file nobody but this process could have made it, and the list doesn't have
            // it.
            if (path.empty() && !create) return refuse(ERROR_FILE_NOT_FOUND);
            auto file = SharedFile::open(path, Object::kind, beginning, create, existed);
            if (!file) return nullptr;
            object = std::make_shared<Object>(std::move(file));
            if (!text.empty()) {
                // Entries whose objects are gone are swept out whenever a new one comes, so names
                // that were used once don't pile up.
                std::erase_if(objects_, [](const auto& entry) { return entry.second.expired(); });
                objects_[key] = object;
            }
        }
        // A section that exists may be smaller than the caller asks for, who would then reach
        // beyond its end. openSection asks for 0 bytes and takes any size.
        if constexpr (std::is_same_v<Object, SectionObject>)
            if (static_cast<SectionObject&>(*object).memory().size() < beginning.size)
                return refuse(ERROR_ACCESS_DENIED);
        const HANDLE handle = openHandle(std::move(object));
        // Set on success too, since this is how callers learn whether the object is new;
        // CreateMutexW relies on it.
        if (handle) SetLastError(existed && create ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
        return handle;
    }

    void forget(const KernelObject& object) {
        const std::lock_guard lock(mutex_);
        std::erase_if(objects_, [&](const auto& entry) { return entry.second.lock().get() == &object; });
    }

private:
    static HANDLE refuse(DWORD error) {
        SetLastError(error);
        return nullptr;
    }

    std::mutex mutex_;
    std::map<std::string, std::weak_ptr<KernelObject>> objects_;
};

NamesInUse& names() {
    static auto* const instance = new NamesInUse;  // objects may end after main
    return *instance;
}

}  // namespace

HANDLE createSection(const WCHAR* name, std::size_t size) {
    return names().open<SectionObject>(name, true, {.size = size});
}

HANDLE openSection(const WCHAR* name) {
    return names().open<SectionObject>(name, false);
}

std::span<BYTE> sectionMemory(HANDLE section) {
    auto* object = objectOf<SectionObject>(section);
    return object ? object->memory() : std::span<BYTE>();
}

void removeLeftNames() {
    const Machine* const machine = current<Machine>();
    // A folder that is empty or can't be read sets `error`, which skips the loop, so the other one
    // still gets its turn.
    for (const std::string& folder : {memoryFolder(), machine ? machine->file("objects") : std::string()}) {
        std::error_code error;
        std::filesystem::directory_iterator entry(folder, error), end;
        for (; !error && entry != end; entry.increment(error)) SharedFile::removeLeft(entry->path());
    }
}

void forgetName(HANDLE handle) {
    auto* const object = objectOf<NamedObject>(handle);
    if (!object) return;
    // Taken off the list first, so that a later open by this name doesn't get the same object.
    // Handles that are open go on working with it.
    names().forget(*object);
    object->forgetName();
}

}  // namespace zar

using zar::EventObject;
using zar::MutexObject;
using zar::names;

HANDLE CreateMutexW(const void*, BOOL initialOwner, const WCHAR* name) {
    const HANDLE mutex = names().open<MutexObject>(name, true);
    // Only a new mutex is taken at once. For one that existed the last error is
    // ERROR_ALREADY_EXISTS, and the caller has to wait for it himself.
    if (mutex && initialOwner && GetLastError() == ERROR_SUCCESS) WaitForSingleObject(mutex, INFINITE);
    return mutex;
}

HANDLE OpenMutexW(DWORD, BOOL, const WCHAR* name) {
    return names().open<MutexObject>(name, false);
}

BOOL ReleaseMutex(HANDLE mutex) {
    auto* object = zar::objectOf<MutexObject>(mutex);
    // A thread that doesn't hold the mutex gets ERROR_NOT_OWNER, and the mutex stays as it was.
    return object && (object->release() || zar::failWith(ERROR_NOT_OWNER));
}

HANDLE CreateEventW(const void*, BOOL manualReset, BOOL initialState, const WCHAR* name) {
    // The flag records for all who open the event whether it stays set until ResetEvent or lets
    // one waiter through.
    return names().open<EventObject>(name, true, {.word = initialState != 0, .flag = manualReset != 0});
}

HANDLE OpenEventW(DWORD, BOOL, const WCHAR* name) {
    return names().open<EventObject>(name, false);
}

BOOL SetEvent(HANDLE event) {
    auto* object = zar::objectOf<EventObject>(event);
    if (object) object->set();
    return object != nullptr;
}

BOOL ResetEvent(HANDLE event) {
    auto* object = zar::objectOf<EventObject>(event);
    if (object) object->reset();
    return object != nullptr;
}
