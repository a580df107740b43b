// What a run tells of its steps, for people who wait meanwhile. With QUIET they hear of problems alone.
//
//     tellStep(12087, machine);
#pragma once

#include "base/messages/messages.h"

namespace zar {

bool wantsSteps();

template <class... Args>
void tellStep(MessageNumber step, const Args&... inserts) {
    if (wantsSteps()) nlPrintf(step, inserts...);
}

}  // namespace zar
