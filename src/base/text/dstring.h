// A wide string whose copies share one text until one of them changes. Names,
// paths and configuration values that are handed through many objects use it;
// for the rest std::u16string does. Indexes and counts are in UTF-16 units, and
// one beyond the end means the end. Copies may live in different threads.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/text/format.h"

namespace zar {

class DString {
public:
    static constexpr std::size_t npos = std::u16string_view::npos;

    DString() = default;
    DString(std::u16string_view text);
    DString(std::u16string text);
    DString(const char16_t* text) : DString(std::u16string_view(text)) {}
    DString(std::string_view narrow);
    DString(const std::string& narrow) : DString(std::string_view(narrow)) {}
    DString(const char* narrow) : DString(std::string_view(narrow)) {}
    // From the character `skip` on, `take` characters of narrow text.
    DString(std::string_view narrow, std::size_t skip, std::size_t take = npos);
    explicit DString(char16_t unit) : DString(std::u16string_view(&unit, 1)) {}
    explicit DString(char unit) : DString(std::string_view(&unit, 1)) {}
    // A number's text, as "%d" and "%g" give it.
    template <class Number>
    requires(std::is_arithmetic_v<Number> && !std::same_as<Number, bool> &&
             !std::same_as<Number, wchar_t>) explicit DString(Number number)
        : DString(std::is_floating_point_v<Number> ? formatText(u"%g", number) : formatText(u"%d", number)) {}

    std::u16string_view view() const { return text_ ? std::u16string_view(*text_) : std::u16string_view(); }
    operator std::u16string_view() const { return view(); }
    const char16_t* getWide() const { return text_ ? text_->c_str() : u""; }
    std::string getNarrow() const;

    std::size_t length() const { return text_ ? text_->size() : 0; }
    bool isEmpty() const { return length() == 0; }
    char16_t charAt(std::size_t index) const { return view().at(index); }
    bool setCharAt(std::size_t index, char16_t unit);  // false beyond the end
    void clear() { text_.reset(); }
    bool sharesTextWith(const DString& other) const { return text_ == other.text_; }

    DString& operator+=(std::u16string_view text);
    friend DString operator+(DString a, std::u16string_view b) { return std::move(a += b); }

    int compare(std::u16string_view other) const;        // -1, 0 or 1
    int compareNoCase(std::u16string_view other) const;  // as StriCmp
    friend bool operator==(const DString& a, const DString& b) {
        return a.text_ == b.text_ || a.view() == b.view();
    }
    friend bool operator<(const DString& a, const DString& b) { return a.view() < b.view(); }

    bool regionMatches(std::size_t start, std::u16string_view other, std::size_t otherStart,
                       std::size_t count, bool ignoreCase = false) const;
    bool matchesAt(std::u16string_view other, std::size_t index) const;
    bool endsWith(std::u16string_view other) const { return view().ends_with(other); }

    DString substring(std::size_t start, std::size_t count = npos) const;
    DString left(std::size_t count) const { return substring(0, count); }
    DString right(std::size_t count) const { return substring(length() - std::min(count, length())); }

    // npos when there is none; an empty text is found nowhere.
    std::size_t indexOf(std::u16string_view other, std::size_t start = 0) const;
    std::size_t indexOfNoCase(std::u16string_view other, std::size_t start = 0) const;
    std::size_t lastIndexOf(std::u16string_view other,
                            std::size_t end = npos) const;  // ending at or before `end`
    // The first character that is in the set, the length when none is.
    std::size_t findOneOf(std::u16string_view set, std::size_t start = 0) const;

    void replace(std::u16string_view old, std::u16string_view with);
    void remove(std::u16string_view old) { replace(old, {}); }
    void trimLeft();
    void trimRight();
    void trim();
    void toUpper();
    void toLower();

    template <class... Args>
    static DString format(std::u16string_view format, const Args&... args) {
        return DString(formatText(format, args...));
    }

private:
    std::u16string& edit();  // a text that no other string shares

    std::shared_ptr<std::u16string> text_;  // null: empty
};

// Cuts a text at delimiter characters.
//
//     DStringTokenizer words(u",a,,b,", u",");
//     while (words.hasMoreTokens()) use(words.nextToken());  // a, b
class DStringTokenizer {
public:
    // With returnDelimiters each delimiter is a token of its own.
    DStringTokenizer(DString text, DString delimiters, bool returnDelimiters = false);

    bool hasMoreTokens() const { return position_ < text_.length(); }
    DString nextToken();              // empty at the end
    std::size_t countTokens() const;  // of the whole text
    bool isDelimiter(char16_t unit) const { return delimiters_.view().find(unit) != DString::npos; }

private:
    void skipDelimiters();

    DString text_, delimiters_;
    bool returnDelimiters_;
    std::size_t position_ = 0;
};

}  // namespace zar
