// What a failure means for the rest of a restore, by its return code and by where it was met.
// The one place that judges: whoever meets a failure returns its code, and tells nobody.
#pragma once

#include <cstdint>

#include "base/rc.h"

namespace zar {

enum class MetAt : std::uint8_t {
    place,   // where the object goes
    batch,   // the server's answer to a request for several
    alone,   // and for a single one
    stream,  // what the server sends when it works through a restore by itself
};

enum class Verdict : std::uint8_t {
    goOn,   // without the object, which is reported
    again,  // the same request
    alone,  // the object, or each that is left, is asked for by itself
    stop,   // the restore ends with the code
};

Verdict verdictOn(Rc rc, MetAt where);

}  // namespace zar
