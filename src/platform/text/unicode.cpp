/*
 * Converts between UTF-8, UTF-16 and UTF-32 in two ways that treat bad input differently. The
 * functions for whole texts keep each byte that is not part of well-formed UTF-8 as a single unit
 * from 0xDC80 to 0xDCFF and turn such a unit back into that byte, so bytes come through UTF-16 and
 * back unchanged. They take runs of ASCII eight or sixteen at a time. The Convert functions work
 * on ranges: they move source and target past what is done, stop when one of them runs out, and
 * put U+FFFD for values that are too large.
 */
#include "platform/text/unicode.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace zar {
namespace {

constexpr char32_t replacement = 0xFFFD;

constexpr bool isHigh(char32_t c) {
    return c >= 0xD800 && c <= 0xDBFF;
}
constexpr bool isLow(char32_t c) {
    return c >= 0xDC00 && c <= 0xDFFF;
}
// Each half carries ten bits: 0xD83D and 0xDE00 give 0xF400 + 0x200 + 0x10000, which is 0x1F600.
constexpr char32_t join(char32_t high, char32_t low) {
    return ((high - 0xD800) << 10) + (low - 0xDC00) + 0x10000;
}
constexpr bool isFollower(unsigned char byte) {
    return (byte & 0xC0) == 0x80;
}

// Bytes of the well-formed character at `at`, 0 when there is none.
std::size_t wellFormed(const unsigned char* at, std::size_t left) {
    const unsigned char first = at[0];
    if (first < 0x80) return 1;
    // 0x80 to 0xBF can only follow, 0xC0 and 0xC1 could only begin over-long forms of ASCII, and
    // from 0xF5 on the value would be above 0x10FFFF.
    if (first < 0xC2 || first > 0xF4) return 0;
    if (left < 2) return 0;
    // The second byte alone tells over-long forms, surrogates and values above 0x10FFFF.
    unsigned char lowest = 0x80, highest = 0xBF;
    // With less than 0xA0 the value would be under 0x800, which fits into two bytes.
    if (first == 0xE0) lowest = 0xA0;
    // From 0xA0 on it would be a surrogate: ED A0 80 is 0xD800.
    if (first == 0xED) highest = 0x9F;
    if (first == 0xF0) lowest = 0x90;
    // F4 90 would begin 0x110000.
    if (first == 0xF4) highest = 0x8F;
    if (at[1] < lowest || at[1] > highest) return 0;
    if (first < 0xE0) return 2;
    // The count is asked before the byte is read, since the text may end inside a character.
    if (left < 3 || !isFollower(at[2])) return 0;
    if (first < 0xF0) return 3;
    if (left < 4 || !isFollower(at[3])) return 0;
    return 4;
}

bool eightAscii(const unsigned char* at) {
    // Eight bytes are read whatever they are, so the caller must have made sure of them. The copy
    // is there because the address need not be aligned for the larger type.
    std::uint64_t eight;
    std::memcpy(&eight, at, 8);
    return (eight & 0x8080808080808080u) == 0;
}
bool eightAscii(const char16_t* at) {
    std::uint64_t units[2];
    std::memcpy(units, at, 16);
    // A unit above 0x7F has at least one of its upper nine bits set.
    return ((units[0] | units[1]) & 0xFF80FF80FF80FF80u) == 0;
}

// The copy between lets the compiler take all of them at once.
template <int count>
void widen(const unsigned char* from, char16_t* to) {
    unsigned char bytes[count];
    std::memcpy(bytes, from, count);
    for (int i = 0; i < count; ++i) to[i] = bytes[i];
}

// Writes the character at i, which moves behind it; answers the end of what was written.
inline char* encodeOne(std::u16string_view text, std::size_t& i, char* to) {
    const char16_t c = text[i++];
    if (c < 0x80) {
        *to++ = static_cast<char>(c);
    } else if (c < 0x800) {
        *to++ = static_cast<char>(0xC0 | c >> 6);
        *to++ = static_cast<char>(0x80 | (c & 0x3F));
    } else if (isHigh(c) && i < text.size() && isLow(text[i])) {
        // The second half may lie at the `end` that encode was given, as the text goes on there; i
        // then stops one behind that end.
        const char32_t value = join(c, text[i++]);
        *to++ = static_cast<char>(0xF0 | value >> 18);
        *to++ = static_cast<char>(0x80 | (value >> 12 & 0x3F));
        *to++ = static_cast<char>(0x80 | (value >> 6 & 0x3F));
        *to++ = static_cast<char>(0x80 | (value & 0x3F));
    } else if (c >= 0xDC80 && c <= 0xDCFF) {
        *to++ = static_cast<char>(c - 0xDC00);
    } else {
        *to++ = static_cast<char>(0xE0 | c >> 12);
        *to++ = static_cast<char>(0x80 | (c >> 6 & 0x3F));
        *to++ = static_cast<char>(0x80 | (c & 0x3F));
    }
    return to;
}

// Writes the characters that begin before `end`.
char* encode(std::u16string_view text, std::size_t& i, std::size_t end, char* to) {
    while (i < end) {
        if (end - i >= 8 && eightAscii(text.data() + i)) {
            for (std::size_t k = 0; k < 8; ++k) to[k] = static_cast<char>(text[i + k]);
            to += 8, i += 8;
        } else {
            // The whole group before the next such test, which would mostly fail again.
            for (const std::size_t group = std::min(i + 8, end); i < group;) to = encodeOne(text, i, to);
        }
    }
    return to;
}

std::size_t asciiPrefix(const unsigned char* at, std::size_t left) {
    std::size_t count = 0;
    while (left - count >= 8 && eightAscii(at + count)) count += 8;
    while (count < left && at[count] < 0x80) ++count;
    return count;
}

// The range converters' UTF-8: up to six bytes, first byte and offset by length.
constexpr char32_t firstMarks[7] = {0, 0x00, 0xC0, 0xE0, 0xF0, 0xF8, 0xFC};
// What the marks of all bytes add up to when readUtf8 sums them without masking. For C3 A9 the sum
// is 0x30C0 + 0xA9 = 0x3169, and less 0x3080 that is 0xE9. The entry for six bytes is cut to 32
// bits, as the sum is.
constexpr char32_t offsets[7] = {0, 0, 0x3080, 0xE2080, 0x3C82080, 0xFA082080, 0x82082080};

constexpr std::size_t bytesFor(char32_t value) {
    return value < 0x80        ? 1
           : value < 0x800     ? 2
           : value < 0x10000   ? 3
           : value < 0x200000  ? 4
           : value < 0x4000000 ? 5
                               : 6;
}
constexpr std::size_t bytesAfter(unsigned char first) {
    return first < 0xC0 ? 0 : first < 0xE0 ? 1 : first < 0xF0 ? 2 : first < 0xF8 ? 3 : first < 0xFC ? 4 : 5;
}

bool writeUtf8(char32_t value, std::span<char>& target) {
    if (value > 0x7FFFFFFF) value = replacement;
    const std::size_t length = bytesFor(value);
    // Nothing is written or moved yet, so the caller can go on at the same character with a new
    // target.
    if (target.size() < length) return false;
    // From the last byte to the second, six bits each, which leaves the bits for the first: 0x20AC
    // gives AC, then 82, and the 2 that remains makes E2.
    for (std::size_t i = length; i-- > 1; value >>= 6) target[i] = static_cast<char>(0x80 | (value & 0x3F));
    target[0] = static_cast<char>(firstMarks[length] | value);
    target = target.subspan(length);
    return true;
}

// The value at the start of the source and the bytes it takes; 0 when the source ends inside it.
std::size_t readUtf8(std::span<const char> source, char32_t& value) {
    // The source must not be empty. The first byte alone decides the length.
    const std::size_t length = 1 + bytesAfter(static_cast<unsigned char>(source[0]));
    if (length > source.size()) return 0;
    char32_t sum = 0;
    for (std::size_t i = 0; i < length; ++i) sum = (sum << 6) + static_cast<unsigned char>(source[i]);
    value = sum - offsets[length];
    return length;
}

bool writeUtf16(char32_t value, std::span<char16_t>& target) {
    if (value > 0x10FFFF) value = replacement;
    const std::size_t length = value < 0x10000 ? 1 : 2;
    if (target.size() < length) return false;
    if (length == 1) {
        target[0] = static_cast<char16_t>(value);
    } else {
        target[0] = static_cast<char16_t>(0xD800 + ((value - 0x10000) >> 10));
        target[1] = static_cast<char16_t>(0xDC00 + ((value - 0x10000) & 0x3FF));
    }
    target = target.subspan(length);
    return true;
}

// Reads one character that may stand as a surrogate pair; answers the units it took.
template <class Unit>
std::size_t readPaired(std::span<const Unit> source, char32_t& value) {
    value = source[0];
    // A high surrogate at the end of the source is taken alone, so a text that comes in pieces has
    // to be cut between characters.
    if (!isHigh(value) || source.size() < 2 || !isLow(source[1])) return 1;
    value = join(value, source[1]);
    return 2;
}

template <class Unit>
Converted pairedToUtf8(std::span<const Unit>& source, std::span<char>& target) {
    while (!source.empty()) {
        char32_t value;
        const std::size_t taken = readPaired(source, value);
        if (!writeUtf8(value, target)) return Converted::targetFull;
        source = source.subspan(taken);
    }
    return Converted::all;
}

}  // namespace

void appendUtf16(std::u16string& out, std::string_view utf8) {
    const auto* at = reinterpret_cast<const unsigned char*>(utf8.data());
    std::size_t left = utf8.size();
    const std::size_t before = out.size();
    out.resize(before + left);  // no byte gives more than one unit
    char16_t* to = out.data() + before;
    while (left > 0) {
        if (left >= 16 && eightAscii(at) && eightAscii(at + 8)) {
            widen<16>(at, to);
            to += 16, at += 16, left -= 16;
        } else if (left >= 8 && eightAscii(at)) {
            widen<8>(at, to);
            to += 8, at += 8, left -= 8;
        } else if (*at < 0x80) {
            *to++ = *at++, --left;
        } else if (left > 1 && *at >= 0xC2 && *at < 0xE0 && isFollower(at[1])) {
            *to++ = static_cast<char16_t>((at[0] & 0x1F) << 6 | (at[1] & 0x3F));
            at += 2, left -= 2;
        } else {
            const std::size_t length = wellFormed(at, left);
            // Lengths 1 and 2 were taken by the branches above, so only 0 is left for the default.
            switch (length) {
                case 3:
                    *to++ =
                        static_cast<char16_t>((at[0] & 0x0F) << 12 | (at[1] & 0x3F) << 6 | (at[2] & 0x3F));
                    break;
                case 4: {
                    const char32_t value = (at[0] & 0x07u) << 18 | (at[1] & 0x3Fu) << 12 |
                                           (at[2] & 0x3Fu) << 6 | (at[3] & 0x3Fu);
                    *to++ = static_cast<char16_t>(0xD800 + ((value - 0x10000) >> 10));
                    *to++ = static_cast<char16_t>(0xDC00 + ((value - 0x10000) & 0x3FF));
                    break;
                }
                // Just one byte is kept this way, and reading goes on at the next: E2 82 41
                // becomes 0xDCE2, 0xDC82 and "A".
                default:
                    *to++ = static_cast<char16_t>(0xDC00 + *at);
                    break;
            }
            const std::size_t taken = length ? length : 1;
            at += taken, left -= taken;
        }
    }
    out.resize(static_cast<std::size_t>(to - out.data()));
}

// Has to count exactly what encodeOne writes, because writeUtf8 relies on it for the room.
std::size_t utf8Size(std::u16string_view text) {
    // One byte for each unit to begin with; below, a unit from 0x80 on adds one, and from 0x800 on
    // another.
    std::size_t size = text.size();
    for (std::size_t i = 0; i < text.size();) {
        if (text.size() - i >= 8 && eightAscii(text.data() + i)) {
            i += 8;
            continue;
        }
        for (const std::size_t end = std::min(i + 8, text.size()); i < end; ++i) {
            const char16_t c = text[i];
            size += static_cast<std::size_t>(c >= 0x80) + (c >= 0x800);
            if ((c & 0xF800) != 0xD800) continue;
            // Counted with three bytes: a pair has four, an escaped byte one.
            if (isHigh(c) && i + 1 < text.size() && isLow(text[i + 1])) {
                // The high half was counted with three and the low half has its one from the
                // start, which makes four.
                ++i;
            } else if (c >= 0xDC80 && c <= 0xDCFF) {
                size -= 2;
            }
        }
    }
    return size;
}

// Answers the size needed in either case, so a call with too little room writes nothing and only
// asks. No terminator is written or counted.
std::size_t writeUtf8(std::u16string_view text, std::span<char> room) {
    const std::size_t size = utf8Size(text);
    std::size_t i = 0;
    if (size <= room.size()) encode(text, i, text.size(), room.data());
    return size;
}

void appendUtf8(std::string& out, std::u16string_view text) {
    // By parts through a buffer that always suffices: counting first would cost more.
    constexpr std::size_t units = 512;
    // 511 units with three bytes each, and a pair that begins at the last unit with four, make
    // 1537; the buffer has 1539.
    char part[3 * (units + 1)];
    out.reserve(out.size() + text.size());
    for (std::size_t i = 0; i < text.size();)
        out.append(part, encode(text, i, std::min(i + units, text.size()), part));
}

std::u16string toUtf16(std::string_view utf8) {
    std::u16string out;
    appendUtf16(out, utf8);
    return out;
}

std::string toUtf8(std::u16string_view utf16) {
    std::string out;
    appendUtf8(out, utf16);
    return out;
}

bool isValidUtf8(std::string_view bytes) {
    const auto* at = reinterpret_cast<const unsigned char*>(bytes.data());
    for (std::size_t left = bytes.size(); left > 0;) {
        std::size_t length = asciiPrefix(at, left);
        // A surrogate in three bytes, which toUtf8 writes for most lone ones, is refused here.
        if (length == 0) length = wellFormed(at, left);
        if (length == 0) return false;
        at += length, left -= length;
    }
    return true;
}

Converted ConvertUTF32toUTF16(std::span<const char32_t>& source, std::span<char16_t>& target) {
    for (; !source.empty(); source = source.subspan(1))
        if (!writeUtf16(source[0], target)) return Converted::targetFull;
    return Converted::all;
}

Converted ConvertUTF16toUTF32(std::span<const char16_t>& source, std::span<char32_t>& target) {
    while (!source.empty()) {
        // readPaired writes straight into the target, so there must be room before it is called.
        if (target.empty()) return Converted::targetFull;
        source = source.subspan(readPaired(source, target[0]));
        target = target.subspan(1);
    }
    return Converted::all;
}

Converted ConvertUTF16toUTF8(std::span<const char16_t>& source, std::span<char>& target) {
    return pairedToUtf8(source, target);
}

Converted ConvertUTF8toUTF16(std::span<const char>& source, std::span<char16_t>& target) {
    while (!source.empty()) {
        char32_t value;
        const std::size_t taken = readUtf8(source, value);
        // The bytes of the unfinished character stay in the source and can be put in front of the
        // next piece.
        if (taken == 0) return Converted::sourceCut;
        if (!writeUtf16(value, target)) return Converted::targetFull;
        source = source.subspan(taken);
    }
    return Converted::all;
}

Converted ConvertUTF32toUTF8(std::span<const char32_t>& source, std::span<char>& target) {
    return pairedToUtf8(source, target);
}

Converted ConvertUTF8toUTF32(std::span<const char>& source, std::span<char32_t>& target) {
    while (!source.empty()) {
        char32_t value;
        const std::size_t taken = readUtf8(source, value);
        if (taken == 0) return Converted::sourceCut;
        // FE and FF count as first bytes of six and can give such values: FE with five times 80
        // behind it is 0x80000000.
        if (value > 0x7FFFFFFF) value = replacement;
        // A value from 0x10000 on takes two units, as a surrogate pair: 0x1F600 becomes 0xD83D and
        // 0xDE00, which ConvertUTF32toUTF8 joins again.
        const std::size_t needed = value < 0x10000 ? 1 : 2;
        if (target.size() < needed) return Converted::targetFull;
        if (needed == 1) {
            target[0] = value;
        } else {
            target[0] = 0xD800 + ((value - 0x10000) >> 10);
            target[1] = 0xDC00 + ((value - 0x10000) & 0x3FF);
        }
        target = target.subspan(needed);
        source = source.subspan(taken);
    }
    return Converted::all;
}

}  // namespace zar
