/*
 * Takes a value to its field in clientOptions through the option's table row. optSetOption decides
 * from the row whether the option counts here, may come from this source and may be empty; then
 * the row's callback or optValidateOption reads the text. The readers here finish their checks
 * before they touch the field and write only in store mode, so a refused or merely checked value
 * leaves the options as they were. The last functions turn values into words and hide secrets.
 */
#include "options/table/option_engine.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

Rc readYesNo(OptionValue& value) {
    const std::optional<bool> yes = StrIsYes(StrGetToken(value.text));
    if (!yes) return rc::optionInvalid;
    if (value.store()) value.row.field->setNumber(value.options(), *yes);
    return rc::success;
}

// The row's minimum tells what the bare name stores, 0 or 1. Only a server may add a word: yes
// keeps that value and no turns it round, so a row with minimum 0 stores 1 for no.
Rc readOptionalYesNo(OptionValue& value) {
    bool given = value.row.reading.minimum != 0;
    if (!value.text.empty()) {
        const std::optional<bool> yes = StrIsYes(StrGetToken(value.text));
        if (!value.fromServer() || !yes) return rc::optionInvalid;
        if (!*yes) given = !given;
    }
    if (value.store()) value.row.field->setNumber(value.options(), given);
    return rc::success;
}

Rc readNumber(OptionValue& value) {
    const OptionReading& reading = value.row.reading;
    const std::optional<std::int64_t> number = optReadNumber(value.text);
    // A row that allows more than 2^20 gives its bound in bytes, whatever the unit is.
    const std::int64_t most = reading.maximum > 1 << 20 ? reading.maximum / reading.unit : reading.maximum;
    // Both bounds apply to the number as typed, before the unit. With a unit of 1048576 and a
    // maximum of 2146435072 the upper bound is 2047, so 2048 is refused before anything is
    // multiplied.
    if (!number || *number < reading.minimum || *number > most) return rc::optionInvalid;
    if (value.store()) value.row.field->setNumber(value.options(), *number * reading.unit);
    return rc::success;
}

Rc readSize(OptionValue& value) {
    const OptionReading& reading = value.row.reading;
    const std::u16string_view word = StrGetToken(value.text);
    std::size_t end = 0;
    // A word that does not start with a digit leaves end at 0 and is refused, which keeps out
    // signs. 0x10 is read as 0 up to the x, and x is no unit.
    const std::int64_t number = CharIsDigit(word.empty() ? u' ' : word[0]) ? StrToI64(word, &end, 10) : 0;
    if (end == 0) return rc::optionInvalid;

    std::int64_t unit = reading.unit;
    // Only the first letter after the digits counts, so 10MB is 10M; with a row unit of 1024 that
    // is 10 * 1048576 = 10485760.
    switch (end < word.size() ? CharToUpper(word[end]) : u'K') {
        case u'K':
            break;
        case u'M':
            unit *= 1 << 10;
            break;
        case u'G':
            unit *= 1 << 20;
            break;
        default:
            return rc::optionInvalid;
    }
    // Dividing the maximum avoids an overflow in the product: 17592186044416G with a row unit of
    // 1024 would be 2^74.
    if (number > reading.maximum / unit || number * unit < reading.minimum) return rc::optionInvalid;
    if (value.store()) value.row.field->setNumber(value.options(), number * unit);
    return rc::success;
}

Rc readKeyword(OptionValue& value) {
    const OptionReading& reading = value.row.reading;
    std::u16string word;
    if (const Rc rc = optReadWord(value.text, word); rc.failed()) return rc;
    StrUpr(word);
    std::optional<std::int64_t> stored = optKeywordValue(reading.keywords, word);
    // Some options also take every word for yes and no; the row then has their values.
    if (!stored && reading.minimum >= 0) {
        // Here minimum is the value for yes and maximum the one for no, not bounds; a negative
        // minimum switches this off.
        stored = optYesNoValue(word);
        if (stored) stored = *stored ? reading.minimum : reading.maximum;
    }
    if (!stored) return rc::optionInvalid;
    if (value.store()) value.row.field->setNumber(value.options(), *stored);
    return rc::success;
}

// What was typed is one value. With both kinds of quotes in it, it stands in neither.
bool isTypedWithQuotes(const OptionValue& value) {
    // optUnquoted hands back the same text when no pair of quotes encloses all of it. Then
    // readText keeps the value as typed instead of reading a word from it.
    return value.source == optionSource::application && value.text.find(u'"') != npos &&
           value.text.find(u'\'') != npos && optUnquoted(value.text) == value.text;
}

Rc readText(OptionValue& value) {
    const OptionReading& reading = value.row.reading;
    std::u16string text;
    if (isTypedWithQuotes(value) || reading.form == OptionForm::plainText ||
        reading.form == OptionForm::slashText) {
        text = value.text;
        if (reading.form == OptionForm::slashText && !text.starts_with(u'/')) return rc::optionInvalid;
    } else if (const Rc rc = reading.path ? optReadPath(value.text, text) : optReadWord(value.text, text);
               rc.failed()) {
        return rc;
    }
    if (reading.upperCase) StrUprAscii(text);

    const bool isSecret = value.row.field->kind == OptionField::Kind::secret;  // which counts as it travels
    const auto length = static_cast<std::int64_t>(isSecret ? toUtf8(text).size() : text.size());
    // A maximum of 0 means no bounds at all, the minimum included. A directory is measured with
    // the trailing characters that are cut off below.
    if (reading.maximum && (length < reading.minimum || length > reading.maximum)) return rc::optionInvalid;
    if (reading.form == OptionForm::directory) {
        if (text.starts_with(u' ')) return rc::optionInvalid;
        // For a text of nothing but backslashes and blanks find_last_not_of gives npos, and npos +
        // 1 wraps to 0, so the text becomes empty and is refused.
        text.resize(text.find_last_not_of(u"\\ ") + 1);
        if (text.empty()) return rc::optionInvalid;
    }
    if (value.store()) value.row.field->setText(value.options(), text);
    return rc::success;
}

// Given without a value they take away what was set.
bool takesAway(OptionId id) {
    using enum OptionId;
    constexpr OptionId these[] = {hsmLogEventFlags, preScheduleCmd, preNScheduleCmd, postScheduleCmd,
                                  postNScheduleCmd};
    return std::ranges::find(these, id) != std::end(these);
}

}  // namespace

std::u16string_view optWithoutQuotes(const OptionValue& value) {
    return value.source == optionSource::application ? optUnquoted(value.text) : value.text;
}

// The order of the checks decides what is reported: an option marked elsewhere succeeds even with
// a senseless value, and a forbidden source is refused even for an option of another program.
Rc optSetOption(OptionInput& input, OptionId id, std::u16string_view value, OptionMode mode,
                std::uint16_t source, std::uint32_t lineNumber) {
    const OptionRow* row = optGetOptionRow(id);
    if (!row) {
        nlPrintf(9999, "option_engine.cpp", __LINE__, "Mismatch between options arrays");
        return rc::optionInvalid;
    }
    if (row->note == OptionNote::elsewhere) return rc::success;
    if (row->sources != optionFrom::anywhere && !(row->sources & input.from)) return rc::optionSource;
    const std::uint16_t program = input.anyProgram ? 0xFFFF : applicationMask(input.options.appType);
    if (row->applications != 0xFFFF && !(row->applications & program)) return rc::success;

    value = optTrimmed(value);
    const bool takesNothing = row->reading.form == OptionForm::given;
    const bool mayBeEmpty = takesNothing || row->reading.form == OptionForm::optionalYesNo || takesAway(id);
    // An empty value needs a row that allows it; one with text is refused here only where the bare
    // name is all there is.
    if (value.empty() ? !mayBeEmpty : takesNothing) return rc::optionInvalid;

    OptionValue option{input, *row, value, mode, source, lineNumber};
    return row->reading.callback ? row->reading.callback(option) : optValidateOption(option);
}

Rc optSetOptionByName(OptionInput& input, std::u16string_view name, std::u16string_view value,
                      OptionMode mode) {
    const OptionRow* found = optGetOptionName(name);
    return found ? optSetOption(input, found->id, value, mode) : rc::optionInvalid;
}

Rc optValidateOption(OptionValue& value) {
    switch (value.row.reading.form) {
        case OptionForm::yesNo:
            return readYesNo(value);
        case OptionForm::optionalYesNo:
            return readOptionalYesNo(value);
        case OptionForm::number:
            return readNumber(value);
        case OptionForm::size:
            return readSize(value);
        case OptionForm::keyword:
            return readKeyword(value);
        case OptionForm::word:
        case OptionForm::directory:
        case OptionForm::slashText:
        case OptionForm::plainText:
            return readText(value);
        case OptionForm::given:
            if (value.store()) value.row.field->setNumber(value.options(), 1);
            return rc::success;
        case OptionForm::callback:
        case OptionForm::operand:
            break;
    }
    return rc::optionInvalid;
}

std::u16string_view optKeywordToName(std::span<const OptionKeyword> keywords, std::int64_t value) {
    for (const OptionKeyword& keyword : keywords)
        if (keyword.value == value) return keyword.word;
    return u"Unknown";
}

// The text of test flags is cut after its first colon, later flags included. An empty secret stays
// empty, so that it can be told from one that is set.
std::u16string_view maskSecret(OptionId id, std::u16string_view value) {
    // What follows the first flag's value may belong to it.
    if (const std::size_t colon = value.find(u':'); id == OptionId::testFlags && colon != value.npos)
        return value.substr(0, colon + 1);
    const OptionRow* row = optGetOptionRow(id);
    const bool secret = row && row->field->kind == OptionField::Kind::secret;
    return secret && !value.empty() ? u"****" : value;
}

}  // namespace zar
