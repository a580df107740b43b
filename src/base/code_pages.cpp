/*
 * Converts narrow text by way of UTF-16: bytes of one page are decoded to wide text, then encoded
 * for the other. The process and console functions share one pair of helpers and differ in the
 * page number they pass. The checks for convertibility call the page conversions directly, because
 * the helpers would hide a failure behind their fallback.
 */
#include "base/code_pages.h"

#include "base/current.h"
#include "platform/text.h"

namespace zar {
namespace {

// The machine's own pages, by the numbers that stand for them.
constexpr std::uint32_t processPage = 0, consolePage = 1;

std::u16string decode(std::string_view text, std::uint32_t codePage) {
    // When the page conversion gives no result, the bytes are read as UTF-8 instead, so callers
    // get text and no error.
    auto wide = fromCodePage(text, codePage);
    return wide ? std::move(*wide) : toUtf16(text);
}
std::string encode(std::u16string_view text, std::uint32_t codePage) {
    auto narrow = toCodePage(text, codePage);
    return narrow ? std::move(*narrow) : toUtf8(text);
}

}  // namespace

NarrowCharacters narrowCharacters() {
    switch (GetACP()) {
        case utf8CodePage:
            return NarrowCharacters::utf8;
        case 932:
        case 936:
        case 949:
        case 950:
            return NarrowCharacters::doubleByte;
        default:
            return NarrowCharacters::singleByte;
    }
}

std::u16string toWide(std::string_view narrow) {
    return decode(narrow, processPage);
}
std::string toNarrow(std::u16string_view wide) {
    return encode(wide, processPage);
}

bool isConvertible(std::string_view narrow) {
    // UTF-8 is judged by its byte sequences alone. For other pages a result isn't enough: lossy
    // must also have stayed false, and it is read only after the conversion has run.
    if (narrowCharacters() == NarrowCharacters::utf8) return isValidUtf8(narrow);
    bool lossy = false;
    return fromCodePage(narrow, processPage, &lossy) && !lossy;
}
bool psIsMbsConvertible(std::u16string_view wide) {
    bool lossy = false;
    return toCodePage(wide, processPage, &lossy) && !lossy;
}

bool psSetLocaleCodePage(std::uint32_t codePage) {
    // Another number, such as 1252, returns false and changes nothing. The console's page is
    // passed on as it is now.
    for (const std::uint32_t known : {437, 850, 932, 936, 949, 950})
        if (codePage == known) return setCodePages(codePage, GetOEMCP());
    return false;
}

std::string psAnsiToUtf8(std::string_view narrow) {
    return toUtf8(toWide(narrow));
}
std::string psUtf8ToAnsi(std::string_view utf8) {
    return toNarrow(toUtf16(utf8));
}

std::u16string psOemToChar(std::string_view console) {
    return decode(console, consolePage);
}
std::string psCharToOem(std::u16string_view wide) {
    return encode(wide, consolePage);
}
std::u16string psStrToOem(std::u16string_view wide) {
    // There and back through the console's page: what the page can't hold comes back as its
    // substitute.
    return psOemToChar(psCharToOem(wide));
}

const ConsoleText& consoleText() {
    static const ConsoleText defaults;
    const ConsoleText* set = current<ConsoleText>();
    return set ? *set : defaults;
}

std::string psConvertCodePage(std::string_view text, CodePageKind kind) {
    switch (kind) {
        case CodePageKind::process:
            // Already in the process code page, so the bytes are copied without a check.
            return std::string(text);
        case CodePageKind::utf8:
            return psUtf8ToAnsi(text);
        case CodePageKind::console:
            break;
    }
    // Console text arrives here, as would a kind outside the enumeration.
    return toNarrow(psOemToChar(text));
}

}  // namespace zar
