// What a run publishes when it has ended.
#include <algorithm>
#include <optional>

#include "base/current.h"
#include "base/environment.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/event_log.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "status/statistics_lines.h"
#include "status/status_report.h"
#include "status/task_status.h"

namespace zar {
namespace {

// Publishes the closing statistics of a run to the console, the schedule log, the trace, the
// server and, where the options ask for them, a status report and the event log. ccFinalStats
// brings the status block up to date, turns it into lines once and hands each line to the channels
// that are switched on. A ReportingSession surrounds that loop: it checks and locks the session
// before the first line and flushes it after the last. The lines outlive it, because the event log
// takes them at the very end.
constexpr std::uint8_t scheduledNode = 5, ordinaryNode = 4;

// The session as the statistics need it, where the server wants some: checked and held. A scheduled session
// whose server is gone signs on as an ordinary one for as long as this takes.
class ReportingSession {
public:
    // An early return leaves session_ null and both flags false, so the destructor then does
    // nothing and server() yields null.
    ReportingSession(SessionObject* session, const std::vector<StatisticsLine>& lines) {
        if (!session || !isAwaited(*session, lines)) return;
        session_ = session;
        // Only a scheduled session is pinged. The type must change before checkSession below,
        // which then works with an ordinary node.
        if (session_->attr.sessionType == scheduledNode && PingSess(*session_) == PingAnswer::dead) {
            session_->attr.sessionType = ordinaryNode;
            changedType_ = true;
        }
        lock_.emplace(*session_);
        usable_ = checkSession(*session_).ok();
    }
    // The body runs before lock_ is destroyed, so flushing, closing and the change of type all
    // happen under the session lock.
    ~ReportingSession() {
        if (usable_)
            (void)session_->flushVerbs();  // a failure closes the session, which the next user notices
        // Leaves the type alone unless this object changed it and it is still ordinary.
        if (!changedType_ || session_->attr.sessionType != ordinaryNode) return;
        if (session_->isSignedOn()) (void)session_->close();
        if (sessTestFuncMap(*session_, ServerFunction::version5_2))
            session_->attr.sessionType = scheduledNode;
    }
    ReportingSession(const ReportingSession&) = delete;
    ReportingSession& operator=(const ReportingSession&) = delete;

    SessionObject* server() const { return usable_ ? session_ : nullptr; }

private:
    static bool isAwaited(const SessionObject& session, const std::vector<StatisticsLine>& lines) {
        // Held for the scan only and released on return, before the constructor pings the session
        // and takes its own lock.
        const SessionLock lock(session);
        return std::ranges::any_of(lines, [&](const StatisticsLine& line) {
            return sessTestEventVector(session, line.message.number());
        });
    }

    SessionObject* session_ = nullptr;
    std::optional<SessionLock> lock_;
    bool usable_ = false;
    bool changedType_ = false;
};

bool wantsReport(const QzcStatusBlock& block, const clientOptions& options) {
    const bool isWanted = isImage(block.operation) || isOneOf(block.operation, RunKind::incremental,
                                                              RunKind::selective, RunKind::incrByDate);
    if (!isWanted || options.clientView != ClientView::express) return false;
    const Environment* environment = current<Environment>();
    // A missing environment does not prevent the report; only the value "1" does.
    return !environment || environment->zarCdp != u"1";
}

// An archive with two lines gives " ", "Archive" and the two texts under category 2; a restore
// gives " " and the two texts under category 3.
void recordInEventLog(const std::vector<StatisticsLine>& lines, const QzcStatusBlock& block) {
    std::vector<std::u16string> texts{u" "};
    const bool brings = isOneOf(block.operation, RunKind::restore, RunKind::retrieve, RunKind::nasRestore,
                                RunKind::imageRestore);
    if (!brings) texts.push_back(block.operation == RunKind::archive ? u"Archive" : u"Backup");
    for (const StatisticsLine& line : lines) texts.push_back(nlMsgTextW(line.message, line.value));
    const std::uint16_t category = brings ? 3 : 2;
    psReportEvent(texts, EventSeverity::information, category, EventSource::client);
}

}  // namespace

void QzcTaskStatus::ccFinalStats() {
    const Options options = optGetCurrentOptions();
    if (shows_.scheduleLog) schedLogWrite(nlMsgTextW(11434));
    // Held until the function returns, so block_ is updated and read for all channels under one
    // lock.
    const pkMutexGuard draining(draining_);
    ccUpdateStats();
    if (output_) output_->ccOutputFinalStats(block_);
    // A run that inspected nothing ends here unless it has snapDiff; output_ has had its block by
    // then.
    if (block_.total.objectsInspected == 0 && !block_.snapDiff) return;

    const std::vector<StatisticsLine> lines =
        statisticsLines(block_, options->deduplication, options->compression);
    {
        const ReportingSession session(session_.get(), lines);
        if (shows_.console) nlOutputMsg(Severity::Z, u"\n");
        for (const StatisticsLine& line : lines) {
            const std::u16string text = nlMsgTextW(line.message, line.value);
            if (shows_.console) nlOutputMsg(Severity::Z, text);
            if (shows_.scheduleLog) schedLogWrite(text);
            ZAR_TRACE(TR_STATS, "%s", text);
            constexpr std::uint32_t ofChunks[] = {14198, 14981, 14982, 14984};
            const bool isOfChunks = std::ranges::find(ofChunks, line.message.number()) != std::end(ofChunks);
            if (isOfChunks && testFlag(TEST_DEDUPSTATISTICS)) {
                (void)errorLogWrite(text);
                psReportEventText(text, EventSeverity::information, EventSource::client);
            }
            // An instrumentation object exists only for some runs, so it is looked up and tested
            // for each line.
            if (instrObj* const report = current<instrObj>()) report->instrAddComment(toUtf8(text));
            (void)cuLogEvent(eventTo::server, session.server(), line.message, line.value);
        }
    }
    ZAR_TRACE(TR_STATS, "Total number of journal objects:   %8u\n", block_.total.journalObjects);
    ZAR_TRACE(TR_STATS, "Total number of bytes pre-compress:  %8llu\n", block_.total.bytesPreCompress);
    ZAR_TRACE(TR_STATS, "Total number of bytes post-compress: %8llu\n", block_.total.bytesPostCompress);
    if (wantsReport(block_, *options)) writeStatusReport(block_, options->errorLogName);
    if (shows_.scheduleLog) schedLogWrite(nlMsgTextW(11435));
    if (options->eventLogging) recordInEventLog(lines, block_);
}

}  // namespace zar
