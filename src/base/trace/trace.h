// The trace: lines for developers and service staff, written when their class
// is on.
//
//     ZAR_TRACE(TR_SESSION, "sign-on to %s, rc = %d", server, rc);
//     TraceScope scope("sessOpen", &rc);  // "ENTER =====> ..." and "EXIT  <===== ..."
//
// A trace call that is off costs one byte test and evaluates none of its
// arguments. No trace call changes errno or the last error. Any thread may
// trace at any time, also before the trace is open and after it is closed.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <source_location>
#include <string>
#include <string_view>

#include "base/program_type.h"
#include "base/rc.h"
#include "base/text/format.h"
#include "base/trace/trace_flags.h"

namespace zar {

// Keeps errno and the last error of the calling thread over its lifetime.
class KeepErrors : NoCopy {
public:
    KeepErrors();
    ~KeepErrors();

private:
    int errno_;
    std::uint32_t lastError_;
};

// The format is one of base/text/format.h; a line ends itself with "\n" or gets one.
#define ZAR_TRACE(traceClass, ...)                              \
    do {                                                        \
        if (::zar::traceOn(traceClass)) [[unlikely]] {          \
            const ::zar::KeepErrors keepErrors_;                \
            ::zar::traceLine(::zar::formatNarrow(__VA_ARGS__)); \
        }                                                       \
    } while (false)

class TraceScope : NoCopy {
public:
    explicit TraceScope(const char* function, const Rc* rc = nullptr,
                        std::source_location where = std::source_location::current())
        : function_(function), rc_(rc), where_(where) {
        if (traceOn(TR_ENTER)) [[unlikely]]
            enter();
    }
    ~TraceScope() {
        if (traceOn(TR_EXIT)) [[unlikely]]
            exit();
    }

private:
    void enter() const;
    void exit() const;

    const char* function_;
    const Rc* rc_;
    std::source_location where_;
};

// --- Writing without a class test ---

// One line with the prefixes that are on (source, time, process, thread).
void traceLine(std::string_view text, std::source_location where = std::source_location::current());
// "file(line): " as it begins such a line, empty while PREFIX is off.
std::string sourcePrefix(const std::source_location& where);
// The same without the source, and text without any prefix or line end added.
void traceWrite(std::string_view text);
void trWriteRaw(std::string_view text);

// True when a line would be written.
bool trIsActive();

// --- Output: set up by the options and the engine ---

// Names the calling thread for the banner of the TID class.
struct TraceThread {
    std::u16string name = u"New";
    unsigned number = 0;
};

// The trace of one engine, closed until traceOpen. While none is Present the
// functions below do nothing.
class Trace : NoCopy {
public:
    explicit Trace(ProgramType type, std::function<TraceThread()> describeThread = {});
    ~Trace();

    struct State;
    State& state() { return *state_; }

private:
    std::unique_ptr<State> state_;
};

// A file name, STDOUT, STDERR or CONSOLE. rc::traceNotOpened when the file cannot be opened,
// -1 for an invalid name. A trace that is open stays as it is. "announce"
// writes the first lines about the trace itself.
Rc traceOpen(std::string_view name, bool announce = true);
// Switches all classes off but ERROR, forgets the sizes and, when asked, closes the output.
void traceClose(bool closeOutput = true);

// Keeps a name that is already set.
Rc trSetFileName(std::string_view name);
std::string trGetFileName();

// Megabytes. With a maximum the file wraps; segments split it into files
// NAME.1, NAME.2, ... 0 takes the limit away.
void trSetMaxSize(std::uint32_t megabytes);
void trSetSegSize(std::uint32_t megabytes);

// The TRACEFLAGS list, as trParseFlags reads it. The first list after start or
// close finds PREFIX and TIMESTAMP on. It enables the trace.
Rc traceSetFlags(std::string_view list, bool silent = false);

// What is on, as lines of the trace; and the status as a text to show.
void trPrintEnabledClasses();
void trPrintEnabledTestFlags();
enum class TraceStatus : char { summary = ' ', enabled = 'e', disabled = 'f', all = 'g' };
std::string trStatus(TraceStatus selector);

void trEnable();
void trDisable();
bool trIsEnabled();
bool trIsOpen();
bool trIsCommTraceOn();  // a class is on under which session verbs are traced

// No lines and no notices on standard output and standard error.
void trSetQuiet();

// Takes the trace when it is opened as CONSOLE: 0 start, 1 text, 2 stop.
enum class TraceConsole : int { start = 0, text = 1, stop = 2 };
using TraceConsoleCallback = std::function<bool(TraceConsole, std::string_view)>;
void trSetOutputCallback(TraceConsoleCallback callback);

// A second stream for numbered messages that are traced; null for none.
void trSetEchoStream(std::FILE* stream);
std::FILE* trGetEchoStream();

void trSetErrorProg(std::u16string_view name);
std::u16string trGetErrorProg();

}  // namespace zar
