/*
 * Decides whether a name matches a compiled pattern, or could be the beginning of one that does. A
 * Matcher walks the code with pc_ and the name with at_; step carries out one operation, and when
 * it fails tryAgain sets both back to the last star or "..." with a longer reach. For whole names
 * the hints reject many candidates before the walk and let the last star and the last "..." settle
 * without retries. MatchName folds the name to upper case once, while the pattern is folded during
 * the comparison.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "base/trace/trace_flags.h"
#include "options/statements/patterns.h"

namespace zar {
namespace {

using enum mxCompiledPattern::Operation;

enum class Wanted : std::uint8_t { wholeName, beginning };

// Runs through the code once. Only the last star and the last "..." are ever tried
// again: an earlier one that took more would leave less for what follows it. So the
// time is bounded by the lengths of pattern and name, whatever the pattern is.
template <Wanted wanted>
class Matcher {
public:
    Matcher(const mxCompiledPattern& pattern, const MatchName& name)
        : pattern_(pattern),
          code_(pattern.code.data()),
          name_(name.text()),
          delimiter_(pattern.syntax->dirDelimiter),
          folds_(name.rule() == MatchCase::ignore) {}

    bool run() {
        // A beginning may be shorter than the minimum and lack the tail, so these tests are for
        // whole names.
        if constexpr (wanted == Wanted::wholeName)
            if (name_.size() < pattern_.minLength || !endsWithTail()) return false;
        for (;;) {
            // The name is used up without a contradiction, and the rest could still follow. An
            // empty name is accepted at once.
            if (wanted == Wanted::beginning && at_ == name_.size()) return true;
            switch (step()) {
                case Step::on:
                    break;
                case Step::matches:
                    return true;
                case Step::fails:
                    if (!tryAgain()) return false;
                    break;
            }
        }
    }

private:
    enum class Step : std::uint8_t { on, matches, fails };

    Step step() {
        const std::size_t operation = pc_++;
        switch (code_[operation]) {
            case MXOP_END:
                // Code that ends before the name does is a failure like others, so a star or "..."
                // may still take more.
                return at_ == name_.size() ? Step::matches : Step::fails;
            case MXOP_LITERAL:
                return literal();
            case MXOP_STAR:
                return star(operation);
            case MXOP_ANYDIRS:
                return anyDirs(operation);
            case MXOP_VOLUME:
                return volume();
            case MXOP_ONE:
                return at_ < name_.size() && name_[at_++] != delimiter_ ? Step::on : Step::fails;
            case MXOP_CLASS:
                return characterClass();
            default:
                return Step::fails;
        }
    }

    Step literal() {
        std::size_t length = code_[pc_];
        const char16_t* text = code_ + pc_ + 1;
        pc_ += 1 + length;
        const std::size_t left = name_.size() - at_;
        // A beginning may stop inside a literal: "C:\da" is compared with the first 5 characters
        // of "C:\data\" and passes.
        if (wanted == Wanted::beginning) length = std::min(length, left);
        if (length > left) return Step::fails;
        // The drive or share is compared without case even under MatchCase::exact, but just at the
        // start of the name. "c:\x" matches "C:\x", while "\x" follows the rule.
        const std::size_t volume = at_ ? 0 : std::min<std::size_t>(pattern_.hints.volume, length);
        for (std::size_t i = 0; i < volume; ++i)
            if (name_[i] != text[i] && CharToUpper(name_[i]) != CharToUpper(text[i])) return Step::fails;
        if (!isHere(text + volume, length - volume, at_ + volume)) return Step::fails;
        at_ += length;
        return Step::on;
    }

    Step star(std::size_t operation) {
        // The star reaches to the next delimiter or the end of the name, not across a delimiter.
        const std::size_t level = std::min(name_.find(delimiter_, at_), name_.size());
        if (wanted == Wanted::beginning && level == name_.size()) return Step::matches;
        // Place 0 stands for no hint, so a star that opens the code takes the general way.
        if (wanted == Wanted::wholeName && operation && operation == pattern_.hints.lastStar) {
            // Only the tail is left, and the name ends with it.
            const std::size_t tail = name_.size() - pattern_.hints.tailLength;
            // endsWithTail has compared the tail already; what remains is that it does not overlap
            // what was matched and that no delimiter is left. With "*.tmp" and "C:\data\a.tmp" at_
            // is 8, tail 9 and level 13, so it matches.
            if (at_ <= tail && level == name_.size()) return Step::matches;
            // An earlier star cannot help here, so tryAgain goes straight to the "...".
            star_ = 0;
            return Step::fails;
        }
        star_ = pc_;
        starAt_ = at_;
        starEnd_ = level;
        return Step::on;
    }

    Step anyDirs(std::size_t operation) {
        if (wanted == Wanted::beginning) return Step::matches;
        // An earlier star or "..." is given up once the code has come this far.
        star_ = dirs_ = 0;
        // The delimiter in front may be the one behind as well: no levels at all.
        const std::size_t begin = at_ ? at_ - 1 : 0;
        if (operation && operation == pattern_.hints.lastDirs) {
            // What follows takes a known number of levels, those at the end of the name.
            std::size_t place = name_.size();
            // Steps back from the end of the name by one delimiter a round. For "C:\...\a" and
            // "C:\a", begin is 2 and one round finds place 2, so "\a" is matched there. No retry
            // is set up, since the place is the one possible.
            for (std::size_t level = 0; level < pattern_.hints.levelsBehind; ++level) {
                // place - 1 would wrap around at 0.
                if (place == 0) return Step::fails;
                place = name_.rfind(delimiter_, place - 1);
                if (place == npos || place < begin) return Step::fails;
            }
            at_ = place;
            return Step::on;
        }
        dirs_ = pc_;
        // Starts with the nearest delimiter; tryAgain moves on to the next one when the code
        // behind does not fit.
        dirsAt_ = name_.find(delimiter_, begin);
        if (dirsAt_ == npos) {
            dirs_ = 0;
            return Step::fails;
        }
        at_ = dirsAt_;
        return Step::on;
    }

    Step volume() {
        const mxMetaChars& set = *pattern_.syntax;
        const std::u16string_view rest = name_.substr(at_);
        if (rest.starts_with(set.uncLead1)) {
            if (rest.size() < 2 || rest[1] != set.uncLead2) return Step::fails;
            const std::size_t server = rest.find(delimiter_, 2);
            const std::size_t share = server == npos ? npos : rest.find(delimiter_, server + 1);
            if (share == npos) return Step::fails;
            // Stops on the delimiter behind the share, as the code behind MXOP_VOLUME begins with
            // it: at 9 in "\\srv\shr\x".
            at_ += share;
            return Step::on;
        }
        // The search starts at 1 because a drive needs at least one character in front of its
        // colon.
        const std::size_t drive = rest.find(set.driveDelimiter, 1);
        if (drive == npos) return Step::fails;
        at_ += drive + 1;
        return Step::on;
    }

    Step characterClass() {
        const std::size_t ranges = code_[pc_];
        const char16_t* range = code_ + pc_ + 1;
        pc_ += 1 + 2 * ranges;
        if (at_ == name_.size() || name_[at_] == delimiter_) return Step::fails;
        const char16_t unit = name_[at_++];
        for (const char16_t* const end = range + 2 * ranges; range != end; range += 2) {
            // In upper case the ends of a range may have changed their order.
            const char16_t first = folded(range[0]), last = folded(range[1]);
            // When folding swaps the ends, the test in the middle finds nothing and the ends alone
            // count: "[Z-a]" folds to Z and A and matches just these two. A class without ranges
            // fails.
            if (unit == first || unit == last || (unit > first && unit < last)) return Step::on;
        }
        return Step::fails;
    }

    // The star goes first, one character further each time. When it is spent, the "..." moves to
    // its next delimiter, and a star behind it is set up afresh as the code runs again.
    bool tryAgain() {
        if (star_ && starAt_ < starEnd_) {
            at_ = ++starAt_;
            pc_ = star_;
            return true;
        }
        star_ = 0;
        if (!dirs_) return false;
        dirsAt_ = name_.find(delimiter_, dirsAt_ + 1);
        if (dirsAt_ == npos) return false;
        at_ = dirsAt_;
        pc_ = dirs_;
        return true;
    }

    bool endsWithTail() const {
        const std::size_t length = pattern_.hints.tailLength;
        if (length == 0) return true;
        const char16_t* tail = code_ + pattern_.hints.tail;
        // The length test keeps back from an empty name. The last character is compared first,
        // which turns many names away cheaply.
        return name_.size() >= length && name_.back() == folded(tail[length - 1]) &&
               isHere(tail, length, name_.size() - length);
    }

    char16_t folded(char16_t unit) const { return folds_ ? CharToUpper(unit) : unit; }
    // Does not check bounds: the caller makes sure that `length` characters are left in the name
    // at `place`.
    bool isHere(const char16_t* text, std::size_t length, std::size_t place) const {
        const char16_t* const name = name_.data() + place;
        if (!folds_) return std::equal(text, text + length, name);
        // A unit that is the same is in upper case already.
        return std::equal(text, text + length, name,
                          [](char16_t a, char16_t b) { return a == b || CharToUpper(a) == b; });
    }

    // References and views, so the pattern and the MatchName have to outlive the run.
    const mxCompiledPattern& pattern_;
    const char16_t* const code_;
    const std::u16string_view name_;
    const char16_t delimiter_;
    const bool folds_;  // the name is in upper case, the pattern as it was written

    std::size_t pc_ = 0;  // in the code
    std::size_t at_ = 0;  // in the name

    // Where the code goes on behind the last star and the last "...", 0 for none, and
    // how far they reach.
    std::size_t star_ = 0, starAt_ = 0, starEnd_ = 0;
    std::size_t dirs_ = 0, dirsAt_ = 0;
};

}  // namespace

MatchCase matchCase() {
    return testFlag(TEST_CASESENSITIVE) ? MatchCase::exact : MatchCase::ignore;
}

// Under MatchCase::exact text_ refers to the caller's text, otherwise to folded_. A plain copy
// would refer to the folded text of another object, hence the deleted copies.
MatchName::MatchName(std::u16string_view name, MatchCase rule) : text_(name), rule_(rule) {
    if (rule == MatchCase::exact) return;
    folded_ = name;
    // Folded unit by unit, which keeps the length and with it the places that the hints count from
    // the end.
    for (char16_t& unit : folded_) unit = CharToUpper(unit);
    text_ = folded_;
}

bool mxMatch(const mxCompiledPattern& pattern, const MatchName& name) {
    return Matcher<Wanted::wholeName>(pattern, name).run();
}

bool mxMatch(const mxCompiledPattern& pattern, std::u16string_view name, MatchCase rule) {
    return mxMatch(pattern, MatchName(name, rule));
}

bool mxMatchPrefix(const mxCompiledPattern& pattern, std::u16string_view name, MatchCase rule) {
    // The temporary MatchName lasts until run returns.
    return Matcher<Wanted::beginning>(pattern, MatchName(name, rule)).run();
}

}  // namespace zar
