// Reads received verbs into the structs that describe them (see verb_writer.h).
// Texts and bytes of the struct point into the verb; nothing is copied.
//
//     std::optional<VerbView> view = VerbView::of(buffer);
//     if (view->is<verb::EndTxn>()) ...
//     verb::BackQryResp object;
//     Rc rc = readVerb(*view, object);
//     object.hl.read(name, rules);  // into a string that is used again and again
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <type_traits>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "options/codes.h"
#include "wire/fields.h"
#include "wire/function_map.h"
#include "wire/header.h"

namespace zar {

class VerbReader {
public:
    VerbReader(const VerbView& verb, std::uint32_t code, std::size_t fixedPart)
        : verb_(verb.bytes()),
          fixed_(verb.bytes()),
          shift_(verb.headerSize() - verbHeaderSize(code)),
          area_(fixedPart + shift_) {
        fixed_.skip(verb.headerSize());
    }

    // False once a field did not lie inside the verb.
    bool ok() const { return !badField_ && (fixed_.ok() || olderSender_); }
    // Where the next field stands; a field that the sender has not got moves nothing.
    std::size_t position() const { return fixed_.position(); }
    // The end of a failed reading: a line in the error log, and the code for the caller.
    Rc refuse(std::uint32_t code) const;

    template <std::unsigned_integral T>
    void operator()(const char*, T& value) {
        value = fixed_.number<T>();
    }
    template <class T>
    requires std::is_enum_v<T>
    void operator()(const char*, T& value) {
        value = static_cast<T>(fixed_.number<std::underlying_type_t<T>>());
    }
    void operator()(const char*, const char*, std::uint64_t& value) { value = fixed_.u64(); }
    void operator()(const char*, char& value) { value = static_cast<char>(fixed_.u8()); }
    void operator()(const char*, dsDate& date) {
        dsDate::Bytes bytes{};
        copy(bytes);
        date = dsDate::fromBytes(bytes);
    }
    template <std::size_t size>
    void operator()(const char*, std::array<std::uint8_t, size>& bytes) {
        bytes = {};
        copy(bytes);
    }
    template <class Function>
    void operator()(const char*, FunctionMap<Function>& functions) {
        functions.bytes = {};
        copy(functions.bytes);
    }
    template <std::size_t count>
    void operator()(const char*, std::array<std::uint32_t, count>& numbers) {
        for (std::uint32_t& number : numbers) number = fixed_.u32();
    }

    void operator()(const char* name, TextValue& text) { text.setWire(variable(name)); }
    void operator()(const char* name, ByteView& bytes) { bytes = variable(name); }
    void operator()(const char* name, SecretBytes& secret) { secret.bytes = variable(name); }
    template <class Format>
    void operator()(const char* name, EntryList<Format>& entries) {
        entries = EntryList<Format>::received(variable(name));
    }
    template <class Format>
    void operator()(const char*, const char* name, EntryList<Format>& entries) {
        const std::uint64_t size = std::uint64_t{fixed_.u32()} * Format::size;
        ByteView bytes = variable(name);
        if (size <= bytes.size())
            bytes = bytes.first(static_cast<std::size_t>(size));
        else
            badField_ = name;
        entries = EntryList<Format>::received(bytes);
    }
    template <class Start>
    void operator()(const char*, const char* name, NameQualifier<Start>& qualifier) {
        qualifier.count = fixed_.u16();
        qualifier.start = fixed_.number<Start>();
        readQualifier(name, qualifier.count, qualifier.start, qualifier.hl, qualifier.ll);
    }

    template <class... Field>
    void later(Field&&... field) {
        (*this)(field...);
    }
    void place() {}

    void reserved(std::size_t count) { fixed_.skip(count); }
    void variableArea(std::size_t start) { area_ = start + shift_; }
    // Fields that an older sender did not have are zero or empty. Answers the number.
    std::size_t dataOffset(const char*, std::size_t);
    template <std::unsigned_integral T>
    void ahead(std::size_t offset, T& value) {
        ByteReader field(verb_);
        field.moveTo(offset + shift_);
        value = field.number<T>();
    }
    void rest(const char*, ByteView& data) {
        data = area_ <= verb_.size() ? verb_.subspan(area_) : ByteView();
    }

private:
    template <std::size_t size>
    void copy(std::array<std::uint8_t, size>& bytes) {
        const ByteView from = fixed_.take(size);
        if (from.size() == size) std::memcpy(bytes.data(), from.data(), size);
    }
    // Content of the variable field at the reader's place. An empty one may point anywhere.
    ByteView variable(const char* name) {
        const std::size_t offset = fixed_.u16(), length = fixed_.u16();
        if (length == 0) return {};
        const std::size_t start = area_ + offset;
        if (start > verb_.size() || length > verb_.size() - start) {
            badField_ = name;
            return {};
        }
        return verb_.subspan(start, length);
    }
    void readQualifier(const char* name, std::uint16_t count, std::size_t start, TextValue& hl,
                       TextValue& ll);

    ByteView verb_;
    ByteReader fixed_;
    std::size_t shift_;  // an extended header in front of a verb that has a short one otherwise
    std::size_t area_;   // start of the variable area
    const char* badField_ = nullptr;
    bool olderSender_ = false;
};

// rc::outOfSequence for another verb and for fields outside the verb; the struct then holds what was read up
// to there.
template <class Verb>
Rc readVerb(const VerbView& view, Verb& verb) {
    if (!view.is<Verb>()) return rc::outOfSequence;
    verb = Verb();  // older forms leave some members alone
    VerbReader reader(view, Verb::code, Verb::fixedPart);
    verb.fields(reader);
    return reader.ok() ? rc::success : reader.refuse(view.code());
}

// The verb when it is one of these and sound.
template <class Verb>
std::optional<Verb> readVerb(const VerbView& view) {
    std::optional<Verb> verb(std::in_place);
    if (readVerb(view, *verb).failed()) verb.reset();
    return verb;
}

}  // namespace zar
