#include "session/in_process.h"

#include <condition_variable>
#include <deque>
#include <stop_token>
#include <utility>

#include "base/current.h"
#include "base/threads.h"
#include "base/trace.h"
#include "session/verb_queue.h"

namespace zar {
namespace {

// What both ends share; it goes with the later of them.
struct Line {
    explicit Line(std::size_t buffers) : pool(VerbBufferPool::make(buffers)) {}

    VerbQueue toServer, toClient;
    std::shared_ptr<VerbBufferPool> pool;
};

class InProcessTransport final : public BufferTransport {
public:
    InProcessTransport(std::shared_ptr<Line> line, VerbQueue& out, VerbQueue& in)
        : line_(std::move(line)), out_(out), in_(in) {}
    ~InProcessTransport() override { (void)close(); }

    Rc give(BufferLease buffer, std::size_t size, Urgency urgency) override {
        const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
        const VerbQueue::Outcome outcome = out_.put(buffer, size, urgency == Urgency::last);
        return result(outcome, "KrvWrite(%p): The other side has aborted/closed the session.\n");
    }
    Rc take(BufferLease& buffer) override {
        const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
        return result(in_.take(buffer), "KrvRecvBuff(%p): Communications abnormally terminated.\n");
    }
    const std::shared_ptr<VerbBufferPool>& pool() const override { return line_->pool; }

    void abort() override {
        aborted_ = true;
        out_.abort();
        in_.abort();
        line_->pool->close();
    }
    // The other end still reads what it was sent.
    Rc close() override {
        out_.end();
        in_.end();
        line_->pool->close();
        return {};
    }

private:
    Rc result(VerbQueue::Outcome outcome, const char* ended) const {
        if (outcome == VerbQueue::Outcome::done) return {};
        if (threadStopRequested()) return rc::abortedByUser;
        if (aborted_) return rc::commAborted;
        if (traceOn(TR_SESSION)) traceLine(formatNarrow(ended, this));
        return rc::commEnded;
    }

    std::shared_ptr<Line> line_;
    VerbQueue& out_;
    VerbQueue& in_;
    std::atomic<bool> aborted_{false};
};

}  // namespace

TransportPair connectInProcess(std::size_t buffers) {
    const auto line = std::make_shared<Line>(buffers);
    return {std::make_unique<InProcessTransport>(line, line->toServer, line->toClient),
            std::make_unique<InProcessTransport>(line, line->toClient, line->toServer)};
}

// Connections that were opened and not yet accepted.
struct WaitingClients {
    std::mutex mutex;
    std::condition_variable_any changed;
    std::deque<std::unique_ptr<Transport>> queue;
    bool stopped = false;
};

namespace {

class InProcessListener final : public Listener {
public:
    explicit InProcessListener(std::shared_ptr<WaitingClients> clients) : clients_(std::move(clients)) {}
    ~InProcessListener() override { stop(); }

    Rc accept(std::unique_ptr<Transport>& connection, Limit limit) override {
        std::unique_lock lock(clients_->mutex);
        const auto decided = [&] { return clients_->stopped || !clients_->queue.empty(); };
        if (limit)
            clients_->changed.wait_for(lock, threadStopToken(), *limit, decided);
        else
            clients_->changed.wait(lock, threadStopToken(), decided);
        if (clients_->stopped || threadStopRequested()) return rc::finished;
        if (clients_->queue.empty()) return rc::nobodyConnected;
        connection = std::move(clients_->queue.front());
        clients_->queue.pop_front();
        return {};
    }
    void stop() override {
        std::deque<std::unique_ptr<Transport>> refused;  // closed outside the lock
        {
            const std::lock_guard lock(clients_->mutex);
            clients_->stopped = true;
            refused.swap(clients_->queue);
        }
        clients_->changed.notify_all();
    }

private:
    std::shared_ptr<WaitingClients> clients_;
};

}  // namespace

Rc InProcessListeners::listen(std::u16string_view name, std::unique_ptr<Listener>& listener) {
    auto clients = std::make_shared<WaitingClients>();
    const std::lock_guard lock(mutex_);
    std::weak_ptr<WaitingClients>& place = byName_[std::u16string(name)];
    if (const auto present = place.lock()) {
        const std::lock_guard presentLock(present->mutex);
        if (!present->stopped) return rc::alreadyExists;
    }
    place = clients;
    listener = std::make_unique<InProcessListener>(std::move(clients));
    return {};
}

std::shared_ptr<WaitingClients> InProcessListeners::find(std::u16string_view name) {
    const std::lock_guard lock(mutex_);
    const auto found = byName_.find(name);
    return found == byName_.end() ? nullptr : found->second.lock();
}

Rc InProcessListeners::open(std::u16string_view name, std::size_t buffers,
                            std::unique_ptr<Transport>& client) {
    std::shared_ptr<WaitingClients> clients = find(name);
    if (VirtualServerStart* server = current<VirtualServerStart>(); !clients && !name.empty() && server) {
        const std::lock_guard lock(starting_);
        if (!server->ccCheckStartVirtualServer()) return rc::commEnded;
        clients = find(name);
    }
    if (!clients) return rc::refused;
    TransportPair pair = connectInProcess(buffers);
    {
        const std::lock_guard lock(clients->mutex);
        if (clients->stopped) return rc::refused;
        clients->queue.push_back(std::move(pair.server));
    }
    clients->changed.notify_one();
    client = std::move(pair.client);
    return {};
}

}  // namespace zar
