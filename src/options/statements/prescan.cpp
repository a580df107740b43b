// The first look at the user's options file: traces, logs, language and formats
// have to be right before anything else is read or reported.
#include "base/codes.h"
#include "base/messages/languages.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "options/files/default_names.h"
#include "options/files/file_lines.h"
#include "options/files/options_files.h"
#include "options/table/option_defaults.h"
#include "options/table/option_text.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// Whether the caller left it to the options file.
bool isOpen(const clientOptions& options, const OptionRow& row) {
    switch (row.id) {
        case OptionId::errorLogName:
            return !options.marked.errorLogName;
        case OptionId::schedLogName:
            return !options.marked.schedLogName;
        case OptionId::auditLogName:
            return !options.marked.auditLogName;
        case OptionId::language:
            return !options.marked.language;
        case OptionId::serverName:
            return !options.marked.serverName;
        case OptionId::traceMax:
            return options.traceMax == 0;
        case OptionId::traceSegSize:
            return options.traceSegSize == 0;
        case OptionId::errorLogMax:
            return options.errorLogMax == 0;
        case OptionId::schedLogMax:
            return options.schedLogMax == 0;
        default:
            return row.field->kind != OptionField::Kind::text || row.field->text(options).empty();
    }
}

}  // namespace

Rc optPrescanUserOptFile(OptionInput& input, std::u16string_view name) {
    clientOptions& options = input.options;
    const std::u16string path = optUserFilePath(options, name);
    options.optionsFilePath = path;
    ConfigFile file;
    if (const Rc rc = openOptionsFile(input, path, Unlocked::readAnyway, file); rc.failed()) {
        input.error.rc = rc;
        input.savedErrors.push_back(input.error);
        return rc;
    }
    while (const std::optional<FileLine> line = nextLine(file)) {
        const OptionRow* row = line->row();
        Rc rc;
        if (!row)
            rc = rc::optionInvalid;
        else if (row->note == OptionNote::prescan && isOpen(options, *row))
            rc = optProcessOptionLine(input, *line->option, line->value, line->number, OptionMode::store,
                                      optionSource::application);
        if (rc.failed()) {
            (void)refuseLine(input, *line, rc);
            input.savedErrors.push_back(input.error);
        }
    }
    return input.savedErrors.empty() ? rc::success : rc::optionInvalid;
}

Rc optPrescanOptions(OptionInput& input, std::u16string_view name) {
    const Rc rc = optPrescanUserOptFile(input, name);
    if (rc.failed() || input.options.traceFile.empty()) return rc;
    return traceOpen(toUtf8(input.options.traceFile));
}

bool optReadLanguage(std::string& language, std::u16string_view name) {
    language = psGetLocaleLanguage();
    clientOptions options;
    if (optInitOptions(options, ProgramType::backup).failed()) return false;
    optSetDefaultLogNames(options);
    OptionInput input(options);
    ConfigFile file;
    if (openOptionsFile(input, optUserFilePath(options, name), Unlocked::readAnyway, file).failed())
        return false;
    bool isKnown = true;
    while (const std::optional<FileLine> line = nextLine(file)) {
        if (!line->option || line->option->id != OptionId::language) continue;
        std::u16string_view value = line->value;
        const std::u16string_view word = StrGetToken(value);
        const std::string code = word.size() == 3 ? toUtf8(word) : std::string(optLookupLanguage(word));
        isKnown = !code.empty();
        if (isKnown) language = code;
    }
    return isKnown;
}

}  // namespace zar
