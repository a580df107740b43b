/*
 * Measures how each thread's time divides among named categories and appends the result to a
 * report file. instrInit opens the file and instrStart a class; then instrBegin, instrEnd and
 * instrReplace find the calling thread's InstrFrame through frameOf and move its stack, whose top
 * is the category being charged. instrStop closes the frames of a class and writes their rows. A
 * thread may take mutex_ while it holds a frame's mutex, so no method may lock a frame while it
 * holds mutex_.
 */
#include "base/trace/instrumentation.h"

#include <algorithm>
#include <ranges>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"

namespace zar {
namespace {

using Clock = std::chrono::steady_clock;

// In the order of InstrCategory, whose value is the index. A name too few would still compile and
// leave a null pointer at the end.
constexpr std::array<const char*, instrCategories> names = {
    "Other",
    "Query Server Dirs",
    "Query Server Files",
    "Process Dirs",
    "Cache Examine",
    "Solve Tree",
    "Compute",
    "BeginTxn Verb",
    "Transaction",
    "File I/O",
    "Compression",
    "Encryption",
    "CRC",
    "Delta",
    "Data Verb",
    "Confirm Verb",
    "EndTxn Verb",
    "Sleep",
    "TCP Read",
    "Dedup fingerprint",
    "VCX Digest (dedup)",
    "Query Dedup Cache",
    "Query Server Dedup",
    "Update Dedup Cache",
    "VM snapshot",
    "VM Send Data",
    "VM Get Data",
    "VM Query",
    "VM Query VE",
    "VM Assign",
    "VM VCM lock",
    "VM Transaction",
    "VM I/O",
    "VM Control File I/O",
    "Thread Wait",
    "Waiting on App",
    "API Send Data",
    "API Query",
    "API Get Data",
    "API End Txn",
    "API Dedup fingerprint",
    "API VCX Digest (dedup)",
    "API Query Dedup Cache",
    "API Query Server Dedup",
    "API Misc",
    "DB Query",
    "DB Ins/Update",
    "DB Delete",
    "DB Treewalk Callback",
    "DB Treewalk",
};

struct ClassName {
    InstrClass bit;
    const char* name;
};
// The destructor and instrThreadBegin go through this table, and ownFrames takes its size from it.
constexpr ClassName classes[] = {
    {instrDetail, "Client detail"}, {instrApi, "API"}, {instrDbOps, "DB Operations"}};

constexpr std::string_view line = "------------------------------------------------------------------\n";
constexpr std::string_view banner =
    "====================> C O M M E N C E  N E W  R E P O R T <====================\n";

std::size_t indexOf(InstrCategory category) {
    return static_cast<std::size_t>(category);
}
const char* nameOf(InstrCategory category) {
    return names[indexOf(category)];
}
double seconds(Clock::duration time) {
    return std::chrono::duration<double>(time).count();
}

}  // namespace

// One thread's account of one class. Only the thread writes into it, until the report closes it.
struct InstrFrame {
    // A category on the stack, with the moment from which its time is still to be charged.
    struct Entry {
        InstrCategory category = InstrCategory::other;
        Clock::time_point enteredAt;
    };

    InstrFrame(std::uint64_t ofStart, std::uint16_t ofClass)
        : number(ofStart), instrClass(ofClass), thread(psThreadSelf()), start(Clock::now()) {
        // The bottom entry is the category other, running from the start; it takes the time that
        // no mark claims.
        stack[0].enteredAt = start;
        count[0] = 1;
    }

    Entry& top() { return stack[depth]; }
    // Books the time since the last change to the top category and restarts its count, so no span
    // is booked twice. Compute begun at 0, Compression from 3 to 5, Compute ended at 9: Compute
    // gets 3 + 4 = 7, Compression 2.
    void charge(Clock::time_point now) {
        time[indexOf(top().category)] += now - top().enteredAt;
        top().enteredAt = now;
    }
    // Only the first call counts: a thread that ended keeps its elapsed time when instrStop closes
    // its frame again later.
    void close() {
        if (isClosed) return;
        const Clock::time_point now = Clock::now();
        charge(now);
        elapsed = now - start;
        isClosed = true;
    }

    // The number of the class's start it belongs to; frameOf compares it to tell a frame of an
    // earlier run.
    const std::uint64_t number;
    const std::uint16_t instrClass;
    const std::uint32_t thread;
    const Clock::time_point start;

    // Needed because instrStop closes and reads the frame from another thread.
    std::mutex mutex;
    bool isClosed = false;
    Clock::duration elapsed{};
    std::array<Clock::duration, instrCategories> time{};
    std::array<std::uint32_t, instrCategories> count{};
    std::size_t depth = 0;
    std::array<Entry, 50> stack{};
};

namespace {

// Shared with frames_, so a frame outlives its thread until the report, and the report's removal
// does not take it from under the thread.
thread_local std::array<std::shared_ptr<InstrFrame>, std::size(classes)> ownFrames;

}  // namespace

Rc instrObj::instrInit(std::u16string_view errorLog, std::uint16_t wanted, bool detail) {
    // The report lies beside the error log: "C:\logs\error.log" leads to
    // "C:\logs\zarinstr.report.p" and the process number. Without a backslash the name has no
    // directory.
    const std::size_t slash = errorLog.rfind(u'\\');
    const std::u16string name = std::u16string(errorLog.substr(0, slash == errorLog.npos ? 0 : slash + 1)) +
                                formatText(u"zarinstr.report.p%u", GetCurrentProcessId());
    ZAR_TRACE(TR_INSTRUMENT, "File name: '%s', instrumentaion class: %d", name, wanted);
    // Opened for appending, and an existing file is kept, so a later report follows the earlier
    // ones.
    const Rc rc = psFileOpen(report_, name, FILE_APPEND_DATA | WRITE_DAC, FILE_SHARE_READ | FILE_SHARE_WRITE,
                             OPEN_ALWAYS);
    if (rc.failed()) {
        nlPrintf(9178, "Instrumentation", name, psGetErrorText(GetLastError()));
        return rc;
    }
    // Set only once the file is open; instrStart ignores classes that are not in it.
    active_ = wanted;
    detail_ = detail;
    return {};
}

instrObj::~instrObj() {
    // A class that is not running makes instrStop return at once, so only open ones are reported.
    for (const ClassName& each : classes) instrStop(each.bit);
}

void instrObj::write(std::string_view text) {
    (void)psFileWrite(report_, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

// Expects one single bit out of classes, since the bit also serves to work out an index.
void instrObj::instrStart(std::uint16_t instrClass) {
    if ((active_ & instrClass) == 0) return;
    {
        const std::lock_guard lock(mutex_);
        // The first class of a run writes the banner and sets the time that the reports show;
        // further classes join that run.
        if (started == 0) {
            startedAt_ = std::time(nullptr);
            write("\n\n" + std::string(banner) + std::string(banner) + "\n\n");
        }
        // Bits 1, 2 and 4 become the places 0, 1 and 2. The number is set before the bit in
        // started, so that a thread that sees the class running finds the new number.
        starts_[instrClass >> 1] = ++allStarts_;
        started |= instrClass;
    }
    (void)frameOf(instrClass);
    ZAR_TRACE(TR_INSTRUMENT, "Started instrumentation for classes %d", started.load());
}

// The calling thread's, made at its first mark.
InstrFrame* instrObj::frameOf(std::uint16_t instrClass) {
    // After an error the status is no longer success, and marks of all threads and classes come to
    // nothing.
    if (status_ != Status::success || (started & instrClass) == 0) return nullptr;
    std::shared_ptr<InstrFrame>& frame = ownFrames[instrClass >> 1];
    const std::uint64_t start = starts_[instrClass >> 1];
    // A frame from before the last start is closed; the thread gets a fresh one.
    if (!frame || frame->number != start) {
        frame = std::make_shared<InstrFrame>(start, instrClass);
        const std::lock_guard lock(mutex_);
        frames_.push_back(frame);
    }
    return frame.get();
}

// Makes the frames now, so that their elapsed time runs from the thread's begin and not from its
// first mark.
void instrObj::instrThreadBegin() {
    for (const ClassName& each : classes) (void)frameOf(each.bit);
}

void instrObj::instrThreadEnd() {
    for (const std::shared_ptr<InstrFrame>& frame : ownFrames) {
        if (!frame) continue;
        const std::lock_guard lock(frame->mutex);
        // The frame stays in frames_ for the report; later marks of this thread find it closed and
        // do nothing.
        frame->close();
    }
}

void instrObj::suspend(Status status, std::string_view what, InstrCategory category,
                       const InstrFrame& frame) {
    // When several threads fail together, exchange lets just one of them write the message.
    if (status_.exchange(status) != Status::success) return;
    const std::lock_guard lock(mutex_);
    write(formatNarrow("ERROR: %s, Thread: %u, category being %s: %s\n", what, frame.thread,
                       status == Status::stackOverflow ? "entered" : "ended", nameOf(category)));
    if (status == Status::invalidEnd)
        write(formatNarrow("Current category is: %s\n", nameOf(frame.stack[frame.depth].category)));
    write("Instrumentation engine suspends operation.\n");
}

void instrObj::detailLine(const char* kind, InstrCategory first, const char* then, InstrCategory second) {
    // The line has two separate targets: the trace by its flag, the report by detail_. With
    // neither, the formatting is saved.
    if (!detail_ && !traceOn(TR_INSTRUMENT_CLIENT_DETAIL)) return;
    std::uint32_t milliseconds = 0;
    const DateTexts now = dateToStrings(dateGetCurrentMs(milliseconds));
    const std::string text =
        formatNarrow("%s %s.%03u TID: %u, %s: %s, %s: %s\n", now.date, now.time, milliseconds, psThreadSelf(),
                     kind, nameOf(first), then, nameOf(second));
    ZAR_TRACE(TR_INSTRUMENT_CLIENT_DETAIL, "%s", text);
    if (!detail_) return;
    const std::lock_guard lock(mutex_);
    write(text);
}

void instrObj::push(InstrFrame& frame, InstrCategory category, Clock::time_point now) {
    frame.charge(now);
    // The stack has 50 places and other holds the lowest, so 49 categories can be nested; the next
    // one suspends everything.
    if (frame.depth + 1 == frame.stack.size()) {
        suspend(Status::stackOverflow, "Stack overflow detected", category, frame);
        return;
    }
    frame.stack[++frame.depth] = {category, now};
    ++frame.count[indexOf(category)];
}

bool instrObj::pop(InstrFrame& frame, InstrCategory category, Clock::time_point now) {
    // Categories must end in reverse order of their begin. On a mismatch the frame is left
    // untouched.
    if (frame.top().category != category) {
        suspend(Status::invalidEnd, "Invalid category detected", category, frame);
        return false;
    }
    frame.charge(now);
    // The category below resumes from now, so it is not charged for the nested time. Callers make
    // sure that depth is above 0.
    frame.stack[--frame.depth].enteredAt = now;
    return true;
}

void instrObj::instrBegin(InstrCategory category) {
    InstrFrame* const frame = frameOf(instrClassOf(category));
    if (!frame) return;
    const std::lock_guard lock(frame->mutex);
    if (frame->isClosed) return;
    // Written before the clock is read, so the cost of the line falls to the suspended category,
    // not to the new one. instrEnd writes it after pop for the same reason.
    detailLine("Begin", category, "Suspend", frame->top().category);
    push(*frame, category, Clock::now());
}

void instrObj::instrEnd(InstrCategory category) {
    InstrFrame* const frame = frameOf(instrClassOf(category));
    if (!frame) return;
    const std::lock_guard lock(frame->mutex);
    // Depth 0 means an end without a begin, as when the class was started in the middle of a
    // category. It is ignored, and other is never popped.
    if (frame->isClosed || frame->depth == 0) return;
    if (pop(*frame, category, Clock::now())) detailLine("End", category, "Resume", frame->top().category);
}

void instrObj::instrReplace(InstrCategory category) {
    InstrFrame* const frame = frameOf(instrClassOf(category));
    if (!frame) return;
    const std::lock_guard lock(frame->mutex);
    if (frame->isClosed) return;
    detailLine("Replace", frame->top().category, "With", category);
    const Clock::time_point now = Clock::now();
    // Popped by its own category, so it cannot mismatch. Both steps use the same moment, so the
    // category below gets no time in between. At depth 0 this is a plain begin.
    if (frame->depth > 0) (void)pop(*frame, frame->top().category, now);
    push(*frame, category, now);
}

void instrObj::instrAddComment(std::string_view text) {
    const std::lock_guard lock(mutex_);
    if (active_ != 0) comments_.emplace_back(text);
}

std::string instrObj::rowsOf(const InstrFrame& frame, std::uint16_t instrClass) const {
    using enum InstrCategory;
    Clock::duration sum{};
    bool isBusy = false;
    std::string rows;
    const auto row = [&](std::size_t i) {
        // 1.5 seconds over 3 uses show as an average of 500.0 milliseconds; a count of 0 shows 0
        // instead of dividing.
        const double time = seconds(frame.time[i]);
        return formatNarrow("%-23s%9.3f\t%9.1f\t%9u\n", names[i], time,
                            frame.count[i] ? time * 1000 / frame.count[i] : 0, frame.count[i]);
    };
    // Starts at 1, because other has a count in every frame and would make each thread look
    // active. Its row is added at the end.
    for (std::size_t i = 1; i < instrCategories; ++i) {
        const auto category = static_cast<InstrCategory>(i);
        if (instrClassOf(category) != instrClass || frame.count[i] == 0) continue;
        sum += frame.time[i];
        // A thread that only slept or waited counts as idle and gets a single line instead of a
        // table.
        isBusy = isBusy || (category != InstrCategory::sleep && category != threadWait);
        rows += row(i);
    }
    if (!isBusy || sum == Clock::duration::zero())
        return formatNarrow("No instrumented activity reported for thread %u\n", frame.thread);
    return formatNarrow("Detailed Instrumentation statistics for\n\nThread: %u  Elapsed time = %9.3f sec\n",
                        frame.thread, seconds(frame.elapsed)) +
           "\nSection                  Actual(sec)\tAverage(msec)\tFrequency used\n" + std::string(line) +
           rows + row(0);
}

void instrObj::instrStop(std::uint16_t instrClass) {
    std::vector<std::shared_ptr<InstrFrame>> stopped;
    {
        const std::lock_guard lock(mutex_);
        if ((active_ & started & instrClass) == 0) return;
        // From here on frameOf gives no frame for this class. A thread that already has one finds
        // it closed once it gets the frame's mutex.
        started &= static_cast<std::uint16_t>(~instrClass);
        const auto isOther = [&](const auto& frame) { return frame->instrClass != instrClass; };
        // Moves the frames of this class to the back, with the order kept in both parts; the
        // result begins at the first of them.
        const auto first = std::ranges::stable_partition(frames_, isOther).begin();
        stopped.assign(first, frames_.end());
        frames_.erase(first, frames_.end());
    }
    std::string rows;  // a thread that writes into its frame may want the mutex
    // The frame made last is reported first.
    for (const std::shared_ptr<InstrFrame>& frame : stopped | std::views::reverse) {
        const std::lock_guard closing(frame->mutex);
        // Charges the category still running and sets elapsed, which rowsOf prints.
        frame->close();
        rows += std::string(line) + rowsOf(*frame, instrClass);
    }
    const auto* const known = std::ranges::find(classes, instrClass, &ClassName::bit);
    const char* const outcomes[] = {"Success", "Stack overflow", "Invalid category end call"};
    const std::lock_guard lock(mutex_);
    // One write under the mutex, so no detail line lands inside the report. std::ctime ends its
    // text with a line feed, so its format has none.
    write("\n" + std::string(line) +
          formatNarrow("\nKRV Client final instrumentation statistics: %s", std::ctime(&startedAt_)) +
          formatNarrow("Instrumentation class: %s\nCompletion status: %s\n\n", known->name,
                       outcomes[static_cast<std::size_t>(status_.load())]) +
          std::string(line) + rows + std::string(line));
    // Comments belong to the whole run and follow the report of the last class to stop.
    if (started != 0) return;
    for (const std::string& comment : comments_) write(comment + "\n");
    comments_.clear();
}

void InstrInterval::begin() {
    // Without a current instrObj the interval measures nothing.
    object_ = current<instrObj>();
    if (object_) object_->instrBegin(category_);
}

}  // namespace zar
