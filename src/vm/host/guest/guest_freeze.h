// A guest stands still for a moment: its agent calls scripts, which hold databases, and freezes the file
// systems.
//
//     GuestFreeze freeze;
//     if (Rc rc = freeze.begin(machine, 180s); rc.failed()) return rc;
//     ... the moment ...
//     rc = freeze.end();
//
// Whatever happens here, the guest goes on: where its agent may start programs, one in it ends a script that
// takes longer, and thaws the file systems when nobody else does.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "base/rc.h"
#include "vm/host/guest/guest_agent.h"

namespace zar {

class GuestFreeze {
public:
    Rc begin(virDomain* machine, std::chrono::seconds limit);
    Rc end();
    bool stoodStill() const { return stoodStill_; }

private:
    void watch(std::chrono::seconds limit);
    void endWatch();

    virDomain* machine_ = nullptr;  // the caller's
    std::unique_ptr<GuestAgent> agent_;
    std::int64_t watcher_ = 0;  // a process in the guest
    bool stoodStill_ = false;
};

}  // namespace zar
