// Listens on a TCP/IP port for the acceptor.
#pragma once

#include <memory>

#include "base/rc.h"
#include "session/transport/acceptor.h"

namespace zar {

// rc::connectionClosed when the port can't be had; the error log says why.
Rc listenTcp(const ListenInfo& info, std::unique_ptr<Listener>& listener);

}  // namespace zar
