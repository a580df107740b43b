// Where a program looks for backups: on a server, or in a folder of this machine.
#pragma once

#include "settings/option_values.h"

namespace zar {

struct clientOptions;

// After all options are read. A folder that was typed comes before the server of the options file.
// Without a server the storage server inside the process is meant.
void optChooseStore(clientOptions& options);

}  // namespace zar
