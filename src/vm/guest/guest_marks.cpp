#include "vm/guest/guest_marks.h"

#include <utility>

namespace zar {

void GuestMarks::Mark::end() {
    if (!kept_) return;
    {
        const std::lock_guard lock(kept_->mutex);
        kept_->renew = nullptr;
    }
    marks_->remove(std::exchange(kept_, nullptr));
}

Rc GuestMarks::keep(std::function<void()> renew, Mark& mark) {
    mark.end();
    auto kept = std::make_shared<Kept>();
    kept->renew = std::move(renew);
    const std::lock_guard lock(mutex_);
    if (!runs_)
        if (const Rc rc = BeginNamedThread(thread_, u"marks in guests", [this] { work(); }); rc.failed())
            return rc;
    runs_ = true;
    marks_.push_back(kept);
    mark.marks_ = this;
    mark.kept_ = std::move(kept);
    return {};
}

void GuestMarks::remove(const std::shared_ptr<Kept>& mark) {
    const std::lock_guard lock(mutex_);
    std::erase(marks_, mark);
    changed_.notify_all();
}

void GuestMarks::work() {
    std::unique_lock lock(mutex_);
    while (!changed_.wait_for(lock, interval_, [&] { return marks_.empty(); })) {
        const std::vector<std::shared_ptr<Kept>> marks = marks_;
        lock.unlock();
        for (const auto& one : marks) {
            const std::lock_guard renewing(one->mutex);
            if (one->renew) one->renew();
        }
        lock.lock();
    }
    runs_ = false;
}

}  // namespace zar
