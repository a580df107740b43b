#include "vm/machine/device_options.h"

namespace zar {

// What a machine has whether or not anything is known of it.
visdkVmDeviceOptions::visdkVmDeviceOptions() {
    static constexpr std::int64_t noDelay = 0, betweenTries = 10000;  // milliseconds
    static constexpr bool no = false;
    const auto make = [this]<class... Part>(Part*&... parts) { ((parts = devices.store.make<Part>()), ...); };
    make(settings.memoryAllocation, settings.cpuAllocation, settings.flags, settings.powerOpInfo,
         settings.tools, settings.bootOptions);
    settings.bootOptions->bootDelay = &noDelay;
    settings.bootOptions->enterBIOSSetup = settings.bootOptions->bootRetryEnabled = &no;
    settings.bootOptions->bootRetryDelay = &betweenTries;
}

}  // namespace zar
