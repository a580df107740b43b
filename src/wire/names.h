// Texts on the wire. A server keeps names in its own character set or, marked
// as such, in UTF-8; it keeps the directory delimiter at the end of the path,
// where the engine has it in front of the name, and it has its own codes for
// "*" and "?". These functions turn one form into the other and back.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <string_view>

#include "base/ebcdic.h"  // CS_ASCII, CS_EBCDIC
#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

// What a text field holds. Kind and server decide its character set.
enum class FieldKind : std::uint8_t {
    VF_FS = 0,      // file-space name
    VF_HL = 1,      // high-level name: the path
    VF_LL = 2,      // low-level name: the object's own
    VF_DESCR = 3,   // archive description
    VF_FSNAME = 5,  // file-space name in object-set, remote-operation and restore-query verbs
    VF_NEWHL = 6,   // new names of the rename verbs
    VF_NEWLL = 7,
    VF_OWNER = 8,
    VF_ENTITYNAME = 9,  // of the enhanced file-space update, as the next two
    VF_PARENTNAME = 10,
    VF_MACADDR = 11,
    VF_NODE = 12,  // node, server, platform, domain, class, address and volume names
    VF_DEVCLASS = 13,
    VF_TEXT = 14,  // other texts
    VF_WIDE = 15,  // all texts between two clients: UTF-16, high byte first
};
using enum FieldKind;

// True for the kinds that travel as marked UTF-8 where both ends speak Unicode.
bool isUnicodeCapable(FieldKind kind);

// What becomes of "*" and "?" in a name that is sent.
enum class WildcardMode : std::uint8_t {
    DOENCODE = 0,      // they are wildcards
    NOENCODE = 1,      // they are letters
    SELECTENCODE = 2,  // only a "*" that ends the path is a wildcard
};
using enum WildcardMode;

enum class Unicode : std::uint8_t {
    no,
    yes,
    byMarker,  // reading only: as each field's own ending tells
};

// What both ends of a conversation have agreed on. A session hands it out; the
// caller sets `unicode` by the file space that the names belong to.
struct TextRules {
    std::uint8_t serverCharSet = CS_ASCII;
    bool administrator = false;  // signed on as one
    bool proxy = false;          // acts for another node: every owner but "*" is sent as "*"
    Unicode unicode = Unicode::no;

    TextRules with(Unicode choice) const {
        TextRules rules = *this;
        rules.unicode = choice;
        return rules;
    }
};

inline constexpr std::size_t maxUnicodeField = 6001;  // bytes, without the marker
inline constexpr std::size_t maxPlainField = 12002;
inline constexpr std::size_t maxHighLevel = 6000;  // what servers take
inline constexpr std::size_t maxLowLevel = 512;

// Stands at the end of every field that holds UTF-8.
inline constexpr std::uint8_t unicodeMarker[8] = {0x01, 0xFF, 0xFE, 0x11, 0xFF, 0xFF, 0xFF, 0xFE};
bool hasUnicodeMarker(ByteView field);

// Writes a name as the server expects it and sets `length` to its bytes; an empty name takes none. A name
// that is too long gives rc::nameTooLong, one that the server's character set cannot hold 109: such a verb
// must not be sent.
Rc cuNameToNet(FieldKind kind, WildcardMode mode, std::u16string_view name, std::span<std::uint8_t> room,
               std::size_t& length, const TextRules& rules);
// The same for text that is narrow already; it never travels as marked UTF-8.
Rc cuNameToNet(FieldKind kind, WildcardMode mode, std::string_view name, std::span<std::uint8_t> room,
               std::size_t& length, const TextRules& rules);

// Adds the text of a received field to `out`. More than `limit` characters give rc::outOfSequence.
Rc cuExtractVchar(FieldKind kind, ByteView field, std::u16string& out, const TextRules& rules,
                  std::size_t limit = std::numeric_limits<std::size_t>::max());

// Character set of a kind of field: CS_ASCII or CS_EBCDIC, 0 while the server's is unknown.
std::uint8_t cuGetFieldCharSet(FieldKind kind, const TextRules& rules);
void cuConvertCharSet(std::uint8_t from, std::uint8_t to, std::span<std::uint8_t> bytes);

// "*" and "?" to the codes that stand for them on the wire, and back.
inline constexpr char16_t matchManyCode = 0x18;
inline constexpr char16_t matchOneCode = 0x19;
void cuEncodeWildcardsW(std::u16string& name);
void cuDecodeWildcardsW(std::u16string& name);
void cuSelectiveEncodePattern(std::u16string& name);

// Upper case as servers build it: a character stays unless lower case leads
// back to it; only the two small sigmas share one capital.
char16_t cuUpperCharW(char16_t unit);
void cuUpperNameW(std::u16string& name);

// Applications of this type keep their names as they are: no upper case, and
// the delimiter is moved whatever the names look like.
inline constexpr std::uint32_t applTypeApi = 4;

// Names of case-sensitive file spaces and of applications keep their case, and
// all names do while the test flag CASESENSITIVE is on.
void cuUpperNameForServer(std::u16string& name, std::uint32_t applType, bool caseSensitive);

// Moves the delimiter from the front of the low-level name to the end of the
// high-level name before both are sent, and back after they were received.
void InsertSlashHack(std::u16string& hl, std::u16string_view& ll, char16_t delimiter, std::uint32_t applType);
void ExtractSlashHack(std::u16string& hl, std::u16string& ll, char16_t delimiter, std::uint32_t applType);

// rc::nameTooLong when a server would refuse a path of this length.
Rc checkLengthPath(std::u16string_view hl, std::u16string_view ll, bool unicode);

}  // namespace zar
