// A client's connection to the journal service of this computer.
//
//     const auto journal = JnlConnection::jnlSignon();
//     if (!journal) …  // there is none, and everything works without
//
// Requests go out over the session's pipe. For an answer the client makes a pipe of its own, names it
// in the request, and the service calls back. Both ends make sure that the other one is an
// administrator's or the same user's: whoever could pose as the service would keep changes from being
// backed up. One thread uses a connection, beside those that only give signs of life.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "journal/verbs.h"
#include "session/transport/pipe_transport.h"

namespace zar {

class JnlConnection {
public:
    // Null when no service answers, which is nothing to log. `patience`: how long it may take for an answer,
    // before a question ends with rc::pipeTimedOut.
    static std::unique_ptr<JnlConnection> jnlSignon(
        std::chrono::milliseconds patience = PipeTransport::peekTime());
    ~JnlConnection();  // ends the session
    JnlConnection(const JnlConnection&) = delete;
    JnlConnection& operator=(const JnlConnection&) = delete;

    // A pipe for the answers to one request. It is given up when this ends.
    class Responses {
    public:
        Responses(JnlConnection& session, std::u16string_view base);
        ~Responses();
        Responses(const Responses&) = delete;
        Responses& operator=(const Responses&) = delete;

        bool isOpen() const { return open_; }
        const std::u16string& name() const { return name_; }
        // Waits until the service has called back.
        Rc accept();
        // One whole response that is what it says. While nothing comes the service is asked whether it
        // is still there: -1 when it is not, or silent for too long; rc::unexpected for what no service says.
        Rc jnlRead(std::vector<std::uint8_t>& verb);

    private:
        friend class JnlConnection;
        JnlConnection& session_;
        std::u16string name_;
        PipeTransport pipe_;
        bool open_ = false;
    };

    // A connection that broke is made again up to three times: rc::pipeTransferFailed when that fails, and
    // for a verb with too long a name; rc::pipeBroken when it breaks once more.
    enum class Retry : bool { no, yes };
    // Until the service has taken it. Who doesn't wait learns of a failure with the next verb.
    enum class Waits : bool { no, yes };
    Rc jnlWrite(const std::vector<std::uint8_t>& verb, Retry retry = Retry::yes, Waits waits = Waits::yes);
    // The answer also says that everything written before has been dealt with.
    bool jnlPing();
    // A sign of life, for which nothing comes back. Any thread; nothing is sent while another one writes.
    void jnlShortPing();

    // Counts up when the connection had to be made again: what the service knew of this one is gone.
    std::uint32_t generation() const { return generation_; }

private:
    explicit JnlConnection(std::chrono::milliseconds patience) : patience_(patience) {}
    bool signOn();
    Rc writeWithoutWaiting(const std::vector<std::uint8_t>& verb);

    const std::chrono::milliseconds patience_;
    std::recursive_mutex writing_;        // guards the rest: whoever signs on anew may have to ping meanwhile
    std::vector<std::uint8_t> onItsWay_;  // the pipe reads it until its next call
    std::unique_ptr<PipeTransport> pipe_;
    std::atomic<std::uint32_t> generation_ = 0;
    bool reconnecting_ = false;
};

}  // namespace zar
