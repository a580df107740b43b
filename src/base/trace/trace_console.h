// The trace console: a program that shows the trace in a window of its own. It
// reads wide text on its standard input.
#pragma once

#include <string_view>

#include "base/trace/trace.h"
#include "platform/types.h"

namespace zar {

class TraceConsoleProgram : NoCopy {
public:
    ~TraceConsoleProgram() { stop(); }

    // Starts "ruvodi.exe" of the installation directory, never one of another place.
    bool start();
    bool write(std::u16string_view text);
    void stop();

private:
    HANDLE input_ = nullptr;
};

// What the process shows on standard output: a trace console that runs shows it as well.
void trShowOutput(std::string_view text);

// For trSetOutputCallback: the trace named CONSOLE then goes to that program.
TraceConsoleCallback ruVodioleTraceCallback();

}  // namespace zar
