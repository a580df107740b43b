#include "vm/host/guest/guest_freeze.h"

#include <cstring>

#include "base/text/words.h"
#include "vm/host/libvirt/libvirt.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto untilThawed = 60s;  // a snapshot takes far less

// The agent waits for its scripts and hears nobody meanwhile. Without the one that hangs it freezes nothing.
constexpr const char* watchScript = R"sh(
sleep "$1"
for p in /proc/[0-9]*; do
    grep -q "^PPid:[[:space:]]*$PPID$" "$p/status" 2>/dev/null || continue
    case "$(tr '\0' ' ' <"$p/cmdline")" in *' freeze ') p=${p#/proc/}; kill -KILL "-$p" "$p" ;; esac
done
sleep "$2"
while read -r device place rest; do
    case "$device" in /*) fsfreeze --unfreeze "$(printf %b "$(printf %s "$place" | sed 's/\\/\\0/g')")" ;; esac
done </proc/mounts 2>/dev/null)sh";

}  // namespace

// Programs that were killed may have left the guest frozen, and requests to freeze it that come only now. A
// script in it that fails or hangs is no such thing; those that were called before it hold their databases,
// which "thaw" lets go.
Rc GuestFreeze::begin(virDomain* machine, std::chrono::seconds limit) {
    constexpr int mostTries = 4;
    machine_ = machine;
    (void)virDomainAgentSetResponseTimeout(machine, static_cast<int>((limit + untilThawed / 2).count()), 0);
    Rc rc;
    for (int i = 0; i < mostTries; ++i) {
        watch(limit);
        if (virDomainFSFreeze(machine, nullptr, 0, 0) >= 0) {
            stoodStill_ = true;
            return {};
        }
        const virError* const error = virGetLastError();
        const bool hangs = error && error->code == VIR_ERR_AGENT_UNRESPONSIVE;
        const bool fails = error && std::strstr(error->message, "hook");
        if (hangs)  // the guest will still freeze when the script ends, and nobody asks it to thaw
            rc = failure(
                rc::hostRefused,
                "its guest agent does not answer. A script that it calls with \"freeze\" may hang; when that "
                "ends and the machine stands still, 'virsh domfsthaw " +
                    forShell(virDomainGetName(machine)) + "' lets it go on");
        else if (fails)
            rc = failure(rc::hostRefused,
                         "a script that its guest agent calls with \"freeze\" has failed, or taken too long; "
                         "INCLUDE.VMSNAPSHOTATTEMPTS can back it up all the same");
        else
            rc = failure();
        (void)virDomainFSThaw(machine, nullptr, 0, 0);
        endWatch();
        if (hangs || fails) break;
    }
    return rc;
}

Rc GuestFreeze::end() {
    if (!stoodStill_) return {};
    const Rc rc = virDomainFSThaw(machine_, nullptr, 0, 0) < 0 ? failure() : Rc();
    if (rc.ok()) endWatch();
    return rc;
}

void GuestFreeze::watch(std::chrono::seconds limit) {
    virDomainRef(machine_);
    agent_ = std::make_unique<GuestAgent>(Domain(machine_));
    if (agent_
            ->start({"/bin/sh", "-c", watchScript, "sh", std::to_string(limit.count()),
                     std::to_string(untilThawed.count())},
                    {}, watcher_)
            .failed())
        watcher_ = 0;
}

void GuestFreeze::endWatch() {
    std::int64_t killer = 0;
    if (watcher_) (void)agent_->start({"/bin/kill", "-KILL", std::to_string(watcher_)}, {}, killer);
    watcher_ = 0;
}

}  // namespace zar
