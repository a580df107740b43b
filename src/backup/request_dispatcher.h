// Holds requests back until somebody lets them begin: virtual machines, for one, which run so many at
// a time, on each host and datastore. A request that can't be done now comes back for another try.
//
//     DispatchLimits limits;
//     limits.atOnce = options->vmMaxParallel;
//     run.dispatch = &limits;
//     request.extras.get<WorksAt>() = {host, stores};
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "backup/backup_spec.h"

namespace zar {

struct clientOptions;

struct DispatchCounts {
    std::size_t waiting = 0, running = 0, completed = 0, putBack = 0;
};

// One thread at a time asks.
struct DispatchRules {
    using Running = std::span<const baSpec* const>;

    virtual ~DispatchRules() = default;
    // Whether a request may begin beside those that run. Each that waits is asked for, in their order.
    virtual bool mayBegin(const baSpec& next, Running running) = 0;
    // Whether it waits before another one that came earlier.
    virtual bool goesBefore(const baSpec&, const baSpec&) { return false; }
    // A request that could not be done now is to wait again. A failure becomes its result instead.
    virtual Rc putsBack(const baSpec&, Rc /*why*/, const DispatchCounts&) { return {}; }
};

// Where the work of a request is done. An extra of it.
struct WorksAt {
    std::u16string host;
    std::vector<std::u16string> stores;
};

// 0 is no limit.
struct DispatchLimits : DispatchRules {
    std::size_t atOnce = 1, onHost = 0, onStore = 0;

    bool mayBegin(const baSpec& next, Running running) override;
};

class RequestDispatcher {
public:
    using Request = std::shared_ptr<baSpec>;

    explicit RequestDispatcher(DispatchRules& rules) : rules_(rules) {}

    void add(Request request);
    // Those that begin now.
    std::vector<Request> next();
    // What a running request was when it began, to be added once more; it counts as ended. Null, with the
    // result that it gets, when the rules are against it.
    Request takeBack(std::uint32_t specId, Rc& why);
    // All that wait.
    std::list<Request> drop();

private:
    struct Running {
        std::shared_ptr<const baSpec> request;  // a copy: who works with it changes it
        std::weak_ptr<const void> open;         // until it has ended
    };
    void noteEnded();

    DispatchRules& rules_;
    std::mutex mutex_;
    std::list<Request> waiting_;
    std::vector<Running> running_;
    std::size_t completed_ = 0, putBack_ = 0;
};

}  // namespace zar
