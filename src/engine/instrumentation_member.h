// Measures where the run's time goes when the test flag INSTRUMENT wants it.
#pragma once

#include "base/trace/instrumentation.h"
#include "base/trace/trace_flags.h"
#include "engine/member.h"
#include "settings/client_options.h"

namespace zar {

class InstrumentationMember : public Holds<instrObj> {
public:
    // A report that can't be written is told; the run goes on.
    Rc start(StartUp& startUp) override {
        if (!testFlag(TEST_INSTRUMENT)) return {};
        const auto classes = static_cast<std::uint16_t>(testFlagNumber(TEST_INSTRUMENT));
        if (object_.instrInit(startUp.options.errorLogName, classes, testFlag(TEST_INSTRLOG)).ok())
            for (const InstrClass each : {instrDetail, instrApi, instrDbOps}) object_.instrStart(each);
        return {};
    }
};

}  // namespace zar
