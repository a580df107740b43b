// Verbs filled with random values, for tests and fuzzers. The filler owns the
// texts and bytes that it puts into them.
#pragma once

#include <array>
#include <deque>
#include <random>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "wire/verb_writer.h"

namespace zar {

// A visitor like the reader and the writer: make() hands the filler to the verb's own fields(),
// and the type of each field picks the overload that fills it. The verbs hold views into names_
// and blocks_, so the filler must outlive each verb that it made.
class RandomVerb {
public:
    // The numbers follow from the seed alone, so a failing case can be repeated with the same seed
    // and the same calls in the same order.
    explicit RandomVerb(std::uint32_t seed) : random_(seed) {}

    template <class Verb>
    Verb make() {
        Verb verb;
        verb.fields(*this);
        return verb;
    }
    // The limit must not be 0. below(5) gives 0 to 4.
    std::uint32_t below(std::uint32_t limit) { return random_() % limit; }

    // Put into every secret, so that a test can look for it.
    static constexpr std::string_view secretText = "planted-secret";

    template <std::unsigned_integral T>
    void operator()(std::string_view name, T& value) {
        // Versions choose between forms of a verb: 0 to 4 are in use.
        const bool version = name == "version";
        // Narrow types keep the low bits. Only the exact name "version" is held to the small
        // range; a verbVersion gets any number.
        value = static_cast<T>(version ? below(5) : std::uint64_t{random_()} << 32 | random_());
    }
    // May give numbers that no enumerator has.
    template <class T>
    requires std::is_enum_v<T>
    void operator()(std::string_view, T& value) { value = static_cast<T>(random_()); }
    void operator()(std::string_view, std::string_view, std::uint64_t& value) {
        value = std::uint64_t{random_()} << 32 | random_();
    }
    void operator()(std::string_view, char& value) { value = static_cast<char>(random_()); }
    void operator()(std::string_view, dsDate& date) {
        // Years run from 1980 to 2079, and days stop at 28 so that the date exists in every month.
        date = dsDate(static_cast<std::uint16_t>(1980 + below(100)), static_cast<std::uint8_t>(1 + below(12)),
                      static_cast<std::uint8_t>(1 + below(28)));
    }
    template <std::size_t size>
    void operator()(std::string_view, std::array<std::uint8_t, size>& bytes) {
        for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random_());
    }
    template <class Function>
    void operator()(std::string_view name, FunctionMap<Function>& functions) {
        (*this)(name, functions.bytes);
    }
    template <std::size_t count>
    void operator()(std::string_view, std::array<std::uint32_t, count>& numbers) {
        for (std::uint32_t& number : numbers) number = static_cast<std::uint32_t>(random_());
    }

    template <FieldKind kind, WildcardMode mode, std::size_t most>
    void operator()(std::string_view, Text<kind, mode, most>& text) {
        // The parameter stays unnamed so that name() means the member function. The text is stored
        // first and then viewed.
        text = std::u16string_view(names_.emplace_back(name()));
    }
    template <FieldKind kind, WildcardMode mode>
    void operator()(std::string_view, SecretText<kind, mode>& text) {
        text = secretText;
    }
    void operator()(std::string_view, ByteView& bytes) { bytes = someBytes(below(60)); }
    void operator()(std::string_view, SecretBytes& secret) {
        secret = ByteView(reinterpret_cast<const std::uint8_t*>(secretText.data()), secretText.size());
    }
    template <class Format>
    void operator()(std::string_view, EntryList<Format>& entries) {
        // Whole entries only: 3 parts of an object make 3 * 16 = 48 bytes.
        entries = EntryList<Format>::received(someBytes(below(5) * Format::size));
    }
    template <class Format>
    void operator()(std::string_view, std::string_view name, EntryList<Format>& entries) {
        (*this)(name, entries);
    }
    template <class Start>
    void operator()(std::string_view name, std::string_view, NameQualifier<Start>& qualifier) {
        (*this)(name, qualifier.hl);
        (*this)(name, qualifier.ll);
    }

    template <class... Field>
    void later(Field&&... field) {
        (*this)(field...);
    }
    // Calls about layout have nothing to fill.
    void place() {}
    void reserved(std::size_t) {}
    void variableArea(std::size_t) {}
    void dataOffset(std::string_view, std::size_t) {}
    // Leaves the value as it is: SignOnEResp starts with its default version 3 and gets the random
    // one when the field itself comes.
    template <class T>
    void ahead(std::size_t, T&) {}
    void rest(std::string_view, ByteView& data) { data = someBytes(below(300)); }

private:
    std::u16string name() {
        std::u16string text;
        // Up to 29 characters, about one in eight from 0xC0 to 0x30BF. That lies below the
        // surrogates, so each unit is a whole character.
        for (std::uint32_t left = below(30); left > 0; --left)
            text += below(8) ? static_cast<char16_t>('a' + below(26))
                             : static_cast<char16_t>(0xC0 + below(0x3000));
        return text;
    }
    ByteView someBytes(std::size_t size) {
        std::vector<std::uint8_t>& bytes = blocks_.emplace_back(size);
        for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random_());
        return bytes;
    }

    std::mt19937 random_;
    // Deques, because they do not move their elements when they grow at the end; in a vector,
    // short strings would move and leave the views dangling.
    std::deque<std::u16string> names_;
    std::deque<std::vector<std::uint8_t>> blocks_;
};

}  // namespace zar
