#include "engine/start_options.h"

#include <algorithm>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "options/files/option_lines.h"
#include "options/table/option_messages.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

constexpr OptionId startOptions[] = {
    OptionId::optFile,           OptionId::serverName,   OptionId::traceFile,    OptionId::traceFlags,
    OptionId::traceMax,          OptionId::traceSegSize, OptionId::testFlags,    OptionId::errorLogName,
    OptionId::errorLogRetention, OptionId::errorLogMax,  OptionId::schedLogName, OptionId::schedLogRetention,
    OptionId::auditLogging,      OptionId::auditLogName, OptionId::schedLogMax,  OptionId::lockOptFile,
    OptionId::asrMode,           OptionId::language,     OptionId::asNodeName,
};

struct Argument {
    std::string_view name, value;
    const OptionRow* option = nullptr;
};

// "-NAME=value" taken apart; nothing for what is no option.
Argument split(std::string_view argument) {
    if (!argument.starts_with('-')) return {};
    argument.remove_prefix(1);
    const std::size_t equals = std::min(argument.find('='), argument.size());
    Argument result{argument.substr(0, equals), {}};
    if (equals < argument.size()) result.value = argument.substr(equals + 1);
    result.option = optGetOptionName(toUtf16(result.name));
    return result;
}

// Options files don't change what the caller has named.
void mark(clientOptions& options, OptionId id) {
    if (id == OptionId::serverName) options.marked.serverName = true;
    if (id == OptionId::errorLogName) options.marked.errorLogName = true;
    if (id == OptionId::schedLogName) options.marked.schedLogName = true;
    if (id == OptionId::auditLogName) options.marked.auditLogName = true;
}

Rc set(OptionInput& input, const Argument& argument) {
    if (argument.option->id == OptionId::optFile) {
        input.options.optFile = windowsPathOf(argument.value);
        return {};
    }
    std::u16string value = toUtf16(argument.value);
    if (value.find(u' ') != std::u16string::npos && !value.starts_with(u'"')) value = u'"' + value + u'"';
    return optSetOptionAnySource(input, argument.option->name, value, optionSource::application);
}

// "set password OLD NEW" or "-password X": what follows the word is as secret as an option's value.
bool announcesPassword(std::string_view name) {
    std::u16string word = toUtf16(name);
    StrUpr(word);
    return word.starts_with(u"PASS") || word.ends_with(u"PASSWORD") || word.ends_with(u"PW");
}

}  // namespace

Rc dsInitOptions(OptionInput& input, const std::vector<std::string>& arguments, UnknownOptions unknown) {
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const Argument argument = split(arguments[i]);
        if (argument.name.empty()) continue;
        const bool isKnown = argument.option != nullptr;
        if (!isKnown && unknown == UnknownOptions::refuse) {
            nlPrintf(1107, argument.name);
            return rc::refused;
        }
        if (!isKnown || std::ranges::find(startOptions, argument.option->id) == std::end(startOptions))
            continue;
        if (const Rc rc = set(input, argument); rc.failed()) {
            nlPrintf(1107, argument.name);
            (void)optTellAllowedValues(*argument.option);
            return rc;
        }
        mark(input.options, argument.option->id);
        if (input.options.asrMode) input.options.runAsService = false;
        const ProgramType program = input.options.appType;
        if (program == ProgramType::admin || program == ProgramType::spaceManagement)
            input.options.lockOptFile = false;
    }
    return {};
}

std::vector<std::string> shownArguments(const std::vector<std::string>& arguments) {
    std::vector<std::string> shown;
    bool secret = false;
    for (const std::string& argument : arguments) {
        const Argument option = split(argument);
        if (option.name.empty()) {
            shown.push_back(secret ? "****" : argument);
            secret = secret || (shown.size() > 1 && announcesPassword(argument));
        } else if (option.value.empty()) {
            shown.push_back(argument);
            secret = secret || announcesPassword(option.option ? toUtf8(option.option->name) : option.name);
        } else {
            // An option that nobody knows may be a misspelt password.
            const std::u16string value = toUtf16(option.value);
            const std::u16string_view visible =
                option.option ? maskSecret(option.option->id, value) : u"****";
            shown.push_back(formatNarrow("-%s=%s", option.name, visible));
        }
    }
    return shown;
}

}  // namespace zar
