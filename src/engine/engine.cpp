#include "engine/engine.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "engine/member.h"
#include "platform/registry/registry.h"

namespace zar {
namespace {

constexpr int endedAnyway = 12;

bool isStartedHere(ProgramType program) {
    using enum ProgramType;
    constexpr ProgramType programs[] = {backup,          admin,    backupGui, odbcDriver,
                                        spaceManagement, acceptor, webClient, javaGui};
    return std::ranges::find(programs, program) != std::end(programs);
}

// Threads still use what the engine owns: nothing of it may be destroyed.
[[noreturn]] void endProcess(const std::vector<std::u16string>& threads) {
    for (const std::u16string& name : threads)
        (void)errorLogWrite(formatText(u"The thread '%s' did not end in time.", name));
    if (Logs* logs = current<Logs>())
        for (logFileObj* log : {&logs->error, &logs->schedule, &logs->audit}) (void)log->close();
    traceClose();
    std::fflush(nullptr);
    std::_Exit(endedAnyway);
}

}  // namespace

Engine::Engine() = default;

Engine::~Engine() {
    dsTerminate();
}

Rc Engine::dsInitProgram(EngineSettings settings) {
    dsTerminate();
    if (!isStartedHere(settings.program)) return rc::refused;
    settings_ = std::move(settings);
    report_ = {};

    const std::span<const MemberRow> all = engineMembers();
    std::vector<MemberRow> rows(all.begin(), all.end());
    std::ranges::stable_sort(rows, {}, &MemberRow::rank);
    StartUp startUp{settings_, report_};
    for (const MemberRow& row : rows) {
        members_.push_back(row.make());
        if (const Rc rc = members_.back()->start(startUp); rc.failed()) {
            ZAR_TRACE(TR_GENERAL, "the engine did not start: rc %d\n", rc);
            return rc;
        }
    }
    if (const std::string file = damagedRegistry(); !file.empty()) nlPrintf(26402, file);
    return {};
}

void Engine::dsTerminate() {
    if (members_.empty()) return;
    if (thrdMgr* threads = current<thrdMgr>())
        if (const auto running = threads->terminateAll(settings_.patience); !running.empty())
            endProcess(running);
    while (!members_.empty()) members_.pop_back();
}

}  // namespace zar
