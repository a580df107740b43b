/*
 * Holds UTF-16 text that several DString objects may share, and splits such text into tokens. A
 * null text_ stands for an empty text. Changes in place go through edit(), which first makes sure
 * that no other object holds the same text; replacing and trimming build a new DString and assign
 * it. The tokenizer keeps its own text and delimiters and moves a position through them, which
 * rests at the start of a token or at the end.
 */
#include "base/text/dstring.h"

#include "base/text/strings.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Skip and take count characters, not bytes, so a character of several bytes is not cut in two.
// Counts beyond the end stop there. The result points into the caller's text.
std::string_view partOf(std::string_view text, std::size_t skip, std::size_t take) {
    const auto step = [](std::string_view from, std::size_t characters) {
        std::size_t at = 0;
        for (; characters > 0 && at < from.size(); --characters) at += StrCharLen(from.substr(at));
        return at;
    };
    text.remove_prefix(step(text, skip));
    return text.substr(0, step(text, take));
}

}  // namespace

DString::DString(std::u16string text) {
    // An empty text allocates nothing and leaves the pointer null.
    if (!text.empty()) text_ = std::make_shared<std::u16string>(std::move(text));
}
DString::DString(std::u16string_view text) : DString(std::u16string(text)) {}
DString::DString(std::string_view narrow) : DString(toUtf16(narrow)) {}
DString::DString(std::string_view narrow, std::size_t skip, std::size_t take)
    : DString(partOf(narrow, skip, take)) {}

// Gives a text that this object alone holds: a new one if there was none, a copy if others share
// it, otherwise the present one. Do not keep the reference across a copy of the object, because
// writing through it would then change both.
std::u16string& DString::edit() {
    if (!text_) {
        text_ = std::make_shared<std::u16string>();
    } else if (text_.use_count() > 1) {
        text_ = std::make_shared<std::u16string>(*text_);
    } else {
        // The last other holder may have ended in another thread: counting up and down
        // puts its reads first, in a way that the thread sanitizer follows.
        const std::shared_ptr<std::u16string> counted = text_;
    }
    return *text_;
}

std::string DString::getNarrow() const {
    return toUtf8(view());
}

bool DString::setCharAt(std::size_t index, char16_t unit) {
    // Checked before edit(), so a refused index causes no copy. The index equal to the length is
    // refused too; this does not append.
    if (index >= length()) return false;
    edit()[index] = unit;
    return true;
}

DString& DString::operator+=(std::u16string_view text) {
    if (text.empty()) return *this;
    // The second holder makes edit() copy an existing text, so the append reads from the old one,
    // which lives until the return. Without it, appending a text to itself could read memory that
    // has just been moved. The price is a copy of the whole text for each append.
    const std::shared_ptr<std::u16string> kept = text_;  // the text may be a part of this one
    edit().append(text);
    return *this;
}

int DString::compare(std::u16string_view other) const {
    return StrCmp(view(), other);
}
int DString::compareNoCase(std::u16string_view other) const {
    return StriCmp(view(), other);
}

bool DString::regionMatches(std::size_t start, std::u16string_view other, std::size_t otherStart,
                            std::size_t count, bool ignoreCase) const {
    const auto part = [count](std::u16string_view text, std::size_t from) {
        // A start beyond the end gives an empty part, where substr alone would throw. Parts are
        // also cut at the end of their text, so "abc" from 1 with a count of 5 matches "bc".
        return text.substr(std::min(from, text.size()), count);
    };
    const std::u16string_view a = part(view(), start), b = part(other, otherStart);
    return ignoreCase ? StriCmp(a, b) == 0 : a == b;
}

bool DString::matchesAt(std::u16string_view other, std::size_t index) const {
    // An index equal to the length is allowed and matches only an empty text; beyond it the answer
    // is false.
    return index <= length() && view().substr(index).starts_with(other);
}

DString DString::substring(std::size_t start, std::size_t count) const {
    // The whole text is shared and not copied.
    if (start == 0 && count >= length()) return *this;
    return DString(view().substr(std::min(start, length()), count));
}

std::size_t DString::indexOf(std::u16string_view other, std::size_t start) const {
    // An empty text is never found, unlike with std::u16string_view, where it is found at the
    // start. replace() relies on this to end.
    return other.empty() ? npos : view().find(other, start);
}
std::size_t DString::indexOfNoCase(std::u16string_view other, std::size_t start) const {
    if (other.empty()) return npos;
    for (std::size_t at = start; at + other.size() <= length(); ++at)
        if (regionMatches(at, other, 0, other.size(), true)) return at;
    return npos;
}
std::size_t DString::lastIndexOf(std::u16string_view other, std::size_t end) const {
    // The match has to lie wholly before end: in "a/b/c" with end 3, the last "/" is at 1.
    return other.empty() ? npos : view().substr(0, end).rfind(other);
}
std::size_t DString::findOneOf(std::u16string_view set, std::size_t start) const {
    if (set.empty()) return start;
    // When nothing is found the answer is the length and not npos, so it can serve directly as the
    // end of a part. A start beyond the end comes back as it is.
    return std::min(view().find_first_of(set, start), std::max(start, length()));
}

void DString::replace(std::u16string_view old, std::u16string_view with) {
    std::size_t at = indexOf(old);
    // Without a match the text stays as it is, still shared with its other holders.
    if (at == npos) return;
    std::u16string replaced;
    std::size_t from = 0;
    // The search goes on behind each match in the old text, so what was put in is not searched
    // again and replacing "a" by "aa" ends. This object changes only after the loop, so both
    // arguments may be parts of it.
    for (; at != npos; at = indexOf(old, from)) {
        replaced.append(view().substr(from, at - from)).append(with);
        from = at + old.size();
    }
    replaced.append(view().substr(from));
    *this = DString(std::move(replaced));
}

void DString::trimLeft() {
    const std::u16string_view text = view();
    const auto first =
        std::find_if_not(text.begin(), text.end(), [](char16_t unit) { return CharIsSpace(unit); });
    *this = substring(static_cast<std::size_t>(first - text.begin()));
}
void DString::trimRight() {
    // Walks back from the end; a text of blanks alone ends at 0 and becomes empty.
    std::size_t end = length();
    while (end > 0 && CharIsSpace(view()[end - 1])) --end;
    *this = left(end);
}
void DString::trim() {
    trimLeft();
    trimRight();
}
void DString::toUpper() {
    // Asking first keeps edit() from allocating a text for an empty object.
    if (!isEmpty()) StrUpr(edit());
}
void DString::toLower() {
    if (!isEmpty()) StrLwr(edit());
}

DStringTokenizer::DStringTokenizer(DString text, DString delimiters, bool returnDelimiters)
    : text_(std::move(text)), delimiters_(std::move(delimiters)), returnDelimiters_(returnDelimiters) {
    // Passes leading delimiters at once, so that hasMoreTokens() is right before the first token
    // is taken.
    skipDelimiters();
}

void DStringTokenizer::skipDelimiters() {
    // A run of delimiters is passed as one, so "a,,b," gives "a" and "b" and no empty tokens. When
    // delimiters are returned, nothing is passed over.
    if (!returnDelimiters_) position_ += StrSpn(text_.view().substr(position_), delimiters_.view());
}

DString DStringTokenizer::nextToken() {
    const std::u16string_view rest = text_.view().substr(position_);
    const std::size_t plain = StrCSpn(rest, delimiters_.view());
    // With nothing before the next delimiter, the delimiter itself is the token, one unit long:
    // "a,b" then gives "a", "," and "b". At the end of the text the length is 0 and the token
    // empty.
    const std::size_t length = plain > 0 ? plain : std::min<std::size_t>(rest.size(), 1);
    position_ += length;
    skipDelimiters();
    return DString(rest.substr(0, length));
}

std::size_t DStringTokenizer::countTokens() const {
    // Counts on a second tokenizer, so this one keeps its position. That one begins at the start
    // of the text, so tokens already taken are counted too.
    DStringTokenizer all(text_, delimiters_, returnDelimiters_);
    std::size_t count = 0;
    for (; all.hasMoreTokens(); ++count) all.nextToken();
    return count;
}

}  // namespace zar
