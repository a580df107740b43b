#include "settings/current_options.h"

#include <utility>

#include "base/current.h"
#include "settings/client_options.h"

namespace zar {

namespace {

constexpr ThreadKey<OptionSet> threadOptions{ThreadSlot::options};

// Versions of all sets count together, so a number never stands for two of them.
std::atomic<std::uint64_t> versions{0};

}  // namespace

OptionSet::OptionSet() : OptionSet(clientOptions()) {}

OptionSet::OptionSet(clientOptions first)
    : newest_(std::make_shared<const clientOptions>(std::move(first))), version_(++versions) {}

Options OptionSet::read() const {
    thread_local struct {
        std::uint64_t version = 0;
        Options options;
    } last;
    if (last.version != version_.load(std::memory_order_acquire)) {
        const std::lock_guard lock(mutex_);
        last.options = newest_;
        last.version = version_.load(std::memory_order_relaxed);
    }
    return last.options;
}

void OptionSet::put(Options next) {
    const std::lock_guard lock(mutex_);
    newest_.swap(next);
    version_.store(++versions, std::memory_order_release);
}

void OptionSet::publish(clientOptions next) {
    const std::lock_guard lock(changing_);
    put(std::make_shared<const clientOptions>(std::move(next)));
}

Rc OptionSet::change(const std::function<Rc(clientOptions&)>& edit) {
    const std::lock_guard lock(changing_);
    auto next = std::make_shared<clientOptions>(*newest_);
    const Rc rc = edit(*next);
    if (rc.ok()) put(std::move(next));
    return rc;
}

std::shared_ptr<OptionSet> optCurrentSet() {
    if (auto set = pkTSD_shareSpecific(threadOptions)) return set;
    // The process's set belongs to the engine and outlives every thread that asks.
    return {std::shared_ptr<void>(), current<OptionSet>()};
}

Options optGetCurrentOptions() {
    if (const auto set = optCurrentSet()) return set->read();
    static const Options defaults = std::make_shared<const clientOptions>();
    return defaults;
}

}  // namespace zar
