// The 256-bit hash of the subfile cache: it tells whether a block of a file has changed, and
// whether a base is still what it was. Servers and caches hold values of it.
//
//     SubfileHash hash;
//     hash.add(bytes);                        in pieces of any size
//     const HashValue value = hash.value();   once
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

using HashValue = std::array<std::uint8_t, 32>;

class SubfileHash {
public:
    void add(ByteView bytes);
    HashValue value();

private:
    using State = std::array<std::uint32_t, 8>;
    void takeWhole(const std::uint8_t* bytes);
    static void mix(State& state);

    State state_ = startState();
    std::uint64_t length_ = 0;
    HashValue pending_{};  // fewer bytes than the state takes at once

    static constexpr State startState() {
        State state{};
        for (std::uint32_t& word : state) word = 0x9E3779B9;
        return state;
    }
};

HashValue dsHash64(ByteView bytes);
Rc ccHashFile(std::u16string_view path, HashValue& hash);

}  // namespace zar
