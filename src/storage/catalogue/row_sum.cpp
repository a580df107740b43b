/*
 * Adds up rows as sixteen separate 64-bit numbers that wrap, so the order does not matter and a
 * row that goes cancels the same row that came.
 */
#include "storage/catalogue/row_sum.h"

#include <algorithm>
#include <cstring>

#include "reduction/digest.h"

namespace zar {

RowSum::RowSum(ByteView bytes) {
    // Shorter input leaves the remaining numbers 0, longer input is cut off.
    if (!bytes.empty()) std::memcpy(numbers_.data(), bytes.data(), std::min(bytes.size(), sizeof numbers_));
}

Rc RowSum::add(ByteView row, Row how) {
    Digest digest(DigestType::sha256);
    std::array<std::uint8_t, sizeof(Sha256Value) + 1> seed{};  // of the row, and which part
    Rc rc = digest.of({row}, std::span(seed).first<sizeof(Sha256Value)>());
    RowSum number;
    const std::span<std::uint8_t> room(reinterpret_cast<std::uint8_t*>(number.numbers_.data()),
                                       sizeof numbers_);
    // Four hashes of 32 bytes fill the 128. They differ only in the last byte of the seed, which
    // runs from 0 to 3.
    for (std::size_t at = 0; rc.ok() && at < room.size(); at += sizeof(Sha256Value), ++seed.back())
        rc = digest.of({seed}, room.subspan(at, sizeof(Sha256Value)));
    if (how == Row::goes)
        for (std::uint64_t& each : number.numbers_) each = 0 - each;
    // If a hash fails, the sum stays as it was.
    if (rc.ok()) add(number);
    return rc;
}

void RowSum::add(const RowSum& others) {
    for (std::size_t i = 0; i < numbers_.size(); ++i) numbers_[i] += others.numbers_[i];
}

ByteView RowSum::bytes() const {
    return {reinterpret_cast<const std::uint8_t*>(numbers_.data()), sizeof numbers_};
}

}  // namespace zar
