// The bytes of a command's answer, whatever pieces they come in, and the record that may stand in any answer.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "admin/state.h"
#include "base/rc.h"

namespace zar {

struct ServerEvent {
    std::uint32_t session = 0;
    std::string node, text;
};

class AnswerStream {
public:
    explicit AnswerStream(admState& state) : state_(state) {}

    // False once the connection has failed. Then that was told, and the session is signed on
    // again where people go on typing.
    bool read(std::span<std::uint8_t> room);
    std::uint8_t u8() { return static_cast<std::uint8_t>(number<1>()); }
    std::uint16_t u16() { return static_cast<std::uint16_t>(number<2>()); }
    std::uint32_t u32() { return number<4>(); }
    // In the character set of this machine. What is longer than `most` is read and left out.
    std::string text(std::size_t size, std::size_t most = 65535);
    void skip(std::size_t size) { (void)text(size, 0); }
    ServerEvent event();  // behind its type

    bool ok() const { return rc_.ok(); }
    Rc result() const { return rc_; }
    // What came makes no sense: the connection ends, for nobody knows where the next answer begins.
    void refuse();

private:
    template <std::size_t size>
    std::uint32_t number() {
        std::uint8_t bytes[size] = {};
        (void)read(bytes);
        std::uint32_t value = 0;
        for (const std::uint8_t byte : bytes) value = value << 8 | byte;
        return value;
    }
    void fail(Rc rc);

    admState& state_;
    Rc rc_;
};

}  // namespace zar
