// The data verbs of one object. Its bytes are put where they leave from: into the verb's own
// buffer. After each verb the status hears of it, and the server is asked whether all is well
// when it is time for that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "backup/send_object.h"
#include "session/buffer_lease.h"

namespace zar {

class DataVerbs {
public:
    explicit DataVerbs(const SendContext& context);

    std::size_t capacity() const { return capacity_; }  // of one verb, as DISKBUFFSIZE wants it
    std::size_t filled() const { return filled_; }

    // What is free in the verb at hand.
    Rc getRoom(std::span<std::uint8_t>& room);
    void add(std::size_t bytes) { filled_ += bytes; }
    void dropFilled() { filled_ = 0; }

    // Sends what was added, if anything.
    Rc SendVerb();

private:
    const SendContext& context_;
    const std::uint32_t code_;
    const std::size_t headerSize_;
    std::size_t capacity_;
    std::size_t filled_ = 0;
    BufferLease buffer_;
};

}  // namespace zar
