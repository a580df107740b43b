// Connections inside the process: a verb travels as the buffer it lies in, and
// nothing is copied. Listeners have names, by which a client says whom it wants.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "session/transport/acceptor.h"
#include "session/transport/transport.h"

namespace zar {

struct WaitingClients;

// Who listens in this process. The engine holds one (Present); without one
// there is nobody to connect to.
class InProcessListeners {
public:
    // -1 when nobody listens under the name, rc::commEnded when the virtual server can't be started.
    Rc open(std::u16string_view name, std::size_t buffers, std::unique_ptr<Transport>& client);
    // rc::alreadyExists when the name is taken. The listener's end frees it.
    Rc listen(std::u16string_view name, std::unique_ptr<Listener>& listener);

private:
    std::shared_ptr<WaitingClients> find(std::u16string_view name);

    std::mutex starting_;  // of the virtual server; never held while a session is opened
    std::mutex mutex_;
    std::map<std::u16string, std::weak_ptr<WaitingClients>, std::less<>> byName_;
};

// The engine's virtual server listens under the names "VS_...". It is started
// when the first session asks for one of them; without it installed, a name
// that nobody has registered is simply unknown.
class VirtualServerStart {
public:
    virtual ~VirtualServerStart() = default;
    virtual bool ccCheckStartVirtualServer() = 0;
};

// Two ends that are connected already.
struct TransportPair {
    std::unique_ptr<BufferTransport> client, server;
};
TransportPair connectInProcess(std::size_t buffers = VerbBufferPool::standardSize);

}  // namespace zar
