// While a computer works in a guest, the guest has its mark, so that no other one disturbs it. Marks grow
// old: one thread renews those of all machines.
//
//     GuestMarks::Mark mark;
//     rc = marks.keep([&] { renew(); }, mark);    // until it goes
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/threads/thread_manager.h"

namespace zar {

class GuestMarks {
    struct Kept {
        std::mutex mutex;             // held while it is renewed
        std::function<void()> renew;  // empty once its owner is gone
    };

public:
    explicit GuestMarks(std::chrono::milliseconds interval = std::chrono::minutes(1)) : interval_(interval) {}
    GuestMarks(const GuestMarks&) = delete;
    GuestMarks& operator=(const GuestMarks&) = delete;

    // Its end waits for a renewal that is under way.
    class Mark {
    public:
        Mark() = default;
        ~Mark() { end(); }
        Mark(const Mark&) = delete;
        Mark& operator=(const Mark&) = delete;
        void end();

    private:
        friend class GuestMarks;
        GuestMarks* marks_ = nullptr;
        std::shared_ptr<Kept> kept_;
    };
    // Called on the thread of the marks, again and again.
    Rc keep(std::function<void()> renew, Mark& mark);

private:
    void remove(const std::shared_ptr<Kept>& mark);
    void work();

    const std::chrono::milliseconds interval_;
    std::mutex mutex_;  // guards the rest
    std::condition_variable changed_;
    std::vector<std::shared_ptr<Kept>> marks_;
    bool runs_ = false;  // the thread, while there are marks
    ManagedThread thread_;
};

}  // namespace zar
