/*
 * Turns the words typed after zarc into a CommandLine: a command, its names, its options, and
 * settings for the engine. readCommandLine goes over the arguments once. CommandOptionReader keeps
 * the options that only commands know, and the rest wait in line.settings until applySettings
 * hands them to the current options. Checks that depend on the command run in finish(), after the
 * command has been found. A fault does not stop the reading: it goes into line.problem, where a
 * later one replaces an earlier one. Further down, a line is written out and read again for later
 * use, and typed names become engine paths, with links followed in one of three ways.
 */
#include "programs/command_line.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "base/messages/print.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/national_formats.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/files/option_lines.h"
#include "options/table/option_messages.h"
#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "options/table/option_text.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/meant_names.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "programs/commands/commands.h"
#include "programs/lost_machine.h"
#include "programs/rebuilt_place.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// "-name=value" or "-name".
CommandLine::Setting splitOption(std::string_view argument) {
    // For a word of dashes alone the search gives npos, and remove_prefix may not go beyond the
    // end. The minimum cuts off the whole word then and leaves an empty name.
    argument.remove_prefix(std::min(argument.find_first_not_of('-'), argument.size()));
    // Only the first equals sign divides: "-a=b=c" gives the name "a" and the value "b=c". "-a"
    // and "-a=" give the same Setting, so who must tell them apart needs the argument itself, as
    // CommandOptionReader::read does.
    const std::size_t equals = argument.find('=');
    if (equals == argument.npos) return {std::string(argument), ""};
    return {std::string(argument.substr(0, equals)), std::string(argument.substr(equals + 1))};
}

// What was typed is one value, also with blanks in it; a file of options would have quotes there. One that
// has both kinds of them is read as it stands.
std::u16string inQuotes(const std::u16string& value) {
    constexpr std::u16string_view quotes = u"\"'";
    // The length is checked first because a single quote mark is its own front and back, yet it
    // encloses nothing.
    const bool isQuoted =
        value.size() > 1 && quotes.find(value.front()) != quotes.npos && value.back() == value.front();
    const bool hasDouble = value.find(u'"') != value.npos, hasSingle = value.find(u'\'') != value.npos;
    // Left alone are values already in quotes, those with both kinds of quote mark, and those with
    // neither a mark nor a blank.
    if (isQuoted || (hasDouble && hasSingle) || (!hasDouble && !hasSingle && value.find(u' ') == value.npos))
        return value;
    // The value gets the kind of mark that it does not contain: my dir becomes "my dir", and a"b
    // becomes 'a"b'.
    const char16_t quote = hasDouble ? u'\'' : u'"';
    return quote + value + quote;
}

// A path is typed relative to the folder one is in. Only a switch means something without a value: yes.
std::u16string valueOf(const OptionRow* option, const std::string& typed) {
    // The rules below are those of the row that belongs to the id. An unknown option has no row,
    // and its value goes through as typed.
    const OptionRow* const row = option ? optGetOptionRow(option->id) : nullptr;
    if (row && typed.empty() && row->reading.form == OptionForm::yesNo) return u"YES";
    // For this form a typed "yes" says no more than the bare option does, so it becomes the empty
    // value. Other words go on to the lines below.
    if (row && row->reading.form == OptionForm::optionalYesNo && StriCmp(typed, "yes") == 0) return {};
    if (row && row->reading.form == OptionForm::word && !row->reading.path) return inQuotes(toUtf16(typed));
    if (!row || typed.empty() || !row->reading.path) return toUtf16(typed);
    const std::u16string wide = toUtf16(typed);
    // Both branches give a path that no longer depends on how it was typed. The quotes come last,
    // since the path may have gained blanks that were not in the typed text.
    const std::u16string path = optIsLinuxPath(wide) ? optTypedPath(wide) : windowsPathOf(typed);
    return inQuotes(path);
}

// The example stands behind the equals sign: needsValue("agent") gives "-agent needs a value:
// -agent=VALUE".
std::string needsValue(const std::string& option, const std::string& example = "VALUE") {
    return "-" + option + " needs a value: -" + option + "=" + example;
}

// Commands as other programs call them.
constexpr std::pair<std::string_view, std::string_view> otherNames[] = {
    {"verify", "check"},    {"ls", "query backup"},  {"snapshots", "query backup"}, {"recover", "restore"},
    {"extract", "restore"}, {"save", "incremental"}, {"create", "incremental"},
};

// What other programs need, and what takes its place here. None of them may lead to a deletion.
constexpr std::string_view endsByItself =
    "Older versions go by themselves: 'zarc help incremental' tells when, and 'zarc delete backup' removes "
    "all versions of a file.";
constexpr std::string_view tellsRoom =
    "'zaradmc query occupancy' tells how much room the backups take; those on a server, there.";
// unknownCommand looks here before it asks for the nearest command, so "forget" gets this answer
// and not a suggestion by spelling.
constexpr std::pair<std::string_view, std::string_view> notNeeded[] = {
    {"forget", endsByItself},
    {"prune", endsByItself},
    {"purge", endsByItself},
    {"init", "Backups need no preparation: 'zarc help incremental' tells where they go."},
    {"find", "'zarc query backup \"~/NAME*\" -subdir=yes -inactive' finds a name in all folders."},
    {"diff", "'zarc query backup FOLDER -subdir=yes -fromdate=2026-12-24' lists what has changed since."},
    {"stats", tellsRoom},
    {"du", tellsRoom},
};

// One that needs no value: "-subdir", "-deletefiles". With "=no" an option of a command is not given.
bool isSwitch(const OptionRow& option) {
    return option.reading.form == OptionForm::yesNo;
}

// Wider than isSwitch: it also takes in forms that may have a value but mean something without
// one. An empty value is a mistake only for the forms that are not listed here.
bool standsAlone(const OptionRow& option) {
    return isSwitch(option) || option.reading.form == OptionForm::optionalYesNo ||
           option.reading.form == OptionForm::given;
}

// "-subdir no", as other programs take it, would mean yes here, and "no" a file. With nothing behind it an
// option that needs a value would mean none.
std::string blankProblem(const CommandLine::Setting& option, const std::string* next) {
    // The next argument is looked at before the option itself, so this answer comes for unknown
    // options too. For "-subdir no" it proposes "-subdir=no", and "./no" for the file.
    if (next && (StriCmp(*next, "yes") == 0 || StriCmp(*next, "no") == 0))
        return "-" + option.name + "=" + *next + " has no blank in it. A file that is called \"" + *next +
               "\" is ./" + *next + ".";
    // Nothing is said here about unknown names, which get their own message later, nor about
    // options of commands, whose empty values finish() checks once the command is known.
    const OptionRow* const row = optGetOptionName(toUtf16(option.name));
    if (!row || row->kind == OptionRow::Kind::command || standsAlone(*row)) return {};
    // maskSecret changes the text of options whose value must not be shown. If "x" comes back
    // altered, the next word may be a password and must not be repeated in the message.
    const bool isSecret = maskSecret(row->id, u"x") != u"x";
    // The next word serves as the example, as it is probably the value meant: "-name ANNA" is
    // answered with "-name=ANNA". A word with a minus in front is another option, and VALUE stands
    // there then.
    return needsValue(option.name, next && !isSecret && !next->starts_with('-') ? *next : "VALUE");
}

// Both sides are sets of bits, and one bit in common is enough. An option can so belong to several
// commands.
bool isOwn(const OptionRow& option, const Command& command) {
    return (option.use.own & command.in) != 0;
}

// "backup image -local" makes one that stays, and "restore -local=1" brings it.
bool needsText(const OptionRow& option, const Command& command) {
    // The snapshot id may stay empty only where the command's bits include backupImage. Elsewhere
    // it needs a value like others that do not stand alone.
    return !standsAlone(option) &&
           (option.id != OptionId::snapshotId || (command.in & optionIn::backupImage) == 0);
}

// A day that can only be one: "27/12/2026" has no other month, "31.12.2026" no other order. Those of
// "12/01/2027" stand in `others`.
DateParse readDay(std::string_view typed, dsDate& day, std::vector<std::string>& others) {
    // Puts a typed day into `day`. Letters are refused at once. If the text can be read as several
    // days, `others` gets all of them and the result is still valid, with the first reading in
    // `day`, so the caller must look at `others` before using it.
    if (typed.find_first_not_of("0123456789+-/. ") != typed.npos) return DateParse::invalid;
    const std::size_t first = typed.find_first_of("-/.");
    if (first == typed.npos) return dateParse(typed, day);
    // The first separator has to serve for both places, as it is built into the format:
    // "24/12-2026" fits none of them.
    const std::string separator(1, typed[first]);
    const auto asWritten = [&](std::string_view a, std::string_view b, std::string_view c, dsDate& read) {
        return dateParseFormat(
            typed, "%" + std::string(a) + separator + "%" + std::string(b) + separator + "%" + std::string(c),
            read);
    };
    // Four characters before the separator can only be the year, so no other order is tried:
    // "2026-12-24" cannot be ambiguous.
    if (first == 4) return asWritten("Y", "m", "d", day);
    // Equal readings are kept once. "05/05/2026" is the same day with either month order and
    // counts as one, while "12/01/2027" gives 12 January and 1 December. Each trial reads into a
    // copy, so a failed one leaves nothing behind in `day`.
    std::vector<dsDate> days;
    const auto mayBe = [&](std::string_view a, std::string_view b, std::string_view c) {
        dsDate read = day;
        if (asWritten(a, b, c, read) == DateParse::valid && std::ranges::find(days, read) == days.end())
            days.push_back(read);
    };
    mayBe("d", "m", "Y");
    // With dots the day is taken to come first, so "12.01.2027" is 12 January and nothing else.
    if (separator != ".") mayBe("m", "d", "Y");
    if (separator != ".") mayBe("Y", "m", "d");  // "26-12-27"
    if (days.empty()) return DateParse::invalid;
    for (const dsDate& one : days)
        if (days.size() > 1) others.push_back(formatNarrow("%04d-%02d-%02d", one.year(), one.month, one.day));
    day = days.front();
    return DateParse::valid;
}

// As lists show it, whatever TIMEFORMAT says.
DateParse readTime(std::string_view typed, dsDate& time) {
    // The formats are tried in the order of the list, and the first that fits the text decides.
    for (const std::string_view format : nlTimeFormats())
        if (timeParseFormat(typed, format, time) == DateParse::valid) return DateParse::valid;
    return DateParse::invalid;
}

// Each turn takes one word off the front of the view, which ends the loop. The words are views
// into the caller's text and must not outlive it.
std::vector<std::string_view> wordsOf(std::string_view text) {
    std::vector<std::string_view> words;
    while (!text.empty()) words.push_back(takePart(text, ' '));
    return words;
}

// How many names its usage has. More are refused: nobody would look at them.
std::size_t mostOperands(const Command& command) {
    // The largest size there is: no number of names exceeds it, so the check in readCommandLine
    // lets them all through.
    if (command.operands.find("...") != command.operands.npos) return std::size_t(-1);
    const std::vector<std::string_view> words = wordsOf(command.operands);
    // Words of the usage that begin with "-" or "[-" are options and are not counted: "FILE PLACE
    // [-subdir]" allows two names.
    return static_cast<std::size_t>(std::ranges::count_if(
        words, [](std::string_view word) { return !word.starts_with('-') && !word.starts_with("[-"); }));
}

}  // namespace

// --- Options of commands ---

// Reads the options that only commands know.
class CommandOptionReader {
public:
    // Keeps references into the line, which must outlive the reader. read() is for one option at a
    // time while the arguments are gone through; finish() comes once, after line.command has been
    // set.
    explicit CommandOptionReader(CommandLine& line) : line_(line), options_(line.options) {}

    // False for an option that is none of a command.
    bool read(const CommandLine::Setting& option, std::string_view argument) {
        // The table finds the row, and from there on its own name is the key. Different ways of
        // typing one option so share a single entry.
        const OptionRow* name = optGetOptionName(toUtf16(option.name));
        if (!name) return false;
        // "-deletefiles=$WISH" that nobody has set is no yes.
        if (argument.ends_with('=') && isSwitch(*name)) line_.problem = needsValue(option.name);
        if (name->kind != OptionRow::Kind::command) return false;
        // Of two lists one would be left out.
        const auto [known, isNew] = options_.given_.try_emplace(name->name, option.value);
        // The same value twice does no harm, and a switch may be repeated, where the last one
        // counts. "-pitdate=2026-12-24 -pitdate=2026-12-25" is a problem, because neither can be
        // preferred.
        if (!isNew && !isSwitch(*name) && known->second != option.value)
            line_.problem = "-" + option.name + " stands there twice: " + known->second + " and " +
                            option.value + ". Only one can count.";
        known->second = option.value;
        // Kept for the messages, so that people see the option as they wrote it and not the name
        // from the table.
        typed_[name->name] = option.name;
        return true;
    }

    // Checks the collected options against the command. The order matters: settings are taken over
    // first so that they pass the same checks, switches with "no" are dropped before combinations
    // are judged, and the moments are put together before the remarks ask for them.
    void finish() {
        if (!line_.command) return;
        takeFromSettings();
        for (const auto& [name, typed] : typed_) {
            // The loop goes over typed_ and not given_, because readSwitch erases from given_. An
            // option that was switched off is still checked for belonging to the command.
            const OptionRow& option = *optGetOptionName(name);
            if (isSwitch(option)) readSwitch(name);
            if (!isOwn(option, *line_.command))
                line_.problem = "-" + typed + " does nothing in 'zarc " + std::string(line_.command->words) +
                                "'; 'zarc help " + std::string(line_.command->words) +
                                "' lists the options that act there.";
        }
        // "$NAME" that nobody has set: without it all archives would be meant.
        for (const auto& [name, value] : options_.given_)
            if (value.empty() && needsText(*optGetOptionName(name), *line_.command))
                line_.problem = needsValue(typed_[name]);
        // Switches are settled by now, so "-filesonly -dirsonly=no" is a valid choice of files.
        if (options_.has(u"FILESONLY") && options_.has(u"DIRSONLY"))
            line_.problem = "-filesonly and -dirsonly together leave nothing. Leave out both for all.";
        // A day without a time reaches to its end for -pitdate and -todate, and begins at midnight
        // for -fromdate. So "-fromdate=2026-12-24 -todate=2026-12-24" covers that whole day.
        complete(options_.pitDate, u"PITDATE", u"PITTIME", true);
        complete(options_.fromDate, u"FROMDATE", u"FROMTIME", false);
        complete(options_.toDate, u"TODATE", u"TOTIME", true);
        constexpr CommandSet brings = optionIn::restore | optionIn::restoreImage;
        // Appends on a new line to what is there. complete() sets the remark outright, so these
        // calls have to come after it.
        const auto remark = [&](std::string_view text) {
            (line_.remark += line_.remark.empty() ? "" : "\n") += text;
        };
        if (options_.pitDate && options_.has(u"INACTIVE") && (line_.command->in & brings) != 0)
            remark(
                "-inactive changes nothing here: -pitdate brings what there was then, also what was deleted "
                "since.");
        if (options_.toDate && !options_.pitDate && (line_.command->in & optionIn::restore) != 0)
            remark(
                "-todate leaves out what has changed since then. With -pitdate in its place it comes back as "
                "it was.");
    }

private:
    // Settles a switch in given_: "no" removes it, and an empty value or "yes" leaves it. After
    // that has() alone tells whether it is on. The value is a copy and stays valid when the entry
    // is erased.
    void readSwitch(std::u16string_view name) {
        const std::string typed = options_.value(name);
        if (StriCmp(typed, "no") == 0)
            options_.given_.erase(name);
        else if (!typed.empty() && StriCmp(typed, "yes") != 0)
            line_.problem = "-" + typed_[name] + " is yes or no.";
    }
    // An option of the engine that this command understands in its own way: "grant -node=ANNA".
    void takeFromSettings() {
        // What the command claims as its own leaves line.settings, so applySettings will not also
        // set it as an option of the engine. The others stay there in their order.
        std::erase_if(line_.settings, [&](const CommandLine::Setting& setting) {
            const OptionRow* const name = optGetOptionName(toUtf16(setting.name));
            if (!name || !isOwn(*name, *line_.command)) return false;
            options_.given_[name->name] = setting.value;
            typed_[name->name] = setting.name;
            return true;
        });
    }
    enum class Kind : std::uint8_t { day, time };
    // Nothing comes back both for an option that was not given and for one that cannot be read. In
    // the second case line.problem says why.
    std::optional<dsDate> read(std::u16string_view name, Kind kind) {
        dsDate given;
        if (!options_.has(name)) return std::nullopt;
        const std::string value = options_.value(name);
        const std::string example = kind == Kind::day ? "2026-12-24" : "18:30";
        if (value.empty()) {  // "-pitdate 2026-12-24"
            line_.problem = needsValue(typed_[name], example);
            return std::nullopt;
        }
        // Only readDay fills this, and only with two days or more. Hence the message can use the
        // first two without asking for the size, and an ambiguous day is refused although its
        // parse result is valid.
        std::vector<std::string> days;
        const DateParse parsed = kind == Kind::day ? readDay(value, given, days) : readTime(value, given);
        if (days.empty() && parsed == DateParse::valid) return given;
        const std::string option = "-" + typed_[name];
        line_.problem =
            !days.empty()
                ? option + "=" + value + " could be two days: type " + option + "=" + days[0] + " or " +
                      option + "=" + days[1] + "."
                : option + (kind == Kind::day ? " is a date, year first: " : " is a time: ") + example + ".";
        return std::nullopt;
    }
    // "2026-12-24 10:00" is the date with its time.
    void takeTimeOfDate(std::u16string_view dateName, std::u16string_view timeName) {
        // Splits at the last blank: "2026-12-24 10:00" leaves "2026-12-24" as the date and puts
        // "10:00" in the entry for the time. If the option is missing its value is empty, no blank
        // is found and nothing happens.
        const std::string typed = options_.value(dateName);
        const std::size_t blank = typed.rfind(' ');
        if (blank == typed.npos) return;
        // Without a colon the last word is a time only if enough digits stand before it. In
        // "2026-12-24 10" there are eight, so hours and minutes are asked for. In "24 12 2026"
        // there are four, so the text stays whole and readDay gets it.
        if (typed.find(':', blank) == typed.npos) {
            const std::string_view date = std::string_view(typed).substr(0, blank);
            const bool isTime =
                typed.find_first_not_of("0123456789.-", blank + 1) == typed.npos &&
                std::ranges::count_if(date, isAsciiDigit<char>) > 4;  // else it may be a month or a year
            if (isTime)
                line_.problem = "A time has hours and minutes: \"-" + typed_[dateName] + "=" +
                                std::string(date) + " 10:00\".";
            return;
        }
        options_.given_[dateName] = typed.substr(0, blank);
        // The time came with the date option, so a fault in it has to be reported under the name
        // that was typed there.
        typed_[timeName] = typed_[dateName];
        // emplace keeps a time that was given by its own option. That the new one was not taken in
        // shows that there are two, which is refused.
        const bool isNew = options_.given_.emplace(timeName, typed.substr(blank + 1)).second;
        if (!isNew) line_.problem = "-" + typed_[dateName] + " has a time already.";
    }
    // Makes one moment of a date option and its time option. With neither of them, or with neither
    // readable, `moment` stays empty, which means no limit.
    void complete(std::optional<dsDate>& moment, std::u16string_view dateName, std::u16string_view timeName,
                  bool endOfDay) {
        takeTimeOfDate(dateName, timeName);
        const std::optional<dsDate> date = read(dateName, Kind::day), time = read(timeName, Kind::time);
        if (!date && !time) return;
        // A time alone means that time today: "-pittime=18:30" gives today at 18:30.
        dsHostDate whole = dateToHost(date.value_or(dateGetCurrent()));
        const dsHostDate given = dateToHost(time.value_or(dsDate()));
        // Hour, minute and second come together from the typed time or from the edge of the day.
        // With endOfDay "2026-12-24" becomes 23:59:59, and "2026-12-24 10:00" stays at ten.
        whole.hour = time ? given.hour : endOfDay ? 23 : 0;
        whole.minute = time ? given.minute : endOfDay ? 59 : 0;
        whole.second = time ? given.second : endOfDay ? 59 : 0;
        moment = dateFromHost(whole);
        // Without a time the end of today is meant, which is no mistake.
        const dsDate today = dateGetCurrent();
        // Compared by days and not by seconds, so a later hour of today brings no remark, while
        // tomorrow does.
        if (dateToDayNumber(*moment) > dateToDayNumber(today))
            line_.remark =
                formatNarrow("%04d-%02d-%02d is still to come.", moment->year(), moment->month, moment->day);
    }

    CommandLine& line_;
    CommandOptions& options_;
    std::map<std::u16string_view, std::string> typed_;  // names as they were typed
};

// Empty both when the option is missing and when it was given without a value; has() tells the two
// apart.
std::string CommandOptions::value(std::u16string_view name) const {
    const auto found = given_.find(name);
    return found == given_.end() ? std::string() : found->second;
}

// If both were set, files would win here, but finish() has made a problem of that already.
ObjType CommandOptions::kinds() const {
    return has(u"FILESONLY") ? ObjType::file : has(u"DIRSONLY") ? ObjType::directory : ObjType::filesAndDirs;
}

// `way` is a bit from the same set as use.ways. The first option, in the order of the map, that
// lacks it is returned by its name in small letters; an empty text means that all of them work
// that way.
std::string CommandOptions::refusedOn(std::uint8_t way) const {
    for (const auto& [name, value] : given_)
        if (!(optGetOptionName(name)->use.ways & way)) return asciiLower(toUtf8(name));
    return {};
}

// Names the options that have no effect in this combination, one sentence a line. An option can
// depend on one (use.with) or be cancelled by one (use.without).
std::string CommandOptions::idleTogether() const {
    std::string text;
    for (const auto& [name, value] : given_) {
        const OptionUse& use = optGetOptionName(name)->use;
        const std::u16string_view missing = optNameOfId(use.with), other = optNameOfId(use.without);
        const bool isAlone = !missing.empty() && !has(missing);
        // Goes on to the next option if the needed one is there and the cancelling one is not. A
        // missing needed option is reported first, so each option brings one sentence at most.
        if (!isAlone && (other.empty() || !has(other))) continue;
        text += std::string(text.empty() ? "" : "\n") + "-" + asciiLower(toUtf8(name)) + " does nothing " +
                (isAlone ? "without -" + asciiLower(toUtf8(missing)) : "with -" + asciiLower(toUtf8(other))) +
                ".";
    }
    return text;
}

// Writes the options in a form that can be read again: names from the table in small letters, an
// empty value without the equals sign. Nothing is quoted; again() does that for the shell.
std::vector<std::string> CommandOptions::words() const {
    std::vector<std::string> words;
    for (const auto& [name, value] : given_) {
        words.push_back("-" + asciiLower(toUtf8(name)) + (value.empty() ? "" : "=" + value));
    }
    return words;
}

// Each word has a blank in front, so the result can be put behind a command as it is, also when it
// is empty.
std::string CommandOptions::again() const {
    std::string text;
    for (const std::string& word : words()) text += ' ' + forShell(word);
    return text;
}

// --- The line ---

bool isCommand(const Command& command, std::span<const std::string> words) {
    // `command.words` may not be empty, since its first word is used below.
    const std::vector<std::string_view> own = wordsOf(command.words);
    // "restore im" may mean a file of this name.
    const auto isFirstWord = [&](const Command& other) { return other.words == own.front(); };
    // Where the first word is a command by itself, the second must be typed in full to belong to
    // the longer one. "restore im" is therefore restore with a file "im", and only "restore image"
    // is the other command.
    if (own.size() > 1 && words.size() > 1 && std::ranges::any_of(allCommands(), isFirstWord) &&
        asciiLower(words[1]) != own[1])
        return false;
    // Typed words may be beginnings, and there may be fewer of them than the command has: "q"
    // alone fits every command whose first word begins so. commandOf passes as many words as the
    // command has and so asks for all. An empty word is refused because every text begins with it.
    return words.size() <= own.size() &&
           std::ranges::equal(words, std::span(own).first(words.size()),
                              [](const std::string& typed, std::string_view word) {
                                  return !typed.empty() && word.starts_with(asciiLower(typed));
                              });
}

// Finds the command to suggest. Names from other programs have a fixed answer and go first; after
// them the spelling is compared, with two words before one, since many commands have two. `typed`
// needs at least one word.
static std::string_view nearestCommand(std::span<const std::string> typed) {
    for (const auto& [other, name] : otherNames)
        if (StriCmp(typed[0], other) == 0) return name;
    std::vector<std::string_view> known;
    for (const Command& command : allCommands()) known.push_back(command.words);
    const std::string two = typed.size() > 1 ? typed[0] + " " + typed[1] : "";
    const std::string_view nearest = nearestWord(two, known);
    return nearest.empty() ? nearestWord(typed[0], known) : nearest;
}

static bool isPath(const std::string& typed) {
    // A slash is enough, so a path to something that is gone still counts as one. Only a name
    // without a slash has to exist.
    return typed.find('/') != typed.npos ||
           GetFileAttributesW(enginePath(typed).c_str()) != INVALID_FILE_ATTRIBUTES;
}

std::string unknownCommand(std::span<const std::string> typed) {
    for (const auto& [other, instead] : notNeeded)
        if (StriCmp(typed[0], other) == 0)
            return "There is no command \"" + typed[0] + "\". " + std::string(instead);
    const std::string_view nearest = nearestCommand(typed);
    // True if longer commands start with this word. Then the fault lies in the second word, and
    // the message shows both.
    const bool begins = std::ranges::any_of(allCommands(), [&](const Command& command) {
        return std::string_view(command.words).starts_with(typed[0] + " ");
    });
    const std::string words = begins && typed.size() > 1 ? typed[0] + " " + typed[1] : typed[0];
    // Taken for a path only if no command is near, so that a misspelt command which is also the
    // name of a file here still gets its suggestion.
    if (nearest.empty() && !begins && isPath(typed[0]))
        return "A command comes first: 'zarc incremental " + forShell(typed[0]) +
               "' backs it up, 'zarc restore " + forShell(typed[0]) + "' brings it back.";
    return "There is no command \"" + words + "\"" +
           (nearest.empty() ? "; 'zarc help' lists them."
                            : ". Did you mean 'zarc " + std::string(nearest) + "'?");
}

// As other programs have them for the place that a restore has as its last name.
constexpr std::string_view placeOptions[] = {"to", "target", "dest", "destination", "output", "o"};

std::string unknownOption(std::string_view typed) {
    // These are answered before the spelling is compared: a near name would lead away from what
    // was wanted, a place that zarc takes as its last name.
    if (std::ranges::find(placeOptions, asciiLower(typed)) != std::end(placeOptions))
        return "There is no option -" + std::string(typed) +
               ". What comes back goes to the folder that is named last: zarc restore ~/documents /tmp/old/. "
               "Where the backups lie, says -storage.";
    const std::u16string_view nearest = optNearestName(toUtf16(typed));
    return "There is no option -" + std::string(typed) +
           (nearest.empty() ? "; 'zarc help COMMAND' lists those of a command, 'zarc query options -detail' "
                              "the others."
                            : ". Did you mean -" + asciiLower(toUtf8(nearest)) + "?");
}

static const Command* commandOf(std::span<const std::string> words) {
    // "query backups" begins as "query backupset" does.
    if (words.size() > 1)
        for (const Command& command : allCommands())
            if (asciiLower(words[0] + " " + words[1]) == std::string(command.words) + "s") return &command;
    // The first command that fits wins, so the order of allCommands() counts: the words "restore
    // image" fit "restore" as well, with "image" as a name.
    for (const Command& command : allCommands()) {
        const std::size_t count = wordsOf(command.words).size();
        if (words.size() >= count && isCommand(command, words.first(count))) return &command;
    }
    return nullptr;
}

// "-deltype=inactive", where a page or an editor has made a dash of the minus, or it is missing. Taken for
// one more name it would let all versions go. A file that is called so is "./deltype=inactive".
static std::string_view meantOption(std::string_view word, const Command& command) {
    std::string_view option = word;
    for (const std::string_view dash : {"\u2013", "\u2014", "\u2212"})
        while (option.starts_with(dash)) option.remove_prefix(dash.size());
    // The part before the equals sign, or the whole word if there is none, in the capitals that
    // the table uses.
    const std::string name = asciiUpper(option.substr(0, option.find('=')));
    const OptionRow* const known = optGetOptionName(toUtf16(name));
    // If a dash was cut off, a known name is enough. Without one the word must have an equals sign
    // and the full name of an option of this command: "subdir=yes" may count, a shortened
    // "subd=yes" does not and stays a name.
    const bool isMeant =
        known && (option.size() < word.size() ||
                  (option.find('=') != option.npos && isOwn(*known, command) && toUtf8(known->name) == name));
    // The option without its dashes, as a view into `word`. Empty means that the word is an
    // ordinary name.
    return isMeant ? option : std::string_view();
}

// Who types * in a folder of several people names all files there, and somebody may have called one
// "-presnapshotcmd=sh x".
static std::string fileProblem(const std::string& option) {
    // With an error code the query does not throw, and what cannot be seen counts as absent.
    // symlink_status looks at the link itself, so a link that leads nowhere is found as well: a *
    // brings its name all the same.
    std::error_code unseen;
    if (!std::filesystem::exists(std::filesystem::symlink_status(option, unseen))) return {};
    return "A file in this folder is called " + forShell(option) +
           ", and a * would have brought it here as an option. Type " + forShell("./" + option) +
           " for the file; for the option, type the line in another folder.";
}

// Reads the whole line and returns it with its command, or with a problem. line.command stays null
// for help, for an empty line and for faults found before the command is looked up, so callers
// must check it before using it.
CommandLine readCommandLine(const std::vector<std::string>& arguments) {
    CommandLine line;
    CommandOptionReader reader(line);
    std::vector<std::string>& words = line.operands;
    bool optionsEnded = false, wantsHelp = false;
    std::string habit;  // "--delete", which elsewhere removes what is no more among the originals
    for (const std::string& argument : arguments) {
        // The next argument lies directly behind this one in the vector; the last has none.
        const std::string* const next = &argument == &arguments.back() ? nullptr : &argument + 1;
        // A single "-" is a name and not an option. Behind "--" everything is a name, whatever it
        // begins with.
        const bool isOption =
            !optionsEnded && argument.size() > 1 && argument.front() == '-' && argument != "--";
        const bool isAlone = isOption && argument.find('=') == argument.npos;
        if (std::string problem = isAlone ? blankProblem(splitOption(argument), next) : ""; !problem.empty())
            line.problem = std::move(problem);
        if (std::string problem = isOption ? fileProblem(argument) : ""; !problem.empty())
            line.problem = std::move(problem);
        if (optionsEnded || argument.size() < 2 || argument.front() != '-') {
            words.push_back(argument);
        } else if (argument == "--") {
            optionsEnded = true;
        } else if (const CommandLine::Setting option = splitOption(argument);
                   option.name == "h" || option.name == "help") {
            wantsHelp = true;
        } else if (words.empty() && option.name == "version") {
            // Only in front of the first word: "zarc -version" then runs like "zarc version".
            // Behind a command the option goes the way of the others.
            words.push_back(option.name);
        } else if (option.name == "agent") {
            line.agent = option.value;
            if (line.agent.empty()) line.problem = needsValue(option.name);
        } else if (option.name == "register") {
            // Whatever is not "no" switches it on, also the option without a value.
            line.registers = StriCmp(option.value, "no") != 0;
        } else if (option.name == "userid") {
            line.userId = toUtf16(asciiUpper(option.value));
            if (line.userId.empty()) line.problem = needsValue(option.name, "ADMINISTRATOR");
        } else if (!reader.read(option, argument)) {
            // Options of the engine wait here, and so do unknown ones. Their names are judged
            // later by applySettings, or below if no command is found.
            line.settings.push_back(option);
        } else if (argument.starts_with("--") && StriCmp(option.name, "deletefiles") != 0) {
            // Two dashes and a beginning of "deletefiles", such as "--delete", are remembered and
            // refused below. "--deletefiles" in full says clearly what is meant and passes.
            habit += std::string_view("deletefiles").starts_with(asciiLower(option.name)) ? argument : "";
        }
    }
    // In a line of cron nobody would miss it.
    if (words.empty() && !wantsHelp && line.problem.empty() && !arguments.empty())
        line.problem =
            "A command comes first: 'zarc incremental FOLDER' backs up a folder, 'zarc help' has all.";
    // The command is looked up only in a line without faults so far. The problem is thus not
    // replaced by a message about the command.
    if (words.empty() || wantsHelp || !line.problem.empty()) return line;
    // "$FOLDER" that nobody has set: without it a restore would go to the old place.
    if (std::ranges::find(words, "") != words.end()) {
        line.problem = "One of the names is empty. Is a variable without its value?";
        return line;
    }
    // Still with the words of the command among the operands; they are taken off once it is known.
    line.command = commandOf(words);
    // As other programs have it: zarc backup ~/documents
    if (!line.command && StriCmp(words.front(), "backup") == 0 && words.size() > 1 && isPath(words[1])) {
        words.front() = "incremental";
        line.command = commandOf(words);
    }
    if (line.command) {
        // Counts the words of the command as the table has them. commandOf has made sure that at
        // least so many were typed, so the erase stays within the vector.
        const auto count = static_cast<std::ptrdiff_t>(wordsOf(line.command->words).size());
        words.erase(words.begin(), words.begin() + count);
        reader.finish();
        // Asked after finish(), which has removed the option if it was switched off with "no".
        if (!habit.empty() && line.options.has(u"DELETEFILES"))
            line.problem = habit +
                           " would remove the files here as soon as they are archived. Who means that "
                           "says -deletefiles.";
        for (const std::string& word : words)
            if (const auto option = meantOption(word, *line.command); !optionsEnded && !option.empty())
                line.problem =
                    "An option begins with a minus: -" + std::string(option) + ", and not " + word + ".";
        // takeMachine can take a word away, so the number is noted before. If a restore with
        // several names has fewer afterwards, one of them was only a machine with its colon, and
        // the names that remain would change their meaning.
        const std::size_t typed = words.size();
        if (line.command->onlyReads) line.machine = takeMachine(words, line.problem);
        if (line.command->words == "restore" && typed > 1 && words.size() < typed) {
            const std::string machine = toUtf8(line.machine) + ":";
            line.problem = machine + " alone is no path. " + machine + "/ means all that it has backed up.";
        }
        // The index is valid because there are more words than `most`: with two allowed and three
        // typed, words[2] is the first that is too many.
        if (const std::size_t most = mostOperands(*line.command);
            line.machine.empty() && line.problem.empty() && words.size() > most)
            line.problem = '"' + words[most] + "\" does not belong to this command.";
        // Backup sets are left out: for them no machine is filled in from machineOfScript().
        // Elsewhere that happens only for commands that read, and only if the line names none.
        const bool isOfSet = line.command->words.ends_with("backupset") || line.options.has(u"BACKUPSETNAME");
        if (line.command->onlyReads && line.machine.empty() && !isOfSet) line.machine = machineOfScript();
        return line;
    }
    // From here on the message goes from the general to the particular, and the last one that
    // applies replaces those before it.
    line.problem = unknownCommand(words);
    // "-r /mnt/disk backup": what follows an option of another program is no command.
    for (const CommandLine::Setting& option : line.settings)
        if (isPath(words.front()) && !optGetOptionName(toUtf16(option.name)))
            line.problem = unknownOption(option.name);
    // If the first word begins a command and no suggestion of several words was found, the line is
    // only incomplete. Then help for that word says more than a remark about an unknown command.
    const std::string_view nearest = nearestCommand(words);
    for (const Command& command : allCommands())
        if (isCommand(command, std::span(words).first(1)) && nearest.find(' ') == nearest.npos)
            line.problem = "Say more: 'zarc help " + words.front() + "' tells what can follow.";
    return line;
}

// The end of a sentence that the caller has begun. Without a -pitdate that is just the full stop;
// otherwise it names the listing that shows the later versions too.
std::string noneUntilThen(const CommandOptions& options, std::string_view listing) {
    if (!options.pitDate) return ".";
    return " from before that date. 'zarc " + std::string(listing) +
           " -inactive' lists those that there are.";
}

static std::vector<std::string> settingsAgain(const CommandLine& line,
                                              std::initializer_list<OptionId> without) {
    std::vector<std::string> words;
    for (const auto& [name, value] : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(name));
        const std::u16string given = toUtf16(value);
        // Left out are the options that the caller excludes and those whose value maskSecret would
        // change. A password so gets neither into a shown line nor into a stored one.
        const bool staysOut = option && (std::ranges::find(without, option->id) != without.end() ||
                                         maskSecret(option->id, given) != given);
        if (!staysOut) words.push_back("-" + name + (value.empty() ? "" : "=" + value));
    }
    return words;
}

// For the shell, with a blank before each word, like CommandOptions::again(), which does the same
// for the options of the command.
std::string optionsAgain(const CommandLine& line, std::initializer_list<OptionId> without) {
    std::string text;
    for (const std::string& word : settingsAgain(line, without)) text += ' ' + forShell(word);
    return text;
}

// Stores a line in two forms: "line" for people to read and one "word" for each argument, which
// wordsAgain reads back. The line must have its command. `first`, if not empty, becomes the first
// name.
std::string typedForLater(const CommandLine& line, const std::string& first) {
    std::vector<std::string> operands = line.operands;
    // readCommandLine had split the machine off from the names. It goes back in front of the
    // first, as in "oldpc:/home".
    if (!line.machine.empty() && !operands.empty()) operands.front().insert(0, toUtf8(line.machine) + ':');
    if (!first.empty()) operands.insert(operands.begin(), first);
    std::string shown = "zarc " + std::string(line.command->words);
    for (const std::string& operand : operands) shown += ' ' + forShell(operand);
    TextPart text;
    text.set("line", shown + line.options.again() + optionsAgain(line));
    std::error_code ignored;
    // Relative names mean something only together with the folder in which they were typed.
    text.set("folder", std::filesystem::current_path(ignored).native());
    for (const std::string_view word : wordsOf(line.command->words)) text.set("word", word);
    for (const std::string& word : line.options.words()) text.set("word", word);
    for (const std::string& word : settingsAgain(line, {})) text.set("word", word);
    // Keeps the names apart from the options when the words are read again: a file called "-x"
    // stays a file. wordsAgain looks for this mark, too.
    text.set("word", "--");
    for (const std::string& operand : operands) text.set("word", operand);
    return text.text();
}

// Gives the stored words with the settings of `now` added. The text is one that typedForLater has
// made; if it has no words, a plain restore takes their place.
std::vector<std::string> wordsAgain(const std::string& typed, const std::vector<CommandLine::Setting>& now) {
    std::vector<std::string> words = readText(typed, {}).front().all("word"), added;
    if (words.empty()) words.emplace_back("restore");
    for (const auto& [name, value] : now) added.push_back('-' + name + (value.empty() ? "" : '=' + value));
    // The new settings must stand before "--", as behind it they would be names. They come after
    // the stored ones, and applySettings sets them in this order. Without the mark they go to the
    // end.
    words.insert(std::ranges::find(words, "--"), added.begin(), added.end());
    return words;
}

// Applies the settings of a stored line for as long as the object lives. The options as they were
// are kept before anything is changed.
SettingsAgain::SettingsAgain(const std::vector<std::string>& words) : before_(optGetCurrentOptions()) {
    const CommandLine line = readCommandLine(words);
    (void)optCurrentSet()->change([&](clientOptions& options) {
        OptionInput input(options);
        return applySettings(line.settings, input);
    });
}

SettingsAgain::~SettingsAgain() {
    // Puts back the whole set that was kept, and not just the options that the stored line had
    // changed.
    optCurrentSet()->publish(*before_);
}

// Sets the options one after the other and stops at the first that fails, after a message on
// stderr. Those before it have been set in `input` by then.
Rc applySettings(const std::vector<CommandLine::Setting>& settings, OptionInput& input) {
    for (const CommandLine::Setting& setting : settings) {
        std::u16string name = toUtf16(setting.name);
        // The table and the engine get names in capitals. The call changes the text in place, and
        // its length stays the same.
        CharUpperBuffW(name.data(), static_cast<DWORD>(name.size()));
        const std::u16string value = valueOf(optGetOptionName(name), setting.value);
        // The source marks the option as typed for this run. askBeforeReplacing uses that mark to
        // tell a typed -replace from one in a file of options.
        if (Rc rc = optSetOptionAnySource(input, name, value, optionSource::application); rc.failed()) {
            // Without the value: it may be a password.
            const OptionRow* const option = optGetOptionName(name);
            if (option && option->id == OptionId::inclExcl && !setting.value.empty())
                std::fprintf(stderr,
                             "-%s needs a file that can be read, and in it lines with INCLUDE and EXCLUDE "
                             "alone.\n",
                             asciiLower(toUtf8(option->name)).c_str());
            else if (option && option->id == OptionId::dateFormat)  // "-date=2026-12-24"
                std::fprintf(stderr,
                             "-dateformat says how dates are shown, by a number. A day to go back to is "
                             "-pitdate=2026-12-24.\n");
            else if (option && setting.value.empty())
                std::fprintf(stderr, "%s\n", fitForOutput(needsValue(setting.name)).c_str());
            else if (option)
                std::fprintf(stderr, "-%s %s.\n", asciiLower(toUtf8(option->name)).c_str(),
                             optAllowedValues(*option).c_str());
            else
                std::fprintf(stderr, "%s\n", fitForOutput(unknownOption(setting.name)).c_str());
            return rc;
        }
    }
    return {};
}

Rc askBeforeReplacing() {
    return optCurrentSet()->change([](clientOptions& options) {
        // Holds one bit for each kind of source that has set the option. Unless the line itself
        // has set it, replacing becomes a question; "no" stays, since it is more careful than
        // asking.
        const std::uint16_t setBy = options.setBy[static_cast<std::size_t>(OptionId::replace)];
        if ((setBy & optionSource::application) == 0 && options.replace != Replace::no)
            options.replace = Replace::prompt;
        return Rc();
    });
}

// "{\\\\oldpc\\c$}/home/me": a file space as it is listed, and a path in it.
static std::u16string pathInFileSpace(std::string_view typed) {
    // If there is no closing brace, npos + 1 gives 0, and the test of `end` below relies on that.
    const std::size_t end = typed.find('}') + 1;
    // A file may be called "{q}"; file spaces have longer names.
    const bool isFile = typed.substr(0, end).find_first_of("\\:/") == typed.npos;
    // After the brace the text must end or go on with a separator or a colon. "{\\oldpc\c$}x" is
    // therefore an ordinary name. An empty result tells pathBy that no file space was meant.
    const bool isOne = typed.starts_with('{') && end != 0 && !isFile &&
                       (end == typed.size() || typed[end] == '/' || typed[end] == '\\' || typed[end] == ':');
    if (!isOne) return {};
    std::u16string path = toUtf16(typed.substr(0, end));
    // Behind the brace a backslash or colon means that the path is in the engine's form already,
    // and it is appended unchanged.
    if (end == typed.size() || typed[end] != '/') return path + toUtf16(typed.substr(end));
    for (std::string_view rest = typed.substr(end); !rest.empty();) {
        // Starts at 1 to pass over the slash in front of the name. "/home/me" is taken as "/home"
        // and then "/me", and appendWindowsName gets each name without its slash, so the result
        // ends in \home\me.
        const std::size_t name = std::min(rest.find('/', 1), rest.size());
        path += u'\\';
        appendWindowsName(path, rest.substr(1, name - 1));
        rest.remove_prefix(name);
    }
    return path;
}

std::u16string withoutPatterns(std::u16string path) {
    constexpr std::u16string_view longPath = u"\\\\?\\";
    const std::size_t names = path.starts_with(longPath) ? longPath.size()
                              : path.starts_with(u'{')   ? path.find(u'}')
                                                         : 0;
    // Moves both characters to codes that no pattern uses: * (0x2A) becomes 0xF02A and ? (0x3F)
    // becomes 0xF03F. pathBy turns them back where patterns are wanted.
    for (std::size_t i = names; i < path.size(); ++i)
        if (path[i] == u'*' || path[i] == u'?') path[i] = static_cast<char16_t>(path[i] + 0xF000);
    return path;
}

// "c:" is a file in this folder, also when it is gone: the drive of that name would be all of this computer.
// So is "c:\x" where there is one, or was when a line has meant it.
static bool isNameLikeDrive(std::string_view typed) {
    if (typed.size() < 2 || typed[1] != ':' || typed.find('/') != typed.npos) return false;
    // "c:" counts without a look at the disk; the longer form has to exist or to be remembered as
    // a name.
    if (typed.size() == 2) return true;
    // The "./" in front makes windowsPathOf read the text as a name in this folder. withHome puts
    // the same in front, so both mean one file.
    const std::u16string path = windowsPathOf("./" + std::string(typed));
    return GetFileAttributesW(path.c_str()) != INVALID_FILE_ATTRIBUTES || wasMeantAsName(path);
}

// In quotes the shell leaves "~/" as it is. A folder "~" that is here may be meant.
static std::string withHome(std::string_view typed) {
    if (isNameLikeDrive(typed)) return "./" + std::string(typed);
    // Only "~/" is replaced, and only if nothing called "~" exists here. The slash stays in the
    // rest: "~/x" becomes the home folder followed by "/x".
    const bool inHome =
        typed.starts_with("~/") && GetFileAttributesW(windowsPathOf("~").c_str()) == INVALID_FILE_ATTRIBUTES;
    return inHome ? homeOfUser().append(typed.substr(1)) : std::string(typed);
}

// The common way from a typed name to an engine path. `follow` gets the folder part and decides
// which links in it are resolved; that is all in which enginePath, changedPath and formerPath
// differ.
static std::u16string pathBy(std::u16string (*follow)(std::u16string_view), std::string_view typed) {
    // Decides about * and ? for the whole path. If they are literal, withoutPatterns hides them;
    // if not, the loop below turns 0xF02A and 0xF03F back into the characters, so that they work
    // as patterns.
    const bool literal = optGetCurrentOptions()->wildcardsAreLiteral;
    std::u16string path = pathInFileSpace(typed);
    if (path.empty()) path = windowsPathOf(withHome(typed));
    if (literal) path = withoutPatterns(std::move(path));
    // Otherwise they are patterns.
    for (char16_t& unit : path)
        if (!literal && (unit == 0xF000 + u'*' || unit == 0xF000 + u'?'))
            unit = static_cast<char16_t>(unit - 0xF000);
    // What lies behind a link is kept where it is, so that each object has one name. The
    // link itself is meant without a separator behind it.
    const std::size_t last = path.substr(0, path.find_first_of(u"*?")).rfind(u'\\');
    // Paths that begin with two backslashes and those in file spaces stay as they are, and so does
    // a path without a separator.
    if (last == path.npos || path.starts_with(u"\\\\") || path.starts_with(u'{')) return path;
    const std::u16string directory = follow(std::u16string_view(path).substr(0, last));
    return directory.substr(0, directory.find_last_not_of(u'\\') + 1) + path.substr(last);
}

// Follows the links in the folder part, whoever has made them. For the place to which a change may
// be made, changedPath is the one that is more careful.
std::u16string enginePath(std::string_view typed) {
    return pathBy(followLinks, typed);
}

// What is missing by now may lie behind a link, too: the way to it counts as far as it is there.
static std::u16string followTrustedWay(std::u16string_view path) {
    // Where followLinks changes nothing there is no link on the way, and the search below can be
    // spared.
    if (followLinks(path) == path) return std::u16string(path);
    // Tries the whole path first and then takes off one name at a time from the end, down to the
    // drive. The longest part that followTrustedLinks changes is replaced, and the names cut off
    // so far are put behind it.
    for (std::size_t end = path.size(); end != path.npos && end > 2; end = path.rfind(u'\\', end - 1)) {
        const std::u16string_view way = path.substr(0, end);
        if (const std::u16string real = followTrustedLinks(way); real != way)
            return real.substr(0, real.find_last_not_of(u'\\') + 1).append(path.substr(end));
    }
    return std::u16string(path);
}

std::u16string changedPath(std::string_view typed) {
    return pathBy(followTrustedWay, typed);
}

// Follows no links at all: the path comes out as typed, apart from its form.
std::u16string formerPath(std::string_view typed) {
    return pathBy([](std::u16string_view path) { return std::u16string(path); }, typed);
}

// Compares the two ways of following links. If they differ, enginePath went through a link that
// changedPath did not accept, and the text names both places. An empty text means that they agree.
std::string othersLinkText(std::string_view typed) {
    const std::u16string path = changedPath(typed), place = enginePath(typed);
    if (path == place) return {};
    return "A link that somebody else has made leads from " + typedPathOf(path) + " to " +
           typedPathOf(place) + ". Name that place itself, if you mean it.";
}

}  // namespace zar
