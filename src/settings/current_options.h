// The way to the options in force. A version of the options never changes: who
// holds one reads it without a lock and works with it to the end. A change
// makes the next version and publishes it whole.
//
//     const auto options = optGetCurrentOptions();
//     if (options->compression) ...
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "base/rc.h"
#include "base/threads/thread_data.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;

using Options = std::shared_ptr<const clientOptions>;

// The newest version of one configuration. The engine holds one for the process
// (Present<OptionSet>); a thread may have another, for a proxy session or a
// virtual machine with options of its own.
class OptionSet {
public:
    OptionSet();  // the defaults
    explicit OptionSet(clientOptions first);

    // Never null. Takes no lock while nothing changed since the thread's last call.
    Options read() const;

    void publish(clientOptions next);

    // Changes a copy of the newest version and publishes it if the change
    // succeeds. Changes of several threads follow one another.
    Rc change(const std::function<Rc(clientOptions&)>& edit);

private:
    void put(Options next);

    std::mutex changing_;
    mutable std::mutex mutex_;
    Options newest_;
    std::atomic<std::uint64_t> version_;
};

// The set of the calling thread: its own, else its creator's, else the
// process's; null when there is none.
std::shared_ptr<OptionSet> optCurrentSet();

// The options in force for the calling thread. Never null: without an engine
// they are the defaults.
Options optGetCurrentOptions();

// A set of its own for the calling thread and those that it creates.
using OwnOptions = OwnThreadValue<OptionSet, ThreadSlot::options>;

}  // namespace zar
