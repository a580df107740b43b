// The options of logs, traces, languages and formats. They take effect at once,
// so that what follows is reported the way the user wants it.
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/national_formats.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "options/table/option_callbacks.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {

Rc optErrorLogNameCallback(OptionValue& value) {
    std::u16string name;
    if (const Rc rc = optReadPath(value.text, name); rc.failed()) return rc;
    if (name.empty() || name.size() > static_cast<std::size_t>(value.row.reading.maximum)) {
        nlPrintf(11340, name);
        nlPrintf(11341, value.options().errorLogName);
        return rc::success;
    }
    if (value.store()) value.options().errorLogName = name;
    return rc::success;
}

// "N" keeps everything; "7" prunes after seven days, "7,S" keeps what is pruned.
Rc optLogRetentionCallback(OptionValue& value) {
    const std::u16string list = optCommaToBlank(optUnquoted(value.text));
    std::u16string_view rest = list;
    LogRetention retention;
    const std::u16string_view first = StrGetToken(rest);
    std::u16string second(StrGetToken(rest));
    StrUpr(second);
    if (first != u"N" && first != u"n") {
        std::u16string_view digits = first;
        const std::optional<std::int64_t> days = optReadNumber(digits);
        if (!days || !CharIsDigit(first[0]) || *days >= LogRetention::forever) return rc::optionInvalid;
        retention.days = static_cast<std::uint16_t>(*days);
        if (!second.empty() && second != u"S" && second != u"D") return rc::optionInvalid;
        retention.savePruned = second == u"S";
    } else if (!second.empty()) {
        return rc::optionInvalid;
    }
    if (!StrGetToken(rest).empty()) return rc::optionInvalid;
    if (!value.store()) return rc::success;
    clientOptions& options = value.options();
    if (value.row.id == OptionId::hsmLogRetention)
        value.row.field->setNumber(options, retention.days);
    else
        (value.row.id == OptionId::errorLogRetention ? options.errorLogRetention
                                                     : options.schedLogRetention) = retention;
    return rc::success;
}

Rc optTraceCallback(OptionValue& value) {
    const std::u16string_view given = optUnquoted(value.text);
    const OptionId id = value.row.id;
    if (value.row.reading.maximum && given.size() > static_cast<std::size_t>(value.row.reading.maximum))
        return rc::optionInvalid;
    if (!value.store()) return rc::success;

    if (id == OptionId::traceFile) {
        const Rc rc = trSetFileName(toUtf8(optTypedPath(given)));
        if (rc.failed()) return rc == rc::refused ? rc::optionInvalid : rc;
        value.options().traceFile = toUtf16(trGetFileName());
        return rc::success;
    }
    const std::string list = toUtf8(optCommasToBlanks(given));
    if (id == OptionId::testFlags) return trSetTestFlags(list).failed() ? rc::optionInvalid : rc::success;
    if (traceSetFlags(list).failed()) return rc::optionInvalid;
    value.options().traceFlags = given;
    return rc::success;
}

Rc optFormatCallback(OptionValue& value) {
    std::size_t end = 0;
    const std::u16string_view word = StrGetToken(value.text);
    const std::int64_t code = StrToI64(word, &end, 10);
    const OptionId id = value.row.id;
    const std::int64_t last = id == OptionId::dateFormat ? 7 : id == OptionId::timeFormat ? 5 : 6;
    if (end == 0 || code < 1 || code > last) return rc::optionInvalid;
    if (!value.store()) return rc::success;

    value.row.field->setNumber(value.options(), code);
    const auto format = static_cast<std::uint32_t>(code);
    if (id == OptionId::dateFormat) nlSetDateFormat(format);
    if (id == OptionId::timeFormat) nlSetTimeFormat(format);
    if (id == OptionId::numberFormat) nlSetNumberFormat(format);
    return rc::success;
}

Rc optLanguageCallback(OptionValue& value) {
    std::u16string word;
    if (const Rc rc = optReadWord(value.text, word); rc.failed()) return rc;
    const std::string_view code = optLookupLanguage(word);
    if (code.empty()) return rc::optionInvalid;
    if (!value.store()) return rc::success;
    clientOptions& options = value.options();
    options.languageCode = toUtf16(code);
    options.repositoryPath = optJoinPath(options.configDir, u"qve" + options.languageCode + u".txt");
    StrUpr(options.languageCode);
    options.marked.language = true;
    return rc::success;
}

}  // namespace zar
