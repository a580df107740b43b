#include "backup/request_dispatcher.h"

#include <algorithm>
#include <utility>

#include "base/trace/trace.h"

namespace zar {

bool DispatchLimits::mayBegin(const baSpec& next, Running running) {
    if (atOnce != 0 && running.size() >= atOnce) return false;
    const WorksAt* const its = next.extras.find<WorksAt>();
    if (!its) return true;
    const auto isBelow = [&](std::size_t limit, auto isThere) {
        return limit == 0 || std::ranges::count_if(running, [&](const baSpec* other) {
                                 const WorksAt* const place = other->extras.find<WorksAt>();
                                 return place && isThere(*place);
                             }) < static_cast<std::ptrdiff_t>(limit);
    };
    return isBelow(onHost, [&](const WorksAt& other) { return other.host == its->host; }) &&
           std::ranges::all_of(its->stores, [&](const std::u16string& store) {
               return isBelow(onStore, [&](const WorksAt& other) {
                   return std::ranges::find(other.stores, store) != other.stores.end();
               });
           });
}

void RequestDispatcher::add(Request request) {
    const std::lock_guard lock(mutex_);
    const auto before = std::ranges::find_if(
        waiting_, [&](const Request& other) { return rules_.goesBefore(*request, *other); });
    waiting_.insert(before, std::move(request));
}

void RequestDispatcher::noteEnded() {
    completed_ += std::erase_if(running_, [](const Running& one) { return one.open.expired(); });
}

std::vector<RequestDispatcher::Request> RequestDispatcher::next() {
    const std::lock_guard lock(mutex_);
    noteEnded();
    std::vector<const baSpec*> running;
    for (const Running& one : running_) running.push_back(one.request.get());
    std::vector<Request> begin;
    for (auto request = waiting_.begin(); request != waiting_.end();) {
        if (!rules_.mayBegin(**request, running)) {
            ++request;
            continue;
        }
        auto copy = std::make_shared<baSpec>(**request);
        copy->openRequest.reset();
        running.push_back(copy.get());
        running_.push_back({std::move(copy), (*request)->openRequest});
        begin.push_back(std::move(*request));
        request = waiting_.erase(request);
        ZAR_TRACE(TR_GENERAL, "bacDispatcher() added specID: %d to running list.", begin.back()->specId);
    }
    return begin;
}

RequestDispatcher::Request RequestDispatcher::takeBack(std::uint32_t specId, Rc& why) {
    const std::lock_guard lock(mutex_);
    noteEnded();
    const auto running =
        std::ranges::find(running_, specId, [](const Running& one) { return one.request->specId; });
    if (running == running_.end()) return nullptr;
    const DispatchCounts counts{waiting_.size(), running_.size(), completed_, putBack_};
    if (const Rc refused = rules_.putsBack(*running->request, why, counts); refused.failed()) {
        why = refused;
        return nullptr;
    }
    auto again = std::make_shared<baSpec>(*running->request);
    running_.erase(running);
    ++putBack_;
    return again;
}

std::list<RequestDispatcher::Request> RequestDispatcher::drop() {
    const std::lock_guard lock(mutex_);
    return std::exchange(waiting_, {});
}

}  // namespace zar
