// One thread on which the disks of all machines are opened and closed, one after the other.
//
//     rc = thread.vmStartUtilityThread();                                  each machine, and at its end
//     rc = thread.HandleVddkUtilityCmd([&] { return open(disk); });        returns when that is done
//     thread.vmEndUtilityThread();
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/rc.h"
#include "base/threads/thread_manager.h"

namespace zar {

class DiskUtilityThread {
public:
    DiskUtilityThread() = default;
    DiskUtilityThread(const DiskUtilityThread&) = delete;
    DiskUtilityThread& operator=(const DiskUtilityThread&) = delete;

    Rc vmStartUtilityThread();
    // For the last of those who started it the thread ends, after what is queued.
    void vmEndUtilityThread();

    // rc::systemError without the thread.
    Rc HandleVddkUtilityCmd(std::function<Rc()> command);

private:
    struct Request {  // lives as long as who asks or who works on it
        std::function<Rc()> command;
        Rc result = rc::systemError;
        bool done = false;
    };
    void work();

    std::mutex starting_;  // guards the next two
    unsigned users_ = 0;
    ManagedThread thread_;

    std::mutex mutex_;  // guards the rest
    std::condition_variable changed_;
    std::deque<std::shared_ptr<Request>> requests_;
    bool runs_ = false, ends_ = false;
};

}  // namespace zar
