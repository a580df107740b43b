// A guest that writes while it is backed up needs room for what it overwrites. Where the datastore has none
// left writes fail, and all guests that write there stand still: so the backup gives way before, or at the
// latest then, and they go on.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "vm/host/libvirt/libvirt.h"

namespace zar {

bool hasJob(virDomain* machine);
// Behind it the room of its files is free.
void awaitEndOfJob(virDomain* machine);

// When the job of a backup that was killed has ended, which wrote to these folders. Machines that somebody
// has paused, or that stood before, stay so.
void letGoOnAfterKill(virDomain* machine, const std::vector<std::string>& folders);

class GuestWatch {
public:
    struct File {  // that the job writes beside a disk
        std::string folder;
        std::uint64_t largest = 0;
    };
    // Whose backup job is about to begin. `sendAway` returns when nobody reads from it any more: QEMU may
    // hang for ever when it ends a job that has readers.
    GuestWatch(virDomain* machine, const std::vector<File>& files, std::function<void()> sendAway);
    ~GuestWatch();  // behind the end of the job
    GuestWatch(const GuestWatch&) = delete;
    GuestWatch& operator=(const GuestWatch&) = delete;

    bool gaveWay() const;

private:
    struct Looker;
    const std::unique_ptr<Looker> looker_;
};

}  // namespace zar
