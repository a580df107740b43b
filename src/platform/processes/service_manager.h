// What systemd, or whoever speaks its protocol, does for a service that it runs: it keeps an open file
// while the service is started anew, also after that was killed, and tells people whether it has started.
#pragma once

#include <string>

#include "platform/files/descriptor.h"

namespace zar {

// The file that an earlier process of this service has handed over by that name, or none.
Descriptor takeKeptFile(const std::string& name);

// False when nobody keeps it.
bool handOverFile(const std::string& name, const Descriptor& file);

// The service works now: whoever has started it waits for that.
void tellReady();

}  // namespace zar
