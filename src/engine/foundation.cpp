#include "engine/foundation.h"

#include "base/threads/thread_manager.h"
#include "base/trace/trace_console.h"
#include "base/win32_rc.h"
#include "engine/engine.h"
#include "engine/start_options.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/registry/registry_hives.h"

namespace zar {
namespace {

TraceThread describeThread() {
    const std::int32_t index = thrdmgrGetThreadIndex();
    return index < 0 ? TraceThread{} : TraceThread{thrdmgrGetThreadName(), static_cast<unsigned>(index)};
}

bool tracesQuietly(ProgramType program) {
    return program == ProgramType::acceptor || program == ProgramType::webClient ||
           program == ProgramType::javaGui;
}

}  // namespace

std::string engineHome(const EngineSettings& settings) {
    return settings.home.empty() ? homeDirectory() : settings.home;
}

Rc MachineMember::start(StartUp& startUp) {
    if (!current<Machine>()) {
        machine_.emplace(engineHome(startUp.settings) + "/machine");
        if (machine_->error()) return TransWin32Err(machine_->error());
        present_.emplace(*machine_);
    }
    applyPendingRenames();  // what fails is tried again at the next start
    replaceRegistryKeys();
    return {};
}

Rc EnvironmentMember::start(StartUp& startUp) {
    object_ = envLoadVars();
    const std::u16string home = windowsPathOf(engineHome(startUp.settings));
    for (auto* directory : {&object_.zarDir, &object_.zarLog}) {
        // A walk meets the directory by its real name.
        *directory = followLinks(directory->value_or(home));
        if ((*directory)->size() > 3 && (*directory)->ends_with(u'\\')) (*directory)->pop_back();
    }
    return {};
}

Rc MessagesMember::start(StartUp& startUp) {
    for (std::size_t i = 0; i < severityCount; ++i)
        if (startUp.settings.outputs[i])
            object_.setOutput(static_cast<Severity>(i), startUp.settings.outputs[i]);
    RepositoryReport report;
    const Rc rc = object_.open({}, report);
    startUp.report.messagesAvailable = rc.ok();
    startUp.report.messageGiven = rc.failed();
    return rc;
}

Rc TraceMember::start(StartUp& startUp) {
    trace_.emplace(startUp.settings.program, describeThread);
    present_.emplace(*trace_);
    if (tracesQuietly(startUp.settings.program)) trSetQuiet();
    trSetOutputCallback(ruVodioleTraceCallback());
    return {};
}

Rc FileSubsystemMember::start(StartUp&) {
    return object_.init();
}

Rc SystemInfoMember::start(StartUp& startUp) {
    object_.gather();
    psSysInfoSetArgs(shownArguments(startUp.settings.arguments));
    const Rc rc = psSysInfoInit(startUp.settings.program);
    startUp.report.messageGiven = rc.failed();
    return rc;
}

}  // namespace zar
