// What the engine does for this library, which has its own copy of all static data.
#pragma once

#include <string>

#include "image/plugin_services.h"

namespace zar {

inline const ClientUtil* engine = nullptr;  // from the first call on

std::string linuxPath(const std::u16string& name);  // empty when it can't travel
std::string stateFolder();                          // where the home keeps what belongs to machines
void log(const std::string& text);

}  // namespace zar
