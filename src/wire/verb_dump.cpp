/*
 * Turns a verb into trace text, or into a copy with its secrets zeroed. Both ways look the verb's
 * code up in a table built from verb::All and run that verb's own field description over a reader:
 * VerbDump prints fields as it reads them, SecretFinder only collects where secrets lie. A verb
 * that breaks off early ends the text at the first bad field, while the copy shrinks to its
 * header.
 */
#include "wire/verb_dump.h"

#include <algorithm>
#include <cstring>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/hex_text.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "wire/all_verbs.h"
#include "wire/catalogue.h"

namespace zar {
namespace {

// Reads a verb, and notes where its secrets stand.
class SecretFinder : public VerbReader {
public:
    explicit SecretFinder(const VerbReader& reader) : VerbReader(reader) {}

    const std::vector<ByteView>& found() const { return found_; }

    using VerbReader::operator();
    // The base must read first: only then does secret.bytes point into the verb.
    void operator()(const char* name, SecretBytes& secret) {
        VerbReader::operator()(name, secret);
        found_.push_back(secret.bytes);
    }
    template <FieldKind kind, WildcardMode mode>
    void operator()(const char* name, SecretText<kind, mode>& secret) {
        VerbReader::operator()(name, secret);
        found_.push_back(secret.wire());
    }
    // The base's own version would call the base's operators, which are not virtual, and secrets
    // passed through here would go unnoticed.
    template <class... Field>
    void later(Field&&... field) {
        (*this)(field...);
    }

private:
    std::vector<ByteView> found_;
};

struct Description {
    std::uint32_t code;
    void (*dump)(const VerbView&, std::string&);
    // False when the verb is not sound: then nobody knows where its secrets are.
    bool (*secrets)(const VerbView&, std::vector<ByteView>&);
};

// Verb() only lends its fields as a place to read into; the lambdas capture nothing, so they fit
// the plain function pointers.
template <class Verb>
constexpr Description descriptionOf{Verb::code,
                                    [](const VerbView& view, std::string& out) {
                                        VerbDump dump(out, trVerbName(Verb::code),
                                                      VerbReader(view, Verb::code, Verb::fixedPart));
                                        Verb().fields(dump);
                                    },
                                    [](const VerbView& view, std::vector<ByteView>& found) {
                                        SecretFinder finder(VerbReader(view, Verb::code, Verb::fixedPart));
                                        Verb().fields(finder);
                                        found = finder.found();
                                        return finder.ok();
                                    }};

template <class... Verbs>
const Description* describe(std::uint32_t code, VerbList<Verbs...>) {
    // Static, so the pointer returned stays valid after the call.
    static constexpr Description all[] = {descriptionOf<Verbs>...};
    const auto* found = std::find_if(std::begin(all), std::end(all),
                                     [&](const Description& verb) { return verb.code == code; });
    return found == std::end(all) ? nullptr : found;
}

}  // namespace

std::string dumpVerb(ByteView verb) {
    const std::optional<VerbView> view = VerbView::of(verb);
    if (!view) return formatNarrow("Not a verb, %zu bytes\n", verb.size());
    const std::string_view name = trVerbName(view->code());
    const Description* description = describe(view->code(), verb::All());
    // A code with a name but no description still gets the heading below.
    if (!description && name == "Unknown") return formatNarrow("Unknown verb: %#x\n", view->code());
    std::string out =
        formatNarrow("\nContents of verb (%#x) %s, length: %d:\n", view->code(), name, view->size());
    if (description) description->dump(*view, out);
    return out;
}

void trPrintVerb(ByteView verb, std::source_location where) {
    const std::optional<VerbView> view = VerbView::of(verb);
    if (testFlag(TEST_OLDVERBPRINTF) && view && view->is<verb::FSQryRespEnhanced2>())
        traceLine(formatNarrow("Skipping verb: %#x\n", view->code()), where);
    else
        traceLine(dumpVerb(verb), where);
}

std::vector<std::uint8_t> withoutSecrets(ByteView verb) {
    const std::optional<VerbView> view = VerbView::of(verb);
    if (!view) return {};
    std::vector<std::uint8_t> copy(view->bytes().begin(), view->bytes().end());
    std::vector<ByteView> secrets;
    const Description* description = describe(view->code(), verb::All());
    // A failed search may still have filled secrets, so the size check below keeps memset off the
    // shortened copy.
    if (!description || !description->secrets(*view, secrets)) copy.resize(view->headerSize());
    // The views point into the original, so their distance from its start is the place in the
    // copy: a secret of 8 bytes at offset 40 clears bytes 40 to 47.
    for (const ByteView secret : secrets)
        if (!secret.empty() && copy.size() == view->size())
            std::memset(copy.data() + (secret.data() - view->bytes().data()), 0, secret.size());
    return copy;
}

// Asked after the read, so a field that failed is not printed. The first failure writes the
// notice, and stopped_ then mutes the fields that follow.
bool VerbDump::line(const char* name) {
    if (stopped_) return false;
    if (!ok()) {
        stopped_ = true;
        out_ += formatNarrow("Unexpected Verb size for %s, omitting rest to avoid crash!\n", verbName_);
        return false;
    }
    out_ += formatNarrow("%-20s: ", name);
    return true;
}

// One read of 64 bits gives two lines: 0x100000002 prints 1 for high and 2 for low.
void VerbDump::operator()(const char* high, const char* low, std::uint64_t& value) {
    VerbReader::operator()(high, low, value);
    if (line(high)) print(static_cast<std::uint32_t>(value >> 32));
    if (line(low)) print(static_cast<std::uint32_t>(value));
}

void VerbDump::dataOffset(const char* name, std::size_t start) {
    const std::size_t offset = VerbReader::dataOffset(name, start);
    if (line(name)) print(static_cast<std::uint32_t>(offset));
}

void VerbDump::print(std::uint8_t value) {
    out_ += formatNarrow("%#02x\n", value);
}
void VerbDump::print(std::uint32_t value) {
    out_ += formatNarrow("%u\n", value);
}
void VerbDump::print(std::uint64_t value) {
    std::array<std::uint8_t, 8> bytes;
    ByteWriter(bytes).u64(value);
    print(ByteView(bytes));
}
void VerbDump::print(char value) {
    const auto byte = static_cast<std::uint8_t>(value);
    print(ByteView(&byte, 1));
}
void VerbDump::print(const dsDate& date) {
    out_ += dateToString(date) + "\n";
}
void VerbDump::print(const TextValue& text) {
    ByteView bytes = text.wire();
    // The marker stands at the end, so only the tail is cut.
    if (hasUnicodeMarker(bytes)) bytes = bytes.first(bytes.size() - sizeof(unicodeMarker));
    out_.append(reinterpret_cast<const char*>(bytes.data()), bytes.size()) += "\n";
}
// Takes two bytes per unit; of 5 bytes the last is dropped rather than read past the end.
void VerbDump::printWide(ByteView bytes) {
    std::u16string text;
    for (ByteReader units(bytes); units.left() > 1;) text += static_cast<char16_t>(units.u16());
    out_ += toUtf8(text) + "\n";
}
void VerbDump::print(ByteView bytes) {
    out_ += "\n" + pkHexFormat(bytes, HexMode::groups) + "\n";
}
// Not even the length of a secret is told.
void VerbDump::hidden() {
    out_ += "<hidden>\n";
}

}  // namespace zar
