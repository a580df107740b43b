/*
 * Turns console events into an orderly end or an immediate one. Each StopAtInterrupt puts a
 * function into the current Shutdown's list and takes it out again when it ends. An event other
 * than a logoff calls the functions in the list, each one once; when there is none left to call,
 * the process exits with code 12. Shutdown registers the handler for as long as it lives.
 */
#include "base/threads/shutdown.h"

#include <cstdlib>
#include <utility>

#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/messages/print.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/errors.h"
#include "platform/processes/console.h"
#include "platform/table.h"

namespace zar {

namespace {

constexpr int interruptedExitCode = 12;

constexpr std::pair<std::uint32_t, const char*> eventNames[] = {{CTRL_C_EVENT, "Ctrl-C"},
                                                                {CTRL_BREAK_EVENT, "Ctrl-Break"},
                                                                {CTRL_CLOSE_EVENT, "Close"},
                                                                {CTRL_LOGOFF_EVENT, "Logoff"},
                                                                {CTRL_SHUTDOWN_EVENT, "Shutdown"}};

BOOL onConsoleEvent(DWORD event) {
    return ConsoleEventHandler(event) ? TRUE : FALSE;
}

}  // namespace

Shutdown::Shutdown() {
    if (!SetConsoleCtrlHandler(onConsoleEvent, TRUE))
        traceErrorMsg(TR_GENERAL, "SetConsoleCtrlHandler() failed; reason %d.", GetLastError());
}

Shutdown::~Shutdown() {
    SetConsoleCtrlHandler(onConsoleEvent, FALSE);
}

bool Shutdown::askWork() {
    isWished_ = true;
    const std::lock_guard lock(mutex_);
    bool asked = false;
    // Exchanging each function for an empty one means that it is asked once: with one piece of
    // work, the first call answers true and the second false. The functions run under the mutex,
    // so the work can't unregister halfway through, and they must not create or destroy a
    // StopAtInterrupt themselves, which would lock it again.
    for (std::function<void()>& work : stopWork_)
        if (const std::function<void()> stop = std::exchange(work, {})) {
            stop();
            asked = true;
        }
    return asked;
}

bool shutdownIsWished() {
    const Shutdown* const shutdown = current<Shutdown>();
    return shutdown && shutdown->isWished();
}

StopAtInterrupt::StopAtInterrupt(std::function<void()> stop) {
    Shutdown& shutdown = *current<Shutdown>();
    const std::lock_guard lock(shutdown.mutex_);
    // Iterators of a std::list stay valid while other entries come and go, so the place can be
    // kept until the destructor, which erases it even if the function was already asked.
    place_ = shutdown.stopWork_.insert(shutdown.stopWork_.end(), std::move(stop));
}

StopAtInterrupt::~StopAtInterrupt() {
    Shutdown& shutdown = *current<Shutdown>();
    const std::lock_guard lock(shutdown.mutex_);
    shutdown.stopWork_.erase(place_);
}

bool ConsoleEventHandler(std::uint32_t event) {
    const std::u16string text = nlMsgTextW(1577, valueIn(eventNames, event, "Unknown"));
    static_cast<void>(errorLogWrite(text));
    ZAR_TRACE(TR_GENERAL, "%s", text);

    // A logoff is logged and traced, but it neither asks work to end nor ends the process.
    if (event == CTRL_LOGOFF_EVENT) {
        ZAR_TRACE(TR_GENERAL, "ConsoleEventHandler(): Process Detached.");
        return true;
    }
    if (Shutdown* shutdown = current<Shutdown>(); shutdown && shutdown->askWork()) {
        KeyInput::endInput();  // a question would keep the work from ending
        // Straight to the terminal: who shows the run may wait for a disk or a server that hangs.
        if (event == CTRL_C_EVENT && outputIsTerminal())
            psFputs("\r\033[KEnding when what is on its way is done. Ctrl-C again ends at once.\n", stdout);
        return true;
    }
    // Other threads are in the middle of their work: nothing is torn down but what outlives the process.
    KeyInput::giveTerminalBack();
    std::_Exit(interruptedExitCode);
}

}  // namespace zar
