// The records by which the journal outlives its process: a letter for the kind, then numbers and texts.
//
//     log.add(recordOf('f', folder.path, last.time));
//     RecordFields fields(record);
//     if (fields.kind() == 'f' && fields(path, time)) …
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/text/bytes.h"

namespace zar {

template <class Value>
void appendField(std::string& record, const Value& value) {
    if constexpr (std::is_arithmetic_v<Value>) {
        for (int shift = 0; shift < 64; shift += 8)
            record += static_cast<char>(static_cast<std::uint64_t>(value) >> shift);
    } else {
        appendField(record, value.size());
        record.append(reinterpret_cast<const char*>(value.data()), value.size() * sizeof(value[0]));
    }
}

template <class... Values>
std::string recordOf(char kind, const Values&... values) {
    std::string record(1, kind);
    (appendField(record, values), ...);
    return record;
}

class RecordFields {
public:
    explicit RecordFields(std::string_view record)
        : bytes_({reinterpret_cast<const std::uint8_t*>(record.data()), record.size()}, ByteOrder::little),
          kind_(static_cast<char>(bytes_.u8())) {}

    char kind() const { return kind_; }
    // False when the record does not hold them.
    template <class... Values>
    bool operator()(Values&... values) {
        (take(values), ...);
        return bytes_.ok();
    }

private:
    template <class Value>
    void take(Value& value) {
        const std::uint64_t number = bytes_.u64();
        if constexpr (std::is_arithmetic_v<Value>) {
            value = static_cast<Value>(number);
        } else {
            constexpr std::size_t unit = sizeof(value[0]);
            if (number > bytes_.left() / unit) return bytes_.fail();
            value.resize(number);
            const ByteView text = bytes_.take(number * unit);
            std::copy(text.begin(), text.end(), reinterpret_cast<std::uint8_t*>(value.data()));
        }
    }

    ByteReader bytes_;
    char kind_;
};

}  // namespace zar
