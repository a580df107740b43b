// Options before anything has set them.
#pragma once

#include "base/codes.h"
#include "base/program_type.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;

// The options of a program that starts. rc::invalidParameter for one that has none.
Rc optInitOptions(clientOptions& options, ProgramType program);

// Back to the defaults. Marks, directories and setBy stay. Between the prescan
// and the reading of a file the options that the prescan has read stay too.
enum class OptionReset : std::uint8_t { all, keepPrescan };
void optResetToDefaults(clientOptions& options, OptionReset what);

// The same for everything, setBy included.
void optReinitialize(clientOptions& options);

// The options that a stanza of the system options file may hold go back, before
// another server's stanza is read.
void optResetServerStanzas(clientOptions& options);

// Those that act on a way (optionBy) go back, as if nobody had set them.
void optForget(clientOptions& options, std::uint8_t way);

}  // namespace zar
