// A guest that writes while it is backed up needs room for what it overwrites. Where the datastore has none
// left its writes fail, and it stands still: then the backup gives way, and the guest goes on.
#pragma once

#include <memory>

#include "vm/host/libvirt.h"

namespace zar {

// One that somebody has paused stays so.
void letGoOnAfterError(virDomain* machine);

class GuestWatch {
public:
    explicit GuestWatch(virDomain* machine);  // whose backup job has begun; it outlives this
    ~GuestWatch();                            // behind the end of the job
    GuestWatch(const GuestWatch&) = delete;
    GuestWatch& operator=(const GuestWatch&) = delete;

    bool gaveWay() const;

private:
    struct Looker;
    const std::unique_ptr<Looker> looker_;
};

}  // namespace zar
