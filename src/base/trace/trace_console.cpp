/*
 * Runs a separate console program and passes the trace to it as UTF-16 text on its standard input.
 * The callback turns start, text and stop requests into calls on one shared object, whose input
 * handle is null unless a console was started. Text without a start is therefore answered with
 * false.
 */
#include "base/trace/trace_console.h"

#include <memory>
#include <string>

#include "platform/files/files.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {

bool TraceConsoleProgram::start() {
    stop();
    const std::u16string program = programFile();
    const std::u16string console = program.substr(0, program.rfind(u'\\') + 1) + u"ruvodi.exe";
    Program reader;
    reader.arguments = {console};
    const HANDLE process = startReader(reader, &input_);
    if (!process) {
        input_ = nullptr;
        return false;
    }
    // Closing this handle does not end the console; only its input handle is needed from here on.
    CloseHandle(process);
    return write(u"VELK Trace Started\r\n");
}

bool TraceConsoleProgram::write(std::u16string_view text) {
    const DWORD size = static_cast<DWORD>(text.size() * sizeof(char16_t));
    DWORD written = 0;
    // Sizes are in bytes, two for each char16_t, and a partial write counts as a failure.
    return input_ && WriteFile(input_, text.data(), size, &written, nullptr) && written == size;
}

void TraceConsoleProgram::stop() {
    if (input_) CloseHandle(input_);
    input_ = nullptr;
}

TraceConsoleCallback ruVodioleTraceCallback() {
    // Copies of the callback share this program and so write to the same console.
    return [program = std::make_shared<TraceConsoleProgram>()](TraceConsole what, std::string_view text) {
        switch (what) {
            case TraceConsole::start:
                return program->start();
            case TraceConsole::text:
                return !text.empty() && program->write(toUtf16(text));
            case TraceConsole::stop:
                program->stop();
                return true;
        }
        return false;
    };
}

}  // namespace zar
