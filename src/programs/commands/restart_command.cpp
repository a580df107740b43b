// Interrupted restores: what can go on, going on, and giving up.
#include <set>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "filespace/known_names.h"
#include "object/file_names.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/digits.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/half_restores.h"
#include "programs/rebuilt_place.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "programs/stored_run.h"
#include "restore/choosing/restart_list.h"
#include "restore/codes.h"
#include "restore/restore_controller.h"
#include "restore/writing/earlier_runs.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "wire/codes.h"

namespace zar {
namespace {

// All that an earlier one of the same folder has left, `last` brings or has brought.
void dropEarlier(SessionObject& session, std::vector<restartEntry>& entries, const restartEntry& last) {
    std::erase_if(entries, [&](const restartEntry& entry) {
        const bool isSame = entry.source == last.source && entry.destination == last.destination &&
                            entry.preservePath == last.preservePath;
        const RestoreParameters& restore = entry.restore.parameters;
        const bool isEarlier = restore.restStartTime < last.restore.parameters.restStartTime;
        if (!isSame || !isEarlier || !wasAsked(entry.restore.options) ||
            cuCancelRestore(session, restore).failed())
            return false;
        forgetNotes(restore.restStartTime);
        if (entry.restore.options != last.restore.options) forgetAsked(entry.restore.options);
        return true;
    });
}

Rc findInterrupted(SessionObject& session, std::vector<restartEntry>& entries) {
    const SessionLock lock(session);
    const Rc rc = rpQueryRestartList(session, session.attr.names.node(), session.attr.names.owner(), entries);
    for (const restartEntry& last : std::vector(entries))  // typed again, perhaps with another option
        if (entries.size() > 1 && wasAsked(last.restore.options)) dropEarlier(session, entries, last);
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

std::string shownSource(const restartEntry& entry) {
    // "{file space}\path" as people type it
    std::u16string_view source = entry.source;
    std::u16string fileSpace;
    if (const std::size_t end = source.find(u"\"}"); source.starts_with(u"{\"") && end != source.npos) {
        fileSpace = source.substr(2, end - 2);
        source.remove_prefix(end + 2);
    }
    return shownPath({fileSpace, std::u16string(source), {}});
}

std::string shownPlaces(const restartEntry& entry) {
    const std::string from = shownSource(entry);
    return entry.destination.empty() ? from : from + " to " + typedPathOf(entry.destination);
}

// Null for a word that is none of them.
const restartEntry* findTyped(const std::vector<restartEntry>& entries, const std::string& typed) {
    std::size_t number = 0;
    return readNumber(typed, number) && number >= 1 && number <= entries.size() ? &entries[number - 1]
                                                                                : nullptr;
}

// A database comes back as a whole, or not at all.
void tellOfNone(Console& console, bool wasKilled) {
    console.say(wasKilled ? "It does not go on from there: to have it, type the same restore again."
                          : "No restore was interrupted.");
}

// Those that were typed, or all. `isSaid`: people know already what there was besides.
Rc choose(Client& client, Console& console, const CommandLine& line, std::shared_ptr<SessionObject>& session,
          std::vector<restartEntry>& entries, std::vector<const restartEntry*>& chosen, bool isSaid = false) {
    const bool wasKilled = endKilledRestores(console);
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (const Rc rc = findInterrupted(*session, entries); rc.failed()) return rc;
    for (const std::string& typed : line.operands) {
        chosen.push_back(findTyped(entries, typed));
        if (chosen.back()) continue;
        return console.refuse(
            rc::notFound,
            "\"" + typed + "\" is no interrupted restore: 'zarc query restore' shows their numbers.");
    }
    if (entries.empty() && !isSaid) tellOfNone(console, wasKilled);
    if (chosen.empty())
        for (const restartEntry& entry : entries) chosen.push_back(&entry);
    return {};
}

Rc goOn(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
        const restartEntry& entry, const CommandLine& line) {
    const std::vector<std::string> words = wordsAgain(typedFor(entry.restore.options), line.settings);
    const SettingsAgain settings(words);
    const std::string typed(readText(typedFor(entry.restore.options), {}).front().get("line"));
    const bool isNamed = !entry.destination.empty();
    const DisksBelow disks({isNamed ? entry.destination : enginePath(shownSource(entry))}, isNamed);
    RunOutput output(console, client.store(),
                     entry.destination.empty() ? "" : typedPathOf(entry.destination));
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    auto request = std::make_shared<restoreSpec>();
    chooseObjects(readCommandLine(words).options, *request);  // the server knows some of it, which counts
    ServerCorrTable table;
    ServerFileSpaces server(table, *session);
    if (const Rc rc = controller.init({.session = session}); rc.failed()) return rc;
    FirstFailure failure;
    {
        const SessionLock lock(*session);
        controller.getGlobalData().placesInUse.goOn();
        failure.note(restartSpec(entry, server, controller.getGlobalData(), *request));
        const Options options = optGetCurrentOptions();
        if (options->setBy[static_cast<std::size_t>(OptionId::replace)] & optionSource::application)
            controller.getGlobalData().replaceMode = options->replace;
    }
    if (!entry.destination.empty()) leaveOtherDisksOut(*request, entry.destination, console);
    if (failure.result().ok()) failure.note(controller.addRequest(std::move(request), LastOfUnit::yes));
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    if (failure.result() == Rc(abortReason::cannotRestart)) {
        console.say(
            "Somebody else has gone on with it, or given it up: 'zarc query restore' shows what is left.");
        return {};
    }
    failure.note(disks.check(console, typed + " -replace=all"));
    if (isNamed) tellWhatIsLeft(console, entry.destination, failure.result());
    return failure.result();
}

// The server chooses what it names, and where that would go.
bool isConfirmed(Console& console, const restartEntry& entry) {
    const std::string what = "The server names a restore of " + shownPlaces(entry) +
                             ", and nothing here tells that this computer has begun it.";
    if (console.isAttended() && console.agrees(what + " Did you begin it here?")) return true;
    std::string again = "zarc restore " + forShell(shownSource(entry));
    if (!entry.destination.empty()) again += ' ' + forShell(typedPathOf(entry.destination));
    if (entry.restoreIfNewer) again += " -ifnewer";
    if (entry.replaceMode != Replace::prompt)
        again += entry.replaceMode == Replace::all   ? " -replace=all"
                 : entry.replaceMode == Replace::yes ? " -replace=yes"
                                                     : " -replace=no";
    if (entry.preservePath != PreservePath::subtree)
        again += entry.preservePath == PreservePath::complete ? " -preservepath=complete"
                 : entry.preservePath == PreservePath::noBase ? " -preservepath=nobase"
                                                              : " -preservepath=none";
    console.fail(what + " It was left out. If you want it, type it anew: " + again);
    return false;
}

}  // namespace

Rc queryRestores(Client& client, Console& console, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    std::vector<restartEntry> entries;
    const bool wasKilled = endKilledRestores(console);
    const bool hasCopies = tellOfHalfRestores(console), isHalf = tellOfHalfImages(console) || hasCopies;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (const Rc rc = findInterrupted(*session, entries); rc.failed()) return rc;
    if (entries.empty()) {
        if (!isHalf) tellOfNone(console, wasKilled);
        return {};
    }
    const SessionLock lock(*session);
    const ServerClock clock(*session);
    console.say(formatNarrow("%6s  %-19s  %s", "Number", "Begun", "Restores"));
    for (std::size_t i = 0; i < entries.size(); ++i)
        console.say(formatNarrow("%6u  %-19s  %s", static_cast<std::uint32_t>(i + 1),
                                 dateToString(clock.toOurs(entries[i].restore.parameters.restStartTime)),
                                 shownPlaces(entries[i])));
    console.say(
        "'zarc restart restore' goes on with them, or with the NUMBER that follows; 'zarc cancel restore' "
        "gives them up.");
    return {};
}

std::string interruptedRestoresText(SessionObject& session) {
    std::vector<restartEntry> entries;
    if (findInterrupted(session, entries).failed()) return {};
    std::erase_if(entries, [](const restartEntry& entry) { return !wasAsked(entry.restore.options); });
    if (entries.empty()) return {};
    return (entries.size() == 1 ? "The restore of " + shownPlaces(entries.front()) + " is not complete"
                                : std::to_string(entries.size()) + " restores are not complete") +
           ": 'zarc restart restore' goes on with " + (entries.size() == 1 ? "it" : "them") +
           ", 'zarc cancel restore' gives up.";
}

void endEarlierRestores(SessionObject& session, const restoreSpec& ended) {
    std::vector<restartEntry> entries;
    RestartableRestore restore;
    restartEntry last;
    if (findInterrupted(session, entries).failed() || entries.empty() ||
        buildOptionsInfo(ended, Replace::all, restore.options).failed() ||
        createRestartEntry(std::move(restore), last).failed())
        return;
    last.restore.options.clear();
    last.restore.parameters.restStartTime = dsDate(9999, 12, 31);  // it is no longer among them
    const SessionLock lock(session);
    dropEarlier(session, entries, last);
}

Rc restartRestore(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    std::vector<restartEntry> entries;
    std::vector<const restartEntry*> chosen;
    FirstFailure failure;
    bool isSaid = line.operands.empty() && goOnWithHalfRestores(client, console, failure);
    isSaid |= tellOfHalfImages(console);
    if (failure.result() == rc::abortedByUser) return failure.result();
    if (const Rc rc = choose(client, console, line, session, entries, chosen, isSaid); rc.failed()) return rc;
    std::set<const restartEntry*> asked;  // while none has ended, here or elsewhere
    for (const restartEntry* entry : chosen)
        if (wasAsked(entry->restore.options)) asked.insert(entry);
    for (const restartEntry* entry : chosen) {
        if (!asked.contains(entry) && !isConfirmed(console, *entry)) {
            failure.note(rc::notAskedFor);
            continue;
        }
        console.say("Going on with " + shownPlaces(*entry));
        failure.note(goOn(client, console, session, *entry, line));
        if (failure.result() == rc::abortedByUser) break;
    }
    return failure.result();
}

// What a killed restore has left beside the files.
void clearUpAfter(SessionObject& session, const restartEntry& entry) {
    forgetNotes(entry.restore.parameters.restStartTime);
    const bool isOurs = wasAsked(entry.restore.options);
    forgetAsked(entry.restore.options);
    if (!isOurs) return;
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    QzcRestoreGlobalData ignored;
    restoreSpec request;
    if (restartSpec(entry, server, ignored, request).failed()) return;
    removeUnfinishedFilesBelow(fmGetPathName(request.destFileSpec.value_or(request.srcFileSpec)));
}

Rc cancelRestore(Client& client, Console& console, const CommandLine& line) {
    bool isSaid = line.operands.empty() && giveUpHalfStates(console);
    isSaid |= line.operands.empty() && giveUpHalfRestores(console);
    isSaid |= line.operands.empty() && giveUpHalfImages(console);
    std::shared_ptr<SessionObject> session;
    std::vector<restartEntry> entries;
    std::vector<const restartEntry*> chosen;
    if (const Rc rc = choose(client, console, line, session, entries, chosen, isSaid); rc.failed()) return rc;
    const SessionLock lock(*session);
    FirstFailure failure;
    for (const restartEntry* entry : chosen) {
        const Rc rc = cuCancelRestore(*session, entry->restore.parameters);
        if (rc.ok()) clearUpAfter(*session, *entry);
        if (rc.ok())
            console.say("Given up: " + shownPlaces(*entry) + ". What has come back stays.");
        else
            console.fail(rc, entry->source);
        failure.note(rc);
    }
    return failure.result();
}

}  // namespace zar
