// Interrupted restores: what can go on, going on, and giving up.
#include <algorithm>
#include <filesystem>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/threads/shutdown.h"
#include "filespace/known_names.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/digits.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/half_restores.h"
#include "programs/killed_commands.h"
#include "programs/rebuilt_place.h"
#include "programs/state_run.h"
#include "programs/stored_run.h"
#include "restore/choosing/restart_list.h"
#include "restore/codes.h"
#include "restore/restore_controller.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// A database comes back as a whole, or not at all.
void tellOfNone(Console& console, bool wasKilled) {
    console.say(wasKilled ? "It does not go on from there: to have it, type the same restore again."
                          : "No restore was interrupted.");
}

// Those whose numbers were typed, or all. `isSaid`: people know already what there is besides.
Rc choose(Console& console, const CommandLine& line, bool isSaid, std::vector<LeftRestore>& chosen) {
    // Its answer does no more than pick the text that tellOfNone() shows further down.
    const bool wasKilled = clearUpAfterKilled(console);
    const std::vector<LeftRestore> all = unendedRestores();
    for (const std::string& typed : line.operands) {
        std::size_t number = 0;
        // Numbers count from 1, as queryRestores() prints them: "2" takes all[1]. "0" and whatever
        // is above the size are refused before the subtraction below, so the index stays inside
        // the list.
        if (!readNumber(typed, number) || number < 1 || number > all.size())
            return console.refuse(
                rc::notFound,
                "\"" + typed + "\" is no interrupted restore: 'zarc query restore' shows their numbers.");
        chosen.push_back(all[number - 1]);
    }
    if (line.operands.empty()) chosen = all;
    // With an empty list this is reached only if no number was typed, as the loop has refused the
    // others.
    if (all.empty() && !isSaid) tellOfNone(console, wasKilled);
    return {};
}

// The server knows how far it had come, and what there was when it began.
Rc goOnAtServer(Console& console, const std::string& store, const std::shared_ptr<SessionObject>& session,
                const restartEntry& entry, const CommandLine& line, const GoesOn& begun) {
    const TextPart left = readText(begun->text(), {}).front();
    const bool isNamed = !entry.destination.empty();
    const std::string destination = isNamed ? typedPathOf(entry.destination) : "";
    const DisksBelow disks({isNamed ? entry.destination : enginePath(left.get("source"))}, isNamed);
    RunOutput output(console, store, destination);
    // Has to stand behind `output`, which the lambda holds by reference: locals go in reverse
    // order, so the interrupt lets go of it first.
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    auto request = std::make_shared<restoreSpec>();
    chooseObjects(line.options, *request);  // the server knows some of it, which counts
    request->extras.get<GoesOn>() = begun;
    ServerCorrTable table;
    ServerFileSpaces server(table, *session);
    if (const Rc rc = controller.init({.session = session}); rc.failed()) return rc;
    FirstFailure failure;
    {
        // restartSpec() works on the request and the global data under the session's lock. The
        // block gives the lock back before the controller waits for work over the same session.
        const SessionLock lock(*session);
        controller.getGlobalData().placesInUse.goOn();
        failure.note(restartSpec(entry, server, controller.getGlobalData(), *request));
        const Options options = optGetCurrentOptions();
        // A replace option from the application source goes before the mode that is in the global
        // data after restartSpec(). Without one, that mode stands.
        if (options->setBy[static_cast<std::size_t>(OptionId::replace)] & optionSource::application)
            controller.getGlobalData().replaceMode = options->replace;
    }
    if (isNamed) leaveOtherDisksOut(*request, entry.destination, console);
    // A request that could not be filled is not added. The shutdown mark and the wait follow all
    // the same, so the controller ends in one way.
    if (failure.result().ok()) failure.note(controller.addRequest(std::move(request), LastOfUnit::yes));
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    // Leaves before disks or leftovers are told of: goOn() takes this answer as the sign to type
    // the command again, and that run has its own to tell.
    if (failure.result() == Rc(abortReason::cannotRestart)) return failure.result();
    failure.note(disks.check(console, left.get("line") + " -replace=all"));
    if (isNamed) tellWhatIsLeft(console, entry.destination, failure.result());
    return failure.result();
}

// Runs the command itself once more, while `present` holds the begun restore. What can't be had
// again from here is refused first: a list from the standard input and a sign-on as another
// machine.
Rc typeAgain(Client& client, Console& console, const CommandLine& line, GoesOn begun) {
    const TextPart left = readText(begun->text(), {}).front();
    if (line.options.value(u"FILELIST") == "-")
        return console.refuse(
            "Its list came on the standard input. To go on with it, type the same once more.");
    if (!line.machine.empty())
        return console.refuse("It signs on as " + toUtf8(line.machine) +
                              ". To go on with it, type the same once more: " + left.get("line"));
    std::error_code error;
    const std::filesystem::path here = std::filesystem::current_path(error);
    // Relative names in the line mean what they meant when it was typed, so the command runs from
    // that folder. With an error code given, current_path() does not throw.
    if (!left.get("folder").empty()) std::filesystem::current_path(left.get("folder"), error);
    const Present<GoesOn> present(begun);
    const Rc result = line.command->run(client, console, line);
    // Back again, since restartRestore() may have further restores to go through.
    std::filesystem::current_path(here, error);
    return result;
}

// Asks the server first, if the files are this machine's and the text has "asked" or "by". If the
// server knows nothing of it, or answers cannotRestart, the typed command is run again.
Rc goOn(Client& client, Console& console, const CommandLine& now, const GoesOn& begun) {
    const std::vector<std::string> words = wordsAgain(begun->text(), now.settings);
    const CommandLine line = readCommandLine(words);
    if (!line.problem.empty()) return console.refuse(line.problem);
    // Lives until the function returns, so it covers both ways of going on.
    const SettingsAgain settings(words);
    if (const std::string why = otherStoreText(begun->text()); !why.empty()) return console.refuse(why);
    const TextPart left = readText(begun->text(), {}).front();
    const bool isOfOthers = line.options.has(u"FROMNODE") || !line.machine.empty();
    if (!isOfOthers && (!left.get("asked").empty() || !left.get("by").empty())) {
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
        if (const std::vector<restartEntry> known = askedFor(*session, begun->text()); !known.empty()) {
            const Rc result = goOnAtServer(console, client.store(), session, known.back(), line, begun);
            // Another answer, good or bad, ends the restore here. On the way through typeAgain()
            // it is StoredRun::work() that calls endRestore() for stored files.
            if (result != Rc(abortReason::cannotRestart)) {
                endRestore(client, console, *begun, result);
                return result;
            }
        }
    }
    return typeAgain(client, console, line, begun);
}

}  // namespace

Rc queryRestores(Client&, Console& console, const CommandLine& line) {
    std::vector<LeftRestore> all;
    // An empty list is no failure: choose() has told of it where that was needed, and no table
    // follows.
    if (const Rc rc = choose(console, line, tellOfHalfImages(console), all); rc.failed() || all.empty())
        return rc;
    console.say(formatNarrow("%6s  %-19s  %s", "Number", "Begun", "Restores"));
    for (std::size_t i = 0; i < all.size(); ++i) {
        // The division leaves whole seconds for dateFromTime(): 5'900'000'000 becomes 5. A result
        // of zero leaves the column empty instead of showing a date.
        const auto begun = static_cast<std::int64_t>(all[i].begun() / 1'000'000'000);
        console.say(formatNarrow("%6u  %-19s  %s", static_cast<std::uint32_t>(i + 1),
                                 begun == 0 ? "" : dateToString(dateFromTime(begun)), placesOf(all[i].text)));
    }
    if (std::ranges::any_of(all, &LeftRestore::isDamaged)) {
        console.complain(damagedNoteText);
        console.noteLeftOut();
    }
    console.say(
        "'zarc restart restore' goes on with them, or with the NUMBER that follows; 'zarc cancel restore' "
        "gives them up.");
    return {};
}

Rc restartRestore(Client& client, Console& console, const CommandLine& line) {
    std::vector<LeftRestore> chosen;
    if (const Rc rc = choose(console, line, tellOfHalfImages(console), chosen); rc.failed()) return rc;
    FirstFailure failure;
    for (const LeftRestore& left : chosen) {
        if (left.isDamaged()) {
            failure.note(console.refuse(damagedNoteText));
            continue;
        }
        const auto begun = std::make_shared<BegunRestore>(left);
        // Two processes must not go on with the same restore. Who comes second passes it by, and
        // that counts as no failure.
        if (!begun->takeOver()) {
            console.say("Somebody else has gone on with the restore of " + placesOf(left.text) +
                        ", or given it up.");
            continue;
        }
        console.say("Going on with " + placesOf(left.text));
        failure.note(goOn(client, console, line, begun));
        if (failure.result() == rc::abortedByUser) break;
    }
    return failure.result();
}

Rc cancelRestore(Client& client, Console& console, const CommandLine& line) {
    // Half states and half images have no number in this list, so they are given up only when none
    // was typed. `|=` works out its right side in either case: the images are seen to even if
    // there were states.
    bool isSaid = line.operands.empty() && giveUpHalfStates(console);
    isSaid |= line.operands.empty() && giveUpHalfImages(console);
    std::vector<LeftRestore> chosen;
    if (const Rc rc = choose(console, line, isSaid, chosen); rc.failed()) return rc;
    for (const LeftRestore& left : chosen) {
        // Damaged ones are given up like the others, though restartRestore() refuses them.
        giveUpRestore(client, left.text);
        // What it has left beside the files.
        for (const std::string& place : readText(left.text, {}).front().all("place"))
            removeUnfinishedFilesBelow(changedPath(place));
        console.say("Given up: " + placesOf(left.text) + ". What has come back stays.");
    }
    return {};
}

}  // namespace zar
