// Options whose single value needs more than a general form: lists of keywords,
// times with units, passwords, management classes.
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/table/option_callbacks.h"
#include "settings/client_options.h"
#include "settings/codes.h"

namespace zar {
namespace {

constexpr OptionKeyword memoryMethods[] = {{u"NO", 1, 0}, {u"YES", 1, 1}, {u"DISKCACHEMETHOD", 10, 2}};

// Keywords are compared in capitals, so the word is raised here for the callers.
Rc readCapitals(OptionValue& value, std::u16string& word) {
    const Rc rc = optReadWord(value.text, word);
    StrUpr(word);
    return rc;
}

// "5", "5S" or "500MS".
struct IdleTime {
    // In milliseconds whatever was written; the unit only remembers how. "5" and "5S" both give
    // 5000 and seconds.
    std::uint32_t milliseconds = 0;
    OptionUnit unit = OptionUnit::seconds;
};
std::optional<IdleTime> readIdleTime(std::u16string_view written) {
    std::u16string word(written);
    StrUpr(word);
    std::size_t end = 0;
    // The first letter must be a digit, which keeps out signs; -1 then fails the range test below.
    const std::int64_t number = word.empty() || !CharIsDigit(word[0]) ? -1 : StrToI64(word, &end, 10);
    // The limit is for the number as written, before its unit: "999S" passes as 999000
    // milliseconds, "1000MS" doesn't.
    if (number < 0 || number > 999) return std::nullopt;
    const std::u16string_view unit = std::u16string_view(word).substr(end);
    if (unit == u"MS") return IdleTime{static_cast<std::uint32_t>(number), OptionUnit::milliseconds};
    if (unit.empty() || unit == u"S")
        return IdleTime{static_cast<std::uint32_t>(number * 1000), OptionUnit::seconds};
    return std::nullopt;
}

// Stores a password and tells that it was given this way.
Rc readPassword(OptionValue& value, MessageNumber warning) {
    std::u16string word;
    if (const Rc rc = optReadWord(value.text, word); rc.failed()) return rc;
    const bool valid = !word.empty() && word.size() <= static_cast<std::size_t>(value.row.reading.maximum);
    // When store() says no, a value is only checked and the options stay as they are; the other
    // callbacks keep to this as well.
    if (valid && value.store()) value.row.field->setText(value.options(), word);
    // Stands before both returns below, so that a refused password is wiped too. Whether it was
    // valid has to be known by then.
    wipe(word.data(), word.size() * sizeof(char16_t));
    if (!valid) return rc::optionInvalid;
    nlMsgTextLog(warning);
    return rc::success;
}

}  // namespace

Rc optMgmtClassCallback(OptionValue& value) {
    // Any word is taken, and an empty value stores an empty name; whether there is such a class
    // isn't asked here.
    std::u16string name(StrGetToken(value.text));
    StrUpr(name);
    if (value.store()) value.row.field->setText(value.options(), name);
    return rc::success;
}

Rc optMemEfficientCallback(OptionValue& value) {
    std::u16string word;
    if (const Rc rc = readCapitals(value, word); rc.failed()) return rc;
    // The option's own words come first, for the general list has neither YES nor NO, nor the
    // third method.
    std::optional<std::int64_t> method = optKeywordValue(memoryMethods, word);
    if (!method) method = optYesNoValue(word);
    if (!method) return rc::optionInvalid;
    if (value.store()) {
        // Both fields are written each time, so a later value fully replaces an earlier one: YES
        // after DISKCACHEMETHOD turns the disk cache off again.
        value.options().memoryEfficientBackup = *method != 0;
        value.options().diskCacheMethod = *method == 2;
    }
    return rc::success;
}

Rc optVmcPasswordCallback(OptionValue& value) {
    return readPassword(value, 9370);
}
Rc optVcdPasswordCallback(OptionValue& value) {
    return readPassword(value, 2123);
}

Rc optWordsCallback(OptionValue& value) {
    // The outer quotes must go first, as commas inside quotes would stay: "A,B" in quotes becomes
    // two words only this way.
    std::u16string list = optCommasToBlanks(optUnquoted(value.text));
    StrUpr(list);
    std::u16string_view rest = list;
    std::int64_t all = 0;
    for (std::u16string_view word = StrGetToken(rest); !word.empty(); word = StrGetToken(rest)) {
        const std::optional<std::int64_t> found = optKeywordValue(value.row.reading.keywords, word);
        if (!found) return rc::optionInvalid;
        // Each keyword adds its bits, so a word given twice changes nothing, and an empty list
        // stores 0. One unknown word refuses the whole list before anything is stored.
        all |= *found;
    }
    if (value.store()) value.row.field->setNumber(value.options(), all);
    return rc::success;
}

Rc optSnapshotProviderCallback(OptionValue& value) {
    std::u16string word;
    if (const Rc rc = readCapitals(value, word); rc.failed()) return rc;
    const std::optional<std::int64_t> found = optKeywordValue(value.row.reading.keywords, word);
    if (!found) return rc::optionInvalid;
    // Returns before the message below, so a mere check prints nothing.
    if (!value.store()) return rc::success;

    auto provider = static_cast<SnapshotProvider>(*found);
    if (provider == SnapshotProvider::ruru) {  // no longer there; VSS does its work
        nlPrintf(2080, "RURU", optNameOfId(value.row.id));
        provider = SnapshotProvider::vss;
    }
    value.row.field->setNumber(value.options(), static_cast<std::int64_t>(provider));
    // VSS is also set for file systems, whichever row the value came by; another provider leaves
    // that field alone.
    if (provider == SnapshotProvider::vss) value.options().snapshotProviderFs = provider;
    return rc::success;
}

Rc optSnapshotFsIdleWaitCallback(OptionValue& value) {
    // Only the first comma separates. In "5S,2S,1S" the second word is "2S,1S", whose unit nobody
    // knows, so it is refused.
    const std::u16string list = optCommaToBlank(optUnquoted(value.text));
    std::u16string_view rest = list;
    const std::optional<IdleTime> wait = readIdleTime(StrGetToken(rest));
    if (!wait) return rc::optionInvalid;
    SnapshotFsIdleWait idle{wait->milliseconds, wait->unit, 0, OptionUnit::seconds, false};
    if (const std::u16string_view word = StrGetToken(rest); !word.empty()) {
        const std::optional<IdleTime> minimum = readIdleTime(word);
        // Compared in milliseconds, as the units may differ: "5S,500MS" is fine with 500 against
        // 5000, but "500MS,1" is refused.
        if (!minimum || minimum->milliseconds > wait->milliseconds) return rc::optionInvalid;
        idle.minimum = minimum->milliseconds;
        idle.minimumUnit = minimum->unit;
        idle.minimumGiven = true;
    }
    // Stored in one piece, and only after both times have passed.
    if (value.store()) value.options().snapshotFsIdleWait = idle;
    return rc::success;
}

// For options of other platforms that options files share with this one.
Rc optIgnoreCallback(OptionValue&) {
    // The value isn't even read, so nothing written there can fail.
    return rc::success;
}

}  // namespace zar
