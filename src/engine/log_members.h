// The logs, and what they are told when the engine starts.
#pragma once

#include "base/files/log_file.h"
#include "engine/member.h"
#include "platform/machine.h"

namespace zar {

LogSettings errorLogSettings(const clientOptions& options);
LogSettings schedLogSettings(const clientOptions& options);  // for the program that runs schedules

// Opens the error log and, when asked for, the audit log; then reports what was wrong so far.
class LogsMember : public Holds<Logs> {
public:
    ~LogsMember() override;
    Rc start(StartUp& startUp) override;
};

// What the platform layer has to tell is shown and goes to the error log.
class NoticesToPeople : public PlatformNotices {
public:
    void notice(std::u16string_view text) override;
};

}  // namespace zar
