// Bytes of records that are much alike, in few bits: an arithmetic coder that learns which bytes come
// in each place. Whoever reads them names the same places in the same order.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

class ByteModels {
protected:
    explicit ByteModels(std::size_t places) : models_(places) {}

    // How likely each bit of a byte is a one, after the bits before it.
    using Model = std::array<std::uint16_t, 256>;
    Model& modelOf(std::size_t place);
    // Narrows the range to the part of this bit.
    void narrow(std::uint16_t& chance, bool bit, std::uint32_t middle);
    std::uint32_t middleFor(std::uint16_t chance) const {
        return low_ + ((high_ - low_) >> 12) * (chance >> 4 | 1U);
    }
    // The first byte of all that is in the range is settled.
    bool isSettled() const { return (low_ ^ high_) >> 24 == 0; }
    void shift() { low_ <<= 8, high_ = high_ << 8 | 0xFF; }

    std::uint32_t low_ = 0, high_ = ~std::uint32_t{0};

private:
    std::vector<std::unique_ptr<Model>> models_;
};

class ByteEncoder : private ByteModels {
public:
    // They go behind what stands in `bytes`.
    ByteEncoder(std::size_t places, std::vector<std::uint8_t>& bytes) : ByteModels(places), bytes_(bytes) {}
    void put(std::uint8_t byte, std::size_t place);
    void finish() { bytes_.push_back(static_cast<std::uint8_t>(high_ >> 24)); }

private:
    std::vector<std::uint8_t>& bytes_;
};

// How many there are is not told; behind the last one come others that were never put in.
class ByteDecoder : private ByteModels {
public:
    ByteDecoder(std::size_t places, ByteView bytes);
    std::uint8_t take(std::size_t place);

private:
    void fetch();

    ByteView bytes_;
    std::uint32_t code_ = 0;
};

}  // namespace zar
