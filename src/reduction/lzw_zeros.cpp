#include "reduction/lzw_zeros.h"

#include <algorithm>
#include <utility>

#include "reduction/lzw.h"
#include "reduction/lzw_format.h"

namespace zar {
namespace {

// The widths change where a group of eight codes ends, so that none is filled up.
class Codes {
public:
    Codes() {
        const auto header = streamHeader(largestCodeWidth);
        stream_.assign(header.begin(), header.end());
    }

    void put(std::uint32_t code) {
        if (next_ > width_.largest()) width_.grow();
        held_ |= code << bits_;
        for (bits_ += width_.bits(); bits_ >= 8; bits_ -= 8, held_ >>= 8)
            stream_.push_back(static_cast<std::uint8_t>(held_));
        if (std::exchange(begun_, true) && next_ < codeLimit) ++next_;
    }
    // The string that the code makes which comes next: it may be this code.
    std::uint32_t next() const { return next_; }

    std::vector<std::uint8_t> end() {
        if (bits_ > 0) stream_.push_back(static_cast<std::uint8_t>(held_));
        return std::move(stream_);
    }

private:
    std::vector<std::uint8_t> stream_;
    CodeWidth width_;
    std::uint32_t next_ = firstString, held_ = 0;
    unsigned bits_ = 0;
    bool begun_ = false;
};

}  // namespace

std::vector<std::uint8_t> packZeros(ByteView inFront, std::uint64_t zeros) {
    Codes codes;
    for (const std::uint8_t byte : inFront) codes.put(byte);
    if (zeros == 0) return codes.end();
    codes.put(0);
    const std::uint32_t ofTwo = codes.next();  // and each one behind it has a zero more
    for (--zeros; zeros > 0;) {
        const std::uint64_t longest = std::min(codes.next(), codeLimit - 1) - ofTwo + 2;
        const auto size = static_cast<std::uint32_t>(std::min(zeros, longest));
        codes.put(size == 1 ? 0 : ofTwo + size - 2);
        zeros -= size;
    }
    return codes.end();
}

}  // namespace zar
