/*
 * Keeps track of restores that have begun but not ended, whether from a server, a storage folder
 * or a local version. The two toGoOn functions write down what such a restore needs, as a text of
 * named fields, and the other functions read these fields back to compare, describe or cancel it.
 * noteBegin records a restore and endRestore closes it; after a success, endRestore also clears
 * older notes about the same sources and target. Notes are matched by what they restore and where
 * to, not by version or date.
 */
#include "programs/commands/half_restores.h"

#include <algorithm>

#include "base/text/dates.h"
#include "base/text/words.h"
#include "options/table/option_names.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "restore/choosing/restart_list.h"
#include "session/conversation/server_clock.h"
#include "session/conversation/stores_of_home.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "versions/data_container.h"

namespace zar {
namespace {

// The target is added even when it is empty, which keeps the lists apart: sources a and b without
// a target give {a, b, ""}, while source a with target b gives {a, b}. The -filelist words count
// because restores from two different lists may have no typed source to tell them apart.
bool isOfSame(const std::string& one, const std::string& other) {
    const auto meaning = [](const std::string& text) {
        const TextPart part = readText(text, {}).front();
        std::vector<std::string> words = part.all("source");
        words.push_back(part.get("to"));
        for (const std::string& word : part.all("word"))
            if (word.starts_with("-filelist")) words.push_back(word);
        return words;
    };
    return meaning(one) == meaning(other);
}

// What a restore reads, and what leads there.
std::string identityOfStore(const clientOptions& options) {
    // Every method other than the storage folder gives the same word, whatever the address, so a
    // changed server address alone does not count as another store.
    return options.commMethod == CommMethod::tsMem ? StoresOfHome::identityOf(typedPathOf(options.storage))
                                                   : "server";
}
std::vector<std::string> wordsForStore(const clientOptions& options) {
    if (options.commMethod == CommMethod::tsMem) return {"-storage=" + typedPathOf(options.storage)};
    return {"-tcpserveraddress=" + toUtf8(options.tcpServerAddress),
            "-tcpport=" + std::to_string(options.tcpPort)};
}

// It would forget it after a week.
void giveUpAtServer(Client& client, const std::string& text) {
    const TextPart left = readText(text, {}).front();
    // Returns before a session is opened when the note has neither field.
    if (left.get("asked").empty() && left.get("by").empty()) return;
    // Stands before openSession so that the session is opened with the settings from the note's
    // own words, and lasts until the function returns.
    const SettingsAgain settings(left.all("word"));
    std::shared_ptr<SessionObject> session;
    // Cancelling is an attempt only: without a session nothing is reported, and the caller still
    // ends its note here. Likewise one failed cancel below doesn't keep the others from being
    // tried.
    if (client.openSession(session).failed()) return;
    const SessionLock lock(*session);
    for (const restartEntry& entry : askedFor(*session, text))
        (void)cuCancelRestore(*session, entry.restore.parameters);
}

}  // namespace

// Adds fields to a text that the caller has begun; both halves are later read as one part. Sources
// and places are written in the same order, so the first place belongs to the first source.
std::string toGoOn(const std::string& typed, std::span<const SourceAndPlace> sources,
                   const std::string& destination) {
    TextPart text;
    for (const SourceAndPlace& source : sources) text.set("source", source.path);
    for (const SourceAndPlace& source : sources) text.set("place", source.place);
    if (!destination.empty()) text.set("to", destination);
    // A text with a "set" field gets no store, and otherStoreText then has nothing to object to.
    if (readText(typed, {}).front().get("set").empty()) {
        const Options options = optGetCurrentOptions();
        text.set("store", identityOfStore(*options));
        for (const std::string& word : wordsForStore(*options)) text.set("with", word);
    }
    return typed + text.text();
}

// Empty means that the restore can go on with the current store, or that its note names none.
std::string otherStoreText(const std::string& text) {
    const TextPart left = readText(text, {}).front();
    const Options options = optGetCurrentOptions();
    if (left.get("store").empty() || left.get("store") == identityOfStore(*options)) return {};
    const std::vector<std::string> words = left.all("with");
    // The same words with another identity can only be a storage folder, since servers all share
    // one identity. The path is right but holds other backups, so repeating the option would not
    // help; in the other case the noted words are offered as a command to type.
    if (words == wordsForStore(*options))
        return "It began with other backups than those that are in " + typedPathOf(options->storage) +
               " now: connect their disk.";
    std::string line = "It began with other backups. This goes on with them: zarc restart restore";
    for (const std::string& word : words) line += ' ' + forShell(word);
    return line;
}

std::string toGoOn(const CommandLine& line, const CDataContainer& version,
                   const std::vector<std::string>& sources, const std::u16string& destination) {
    TextPart text;
    for (const std::string& source : sources) text.set("source", typedPathOf(changedPath(source)));
    if (!destination.empty()) text.set("to", typedPathOf(destination));
    // Records where the files land: in the target if there is one, otherwise at the sources
    // themselves. placesOfBegunRestores relies on this field.
    for (const std::string& place : text.all(destination.empty() ? "source" : "to")) text.set("place", place);
    text.set("version", line.options.value(u"LOCAL"));
    text.set("taken", toUtf8(version.versionName()));  // later ones get the same numbers
    text.set("word", "restore");
    for (const std::string& source : text.all("source")) text.set("word", source);
    for (const std::string& place : text.all("to")) text.set("word", place);
    // Takes over the option words except -instantrestore, which would put the whole volume back at
    // once; -replace=all takes its place below.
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

// Compares the version's name, because its number may by now belong to another. A text without
// "taken" matches no version that has a name.
bool isOfVersion(const std::string& text, const CDataContainer& version) {
    return readText(text, {}).front().get("taken") == toUtf8(version.versionName());
}

// Names at most three sources: five give "a, b, c and 2 more". The minimum is needed because
// first() must not ask for more elements than the span has.
std::string placesOf(const std::string& again) {
    if (again.empty()) return "a restore whose note is damaged";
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

std::vector<std::u16string> placesOfBegunRestores() {
    std::vector<std::u16string> places;
    for (const LeftRestore& begun : begunRestores()) {
        if (begun.isDamaged()) places.emplace_back();  // it may be anywhere
        // The closing slash makes each place a folder: /home/ann/ is no beginning of /home/anna/x,
        // as /home/ann would be.
        for (const std::string& place : readText(begun.text, {}).front().all("place"))
            places.push_back(windowsPathOf(place.ends_with('/') ? place : place + '/'));
    }
    return places;
}

static void tellNotComplete(Console& console, const std::string& text) {
    // An empty text marks a damaged note, which has no places to name.
    if (text.empty()) return console.say(damagedNoteText);
    console.say(
        "The restore of " + placesOf(text) +
        " is not complete: 'zarc restart restore' goes on with it, 'zarc cancel restore' gives it up.");
}

void tellOfHalfRestores(Console& console) {
    for (const LeftRestore& left : unendedRestores()) tellNotComplete(console, left.text);
}

// Keeps only the last of several notes about the same restore, going from the back. With A, B, A
// the last A removes the first; its index drops from 2 to 1 along with the erase, so the next pass
// looks at B. This counts on leftRestores giving older notes first.
std::vector<LeftRestore> unendedRestores() {
    std::vector<LeftRestore> all = leftRestores();
    for (std::size_t last = all.size(); last-- > 0;) {
        const auto end = all.begin() + static_cast<std::ptrdiff_t>(last);
        const auto isEarlier = [&](const LeftRestore& one) { return isOfSame(one.text, end->text); };
        // The range stops before the entry compared with, so remove_if can't move it while the
        // lambda reads its text.
        const auto earlier = std::ranges::remove_if(all.begin(), end, isEarlier);
        last -= earlier.size();
        all.erase(earlier.begin(), earlier.end());
    }
    return all;
}

std::optional<dsDate> momentAtServer(SessionObject& session, const std::optional<dsDate>& typed) {
    const GoesOn begun = restoreToGoOnWith();
    // From nanoseconds to whole seconds; 0 stands for no restore to go on with.
    const std::uint64_t began = begun ? begun->begun() / 1'000'000'000 : 0;
    if (!typed && began == 0) return {};
    const SessionLock lock(session);
    const ServerClock clock(session);
    // Without a typed date, neverDate serves as no limit, so the minimum below is the moment the
    // restore began. With one, the earlier moment wins: a restore begun at 12:00 and continued
    // with 15:00 typed still asks for 12:00, which keeps later backups out of it.
    const dsDate asked = typed ? clock.toTheirs(*typed) : neverDate;
    return began == 0 ? asked
                      : std::min(asked, clock.toTheirClock(dateFromTime(static_cast<std::int64_t>(began))));
}

// A note that can't be written doesn't stop the restore; people are only warned, since nothing
// will remind them of it later.
void noteBegin(Console& console, BegunRestore& begun) {
    if (begun.begin()) return;
    console.warn("This restore can't be noted in " + homeDirectory() +
                 ". Should it be cut off, type it again before the next backup, which would take what is "
                 "missing then for deleted.");
}

void endRestore(Client& client, Console& console, BegunRestore& begun, Rc result) {
    // Must come first, as isLeft is asked about the state after the end. A restore that failed but
    // left nothing to go on with gets neither the message nor the clearing of older notes.
    begun.end(result);
    if (begun.isLeft())
        tellNotComplete(console, begun.text());
    else if (result.ok())
        giveUpRestore(client, begun.text());
}

void giveUpRestore(Client& client, const std::string& text) {
    // Goes through all notes rather than unendedRestores, which hides the earlier ones about the
    // same restore; those have to end as well.
    for (const LeftRestore& left : leftRestores()) {
        BegunRestore begun(left);
        // The takeover is tried only on notes that match, and one that can't be taken over is left
        // as it is.
        if (!isOfSame(left.text, text) || !begun.takeOver()) continue;
        // The server comes before the note: if the program is cut off in between, the note is
        // still there and the restore can be given up again.
        giveUpAtServer(client, left.text);
        begun.end({});
    }
}

}  // namespace zar
