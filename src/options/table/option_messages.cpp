#include "options/table/option_messages.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/codes.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_display.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_text.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

struct MessageOfCode {
    std::int32_t rc;
    MessageNumber message;
};

// These say all by themselves.
constexpr MessageOfCode whole[] = {
    {102, 1098},  {162, 1251},  {405, 1218},  {409, 1217},  {421, 1156},  {424, 1465},
    {425, 1466},  {430, 7904},  {441, 2174},  {448, 2111},  {600, 1131},  {601, 1130},
    {4600, 1476}, {4601, 1477}, {4602, 1478}, {4603, 1479}, {4604, 1480}, {4605, 1481},
};
// These name the file.
constexpr MessageOfCode ofFile[] = {{401, 990}, {406, 1035}, {4322, 2191}};
// These explain the line that was shown.
constexpr MessageOfCode ofLine[] = {{400, 1038}, {402, 1043}, {407, 26300},
                                    {408, 1219}, {410, 1037}, {420, 297}};

template <std::size_t size>
const MessageOfCode* find(const MessageOfCode (&rows)[size], Rc rc) {
    const auto* row = std::ranges::find(rows, rc.number(), &MessageOfCode::rc);
    return row == std::end(rows) ? nullptr : row;
}

// As other programs call them.
constexpr std::pair<std::u16string_view, std::u16string_view> otherNames[] = {
    {u"EXCLUDE.FOLDER", u"EXCLUDE.DIR"},
    {u"EXCLUDE.DIRECTORY", u"EXCLUDE.DIR"},
    {u"ENCRYPTION", u"INCLUDE.ENCRYPT"},
    {u"ENCRYPT", u"INCLUDE.ENCRYPT"},
    {u"SERVER", u"TCPSERVERADDRESS"},
    {u"PORT", u"TCPPORT"},
    {u"REPO", u"STORAGE"},
    {u"REPOSITORY", u"STORAGE"},
    {u"FILES-FROM", u"FILELIST"},
    {u"EXCLUDE-FROM", u"INCLEXCL"},
    {u"FORCE", u"REPLACE"},
    {u"OVERWRITE", u"REPLACE"},
    {u"COMPRESS", u"COMPRESSION"},
    {u"V", u"VERBOSE"},
    {u"Q", u"QUIET"},
};

// What those take that are read in a way of their own.
constexpr std::pair<OptionId, std::string_view> valuesOfOwnKind[] = {
    {OptionId::commMethod, "is tcpip, v6tcpip, namedpipes, sharedmem or tsmem"},
    {OptionId::lanFreeCommMethod, "is tcpip, v6tcpip, namedpipes or sharedmem"},
    {OptionId::tcpBuffSize, "is a number of kilobytes from 1 to 512"},
    {OptionId::tcpSendBuffSize, "is a number of kilobytes from 0 to 2048"},
    {OptionId::tcpWindowSize, "is a number of kilobytes from 0 to 2048"},
    {OptionId::dateFormat, "is a number from 1 to 7"},
    {OptionId::timeFormat, "is a number from 1 to 5"},
    {OptionId::numberFormat, "is a number from 1 to 6"},
    {OptionId::errorLogRetention, "is a number of days or n; with 7,s older lines go to zarerlog.pru"},
    {OptionId::schedLogRetention, "is a number of days or n; with 7,s older lines go to zarsched.pru"},
    {OptionId::excludeDedup,
     "is a pattern; IEOBJTYPE=FILE, IMAGE, SYSTEMSTATE, SYSTEMOBJECT or ASR may follow"},
    {OptionId::includeDedup,
     "is a pattern; IEOBJTYPE=FILE, IMAGE, SYSTEMSTATE, SYSTEMOBJECT or ASR may follow"},
    {OptionId::excludeSystemService, "is the name of one service, and never ALL"},
    {OptionId::includeFsNas, "is a file space; a class and TOC=YES, NO or PREFERRED may follow"},
    {OptionId::includeImage,
     "is a folder; a class and options may follow, of which DYNAMICIMAGE can be NO alone: /home "
     "DYNAMICIMAGE=NO"},
    {OptionId::includeVapp, "is three names with :: between them: SITE::SHOP::WEB"},
    {OptionId::includeVmKrvVss, "is a machine's name; OPTIONS=KEEPSQLLOG may follow"},
    {OptionId::includeVmSnapshotAttempts,
     "is a machine's name, and how often a snapshot is tried with its programs standing still, and without: "
     "up "
     "to 10 times each, and not 0 both: web 2 1"},
    {OptionId::includeFs, "is a folder with options behind it: /home SNAPSHOTPROVIDERFS=VSS"},
    {OptionId::includeSize, "is a pattern, a management class and a size: /.../* BIG SIZE=10M"},
    {OptionId::language, "is enu: messages are in English alone"},
    {OptionId::memoryEfficientBackup, "is yes, no or diskcachemethod"},
    {OptionId::snapshotFsIdleWait, "is a time up to 999, such as 2s or 500ms"},
    {OptionId::password, "is a text of at most 64 letters; one such as \u00e4 counts as two"},
};

// "DOMAIN ~/My pictures": two names, of which there is none, and one with a blank that is there. That in
// quotes.
std::u16string quotedPath(std::u16string_view value) {
    const auto isThere = [](std::u16string_view path) {
        return optIsLinuxPath(path) &&
               GetFileAttributesW(optTypedPath(path).c_str()) != INVALID_FILE_ATTRIBUTES;
    };
    if (value.find_first_of(u"\"'") != value.npos) return {};
    for (std::size_t begin = 0; begin < value.size();
         begin = std::min(value.find(u' ', begin), value.size()) + 1)
        for (std::size_t end = value.size(); end != value.npos && end > begin;
             end = value.rfind(u' ', end - 1)) {
            const std::u16string_view path = value.substr(begin, end - begin);
            if (path.find(u' ') != path.npos && isThere(path))
                return std::u16string(value.substr(0, begin))
                    .append(u"\"")
                    .append(path)
                    .append(u"\"")
                    .append(value.substr(end));
        }
    return {};
}

// False when that can't be told.
bool tellWhatFits(const OptionError& error) {
    if (const OptionRow* const known = optGetOptionName(error.option)) {
        const std::u16string quoted = quotedPath(optGuessLine(error.line).value);
        if (!quoted.empty()) nlPrintf(24645, known->name, quoted);
        if (!quoted.empty()) return true;
        if (known->kind == OptionRow::Kind::command) nlPrintf(24646, known->name, known->name);
        if (known->kind == OptionRow::Kind::command || optTellAllowedValues(*known)) return true;
        const bool isAlone = optGuessLine(error.line).value.empty();
        if (isAlone) nlPrintf(24647, known->name);
        return isAlone;
    }
    auto [meant, value] = optGuessLine(error.line);
    // Which files: who says "ENCRYPTION YES" means all.
    if (meant && meant->id == OptionId::includeEncryption && !optIsLinuxPath(value)) value = u"/.../*";
    if (meant) nlPrintf(15648, std::u16string(meant->name).append(value.empty() ? u"" : u" ").append(value));
    return meant;
}

// "is a, b or c"
std::string oneOf(std::span<const std::u16string_view> words) {
    std::string text = "is ";
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (i != 0) text += i + 1 == words.size() ? " or " : ", ";
        text += toUtf8(words[i]);
    }
    return text;
}

// What a statement about the state of the machine can name.
std::vector<std::u16string_view> systemObjectsOf(const OptionReading& reading) {
    if (reading.callback != mxIECallBack) return {};
    return mxSysObjWords(static_cast<IeMode>(reading.minimum), static_cast<IeKind>(reading.maximum));
}

}  // namespace

void clcOptionErrorMessage(const OptionError& error) {
    if (const MessageOfCode* row = find(whole, error.rc)) {
        nlPrintf(row->message, error.option);
    } else if (const MessageOfCode* file = find(ofFile, error.rc)) {
        nlPrintf(file->message, error.file);
    } else if (error.rc == rc::clusterNameUnreadable) {
        nlPrintf(1482, psGetClusterInitRc());
    } else if (const Machine* const machine = current<Machine>();
               error.rc == rc::registryDamaged && machine) {
        nlPrintf(26302, machine->file("registry"));
    } else {
        nlPrintf(1036, typedPathOf(error.file), error.lineNumber, error.line);
        if (error.rc == rc::optionSource) return nlPrintf(17600, error.option);
        if (mxTellOfPattern(error.rc) || tellWhatFits(error)) return;
        for (const MessageOfCode& row : ofLine)
            if (row.rc == error.rc.number()) nlPrintf(row.message);
    }
}

std::u16string_view optNearestName(std::u16string_view typed) {
    for (const auto& [other, name] : otherNames)
        if (StriCmp(typed, other) == 0) return name;
    std::vector<std::string> names;
    for (const OptionName& name : optAllNames()) names.push_back(toUtf8(name.name));
    const std::vector<std::string_view> known(names.begin(), names.end());
    const std::string_view nearest = nearestWord(toUtf8(typed), known);
    const auto found = std::ranges::find(known, nearest);
    return found == known.end() ? std::u16string_view()
                                : optAllNames()[static_cast<std::size_t>(found - known.begin())].name;
}

GuessedOption optGuessLine(std::u16string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of(u"- \t"), line.size()));
    const std::size_t end = std::min(line.find_first_of(u"=:, \t"), line.size());
    const std::u16string_view name = line.substr(0, end);
    line.remove_prefix(std::min(line.find_first_not_of(u"=:, \t", end), line.size()));
    const OptionRow* const known = optGetOptionName(name);
    return {known ? known : optGetOptionName(optNearestName(name)), optTrimmed(line)};
}

std::string optAllowedValues(const OptionRow& option) {
    const OptionRow* const row = optGetOptionRow(option.id);
    if (!row) return "can't have this value";
    const OptionReading& reading = row->reading;
    if (!reading.keywords.empty()) {
        std::vector<OptionKeyword> different;  // one of the words that mean the same
        for (const OptionKeyword& keyword : reading.keywords)
            if (std::ranges::find(different, keyword.value, &OptionKeyword::value) == different.end())
                different.push_back(keyword);
        std::vector<std::u16string_view> words;
        for (const OptionKeyword& keyword : different) words.push_back(keyword.word);
        std::string text = oneOf(words);
        StrLwrAscii(text);
        return text;
    }
    if (const std::vector<std::u16string_view> objects = systemObjectsOf(reading); !objects.empty())
        return oneOf(objects);
    if (reading.form == OptionForm::yesNo) return "is yes or no";
    if (reading.form == OptionForm::optionalYesNo || reading.form == OptionForm::given)
        return "is given without a value";
    // Some bounds are those of what is stored.
    const std::int64_t most = reading.maximum / reading.unit;
    if (reading.form == OptionForm::number)
        return formatNarrow(reading.unit == 1 << 20 ? "is a number of megabytes from %lld to %lld"
                                                    : "is a number from %lld to %lld",
                            reading.minimum, reading.maximum > 1 << 20 ? most : reading.maximum);
    if (reading.form == OptionForm::size)
        return formatNarrow("is a size from %lld KB to %lld KB", reading.minimum / reading.unit, most);
    const auto* const own =
        std::ranges::find(valuesOfOwnKind, option.id, &std::pair<OptionId, std::string_view>::first);
    return own == std::end(valuesOfOwnKind) ? "needs another value" : std::string(own->second);
}

bool optTellAllowedValues(const OptionRow& option) {
    const std::string values = optAllowedValues(option);
    if (values.starts_with("is ")) nlPrintf(15649, option.name, values);
    return values.starts_with("is ");
}

}  // namespace zar
