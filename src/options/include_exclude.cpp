/*
 * Collects INCLUDE and EXCLUDE statements, from option lines or from a file that such a line
 * names, in a list that is copied before its first change. Other holders of the old list keep
 * seeing it unchanged.
 */
#include "options/include_exclude.h"

#include "options/option_callbacks.h"
#include "options/options_files.h"

namespace zar {

ieListAnchor& editStatements(OptionInput& input) {
    // The two differ once the options have been given another list; a new copy is then made from
    // that one.
    if (!input.statements || input.statements != input.options.inclExcl) {
        const auto& before = input.options.inclExcl;
        input.statements =
            before ? std::make_shared<ieListAnchor>(*before) : std::make_shared<ieListAnchor>();
        input.options.inclExcl = input.statements;
    }
    return *input.statements;
}

Rc mxIECallBack(OptionValue& value) {
    const std::u16string_view text = optWithoutQuotes(value);
    std::u16string_view rest = text;
    std::u16string pattern;
    if (const Rc rc = optReadWord(rest, pattern); rc.failed()) return rc;
    if (pattern.empty()) return rc::optionInvalid;
    if (!value.store()) return rc::success;
    // The rows of these options keep the mode and the kind in the bounds of their reading.
    editStatements(value.input)
        .statements.push_back({value.row.id, static_cast<IeMode>(value.row.reading.minimum),
                               static_cast<IeKind>(value.row.reading.maximum), std::u16string(text),
                               value.input.origin, value.source, value.lineNumber});
    return rc::success;
}

// An include-exclude file holds INCLUDE and EXCLUDE lines; its other options are refused.
Rc mxInclExclFileCallBack(OptionValue& value) {
    std::u16string name;
    if (const Rc rc = optReadWord(value.text, name); rc.failed()) return rc;
    if (!value.store()) return rc::success;
    const std::uint8_t from = value.input.from;
    const StatementOrigin origin = value.input.origin;
    value.input.from = optionFrom::inclExclFile;
    value.input.origin = StatementOrigin::files;
    const Rc rc = optReadPlainFile(value.input, optTypedPath(name));
    value.input.from = from;
    value.input.origin = origin;
    // A missing file must not look like a missing options file, which optReadAlternateFile may
    // turn into success.
    return rc == rc::optionsFileMissing ? rc::optionInvalid : rc;
}

}  // namespace zar
