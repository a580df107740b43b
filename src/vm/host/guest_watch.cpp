#include "vm/host/guest_watch.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace zar {
namespace {

bool standsByError(virDomain* machine) {
    int state = 0, reason = 0;
    return virDomainGetState(machine, &state, &reason, 0) == 0 && state == VIR_DOMAIN_PAUSED &&
           reason == VIR_DOMAIN_PAUSED_IOERROR;
}

}  // namespace

void letGoOnAfterError(virDomain* machine) {
    if (standsByError(machine)) (void)virDomainResume(machine);
}

struct GuestWatch::Looker {
    explicit Looker(virDomain* watched)
        : machine(watched), stoodBefore(standsByError(watched)), thread([this] { run(); }) {}

    void run() {
        constexpr auto betweenLooks = std::chrono::milliseconds(500);
        std::unique_lock lock(mutex);
        while (!ends.wait_for(lock, betweenLooks, [this] { return isOver; })) {
            if (stoodBefore || !standsByError(machine)) continue;
            gaveWay = true;  // before its readers notice
            (void)virDomainAbortJob(machine);
            letGoOnAfterError(machine);
            return;
        }
    }

    virDomain* const machine;
    const bool stoodBefore;
    std::atomic<bool> gaveWay = false;
    std::mutex mutex;
    std::condition_variable ends;
    bool isOver = false;
    std::thread thread;  // sees all of the above
};

GuestWatch::GuestWatch(virDomain* machine) : looker_(std::make_unique<Looker>(machine)) {}

GuestWatch::~GuestWatch() {
    {
        const std::lock_guard lock(looker_->mutex);
        looker_->isOver = true;
    }
    looker_->ends.notify_all();
    looker_->thread.join();
    if (!looker_->stoodBefore) letGoOnAfterError(looker_->machine);
}

bool GuestWatch::gaveWay() const {
    return looker_->gaveWay;
}

}  // namespace zar
