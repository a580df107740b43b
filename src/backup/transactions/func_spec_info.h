// funcSpecInfo is what the transactions of one request share: the request, its result, and the count that
// tells when the last one is done. The producer makes it; whoever finishes the last transaction completes the
// request.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "backup/backup_spec.h"
#include "backup/transactions/gone_objects.h"
#include "base/codes.h"

namespace zar {

// Files that had another name, or none, when their turn came. Any thread.
class MissedFiles {
public:
    struct File {
        fileSpec_t spec;
        attrib_t attrib;
        std::uint64_t number = 0;  // MovedFiles::numberOf() it, where who missed it knows that
    };
    void add(const fileSpec_t& spec, const attrib_t& attrib, std::uint64_t number = 0) {
        const std::lock_guard lock(mutex_);
        files_.push_back({spec, attrib, number});
        files_.back().spec.folder = nullptr;
    }
    bool empty() const {
        const std::lock_guard lock(mutex_);
        return files_.empty();
    }
    std::vector<File> take() {
        const std::lock_guard lock(mutex_);
        return std::exchange(files_, {});
    }

private:
    mutable std::mutex mutex_;
    std::vector<File> files_;
};

class funcSpecInfo {
public:
    explicit funcSpecInfo(std::shared_ptr<const baSpec> prepared)
        : request_(std::move(prepared)), request(*request_) {}

private:
    const std::shared_ptr<const baSpec> request_;

public:
    const baSpec& request;
    std::size_t stepsBegun = 0;  // so many of the run's steps let it begin, and are to end it
    GoneObjects gone;            // the producer adds to it, and who takes up the request then takes from it
    std::atomic<bool> looksAgain{false};  // the producer will, for what is missed
    MissedFiles missed;

    // --- Result; any thread ---

    // Keeps the first failure.
    void noteResult(Rc rc) {
        if (rc.ok()) return;
        std::int32_t none = 0;
        rc_.compare_exchange_strong(none, rc.number());
    }
    // A result without a failed object counts as one failure.
    void setRc(Rc rc) {
        rc_ = rc.number();
        std::uint32_t none = 0;
        if (rc.failed()) failCount.compare_exchange_strong(none, 1);
    }
    Rc rc() const { return rc_.load(); }

    std::atomic<std::uint32_t> failCount{0};  // BackupEvent::requestFailures counts here
    std::atomic<bool> workDone{false};        // a walk or sender did what the request asked for
    std::atomic<bool> hasSent{false};         // the server has noted that it began
    std::atomic<bool> triedLater{false};      // it was put back among those that wait

    // --- Life: the producer counts as one, and so does each queued transaction ---

    void addTransaction() { ++open_; }
    // True for the last one, once.
    bool transactionDone() { return --open_ == 0; }
    // For the producer: whether its share alone is left.
    bool isStored() const { return open_ == 1; }

private:
    std::atomic<std::int32_t> rc_{0};
    std::atomic<std::uint32_t> open_{1};
};

using funcSpecPtr = std::shared_ptr<funcSpecInfo>;

}  // namespace zar
