// Verbs as text for the trace, field by field. What a description marks as
// secret is never shown, here or in a dump of raw bytes.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <source_location>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/text/bytes.h"
#include "wire/verb_reader.h"

namespace zar {

// Writes a verb to the trace. Callers ask for class VERBDETAIL before.
void trPrintVerb(ByteView verb, std::source_location where = std::source_location::current());

// The text that trPrintVerb writes.
std::string dumpVerb(ByteView verb);

// A copy for dumps of what passes a transport: secrets are zeros, and of a verb
// without a description only the header is left.
std::vector<std::uint8_t> withoutSecrets(ByteView verb);

// Reads a verb as it prints it, and stops at the first field outside the verb.
class VerbDump : public VerbReader {
public:
    VerbDump(std::string& out, std::string_view verbName, const VerbReader& reader)
        : VerbReader(reader), out_(out), verbName_(verbName) {}

    template <class T>
    void operator()(const char* name, T& value) {
        VerbReader::operator()(name, value);
        if (line(name)) print(value);
    }
    template <std::size_t count>
    void operator()(const char* name, std::array<std::uint32_t, count>& numbers) {
        for (std::size_t i = 0; i < count; ++i) (*this)((name + std::to_string(i + 1)).c_str(), numbers[i]);
    }
    void operator()(const char* high, const char* low, std::uint64_t& value);
    template <class Format>
    void operator()(const char* count, const char* name, EntryList<Format>& entries) {
        VerbReader::operator()(count, name, entries);
        if (line(count)) print(static_cast<std::uint32_t>(entries.size()));
        if (line(name)) print(entries);
    }
    template <class Start>
    void operator()(const char* count, const char* start, NameQualifier<Start>& qualifier) {
        VerbReader::operator()(count, start, qualifier);
        if (line(count)) print(qualifier.count);
        if (line(start)) print(qualifier.start);
    }

    template <class... Field>
    void later(Field&&... field) {
        (*this)(field...);
    }
    void dataOffset(const char* name, std::size_t start);
    void rest(const char*, ByteView&) {}  // file data fills no trace

private:
    // Begins a line; false once the verb has turned out too short.
    bool line(const char* name);

    void print(std::uint8_t value);
    void print(std::uint32_t value);
    void print(std::uint16_t value) { print(std::uint32_t{value}); }
    void print(std::uint64_t value);
    void print(char value);
    void print(const dsDate& date);
    void print(const TextValue& text);
    template <WildcardMode mode, std::size_t most>
    void print(const Text<VF_WIDE, mode, most>& text) {
        printWide(text.wire());
    }
    void printWide(ByteView bytes);
    void print(ByteView bytes);
    void print(const SecretBytes&) { hidden(); }
    template <FieldKind kind, WildcardMode mode>
    void print(const SecretText<kind, mode>&) {
        hidden();
    }
    template <class T>
    requires std::is_enum_v<T>
    void print(T value) { print(static_cast<std::underlying_type_t<T>>(value)); }
    void print(const FunctionMap<auto>& functions) { print(ByteView(functions.bytes)); }
    template <class Format>
    void print(const EntryList<Format>& entries) {
        std::vector<std::uint8_t> bytes(entries.size() * Format::size);
        ByteWriter out(bytes);
        entries.write(out);
        print(ByteView(bytes));
    }
    void hidden();

    std::string& out_;
    std::string_view verbName_;
    bool stopped_ = false;
};

}  // namespace zar
