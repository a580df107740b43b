#include "programs/commands/half_restores.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <iterator>
#include <string_view>
#include <system_error>

#include "base/codes.h"
#include "options/table/option_names.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/local_versions.h"
#include "restore/codes.h"
#include "restore/writing/earlier_runs.h"
#include "session/codes.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "snapshot/noted_copy.h"
#include "system/codes.h"
#include "versions/data_container.h"

namespace zar {
namespace {

constexpr std::string_view byServer = "server";

std::string placesOf(const std::string& again) {
    constexpr std::size_t most = 3;
    const TextPart text = readText(again, {}).front();
    const std::vector<std::string> sources = text.all("source");
    std::string names;
    for (const std::string& source : std::span(sources).first(std::min(sources.size(), most)))
        names += (names.empty() ? "" : ", ") + source;
    if (sources.size() > most) names += " and " + std::to_string(sources.size() - most) + " more";
    for (const std::string& place : text.all("to")) names += " to " + place;
    const std::string version(text.get("version"));
    return version.empty() ? names : names + " from version " + version;
}

// Those of processes that have ended, without what the server goes on with.
void payHalfRestores(const std::function<bool(const std::string& text, const std::string& notes)>& pay) {
    payNotedCopies([&](const std::string& text, const std::string& notes) {
        return readText(text, {}).front().get("by") == byServer ? !wasTypedFor(text) : pay(text, notes);
    });
}

bool isOfSame(const std::string& one, const std::string& other) {
    const TextPart first = readText(one, {}).front(), second = readText(other, {}).front();
    return first.all("source") == second.all("source") && first.get("to") == second.get("to");
}

bool isInterrupted(Rc result) {
    constexpr Rc others[] = {rc::abortedByUser,      rc::diskFull,    rc::quotaExceeded,
                             rc::fileSystemUnusable, rc::onOtherDisk, rc::noMemory};
    return isCommFailure(result) || std::ranges::find(others, result) != std::end(others);
}

Rc typeAgain(Client& client, Console& console, const std::string& text, const CommandLine& line,
             bool& isLeft) {
    if (line.options.value(u"FILELIST") == "-")
        return console.refuse(
            "Its list came on the standard input. To go on with it, type the same once more.");
    if (!line.machine.empty())
        return console.refuse("It signs on as " + toUtf8(line.machine) +
                              ". To go on with it, type the same once more: " +
                              std::string(readText(text, {}).front().get("line")));
    std::error_code error;
    const std::filesystem::path here = std::filesystem::current_path(error);
    std::filesystem::current_path(readText(text, {}).front().get("folder"), error);
    const Rc result = line.command->run(client, console, line);
    // Interrupted once more it is noted anew, unless it had not begun.
    const std::vector<std::string> noted = debtsOf(notedCopies);
    isLeft = isInterrupted(result) &&
             std::ranges::count_if(noted, [&](const std::string& one) { return isOfSame(one, text); }) < 2;
    std::filesystem::current_path(here, error);
    return result;
}

}  // namespace

void HalfRestore::begin(const std::string& typed, std::span<const Source> sources,
                        const std::string& destination, By by) {
    TextPart text;
    for (const Source& source : sources) text.set("source", source.path);
    for (const Source& source : sources) text.set("place", source.place);
    if (!destination.empty()) text.set("to", destination);
    if (by == By::server) text.set("by", byServer);
    text_ = typed + text.text();
    (void)debt_.begin(notedCopies, '\n' + text_);  // without a place for it the files come all the same
}

void HalfRestore::end(Rc result, Console& console) {
    if (text_.empty()) return;
    const bool isByServer = readText(text_, {}).front().get("by") == byServer;
    const bool isLeft = isByServer ? wasTypedFor(text_) : isInterrupted(result);
    if (isLeft && !isByServer) console.say(notComplete(text_));
    if (isLeft) return;
    debt_.end();
    if (result.ok()) endCopiesOf(text_);
}

std::vector<std::u16string> placesOfBegunRestores() {
    payHalfRestores([](const std::string&, const std::string&) { return false; });  // others may be over
    std::vector<std::u16string> places;
    for (const std::string& text : debtsOf(notedCopies))
        for (const std::string& place : readText(text, {}).front().all("place"))
            places.push_back(windowsPathOf(place.ends_with('/') ? place : place + '/'));
    return places;
}

std::string toGoOn(const CommandLine& line, const CDataContainer& version,
                   const std::vector<std::string>& sources, const std::u16string& destination) {
    TextPart text;
    for (const std::string& source : sources) text.set("source", typedPathOf(changedPath(source)));
    if (!destination.empty()) text.set("to", typedPathOf(destination));
    for (const std::string& place : text.all(destination.empty() ? "source" : "to")) text.set("place", place);
    text.set("version", line.options.value(u"LOCAL"));
    text.set("taken", toUtf8(version.versionName()));  // later ones get the same numbers
    text.set("word", "restore");
    for (const std::string& source : text.all("source")) text.set("word", source);
    for (const std::string& place : text.all("to")) text.set("word", place);
    for (const std::string& word : line.options.words())
        if (!word.starts_with("-instantrestore")) text.set("word", word);
    for (const auto& [typed, value] : line.settings) {
        const OptionRow* const option = optGetOptionName(toUtf16(typed));
        if (option && (option->id == OptionId::replace || option->id == OptionId::subdir))
            text.set("word", "-" + typed + (value.empty() ? "" : "=" + value));
    }
    if (line.options.has(u"INSTANTRESTORE")) text.set("word", "-replace=all");  // somebody has agreed to it
    return text.text();
}

std::string notComplete(const std::string& again) {
    return "The restore of " + placesOf(again) +
           " is not complete: 'zarc restart restore' goes on with it, 'zarc cancel restore' gives it up.";
}

void endCopiesOf(const std::string& again) {
    payNotedCopies([&](const std::string& text, const std::string&) { return isOfSame(text, again); });
}

bool tellOfHalfRestores(Console& console) {
    bool isAny = false;
    payHalfRestores([&](const std::string& text, const std::string&) {
        isAny = true;
        console.say(notComplete(text));
        return false;
    });
    return isAny;
}

bool goOnWithHalfRestores(Client& client, Console& console, FirstFailure& failure) {
    bool isAny = false;
    payHalfRestores([&](const std::string& text, const std::string& notes) {
        isAny = true;
        if (failure.result() == rc::abortedByUser) return false;
        const TextPart left = readText(text, {}).front();
        const CommandLine line = readCommandLine(left.all("word"));
        if (!line.problem.empty()) return console.fail(line.problem), false;
        const SettingsAgain settings(left.all("word"));
        console.say("Going on with " + placesOf(text));
        bool isLeft = true;
        failure.note(left.get("version").empty()
                         ? typeAgain(client, console, text, line, isLeft)
                         : bringFromVersion(client, console, line, notes, left.get("taken"), &isLeft));
        return !isLeft;
    });
    return isAny;
}

bool giveUpHalfRestores(Console& console) {
    bool isAny = false;
    payHalfRestores([&](const std::string& text, const std::string&) {
        isAny = true;
        const TextPart left = readText(text, {}).front();
        for (const std::string& place : left.all("place")) removeUnfinishedFilesBelow(changedPath(place));
        console.say("Given up: " + placesOf(text) + ". What has come back stays.");
        return true;
    });
    return isAny;
}

}  // namespace zar
