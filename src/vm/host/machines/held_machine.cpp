/*
 * Starts a cut-down, paused copy of a machine so that its disks can be read, and brings the
 * machine back afterwards. holdMachine() strips the definition and puts its own process id in the
 * title, by which isHeld() and holderOf() know such a machine again. While it is held, a HoldWatch
 * looks every 50 ms whether somebody has let it run; its end() tells whether the real machine is
 * to start. letGo() ends the held one, and startAfterHold() starts the machine as it is defined.
 */
#include "vm/host/machines/held_machine.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdlib>
#include <utility>

#include "platform/processes/threads.h"

namespace zar {
namespace {

constexpr std::string_view mark = "held-for-backup";  // its title begins so, and ends with the process

bool hasEnded(virDomain* machine, int why) {
    int state = 0, reason = 0;
    return virDomainGetState(machine, &state, &reason, 0) == 0 && state == VIR_DOMAIN_SHUTOFF &&
           reason == why;
}

}  // namespace

Rc holdMachine(virConnect* connection, const XmlNode& definition) {
    XmlTree tree(definition.copy());
    XmlNode machine = tree.root();
    constexpr std::array kept = {"name", "uuid", "memory",   "currentMemory", "vcpu",
                                 "os",   "cpu",  "seclabel", "devices"};
    for (XmlNode element : machine.all())
        if (std::ranges::find(kept, element.name()) == kept.end()) element.remove();
    // The loop above has removed any title of its own, so this is the only one, as
    // "held-for-backup 4711".
    machine.add("title").setText(std::string(mark) + ' ' + std::to_string(getpid()));
    XmlNode os = machine["os"];
    os.remove("firmware");
    for (XmlNode element : os.all())
        if (element.name() != "type") element.remove();
    for (XmlNode device : machine["devices"].all()) {
        const std::string kind = device.get("device"), type = device.get("type");
        if (device.name() == "emulator") continue;
        // What a machine writes to a passing disk goes into a new file beside it, which others could have
        // made.
        if (device.name() != "disk" || kind == "cdrom" || kind == "floppy" || device["transient"] ||
            (type != "file" && type != "block" && type != "volume")) {
            device.remove();
            continue;
        }
        // The addresses may point to controllers that are gone by now, and the boot order means
        // nothing to a machine that stands still.
        for (const char* const element : {"address", "boot", "alias"}) device[element].remove();
        device["source"]["reservations"].remove();  // for its own commands
        XmlNode driver = device["driver"];
        driver.remove("iothread");  // it has no such threads
        driver["iothreads"].remove();
    }
    const Domain held(virDomainCreateXML(connection, tree.text().c_str(), VIR_DOMAIN_START_PAUSED));
    return held ? Rc() : failure();
}

bool isHeld(const XmlNode& runningXml) {
    return runningXml["title"].text().starts_with(mark);
}
pid_t holderOf(const XmlNode& runningXml) {
    const std::string title = runningXml["title"].text();
    // atoi skips the space after the mark, and gives 0 if no number follows.
    return title.starts_with(mark) ? std::atoi(title.substr(mark.size()).c_str()) : 0;
}

bool letGo(virDomain* machine) {
    int state = 0;
    // Only a machine known to run is spared. When its state can't be told it is destroyed, and
    // true does not say that this has worked.
    if (virDomainGetState(machine, &state, nullptr, 0) == 0 && state == VIR_DOMAIN_RUNNING) return false;
    (void)virDomainDestroy(machine);
    return true;
}

// It stands still, so that it can't end by itself.
bool wasEndedForOther(virDomain* held) {
    return hasEnded(held, VIR_DOMAIN_SHUTOFF_CRASHED) || hasEnded(held, VIR_DOMAIN_SHUTOFF_SHUTDOWN);
}

bool hasFailedToStart(virDomain* machine) {
    return hasEnded(machine, VIR_DOMAIN_SHUTOFF_FAILED);
}

bool startAfterHold(virDomain* machine) {
    constexpr auto betweenLooks = std::chrono::milliseconds(50);
    constexpr int looks = 40, starts = 3;
    for (int i = 0; i < starts; ++i) {
        const bool isStarted = virDomainCreate(machine) == 0;
        int look = 0;
        // A failed start waits out all 40 looks, 2 seconds, before the next try, while one that
        // crashes is tried again at once. Three starts so take about 6 seconds at worst, besides
        // the calls themselves.
        while (look < looks && !(isStarted && hasEnded(machine, VIR_DOMAIN_SHUTOFF_CRASHED))) {
            std::this_thread::sleep_for(betweenLooks);
            ++look;
        }
        if (isStarted && look == looks) return true;
    }
    return false;
}

HoldWatch::HoldWatch(virDomain* machine) : machine_(machine) {
    thread_ = std::thread([this] {
        nameCurrentThread(u"held machine");
        constexpr auto betweenLooks = std::chrono::milliseconds(50);
        // Held except while waiting, so that each look() runs under the mutex, here as in end().
        std::unique_lock lock(mutex_);
        while (!ends_.wait_for(lock, betweenLooks, [this] { return isOver_; })) look();
    });
}

HoldWatch::~HoldWatch() {
    (void)end();
}

void HoldWatch::look() {
    int state = 0;
    virDomainBlockStatsStruct disks{};
    if (virDomainGetState(machine_, &state, nullptr, 0) != 0 || state != VIR_DOMAIN_RUNNING) return;
    // The empty path asks for the sum over all disks. If that fails, it counts as written, and the
    // machine goes on running.
    const bool hasWritten =
        virDomainBlockStats(machine_, "", &disks, sizeof disks) != 0 || disks.wr_bytes > 0;
    if (!hasWritten && virDomainSuspend(machine_) == 0) isWanted_ = true;
}

bool HoldWatch::end() {
    {
        const std::lock_guard lock(mutex_);
        // The first call looks once more, for a machine that was let run since the last look of
        // the thread. Later calls, as from the destructor, skip this.
        if (!std::exchange(isOver_, true)) look();
    }
    ends_.notify_all();
    // Outside the lock, since the thread needs the mutex to come out of its wait. After this
    // nobody else writes isWanted_.
    if (thread_.joinable()) thread_.join();
    return isWanted_;
}

}  // namespace zar
