/*
 * Joins a client and a server in one process by two queues of buffers, one for each direction.
 * Small verbs are copied together into one buffer, which goes over when it is full, when a verb is
 * urgent, on a flush, or before the same end reads if reading sends; take cuts it into single
 * verbs again. Either end's abort or close stops both queues and the shared pool. For new
 * connections, open puts the server's end into the waiting list of a named listener, and accept
 * takes it out.
 */
#include "session/transport/in_process.h"

#include <condition_variable>
#include <cstring>
#include <deque>
#include <optional>
#include <stop_token>
#include <utility>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "session/conversation/verb_queue.h"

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

    Rc give(BufferLease verb, std::size_t size, Urgency urgency) override {
        if (aborted_) return result(VerbQueue::Outcome::aborted, "");
        // Only a buffer with exactly one whole verb may join others, because take cuts them apart
        // again by the size that each verb states.
        const std::optional<VerbView> view = VerbView::of(verb.room().first(size));
        const bool gathers = size <= smallVerb && view && view->size() == size;
        // What has gathered goes first when the new verb can't join it, which keeps the order.
        // With 60 KB gathered, 5 KB more would pass the 64 KB.
        if (!gathers || gatheredSize_ + size > gatherSize)
            if (const Rc rc = handOver(urgency); rc.failed()) return rc;
        // The first verb isn't copied: its own buffer becomes the one that later verbs are copied
        // into.
        if (gathered_)
            std::memcpy(gathered_.room().data() + gatheredSize_, verb.room().data(), size);
        else if (gathered_ = std::move(verb).whole(); !gathered_)
            return rc::commEnded;
        gatheredSize_ += size;
        return gathers && urgency == Urgency::waits ? rc::success : handOver(urgency);
    }
    Rc flush() override { return handOver(Urgency::waits); }

    Rc take(BufferLease& verb) override {
        if (aborted_) return result(VerbQueue::Outcome::aborted, "");
        if (!arrived_) {
            // The question may still lie in gathered_; whoever waited for the answer without
            // sending it could wait forever.
            if (readSends())
                if (const Rc rc = flush(); rc.failed()) return rc;
            // A stop request ends the wait below; if it came earlier, the callback runs right
            // here.
            const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
            const VerbQueue::Outcome outcome = in_.take(arrived_, arrivedSize_);
            if (outcome != VerbQueue::Outcome::done)
                return result(outcome, "KrvRecvBuff(%p): Communications abnormally terminated.\n");
            read_ = 0;
        }
        const std::optional<VerbView> view =
            VerbView::of(arrived_.room().subspan(read_, arrivedSize_ - read_));
        if (read_ == 0 && (!view || view->size() == arrivedSize_)) {
            verb = std::move(arrived_);
            return {};
        }
        // What can't be read as a verb is given out as one piece up to the end of the buffer.
        const std::size_t size = view ? view->size() : arrivedSize_ - read_;
        verb = arrived_.part(read_, size);
        // With verbs of 100 and 50 bytes, read_ goes from 0 to 100 to 150, and there the buffer is
        // given back.
        read_ += size;
        if (read_ == arrivedSize_) arrived_.giveBack();
        return {};
    }
    const std::shared_ptr<VerbBufferPool>& pool() const override { return line_->pool; }

    void abort() override {
        // Set before the queues are aborted, so that a call which wakes up in them finds it in
        // result.
        aborted_ = true;
        out_.abort();
        in_.abort();
        line_->pool->close();
    }
    // The other end still reads what it was sent.
    Rc close() override {
        const Rc rc = handOver(Urgency::last);
        out_.end();
        in_.end();
        line_->pool->close();
        return rc;
    }

private:
    // Copying a small verb costs less than handing it over.
    static constexpr std::size_t smallVerb = 16 * 1024, gatherSize = 64 * 1024;

    Rc handOver(Urgency urgency) {
        if (!gathered_) return {};
        const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
        // Lease and size are taken out before put, so bytes whose hand-over failed aren't sent
        // again.
        BufferLease buffer = std::move(gathered_);
        const VerbQueue::Outcome outcome =
            out_.put(buffer, std::exchange(gatheredSize_, 0), urgency == Urgency::last);
        return result(outcome, "KrvWrite(%p): The other side has aborted/closed the session.\n");
    }
    Rc result(VerbQueue::Outcome outcome, const char* ended) const {
        if (outcome == VerbQueue::Outcome::done) return {};
        // Asked before aborted_, because a stop request aborts the line too and would otherwise be
        // told as commAborted.
        if (threadStopRequested()) return rc::abortedByUser;
        if (aborted_) return rc::commAborted;
        if (traceOn(TR_SESSION)) traceLine(formatNarrow(ended, this));
        return rc::commEnded;
    }

    // Keeps alive the queues that out_ and in_ refer to.
    std::shared_ptr<Line> line_;
    VerbQueue& out_;
    VerbQueue& in_;
    BufferLease gathered_;  // small verbs that still wait on this side
    std::size_t gatheredSize_ = 0;
    BufferLease arrived_;  // the rest of a buffer from the other end
    std::size_t arrivedSize_ = 0, read_ = 0;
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
        // A wait with a limit has run out.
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
        // A listener that was stopped but still exists no longer holds the name.
        if (!present->stopped) return rc::alreadyExists;
    }
    place = clients;
    listener = std::make_unique<InProcessListener>(std::move(clients));
    return {};
}

std::shared_ptr<WaitingClients> InProcessListeners::find(std::u16string_view name) {
    const std::lock_guard lock(mutex_);
    const auto found = byName_.find(name);
    // The entry outlives its listener; lock then gives null, as for a name that was never there.
    return found == byName_.end() ? nullptr : found->second.lock();
}

Rc InProcessListeners::open(std::u16string_view name, std::size_t buffers,
                            std::unique_ptr<Transport>& client) {
    std::shared_ptr<WaitingClients> clients = find(name);
    if (VirtualServerStart* server = current<VirtualServerStart>(); !clients && !name.empty() && server) {
        const std::lock_guard lock(starting_);
        if (!server->ccCheckStartVirtualServer()) return rc::commEnded;
        // Looked up again, since a start may have registered the name, be it by this client or by
        // one that held starting_ before.
        clients = find(name);
    }
    if (!clients) return rc::refused;
    TransportPair pair = connectInProcess(buffers);
    {
        const std::lock_guard lock(clients->mutex);
        // The listener may have stopped since find, and nobody would accept what was queued now.
        if (clients->stopped) return rc::refused;
        clients->queue.push_back(std::move(pair.server));
    }
    clients->changed.notify_one();
    client = std::move(pair.client);
    return {};
}

}  // namespace zar
