// One way of a connection through memory that two processes share: a ring of three slots that one end
// fills and the other one empties.
//
//      0  size of the segment               24  1: the writer has finished
//      4  the slot to read next             36  -458: the writer has failed
//      8  bytes already read from it        40  -458: the reader takes nothing more
//     12  the slot to write next            44  1: the session was cancelled
//     16  how many slots are full           52  the slots: a count of bytes, then the bytes
//     20  how many there are            3145798 12345
//
// Each field has one writer, besides the count of full slots, which changes in one step: so nobody waits
// for a lock, nor for one that a killed process holds. What the other end has written is checked.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "platform/processes/handles.h"

namespace zar {

struct HandleEnd {
    void operator()(HANDLE handle) const { CloseHandle(handle); }
};
using SharedHandle = std::unique_ptr<void, HandleEnd>;

class SharedRing {
public:
    static constexpr std::size_t slotRoom = 1'048'576;

    // `name` is "S2C_" or "C2S_" and the session's number. rc::sharedMemoryNotMade when it can't be made,
    // rc::sharedMemoryMissing when it is not there.
    Rc create(const std::u16string& name);
    Rc open(const std::u16string& name);
    // Both ends have it: it is gone with them, however they end.
    void forgetNames();

    // --- The end that writes ---
    bool hasRoom() const;
    // Copies what fits in the slot that is being filled.
    std::size_t put(ByteView bytes);
    std::size_t gathered() const { return filled_; }
    void publish();  // lets the other end have it
    void finish();   // nothing more comes
    bool isRefused() const;
    HANDLE roomEvent() const { return notFull_.get(); }

    // --- The end that reads ---
    bool hasBytes() const;
    // 0 when what is there makes no sense.
    std::size_t take(std::span<std::uint8_t> room);
    bool isFinished() const;
    void refuse();  // nothing more is taken
    HANDLE bytesEvent() const { return notEmpty_.get(); }

private:
    enum Field : std::size_t;
    std::uint32_t get(Field field) const;
    void set(Field field, std::uint32_t value);
    std::uint32_t addFull(std::int32_t change);
    std::span<std::uint8_t> slot(std::uint32_t number) const;
    Rc join(const std::u16string& name, bool create);

    SharedHandle segment_, notFull_, notEmpty_;
    std::span<std::uint8_t> memory_;
    std::size_t filled_ = 0;           // of the slot that is being written
    std::size_t read_ = 0, size_ = 0;  // of the slot that is being read
};

}  // namespace zar
