/*
 * Tests stored names against a wildcard pattern without recursion. The constructor measures the
 * text without its Unicode marker and the run before the first wildcard; matches and the accessors
 * rely on both lengths. An exact pattern is compared together with its marker, one with wildcards
 * without it.
 */
#include "wire/name_pattern.h"

#include <algorithm>

#include "wire/names.h"

namespace zar {
namespace {

ByteView withoutMarker(ByteView name) {
    return hasUnicodeMarker(name) ? name.first(name.size() - sizeof unicodeMarker) : name;
}

bool isWildcard(std::uint8_t byte) {
    return byte == NamePattern::anyNumber || byte == NamePattern::anyOne;
}

}  // namespace

NamePattern::NamePattern(ByteView pattern) : bytes_(pattern.begin(), pattern.end()) {
    const ByteView text = withoutMarker(bytes_);
    text_ = text.size();
    prefix_ = static_cast<std::size_t>(std::find_if(text.begin(), text.end(), isWildcard) - text.begin());
    exact_ = prefix_ == text_;
    // The marker belongs to the prefix here, since an exact match covers it too.
    if (exact_) prefix_ = bytes_.size();
}

bool NamePattern::matches(ByteView name) const {
    if (exact_) return std::equal(name.begin(), name.end(), bytes_.begin(), bytes_.end());
    const ByteView pattern(bytes_.data(), text_);
    const bool utf8 = hasUnicodeMarker(name);
    name = withoutMarker(name);

    // Goes back to the last star only: what an earlier one took can stay as it is.
    std::size_t p = 0, n = 0, star = pattern.size(), starName = 0;
    // In a marked name this steps over a whole character, so that no wildcard ends amid its bytes.
    const auto nextCharacter = [&](std::size_t at) {
        ++at;
        while (utf8 && at < name.size() && (name[at] & 0xC0) == 0x80) ++at;
        return at;
    };
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == anyNumber) {
            star = p++;
            starName = n;
        } else if (p < pattern.size() && pattern[p] == anyOne) {
            n = nextCharacter(n);
            ++p;
        } else if (p < pattern.size() && pattern[p] == name[n]) {
            ++p;
            ++n;
        } else if (star < pattern.size()) {
            // The last star takes one character more: "*c" against "bc" fails at "b", then tries
            // "c" at 1.
            n = starName = nextCharacter(starName);
            p = star + 1;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == anyNumber) ++p;
    return p == pattern.size();
}

}  // namespace zar
