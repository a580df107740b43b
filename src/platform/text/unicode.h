// UTF-8, UTF-16 and UTF-32. The two everyday converters lose nothing, whatever
// bytes a name holds; the range converters below them work in the caller's
// memory and serve verbs and stored records.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace zar {

// A byte that is not part of valid UTF-8 becomes the lone surrogate
// 0xDC00 + byte, and that surrogate becomes the byte again on the way back.
// Every other lone surrogate takes the three bytes of its own value.
std::u16string toUtf16(std::string_view utf8);
std::string toUtf8(std::u16string_view utf16);

// The same, added at the end of a text that exists already.
void appendUtf16(std::u16string& out, std::string_view utf8);
void appendUtf8(std::string& out, std::u16string_view utf16);

// The same into memory of the caller. Answers the bytes that the text takes;
// nothing is written when they do not fit.
std::size_t writeUtf8(std::u16string_view utf16, std::span<char> room);
std::size_t utf8Size(std::u16string_view utf16);

// True when nothing in the bytes needs the lossless form.
bool isValidUtf8(std::string_view bytes);

enum class Converted {
    all = 0,
    sourceCut = 1,   // the source ends inside a sequence; it begins with that sequence now
    targetFull = 2,  // the source begins with the character that found no room
};

// Both spans shrink to what is left of them. Surrogates without a partner pass
// as values of their own; values above 0x10FFFF become U+FFFD in UTF-16. UTF-8
// is written and read with up to six bytes a character, following bytes are
// not checked, and UTF-8 to UTF-32 gives characters above 0xFFFF as two
// surrogates, which every converter from UTF-32 joins again.
Converted ConvertUTF32toUTF16(std::span<const char32_t>& source, std::span<char16_t>& target);
Converted ConvertUTF16toUTF32(std::span<const char16_t>& source, std::span<char32_t>& target);
Converted ConvertUTF16toUTF8(std::span<const char16_t>& source, std::span<char>& target);
Converted ConvertUTF8toUTF16(std::span<const char>& source, std::span<char16_t>& target);
Converted ConvertUTF32toUTF8(std::span<const char32_t>& source, std::span<char>& target);
Converted ConvertUTF8toUTF32(std::span<const char>& source, std::span<char32_t>& target);

}  // namespace zar
