/*
 * Turns the messages and figures of a running backup, restore or deletion into lines on the
 * console, and questions into answers. ccOutputMsg takes each message, passes failures, lost
 * sessions and questions on to the methods for them, and puts what was decided into
 * message.answer. ccOutputProgress renews the progress line, and ccOutputFinalStats closes the run
 * with a summary. In between they share sets of paths, counters and flags that keep many failures
 * of one kind from giving as many lines; the summary tells some of the counts later. Once stopped_
 * is set, progress and messages alike are answered with abortedByUser, which is how a stop reaches
 * the run.
 */
#include "programs/run_output.h"

#include <algorithm>

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "filedata/codes.h"
#include "filespace/codes.h"
#include "platform/files/home.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/mounts.h"
#include "programs/short_answers.h"
#include "programs/shown_names.h"
#include "reduction/codes.h"
#include "reduction/key_ring.h"
#include "restore/codes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "snapshot/codes.h"
#include "status/codes.h"
#include "status/tasklet_status.h"
#include "storage/codes.h"
#include "system/codes.h"
#include "verbs/codes.h"
#include "vm/model/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::size_t enoughNames = 3;  // of files for which no room was left; the log has all

// Fractions are cut off, not rounded: 59.9 gives 0:59, 125 gives 2:05 and 3725 gives 1:02:05. The
// value has to be non-negative and fit into 32 bits for the cast.
std::string shownTime(double seconds) {
    const auto whole = static_cast<std::uint32_t>(seconds);
    return whole < 3600 ? formatNarrow("%u:%02u", whole / 60, whole % 60)
                        : formatNarrow("%u:%02u:%02u", whole / 3600, whole / 60 % 60, whole % 60);
}

// Without the second blank that lines bytes up with larger units in a list.
std::string shownSize(std::uint64_t bytes) {
    std::string text = toUtf8(utFormatByteCount(bytes));
    if (const std::size_t blanks = text.find("  "); blanks != text.npos) text.erase(blanks, 1);
    return text;
}

// How large it is and what it holds; empty for what is no device.
std::string describeDevice(const std::string& path) {
    RawVolume volume;
    // The empty text also covers what can't be opened. answerExisting relies on it to choose
    // between the question about a device and that about a file.
    if (volume.open(path, RawVolume::Access::read) != 0 || !volume.isDevice()) return {};
    const std::string fileSystem = volume.fileSystem(), text = shownSize(volume.size());
    if (!fileSystem.empty()) return text + " with a file system (" + fileSystem + ")";
    // Reads at most 1 MiB, or the whole device if it is smaller. If that fails, the size is still
    // told.
    std::vector<BYTE> start(static_cast<std::size_t>(std::min<std::uint64_t>(volume.size(), 1 << 20)));
    if (volume.read(0, start) != 0) return text;
    const bool isBlank = std::ranges::all_of(start, [](BYTE byte) { return byte == 0; });
    // The two bytes are the signature at the end of a boot sector, which disks with a partition
    // table carry. The size is tested first because a very small device may have no such bytes.
    const bool hasTable = start.size() > 512 && start[510] == 0x55 && start[511] == 0xAA;
    return text + (isBlank    ? ", nothing at its beginning"
                   : hasTable ? " with partitions"
                              : " with other data");
}

// A person answers with one of the words, or with its first letter.
struct Choice {
    std::string_view word;
    Rc means;
};

// Asks until the input fits a word. The end of input counts as a wish to stop, so that a closed
// terminal can't keep the loop going.
Rc askFor(Console& console, std::string question, std::initializer_list<Choice> choices) {
    const char* before = " (";
    // The exchange gives " (" for the first word and ", " for the later ones, so that the question
    // ends like "Go on? (yes, no, quit)".
    for (const Choice& choice : choices) question.append(std::exchange(before, ", ")).append(choice.word);
    question += ')';
    while (true) {
        const std::optional<std::string> typed = console.ask(question);
        if (!typed) return rc::abortedByUser;
        // The first word that fits wins. Where "no" and "none" are both offered, their order in
        // the list therefore decides what an "n" means.
        for (const Choice& choice : choices)
            if (isShortFor(*typed, choice.word)) return choice.means;
    }
}

Rc answerWait(Console& console, const QzcTaskletMsgWait& question) {
    if (!console.isAttended()) return answer::askForVolume;  // which waits
    const std::string volume = toUtf8(question.volumes[1]);
    return askFor(console,
                  formatNarrow("%s needs a volume%s that the server has to mount first. Wait for it?",
                               shownPath(question.names), volume.empty() ? volume : " (" + volume + ")"),
                  {{"yes", answer::askForVolume},
                   {"no", answer::skipObject},
                   {"all", answer::waitForVolume},
                   {"none", answer::skipAll},
                   {"quit", rc::abortedByUser}});
}

}  // namespace

Detail wantedDetail() {
    const Options options = optGetCurrentOptions();
    const auto given = [&](OptionId id) { return options->setBy[static_cast<std::size_t>(id)] != 0; };
    if (!options->verbose) return Detail::quiet;
    // The flag alone can't tell a default from a wish. Verbose that is on without having been set
    // by anything is the usual detail; only when it was given are single objects named.
    return given(OptionId::verbose) ? Detail::verbose : Detail::usual;
}

Rc RunOutput::ccOutputProgress(const QzcStatusBlock& block) {
    // Comes before the test for quiet, so that a quiet run can be stopped too.
    if (stopped_ || !console_.goesOn(block)) return rc::abortedByUser;
    if (detail_ == Detail::quiet) return {};
    std::string now;
    // The last worker that has a name is the one shown.
    for (const QzcMiniStat& worker : block.workers)
        if (!worker.names.ll.empty()) now = shownPath(worker.names);
    // An example for the sum below: 50 bytes were transferred, 30 of them compressed from 100, and
    // 50 + 100 - 30 = 120 bytes are done. The minimum keeps the subtraction from taking off more
    // than was transferred when the compressed count is ahead of it.
    const TaskletCounters& total = block.total;
    // Compressed data is less than what it stands for.
    const std::uint64_t done = total.bytesKnown + total.bytesTransferred + total.bytesPreCompress -
                               std::min(total.bytesPostCompress, total.bytesTransferred);
    std::string line = shownSize(done);
    // Until all is planned the figure expected beforehand has to do. If that is zero, or if more
    // is done than was planned, neither a total nor a remaining time is shown, and planned - done
    // can't wrap around.
    const std::uint64_t planned = block.allPlanned ? total.bytesPlanned : expected_.load();
    if (done < planned) {
        line += " of " + shownSize(planned);
        constexpr double longEnough = 1e6;
        // The elapsed time is in microseconds, so the estimate starts after one second. If 200 of
        // 600 bytes took 10 s, the other 400 need 10 * 400 / 200 = 20 s, shown as "0:20 left".
        // Without done > 0 this would divide by zero.
        if (done > 0 && block.elapsedTime > longEnough)
            line += ", " +
                    shownTime(block.elapsedTime / 1e6 * static_cast<double>(planned - done) /
                              static_cast<double>(done)) +
                    " left";
    }
    // Bytes times 1e6 over microseconds gives bytes per second; a call before any time has passed
    // shows a rate of zero.
    const double rate = block.elapsedTime > 0 ? static_cast<double>(done) * 1e6 / block.elapsedTime : 0;
    console_.progress(formatNarrow("%s, %s files, %s/s  %s", line,
                                   utFormatUInt32(std::max(total.objectsInspected, total.objectsSent)),
                                   shownSize(static_cast<std::uint64_t>(rate)), now));
    return {};
}

// Five lines that matter. With VERBOSE the run's own statistics follow.
void RunOutput::ccOutputFinalStats(const QzcStatusBlock& block) {
    // An archive run counts the files it deleted here apart from those it sent, so both are added,
    // as for "Archived:" below. This stands before the return for other details, so that it is set
    // in a quiet run as well.
    restored_ =
        block.total.objectsSent + (block.operation == RunKind::archive ? block.total.objectsDeleted : 0);
    console_.endProgress();
    console_.ended(block);
    // These two complaints are made in every detail, since they stand for failures that were
    // counted instead of told.
    if (alsoDenied_ > 0)
        console_.complain(formatNarrow("So it is with %s more files in the same folders; %s names them.",
                                       utFormatUInt32(alsoDenied_),
                                       typedPathOf(optGetCurrentOptions()->errorLogName)));
    // tellFailure names no more than the first three. With ten paths in the set this line speaks
    // of seven others.
    if (withoutRoom_.size() > enoughNames)
        console_.complain(formatNarrow("So it is with %s others; %s names them.",
                                       utFormatUInt64(withoutRoom_.size() - enoughNames),
                                       typedPathOf(optGetCurrentOptions()->errorLogName)));
    if (detail_ != Detail::usual) return;
    const TaskletCounters& total = block.total;
    const bool brings = isOneOf(block.operation, RunKind::restore, RunKind::retrieve, RunKind::nasRestore);
    const auto line = [this](std::string_view what, const auto& value) {
        console_.say(formatNarrow("%-17s %s", what, value));
    };
    // If dedup[0] is 100 and dedup[1] is 40, 60 were stored already. The comparison leaves the
    // line out when nothing was saved and keeps the unsigned difference from wrapping around.
    const auto sent = [&] {
        if (total.dedup[0] > total.dedup[1])
            line("Stored already:", shownSize(total.dedup[0] - total.dedup[1]));
        // When files were left out for want of room, the label no longer claims that everything
        // was stored.
        line(withoutRoom_.empty() ? "Sent and stored:" : "Sent:", shownSize(total.bytesTransferred));
    };
    const std::string seconds = formatNarrow("%.1f s", block.elapsedTime / 1e6);
    if (brings) {
        line("Restored:", utFormatUInt32(total.objectsSent));
        line("Received:", shownSize(total.bytesTransferred));
        line("Time:", seconds);
        line("Backups:", store_);
        // If nothing was restored, no place is named. An empty destination means that each object
        // went back to where it came from.
        if (total.objectsSent != 0)
            line("Restored to:", destination_.empty() ? std::string("where it was") : destination_);
    } else if (isOneOf(block.operation, RunKind::deleteObjects, RunKind::updateObjects, RunKind::expire)) {
        if (total.objectsDeleted != 0) line("Deleted:", utFormatUInt32(total.objectsDeleted));
        if (total.objectsExpired != 0) line("As if deleted:", utFormatUInt32(total.objectsExpired));
        if (total.objectsUpdated != 0) line("Changed:", utFormatUInt32(total.objectsUpdated));
        line("Backups:", store_);
    } else if (block.operation == RunKind::archive) {
        line("Archived:", utFormatUInt32(total.objectsSent + total.objectsDeleted));
        if (total.objectsDeleted != 0) line("Deleted here:", utFormatUInt32(total.objectsDeleted));
        sent();
        line("Time:", seconds);
        line("Archives:", store_);
    } else {
        line("Looked at:", utFormatUInt32(total.objectsInspected));
        std::string changed = toUtf8(utFormatUInt32(total.objectsSent));
        // What is gone here or excluded now is no changed file, so it follows in brackets and
        // isn't added to the number before it.
        if (const std::uint32_t gone = total.objectsExpired + total.objectsDeleted; gone != 0)
            changed += formatNarrow(" (%s gone or excluded now)", utFormatUInt32(gone));
        line("New or changed:", changed);
        sent();
        // A file that changed while it was read may have been sent more often than it saved.
        if (total.subfileObjects != 0 && total.subfileBaseBytes > total.bytesPreCompress)
            line("Saved:", formatNarrow("%s, because only what has changed in %s files was sent",
                                        shownSize(total.subfileBaseBytes - total.bytesPreCompress),
                                        utFormatUInt32(total.subfileObjects)));
        line("Time:", seconds);
        line("Backups:", store_);
    }
    if (vanished_ > 0) line("Gone meanwhile:", utFormatUInt32(vanished_));
    // Files that vanished meanwhile have a line of their own and are taken off the failures: 5
    // failures of which 3 vanished give "Failed: 2". If all of them vanished, the line is left
    // out.
    const std::uint32_t failed = total.objectsFailed + refused_;
    if (failed > vanished_) line("Failed:", utFormatUInt32(failed - vanished_));
    if (stopped_ && isOneOf(block.operation, RunKind::incremental, RunKind::selective))
        console_.noteKept(total.objectsSent);
}

// tellFailure looks for the shown path of an object in this set, so the typed form is kept,
// without a slash at its end: "docs/" is entered as "docs". A lone "/" stays, since nothing would
// be left of it.
void RunOutput::expect(std::u16string_view path) {
    std::string typed = typedPathOf(path);
    if (typed.size() > 1 && typed.ends_with('/')) typed.pop_back();
    named_.insert(std::move(typed));
}

void RunOutput::tellObject(const ObjectNames& names) {
    if (detail_ == Detail::verbose && !names.ll.empty()) console_.say(shownPath(names));
}

void RunOutput::tellSent(const QzcTaskletMsgSent& sent) {
    tellObject(sent.names);
    // The hint is given once in a run at most. The flag is set only when there was a text, so a
    // folder with nothing to tell leaves it to the next one. As soon as it is set, the text is no
    // longer made.
    if (toldOfReadable_ || !sent.isDirectory) return;
    const std::string text = readableFilesText(sent.names);
    toldOfReadable_ = !text.empty();
    if (toldOfReadable_) console_.say(text);
}

void RunOutput::tellReopen(const QzcTaskletMsgReopen& news) {
    constexpr std::int32_t withoutEnd = 9999;
    const std::int32_t minutes = optGetCurrentOptions()->commRestartDuration;
    // lostSessions_ counts the sessions that are away at the moment. If two are lost and both come
    // back, only the step from 0 to 1 and that from 1 to 0 say something. The && lets the counter
    // move only for its own kind of news.
    if (news.subKind == QzcTaskletMsgReopen::begins && lostSessions_++ == 0)
        console_.say("The connection to the server is lost; trying again " +
                     (minutes == withoutEnd ? "until it answers."
                                            : formatNarrow("for %d minute%s at most (COMMRESTARTDURATION).",
                                                           minutes, minutes == 1 ? "" : "s")));
    if (news.subKind == QzcTaskletMsgReopen::tells && detail_ != Detail::quiet)
        console_.progress("The server is called again in " + toUtf8(news.reason));
    if (news.subKind == QzcTaskletMsgReopen::waits) console_.say("The server asked to be called anew.");
    if (news.subKind == QzcTaskletMsgReopen::ended && --lostSessions_ == 0) console_.say("Connected again.");
    // Setting the counter to zero makes the first failure speak for all lost sessions; the next
    // one finds zero and stays silent.
    if (news.subKind == QzcTaskletMsgReopen::failed && std::exchange(lostSessions_, 0) > 0)
        console_.complain("The server did not answer again, and what is left of this run fails.");
}

// Goes from what ends the run, through what is only counted, to what is told of a single file. The
// order carries meaning: a return further up keeps a path out of told_ and away from the lines
// below.
void RunOutput::tellFailure(Rc rc, const ObjectNames& names, RunKind run, std::uint32_t minutes) {
    const std::string path = shownPath(names);
    // Comes before all returns, so that the console also knows of the failures that are never
    // shown.
    console_.noteFailure(rc, names);
    if (rc == rc::vmBackupFailed || rc == rc::writersFailed) return;  // what was wrong has been said
    // A file that is missing here says nothing of the disk with the backups, and asking that one takes time.
    const bool isMissingHere = rc == rc::notFound && isOneOf(run, RunKind::incremental, RunKind::incrByDate,
                                                             RunKind::selective, RunKind::archive);
    if (console_.isStoreLost(isMissingHere ? rc::success : rc)) {
        // The next progress call or message sees this and ends the run.
        stopped_ = true;
        return;
    }
    if (rc == rc::noServerSpace) {  // smaller ones may fit; the run ends where they don't
        // Said before the path is entered, so that it comes once and ahead of the names.
        if (withoutRoom_.empty()) console_.complain("No room is left for backups " + store_ + ".");
        // A path that fails again is neither logged nor named a second time.
        if (!withoutRoom_.insert(path).second) return;
        (void)errorLogWrite(path + " is not stored: no room was left for it.");
        if (withoutRoom_.size() <= enoughNames && !path.ends_with("/*"))
            console_.complain(path + " is not stored.");
        return;
    }
    if (rc == rc::snapshotLost) {  // nothing more can be read from it
        // Several failures can come from the same lost snapshot; the exchange lets only the first
        // of them speak.
        if (!stopped_.exchange(true))
            console_.complain(
                "The snapshot that the backup reads from is gone: somebody removed it, or its disk "
                "is full. The backup ends here.");
        return;
    }
    const bool named = named_.contains(path);
    if (rc == rc::notDiskFile && !named && detail_ != Detail::verbose) return;  // every home has some
    // What programs make and remove while a backup runs is no news.
    const bool follows = isOneOf(run, RunKind::incremental, RunKind::selective) && !allNamed_;
    // Only for backups, and not for what somebody named or for a verbose run: those go on and are
    // told. The summary shows the counter as "Gone meanwhile:" and takes it off the failures.
    if (rc == rc::notFound && follows && !named && detail_ != Detail::verbose) return void(++vanished_);
    // From here on each path is told once, whatever else fails with it later.
    if (!told_.insert(path).second) return;
    const bool isExcluded = rc == rc::excludedFromBackup;
    const bool isOfNone = rc == rc::commandBeforeFailed;  // nothing was looked for
    // What was asked for by name and not stored or restored is also noted apart: as left out if it
    // is excluded, as missing for any other reason.
    if ((named || allNamed_) && !isOfNone) isExcluded ? console_.noteLeftOut() : console_.noteMissing();
    if (rc == rc::encryptionKeyMissing || rc == rc::encryptionKeyWrong) {  // of all files alike
        // "None of these keys" makes sense only if somebody is there and has not declined to type
        // one. If noKey_ is set, the text says what can't be done without a key.
        const bool isWrong = rc == rc::encryptionKeyWrong && console_.isAttended() && !noKey_;
        // Told once in a run, though each encrypted file fails with the same code. The path in the
        // text is merely the first one met.
        if (!std::exchange(toldOfKey_, true))
            console_.fail(isWrong ? "None of these keys opens " + path +
                                        ", nor what else was encrypted with the same one."
                          : console_.isAttended()
                              ? "Without the key nothing that is encrypted can be read or stored."
                              : "What is encrypted needs its key, and nobody is here to type it. "
                                "In a terminal this command asks for it.");
        return;
    }
    if (!console_.tellsFailures()) return;
    if (isExcluded)
        console_.complain(excludedText(path, run));
    else
        tellReason(rc, path);
    if (rc == rc::fileSpaceWaits && minutes != 0)
        console_.complain(formatNarrow("It will be in %u minutes.", minutes));
}

// What keeps people from a folder's first file keeps them from the others; and backups go by whole folders.
void RunOutput::tellReason(Rc rc, const std::string& path) {
    // denied_ holds different sorts of keys: a folder, the place of a missing disk, or an empty
    // text for what concerns the run as a whole. The first failure with a key is told in full;
    // later ones for a folder or a disk raise alsoDenied_, while those under the empty text are
    // dropped without being counted.
    const bool concernsAll = rc == rc::objectHeld || rc == rc::backupInUse;  // of an archive, of a machine
    if (concernsAll && !denied_.insert("").second) return;
    Machine* const machine = current<Machine>();
    // Without a current machine, or if no missing disk is found for the path, this falls through
    // to the ordinary text.
    if (rc == rc::fileSystemUnusable && machine) {
        const std::string disk = machine->mounts().missingOne(path);
        if (!disk.empty() && !denied_.insert(disk).second) return void(++alsoDenied_);
        if (!disk.empty())
            return console_.complain(
                "No disk is mounted at " + disk +
                ", where one was. Mount one there, or name another folder to restore into.");
    }
    constexpr Rc ofFolders[] = {rc::accessDenied,  rc::readOnlyFileSystem,   rc::directoryExpected,
                                rc::folderNotMade, Rc(abortReason::noMatch), rc::versionGone};
    const bool concernsFolder = std::ranges::find(ofFolders, rc) != std::end(ofFolders);
    // What should have been a folder fails for all that lies below it. After /a/b is entered here,
    // a failure of /a/b/c finds its folder /a/b in the set and is only counted.
    if (rc == rc::directoryExpected) denied_.insert(path);
    // If access to /a/b/x and then to /a/b/y is denied, the first is told and enters /a/b, and the
    // second raises the counter by one. Failures that don't concern a folder skip the set and are
    // told each time.
    if (concernsFolder && !denied_.insert(path.substr(0, path.rfind('/'))).second)
        ++alsoDenied_;
    else
        console_.complain(failureText(rc, path, Issue::shown));
}

Rc RunOutput::answerExisting(const QzcTaskletMsgFileError& question) {
    const std::string name = typedPathOf(question.displayName);
    const std::string device = describeDevice(name);
    // The question also comes for files whose date and size match. Then "exists" with two equal
    // descriptions would puzzle people, so another text says that the content differs.
    const bool looksSame =
        question.localDate == question.serverDate && question.localSize == question.serverSize;
    if (!console_.isAttended()) {
        console_.warn(
            name +
            " exists and stays as it is, and so do others that have changed. -replace=all replaces them.");
        return answer::noToAll;
    }
    // Used only for files; for a device its description takes this place in the question.
    const std::string here =
        formatNarrow("%s, %s", dateToString(question.localDate), shownSize(question.localSize));
    // All three texts take the same four values in the same order: the name, what is here, and the
    // date and size of what is stored. A new wording has to keep to that, since one list of
    // arguments serves them all.
    return askFor(
        console_,
        formatNarrow(!device.empty() ? "All that is on %s will be lost: %s. The image is of %s, %s. Go on?"
                     : looksSame
                         ? "%s has changed since the backup, but for its date and size: here %s; in the "
                           "backup %s, %s. Replace it?"
                         : "%s exists: here %s; in the backup %s, %s. Replace it?",
                     name, device.empty() ? here : device, dateToString(question.serverDate),
                     shownSize(question.serverSize)),
        {{"yes", answer::replace},
         {"no", answer::skipThis},
         {"all", answer::yesToAll},
         {"none", answer::noToAll},
         {"quit", rc::abortedByUser}});
}

Rc RunOutput::answerDenied(const QzcTaskletMsgFileError& question) {
    // An own file gets one retry unasked. If it is denied again, its name is in forced_ already
    // and the question follows. The owner is tested first, so that the files of others are never
    // entered.
    const std::string name = typedPathOf(question.displayName);
    // Replacing it was agreed to, and a file that its owner made read-only, as git does, is no
    // reason to ask again.
    if (isOwn(name) && forced_.insert(name).second) return answer::retry;
    // told_ is the set that tellFailure uses too, so a path entered here isn't explained again
    // there. The answer is for this file alone, and the next one is judged anew.
    if (!console_.isAttended()) {
        if (told_.insert(name).second) tellReason(rc::accessDenied, name);
        return answer::skip;
    }
    return askFor(console_, name + " can't be written: access was denied.",
                  {{"skip", answer::skip},
                   {"retry", answer::retry},
                   {"none", answer::noToAll},
                   {"quit", rc::abortedByUser}});
}

// Yes or no to a text. Nobody there means no.
Rc RunOutput::answerPlain(const QzcTaskletMsg& question) {
    // Without a text there is nothing that a person could agree to, so it counts as a no.
    if (question.text.empty()) return answer::skip;
    const std::string text = toUtf8(question.text);
    if (!console_.isAttended()) {
        console_.say(text);
        return answer::skip;
    }
    return askFor(console_, text, {{"yes", rc::success}, {"no", answer::skip}});
}

Rc RunOutput::answerKey(QzcTaskletMsgKey& question) {
    // After somebody has declined once, no further file of this run asks for a key.
    if (noKey_ || !console_.isAttended()) return rc::encryptionKeyMissing;
    // What a backup has written down itself is nothing that people know by its name.
    std::string what = shownPath(question.names);
    if (what.starts_with("/velk.sys/")) what = "the backups " + store_;
    // A wrong letter in a new key would lock the backup for ever.
    const auto ask = [&] {
        return question.msgID == TaskletMsgId::keyWanted
                   ? console_.askNewKey("Choose a key for what is encrypted, and keep it well:")
                   : console_.askSecret("Encryption key of " + what + ":");
    };
    std::optional<Secret> typed = ask();
    while (typed && typed->size() > longestKeyText) {
        console_.say(formatNarrow("A key has at most %zu letters.", longestKeyText));
        typed = ask();
    }
    noKey_ = !typed || typed->empty();
    // The run can have been stopped while the question stood there. Then the empty input means
    // that stop and not that the key is unknown.
    if (noKey_) return stopped_ ? rc::abortedByUser : rc::encryptionKeyMissing;
    question.key = *typed;
    // wrongKey compares its path with this one to tell a mistyped key from data under another key.
    // The name is made anew because what may have been replaced above.
    keyTypedFor_ = shownPath(question.names);
    return {};
}

Rc RunOutput::ccOutputMsg(const QzcStatusBlock& block, QzcTaskletMsg& message) {
    if (stopped_) {
        // Set in both places, for callers that read the answer and for those that go by the return
        // code.
        message.answer = rc::abortedByUser;
        return rc::abortedByUser;
    }
    // The casts below are unchecked: the number alone decides which type a message is taken for. A
    // new case has to cast to the type that is really sent under its number.
    switch (message.msgID) {
        case TaskletMsgId::failed:
        case TaskletMsgId::restoreFailed:
        case TaskletMsgId::dataUnavailable:
        case TaskletMsgId::fileReadonly:
        case TaskletMsgId::objectFailed: {
            // The field detail is handed on as minutes; tellFailure reads it only for
            // fileSpaceWaits.
            const auto& failure = static_cast<const QzcTaskletMsgFailed&>(message);
            const bool deletes = isOneOf(block.operation, RunKind::deleteObjects, RunKind::expire);
            // Handled here because tellFailure would say that there is no room for backups, which
            // is not what a deletion is about.
            if (deletes && failure.failure == rc::noServerSpace) {
                console_.noteFailure(failure.failure, failure.names);
                console_.say(shownPath(failure.names) +
                             " is not deleted: even that needs some room on the disk.");
                break;
            }
            // Logged and counted already.
            tellFailure(failure.failure, failure.names, block.operation, failure.detail);
            break;
        }
        case TaskletMsgId::sent:
            tellSent(static_cast<const QzcTaskletMsgSent&>(message));
            break;
        case TaskletMsgId::restored:
            tellObject(static_cast<const QzcTaskletMsgName&>(message).names);
            break;
        case TaskletMsgId::reopen:
        case TaskletMsgId::restoreReopen:
            tellReopen(static_cast<const QzcTaskletMsgReopen&>(message));
            break;
        case TaskletMsgId::fileExists:
            // If no answer is wanted, the message passes without a line and its answer stays as it
            // was. The same holds for the next two questions.
            if (message.wantsAnswer)
                message.answer = answerExisting(static_cast<const QzcTaskletMsgFileError&>(message));
            break;
        case TaskletMsgId::accessDenied:
            if (message.wantsAnswer)
                message.answer = answerDenied(static_cast<const QzcTaskletMsgFileError&>(message));
            break;
        case TaskletMsgId::wait:
        case TaskletMsgId::restoreWait:
            if (message.wantsAnswer)
                message.answer = answerWait(console_, static_cast<const QzcTaskletMsgWait&>(message));
            break;
        case TaskletMsgId::wrongKey:
            // Whoever declined to type a key is not told in addition that a key is wrong.
            if (noKey_) break;
            console_.say(
                shownPath(static_cast<const QzcTaskletMsgName&>(message).names) == keyTypedFor_
                    ? "That key is wrong."
                    : "This was encrypted with another key than those that are known here: an earlier or a "
                      "later one, or another computer's.");
            break;
        case TaskletMsgId::keyWanted:
        case TaskletMsgId::restoreKeyWanted:
            message.answer = answerKey(static_cast<QzcTaskletMsgKey&>(message));
            break;
        case TaskletMsgId::destinationLarger:
            console_.say(
                "The destination is larger than the volume was: " +
                toUtf8(utFormatByteCount(static_cast<const QzcTaskletMsgNamePrompt&>(message).size)) +
                " of it stay unused.");
            message.answer = {};
            break;
        case TaskletMsgId::dataSkipped: {
            const std::string path = shownPath(static_cast<const QzcTaskletMsgFailed&>(message).names);
            console_.warn(nlMsgText(14988, path, "", ""));
            break;
        }
        case TaskletMsgId::keyCheckSkipped: {
            const std::string path = shownPath(static_cast<const QzcTaskletMsgName&>(message).names);
            console_.warn(failureText(rc::encryptionKeyUnproven, path, Issue::shown));
            break;
        }
        case TaskletMsgId::backupsetVolume: {
            auto& question = static_cast<QzcTaskletMsgBackupset&>(message);
            const std::optional<std::string> typed = console_.askName(formatNarrow(
                "Where is file %u of the backup set? (a path; nothing ends)", question.volume.requestFlag));
            // An empty input leaves a name that the question already had, and the run goes on with
            // it. Only if there is none even then is the run aborted.
            if (typed && !typed->empty()) question.volume.name = windowsPathOf(*typed);
            message.answer = question.volume.name.empty() ? rc::abortedByUser : rc::success;
            break;
        }
        case TaskletMsgId::archiveDeleteConfirm:
        case TaskletMsgId::backupDeleteConfirm:
            message.answer = {};  // it was agreed to before the command began
            break;
        case TaskletMsgId::diskFull: {
            auto& failure = static_cast<QzcTaskletMsgFailedPrompt&>(message);
            const std::string path = shownPath(failure.names);
            // More room would not help this file, so nobody is asked and the run goes on with the
            // next one.
            if (failure.failure == rc::fileTooLarge) {  // others fit
                console_.say(failureText(failure.failure, path, Issue::shown));
                message.answer = answer::skip;
                break;
            }
            const std::string what =
                (failure.failure == rc::quotaExceeded ? "Your quota on that disk is used up: "
                                                      : "The disk is full: ") +
                path + " could not be written. Make room there";
            if (console_.isAttended()) {
                message.answer = askFor(
                    console_, what + ", and try again?",
                    {{"again", answer::retry}, {"skip", answer::skipped}, {"quit", rc::abortedByUser}});
                // A try that is repeated is no failure yet; the mark keeps it from being counted.
                failure.notCounted = message.answer == answer::retry;
                break;
            }
            // With nobody there to make room a retry would fail again, so the run is aborted and
            // the way to resume it is named.
            console_.say(what + "; 'zarc restart restore' goes on then.");
            message.answer = rc::abortedByUser;
            break;
        }
        case TaskletMsgId::status: {
            // Messages about the journal appear only in a verbose run, the other status texts in
            // all but a quiet one.
            const bool isDetail = message.statusKind == static_cast<std::uint16_t>(StatusKind::journalBackup);
            if (!message.text.empty() && detail_ != Detail::quiet &&
                (!isDetail || detail_ == Detail::verbose))
                console_.say(message.text);
            break;
        }
        default:
            // Messages without a case of their own still get an answer if they want one, so that
            // their sender isn't left without; the others are just shown.
            if (message.wantsAnswer)
                message.answer = answerPlain(message);
            else if (!message.text.empty())
                console_.say(message.text);
            break;
    }
    // Returned even if the answer was to quit: the decision travels in message.answer, and the
    // return code tells only of a run that had been stopped before.
    return {};
}

}  // namespace zar
