// Values that the structs of verbs are made of, beside numbers, dates and
// plain bytes (ByteView). None of them owns its content: on the way out it
// belongs to the sender until the verb is written, on the way in to the buffer
// that the verb was received in.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/named_fields.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "wire/header.h"
#include "wire/names.h"

namespace zar {

class TextValue {
public:
    explicit constexpr TextValue(WildcardMode mode) : wildcards(mode) {}

    bool empty() const { return size_ == 0; }
    // The bytes as they stand in the verb: of a received text, or of one set by setWire.
    ByteView wire() const;
    // Sends bytes unchanged, for example a name that another verb brought.
    void setWire(ByteView bytes) { set(Form::wire, bytes.data(), bytes.size()); }

    // Writes the text as the server expects it.
    Rc write(FieldKind kind, std::span<std::uint8_t> room, std::size_t& length, const TextRules& rules) const;

    WildcardMode wildcards;

protected:
    enum class Form : std::uint8_t { wire, wide, narrow };
    void set(Form form, const void* data, std::size_t size) {
        form_ = form;
        data_ = data;
        size_ = size;
    }

private:
    Form form_ = Form::wire;
    const void* data_ = nullptr;
    std::size_t size_ = 0;
};

// A text of a known kind. The description of a verb also says how its
// wildcards travel and, where servers refuse long names, the most bytes.
template <FieldKind fieldKind, WildcardMode mode = NOENCODE, std::size_t most = longestField>
class Text : public TextValue {
public:
    static constexpr FieldKind kind = fieldKind;
    static constexpr std::size_t maxBytes = most;

    constexpr Text() : TextValue(mode) {}

    Text& operator=(std::u16string_view text) {
        set(Form::wide, text.data(), text.size());
        return *this;
    }
    Text& operator=(std::string_view text) {
        set(Form::narrow, text.data(), text.size());
        return *this;
    }
    // A temporary string would be gone before the verb is written.
    template <class String>
    requires(std::same_as<String, std::u16string> || std::same_as<String, std::string>) Text& operator=(
        String&&) = delete;

    // Replaces `out` by the text. More than `limit` characters give rc::outOfSequence.
    Rc read(std::u16string& out, const TextRules& rules,
            std::size_t limit = std::numeric_limits<std::size_t>::max()) const {
        out.clear();
        return cuExtractVchar(kind, wire(), out, rules, limit);
    }
    std::u16string text(const TextRules& rules) const {
        std::u16string out;
        (void)read(out, rules);  // without a limit nothing can fail
        return out;
    }
};

// Texts and bytes that no dump shows. What is received goes into a Secret.
template <FieldKind kind, WildcardMode mode = NOENCODE>
class SecretText : public Text<kind, mode> {
public:
    using Text<kind, mode>::operator=;
    SecretText& operator=(const Secret& value) {
        *this = value.reveal();
        return *this;
    }
    SecretText& operator=(Secret&&) = delete;
    Secret secret() const { return Secret(this->wire()); }
};

struct SecretBytes {
    ByteView bytes;

    SecretBytes& operator=(ByteView value) {
        bytes = value;
        return *this;
    }
    SecretBytes& operator=(const Secret& value) { return *this = value.revealBytes(); }
    SecretBytes& operator=(Secret&&) = delete;
    Secret secret() const { return Secret(bytes); }
};

// Entries of equal size that fill one field of bytes; a remainder that is no
// whole entry does not count.
template <class Format>
class EntryList {
public:
    using Entry = typename Format::Entry;

    EntryList() = default;
    EntryList(std::span<const Entry> entries) : entries_(entries) {}
    EntryList(const std::vector<Entry>& entries) : entries_(entries) {}
    EntryList(std::vector<Entry>&&) = delete;  // gone before the verb is written
    static EntryList received(ByteView wire) {
        EntryList list;
        list.wire_ = wire;
        return list;
    }

    std::size_t size() const { return entries_.size() + wire_.size() / Format::size; }
    bool empty() const { return size() == 0; }
    Entry operator[](std::size_t index) const {
        if (!entries_.empty()) return entries_[index];
        ByteReader entry(wire_.subspan(index * Format::size, Format::size));
        return Format::read(entry);
    }
    void write(ByteWriter& out) const {
        for (std::size_t i = 0; i < size(); ++i) Format::write(out, (*this)[i]);
    }

private:
    std::span<const Entry> entries_;
    ByteView wire_;
};

struct ObjectIdFormat {
    using Entry = std::uint64_t;
    static constexpr std::size_t size = 8;
    static Entry read(ByteReader& in) { return in.u64(); }
    static void write(ByteWriter& out, Entry id) { out.u64(id); }
};
using ObjectIds = EntryList<ObjectIdFormat>;

struct GroupMember {
    std::uint8_t groupType = 0;
    std::uint64_t objectId = 0;

    friend bool operator==(const GroupMember&, const GroupMember&) = default;
};
struct GroupMemberFormat {
    using Entry = GroupMember;
    static constexpr std::size_t size = 9;
    static Entry read(ByteReader& in) {
        const std::uint8_t type = in.u8();
        return {type, in.u64()};
    }
    static void write(ByteWriter& out, const Entry& member) {
        out.u8(member.groupType);
        out.u64(member.objectId);
    }
};
using GroupMembers = EntryList<GroupMemberFormat>;

// The name pattern of a no-query restore. Two numbers of the fixed part say
// how many there are and where the first begins: u16 length and bytes of the
// high-level name, then the same of the low-level name.
template <std::unsigned_integral Start>
struct NameQualifier {
    std::uint16_t count = 1;
    Start start = 0;  // set by reading
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;
};

}  // namespace zar

namespace zar::verb {

// What each description of a verb begins with: its code, and the place where its variable area begins.
// `behind`: bytes behind that area that the length counts. A verb that adds to another one has numbers of
// its own.
template <std::uint32_t verbCode, std::size_t variableArea, std::size_t behind = 0>
struct Verb {
    static constexpr std::uint32_t code = verbCode;
    static constexpr std::size_t fixedPart = variableArea, spareBytes = behind;
};

// Its code says it all.
template <std::uint32_t code, std::size_t size = verbHeaderSize(code)>
struct BareVerb : Verb<code, size> {
    void fields(auto&&) {}
};

// Says first which version it is, and where its variable area begins.
template <std::uint32_t code, std::size_t variableArea, std::uint16_t version = 1>
struct VersionedVerb : Verb<code, variableArea> {
    std::uint16_t verbVersion = version;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", variableArea);
    }
};

}  // namespace zar::verb
