/*
 * Describes a restore from a local version as a small text of named fields, and later uses such
 * texts to report the restore, go on with it or give it up. The text carries both the places, for
 * messages and comparison, and a whole command line as "word" fields, which is parsed again when
 * the restore goes on. The noted texts are visited through payNotedCopies, whose callback answers
 * true when a note is settled and false when it has to stay. Fields may repeat, and their order
 * counts.
 */
#include "programs/commands/half_copied_versions.h"

#include <string_view>

#include "base/codes.h"
#include "options/table/option_names.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "programs/local_versions.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/noted_copy.h"
#include "versions/data_container.h"

namespace zar {
namespace {

// Gives, for example, "/home/a, /home/b to /tmp/x from version 3". Without a "to" field that
// middle part is left out.
std::string placesOf(const std::string& again) {
    const TextPart text = readText(again, {}).front();
    std::string names;
    for (const std::string& source : text.all("source")) names += (names.empty() ? "" : ", ") + source;
    for (const std::string& place : text.all("to")) names += " to " + place;
    return names + " from version " + std::string(text.get("version"));
}

}  // namespace

std::string toGoOn(const CommandLine& line, const CDataContainer& version,
                   const std::vector<std::string>& sources, const std::u16string& destination) {
    TextPart text;
    for (const std::string& source : sources) text.set("source", typedPathOf(changedPath(source)));
    if (!destination.empty()) text.set("to", typedPathOf(destination));
    // The number as it was typed, for messages and for the -local word. The name under "taken" is
    // what finds the version again.
    text.set("version", line.options.value(u"SNAPSHOTID"));
    text.set("taken", toUtf8(version.versionName()));  // later ones get the same numbers
    text.set("word", "restore");
    for (const std::string& source : text.all("source")) text.set("word", source);
    for (const std::string& place : text.all("to")) text.set("word", place);
    text.set("word", "-local=" + line.options.value(u"SNAPSHOTID"));
    // An option without a value becomes a bare word such as -filesonly; one with a value becomes
    // -name=value. Options that are not listed here are lost when the restore goes on.
    for (const std::u16string_view name : {u"IFNEWER", u"FILESONLY", u"DIRSONLY", u"PRESERVEPATH"})
        if (const std::string value = line.options.value(name); line.options.has(name))
            text.set("word", "-" + asciiLower(toUtf8(name)) + (value.empty() ? "" : "=" + value));
    // Of the settings only replace and subdir are carried over. A name that the option table
    // doesn't know gives null and is skipped.
    for (const auto& [typed, value] : line.settings) {
        const OptionName* const option = optGetOptionName(toUtf16(typed));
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

// Version and moment are left out of the comparison on purpose: once /home/a is whole from version
// 5, a note about /home/a from version 3 is settled too. The target must match as well, and the
// sources must be the same in the same order.
void endCopiesOf(const std::string& again) {
    const TextPart whole = readText(again, {}).front();
    payNotedCopies([&](const std::string& text, const std::string&) {
        const TextPart left = readText(text, {}).front();
        return left.all("source") == whole.all("source") && left.get("to") == whole.get("to");
    });
}

bool tellOfHalfCopies(Console& console) {
    bool isAny = false;
    payNotedCopies([&](const std::string& text, const std::string&) {
        isAny = true;
        console.say(notComplete(text));
        return false;
    });
    return isAny;
}

bool goOnWithHalfCopies(Client& client, Console& console, FirstFailure& failure) {
    bool isAny = false;
    payNotedCopies([&](const std::string& text, const std::string& notes) {
        isAny = true;
        // After the user has stopped one restore, the remaining notes are kept untouched for
        // another time.
        if (failure.result() == rc::abortedByUser) return false;
        const TextPart left = readText(text, {}).front();
        const CommandLine line = readCommandLine(left.all("word"));
        if (!line.problem.empty()) return console.fail(line.problem), false;
        // Has a name so that it lasts until the callback returns, and with it through the copying;
        // an unnamed temporary would be gone at the end of this line.
        const SettingsAgain settings(left.all("word"));
        console.say("Going on with " + placesOf(text));
        // Starts as true, so the note survives if the copying returns early without setting it.
        bool isLeft = true;
        failure.note(bringFromVersion(client, console, line, notes, std::string(left.get("taken")), &isLeft));
        return !isLeft;
    });
    return isAny;
}

bool giveUpHalfCopies(Console& console) {
    bool isAny = false;
    payNotedCopies([&](const std::string& text, const std::string&) {
        isAny = true;
        const TextPart left = readText(text, {}).front();
        // Without a target the files went back to where they came from, so the sources are
        // searched for unfinished ones instead.
        for (const std::string& place : left.all(left.get("to").empty() ? "source" : "to"))
            removeUnfinishedFilesBelow(changedPath(place));
        console.say("Given up: " + placesOf(text) + ". What has come back stays.");
        return true;
    });
    return isAny;
}

}  // namespace zar
