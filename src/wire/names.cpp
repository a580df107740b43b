/*
 * Converts names between the engine's UTF-16 and the bytes of a verb's fields. The kind of a field
 * picks a row in a table, and that row with the session's TextRules decides between marked UTF-8,
 * plain bytes and EBCDIC. Sending first encodes wildcards and then converts the character set;
 * reading strips the marker and then decodes, but leaves the wildcard codes to the caller. The
 * delimiter is moved by a pair of functions of its own, to be called before sending and after
 * receiving.
 */
#include "wire/names.h"

#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/trace/trace_diagnostics.h"
#include "options/codes.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// With server the text follows TextRules::serverCharSet; with ascii it stays CS_ASCII whatever the
// server uses.
enum class FieldSet : std::uint8_t { server, ascii };

// Rows stand in the order of the FieldKind values, which index them. Value 4 has no kind but keeps
// its row, or VF_FSNAME (5) and all after it would read the wrong one.
struct KindRow {
    FieldSet charSet;
    bool unicode;
};

// clang-format off
constexpr KindRow kinds[] = {
    {FieldSet::server, true},   // VF_FS
    {FieldSet::ascii,  true},   // VF_HL
    {FieldSet::ascii,  true},   // VF_LL
    {FieldSet::ascii,  true},   // VF_DESCR
    {FieldSet::server, true},   // not used by any field
    {FieldSet::ascii,  true},   // VF_FSNAME
    {FieldSet::ascii,  true},   // VF_NEWHL
    {FieldSet::ascii,  true},   // VF_NEWLL
    {FieldSet::server, false},  // VF_OWNER
    {FieldSet::ascii,  true},   // VF_ENTITYNAME
    {FieldSet::ascii,  true},   // VF_PARENTNAME
    {FieldSet::ascii,  true},   // VF_MACADDR
    {FieldSet::server, false},  // VF_NODE
    {FieldSet::ascii,  false},  // VF_DEVCLASS
    {FieldSet::ascii,  false},  // VF_TEXT
    {FieldSet::ascii,  false},  // VF_WIDE
};
// clang-format on

const KindRow& row(FieldKind kind) {
    return kinds[static_cast<std::size_t>(kind)];
}

std::string_view asText(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
std::span<std::uint8_t> asBytes(std::string& text) {
    return {reinterpret_cast<std::uint8_t*>(text.data()), text.size()};
}
std::span<char> asText(std::span<std::uint8_t> bytes) {
    return {reinterpret_cast<char*>(bytes.data()), bytes.size()};
}

// The place of the "*" that cuSelectiveEncodePattern takes for a wildcard, or the length.
template <class Unit>
std::size_t matchManyAtEnd(const Unit* name, std::size_t length) {
    // Counts from the end, 1 being the last unit, and is false where the name is too short.
    const auto is = [&](std::size_t fromEnd, char wanted) {
        return fromEnd <= length && name[length - fromEnd] == static_cast<Unit>(wanted);
    };
    // A lone "*" or one right after a backslash counts, as in "\d*\*", where the result is 4; in
    // "\d*" the star follows a letter and stays one.
    if (is(1, '*') && (length == 1 || is(2, '\\'))) return length - 1;
    // The same with a closing backslash: "\d?\*\" has 6 units and gives 4.
    if (is(1, '\\') && is(2, '*') && is(3, '\\')) return length - 2;
    return length;
}

// Serves UTF-16 and bytes alike. UTF-8 is no obstacle, since the bytes of its longer characters
// are all above 0x7F and cannot look like a wildcard or backslash.
template <class Unit>
void encodeWildcards(WildcardMode mode, Unit* name, std::size_t length) {
    if (mode == DOENCODE) {
        std::replace(name, name + length, static_cast<Unit>('*'), static_cast<Unit>(matchManyCode));
        std::replace(name, name + length, static_cast<Unit>('?'), static_cast<Unit>(matchOneCode));
    } else if (mode == SELECTENCODE) {
        const std::size_t at = matchManyAtEnd(name, length);
        if (at < length) name[at] = static_cast<Unit>(matchManyCode);
    }
}

// Leaves length alone on failure; both callers have set it to 0 before.
Rc writeWide(std::u16string_view name, std::span<std::uint8_t> room, std::size_t& length) {
    constexpr std::size_t longest = 8193;
    if (name.size() > longest) return rc::nameTooLong;
    ByteWriter out(room);
    for (const char16_t unit : name) out.u16(unit);
    if (!out.ok()) return rc::invalidParameter;
    length = out.position();
    return {};
}

// An odd last byte is ignored, since only whole pairs are read.
void readWide(ByteView field, std::u16string& out) {
    ByteReader in(field);
    for (std::size_t left = field.size() / 2; left > 0; --left) out += static_cast<char16_t>(in.u16());
}

bool isAscii(auto text) {
    return std::all_of(text.begin(), text.end(), [](auto unit) { return unit >= 0 && unit < 0x80; });
}

}  // namespace

bool isUnicodeCapable(FieldKind kind) {
    return row(kind).unicode;
}

bool hasUnicodeMarker(ByteView field) {
    return field.size() >= sizeof(unicodeMarker) &&
           std::memcmp(field.data() + field.size() - sizeof(unicodeMarker), unicodeMarker,
                       sizeof(unicodeMarker)) == 0;
}

Rc cuNameToNet(FieldKind kind, WildcardMode mode, std::u16string_view name, std::span<std::uint8_t> room,
               std::size_t& length, const TextRules& rules) {
    length = 0;
    if (name.empty()) return rc::success;
    if (kind == VF_WIDE) return writeWide(name, room, length);
    // Comes after the check for an empty name, so an empty owner stays empty for a proxy too. The
    // star is still subject to mode: DOENCODE makes it 0x18.
    if (kind == VF_OWNER && rules.proxy) name = u"*";

    const bool marked = rules.unicode == Unicode::yes && isUnicodeCapable(kind);
    // Text beyond ASCII that may not be marked goes on as narrow UTF-8. Its wildcards are encoded
    // here, hence NOENCODE for the second call.
    if (!marked && !isAscii(name)) {
        std::u16string encoded(name);
        encodeWildcards(mode, encoded.data(), encoded.size());
        return cuNameToNet(kind, NOENCODE, std::string_view(toUtf8(encoded)), room, length, rules);
    }
    // The checks below need the full size of the text from writeUtf8, even where room is shorter.
    const std::size_t size = writeUtf8(name, asText(room));
    if (size > (marked ? maxUnicodeField : maxPlainField)) return rc::nameTooLong;
    if (size + (marked ? sizeof(unicodeMarker) : 0) > room.size()) return rc::invalidParameter;
    // Must precede the conversion: in EBCDIC "*" is another byte and would no longer be found.
    encodeWildcards(mode, room.data(), size);
    if (marked) {
        std::memcpy(room.data() + size, unicodeMarker, sizeof(unicodeMarker));
        length = size + sizeof(unicodeMarker);
    } else {
        cuConvertCharSet(CS_ASCII, cuGetFieldCharSet(kind, rules), room.first(size));
        length = size;
    }
    return rc::success;
}

Rc cuNameToNet(FieldKind kind, WildcardMode mode, std::string_view name, std::span<std::uint8_t> room,
               std::size_t& length, const TextRules& rules) {
    length = 0;
    if (name.empty()) return rc::success;
    if (kind == VF_WIDE) return writeWide(toUtf16(name), room, length);
    if (kind == VF_OWNER && rules.proxy) name = "*";
    if (name.size() > maxPlainField) return rc::nameTooLong;
    if (name.size() > room.size()) return rc::invalidParameter;
    std::memcpy(room.data(), name.data(), name.size());
    encodeWildcards(mode, room.data(), name.size());
    cuConvertCharSet(CS_ASCII, cuGetFieldCharSet(kind, rules), room.first(name.size()));
    length = name.size();
    return rc::success;
}

// Appends to out and keeps what it held. With Unicode::yes a capable field is UTF-8 even if the
// marker is missing; with byMarker the marker has to say so.
Rc cuExtractVchar(FieldKind kind, ByteView field, std::u16string& out, const TextRules& rules,
                  std::size_t limit) {
    const bool capable = isUnicodeCapable(kind) && rules.unicode != Unicode::no;
    const bool marked = capable && hasUnicodeMarker(field);
    if (marked) field = field.first(field.size() - sizeof(unicodeMarker));
    const std::size_t before = out.size();
    // A marked field is UTF-8 even from an EBCDIC server.
    const bool ebcdic = !marked && cuGetFieldCharSet(kind, rules) == CS_EBCDIC;
    if (kind == VF_WIDE) {
        readWide(field, out);
    } else if (marked || (capable && rules.unicode == Unicode::yes) || (!ebcdic && isAscii(field))) {
        appendUtf16(out, asText(field));
    } else if (ebcdic) {
        // Converts a copy, because the field is a read-only view.
        std::string ascii(asText(field));
        cuConvertCharSet(CS_EBCDIC, CS_ASCII, asBytes(ascii));
        out += toUtf16(ascii);
    } else {
        out += toUtf16(asText(field));
    }
    // The limit counts the UTF-16 units of this field alone. A refused field leaves out as it was.
    if (out.size() - before <= limit) return rc::success;
    out.resize(before);
    return rc::outOfSequence;
}

std::uint8_t cuGetFieldCharSet(FieldKind kind, const TextRules& rules) {
    // For an administrator this kind follows the server's character set, as VF_NODE does; for
    // others its own row says ASCII.
    if (kind == VF_DEVCLASS && rules.administrator) kind = VF_NODE;
    return row(kind).charSet == FieldSet::server ? rules.serverCharSet : CS_ASCII;
}

// Works in place and keeps the length. Fields that need no change come here with CS_ASCII on both
// sides.
void cuConvertCharSet(std::uint8_t from, std::uint8_t to, std::span<std::uint8_t> bytes) {
    if (from == CS_ASCII) cvtAsciiToEbcdic(to, bytes);
    if (from == CS_EBCDIC && to == CS_ASCII) cvtEbcdicToAscii(from, bytes);
}

void cuEncodeWildcardsW(std::u16string& name) {
    encodeWildcards(DOENCODE, name.data(), name.size());
}

void cuDecodeWildcardsW(std::u16string& name) {
    std::replace(name.begin(), name.end(), matchManyCode, u'*');
    std::replace(name.begin(), name.end(), matchOneCode, u'?');
}

void cuSelectiveEncodePattern(std::u16string& name) {
    encodeWildcards(SELECTENCODE, name.data(), name.size());
}

char16_t cuUpperCharW(char16_t unit) {
    constexpr char16_t finalSigma = 0x3C2, sigma = 0x3C3;
    // Dotless i (0x131) becomes "I", whose small letter is "i", so it stays. Final sigma would
    // fail the same test and is therefore named.
    const char16_t upper = upperCase(unit);
    return lowerCase(upper) == unit || unit == finalSigma || unit == sigma ? upper : unit;
}

void cuUpperNameW(std::u16string& name) {
    for (char16_t& unit : name) unit = cuUpperCharW(unit);
}

void cuUpperNameForServer(std::u16string& name, std::uint32_t applType, bool caseSensitive) {
    if (applType != applTypeApi && !caseSensitive && !testFlag(TEST_CASESENSITIVE)) cuUpperNameW(name);
}

void InsertSlashHack(std::u16string& hl, std::u16string_view& ll, char16_t delimiter,
                     std::uint32_t applType) {
    // Without a low-level name hl gets no delimiter either.
    if (ll.empty()) {
        ZAR_TRACE(TR_UNICODE, "ERROR: **llStrP == NULL in InsertSlashHack!\n");
        return;
    }
    // Only the view moves on; the caller's text keeps its delimiter.
    if (ll.front() == delimiter)
        ll.remove_prefix(1);
    else
        ZAR_TRACE(TR_UNICODE, "WARNING: InsertSlashHack missing dirDelimter, continuing...");
    // "\dir\" gets no second delimiter, except for applTypeApi, where it becomes "\dir\\" so that
    // the way back restores it exactly.
    if (hl.empty() || hl.back() != delimiter || applType == applTypeApi) hl += delimiter;
}

void ExtractSlashHack(std::u16string& hl, std::u16string& ll, char16_t delimiter, std::uint32_t applType) {
    if (hl.empty()) ZAR_TRACE(TR_UNICODE, "ERROR: hl is empty in ExtractSlashHack!\n");
    // Without a delimiter at the end nothing was moved, and both names stay.
    if (hl.empty() || hl.back() != delimiter) return;
    hl.pop_back();
    // An empty name becomes the delimiter alone. One that already begins with it gets no second,
    // except for applTypeApi.
    if (ll.empty() || ll.front() != delimiter || applType == applTypeApi) ll.insert(ll.begin(), delimiter);
}

Rc checkLengthPath(std::u16string_view hl, std::u16string_view ll, bool unicode) {
    std::size_t path = hl.size(), name = ll.size();
    // Plain names are counted in UTF-16 units as they stand, without moving the delimiter.
    if (unicode) {
        // The delimiter moves from the name to the path, and both get the marker.
        path = utf8Size(hl) + 1 + sizeof(unicodeMarker);
        // An empty name has no delimiter to give up.
        name = utf8Size(ll) - (ll.empty() ? 0 : 1) + sizeof(unicodeMarker);
    }
    if (path <= maxHighLevel && name <= maxLowLevel) return rc::success;
    traceErrorMsg(TR_FILEOPS, "checkLengthPath(): The filename '%s%s'  is too long (hl=%d ll=%d).\n", hl, ll,
                  path, name);
    return rc::nameTooLong;
}

}  // namespace zar
