// Records that are much alike, in few bytes: a field is what differs from the same field of the
// record before, which had the same kind.
//
//     FactWriter writer;
//     writer.begin(Fact::ended);        FactReader reader(bytes);
//     writer(id, name);                 while (const Fact fact = reader.begin()) reader(id, name);
//
// One description can serve both: each takes its fields as lvalues. What a reader gives of a
// text is good until the next record of its kind. Facts that are kept for long are packed:
//
//     0xFF     in front
//     number   of bytes that they have unpacked
//     then these, each coded as what it is a part of (byte_coder.h)
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <optional>
#include <type_traits>
#include <vector>

#include "base/text/bytes.h"
#include "storage/catalogue/byte_coder.h"

namespace zar {

// Seven bits a byte: small numbers take few.
void putNumber(std::vector<std::uint8_t>& bytes, std::uint64_t value);
// Off the front. False when the bytes hold none.
bool takeNumber(ByteView& bytes, std::uint64_t& value);

// Small differences in both directions become small numbers.
constexpr std::uint64_t folded(std::uint64_t difference) {
    return difference << 1 ^ (difference >> 63 ? ~std::uint64_t{0} : 0);
}
constexpr std::uint64_t unfolded(std::uint64_t value) {
    return value >> 1 ^ (value & 1 ? ~std::uint64_t{0} : 0);
}

class FactHistory {
protected:
    static constexpr std::size_t kinds = 8, fields = 24;
    struct Last {
        std::array<std::uint64_t, fields> numbers{};
        std::array<std::vector<std::uint8_t>, fields> texts;
    };
    // What a byte is a part of.
    enum class Part : std::uint8_t { kind, number, moreOfNumber, text, same, changed = same + 4 };
    static constexpr std::size_t parts = 12, places = kinds * fields * parts;

    void enter(std::size_t kind) {
        last_ = &history_[kind];
        kind_ = kind;
        field_ = 0;
    }
    std::size_t placeOf(Part part) const {
        // A kind mostly follows another.
        return (kind_ * fields + (part == Part::kind ? 0 : field_ - 1)) * parts +
               static_cast<std::size_t>(part);
    }
    // The first numbers of a text say where the object differs from the one before.
    static Part ofRun(Part part, std::size_t run) {
        return static_cast<Part>(static_cast<std::size_t>(part) + std::min<std::size_t>(run, 3));
    }

    std::array<Last, kinds> history_;
    Last* last_ = nullptr;
    std::size_t kind_ = 0, field_ = 0;
};

class FactWriter : private FactHistory {
public:
    // A kind is 1 to 7.
    void begin(auto kind) {
        put(static_cast<std::uint8_t>(kind), Part::kind);
        enter(static_cast<std::size_t>(kind));
    }
    template <class... Values>
    void operator()(const Values&... values) {
        (field(values), ...);
    }

    bool empty() const { return bytes_.empty(); }
    ByteView bytes() const { return bytes_; }
    std::vector<std::uint8_t> packed() const;

private:
    template <class T>
    requires std::integral<T> || std::is_enum_v<T>
    void field(T value) { number(static_cast<std::uint64_t>(value)); }
    void field(const ByteView& text);
    void number(std::uint64_t value);
    void plain(std::uint64_t value, Part part);
    void put(std::uint8_t byte, Part part) {
        bytes_.push_back(byte);
        places_.push_back(static_cast<std::uint16_t>(placeOf(part)));
    }

    std::vector<std::uint8_t> bytes_;
    std::vector<std::uint16_t> places_;  // of each
};

class FactReader : private FactHistory {
public:
    // Packed or not.
    explicit FactReader(ByteView bytes);

    // The kind of the next record; 0 at the end, and after bytes that make no sense.
    std::uint8_t begin();
    bool ok() const { return ok_; }

    template <class... Values>
    void operator()(Values&... values) {
        (field(values), ...);
    }

private:
    template <class T>
    requires std::integral<T> || std::is_enum_v<T>
    void field(T& value) { value = static_cast<T>(number()); }
    void field(ByteView& text);
    std::uint64_t number();
    std::uint64_t plain(Part part);
    std::uint8_t take(Part part);

    ByteView bytes_;
    std::uint64_t left_;  // unpacked
    std::optional<ByteDecoder> packed_;
    bool ok_ = true;
};

}  // namespace zar
