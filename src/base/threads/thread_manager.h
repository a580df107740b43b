// Starts and ends the engine's threads. Each has a name, knows its creator and
// can be asked to stop; at most 60 live at a time, the main thread included.
//
//     ManagedThread worker;
//     if (Rc rc = BeginNamedThread(worker, u"producer", [&] { return produce(); }); rc.failed()) return rc;
//     ...
//     worker.requestStop();
//     if (!worker.join(10s)) report("still running");
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/threads/thread_data.h"
#include "base/threads/threads.h"

namespace zar {

struct thrdRecord;
struct ThreadFamily;

// The owner's hold on a thread. It may outlive the thread and the manager.
class ManagedThread {
public:
    ManagedThread() = default;
    ManagedThread(ManagedThread&&) noexcept = default;
    ManagedThread& operator=(ManagedThread&& other) noexcept;
    // Asks the thread to stop and waits until it has ended, so that what the
    // thread uses may be destroyed next.
    ~ManagedThread();

    // False as well when no thread was started.
    bool running() const;
    void requestStop();
    // True when the thread has ended. Neither asks it to stop.
    bool join(std::chrono::milliseconds limit);
    void join();
    // What the thread's routine returned; of use once it has ended.
    Rc result() const;
    std::u16string name() const;
    // Leaves the thread to the manager.
    void release() { record_.reset(); }

private:
    friend class thrdMgr;
    std::shared_ptr<thrdRecord> record_;
};

// Whether a thread counts towards the limit. Session threads of a server are
// limited by its sessions instead. One that only helps another leaves some for those
// that have to be, and nobody hears when there is none for it.
enum class ThreadLimit { counts, helps, exempt };

class thrdMgr : NoCopy {
public:
    static constexpr std::uint32_t maxThreads = 60, maxWithHelpers = 40;
    static constexpr std::size_t maxName = 32;  // longer names are cut

    // The calling thread becomes the main thread, named "main". It destroys the
    // manager as well.
    thrdMgr();
    // Asks the remaining threads to stop and waits for them. An engine that
    // cannot wait calls terminateAll first and ends the process on survivors.
    ~thrdMgr();

    // Runs the routine on a new thread. It returns nothing or an Rc. -1 when 60
    // threads live; then nothing was started. Without an owner the thread
    // belongs to the manager: the routine must own all that it uses.
    template <class Routine>
    Rc BeginNamedThread(std::u16string_view name, Routine&& routine,
                        ThreadLimit limit = ThreadLimit::counts) {
        std::shared_ptr<thrdRecord> record;
        return start(record, name, entryOf(std::forward<Routine>(routine)), limit);
    }
    template <class Routine>
    Rc BeginNamedThread(ManagedThread& owner, std::u16string_view name, Routine&& routine,
                        ThreadLimit limit = ThreadLimit::counts) {
        ManagedThread started;
        const Rc rc = start(started.record_, name, entryOf(std::forward<Routine>(routine)), limit);
        if (rc.ok()) owner = std::move(started);
        return rc;
    }

    // Asks every other managed thread to stop and waits for all of them at most
    // this long. Gives the names of those that still run: when there are any,
    // flush the logs and end the process without tearing anything down.
    std::vector<std::u16string> terminateAll(std::chrono::milliseconds limit);
    // The same for the threads that have this name, or one that begins with it.
    void stopThreadsNamed(std::u16string_view name);
    void stopThreadsWithPrefix(std::u16string_view prefix);

    std::uint32_t liveThreads() const;

private:
    using Entry = std::function<Rc()>;

    template <class Routine>
    static Entry entryOf(Routine&& routine) {
        // Shared, so that a routine may hold what cannot be copied.
        auto kept = std::make_shared<std::decay_t<Routine>>(std::forward<Routine>(routine));
        return [kept]() -> Rc {
            if constexpr (std::is_void_v<std::invoke_result_t<std::decay_t<Routine>&>>) {
                (*kept)();
                return {};
            } else {
                return (*kept)();
            }
        };
    }
    Rc start(std::shared_ptr<thrdRecord>& record, std::u16string_view name, Entry entry, ThreadLimit limit);

    std::shared_ptr<ThreadFamily> family_;
    std::shared_ptr<void> before_;  // what the main thread was known as
};

// Through the manager in place; rc::systemError without one.
template <class Routine>
Rc BeginNamedThread(std::u16string_view name, Routine&& routine, ThreadLimit limit = ThreadLimit::counts) {
    thrdMgr* manager = current<thrdMgr>();
    return manager ? manager->BeginNamedThread(name, std::forward<Routine>(routine), limit) : rc::systemError;
}
template <class Routine>
Rc BeginNamedThread(ManagedThread& owner, std::u16string_view name, Routine&& routine,
                    ThreadLimit limit = ThreadLimit::counts) {
    thrdMgr* manager = current<thrdMgr>();
    return manager ? manager->BeginNamedThread(owner, name, std::forward<Routine>(routine), limit)
                   : rc::systemError;
}

// About the calling thread.
std::u16string thrdmgrGetThreadName();  // "unknown" when the manager did not start it
std::int32_t thrdmgrGetThreadIndex();   // then -1
bool thrdmgrHasChildren();              // whether a thread that it created still lives
// Runs once, when the thread ends, after its values were let go.
void thrdmgrSetCleanup(std::function<void()> cleanUp);
// terminateAll passes this thread over: it is stopped by other means.
void pkTSD_setDonotSignalSelf();

}  // namespace zar
