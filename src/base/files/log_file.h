// The engine's three logs: errors, scheduled work, audited objects. Each line
// begins with date and time. A log either wraps inside a maximum size or loses
// its old entries when it is opened, or too long. Several processes may write one log.
// Whatever happens while one is rebuilt, the file holds its old or its new
// lines, never half of them.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "base/files/wrapping_file.h"
#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

// Writers. A log that is not open takes nothing and answers success.
Rc errorLogWrite(std::string_view text);  // rc::logWriteFailed when it could not be written
Rc errorLogWrite(std::u16string_view text);
void schedLogWrite(std::string_view text);  // a text without line end is continued by the next
void schedLogWrite(std::u16string_view text);
void auditLogWrite(std::string_view text);  // a failure ends audit logging, with message 2046
void auditLogWrite(std::u16string_view text);

// Switches writing to the error and the schedule log on or off.
void nlLogEnable(bool on);

inline constexpr std::uint32_t keepAllDays = 10000;

struct LogSettings {
    std::uint32_t maximumSize = 0;               // bytes; 0: the log does not wrap
    std::uint32_t limit = 0;                     // bytes; one that does not wrap loses its older half there
    std::uint32_t retentionDays = keepAllDays;   // older entries are pruned at opening
    bool savePruned = false;                     // into the prune file
    std::u16string pruneFile = u"zarerlog.pru";  // stands in the log's directory
    bool unicode = false;                        // UTF-16 with byte-order mark; for the audit log
    bool countsRepeated = false;                 // a line that comes again and again is written once a minute
    bool isFollowed = false;                     // by the LogListener
};

class logFileObj {
public:
    // Opens the file, wrapping, unwrapping or pruning it as the settings ask.
    Rc open(std::u16string_view name, const LogSettings& settings);
    Rc close();

    void enable(bool on);
    bool isOpen() const;
    std::u16string name() const;
    dsDate lastEntry() const;         // date of the last entry of this run
    std::uint32_t lastError() const;  // why the last failed one was not written; 0 when all were

    enum class LineEnd {
        ensure,   // one at the end of every entry
        asGiven,  // the next text continues a line that has none
    };
    Rc write(std::string_view text, LineEnd lineEnd);

private:
    using Clock = std::chrono::steady_clock;

    Rc attach();
    HANDLE handle() const { return wrapping_.isOpen() ? wrapping_.handle() : file_.get(); }
    Rc put(const std::string& entry);
    Rc append(std::string_view text, LineEnd lineEnd);
    bool repeats(std::string_view text);         // then it is counted
    void tellRepeated(Clock::time_point until);  // of lines written before

    mutable std::mutex mutex_;
    std::u16string name_;
    LogSettings settings_;
    FileHandle file_;  // of a log that does not wrap
    WrappingFile wrapping_;
    dsDate lastEntry_;
    bool enabled_ = false;
    bool lineStart_ = true;
    bool broken_ = false;  // the last line may lack its end
    std::uint32_t lastError_ = 0;
    std::uint64_t longest_ = 0;  // bytes, before the older half goes
    struct Recent {
        std::string text;
        Clock::time_point written;
        std::uint32_t repeated = 0;  // how often it came since
    };
    std::vector<Recent> recent_;  // the oldest first
};

// The logs of one engine, closed until utOpenLog.
class Logs {
public:
    logFileObj error;
    logFileObj schedule;
    logFileObj audit;
};

// Opens a log and makes its directory. When that fails, message 1398 tells why.
Rc utOpenLog(logFileObj& log, std::u16string_view name, const LogSettings& settings);

// Creates every missing directory of a path; -1 when that cannot be done.
Rc utBuildPath(std::u16string_view path);

// Who else wants to hear what goes into the error log, while it is Present; also what its disk does not take.
class LogListener {
public:
    virtual ~LogListener() = default;
    // From any thread, one after the other. It writes nothing to the log itself.
    virtual void wrote(std::string_view text) = 0;
};

}  // namespace zar
