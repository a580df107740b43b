/*
 * Keeps a libvirt connection open and replaces it when it is lost. open() settles the address and
 * drops a connection to a different one; renew() then tests what is there and opens anew where
 * needed. The opening runs on a detached thread that shares an Opening with the waiting caller, so
 * a silent daemon holds the caller up for about 30 seconds and not for good. Both methods hold
 * mutex_ while they work on the address and the connection.
 */
#include "vm/host/libvirt/connection.h"

#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <thread>
#include <utility>

#include "platform/processes/threads.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

constexpr std::chrono::seconds patience{30};
// A sign every 5 seconds, of which 5 may go unanswered: a silent daemon counts as gone after about
// 30 seconds.
constexpr int secondsBetweenSigns = 5;
constexpr unsigned missingSigns = 5;

// libvirt hears from the daemon on a thread of its own, so it notices one that has gone silent.
void listen() {
    static const bool listening = [] {
        virSetErrorFunc(nullptr, [](void*, virError*) {});  // or it writes to the person's terminal
        (void)signal(SIGPIPE, SIG_IGN);  // or it ends this process when the daemon has ended
        if (virEventRegisterDefaultImpl() < 0) return false;
        // Wakes the loop below about once a second, even when no other event comes.
        virEventAddTimeout(
            1000, [](int, void*) {}, nullptr, nullptr);
        std::thread([] {
            nameCurrentThread(u"libvirt events");
            for (;;) (void)virEventRunDefaultImpl();
        }).detach();
        return true;
    }();
    (void)listening;
}

std::string usual() {
    if (const char* const wanted = std::getenv("LIBVIRT_DEFAULT_URI")) return wanted;
    return geteuid() == 0 ? "qemu:///system" : "qemu:///session";
}

// What a thread of its own opens. It may come too late: then nobody takes it.
struct Opening {
    std::mutex mutex;
    std::condition_variable done;
    bool isDone = false, isGivenUp = false;
    virConnect* connection = nullptr;
    std::string text;

    void run(const std::string& address) {
        virConnect* const opened = virConnectOpen(address.c_str());
        const std::string reason = opened ? "" : virGetLastErrorMessage();
        const std::lock_guard lock(mutex);
        // Tested under the mutex that the caller holds while giving up, so a late connection is
        // closed here and one in time belongs to the caller.
        if (isGivenUp && opened) virConnectClose(opened);
        connection = opened;
        text = reason;
        isDone = true;
        done.notify_all();
    }
};

}  // namespace

Connection::~Connection() {
    if (connection_) virConnectClose(connection_);
}

Rc Connection::open(const std::string& address) {
    {
        const std::lock_guard lock(mutex_);
        const std::string before = std::exchange(address_, address.empty() ? usual() : address);
        if (connection_ && address_ != before) virConnectClose(std::exchange(connection_, nullptr));
    }
    return renew();
}

Rc Connection::renew() {
    const std::lock_guard lock(mutex_);
    if (connection_ && virConnectIsAlive(connection_) == 1) return {};
    listen();
    const auto opening = std::make_shared<Opening>();
    std::thread([opening, address = address_] { opening->run(address); }).detach();
    std::unique_lock waiting(opening->mutex);
    if (!opening->done.wait_for(waiting, patience, [&] { return opening->isDone; })) {
        opening->isGivenUp = true;
        return failure(rc::noMachineHost, address_ + " does not answer");
    }
    if (!opening->connection) return failure(rc::noMachineHost, opening->text);
    // The dead one goes when its successor is there; after a failure it stays and is tested again
    // next time.
    if (connection_) virConnectClose(connection_);
    connection_ = opening->connection;
    virConnectSetKeepAlive(connection_, secondsBetweenSigns, missingSigns);
    return {};
}

}  // namespace zar
