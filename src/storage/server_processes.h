// What a server does beside its clients' work, for who asks it.
//
//     ServerProcesses::Running running(store.processes, "Check");
//     running.state("12 % read");
#pragma once

#include <cstdint>
#include <list>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "storage/catalogue/catalogue.h"
#include "storage/server_messages.h"

namespace zar {

// Keeps a list of the work going on now, each entry tied to the life of one Running: its
// constructor adds the entry and tells of the start, its destructor tells of the end and takes it
// out. One mutex guards both the list and the counter, and list() hands out copies, so the caller
// reads them without the lock. The ServerProcesses has to outlive its Running objects, which hold
// a reference to it.
class ServerProcesses {
public:
    explicit ServerProcesses(ServerMessages& messages) : messages_(messages) {}

    struct Process {
        std::uint32_t number = 0;
        std::string name, state;
        Seconds began = 0;
    };
    std::vector<Process> list() const {
        const std::lock_guard lock(mutex_);
        return {processes_.begin(), processes_.end()};
    }

    class Running {
    public:
        Running(ServerProcesses& all, std::string name) : all_(all) {
            const std::lock_guard lock(all_.mutex_);
            here_ = all_.processes_.insert(all_.processes_.end(),
                                           {++all_.last_, std::move(name), "", secondsNow()});
            all_.messages_.tell(here_->name + " begins.");
        }
        ~Running() {
            const std::lock_guard lock(all_.mutex_);
            // Told before the entry is erased, since the name lives in it.
            all_.messages_.tell(here_->name + " is over.");
            all_.processes_.erase(here_);
        }
        Running(const Running&) = delete;
        Running& operator=(const Running&) = delete;

        void state(std::string text) {
            const std::lock_guard lock(all_.mutex_);
            here_->state = std::move(text);
        }

    private:
        ServerProcesses& all_;
        // Stays valid while other entries come and go, as std::list promises.
        std::list<Process>::iterator here_;
    };

private:
    ServerMessages& messages_;
    mutable std::mutex mutex_;
    std::list<Process> processes_;
    std::uint32_t last_ = 0;
};

}  // namespace zar
