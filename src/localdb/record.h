// Database records are described once, by a struct whose fields() names its
// members in the order in which they lie in the record:
//
//     struct ChangeRecord {
//         Action action = Action::create;   // an enum lies as its underlying number
//         std::uint64_t modified = 0;
//         NarrowText<65> server;            // 65 bytes, the last one always zero
//
//         void fields(auto&& field) { field(action, Gap<4>{}, modified, server); }
//     };
//
// writeRecord and readRecord go by that list. A gap is zero when written, and
// passed over when read. Numbers are little-endian unless the call says otherwise.
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <string>
#include <type_traits>

#include "base/text/bytes.h"
#include "base/text/ds_date.h"

namespace zar {

// Text in a field of a fixed size, the terminating zero included.
template <std::size_t bytes>
struct NarrowText {
    std::string text;

    friend bool operator==(const NarrowText&, const NarrowText&) = default;
};
template <std::size_t units>
struct WideText {
    std::u16string text;

    friend bool operator==(const WideText&, const WideText&) = default;
};

template <std::size_t bytes>
struct Gap {};

class RecordWriter {
public:
    explicit RecordWriter(ByteWriter& out) : out_(out) {}

    void operator()(auto&&... values) { (put(values), ...); }

private:
    template <class T>
    requires(std::integral<T> || std::is_enum_v<T>) void put(const T& value) {
        out_.number(static_cast<std::make_unsigned_t<T>>(value));
    }
    template <class T, std::size_t count>
    void put(const std::array<T, count>& values) {
        for (const T& value : values) put(value);
    }
    template <std::size_t count>
    void put(const std::array<std::uint8_t, count>& bytes) {
        out_.put(bytes);
    }
    void put(const bool& value) { out_.u8(value); }
    void put(const dsDate& value) { out_.put(value.bytes()); }
    // Text that does not fit, or that a reader would cut at a zero inside, fails the record.
    template <std::size_t bytes>
    void put(const NarrowText<bytes>& value) {
        if (value.text.size() >= bytes || value.text.find('\0') != std::string::npos) return out_.fail();
        out_.put({reinterpret_cast<const std::uint8_t*>(value.text.data()), value.text.size()});
        out_.zeros(bytes - value.text.size());
    }
    template <std::size_t units>
    void put(const WideText<units>& value) {
        if (value.text.size() >= units || value.text.find(u'\0') != std::u16string::npos) return out_.fail();
        for (const char16_t unit : value.text) out_.u16(unit);
        out_.zeros(2 * (units - value.text.size()));
    }
    template <std::size_t bytes>
    void put(Gap<bytes>) {
        out_.zeros(bytes);
    }
    template <class T>
    requires requires(T& record, RecordWriter& self) { record.fields(self); }
    void put(T& record) { record.fields(*this); }

    ByteWriter& out_;
};

class RecordReader {
public:
    explicit RecordReader(ByteReader& in) : in_(in) {}

    void operator()(auto&&... values) { (take(values), ...); }

private:
    template <class T>
    requires(std::integral<T> || std::is_enum_v<T>) void take(T& value) {
        value = static_cast<T>(in_.number<std::make_unsigned_t<T>>());
    }
    template <class T, std::size_t count>
    void take(std::array<T, count>& values) {
        for (T& value : values) take(value);
    }
    template <std::size_t count>
    void take(std::array<std::uint8_t, count>& bytes) {
        std::ranges::copy(in_.take(count), bytes.begin());
    }
    void take(bool& value) { value = in_.u8() != 0; }
    void take(dsDate& value) {
        dsDate::Bytes bytes{};
        take(bytes);
        value = dsDate::fromBytes(bytes);
    }
    template <std::size_t bytes>
    void take(NarrowText<bytes>& value) {
        const ByteView field = in_.take(bytes);
        value.text.assign(reinterpret_cast<const char*>(field.data()), field.size());
        value.text.resize(std::min(value.text.find('\0'), field.size()));
    }
    template <std::size_t units>
    void take(WideText<units>& value) {
        value.text.resize(units);
        for (char16_t& unit : value.text) unit = in_.u16();
        value.text.resize(std::min(value.text.find(u'\0'), value.text.size()));
    }
    template <std::size_t bytes>
    void take(Gap<bytes>) {
        in_.skip(bytes);
    }
    template <class T>
    requires requires(T& record, RecordReader& self) { record.fields(self); }
    void take(T& record) { record.fields(*this); }

    ByteReader& in_;
};

// Fills the whole span; bytes behind the last field become zero. False when
// the record does not fit or a text is too long for its field.
template <class Record>
[[nodiscard]] bool writeRecord(const Record& record, std::span<std::uint8_t> bytes,
                               ByteOrder order = ByteOrder::little) {
    ByteWriter out(bytes, order);
    // fields() lists members for writers and readers alike; this one only reads them.
    const_cast<Record&>(record).fields(RecordWriter(out));
    out.zeros(bytes.size() - out.position());
    return out.ok();
}

// False when the bytes end before the record does.
[[nodiscard]] bool readRecord(ByteView bytes, auto& record, ByteOrder order = ByteOrder::little) {
    ByteReader in(bytes, order);
    record.fields(RecordReader(in));
    return in.ok();
}

}  // namespace zar
