#include "admin/admin_client.h"

#include <algorithm>

#include "admin/command_loop.h"
#include "admin/console.h"
#include "admin/options.h"
#include "admin/output.h"
#include "admin/response.h"
#include "admin/sign_on.h"
#include "base/trace/trace.h"
#include "session/session.h"

namespace zar {
namespace {

constexpr std::int32_t interrupted = 12;

void showBanner(admState& state) {
    if (state.dataOnly || state.mode == AdminMode::batch) return;
    admMsg(state, 18000, Output::console, 7, 1, 4, 0);
    if (state.mode == AdminMode::interactive)
        admWrite(state, formatNarrow("%s %s\n\n", nlMsgText(15755), nlMsgText(15756)), Output::console);
}

// False when nothing can be done without the file.
bool outfileIsSettled(admState& state) {
    if (state.outfileOpenRc == 0) return true;
    state.maxRc = state.outfileOpenRc;
    if (state.mode == AdminMode::batch) {
        admMsg(state, 8021, Output::console);
        return false;
    }
    admMsg(state, 8022, Output::console);
    state.outfileToStdout = false;
    return true;
}

// A status has one byte, and none but 0 is success.
int exitStatus(const admState& state) {
    return std::min(state.stopped && !state.follows() ? std::max(state.maxRc, interrupted) : state.maxRc,
                    255);
}

}  // namespace

int admMain(admState& state) {
    admSetConsoleTitle();
    showBanner(state);
    ZAR_TRACE(TR_GENERAL, "%s", nlMsgText(18030));
    if (outfileIsSettled(state)) {
        if (state.echo) admShowSettings(state);
        if (const Rc rc = admSignOn(state); rc.failed()) {
            admMsg(state, 8023, Output::console);
            raiseRc(state, rc);
        } else if (state.follows()) {
            const Rc rc = ProcessCommandResponse(state);
            if (!state.stopped) raiseRc(state, rc);
        } else {
            admCommandLoop(state);
        }
        admSignOff(state);
    }
    // A question gets its answer, and nothing besides.
    const bool isAnswered = state.mode == AdminMode::batch && exitStatus(state) == 0;
    if (!state.dataOnly && !isAnswered) {
        admMsg(state, 11281, Output::console);
        admMsg(state, 8002, Output::console, exitStatus(state));
    }
    for (std::FILE* file : {state.outfileStream.get(), stdout}) admFinishOutput(state, file);
    state.outfileStream.reset();
    return exitStatus(state);
}

void admStop(admState& state) {
    state.stopped = true;
    clcEndInput(interrupted);
    state.session->abort();
}

}  // namespace zar
