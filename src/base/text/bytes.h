// Reading and writing binary fields that come from, or go to, the outside:
// verbs, files, records. No read leaves the span and no write passes the
// limit; the first field that does not fit makes the object fail for good.
#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace zar {

using ByteView = std::span<const std::uint8_t>;

enum class ByteOrder { big, little };

class ByteReader {
public:
    explicit ByteReader(ByteView bytes, ByteOrder order = ByteOrder::big) : bytes_(bytes), order_(order) {}

    // After a failure every number reads as 0 and every view as empty.
    bool ok() const { return ok_; }
    void fail() { ok_ = false; }
    std::size_t position() const { return position_; }
    std::size_t left() const { return ok_ ? bytes_.size() - position_ : 0; }

    template <std::unsigned_integral T>
    T number() {
        const ByteView field = take(sizeof(T));
        T value = 0;
        for (std::size_t i = 0; i < field.size(); ++i) {
            const std::size_t at = order_ == ByteOrder::big ? i : field.size() - 1 - i;
            value = static_cast<T>(static_cast<std::uint64_t>(value) << 8 | field[at]);
        }
        return value;
    }
    std::uint8_t u8() { return number<std::uint8_t>(); }
    std::uint16_t u16() { return number<std::uint16_t>(); }
    std::uint32_t u32() { return number<std::uint32_t>(); }
    std::uint64_t u64() { return number<std::uint64_t>(); }

    ByteView take(std::size_t count) {
        if (!ok_ || count > bytes_.size() - position_) {
            ok_ = false;
            return {};
        }
        const ByteView field = bytes_.subspan(position_, count);
        position_ += count;
        return field;
    }
    void skip(std::size_t count) { take(count); }
    void moveTo(std::size_t position) {
        if (position > bytes_.size()) ok_ = false;
        if (ok_) position_ = position;
    }

    // A part somewhere else in the same bytes, as offset and length fields name it.
    ByteView part(std::size_t offset, std::size_t length) {
        if (!ok_ || offset > bytes_.size() || length > bytes_.size() - offset) {
            ok_ = false;
            return {};
        }
        return bytes_.subspan(offset, length);
    }

private:
    ByteView bytes_;
    ByteOrder order_;
    std::size_t position_ = 0;
    bool ok_ = true;
};

// Writes into memory of a fixed size that the caller owns.
class ByteWriter {
public:
    explicit ByteWriter(std::span<std::uint8_t> room, ByteOrder order = ByteOrder::big)
        : room_(room), order_(order) {}

    bool ok() const { return ok_; }
    void fail() { ok_ = false; }
    std::size_t position() const { return position_; }
    ByteView written() const { return room_.first(position_); }

    template <std::unsigned_integral T>
    void number(T value) {
        std::uint8_t field[sizeof(T)];
        for (std::size_t i = 0; i < sizeof(T); ++i) {
            const std::size_t at = order_ == ByteOrder::big ? sizeof(T) - 1 - i : i;
            field[at] = static_cast<std::uint8_t>(static_cast<std::uint64_t>(value) >> (8 * i));
        }
        put(field);
    }
    void u8(std::uint8_t value) { number(value); }
    void u16(std::uint16_t value) { number(value); }
    void u32(std::uint32_t value) { number(value); }
    void u64(std::uint64_t value) { number(value); }

    void put(ByteView bytes) {
        if (!ok_ || bytes.size() > room_.size() - position_) {
            ok_ = false;
            return;
        }
        if (!bytes.empty()) std::memcpy(room_.data() + position_, bytes.data(), bytes.size());
        position_ += bytes.size();
    }
    void zeros(std::size_t count) {
        if (!ok_ || count > room_.size() - position_) {
            ok_ = false;
            return;
        }
        std::memset(room_.data() + position_, 0, count);
        position_ += count;
    }
    void moveTo(std::size_t position) {
        if (position > room_.size()) ok_ = false;
        if (ok_) position_ = position;
    }

private:
    std::span<std::uint8_t> room_;
    ByteOrder order_;
    std::size_t position_ = 0;
    bool ok_ = true;
};

}  // namespace zar
