#include "base/log_file.h"

#include "base/current.h"
#include "base/dates.h"
#include "base/event_log.h"
#include "base/log_rebuild.h"
#include "base/message_repository.h"
#include "base/threads.h"
#include "base/trace.h"
#include "base/win32_rc.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 6000;

// Writing an entry may fail in a way that wants to be logged; that is dropped.
thread_local bool insideLog = false;
class InsideLog {
public:
    InsideLog() { insideLog = true; }
    ~InsideLog() { insideLog = false; }
    InsideLog(const InsideLog&) = delete;
    InsideLog& operator=(const InsideLog&) = delete;
};

std::span<const std::uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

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
    const InsideLog inside;
    std::lock_guard lock(mutex_);
    name_ = name;
    settings_ = settings;
    lineStart_ = true;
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
    if (const Rc rc = psFileOpen(file, name_, GENERIC_READ | GENERIC_WRITE, shared, OPEN_ALWAYS); rc.failed())
        return rc;
    if (const auto header = readLogHeader(file))
        return wrapping_.open(std::move(file), logFormat(), header->maximumSize, header->length);
    return psFileOpen(file_, name_, FILE_APPEND_DATA | FILE_READ_ATTRIBUTES, shared, OPEN_ALWAYS);
}

Rc logFileObj::close() {
    std::lock_guard lock(mutex_);
    enabled_ = false;
    FirstFailure failure;
    failure.note(file_.close());
    failure.note(wrapping_.close());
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

bool logFileObj::wasReplaced() const {
    FILE_STANDARD_INFO information;
    const HANDLE file = wrapping_.isOpen() ? wrapping_.handle() : file_.get();
    return GetFileInformationByHandleEx(file, FileStandardInfo, &information, sizeof information) &&
           information.NumberOfLinks == 0;
}

Rc logFileObj::put(const std::string& entry) {
    if (wrapping_.isOpen()) {
        wrapping_.refresh();
        return wrapping_.write(entry);
    }
    const Rc rc = psFileWrite(file_, bytesOf(broken_ ? "\n" + entry : entry));
    broken_ = rc.failed();
    return rc;
}

Rc logFileObj::write(std::string_view text, LineEnd lineEnd) {
    const InsideLog inside;
    std::lock_guard lock(mutex_);
    if (!enabled_) return {};
    lastEntry_ = dateGetCurrent();
    std::string entry;
    if (lineStart_ || lineEnd == LineEnd::ensure) {
        const DateTexts now = dateToStrings(lastEntry_);
        entry = now.date + " " + now.time + " ";
    }
    entry += text;
    if (lineEnd == LineEnd::ensure && !entry.ends_with('\n')) entry += '\n';
    lineStart_ = entry.ends_with('\n');
    if (settings_.unicode) entry = utf16Bytes(entry);

    if (const Rc rc = put(entry); rc.failed()) return rc;
    // A log that was rebuilt meanwhile stands in another file now; see rebuildLog.
    if (!wasReplaced()) return {};
    if (const Rc rc = attach(); rc.failed()) return rc;
    return put(entry);
}

// --- The three logs ---

Rc errorLogWrite(std::string_view text) {
    Logs* logs = current<Logs>();
    if (!logs || insideLog) return {};
    const KeepErrors keep;
    return logs->error.write(text, logFileObj::LineEnd::ensure).ok() ? rc::success : rc::logWriteFailed;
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
    if (const Rc rc = logs->schedule.write(text, logFileObj::LineEnd::asGiven); rc.failed())
        ZAR_TRACE(TR_ERROR, "schedLogWrite: rc = %d", rc);
}
void schedLogWrite(std::u16string_view text) {
    schedLogWrite(toUtf8(text));
}

void auditLogWrite(std::string_view text) {
    Logs* logs = current<Logs>();
    if (!logs || insideLog || !logs->audit.isOpen()) return;
    psLockFile others;
    if (testFlag(TEST_SYNCAUDITLOG) && others.open(logs->audit.name() + u".lck").ok())
        while (others.lock(psLockFile::Wait::tenSeconds) == rc::fileInUse && !threadStopRequested()) {
        }
    SetLastError(0);
    const Rc rc = logs->audit.write(text, logFileObj::LineEnd::ensure);
    if (rc.ok()) return;
    logs->audit.enable(false);
    const DWORD error = GetLastError();
    nlMsgTextLogW(2046, psGetErrorText(error), error, logs->audit.name());
}
void auditLogWrite(std::u16string_view text) {
    auditLogWrite(toUtf8(text));
}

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
    if (directoryEnd != name.npos && !psFileExists(name)) rc = utBuildPath(name.substr(0, directoryEnd));
    if (rc.ok()) rc = log.open(name, settings);
    if (rc.ok()) return rc;

    const DWORD error = GetLastError();
    const std::u16string reason = psGetErrorText(error);
    nlPrintf(1398, name, error, reason);
    nlEventLogText(Severity::S, nlMsgTextW(1398, name, error, reason), true);
    return rc;
}

Rc utBuildPath(std::u16string_view path) {
    if (path.empty()) return rc::refused;
    return psFileCreateDir(path).ok() ? rc::success : rc::refused;
}

}  // namespace zar
