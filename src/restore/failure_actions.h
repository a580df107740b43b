// What a failure means for the rest of a restore, by its return code.
#pragma once

#include "base/rc.h"

namespace zar {

// Of a batch.
enum class BatchAction : std::uint8_t {
    stop,          // it ends the list
    alone,         // the objects that are left are tried one by one
    giveUpObject,  // the object at hand is given up, the others are tried one by one
    excluded,      // reported, and no failure
    askToGoOn,     // reported; the answer decides
};
BatchAction batchActionFor(Rc rc);

// Of an object by itself.
enum class ObjectAction : std::uint8_t {
    stop,
    passOver,         // the next object
    report,           // reported, then the next object
    reportAndStop,    // unless the answer is another
    mountWait,        // the server needs a volume
    dataUnavailable,  // reported as such
    nullSymlink,
};
ObjectAction objectActionFor(Rc rc);

}  // namespace zar
