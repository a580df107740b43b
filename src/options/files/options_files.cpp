#include "options/files/options_files.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/environment.h"
#include "base/files/config_lines.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/files/file_lines.h"
#include "options/statements/domain_names.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_defaults.h"
#include "options/table/option_messages.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

constexpr std::size_t longestLine = 8560;
// How long a reader waits for the lock of another one, and between two tries.
constexpr std::chrono::seconds longestWait{15};
constexpr std::chrono::milliseconds longestPause{10};

Environment environment() {
    const Environment* read = current<Environment>();
    return read ? *read : envLoadVars();
}

// In the options file of a user, blanks between words count as one. From the first
// quote on the value stays as it was written.
std::u16string withSingleBlanks(std::u16string_view value) {
    const std::size_t quote = std::min(value.find_first_of(u"\"'"), value.size());
    std::u16string out;
    out.reserve(value.size());
    for (const char16_t unit : value.substr(0, quote)) {
        const bool blank = unit == u' ' || unit == u'\t';
        if (!blank) out += unit;
        if (blank && !out.ends_with(u' ')) out += u' ';
    }
    return out.append(value.substr(quote));
}

bool needsSingleBlanks(const OptionRow& row, std::u16string_view value) {
    // Where values are read word by word the blanks between them don't count.
    if (!row.reading.callback && row.reading.form != OptionForm::plainText) return false;
    char16_t before = 0;
    for (const char16_t unit : value) {
        if (unit == u'"' || unit == u'\'') break;
        if (unit == u'\t' || (unit == u' ' && before == u' ')) return true;
        before = unit;
    }
    return false;
}

// Only the programs that back up files work out their domain.
bool hasDomain(ProgramType program) {
    return applicationMask(program) & (1 | 4 | 256 | 512);
}

void settleDomain(clientOptions& options) {
    options.domain.explicitNames = options.domain.names.size();
    if (options.clientView == ClientView::express && options.domain.image.empty())
        optExpandLocalDomains(options, DomainKind::image);
    optRemoveExcludedDomains(options);
}

Rc readLine(OptionInput& input, const FileLine& line, PrescanOptions prescan) {
    if (!line.option) return refuseLine(input, line, rc::optionInvalid);
    const OptionRow* row = line.row();
    if (prescan == PrescanOptions::skip && row && row->note == OptionNote::prescan) return rc::success;
    return row && needsSingleBlanks(*row, line.value) ? processLine(input, line, withSingleBlanks(line.value))
                                                      : processLine(input, line);
}

Rc readLines(OptionInput& input, ConfigFile& file, PrescanOptions prescan) {
    while (const std::optional<FileLine> line = nextLine(file))
        if (const Rc rc = readLine(input, *line, prescan); rc.failed()) return rc;
    return rc::success;
}

}  // namespace

// --- The lock ---

bool OptionsFileLock::take(clientOptions& options, std::u16string_view path) {
    if (!options.lockOptFile || !psFileExists(path)) return false;
    const std::u16string lockPath = std::u16string(path.substr(0, path.rfind(u'\\') + 1)) + u"zaropt.lock";
    if (const Rc rc = lock_.open(lockPath); rc.failed()) {
        if (rc == rc::accessDenied) {
            ZAR_TRACE(TR_CONFIG, "Can't create lock file '%s': access denied. Options files are not locked.",
                      lockPath);
            options.lockOptFile = false;
        }
        return false;
    }
    // Only pauses count: the whole machine may stand still, and with it who has the lock.
    std::chrono::milliseconds left = longestWait;
    Rc rc = lock_.lock(psLockFile::Wait::no);
    for (std::chrono::milliseconds pause{1}; rc == rc::fileInUse && left >= pause;
         pause = std::min(pause * 2, longestPause)) {
        ZAR_TRACE(TR_CONFIG, "Options file '%s' is in use.", path);
        if (psThreadDelay(pause).failed()) break;
        left -= pause;
        rc = lock_.lock(psLockFile::Wait::no);
    }
    if (rc.failed()) lock_.close();
    return rc.ok();
}

// --- Finding the files ---

std::u16string optUserFilePath(const clientOptions& options, std::u16string_view name) {
    if (!name.empty()) return std::u16string(name);
    const Environment variables = environment();
    const bool api = options.appType == ProgramType::api;
    if (api && !options.optionsFilePath.empty()) return options.optionsFilePath;
    const auto& named = api ? variables.zariConfig : variables.zarConfig;
    if (named && !named->empty()) return *named;
    if (!api && variables.zarDir && !variables.zarDir->empty())
        return optJoinPath(*variables.zarDir, u"zar.opt");
    return u"zar.opt";
}

std::u16string optSystemFilePath(const clientOptions& options) {
    return optJoinPath(options.configDir, u"zar.sys");
}

// --- Lines ---

std::optional<FileLine> nextLine(ConfigFile& file) {
    const std::optional<std::u16string_view> text = file.nextLine();
    return text ? std::optional<FileLine>(std::in_place, file.lineNumber(), *text) : std::nullopt;
}

std::optional<FileLine> nextLine(OptionLines& lines) {
    while (lines.next < lines.texts.size()) {
        const FileLine line(++lines.number, lines.texts[lines.next++]);
        if (!line.name.empty() && !line.name.starts_with(u'*') && !line.name.starts_with(u'#')) return line;
    }
    return std::nullopt;
}

Rc openOptionsFile(OptionInput& input, std::u16string_view path, Unlocked unlocked, ConfigFile& file) {
    input.error = {};
    input.error.file = path;
    OptionsFileLock lock;
    const bool locked = lock.take(input.options, path);
    if (!locked && unlocked == Unlocked::leave && input.options.lockOptFile) return rc::optionsFileMissing;
    if (file.open(path).ok()) return {};
    ZAR_TRACE(TR_CONFIG, "%s\n", nlMsgText(21301, path));
    return rc::optionsFileMissing;
}

Rc processLine(OptionInput& input, const FileLine& line, std::u16string_view value) {
    input.error.rc = {};
    const Rc rc =
        line.text.size() > longestLine
            ? rc::optionInvalid
            : optProcessOptionLine(input, *line.option, value, line.number, OptionMode::store, input.source);
    if (rc.ok()) return rc;
    if (input.error.rc == rc::inclExclFileMissing) {
        (void)refuseLine(input, line, rc::inclExclFileMissing);
        return rc;
    }
    // A line of another file, which this one names, has told of itself.
    return input.error.rc.failed() ? rc : refuseLine(input, line, rc);
}

// "PASSWORD=..." and "PASSWROD ..." hold a secret as well.
std::u16string withoutSecret(std::u16string_view text) {
    const auto [meant, value] = optGuessLine(text);
    if (!meant || value.empty()) return std::u16string(text);
    const auto begin = static_cast<std::size_t>(value.data() - text.data());
    return std::u16string(text.substr(0, begin)).append(maskSecret(meant->id, value));
}

Rc refuseLine(OptionInput& input, const FileLine& line, Rc rc) {
    input.error.option = line.name;
    StrUpr(input.error.option);
    const std::u16string_view shown = line.option ? maskSecret(line.option->id, line.value) : line.value;
    if (!line.option)
        input.error.line = withoutSecret(line.text);
    else
        input.error.line = shown == line.value ? std::u16string(line.text)
                                               : input.error.option + u' ' + std::u16string(shown);
    input.error.lineNumber = line.number;
    input.error.rc = rc;
    return rc;
}

// --- Readers ---

Rc optReadUserFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan) {
    clientOptions& options = input.options;
    const std::u16string path = optUserFilePath(options, name);
    ZAR_TRACE(TR_CONFIG, "Opening user options file '%s'.", path);
    optResetToDefaults(options, OptionReset::keepPrescan);
    std::string language;
    const bool isEnglish = !optReadLanguage(language) || StriCmp(toUtf16(language), u"enu") == 0;
    options.idle[OptionId::useUnicodeFilenames].number = isEnglish;
    options.optionsFilePath = path;

    ConfigFile file;
    if (const Rc rc = openOptionsFile(input, path, Unlocked::readAnyway, file); rc.failed()) return rc;
    if (options.optFile.empty()) options.optFile = path;
    if (const Rc rc = readLines(input, file, prescan); rc.failed()) return rc;
    if (hasDomain(options.appType)) settleDomain(options);
    return rc::success;
}

Rc optReadAlternateFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan) {
    const Meanwhile alternate(input.from, optionFrom::alternateFile);
    const bool named =
        !name.empty() || (input.options.appType == ProgramType::api ? !input.options.optionsFilePath.empty()
                                                                    : environment().zarConfig.has_value());
    const Rc rc = optReadUserFile(input, name, prescan);
    return rc == rc::optionsFileMissing && !named ? rc::success : rc;
}

Rc optReadPlainFile(OptionInput& input, std::u16string_view name) {
    ConfigFile file;
    const std::u16string path = optUserFilePath(input.options, name);
    if (const Rc rc = openOptionsFile(input, path, Unlocked::readAnyway, file); rc.failed()) return rc;
    return readLines(input, file, PrescanOptions::read);
}

Rc optReadStatements(OptionInput& input, std::u16string_view name) {
    ConfigFile file;
    const std::u16string path = optUserFilePath(input.options, name);
    if (const Rc rc = openOptionsFile(input, path, Unlocked::readAnyway, file); rc.failed()) return rc;
    while (const std::optional<FileLine> line = nextLine(file)) {
        const OptionRow* const row = line->row();
        const OptionCallback reads = row ? row->reading.callback : nullptr;
        if (reads != mxIECallBack && reads != mxInclExclFileCallBack) continue;
        if (const Rc rc = readLine(input, *line, PrescanOptions::skip); rc.failed()) return rc;
    }
    return rc::success;
}

}  // namespace zar
