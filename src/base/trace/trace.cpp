/*
 * Formats trace lines and sends them to one output, a file, a standard stream or a console
 * callback, and keeps the settings for it. A line goes from traceLine or traceWrite through
 * writeLine to State::line, which adds banner and prefixes, and on to State::write, which shuts
 * the trace down when the output fails. The public functions reach the state through withTrace,
 * which takes the one lock and finds the current Trace. Names and sizes are set before open() uses
 * them, and close() forgets them again. The class flags live outside the state and are read
 * without the lock.
 */
#include "base/trace/trace.h"

#include <cerrno>
#include <mutex>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace_console.h"
#include "base/trace/trace_output.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/processes/threads.h"
#include "platform/text/text.h"

namespace zar {

// Apart from construction and destruction, the state is used under traceMutex(). Its methods take
// no lock themselves and must not call the public functions, whose withTrace would do nothing
// there.
struct Trace::State {
    State(ProgramType programType, std::function<TraceThread()> describe)
        : type(programType), describeThread(std::move(describe)) {}

    ProgramType type;
    std::function<TraceThread()> describeThread;

    TraceOutput output;
    TraceSizes sizes;
    std::u16string fileName;  // as set, before segments are numbered
    bool enabled = false;
    bool prefixPending = true;  // the next list of flags begins with PREFIX and TIMESTAMP
    bool consoleAllowed = true;
    TraceConsoleCallback console;
    std::FILE* echo = nullptr;
    std::u16string errorProgram;
    // Starts as the thread that builds the trace, so that thread gets no banner until another one
    // has written.
    std::uint32_t lastThread = GetCurrentThreadId();

    // Quiet mode silences the standard streams alone; a trace to a file goes on.
    bool active() const {
        return enabled && output.isOpen() && (consoleAllowed || !output.isStandardStream());
    }
    std::string banner(const TraceThread* thread);
    std::string prefix(const TraceThread* thread);
    enum class Reason { none, told };  // of a failure
    void write(std::string_view text, Reason reason = Reason::none);
    void line(std::string_view text, const TraceThread* thread = nullptr);
    Rc open(std::string_view name, bool announce, TraceOutput::Links links = TraceOutput::Links::follow);
    void close(bool closeOutput);
    void announce();
};

namespace {

// In bytes, with the source prefix but without the time, process and thread prefixes, which are
// added later.
constexpr std::size_t longestLine = 19597;
constexpr std::size_t longestName = 6000;

// Indexed by the number of the ProgramType, so the order here must follow that enum.
constexpr std::string_view programTags[] = {
    "[ctCLBackup  ]", "[ctCLAdmin   ]", "[ctGUIBackup ]", "[ctODBCDriver]", "[ctCLAPI     ]",
    "[ctCLSpaceMGT]", "[ctDICAD     ]", "[ctDIWebClien]", "[ctJBBDaemon ]", "[ctUtlAppl   ]",
    "[ctCLUtlAppl ]", "[ctGUIUtlAppl]", "[ctDIJavaGUI ]"};

// One lock for the output and all settings. It is never destroyed, and the
// trace is looked up only while it is held: a line that comes late finds no
// trace instead of a dead one.
std::mutex& traceMutex() {
    static std::mutex& mutex = *new std::mutex;
    return mutex;
}

// What writing a line calls may want to trace in turn; those lines are dropped.
thread_local bool insideTrace = false;

// Runs the action on the trace in place, if there is one.
auto withTrace(auto action) -> decltype(action(std::declval<Trace::State&>())) {
    using Result = decltype(action(std::declval<Trace::State&>()));
    // Must come before the lock: the mutex is not recursive, and a second lock by the same thread
    // would hang or worse. The caller gets a default result: false, an empty text, null, or an Rc
    // that reads as success.
    if (insideTrace) return Result();
    // Declared first and so destroyed last: errno and the last error are put back after the action
    // and the unlocking are done.
    const KeepErrors keep;
    const Meanwhile inside(insideTrace, true);
    std::lock_guard lock(traceMutex());
    Trace* trace = current<Trace>();
    return trace ? action(trace->state()) : Result();
}

std::string withoutQuotes(std::string_view name) {
    if (name.empty() || (name.front() != '"' && name.front() != '\'')) return std::string(name);
    // The text ends at the matching quote and the rest is dropped: "a b"xyz gives a b. Without a
    // closing quote all after the first one counts.
    const std::size_t end = name.find(name.front(), 1);
    return std::string(name.substr(1, end == name.npos ? name.npos : end - 1));
}

// STDOUT, STDERR, CONSOLE or an absolute file name; empty when it is invalid.
std::u16string outputName(std::string_view given) {
    const std::string name = withoutQuotes(given);
    if (name.empty() || name.size() > longestName) return {};
    // Upper case is for the comparison alone; a file name keeps its case.
    std::u16string special = toUtf16(name);
    upperCase(special);
    if (special == u"STDOUT" || special == u"STDERR" || special == u"CONSOLE") return special;
    return psFileLocalName(toUtf16(name)).value_or(toUtf16(name));
}

// The text of a line with its thread, asked for while no lock is held.
void writeLine(std::string_view text) {
    std::function<TraceThread()> describe;
    // The function is copied out under the lock and called after it is released, since it may take
    // locks of its own. A thread that held such a lock while tracing would otherwise block both.
    if (traceOn(TR_TID)) withTrace([&](Trace::State& trace) { describe = trace.describeThread; });
    TraceThread thread;
    if (describe && !insideTrace) {
        const KeepErrors keep;
        // Lines that describe() traces are dropped; otherwise it would be asked again for each of
        // them without end.
        const Meanwhile inside(insideTrace, true);
        thread = describe();
    }
    withTrace([&](Trace::State& trace) {
        // Tested here, under the same lock as the writing, because the trace may have been closed
        // while describe() ran.
        if (trace.active()) trace.line(text, describe ? &thread : nullptr);
    });
}

}  // namespace

KeepErrors::KeepErrors() : errno_(errno), lastError_(GetLastError()) {}
KeepErrors::~KeepErrors() {
    SetLastError(lastError_);
    errno = errno_;
}

// --- Writing ---

std::string sourcePrefix(const std::source_location& where) {
    if (!traceOn(TR_PREFIX)) return {};
    std::string_view file = where.file_name();
    // Cuts the path after the last "/src/", five characters long: /home/src/base/trace/trace.cpp
    // becomes base/trace/trace.cpp. A path without it stays whole.
    if (const std::size_t root = file.rfind("/src/"); root != file.npos) file.remove_prefix(root + 5);
    return formatNarrow("%-20s(%4u): ", file, where.line());
}

// Where another thread goes on writing.
std::string Trace::State::banner(const TraceThread* thread) {
    const std::uint32_t id = GetCurrentThreadId();
    // Asking has an effect: the new thread is remembered below, so a second call for the same line
    // returns nothing. Call it once for a line.
    if (!thread || id == lastThread) return {};
    lastThread = id;
    const char* tag = type == ProgramType::acceptor                                    ? "CAD    "
                      : type == ProgramType::webClient || type == ProgramType::javaGui ? "Agent  "
                                                                                       : "       ";
    return formatNarrow("\n%32s thread %s%2u================>\n", thread->name, tag, thread->number);
}

std::string Trace::State::prefix(const TraceThread* thread) {
    std::string text;
    if (traceOn(TR_TIMESTAMP)) {
        std::uint32_t micros = 0;
        const DateTexts now = dateToStrings(dateGetCurrentMicros(micros));
        // Milliseconds are cut, not rounded: 7999 microseconds show as 007. The time text is taken
        // up to its first blank, or whole if it has none.
        text += formatNarrow("%s %s.%03u ", now.date,
                             std::string_view(now.time).substr(0, now.time.find(' ')), micros / 1000);
    }
    if (traceOn(TR_PID)) text += formatNarrow("[%.6u] ", GetCurrentProcessId());
    if (thread) text += formatNarrow("[%u] ", GetCurrentThreadId());
    if (traceOn(TR_CLIENTTYPE)) {
        const auto tag = static_cast<std::size_t>(type);
        // A number beyond the table, such as that of a program type added without a tag, gets the
        // general tag instead of reading past the end.
        text += tag < std::size(programTags) ? programTags[tag] : "[ctUnkown    ]";
    }
    // The client type alone does not bring the colon.
    if (traceOn(TR_TIMESTAMP) || traceOn(TR_PID) || traceOn(TR_TID)) text += ": ";
    return text;
}

void Trace::State::line(std::string_view text, const TraceThread* thread) {
    // Everything goes out in one write, so a failure cannot leave a prefix without its text. A
    // console gets no time or process prefix, and the banner comes as a text of its own.
    if (!output.isConsole()) return write(banner(thread) + prefix(thread) + std::string(text));
    if (const std::string name = banner(thread); !name.empty()) write(name);
    write(text);
}

void Trace::State::write(std::string_view text, Reason reason) {
    if (output.write(text).ok()) return;
    // Error and name are fetched before close(), whose own calls can change the last error.
    // Closing also switches the classes off, so later lines do not run into the same failure.
    const DWORD error = GetLastError();
    const std::string name = typedPathOf(output.name());
    close(true);
    if (reason == Reason::told)
        std::printf("Unable to write to trace file %s error is (%u) %s. Tracing disabled.\n", name.c_str(),
                    error, toUtf8(psGetErrorText(error)).c_str());
    else
        std::printf("Unable to write to trace file %s. Tracing disabled.\n", name.c_str());
}

void traceLine(std::string_view text, std::source_location where) {
    // Needed besides the one in withTrace, because the line is built before that is reached.
    const KeepErrors keep;
    std::string line = sourcePrefix(where);
    line += text;
    // Cut first and ended afterwards: a long line that loses its "\n" here gets a new one below,
    // which may make it one byte longer than the limit.
    line.resize(wholeCharacters(line, longestLine).size());
    if (!line.ends_with('\n')) line += '\n';
    writeLine(line);
}

void traceWrite(std::string_view text) {
    writeLine(text);
}

void trWriteRaw(std::string_view text) {
    withTrace([&](Trace::State& trace) {
        // Goes past State::line, so there is neither banner nor prefix, and a failed write is
        // reported with its error number and text.
        if (trace.active()) trace.write(text, Trace::State::Reason::told);
    });
}

bool trIsActive() {
    return withTrace([](Trace::State& trace) { return trace.active(); });
}

void TraceScope::enter() const {
    traceLine(formatNarrow("ENTER =====> %s\n", function_), where_);
}

void TraceScope::exit() const {
    // The Rc is read now, so the line shows its final value; it must be declared before the scope
    // to be still alive. The source position is that of the scope's construction, the same as in
    // the ENTER line.
    traceLine(rc_ ? formatNarrow("EXIT  <===== %s, rc = %d\n", function_, *rc_)
                  : formatNarrow("EXIT  <===== %s\n", function_),
              where_);
}

// --- Set-up ---

Trace::Trace(ProgramType type, std::function<TraceThread()> describeThread)
    : state_(new State(type, std::move(describeThread))) {
    // These flags belong to the process and not to the state, so whatever was set before the trace
    // was built is lost.
    clearTraceClasses();
    clearTestFlags();
}

Trace::~Trace() {
    // Lines that closing would trace are dropped, as they would wait for the lock held here. The
    // trace must no longer be the current one by now, because state_ is freed after the lock is
    // released.
    const Meanwhile inside(insideTrace, true);
    std::lock_guard lock(traceMutex());
    state_->close(true);
    clearTestFlags();
}

Rc Trace::State::open(std::string_view name, bool announceIt, TraceOutput::Links links) {
    const std::u16string wanted = outputName(name);
    if (wanted.empty()) {
        std::printf("Invalid trace file name\n");
        return rc::refused;
    }
    if (output.isOpen()) return {};
    // A name from trSetFileName wins over the one given here, though the given one must be valid
    // all the same. After set "a.trc" and open "b.trc", a.trc is opened.
    if (fileName.empty()) fileName = wanted;

    if (const Rc rc = output.open(fileName, sizes, console, links); rc.failed()) {
        // Both values are taken before close(), which clears fileName.
        const std::string failed = typedPathOf(output.name());
        const bool refusedConsole = fileName == u"CONSOLE";
        close(true);
        // A refused console counts as success, so the caller carries on without a trace.
        if (refusedConsole) return {};  // the trace stays off
        // Who asks from outside is told there, and not on this process's screen.
        if (consoleAllowed && links == TraceOutput::Links::follow)
            std::printf("Unable to open trace output file %s\n", failed.c_str());
        return rc;
    }
    // CONSOLE switches the trace on by itself, as a file does below. STDOUT and STDERR write
    // nothing until traceSetFlags or trEnable has enabled it.
    enabled = enabled || output.isConsole();
    if (output.isConsole()) std::printf("Tracing to stderr\n");
    if (output.isStandardStream() && active())
        line(output.isStandardError() ? "Tracing to stderr\n" : "Tracing to stdout\n");
    if (output.isFile()) {
        // Giving a size turns these two classes on even if the flags list left them off.
        if (sizes.given) {
            setTraceClass(TR_TIMESTAMP);
            setTraceClass(TR_PREFIX);
        }
        enabled = true;
        if (announceIt) announce();
    }
    return {};
}

void Trace::State::announce() {
    const DateTexts now = dateToStrings(dateGetCurrent());
    // No thread is passed, so these lines have no banner or thread number. Time and process still
    // stand before them when those classes are on.
    line(formatNarrow("Tracing to file: %s\n", typedPathOf(output.name())));
    line(formatNarrow("Tracefile maximum length set to %lu MB.\n", sizes.maximum));
    line(formatNarrow(
        "----------------------------------------------------------------\n%s %s - Trace begun.\n", now.date,
        now.time));
    line("Unicode Client\n");
}

void Trace::State::close(bool closeOutput) {
    // Classes go off even when the output is to stay open. enabled is left alone, so a later open
    // on STDOUT can write at once.
    clearTraceClasses();
    if (closeOutput) {
        const std::string name = typedPathOf(output.name());
        if (output.close().failed())
            std::printf("Unable to close trace output file %s: %s \n", name.c_str(),
                        toUtf8(psGetErrorText(GetLastError())).c_str());
    }
    // The sizes, like the name below, hold for one opening and must be set again before the next.
    sizes = {};
    prefixPending = true;
    fileName.clear();
}

Rc traceOpen(std::string_view name, bool announce) {
    // With no Trace in place this returns a default Rc, which looks like success; trIsOpen tells
    // the difference.
    return withTrace([&](Trace::State& trace) { return trace.open(name, announce); });
}

Rc traceOpenFromOutside(std::string_view name) {
    return withTrace([&](Trace::State& trace) { return trace.open(name, true, TraceOutput::Links::refuse); });
}

void traceClose(bool closeOutput) {
    withTrace([&](Trace::State& trace) { trace.close(closeOutput); });
}

Rc trSetFileName(std::string_view name) {
    const std::u16string wanted = outputName(name);
    if (wanted.empty()) {
        // Printed outside withTrace, so that lines traced by the message code are not dropped.
        nlPrintf(1824);
        return rc::refused;
    }
    withTrace([&](Trace::State& trace) {
        // The answer is success also when an earlier name is kept and this one is ignored.
        if (trace.fileName.empty()) trace.fileName = wanted;
    });
    return {};
}

std::string trGetFileName() {
    return withTrace([](Trace::State& trace) {
        // The output's own name comes first, since with numbered segments it can differ from the
        // one that was set.
        return toUtf8(trace.output.isOpen() ? trace.output.name() : trace.fileName);
    });
}

void trSetMaxSize(std::uint32_t megabytes) {
    withTrace([&](Trace::State& trace) { trace.sizes.setMaximum(megabytes); });
}
void trSetSegSize(std::uint32_t megabytes) {
    withTrace([&](Trace::State& trace) { trace.sizes.setSegment(megabytes); });
}

Rc traceSetFlags(std::string_view list, bool silent) {
    const KeepErrors keep;
    withTrace([](Trace::State& trace) {
        // The two defaults are set before the list is parsed, so the list has the last word on
        // them. Later lists leave them as they are until close() makes them pending again.
        if (trace.prefixPending) {
            setTraceClass(TR_PREFIX);
            setTraceClass(TR_TIMESTAMP);
        }
        trace.prefixPending = false;
        trace.enabled = true;
    });
    // Parsed without the lock, and also when no Trace is in place, because the flags do not belong
    // to it.
    return trParseFlags(list, silent);
}

void trEnable() {
    // Does nothing until a file name is known, from trSetFileName or an open.
    withTrace([](Trace::State& trace) { trace.enabled = trace.enabled || !trace.fileName.empty(); });
}
void trDisable() {
    // Pauses the writing; output, name and classes stay, and trEnable resumes it.
    withTrace([](Trace::State& trace) { trace.enabled = false; });
}
bool trIsEnabled() {
    return withTrace([](Trace::State& trace) { return trace.enabled; });
}
bool trIsOpen() {
    return withTrace([](Trace::State& trace) { return trace.output.isOpen(); });
}
bool trIsCommTraceOn() {
    return traceOn(TR_COMM) || traceOn(TR_COMMDETAIL) || traceOn(TR_COMMFULL) || traceOn(TR_DELTA) ||
           traceOn(TR_DELTASTAT);
}
void trSetQuiet() {
    // Holds for the rest of the trace's life, as close() does not reset it.
    withTrace([](Trace::State& trace) { trace.consoleAllowed = false; });
}

void trShowOutput(std::string_view text) {
    withTrace([=](Trace::State& trace) {
        // Reaches the console even when the trace is disabled or quiet. A failed write is ignored
        // and does not close the trace.
        if (trace.output.isConsole()) static_cast<void>(trace.output.write(text));
    });
}

void trSetOutputCallback(TraceConsoleCallback callback) {
    // open() hands it to the output, so it has to be set before the trace is opened as CONSOLE.
    withTrace([&](Trace::State& trace) { trace.console = std::move(callback); });
}
void trSetEchoStream(std::FILE* stream) {
    // Kept but not owned: closing the trace leaves the stream open.
    withTrace([&](Trace::State& trace) { trace.echo = stream; });
}
std::FILE* trGetEchoStream() {
    return withTrace([](Trace::State& trace) { return trace.echo; });
}
void trSetErrorProg(std::u16string_view name) {
    withTrace([&](Trace::State& trace) { trace.errorProgram = name; });
}
std::u16string trGetErrorProg() {
    return withTrace([](Trace::State& trace) { return trace.errorProgram; });
}

// --- What is on ---

void trPrintEnabledClasses() {
    // The calls below take the lock one by one, so lines of other threads may come in between.
    if (!trIsActive()) return;
    traceWrite("Current trace classes enabled: \n");
    std::string names;
    for (std::uint16_t i = 0; i < traceClassCount; ++i) {
        if (!traceOn(static_cast<TraceClass>(i))) continue;
        if (!names.empty()) names += ", ";
        names += traceClassName(static_cast<TraceClass>(i));
    }
    if (names.empty()) {
        trWriteRaw("None\n\nTracing not active.\n");
        return;
    }
    const std::string name = trGetFileName();
    // The special names can be compared as they are, because outputName has put them in upper
    // case.
    trWriteRaw(names + "\n\n" +
               (name == "STDERR" || name == "CONSOLE" ? "Tracing is active to standard error.\n"
                : name == "STDOUT"                    ? "Tracing is active to standard output.\n"
                                   : "Tracing is active to file '" + typedPathOf(toUtf16(name)) + "'\n\n"));
}

void trPrintEnabledTestFlags() {
    if (!trIsActive()) return;
    traceWrite("Current testflags enabled: \n");
    for (std::uint16_t i = 0; i < testFlagCount; ++i)
        if (testFlag(static_cast<TestFlag>(i))) trWriteRaw(testFlagListing(static_cast<TestFlag>(i)) + "\n");
}

std::string trStatus(TraceStatus selector) {
    // The name shown is the one that was set, without a segment's number. With no Trace in place
    // this part is empty, and the classes are still listed.
    std::string text = withTrace([](Trace::State& trace) {
        return formatNarrow(
            "  TRACEFILE:    %s\n  TRACEMAX :    %u\n  TRACESEGSIZE: %u\n  TRACE STATUS: %s\n\n",
            typedPathOf(trace.fileName), trace.sizes.maximum, trace.sizes.segment,
            trace.output.isOpen() ? "Enabled" : "Disabled");
    });
    switch (selector) {
        case TraceStatus::summary:
            return text;
        case TraceStatus::enabled:
            text += nlMsgText(11230);
            break;
        case TraceStatus::disabled:
            text += nlMsgText(11231);
            break;
        case TraceStatus::all:
            text += nlMsgText(11232);
            break;
    }
    for (std::uint16_t i = 0; i < traceClassCount; ++i) {
        const auto traceClass = static_cast<TraceClass>(i);
        const bool on = traceOn(traceClass);
        const std::string_view name = traceClassName(traceClass);
        // The full list has two columns: classes 0 and 1 share a row, then 2 and 3. Otherwise a
        // class is listed when its state matches the selector: on for enabled, off for disabled.
        if (selector == TraceStatus::all)
            text += formatNarrow("  %-23s%s", name, on ? "ON " : "OFF") + (i % 2 == 0 ? "     " : "\n");
        else if (on == (selector == TraceStatus::enabled))
            text += formatNarrow("  %s\n", name);
    }
    // Ends the half row that an odd number of classes leaves; after an even number it makes an
    // empty line.
    if (selector == TraceStatus::all) text += "\n";
    return text;
}

}  // namespace zar
