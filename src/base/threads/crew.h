// A few threads that do small jobs for one owner, who goes on meanwhile.
//
//     Crew crew(u"file writer", 4);
//     for (...) crew.run([&file] { finish(file); });
//     crew.wait();
//
// Jobs begin in the order in which they were given and end in any. One tells its owner
// what became of it by what both know; it does not throw, and is declared so.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <mutex>
#include <new>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/threads/thread_manager.h"

namespace zar {

class Crew : NoCopy {
public:
    // Threads start when there is work for them, never more than `size`.
    Crew(std::u16string_view name, std::size_t size);
    ~Crew();  // waits

    // By the owner, or inside a job. When the crew is far behind, or has no thread or no memory, the caller
    // lends a hand before this returns.
    template <class Work>
    requires std::is_nothrow_invocable_v<Work&>
    void run(Work work) {
        if (!isGiven(work)) work();
    }
    // Does the next job that nobody has begun, for an owner who would only wait. False: there
    // is none.
    bool lendHand();
    // Until every job is done; the owner does those that nobody has begun.
    void wait();

private:
    using Job = std::function<void()>;
    using Lock = std::unique_lock<std::mutex>;

    // Each is called by itself: to call one of several, the system may wait until the last one has woken up.
    struct Resting {
        std::condition_variable called;
        bool isCalled = false;
    };

    bool isGiven(const auto& work) try {
        give(work);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
    void give(Job job);  // what it throws comes before anybody has the job
    void work();
    void doNext(Lock& lock);
    bool callOne();
    void addThread(Lock& lock);

    const std::u16string name_;
    const std::size_t size_;

    std::mutex mutex_;
    std::vector<Resting*> resting_;  // who came last is called first
    std::condition_variable workEnded_;
    std::deque<Job> jobs_;
    std::size_t underWay_ = 0;
    std::size_t starting_ = 0;
    bool ending_ = false;
    std::vector<ManagedThread> threads_;
};

}  // namespace zar
