// What records hold as text, "name = value", for people who look for a fault, by the same list of fields by
// which they are read.
#pragma once

#include <string>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "localdb/record.h"
#include "platform/text/text.h"
#include "vserver/repository/records.h"

namespace zar {

class RecordText {
public:
    template <std::unsigned_integral T>
    void operator()(const char* name, const T& value) {
        add(name, formatText(u"%llu", std::uint64_t{value}));
    }
    template <class T>
    requires std::is_enum_v<T>
    void operator()(const char* name, const T& value) {
        add(name, formatText(u"%llu", static_cast<std::uint64_t>(value)));
    }
    // Bytes that only their owner understands.
    template <class Byte, std::size_t count>
    requires(sizeof(Byte) == 1) void operator()(const char*, const std::array<Byte, count>&) {}
    void operator()(const char* name, const dsDate& value) {
        add(name, value.isZero() ? u"(not set)" : toUtf16(dateToString(value)));
    }
    template <std::size_t units>
    void operator()(const char* name, WideText<units>& value) {
        add(name, value.text.empty() ? u"(not set)" : u'\'' + value.text + u'\'');
    }
    template <std::size_t bytes>
    void operator()(const char*, Gap<bytes>) {}
    template <class T>
    requires requires(T& record, RecordText& self) { record.fields(self); }
    void operator()(const char*, T& record) { record.fields(*this); }

    const std::u16string& text() const { return text_; }

private:
    void add(const char* name, std::u16string_view value) {
        text_ += formatText(u"   %s = %s\n", name, value);
    }

    std::u16string text_;
};

template <class Record>
std::u16string textOfRecord(Record record) {
    RecordText text;
    record.fields(text);
    return text.text();
}
template <class Content>
std::u16string textOfContent(ByteView bytes) {
    LqRecord<Content> record;
    return readRecord(bytes, record) ? textOfRecord(record.content) : u"   (damaged)\n";
}

}  // namespace zar
