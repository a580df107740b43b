/*
 * Puts a zero before each unit of a text, and takes the text back from the odd places.
 */
#include "base/text/pairs.h"

namespace zar {

std::u16string strWideToPairs(std::u16string_view text, std::size_t most) {
    std::u16string pairs;
    // An odd limit is rounded down: 5 units hold two letters.
    for (const char16_t letter : text.substr(0, most / 2)) (pairs += u'\0') += letter;
    return pairs;
}

std::u16string strPairsToWide(std::u16string_view pairs) {
    std::u16string text;
    for (std::size_t at = 1; at < pairs.size(); at += 2) text += pairs[at];
    return text;
}

}  // namespace zar
