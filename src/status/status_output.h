// What the program that embeds the engine shows, and asks, while a run goes on.
// It attaches an object of its own to the run's QzcTaskStatus.
#pragma once

#include <cstdint>

#include "base/codes.h"

namespace zar {

class QzcStatusBlock;
struct QzcTaskletMsg;

// All calls come from the thread that drains the run's messages. rc::abortedByUser
// ends the run.
class QzcStatusOutput {
public:
    virtual ~QzcStatusOutput() = default;

    // News, or a question when wantsAnswer is set: then the answer and the time
    // that it took stand in the message when the call returns.
    virtual Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg&) { return {}; }
    virtual Rc ccOutputProgress(const QzcStatusBlock&) { return {}; }
    virtual void ccOutputFinalStats(const QzcStatusBlock&) {}

    // What whoever drives the run has to tell its output: the engine hands it on.
    virtual void ccSetOutputFlag(std::uint32_t flag) { outputFlag = flag; }
    virtual void ccSetOutputOption(std::uint32_t option) { outputOption = option; }
    std::uint32_t outputMode = 0, outputValue = 0, outputFlag = 0, outputOption = 0;

    bool complete = false;  // the run's workers have ended
};

}  // namespace zar
