// One end of a pipe, anonymous or named: a local socket, since writing to one whose
// other end is gone need not raise a signal.
#pragma once

#include "platform/files/descriptor.h"
#include "platform/processes/handles.h"

namespace zar {

class PipeEnd : public StreamObject {
public:
    explicit PipeEnd(Descriptor socket) : socket_(std::move(socket)) {}

    // Until there is something to read, or the other end is gone.
    DWORD wait(Deadline until, const std::stop_token& stop) override;
    bool read(std::span<BYTE> room, DWORD& count) override;
    bool write(std::span<const BYTE> bytes, DWORD& count) override;

    // Copies up to the room's size without taking it; tells how much there is.
    bool peek(std::span<BYTE> room, DWORD& count, DWORD& available);

    int descriptor() const { return socket_.number(); }

protected:
    Descriptor socket_;
};

// Waits until a descriptor has one of poll's events. Answers a WAIT_ value.
DWORD waitForEvents(int descriptor, short events, Deadline until, const std::stop_token& stop);

}  // namespace zar
