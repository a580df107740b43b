// One end of a named pipe: to a server on this computer, or to the journal service, which also calls
// back on pipes that its client has made.
#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/messages/message_number.h"
#include "platform/types.h"
#include "session/codes.h"
#include "session/transport/acceptor.h"
#include "session/transport/transport.h"

namespace zar {

class PipeTransport final : public StreamTransport {
public:
    PipeTransport() = default;
    ~PipeTransport() override;

    // As a client. A pipe that nobody has made is told in the error log unless the failure is quiet.
    Rc open(std::u16string_view name, bool quiet = false);

    // The inbound end: made first, then one client after the other. An accept that fails answers the
    // Win32 code.
    // `patience`: for whoever has the name to end.
    Rc create(std::u16string_view name, std::uint32_t instances = 2, std::chrono::milliseconds patience = {});
    Rc accept(std::chrono::milliseconds limit);
    void disconnect();

    // Who has the other end is an administrator or the user of this process.
    bool isPartnerTrusted() const;

    // False once the other end is gone, with nothing left to read.
    bool isConnected() const;

    // Waits until the room can be filled, and leaves the bytes in the pipe.
    Rc peek(std::span<std::uint8_t> room, std::chrono::milliseconds limit);
    static std::chrono::milliseconds peekTime();  // the usual limit

    // For the connection there is: a write fails when the other end takes nothing for so long.
    void limitWrites(std::chrono::milliseconds limit);

    Rc read(std::span<std::uint8_t> room) override;
    Rc write(ByteView bytes) override;
    // Answers rc::writePending when the other end has yet to take some of it. The bytes stay as they are
    // until the next call that writes, flushes or closes, which waits for that and has its failure.
    Rc writeAsync(ByteView bytes);
    Rc flush() override;
    void abort() override { aborted_.request_stop(); }
    Rc close() override;

private:
    Rc waitForBytes();
    Rc writeAll(ByteView bytes);
    Rc endPending();

    std::future<Rc> pending_;  // guarded by sending_
    HANDLE pipe_ = INVALID_HANDLE_VALUE;
    std::mutex sending_;
    std::stop_source aborted_;
};

}  // namespace zar
