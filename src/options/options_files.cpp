/*
 * Finds, locks and reads options files and hands their lines one at a time to the processing of
 * options. loadOptionLines takes the lock, opens the file and collects its lines; readLines then
 * splits them, looks up their options, processes them and stops at the first failure, which
 * refuseLine records in input.error. A user file is read onto reset options and may get its domain
 * settled at the end, while a plain file or a list of lines adds to what is there, so an option
 * line can name a further file.
 */
#include "options/options_files.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/config_lines.h"
#include "base/current.h"
#include "base/environment.h"
#include "base/strings.h"
#include "base/threads.h"
#include "base/trace.h"
#include "options/domain_names.h"
#include "options/file_lines.h"
#include "options/option_defaults.h"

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

// In the options file of a user, blanks between words count as one. Behind the
// first double quote the value stays as it was written.
std::u16string withSingleBlanks(std::u16string_view value) {
    // For example, a   b "c  d" becomes a b "c  d"; without a quote the whole value is treated.
    const std::size_t quote = std::min(value.find(u'"'), value.size());
    std::u16string out;
    out.reserve(value.size());
    for (const char16_t unit : value.substr(0, quote)) {
        const bool blank = unit == u' ' || unit == u'\t';
        if (!blank) out += unit;
        if (blank && !out.ends_with(u' ')) out += u' ';
    }
    return out.append(value.substr(quote));
}

// A single tab counts too, as it has to become a blank. When this is false, the value can be
// passed on without a copy.
bool needsSingleBlanks(std::u16string_view value) {
    char16_t before = 0;
    for (const char16_t unit : value) {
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
    // Counted before anything is expanded or removed, so it is the number of names that the
    // options gave.
    options.domain.explicitNames = options.domain.names.size();
    if (options.clientView == ClientView::express && options.domain.image.empty())
        optExpandLocalDomains(options, DomainKind::image);
    optRemoveExcludedDomains(options);
}

// Names are kept as Unicode unless the file asks for another language than English.
bool asksForUnicodeNames(const std::vector<FileLine>& lines) {
    std::string_view code = "enu";
    for (const FileLine& line : lines) {
        // Needs a line with at least one character that isn't blank. The test of the first letter
        // spares splitting lines that can't be LANGUAGE.
        const char16_t first = line.text[line.text.find_first_not_of(u" \t")];
        if (first != u'L' && first != u'l') continue;
        const SplitOptionLine split = optSplitLine(line.text);
        const OptionName* name = optionOfLine(split);
        // The last LANGUAGE line decides, and an empty code from the lookup counts like English.
        if (name && name->id == OptionId::language) code = optLookupLanguage(optUnquoted(split.value));
    }
    return code.empty() || code == "enu";
}

Rc readLines(OptionInput& input, const std::vector<FileLine>& lines, PrescanOptions prescan) {
    for (const FileLine& line : lines) {
        const SplitOptionLine split = optSplitLine(line.text);
        const OptionName* name = optionOfLine(split);
        if (!name) return refuseLine(input, line, rc::optionInvalid);
        const OptionRow* row = optGetOptionRow(name->id);
        if (prescan == PrescanOptions::skip && row && row->note == OptionNote::prescan) continue;
        const Rc rc = needsSingleBlanks(split.value)
                          ? processLine(input, line, *name, withSingleBlanks(split.value))
                          : processLine(input, line, *name, split.value);
        if (rc.failed()) return rc;
    }
    return rc::success;
}

}  // namespace

// --- The lock ---

bool OptionsFileLock::take(clientOptions& options, std::u16string_view path) {
    if (!options.lockOptFile || !psFileExists(path)) return false;
    const std::u16string lockPath = std::u16string(path.substr(0, path.rfind(u'\\') + 1)) + u"zaropt.lock";
    if (const Rc rc = lock_.open(lockPath); rc.failed()) {
        // Switching the option off keeps loadOptionLines from refusing the file for want of a
        // lock, and later reads from trying again.
        if (rc == rc::accessDenied) {
            ZAR_TRACE(TR_CONFIG, "Can't create lock file '%s': access denied. Options files are not locked.",
                      lockPath);
            options.lockOptFile = false;
        }
        return false;
    }
    const auto giveUp = std::chrono::steady_clock::now() + longestWait;
    // Pauses of 1, 2, 4, 8 and then 10 milliseconds, until 15 seconds have passed or a delay
    // fails.
    for (std::chrono::milliseconds pause{1}; lock_.lock(psLockFile::Wait::no).failed();
         pause = std::min(pause * 2, longestPause)) {
        ZAR_TRACE(TR_CONFIG, "Options file '%s' is in use.", path);
        const bool stopped = psThreadDelay(pause).failed();
        if (stopped || std::chrono::steady_clock::now() > giveUp) {
            lock_.close();
            return false;
        }
    }
    return true;
}

// --- Finding the files ---

std::u16string optUserFilePath(const clientOptions& options, std::u16string_view name) {
    // The caller's name comes first. The API then prefers the path in its options, which
    // optReadUserFile sets, so a later read without a name takes the same file. Next come the file
    // named in the environment, for other programs the directory named there, and last zar.opt
    // without a folder.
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

const OptionName* optionOfLine(const SplitOptionLine& line) {
    return optGetOptionName(line.name);
}

Rc refuseLine(OptionInput& input, const FileLine& line, Rc rc) {
    const SplitOptionLine split = optSplitLine(line.text);
    const OptionName* name = optionOfLine(split);
    input.error.option = split.name;
    StrUpr(input.error.option);
    // The line is told as written unless masking changed its value; then it is put together again
    // from the name in capitals and the masked value.
    const std::u16string_view shown = name ? maskSecret(name->id, split.value) : split.value;
    input.error.line =
        shown == split.value ? std::u16string(line.text) : input.error.option + u' ' + std::u16string(shown);
    input.error.lineNumber = line.number;
    input.error.rc = rc;
    return rc;
}

Rc processLine(OptionInput& input, const FileLine& line, const OptionName& name, std::u16string_view value) {
    // Cleared first, so that a failure found here after the call stems from the processing of this
    // line, such as a nested file, whose own record must stay.
    input.error.rc = {};
    const Rc rc = line.text.size() > longestLine ? rc::optionInvalid
                                                 : optProcessOptionLine(input, name, value, line.number,
                                                                        OptionMode::store, input.source);
    // A line of another file, which this one names, has told of itself.
    return rc.ok() || input.error.rc.failed() ? rc : refuseLine(input, line, rc);
}

Rc loadOptionLines(OptionInput& input, std::u16string_view path, Unlocked unlocked, ConfigFile& file,
                   std::vector<FileLine>& lines) {
    input.error = {};
    input.error.file = path;
    OptionsFileLock lock;
    const bool locked = lock.take(input.options, path);
    // Asks lockOptFile after the attempt because take may have just switched it off.
    if (!locked && unlocked == Unlocked::leave && input.options.lockOptFile) return rc::optionsFileMissing;

    if (file.open(path).failed()) return rc::optionsFileMissing;
    lock.release();
    while (const std::optional<std::u16string_view> text = file.nextLine())
        lines.push_back({file.lineNumber(), *text});
    return rc::success;
}

// --- Readers ---

Rc optReadUserFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan) {
    clientOptions& options = input.options;
    const std::u16string path = optUserFilePath(options, name);
    ZAR_TRACE(TR_CONFIG, "Opening user options file '%s'.", path);
    // The options are reset before the file is opened, so after a missing file the old values are
    // gone as well.
    optResetToDefaults(options, OptionReset::keepPrescan);
    options.optionsFilePath = path;

    ConfigFile file;
    std::vector<FileLine> lines;
    if (const Rc rc = loadOptionLines(input, path, Unlocked::readAnyway, file, lines); rc.failed()) return rc;
    // Decided from the whole file before a line is processed, so a LANGUAGE at its end holds for
    // the names above it.
    options.useUnicodeFilenames = asksForUnicodeNames(lines);
    if (options.optFile.empty()) options.optFile = path;
    if (const Rc rc = readLines(input, lines, prescan); rc.failed()) return rc;
    // Waits for the last line, since CLIENTVIEW may stand below DOMAIN.
    if (hasDomain(options.appType)) settleDomain(options);
    return rc::success;
}

Rc optReadAlternateFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan) {
    const OptionsFrom alternate(input, optionFrom::alternateFile);
    // Worked out before the read, which sets optionsFilePath: afterwards an API program would
    // always seem to have named a file.
    const bool named =
        !name.empty() || (input.options.appType == ProgramType::api ? !input.options.optionsFilePath.empty()
                                                                    : environment().zarConfig.has_value());
    const Rc rc = optReadUserFile(input, name, prescan);
    return rc == rc::optionsFileMissing && !named ? rc::success : rc;
}

Rc optReadPlainFile(OptionInput& input, std::u16string_view name) {
    ConfigFile file;
    std::vector<FileLine> lines;
    const std::u16string path = optUserFilePath(input.options, name);
    if (const Rc rc = loadOptionLines(input, path, Unlocked::readAnyway, file, lines); rc.failed()) return rc;
    return readLines(input, lines, PrescanOptions::read);
}

Rc optReadOptionLines(OptionInput& input, const std::vector<std::u16string>& texts) {
    std::vector<FileLine> lines;
    // Comments and blank texts take a number, too, so that an error gives the place in the
    // caller's list.
    for (std::uint32_t number = 1; const std::u16string& text : texts) {
        const std::size_t start = text.find_first_not_of(u" \t\r\n");
        if (start != npos && text[start] != u'*') lines.push_back({number, text});
        ++number;
    }
    return readLines(input, lines, PrescanOptions::read);
}

}  // namespace zar
