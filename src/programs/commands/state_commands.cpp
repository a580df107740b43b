// The state of this machine beside the files of its users.
#include <algorithm>
#include <set>
#include <sstream>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "base/win32_rc.h"
#include "platform/files/debts.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/earlier_key.h"
#include "programs/killed_commands.h"
#include "programs/known_stores.h"
#include "programs/short_answers.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "programs/stored_run.h"
#include "restore/restore_controller.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "sysstate/recovery_client.h"
#include "sysstate/state_backup.h"
#include "sysstate/state_restore.h"
#include "vss/setup_checks.h"

namespace zar {
namespace {

void showObjects(Console& console) {
    for (const SystemObject& object : systemObjects()) {
        SystemObjectJob job(object);
        console.say(formatNarrow("%-12s %s", object.keyword, object.title));
        // An object that can't be scanned keeps its title in the list, and the next one follows.
        if (object.scan(job).failed()) continue;
        for (const VssFiledesc& file : job.files) console.say("    " + typedPathOf(file.fullName()));
    }
}

// The last operand when it ends with a slash: where all goes to, in place of onto the machine. An object's
// name may also be that of a folder here.
std::optional<std::u16string> takeFolder(std::vector<std::string>& operands) {
    // "registry /tmp/x/" gives the folder and leaves "registry" among the operands. Without the
    // slash at the end both stay there, and "/tmp/x" is then looked for as an object.
    if (operands.empty() || !(operands.back().ends_with('/') || operands.back().ends_with('\\')))
        return std::nullopt;
    std::u16string folder = changedPath(operands.back());
    operands.pop_back();
    return folder;
}

// The last question before a restore changes the machine. An empty whose means this machine's own
// backups, and without operands the text speaks of the whole state.
bool mayReplace(Console& console, const CommandLine& line, const dsDate& date, const std::u16string& whose) {
    if (line.options.has(u"NOPROMPT")) return true;
    std::string objects;
    for (const std::string& typed : line.operands) objects += (objects.empty() ? "" : ", ") + typed;
    const auto answer = console.ask(
        (objects.empty()
             ? "The accounts, packages, services and configuration of this machine become those of "
             : "Of this machine " + objects + " will be as in the backup of ") +
        (whose.empty() ? "" : toUtf8(whose) + ", ") + dateToString(date) + ". Go on? (yes, no)");
    if (isShortFor(answer.value_or(""), "yes")) return true;
    // An answer other than yes is a refusal. No answer at all means that nobody could be asked,
    // and only then does the text tell of -noprompt.
    console.fail(
        answer ? "Nothing was changed."
               : "Nobody is here to agree, so nothing was changed: -noprompt goes on without asking, and a "
                 "folder behind the command takes the files without any change to the machine.");
    return false;
}

// What comes gets root's rights here, and somebody else may have written it.
bool mayTrust(Console& console, const CommandLine& line, const std::string& why, std::string_view otherWay) {
    // Unlike in mayReplace, -noprompt does not agree here. It only keeps the question from being
    // put, and the text below then tells how to be asked.
    const bool asks = !line.options.has(u"NOPROMPT");
    const auto answer = asks ? console.ask(why + ". Do you trust all of it? (yes, no)") : std::nullopt;
    if (isShortFor(answer.value_or(""), "yes")) return true;
    // otherWay has to end in an article, as "a " or "A ": the sentence goes on with "folder behind
    // the command".
    console.fail("Nothing was changed. " + why +
                 ". The same command asks at a terminal, without -noprompt, whether you trust it. " +
                 std::string(otherWay) +
                 "folder behind the command takes the files without any change to the machine.");
    return false;
}

bool mayTrustReadable(Console& console, const CommandLine& line) {
    return mayTrust(
        console, line,
        "Parts of this state lay readable in the backup, and somebody without the key can have put "
        "them there",
        "-pitdate=DATE takes an earlier backup, and a ");
}

bool mayTrustStore(const Client& client, Console& console, const CommandLine& line) {
    // An empty text means that there is nobody to name, and then nothing is asked.
    const std::string why = whoElseWroteBackupsText(client);
    return why.empty() ||
           mayTrust(console, line, "These backups could be somebody else's work: " + why, "A ");
}

// "asr", or "asr/sda": a disk, which can't return onto the machine that runs.
bool isDisk(const std::string& typed) {
    // Only what stands before the first slash is compared: "asr/sda" gives "asr". Without a slash,
    // find gives npos and substr takes the whole word.
    return StriCmp(toUtf16(typed.substr(0, typed.find('/'))), u"ASR") == 0;
}

// Only its texts come into a folder, and a device is never among the objects.
bool wantsDisk(const std::vector<std::string>& operands, bool hasFolder) {
    // True when a real disk is meant. "asr" alone is, as there is no folder; "asr /dev/sda /mnt/"
    // is by the operand that starts with a slash, and "asr/sda /mnt/" by what follows its own.
    // "asr /mnt/" is not: that restores files as for other objects. Without any "asr" the answer
    // is no, whatever else was typed.
    const bool named = std::ranges::any_of(operands, isDisk);
    return named && (!hasFolder || std::ranges::any_of(operands, [](const std::string& typed) {
               return typed.starts_with('/') || (isDisk(typed) && typed.find('/') != typed.npos);
           }));
}

constexpr std::string_view howDisksReturn =
    "'asr' makes an empty disk what this machine's was: from a rescue system "
    "'zarc restore systemstate asr DEVICE FOLDER/ -asrmode=yes' lays it out, and mounts it below the folder. "
    "With 'asr FOLDER/' the partition tables come as files.";

// Drops the closing figures for a caller that does not want them shown. Everything else goes the
// way of RunOutput.
class StateOutput : public RunOutput {
public:
    StateOutput(Console& console, std::string store, std::string destination, Figures figures)
        : RunOutput(console, std::move(store), std::move(destination)), figures_(figures) {}
    void ccOutputFinalStats(const QzcStatusBlock& block) override {
        if (figures_ == Figures::shown) RunOutput::ccOutputFinalStats(block);
    }

private:
    const Figures figures_;
};

// The name under which restoreSystemState notes a debt before it changes the machine. It ends the
// debt when the change is over, so one that is still there tells of a restore that was cut off in
// between.
constexpr std::string_view halfStates = "half-states";

// The command that makes a whole of it, also when newer backups have the mixture.
std::string restoreAgain(const CommandLine& line, const std::vector<std::string>& objects,
                         const dsDate& begun) {
    // Built with the moment at which the version began, not with the date that was typed, so that
    // it leads to the same version again. The numbers are filled up with zeros: month 3 becomes
    // 03.
    std::string command = "zarc restore systemstate";
    if (!line.machine.empty()) command += " " + forShell(toUtf8(line.machine) + ":");
    for (const std::string& object : objects) command += " " + forShell(object);
    // In the one form that is read whatever DATEFORMAT and TIMEFORMAT say.
    return command +
           formatNarrow(" -pitdate=%04d-%02d-%02d -pittime=%02d:%02d:%02d", begun.year(), begun.month,
                        begun.day, begun.hour, begun.minute, begun.second) +
           optionsAgain(line);
}

bool isHalfState() {
    bool isHalf = false;
    // What the callback returns decides about the debt: true pays it, false leaves it. This one
    // only looks.
    payDebts(halfStates, [&](const std::string&) {
        isHalf = true;
        return false;
    });
    return isHalf;
}

// Those that a restore of these objects has brought to their end. Without names it was all of them.
void endHalfStates(const std::vector<std::string>& objects) {
    payDebts(halfStates, [&](const std::string& text) {
        // Reads back what restoreSystemState has written: one "object" for each name that was
        // typed, and none when the whole state was meant.
        const std::vector<std::string> owed = readText(text, {}).front().all("object");
        const auto hasCome = [&](const std::string& one) {
            return std::ranges::any_of(objects, [&](const auto& other) { return StriCmp(one, other) == 0; });
        };
        // A debt for A and B stays after a restore of A alone, and ends after one of A, B and C.
        // The look at owed.empty() is needed because all_of is true of an empty list: a debt
        // without names is one for everything, which only a restore without names can end.
        return objects.empty() || (!owed.empty() && std::ranges::all_of(owed, hasCome));
    });
}

bool isRoot(Console& console, std::string_view command) {
    if (RunningAsAdministrator()) return true;
    console.fail("The state of a machine is root's: sudo zarc " + std::string(command));
    return false;
}

}  // namespace

// Fetches what restore has chosen and waits for it. Without a folder this does not yet put it in
// place: that is left to the caller, which calls activate afterwards. mayBeStrangers may be null,
// and then nobody is told whether parts lay readable in the backup.
Rc bringSystemState(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                    const std::optional<std::u16string>& folder, SystemStateRestore& restore, Figures figures,
                    bool* mayBeStrangers) {
    StateOutput output(console, client.store(), folder ? typedPathOf(*folder) : "", figures);
    // Declared after the output that its handler refers to, so that it ends first.
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcRestoreController controller;
    controller.setStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    QzcRestoreController::Run run;
    run.session = session;
    if (const Rc rc = controller.init(run); rc.failed()) return rc;
    auto request = std::make_shared<restoreSpec>();
    Rc rc = restore.request(folder, *request);
    // Has to be set before the request is handed over. A folder needs no such note, as nothing
    // there gets rights on the machine.
    request->needsNote = mayBeStrangers && !folder;
    if (rc.ok()) rc = controller.addRequest(request, LastOfUnit::yes);
    FirstFailure failure;
    // Noted instead of returned: even when the request could not be made, the mark and the wait
    // below have to come, so that the controller reaches its end.
    failure.note(rc);
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete());
    const QzcRestoreGlobalData& data = controller.getGlobalData();
    // Read only after the wait, when what came has been seen.
    if (mayBeStrangers) *mayBeStrangers = data.toldOfReadable || data.readable.mayBeStrangers();
    // A folder keeps what came. A machine or a disk is not changed by a part.
    const std::uint32_t failed = controller.getTaskStatus().readStatistics(
        [](const QzcStatusBlock& block) { return block.total.objectsFailed; });
    // With 3 objects of 500 failed, a restore into a folder can still succeed. Without a folder it
    // becomes ioFailure, and restoreSystemState then puts nothing in place.
    if (!folder && failed > 0) failure.note(rc::ioFailure);
    return failure.result();
}

bool tellOfHalfStates(Console& console) {
    std::set<std::string> told;  // the same restore may have been killed again
    payDebts(halfStates, [&](const std::string& text) {
        // A restore that was killed twice leaves two debts with the same text. The second insert
        // fails, so the text is shown once. Both answers are false, as telling pays nothing.
        if (!told.insert(text).second) return false;
        console.complain(
            "A restore of the system state was killed while it changed this machine: some of it is as it was "
            "then, and some as it was before. This makes it whole:\n  " +
            std::string(readText(text, {}).front().get("again")) +
            "\n'zarc cancel restore' leaves all as it is now.");
        return false;
    });
    return isHalfState();
}

bool giveUpHalfStates(Console& console) {
    bool isAny = false;
    payDebts(halfStates, [&](const std::string&) {
        // Says it once, however many debts there are. Each of them is paid by the true below.
        if (!std::exchange(isAny, true))
            console.say("Given up: the restore of the system state. What has come back stays.");
        return true;
    });
    return isAny;
}

// What such a version lacks, for people: "" or ", ...".
static std::string partsOf(SessionObject& session, const fileSpec_t& leader,
                           const SystemStateVersion& version) {
    // Comes first, since it needs no further question to the session.
    if (!version.isComplete)
        return ", incomplete: some of it could not be read or sent, or a restore was killed";
    const SessionLock lock(session);
    std::vector<SystemStateObject> objects;
    // When the objects can't be had, the line in the list simply goes without this addition.
    if (findSystemStateObjects(session, leader, version, objects).failed() || objects.empty()) return {};
    if (hasOnlyDisks(objects)) return ", the disks alone";
    const dsDate date = dateOfState(objects);
    // What has not changed since is taken over, and as new as the rest.
    const auto disks = std::ranges::find(objects, u"ASR", &SystemStateObject::keyword);
    // Both halves are needed: the disks are as new as the version, and the rest is older than it.
    // With a version begun on Tuesday, disks of Tuesday and the rest of Monday, the line gives
    // Monday as the date of the rest. A backup of "asr" alone, as writeDownDisks makes it, can
    // lead to that.
    const bool areNew = disks != objects.end() && disks->begun >= version.begun;
    return areNew && date < version.begun
               ? ", new are the disks alone, and the rest is of " + dateToString(date)
               : "";
}

Rc querySystemState(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::vector<SystemStateVersion> versions;
    fileSpec_t leader;
    if (const Rc rc = findSystemState(*session, versions, &leader); rc.failed()) return rc;
    std::size_t shown = 0;
    for (const SystemStateVersion& version : versions) {
        if (!version.isActive && !line.options.has(u"INACTIVE")) continue;
        // The heading comes with the first version that is shown, so it never stands over an empty
        // list.
        if (shown++ == 0) console.say("Backups of the system state:");
        console.say(formatNarrow("  %-19s  %s  %s%s", dateToString(version.begun),
                                 version.isActive ? "A" : "I", utFormatByteCount(version.bytes),
                                 partsOf(*session, leader, version)));
    }
    if (shown == 0)
        console.say("The system state has not been backed up yet: 'zarc backup systemstate' does it.");
    // The objects below are read from this machine and would say nothing about another one whose
    // backups are listed.
    if (!client.whose().empty()) return {};
    console.say("\nIt consists of:");
    showObjects(console);
    return {};
}

// Two at once would take each other's files away.
Rc waitForTurn(Console& console, SystemStateTurn& turn) {
    // The first try does not wait, so that the reason can be told before the command seems to
    // hang. Then it tries for ten seconds at a time, without a limit, as long as another has the
    // turn. Any other result ends the loop, a failure too, so the caller has to look at it.
    Rc rc = turn.take(psLockFile::Wait::no);
    if (rc == rc::fileInUse) console.say("This waits for another backup or restore of the system state.");
    while (rc == rc::fileInUse) rc = turn.take(psLockFile::Wait::tenSeconds);
    return rc;
}

// For the day on which there is nothing but the disk with the backups. They count without it, too.
void updateRecoveryClient(const Client& client, Console& console, bool hasDisks) {
    const StoreFolder* const store = client.openedStore();
    // Without a store that is opened directly there is no folder to write into.
    if (!store) return;  // a server has them
    std::u16string folder;
    const Rc rc = writeRecoveryClient(store->nameOf({}), optGetCurrentOptions()->nodeName, folder);
    if (rc.failed()) {
        console.warn(
            "What a rescue system needs to bring this machine back could not be brought up to date: " +
            failureText(rc, typedPathOf(folder), Issue::shown));
    } else if (hasDisks)
        console.inform("With this and a backup of / any rescue system can bring the machine back: sh " +
                       forShell(typedPathOf(folder) + "/rebuild") + " DEVICE");
}

// The backup that has the disks, and what was on them then.
static std::string disksFile() {
    return homeDirectory() + "/machine/disks";
}
// The first line has the store and the id of the backed up disks, and what the disks are now
// follows. Another store or another backup of the disks thus differs from what was noted. Without
// a backup of them the result is empty, which hasAllOf takes as not noted.
static std::string disksIn(SessionObject& session, const std::string& store, const std::string& now) {
    fileSpec_t leader;
    std::vector<SystemStateVersion> versions;
    std::vector<SystemStateObject> objects;
    if (findSystemState(session, versions, &leader).failed() || versions.empty()) return {};
    const SessionLock lock(session);
    (void)findSystemStateObjects(session, leader, versions.front(), objects);
    const auto disks = std::ranges::find(objects, u"ASR", &SystemStateObject::keyword);
    if (disks == objects.end()) return {};
    return formatNarrow("%s %llu\n", store, disks->id) + now;
}

// What is missing by now changes nothing: a disk that was lost is to become again what it was.
static bool hasAllOf(const std::string& noted, const std::string& now) {
    // Compares whole lines. With a line break on both sides, "sda 1" is not found in "sda 10", and
    // the break put before the noted text lets its first line match, too. Lines that only the
    // noted text has are not looked for.
    std::istringstream lines(now);
    for (std::string line; std::getline(lines, line);)
        if (('\n' + noted).find('\n' + line + '\n') == noted.npos) return false;
    // An empty text has no line that could be missing. It still has to give false, or disks
    // without a backup would pass as noted and never get one.
    return !now.empty();
}

// Backs up the disks alone, and only when their description, their store or their last backup is
// not what was noted after the last time.
Rc writeDownDisks(Client& client, Console& console, const CommandLine& line) {
    std::string lacking;
    const std::string now = disksNow(lacking);
    if (!lacking.empty() && textOf(disksFile()) != lacking) {  // not each night
        console.say(lacking);
        (void)replaceFile(windowsPathOf(disksFile()), lacking);
    }
    // Comes before the session, so that a machine without such a description opens none for this.
    if (now.empty()) return {};
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (!session->attr.names.asNode().empty()) return {};  // those are another machine's
    if (hasAllOf(textOf(disksFile()), disksIn(*session, client.store(), now))) return {};
    // A copy, so that the options of the command hold and only the objects change.
    // backUpSystemState opens a session of its own and notes the disks anew when it succeeds.
    CommandLine disks = line;
    disks.operands = {"asr"};
    return backUpSystemState(client, console, disks);
}

Rc backUpSystemState(Client& client, Console& console, const CommandLine& line) {
    if (!RunningAsAdministrator()) nlPrintf(7641);
    if (!isRoot(console, "backup systemstate")) return rc::accessDenied;
    clearUpAfterKilled(console);
    // Held to the end of the function, so that no other backup or restore that takes the turn
    // starts before the closing steps are done.
    SystemStateTurn turn;
    if (const Rc rc = waitForTurn(console, turn); rc.failed()) return rc;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (const Rc rc = useEarlierKey(client, session, console); rc.failed()) return rc;
    RunOutput output(console, client.store());
    const StopAtInterrupt interrupt([&] { output.stop(); });
    if (const Rc rc = vssCheckSystemWriters(); rc.failed()) return rc;
    SystemStateBackup backup(session);
    // Such a machine is still backed up, but the backup and the console are both told of the
    // mixture before anything is sent.
    if (isHalfState()) {
        backup.noteMixture();
        console.noteLeftOut();
    }
    FirstFailure failure;
    {
        // In a block of its own, so that the controller is gone before backup.finish is called.
        QzcBackupController controller;
        if (const Rc rc = beginBackup(controller, session, RunKind::selective, output); rc.failed())
            return rc;
        baSpec request;
        std::vector<std::u16string> keywords;
        for (const std::string& typed : line.operands) keywords.push_back(toUtf16(typed));
        Rc rc = backup.begin(request, keywords);
        // Only with names that were typed. Without them notFound has another cause, and this
        // advice would mislead.
        if (rc == rc::notFound && !keywords.empty())
            console.failMissing(
                "This machine does not have all of these objects; 'zarc query systemstate' lists them.");
        // The request goes in only when begin has worked. The two calls after it come in any case,
        // so that the controller is waited for.
        if (rc.ok()) rc = controller.bacRequestHandler(request);
        failure.note(rc);
        controller.bacSetAllRequestsIn();
        failure.note(controller.bacWaitTillComplete());
    }
    // finish is given the result so far, and can itself fail, which is noted as well.
    failure.note(backup.finish(failure.result()));
    bool hasDisks = false;
    for (const auto& part : backup.parts()) {
        if (!part->isWanted) continue;
        if (!part->lost.empty()) console.noteLeftOut();
        // True only when the disks were asked for and could be read. After a backup of other
        // objects it stays false, and the note of the disks is left as it is.
        if (part->object.keyword == u"ASR") hasDisks = part->rc.ok();
        if (part->rc.failed()) {
            console.noteLeftOut();
            console.fail(formatNarrow("%s could not be read, and stays as it was backed up last. %s",
                                      part->object.title, part->job.said));
        } else
            console.inform(formatNarrow("%-12s %s: %llu objects, %llu of them new or changed",
                                        part->object.keyword, part->object.title, part->figures.objects,
                                        part->figures.sent));
    }
    // A backup with failures still brings this up to date. Only a stop by the user leaves it out.
    if (failure.result() != rc::abortedByUser) updateRecoveryClient(client, console, hasDisks);
    std::string lacking;
    const std::string now = hasDisks && failure.result().ok() ? disksNow(lacking) : "";
    // Asked after finish, so that the backup just made can be found and it is the id of its disks
    // that is noted.
    if (!now.empty()) (void)replaceFile(windowsPathOf(disksFile()), disksIn(*session, client.store(), now));
    return failure.result();
}

// For the machine the order is: find the version, ask, fetch, note a debt, activate. Before
// activate each way out leaves the machine's state as it was. A restore into a folder needs
// neither root nor a turn nor consent, and ends after fetching. Disks that are to be laid out go
// to rebuildDisk instead.
Rc restoreSystemState(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::string> operands = line.operands;
    const std::optional<std::u16string> folder = takeFolder(operands);
    if (wantsDisk(operands, folder.has_value())) {
        // The folder is off the list already, so "asr /dev/sda /mnt/" leaves two operands, of
        // which the first has to be the disks' own name.
        const bool isWhole = folder && operands.size() >= 2 && isDisk(operands.front());
        if (!isWhole || !optGetCurrentOptions()->asrMode)
            return console.fail(howDisksReturn), rc::invalidParameter;
        if (!isRoot(console, "restore systemstate")) return rc::accessDenied;
        SystemStateTurn turn;
        const Rc rc = waitForTurn(console, turn);
        // The hint is an addition for a system that can't be written to. The failed turn is what
        // is returned, with or without it.
        if (rc.failed() && !canKeepFiles("/"))
            console.fail(
                "This system can only be read, and the description of the disks comes onto it first. This "
                "changes it: mount -o remount,rw /");
        return rc.ok() ? rebuildDisk(client, console, line) : rc;
    }
    if (line.options.has(u"BACKUPSETNAME"))
        return console.refuse(
            "Of the system state a backup set has the disks alone: asr DEVICE FOLDER/ -asrmode=yes");
    std::vector<std::u16string> keywords;
    for (const std::string& typed : operands) keywords.push_back(toUtf16(typed));
    if (!folder && !isRoot(console, "restore systemstate")) return rc::accessDenied;
    SystemStateTurn turn;
    // Only the machine itself needs the turn. Files for a folder don't get in the way of another
    // restore.
    if (!folder)
        if (const Rc rc = waitForTurn(console, turn); rc.failed()) return rc;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    client.comesTo(folder.value_or(u""));
    std::optional<StopAtInterrupt> interrupt;  // until what came for the machine is removed
    // Declared after the interrupt handler and so ended before it: the handler is still there
    // while the fetched files are removed.
    SystemStateRestore restore(session);
    std::u16string unknown;
    if (const Rc rc = restore.find(keywords, line.options.pitDate, unknown); rc.failed()) {
        // unknown tells the cases apart: with a slash it is a part of an object, otherwise a name
        // that the backup lacks, and empty when there is no backup at all.
        if (rc == rc::notFound && unknown.find(u'/') != unknown.npos)
            console.failMissing("The backup has no " + toUtf8(unknown) +
                                ". Of the registry alone a part can return: registry/HIVE.");
        else if (rc == rc::notFound)
            console.failMissing(unknown.empty() ? "There is no backup of the system state" +
                                                      noneUntilThen(line.options, "query systemstate")
                                                : "The backup has no object of the name " + toUtf8(unknown) +
                                                      ". A folder is typed with a / at its end.");
        return rc;
    }
    // Without names the whole state is meant. The disks can't return onto a running machine, so
    // nothing would be left to restore.
    if (!folder && operands.empty() && restore.hasOnlyDisks())
        return console.refuseMissing("Of the system state there is only a backup of the disks: " +
                                     std::string(howDisksReturn));
    if (!restore.version().isComplete)
        console.say(
            "This backup is incomplete. 'zarc query systemstate -inactive' lists earlier ones, and "
            "-pitdate=DATE takes one.");
    // Who wrote the backups is known before anything is fetched, so this question comes first. The
    // one about readable parts has to wait until they have come.
    if (!folder && !mayTrustStore(client, console, line)) return rc::abortedByUser;
    if (!folder && !mayReplace(console, line, restore.date(), client.whose())) return rc::abortedByUser;
    // In force only after the first questions. The handler does nothing itself, as the wish to
    // stop is looked at below, before anything is changed.
    interrupt.emplace([] {});
    bool mayBeStrangers = false;
    Rc rc = bringSystemState(client, console, session, folder, restore, Figures::shown, &mayBeStrangers);
    // Only bringSystemState could find this out. What came is not in place yet, so a no still
    // leaves the machine as it was.
    if (rc.ok() && !folder && mayBeStrangers && !mayTrustReadable(console, line)) return rc::abortedByUser;
    // Catches a wish that came too late to stop the fetching. After this nothing in this function
    // looks for one any more.
    if (rc.ok() && !folder && shutdownIsWished()) rc = rc::abortedByUser;
    // A folder is done here, with success or without. For the machine any failure ends it, since a
    // part of the state must not be put in place.
    if (rc.failed() || folder) {
        if (!folder) console.fail("Not all of it could be had, so nothing on the machine was changed.");
        return rc;
    }
    TextPart half;
    // "again" is what tellOfHalfStates shows after a kill, and the "object" entries are what
    // endHalfStates compares. Without operands there are none, which stands for the whole state.
    half.set("again", restoreAgain(line, operands, restore.version().begun));
    for (const std::string& object : operands) half.set("object", object);
    Debt debt;
    // Has to succeed before the first change. Without it a kill during activate would leave a
    // mixture that nobody is told of, so a failure here ends the command instead.
    if (const DWORD error = debt.begin(halfStates, half.text())) return TransWin32Err(error);
    std::size_t replaced = 0;
    // Called with the result of a single object. One that failed is told of by name, and the files
    // it did replace count all the same.
    rc = restore.activate([&](const SystemObjectJob& job, Rc result) {
        const std::string name = formatNarrow("%-12s %s", job.object.keyword, job.object.title);
        result.ok() ? console.say(name) : console.fail(name + " did not return as a whole.");
        if (!job.said.empty()) console.say(job.said);
        replaced += job.replaced;
    });
    // Ended whatever the result is: activate came back, so it was not killed. Debts of earlier
    // restores are paid only by one that succeeded.
    debt.end();
    if (rc.ok()) endHalfStates(operands);
    if (replaced > 0)
        console.say(formatNarrow("%llu files were replaced or are new; what they were lies in %s.", replaced,
                                 typedPathOf(restore.before())));
    console.say("Files that came since that backup stay, with the rights that they have now.");
    console.say("Start the machine anew, so that all programs see what has changed.");
    // Comes last, for debts that this restore did not cover. It changes nothing in the result.
    tellOfHalfStates(console);
    return rc;
}

}  // namespace zar
