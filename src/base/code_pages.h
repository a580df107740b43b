// Narrow text between code pages. Narrow text is UTF-8 unless the machine's
// process code page says otherwise; the console may have a page of its own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zar {

// Between the process code page and wide text. With UTF-8 nothing is lost; a
// character that the other side lacks becomes its replacement character.
std::u16string toWide(std::string_view narrow);
std::string toNarrow(std::u16string_view wide);

// How many bytes the characters of the process code page have. Only in double-byte
// pages can a byte below 0x80 be the second half of a character.
enum class NarrowCharacters { singleByte, utf8, doubleByte };
NarrowCharacters narrowCharacters();

// False for bytes, or wide text, that the process code page cannot express.
bool isConvertible(std::string_view narrow);
bool psIsMbsConvertible(std::u16string_view wide);

// Makes one of the code pages 437, 850, 932, 936, 949 and 950 the process code page.
bool psSetLocaleCodePage(std::uint32_t codePage);

std::string psAnsiToUtf8(std::string_view narrow);
std::string psUtf8ToAnsi(std::string_view utf8);

// Text of the console: what it shows and what people type.
std::u16string psOemToChar(std::string_view console);
std::string psCharToOem(std::u16string_view wide);
// The text as the console can show it.
std::u16string psStrToOem(std::u16string_view wide);

// Which streams speak the console's code page, and how repository texts are
// stored; the message layer sets it by the test flags. Without one Present the
// defaults hold.
struct ConsoleText {
    bool output = false;        // standard output and standard error
    bool otherStreams = false;  // every other stream, in both directions
    bool input = true;          // standard input
};
const ConsoleText& consoleText();

enum class CodePageKind : std::uint32_t { process = 0, console = 1, utf8 = 2 };
// Turns bytes of that kind into the process code page.
std::string psConvertCodePage(std::string_view text, CodePageKind kind);

}  // namespace zar
