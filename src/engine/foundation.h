// The members that everything else stands on: the machine directory, environment,
// messages, trace, and what is known of machine and system.
#pragma once

#include <optional>

#include "base/environment.h"
#include "base/messages/global_rc.h"
#include "base/messages/message_repository.h"
#include "base/trace/trace.h"
#include "engine/member.h"
#include "platform/machine.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/sys_info.h"

namespace zar {

// The directory that the settings, the environment or the system name.
std::string engineHome(const EngineSettings& settings);

// Makes the machine in the home directory, unless one is in place already, and does what
// was left for the next start.
class MachineMember : public EngineMember {
public:
    Rc start(StartUp& startUp) override;

private:
    std::optional<Machine> machine_;
    std::optional<Present<Machine>> present_;
};

// Configuration and logs lie in the home directory unless the environment names others.
class EnvironmentMember : public Holds<Environment> {
public:
    Rc start(StartUp& startUp) override;
};

class MessagesMember : public Holds<nlsObj> {
public:
    Rc start(StartUp& startUp) override;
};

class TraceMember : public EngineMember {
public:
    Rc start(StartUp& startUp) override;

private:
    std::optional<Trace> trace_;
    std::optional<Present<Trace>> present_;
};

class FileSubsystemMember : public Holds<FileSubsystem> {
public:
    Rc start(StartUp& startUp) override;
};

class SystemInfoMember : public Holds<SystemInfo> {
public:
    Rc start(StartUp& startUp) override;
};

}  // namespace zar
