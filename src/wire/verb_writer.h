// Writes verbs from their descriptions. A verb is a struct in namespace zar::verb
//
//     struct BackDel : Verb<0x8C, 21> {  // its code, and the length of its fixed part
//         ...
//         void fields(auto&& field);
//     };
//
// and fields() shows its members in the order of the fixed part:
//
//     field("fsID", fsID);                      a member, under the name that dumps print
//     ZAR_EACH(field, objType, hl, ll);         several of them (base/named_fields.h)
//     field("versIdHi", "versIdLo", versId);    64 bits that travel as two halves
//     field.reserved(4);                        a gap of zeros; one at the end needs no mention
//     field.dataOffset("dataOffset", 103);      the verb itself says where its variable area begins
//     field.variableArea(83);                   it begins here in this version of the verb
//     field.later("hdr", hdr); ... field.place();  content behind that of the fields between
//     field.rest("data", data);                 everything behind the fixed part
//     field.ahead(22, version);                 read before its turn: fields in front depend on it
//
// A verb whose length counts bytes behind its variable area says how many. Earlier releases read it, too,
// and find names where they have always begun. So a fixed part stays as long as it is (catalogue.cpp) and no
// field moves: a new one goes behind the last, into the gap at the end, or into a new verb.
//
// A sender fills the struct and writes it straight into the buffer that is sent:
//
//     verb::BackDel del;
//     del.hl = hl;  // a view: hl must live until the verb is written
//     Rc rc = writeVerb(del, buffer, session.textRules().with(Unicode::yes));
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <type_traits>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "wire/fields.h"
#include "wire/function_map.h"
#include "wire/header.h"
#include "wire/names.h"

namespace zar {

class VerbWriter {
public:
    VerbWriter(std::span<std::uint8_t> room, std::uint32_t code, std::size_t fixedPart,
               const TextRules& rules);

    // Puts the header in front; until then the verb has none and cannot be sent.
    Rc finish(std::size_t spareBytes);

    template <std::unsigned_integral T>
    void operator()(const char*, T value) {
        store(value);
    }
    template <class T>
    requires std::is_enum_v<T>
    void operator()(const char*, T value) { store(static_cast<std::underlying_type_t<T>>(value)); }
    void operator()(const char*, const char*, std::uint64_t value) { store(value); }
    void operator()(const char*, char value) { store(static_cast<std::uint8_t>(value)); }
    void operator()(const char*, const dsDate& date) { store(date.bytes()); }
    template <std::size_t size>
    void operator()(const char*, const std::array<std::uint8_t, size>& bytes) {
        store(bytes);
    }
    template <class Function>
    void operator()(const char*, const FunctionMap<Function>& functions) {
        store(functions.bytes);
    }
    template <std::size_t count>
    void operator()(const char*, const std::array<std::uint32_t, count>& numbers) {
        for (const std::uint32_t number : numbers) store(number);
    }

    template <FieldKind kind, WildcardMode mode, std::size_t most>
    void operator()(const char*, const Text<kind, mode, most>& text) {
        putText(slot(), text, kind, most);
    }
    void operator()(const char*, const ByteView& bytes) { putBytes(slot(), bytes); }
    void operator()(const char*, const SecretBytes& secret) { putBytes(slot(), secret.bytes); }
    template <class Format>
    void operator()(const char*, const EntryList<Format>& entries) {
        putEntries(slot(), entries);
    }
    template <class Format>
    void operator()(const char*, const char*, const EntryList<Format>& entries) {
        store(static_cast<std::uint32_t>(entries.size()));
        putEntries(slot(), entries);
    }
    template <class Start>
    void operator()(const char*, const char*, const NameQualifier<Start>& qualifier) {
        store(qualifier.count);
        store(Start{0});
        putQualifier(at_ - sizeof(Start), qualifier);
    }

    template <FieldKind kind, WildcardMode mode, std::size_t most>
    void later(const char*, const Text<kind, mode, most>& text) {
        postpone(slot(), &text, [](VerbWriter& writer, std::size_t slot, const void* value) {
            writer.putText(slot, *static_cast<const Text<kind, mode, most>*>(value), kind, most);
        });
    }
    void later(const char*, const ByteView& bytes) {
        postpone(slot(), &bytes, [](VerbWriter& writer, std::size_t slot, const void* value) {
            writer.putBytes(slot, *static_cast<const ByteView*>(value));
        });
    }
    void later(const char* name, const SecretBytes& secret) { later(name, secret.bytes); }
    template <class Start>
    void later(const char*, const char*, const NameQualifier<Start>& qualifier) {
        store(qualifier.count);
        store(Start{0});
        postpone(at_ - sizeof(Start), &qualifier,
                 [](VerbWriter& writer, std::size_t slot, const void* value) {
                     writer.putQualifier(slot, *static_cast<const NameQualifier<Start>*>(value));
                 });
    }
    void place();

    void reserved(std::size_t count) { take(count); }
    void variableArea(std::size_t start);
    void dataOffset(const char*, std::size_t start) {
        variableArea(start);
        store(static_cast<std::uint16_t>(start));
    }
    template <class T>
    void ahead(std::size_t, T&) {}
    void rest(const char*, ByteView data);

private:
    using Put = void (*)(VerbWriter&, std::size_t slot, const void* value);
    struct Postponed {
        Put put;
        std::size_t slot;
        const void* value;
    };

    void fail(Rc rc) {
        if (rc_.ok()) rc_ = rc;
    }

    template <std::unsigned_integral T>
    static void storeAt(std::uint8_t* to, T value) {
        for (std::size_t i = 0; i < sizeof(T); ++i)
            to[i] = static_cast<std::uint8_t>(static_cast<std::uint64_t>(value) >> (8 * (sizeof(T) - 1 - i)));
    }
    template <std::unsigned_integral T>
    void store(T value) {
        if (std::uint8_t* to = take(sizeof(T))) storeAt(to, value);
    }
    template <std::size_t size>
    void store(const std::array<std::uint8_t, size>& bytes) {
        if (std::uint8_t* to = take(size)) std::memcpy(to, bytes.data(), size);
    }
    // The next bytes of the fixed part; none when the verb has already failed.
    std::uint8_t* take(std::size_t size) {
        if (size > fixedEnd_ - at_) {
            fail(rc::invalidParameter);
            return nullptr;
        }
        std::uint8_t* to = room_.data() + at_;
        at_ += size;
        return to;
    }
    // Place of the offset and length of a variable field.
    std::size_t slot() {
        const std::size_t at = at_;
        return take(4) ? at : 0;
    }

    std::span<std::uint8_t> freeRoom() { return room_.subspan(end_); }
    void placed(std::size_t slot, std::size_t length);
    void putBytes(std::size_t slot, ByteView bytes);
    void putText(std::size_t slot, const TextValue& text, FieldKind kind, std::size_t most);
    template <class Format>
    void putEntries(std::size_t slot, const EntryList<Format>& entries) {
        ByteWriter out(freeRoom());
        entries.write(out);
        if (!out.ok()) return fail(rc::invalidParameter);
        placed(slot, out.position());
    }
    // Text with its length in front, and no field that points to it.
    void putCounted(const TextValue& text, FieldKind kind);
    template <class Start>
    void putQualifier(std::size_t slot, const NameQualifier<Start>& qualifier) {
        const std::size_t start = end_ - area_;
        if (start > std::numeric_limits<Start>::max()) return fail(rc::invalidParameter);
        if (rc_.ok()) storeAt(room_.data() + slot, static_cast<Start>(start));
        putCounted(qualifier.hl, VF_HL);
        putCounted(qualifier.ll, VF_LL);
    }
    void postpone(std::size_t slot, const void* value, Put put) {
        postponed_[postponedCount_++] = {put, slot, value};
    }

    std::span<std::uint8_t> room_;
    const TextRules& rules_;
    std::uint32_t code_;
    Rc rc_;
    std::size_t at_;        // next byte of the fixed part
    std::size_t fixedEnd_;  // its end, 0 when the room is too small
    std::size_t area_;      // start of the variable area
    std::size_t end_;       // end of what stands in it
    std::array<Postponed, 3> postponed_;
    std::size_t postponedCount_ = 0;
};

// Writes the whole verb to the start of the room; its header then tells its
// length. After a failure there is no verb: rc::nameTooLong, or rc::invalidParameter for a text
// that the server's character set lacks or a field or verb beyond its limits.
template <class Verb>
Rc writeVerb(const Verb& verb, std::span<std::uint8_t> room, const TextRules& rules = {}) {
    VerbWriter writer(room, Verb::code, Verb::fixedPart, rules);
    const_cast<Verb&>(verb).fields(writer);  // shared with the reader; the writer changes nothing
    return writer.finish(Verb::spareBytes);
}

}  // namespace zar
