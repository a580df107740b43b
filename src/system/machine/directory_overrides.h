// Server and address of this node as the domain's directory service has them.
#pragma once

#include "base/rc.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;

// Changes the connection options. Every server that knows the node counts; the last one
// stays. -1 when none does, the directory service's own code when it can't be asked.
Rc psUseDirectoryOverrides(clientOptions& options);

}  // namespace zar
