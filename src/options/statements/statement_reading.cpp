// INCLUDE and EXCLUDE statements as people write them, and the files that hold them:
//
//     KIND pattern [management class] [name=value ...]
//     INCLUDE.VMDISK vm label [management class]
//     INCLUDE.VMSNAPSHOTATTEMPTS vm attempts attempts-without-vss
#include <algorithm>
#include <filesystem>
#include <system_error>

#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/files/file_lines.h"
#include "options/statements/borrowed_patterns.h"
#include "options/statements/bracket_names.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_words.h"
#include "options/table/option_callbacks.h"
#include "platform/files/files.h"
#include "platform/files/names_in.h"
#include "platform/names/path_map.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

constexpr std::size_t longestText = 6000;

// Nobody has typed it.
bool isOwn(const OptionValue& value) {
    return value.input.origin == StatementOrigin::system || value.input.origin == StatementOrigin::generated;
}

class Statement {
public:
    explicit Statement(OptionValue& value) : value_(value), words_{value.input, entry_} {
        entry_.mode = static_cast<IeMode>(value.row.reading.minimum);
        entry_.kind = static_cast<IeKind>(value.row.reading.maximum);
        entry_.sourceId = static_cast<std::uint32_t>(value.input.origin);
        entry_.sourceBits = value.source;
    }

    Rc readPattern();
    // It says what a restore or an archive neither replaces nor deletes.
    bool spares() const {
        return !isOwn(value_) && !includes() &&
               (entry_.kind == IeKind::restore || entry_.kind == IeKind::archive);
    }
    bool isTypedToSpare() const { return spares() && (value_.source & optionSource::application) != 0; }
    // "EXCLUDE * .tmp" would leave out all there is, and its backups would go.
    bool leavesOutAll() const { return !includes() && typed_ == u"*"; }
    // True when something of it leaves out nothing.
    bool tellOfBorrowed() const;
    bool tellOfMoreWords() const;
    void tellOfFolder() const;
    void tellOfLostInclude() const;
    void tellOfBrackets() const;
    Rc readWords();
    Rc add();

private:
    bool includes() const { return entry_.mode == IeMode::include; }
    bool isVolume() const {
        return entry_.kind == IeKind::image || (entry_.kind == IeKind::fs && includes());
    }
    // Names in place of paths.
    bool isKeyword() const {
        return entry_.kind == IeKind::systemObject || entry_.kind == IeKind::systemState ||
               entry_.kind == IeKind::systemService || entry_.kind == IeKind::vmSystemService;
    }
    bool isPath() const {
        return !isKeyword() && entry_.kind != IeKind::nas && entry_.kind != IeKind::krvVss &&
               entry_.kind < IeKind::vmDisk;
    }

    // Paths as people know them, in which "[" may be a letter.
    bool mayHoldNames() const { return isPath() && !isVolume() && !isInGuest_ && !isOwn(value_); }

    Rc nextWord() { return optReadWord(rest_, word_); }
    bool isOption() const { return word_.find(u'=') != npos; }
    Rc readClass();
    Rc readRetries();
    Rc readOptions();
    void keepWord();
    Rc splitVapp();
    void nameWholeVolume();
    std::vector<std::u16string> otherPatterns() const;
    std::u16string shownPattern() const;

    // Most patterns stay as they were written, a part of the line.
    void rewrite(std::u16string pattern) {
        rewritten_ = std::move(pattern);
        pattern_ = rewritten_;
    }
    std::u16string asPath(std::u16string_view typed) const {
        const bool isDrive = entry_.kind == IeKind::fs && typed.find_first_of(u"*?[") == npos;
        return isDrive ? optTypedPath(typed) : optTypedPattern(typed);
    }

    OptionValue& value_;
    ieEntry entry_;
    StatementWords words_;
    std::u16string_view rest_;
    std::u16string_view word_;
    std::u16string_view typed_, pattern_;
    std::u16string rewritten_;
    BracketReading brackets_;
    bool isInGuest_ = false;  // of a virtual machine whose files are backed up here
};

// The application hands some values over in quotes as a whole.
std::u16string_view withoutOuterQuotes(const OptionValue& value) {
    if (isOwn(value)) return value.text;
    // Without quotes inside they belong to the pattern.
    const std::u16string_view inner = optWithoutQuotes(value);
    return inner.find_first_of(u"\"'") == npos ? value.text : inner;
}

bool isBelowDrive(std::u16string_view pattern) {
    return pattern.size() > 3 && pattern[1] == u':' && pattern[2] == u'\\';
}

Rc Statement::readPattern() {
    rest_ = withoutOuterQuotes(value_);
    if (const Rc rc = optReadWord(rest_, pattern_); rc.failed()) return rc;
    if (pattern_.empty() || pattern_.size() > longestText) return rc::optionInvalid;
    typed_ = pattern_;
    if (isVolume() && pattern_.find(u'=') != npos) return rc::optionInvalid;  // no volume was named
    const std::u16string inGuest = isPath() ? optPatternInGuest(pattern_) : std::u16string();
    isInGuest_ = !inGuest.empty();
    if (isInGuest_) rewrite(inGuest);
    if (mayHoldNames()) {
        brackets_ = mxReadBrackets(pattern_);
        if (brackets_.pattern != pattern_) rewrite(brackets_.pattern);
    }
    if (isPath() && optIsLinuxPath(pattern_)) rewrite(asPath(pattern_));
    // What is mounted below a drive is a part of its file space: it is left out as a folder.
    if (entry_.kind == IeKind::fs && !includes() && isBelowDrive(pattern_)) entry_.kind = IeKind::dir;
    // Objects are matched by their names, which have no backslash behind them.
    if (isPath() && !isVolume() && pattern_.size() > 3 && pattern_.ends_with(u'\\'))
        pattern_.remove_suffix(1);
    return rc::success;
}

// "/documents/old", as tools have it that count from the folder that they copy: nothing is there, but it is
// at home.
std::u16string lineAtHome(std::u16string_view option, std::u16string_view typed) {
    const std::u16string atHome = u'~' + std::u16string(typed);
    const DWORD found = GetFileAttributesW(optTypedPath(atHome).c_str());
    if (!typed.starts_with(u'/') || found == INVALID_FILE_ATTRIBUTES ||
        GetFileAttributesW(optTypedPath(typed).c_str()) != INVALID_FILE_ATTRIBUTES)
        return {};
    const bool isFolder = option == u"EXCLUDE" && (found & FILE_ATTRIBUTE_DIRECTORY);
    return std::u16string(isFolder ? u"EXCLUDE.DIR" : option) + u' ' + utQuoteIfBlank(atHome);
}

// "EXCLUDE.DIR ~/private/*" leaves out the folders in it, and there are only files.
std::u16string lineOfFolder(std::u16string_view option, std::u16string_view typed) {
    if (option != u"EXCLUDE.DIR" || !typed.ends_with(u"/*")) return {};
    const std::u16string_view folder = typed.substr(0, typed.size() - 2);
    if (folder.empty() || folder.find_first_of(u"*?[") != npos) return {};
    const std::filesystem::path path = typedPathOf(optTypedPath(folder));
    std::error_code unseen;
    const std::vector<std::string> names = namesIn(path, unseen);
    const auto isFolder = [&](const std::string& name) {
        return std::filesystem::is_directory(path / name, unseen);
    };
    if (names.empty() || std::ranges::any_of(names, isFolder)) return {};
    return std::u16string(option) + u' ' + utQuoteIfBlank(std::u16string(folder));
}

// It would leave out nothing, and nobody would notice.
bool Statement::tellOfBorrowed() const {
    if (!isPath() || isVolume() || isInGuest_ || entry_.kind == IeKind::fs) return false;
    const std::u16string_view option = optNameOfId(value_.row.id);
    if (const auto [mark, lines] = mxBorrowedMark(option, entry_.mode, entry_.kind, brackets_.pattern);
        !mark.empty()) {
        nlPrintf(15653, option, typed_, mark);
        std::u16string all;
        for (const std::u16string& line : lines) all += u"\n  " + line;
        if (!all.empty()) nlPrintf(15654, all);
        return true;
    }
    std::u16string meant = mxMeantStatement(option, entry_.mode, entry_.kind, typed_);
    const bool isOwnPattern = meant.empty();
    if (isOwnPattern) meant = lineAtHome(option, typed_);
    if (meant.empty()) meant = lineOfFolder(option, typed_);
    if (meant.empty()) return false;
    if (optIsLinuxPath(typed_) && !isOwnPattern)
        nlPrintf(15645, option, typed_, meant);
    else
        nlPrintf(15644, option, typed_, meant);
    return true;
}

// A name with blanks in it, or a second pattern: both would be backed up, or stored readable, and nobody
// would notice.
bool Statement::tellOfMoreWords() const {
    if (!isPath()) return false;
    std::u16string_view rest = rest_, next;
    if (optReadWord(rest, next).failed() || next.empty()) return false;
    const bool mayBeClass = includes() && next.find_first_of(u"/\\*?") == npos;
    const bool isLost = !mayBeClass && !next.starts_with(u'#') && next.find(u'=') == npos;
    const std::u16string_view option = optNameOfId(value_.row.id);
    if (isLost && leavesOutAll())
        nlPrintf(17845, option, next, option, next);
    else if (isLost && includes())
        nlPrintf(24536, option, typed_, next);
    else if (isLost)
        nlPrintf(15650, option, typed_, next);
    return isLost;
}

// Who names a folder to be enciphered means its files, and they would be stored readable.
void Statement::tellOfFolder() const {
    const bool leavesOut =
        spares() || (!includes() && (entry_.kind == IeKind::all || entry_.kind == IeKind::dir));
    if (leavesOut || !isPath() || isVolume() || entry_.kind == IeKind::fs || !optIsLinuxPath(typed_)) return;
    const DWORD attributes = GetFileAttributesW(optTypedPath(typed_).c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_DIRECTORY)) return;
    std::u16string files(typed_);
    if (!files.ends_with(u'/')) files += u'/';
    const std::u16string_view option = optNameOfId(value_.row.id);
    nlPrintf(15651, option, typed_, option, utQuoteIfBlank(files + u".../*"));
}

// In other tools the first line that fits decides. Who writes so here would back up nothing, and the backups
// that there are would go.
void Statement::tellOfLostInclude() const {
    mxCompiledPattern pattern;
    if (includes() || entry_.kind != IeKind::all || mxCompile(pattern_, pattern).failed()) return;
    for (const ieEntry& earlier : editStatements(value_.input).fileList) {
        if (earlier.mode != IeMode::include || earlier.kind != IeKind::all ||
            earlier.sourceBits != entry_.sourceBits)
            continue;
        const std::u16string taken = mxEntryText(earlier);
        // A pattern that fits the other's text fits what that stands for. "*\" is any drive.
        const std::u16string name = taken.starts_with(u"*\\") ? u"C:" + taken.substr(1) : taken;
        if (!mxMatch(pattern, name, matchCase())) continue;
        nlPrintf(15655, optNameOfId(value_.row.id), typed_, mxTypedPattern(taken));
        return;
    }
}

void Statement::tellOfBrackets() const {
    if (brackets_.fitsNothing) nlPrintf(26780, optNameOfId(value_.row.id), typed_);
    if (brackets_.isNoName && !includes()) nlPrintf(27661, optNameOfId(value_.row.id), typed_);
}

// What the line means beside its pattern: all that is in a folder that it spares; and names that have its
// brackets as letters, in folders that nobody knows yet or in the backups. What is to be enciphered is so in
// either reading, and what is taken in or spared where both make sense.
std::vector<std::u16string> Statement::otherPatterns() const {
    std::vector<std::u16string> patterns;
    const auto add = [&](const std::u16string& pattern) {
        mxCompiledPattern compiled;
        if (pattern != pattern_ && std::ranges::find(patterns, pattern) == patterns.end() &&
            mxCompile(pattern, compiled).ok())
            patterns.push_back(pattern);
    };
    if (shownPattern().empty()) return patterns;  // the line is refused
    if (mayHoldNames()) {
        add(mxQuoteBrackets(pattern_));
        if ((includes() && entry_.kind == IeKind::encryption) ||
            ((includes() || spares()) && brackets_.mayBeClass))
            add(optIsLinuxPath(typed_) ? asPath(typed_) : std::u16string(typed_));
    }
    if (spares()) {  // a folder with all that is in it
        for (std::size_t i = patterns.size(); i-- > 0;) add(patterns[i] + u"\\...\\*");
        add(std::u16string(pattern_) + u"\\...\\*");
    }
    return patterns;
}

std::u16string Statement::shownPattern() const {
    mxCompiledPattern pattern;
    return mxCompile(pattern_, pattern).ok() ? mxDisplayPattern(pattern) : std::u16string();
}

Rc Statement::readWords() {
    if (entry_.kind == IeKind::dir || (entry_.kind == IeKind::fs && !includes())) return rc::success;
    if (const Rc rc = nextWord(); rc.failed()) return rc;
    if (entry_.kind == IeKind::snapshotRetry) return readRetries();
    if (!isOption()) {
        if (entry_.kind == IeKind::fs) return rc::optionInvalid;  // it takes options and no class
        if (const Rc rc = readClass(); rc.failed()) return rc;
    }
    return readOptions();
}

Rc Statement::readClass() {
    if (entry_.kind == IeKind::vmDisk) {
        entry_.editDetails().name = word_;
        if (const Rc rc = nextWord(); rc.failed()) return rc;
    }
    if (word_.empty()) return rc::success;
    ieDetails& details = entry_.editDetails();
    details.mgmtClass = word_;
    StrUpr(details.mgmtClass);
    details.lineNumber = value_.lineNumber;
    return nextWord();
}

Rc Statement::readRetries() {
    constexpr std::u16string_view names[] = {u"NUMVSSRETRY", u"NUMNONVSSRETRY"};
    if (word_.empty()) return rc::success;
    for (const std::u16string_view name : names) {
        if (word_.empty()) return rc::invalidParameter;
        if (const Rc rc = mxSetOptionValue(words_, name, word_); rc.failed()) return rc;
        keepWord();
        if (const Rc rc = nextWord(); rc.failed()) return rc;
    }
    return rc::success;
}

Rc Statement::readOptions() {
    if (!mxOptionValueAllowed(entry_)) {
        if (isOption())
            ZAR_TRACE(TR_INCLEXCL, "mxIECallBack(): Found Option=Value; not supported; ignored.\n");
        return rc::success;
    }
    while (!word_.empty()) {
        if (const Rc rc = mxSetOptionWord(words_, word_); rc.failed()) {
            ZAR_TRACE(TR_INCLEXCL, "mxIECallBack(): call to mxParseOptionValues() returned %d.\n", rc);
            return rc;
        }
        keepWord();
        if (const Rc rc = nextWord(); rc.failed()) return rc;
    }
    return rc::success;
}

void Statement::keepWord() {
    std::u16string& words = entry_.editDetails().words;
    if (!words.empty()) words += u' ';
    words += word_.find_first_of(u"\"'") == npos ? utQuoteIfBlank(word_) : std::u16string(word_);
}

// The three names of a virtual application lie on one level of the pattern.
Rc Statement::splitVapp() {
    std::u16string pattern(pattern_);
    for (int separator = 0; separator < 2; ++separator) {
        const std::size_t at = pattern.find(u"::");
        if (at == npos) return rc::optionInvalid;
        pattern.replace(at, 2, u"&&");
        if (separator == 1 && at + 2 == pattern.size()) return rc::optionInvalid;
    }
    rewrite(std::move(pattern));
    return rc::success;
}

Rc Statement::add() {
    if (const Rc rc = mxVerifyFileInclExclEntry(entry_); rc.failed()) {
        ZAR_TRACE(TR_INCLEXCL, "%s(): '%s' is not a valid entry", "mxIECallBack", value_.text);
        return rc;
    }
    OptionInput& input = value_.input;
    if (entry_.kind == IeKind::dir) {
        for (const std::u16string& other : otherPatterns())
            if (const Rc rc = mxAddDirEntry(input, other, DirList::exclude, entry_.sourceId,
                                            entry_.sourceBits, shownPattern());
                rc.failed())
                return rc;
        return mxAddDirEntry(input, pattern_, DirList::exclude, entry_.sourceId, entry_.sourceBits);
    }
    if (entry_.kind == IeKind::fs && !includes()) {
        editStatements(input).fsList.add({entry_.sourceId, entry_.sourceBits, std::u16string(pattern_)});
        return rc::success;
    }
    if (entry_.kind == IeKind::vapp)
        if (const Rc rc = splitVapp(); rc.failed()) return rc;
    if (isVolume()) nameWholeVolume();
    TraceIEOptValue(TR_INCLEXCL, entry_);
    for (const std::u16string& other : otherPatterns()) {
        ieEntry entry = entry_;
        entry.partOf = shownPattern();
        if (const Rc rc = AddIncludeExcludeEntry(input, other, std::move(entry)); rc.failed()) return rc;
    }
    return AddIncludeExcludeEntry(input, pattern_, std::move(entry_));
}

void Statement::nameWholeVolume() {
    constexpr std::u16string_view everything = u"\\*\\*";
    if (pattern_.ends_with(u'\\')) pattern_.remove_suffix(1);
    const std::size_t at = pattern_.find(everything);
    if (at == npos || at + everything.size() != pattern_.size())
        rewrite(std::u16string(pattern_).append(everything));
}

Rc mxReadInclExclFile(OptionInput& input, std::u16string_view path) {
    ConfigFile file;
    if (file.open(path).failed()) {
        ZAR_TRACE(TR_CONFIG, "%s", nlMsgText(21302, path));
        input.error.rc = rc::inclExclFileMissing;
        return rc::optionInvalid;
    }
    input.error = {};
    input.error.file = path;
    while (const std::optional<FileLine> line = nextLine(file)) {
        const OptionRow* row = line->row();
        if (!row || !(row->sources & optionFrom::inclExclFile)) {
            const Rc refused = refuseLine(input, *line, rc::optionInvalid);
            if (row) input.error.rc = rc::optionSource;  // it is an option, in the wrong file
            return refused;
        }
        if (const Rc rc = processLine(input, *line); rc.failed()) return rc;
    }
    return rc::success;
}

}  // namespace

Rc mxIECallBack(OptionValue& value) {
    Statement statement(value);
    if (const Rc rc = statement.readPattern(); rc.failed() || !value.store()) return rc;
    if (!isOwn(value)) {
        const bool isBorrowed = statement.tellOfBorrowed(), hasMore = statement.tellOfMoreWords();
        if ((isBorrowed || hasMore) && statement.isTypedToSpare()) return rc::optionInvalid;
        if (hasMore && statement.leavesOutAll()) return rc::optionInvalid;
        statement.tellOfBrackets();
        statement.tellOfFolder();
        statement.tellOfLostInclude();
    }
    if (const Rc rc = statement.readWords(); rc.failed()) return rc;
    return statement.add();
}

Rc mxInclExclFileCallBack(OptionValue& value) {
    std::u16string path;
    if (const Rc rc = optReadPath(value.text, path); rc.failed()) return rc;
    if (path.empty()) return rc::invalidParameter;
    if (!value.store()) return rc::success;

    ieListAnchor& anchor = editStatements(value.input);
    const bool known = std::ranges::find(anchor.inclExclFiles, path) != anchor.inclExclFiles.end();
    if (known && !anchor.fileList.empty()) return rc::success;
    anchor.inclExclFiles.push_back(path);

    // Its statements count as its own.
    const std::size_t number =
        static_cast<std::size_t>(StatementOrigin::files) + anchor.inclExclFiles.size() - 1;
    const Meanwhile from(value.input.from, optionFrom::inclExclFile);
    const Meanwhile origin(value.input.origin, static_cast<StatementOrigin>(number));
    const OptionError before = value.input.error;
    const Rc rc = mxReadInclExclFile(value.input, path);
    if (rc.ok()) value.input.error = before;
    return rc;
}

}  // namespace zar
