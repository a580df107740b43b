// The process's connection to libvirt.
#pragma once

#include <mutex>
#include <string>

#include "vm/host/libvirt/libvirt.h"

namespace zar {

class Connection {
public:
    Connection() = default;
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    // An empty address: the machines of the system for root, those of their own session for others. A daemon
    // that does not answer is given up after a while.
    Rc open(const std::string& address);
    // Again when it was lost: the daemon ends by itself when nobody needs it.
    Rc renew();

    virConnect* get() const { return connection_; }

private:
    std::mutex mutex_;
    std::string address_;
    virConnect* connection_ = nullptr;
};

}  // namespace zar
