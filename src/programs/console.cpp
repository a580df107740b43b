#include "programs/console.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/messages/print.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "filedata/codes.h"
#include "filespace/codes.h"
#include "image/codes.h"
#include "localdb/codes.h"
#include "platform/files/home.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/text.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/mounts.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"
#include "reduction/codes.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/transport/comm_info.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "status/codes.h"
#include "status/restore_event.h"
#include "status/return_code_messages.h"
#include "status/status_block.h"
#include "status/tasklet_status.h"
#include "storage/codes.h"
#include "system/codes.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

constexpr MessageNumber nothingFound = 1302;  // of what was named: exit status 8

// At most so many letters.
std::string_view cut(std::string_view text, std::size_t letters) {
    const auto begins = [](char byte) { return (byte & 0xC0) != 0x80; };
    std::size_t end = 0;
    for (; end < text.size(); ++end)
        if (begins(text[end]) && letters-- == 0) break;
    return text.substr(0, end);
}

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
    if (volume.open(path, RawVolume::Access::read) != 0 || !volume.isDevice()) return {};
    const std::string fileSystem = volume.fileSystem(), text = shownSize(volume.size());
    if (!fileSystem.empty()) return text + " with a file system (" + fileSystem + ")";
    std::vector<BYTE> start(static_cast<std::size_t>(std::min<std::uint64_t>(volume.size(), 1 << 20)));
    if (volume.read(0, start) != 0) return text;
    const bool isBlank = std::ranges::all_of(start, [](BYTE byte) { return byte == 0; });
    const bool hasTable = start.size() > 512 && start[510] == 0x55 && start[511] == 0xAA;
    return text + (isBlank    ? ", nothing at its beginning"
                   : hasTable ? " with partitions"
                              : " with other data");
}

std::string utf8Of(char32_t character) {
    if (character < 0x10000) return toUtf8(std::u16string(1, static_cast<char16_t>(character)));
    const char32_t above = character - 0x10000;
    return toUtf8(std::u16string{static_cast<char16_t>(0xD800 + (above >> 10)),
                                 static_cast<char16_t>(0xDC00 + (above & 0x3FF))});
}

void showQuestion(std::string_view question) {
    const std::string shown = withoutControls(question, "\n\t") + ' ';
    std::fwrite(shown.data(), 1, shown.size(), stdout);
    std::fflush(stdout);
}

}  // namespace

Detail wantedDetail() {
    const Options options = optGetCurrentOptions();
    const auto given = [&](OptionId id) { return options->setBy[static_cast<std::size_t>(id)] != 0; };
    if (!options->verbose) return Detail::quiet;
    return given(OptionId::verbose) ? Detail::verbose : Detail::usual;
}

bool Console::isAttended() const {
    return inputIsTerminal();
}

void Console::endProgress() {
    const std::lock_guard lock(screen_);
    if (!std::exchange(shown_, false)) return;
    std::fputs("\r\033[K", stdout);  // and all behind it in the line
    std::fflush(stdout);
}

void Console::progress(std::string_view text) {
    if (!outputTakesCodes()) return;
    const std::lock_guard lock(screen_);
    endProgress();
    const std::string line = withoutControls(cut(text, outputWidth() - 1));
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
    shown_ = true;
}

void Console::say(std::string_view text) {
    const std::lock_guard lock(screen_);
    endProgress();
    std::string line = outputIsTerminal() ? withoutControls(text, "\n\t") : std::string(text);
    if (!line.ends_with('\n')) line += '\n';
    psFputs(line, stdout);
}

void Console::say(std::u16string_view text) {
    say(toUtf8(text));
}

void Console::fail(Rc rc, std::u16string_view name) {
    if (isStoreLost(rc)) return;
    failed_ = true;
    constexpr MessageNumber unknownError = 11574;
    const std::string text = failureText(rc, typedPathOf(name), Issue::logged);
    const std::string advice = adviceFor(rc);
    if (advice.empty() || QzcRCMap::ccMap(rc) != unknownError) say(text);
    if (!advice.empty()) say(advice);
}

void Console::fail(std::string_view text) {
    failed_ = true;
    say(text);
}

void Console::failMissing(std::string_view text) {
    raiseGlobalRC(nothingFound);
    fail(text);
}

void Console::noteStore(std::string folder) {
    const std::lock_guard lock(screen_);
    store_ = std::move(folder);
}

bool Console::isStoreLost(Rc rc) {
    constexpr Rc ofStore[] = {rc::serverAborted, rc::noServerSpace, rc::notFound, rc::ioFailure,
                              rc::crcMismatch,   rc::dbCannotOpen,  rc::dbCorrupt};
    const std::lock_guard lock(screen_);
    if (storeLost_ || store_.empty() || std::ranges::find(ofStore, rc) == std::end(ofStore))
        return storeLost_;
    storeLost_ = !diskAnswers(store_ + "/key") && !lacksKey(store_);
    if (storeLost_) fail(KnownStores::failedDiskText(store_));
    return storeLost_;
}

void Console::noteLeftOut() {
    raiseGlobalRC(somethingLeftOut);
}

void Console::conclude(Rc rc) {
    if (rc.ok() && told_.contains(rc::volumeInUse.number())) return say(adviceFor(rc::volumeInUse));
    if (rc.ok() || failed_) return;
    if (told_.contains(rc::noServerSpace.number())) rc = rc::noServerSpace;  // which may have ended the run
    if (rc == rc::abortedByUser)
        return say(kept_ == 0 ? "Stopped. What was finished is safe."
                              : formatNarrow(
                                    "Stopped. %s files and folders are stored, each of them whole. The next "
                                    "backup goes on with the others.",
                                    utFormatUInt32(kept_)));
    if (!told_.contains(rc.number())) return fail(rc, u"");
    if (const std::string advice = adviceFor(rc); !advice.empty()) say(advice);
}

void Console::beginAnew() {
    failed_ = storeLost_ = false;
    told_.clear();
}

std::optional<std::string> Console::readLine(bool echo) {
    if (!isAttended()) return std::nullopt;
    std::string line;
    KeyInput keys;
    while (const auto key = keys.next()) {
        if (*key == U'\r' || *key == U'\n') {
            std::fputc('\n', stdout);
            return line;
        }
        const bool ends = *key == 3 || (*key == 4 && line.empty());  // Ctrl-C, Ctrl-D
        if (ends) {
            std::fputc('\n', stdout);
            return std::nullopt;
        }
        if (*key == 8 || *key == 127) {
            while (!line.empty() && (line.back() & 0xC0) == 0x80) line.pop_back();
            if (!line.empty()) line.pop_back();
            if (echo) std::fputs("\b \b", stdout);
        } else if (*key != 0) {
            const std::string typed = utf8Of(*key);
            line += typed;
            if (echo) std::fputs(typed.c_str(), stdout);
        }
        std::fflush(stdout);
    }
    return std::nullopt;
}

std::optional<std::string> Console::ask(std::string_view question) {
    endProgress();
    showQuestion(question);
    return readLine(true);
}

std::optional<Secret> Console::askSecret(std::string_view question) {
    if (!isAttended()) return std::nullopt;
    endProgress();
    showQuestion(question);
    std::optional<std::string> line = readLine(false);
    if (!line) return std::nullopt;
    Secret secret{std::string_view(*line)};
    wipe(line->data(), line->size());
    return secret;
}

std::optional<Secret> Console::askNewSecret(std::string_view question) {
    while (true) {
        std::optional<Secret> first = askSecret(question);
        if (!first) return std::nullopt;
        if (first->empty()) {
            say("Nothing was typed, and nothing is no protection.");
            continue;
        }
        const std::optional<Secret> again = askSecret("The same again:");
        if (!again) return std::nullopt;
        if (*first == *again) return first;
        say("The two differ.");
    }
}

// --- A run ---

Rc RunOutput::ccOutputProgress(const QzcStatusBlock& block) {
    if (stopped_ || !console_.goesOn(block.total)) return rc::abortedByUser;
    if (detail_ == Detail::quiet) return {};
    std::string now;
    for (const QzcMiniStat& worker : block.workers)
        if (!worker.names.ll.empty()) now = shownPath(worker.names);
    const TaskletCounters& total = block.total;
    // Compressed data is less than what it stands for.
    const std::uint64_t done = total.bytesTransferred + total.bytesPreCompress -
                               std::min(total.bytesPostCompress, total.bytesTransferred);
    std::string line = shownSize(done);
    if (block.allPlanned && done < total.bytesPlanned) {
        line += " of " + shownSize(total.bytesPlanned);
        constexpr double longEnough = 1e6;
        if (done > 0 && block.elapsedTime > longEnough)
            line += ", " +
                    shownTime(block.elapsedTime / 1e6 * static_cast<double>(total.bytesPlanned - done) /
                              static_cast<double>(done)) +
                    " left";
    }
    const double rate = block.elapsedTime > 0 ? static_cast<double>(done) * 1e6 / block.elapsedTime : 0;
    console_.progress(formatNarrow("%s, %s files, %s/s  %s", line,
                                   utFormatUInt32(std::max(total.objectsInspected, total.objectsSent)),
                                   shownSize(static_cast<std::uint64_t>(rate)), now));
    return {};
}

// Five lines that matter. With VERBOSE the run's own statistics follow.
void RunOutput::ccOutputFinalStats(const QzcStatusBlock& block) {
    console_.endProgress();
    if (alsoDenied_ > 0)
        console_.say(formatNarrow("So it is with %s more files in the same folders; %s names them.",
                                  utFormatUInt32(alsoDenied_),
                                  typedPathOf(optGetCurrentOptions()->errorLogName)));
    if (detail_ != Detail::usual) return;
    const TaskletCounters& total = block.total;
    const bool brings = isOneOf(block.operation, RunKind::restore, RunKind::retrieve);
    const auto line = [this](std::string_view what, const auto& value) {
        console_.say(formatNarrow("%-17s %s", what, value));
    };
    const auto sent = [&] {
        if (total.dedup[0] > total.dedup[1])
            line("Stored already:", shownSize(total.dedup[0] - total.dedup[1]));
        line(withoutRoom_.empty() ? "Sent and stored:" : "Sent:", shownSize(total.bytesTransferred));
    };
    const std::string seconds = formatNarrow("%.1f s", block.elapsedTime / 1e6);
    if (brings) {
        line("Restored:", utFormatUInt32(total.objectsSent));
        line("Received:", shownSize(total.bytesTransferred));
        line("Time:", seconds);
        line("Backups:", store_);
        if (total.objectsSent != 0)
            line("Restored to:", destination_.empty() ? std::string("where it was") : destination_);
    } else if (block.operation == RunKind::deleteObjects) {
        if (const std::uint32_t gone = total.objectsExpired + total.objectsDeleted; gone != 0)
            line("Deleted:", utFormatUInt32(gone));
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
    if (total.objectsFailed > vanished_) line("Failed:", utFormatUInt32(total.objectsFailed - vanished_));
    if (stopped_ && isOneOf(block.operation, RunKind::incremental, RunKind::selective))
        console_.noteKept(total.objectsSent);
}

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
    if (toldOfReadable_ || !sent.isDirectory) return;
    const std::string text = readableFilesText(sent.names);
    toldOfReadable_ = !text.empty();
    if (toldOfReadable_) console_.say(text);
}

void RunOutput::tellFailure(Rc rc, const ObjectNames& names, RunKind run, std::uint32_t minutes) {
    const std::string path = shownPath(names);
    console_.noteFailure(rc, names);
    if (rc == rc::vmBackupFailed || rc == rc::writersFailed) return;  // what was wrong has been said
    if (console_.isStoreLost(rc)) {
        stopped_ = true;
        return;
    }
    if (rc == rc::noServerSpace) {  // smaller ones may fit; the run ends where they don't
        constexpr std::size_t enoughNames = 3;
        if (withoutRoom_.empty()) console_.say("No room is left for backups " + store_ + ".");
        if (withoutRoom_.size() < enoughNames && withoutRoom_.insert(path).second && !path.ends_with("/*"))
            console_.say(path + " is not stored.");
        return;
    }
    if (rc == rc::snapshotLost) {  // nothing more can be read from it
        if (!stopped_.exchange(true))
            console_.say(
                "The snapshot that the backup reads from is gone: somebody removed it, or its disk "
                "is full. The backup ends here.");
        return;
    }
    const bool named = named_.contains(path);
    if (rc == rc::notDiskFile && !named && detail_ != Detail::verbose) return;  // every home has some
    // What programs make and remove while a backup runs is no news.
    const bool follows = isOneOf(run, RunKind::incremental, RunKind::selective) && !allNamed_;
    if (rc == rc::notFound && follows && !named && detail_ != Detail::verbose) return void(++vanished_);
    if (!told_.insert(path).second) return;
    const bool isExcluded = rc == rc::excludedFromBackup;
    if (named || (allNamed_ && isExcluded)) raiseGlobalRC(isExcluded ? somethingLeftOut : nothingFound);
    if (rc == rc::encryptionKeyMissing) {  // of all files alike
        if (!std::exchange(toldOfKey_, true))
            console_.fail(console_.isAttended()
                              ? "Without the key nothing that is encrypted can be read or stored."
                              : "What is encrypted needs its key, and nobody is here to type it. "
                                "In a terminal this command asks for it.");
        return;
    }
    if (isExcluded)
        console_.say(excludedText(path, run));
    else
        tellReason(rc, path);
    if (rc == rc::fileSpaceWaits && minutes != 0)
        console_.say(formatNarrow("It will be in %u minutes.", minutes));
}

// What keeps people from a folder's first file keeps them from the others.
void RunOutput::tellReason(Rc rc, const std::string& path) {
    const bool concernsAll = rc == rc::objectHeld || rc == rc::backupInUse;  // of an archive, of a machine
    if (concernsAll && !denied_.insert("").second) return;
    Machine* const machine = current<Machine>();
    if (rc == rc::fileSystemUnusable && machine) {
        const std::string disk = machine->mounts().missingOne(path);
        if (!disk.empty() && !denied_.insert(disk).second) return void(++alsoDenied_);
        if (!disk.empty())
            return console_.say("No disk is mounted at " + disk +
                                ", where one was. Mount one there, or name another folder to restore into.");
    }
    constexpr Rc ofFolders[] = {rc::accessDenied, rc::readOnlyFileSystem, rc::directoryExpected,
                                rc::folderNotMade};
    const bool concernsFolder = std::ranges::find(ofFolders, rc) != std::end(ofFolders);
    if (concernsFolder && !denied_.insert(path.substr(0, path.rfind('/'))).second)
        ++alsoDenied_;
    else
        console_.say(failureText(rc, path, Issue::shown));
}

Rc RunOutput::answerExisting(const QzcTaskletMsgFileError& question) {
    dsDate rounded = question.serverDate;  // as vfat keeps it
    rounded.second -= rounded.second % 2;
    const bool sameDate = question.localDate == question.serverDate || question.localDate == rounded;
    const std::string name = typedPathOf(question.displayName);
    const std::string device = describeDevice(name);
    if (device.empty() && sameDate && question.localSize == question.serverSize) return answer::replace;
    if (!console_.isAttended()) {
        console_.say(
            name +
            " exists and stays as it is, and so do others that have changed. -replace=all replaces them.");
        raiseGlobalRC(somethingLeftOut);
        return answer::noToAll;
    }
    while (true) {
        const std::string here =
            formatNarrow("%s, %s", dateToString(question.localDate), shownSize(question.localSize));
        const std::optional<std::string> answer = console_.ask(formatNarrow(
            device.empty() ? "%s exists: here %s; in the backup %s, %s. Replace it?%s"
                           : "All that is on %s will be lost: %s. The image is of %s, %s. Go on?%s",
            name, device.empty() ? here : device, dateToString(question.serverDate),
            shownSize(question.serverSize), " (yes, no, all, none, quit)"));
        if (!answer) return rc::abortedByUser;
        switch (answer->empty() ? 0 : (*answer)[0]) {
            case 'y':
                return answer::replace;
            case 'a':
                return answer::yesToAll;
            case 'q':
                return rc::abortedByUser;
            case 'n':
                return *answer == "none" ? answer::noToAll : answer::skipThis;
            default:
                break;
        }
    }
}

Rc RunOutput::answerDenied(const QzcTaskletMsgFileError& question) {
    const std::string name = typedPathOf(question.displayName);
    // Replacing it was agreed to, and a file that its owner made read-only, as git does, is no
    // reason to ask again.
    if (isOwn(name) && forced_.insert(name).second) return answer::retry;
    if (!console_.isAttended()) {
        if (told_.insert(name).second) tellReason(rc::accessDenied, name);
        return answer::skip;
    }
    while (true) {
        const std::optional<std::string> answer =
            console_.ask(name + " can't be written: access was denied. (skip, retry, none, quit)");
        if (!answer) return rc::abortedByUser;
        switch (answer->empty() ? 0 : (*answer)[0]) {
            case 's':
                return answer::skip;
            case 'r':
                return answer::retry;
            case 'n':
                return answer::noToAll;
            case 'q':
                return rc::abortedByUser;
            default:
                break;
        }
    }
}

// Yes or no to a text. Nobody there means no.
Rc RunOutput::answerPlain(const QzcTaskletMsg& question) {
    if (question.text.empty()) return answer::skip;
    const std::string text = toUtf8(question.text);
    if (!console_.isAttended()) {
        console_.say(text);
        return answer::skip;
    }
    while (true) {
        const std::optional<std::string> answer = console_.ask(text + " (yes, no)");
        if (!answer) return rc::abortedByUser;
        if (answer->starts_with('y')) return {};
        if (answer->starts_with('n')) return answer::skip;
    }
}

Rc RunOutput::answerKey(QzcTaskletMsgKey& question) {
    if (noKey_ || !console_.isAttended()) return rc::encryptionKeyMissing;
    // A wrong letter in a new key would lock the backup for ever.
    const std::optional<Secret> typed =
        question.msgID == TaskletMsgId::keyWanted
            ? console_.askNewSecret("Choose a key for what is encrypted, and keep it well:")
            : console_.askSecret("Encryption key of " + shownPath(question.names) + ":");
    noKey_ = !typed || typed->empty();
    if (noKey_) return rc::encryptionKeyMissing;
    question.key = *typed;
    return {};
}

Rc RunOutput::ccOutputMsg(const QzcStatusBlock& block, QzcTaskletMsg& message) {
    if (stopped_) {
        message.answer = rc::abortedByUser;
        return rc::abortedByUser;
    }
    switch (message.msgID) {
        case TaskletMsgId::failed:
        case TaskletMsgId::restoreFailed:
        case TaskletMsgId::objectFailed: {
            const auto& failure = static_cast<const QzcTaskletMsgFailed&>(message);
            const bool deletes = block.operation == RunKind::deleteObjects;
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
            if (message.subKind == QzcTaskletMsgReopen::begins && lostSessions_++ == 0)
                console_.say("The connection to the server is lost; trying again.");
            if (message.subKind == QzcTaskletMsgReopen::ended && --lostSessions_ == 0)
                console_.say("Connected again.");
            break;
        case TaskletMsgId::fileExists:
            if (message.wantsAnswer)
                message.answer = answerExisting(static_cast<const QzcTaskletMsgFileError&>(message));
            break;
        case TaskletMsgId::accessDenied:
            if (message.wantsAnswer)
                message.answer = answerDenied(static_cast<const QzcTaskletMsgFileError&>(message));
            break;
        case TaskletMsgId::wrongKey:
            console_.say("That key is wrong.");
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
        case TaskletMsgId::diskFull: {
            const auto& failure = static_cast<const QzcTaskletMsgFailedPrompt&>(message);
            const std::string path = shownPath(failure.names);
            const bool othersFit = failure.failure == rc::fileTooLarge;
            console_.say(othersFit ? failureText(failure.failure, path, Issue::shown)
                                   : "The disk is full: " + path +
                                         " could not be written. Make room and restore again.");
            message.answer = othersFit ? answer::skip : rc::abortedByUser;
            break;
        }
        case TaskletMsgId::status: {
            const bool isDetail = message.statusKind == static_cast<std::uint16_t>(StatusKind::journalBackup);
            if (!message.text.empty() && detail_ != Detail::quiet &&
                (!isDetail || detail_ == Detail::verbose))
                console_.say(message.text);
            break;
        }
        default:
            if (message.wantsAnswer)
                message.answer = answerPlain(message);
            else if (!message.text.empty())
                console_.say(message.text);
            break;
    }
    return {};
}

// --- Sessions ---

Rc SignOnPrompts::nobodyAnswers(std::string_view why) {
    if (console_.isAttended()) return rc::abortedByUser;
    console_.fail(why);
    return rc::signOnCancelled;
}

Rc SignOnPrompts::confirm(const std::string& what, std::string_view question, std::string_view otherwise) {
    if (!console_.isAttended()) return nobodyAnswers(what + std::string(otherwise));
    const std::optional<std::string> answer = console_.ask(what + std::string(question) + " (yes, no)");
    return answer && answer->starts_with('y') ? rc::success : rc::signOnCancelled;
}

// The option PASSWORD answers the first question; nobody has to sit there.
bool SignOnPrompts::takesOption(Secret& password) {
    const Options options = optGetCurrentOptions();
    if (options->password.empty() || std::exchange(optionTaken_, true)) return false;
    password = options->password;
    return true;
}

Rc SignOnPrompts::askPassword(SessionObject&, const SignOnName& who, Secret& password) {
    if (takesOption(password)) return {};
    const std::string name = toUtf8(who.name);
    const std::optional<Secret> typed = console_.askSecret(
        "Password of " + name +
        (registers == Registers::never ? ":" : ". A new one, if the server does not know this machine yet:"));
    if (!typed)
        return nobodyAnswers("No valid password of " + name +
                             " is stored here. Type it once: run this command in a terminal.");
    password = *typed;
    return {};
}

Rc SignOnPrompts::askNewPassword(SessionObject&, PasswordChange& change) {
    const std::optional<Secret> typed =
        console_.askNewSecret("The password of " + toUtf8(change.who.name) + " has expired. New password:");
    if (!typed) return 52;
    change.newPassword = *typed;
    return {};
}

Rc SignOnPrompts::askRegistration(SessionObject&, Registration& registration) {
    const std::string node = toUtf8(registration.node);
    const std::string unknown =
        "The server does not know " + node +
        (registration.isElsewhere ? "; if it should, somebody else answers in its place. " : " yet. ");
    if (registers == Registers::never) {
        isUnknown = true;
        if (optGetCurrentOptions()->virtualNodeName && !registration.isElsewhere)
            console_.fail("The server has no backups of " + node +
                          ". A machine whose options have a line NODENAME is known by that name there.");
        else if (!mayBeOther)
            console_.fail(unknown +
                          "A backup registers it, and so does -register. Backups of another machine are "
                          "found by its name in front of the path: ANNA-PC:/home");
        return rc::signOnCancelled;
    }
    const bool byOption = registration.password.empty()
                              ? takesOption(registration.password)
                              : registration.password == optGetCurrentOptions()->password;
    if (byOption) {
        if (!registration.isElsewhere || registers == Registers::always) return {};
        return confirm(unknown, "Register it there?", "Add -register once to register it there.");
    }
    std::optional<Secret> typed;
    if (!registration.password.empty()) {
        typed = console_.askSecret(unknown + "The same password again registers it:");
        if (typed && *typed != registration.password) {
            console_.say("The two differ.");
            typed = console_.askNewSecret("Choose a password:");
        }
    } else {
        typed = console_.askNewSecret(unknown + "Choose a password for it:");
    }
    if (!typed) return nobodyAnswers(unknown + "Register it in a terminal: run this command there.");
    registration.password = *typed;
    return {};
}

Rc SignOnPrompts::allowOlderServer(SessionObject& session) {
    const std::u16string& server = session.attr.serverAddress;
    if (olderServer_ == server) return {};
    const std::string older =
        toUtf8(server) + " is older than this zarc, or says so, and would learn your password. ";
    const Rc rc =
        confirm(older, "Tell it?", "Install the newer version there, or allow it once in a terminal.");
    if (rc.ok()) olderServer_ = server;
    return rc;
}

Rc SignOnPrompts::meetServer(const ServerMeeting& meeting) {
    if (meeting.hasChanged) {
        console_.say(meeting.server + " shows another certificate than before (" + meeting.fingerprint +
                     "). Somebody else may answer in its place. If its owner knows this one, this forgets "
                     "the other:\nsed -i " +
                     forShell("/^Met " + meeting.server + "$/,/^-----END/d") + " " +
                     forShell(typedPathOf(keyDatabasePath(*optGetCurrentOptions()))));
        return rc::certificateRefused;
    }
    console_.say(meeting.server + " is met for the first time.\nIts certificate is " + meeting.fingerprint +
                 "; the server shows the same when it starts.");
    return {};
}

void SignOnPrompts::notice(SessionObject&, SessionNotice notice) {
    switch (notice) {
        case SessionNotice::wrongPassword:
            console_.say("Wrong password.");
            break;
        case SessionNotice::storedPasswordWrong:
            console_.say("The server does not take the password that is stored here any more.");
            break;
        case SessionNotice::passwordReadable:
            console_.say("Without TLS (-ssl=yes) others on the way to the server can read the new password.");
            break;
        case SessionNotice::registrationImpossible:
            console_.say("The server does not know this node, and its owner has closed the registration.");
            break;
        case SessionNotice::registrationFailed:
            console_.say("The node could not be registered.");
            break;
        default:
            break;
    }
}

void SignOnPrompts::signedOn(SessionObject&, const SignedOnNotice& notice) {
    if (notice.mode == SessionMode::failover)
        console_.say("Its fail-over server " + toUtf8(notice.serverName) + " serves instead.");
}

void SignOnPrompts::information(SessionObject& session, const SessionInformation& known) {
    const Options options = optGetCurrentOptions();
    const CommMethod way = session.connection().method();
    const bool isOwn = way == CommMethod::tsMem;  // no line, and nobody else
    const auto line = [this](std::string_view what, const auto& value) {
        console_.say(formatNarrow("%-23s %s", what, value));
    };
    line("Server:", formatNarrow("%s, %s", known.serverName, known.serverVersion));
    line("Where:", isOwn ? "in zarc itself, with the backups in " + typedPathOf(options->storage)
                         : formatNarrow("%s, port %u", options->tcpServerAddress, options->tcpPort));
    if (!isOwn)
        line("Line enciphered:", way == CommMethod::sharedMem ? u"No line: it is this machine's memory"
                                 : known.ssl.empty()          ? u"No"
                                                              : u"Yes, " + known.ssl);
    if (!known.agentName.empty()) line("Storage agent:", known.agentName);
    line("Signed on as:", known.authorizingNode);
    line("Last time before:", known.lastAccess);
    line("May delete backups:", known.backupDelete);
    line("May delete archives:", known.archiveDelete);
}

}  // namespace zar
