// How a step that failed is told to those who look for the reason.
#pragma once

#include <source_location>
#include <string_view>

#include "base/rc.h"
#include "base/trace/trace_flags.h"

namespace zar {

// Logs and traces it with the place in the code, and answers `rc`. An operation is called as it stands in
// the code: "psSetClusterMaintMode".
Rc failedStep(TraceClass traceClass, std::string_view operation, std::u16string_view text, Rc rc,
              std::source_location where = std::source_location::current());

}  // namespace zar
