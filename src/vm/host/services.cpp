/*
 * Passes requests for paths, the state folder and the log to the engine; without an engine the
 * texts are empty and nothing is logged.
 */
#include "vm/host/services.h"

#include <array>

namespace zar {

std::string linuxPath(const std::u16string& name) {
    std::array<char, 4096> room{};
    return engine && engine->pathOf(name.c_str(), room.data(), room.size()) == 0 ? room.data() : "";
}

std::string stateFolder() {
    std::array<char, 4096> room{};
    return engine && engine->stateFolder(room.data(), room.size()) == 0 ? room.data() : "";
}

void log(const std::string& text) {
    if (engine) engine->log(text.c_str());
}

}  // namespace zar
