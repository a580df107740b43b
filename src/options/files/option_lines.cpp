#include "options/files/option_lines.h"

#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/table/option_messages.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// What the caller has fixed, and what no option line sets.
bool isProtected(const clientOptions& options, OptionId id) {
    switch (id) {
        case OptionId::clusterNode:
            return options.marked.clusterNode;
        case OptionId::nodeName:
            return options.marked.nodeName && options.appType != ProgramType::api;
        case OptionId::serverName:
            return options.marked.serverName;
        case OptionId::optFile:
            return !options.optFile.empty();
        case OptionId::passwordDir:
            return true;
        default:
            return false;
    }
}

// The option may not come from this source. Only some callers hear of it.
Rc refusedSource(const OptionInput& input, const OptionRow& name, std::uint32_t lineNumber,
                 std::uint16_t source) {
    const bool apiCall = input.options.appType == ProgramType::api && source == optionSource::application;
    if (input.from == optionFrom::systemFile || apiCall) return rc::optionSource;
    if (input.from == optionFrom::inclExclFile)
        nlPrintf(2998, name.name, input.error.file, lineNumber);
    else
        nlPrintf(1691, name.name, input.options.optionsFilePath, lineNumber);
    return rc::success;
}

OptionUnit writtenUnit(std::u16string_view value) {
    switch (value.empty() ? u' ' : CharToUpper(value.back())) {
        case u'G':
            return OptionUnit::gigabytes;
        case u'M':
            return OptionUnit::megabytes;
        default:
            return OptionUnit::kilobytes;
    }
}

void afterStoring(clientOptions& options, const OptionRow& name, std::u16string_view value) {
    switch (name.id) {
        case OptionId::passwordAccess:
            if (options.virtualNodeName) options.passwordAccess = PasswordAccess::prompt;
            break;
        case OptionId::encryptKey:
            if (options.virtualNodeName && options.encryptKey == EncryptKey::save)
                options.encryptKey = EncryptKey::prompt;
            break;
        case OptionId::txnByteLimit:
            options.txnByteLimitUnit = writtenUnit(value);
            break;
        case OptionId::imageGapSize:
            options.imageGapSizeUnit = writtenUnit(value);
            options.imageGapSizeGiven = true;
            break;
        case OptionId::errorProg:
            trSetErrorProg(options.errorProg);
            break;
        case OptionId::auditLogName:
            options.marked.auditLogName = true;
            break;
        case OptionId::schedLogName:
            options.marked.schedLogName = true;
            break;
        case OptionId::traceMax:
            if (options.traceMax) trSetMaxSize(options.traceMax);
            break;
        case OptionId::traceSegSize:
            if (options.traceSegSize) trSetSegSize(options.traceSegSize);
            break;
        case OptionId::snapshotCacheSize:
        case OptionId::snapshotCacheLocation:
        case OptionId::snapshotFsIdleRetries:
            nlPrintf(1832, name.name);
            break;  // no longer of use
        default:
            break;
    }
}

// Nightly lines go on that were taken before anybody read the values of such options.
Rc passOver(const OptionRow& name, std::u16string_view value) {
    const std::u16string_view shown = maskSecret(name.id, value);
    nlPrintf(24641, name.name, shown, name.name, optAllowedValues(name));
    return rc::success;
}

}  // namespace

Rc optProcessOptionLine(OptionInput& input, std::u16string_view name, std::u16string_view value,
                        std::uint32_t lineNumber, OptionMode mode, std::uint16_t source) {
    const OptionRow* found = optGetOptionName(name);
    return found ? optProcessOptionLine(input, *found, value, lineNumber, mode, source) : rc::optionInvalid;
}

Rc optProcessOptionLine(OptionInput& input, const OptionRow& name, std::u16string_view value,
                        std::uint32_t lineNumber, OptionMode mode, std::uint16_t source) {
    clientOptions& options = input.options;
    if (name.kind == OptionRow::Kind::command) return rc::optionInvalid;
    if (isProtected(options, name.id)) return rc::success;

    std::uint16_t& setBy = options.setBy[static_cast<std::size_t>(name.id)];
    const bool commandLineWins = name.id == OptionId::compression && options.appType == ProgramType::backup &&
                                 source == optionSource::file && setBy & optionSource::application;
    if (commandLineWins) mode = OptionMode::check;

    const Rc rc = optSetOption(input, name.id, value, mode, source, lineNumber);
    const OptionRow* const row = optGetOptionRow(name.id);
    if (rc.failed() && row && row->note == OptionNote::idle && options.appType != ProgramType::api)
        return passOver(name, value);
    if (rc == rc::optionSource) return refusedSource(input, name, lineNumber, source);
    if (rc.failed() || mode == OptionMode::check) return rc;
    setBy |= source;
    afterStoring(options, name, value);
    return rc::success;
}

Rc optSetOptionAnySource(OptionInput& input, std::u16string_view name, std::u16string_view value,
                         std::uint16_t source, OptionMode mode) {
    const Meanwhile anywhere(input.from, optionFrom::anywhere);
    return optProcessOptionLine(input, name, value, 0, mode, source);
}

Rc optSetOptionText(OptionInput& input, std::u16string_view text, std::uint16_t source, OptionMode mode) {
    const SplitOptionLine line = optSplitLine(text);
    const OptionRow* name = optGetOptionName(line.name);
    const bool inCapitals = name && name->name.starts_with(line.name);
    return inCapitals ? optProcessOptionLine(input, *name, line.value, 0, mode, source) : rc::optionInvalid;
}

Rc optSetOptionById(OptionInput& input, std::u16string_view text, std::uint16_t source, OptionMode mode) {
    const Meanwhile anywhere(input.from, optionFrom::anywhere);
    const Meanwhile anyProgram(input.anyProgram, true);
    return optSetOptionText(input, text, source, mode);
}

SplitOptionLine optSplitLine(std::u16string_view line) {
    line = optTrimmed(line);
    std::size_t end = 0;
    while (end < line.size() && !optIsBlank(line[end])) ++end;
    return {line.substr(0, end), optTrimmed(line.substr(end))};
}

bool optIsServerForced(const clientOptions& options, OptionId id) {
    const auto at = static_cast<std::size_t>(id);
    return at < options.setBy.size() && options.setBy[at] & optionSource::serverForced;
}

bool optSourceIsMixed(const clientOptions& options, OptionId id) {
    const auto at = static_cast<std::size_t>(id);
    const std::uint16_t by = at < options.setBy.size() ? options.setBy[at] : 0;
    return by != optionSource::file && by != optionSource::server && by != optionSource::serverForced;
}

bool optIsMirrixCopyManagerMode(const clientOptions& options) {
    if (StriCmp(options.tcpServerAddress, u"MIRRIXCOPYMANAGER") != 0) return false;
    const auto program = static_cast<int>(options.appType);
    return testFlag(TEST_ENABLEVS) || program == 1 || program == 4 || program == 6 || program == 7 ||
           program > 12;
}

}  // namespace zar
