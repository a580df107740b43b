// For programs that stay running: the options file as it is now.
#pragma once

#include <mutex>
#include <optional>

#include "base/rc.h"
#include "settings/client_options.h"

namespace zar {

struct EngineSettings;
struct StartUp;

class RefreshedOptions {
public:
    void begin(const StartUp& startUp);

    // Reads the file once more, for what begins from here on; what start-up needed stays: traces, logs,
    // language and formats. A mistake has been told, and changes nothing. From any thread.
    Rc refresh();

private:
    const EngineSettings* settings_ = nullptr;  // the engine's
    std::optional<clientOptions> beforeFile_;
    std::mutex mutex_;  // settling notes things for the whole process
};

}  // namespace zar
