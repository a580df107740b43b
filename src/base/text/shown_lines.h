// Lines that people copy into their shell, with names from backups and other computers in them.
#pragma once

#include <string>

#include "base/text/words.h"

namespace zar {

// A program would take one that begins like an option for that: people type it themselves.
inline std::string nameForShell(const std::string& name) {
    return name.starts_with('-') ? "NAME" : forShell(name);
}

}  // namespace zar
