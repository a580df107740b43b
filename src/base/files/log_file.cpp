/*
 * Writes dated lines to logs that several threads and processes share. The writer functions find
 * the current Logs, replace control characters and call logFileObj::write, which counts repeated
 * lines if asked and passes the rest to append. Under the file's lock, append checks whether the
 * file was replaced or grew too long, and if so attaches anew before put writes the entry. mutex_
 * orders the threads that use one object, LogLock the processes, and insideLog keeps a thread that
 * is in a log from entering one again.
 */
#include "base/files/log_file.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_rebuild.h"
#include "base/messages/message_repository.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 6000;

// People read logs in terminals, and others chose the names in them.
std::string fitForLogs(std::string_view text) {
    return withoutControls(text, "\n\t");
}

// Writing an entry may fail in a way that wants to be logged; that is dropped.
thread_local bool insideLog = false;

// The low byte comes first, and a line end becomes CR LF: "\n" gives 0D 00 0A 00.
std::string utf16Bytes(std::string_view text) {
    std::string bytes;
    for (const char16_t unit : toUtf16(text)) {
        if (unit == u'\n') bytes.append("\r\0", 2);
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

}  // namespace

// --- One log ---

Rc logFileObj::open(std::u16string_view name, const LogSettings& settings) {
    // Set before the mutex is taken: a message from in here that comes back to errorLogWrite on
    // this thread is dropped there, where it would otherwise lock mutex_ a second time.
    const Meanwhile inside(insideLog, true);
    std::lock_guard lock(mutex_);
    name_ = name;
    settings_ = settings;
    lineStart_ = true;
    // Rebuilding comes first, as it may put another file in the place of this one, and attach must
    // get hold of the new one.
    if (const Rc rc = rebuildLog(name_, settings_); rc.failed()) return rc;
    const Rc rc = attach();
    enabled_ = rc.ok();
    return rc;
}

// Takes the file as it is now: another process may have rebuilt it.
Rc logFileObj::attach() {
    static_cast<void>(file_.close());
    static_cast<void>(wrapping_.close());
    FileHandle file;
    constexpr DWORD shared = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
    // One that is made is its owner's alone.
    if (const Rc rc = psFileOpen(file, name_, GENERIC_READ | GENERIC_WRITE | WRITE_DAC, shared, OPEN_ALWAYS);
        rc.failed())
        return rc;
    // Without a limit no size is too long. With a limit of 4000 and a file that still has 4200
    // bytes this becomes 4600, so that not every entry tries to rebuild.
    longest_ = std::numeric_limits<std::uint64_t>::max();
    // The start of the file decides whether it wraps, not the settings: a rebuild may have failed
    // and left the file as it was.
    if (const auto header = readLogHeader(file)) {
        const LogLock lock(file.get());  // its end is looked for while nobody writes
        return wrapping_.open(std::move(file), logFormat(), header->maximumSize, header->length);
    }
    // One that a full disk kept from being shortened goes on for a while.
    if (settings_.limit != 0)
        longest_ =
            std::max<std::uint64_t>(settings_.limit, LogLock(file.get()).size() + settings_.limit / 10);
    // Append access puts each write at the end of the file as it is then, whoever wrote last.
    return psFileOpen(file_, name_, FILE_APPEND_DATA | FILE_READ_ATTRIBUTES, shared, OPEN_ALWAYS);
}

Rc logFileObj::close() {
    const Meanwhile inside(insideLog, true);
    std::lock_guard lock(mutex_);
    if (std::exchange(enabled_, false)) tellRepeated(Clock::now());
    FirstFailure failure;
    failure.note(file_.close());
    failure.note(wrapping_.close());
    if (failure.result().failed()) lastError_ = GetLastError();
    return failure.result();
}

void logFileObj::enable(bool on) {
    std::lock_guard lock(mutex_);
    enabled_ = on && (file_.isOpen() || wrapping_.isOpen());
}

bool logFileObj::isOpen() const {
    std::lock_guard lock(mutex_);
    return enabled_;
}

std::u16string logFileObj::name() const {
    std::lock_guard lock(mutex_);
    return name_;
}

dsDate logFileObj::lastEntry() const {
    std::lock_guard lock(mutex_);
    return lastEntry_;
}

std::uint32_t logFileObj::lastError() const {
    std::lock_guard lock(mutex_);
    return lastError_;
}

// Needs the LogLock that append holds: between refresh and write no other process may move the end
// of the log.
Rc logFileObj::put(const std::string& entry) {
    Rc rc;
    if (wrapping_.isOpen()) {
        wrapping_.refresh();
        rc = wrapping_.write(entry);
    } else {
        rc = psFileWrite(file_, bytesOf(broken_ ? "\n" + entry : entry));
        broken_ = rc.failed();
    }
    if (rc.failed()) lastError_ = GetLastError();
    return rc;
}

Rc logFileObj::append(std::string_view text, LineEnd lineEnd) {
    if (LogListener* const listener = settings_.isFollowed ? current<LogListener>() : nullptr)
        listener->wrote(text);
    lastEntry_ = dateGetCurrent();
    std::string entry;
    // The date is left out where a text continues a line: "a " and then "b\n", both asGiven, make
    // one line with one date.
    if (lineStart_ || lineEnd == LineEnd::ensure) {
        const DateTexts now = dateToStrings(lastEntry_);
        entry = now.date + " " + now.time + " ";
    }
    entry += text;
    if (lineEnd == LineEnd::ensure && !entry.ends_with('\n')) entry += '\n';
    // Must be asked before the conversion, since UTF-16 text ends with a zero byte and not with
    // the line end.
    lineStart_ = entry.ends_with('\n');
    if (settings_.unicode) entry = utf16Bytes(entry);

    // The lock ends with the inner block, as attach takes one itself. A failed rebuild does not
    // keep the loop going, because attach then sets longest_ to no less than the size it finds.
    while (true) {
        bool isTooLong = false;
        {
            const LogLock lock(handle());
            isTooLong = lock.size() > longest_;
            if (!lock.isReplaced() && !isTooLong) return put(entry);
        }
        if (isTooLong) static_cast<void>(rebuildLog(name_, settings_));
        if (const Rc rc = attach(); rc.failed()) return rc;
    }
}

// Whoever can make two lines come in turn would fill the disk all the same.
bool logFileObj::repeats(std::string_view text) {
    constexpr std::chrono::minutes counted{1};
    constexpr std::size_t most = 32;
    const Clock::time_point now = Clock::now();
    // The minute runs from when the line was written, not from its last repetition, so a line that
    // keeps coming is told about all the same.
    tellRepeated(now - counted);
    const auto known = std::ranges::find(recent_, text, &Recent::text);
    if (known != recent_.end()) {
        ++known->repeated;
        return true;
    }
    // A 33rd text pushes out the oldest, whose count is told early.
    if (recent_.size() == most) tellRepeated(recent_.front().written);
    recent_.push_back({std::string(text), now});
    return false;
}

// No timer runs: counts are told when a later text arrives, or at close. A line that came once
// more is written again as it is, one that came more often is written with its number.
void logFileObj::tellRepeated(Clock::time_point until) {
    while (!recent_.empty() && recent_.front().written <= until) {
        const Recent one = std::move(recent_.front());
        recent_.erase(recent_.begin());
        const std::string_view line = std::string_view(one.text).substr(0, one.text.find('\n'));
        if (one.repeated == 0) continue;
        const std::string told = one.repeated == 1 ? std::string(line) : nlMsgText(11145, line, one.repeated);
        static_cast<void>(append(told, LineEnd::ensure));
    }
}

Rc logFileObj::write(std::string_view text, LineEnd lineEnd) {
    const Meanwhile inside(insideLog, true);
    std::lock_guard lock(mutex_);
    if (!enabled_ || (settings_.countsRepeated && repeats(text))) return {};
    return append(text, lineEnd);
}

// --- The three logs ---

Rc errorLogWrite(std::string_view text) {
    Logs* logs = current<Logs>();
    if (!logs || insideLog) return {};
    const KeepErrors keep;
    return logs->error.write(fitForLogs(text), logFileObj::LineEnd::ensure).ok() ? rc::success
                                                                                 : rc::logWriteFailed;
}
Rc errorLogWrite(std::u16string_view text) {
    return errorLogWrite(toUtf8(text));
}

void schedLogWrite(std::string_view text) {
    constexpr std::uint32_t notForTheLog = 11025;
    Logs* logs = current<Logs>();
    const nlsObj* messages = nlsGetObj();
    if (!logs || insideLog || (messages && messages->lastFound() == notForTheLog)) return;
    const KeepErrors keep;
    if (const Rc rc = logs->schedule.write(fitForLogs(text), logFileObj::LineEnd::asGiven); rc.failed())
        ZAR_TRACE(TR_ERROR, "schedLogWrite: rc = %d", rc);
}
void schedLogWrite(std::u16string_view text) {
    schedLogWrite(toUtf8(text));
}

void auditLogWrite(std::string_view text) {
    Logs* logs = current<Logs>();
    if (!logs || insideLog || !logs->audit.isOpen()) return;
    // With the test flag, writers wait for each other here until the lock is had, fails for
    // another reason or the thread is to stop. The entry is then written in any case.
    psLockFile others;
    if (testFlag(TEST_SYNCAUDITLOG) && others.open(logs->audit.name() + u".lck").ok())
        while (others.lock(psLockFile::Wait::tenSeconds) == rc::fileInUse && !threadStopRequested()) {
        }
    // Cleared, so that the message below does not show an error from before.
    SetLastError(0);
    const Rc rc = logs->audit.write(fitForLogs(text), logFileObj::LineEnd::ensure);
    if (rc.ok()) return;
    logs->audit.enable(false);
    const DWORD error = GetLastError();
    nlPrintf(2046, psGetErrorText(error), error, typedPathOf(logs->audit.name()));
}
void auditLogWrite(std::u16string_view text) {
    auditLogWrite(toUtf8(text));
}

// The audit log is left alone, and a log without an open file stays off.
void nlLogEnable(bool on) {
    if (Logs* logs = current<Logs>()) {
        logs->error.enable(on);
        logs->schedule.enable(on);
    }
}

// --- Opening ---

Rc utOpenLog(logFileObj& log, std::u16string_view name, const LogSettings& settings) {
    ZAR_TRACE(TR_CONFIG, "Opening log file '%s'", name);
    if (name.empty() || name.size() > longestName) return rc::refused;
    const std::size_t directoryEnd = name.rfind(u'\\');
    SetLastError(0);
    Rc rc;
    // For C:\logs\e.log this makes C:\logs, and only when the log itself is missing.
    if (directoryEnd != name.npos && !psFileExists(name)) rc = utBuildPath(name.substr(0, directoryEnd));
    if (rc.ok()) rc = log.open(name, settings);
    if (rc.ok()) return rc;

    const DWORD error = GetLastError();
    const std::u16string reason = psGetErrorText(error);
    const std::string shown = typedPathOf(name);
    nlPrintf(1398, shown, error, reason);
    nlEventLogText(Severity::S, nlMsgTextW(1398, shown, error, reason), true);
    return rc;
}

Rc utBuildPath(std::u16string_view path) {
    if (path.empty()) return rc::refused;
    return psFileCreateDir(path).ok() ? rc::success : rc::refused;
}

}  // namespace zar
