// The options' way into force: defaults and command line, then the options file, then
// what follows from all of them.
#pragma once

#include "engine/member.h"
#include "engine/refreshed_options.h"
#include "options/table/option_processing.h"
#include "settings/current_options.h"

namespace zar {

// What the options room asks of the machine.
class MachineAnswers : public MachineOptions {
public:
    Rc useDirectoryOverrides(clientOptions& options) override;
    void applyOptions(const clientOptions& options) override;
};

class OptionsMember : public Holds<OptionSet> {
public:
    Rc start(StartUp& startUp) override;
};

// Reads what traces, logs and messages need, opens the trace, and speaks the user's
// language from then on. Lines that can't be read are reported once the logs are open.
class PrescanMember : public EngineMember {
public:
    Rc start(StartUp& startUp) override;
};

class SettledOptionsMember : public Holds<RefreshedOptions> {
public:
    Rc start(StartUp& startUp) override;
};

}  // namespace zar
