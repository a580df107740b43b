// Records that are much alike, in few bytes: a field is what differs from the same field of the
// record before, which had the same kind.
//
//     FactWriter writer;
//     writer.begin(Fact::ended);        FactReader reader(bytes);
//     writer(id);                       while (const Fact fact = reader.begin()) …
//     writer(name);                         reader(id); reader(name);
//
// One description can serve both: each takes its fields as lvalues. What a reader gives of a
// text is good until the next record of its kind.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "base/bytes.h"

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
    std::array<Last, kinds> history_;
    Last* last_ = nullptr;
    std::size_t field_ = 0;
};

class FactWriter : private FactHistory {
public:
    // A kind is 1 to 7.
    template <class Kind>
    void begin(Kind kind) {
        bytes_.push_back(static_cast<std::uint8_t>(kind));
        last_ = &history_[static_cast<std::size_t>(kind)];
        field_ = 0;
    }
    template <class T>
    requires std::integral<T> || std::is_enum_v<T>
    void operator()(const T& value) { number(static_cast<std::uint64_t>(value)); }
    void operator()(const ByteView& text);

    bool empty() const { return bytes_.empty(); }
    ByteView bytes() const { return bytes_; }

private:
    void number(std::uint64_t value);
    void plain(std::uint64_t value) { putNumber(bytes_, value); }

    std::vector<std::uint8_t> bytes_;
};

class FactReader : private FactHistory {
public:
    explicit FactReader(ByteView bytes) : bytes_(bytes) {}

    // The kind of the next record; 0 at the end, and after bytes that make no sense.
    std::uint8_t begin();
    bool ok() const { return ok_; }

    template <class T>
    requires std::integral<T> || std::is_enum_v<T>
    void operator()(T& value) { value = static_cast<T>(number()); }
    void operator()(ByteView& text);

private:
    std::uint64_t number();
    std::uint64_t plain();

    ByteView bytes_;
    bool ok_ = true;
};

}  // namespace zar
