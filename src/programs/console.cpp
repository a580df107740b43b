/*
 * Writes the client program's messages and its progress line, and reads answers and keys from the
 * terminal. Output from all threads goes through say, complain and progress, which share one
 * recursive lock and take the live line away before they write. Failures are worded by fail, which
 * sets failed_ so that conclude does not tell the reason again; the note functions raise the exit
 * status. Questions are read key by key in readLine, and a count of open ones holds progress back
 * meanwhile. Once the store's disk is found to be lost, later failures by code stay silent.
 */
#include "programs/console.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/print.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "base/threads/refused_threads.h"
#include "base/threads/shutdown.h"
#include "base/trace/trace_console.h"
#include "filespace/codes.h"
#include "image/codes.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"
#include "reduction/key_ring.h"
#include "reduction/key_text.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "status/return_code_messages.h"
#include "system/machine/users.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr MessageNumber rolledBack = 1301;  // exit status 12

// While somebody is asked, others go on, and their progress would hide what the question is.
std::atomic<int> openQuestions{0};
// A count and not a flag, so that progress stays away until the last of several questions is over.
// A copy would count down without having counted up, hence none can be made.
struct OpenQuestion {
    OpenQuestion() { ++openQuestions; }
    ~OpenQuestion() { --openQuestions; }
    OpenQuestion(const OpenQuestion&) = delete;
    OpenQuestion& operator=(const OpenQuestion&) = delete;
};

// At most so many letters.
std::string_view cut(std::string_view text, std::size_t letters) {
    // In UTF-8 a byte of the form 10xxxxxx continues a letter; each other byte begins one.
    const auto begins = [](char byte) { return (byte & 0xC0) != 0x80; };
    std::size_t end = 0;
    // It stops where one letter too many begins, so no letter is split. With "äbc" and 2, the
    // bytes of ä and b pass, c finds the count at 0, and 3 bytes are returned.
    for (; end < text.size(); ++end)
        if (begins(text[end]) && letters-- == 0) break;
    return text.substr(0, end);
}

std::string utf8Of(char32_t character) {
    if (character < 0x10000) return toUtf8(std::u16string(1, static_cast<char16_t>(character)));
    // Above U+FFFF a character needs two units of UTF-16. U+1F600 leaves 0xF600, whose upper bits
    // give 0xD83D and whose lower ten give 0xDE00.
    const char32_t above = character - 0x10000;
    return toUtf8(std::u16string{static_cast<char16_t>(0xD800 + (above >> 10)),
                                 static_cast<char16_t>(0xDC00 + (above & 0x3FF))});
}

void showQuestion(std::string_view question) {
    const std::string shown = withoutControls(question, "\n\t") + ' ';
    std::fwrite(shown.data(), 1, shown.size(), stdout);
    // The question ends without a line break, so it could stay in the buffer while the program
    // already waits for keys.
    std::fflush(stdout);
}

std::string reserveOf(const std::string& home) {
    return home + "/machine/reserve";
}

}  // namespace

void keepHomeReserve(const std::string& home) {
    // 65536 bytes. A file of at least that size is left alone; one that is shorter or can't be
    // measured is written anew. Failure is ignored, since the reserve is only a help for complain.
    constexpr std::size_t enough = 64 << 10;
    const std::u16string file = windowsPathOf(reserveOf(home));
    std::uint64_t size = 0;
    if (psFileGetFileSize(file, size).failed() || size < enough)
        (void)replaceFile(file, std::string(enough, ' '));
}

bool Console::isAttended() const {
    return inputIsTerminal() && psCanPromptUser();
}

void Console::endProgress() {
    const std::lock_guard lock(screen_);
    // Taking the flag and clearing it in one step makes a second call do nothing, so each writer
    // may call this without asking whether a line is shown.
    if (!std::exchange(shown_, false)) return;
    std::fputs("\r\033[K", stdout);  // and all behind it in the line
    std::fflush(stdout);
}

void Console::progress(std::string_view text) {
    // The line is later erased with a terminal code, so it is not begun where codes aren't
    // understood.
    if (!outputTakesCodes() || openQuestions != 0) return;
    const std::lock_guard lock(screen_);
    endProgress();
    // One column stays free, 79 letters of 80: a full line could wrap, and the return to its start
    // would then leave the upper part standing.
    const std::string line = withoutControls(cut(text, outputWidth() - 1));
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
    shown_ = true;
}

void Console::say(std::string_view text) {
    const std::lock_guard lock(screen_);
    endProgress();
    std::string line = fitForOutput(text);
    if (!line.ends_with('\n')) line += '\n';
    // Single messages end here. Rows go on to a plain write, which leaves them in the buffer of
    // stdout so that many leave together.
    if (!isRow_) return static_cast<void>(psFputs(line, stdout));
    trShowOutput(line);
    std::fwrite(line.data(), 1, line.size(), stdout);
}

void Console::complain(std::string_view text) {
    const std::lock_guard lock(screen_);
    endProgress();
    std::fflush(stdout);  // both may go to the same place
    std::string line = withoutControls(text, "\n\t");
    if (!line.ends_with('\n')) line += '\n';
    // A reader that has gone away is not helped by more room. For other errors the reserve in the
    // home is given up and the line tried once more; the stream's error mark has to be cleared
    // before that.
    if (!psFputs(line, stderr) && errno != EPIPE && giveReserve(reserveOf(homeDirectory()))) {
        std::clearerr(stderr);
        psFputs(line, stderr);
    }
}

void Console::remark(std::string_view text) {
    if (optGetCurrentOptions()->verbose) complain(text);
}

void Console::inform(std::string_view text) {
    if (optGetCurrentOptions()->verbose) say(text);
}

void Console::warn(std::string_view text) {
    noteLeftOut();
    (void)errorLogWrite(text);
    complain(text);
}

void Console::row(std::string_view text) {
    // The lock is held over the whole call because isRow_ is shared: a say from another thread in
    // between would be taken for a row. It is recursive, so say can take it again.
    const std::lock_guard lock(screen_);
    isRow_ = !outputIsTerminal();
    say(text);
    isRow_ = false;
}

void Console::fail(Rc rc, std::u16string_view name) {
    // A lost disk makes each object fail after it. isStoreLost has told that once, so nothing more
    // is said here.
    if (isStoreLost(rc)) return;
    // The other end of a line may be a thread of ours that never began.
    if (threadsWereRefused && (isCommFailure(rc) || rc == rc::systemError)) rc = rc::limitReached;
    failed_ = true;
    constexpr MessageNumber unknownError = 11574;
    const std::string text = failureText(rc, typedPathOf(name), Issue::logged);
    const std::string advice = adviceOn(rc);
    // When the code has no message of its own but there is advice, the advice stands alone; the
    // general text about an unknown error would add nothing.
    if (advice.empty() || QzcRCMap::ccMap(rc) != unknownError) complain(text);
    if (!advice.empty()) complain(advice);
}

void Console::fail(std::string_view text) {
    failed_ = true;
    (void)errorLogWrite(text);  // who looks there finds each night that failed
    complain(text);
}

void Console::failMissing(std::string_view text) {
    noteMissing();
    fail(text);
}

Rc Console::refuse(Rc why, std::u16string_view name) {
    fail(why, name);
    return why;
}

Rc Console::refuse(Rc why, std::string_view text) {
    fail(text);
    return why;
}

Rc Console::refuseMissing(std::string_view text) {
    noteMissing();
    return refuse(rc::notFound, text);
}

void Console::noteStore(std::string folder) {
    const std::lock_guard lock(screen_);
    store_ = std::move(folder);
    // The identity is taken now, while the folder is known to be meant, so that isStoreLost can
    // later tell it from another one at the same path.
    storeIdentity_ = identityOf(store_.c_str());
}

Rc Console::judge(const StoreState& state) {
    // A failed state ends the command. A remark alone is told and raises the exit status, but the
    // command goes on.
    if (state.rc.failed()) return refuse(state.rc, state.refusal);
    if (state.remark.empty()) return {};
    complain(state.remark);
    noteLeftOut();
    return {};
}

bool Console::isStoreLost(Rc rc) {
    // Only these codes can come from a disk that has gone. For others the folder is not looked at.
    constexpr Rc ofStore[] = {rc::serverAborted, rc::noServerSpace, rc::notFound,
                              rc::versionGone,   rc::ioFailure,     rc::crcMismatch,
                              rc::dbCannotOpen,  rc::dbCorrupt,     Rc(abortReason::poolUnavailable)};
    const std::lock_guard lock(screen_);
    // Once the store is lost, this answers true for each code, which is what keeps later failures
    // quiet.
    if (storeLost_ || store_.empty() || std::ranges::find(ofStore, rc) == std::end(ofStore))
        return storeLost_;
    const bool isGone = storeIdentity_.hasLeft(store_.c_str());
    // Lost is a folder that is no longer the noted one, or one whose key can't be reached. A store
    // that merely lacks its key is not lost.
    storeLost_ = isGone || (!diskAnswers(store_ + "/key") && !lacksKey(store_));
    if (!storeLost_) return false;
    noteUndone();
    // This is the fail that takes text. The one that takes a code would ask isStoreLost again and,
    // with storeLost_ set, say nothing.
    fail(isGone ? KnownStores::goneText(store_) : KnownStores::failedDiskText(store_));
    return true;
}

void Console::noteLeftOut() {
    raiseGlobalRC(somethingLeftOut);
}

void Console::noteMissing() {
    constexpr MessageNumber nothingFound = 1302;
    raiseGlobalRC(nothingFound);
}

void Console::noteUndone() {
    raiseGlobalRC(rolledBack);
}

std::string Console::adviceOn(Rc rc) const {
    if (rc == rc::serverAborted && !store_.empty()) return {};  // the reason was shown here
    // Only a checksum failure while reading from a backup set gets the command below, which needs
    // the set's name.
    if (rc != rc::crcMismatch || set_.empty()) return adviceFor(rc);
    return "'zarc restore backupset " + forShell(set_) +
           " FOLDER/' into an empty folder names all that is damaged in the set.";
}

// The order of the cases matters: a good end may still owe advice on volumes in use, and a run
// whose reason was told by fail needs no second one. Only then is the code itself looked at.
void Console::conclude(Rc rc) {
    if (rc.ok() && told_.contains(rc::volumeInUse.number())) return complain(adviceFor(rc::volumeInUse));
    if (rc.ok() || failed_) return;
    if (told_.contains(rc::noServerSpace.number())) rc = rc::noServerSpace;  // which may have ended the run
    // A stop by the user is told with complain and not fail, so it is neither logged here as an
    // error nor marked in failed_.
    if (rc == rc::abortedByUser)
        return complain(
            kept_ == 0
                ? "Stopped. What was finished is safe."
                : formatNarrow("Stopped. %s files and folders are stored, each of them whole. The next "
                               "backup goes on with the others.",
                               utFormatUInt32(kept_)));
    // A code noted for single objects has been told with them, so only the advice is still
    // missing. Any other is told in full.
    if (!told_.contains(rc.number())) return fail(rc, u"");
    if (const std::string advice = adviceOn(rc); !advice.empty()) complain(advice);
}

void Console::beginAnew() {
    // The store, the set and the count of kept objects stay as they were, and an exit status that
    // was raised is not taken back here.
    failed_ = storeLost_ = false;
    told_.clear();
}

std::optional<std::string> Console::readLine(bool echo) {
    if (!isAttended()) return std::nullopt;
    // It lives as long as this call, so progress may return on whichever way the reading ends.
    const OpenQuestion waits;
    std::string line;
    KeyInput keys;
    while (const auto key = keys.next()) {
        if (*key == U'\r' || *key == U'\n') {
            std::fputc('\n', stdout);
            return line;
        }
        const bool isCtrlC = *key == 3, isCtrlD = *key == 4;
        // Both keys give up the question without an answer. Ctrl-D does so only on an empty line,
        // and only Ctrl-C is also passed on to the handler that stops the run.
        if (isCtrlC || (isCtrlD && line.empty())) {
            std::fputc('\n', stdout);
            std::fflush(stdout);
            if (isCtrlC) ConsoleEventHandler(CTRL_C_EVENT);  // as where nothing is asked
            return std::nullopt;
        }
        // Backspace comes as 8 or 127, depending on the terminal. A letter may have several bytes:
        // for ä the continuing byte goes first, then the one that begins it.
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
    std::optional<std::string> typed = askName(question);
    // For an answer of blanks alone the search finds nothing, and the smaller of the two values is
    // the length, which gives an empty text and no exception.
    if (typed) typed = asciiLower(typed->substr(std::min(typed->find_first_not_of(' '), typed->size())));
    // "  Yes " has become "yes " by now and is cut to 3 letters. If nothing is left, the position
    // that means "not found" plus one is 0, so the text stays empty.
    if (typed) typed->resize(typed->find_last_not_of(' ') + 1);
    return typed;
}

bool Console::agrees(std::string_view question) {
    const std::optional<std::string> answer = ask(std::string(question) + " (yes, no)");
    // The first letter decides, so "y" and "YES" both agree. No answer counts as no.
    return answer && answer->starts_with('y');
}

std::optional<std::string> Console::askName(std::string_view question) {
    if (shutdownIsWished()) return std::nullopt;
    if (!isAttended()) {  // what follows begins a line of its own
        say(question);
        return std::nullopt;
    }
    endProgress();
    showQuestion(question);
    return readLine(true);
}

std::optional<Secret> Console::askSecret(std::string_view question) {
    // Unlike askName, this doesn't show the question when nobody can answer it.
    if (!isAttended() || shutdownIsWished()) return std::nullopt;
    endProgress();
    showQuestion(question);
    std::optional<std::string> line = readLine(false);
    if (!line) return std::nullopt;
    Secret secret{std::string_view(*line)};
    // The typed text is overwritten once the Secret is made, so that it doesn't stay behind in the
    // memory of this string.
    wipe(line->data(), line->size());
    return secret;
}

std::optional<Secret> Console::askNewKey(std::string_view question) {
    while (true) {
        const std::optional<Secret> typed = askNewSecret(question);
        // Nobody there, or a question given up, ends the loop; only a key of the wrong length is
        // asked for again.
        if (!typed) return typed;
        const Secret key = composedKey(*typed);
        // The length is judged after composedKey, on the very key that is returned. The lower
        // bound counts letters, while the upper one takes the size in bytes.
        if (lettersOf(key) < shortestNewKey)
            say(formatNarrow(
                "A new key needs %zu letters: whoever has the disk tries shorter ones until one fits.",
                shortestNewKey));
        else if (key.size() > longestKeyText)
            say(formatNarrow("A key has at most %zu letters.", longestKeyText));
        else
            return key;
    }
}

std::string Console::tooLongText(std::size_t most) {
    return formatNarrow("It has at most %zu letters; one such as \u00e4 counts as two.", most);
}

std::optional<Secret> Console::askNewSecret(std::string_view question, std::size_t most) {
    while (true) {
        std::optional<Secret> first = askSecret(question);
        if (!first) return std::nullopt;
        // Checked before the repetition, so that nobody types twice what is refused anyway.
        // Without a given limit, most is the largest value there is and never applies.
        if (first->size() > most) {
            say(tooLongText(most));
            continue;
        }
        if (first->empty()) {
            say("Nothing was typed, and nothing is no protection.");
            continue;
        }
        const std::optional<Secret> again = askSecret("The same again:");
        // Giving up the repetition gives up the whole question; a secret typed once is not
        // returned.
        if (!again) return std::nullopt;
        // If the two differ, the loop begins again with the first question, since either of them
        // may hold the slip.
        if (*first == *again) return first;
        say("The two differ.");
    }
}

}  // namespace zar
